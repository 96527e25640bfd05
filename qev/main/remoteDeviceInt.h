// The registry's side of a remote client's connection.
#pragma once

#include "qev/main/device.h"

struct RemoteDeviceConnection;

// Disconnects the client and the device that it backs, as the user asks.
DeviceConnectResult RemoteDevice_Disconnect(RemoteDeviceConnection* connection);
