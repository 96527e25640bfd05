/*
 * Passes a change of a screen, a window or the pointer to the modules that depend on it, by direct
 * calls on the caller's thread. The order of the calls matters, and so does which of them run
 * under mksInputLock.
 */
#include "mks/swb/swbListeners.h"

#include "mks/backends/vnc/vncSwb.h"
#include "mks/input/mksGamingMouse.h"
#include "mks/main/mksLocks.h"
#include "mks/renderers/mksRenderRecord.h"
#include "mks/role/local/mksRoleLocal.h"
#include "mks/swb/hwinMuxMain.h"
#include "mks/swb/swbInt.h"
#include "mks/swb/swbWinComp.h"

// The compositor comes first, since most others ask it for the new picture; the user interface
// comes last and finds everything in place.
void SWBListeners_ScreenChanged(const SWBScreen& screen, uint32_t changes) {
    SWBScreenComp_ScreenChanged(screen, changes);
    WinBSOD_ScreenChanged(screen, changes);
    MKSCursorPosition_ScreenChanged(screen, changes);
    MKSRenderRecord_ScreensChanged(screen, changes);
    VNCSWB_ScreenChanged(screen.id, changes);
    SWBVmdb_SWBManageScreen(screen, changes);
    SWBVmdbLegacyScreenChanged(screen, changes);
    MKSRole_NoteScreenSize();
    SWBWinComp_ScreenChanged(changes);
    MKSControlMgr_SendScreen(screen, changes);
}

void SWBListeners_WindowChanged(const SWBWindow& window, uint32_t changes) {
    // What moves the pointer's image: where the window is, and whether it wants the pointer.
    constexpr uint32_t kCursorChanges = SWB_WINDOW_DEFINED | SWB_WINDOW_DESTROYED |
                                        SWB_WINDOW_SOURCE_RECT | SWB_WINDOW_DEST | SWB_WINDOW_HOST |
                                        SWB_WINDOW_MOUSE_ENABLED;
    HWinMux_DefineWindow(window, changes);
    SWBWinComp_WindowChanged(window, changes);
    MKSCursorPosition_WindowChanged(window, changes);
    // Other changes of a window leave the host's pointer alone.
    if (changes & kCursorChanges) {
        MKSHostCursor_WindowChanged(window, changes);
    }
    MKSRole_RefreshDeviceLEDs();
}

void SWBListeners_CursorChanged() {
    // Composition runs before the input lock is taken, and the VNC back-end after it is released,
    // so the lock covers just the two calls between them.
    SWBWinComp_CursorChanged();
    {
        const ExclLockScope lock(mksLocks.mksInputLock);
        MKSGamingMouse_CursorChanged();
        MKSHostCursor_CursorChanged();
    }
    VNCSWB_UpdateCursor();
}

void SWBListeners_CursorMoved() {
    {
        // Taken for these two calls and released before MKSX_CursorMoved, which must run without
        // it.
        const ExclLockScope lock(mksLocks.mksInputLock);
        MKSGamingMouse_CursorChanged();
        MKSHostCursor_CursorMoved();
    }
    MKSX_CursorMoved();
    VNCSWB_UpdateCursorPosition();
}
