// Screens, windows, renderers and remote consoles: there are none.
#include "mks/main/mksControlMgr.h"
#include "mks/main/mksVmdb.h"
#include "mks/renderers/mksRenderOps.h"
#include "mks/swb/renderMain.h"
#include "mks/swb/swbCursor.h"
#include "mks/swb/swbScreen.h"
#include "mks/swb/swbScreenComp.h"
#include "mks/swb/swbWinComp.h"
#include "mks/swb/swbWindow.h"
#include "qev/pending/pending.h"

PENDING void RenderMain_LostRenderer() {}
PENDING void RenderMain_RecordingAction() {}
PENDING void RenderMain_ResetRendererAction() {}
PENDING void SWBWindow_DestroyMarked() {}
PENDING void SWBWindow_DestroyAll() {}
PENDING void SWBScreen_DestroyAll() {}
PENDING miBox SWBScreen_GetBoundingBox() { return {}; }
PENDING std::optional<SWBScreenDef> SWBScreen_GetInfo(int32_t) { return {}; }
PENDING std::optional<miPoint> SWBPoint_FromAbsolute(SWBAbsolute, const miBox&, SWBClamp) {
    return {};
}
PENDING std::optional<miPoint> SWBWindow_PointToGuest(uint32_t, miPoint) { return {}; }
PENDING uint32_t SWBScreenComp_Compose() { return 0; }
PENDING void SWBScreenComp_DamageAll() {}
PENDING uint32_t SWBScreenComp_GetPresentSurface(int32_t) { return MKS_RENDER_NO_ID; }
PENDING const miRegion& SWBScreenComp_GetDamage(int32_t) {
    static const miRegion nothing;
    return nothing;
}
PENDING const SWBScreen* SWBScreen_Get(int32_t) { return nullptr; }
PENDING const SWBScreen* SWBScreen_IterNext(uint32_t*) { return nullptr; }
PENDING miBox SWBScreen_GetRect(const SWBScreenDef&) { return {}; }
PENDING miPoint SWBScreen_LocalToGlobal(const SWBScreenDef&, miPoint point) { return point; }
PENDING bool SWBCursor_IsDefined() { return false; }
PENDING bool SWBCursor_IsVisible() { return false; }
PENDING const RasterCursor* SWBCursor_GetDefinition() { return nullptr; }
PENDING SWBCursorPosition SWBCursor_GetPosition() { return {}; }
PENDING std::unique_ptr<RasterCursor> SWBCursorImage_ToAlpha(const RasterCursor&, SWBInvert) {
    return nullptr;
}
PENDING void SWBScreenComp_ClearDamage() {}
PENDING void SWBWinComp_Compose(uint32_t) {}

PENDING std::string MKSVmdb_AddConnection(const MKSConsoleInfo&) { return {}; }
PENDING void MKSVmdb_RemoveConnection(const std::string&) {}
PENDING void MKSVmdb_UpdateConnectionLastInputTime(const std::string&, int64_t) {}
PENDING void MKSVmdb_SetListeningForConnections(bool) {}
PENDING void MKSVmdb_NotifyVNCConfig(bool, const MKSVNCSettings&, int) {}
PENDING void MKSControlMgr_NotifyVNCConnectionAdded(uint64_t) {}
PENDING void MKSControlMgr_NotifyVNCConnectionRemoved(uint64_t) {}
