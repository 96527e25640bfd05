// What the MKS calls of its own parts that aren't built: grab, filters, tree database, screenshots,
// and GL.
#include "mks/main/mks.h"
#include "mks/input/mksCursorPosition.h"
#include "mks/input/mksFilters.h"
#include "mks/input/mksGamingMouse.h"
#include "mks/input/mksGrab.h"
#include "mks/input/mksKeyboard.h"
#include "mks/main/mksScreenShotMgr.h"
#include "mks/main/mksVmdb.h"
#include "mks/main/swbvmdb.h"
#include "mks/renderers/gl/glHost.h"
#include "qev/pending/pending.h"

PENDING void GLHost_MakeCurrent() {}
PENDING void GLHost_ReleaseCurrent() {}
PENDING void SWBVmdbSignalFence() {}

PENDING bool MKSScreenShotMgr_Queue(MKSScreenShotOf, MKSScreenShotDoneFn, void*) {
    LOG_PENDING_ONCE();
    return false;
}
PENDING void MKSScreenShotMgr_Serve() {}
PENDING std::vector<MKSScreenShot> MKSScreenShotMgr_Capture(MKSScreenShotOf) { return {}; }

PENDING std::string MKSVmdb_X11GetDisplay() { return {}; }
PENDING std::vector<MKSX11Auth> MKSVmdb_X11GetAuth() { return {}; }
PENDING void MKSVmdb_UpdateLEDs(uint32_t) {}
PENDING void MKSVmdb_NotifySVGALimits(const MKSScreenLimits&) {}

PENDING bool MKS_IsGrabbed() { return false; }
PENDING bool MKS_Grab(MKSGrabCause, uint32_t, miPoint) { return false; }
PENDING void MKS_Ungrab(MKSUngrab) {}
PENDING bool MKS_WasUngrabHard() { return true; }
PENDING std::optional<miPoint> MKS_WarpCursorIntoWindow(uint32_t) { return std::nullopt; }
PENDING void MKS_Release(bool) {}
PENDING void MKS_ResetGrab() {}
PENDING void MKS_PanicRelease() {}

PENDING void MKSCursorPosition_SetGuestCursor(int32_t, int32_t, int32_t) {}
PENDING void MKSCursorPosition_SetGuestCursorEnabled(bool) {}
PENDING void MKSCursorPosition_SetBackdoorPosition(int32_t, int32_t, MKSPositionCount) {}
PENDING bool MKSCursorPosition_IsUngrabScheduled() { return false; }
PENDING uint32_t MKSCursorPosition_GetGrabWindow() { return UINT32_MAX; }
PENDING bool MKSCursorPosition_NeedsConfine(bool) { return false; }
PENDING void MKSInput_SendGrabKey(uint32_t, uint32_t, bool, uint8_t) {}
PENDING void MKSCursorPosition_ForgetGrabWindow() {}
PENDING void MKSGamingMouse_SetGuestState(uint32_t) {}
PENDING uint32_t MKSGamingMouse_GetGuestState() { return 2; }
PENDING void MKSGamingMouse_Reset() {}
PENDING void MKSGamingMouse_SetPolicy(MKSMousePolicy) {}
PENDING void MKSCursorPosition_SetButtonDownUngrab(bool) {}
PENDING void MKSGamingMouse_CursorChanged() {}
PENDING bool MKSGamingMouse_IsAbsolute() { return false; }

#define PENDING_FILTER(name) \
    PENDING bool name(MKSInputEvent*, MKSInputFollowUps*) { return true; }
PENDING_FILTER(MKSGamingMouse_SanitizerFilter)
PENDING_FILTER(MKSCursorPosition_Filter)
PENDING_FILTER(MKSGamingMouse_Filter)
PENDING_FILTER(MKSQuote_Filter)
PENDING_FILTER(MKSHardUngrab_Filter)
PENDING_FILTER(MKSRemapper_Filter)
PENDING_FILTER(MKSKeyDelayer_DelayerFilter)
PENDING_FILTER(MKSOneToOneMapper_Filter)
PENDING_FILTER(MKSKeyDelayer_EaterFilter)
PENDING_FILTER(MKSHostCursor_Filter)
PENDING_FILTER(MKSCoordinateConverter_Filter)
PENDING_FILTER(MKSKeyDelayer_TimeDelayerFilter)
PENDING void MKSRemapper_RunCallbacks() {}

PENDING std::string MKSVmdb_AddConnection(const MKSConsoleInfo&) { return {}; }
PENDING void MKSVmdb_RemoveConnection(const std::string&) {}
PENDING void MKSVmdb_UpdateConnectionLastInputTime(const std::string&, int64_t) {}
PENDING void MKSVmdb_SetListeningForConnections(bool) {}
PENDING void MKSVmdb_NotifyVNCConfig(bool, const MKSVNCSettings&, int) {}
