// Channels: names that the process and the monitor agree on, so that a device and its half in the
// monitor find each other's messages (MonitorAction_PostMsg).
#pragma once

#include <string_view>

// The channel's number, the same for every call with a name that is equal in its first 23
// characters; valid until the machine powers off. -1 when `payloadSize`, the size of the owner's
// messages, is above 256, or when there are 50 channels. With the VM lock held, or while the
// machine powers on.
int Channel_Register(std::string_view name, int payloadSize);

// The name that a channel was first registered under. Any thread that has the channel's number.
std::string_view Channel_GetName(int channel);
