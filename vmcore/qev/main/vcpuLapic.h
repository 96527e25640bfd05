// The state of a virtual CPU's local APIC outside its register page: the shared variable "lapic",
// found through lapicPtrs (sharedArea.h).
#pragma once

#include <cstddef>
#include <cstdint>

struct VCPULapic {
    uint8_t reserved0[68];
    uint32_t regionIndex;  // of the memory region "LocalApic"; 0: none yet
    uint8_t reserved72[22];
    uint8_t x2apic;  // it is in x2APIC mode
    uint8_t reserved95[297];
};
static_assert(offsetof(VCPULapic, regionIndex) == 68 && offsetof(VCPULapic, x2apic) == 94 &&
              sizeof(VCPULapic) == 392);
