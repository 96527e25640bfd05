// Locks in shared memory, the pool of semaphores that their waiters sleep on, and the events and
// semaphores made of the same parts.
#include "vmcore/lock/mxLock.h"

#include <poll.h>
#include <x86intrin.h>

#include <algorithm>
#include <bit>
#include <cerrno>
#include <cstddef>
#include <ctime>
#include <mutex>
#include <unordered_set>

#include "lib/lock/lockOrder.h"
#include "lib/lock/userLock.h"
#include "lib/misc/err.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/panic/panic.h"
#include "lib/thread/vthread.h"
#include "vmcore/sharedArea.h"

namespace {

constexpr uint32_t kSlots = 6208;
constexpr uint32_t kSlotsPerWord = 32;
constexpr uint32_t kSpins = 3000;

// The shared variable "mxState".
//
//       offset    size
//            0       8  time-stamp counter at set-up
//            8       4  how often to look at a held lock before sleeping: 0 with a single processor
//           12       1  1 once set up
//           13       1  in panic
//           14       2  reserved
//           16  99,328  6,208 semaphores of 16 bytes
//       99,344     776  a bit for each of them, set while it is in use; lowest bit first
struct MXState {
    uint64_t setupTsc;
    uint32_t spinCount;
    uint8_t isSetUp;
    std::atomic<uint8_t> inPanic;
    uint16_t reserved;
    MXSemaUL pool[kSlots];
    std::atomic<uint32_t> slotsInUse[kSlots / kSlotsPerWord];
};
static_assert(offsetof(MXState, pool) == 16);
static_assert(offsetof(MXState, slotsInUse) == 99'344);
static_assert(sizeof(MXState) == 100'120);

// Null while no machine is powered on. Set and cleared while no other thread uses shared locks.
std::atomic<MXState*> mxState = nullptr;

// Records that are locks already. They stay so when a device that is given up and comes back asks
// for its lock again: the monitor may hold it.
std::mutex boundLocksMutex;
std::unordered_set<const MXLock*> boundLocks;  // guarded by boundLocksMutex

MXState* State() { return mxState.load(std::memory_order_relaxed); }

// ---- User-level semaphores -------------------------------------------------------------------
//
// The count is the truth. The descriptor is readable whenever the count isn't 0, if only after a
// moment, and may be so without a unit: an Up that finds units leaves the waking to whoever takes
// one of them.

void InitSema(MXSemaUL* sema) {
    sema->fds = WakeFds_Open();
    sema->count = 0;
}

void DestroySema(MXSemaUL* sema) {
    WakeFds_Close(sema->fds);
    sema->fds = {};
}

void Wake(MXSemaUL* sema) { VERIFY(WakeFds_Wake(sema->fds) == 0); }

void Up(MXSemaUL* sema) {
    if (sema->count.fetch_add(1) == 0) {
        Wake(sema);
    }
}

bool TryDown(MXSemaUL* sema) {
    const int error = WakeFds_Drain(sema->fds);
    if (error != 0 && error != EINTR) {
        Panic("Semaphore %d wait read failed: %s\n", sema->fds.readFd, Err_ErrnoToString(error));
    }
    int32_t count = sema->count;
    do {
        if (count == 0) {
            return false;
        }
    } while (!sema->count.compare_exchange_weak(count, count - 1));
    if (count > 1) {
        Wake(sema);
    }
    return true;
}

bool TimedDown(MXSemaUL* sema, int64_t timeoutUs) {
    constexpr int64_t kUsPerSecond = 1'000'000;
    const auto nowUs = [] { return static_cast<int64_t>(Hostinfo_MonotonicTimeNS() / 1000); };
    const bool isLimited = timeoutUs != MX_WAIT_INFINITE;
    const int64_t deadlineUs = isLimited ? nowUs() + timeoutUs : 0;
    for (;;) {
        const int64_t leftUs = isLimited ? std::max<int64_t>(deadlineUs - nowUs(), 0) : 0;
        const timespec left = {.tv_sec = leftUs / kUsPerSecond,
                               .tv_nsec = leftUs % kUsPerSecond * 1000};
        pollfd readable = {.fd = sema->fds.readFd, .events = POLLIN};
        if (ppoll(&readable, 1, isLimited ? &left : nullptr, nullptr) == -1 && errno != EINTR) {
            Panic("Semaphore %d wait poll failed: %s\n", sema->fds.readFd, Err_LastErrnoString());
        }
        if (TryDown(sema)) {
            return true;
        }
        // Signals end a poll early, and so does a unit that another thread then takes.
        if (isLimited && leftUs == 0) {
            return false;
        }
    }
}

void Down(MXSemaUL* sema) { TimedDown(sema, MX_WAIT_INFINITE); }

// ---- The pool --------------------------------------------------------------------------------

uint32_t ClaimSlot(MXState* state) {
    for (uint32_t word = 0; word < std::size(state->slotsInUse); word++) {
        uint32_t inUse = state->slotsInUse[word];
        while (inUse != UINT32_MAX) {
            const uint32_t free = std::countr_one(inUse);
            if (state->slotsInUse[word].compare_exchange_weak(inUse, inUse | 1u << free)) {
                return word * kSlotsPerWord + free;
            }
        }
    }
    Panic("All %u semaphores of shared locks are in use.\n", kSlots);
}

constexpr MXUserMXHooks kHooks = {
    .lockRec = MX_LockRec,
    .unlockRec = MX_UnlockRec,
    .tryLockRec = MX_TryLockRec,
    .isLockedByCurThreadRec = MX_IsLockedByCurThreadRec,
    .setInPanic = MX_SetInPanic,
    .inPanic = MX_InPanic,
};

}  // namespace

// ---- Locks -----------------------------------------------------------------------------------

void MX_InitLock(MXLock* lock, uint32_t rank) {
    MXState* state = State();
    VERIFY(state != nullptr);
    lock->semaSlot = ClaimSlot(state);
    InitSema(&state->pool[lock->semaSlot]);
    lock->rank = rank;
    lock->state = 0;
}

void MX_DestroyLock(MXLock* lock) {
    MXState* state = State();
    VERIFY(state != nullptr && lock->semaSlot < kSlots);
    LockOrder_Forget(lock);
    {
        const std::lock_guard guard(boundLocksMutex);
        boundLocks.erase(lock);
    }
    // Closed before the slot is free: the next owner puts its own descriptors there.
    DestroySema(&state->pool[lock->semaSlot]);
    state->slotsInUse[lock->semaSlot / kSlotsPerWord] &= ~(1u << lock->semaSlot % kSlotsPerWord);
}

namespace {

bool TryLock(MXLock* lock) {
    int32_t free = 0;
    return lock->state.compare_exchange_strong(free, 1);
}

[[gnu::noinline]] void LockHeld(MXLock* lock) {
    MXState* state = State();
    for (uint32_t spins = state->spinCount; spins > 0; spins--) {
        const int32_t seen = lock->state.load(std::memory_order_relaxed);
        if (seen == 0 && TryLock(lock)) {
            return;
        }
        if (seen > 1) {
            break;  // others wait already: queue behind them
        }
        _mm_pause();
    }
    if (lock->state.fetch_add(1) != 0) {
        Down(&state->pool[lock->semaSlot]);  // and the lock has been handed over
    }
}

}  // namespace

void MX_Lock(MXLock* lock) {
    LockOrder_Acquire(lock, lock->rank, nullptr);
    if (!TryLock(lock)) [[unlikely]] {
        LockHeld(lock);
    }
}

void MX_Unlock(MXLock* lock) {
    if (lock->state.fetch_sub(1) > 1) [[unlikely]] {
        Up(&State()->pool[lock->semaSlot]);
    }
    LockOrder_Release(lock);
}

// ---- Recursive locks -------------------------------------------------------------------------
//
// A thread finds its own id in `owner` only while it holds the lock.

void MX_LockRec(MXRecLock* lock) {
    const VThreadID self = VThread_CurID();
    if (lock->owner.load(std::memory_order_relaxed) != self) {
        MX_Lock(&lock->lock);
        lock->owner.store(self, std::memory_order_relaxed);
    }
    lock->recursionCount++;
}

void MX_UnlockRec(MXRecLock* lock) {
    if (--lock->recursionCount == 0) {
        lock->owner.store(0, std::memory_order_relaxed);
        MX_Unlock(&lock->lock);
    }
}

bool MX_TryLockRec(MXRecLock* lock) {
    if (!MX_IsLockedByCurThreadRec(lock)) {
        if (!TryLock(&lock->lock)) {
            return false;
        }
        LockOrder_TryAcquired(&lock->lock, lock->lock.rank, nullptr);
        lock->owner.store(VThread_CurID(), std::memory_order_relaxed);
    }
    lock->recursionCount++;
    return true;
}

bool MX_IsLockedByCurThreadRec(const MXRecLock* lock) {
    return lock->owner.load(std::memory_order_relaxed) == VThread_CurID();
}

MXUserRecLock* MX_CreateBoundRecLock(MXRecLock* lock, uint32_t rank) {
    {
        const std::lock_guard guard(boundLocksMutex);
        if (boundLocks.insert(&lock->lock).second) {
            MX_InitLock(&lock->lock, rank);
            lock->owner = 0;
            lock->recursionCount = 0;
        }
    }
    MXUserRecLock* bound = MXUser_BindMXRecLock(lock, rank);
    VERIFY(bound != nullptr);
    return bound;
}

// ---- Semaphores and events -------------------------------------------------------------------

void MX_InitSemaphore(MXSemaphore* semaphore, uint32_t rank) {
    InitSema(&semaphore->sema);
    semaphore->rank = rank;
}

void MX_DestroySemaphore(MXSemaphore* semaphore) { DestroySema(&semaphore->sema); }
void MX_DownSemaphore(MXSemaphore* semaphore) { Down(&semaphore->sema); }
void MX_UpSemaphore(MXSemaphore* semaphore) { Up(&semaphore->sema); }

void MX_InitEvent(MXEvent* event, uint32_t rank) {
    InitSema(&event->sema);
    event->rank = rank;
    event->signalled = 0;
}

void MX_DestroyEvent(MXEvent* event) { DestroySema(&event->sema); }

void MX_SignalEvent(MXEvent* event) {
    if (event->signalled.exchange(1) == 0) {
        Up(&event->sema);
    }
}

namespace {

// By an exchange, so that a signal that merged into this one has made its work visible.
bool Reset(MXEvent* event) { return event->signalled.exchange(0) == 1; }

}  // namespace

void MX_WaitEvent(MXEvent* event) {
    Down(&event->sema);
    Reset(event);
}

bool MX_TimedWaitEvent(MXEvent* event, int64_t timeoutUs) {
    return TimedDown(&event->sema, timeoutUs) && Reset(event);
}

bool MX_TryWaitEvent(MXEvent* event) { return TryDown(&event->sema) && Reset(event); }

int MX_GetEventFd(const MXEvent* event) { return event->sema.fds.readFd; }

// ---- The layer -------------------------------------------------------------------------------

void MX_Setup() {
    auto* state = static_cast<MXState*>(SharedArea_GetPerVM("mxState", sizeof(MXState)));
    const int processors = Hostinfo_NumProcessors();
    state->isSetUp = 1;
    state->setupTsc = __rdtsc();
    state->spinCount = processors == -1 || processors > 1 ? kSpins : 0;
    boundLocks.clear();
    mxState = state;
    MXUser_InstallMXHooks(&kHooks);
}

void MX_Teardown() {
    MXState* state = mxState.exchange(nullptr);
    for (const MXLock* lock : boundLocks) {  // the VM lock goes while it is held
        LockOrder_Forget(lock);
    }
    for (uint32_t word = 0; word < std::size(state->slotsInUse); word++) {
        for (uint32_t inUse = state->slotsInUse[word].exchange(0); inUse != 0; inUse &= inUse - 1) {
            DestroySema(&state->pool[word * kSlotsPerWord + std::countr_zero(inUse)]);
        }
    }
}

void MX_SetInPanic() {
    if (MXState* state = State()) {
        state->inPanic = 1;
    }
}

bool MX_InPanic() {
    const MXState* state = State();
    return state != nullptr && state->inPanic != 0;
}
