// Features of the processor with a state of their own: the guest has none of them.
#include "qev/calls/cpuid.h"

#include "qev/pending/pending.h"
#include "vmcore/qev/main/cpu/vmce.h"

PENDING bool CPUID_Checkpoint(CheckpointState*) { return true; }
PENDING bool CPUID_SaveNeeded(void*) { return true; }
PENDING bool CPUID_CheckCoresPerSocket(int) { return true; }
PENDING void CPUID_SetExtApicSpace(bool) {}
PENDING void MSR_RecomputeVVTPolicy() {}
