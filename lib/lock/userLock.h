// The locks of the process.
//
// Every lock has a name and a rank, both for people: dumps and reports show them. Creators follow
// one convention for ranks (small numbers for devices, 0xf000xxxx for libraries, 0xff000000 for
// leaves) and take their locks in rising order, which Debug and sanitizer builds check
// (lockOrder.h).
//
// All calls may be made on any thread, before the log or anything else is set up. Misuse that is
// detected logs the lock's fields and ends the process, and so does a call that the host refuses.
// Locks live on the heap: a create call returns a new lock that its caller owns, and
// std::unique_ptr of any of these types destroys it the right way. A null name stands for the kind
// and the creator's address. Destroy calls accept null and need a lock that nobody holds or waits
// for.
//
// A lock kept at a static pointer is made on first use with the GetOrCreate calls: threads that
// race for it all get the same lock.
//
// Timed waits follow the monotonic clock: changes of the wall clock don't matter.
#pragma once

#include <cstdint>
#include <memory>

#include "lib/lock/mxHooks.h"

struct MXUserRecLock;
struct MXUserExclLock;
struct MXUserCondVar;
struct MXUserSemaphore;
struct MXUserRankLock;
struct MXUserRWLock;
struct MXUserEvent;

// ---- Recursive locks -------------------------------------------------------------------------
//
// Its owner may acquire the lock again and releases it once for each acquisition. Several owners
// may share one lock by references; Create returns the first. Releasing a free lock does nothing;
// releasing another thread's lock is not detected.

MXUserRecLock* MXUser_CreateRecLock(const char* name, uint32_t rank);
MXUserRecLock* MXUser_GetOrCreateRecLock(MXUserRecLock** slot, const char* name, uint32_t rank);
void MXUser_AddRefRecLock(MXUserRecLock* lock);
void MXUser_ReleaseRecLockRef(MXUserRecLock* lock);  // the last reference destroys the lock
void MXUser_DestroyRecLock(MXUserRecLock* lock);     // the same, and accepts null

void MXUser_AcquireRecLock(MXUserRecLock* lock);
void MXUser_ReleaseRecLock(MXUserRecLock* lock);
[[nodiscard]] bool MXUser_TryAcquireRecLock(MXUserRecLock* lock);  // never blocks
bool MXUser_IsCurThreadHoldingRecLock(MXUserRecLock* lock);
uint32_t MXUser_GetRecLockRank(MXUserRecLock* lock);
void MXUser_DumpRecLock(MXUserRecLock* lock);  // to the log, as warnings

// A recursive lock that stands for one shared with the monitor: every operation goes to `mxLock`,
// which must outlive it. Null while the layer of shared locks isn't set up. Condition variables
// can't be bound to it. Use MX_CreateBoundRecLock (vmcore/lock/mxLock.h).
MXUserRecLock* MXUser_BindMXRecLock(MXRecLock* mxLock, uint32_t rank);
MXRecLock* MXUser_GetRecLockVmmLock(MXUserRecLock* lock);  // null for an ordinary lock

// ---- Exclusive locks -------------------------------------------------------------------------
//
// Recursive too, but with one owner, no references and never shared with the monitor.

MXUserExclLock* MXUser_CreateExclLock(const char* name, uint32_t rank);
MXUserExclLock* MXUser_GetOrCreateExclLock(MXUserExclLock** slot, const char* name, uint32_t rank);
void MXUser_DestroyExclLock(MXUserExclLock* lock);

void MXUser_AcquireExclLock(MXUserExclLock* lock);
void MXUser_ReleaseExclLock(MXUserExclLock* lock);
[[nodiscard]] bool MXUser_TryAcquireExclLock(MXUserExclLock* lock);  // never blocks
bool MXUser_IsCurThreadHoldingExclLock(MXUserExclLock* lock);

// ---- Condition variables ---------------------------------------------------------------------
//
// Bound for life to the lock they are created for, which the waiter holds. A wait gives up all of
// its acquisitions and has them back when it returns. Waits may end early and don't tell whether
// they timed out: test the condition in a loop. Signal and Broadcast need no lock.

inline constexpr uint32_t MXUSER_WAIT_INFINITE = UINT32_MAX;

MXUserCondVar* MXUser_CreateCondVarRecLock(MXUserRecLock* lock);
MXUserCondVar* MXUser_CreateCondVarExclLock(MXUserExclLock* lock);
void MXUser_DestroyCondVar(MXUserCondVar* condVar);

void MXUser_WaitCondVarRecLock(MXUserRecLock* lock, MXUserCondVar* condVar);
void MXUser_TimedWaitCondVarRecLock(MXUserRecLock* lock, MXUserCondVar* condVar, uint32_t waitMs);
void MXUser_WaitCondVarExclLock(MXUserExclLock* lock, MXUserCondVar* condVar);
void MXUser_TimedWaitCondVarExclLock(MXUserExclLock* lock, MXUserCondVar* condVar, uint32_t waitMs);
void MXUser_SignalCondVar(MXUserCondVar* condVar);     // wakes one waiter
void MXUser_BroadcastCondVar(MXUserCondVar* condVar);  // wakes all of them

// ---- Semaphores ------------------------------------------------------------------------------
//
// Count units, from 0.

MXUserSemaphore* MXUser_CreateSemaphore(const char* name, uint32_t rank);
MXUserSemaphore* MXUser_GetOrCreateSemaphore(MXUserSemaphore** slot, const char* name,
                                             uint32_t rank);
void MXUser_DestroySemaphore(MXUserSemaphore* semaphore);

void MXUser_UpSemaphore(MXUserSemaphore* semaphore);
void MXUser_DownSemaphore(MXUserSemaphore* semaphore);
// True when a unit was taken.
[[nodiscard]] bool MXUser_TimedDownSemaphore(MXUserSemaphore* semaphore, uint32_t waitMs);
[[nodiscard]] bool MXUser_TryDownSemaphore(MXUserSemaphore* semaphore);  // never blocks

// ---- Rank locks ------------------------------------------------------------------------------
//
// Exclude nothing and never block: they mark that threads are inside a region, and any number of
// them may be, each any number of times. Releasing more often than acquiring ends the process.

MXUserRankLock* MXUser_CreateRankLock(const char* name, uint32_t rank);
void MXUser_DestroyRankLock(MXUserRankLock* lock);
void MXUser_AcquireRankLock(MXUserRankLock* lock);
void MXUser_ReleaseRankLock(MXUserRankLock* lock);

// ---- Read-write locks ------------------------------------------------------------------------
//
// Held by any number of readers or by one writer. Not recursive in any mode: a holder that
// acquires again ends the process.

enum class MXUserRWQuery : int { Read = 0, Write = 1, Either = 2 };

MXUserRWLock* MXUser_CreateRWLock(const char* name, uint32_t rank);
MXUserRWLock* MXUser_GetOrCreateRWLock(MXUserRWLock** slot, const char* name, uint32_t rank);
void MXUser_DestroyRWLock(MXUserRWLock* lock);

void MXUser_AcquireForRead(MXUserRWLock* lock);
void MXUser_AcquireForWrite(MXUserRWLock* lock);
void MXUser_ReleaseRWLock(MXUserRWLock* lock);  // in whichever mode the caller holds it
bool MXUser_IsCurThreadHoldingRWLock(MXUserRWLock* lock, MXUserRWQuery query);

// ---- Events ----------------------------------------------------------------------------------
//
// Signalled or not; signals coalesce until one wait takes them all. For wake-ups that a poll loop
// waits for together with sockets and timers.

MXUserEvent* MXUser_CreateEvent(const char* name, uint32_t rank);
MXUserEvent* MXUser_GetOrCreateEvent(MXUserEvent** slot, const char* name, uint32_t rank);
void MXUser_DestroyEvent(MXUserEvent* event);

void MXUser_SignalEvent(MXUserEvent* event);
void MXUser_WaitEvent(MXUserEvent* event);                   // until signalled, then resets it
[[nodiscard]] bool MXUser_TryWaitEvent(MXUserEvent* event);  // true when it was signalled
// The descriptor to poll for readability; the event keeps it.
int MXUser_GetEventWaitHandle(MXUserEvent* event);

// ---- The whole library -----------------------------------------------------------------------

// The process is ending on a panic: code asks IsInPanic to skip what could wait or fail. Never
// cleared.
void MXUser_MarkInPanic();
bool MXUser_IsInPanic();

// Reports name, serial number and rank of each live lock, a line at a time, to `report`; locks
// that an earlier call has named are left out. Does nothing when the list of locks is in use.
using MXUserReportFn = void (*)(void* context, const char* line);
void MXUser_SetStatsFunc(MXUserReportFn report, void* context);
void MXUser_PerLockData();

// ---- Scopes ----------------------------------------------------------------------------------
//
// Hold a lock until the end of a scope, or until Release. A null lock is held by doing nothing.

template <typename Lock, void (*acquire)(Lock*), void (*release)(Lock*)>
class [[nodiscard]] MXUserScope {
  public:
    explicit MXUserScope(Lock* lock) : lock_(lock) {
        if (lock_ != nullptr) {
            acquire(lock_);
        }
    }
    ~MXUserScope() { Release(); }
    MXUserScope(const MXUserScope&) = delete;
    MXUserScope& operator=(const MXUserScope&) = delete;

    void Release() {
        if (lock_ != nullptr) {
            release(lock_);
            lock_ = nullptr;
        }
    }

  private:
    Lock* lock_;
};

using RecLockScope = MXUserScope<MXUserRecLock, MXUser_AcquireRecLock, MXUser_ReleaseRecLock>;
using ExclLockScope = MXUserScope<MXUserExclLock, MXUser_AcquireExclLock, MXUser_ReleaseExclLock>;
using RankLockScope = MXUserScope<MXUserRankLock, MXUser_AcquireRankLock, MXUser_ReleaseRankLock>;
using ReadLockScope = MXUserScope<MXUserRWLock, MXUser_AcquireForRead, MXUser_ReleaseRWLock>;
using WriteLockScope = MXUserScope<MXUserRWLock, MXUser_AcquireForWrite, MXUser_ReleaseRWLock>;

// ---- Ownership: std::unique_ptr<MXUserRecLock> and its like ----------------------------------

#define MXUSER_DEFAULT_DELETE(Lock, destroy)                 \
    template <>                                              \
    struct std::default_delete<Lock> {                       \
        void operator()(Lock* lock) const { destroy(lock); } \
    }
MXUSER_DEFAULT_DELETE(MXUserRecLock, MXUser_DestroyRecLock);
MXUSER_DEFAULT_DELETE(MXUserExclLock, MXUser_DestroyExclLock);
MXUSER_DEFAULT_DELETE(MXUserCondVar, MXUser_DestroyCondVar);
MXUSER_DEFAULT_DELETE(MXUserSemaphore, MXUser_DestroySemaphore);
MXUSER_DEFAULT_DELETE(MXUserRankLock, MXUser_DestroyRankLock);
MXUSER_DEFAULT_DELETE(MXUserRWLock, MXUser_DestroyRWLock);
MXUSER_DEFAULT_DELETE(MXUserEvent, MXUser_DestroyEvent);
#undef MXUSER_DEFAULT_DELETE
