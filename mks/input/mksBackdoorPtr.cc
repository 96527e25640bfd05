// The pointer of the backdoor. The guest's tools ask several times a second where the host's
// pointer is, and move their own there; and they tell when the guest has moved it.
#include "mks/input/mksBackdoorPtr.h"

#include <atomic>
#include <optional>
#include <utility>

#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "mks/input/mksCursorPosition.h"
#include "mks/main/mks.h"
#include "mks/main/mksLocks.h"
#include "mks/main/mksModules.h"
#include "mks/main/mksRemoteMgr.h"
#include "mks/main/mksThread.h"
#include "mks/role/local/mksRoleLocal.h"
#include "mks/swb/swbWindow.h"

namespace {

constexpr uint32_t kLockRank = 1993;
constexpr miPoint kNowhere = {-100, -100};  // tells the guest that there is nothing to follow

enum class Announcement {
    None,
    Waiting,  // the host's side has set a position
    Told,     // the guest is about to move its pointer there
};

struct Warp {
    uint32_t windowId = SWB_NO_WINDOW;  // where the grab has begun
    miPoint point = {};
    bool isPending = false;
    MKSWarpDoneFn done = nullptr;
};

struct Pointer {
    // This lock is never held while the MKS lock is being taken. ApplyGuestPosition takes the MKS
    // lock first and then this one, so the opposite order elsewhere could deadlock.
    MXUserExclLock* const lock = MXUser_CreateExclLock("mksBackdoorPtrLock", kLockRank);

    // Under the lock.
    struct State {
        miPoint reported = kNowhere;
        Announcement announcement = Announcement::None;
        Warp warp;
        bool isHostPositionSet = false;
        // Empty when no position waits to be applied; GuestSet also reads it as "no callback is
        // scheduled".
        std::optional<miPoint> requested;  // by the guest, for the MKS thread
    } state;

    // These two are atomic because the getters at the end read them without the lock.
    std::atomic<int64_t> lastSetTimeUs = 0;
    std::atomic<bool> guestHasAsked = false;
};

Pointer& GetPointer() {
    // Allocated once and not deleted, so threads that still run during exit find a valid lock.
    static Pointer& pointer = *new Pointer;
    return pointer;
}

uint32_t Pack(miPoint point) {
    // x goes into the upper half and y into the lower. Without the mask, the sign bits of a
    // negative y would overwrite x: kNowhere packs to 0xFF9CFF9C.
    return static_cast<uint32_t>(point.x) << 16 | (static_cast<uint32_t>(point.y) & 0xFFFF);
}

// The guest has moved its pointer. On the MKS thread, so that a virtual CPU needn't wait for the
// MKS lock.
void ApplyGuestPosition(void*) {
    Pointer& pointer = GetPointer();
    const MKSLockScope mksLock;
    ExclLockScope lock(pointer.lock);
    // Emptying the request lets the next GuestSet schedule a new callback. After a power-on has
    // reset the state, a callback from before finds nothing here and returns.
    const std::optional<miPoint> position = std::exchange(pointer.state.requested, {});
    if (!position) {
        return;
    }
    pointer.lastSetTimeUs = MKS_NowUs();
    // Remote viewers hear of the position only if it follows an announcement that GuestGet has
    // passed on.
    const bool follows = pointer.state.announcement == Announcement::Told;
    if (follows) {
        pointer.state.announcement = Announcement::None;
    }
    lock.Release();
    MKSCursorPosition_SetBackdoorPosition(position->x, position->y, MKSPositionCount::Yes);
    if (follows) {
        MKSRemoteMgr_SetPointerPosition(position->x, position->y);
    }
}

// The grab waits until the guest's pointer is where the host's is.
uint32_t FinishWarp(Pointer* pointer, ExclLockScope* lock) {
    // A copy, since the state may change once the lock is released. Clearing isPending and done
    // first makes the callback run once, while windowId stays, so that later calls of GuestGet go
    // on returning the position.
    const Warp warp = pointer->state.warp;
    pointer->state.warp.isPending = false;
    pointer->state.warp.done = nullptr;
    // Mapped anew, as the window may have changed since the request; if it can't be mapped, the
    // last reported position stands.
    const miPoint position =
        SWBWindow_PointToGuest(warp.windowId, warp.point).value_or(pointer->state.reported);
    pointer->state.reported = position;
    pointer->lastSetTimeUs = MKS_NowUs();
    // Must come before the MKS lock is taken. The callback thus runs under the MKS lock but
    // without this one.
    lock->Release();
    const MKSLockScope mksLock;
    MKSCursorPosition_SetBackdoorPosition(position.x, position.y, MKSPositionCount::No);
    if (warp.done != nullptr) {
        warp.done(warp.windowId, warp.point);
    }
    return Pack(position);
}

void PowerOn() {
    MKS_Log(1, "MKSBackdoorPtr: Powering on MKSBackdoorPtr\n");
    Pointer& pointer = GetPointer();
    const ExclLockScope lock(pointer.lock);
    pointer.state = {};
    pointer.lastSetTimeUs = 0;
    pointer.guestHasAsked = false;
}

MKS_MODULE_ROW(7, "MKSBackdoorPtr", .powerOn = PowerOn);

}  // namespace

uint32_t MKSBackdoorPtr_GuestGet() {
    Pointer& pointer = GetPointer();
    ExclLockScope lock(pointer.lock);
    Pointer::State& state = pointer.state;
    pointer.guestHasAsked = true;
    // An announcement comes before a pending warp and costs one answer. After
    // MKS_RemotePointerSet(300, 200), the first call returns kNowhere and, with no warp pending,
    // the second returns 0x012C00C8.
    if (state.announcement == Announcement::Waiting) {
        state.announcement = Announcement::Told;
        lock.Release();
        MKSRole_NoteGrabStarted();
        return Pack(kNowhere);
    }
    if (state.warp.windowId != SWB_NO_WINDOW && state.warp.isPending) {
        return FinishWarp(&pointer, &lock);
    }
    const bool isKnown = state.warp.windowId != SWB_NO_WINDOW || state.isHostPositionSet;
    return Pack(isKnown ? state.reported : kNowhere);
}

void MKSBackdoorPtr_GuestSet(int32_t x, int32_t y) {
    Pointer& pointer = GetPointer();
    const ExclLockScope lock(pointer.lock);
    const bool isScheduled = pointer.state.requested.has_value();
    // At most one callback is scheduled, and the newest position wins: of (10, 10) and (20, 20)
    // set before it runs, only the second is applied. If scheduling fails, the position is
    // dropped. Holding the lock throughout keeps the callback from looking before the request is
    // stored.
    if (isScheduled || MKSThread_RunLater(ApplyGuestPosition, nullptr)) {
        pointer.state.requested = {x, y};
    }
}

void MKS_RemotePointerSet(int32_t x, int32_t y) {
    Pointer& pointer = GetPointer();
    {
        const ExclLockScope lock(pointer.lock);
        pointer.state.reported = {x, y};
        pointer.state.isHostPositionSet = true;
        pointer.lastSetTimeUs = MKS_NowUs();
        pointer.state.announcement = Announcement::Waiting;
    }
    MKSCursorPosition_SetBackdoorPosition(x, y, MKSPositionCount::Yes);
    MKSRole_NoteGrabStarted();
}

void MKS_RemotePointerClear() {
    MKSRole_NoteGrabStarted();
    Pointer& pointer = GetPointer();
    {
        const ExclLockScope lock(pointer.lock);
        // The old position stays in reported, but GuestGet no longer returns it unless a warp's
        // window is set.
        pointer.state.isHostPositionSet = false;
        pointer.lastSetTimeUs = 0;
        pointer.state.announcement = Announcement::Waiting;
    }
    MKSCursorPosition_SetBackdoorPosition(kNowhere.x, kNowhere.y, MKSPositionCount::No);
}

void MKSBackdoorPtr_BeginGrabWarp(uint32_t windowId, miPoint point) {
    const std::optional<miPoint> position = SWBWindow_PointToGuest(windowId, point);
    if (!position) {
        Log("MKSBackdoorPtr: Failed to map grab point to virtual coordinates.\n");
    }
    Pointer& pointer = GetPointer();
    const ExclLockScope lock(pointer.lock);
    // Not pending and without a callback: the grab has already begun, so GuestGet only reports the
    // position.
    pointer.state.warp = {.windowId = windowId, .point = point};
    pointer.state.reported = position.value_or(pointer.state.reported);
}

bool MKSBackdoorPtr_RequestWarp(uint32_t windowId, miPoint point, MKSWarpDoneFn done) {
    if (MKSCursorPosition_IsUngrabScheduled()) {
        return false;
    }
    Pointer& pointer = GetPointer();
    const ExclLockScope lock(pointer.lock);
    // True means only that the warp is queued; done runs when the guest next asks and no
    // announcement is waiting. Until then reported keeps its old value.
    pointer.state.warp = {.windowId = windowId, .point = point, .isPending = true, .done = done};
    return true;
}

void MKSBackdoorPtr_CancelWarp() {
    Pointer& pointer = GetPointer();
    {
        const ExclLockScope lock(pointer.lock);
        // Drops a pending callback without running it.
        pointer.state.warp = {};
    }
    MKSCursorPosition_ForgetGrabWindow();
}

// Zero after power-on and after MKS_RemotePointerClear.
int64_t MKSBackdoorPtr_LastSetTimeUs() { return GetPointer().lastSetTimeUs; }
bool MKSBackdoorPtr_GuestHasAsked() { return GetPointer().guestHasAsked; }
