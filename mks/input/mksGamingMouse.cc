// The policy of the mouse.
#include "mks/input/mksGamingMouse.h"

#include <atomic>
#include <optional>
#include <string>
#include <utility>

#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "mks/input/mksCursorPosition.h"
#include "mks/input/mksFilters.h"
#include "mks/input/mksGrab.h"
#include "mks/input/mksInputInt.h"
#include "mks/input/mksMouse.h"
#include "mks/main/mks.h"
#include "mks/main/mksLocks.h"
#include "mks/main/mksRemoteMgr.h"
#include "mks/main/mksThread.h"
#include "mks/role/local/mksRoleLocal.h"
#include "mks/swb/swbCursor.h"
#include "mks/swb/swbWindow.h"
#include "mks/x11/mksX.h"

namespace {

constexpr int64_t kHiddenLimitUs = 500'000;

// The guest's drivers know the numbers.
enum class Phase : uint32_t {
    // Left when the guest shows its pointer or writes another state; until then Dynamic stays
    // absolute, however long that lasts.
    NeverShown = 2,  // the guest's pointer, since the adapter was reset
    Shown = 3,
    JustHidden = 4,
    Hidden = 5,  // for so long that a game may have begun
};

struct Mode {
    bool isAbsolute = true;
    bool isConstrained = false;
    bool operator==(const Mode&) const = default;
};

// Under "mksInputLock".
struct GamingMouse {
    MKSMousePolicy policy = MKSMousePolicy::Absolute;
    bool isConfigured = false;  // the settings have chosen the policy
    Phase phase = Phase::NeverShown;
    int64_t hiddenSinceUs = 0;
    bool canBeAbsolute = true;  // what the guest's devices take
    bool isCursorShown = false;
    bool isFullscreen = false;  // the screen that the pointer was on last
    bool isButtonHeld = false;
    bool isTouched = false;
    // An Apply is waiting. Evaluate queues no second one, as the first reads the state only when
    // it runs.
    bool isScheduled = false;
};
GamingMouse gaming;
std::atomic<bool> isAbsolute = true;
std::atomic<bool> isConstrained = false;

Phase GetNextPhase(int64_t now) {
    if (gaming.isCursorShown) {
        return Phase::Shown;
    }
    switch (gaming.phase) {
        case Phase::NeverShown:
            return Phase::NeverShown;
        case Phase::Shown:
            // On a screen that isn't fullscreen, isButtonHeld keeps the phase at Shown, and the
            // half second starts with the first evaluation that finds it clear.
            return gaming.isFullscreen || !gaming.isButtonHeld ? Phase::JustHidden : Phase::Shown;
        case Phase::JustHidden:
            // Hidden at 1,000,000 us, the pointer is still JustHidden at 1,500,000 and becomes
            // Hidden at 1,500,001. A touch holds the phase here, and a later evaluation then has
            // to move it on.
            return !gaming.isTouched && now - gaming.hiddenSinceUs > kHiddenLimitUs
                       ? Phase::Hidden
                       : Phase::JustHidden;
        case Phase::Hidden:
            // A touch ends the phase although the pointer is still hidden. The next evaluation can
            // go from Shown to JustHidden, so the half second runs anew.
            return gaming.isTouched ? Phase::Shown : Phase::Hidden;
    }
    return gaming.phase;
}

Mode GetWantedMode() {
    const bool isHidden = gaming.phase == Phase::Hidden;
    switch (gaming.policy) {
        case MKSMousePolicy::Dynamic:
            return {.isAbsolute = !isHidden, .isConstrained = isHidden};
        case MKSMousePolicy::Relative:
            return {.isAbsolute = false, .isConstrained = false};
        case MKSMousePolicy::Gaming:
            return {.isAbsolute = false, .isConstrained = true};
        case MKSMousePolicy::AbsoluteGaming:
            return {.isAbsolute = true, .isConstrained = true};
        case MKSMousePolicy::Absolute:
            return {.isAbsolute = true, .isConstrained = false};
    }
    return {};
}

// A guest that has only a tablet can't take movement.
Mode GetMode() {
    Mode mode = GetWantedMode();
    // An absolute pointer of the role overrides a policy that wants movement: Gaming is then
    // absolute and still constrained. Without a device that takes positions, even Absolute becomes
    // movement.
    if (mode.isAbsolute || MKSRole_PointerIsAbsolute()) {
        mode.isAbsolute = gaming.canBeAbsolute;
    }
    return mode;
}

void Evaluate();

void EvaluateLater(void*) {
    const ExclLockScope lock(mksLocks.mksInputLock);
    Evaluate();
}

void EnterPhase(Phase phase, int64_t now) {
    MKS_Log(2, "MKSGamingMouse: Entering state %d\n", static_cast<int>(phase));
    gaming.phase = phase;
    if (phase == Phase::JustHidden) {
        gaming.hiddenSinceUs = now;
        // Without the timer a mouse at rest would bring no evaluation, and the phase would stay
        // JustHidden. The extra microsecond is there because GetNextPhase asks for more than the
        // limit.
        MKSThread_RunLater(EvaluateLater, nullptr, kHiddenLimitUs + 1);
    }
}

// Under the MKS lock.
void Apply() {
    ExclLockScope lock(mksLocks.mksInputLock);
    gaming.isScheduled = false;
    const bool canBeAbsolute = gaming.canBeAbsolute;
    const Mode mode = GetMode();
    const Mode old = {.isAbsolute = isAbsolute, .isConstrained = isConstrained};
    isAbsolute = mode.isAbsolute;
    isConstrained = mode.isConstrained;
    // What follows works on the copies, so the calls to the remote manager and to X run without
    // "mksInputLock".
    lock.Release();
    // Told even when the mode stays as it was, because Evaluate also queues Apply for a change of
    // canBeAbsolute alone.
    MKSRemoteMgr_SetPointerMode(canBeAbsolute);
    if (mode == old) {
        return;
    }
    MKS_Log(1, "MKSGamingMouse: switching mouse mode: %s %s\n",
            mode.isAbsolute ? "absolute" : "relative",
            mode.isConstrained ? "constrained" : "unconstrained");
    // In absolute mode the place of the host's pointer counts, so it is first put where the
    // guest's pointer is; otherwise the guest's would jump.
    if (mode.isAbsolute && !old.isAbsolute && MKS_IsGrabbed()) {
        if (const std::optional<SWBWindowPoint> cursor = MKSCursorPosition_GetWindowPoint()) {
            MKSX_WarpPointer(cursor->window.id, cursor->point);
        }
    }
    if (SWBWindow_GetCount() != 0) {
        MKSMouse_UseAbsoluteMode(mode.isAbsolute);
    }
}

void Evaluate() {
    const int64_t now = MKS_NowUs();
    if (const Phase next = GetNextPhase(now); next != gaming.phase) {
        EnterPhase(next, now);
    }
    const bool canBeAbsolute = MKSRole_GuestHasAbsPointer();
    // Stored before GetMode is called below, which reads it.
    const bool hasChanged = std::exchange(gaming.canBeAbsolute, canBeAbsolute) != canBeAbsolute;
    const Mode current = {.isAbsolute = isAbsolute, .isConstrained = isConstrained};
    if ((hasChanged || GetMode() != current) && !gaming.isScheduled) {
        // If the deferral is refused, the flag stays false and the next evaluation tries again.
        gaming.isScheduled = MKSInput_Defer(Apply);
    }
}

struct PolicyName {
    const char* name;
    MKSMousePolicy policy;
};
constexpr PolicyName kPolicies[] = {
    {"dynamic", MKSMousePolicy::Dynamic},   {"relative", MKSMousePolicy::Relative},
    {"gaming", MKSMousePolicy::Gaming},     {"absgaming", MKSMousePolicy::AbsoluteGaming},
    {"absolute", MKSMousePolicy::Absolute},
};

}  // namespace

void MKSGamingMouse_PowerOn() {
    gaming = {};
    isAbsolute = true;
    isConstrained = false;
    const std::optional<std::string>& configured = mks.config.gamingMousePolicy;
    for (const PolicyName& row : kPolicies) {
        // An empty optional equals no name, so without a setting the policy stays Absolute until
        // SetPolicy changes it.
        if (configured == row.name) {
            gaming.policy = row.policy;
            gaming.isConfigured = true;
        }
    }
    if (configured && !gaming.isConfigured) {
        Warning("MKSGamingMouse: Invalid policy specified in config file.\n");
    }
}

void MKSGamingMouse_SetPolicy(MKSMousePolicy policy) {
    const ExclLockScope lock(mksLocks.mksInputLock);
    if (!gaming.isConfigured) {
        gaming.policy = policy;
    }
    Evaluate();
}

void MKSGamingMouse_SetGuestState(uint32_t state) {
    constexpr uint32_t kAlsoHidden = 6;
    const ExclLockScope lock(mksLocks.mksInputLock);
    // 2 to 5 are taken as they are, 6 becomes Hidden, and others such as 0, 1 or 7 become
    // NeverShown.
    const bool isKnown = state >= static_cast<uint32_t>(Phase::NeverShown) && state <= kAlsoHidden;
    const Phase phase = state == kAlsoHidden ? Phase::Hidden
                        : isKnown            ? static_cast<Phase>(state)
                                             : Phase::NeverShown;
    // Entered even if the phase is the same, so a guest that writes 4 again restarts the half
    // second.
    EnterPhase(phase, MKS_NowUs());
    Evaluate();
}

uint32_t MKSGamingMouse_GetGuestState() {
    const ExclLockScope lock(mksLocks.mksInputLock);
    return static_cast<uint32_t>(gaming.phase);
}

void MKSGamingMouse_Reset() { MKSGamingMouse_SetGuestState(0); }

void MKSGamingMouse_CursorChanged() {
    gaming.isCursorShown = SWBCursor_IsVisible();
    // While the pointer is hidden, isFullscreen keeps its last value, which GetNextPhase needs
    // just then.
    if (gaming.isCursorShown) {
        const SWBCursorPosition position = SWBCursor_GetPosition();
        std::optional<SWBScreenDef> screen = SWBScreen_GetInfo(position.screenId);
        // The id may name no screen. Then the screen that contains the point is taken, and without
        // one the pointer counts as not fullscreen.
        if (!screen) {
            const std::optional<SWBScreenPoint> found =
                SWBScreen_FindNearest({position.x, position.y}, SWBNearest::ContainingOnly);
            screen = found ? std::optional(found->screen) : std::nullopt;
        }
        gaming.isFullscreen = screen && (screen->flags & SWB_SCREEN_FULLSCREEN_HINT) != 0;
    }
    Evaluate();
}

// Callers may hold locks of devices, so "mksInputLock" is not taken here but on the MKS thread.
void MKSGamingMouse_DevicesChanged() { MKSThread_RunLater(EvaluateLater, nullptr); }

bool MKSGamingMouse_IsAbsolute() { return isAbsolute; }
bool MKSGamingMouse_IsConstrained() { return isConstrained; }

namespace {

void DropPosition(MKSInputEvent* event) {
    event->absolute = false;
    // With absolute off, x and y mean movement: a position of (800, 600) left in place would
    // become a jump of that size.
    event->x = event->y = 0;
}

}  // namespace

bool MKSGamingMouse_SanitizerFilter(MKSInputEvent* event, MKSInputFollowUps*) {
    // A click from the grab keeps its position here, because MKSCursorPosition_Filter comes next;
    // MKSGamingMouse_Filter drops it later if the guest gets movement.
    if (event->kind == MKSInputKind::Pointer && event->absolute &&
        (event->flags & MKS_INPUT_GRAB_CLICK) == 0 && !gaming.canBeAbsolute) {
        DropPosition(event);
    }
    return true;
}

bool MKSGamingMouse_Filter(MKSInputEvent* event, MKSInputFollowUps*) {
    if (event->kind != MKSInputKind::Pointer) {
        return true;
    }
    gaming.isButtonHeld = MKSInputState_IsFromHostDevice(*event);
    gaming.isTouched = (event->flags & MKS_INPUT_TOUCH) != 0;
    if (!isAbsolute && event->absolute && (event->flags & MKS_INPUT_GRAB_CLICK) != 0) {
        DropPosition(event);
    }
    Evaluate();
    return true;
}
