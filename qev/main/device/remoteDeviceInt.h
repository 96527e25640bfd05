// What the device registry and the daemon's hand-over do with remote clients.
#pragma once

#include <optional>
#include <string>

#include "qev/main/device/device.h"

// Disconnects the client that backs the device, as the user asks. Empty when there is none.
std::optional<DeviceConnectResult> RemoteDevice_Disconnect(Device* device);
// The device is leaving the machine: its client, if any, is disconnected without asking the device.
void RemoteDevice_ForgetDevice(Device* device);

// A client that the host's authentication daemon has let in. The descriptor is this call's. The
// client proves itself with the token that the daemon gave it; an empty one proves nothing.
void RemoteDevice_TakeClient(int fd, bool tls, const std::string& token);
