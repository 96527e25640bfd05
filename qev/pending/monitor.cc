// The monitor: its functions have no addresses, and it writes no core dumps.
#include "vmcore/qev/main/monitorLoop.h"

#include "qev/pending/pending.h"
#include "vmcore/qev/main/coreDump.h"
#include "vmcore/qev/main/cptVcpu.h"

PENDING void CptVmcore_SetMode(int) {}
PENDING bool CoreDump(std::string*, CoreDumpRegisters, bool) { return false; }
PENDING void CoreDump_RotateOld() {}

PENDING void CptVCPU_RegisterGroups() {}
PENDING void CptVCPU_UnregisterGroups() {}
