// The management module "Chipset": what it publishes of the machine's processors and memory, and
// its operations. Main thread, from the power-on of "Chipset" to the machine's power-off.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>

#include "qev/main/device/hotPlug.h"

// The masks or values that the configuration gives the registers of one CPUID leaf: EAX, EBX, ECX,
// EDX, and then the same for AMD hosts.
using ChipsetCPUIDFields = std::array<std::optional<std::string>, 8>;

// As the configuration had them at power-on. Sizes are in MB.
struct ChipsetZoradFields {
    bool ich7mPresent;
    bool smcPresent;
    int32_t vcpuCount;
    int32_t vcpuCoresPerSocket;
    bool vcpuAutoCoresPerSocket;
    bool vcpuHotAdd;
    bool vcpuHotRemove;
    bool virtualizedPMC;
    bool virtualizedHV;
    bool onlineStandby;
    int32_t memorySize;
    bool memoryHotAdd;
    bool memoryHotRemove;
    int32_t memoryMaxSize;
    int32_t memoryMaxGrowMultiplier;
    int32_t memoryGranuleSize;
    int32_t epcSize;
    int32_t flcMode;
    std::optional<std::string> lePubKeyHash;
    ChipsetCPUIDFields cpuID0, cpuID1, cpuID80, cpuID81, cpuID88;
};

// Settings that aren't valid are published as they are, and leave messages pending.
void ChipsetManagement_PowerOn();

// What memory hot plug has settled on.
void Chipset_SetMemoryLimits(uint32_t granuleMB, uint32_t maxMB);

// `done` is called before these return; a status below 0 comes with the reasons.
void ChipsetSetVCpuCount(int32_t count, HotPlugDoneFn done, void* data);
void ChipsetSetMemSize(int32_t sizeMB, HotPlugDoneFn done, void* data);
// False with messages pending.
[[nodiscard]] bool ChipsetSendNMI(int32_t vcpu);
