// What the graphics adapter calls of the screens beside what the VGA does.
#include "mks/main/mks.h"
#include "mks/main/mksFrame.h"
#include "mks/main/mksLocks.h"
#include "mks/renderers/mksRenderOps.h"
#include "mks/swb/swbCursor.h"
#include "mks/swb/swbScreenComp.h"
#include "qev/pending/pending.h"

// Accepts the adapter's requests about frames, cursors and trackers without acting on them. The
// lock calls take no lock, so they keep no two threads apart. Calls with a result give one that
// stands for nothing, such as a null surface or the tracker -1.
PENDING void MKSFrame_RequestWithDelay() {}
PENDING void MKSFrame_SetWatching(MKSFrameWatcher, bool) {}
PENDING void MKS_AcquireGLLock() {}
PENDING void MKS_AcquireGLLockSVGA() {}
PENDING void MKS_ReleaseGLLock() {}
PENDING void MKS_NotifySVGALimits(const MKSScreenLimits&) {}
PENDING void MKS_RunActions() {}
PENDING const MKSRenderSurface* MKSRenderOps_GetSurface(uint32_t) { return nullptr; }
// The buffer isn't written, so the caller finds its earlier bytes there.
PENDING void MKSRenderOps_ReadSurfaceToBuffer(const MKSRenderImageId&, void*, uint32_t) {}
PENDING void SWBCursor_Define(const SWBCursorDefinition&) {}
PENDING void SWBCursor_SetPalette(std::span<const uint32_t>) {}
PENDING void SWBCursor_Undefine() {}
PENDING int32_t SWBScreenComp_AddTracker(int32_t, SWBDamageAlign, uint32_t) { return -1; }
PENDING void SWBScreenComp_ClearTracker(int32_t, int32_t) {}
PENDING void SWBScreenComp_RemoveTracker(int32_t, int32_t) {}
// The result is a reference, so the region is static to outlive the call; all trackers share it.
PENDING const miRegion& SWBScreenComp_GetTrackerRegion(int32_t, int32_t) {
    static const miRegion none;
    return none;
}
PENDING void SWBScreen_SetFullscreenHint(int32_t, bool) {}
