// Settings whose defaults depend on the machine's guest operating system.
#pragma once

#include <cstdint>
#include <string>

// The configured value, else the default for the guest system; 0 for a key without one. Any thread.
int32_t GuestOS_ConfigGetInt32(const std::string& key);
