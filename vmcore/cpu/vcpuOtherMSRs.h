// Model-specific registers of a virtual CPU that have no field in "__VC": the shared variable
// "otherMSRs". The monitor lists those that the guest has changed when the virtual CPU stops for a
// checkpoint, and sets them when it goes on from one.
#pragma once

#include <cstdint>

#include "vmcore/sharedArea.h"

inline constexpr uint32_t kVCPUOtherMSRs = 127;

struct VCPUOtherMSRs {
    uint32_t count;
    uint32_t numbers[kVCPUOtherMSRs];
    uint64_t values[kVCPUOtherMSRs];
};
static_assert(sizeof(VCPUOtherMSRs) == 1528);

inline constexpr SharedPerVCPU<VCPUOtherMSRs> kSharedOtherMSRs{"otherMSRs"};
