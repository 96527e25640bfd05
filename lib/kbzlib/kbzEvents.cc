// References, the queues of callbacks, and the timers with the thread that serves them where the
// program has no poll loop for it.
#include <algorithm>

#include "lib/kbzlib/kbzAsockBackend.h"
#include "lib/kbzlib/kbzSession.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/panic/panic.h"
#include "lib/thread/vthread.h"

namespace {

// References count the users of each object, and the last release deletes it by the type in its
// tag. Timers live in a registry under their own lock; the poll hooks get just a timer's number,
// and Fire looks it up again, so a removed timer does nothing. Events wait in queues of the
// instance. Posting one starts a one-shot timer with no delay, whose callback RunWork serves
// waiting sessions and then runs the events with the instance lock given up. The service thread is
// one implementation of those hooks: it sleeps until the earliest entry is due and runs it without
// its lock.
constexpr uint32_t kTimerLockRank = 0xf0007030;
// In this code neither of these two locks is held while the other is taken: the hooks are called
// after the timer lock is given up, and the service thread gives up its lock before a callback.
constexpr uint32_t kServiceLockRank = 0xf0007040;

void Destroy(KbzObject* object) {
    // The tag is zeroed before the delete and picks the concrete type to delete. A tag not listed
    // here ends in NOT_REACHED.
    switch (object->magic.exchange(0)) {
        case KBZ_TAG_INSTANCE:
            delete static_cast<KbzInstance*>(object);
            break;
        case KBZ_TAG_LISTENER:
            delete static_cast<KbzListener*>(object);
            break;
        case KBZ_TAG_CHANNEL:
            delete static_cast<KbzChannel*>(object);
            break;
        case KBZ_TAG_SESSION:
            delete static_cast<KbzSession*>(object);
            break;
        case KBZ_TAG_OPEN_CHAN:
            delete static_cast<KbzOpenChan*>(object);
            break;
        case KBZ_TAG_ASOCK_BACKEND:
            delete static_cast<KbzAsockBackend*>(object);
            break;
        default:
            NOT_REACHED();
    }
}

}  // namespace

void KbzAddRef(KbzObject* object, KbzRefTag tag) {
    // The caller must already hold a reference or otherwise know that the object is alive; a count
    // that has reached 0 can't be brought back, since its release goes on to delete.
    object->refCount++;
    object->tags[static_cast<size_t>(tag)]++;
}

void KbzRelease(KbzObject* object, KbzRefTag tag) {
    // The tag's count goes down first: once refCount is lowered, another thread may drop the last
    // reference and delete the object.
    object->tags[static_cast<size_t>(tag)]--;
    const uint32_t before = object->refCount.fetch_sub(1);
    VERIFY(before != 0);
    if (before == 1) {
        Destroy(object);
    }
}

uint64_t KbzNowUs() { return Hostinfo_MonotonicTimeNS() / 1000; }

// ---- Timers ----------------------------------------------------------------------------------
//
// The program's poll loop knows a timer by its number, not by the object: a callback that comes
// after its removal finds nothing.

namespace {

// A registered timer holds references to its instance and its object, so both outlive it. Since
// these references may be the last ones, a Timer must be destroyed without the timer lock.
struct Timer {
    KbzRef<KbzInstance> instance;
    KbzTimerFn fn;
    KbzRef<KbzObject> object;
    KbzRefTag tag;
    KbzTimerKind kind;
};

MXUserExclLock* TimerLock() {
    static MXUserExclLock* slot;
    return MXUser_GetOrCreateExclLock(&slot, "kbzTimerLock", kTimerLockRank);
}

// The registry, all under the timer lock. Timers that are taken out are destroyed without it.
struct TimerRegistry {
    using Owner = std::pair<KbzObject*, KbzTimerFn>;
    std::map<uint64_t, Timer> timers;  // by number
    // At most one timer for each pair of object and function. It must hold the same timers as the
    // map above, which is why both are changed together, in KbzStartTimer and in Take.
    std::map<Owner, uint64_t> numbers;
    // Numbers aren't used again, so a late callback with an old number can't hit a newer timer.
    uint64_t lastNumber = 0;

    // Moves a timer out without destroying it, so that the caller can drop its references after
    // the lock. The end iterator gives an empty node. The pair is erased first, while the entry
    // that names it is still in place.
    std::map<uint64_t, Timer>::node_type Take(std::map<uint64_t, Timer>::iterator it) {
        if (it == timers.end()) {
            return {};
        }
        numbers.erase({it->second.object.Get(), it->second.fn});
        return timers.extract(it);
    }
};
TimerRegistry& Registry() {
    // Allocated and not freed, so no destructor runs at exit while another thread may still use a
    // timer.
    static auto* registry = new TimerRegistry;
    return *registry;
}

void Fire(void* id) {
    KbzTimerFn fn;
    KbzRef<KbzObject> object;
    std::map<uint64_t, Timer>::node_type ended;
    {
        ExclLockScope lock(TimerLock());
        const auto it = Registry().timers.find(reinterpret_cast<uint64_t>(id));
        if (it == Registry().timers.end()) {
            return;
        }
        fn = it->second.fn;
        // A reference of its own keeps the object alive through the callback, even if the timer is
        // stopped in the meantime.
        object = KbzRef<KbzObject>(it->second.object.Get(), it->second.tag);
        if (it->second.kind == KbzTimerKind::OneShot) {
            // A one-shot leaves the registry before its callback runs, so the callback can start
            // the same timer again. The node lives until Fire returns, and with it the reference
            // to the instance.
            ended = Registry().Take(it);
        }
    }
    fn(object.Get());
}

void Remove(const std::map<uint64_t, Timer>::node_type& timer) {
    // The function, number and kind must be the same as those given to the callback hook, since
    // the hooks find an entry by them. The result doesn't matter: if the entry has already been
    // taken, Fire finds no such number.
    timer.mapped().instance->instanceBe.remove(Fire, reinterpret_cast<void*>(timer.key()),
                                               timer.mapped().kind == KbzTimerKind::Periodic);
}

}  // namespace

bool KbzStartTimer(KbzInstance* instance, KbzTimerFn fn, KbzObject* object, KbzRefTag tag,
                   KbzTimerKind kind, uint64_t delayUs) {
    uint64_t id;
    {
        ExclLockScope lock(TimerLock());
        TimerRegistry& registry = Registry();
        id = registry.lastNumber + 1;
        // The same function for the same object is already waiting: that counts as success, and
        // the earlier timer keeps its own delay and kind.
        if (!registry.numbers.try_emplace({object, fn}, id).second) {
            return true;
        }
        registry.lastNumber = id;
        registry.timers.emplace(
            id, Timer{{instance, KbzRefTag::DispatchEventsPoll}, fn, {object, tag}, tag, kind});
    }
    // The timer is registered before the hook is called, since the poll loop may fire it on
    // another thread before the hook returns.
    if (instance->instanceBe.callback(Fire, reinterpret_cast<void*>(id),
                                      kind == KbzTimerKind::Periodic, delayUs) == 0) {
        return true;
    }
    std::map<uint64_t, Timer>::node_type failed;
    ExclLockScope lock(TimerLock());
    // The hook refused, so the registration is undone. The node is declared before the lock and
    // the lock is released first, so its references are dropped without it.
    failed = Registry().Take(Registry().timers.find(id));
    lock.Release();
    return false;
}

// Returns false if nothing was waiting, which includes a one-shot whose callback has begun. It
// doesn't wait for a callback that is running.
bool KbzStopTimer(KbzTimerFn fn, KbzObject* object) {
    std::map<uint64_t, Timer>::node_type timer;
    {
        ExclLockScope lock(TimerLock());
        const auto number = Registry().numbers.find({object, fn});
        if (number == Registry().numbers.end()) {
            return false;
        }
        timer = Registry().Take(Registry().timers.find(number->second));
    }
    Remove(timer);
    return true;
}

void KbzStopAllTimers(KbzInstance* instance) {
    // One timer at a time, searching from the start again, because the lock is given up for the
    // hook and the registry may change meanwhile.
    for (;;) {
        std::map<uint64_t, Timer>::node_type timer;
        {
            ExclLockScope lock(TimerLock());
            std::map<uint64_t, Timer>& timers = Registry().timers;
            timer = Registry().Take(std::ranges::find_if(timers, [&](const auto& entry) {
                return entry.second.instance.Get() == instance;
            }));
            if (timer.empty()) {
                return;
            }
        }
        Remove(timer);
    }
}

// ---- Events ----------------------------------------------------------------------------------

namespace {

void RunWork(KbzObject* object) {
    auto* const instance = static_cast<KbzInstance*>(object);
    std::vector<KbzRef<KbzSession>> senders;
    {
        ExclLockScope lock(instance->lock.get());
        // Cleared before the work is done, so that whatever is posted from here on starts a new
        // timer instead of counting on this run.
        instance->workPosted = false;
        // The list is taken whole, so the sessions can be served without the instance lock; their
        // references keep them alive.
        senders.swap(instance->sendersWaiting);
    }
    for (const auto& session : senders) {
        KbzPostTransportRecv(session.Get());
        KbzDispatchSendQueues(session.Get(), KbzDispatchContext::Deferred);
    }
    KbzDispatchEvents(instance);
}

// With the instance lock held.
void PostWork(KbzInstance* instance) {
    if (!instance->workPosted && !instance->ending) {
        // The hook is called with the instance lock held, so it must put Fire off and not call it
        // at once: RunWork takes the same lock. If the timer can't be started, workPosted stays
        // false and the next post tries again.
        instance->workPosted = KbzStartTimer(
            instance, RunWork, instance, KbzRefTag::DispatchEventPoll, KbzTimerKind::OneShot, 0);
    }
}

// Called with the instance lock held, which is given up meanwhile.
void RunFirstEvent(KbzInstance* instance, KbzEventQueue* queue) {
    std::optional<KbzEvent> event(std::move(queue->events.front()));
    queue->events.pop_front();
    MXUser_ReleaseExclLock(instance->lock.get());
    event->run(*event);
    // The event is destroyed before the lock is taken again, so that what its destructor releases
    // is released without the instance lock.
    event.reset();
    MXUser_AcquireExclLock(instance->lock.get());
}

}  // namespace

void KbzPostWork(KbzInstance* instance, KbzSession* session) {
    ExclLockScope lock(instance->lock.get());
    const auto same = [&](const auto& waiting) { return waiting.Get() == session; };
    // A session waits at most once, however often it is posted before the next run. Without a
    // session, the call just asks for a run.
    if (session != nullptr && !instance->ending &&
        std::ranges::none_of(instance->sendersWaiting, same)) {
        instance->sendersWaiting.emplace_back(session, KbzRefTag::DeferredDispatchSendQueues);
    }
    PostWork(instance);
}

void KbzQueueEvent(KbzInstance* instance, uint32_t plugin, KbzEvent event) {
    ExclLockScope lock(instance->lock.get());
    // The numbers run across all queues of the instance, not per queue. `plugin` is used as an
    // index as it is, so it must be one of the queues.
    event.seqNo = ++instance->queueSeqNo;
    instance->queues[plugin].events.push_back(std::move(event));
    PostWork(instance);
}

void KbzDispatchEvents(KbzInstance* instance) {
    ExclLockScope lock(instance->lock.get());
    for (KbzEventQueue& queue : instance->queues) {
        // A queue that someone else is dispatching is left to them, which keeps its callbacks one
        // at a time and in order.
        if (queue.dispatching || queue.events.empty()) {
            continue;
        }
        queue.dispatching = true;
        queue.dispatcher = VThread_CurID();
        // Only what is there now: a busy peer doesn't keep the poll service from its other work.
        for (size_t left = queue.events.size(); left > 0 && !queue.events.empty(); left--) {
            RunFirstEvent(instance, &queue);
        }
        queue.dispatching = false;
        // Wakes the threads that wait in KbzDrainEvents for this queue.
        MXUser_BroadcastCondVar(instance->idle.get());
        if (!queue.events.empty()) {
            PostWork(instance);
        }
    }
}

void KbzDrainEvents(KbzInstance* instance) {
    const uint64_t self = VThread_CurID();
    ExclLockScope lock(instance->lock.get());
    // Passes are repeated until one finds nothing to run and nobody to wait for: a callback of a
    // later queue can add an event to an earlier one, and others can add while the lock is given
    // up.
    for (bool again = true; again;) {
        again = false;
        for (KbzEventQueue& queue : instance->queues) {
            // A callback of this very queue may be the caller.
            while (queue.dispatching && queue.dispatcher != self) {
                MXUser_WaitCondVarExclLock(instance->lock.get(), instance->idle.get());
                again = true;
            }
            if (queue.events.empty()) {
                continue;
            }
            // Other threads that come to the queue meanwhile leave it alone.
            const bool isNested = std::exchange(queue.dispatching, true);
            queue.dispatcher = self;
            while (!queue.events.empty()) {
                RunFirstEvent(instance, &queue);
            }
            queue.dispatching = isNested;
            MXUser_BroadcastCondVar(instance->idle.get());
            again = true;
        }
    }
}

// ---- The service thread ----------------------------------------------------------------------

namespace {

struct ServiceEntry {
    KbzPollFn fn;
    void* clientData;
    uint64_t periodUs;  // 0 for a one-shot
};

struct Service {
    // A multimap, because several entries can be due in the same microsecond; those run in the
    // order in which they were added.
    std::multimap<uint64_t, ServiceEntry> entries;  // by time, under the service lock
    std::unique_ptr<MXUserCondVar> changed;
    bool stop = false;
    VThreadID thread = 0;
};

MXUserExclLock* ServiceLock() {
    static MXUserExclLock* slot;
    return MXUser_GetOrCreateExclLock(&slot, "kbzServiceLock", kServiceLockRank);
}

// Both under the service lock. The thread keeps its own reference, since it may outlive its last
// user when that leaves on the thread itself.
std::shared_ptr<Service>& CurrentService() {
    static auto* service = new std::shared_ptr<Service>;
    return *service;
}
int serviceUsers = 0;

void RunService(void* clientData) {
    // Takes over the pointer that KbzServiceThread_AddUser gave up. It is declared before the
    // lock, so the lock is released before the service and its condition variable can go away.
    const std::unique_ptr<std::shared_ptr<Service>> owned(
        static_cast<std::shared_ptr<Service>*>(clientData));
    Service& service = **owned;
    ExclLockScope lock(ServiceLock());
    while (!service.stop) {
        const uint64_t now = KbzNowUs();
        const auto first = service.entries.begin();
        if (first == service.entries.end()) {
            MXUser_WaitCondVarExclLock(ServiceLock(), service.changed.get());
        } else if (first->first > now) {
            // Rounded up to whole milliseconds: 1500 us gives 2 ms, and 1 us gives 1 ms and not a
            // wait of 0 that would spin. The wait is cut to 60000 ms, after which the loop reckons
            // again.
            const uint64_t waitMs = (first->first - now + 999) / 1000;
            MXUser_TimedWaitCondVarExclLock(
                ServiceLock(), service.changed.get(),
                static_cast<uint32_t>(std::min<uint64_t>(waitMs, 60000)));
        } else {
            const ServiceEntry entry = first->second;
            service.entries.erase(first);
            if (entry.periodUs != 0) {
                // A periodic entry goes back before its callback runs, so the callback can remove
                // it. The next time counts from now, so missed periods aren't made up for.
                service.entries.emplace(now + entry.periodUs, entry);
            }
            MXUser_ReleaseExclLock(ServiceLock());
            entry.fn(entry.clientData);
            MXUser_AcquireExclLock(ServiceLock());
        }
    }
}

int AddServiceEntry(KbzPollFn fn, void* clientData, bool periodic, uint64_t delayUs) {
    ExclLockScope lock(ServiceLock());
    Service* const service = CurrentService().get();
    if (service == nullptr) {
        return KBZ_FAILURE;
    }
    // At least 1, since a period of 0 marks a one-shot.
    const uint64_t periodUs = periodic ? std::max<uint64_t>(delayUs, 1) : 0;
    service->entries.emplace(KbzNowUs() + delayUs, ServiceEntry{fn, clientData, periodUs});
    // The thread may be asleep until a later entry, or without a limit if there was none.
    MXUser_SignalCondVar(service->changed.get());
    return 0;
}

int RemoveServiceEntry(KbzPollFn fn, void* clientData, bool periodic) {
    ExclLockScope lock(ServiceLock());
    Service* const service = CurrentService().get();
    // Succeeds if at least one entry went. A one-shot that the thread has already picked up is no
    // longer here, and its callback isn't waited for.
    return service != nullptr && std::erase_if(service->entries,
                                               [&](const auto& entry) {
                                                   return entry.second.fn == fn &&
                                                          entry.second.clientData == clientData &&
                                                          (entry.second.periodUs != 0) == periodic;
                                               }) != 0
               ? 0
               : KBZ_FAILURE;
}

}  // namespace

const KbzPollHooks kKbzServiceThreadHooks = {
    .callback = AddServiceEntry,
    .remove = RemoveServiceEntry,
};

void KbzServiceThread_AddUser() {
    ExclLockScope lock(ServiceLock());
    // The user is counted even if the thread can't be started below. The service then stays null,
    // which the matching KbzServiceThread_RemoveUser allows for.
    if (serviceUsers++ > 0) {
        return;
    }
    auto service = std::make_shared<Service>();
    service->changed.reset(MXUser_CreateCondVarExclLock(ServiceLock()));
    auto owned = std::make_unique<std::shared_ptr<Service>>(service);
    // The new thread stops at the service lock, held here, until the pointer has been given up and
    // the service is in place. If the start fails, `owned` frees the pointer.
    if (VThread_CreateThread(RunService, owned.get(), "kbzService", &service->thread)) {
        (void)owned.release();
        CurrentService() = std::move(service);
    }
}

void KbzServiceThread_RemoveUser() {
    std::shared_ptr<Service> service;
    {
        ExclLockScope lock(ServiceLock());
        if (--serviceUsers > 0) {
            return;
        }
        service = std::move(CurrentService());
        CurrentService() = nullptr;
        if (service == nullptr) {
            return;
        }
        // Entries that are still waiting are dropped without being run.
        service->stop = true;
        MXUser_SignalCondVar(service->changed.get());
    }
    // Without the service lock, which the thread needs in order to see `stop` and finish.
    VThread_DestroyThread(service->thread);  // waits for it, unless this is the thread itself
}
