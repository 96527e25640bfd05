// Requests to the monitor to have guest memory worked on.
//
// A request begins when the monitor fetches its first batch and ends with a batch for which nothing
// is left to pick. A request that comes meanwhile waits for that end.
#include "vmcore/memory/memServices.h"

#include <algorithm>
#include <atomic>

#include "lib/lock/lockRanks.h"
#include "lib/panic/panic.h"
#include "qev/main/device/device.h"
#include "vmcore/lock/mxLock.h"
#include "vmcore/memory/mem.h"
#include "vmcore/memory/memRelease.h"
#include "vmcore/memory/memSched.h"
#include "vmcore/memory/ovhdMem.h"
#include "vmcore/monitorAction.h"
#include "vmcore/userCalls.h"

namespace {

constexpr uint32_t kBatchPages = 4096 / sizeof(PhysMemPageRef);  // the list is a page
constexpr int kKinds = 2;

struct Callbacks {
    uint32_t (*pick)(PhysMemPageRef* list, uint32_t count, bool limited);
    void (*done)(PhysMemPageRef* list, uint32_t count);
};
constexpr Callbacks kCallbacks[kKinds] = {
    {nullptr, nullptr},  // never requested
    {MemRelease_PickPages, MemRelease_ReleasePages},
};

struct Slot {
    uint32_t requested;  // pages, not yet taken over
    bool inProgress;
    uint32_t remaining;  // pages of the request in progress
    uint32_t batches;    // that it has had
    PhysMemPageRef* list;
    uint64_t listMPN;
};

void PowerOff(Device* device);
constexpr DeviceOps kDeviceOps = {
    .powerOff = PowerOff,
};

struct MemServices : Device {
    MemServices() : Device("MemServices", &kDeviceOps) {
        MX_InitLock(&slotsLock, kMonitorLeafRank);
    }
    ~MemServices() override { MX_DestroyLock(&slotsLock); }

    MXLock slotsLock;  // "VmMemServices": guards the slots
    Slot slots[kKinds] = {};
};
std::atomic<MemServices*> services = nullptr;

class SlotsScope {
  public:
    explicit SlotsScope(MemServices* owner) : lock_(&owner->slotsLock) { MX_Lock(lock_); }
    ~SlotsScope() { MX_Unlock(lock_); }
    SlotsScope(const SlotsScope&) = delete;
    SlotsScope& operator=(const SlotsScope&) = delete;

  private:
    MXLock* lock_;
};

// The lists are given back with the machine's other locked memory.
void PowerOff(Device* device) {
    services = nullptr;
    Device_DefaultPowerOff(device);
}

// Once for all requests until the monitor answers.
void Kick() {
    if (std::atomic_ref(memschedInfo->servicesPending).exchange(1) == 0) {
        MonitorAction_RaiseOnAll(MONITOR_ACTION_RELEASE_REQUESTS);
    }
}

// With the lock held.
uint32_t RequestedKinds(const MemServices& owner) {
    uint32_t kinds = 0;
    for (int kind = 0; kind < kKinds; kind++) {
        kinds |= uint32_t{owner.slots[kind].requested != 0} << kind;
    }
    return kinds;
}

void MemServices_GetWork(UserCallBlock* block) {
    auto* work = block->As<MemServicesWork>();
    MemServices* owner = services;
    Slot* slot;
    uint32_t count;
    {
        const SlotsScope scope(owner);
        if (work->pendingKinds == 0) {
            work->pendingKinds = RequestedKinds(*owner);
        }
        if (work->pendingKinds == 0) {
            work->count = 0;
            return;
        }
        work->kind = static_cast<uint32_t>(__builtin_ctz(work->pendingKinds));
        VERIFY(work->kind < kKinds && kCallbacks[work->kind].pick != nullptr);
        slot = &owner->slots[work->kind];
        if (slot->batches == 0) {
            slot->inProgress = true;
            slot->remaining = slot->requested;
            slot->requested = 0;
        }
        count = std::min(slot->remaining, kBatchPages);
    }
    // Takes the lock of guest memory, which others hold when they make requests.
    work->count = kCallbacks[work->kind].pick(slot->list, count, true);
    work->listMPN = slot->listMPN;

    bool more = false;
    {
        const SlotsScope scope(owner);
        slot->remaining -= count;
        slot->batches++;
        if (work->count == 0) {
            slot->remaining = 0;
            slot->inProgress = false;
            slot->batches = 0;
            work->pendingKinds &= ~(1u << work->kind);
            more = RequestedKinds(*owner) != 0;
        }
    }
    if (more) {
        Kick();
    }
}
USER_CALL(USERCALL_GET_MEMORY_WORK, UserCallVMLock::Free, MemServices_GetWork);

void MemServices_WorkDone(UserCallBlock* block) {
    const auto* work = block->As<MemServicesWork>();
    VERIFY(work->kind < kKinds && kCallbacks[work->kind].done != nullptr &&
           work->count <= kBatchPages);
    kCallbacks[work->kind].done(services.load()->slots[work->kind].list, work->count);
}
USER_CALL(USERCALL_MEMORY_WORK_DONE, UserCallVMLock::Free, MemServices_WorkDone);

}  // namespace

bool MemServices_Init() {
    auto* owner = new MemServices;
    Device_Register(owner);
    for (Slot& slot : owner->slots) {
        slot.list = static_cast<PhysMemPageRef*>(MemAllocLockedPage(
            OvhdUser_ServicesMPN, &slot.listMPN, MEM_LOCK | MEM_SHARED | MEM_NO_DUMP));
        if (slot.list == nullptr) {
            return false;
        }
    }
    services = owner;
    return true;
}

bool MemServices_Request(MemServicesKind kind, uint32_t pages, bool forced) {
    MemServices* owner = services;
    if (owner == nullptr) {
        return false;
    }
    {
        const SlotsScope scope(owner);
        Slot& slot = owner->slots[kind];
        if (!forced && (slot.inProgress || slot.requested != 0)) {
            return false;
        }
        slot.requested = pages;
    }
    Kick();
    return true;
}
