// How far the virtual CPUs have got, in cycles of the guest's apparent frequency. Virtual time is
// the progress of the first.
//
// From the power-on of "SharedArea" on, and counted once "VCPUProgress" has powered on. Any thread.
#pragma once

#include <cstdint>

uint64_t VCPUProgress_GetCycles(int vcpu);
uint64_t VCPUProgress_GetCurrentCycles();  // the calling thread's virtual CPU
// For the restore of a checkpoint: the virtual CPUs are paused.
void VCPUProgress_SetCycles(int vcpu, uint64_t cycles);
