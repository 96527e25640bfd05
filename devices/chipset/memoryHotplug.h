// The device "MemoryHotplug": it shows the firmware the table of memory ranges (memoryTable.h), and
// adds memory to the running machine.
//
// Memory grows by a suspend and a resume (qev/main/device/hotPlug.h), after which the guest hears
// of each range that has become present. Machines without hot plug and without NUMA have no such
// device. Main thread.
#pragma once

#include <cstdint>

#include "qev/main/device/hotPlug.h"

inline constexpr int kMemoryHotplugBusy = -50;

// `done` (may be null) is called before this returns: with HOTPLUG_DONE when the change is under
// way, HOTPLUG_INVALID, or kMemoryHotplugBusy.
void MemoryHotplug_Request(int32_t sizeMB, HotPlugDoneFn done, void* data);

// The firmware has moved the PCI hole. Also on a virtual CPU's thread, with the VM lock held.
void MemoryHotplug_Rebuild();

// The most memory that the configuration allows, 0 without the device; and the guest page at which
// it ends, 0xFFFFFFFF without the device.
uint32_t MemoryHotplug_GetMaxMB();
uint64_t MemoryHotplug_GetMaxTopPages();
