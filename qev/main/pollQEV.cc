/*
 * Extends PollLoop with the virtual machine's locks and with timers in virtual time. A callback
 * goes from Run, which takes it, to Call, which drops the poll lock, acquires the callback's locks
 * in rank order and then asks Start whether it may still run. Timers in stretched real time begin
 * in a real-time queue and move to the virtual one if their hook reports time left. The free
 * functions at the end use `theLoop`, so the loop must exist before they are called. Where both
 * are needed, watcherLock_ is acquired before the poll lock.
 */
#include "qev/main/pollQEV.h"

#include <fcntl.h>

#include <algorithm>

#include "lib/lock/lockRanks.h"
#include "lib/log/log.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "lib/poll/pollLoop.h"
#include "qev/main/device/device.h"
#include "qev/main/vm.h"

namespace {

constexpr int kPermanentClasses = 6;  // those after them end with the machine

class PollQEV : public PollLoop {
  public:
    PollQEV();
    ~PollQEV() override;

    using PollLoop::Add;

    void SetLocking(bool on);
    void RemoveTemporaryClasses();
    void PowerOff();
    bool SetHooks(const PollVirtualTimeHooks& hooks);
    void SetWatcher(PollDeadlineWatcher watcher);

  private:
    bool LockingEnabled() const override { return locking_; }
    void BeginPass(int pollClass) override;
    bool Run(const Ref& callback, int64_t nowUs, uint64_t wait) override;
    void Call(const Ref& callback, uint64_t wait);
    void AddVirtual(Registration& timer, int64_t delayUs) override;
    void RunVirtualTimers(int pollClass) override;
    bool MoveToVirtualTime(Registration& timer, int64_t nowUs) override;
    void VirtualTimersChanged() override;
    void DescriptorClosed(int pollClass, size_t slot, const pollfd& polled) override;
    void LogClass(int pollClass);

    // Without a clock hook virtual time stands at 0, so a timer added then is due at its bare
    // delay.
    int64_t VirtualNowUs() const { return hooks_.readUs == nullptr ? 0 : hooks_.readUs(); }
    // The queue is ordered by due time, so its first entry is the earliest. 0 stands for an empty
    // queue, as the watcher expects.
    int64_t VirtualDeadlineUs() const {
        const Queue& queue = timers_[kVirtualQueue];
        return queue.empty() ? 0 : queue.begin()->first.dueUs;
    }
    template <typename Condition>
    void DiscardIf(Condition condition);

    // Atomic because LockingEnabled reads it without taking the poll lock; SetLocking changes it
    // under that lock.
    std::atomic<bool> locking_ = false;
    MXUserRecLock* vmLock_ = nullptr;  // set while locking, if there is one
    std::vector<Ref> taken_;           // one-shots whose threads wait for their locks

    PollVirtualTimeHooks hooks_ = {};
    // The watcher is called with watcherLock_ held and changed with the poll lock held as well.
    const std::unique_ptr<MXUserExclLock> watcherLock_;
    PollDeadlineWatcher watcher_ = nullptr;
    int64_t deadlineUs_ = 0;  // as the watcher knows it
};

PollQEV* theLoop;

const PollImpl impl = PollLoop::Table([] { PollLoop::Install(std::make_unique<PollQEV>()); });

PollQEV::PollQEV()
    : PollLoop("pollLock", SIZE_MAX, MaskMatch::Overlapping),
      watcherLock_(MXUser_CreateExclLock("vtimeWatcherLock", 1999)) {
    theLoop = this;
}

PollQEV::~PollQEV() { theLoop = nullptr; }

template <typename Condition>
void PollQEV::DiscardIf(Condition condition) {
    // Walks a copy, so that entries may leave registry_ during the loop.
    for (const Ref& callback : std::vector<Ref>(registry_.begin(), registry_.end())) {
        if (condition(callback->id)) {
            Discard(callback);
        }
    }
}

// ---- Running callbacks -----------------------------------------------------------------------

bool PollQEV::Run(const Ref& callback, int64_t nowUs, uint64_t wait) {
    // Entered with the poll lock held, which Call drops and takes again. While locking is on, a
    // one-shot is listed in taken_ for as long as this thread may be stuck waiting for its locks,
    // so that BeginPass on another thread can find it.
    Take(*callback, nowUs);
    if (!locking_ || callback->Periodic()) {
        Call(callback, wait);
        return true;
    }
    taken_.push_back(callback);
    // A thread may already sleep in a pump-class wait, or be past its BeginPass. The notification
    // makes it begin another pass, in which it sees the new entry.
    if (callback->id.mask & PollMaskPump) {
        Notify(PollMaskPump);
    }
    Call(callback, wait);
    std::erase(taken_, callback);
    return true;
}

// A thread that waits inside a callback holds the VM lock. If it waits for a one-shot that another
// thread has taken, which in turn waits for that lock, it must run the one-shot itself.
void PollQEV::BeginPass(int pollClass) {
    if (pollClass != PollClassPump || taken_.empty()) {
        return;
    }
    // Call drops the poll lock, and other threads may then change taken_, hence the copy. For the
    // same reason the state is looked at again just before each call.
    for (const Ref& callback : std::vector<Ref>(taken_)) {
        if ((callback->id.mask & PollMaskPump) && callback->state == State::Taken) {
            Call(callback, kAnyWait);
        }
    }
}

// Entered and left with the poll lock held, but the callback and the waits for its locks happen
// without it. A lock of rank 301 is acquired before the VM lock of rank 1000, one of rank 1200
// after it.
void PollQEV::Call(const Ref& callback, uint64_t wait) {
    const auto& id = callback->id;
    MXUserRecLock* const own = locking_ ? callback->lock : nullptr;
    MXUserRecLock* const vm = id.flags & PollFlagNoVMLock ? nullptr : vmLock_;
    const bool ownFirst = own != nullptr && MXUser_GetRecLockRank(own) <= kLastRankBeforeVMLock;
    const bool holdsVMLock = vmLock_ != nullptr && MXUser_IsCurThreadHoldingRecLock(vmLock_);
    Unlock();

    // A nested loop may hold the VM lock already. Waiting for an earlier-ranked lock would then
    // reverse the order and could deadlock with a thread that holds that lock and wants the VM
    // lock, so the device code acquires it.
    if (ownFirst && holdsVMLock) {
        Device_LockWithVMLockHeld(own);
    } else if (ownFirst) {
        MXUser_AcquireRecLock(own);
    }
    RecLockScope vmScope(vm);
    RecLockScope ownScope(ownFirst ? nullptr : own);
    // Asked only once the locks are held: while this thread waited, the callback may have been
    // removed, or run by a nested loop on another thread. A caller that removes it with its lock
    // held can therefore rely on its not starting afterwards.
    if (Start(*callback, wait)) {
        id.fn(id.clientData);
        End(*callback);
    }
    // The locks go in the reverse order of their acquisition, and before the poll lock is taken
    // again.
    ownScope.Release();
    vmScope.Release();
    if (ownFirst) {
        MXUser_ReleaseRecLock(own);
    }

    Lock();
    Finish(*callback);
}

void PollQEV::SetLocking(bool on) {
    Lock();
    // Both fields change under the poll lock, and Call reads them before it drops that lock, so it
    // sees a matching pair.
    vmLock_ = on ? VM_GetLock() : nullptr;
    locking_ = on;
    Unlock();
}

// ---- Virtual time ----------------------------------------------------------------------------

void PollQEV::AddVirtual(Registration& timer, int64_t delayUs) {
    // Timers of type PollVirtualTime go straight to the virtual queue: at virtual time 1000 a
    // delay of 200 is due at 1200. The others wait in real time first, and MoveToVirtualTime
    // decides later whether to stretch them.
    VERIFY(timer.id.mask == PollMaskMain && !timer.Periodic());
    if (timer.id.type == PollVirtualTime) {
        Enqueue(timer, 1u << kVirtualQueue, VirtualNowUs() + delayUs);
        // It may be due by the next pass, and the watcher isn't told of a deadline that it knows.
        classes_[PollClassMain].changes++;
    } else {
        VERIFY(hooks_.remainingUs != nullptr);
        Enqueue(timer, PollMaskMain, NowUs() + delayUs);
    }
}

void PollQEV::RunVirtualTimers(int pollClass) {
    if ((pollClass != PollClassMain && pollClass != PollClassGuest) ||
        timers_[kVirtualQueue].empty()) {
        return;
    }
    const int64_t nowUs = NowUs();
    const int64_t virtualNowUs = VirtualNowUs();
    // The due timers are gathered before the first one runs, so one that a callback adds waits for
    // the next pass, even with a delay of 0.
    const std::vector<Due> allDue = CollectDue(timers_[kVirtualQueue], virtualNowUs, 0);
    for (const Due& due : allDue) {
        // Run drops the poll lock, so an earlier callback or another thread may have removed this
        // timer since it was gathered.
        if (!StillDue(due)) {
            continue;
        }
        Run(due.callback, nowUs, kAnyWait);
        // Once a timer is removed, `extra` may be gone.
        if (due.callback->state == State::Started && due.callback->extra != nullptr &&
            hooks_.update != nullptr) {
            hooks_.update(due.callback->extra, nowUs, virtualNowUs);
        }
    }
    if (!allDue.empty()) {
        // VirtualTimersChanged acquires watcherLock_ and then the poll lock itself, so the latter
        // must be given up here.
        Unlock();
        VirtualTimersChanged();
        Lock();
    }
}

// False leaves the timer where it is, to be run as due. With 300 microseconds left at virtual time
// 1000 it is queued for 1300 instead, and the watcher hears of it.
bool PollQEV::MoveToVirtualTime(Registration& timer, int64_t nowUs) {
    if (timer.extra == nullptr || hooks_.remainingUs == nullptr) {
        return false;
    }
    const int64_t leftUs = hooks_.remainingUs(timer.extra, nowUs);
    if (leftUs <= 0) {
        return false;
    }
    Dequeue(timer);
    Enqueue(timer, 1u << kVirtualQueue, VirtualNowUs() + leftUs);
    Unlock();
    VirtualTimersChanged();
    Lock();
    return true;
}

void PollQEV::VirtualTimersChanged() {
    // Held from reading the deadline to the end of the watcher's call, so that two threads can't
    // report their deadlines in the wrong order. The poll lock covers just the reading, and the
    // watcher runs without it.
    ExclLockScope serial(watcherLock_.get());
    Lock();
    const int64_t dueUs = VirtualDeadlineUs();
    const bool changed = dueUs != deadlineUs_;
    deadlineUs_ = dueUs;
    Unlock();
    if (changed && watcher_ != nullptr) {
        watcher_(dueUs);
    }
}

bool PollQEV::SetHooks(const PollVirtualTimeHooks& hooks) {
    // The clock is required; the other two hooks come together or not at all. With the clock
    // alone, stretched timers can't be added: AddVirtual verifies that remainingUs is set.
    if (hooks.readUs == nullptr || (hooks.remainingUs == nullptr) != (hooks.update == nullptr)) {
        return false;
    }
    Lock();
    hooks_ = hooks;
    Unlock();
    return true;
}

void PollQEV::SetWatcher(PollDeadlineWatcher watcher) {
    // Waits for a watcher that is running, which is why it can't still be at work once a call with
    // null returns.
    ExclLockScope serial(watcherLock_.get());
    Lock();
    watcher_ = watcher;
    deadlineUs_ = VirtualDeadlineUs();
    Unlock();
    if (watcher != nullptr) {
        watcher(deadlineUs_);
    }
}

// ---- The end of a machine --------------------------------------------------------------------

void PollQEV::PowerOff() {
    ExclLockScope serial(watcherLock_.get());
    Lock();
    hooks_ = {};
    // Cleared before the timers go, so the watcher isn't told that the queue has become empty.
    watcher_ = nullptr;
    DiscardIf([](const Identity& id) { return (id.flags & PollFlagRemoveAtPowerOff) != 0; });
    deadlineUs_ = 0;
    Unlock();
}

void PollQEV::RemoveTemporaryClasses() {
    Lock();
    // True if a class of number 6 or higher is in the mask, even next to a permanent one: 0x41 is
    // dropped, 0x21 stays.
    DiscardIf([](const Identity& id) { return id.mask >> kPermanentClasses != 0; });
    Unlock();
}

// ---- Closed descriptors ----------------------------------------------------------------------

// The registrations stay until their owners remove them: they only have nothing to wait for.
void PollQEV::DescriptorClosed(int pollClass, size_t slot, const pollfd& polled) {
    const auto [reader, writer] = classes_[pollClass].slots[slot];
    const auto function = [](const Registration* callback) {
        return callback == nullptr ? nullptr : reinterpret_cast<void*>(callback->id.fn);
    };
    Log("POLL invalid fds[%d] %d events %#x revents %#x reader %p writer %p\n",
        static_cast<int>(slot), polled.fd, polled.events, polled.revents, function(reader),
        function(writer));
    // Logged before DropSlot, so that the slot still appears in the output.
    LogClass(pollClass);
    DropSlot(pollClass, slot);
}

void PollQEV::LogClass(int pollClass) {
    Log("POLL class %d\n", pollClass);
    for (const Ref& callback : registry_) {
        const auto& id = callback->id;
        if (id.type == PollDevice && (id.mask >> pollClass & 1)) {
            // "deleted" is 1 for a callback in a state other than Waiting, so also for one that is
            // just running. fcntl fails on a closed descriptor, which marks it "bad".
            Log("POLL func %p(%p) flags %#x fd %ld deleted %d %s\n", reinterpret_cast<void*>(id.fn),
                id.clientData, id.flags, long{callback->fd}, callback->state != State::Waiting,
                fcntl(callback->fd, F_GETFD) == -1 ? "bad" : "good");
        }
    }
    const Class& k = classes_[pollClass];
    for (size_t i = 0; i < k.polled.size(); i++) {
        const short events = k.polled[i].events;
        // A slot that waits for reading alone ends in "r-", one that waits for both in "rw".
        Log("POLL c->d.fds[%d] %d %#x %c%c\n", static_cast<int>(i), k.polled[i].fd, events,
            events & POLLIN ? 'r' : '-', events & POLLOUT ? 'w' : '-');
    }
}

// ---- Rows of the power-on table --------------------------------------------------------------

bool ClassesPowerOn() { return true; }
void ClassesPowerOff(Device*) { theLoop->RemoveTemporaryClasses(); }

bool LockingPowerOn() {
    theLoop->SetLocking(true);
    return true;
}
void LockingPowerOff(Device*) { theLoop->SetLocking(false); }

}  // namespace

POWERON_ROW(1, "PollClasses", ClassesPowerOn, ClassesPowerOff);
POWERON_ROW(129, "PollLocking", LockingPowerOn, LockingPowerOff);

void PollQEV_Install() { Poll_InitWithImpl(&impl); }

bool PollQEV_PowerOn() { return true; }

void PollQEV_PowerOff() { theLoop->PowerOff(); }

bool PollQEV_SetVirtualTimeHooks(const PollVirtualTimeHooks& hooks) {
    return theLoop->SetHooks(hooks);
}

void PollQEV_SetVirtualTimeWatcher(PollDeadlineWatcher watcher) { theLoop->SetWatcher(watcher); }

PollStatus PollQEV_AddVTimeTimer(PollCallbackFn fn, void* clientData, int64_t delayUs,
                                 MXUserRecLock* lock) {
    return Poll_Callback(PollMaskMain, PollFlagRemoveAtPowerOff, fn, clientData, PollVirtualTime,
                         delayUs, lock);
}

bool PollQEV_RemoveVTimeTimer(PollCallbackFn fn, void* clientData) {
    // Mask, flags and type repeat those of PollQEV_AddVTimeTimer, since a removal compares them
    // with the registration.
    return Poll_CallbackRemove(PollMaskMain, PollFlagRemoveAtPowerOff, fn, clientData,
                               PollVirtualTime);
}

PollStatus PollQEV_AddVirtualRealTimeTimer(PollCallbackFn fn, void* clientData, int64_t delayUs,
                                           MXUserRecLock* lock, void* extra) {
    // Goes to the loop directly because Poll_Callback has no parameter for `extra`.
    return theLoop->Add(
        {fn, PollVirtualRealTime, PollFlagRemoveAtPowerOff, PollMaskMain, clientData}, delayUs,
        lock, extra);
}

bool PollQEV_RemoveVirtualRealTimeTimer(PollCallbackFn fn, void* clientData) {
    return Poll_CallbackRemove(PollMaskMain, PollFlagRemoveAtPowerOff, fn, clientData,
                               PollVirtualRealTime);
}
