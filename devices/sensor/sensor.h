// The management of the sensors that a guest can read (zorad/modules/Sensor.zorad).
#pragma once

#include <cstdint>

struct Device;

// For clients of the tree database: the module's operation SetMode, on its device. Numbers outside
// the module's enumerations are refused. False with pending messages. Main thread.
bool Sensor_SetMode(Device* device, int32_t type, int32_t mode);
