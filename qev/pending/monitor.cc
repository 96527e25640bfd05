// The monitor: its functions have no addresses, and it writes no core dumps.
#include "vmcore/qev/main/monitorLoop.h"

#include "qev/pending/pending.h"
#include "vmcore/qev/main/coreDump.h"
#include "vmcore/qev/main/crossPage.h"

PENDING void CptVmcore_SetMode(int) {}
PENDING bool CoreDump(std::string*, CoreDumpRegisters, bool) { return false; }
PENDING void CoreDump_RotateOld() {}

PENDING VMCrossPage* Monitor_GetCrossPage(int) { return nullptr; }
