// Connecting devices for clients that hear the outcome from their request.
#pragma once

#include <string>

#include "qev/main/device/device.h"

struct MsgList;

// Device_Connect, which also puts the reasons of a failure into `messages`. Without a device it is
// not connectable.
DeviceConnectResult Device_ConnectExplained(Device* device, bool on, MsgList* messages);
