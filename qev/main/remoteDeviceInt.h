// What the device registry and the daemon's hand-over do with remote clients.
#pragma once

#include <string>

#include "qev/main/device.h"

struct RemoteDeviceConnection;

// Disconnects the client and the device that it backs, as the user asks.
DeviceConnectResult RemoteDevice_Disconnect(RemoteDeviceConnection* connection);
// The device is leaving the machine: its client is disconnected without asking the device.
void RemoteDevice_ForgetDevice(RemoteDeviceConnection* connection);

// A client that the host's authentication daemon has let in. The descriptor is this call's. The
// client proves itself with the token that the daemon gave it; an empty one proves nothing.
void RemoteDevice_TakeClient(int fd, bool tls, const std::string& token);
