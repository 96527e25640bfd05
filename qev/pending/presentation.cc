// Remote consoles, the host's windows, and who listens to changes of the screens: there are none.
#include "mks/backends/vnc/vncSwb.h"
#include "mks/main/mksRemoteMgr.h"
#include "mks/main/swbvmdb.h"
#include "mks/renderers/mksRenderRecord.h"
#include "mks/swb/swbListeners.h"
#include "mks/x11/xConnection.h"
#include "qev/pending/pending.h"

PENDING void WinBSOD_ScreenChanged(const SWBScreen&, uint32_t) {}
PENDING void MKSCursorPosition_ScreenChanged(const SWBScreen&, uint32_t) {}
PENDING void SWBVmdb_SWBManageScreen(const SWBScreen&, uint32_t) {}
PENDING void SWBVmdbLegacyScreenChanged(const SWBScreen&, uint32_t) {}
PENDING void MKSControlMgr_SendScreen(const SWBScreen&, uint32_t) {}
PENDING void MKSCursorPosition_WindowChanged(const SWBWindow&, uint32_t) {}
PENDING void MKSHostCursor_WindowChanged(const SWBWindow&, uint32_t) {}
PENDING void MKSVmdb_UpdateLocalConsole(const SWBWindow&, uint64_t, uint64_t) {}
PENDING void MKSVmdb_RemoveLocalConsole(const SWBWindow&) {}
PENDING void MKSCursorPosition_CursorChanged() {}
PENDING void MKSHostCursor_CursorChanged() {}
PENDING void MKSCursorPosition_CursorMoved() {}
PENDING void MKSHostCursor_CursorMoved() {}
PENDING void MKSX_CursorMoved() {}
PENDING std::optional<SWBOverlayBitmap> SWBVmdb_ReadWindowOverlayBitmap(uint32_t) {
    return std::nullopt;
}

PENDING void VNCSWB_UpdateScreen(int32_t) {}
PENDING void MKSRemoteMgr_Tick() {}
PENDING void MKSRemoteMgr_SetLEDs(uint8_t) {}
PENDING void MKSRemoteMgr_SetPointerPosition(int32_t, int32_t) {}
PENDING void MKSRemoteMgr_SendClipboard(std::string_view) {}
PENDING MKSConsoleListing MKSRemoteMgr_ListConsoles() { return {}; }
PENDING uint64_t MKSRemoteMgr_FindConsoleByLabel(std::string_view) { return MKS_NO_CONSOLE; }
PENDING void MKSRemoteMgr_RequestClose(uint64_t) {}
PENDING void VNCSWB_ScreenChanged(int32_t, uint32_t) {}
PENDING void VNCSWB_UpdateCursor() {}
PENDING void VNCSWB_UpdateCursorPosition() {}

PENDING void MKSRenderRecord_Request(MKSRecordRequest) { LOG_PENDING_ONCE(); }
PENDING bool MKSRenderRecord_IsChangePending() { return false; }
PENDING void MKSRenderRecord_Apply() {}
PENDING void MKSRenderRecord_ScreensChanged(const SWBScreen&, uint32_t) {}

PENDING bool XConnection_ConnectHost() { return false; }
PENDING void XConnection_DisconnectHost() {}
PENDING void XConnection_Refresh() {}
