// Calls into the modules that know the processor's features, for the layers below, which can't
// include the owner's own headers. Main thread, unless said otherwise.
#pragma once

struct CheckpointState;

[[nodiscard]] bool CPUID_Checkpoint(CheckpointState* state);
bool CPUID_SaveNeeded(void* data);
// False when another virtual CPU was restored with another number.
[[nodiscard]] bool CPUID_CheckCoresPerSocket(int cores);
// Whether the guest sees AMD's further registers of the local APICs.
void CPUID_SetExtApicSpace(bool on);

// Takes "vvtMSRs" over from a checkpoint, as far as this host can provide them.
void MSR_RecomputeVVTPolicy();
