// Screens, windows, renderers and remote consoles: there are none.
#include "mks/backends/vnc/vncSwb.h"
#include "mks/main/mksRemoteMgr.h"
#include "mks/swb/renderMain.h"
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
PENDING uint32_t SWBScreenComp_Compose() { return 0; }
PENDING void SWBScreenComp_DamageAll() {}
PENDING void SWBScreenComp_ClearDamage() {}
PENDING void SWBWinComp_Compose(uint32_t) {}

PENDING void VNCSWB_UpdateScreen(int32_t) {}
PENDING void MKSRemoteMgr_Tick() {}
PENDING void MKSRemoteMgr_SetLEDs(uint8_t) {}
PENDING void MKSRemoteMgr_SendClipboard(std::string_view) {}
PENDING MKSConsoleListing MKSRemoteMgr_ListConsoles() { return {}; }
PENDING uint64_t MKSRemoteMgr_FindConsoleByLabel(std::string_view) { return MKS_NO_CONSOLE; }
PENDING void MKSRemoteMgr_RequestClose(uint64_t) {}
