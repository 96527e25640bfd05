// System-management RAM, which lies under the legacy video window at 0xA0000.
//
// It is either the 128 KiB of main memory there or, for machines with many virtual CPUs, memory of
// its own. EFI firmware can do without it.
#pragma once

#include <cstdint>

#include "vmcore/sharedArea.h"

// The host bridge's control register.
inline constexpr uint8_t kSMRAMEnabled = 0x08;
inline constexpr uint8_t kSMRAMLocked = 0x10;
inline constexpr uint8_t kSMRAMOpen = 0x40;  // seen outside system-management mode, too

bool SMRAM_IsEmulated();  // follows from the configuration

// Shows and hides the memory as the register says. With the default device lock held.
void SMRAM_Apply(uint8_t control);

// Where it is, for the monitor and for debuggers. Fixed when the machine powers on.
struct SMRAMConfig {
    uint64_t firstGPPN;
    uint64_t endGPPN;
    uint64_t firstPage;  // within the region
    uint64_t numPages;
    uint32_t region;
    uint8_t isDeviceBacked;
    uint8_t isEmulated;
    uint8_t managesMappings;
};
static_assert(sizeof(SMRAMConfig) == 40);
inline constexpr SharedPerVM<SMRAMConfig> kSharedSMRAMConfig{"smramConfig"};
