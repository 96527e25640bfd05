// The graphics adapter's 3D.
#include "devices/svga/svga3d.h"
#include "devices/svga/svgaDX.h"
#include "qev/pending/pending.h"

PENDING CheckpointResult SVGA3d_Checkpoint(CheckpointState*) { return CHECKPOINT_DONE; }
PENDING uint64_t SVGA3d_GetCheckpointSize() { return 0; }

PENDING void SVGADX_Init(bool) {}
PENDING void SVGADX_Exit() {}
PENDING void SVGADX_DestroyViews(uint32_t) {}
PENDING void SVGADX_ClearPrepared(uint32_t) {}
PENDING void SVGADX_ReadbackAll() {}
PENDING void SVGADX_EvictAll() {}
PENDING void SVGADX_DestroyAll() {}
PENDING void SVGADX_ReleaseHostResources() {}
PENDING uint32_t SVGADX_CountHostContexts() { return 0; }
PENDING void SVGADX_MaintainTables() {}
PENDING void SVGADXContext_Evict(uint32_t) {}
PENDING void SVGADXContext_RepointSurface(uint32_t, uint32_t) {}
PENDING void SVGADXContext_UnbindSurface(uint32_t) {}
PENDING bool SVGADXContext_IsSurfaceBound(uint32_t) { return false; }
PENDING bool SVGADXContext_CheckAll() { return true; }
