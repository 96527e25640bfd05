// What the policy of a restricted machine allows.
#pragma once

#include <string>

// True for machines without a policy.
bool PolicyQEV_IsDeviceAllowed(const std::string& deviceName);
