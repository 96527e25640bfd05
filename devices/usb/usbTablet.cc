/*
 * Carries absolute pointer reports from the thread that gets input events to the emulated
 * controller. Insert turns an event into a report, and Put queues it or merges it into the newest
 * one, then asks for a callback unless one is pending. The callback runs the controller, and
 * reports leave through USBTablet_Take once USBTablet_HasReport has said that there is one. The
 * state lies in a single Tablet behind its lock, apart from two atomics that are also read without
 * it. A change of controller or of listening empties the queue.
 */
#include "devices/usb/usbTablet.h"

#include <atomic>
#include <deque>
#include <memory>
#include <utility>

#include "devices/usb/xhciInt.h"
#include "lib/lock/userLock.h"
#include "lib/poll/poll.h"
#include "mks/input/mksGamingMouse.h"
#include "mks/input/mksInputMain.h"
#include "mks/swb/swbScreen.h"
#include "qev/calls/keyboard.h"
#include "qev/main/config/guestOSSettings.h"

namespace {

constexpr uint32_t kLockRank = 1995;
constexpr uint32_t kPollFlags = PollFlagRemoveAtPowerOff | PollFlagNoVMLock;
// When this many wait, the newest gives way and not the oldest: the 33rd report takes the place of
// the 32nd.
constexpr size_t kMaxWaiting = 32;
constexpr uint16_t kButtons = 0x1F;  // that the device has

struct Waiting {
    USBPointerReport report;
    bool isMove;  // nothing but the position differs from the one before
};

struct Tablet {
    std::unique_ptr<MXUserExclLock> lock{MXUser_CreateExclLock("usbTabletLock", kLockRank)};

    // Under the lock.
    XHCIController* controller = nullptr;
    bool isScheduled = false;
    std::deque<Waiting> waiting;  // empty while the guest doesn't listen
    USBPointerReport last;        // that was put in

    std::atomic<bool> isListening = false;  // changed under the lock
    std::atomic<bool> usesAllScreens = true;
};
Tablet& GetTablet() {
    // Never deleted, so a callback or thread that still runs while the process exits finds a
    // living object.
    static Tablet& tablet = *new Tablet;
    return tablet;
}

void Deliver(void* data) {
    {
        const ExclLockScope lock(GetTablet().lock.get());
        // Cleared before the run, so that a report arriving during it asks for another callback.
        // The lock is let go first because XHCIRun can take it again through
        // USBTablet_SetListening.
        GetTablet().isScheduled = false;
    }
    XHCIRun(static_cast<XHCIController*>(data));
}

// Under the lock.
void Put(const USBPointerReport& report) {
    Tablet& tablet = GetTablet();
    if (!tablet.isListening) {  // any more
        return;
    }
    // Wheel and pan are amounts, not positions, so merging such reports would lose scrolling. A
    // press at (10,10) followed by moves to (11,10) and (12,10) leaves two entries: the press and
    // the move to (12,10).
    const bool isMove =
        report.buttons == tablet.last.buttons && report.wheel == 0 && report.pan == 0;
    tablet.last = report;
    // What is pressed must be pressed where the pointer was then. Only a guest that has stopped
    // reading loses more than positions.
    const bool replaces = !tablet.waiting.empty() && ((isMove && tablet.waiting.back().isMove) ||
                                                      tablet.waiting.size() == kMaxWaiting);
    if (replaces) {
        tablet.waiting.back() = {report, isMove};
    } else {
        tablet.waiting.push_back({report, isMove});
    }
    // If the callback can't be had, isScheduled stays false and the next report tries again.
    if (!tablet.isScheduled && tablet.controller != nullptr) {
        tablet.isScheduled = Poll_Callback(PollMaskMks, kPollFlags, Deliver, tablet.controller,
                                           PollRTime, 0, tablet.controller->lock) == PollSuccess;
    }
}

miBox GetDesktop() {
    // Without a primary screen this, too, ends with the box around all screens.
    if (!GetTablet().usesAllScreens) {
        for (int32_t id = 0; id < static_cast<int32_t>(SWB_MAX_SCREENS); id++) {
            const std::optional<SWBScreenDef> screen = SWBScreen_GetInfo(id);
            if (screen && (screen->flags & SWB_SCREEN_PRIMARY) != 0) {
                return SWBScreen_GetRect(*screen);
            }
        }
    }
    return SWBScreen_GetBoundingBox();
}

void Insert(const MKSMouseReport& event) {
    // The middle of the pixel, so that the guest finds the same one.
    const SWBAbsolute place = SWBPoint_ToAbsolute({event.x, event.y}, GetDesktop(), SWBClamp::Clamp)
                                  .value_or(SWBAbsolute{});
    // Taken only now, so that the screens are looked up without holding it.
    const ExclLockScope lock(GetTablet().lock.get());
    // A wheel value of -128 becomes -127, which keeps the range the same in both directions.
    Put({.buttons = static_cast<uint8_t>(event.buttons & kButtons),
         .x = static_cast<uint16_t>(place.x / 2),
         .y = static_cast<uint16_t>(place.y / 2),
         .wheel = std::max<int8_t>(event.wheel, -INT8_MAX),
         .pan = std::max<int8_t>(event.pan, -INT8_MAX)});
}

}  // namespace

void USBTablet_SetController(XHCIController* controller) {
    Tablet& tablet = GetTablet();
    XHCIController* old = nullptr;
    {
        const ExclLockScope lock(tablet.lock.get());
        old = std::exchange(tablet.controller, controller);
        tablet.isScheduled = false;
        tablet.waiting.clear();
        tablet.last = {};
    }
    if (old != nullptr) {
        // The callback was registered with the old controller as its data, so it is removed by
        // that pointer. One that Put has meanwhile asked for on behalf of the new controller
        // stays.
        Poll_CallbackRemove(PollMaskMks, kPollFlags, Deliver, old, PollRTime);
    }
    if (controller != nullptr) {
        tablet.usesAllScreens = GuestOS_ConfigGetBool("mouse.vusb.useBoundingBox");
    }
}

void USBTablet_SetListening(bool isListening) {
    Tablet& tablet = GetTablet();
    // XHCIRun calls this at the end of each run, so the usual case of no change ends before the
    // lock.
    if (tablet.isListening == isListening) {
        return;
    }
    {
        const ExclLockScope lock(tablet.lock.get());
        tablet.isListening = isListening;
        tablet.waiting.clear();
        tablet.last = {};
    }
    MKSGamingMouse_DevicesChanged();
}

bool USBTablet_HasReport() {
    const ExclLockScope lock(GetTablet().lock.get());
    return !GetTablet().waiting.empty();
}

// The answer of USBTablet_HasReport still holds here although the MKS thread may run in between:
// Put adds or replaces entries but removes none.
USBPointerReport USBTablet_Take() {
    const ExclLockScope lock(GetTablet().lock.get());
    const USBPointerReport report = GetTablet().waiting.front().report;
    GetTablet().waiting.pop_front();
    return report;
}

void USBTablet_GoOnFrom(const USBPointerReport& last) {
    {
        const ExclLockScope lock(GetTablet().lock.get());
        GetTablet().last = last;
    }
    // Called after the lock is released, since it takes the lock itself.
    VUsbTablet_ReleaseButtons();
}

// ---- For the MKS -------------------------------------------------------------------------------

bool VUsbTablet_IsActive() { return GetTablet().isListening; }

bool VUsbTablet_InsertEvent(const MKSInputEvent& event) {
    MKSInput_DeliverPointer(event, Insert, MKSRelative::Refused);
    return true;
}

void VUsbTablet_ReleaseButtons() {
    const ExclLockScope lock(GetTablet().lock.get());
    // With nothing pressed the guest gets no report. Otherwise the buttons go up where the pointer
    // was last, not at (0,0).
    if (const USBPointerReport last = GetTablet().last; last.buttons != 0) {
        Put({.x = last.x, .y = last.y});
    }
}
