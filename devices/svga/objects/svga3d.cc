/*
 * Runs the parts of the 3D device as one: it starts and ends them in order, drops their renderer
 * objects when the renderer changes, trims their caches and brings guest memory up to date for
 * checkpoints. It also decides when 3D can rest. Once nothing realized needs it, a timer posts a
 * request, and SVGA3d_CheckIdle looks again before it lets the renderer go. The timer's flag ties
 * these steps together, so each start, stop and expiry has to keep it right.
 */
#include "devices/svga/objects/svga3d.h"

#include "devices/svga/cmd/svgaFence.h"
#include "devices/svga/dx/svgaDX.h"
#include "devices/svga/memory/svgaGart.h"
#include "devices/svga/memory/svgaMob.h"
#include "devices/svga/memory/svgaOTable.h"
#include "devices/svga/memory/svgaTransfer.h"
#include "devices/svga/objects/svga3dGuestCaps.h"
#include "devices/svga/objects/svgaContext.h"
#include "devices/svga/objects/svgaDiscard.h"
#include "devices/svga/objects/svgaHB.h"
#include "devices/svga/objects/svgaSurface.h"
#include "devices/svga/objects/svgaVA.h"
#include "devices/svga/screen/svgaScreen.h"
#include "devices/svga/svga.h"
#include "devices/svga/svgaConfig.h"
#include "lib/log/log.h"
#include "mks/main/mks.h"
#include "mks/main/mksThread.h"
#include "mks/swb/renderMain.h"
#include "vmcore/memory/ovhdMem.h"

namespace {

// Ten seconds in microseconds.
constexpr int64_t kIdleDelayUs = 10'000'000;

// True while PostIdle is registered, and until SVGA3d_CheckIdle has handled its request. This
// keeps a second timer from being started meanwhile.
bool isIdleTimerSet = false;

bool HasObjects() { return svgaUser.gbObjects || svga3dGuestCaps.guest.values[SVGA3D_CAP_3D] != 0; }

// Nothing of the guest's needs a 3D renderer.
bool IsQuiet() {
    // The counts are equal only if each realized surface is a simple one. With 5 realized and 4
    // simple, the fifth still keeps 3D active.
    return SVGA3dContext_CountRealized() == 0 && SVGADX_CountHostContexts() == 0 &&
           SVGASurface_CountRealized() == SVGASurface_CountRealizedSimple();
}

void PostIdle(void*) {
    // Decides nothing itself. The state may have changed by the time the request is handled, so
    // SVGA3d_CheckIdle tests it again.
    if (SVGA_IsThreadRunning()) {
        SVGAThread_PostRequest(svgaUser.shared, SVGA_REQUEST_3D_IDLE);
    }
}

void StartIdleTimer() {
    // If this fails, the flag stays false and the next SVGA3d_UpdateIdleTimer tries again. Until
    // then 3D just stays active.
    isIdleTimerSet = MKSThread_RunLater(PostIdle, nullptr, kIdleDelayUs);
    if (!isIdleTimerSet) {
        Log("SVGA3d: Leaving 3d active: failed to register callback\n");
    }
}

void StopIdleTimer() {
    if (isIdleTimerSet) {
        MKSThread_Cancel(PostIdle, nullptr);
        isIdleTimerSet = false;
    }
}

// The guest's driver starts anew: nothing is kept.
void DestroyAll() {
    if (svgaUser.gbObjects) {
        // Has to come first: with the tables gone, destroying the objects below can't write
        // entries into the guest's memory.
        SVGAOTable_Reset();  // nothing is written back
        svgaUser.shared->screenTargetTable = 0;
    }
    SVGAGart_Disable();
    SVGAFence_Discard();
    // Contexts go before the surfaces that they have bound.
    SVGA3dContext_DestroyAll();
    SVGADX_DestroyAll();
    SVGAVA_DestroyAll();
    SVGASurface_DestroyAll();
    if (svgaUser.gbObjects) {
        SVGA3dShader_DestroyAll(SVGA3dUnbind::Yes);  // others have gone with their contexts
    }
    SVGADiscard_Clear();
    // Last, since the objects above refer to mobs.
    SVGAMob_FlushAll();
}

}  // namespace

void SVGA3d_SetPages(uint32_t category, uint32_t pages) {
    OvhdMem_SetPages(static_cast<int>(category), pages);
}

// ---- Power -------------------------------------------------------------------------------------

void SVGA3d_Init() {
    const bool has3D = SVGAConfig_3DEnabled();
    isIdleTimerSet = false;
    SVGAGart_SetMob(kSVGA3dNoId);
    SVGAOTable_Reset();
    SVGAMob_Init();
    SVGASurface_Init();
    // Surfaces and mobs are set up even without 3D, contexts aren't.
    if (has3D) {
        SVGA3dContext_Init();
    }
    SVGADiscard_Init();
    SVGA3dCaps_Init();
    SVGAHB_Init(has3D, SVGAConfig_GBObjects());
    SVGADX_Init(has3D);
    SVGAVA_Init(has3D && SVGAConfig_GBObjects() && mks.config.enableHardwareVideo);
}

void SVGA3d_Exit() {
    // Before anything is torn down, so that the timer can't expire into a device that is gone. The
    // exits below run in the reverse order of SVGA3d_Init.
    StopIdleTimer();
    DestroyAll();
    SVGAVA_Exit();
    SVGADX_Exit();
    SVGAHB_Exit();
    SVGA3dCaps_Exit();
    SVGADiscard_Exit();
    SVGA3dContext_Exit();
    SVGASurface_Exit();
    SVGAMob_Exit();
}

void SVGA3d_FifoOff() { DestroyAll(); }
void SVGA3d_DestroyObjects() { DestroyAll(); }

// ---- The renderer ------------------------------------------------------------------------------

void SVGA3d_BecomeActive() {
    RenderMain_SetWant3D(true);
    // Taken only after the renderer has been asked for, so the user lock isn't held during that
    // call.
    const SVGAUserLockScope lock;
    // The guest may have nothing realized yet. The timer then starts right away and 3D goes idle
    // again if it stays unused.
    SVGA3d_UpdateIdleTimer();
}

void SVGA3d_CheckIdle() {
    {
        const SVGAUserLockScope lock;
        // The timer has run out, so the flag must be cleared before any return. Otherwise no new
        // timer would ever start.
        isIdleTimerSet = false;
        // Something may have been realized since the request was posted. The next
        // SVGA3d_UpdateIdleTimer that finds things quiet starts over.
        if (!IsQuiet()) {
            return;
        }
        // While paused, the renderer is kept and the question is put off for another ten seconds.
        if (svgaUser.shared->paused != 0) {
            return StartIdleTimer();
        }
    }
    // The inner scope has released the user lock by now.
    RenderMain_SetWant3D(false);
}

void SVGA3d_UpdateIdleTimer() {
    // Called again while things are quiet, this leaves a running timer alone, so the ten seconds
    // count from when it was started.
    if (!IsQuiet()) {
        StopIdleTimer();
    } else if (!isIdleTimerSet && renderMainIn.has3D) {
        StartIdleTimer();
    }
}

void SVGA3d_BeforeRendererChange() {
    // Effects of fences are fetched while the renderer objects they may depend on still exist.
    SVGAFence_FetchEffects();
    SVGASurface_ReleaseAllHost();
    SVGA3dShader_UnbindAll();
    SVGA3dContext_UnrealizeAll();
    SVGADX_ReleaseHostResources();
    SVGAVA_DropRendererObjects();
    SVGAMob_FlushAll();
}

void SVGA3d_RendererLost() {
    const SVGAObjectTable<SVGASurface>& surfaces = SVGASurface_GetAll();
    SVGAObjectTableIter iter = SVGAObjectTable_IterFirst(surfaces);
    while (SVGASurface* const surface = SVGAObjectTable_IterNext(surfaces, &iter)) {
        // Nothing can be read back from a lost renderer, so HostNewer marks would promise contents
        // that nobody has.
        SVGAImageState_Free(surface);  // what the guest has is all there is
    }
}

// ---- Caches ------------------------------------------------------------------------------------

void SVGA3d_InvalidateAll() {
    SVGAFence_FetchEffects();
    // Contexts are saved before they are destroyed, so the guest can go on with them. DestroyAll
    // saves nothing.
    SVGA3dContext_SaveAndDestroyAll();
    SVGASurface_EvictAll();
    SVGA3dShader_DestroyAll(SVGA3dUnbind::Yes);
    SVGADX_EvictAll();
    SVGAVA_DestroyAll();
    SVGAMob_FlushAll();
}

void SVGA3d_Maintain() {
    SVGA3dShader_Reclaim();
    // Goes in two steps: surfaces without a renderer's side are cheap to evict and go first. Only
    // if that isn't enough are all evicted.
    if (SVGASurface_NeedsMaintenance()) {
        SVGASurface_EvictUnrealized();
        if (SVGASurface_NeedsMaintenance()) {
            SVGASurface_EvictAll();
            // The screens' targets were evicted as well, and must be fetched anew.
            SVGAScreen_RefreshTargets();
        }
    }
    if (SVGADiscard_NeedsTrim()) {
        SVGADiscard_Clear();
    }
    if (SVGAMob_NeedsTrim()) {
        SVGAMob_FlushAll();
    }
    SVGA3dContext_Reclaim();
    SVGADX_MaintainTables();
    SVGAVA_Reclaim();
}

void SVGA3d_FlushSurfaces() {
    SVGASurface_ReleaseAllHost();
    SVGAScreen_RefreshTargets();
}

// ---- Screen targets ----------------------------------------------------------------------------

bool SVGA3d_HasScreenTargetTable() { return SVGAOTable_Get(SVGA_OTABLE_SCREENTARGET).IsSet(); }

bool SVGA3d_ReadScreenTarget(uint32_t id, SVGAScreenTarget* entry) {
    // The entry is read as raw bytes, so the layout of SVGAScreenTarget is the layout of the
    // guest's table and can't be changed freely.
    return SVGAOTable_ReadEntry(SVGA_OTABLE_SCREENTARGET, id,
                                {reinterpret_cast<uint8_t*>(entry), sizeof *entry});
}

bool SVGA3d_WriteScreenTarget(uint32_t id, const SVGAScreenTarget& entry) {
    return SVGAOTable_WriteEntry(SVGA_OTABLE_SCREENTARGET, id,
                                 {reinterpret_cast<const uint8_t*>(&entry), sizeof entry});
}

bool SVGA3d_IsScreenTarget(uint32_t sid, uint32_t width, uint32_t height) {
    const SVGASurface* const surface = SVGASurface_GetActive(sid);
    // The size must match exactly; a larger surface is refused too.
    return surface != nullptr && surface->Has(SVGA3D_SURFACE_SCREENTARGET) &&
           surface->extent.width == width && surface->extent.height == height;
}

uint32_t SVGA3d_GetHostSurface(uint32_t sid, uint32_t width, uint32_t height) {
    if (!SVGA3d_IsScreenTarget(sid, width, height)) {
        return kSVGA3dNoId;
    }
    // The check above has just found this surface active, hence no test for null.
    SVGASurface* const surface = SVGASurface_Lookup(sid);
    if (!SVGASurface_IsRenderable(*surface)) {
        // The renderer can't show it yet. The request asks for 3D, and the caller gets no surface
        // for now and has to come again later.
        SVGAThread_PostRequest(svgaUser.shared, SVGA_REQUEST_3D_ACTIVE);
        return kSVGA3dNoId;
    }
    return SVGASurface_Realize(surface) ? surface->hostSid : kSVGA3dNoId;
}

// ---- Checkpoints -------------------------------------------------------------------------------

bool SVGA3d_HasGart() { return SVGAGart_GetMob() != kSVGA3dNoId; }

void SVGA3d_CheckpointPhase(CheckpointMode mode) {
    // Without objects there is nothing to save, and 3D parts are left alone.
    if (!HasObjects()) {
        return;
    }
    if (mode == CHECKPOINT_MODE_STUNNING) {
        // Guest memory has everything afterwards.
        SVGASurface_ReadbackAllSurfaces();
        // Contexts and tables are written after the surfaces, and the mobs are flushed last,
        // because the steps before may still write through them.
        SVGA3dContext_SaveAll();
        SVGADX_ReadbackAll();
        SVGAOTable_FlushAllEntries();
        SVGAMob_FlushAll();
    } else if (mode == CHECKPOINT_MODE_RESTORE_SYNC) {
        // After a restore, the mapping has to be made again from the mob that was saved.
        SVGAGart_Remap();
    }
}

uint64_t SVGA3d_GetCheckpointSize() { return SVGASurface_GetDefinedBytes(); }
