// Isolation: the settings that forbid the guest a backdoor command, a command of its tools or a
// feature. Each has a label; guestIsolationLabels.inc lists them.
#pragma once

#include <string_view>

#include "qev/calls/tools.h"  // GuestIsolation_IsDisabled

// True when forbidden, and, with a warning, for an unknown label. Case doesn't count. Any thread.
bool GuestIsolation_GetBool(std::string_view label);
