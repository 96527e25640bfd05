// What power-on and hot-plug of adapters share.
#pragma once

#include "qev/main/device/devicePowerOn.h"
#include "qev/main/device/deviceSlots.h"

// The adapter as the settings (may be null) and the configuration describe it.
AdapterInstance Devices_DescribeAdapter(const AdapterClass& row, int number, Dictionary* settings);

// The newest record of the class, or the next older one behind `device`; null at the end.
Device* Devices_NextOfClass(const AdapterClass& row, Device* device);

// Starts hot-plug afresh and registers the module's device.
void HotPlug_PowerOn();
