/*
 * Runs timers, descriptors and pass callbacks for threads that each wait in the loop of a class. A
 * registration is owned by the registry, while the queues and descriptor slots of its classes hold
 * plain pointers to it, so it must be unlinked from them before the registry lets go. A pass runs
 * the pass callbacks, then the timers, then waits in ppoll and dispatches the descriptors that are
 * ready. lock_ guards the shared state and is released during the wait; other threads end that
 * wait through the waiter's event.
 */
#include "lib/poll/pollLoop.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <ctime>
#include <tuple>
#include <utility>

#include "lib/log/log.h"
#include "lib/misc/host/eventfd.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/panic/panic.h"

namespace {

// Periodic timers run up to this much early, together with others that are due.
constexpr int64_t kTimerWindowUs = 2000;
// How soon callbacks are tried again whose lock another thread holds.
constexpr int64_t kBusyRetryUs = 1000;
// Such a timer holds up the later ones until it is this late and was tried more often than this.
constexpr int64_t kBusyLimitUs = 1'000'000;
constexpr int kBusyLimitTimes = 10;

// ppoll reports errors and hang-ups without being asked, so they reach the reader as well as the
// writer.
constexpr short kReadable = POLLIN | POLLERR | POLLHUP;
constexpr short kWritable = POLLOUT | POLLERR | POLLHUP;
constexpr PollClassMask kAllClasses = 0x7fffffff;

// The table's slots are plain functions that carry no object, so they find the loop here. Install
// must have run before any of them but `init` and `exit` is called.
std::unique_ptr<PollLoop> theLoop;

bool IsSet(const PollExitFlag* exitFlag) { return exitFlag != nullptr && *exitFlag; }

template <typename Function>
void ForEachClass(PollClassMask mask, Function function) {
    // `mask & (mask - 1)` clears the lowest set bit: 0x9 calls the function with 0, then with 3.
    // Bits above 30 are dropped, as no class has them.
    for (mask &= kAllClasses; mask != 0; mask &= mask - 1) {
        function(__builtin_ctzll(mask));
    }
}

// The slot of a descriptor, most likely at `hint`; the number of slots when there is none.
size_t FindSlot(const std::vector<pollfd>& polled, int fd, size_t hint) {
    if (hint < polled.size() && polled[hint].fd == fd) {
        return hint;
    }
    return std::find_if(polled.begin(), polled.end(), [=](auto& p) { return p.fd == fd; }) -
           polled.begin();
}

}  // namespace

// A thread's wait. Each has an event of its own, so that no thread takes another's wake-up.
struct PollLoop::Waiter {
    Waiter() : event(Eventfd_Create(0, O_NONBLOCK | O_CLOEXEC)) {
        if (event < 0) {
            NOT_IMPLEMENTED();
        }
    }
    ~Waiter() { close(event); }

    const int event;
    bool inUse = false;
    bool woken = false;  // the event is signalled
    // Zero except during ppoll, so Wake passes over threads that are running callbacks.
    PollClassMask waitingFor = 0;
    std::vector<pollfd> polled;
};

// Client data and mask come last, so all registrations with the same function, type and flags lie
// next to each other and Remove can scan them as one range. Pointers are compared as integers,
// since `<` on unrelated pointers has no specified result.
std::strong_ordering PollLoop::Identity::operator<=>(const Identity& other) const {
    const auto key = [](const Identity& id) {
        return std::tuple(reinterpret_cast<uintptr_t>(id.fn), id.type, id.flags,
                          reinterpret_cast<uintptr_t>(id.clientData), id.mask);
    };
    return key(*this) <=> key(other);
}

PollLoop::PollLoop(const char* lockName, size_t maxDescriptors, MaskMatch maskMatch)
    : lock_(MXUser_CreateExclLock(lockName, 0xf0007050)),
      maxDescriptors_(maxDescriptors),
      maskMatch_(maskMatch) {}

PollLoop::~PollLoop() = default;

int64_t PollLoop::NowUs() { return static_cast<int64_t>(Hostinfo_MonotonicTimeNS() / 1000); }

// ---- The front end's slots -------------------------------------------------------------------

void PollLoop::Install(std::unique_ptr<PollLoop> loop) { theLoop = std::move(loop); }

void PollLoop::Exit() { theLoop.reset(); }

PollImpl PollLoop::Table(void (*init)()) {
    return {
        .init = init,
        .exit = Exit,
        .loopTimeout =
            [](bool loop, const PollExitFlag* exitFlag, int pollClass, uint32_t timeoutUs) {
                theLoop->Loop(loop, exitFlag, pollClass, timeoutUs);
            },
        .callback =
            [](PollClassMask mask, uint32_t flags, PollCallbackFn fn, void* clientData,
               PollCallbackType type, int64_t info, MXUserRecLock* lock) {
                return theLoop->Add({fn, type, flags, mask, clientData}, info, lock, nullptr);
            },
        .callbackRemove =
            [](PollClassMask mask, uint32_t flags, PollCallbackFn fn, void* clientData,
               PollCallbackType type) {
                return theLoop->Remove({fn, type, flags, mask, clientData}, false, &clientData);
            },
        .callbackRemoveByFunction =
            [](PollClassMask mask, uint32_t flags, PollCallbackFn fn, PollCallbackType type,
               void** clientData) {
                return theLoop->Remove({fn, type, flags, mask, nullptr}, true, clientData);
            },
        .lockingEnabled = [] { return theLoop->LockingEnabled(); },
        .notifyChange = [](PollClassMask mask) { theLoop->NotifyChange(mask); },
    };
}

// Takes the lock for callers from outside; Notify expects it to be held already.
void PollLoop::NotifyChange(PollClassMask mask) {
    Lock();
    Notify(mask);
    Unlock();
}

void PollLoop::Notify(PollClassMask mask) {
    // A loop that isn't waiting may be past the callbacks that would see the change.
    ForEachClass(mask, [this](int c) { classes_[c].changes++; });
    Wake(mask);
}

// ---- Registrations ---------------------------------------------------------------------------

PollStatus PollLoop::Add(const Identity& id, int64_t info, MXUserRecLock* lock, void* extra) {
    const Ref callback = std::make_shared<Registration>();
    callback->id = id;
    callback->extra = extra;
    if (lock != nullptr) {
        MXUser_AddRefRecLock(lock);
        callback->lock = lock;
    }

    Lock();
    // Events of waits begun up to now don't concern this registration, as its descriptor's number
    // may have belonged to another file then. If wait 7 is running, staleWait is 7 and Dispatch
    // ignores what wait 7 reports, but not wait 8.
    callback->staleWait = waits_.load();
    callback->place.order = ++lastOrder_;
    switch (id.type) {
        case PollRTime:
            callback->periodUs = info;
            Enqueue(*callback, id.mask & kAllClasses, NowUs() + info);
            break;
        case PollDevice:
            callback->fd = static_cast<int>(info);
            if (!AddDescriptor(*callback)) {
                Unlock();
                return PollTooManyDescriptors;
            }
            break;
        case PollLoopPass:
            ForEachClass(id.mask, [&](int c) {
                classes_[c].passes.emplace(callback->place, callback.get());
                // Not followed by Wake, so a loop in ppoll sleeps on. A loop already past its pass
                // callbacks sees the new count and doesn't block in its next wait.
                classes_[c].changes++;
            });
            break;
        case PollVirtualTime:
        case PollVirtualRealTime:
            AddVirtual(*callback, info);
            break;
        default:
            NOT_REACHED();
    }
    // From here the registry's reference keeps the callback alive. The iterator lets Delist erase
    // exactly this one among equal registrations.
    callback->self = registry_.insert(callback);
    callback->listed = true;
    Unlock();
    if (id.type == PollVirtualTime) {
        VirtualTimersChanged();
    }
    return PollSuccess;
}

bool PollLoop::Remove(const Identity& id, bool anyClientData, void** clientData) {
    *clientData = nullptr;
    const auto matches = [&](const Identity& other) {
        return other.fn == id.fn && other.type == id.type && other.flags == id.flags &&
               (anyClientData || other.clientData == id.clientData);
    };
    Identity first = id;  // null client data and the empty mask sort first
    first.mask = 0;
    Lock();
    Ref found;
    // Of all matches the one with the earliest place is removed; for timers that is the one due
    // soonest. Another thread may start a taken callback between the scan and Discard. Discard
    // then fails, and the next scan passes over it because its state has changed.
    do {
        found = nullptr;
        for (auto it = registry_.lower_bound(first); it != registry_.end() && matches((*it)->id);
             ++it) {
            const State state = (*it)->state;
            const PollClassMask mask = (*it)->id.mask;
            if ((state == State::Waiting || state == State::Taken) &&
                (maskMatch_ == MaskMatch::Equal ? mask == id.mask : (mask & id.mask) != 0) &&
                (found == nullptr || (*it)->place < found->place)) {
                found = *it;
            }
        }
    } while (found != nullptr && !Discard(found));
    Unlock();
    if (found == nullptr) {
        return false;
    }
    *clientData = found->id.clientData;
    if (id.type == PollVirtualTime || id.type == PollVirtualRealTime) {
        VirtualTimersChanged();
    }
    return true;
}

// True means that no new run will start. A waiting callback changes state only under lock_, but a
// taken one may be started elsewhere at this moment: the exchange here and the one in Start both
// expect Taken, so just one of them wins.
bool PollLoop::Discard(const Ref& callback) {
    State taken = State::Taken;
    if (callback->state == State::Waiting) {
        callback->state = State::Removed;
        Unlink(*callback);
    } else if (!callback->state.compare_exchange_strong(taken, State::Removed)) {
        return false;
    }
    Delist(*callback);
    return true;
}

void PollLoop::Delist(Registration& callback) {
    // The registry's reference ends here, so the caller needs one of its own to go on using the
    // callback.
    if (callback.listed) {
        callback.listed = false;
        registry_.erase(callback.self);
    }
}

// Takes a callback out of everything that would give it a turn.
void PollLoop::Unlink(Registration& callback) {
    Dequeue(callback);
    ForEachClass(callback.id.mask, [&](int c) {
        Class& k = classes_[c];
        if (callback.id.type == PollLoopPass) {
            k.passes.erase(callback.place);
        }
        const size_t i = callback.fd < 0 ? k.polled.size() : FindSlot(k.polled, callback.fd, 0);
        if (i == k.polled.size()) {
            return;
        }
        // A later registration may have taken the place of this one; its slot and event bits must
        // then stay.
        if (k.slots[i].reader == &callback) {
            k.slots[i].reader = nullptr;
            k.polled[i].events &= ~POLLIN;
        }
        if (k.slots[i].writer == &callback) {
            k.slots[i].writer = nullptr;
            k.polled[i].events &= ~POLLOUT;
        }
        if (k.polled[i].events == 0) {
            DropSlot(c, i);
        }
    });
    // A waiting thread polls its own copy of the descriptors and has to come back to drop this
    // one.
    if (callback.id.type == PollDevice) {
        Wake(callback.id.mask);
    }
}

// ---- Descriptors -----------------------------------------------------------------------------

// False when a class has no room left; nothing has changed then.
bool PollLoop::AddDescriptor(Registration& callback) {
    const short events = static_cast<short>((callback.id.flags & PollFlagRead ? POLLIN : 0) |
                                            (callback.id.flags & PollFlagWrite ? POLLOUT : 0));
    // Still succeeds: the callback is registered and can be removed, but it never gets a turn.
    if (events == 0 || callback.fd < 0) {
        return true;  // nothing to wait for
    }
    bool room = true;
    // All classes are checked before the first is changed, so a refusal leaves none half done. A
    // descriptor that a class already polls needs no new slot and is accepted even at the limit.
    ForEachClass(callback.id.mask, [&](int c) {
        const auto& polled = classes_[c].polled;
        if (polled.size() >= maxDescriptors_ && FindSlot(polled, callback.fd, 0) == polled.size()) {
            Log("POLL: reached limit of %d events in class %d\n", static_cast<int>(polled.size()),
                c);
            room = false;
        }
    });
    if (!room) {
        return false;
    }
    ForEachClass(callback.id.mask, [&](int c) {
        Class& k = classes_[c];
        const size_t i = FindSlot(k.polled, callback.fd, 0);
        if (i == k.polled.size()) {
            k.polled.push_back({.fd = callback.fd});
            k.slots.emplace_back();
        }
        k.polled[i].events |= events;
        if (events & POLLIN) {
            k.slots[i].reader = &callback;
        }
        if (events & POLLOUT) {
            k.slots[i].writer = &callback;
        }
    });
    Wake(callback.id.mask);
    return true;
}

// `polled` and `slots` run in parallel and must shrink together. Later slots move down by one,
// which is why positions kept from before are mere hints.
void PollLoop::DropSlot(int pollClass, size_t slot) {
    Class& k = classes_[pollClass];
    k.polled.erase(k.polled.begin() + static_cast<ptrdiff_t>(slot));
    k.slots.erase(k.slots.begin() + static_cast<ptrdiff_t>(slot));
}

// ---- Timers ----------------------------------------------------------------------------------

void PollLoop::Enqueue(Registration& timer, uint32_t queues, int64_t dueUs) {
    // The order number keeps timers with the same due time apart and in the order in which they
    // were queued.
    timer.place = {dueUs, ++lastOrder_};
    timer.queues = queues;
    for (uint32_t left = queues; left != 0; left &= left - 1) {
        const int q = __builtin_ctz(left);
        timers_[q].emplace(timer.place, &timer);
        // Only a new first timer shortens a wait. If the loop sleeps until 500, a timer due at 300
        // must wake it and one due at 700 needn't. The virtual queue belongs to no class, so there
        // is nobody to wake for it.
        if (q != kVirtualQueue && timers_[q].begin()->second == &timer) {
            Wake(PollClassMask{1} << q);
        }
    }
}

// Needs the place that Enqueue gave, and leaves `queues` at zero, so a second call does nothing.
void PollLoop::Dequeue(Registration& timer) {
    for (; timer.queues != 0; timer.queues &= timer.queues - 1) {
        timers_[__builtin_ctz(timer.queues)].erase(timer.place);
    }
}

std::vector<PollLoop::Due> PollLoop::CollectDue(const Queue& queue, int64_t nowUs,
                                                int64_t windowUs) {
    // A copy with references, because callbacks may change the queue while the caller goes through
    // the list. With now at 10000 and a window of 2000, a periodic timer due at 11500 is taken and
    // a one-shot due at 11500 isn't; one due at 12500 ends the search.
    std::vector<Due> due;
    for (const auto& [place, callback] : queue) {
        if (place.dueUs > nowUs + windowUs) {
            break;
        }
        if (place.dueUs <= nowUs || callback->Periodic()) {
            due.push_back({place, callback->shared_from_this()});
        }
    }
    return due;
}

// ---- Running a callback ----------------------------------------------------------------------

void PollLoop::Take(Registration& callback, int64_t nowUs) {
    // A one-shot leaves all queues before it runs, so no other loop gives it a second turn. It
    // stays in the registry, where Remove can still find it until it starts.
    if (!callback.Periodic()) {
        Unlink(callback);
        callback.state = State::Taken;
    } else if (callback.id.type == PollRTime) {
        // The next turn counts from now and missed ones aren't made up: with a period of 1000, a
        // timer due at 5000 and taken at 5600 is next due at 6600. Dequeue clears the queues,
        // hence the copy.
        const uint32_t queues = callback.queues;
        Dequeue(callback);
        Enqueue(callback, queues, nowUs + callback.periodUs);
    }
}

// The last check before a run; false means that the callback was removed, or that the event is
// older than a periodic registration. A periodic callback stays Waiting and can be started again.
bool PollLoop::Start(Registration& callback, uint64_t wait) {
    if (callback.Periodic()) {
        return callback.state == State::Waiting && callback.staleWait < wait;
    }
    State taken = State::Taken;
    return callback.state.compare_exchange_strong(taken, State::Started);
}

void PollLoop::Finish(Registration& callback) {
    if (!callback.Periodic()) {
        Delist(callback);
    }
}

// ---- The loop --------------------------------------------------------------------------------

void PollLoop::Loop(bool loop, const PollExitFlag* exitFlag, int pollClass, uint32_t timeoutUs) {
    VERIFY(pollClass >= 0 && pollClass < kClasses);
    Class& k = classes_[pollClass];
    Lock();
    do {
        const uint64_t known = knownChanges_[pollClass];  // a nested loop moves it on
        BeginPass(pollClass);
        if (IsSet(exitFlag)) {
            break;
        }
        RunPassCallbacks(pollClass);
        if (IsSet(exitFlag)) {
            break;
        }
        RunVirtualTimers(pollClass);
        RunTimers(pollClass);
        // A callback may have set the flag; without this check the thread could still sleep for
        // the whole timeout.
        if (IsSet(exitFlag)) {
            break;
        }
        // Changes counted since the last wait forbid sleeping: if `known` is 4 and a callback
        // raised the count to 5, the timeout is 0 and the next pass comes at once. This also
        // covers changes made between two single passes.
        Wait(pollClass, k.changes == known ? timeoutUs : 0);
    } while (loop && !IsSet(exitFlag));
    Unlock();
}

void PollLoop::RunPassCallbacks(int pollClass) {
    Class& k = classes_[pollClass];
    for (const Due& due : CollectDue(k.passes, 0, 0)) {
        if (StillDue(due) && !Run(due.callback, 0, kAnyWait)) {
            k.busy = true;
        }
    }
}

void PollLoop::RunTimers(int pollClass) {
    const Queue& queue = timers_[pollClass];
    if (queue.empty()) {
        return;
    }
    // One time for the whole pass, so timers that fall due while others run wait for the next one.
    const int64_t nowUs = NowUs();
    for (const Due& due : CollectDue(queue, nowUs, kTimerWindowUs)) {
        if (!StillDue(due) || MoveToVirtualTime(*due.callback, nowUs) ||
            Run(due.callback, nowUs, kAnyWait)) {
            continue;
        }
        classes_[pollClass].busy = true;
        // Stopping here keeps the timers in order. One that is 0.4 s late, or 1.5 s late after 5
        // tries, holds up those behind it; at 1.5 s and 12 tries the others go ahead.
        if (nowUs - due.place.dueUs <= kBusyLimitUs || due.callback->timesBusy <= kBusyLimitTimes) {
            break;
        }
    }
}

void PollLoop::Wait(int pollClass, int64_t timeoutUs) {
    Class& k = classes_[pollClass];
    Waiter* const waiter = TakeWaiter();
    std::vector<pollfd>& polled = waiter->polled;
    // A copy, since other threads may change the class's set while the lock is released.
    polled = k.polled;
    if (k.busy) {
        // Their descriptors are still ready: without a pause this would spin.
        k.busy = false;
        timeoutUs = std::min(timeoutUs, kBusyRetryUs);
        for (size_t i = 0; i < polled.size(); i++) {
            for (Registration* callback : {k.slots[i].reader, k.slots[i].writer}) {
                // Left out once: its lock may be free by now, while others keep the class busy.
                if (callback != nullptr && std::exchange(callback->timesBusy, 0) > 0) {
                    // ppoll skips entries with a negative descriptor.
                    polled[i].fd = -1;
                }
            }
        }
    } else if (timeoutUs > 0 && !timers_[pollClass].empty()) {
        // A first timer due in 300 shortens the wait to 300; one already overdue makes it 0.
        const int64_t leftUs = timers_[pollClass].begin()->first.dueUs - NowUs();
        timeoutUs = std::clamp<int64_t>(leftUs, 0, timeoutUs);
    }
    // Added last, so that the indexes before it still match those of `slots`.
    polled.push_back({.fd = waiter->event, .events = POLLIN});
    const timespec timeout = {timeoutUs / 1'000'000, timeoutUs % 1'000'000 * 1000};
    // Number and class are set before the lock is released. A wake-up that comes before ppoll has
    // begun isn't lost, because the event stays signalled until it is read below.
    const uint64_t wait = ++waits_;
    waiter->waitingFor = PollClassMask{1} << pollClass;

    Unlock();
    int ready = ppoll(polled.data(), polled.size(), &timeout, nullptr);
    Lock();

    knownChanges_[pollClass] = k.changes;
    waiter->waitingFor = 0;
    if (waiter->woken) {
        waiter->woken = false;
        uint64_t count;
        VERIFY(Eventfd_Read(waiter->event, &count) == 0);
    }
    // The event isn't dispatched, so it leaves the count. If a signal interrupts ppoll, `ready` is
    // -1 and the loop below doesn't run.
    ready -= polled.back().revents != 0;
    for (size_t i = 0; ready > 0; i++) {
        if (polled[i].revents != 0) {
            ready--;
            Dispatch(pollClass, polled[i], i, wait);
        }
    }
    // Given back only after the dispatch: a callback may run a nested loop, which would otherwise
    // overwrite the list being read.
    waiter->inUse = false;
}

// Runs the callbacks of a descriptor on which `wait` reported events.
void PollLoop::Dispatch(int pollClass, const pollfd& polled, size_t hint, uint64_t wait) {
    Class& k = classes_[pollClass];
    // Looked up anew each time, since slots may have moved or changed hands during the wait or in
    // the reader's callback.
    const auto current = [&]() -> Slot {
        const size_t i = FindSlot(k.polled, polled.fd, hint);
        return i == k.polled.size() ? Slot{} : k.slots[i];
    };
    const auto fresh = [=](Registration* callback) {
        return callback != nullptr && callback->staleWait < wait;
    };
    const Slot slot = current();
    if (polled.revents & POLLNVAL) {
        // A registration made after this wait began isn't blamed for a number that was closed
        // before it.
        if (fresh(slot.reader) || fresh(slot.writer)) {
            DescriptorClosed(pollClass, FindSlot(k.polled, polled.fd, hint), polled);
        }
        return;
    }
    const bool readable = (polled.revents & kReadable) != 0;
    if (readable && fresh(slot.reader) && !Run(slot.reader->shared_from_this(), 0, wait)) {
        k.busy = true;
    }
    // One callback may be both. The reader may have removed or replaced the writer.
    const bool done = readable && slot.writer == slot.reader;
    // The pointers are compared before `fresh` follows one: a writer that the reader's callback
    // removed may no longer exist.
    if ((polled.revents & kWritable) && !done && slot.writer == current().writer &&
        fresh(slot.writer) && !Run(slot.writer->shared_from_this(), 0, wait)) {
        k.busy = true;
    }
}

// A waiter is allocated on its own, so its address holds while a nested loop or another thread
// makes the list grow.
PollLoop::Waiter* PollLoop::TakeWaiter() {
    auto it = std::find_if(waiters_.begin(), waiters_.end(), [](auto& w) { return !w->inUse; });
    if (it == waiters_.end()) {
        it = waiters_.insert(it, std::make_unique<Waiter>());
    }
    (*it)->inUse = true;
    return it->get();
}

void PollLoop::Wake(PollClassMask mask) {
    for (const auto& waiter : waiters_) {
        // One signal is enough until the waiter has read it, so `woken` spares further writes.
        if ((waiter->waitingFor & mask) != 0 && !waiter->woken) {
            waiter->woken = true;
            VERIFY(Eventfd_Write(waiter->event, 1) == 0);
        }
    }
}
