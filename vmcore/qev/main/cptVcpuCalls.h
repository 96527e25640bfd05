// What the checkpoint of the virtual CPUs asks of the modules that know the processor's features.
// They define these calls. All run on the main thread. Those that move state return false, with a
// message for the user, when it can't be restored.
#pragma once

#include <cstdint>

struct CheckpointState;

[[nodiscard]] bool CPUID_Checkpoint(CheckpointState* state);
bool CPUID_SaveNeeded(void* data);
// False when another virtual CPU was restored with another number.
[[nodiscard]] bool CPUID_CheckCoresPerSocket(int cores);
// Whether the guest sees AMD's further registers of the local APICs.
void CPUID_SetExtApicSpace(bool on);

// Takes "vvtMSRs" over from a checkpoint, as far as this host can provide them.
void MSR_RecomputeVVTPolicy();
