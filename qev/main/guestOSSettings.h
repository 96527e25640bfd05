// Settings whose defaults depend on the machine's guest operating system.
#pragma once

#include <cstdint>
#include <string>

// The configured value, else the default for the guest system; 0 for a key without one. Any thread.
int32_t GuestOS_ConfigGetInt32(const std::string& key);

// The id of the machine's guest system: 0x5001 to 0x505e, 0xffffffff when unknown. Any thread.
uint32_t GuestOS_GetId();
