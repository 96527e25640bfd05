// The grab.
//
// MKS_Release may come from any thread while another one grabs or ungrabs. So it frees the host's
// devices at once, and leaves the rest to an ungrab on the MKS thread; and a grab looks at its end
// whether it has been overtaken.
#include "mks/input/mksGrab.h"

#include <algorithm>
#include <atomic>
#include <optional>
#include <utility>

#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/sig/sig.h"
#include "mks/input/mksBackdoorPtr.h"
#include "mks/input/mksCursorPosition.h"
#include "mks/input/mksGamingMouse.h"
#include "mks/input/mksInputSource.h"
#include "mks/input/mksKeyboard.h"
#include "mks/input/mksMouse.h"
#include "mks/main/mks.h"
#include "mks/main/mksControlMgr.h"
#include "mks/main/mksGuestState.h"
#include "mks/main/mksLocks.h"
#include "mks/main/mksModules.h"
#include "mks/main/mksThread.h"
#include "mks/main/mksVmdb.h"
#include "mks/role/local/mksRoleLocal.h"
#include "mks/swb/swbWindow.h"
#include "mks/x11/mksX.h"

namespace {

// Releases nest, so this is a count. MKS_PanicRelease adds one that it doesn't take back.
std::atomic<uint32_t> releases = 0;  // in force: no grab is accepted
std::atomic<bool> isGrabbed = false;
std::atomic<bool> isUnityGrabbed = false;
// Any thread may clear this through MKS_Release. Since the count of releases can be back at 0 by
// the time a grab ends, this is what still tells that a release came in between.
std::atomic<bool> holdsDevices = false;  // for the current grab
// Whoever turns this from true to false does the ungrab, so OnScheduledUngrab and FinishRelease
// can't both do it for one release.
std::atomic<bool> isUngrabScheduled = false;

// Under the MKS lock.
bool lastUngrabWasHard = true;
bool isWarping = false;  // a grab by motion waits for the guest's pointer

enum class Warp { Needed, Done };

// ---- Ungrab ------------------------------------------------------------------------------------

void FreeDevices(bool release) {
    MKSKeyboard_Ungrab(release);
    MKSMouse_Ungrab(release);
    holdsDevices = false;
}

void PublishUngrab() {
    MKSControlMgr_SendGrabState();
    MKSVmdb_UpdateGrabState(lastUngrabWasHard ? MKSGrabState::UngrabbedHard
                                              : MKSGrabState::UngrabbedSoft);
}

// The host's pointer goes on where the guest's was.
void MovePointerOut() {
    if (const std::optional<SWBWindowPoint> cursor = MKSCursorPosition_GetWindowPoint()) {
        MKS_Log(1, "MKS_Ungrab cursor warp window: %d (%d, %d).\n",
                static_cast<int>(cursor->window.id), cursor->point.x, cursor->point.y);
        MKSX_WarpPointer(cursor->window.id, cursor->point);
    } else {
        MKS_Log(1, "MKSGrab: Failed to get window coordinates\n");
    }
}

enum class MovesPointer : bool { No, Yes };

void Ungrab(MKSUngrab kind, MovesPointer movesPointer) {
    if (!mks.poweredOn) {
        MKS_Log(1, "MKSGrab: Ungrab attempt while not powered on.\n");
        return;
    }
    if (!mks.hostBackendPresent) {
        MKS_Log(1, "MKSGrab: Ungrab attempt without a host backend.\n");
        return;
    }
    FreeDevices(false);
    if (isGrabbed) {
        // In relative mode the guest's pointer has moved on without the host's, so the host's is
        // brought to it.
        if (movesPointer == MovesPointer::Yes && !MKSGamingMouse_IsAbsolute()) {
            MovePointerOut();
        }
        isWarping = false;
        MKSBackdoorPtr_CancelWarp();
        isGrabbed = false;
        lastUngrabWasHard = kind == MKSUngrab::Hard;
        // The guest gets no more events from the host's keys, so those still held would stay down
        // for it.
        MKSKeyboard_ReleaseAll(MKS_INPUT_RELEASE_ALL);
        MKSMouse_ReleaseButtons();  // the host keeps to itself when they go up
        MKSRole_NotifyUngrab();
    } else {
        MKS_Log(1, "MKSGrab: Ungrab attempt while already ungrabbed.\n");
        // A later soft ungrab doesn't weaken a hard one: true with Motion stays true, and false
        // with Hard becomes true. The result is published below even though there was no grab to
        // end.
        lastUngrabWasHard |= kind == MKSUngrab::Hard;
    }
    PublishUngrab();
}

void OnScheduledUngrab(void*) {
    const MKSLockScope lock;
    if (isUngrabScheduled.exchange(false)) {
        // The host's pointer has been free since the release and may have moved, so it is left
        // where it is.
        Ungrab(MKSUngrab::Hard, MovesPointer::No);
    }
}

// What a release has left to do.
void FinishRelease() {
    // Grab and MKS_Ungrab do the pending ungrab first through this. If it ran later, it would end
    // the new grab.
    if (isUngrabScheduled.exchange(false)) {
        MKSThread_Cancel(OnScheduledUngrab, nullptr);
        Ungrab(MKSUngrab::Hard, MovesPointer::No);
    }
}

// ---- Grab --------------------------------------------------------------------------------------

struct Refusal {
    uint32_t level;
    const char* reason;
};

std::optional<Refusal> CheckPlace(uint32_t windowId, miPoint point) {
    const SWBWindow* const window = SWBWindow_Get(windowId);
    // Comes first, as the other checks read the window. Each check returns at once, so the first
    // reason found is the one logged.
    if (window == nullptr) {
        return Refusal{4, "MKSGrab: Grab without window.  Ignored.\n"};
    }
    if (!Rect_ContainsPoint({0, 0, window->hostWidth, window->hostHeight}, point)) {
        return Refusal{4, "MKSGrab: Grab attempt at point outside window.  Ignored.\n"};
    }
    if (SWBWindow_InUngrabRegion(windowId, point)) {
        return Refusal{4, "MKSGrab: Grab attempt at point in ungrab region.  Ignored.\n"};
    }
    if ((window->flags & SWB_WINDOW_ENABLE_MOUSE) == 0) {
        return Refusal{4, "MKSGrab: Grab attempt into non input window.  Ignored.\n"};
    }
    if ((window->flags & SWB_WINDOW_ALLOW_GRAB) == 0) {
        return Refusal{4,
                       "MKSGrab: Grab attempt into a window without MKSWF_ALLOW_MKS_GRAB flag.  "
                       "Ignored.\n"};
    }
    return std::nullopt;
}

std::optional<Refusal> CheckWishes(MKSGrabCause cause) {
    const MKSGrabPrefs& prefs = mks.grabPrefs;
    switch (cause) {
        case MKSGrabCause::Motion:
            if (!prefs.motionGrab) {
                return Refusal{
                    5, "MKSGrab: Ignoring motion grab attempt.  pref.motionGrab is FALSE.\n"};
            }
            // True from power-on, too, so the first grab after it needs a click, a key or a
            // request.
            if (lastUngrabWasHard) {
                return Refusal{
                    5, "MKSGrab: Ignoring motion grab attempt.  Last ungrab was hardUngrab.\n"};
            }
            if (!MKSGamingMouse_IsAbsolute() && !mks.config.allowRelativeMotionGrab) {
                return Refusal{4, "RelativeMotionGrab diabled by config option.\n"};
            }
            return std::nullopt;
        case MKSGrabCause::Click:
            if (!prefs.grabOnMouseClick) {
                return Refusal{5,
                               "MKSGrab: Attempted grab on mouse click with pref.grabOnMouseClick "
                               "disabled.  Ignored.\n"};
            }
            return std::nullopt;
        case MKSGrabCause::Key:
            if (!prefs.grabOnKeyPress) {
                return Refusal{5,
                               "MKSGrab: Attempted grab on key press with "
                               "pref.grabOnKeyPressdisabled.  Ignored.\n"};
            }
            return std::nullopt;
        case MKSGrabCause::Request:
            return std::nullopt;
    }
    return std::nullopt;
}

bool IsRefused(MKSGrabCause cause, uint32_t windowId, miPoint point) {
    if (!mks.poweredOn) {
        MKS_Log(1, "MKSGrab: Grab attempt while not powered on.  Ignoring.\n");
        return true;
    }
    if (const uint32_t count = releases; count != 0) {
        MKS_Log(4, "MKSGrab: Grab attempted while mks.release is %d.  Ignoring.\n",
                static_cast<int>(count));
        return true;
    }
    if (isGrabbed) {
        MKS_Log(4, "MKSGrab: Grab attempt while already grabbing.  Ignored.\n");
        return true;
    }
    std::optional<Refusal> refusal = CheckPlace(windowId, point);
    refusal = refusal ? refusal : CheckWishes(cause);
    if (refusal) {
        MKS_Log(refusal->level, "%s", refusal->reason);
    }
    return refusal.has_value();
}

bool Grab(MKSGrabCause cause, Warp warp, uint32_t windowId, miPoint point);

void OnWarped(uint32_t windowId, miPoint point) {
    // When a callback comes late, an ungrab or another grab has cleared isWarping in the meantime,
    // and there is no longer a grab to finish.
    if (!std::exchange(isWarping, false)) {
        Log("MKSGrab: Ignoring spurious async grab callback.\n");
    } else if (!Grab(MKSGrabCause::Motion, Warp::Done, windowId, point)) {
        // Grab has run its checks a second time, because the window or the wishes may have changed
        // during the wait. When they refuse now, the warp is withdrawn.
        MKSBackdoorPtr_CancelWarp();
    }
}

// The guest's pointer must be where the host's is before the guest gets its movement.
bool BeginWarp(uint32_t windowId, miPoint point) {
    MKS_Log(2, "MKSGrab: motion grabbing delayed\n");
    MKSRole_NoteGrabStarted();
    // The grab goes on in OnWarped. Until then MKS_Grab has answered true while MKS_IsGrabbed
    // still says false.
    isWarping = MKSBackdoorPtr_RequestWarp(windowId, point, OnWarped);
    MKS_Log(isWarping ? 3 : 4, isWarping ? "MKSGrab: Async grab attempt\n"
                                         : "MKSGrab: Grab attempt failed to start async grab\n");
    return isWarping;
}

bool TakeDevices() {
    // Set before the devices are asked for: a release that comes meanwhile clears it, and setting
    // it afterwards would wipe out that sign.
    holdsDevices = true;
    if (!MKSMouse_Grab()) {
        Warning("MKSGrab: Failed to grab MKS Mouse!\n");
    } else if (!MKSKeyboard_Grab()) {
        Warning("MKSGrab: Failed to grab MKS Keyboard!\n");
        // Both or neither: the mouse that was just taken is given back.
        MKSMouse_Ungrab(false);
    } else {
        return true;
    }
    holdsDevices = false;
    return false;
}

// A click where the host's pointer is, without a button: the guest's pointer goes there.
void SendGrabClick(miPoint hostPoint) {
    MKSInputSource* const source = MKSInputSource_Create(MKSInputSlot::GrabClick);
    // By the grab flag MKSGamingMouse_SanitizerFilter lets the position pass, and
    // MKSGamingMouse_Filter drops it when the guest gets movement.
    source->pending.flags = MKS_INPUT_HOST_DEVICE | MKS_INPUT_GRAB_CLICK;
    source->pending.absolute = true;
    source->pending.x = hostPoint.x;
    source->pending.y = hostPoint.y;
    MKSInputSource_Commit(source);
    MKSInputSource_Destroy(source);
}

void FinishGrab(uint32_t windowId, miPoint point) {
    MKS_Log(3, "MKSGrab: Applying initial host update of guest LEDs.\n");
    MKSKeyboard_SetLEDs(MKS_GetGuestLEDs());
    MKS_Log(4, "MKSGrab: Notifying mksControlMgr about the grab.\n");
    MKSControlMgr_SendGrabState();
    MKS_Log(4, "MKSGrab: Notifying VMDB about the grab.\n");
    MKSVmdb_UpdateGrabState(MKSGrabState::Grabbed);
    MKS_Log(4, "MKSGrab: Requesting the host selection.\n");
    MKS_RequestHostSelection();
    if (const std::optional<miPoint> hostPoint = SWBWindow_ToHostPoint(windowId, point)) {
        MKS_Log(4, "MKSGrab: Sending the grab mouse event.\n");
        SendGrabClick(*hostPoint);
    }
    MKS_Log(4, "MKSGrab: Running role-specific grab hooks.\n");
    MKSRole_NotifyGrab();
    MKS_Log(3, "%s: grab completed.\n", "MKSDoGrab");
    // A release from another thread may have freed the devices before they were fully taken, so
    // they are freed again. holdsDevices catches a release that has already ended, the count one
    // that is still in force. Clearing isGrabbed is left to the ungrab that MKS_Release schedules.
    if (!holdsDevices || releases != 0) {
        Log("MKSGrab: Grab attempt interrupted by release.\n");
        if (mks.hostBackendPresent) {
            FreeDevices(true);
        }
    }
}

// A motion grab in relative mode passes here twice: with Needed it stops at BeginWarp, and with
// Done it comes back from OnWarped. Other grabs go straight through. False means that the checks
// refused or that the warp couldn't begin. Failures further down answer true, so MKS_IsGrabbed has
// to tell whether the grab holds.
bool Grab(MKSGrabCause cause, Warp warp, uint32_t windowId, miPoint point) {
    if (IsRefused(cause, windowId, point)) {
        return false;
    }
    const bool isMotion = cause == MKSGrabCause::Motion;
    if (isMotion && warp == Warp::Needed) {
        if (!MKSGamingMouse_IsAbsolute()) {
            return BeginWarp(windowId, point);
        }
        MKS_Log(2, "MKSGrab: motion grabbing immediately (absolute cursor mode)\n");
    }
    MKS_Log(2, "%s: windowId %d (%d, %d) type=%d\n", "MKSGrabWithChecks",
            static_cast<int>(windowId), point.x, point.y, static_cast<int>(cause));
    // This grab overtakes a motion grab that still waits, whose callback OnWarped will then
    // ignore.
    if (std::exchange(isWarping, false)) {
        MKSBackdoorPtr_CancelWarp();
    }
    FinishRelease();
    if (!MKSCursorPosition_SetGrabWindow(windowId, point,
                                         isMotion ? MKSGrabByMotion::Yes : MKSGrabByMotion::No)) {
        MKS_Log(4, "MKSGrab: Grab attempt failed NotifyGrab in MKSCursorPosition.\n");
        return true;
    }
    MKSBackdoorPtr_BeginGrabWarp(windowId, point);
    isGrabbed = true;
    if (TakeDevices()) {
        FinishGrab(windowId, point);
    } else {
        Log("MKSGrab: Grab attempt failed to grab input.\n");
        isGrabbed = false;
        MKSBackdoorPtr_CancelWarp();
    }
    return true;
}

void PowerOn() {
    lastUngrabWasHard = true;
    isWarping = false;
    isGrabbed = isUnityGrabbed = holdsDevices = isUngrabScheduled = false;
    releases = 0;
    Sig_SetEndHook(MKS_PanicRelease);
}

MKS_MODULE_ROW(4, "MKSGrab", .powerOn = PowerOn);

}  // namespace

bool MKS_IsGrabbed() { return isGrabbed; }
bool MKS_WasUngrabHard() { return lastUngrabWasHard; }
void MKS_SetUnityGrabbed(bool grabbed) { isUnityGrabbed = grabbed; }
bool MKS_IsUnityGrabbed() { return isUnityGrabbed; }

bool MKS_Grab(MKSGrabCause cause, uint32_t windowId, miPoint point) {
    return Grab(cause, Warp::Needed, windowId, point);
}

void MKS_Ungrab(MKSUngrab kind) {
    Log("MKSGrab: Ungrab %s\n", kind == MKSUngrab::Hard ? "hard" : "motion");
    // A pending release counts as hard, and this order keeps that: with Motion afterwards, Ungrab
    // finds no grab and leaves lastUngrabWasHard set.
    FinishRelease();
    Ungrab(kind, MovesPointer::Yes);
}

void MKS_Release(bool release) {
    uint32_t before = releases;
    // A start adds one, and an end takes one away unless the count is 0, so a surplus end can't
    // wrap it round to 4,294,967,295. A failed exchange reloads "before", which holds the old
    // count after the loop.
    while ((release || before != 0) &&
           !releases.compare_exchange_weak(before, release ? before + 1 : before - 1)) {
    }
    // Just the outermost start acts. For the inner ones the devices have been dealt with already.
    if (release && before == 0) {
        if (mks.hostBackendPresent) {
            FreeDevices(true);
        }
        // At most one ungrab waits at a time, and a panic schedules none. If it can't be queued,
        // the flag is taken back, so that a later release can try.
        if (!MXUser_IsInPanic() && !isUngrabScheduled.exchange(true) &&
            !MKSThread_RunLater(OnScheduledUngrab, nullptr)) {
            isUngrabScheduled = false;
        }
    }
    MKS_Log(1, "MKSGrab: MKS release: %s, %s, nesting %d\n", release ? "start" : "end",
            MKS_IsLocked() ? "locked" : "unlocked",
            static_cast<int>(release || before == 0 ? before : before - 1));
}

void MKS_ResetGrab() {
    if (isGrabbed) {  // a hang resets it with every event
        Log("MKSGrab: Resetting grab...\n");
    }
    // The pair leaves the count as it was, so later grabs aren't barred. When no other release is
    // in force, the start frees the devices and schedules the ungrab.
    MKS_Release(true);
    MKS_Release(false);
}

void MKS_PanicRelease() {
    // Counts without a matching end, so that grabs are refused from here on, and takes neither a
    // lock nor the way over the MKS thread.
    releases++;
    if (holdsDevices) {
        MKSX_HangUp();
    }
}

std::optional<miPoint> MKS_WarpCursorIntoWindow(uint32_t windowId) {
    const SWBWindow* const window = SWBWindow_Get(windowId);
    const std::optional<miPoint> pointer = MKSX_GetPointerRootPosition();
    const std::optional<SWBHostPoint> hit =
        pointer && window != nullptr ? SWBWindow_FindAtHostPoint(*pointer, windowId) : std::nullopt;
    if (!hit) {
        return std::nullopt;
    }
    // A pointer over another window of the group, or in an ungrab region, has to move: a grab of
    // this window couldn't use that point.
    if (hit->windowId == windowId && (hit->flags & SWB_HOST_POINT_OWN) != 0 &&
        !SWBWindow_InUngrabRegion(windowId, hit->point)) {
        return hit->point;
    }
    const miBox dest = SWBWindow_GetVisibleDestRect(*window);
    // The centre of the visible part: with x1 = 100 and a width of 800 it is at x = 500.
    const miPoint centre = {dest.x1 + Rect_Width(dest) / 2, dest.y1 + Rect_Height(dest) / 2};
    MKSX_WarpPointer(windowId, centre);
    return centre;
}

namespace {

// Windows of one group are one for the pointer. False when it isn't over them.
bool GrabAtPointer(uint32_t windowId) {
    const std::optional<miPoint> pointer = MKSX_GetPointerRootPosition();
    const std::optional<SWBHostPoint> hit =
        pointer ? SWBWindow_FindAtHostPoint(*pointer, windowId) : std::nullopt;
    if (!hit || (hit->flags & SWB_HOST_POINT_INSIDE) == 0) {
        return false;
    }
    MKS_Grab(MKSGrabCause::Motion, hit->windowId, hit->point);
    // True says that the pointer is over the window, even if the grab was refused, so
    // MKS_GrabWindowAtPointer looks no further.
    return true;
}

}  // namespace

void MKS_GrabWindowAtPointer() { (void)std::ranges::any_of(SWBWindow_GetIdSet(), GrabAtPointer); }

void MKS_GrabWindow(uint32_t windowId, MKSGrabCause cause) {
    if (cause != MKSGrabCause::Motion) {
        if (const std::optional<miPoint> point = MKS_WarpCursorIntoWindow(windowId)) {
            MKS_Grab(cause, windowId, *point);
        } else {
            Log("MKSGrab: Failed to warp host cursor into window %u\n", windowId);
        }
        return;
    }
    (void)GrabAtPointer(windowId);
}

void MKSInput_SendGrabKey(uint32_t windowId, uint32_t usage, bool down, uint8_t modifiers) {
    const bool isLock = usage == kMKSKeyCapsLock || usage == kMKSKeyScrollLock ||
                        usage == kMKSKeyPause || usage == kMKSKeyNumLock;
    // Lock keys, modifiers and keys that go up don't start a grab, nor does any key while one
    // holds.
    if (usage == 0 || !down || !mks.grabPrefs.grabOnKeyPress || isGrabbed || isLock ||
        MKSUsage_IsModifier(usage)) {
        return;
    }
    const std::optional<miPoint> pointer = MKSX_GetPointerRootPosition();
    const std::optional<SWBHostPoint> hit =
        pointer ? SWBWindow_FindAtHostPoint(*pointer, windowId) : std::nullopt;
    if (hit && hit->windowId == windowId && (hit->flags & SWB_HOST_POINT_INSIDE) != 0) {
        // The key that causes the grab is meant for the guest as well. It is sent ahead of the
        // grab, whatever MKS_Grab then answers.
        MKSInput_SendModifiedKey(usage, modifiers, MKS_INPUT_HOST_DEVICE);
        MKS_Grab(MKSGrabCause::Key, windowId, hit->point);
    }
}
