// The device "vcpuHotPlug": it tells the firmware which virtual CPUs there are and may be, and
// changes their number in the running machine.
//
// The number changes by a suspend and a resume (qev/main/device/hotPlug.h), after which the guest
// hears of the new ones. Those that are to go are offered to the guest one by one, the highest
// first, and go when it ejects them.
//
// A machine whose chipset version is 0 has none. Main thread.
#pragma once

#include <cstdint>

#include "qev/main/device/hotPlug.h"

// Any thread.
bool VCPUHotPlug_AddEnabled();
bool VCPUHotPlug_RemoveEnabled();
// Whether the firmware finds tables for 2,048 virtual CPUs in the extended configuration's ROM.
bool VCPUHotPlug_UseROMTables();

// `done` (may be null) is called before this returns, with HOTPLUG_DONE when the change is under
// way, or HOTPLUG_INVALID.
void VCPUHotPlug_Request(int32_t count, HotPlugDoneFn done, void* data);
