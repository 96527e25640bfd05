// The management module "Chipset": what it publishes of the machine's processors and memory, and
// its operations. Main thread, from the power-on of "Chipset" to the machine's power-off.
#pragma once

#include <cstdint>

#include "qev/main/device/hotPlug.h"

// Settings that aren't valid are published as they are, and leave messages pending.
void ChipsetManagement_PowerOn();

// What memory hot plug has settled on.
void Chipset_SetMemoryLimits(uint32_t granuleMB, uint32_t maxMB);

// `done` is called before these return; a status below 0 comes with the reasons.
void ChipsetSetVCpuCount(int32_t count, HotPlugDoneFn done, void* data);
void ChipsetSetMemSize(int32_t sizeMB, HotPlugDoneFn done, void* data);
// False with messages pending.
[[nodiscard]] bool ChipsetSendNMI(int32_t vcpu);
