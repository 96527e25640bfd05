// The graphics adapter's 3D.
#include "devices/svga/svga3d.h"
#include "devices/svga/svga3dGuestCaps.h"
#include "devices/svga/svgaScreen.h"
#include "qev/pending/pending.h"

// Reports that there is no 3D and answers questions about surfaces and screen targets with false
// or kSVGA3dNoId. Only SVGA3d_Init and SVGA3d_Exit do any work: they pass the call on to the
// capabilities, which are thus still set up and taken down.
PENDING bool SVGA3d_IsBuilt() { return false; }
PENDING void SVGA3d_Init() { SVGA3dCaps_Init(); }
PENDING void SVGA3d_Exit() { SVGA3dCaps_Exit(); }
PENDING void SVGA3d_FifoOff() {}
PENDING void SVGA3d_BecomeActive() {}
PENDING void SVGA3d_CheckIdle() {}
PENDING void SVGA3d_Reclaim() {}
PENDING void SVGA3d_FlushSurfaces() {}
PENDING void SVGA3d_DestroyObjects() {}
PENDING void SVGA3d_BeforeRendererChange() {}
PENDING void SVGA3d_RendererLost() {}
PENDING bool SVGA3d_HasScreenTargetTable() { return false; }
// The target isn't filled in, so a caller must not use it after false.
PENDING bool SVGA3d_ReadScreenTarget(uint32_t, SVGAScreenTarget*) { return false; }
PENDING bool SVGA3d_WriteScreenTarget(uint32_t, const SVGAScreenTarget&) { return false; }
PENDING bool SVGA3d_IsScreenTarget(uint32_t, uint32_t, uint32_t) { return false; }
PENDING uint32_t SVGA3d_GetHostSurface(uint32_t) { return kSVGA3dNoId; }
PENDING bool SVGA3d_HasGart() { return false; }
// Done, not a failure, so this part doesn't stop a checkpoint; the size reported below is zero to
// match.
PENDING CheckpointResult SVGA3d_Checkpoint(CheckpointState*) { return CHECKPOINT_DONE; }
PENDING void SVGA3d_CheckpointPhase(CheckpointMode) {}
PENDING uint64_t SVGA3d_GetCheckpointSize() { return 0; }
