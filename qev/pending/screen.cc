// The display and its presentation: a machine has no screen.
#include "qev/calls/screen.h"
#include "qev/pending/pending.h"

PENDING void SVGA_CheckpointSyncRequest() {}
PENDING void SVGA_CheckpointSyncWait() {}
PENDING uint64_t SVGA_GetCheckpointSize() { return 0; }
PENDING bool SVGA_HasExtendedCaps() { return false; }
PENDING uint32_t SVGA_GetMaxFBSize() { return 0; }
PENDING unsigned SWBWindow_GetCount() { return 0; }
PENDING void MKS_SetTypematicRates(uint32_t, uint32_t) {}
PENDING int64_t MKS_GetLastInputTime() { return 0; }
PENDING void MKS_SetGuestLEDsAsync(uint8_t) {}
PENDING const SVGAFeatureList* SVGA3d_GetHostFeatures() { return nullptr; }
PENDING const SVGAFeatureList* SVGA3d_GetKPLFeatures() { return nullptr; }
PENDING const SVGAFeatureList* SVGA3d_GetGuestFeatures() { return nullptr; }
PENDING void SVGA_StopThread() {}
PENDING void MKSThread_Stop() {}
PENDING void MKS_Release(bool) {}
PENDING void MKS_ResetGrab() {}
PENDING void MKS_SetOutputGPUCaps() { LOG_PENDING_ONCE(); }
PENDING bool SVGA_IsThreadAlive() { return false; }
PENDING void SVGA_SyncPhysMem() {}
PENDING void MKS_PanicRelease() {}
