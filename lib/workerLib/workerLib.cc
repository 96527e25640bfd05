#include "lib/workerLib/workerLib.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <list>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "lib/poll/poll.h"

struct WorkItem {
    WorkerFn work;
    void* workData;
    WorkerFn done;
    void* doneData;
    uint64_t tag;
    WorkerGroup* group;
    uint64_t order;  // of the dispatch, among all groups
};

// Everything in here is guarded by the library's lock.
struct WorkerGroup {
    std::string creator;
    uint32_t quota;
    uint32_t flags;
    uint32_t running = 0;         // items on worker threads
    std::list<WorkItem> pending;  // not started, oldest first
    size_t items = 0;             // pending, active and completed
    bool freed = false;           // goes with its last item
};

namespace {

constexpr PollClassMask kCompletionClasses = PollMaskMain | PollMaskPaused | PollMaskGuest;
constexpr uint32_t kCompletionFlags = PollFlagPeriodic | PollFlagRead;

// What a wait is for. Each item of the library's queues is looked at with these.
struct Filter {
    const WorkerGroup* group = nullptr;
    const uint64_t* tag = nullptr;
    const WorkItem* item = nullptr;

    bool operator()(const WorkItem& other) const {
        return (group == nullptr || other.group == group) &&
               (tag == nullptr || other.tag == *tag) && (item == nullptr || &other == item);
    }
};

struct Library {
    Library(WorkerThreadCreator creator, WorkerThreadReaper reaper, MXUserRecLock* givenLock)
        : create(creator), reap(reaper), completionLock(givenLock) {
        if (completionLock == nullptr) {
            ownCompletionLock.reset(MXUser_CreateRecLock("workerLibCmplLock", 0xf0004414));
            completionLock = ownCompletionLock.get();
        }
    }

    const WorkerThreadCreator create;
    const WorkerThreadReaper reap;
    std::unique_ptr<MXUserRecLock> ownCompletionLock;
    MXUserRecLock* completionLock;  // held while completions run; taken before `lock`
    const std::unique_ptr<MXUserExclLock> lock{MXUser_CreateExclLock("workerLibLock", 0xf0007060)};
    const std::unique_ptr<MXUserCondVar> workAvailable{MXUser_CreateCondVarExclLock(lock.get())};
    const std::unique_ptr<MXUserCondVar> itemFinished{MXUser_CreateCondVarExclLock(lock.get())};
    const std::unique_ptr<MXUserEvent> completionsAvailable{
        MXUser_CreateEvent("CompletedOpsAvailable", 0xff000000)};

    // Guarded by `lock`:
    size_t threadLimit = 96;
    size_t threadBudget = 0;  // the sum of the quotas, as far as the limit allows
    std::vector<VThreadID> threads;
    std::vector<WorkerGroup*> groups;
    std::list<WorkItem> active;
    std::list<WorkItem> completed;  // work done, completion not run yet; oldest first
    size_t pending = 0;             // items of all groups
    bool exiting = false;
    uint64_t operations = 0;
    size_t maxPending = 0, maxActive = 0, maxCompleted = 0;
};

Library* library;
std::atomic<uint64_t> nextTag = 0;

// How long a patient wait (WorkerPatientWaits) keeps the completion lock while no work ends. Nobody
// can add work to that which is waited for meanwhile, so that the wait comes to an end.
constexpr std::chrono::milliseconds kHoldWithoutProgress{100};
thread_local bool isPatient = false;

void Lock() { MXUser_AcquireExclLock(library->lock.get()); }
void Unlock() { MXUser_ReleaseExclLock(library->lock.get()); }

// The functions below are called with the library's lock held. They release it while they run
// work and completions.

void Release(std::list<WorkItem>& from, std::list<WorkItem>::iterator item) {
    WorkerGroup* const group = item->group;
    from.erase(item);
    group->items--;
    if (group->freed && group->items == 0) {
        std::erase(library->groups, group);
        delete group;
    }
}

// Runs the oldest pending item that matches. Workers leave groups alone that have used their quota.
bool RunPending(const Filter& matches, bool asWorker) {
    WorkerGroup* group = nullptr;
    std::list<WorkItem>::iterator item;
    for (WorkerGroup* g : library->groups) {
        VERIFY(g->running <= g->quota);
        if (asWorker && g->running == g->quota) {
            continue;
        }
        const auto first = std::find_if(g->pending.begin(), g->pending.end(), matches);
        if (first != g->pending.end() && (group == nullptr || first->order < item->order)) {
            group = g;
            item = first;
        }
    }
    if (group == nullptr) {
        return false;
    }

    auto& active = library->active;
    active.splice(active.end(), group->pending, item);
    library->pending--;
    library->maxActive = std::max(library->maxActive, active.size());
    group->running += asWorker;
    Unlock();
    item->work(item->workData);
    Lock();
    group->running -= asWorker;
    if (item->done != nullptr) {
        auto& completed = library->completed;
        completed.splice(completed.end(), active, item);
        library->maxCompleted = std::max(library->maxCompleted, completed.size());
        MXUser_SignalEvent(library->completionsAvailable.get());
    } else {
        Release(active, item);
    }
    MXUser_BroadcastCondVar(library->itemFinished.get());
    return true;
}

// Runs the oldest completion that matches. The completion lock is held.
template <typename Condition>
bool RunCompletion(Condition matches) {
    auto& completed = library->completed;
    const auto item = std::find_if(completed.begin(), completed.end(), matches);
    if (item == completed.end()) {
        return false;
    }
    std::list<WorkItem> current;
    current.splice(current.end(), completed, item);
    Unlock();
    item->done(item->doneData);
    Lock();
    Release(current, item);
    return true;
}

void RunWorker(void*) {
    VThread_SetCurNameWithTid("worker");
    Lock();
    while (true) {
        if (RunPending({}, true)) {
            continue;
        }
        if (library->exiting) {
            break;
        }
        MXUser_WaitCondVarExclLock(library->lock.get(), library->workAvailable.get());
    }
    Unlock();
}

bool CreateThread() {
    VThreadID id = 0;
    if (!library->create(RunWorker, nullptr, &id)) {
        return false;
    }
    library->threads.push_back(id);
    return true;
}

// True when a group has work that it may run at once and no thread is free for it. The budget is
// the sum of the quotas, so that no group has to wait for another's threads.
bool NeedsThread() {
    size_t startable = 0;
    size_t running = 0;
    for (const WorkerGroup* g : library->groups) {
        startable += std::min<size_t>(g->pending.size(), g->quota - g->running);
        running += g->running;
    }
    const size_t threads = library->threads.size();
    return threads < library->threadBudget && startable > threads - running;
}

// In the poll loop: runs what is completed by now. What comes meanwhile has its turn in the next
// pass, so that completions that lead to more work don't hold up the loop.
void RunCompletions(void*) {
    // First, since a completion that comes from here on signals again.
    (void)MXUser_TryWaitEvent(library->completionsAvailable.get());
    RecLockScope hold(library->completionLock);
    Lock();
    for (size_t left = library->completed.size(); left > 0; left--) {
        RunCompletion([](const WorkItem&) { return true; });
    }
    if (!library->completed.empty()) {
        MXUser_SignalEvent(library->completionsAvailable.get());
    }
    Unlock();
}

// Gives up all of the thread's holds on the completion lock.
class CompletionLockPause {
  public:
    CompletionLockPause() {
        for (; MXUser_IsCurThreadHoldingRecLock(library->completionLock); holds_++) {
            MXUser_ReleaseRecLock(library->completionLock);
        }
    }
    ~CompletionLockPause() {
        for (; holds_ != 0; holds_--) {
            MXUser_AcquireRecLock(library->completionLock);
        }
    }
    CompletionLockPause(const CompletionLockPause&) = delete;
    CompletionLockPause& operator=(const CompletionLockPause&) = delete;

  private:
    uint32_t holds_ = 0;
};

size_t CountUnfinished(const Filter& matches) {
    auto count = std::ranges::count_if(library->active, matches);
    for (const WorkerGroup* group : library->groups) {
        count += std::ranges::count_if(group->pending, matches);
    }
    return static_cast<size_t>(count);
}

// The library's lock is held. True when there was anything to wait for.
bool WaitPatiently(const Filter& matches) {
    using Clock = std::chrono::steady_clock;
    const size_t atFirst = CountUnfinished(matches);
    size_t left = atFirst;
    Clock::time_point lastProgress = Clock::now();
    while (left != 0) {
        MXUser_TimedWaitCondVarExclLock(library->lock.get(), library->itemFinished.get(),
                                        uint32_t{kHoldWithoutProgress.count()});
        const size_t before = std::exchange(left, CountUnfinished(matches));
        if (left != before) {
            lastProgress = Clock::now();
        } else if (Clock::now() - lastProgress >= kHoldWithoutProgress) {
            Unlock();
            {
                const CompletionLockPause pause;
                Lock();
                if (!RunPending(matches, false) && CountUnfinished(matches) != 0) {
                    MXUser_WaitCondVarExclLock(library->lock.get(), library->itemFinished.get());
                }
                Unlock();
            }
            Lock();
            left = CountUnfinished(matches);
            lastProgress = Clock::now();
        }
    }
    return atFirst != 0;
}

bool Wait(const Filter& matches) {
    const auto mayComplete = [&](const WorkItem& item) {
        return matches(item) && !(item.group->flags & WorkerGroupNoCompletionInWait);
    };
    const auto& active = library->active;
    bool waited = false;
    bool progress;
    do {
        progress = false;
        Lock();
        if (isPatient) {
            progress = WaitPatiently(matches);
        }
        while (RunPending(matches, false)) {
            progress = true;
        }
        while (std::any_of(active.begin(), active.end(), matches)) {
            MXUser_WaitCondVarExclLock(library->lock.get(), library->itemFinished.get());
            progress = true;
        }
        Unlock();
        // Even with nothing left to run, this waits for a completion that another thread has begun.
        RecLockScope hold(library->completionLock);
        Lock();
        while (RunCompletion(mayComplete)) {
            progress = true;
        }
        // That one may have led to more work.
        progress = progress || CountUnfinished(matches) != 0;
        Unlock();
        waited = waited || progress;
    } while (progress);
    return waited;
}

void StopPolling() {
    Poll_CallbackRemove(kCompletionClasses, kCompletionFlags, RunCompletions, nullptr, PollDevice);
}

}  // namespace

bool Worker_Init(WorkerThreadCreator create, WorkerThreadReaper reap,
                 MXUserRecLock* completionLock) {
    VERIFY(library == nullptr);
    library = new Library(create, reap, completionLock);
    const PollStatus status =
        Poll_Callback(kCompletionClasses, kCompletionFlags, RunCompletions, nullptr, PollDevice,
                      MXUser_GetEventWaitHandle(library->completionsAvailable.get()), nullptr);
    if (status != PollSuccess) {
        Log("WORKER: Poll_Callback failed: %d\n", status);
    } else {
        Lock();
        const bool created = CreateThread();
        Unlock();
        if (created) {
            return true;
        }
        Log("WORKER: Init failed: could not create the first worker thread.\n");
        StopPolling();
    }
    delete library;
    library = nullptr;
    return false;
}

void Worker_Exit() {
    Lock();
    bool remains = false;
    for (const WorkerGroup* group : library->groups) {
        if (!group->freed) {
            Log("WORKER:Error, WorkerGroup remains. Its creator is: %s\n", group->creator.c_str());
            remains = true;
        }
    }
    if (remains) {
        Panic("WorkerGroup circular list is not empty during Worker_Exit().\n");
    }
    library->exiting = true;
    MXUser_BroadcastCondVar(library->workAvailable.get());
    Unlock();
    for (const VThreadID thread : library->threads) {
        library->reap(thread);
    }
    StopPolling();
    Log("WORKER: asyncOps=%d maxActiveOps=%d maxPending=%d maxCompleted=%d\n",
        static_cast<int>(library->operations), static_cast<int>(library->maxActive),
        static_cast<int>(library->maxPending), static_cast<int>(library->maxCompleted));
    for (WorkerGroup* group : library->groups) {
        delete group;
    }
    delete library;
    library = nullptr;
}

void Worker_SetThreadLimit(uint32_t limit) {
    Lock();
    VERIFY(library->groups.empty() && limit >= library->threads.size());
    Log("WORKER: setting thread limit to %d (was %d)\n", static_cast<int>(limit),
        static_cast<int>(library->threadLimit));
    library->threadLimit = limit;
    Unlock();
}

WorkerGroup* Worker_CreateGroup(uint32_t quota, uint32_t flags, const char* creator) {
    auto* const group = new WorkerGroup{
        .creator = std::string(creator).substr(0, 31), .quota = quota, .flags = flags};
    Lock();
    library->threadBudget = std::min(library->threadLimit, library->threadBudget + quota);
    library->groups.push_back(group);
    Log("WORKER: Creating new group with numThreads=%d (%d)\n", static_cast<int>(quota),
        static_cast<int>(library->threadBudget));
    Unlock();
    return group;
}

void Worker_FreeGroup(WorkerGroup* group) {
    if (group == nullptr) {
        return;
    }
    Lock();
    VERIFY(group->running == 0 && !group->freed);
    group->freed = true;
    if (group->items == 0) {
        std::erase(library->groups, group);
        delete group;
    }
    Unlock();
}

uint64_t Worker_NewTag() { return nextTag++; }

WorkItem* Worker_Dispatch(WorkerGroup* group, uint64_t tag, WorkerFn work, void* workData,
                          WorkerFn done, void* doneData) {
    Lock();
    WorkItem* const item = &group->pending.emplace_back(
        WorkItem{work, workData, done, doneData, tag, group, library->operations++});
    group->items++;
    library->maxPending = std::max(library->maxPending, ++library->pending);
    if (NeedsThread() && !CreateThread()) {
        Log("WORKER: Failed to create thread. Currently %d threads.\n",
            static_cast<int>(library->threads.size()));
    }
    Unlock();
    // A thread that was woken under the lock would at once wait for it.
    MXUser_SignalCondVar(library->workAvailable.get());
    return item;
}

WorkerPatientWaits::WorkerPatientWaits() : wasPatient_(std::exchange(isPatient, true)) {}
WorkerPatientWaits::~WorkerPatientWaits() { isPatient = wasPatient_; }

bool Worker_WaitTag(uint64_t tag) { return Wait({.tag = &tag}); }
bool Worker_WaitGroup(WorkerGroup* group) { return Wait({.group = group}); }
bool Worker_WaitItem(WorkItem* item) { return Wait({.item = item}); }

bool Worker_IsWorkerThread(VThreadID id) {
    Lock();
    const auto& threads = library->threads;
    const bool found = std::find(threads.begin(), threads.end(), id) != threads.end();
    Unlock();
    return found;
}
