// One virtual-time timer of the poll loop stands for the first entry of each queue. The timer knows
// its entry by number only: entries may be gone, and their memory reused, when it runs.
#include "vmcore/time/vtDelay.h"

#include <algorithm>
#include <atomic>
#include <list>
#include <memory>
#include <vector>

#include "lib/lock/lockRanks.h"
#include "lib/lock/userLock.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "qev/main/pollQEV.h"
#include "qev/main/qev.h"
#include "qev/main/vm.h"
#include "vmcore/monitorAction.h"
#include "vmcore/sharedArea.h"
#include "vmcore/time/vmTime.h"
#include "vmcore/userCalls.h"
#include "vmmon/requests.h"

namespace {

// Before those of the poll loop, which is called with the lock held.
constexpr uint32_t kQueueRank = 1997;

// Times are microseconds of virtual time.
struct Entry {
    VTDelayCallback callback;
    void* clientData;
    MXUserRecLock* lock;
    uint64_t dueUs;
    uint32_t delayUs;
    bool notify;
    uint64_t number;
};

bool LockBeforeVMLock(MXUserRecLock* lock) {
    return lock != nullptr && MXUser_GetRecLockRank(lock) <= kLastRankBeforeVMLock;
}

class Queue {
  public:
    explicit Queue(int vcpu)
        : vcpu_(vcpu),
          lock_(MXUser_CreateExclLock("vtDelayQueue", kQueueRank)),
          sharedLock_(SharedArea_GetPerVCPU<std::atomic<SharedAreaRef>>(vcpu, "vtDelayLock")) {}
    ~Queue() {
        ExclLockScope scope(lock_.get());
        entries_.clear();
        FirstChanged();
    }

    void Add(Entry entry);
    bool Remove(VTDelayCallback callback, void* clientData);
    void FireFromPoll(uint64_t number);
    void FireFromVCPU();

  private:
    using Entries = std::list<Entry>;

    bool IsFirst(uint64_t number) const {
        return !entries_.empty() && entries_.front().number == number;
    }
    void DelayFrom(Entries::iterator next, uint64_t afterUs, uint32_t delayUs);
    Entry TakeFirst(uint64_t nowUs);
    void FirstChanged();
    void Notify(const Entry& entry, MonitorMsgKind kind) const {
        if (entry.notify) {
            MonitorAction_EnqueueMsg(MonitorAction_BuildMsg(kind), vcpu_);
        }
    }

    const int vcpu_;
    const std::unique_ptr<MXUserExclLock> lock_;

    // Guarded by lock_.
    Entries entries_;   // by due time
    Entries recycled_;  // spares the allocation
    uint64_t busyUntilUs_ = 0;
    uint64_t lastNumber_ = 0;
    uint64_t armed_ = 0;  // the entry that the poll loop has a timer for
    std::atomic<SharedAreaRef>* const sharedLock_;
};

std::vector<std::unique_ptr<Queue>> queues;  // by virtual CPU; changed while the machine is paused

uint64_t NowUs() { return static_cast<uint64_t>(VmTime_ReadVirtualTime()); }

// The client data of a queue's timer: the entry's number and the virtual CPU.
constexpr int kVCPUBits = 12;
static_assert(kVMMonMaxVCPUs <= 1 << kVCPUBits);
void* TimerData(uint64_t number, int vcpu) {
    return reinterpret_cast<void*>(number << kVCPUBits | static_cast<uint64_t>(vcpu));
}

void TimerFired(void* data) {
    const uint64_t value = reinterpret_cast<uint64_t>(data);
    const size_t vcpu = value & ((1u << kVCPUBits) - 1);
    if (vcpu < queues.size()) {
        queues[vcpu]->FireFromPoll(value >> kVCPUBits);
    }
}

// Keeps the distance to what ran, or runs, at `afterUs`: `next` and all behind it move together.
void Queue::DelayFrom(Entries::iterator next, uint64_t afterUs, uint32_t delayUs) {
    if (next == entries_.end()) {
        return;
    }
    const uint64_t earliestUs = afterUs + std::max(next->delayUs, delayUs);
    if (next->dueUs >= earliestUs) {
        return;
    }
    const uint64_t shiftUs = earliestUs - next->dueUs;
    for (; next != entries_.end(); ++next) {
        next->dueUs += shiftUs;
    }
}

// The first entry is another one, or there is none: tells the poll loop and the monitor.
void Queue::FirstChanged() {
    const uint64_t number = entries_.empty() ? 0 : entries_.front().number;
    if (number == armed_) {
        return;
    }
    MXRecLock* monitorLock = nullptr;
    if (number != 0) {
        const Entry& first = entries_.front();
        if (first.notify && LockBeforeVMLock(first.lock)) {
            monitorLock = MXUser_GetRecLockVmmLock(first.lock);
        }
    }
    *sharedLock_ = SharedArea_GetRef(monitorLock);
    if (armed_ != 0) {
        PollQEV_RemoveVTimeTimer(TimerFired, TimerData(armed_, vcpu_));
    }
    armed_ = number;
    if (number != 0) {
        const Entry& first = entries_.front();
        const int64_t leftUs = static_cast<int64_t>(first.dueUs - NowUs());
        PollQEV_AddVTimeTimer(TimerFired, TimerData(number, vcpu_), std::max<int64_t>(leftUs, 0),
                              first.lock);
    }
}

void Queue::Add(Entry entry) {
    ExclLockScope scope(lock_.get());
    entry.number = ++lastNumber_;
    entry.dueUs = std::max(NowUs() + entry.delayUs, busyUntilUs_);
    auto next = entries_.end();
    while (next != entries_.begin() && std::prev(next)->dueUs > entry.dueUs) {
        --next;
    }
    if (next != entries_.begin()) {
        const Entry& previous = *std::prev(next);
        entry.dueUs =
            std::max(entry.dueUs, previous.dueUs + std::max(previous.delayUs, entry.delayUs));
    }
    if (recycled_.empty()) {
        entries_.insert(next, entry);
    } else {
        recycled_.front() = entry;
        entries_.splice(next, recycled_, recycled_.begin());
    }
    DelayFrom(next, entry.dueUs, entry.delayUs);
    FirstChanged();
    scope.Release();
    Notify(entry, MONITOR_MSG_VTDELAY_ADDED);
}

bool Queue::Remove(VTDelayCallback callback, void* clientData) {
    ExclLockScope scope(lock_.get());
    bool found = false;
    for (auto it = entries_.begin(); it != entries_.end();) {
        const auto entry = it++;
        if (entry->callback == callback && entry->clientData == clientData) {
            recycled_.splice(recycled_.begin(), entries_, entry);
            found = true;
        }
    }
    FirstChanged();
    return found;
}

Entry Queue::TakeFirst(uint64_t nowUs) {
    const Entry fired = entries_.front();
    recycled_.splice(recycled_.begin(), entries_, entries_.begin());
    busyUntilUs_ = nowUs + fired.delayUs;
    DelayFrom(entries_.begin(), nowUs, fired.delayUs);
    FirstChanged();
    return fired;
}

void Queue::FireFromPoll(uint64_t number) {
    ExclLockScope scope(lock_.get());
    if (!IsFirst(number)) {
        return;  // removed just now
    }
    const Entry fired = TakeFirst(NowUs());
    scope.Release();
    Notify(fired, MONITOR_MSG_VTDELAY_FIRED);
    fired.callback(fired.clientData, 1);
}

void Queue::FireFromVCPU() {
    ExclLockScope scope(lock_.get());
    if (entries_.empty() || !entries_.front().notify) {
        return;
    }
    const uint64_t number = entries_.front().number;
    MXUserRecLock* const lock = entries_.front().lock;
    const bool heldByCaller = LockBeforeVMLock(lock);
    if (heldByCaller && !MXUser_IsCurThreadHoldingRecLock(lock)) {
        return;
    }
    // Who holds the entry's lock may remove the entry and must then be rid of it. So the entry is
    // taken with that lock held, which can't be waited for with the queue's. The reference keeps
    // the lock while the entry may go.
    if (lock != nullptr) {
        MXUser_AddRefRecLock(lock);
    }
    scope.Release();
    {
        RecLockScope entryScope(heldByCaller ? nullptr : lock);
        ExclLockScope again(lock_.get());
        if (IsFirst(number)) {
            const Entry fired = TakeFirst(NowUs());
            again.Release();
            Notify(fired, MONITOR_MSG_VTDELAY_FIRED);
            fired.callback(fired.clientData, 0);
        }
    }
    if (lock != nullptr) {
        MXUser_ReleaseRecLockRef(lock);
    }
}

bool PowerOn() {
    for (int vcpu = 0; vcpu < theCurrentVM->numVCPUs; vcpu++) {
        queues.push_back(std::make_unique<Queue>(vcpu));
    }
    return true;
}

void PowerOff(Device*) { queues.clear(); }

void FireCurrent(UserCallBlock*) { VTDelay_FireFromVCPU(QEV_GetCurrentVCPU()); }

}  // namespace

void VTDelay_Add(VTDelayCallback callback, void* clientData, uint32_t delayUs, int vcpu,
                 MXUserRecLock* lock, VTDelayNotify notify) {
    queues[vcpu]->Add({.callback = callback,
                       .clientData = clientData,
                       .lock = lock,
                       .dueUs = 0,
                       .delayUs = delayUs,
                       .notify = notify == VTDelayNotify::Yes,
                       .number = 0});
}

bool VTDelay_Remove(VTDelayCallback callback, void* clientData, int vcpu) {
    return queues[vcpu]->Remove(callback, clientData);
}

void VTDelay_FireFromVCPU(int vcpu) { queues[vcpu]->FireFromVCPU(); }

POWERON_ROW(76, "VTDelay", PowerOn, PowerOff);
USER_CALL(USERCALL_VTIME_CALLBACK, UserCallVMLock::Held, FireCurrent);
