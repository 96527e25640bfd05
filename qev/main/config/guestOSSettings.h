// Settings whose defaults depend on the machine's guest operating system.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "lib/hwversion/guestOS.h"

// The configured value, else the default for the guest system; 0 for a key without one. Any thread.
int32_t GuestOS_ConfigGetInt32(const std::string& key);
bool GuestOS_ConfigGetBool(const std::string& key);

// The machine's guest system, GUEST_OS_UNKNOWN without one. Any thread.
GuestOSId GuestOS_GetId();
// The setting "guestOS", else the older "hint.guestOS".
std::optional<std::string> GuestOS_GetConfiguredName();
// The first of the system's names; "other" when it has none.
const char* GuestOS_IdToName(GuestOSId id);
