// The state of a virtual CPU's local APIC: the shared variable "lapic", found through lapicPtrs
// (sharedArea.h), and its registers in the variable "apicRegisters".
#pragma once

#include <cstddef>
#include <cstdint>

#include "vmcore/sharedArea.h"

struct VCPULapic {
    uint8_t reserved0[68];
    uint32_t regionIndex;  // of the memory region "LocalApic"; 0: none yet
    uint32_t blocksSMI;    // takes none; the monitor's
    uint32_t apicIdLimit;  // virtual CPU 0's: all ids are below; the monitor's
    uint32_t latchedESR;
    uint8_t externalINT;  // an interrupt of the 8259s waits
    uint8_t apicINT;      // one of the APIC itself
    uint8_t lintin0;
    uint8_t lintin1;
    uint8_t waitForSIPI;
    uint8_t highestISRV;  // highest vector in service, and requested
    uint8_t highestIRRV;
    uint8_t priorityClass;  // of highestIRRV
    uint8_t globalEnable;   // by the base register
    uint8_t hardwareEnabled;
    uint8_t x2apic;             // it is in x2APIC mode
    uint8_t extendedRegisters;  // AMD's
    uint8_t timerStartValid;
    uint8_t timerPending;
    uint8_t reserved98[6];
    uint64_t basePage;    // GPPN of the registers
    uint64_t timerStart;  // virtual time at which the timer began to count
    uint8_t reserved120[272];
};
static_assert(offsetof(VCPULapic, regionIndex) == 68 && offsetof(VCPULapic, x2apic) == 94 &&
              offsetof(VCPULapic, basePage) == 104 && sizeof(VCPULapic) == 392);

// The registers, at their offsets in the guest's memory.
inline constexpr int kApicPageSize = 4096;
enum ApicRegister : uint32_t {
    APIC_VERSION = 0x30,
    APIC_TPR = 0x80,
    APIC_ESR = 0x280,
    APIC_TIMER_COUNT = 0x390,
    APIC_EXT_FEATURES = 0x400,
    APIC_EXT_LVT0 = 0x500,  // five, 0x10 apart
};

using ApicPage = uint8_t[kApicPageSize];

inline constexpr SharedInterVCPU<ApicPage> kSharedApicRegisters{"apicRegisters"};
