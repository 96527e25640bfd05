// Locks that the process shares with the monitor.
//
// They are plain words in shared memory, changed by atomic instructions only, so that code on
// either side can take them. Whoever must wait sleeps on a semaphore from a pool in the shared
// variable "mxState", which exists while a machine is powered on. Process code normally takes a
// shared lock as the ordinary recursive lock that MX_CreateBoundRecLock returns.
//
// All calls may be made on any thread; the records of locks, semaphores and events need an Init
// call before any other and may be copied by nobody. A call that the host refuses ends the process,
// and so does running out of the pool's 6,208 semaphores.
#pragma once

#include <atomic>
#include <cstdint>

#include "lib/lock/wakeFds.h"

struct MXUserRecLock;

// ---- Locks -----------------------------------------------------------------------------------

struct MXLock {
    std::atomic<int32_t> state;  // 0 free, 1 held, n held with n - 1 waiters
    uint32_t semaSlot;           // index of its semaphore in the pool
    uint32_t rank;
};

// The record that devices reserve in shared memory.
struct MXRecLock {
    MXLock lock;
    int32_t recursionCount;       // guarded by `lock`
    std::atomic<uint64_t> owner;  // native thread id, 0 for none
};
static_assert(sizeof(MXRecLock) == 24);

void MX_InitLock(MXLock* lock, uint32_t rank);
void MX_DestroyLock(MXLock* lock);
void MX_Lock(MXLock* lock);
void MX_Unlock(MXLock* lock);  // hands the lock to one waiter

void MX_LockRec(MXRecLock* lock);
void MX_UnlockRec(MXRecLock* lock);
[[nodiscard]] bool MX_TryLockRec(MXRecLock* lock);  // never blocks
bool MX_IsLockedByCurThreadRec(const MXRecLock* lock);

// Holds a lock until the end of the scope.
template <typename Lock, void (*acquire)(Lock*), void (*release)(Lock*)>
class MXScope {
  public:
    explicit MXScope(Lock* lock) : lock_(lock) { acquire(lock_); }
    ~MXScope() { release(lock_); }
    MXScope(const MXScope&) = delete;
    MXScope& operator=(const MXScope&) = delete;

  private:
    Lock* const lock_;
};
using MXLockScope = MXScope<MXLock, MX_Lock, MX_Unlock>;
using MXRecLockScope = MXScope<MXRecLock, MX_LockRec, MX_UnlockRec>;

// Makes the shared record `lock` a lock, unless it is one already, and returns a new recursive lock
// that stands for it. Destroying that leaves the record as it is, for a device that comes back.
// Needs MX_Setup. `rank` is the place among the locks of devices: see qev/main/device/device.h.
MXUserRecLock* MX_CreateBoundRecLock(MXRecLock* lock, uint32_t rank);

// ---- Semaphores and events -------------------------------------------------------------------
//
// Free-standing: they may lie in any memory and need no MX_Setup.

// A count of units with a descriptor to sleep on.
struct MXSemaUL {
    WakeFds fds;                 // readable when a unit may be there; -1 in an invalid semaphore
    std::atomic<int32_t> count;  // available units
    uint32_t reserved;
};
static_assert(sizeof(MXSemaUL) == 16);

struct MXSemaphore {
    MXSemaUL sema;
    uint32_t rank;
};

// Signalled or not; signals coalesce until a wait takes them.
struct MXEvent {
    MXSemaUL sema;
    uint32_t rank;
    std::atomic<uint32_t> signalled;
};

void MX_InitSemaphore(MXSemaphore* semaphore, uint32_t rank);  // no units
void MX_DestroySemaphore(MXSemaphore* semaphore);
void MX_DownSemaphore(MXSemaphore* semaphore);
void MX_UpSemaphore(MXSemaphore* semaphore);

inline constexpr int64_t MX_WAIT_INFINITE = -1;

void MX_InitEvent(MXEvent* event, uint32_t rank);  // not signalled
void MX_DestroyEvent(MXEvent* event);
void MX_SignalEvent(MXEvent* event);
void MX_WaitEvent(MXEvent* event);
// True when the event was signalled; it is reset then.
[[nodiscard]] bool MX_TimedWaitEvent(MXEvent* event, int64_t timeoutUs);
[[nodiscard]] bool MX_TryWaitEvent(MXEvent* event);  // never blocks
int MX_GetEventFd(const MXEvent* event);             // to poll for readability; the event keeps it

// ---- The layer -------------------------------------------------------------------------------

// Run by the "Mutex" module when the machine powers on and off. Setup also lets the lock library
// bind recursive locks to shared ones. Teardown closes the semaphores of all locks that still
// exist.
void MX_Setup();
void MX_Teardown();

// The panic mark that the monitor sees.
void MX_SetInPanic();
bool MX_InPanic();
