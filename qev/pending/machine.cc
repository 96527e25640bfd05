// Devices, screens, disks and guest tools: there are none.
#include "qev/calls/disk.h"
#include "qev/calls/screen.h"
#include "qev/calls/tools.h"

#include "qev/pending/pending.h"

PENDING void SVGA_StopThread() {}
PENDING void MKSThread_Stop() {}
PENDING void MKSGrab_Hold(bool) {}
PENDING void MKSGrab_Reset() {}
PENDING void MKS_SetOutputGPUCaps() { LOG_PENDING_ONCE(); }
PENDING void Tools_PostPowerOn() {}
PENDING int Tools_GetRunningStatus() { return 0; }
PENDING uint32_t Tools_GetVersion() { return 0; }
PENDING void ToolInstall_Cancel() {}
PENDING bool Tools_IsoImageExists() { return false; }
PENDING bool Tools_GetAppStatus(const std::string&, int*, bool*) { return false; }
PENDING void Tools_TimeSynchronize(bool) { LOG_PENDING_ONCE(); }
PENDING bool ToolsRunningStatus_RequestStateChange(ToolsStateChange, void (*)(bool, void*),
                                                   void (*)(void*), void*) {
    LOG_PENDING_ONCE();
    return false;
}
