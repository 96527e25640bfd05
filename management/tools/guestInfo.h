// What the guest has told about itself, as far as other modules add to it.
#pragma once

#include <string>

#include "qev/calls/tools.h"  // GuestInfo_SetVirtualScreen

void GuestInfo_SetIpAddress(const std::string& address);  // any thread
