// Renderers and the guest's screens.
#include "mks/main/mksFrame.h"
#include "mks/main/mksLocks.h"
#include "mks/renderers/mksRenderOps.h"
#include "mks/swb/swbScreenComp.h"
#include "qev/pending/pending.h"

PENDING MKSRenderOps mksRenderOps;
PENDING uint32_t MKSRenderOps_DefineSurface(const MKSRenderSurface&, void*) {
    return MKS_RENDER_NO_ID;
}
PENDING void MKSRenderOps_DestroySurface(uint32_t) {}
PENDING const SWBScreen* SWBScreen_Define(const SWBScreenDef&) { return nullptr; }
PENDING void SWBScreen_Destroy(int32_t) {}
PENDING void SWBScreenComp_SetBackingSurface(int32_t, uint32_t) {}
PENDING void SWBScreenComp_SetPalette(int32_t, uint32_t) {}
PENDING void SWBScreenComp_AddDamage(int32_t, const miBox&) {}
PENDING void SWBScreenComp_DamageScreen(int32_t) {}
PENDING void MKSFrame_Request() {}
PENDING void MKS_AcquireLock() {}
PENDING void MKS_ReleaseLock() {}
