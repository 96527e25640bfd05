// The graphics adapter: a machine has none.
#include "qev/calls/graphics.h"
#include "qev/pending/pending.h"

PENDING void SVGA_CheckpointSyncRequest() {}
PENDING void SVGA_CheckpointSyncWait() {}
PENDING uint64_t SVGA_GetCheckpointSize() { return 0; }
PENDING bool SVGA_NeedsCheckpointV12() { return false; }
PENDING uint32_t SVGAGFB_GetVRAMSize() { return 0; }
PENDING const SVGAFeatureList* SVGA3d_GetHostFeatures() { return nullptr; }
PENDING const SVGAFeatureList* SVGA3d_GetKPLFeatures() { return nullptr; }
PENDING const SVGAFeatureList* SVGA3d_GetGuestFeatures() { return nullptr; }
PENDING void SVGAThread_Stop() {}
PENDING bool SVGA_IsThreadRunning() { return false; }
PENDING void SVGA_SyncPhysMem() {}
PENDING bool SVGA_WantGLLock() { return false; }
PENDING bool SVGA_RunMKSActions() { return false; }
PENDING bool SVGA_CheckCompletion() { return false; }
PENDING void SVGA_PrepareFrame() {}
PENDING void SVGA_SkipFrame() {}
PENDING void SVGA_BeforeRendererChange() {}
PENDING void SVGA_RendererChanged() {}
PENDING void SVGA_LostRenderer() {}
PENDING bool SVGA_RendererActionsMayRun() { return true; }
PENDING bool SVGA_RendererLimitsMeetRequirements(const SVGA3dRendererLimits&) { return true; }
PENDING bool SVGAConfig_3DEnabled() { return false; }
PENDING uint64_t SVGAConfig_3DMemorySize() { return 0; }
PENDING uint32_t SVGAGFB_GetPrimaryLimit() { return 0; }
PENDING uint32_t SVGAGFB_GetConfiguredVRAMSize() { return 0; }
PENDING bool SVGA_GetCaps(SVGA3dCaps*) { return false; }
