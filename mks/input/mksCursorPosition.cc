// The position of the pointer, and its way out of the guest.
#include "mks/input/mksCursorPosition.h"

#include <array>
#include <span>
#include <utility>

#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "mks/input/mksBackdoorPtr.h"
#include "mks/input/mksFilters.h"
#include "mks/input/mksGamingMouse.h"
#include "mks/input/mksGrab.h"
#include "mks/input/mksInputInt.h"
#include "mks/main/mks.h"
#include "mks/main/mksLocks.h"
#include "mks/main/mksThread.h"
#include "mks/main/mksVmdb.h"
#include "mks/role/local/mksRoleLocal.h"
#include "mks/swb/swbCursor.h"
#include "mks/swb/swbListeners.h"
#include "mks/x11/mksX.h"

namespace {

// Keeps a position of the pointer from four sources, picks the one that counts, passes it on for
// display, and decides when the host's pointer leaves the guest. Pointer events come in through
// the filter, which turns points of the host's desktop into window points, while the adapter and
// the backdoor report through setters of their own. They share one Tracker, whose state is guarded
// by its lock. Publishing and ungrabbing call into other modules, so they run from scheduled
// callbacks or once the lock is released. A grab window must be set before host events count;
// without one they are reset, unless a grab click is under way.
constexpr uint32_t kLockRank = 1994;
constexpr int kTrusted = 7;  // so many reports in a row make a source count
// Inclusive: a backdoor position set 99,999 us ago still counts, one set 100,000 us ago doesn't.
constexpr int64_t kBackdoorLimitUs = 99'999;
constexpr int64_t kRecentUs = 10'000;
constexpr int64_t kPublishDelayUs = 1000;  // for movements; others are published at once

// Each is more trustworthy than those behind it, and forgotten once one of those is heard of often
// enough.
enum class Source { Host, Absolute, Guest, Backdoor, None };

// Only absolute and guest reports fill in a screen. The host's and the backdoor's points keep
// SWB_NO_SCREEN and so are global.
struct Position {
    miPoint point = {};
    int32_t screenId = SWB_NO_SCREEN;  // whose local coordinates these are; or global ones
    bool isValid = false;
    int count = 0;  // of reports, up to kTrusted
};

// How the host's pointer left, for the second look.
struct Leaving {
    uint32_t windowId;
    miPoint guestPoint;
};

// Later may be replaced by Now, but not the other way round.
enum class Publish { No, Later, Now };

struct Tracker {
    // Kept outside State, so that a power-on can replace the whole state while it holds this lock.
    MXUserExclLock* const lock = MXUser_CreateExclLock("mksCursorPosLock", kLockRank);

    // Under the lock.
    struct State {
        uint32_t grabWindow = SWB_NO_WINDOW;
        std::array<Position, 4> positions;  // by source
        miPoint hostPoint = {};             // on the host's desktop; belongs to Source::Host
        bool isGuestCursorShown = false;
        int64_t guestChangeUs = 0;
        int64_t hostMotionUs = 0;
        bool isButtonHeld = false;  // on the host's mouse
        bool mayLeave = false;      // the pointer has been inside since the grab
        bool ownsGrabClick = false;
        bool isButtonDownUngrabAllowed = false;
        int64_t dragOfferUs = 0;  // since when a drag is offered to the host's desktop; 0: it isn't
        int64_t dragOfferLimitUs = 0;
        bool isUngrabScheduled = false;
        bool isLookScheduled = false;  // whether another window covers the pointer
        Publish publish = Publish::No;
        SWBCursorPosition published;
    } state;
};
// Never destroyed, so callbacks and other threads can still use it while the process exits.
Tracker& GetTracker() {
    static Tracker& tracker = *new Tracker;
    return tracker;
}
using State = Tracker::State;

Position& At(State* state, Source source) { return state->positions[static_cast<size_t>(source)]; }
const Position& At(const State& state, Source source) {
    return state.positions[static_cast<size_t>(source)];
}

// ---- Which source counts. All of the following runs under the lock -----------------------------

Source GetBest(const State& state) {
    const auto isHeardOf = [&](Source source) { return At(state, source).count >= kTrusted; };
    const bool isBackdoor = isHeardOf(Source::Backdoor);
    const bool isGuest = isHeardOf(Source::Guest);
    if (At(state, Source::Host).isValid && !isHeardOf(Source::Absolute) && !isGuest &&
        !isBackdoor) {
        return Source::Host;
    }
    if (At(state, Source::Absolute).isValid && !isGuest && !isBackdoor) {
        return Source::Absolute;
    }
    if (At(state, Source::Guest).isValid && !isBackdoor) {
        return Source::Guest;
    }
    // The backdoor has no use for isValid: its count and the age of its last position decide.
    return isBackdoor && MKS_NowUs() - MKSBackdoorPtr_LastSetTimeUs() <= kBackdoorLimitUs
               ? Source::Backdoor
               : Source::None;
}

// Reaching kTrusted silences the weaker sources, which must then start again from zero. Stronger
// ones keep their counts, as GetBest lets the weaker source win anyway. If Absolute gets its
// seventh report while Guest stands at 7, Guest drops to 0 and Absolute counts.
void Count(State* state, Source source) {
    int& count = At(state, source).count;
    if (++count < kTrusted) {
        return;
    }
    // Capped, so that a long run of reports earns no more trust than seven.
    count = kTrusted;
    for (int weaker = static_cast<int>(source) + 1; weaker <= static_cast<int>(Source::Backdoor);
         weaker++) {
        At(state, static_cast<Source>(weaker)).count = 0;
    }
    // Without a grab the host's pointer isn't the guest's, so its position is dropped until
    // TrustHost restores it.
    if (state->grabWindow == SWB_NO_WINDOW) {
        At(state, Source::Host).isValid = false;
    }
}

// Makes the host count at once, without seven reports: with the other counts at zero nothing
// overrides it in GetBest.
void TrustHost(State* state) {
    for (Position& position : state->positions) {
        position.count = 0;
    }
    At(state, Source::Host).isValid = true;
}

// Nothing while no source counts.
std::optional<miPoint> GetGuestPoint(const State& state, Source source) {
    if (source == Source::None) {
        return std::nullopt;
    }
    const Position& position = At(state, source);
    if (position.screenId == SWB_NO_SCREEN) {
        return position.point;
    }
    // The screen may be gone since the report; then there is no point either.
    const std::optional<SWBScreenDef> screen = SWBScreen_GetInfo(position.screenId);
    return screen ? std::optional(SWBScreen_LocalToGlobal(*screen, position.point)) : std::nullopt;
}

// The host's own point is returned as it was recorded. Other sources take the way back: guest
// point, then window point, then desktop point. Nothing when one of these steps fails, such as for
// a guest point that no window shows.
std::optional<miPoint> GetHostPoint(const State& state) {
    const Source best = GetBest(state);
    if (best == Source::Host) {
        return state.hostPoint;
    }
    const std::optional<miPoint> guest = GetGuestPoint(state, best);
    const std::optional<SWBWindowPoint> found =
        guest ? SWBWindow_FindAtGuestPoint(SWB_NO_SCREEN, *guest, state.grabWindow) : std::nullopt;
    return found ? SWBWindow_ToHostPoint(found->window.id, found->point) : std::nullopt;
}

// ---- For who shows the pointer -----------------------------------------------------------------

SWBCursorPosition GetPublished(const State& state) {
    // Starts from what was last published, so that the pointer keeps its place when no source
    // counts and only its visibility is updated.
    SWBCursorPosition position = state.published;
    position.isVisible = state.isGuestCursorShown;
    if (const Source best = GetBest(state); best != Source::None) {
        const Position& from = At(state, best);
        position.x = from.point.x;
        position.y = from.point.y;
        position.screenId = from.screenId;
    }
    return position;
}

// Reads the position when it runs, not when it was scheduled, so movements during the delay end up
// in one update. The MKS lock is taken before the tracker's, and the latter is released before the
// cursor is told.
void OnPublish(void*) {
    Tracker& tracker = GetTracker();
    const MKSLockScope mksLock;
    ExclLockScope lock(tracker.lock);
    // Cleared under the same lock that the position is read under: a change after this schedules a
    // new run and isn't lost.
    tracker.state.publish = Publish::No;
    const SWBCursorPosition position = GetPublished(tracker.state);
    tracker.state.published = position;
    lock.Release();
    SWBCursor_SetPosition(position);
}

// Keeps at most one run pending. A movement at 0 us schedules a run for 1000 us, and one at 400 us
// just joins it. A change of visibility at 600 us cancels that run and asks for one without delay,
// which carries the movements too.
void SchedulePublish(State* state) {
    const SWBCursorPosition position = GetPublished(*state);
    if (position == state->published) {
        return;
    }
    const bool isUrgent = position.isVisible != state->published.isVisible;
    if (state->publish == Publish::Now || (state->publish == Publish::Later && !isUrgent)) {
        return;
    }
    if (state->publish == Publish::Later) {
        MKSThread_Cancel(OnPublish, nullptr);
    }
    const bool isScheduled = MKSThread_RunLater(OnPublish, nullptr, isUrgent ? 0 : kPublishDelayUs);
    // When scheduling fails nothing is pending, and the next change tries again.
    state->publish = !isScheduled ? Publish::No : isUrgent ? Publish::Now : Publish::Later;
}

// ---- The way out -------------------------------------------------------------------------------

void OnUngrab() {
    Tracker& tracker = GetTracker();
    ExclLockScope lock(tracker.lock);
    // SetGrabWindow refuses new grabs until this is cleared.
    tracker.state.isUngrabScheduled = false;
    // Copied, since the state may change once the lock is released for MKS_Ungrab.
    const bool isButtonHeld = tracker.state.isButtonHeld;
    lock.Release();
    MKS_Ungrab(isButtonHeld && mks.config.hardDnDUngrab ? MKSUngrab::Hard : MKSUngrab::Motion);
    if (isButtonHeld) {
        MKSVmdb_OnGHDnDUngrab();
    }
}

void ScheduleUngrab(State* state) {
    if (!state->isUngrabScheduled) {
        // A failed deferral leaves the flag false, so a later event can try again.
        state->isUngrabScheduled = MKSInput_Defer(OnUngrab);
    }
}

// The host's desktop may take over what is dragged, and then lets the pointer out.
void OfferDrag(State* state, miPoint guestPoint) {
    if (state->isButtonDownUngrabAllowed || state->dragOfferUs != 0) {
        return;
    }
    // From now on TrackPointer resets the host's events, until the desktop answers through
    // MKSCursorPosition_SetButtonDownUngrab or the limit has passed.
    state->dragOfferUs = MKS_NowUs();
    MKSInput_Defer([guestPoint] { MKSVmdb_SetAttemptDnDUngrab(guestPoint); });
}

// The pointer is outside, on the edge with a button held, or covered.
bool MayLeaveNow(State* state, const Leaving& leaving) {
    if (!state->isButtonHeld || mks.config.allowButtonDownMotionUngrab) {
        return true;
    }
    // The first attempt makes the offer and keeps the pointer inside. Once permission is given,
    // the next event that gets here lets it out.
    OfferDrag(state, leaving.guestPoint);
    return state->isButtonDownUngrabAllowed;
}

// Runs deferred, and asks the X server before it takes the lock. The grab may have ended in the
// meantime, which is why the grab window is checked again.
void LookForCover(const Leaving& leaving) {
    const bool isCovered = MKSX_IsPointObscured(leaving.windowId);
    Tracker& tracker = GetTracker();
    const ExclLockScope lock(tracker.lock);
    tracker.state.isLookScheduled = false;
    if (isCovered && tracker.state.grabWindow != SWB_NO_WINDOW &&
        MayLeaveNow(&tracker.state, leaving)) {
        ScheduleUngrab(&tracker.state);
    }
}

enum class Motion { Relative, Absolute };

// The guest must follow absolute positions, through its device or its tools, and the user's
// preferences must allow leaving. A gaming mouse that is constrained holds the pointer in any
// case.
bool CanLeaveByMotion(const State& state, Motion motion) {
    const bool isFollowed = MKSRole_GuestHasAbsPointer() || MKSBackdoorPtr_GuestHasAsked();
    return isFollowed && (motion == Motion::Absolute || mks.config.allowRelativeMotionUngrab) &&
           mks.grabPrefs.motionUngrab && !MKSGamingMouse_IsConstrained() && state.mayLeave;
}

// Whether the pointer leaves the guest at this point of the host's desktop.
bool Leaves(State* state, const std::optional<SWBHostPoint>& hit, Motion motion) {
    // With no window point at all the pointer is out, whatever the preferences say and even with a
    // button held.
    if (!hit) {
        return true;
    }
    if (!CanLeaveByMotion(*state, motion)) {
        return false;
    }
    const Leaving leaving = {hit->windowId,
                             SWBWindow_PointToGuest(hit->windowId, hit->point).value_or(miPoint{})};
    // A pointer held at the edge can't be seen to go further, so during a drag the outer edge
    // counts as outside. At the window's last column, 499 for one that spans 100 to 499, a drag is
    // already offered.
    const bool isPushedOut = motion == Motion::Absolute && state->isButtonHeld &&
                             (hit->flags & SWB_HOST_POINT_OUTER_EDGE) != 0;
    if ((hit->flags & SWB_HOST_POINT_INSIDE) == 0 || isPushedOut ||
        SWBWindow_InUngrabRegion(hit->windowId, hit->point)) {
        return MayLeaveNow(state, leaving);
    }
    // A covered pointer doesn't leave with this event: LookForCover schedules the ungrab later.
    // One look is pending at a time, however many events arrive.
    if (mks.grabPrefs.ungrabIfObscured && !state->isLookScheduled) {
        // The X server is asked without the locks that are held here.
        state->isLookScheduled = MKSInput_Defer([leaving] { LookForCover(leaving); });
    }
    return false;
}

// ---- Events ------------------------------------------------------------------------------------

void SetHostPoint(State* state, miPoint hostPoint, const SWBHostPoint& hit) {
    state->hostPoint = hostPoint;
    if (const std::optional<miPoint> guest = SWBWindow_PointToGuest(hit.windowId, hit.point)) {
        At(state, Source::Host).point = *guest;
    }
}

// The host's mouse tells where it is on the host's desktop. Turns that into a window point.
void TrackHostPosition(State* state, miPoint* point, int32_t* screen, uint32_t flags) {
    const std::optional<SWBHostPoint> hit = SWBWindow_FindAtHostPoint(*point, state->grabWindow);
    // Only the primary contact of a touch acts as the pointer. The others are converted, but move
    // neither the grab window nor the host's point, and can't end the grab.
    const bool isPrimary = (flags & MKS_INPUT_TOUCH) == 0 || (flags & MKS_INPUT_PRIMARY) != 0;
    if (hit && isPrimary) {
        state->grabWindow = hit->windowId;
        SetHostPoint(state, *point, *hit);
        // The click that grabs records the host's point but leaves the trust among the sources as
        // it was.
        if ((flags & MKS_INPUT_GRAB_CLICK) == 0) {
            TrustHost(state);
        }
    }
    if (hit) {
        // Must come before the call of Leaves, which looks at it. The window's id then goes out in
        // place of a screen, as MKSCoordinateConverter_Filter expects for events without
        // MKS_INPUT_DESKTOP.
        state->mayLeave |= (hit->flags & SWB_HOST_POINT_INSIDE) != 0;
        *point = hit->point;
        *screen = static_cast<int32_t>(hit->windowId);
    }
    if (isPrimary && Leaves(state, hit, Motion::Absolute)) {
        ScheduleUngrab(state);
    }
}

// Relative movement says nothing of where the pointer is, so the starting point comes from the
// guest or the backdoor and the movement is added to it. From (300, 250), a movement of (5, -3) is
// checked at (305, 247).
void TrackHostMovement(State* state, miPoint movement) {
    state->mayLeave = true;
    // Has to happen before GetHostPoint, which would otherwise start from one of these two instead
    // of the guest's word.
    At(state, Source::Host).isValid = At(state, Source::Absolute).isValid = false;
    state->hostMotionUs = MKS_NowUs();
    const std::optional<miPoint> from = GetHostPoint(*state);  // as the guest tells
    if (!from) {
        return;
    }
    const miPoint to = {from->x + movement.x, from->y + movement.y};
    const std::optional<SWBHostPoint> hit = SWBWindow_FindAtHostPoint(to, state->grabWindow);
    // Unlike with absolute positions, no hit means no leaving here. A backdoor position must also
    // have been set at least once.
    if (hit && Leaves(state, hit, Motion::Relative) && MKSBackdoorPtr_LastSetTimeUs() != 0) {
        // The host's point is put where the pointer goes out and becomes the best source before
        // the ungrab is scheduled.
        SetHostPoint(state, to, *hit);
        TrustHost(state);
        ScheduleUngrab(state);
    }
}

// From a remote console or a client.
void TrackOther(State* state, const MKSInputEvent& event) {
    Position& position = At(state, Source::Absolute);
    if (event.absolute) {
        position.point = {event.x, event.y};
        position.screenId = event.screen;
        Count(state, Source::Absolute);
        // Becomes valid with the seventh report and stays so after TrustHost has cleared the
        // count.
        position.isValid |= position.count >= kTrusted;
    } else if (position.count >= kTrusted) {
        // Relative movement makes the known positions stale. The count stays at 7, so a single
        // absolute report makes the source valid again.
        At(state, Source::Host).isValid = position.isValid = false;
    }
}

void TrackContacts(State* state, MKSInputEvent* event) {
    // Kept aside, because the first contact overwrites event->screen while the later ones still
    // need the original value.
    const int32_t origin = event->screen;
    for (MKSInputContact& contact : std::span(event->contacts, event->contactCount)) {
        miPoint point = {contact.x, contact.y};
        int32_t screen = origin;
        TrackHostPosition(state, &point, &screen, contact.flags | MKS_INPUT_TOUCH);
        contact.x = point.x;
        contact.y = point.y;
        event->screen = &contact == event->contacts ? screen : event->screen;
    }
}

void TrackPointer(State* state, MKSInputEvent* event) {
    if (event->flags & MKS_INPUT_GRAB_CLICK && event->flags & MKS_INPUT_USER_INTERFACE) {
        state->ownsGrabClick = true;
    }
    const int64_t now = MKS_NowUs();
    // With a limit of 0 the offer lasts just until the next pointer event.
    if (state->dragOfferUs != 0 && now - state->dragOfferUs >= state->dragOfferLimitUs) {
        state->dragOfferUs = 0;
    }
    const bool isFromHost = (event->flags & MKS_INPUT_HOST_DEVICE) != 0;
    if (isFromHost && state->grabWindow == SWB_NO_WINDOW && !state->ownsGrabClick) {
        MKSInputState_Reset(event);
        state->isButtonHeld = false;
        return;
    }
    // Taken before the user interface's events are turned away, so that buttons pressed there are
    // known as well.
    state->isButtonHeld = MKSInputState_IsFromHostDevice(*event);
    if ((event->flags & MKS_INPUT_USER_INTERFACE) != 0) {
        return;
    }
    // Tested before the drag offer: a remote console's input goes on while the host's is held
    // back.
    if (!isFromHost) {
        TrackOther(state, *event);
    } else if (state->dragOfferUs != 0) {
        MKSInputState_Reset(event);
    } else if ((event->flags & MKS_INPUT_TOUCH) != 0) {
        TrackContacts(state, event);
    } else if (event->absolute) {
        miPoint point = {event->x, event->y};
        TrackHostPosition(state, &point, &event->screen, event->flags);
        event->x = point.x;
        event->y = point.y;
    } else {
        TrackHostMovement(state, {event->x, event->y});
    }
}

}  // namespace

void MKSCursorPosition_PowerOn() {
    Tracker& tracker = GetTracker();
    const int64_t limitUs = MKSRole_DnDMouseDelayTimeout();
    const ExclLockScope lock(tracker.lock);
    tracker.state = {};
    tracker.state.dragOfferLimitUs = limitUs;
}

// Events always pass on, though perhaps reset or with new coordinates. Keyboard events are of
// interest only when they release everything, which ends the ownership of a grab click.
bool MKSCursorPosition_Filter(MKSInputEvent* event, MKSInputFollowUps*) {
    const bool releasesAll = (event->flags & MKS_INPUT_RELEASE_ALL) != 0;
    if (event->kind == MKSInputKind::Keyboard && !releasesAll) {
        return true;
    }
    Tracker& tracker = GetTracker();
    const ExclLockScope lock(tracker.lock);
    State& state = tracker.state;
    state.ownsGrabClick = state.ownsGrabClick && !releasesAll;
    if (event->kind == MKSInputKind::Pointer) {
        TrackPointer(&state, event);
        SchedulePublish(&state);
    }
    return true;
}

// ---- The guest ---------------------------------------------------------------------------------

void MKSCursorPosition_SetGuestCursor(int32_t x, int32_t y, int32_t screenId) {
    Tracker& tracker = GetTracker();
    const ExclLockScope lock(tracker.lock);
    Position& position = At(&tracker.state, Source::Guest);
    const bool hasMoved = position.point != miPoint{x, y} || position.screenId != screenId;
    position.point = {x, y};
    position.screenId = screenId;
    // Repeated or hidden positions earn no trust, but the time of the report is still noted for
    // MKSCursorPosition_IsRecent.
    if (hasMoved && tracker.state.isGuestCursorShown) {
        Count(&tracker.state, Source::Guest);
    }
    tracker.state.guestChangeUs = MKS_NowUs();
    SchedulePublish(&tracker.state);
}

void MKSCursorPosition_SetGuestCursorEnabled(bool isEnabled) {
    Tracker& tracker = GetTracker();
    const ExclLockScope lock(tracker.lock);
    if (isEnabled && !tracker.state.isGuestCursorShown) {
        Count(&tracker.state, Source::Guest);
    }
    tracker.state.isGuestCursorShown = At(&tracker.state, Source::Guest).isValid = isEnabled;
    SchedulePublish(&tracker.state);
}

void MKSCursorPosition_SetBackdoorPosition(int32_t x, int32_t y, MKSPositionCount count) {
    Tracker& tracker = GetTracker();
    const ExclLockScope lock(tracker.lock);
    At(&tracker.state, Source::Backdoor).point = {x, y};
    // The point is stored either way; uncounted ones can't make the backdoor the best source.
    if (count == MKSPositionCount::Yes) {
        Count(&tracker.state, Source::Backdoor);
    }
    SchedulePublish(&tracker.state);
}

// ---- The grab ----------------------------------------------------------------------------------

bool MKSCursorPosition_SetGrabWindow(uint32_t windowId, miPoint point, MKSGrabByMotion byMotion) {
    const std::optional<miPoint> hostPoint = SWBWindow_ToHostPoint(windowId, point);
    Tracker& tracker = GetTracker();
    const ExclLockScope lock(tracker.lock);
    State& state = tracker.state;
    // Both refusals come before the first change, so a failed grab leaves the state as it was.
    if (state.isUngrabScheduled) {
        return false;
    }
    if (!hostPoint) {
        MKS_LogArea(mks.config.logLevelCursorPosition, 3,
                    "MKSCursorPosition: Failed to map grab point to host global coordinates\n");
        return false;
    }
    state.grabWindow = windowId;
    SetHostPoint(&state, *hostPoint, {.windowId = windowId, .point = point, .flags = 0});
    if (MKSGamingMouse_IsAbsolute()) {
        TrustHost(&state);
    } else {
        // Counts as a movement now, so that MKSCursorPosition_IsRecent measures the guest's
        // changes from the grab on.
        state.hostMotionUs = MKS_NowUs();
    }
    state.mayLeave = byMotion == MKSGrabByMotion::No;
    SchedulePublish(&state);
    return true;
}

void MKSCursorPosition_ForgetGrabWindow() {
    const ExclLockScope lock(GetTracker().lock);
    GetTracker().state.grabWindow = SWB_NO_WINDOW;
}

uint32_t MKSCursorPosition_GetGrabWindow() {
    const ExclLockScope lock(GetTracker().lock);
    return GetTracker().state.grabWindow;
}

bool MKSCursorPosition_IsUngrabScheduled() {
    const ExclLockScope lock(GetTracker().lock);
    return GetTracker().state.isUngrabScheduled;
}

bool MKSCursorPosition_NeedsConfine(bool isButtonHeld) {
    const ExclLockScope lock(GetTracker().lock);
    // A held button confines the pointer only while neither the configuration nor the desktop's
    // answer lets drags out.
    const bool keepsDrags =
        !GetTracker().state.isButtonDownUngrabAllowed && !mks.config.allowButtonDownMotionUngrab;
    return MKSGamingMouse_IsConstrained() || !mks.grabPrefs.motionUngrab ||
           (isButtonHeld && keepsDrags);
}

void MKSCursorPosition_SetButtonDownUngrab(bool isAllowed) {
    const ExclLockScope lock(GetTracker().lock);
    GetTracker().state.isButtonDownUngrabAllowed = isAllowed;
    // Either answer ends the offer, and the host's events are tracked again.
    GetTracker().state.dragOfferUs = 0;
}

std::optional<SWBWindowPoint> MKSCursorPosition_GetWindowPoint() {
    const ExclLockScope lock(GetTracker().lock);
    const State& state = GetTracker().state;
    const std::optional<miPoint> guest = GetGuestPoint(state, GetBest(state));
    return guest ? SWBWindow_FindAtGuestPoint(SWB_NO_SCREEN, *guest, state.grabWindow)
                 : std::nullopt;
}

bool MKSCursorPosition_IsRecent() {
    const ExclLockScope lock(GetTracker().lock);
    const State& state = GetTracker().state;
    // False only when the guest's last change came 10 ms or more after the host's last movement.
    // Movement at 50,000 us and a change at 55,000 us is recent; a change at 70,000 us isn't. With
    // no change since the movement the difference is negative, which counts as recent.
    return GetBest(state) == Source::Host || state.guestChangeUs - state.hostMotionUs < kRecentUs;
}

// ---- Changes of screens and windows ------------------------------------------------------------

void MKSCursorPosition_ScreenChanged(const SWBScreen&, uint32_t changes) {
    constexpr uint32_t kPlaces =
        SWB_SCREEN_DEFINED | SWB_SCREEN_DESTROYED | SWB_SCREEN_RESIZED | SWB_SCREEN_MOVED;
    if ((changes & kPlaces) != 0) {
        const ExclLockScope lock(GetTracker().lock);
        // The guest's point may be local to a screen that has changed, so it is dropped. Only
        // MKSCursorPosition_SetGuestCursorEnabled makes it valid again.
        At(&GetTracker().state, Source::Guest).count = 0;
        At(&GetTracker().state, Source::Guest).isValid = false;
    }
}

void MKSCursorPosition_WindowChanged(const SWBWindow& window, uint32_t changes) {
    ExclLockScope lock(GetTracker().lock);
    State& state = GetTracker().state;
    // The region can come to lie under a pointer that rests, so the last known point is checked
    // without waiting for an event.
    if ((changes & SWB_WINDOW_UNGRAB_REGION) != 0 && state.grabWindow != SWB_NO_WINDOW) {
        const std::optional<miPoint> point = GetHostPoint(state);
        if (point &&
            Leaves(&state, SWBWindow_FindAtHostPoint(*point, state.grabWindow), Motion::Absolute)) {
            ScheduleUngrab(&state);
        }
    }
    // Decided under the lock, but MKS_Ungrab is called after its release.
    const bool isLost = window.id == state.grabWindow && (changes & SWB_WINDOW_DESTROYED) != 0;
    lock.Release();
    if (isLost) {
        Log("MKSCursorPosition: Destroying the current grab window\n");
        MKS_Ungrab(MKSUngrab::Motion);
    }
}
