// Who hears of changes to screens, windows and the pointer, beside those that have headers of their
// own. Each call is defined by the module whose name it has; the order is in swbListeners.cc.
//
// On the thread that made the change, with the MKS lock held and "swbDataLock" not. `changes` are
// SWBScreenChange or SWBWindowChange bits.
#pragma once

#include <cstdint>

#include "mks/swb/swbScreen.h"
#include "mks/swb/swbWindow.h"

void SWBScreenComp_ScreenChanged(const SWBScreen& screen, uint32_t changes);
void WinBSOD_ScreenChanged(const SWBScreen& screen, uint32_t changes);
void MKSCursorPosition_ScreenChanged(const SWBScreen& screen, uint32_t changes);
void SWBVmdb_SWBManageScreen(const SWBScreen& screen, uint32_t changes);
void SWBVmdbLegacyScreenChanged(const SWBScreen& screen, uint32_t changes);
void SWBWinComp_ScreenChanged(uint32_t changes);
void MKSControlMgr_SendScreen(const SWBScreen& screen, uint32_t changes);

void SWBWinComp_WindowChanged(const SWBWindow& window, uint32_t changes);
void MKSCursorPosition_WindowChanged(const SWBWindow& window, uint32_t changes);
void MKSHostCursor_WindowChanged(const SWBWindow& window, uint32_t changes);
// The window's entry in the list of local consoles; `backendWindow` is the back-end's own window.
void MKSVmdb_UpdateLocalConsole(const SWBWindow& window, uint64_t hostWindow,
                                uint64_t backendWindow);
void MKSVmdb_RemoveLocalConsole(const SWBWindow& window);

// The pointer's image, and its position. With "mksInputLock" held, too.
void MKSHostCursor_CursorChanged();
void MKSHostCursor_CursorMoved();
// Without it.
void MKSX_CursorMoved();
