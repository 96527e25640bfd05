// The state of a virtual CPU's local APIC outside its register page: the shared variable "lapic",
// found through lapicPtrs (sharedArea.h).
#pragma once

#include <cstddef>
#include <cstdint>

struct VCPULapic {
    uint8_t reserved0[68];
    uint32_t regionIndex;  // of the memory region "LocalApic"; 0: none yet
    uint32_t blocksSMI;    // takes none; the monitor's
    uint32_t apicIdLimit;  // virtual CPU 0's: all ids are below; the monitor's
    uint8_t reserved80[14];
    uint8_t x2apic;  // it is in x2APIC mode
    uint8_t reserved95[297];
};
static_assert(offsetof(VCPULapic, regionIndex) == 68 && offsetof(VCPULapic, x2apic) == 94 &&
              sizeof(VCPULapic) == 392);
