// The models of an IOMMU, for viommu.cc, which chooses one.
//
// Their registers belong to the monitor. What the guest has set up there is applied here, to what
// the process's devices do: their accesses to guest memory and their interrupts.
#pragma once

#include "vmcore/memory/viommu.h"

// Where either model has its registers.
inline constexpr uint64_t kVIOMMURegistersGPPN = 0xFEC10;

// The firmware reads from the extended configuration space where the registers are.
struct VIOMMUWindow {
    uint32_t address;
    uint32_t size;
};

// These create the model's device and fill `viommuOps`. Before guest memory exists.
bool VVTD_Create();
bool AMDIommu_Create();
