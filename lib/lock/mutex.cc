// Recursive and exclusive locks and their condition variables.
#include <cerrno>

#include <atomic>

#include "lib/lock/lockOrder.h"
#include "lib/lock/nativeLock.h"
#include "lib/lock/userLock.h"
#include "lib/lock/userLockCore.h"
#include "lib/log/log.h"
#include "lib/panic/panic.h"

namespace {

// Declared ahead because the constructors pass their addresses, while the bodies need the complete
// types.
void MXUserDumpRecLock(const MXUserHeader* header);
void MXUserDumpExclLock(const MXUserHeader* header);

}  // namespace

// Either a lock of its own, which uses `recursiveLock`, or one bound to an MXRecLock, where each
// operation goes through the hooks instead. `vmmLock` tells which and never changes. The reference
// count starts at 1 for the creator.
struct MXUserRecLock : MXUserHeader {
    MXUserRecLock(const char* name, const void* creator, uint32_t rank)
        : MXUserHeader(LockKind::Rec, name, "R-", creator, rank, MXUserDumpRecLock) {}
    MXUserRecLock(MXRecLock* mxLock, uint32_t rank)
        : MXUserHeader(LockKind::Rec, nullptr, "MX_", mxLock, rank, MXUserDumpRecLock, Unlisted),
          vmmLock(mxLock) {}

    MXUserNativeLock recursiveLock;  // unused in a bound lock
    MXRecLock* const vmmLock = nullptr;
    std::atomic<int32_t> refCount = 1;
};

struct MXUserExclLock : MXUserHeader {
    MXUserExclLock(const char* name, const void* creator, uint32_t rank)
        : MXUserHeader(LockKind::Excl, name, "X-", creator, rank, MXUserDumpExclLock) {}

    MXUserNativeLock recursiveLock;
};

// Tied for life to the lock that it was created for. It keeps plain pointers to that lock, and
// failure messages read the lock's name, so the lock should be destroyed after it.
struct MXUserCondVar {
    const MXUserHeader* const ownerLock;
    MXUserNativeLock* const ownerNativeLock;
    uint32_t signature = MXUserGetSignature(LockKind::CondVar);
    std::atomic<int32_t> referenceCount = 0;  // threads inside a wait
    pthread_cond_t condObject = PTHREAD_COND_INITIALIZER;
};

namespace {

void DumpNativeLock(const MXUserNativeLock& lock) {
    Warning("\tlock count %d\n", lock.Count());
    Warning("\taddress of owner data %p\n", lock.OwnerAddress());
}

void MXUserDumpRecLock(const MXUserHeader* header) {
    const auto* lock = static_cast<const MXUserRecLock*>(header);
    Warning("%s: Recursive lock @ %p\n", __func__, static_cast<const void*>(lock));
    MXUserDumpHeader(header);
    Warning("\treference count %u\n", lock->refCount.load());
    // The native lock of a bound one is unused, so its count and owner would tell nothing.
    if (lock->vmmLock != nullptr) {
        Warning("\tvmmLock %p\n", static_cast<const void*>(lock->vmmLock));
    } else {
        DumpNativeLock(lock->recursiveLock);
    }
}

void MXUserDumpExclLock(const MXUserHeader* header) {
    const auto* lock = static_cast<const MXUserExclLock*>(header);
    Warning("%s: Exclusive lock @ %p\n", __func__, static_cast<const void*>(lock));
    MXUserDumpHeader(header);
    DumpNativeLock(lock->recursiveLock);
}

// Recorded only after success, so a failed try leaves nothing to undo.
template <typename Lock>
bool TryAcquire(Lock* lock) {
    if (!lock->recursiveLock.TryAcquire()) {
        return false;
    }
    LockOrder_TryAcquired(lock, lock->rank, lock->name.c_str());
    return true;
}

}  // namespace

// ---- Recursive locks -------------------------------------------------------------------------

MXUserRecLock* MXUser_CreateRecLock(const char* name, uint32_t rank) {
    return new MXUserRecLock(name, __builtin_return_address(0), rank);
}

MXUserRecLock* MXUser_GetOrCreateRecLock(MXUserRecLock** slot, const char* name, uint32_t rank) {
    return MXUserGetOrCreate<MXUserRecLock, MXUser_CreateRecLock, MXUser_DestroyRecLock>(slot, name,
                                                                                         rank);
}

MXUserRecLock* MXUser_BindMXRecLock(MXRecLock* mxLock, uint32_t rank) {
    // Null when no hooks are installed. The operations on a bound lock use the hooks without
    // checking again, so this is where their presence is made certain.
    return MXUserGetMXHooks() == nullptr ? nullptr : new MXUserRecLock(mxLock, rank);
}

void MXUser_AddRefRecLock(MXUserRecLock* lock) {
    // Relaxed is enough: the caller already has a reference, so the lock can't go away meanwhile.
    lock->refCount.fetch_add(1, std::memory_order_relaxed);
}

void MXUser_ReleaseRecLockRef(MXUserRecLock* lock) {
    // The value from before the subtraction is returned, so 1 means the last reference: with two,
    // the first caller gets 2 and leaves, the second gets 1 and deletes. The ordering makes what
    // other threads did before dropping theirs visible to the one that deletes.
    if (lock->refCount.fetch_sub(1, std::memory_order_acq_rel) != 1) {
        return;
    }
    // Checked only with the last reference; a lock may be held while others are dropped. It
    // doesn't matter which thread holds it.
    if (lock->recursiveLock.Count() > 0) {
        MXUserDumpAndPanic(lock, "%s: Destroy of an acquired recursive lock\n",
                           "MXUserCondDestroyRecLock");
    }
    delete lock;
}

// Gives up one reference, so the lock lives on while others have some. Null is accepted.
void MXUser_DestroyRecLock(MXUserRecLock* lock) {
    if (lock != nullptr) {
        MXUser_ReleaseRecLockRef(lock);
    }
}

void MXUser_AcquireRecLock(MXUserRecLock* lock) {
    if (lock->vmmLock != nullptr) [[unlikely]] {
        MXUserGetMXHooks()->lockRec(lock->vmmLock);
    } else {
        // Goes before the wait, so that a wrong order is reported instead of ending in a deadlock.
        // A bound lock isn't recorded here.
        LockOrder_Acquire(lock, lock->rank, lock->name.c_str());
        lock->recursiveLock.Acquire();
    }
}

void MXUser_ReleaseRecLock(MXUserRecLock* lock) {
    if (lock->vmmLock != nullptr) [[unlikely]] {
        MXUserGetMXHooks()->unlockRec(lock->vmmLock);
    } else {
        // Once released, the lock may belong to another thread; the bookkeeping after it uses
        // nothing but the address, as a key.
        lock->recursiveLock.Release();
        LockOrder_Release(lock);
    }
}

bool MXUser_TryAcquireRecLock(MXUserRecLock* lock) {
    return lock->vmmLock != nullptr ? MXUserGetMXHooks()->tryLockRec(lock->vmmLock)
                                    : TryAcquire(lock);
}

bool MXUser_IsCurThreadHoldingRecLock(MXUserRecLock* lock) {
    return lock->vmmLock != nullptr ? MXUserGetMXHooks()->isLockedByCurThreadRec(lock->vmmLock)
                                    : lock->recursiveLock.IsHeldByCaller();
}

uint32_t MXUser_GetRecLockRank(MXUserRecLock* lock) { return lock->rank; }

MXRecLock* MXUser_GetRecLockVmmLock(MXUserRecLock* lock) { return lock->vmmLock; }

void MXUser_DumpRecLock(MXUserRecLock* lock) { MXUserDumpRecLock(lock); }

// ---- Exclusive locks -------------------------------------------------------------------------

MXUserExclLock* MXUser_CreateExclLock(const char* name, uint32_t rank) {
    return new MXUserExclLock(name, __builtin_return_address(0), rank);
}

MXUserExclLock* MXUser_GetOrCreateExclLock(MXUserExclLock** slot, const char* name, uint32_t rank) {
    return MXUserGetOrCreate<MXUserExclLock, MXUser_CreateExclLock, MXUser_DestroyExclLock>(
        slot, name, rank);
}

void MXUser_DestroyExclLock(MXUserExclLock* lock) {
    if (lock == nullptr) {
        return;
    }
    // These locks have no reference count, so destroying one deletes it at once. If any thread
    // still holds it, the process ends with a dump of the lock.
    if (lock->recursiveLock.Count() > 0) {
        MXUserDumpAndPanic(lock, "%s: Destroy of an acquired exclusive lock\n", __func__);
    }
    delete lock;
}

void MXUser_AcquireExclLock(MXUserExclLock* lock) {
    // The same order as for recursive locks: the ranks are compared before the thread can block.
    LockOrder_Acquire(lock, lock->rank, lock->name.c_str());
    lock->recursiveLock.Acquire();
}
void MXUser_ReleaseExclLock(MXUserExclLock* lock) {
    lock->recursiveLock.Release();
    LockOrder_Release(lock);
}
bool MXUser_TryAcquireExclLock(MXUserExclLock* lock) { return TryAcquire(lock); }
bool MXUser_IsCurThreadHoldingExclLock(MXUserExclLock* lock) {
    return lock->recursiveLock.IsHeldByCaller();
}

// ---- Condition variables ---------------------------------------------------------------------

namespace {

// Shared by the four waits below, with or without a time limit. The caller must hold the lock. A
// timeout isn't reported and looks like a wake-up, so callers have to test their condition again
// in any case.
void WaitCondVar(const MXUserHeader* lock, MXUserNativeLock* nativeLock, MXUserCondVar* condVar,
                 uint32_t waitMs) {
    // Threads that wait on one pthread condition variable at the same time must all use the same
    // mutex, hence the check against the lock given at creation.
    if (condVar->ownerNativeLock != nativeLock) {
        Panic("%s: invalid use of lock %s with condVar (0x%p; %s)\n", "MXUserWaitCondVar",
              lock->name.c_str(), static_cast<void*>(condVar), condVar->ownerLock->name.c_str());
    }

    // Counts this thread as a waiter until it has the lock again, so that destroying the variable
    // meanwhile is noticed.
    condVar->referenceCount++;
    int result;
    if (waitMs == MXUSER_WAIT_INFINITE) {
        result = nativeLock->Wait(&condVar->condObject, nullptr);
    } else {
        // Turned into a point in time before the wait begins; a null deadline, as above, waits
        // without limit.
        const timespec deadline = MXUserDeadline(waitMs);
        result = nativeLock->Wait(&condVar->condObject, &deadline);
    }
    if (result != 0 && result != ETIMEDOUT) {
        Panic("%s: failure %d on condVar (0x%p; %s)\n", "MXUserWaitInternal", result,
              static_cast<void*>(condVar), condVar->ownerLock->name.c_str());
    }
    condVar->referenceCount--;
}

// `caller` is the name of the public function, so that the message shows whether a signal or a
// broadcast failed.
void CheckWake(int result, const char* caller, const MXUserCondVar* condVar) {
    if (result != 0) {
        Panic("%s: failure %d on condVar (0x%p; %s) \n", caller, result,
              static_cast<const void*>(condVar), condVar->ownerLock->name.c_str());
    }
}

}  // namespace

MXUserCondVar* MXUser_CreateCondVarRecLock(MXUserRecLock* lock) {
    VERIFY(lock->vmmLock == nullptr);  // a wait could not release the shared lock
    return new MXUserCondVar{lock, &lock->recursiveLock};
}

MXUserCondVar* MXUser_CreateCondVarExclLock(MXUserExclLock* lock) {
    // Sets only the owner's two pointers; the signature, the count of waiters and the pthread
    // object come from their defaults.
    return new MXUserCondVar{lock, &lock->recursiveLock};
}

void MXUser_DestroyCondVar(MXUserCondVar* condVar) {
    if (condVar == nullptr) {
        return;
    }
    // Destroying a pthread condition variable that threads still wait on is undefined, so this
    // ends the process first.
    if (condVar->referenceCount != 0) {
        Panic("%s: Attempted destroy on active condVar (0x%p; %s)\n", __func__,
              static_cast<void*>(condVar), condVar->ownerLock->name.c_str());
    }
    pthread_cond_destroy(&condVar->condObject);
    delete condVar;
}

void MXUser_WaitCondVarRecLock(MXUserRecLock* lock, MXUserCondVar* condVar) {
    // The lock is passed again although the variable knows its own; a mismatch between them ends
    // the process.
    WaitCondVar(lock, &lock->recursiveLock, condVar, MXUSER_WAIT_INFINITE);
}

void MXUser_TimedWaitCondVarRecLock(MXUserRecLock* lock, MXUserCondVar* condVar, uint32_t waitMs) {
    WaitCondVar(lock, &lock->recursiveLock, condVar, waitMs);
}

void MXUser_WaitCondVarExclLock(MXUserExclLock* lock, MXUserCondVar* condVar) {
    WaitCondVar(lock, &lock->recursiveLock, condVar, MXUSER_WAIT_INFINITE);
}

void MXUser_TimedWaitCondVarExclLock(MXUserExclLock* lock, MXUserCondVar* condVar,
                                     uint32_t waitMs) {
    WaitCondVar(lock, &lock->recursiveLock, condVar, waitMs);
}

void MXUser_SignalCondVar(MXUserCondVar* condVar) {
    // Wakes at least one waiter, if there are any. A signal without a waiter is lost, so the
    // condition itself must be kept in data under the lock.
    CheckWake(pthread_cond_signal(&condVar->condObject), __func__, condVar);
}

void MXUser_BroadcastCondVar(MXUserCondVar* condVar) {
    // Wakes all waiters, which then take the lock one after another; a later one may find the
    // condition already used up.
    CheckWake(pthread_cond_broadcast(&condVar->condObject), __func__, condVar);
}
