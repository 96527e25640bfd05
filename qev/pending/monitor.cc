// The monitor: no virtual CPU can start.
#include "vmcore/qev/main/monitorLoop.h"

#include "lib/productState/productState.h"
#include "lib/user/msg.h"
#include "qev/pending/pending.h"
#include "vmcore/qev/main/crossPage.h"

PENDING bool MonitorLoop_StartVCPU0() {
    Msg_AppendFormatted(
        "@&!*@*@(msg.monitorLoop.pending)This build of %s has no monitor yet: the "
        "virtual machine powers on, but its virtual CPUs can't run.\n",
        ProductState_GetName());
    return false;
}
PENDING bool MonitorLoop_VCPUsRunning() { return false; }
PENDING void MonitorLoop_StopVCPUs() {}
PENDING void MonitorLoop_DestroyVCPUThreads() {}
PENDING void MonitorLoop_Pause(bool) {}
PENDING bool MonitorLoop_IsPaused() { return false; }
PENDING void MonitorLoop_KickVCPUs(bool) {}
PENDING void CptVmcore_SetMode(int) {}
PENDING void CoreDump_RotateOld() {}

PENDING VMCrossPage* Monitor_GetCrossPage(int) { return nullptr; }
