// Read-write locks.
#include <pthread.h>

#include <atomic>

#include "lib/lock/holdings.h"
#include "lib/lock/lockOrder.h"
#include "lib/lock/userLock.h"
#include "lib/lock/userLockCore.h"
#include "lib/log/log.h"
#include "lib/panic/panic.h"

namespace {

void MXUserDumpRWLock(const MXUserHeader* header);

// The state in a holder's LockHolding.
enum Mode : int { kForRead = 1, kForWrite = 2 };

// Completes "AcquireFor" in the messages below.
const char* ModeName(int mode) { return mode == kForRead ? "Read" : "Write"; }

}  // namespace

struct MXUserRWLock : MXUserHeader {
    MXUserRWLock(const char* name, const void* creator, uint32_t rank)
        : MXUserHeader(LockKind::RW, name, "RW-", creator, rank, MXUserDumpRWLock) {}
    ~MXUserRWLock() { pthread_rwlock_destroy(&nativeLock); }

    pthread_rwlock_t nativeLock = PTHREAD_RWLOCK_INITIALIZER;
    // Readers inside, or 1 for a writer. Which mode a thread holds is known only from its own
    // LockHolding.
    std::atomic<int32_t> holderCount = 0;
};

namespace {

void MXUserDumpRWLock(const MXUserHeader* header) {
    const auto* lock = static_cast<const MXUserRWLock*>(header);
    Warning("%s: Read-write lock @ 0x%p\n", __func__, static_cast<const void*>(lock));
    MXUserDumpHeader(header);
    Warning("\taddress of native lock 0x%p\n", static_cast<const void*>(&lock->nativeLock));
    Warning("\tholderCount %d\n", lock->holderCount.load());
}

// The order of steps matters: both checks come before the call that may block, so that misuse is
// reported instead of hanging, and the holder is recorded only once the native lock is taken.
void Acquire(MXUserRWLock* lock, Mode mode) {
    // Catches every second acquisition by the same thread, whatever the modes. A reader asking to
    // write, for example, would otherwise wait for its own read lock to go.
    if (const LockHolding* mine = LockHolding_Find(lock)) {
        MXUserDumpAndPanic(lock, "%s: AcquireFor%s after AcquireFor%s\n", "MXUserAcquisition",
                           ModeName(mode), ModeName(mine->state));
    }
    LockOrder_Acquire(lock, lock->rank, lock->name.c_str());
    // The pthread calls return their error and don't set errno.
    const int error = mode == kForRead ? pthread_rwlock_rdlock(&lock->nativeLock)
                                       : pthread_rwlock_wrlock(&lock->nativeLock);
    if (error != 0) {
        MXUserDumpAndPanic(lock, "%s: Error %d\n", "MXUserAcquisition", error);
    }
    lock->holderCount++;
    LockHolding_Add(lock, mode);
}

}  // namespace

MXUserRWLock* MXUser_CreateRWLock(const char* name, uint32_t rank) {
    return new MXUserRWLock(name, __builtin_return_address(0), rank);
}

MXUserRWLock* MXUser_GetOrCreateRWLock(MXUserRWLock** slot, const char* name, uint32_t rank) {
    return MXUserGetOrCreate<MXUserRWLock, MXUser_CreateRWLock, MXUser_DestroyRWLock>(slot, name,
                                                                                      rank);
}

void MXUser_DestroyRWLock(MXUserRWLock* lock) {
    if (lock == nullptr) {
        return;
    }
    // Sees holders on any thread, not just the caller.
    if (lock->holderCount > 0) {
        MXUserDumpAndPanic(lock, "%s: Destroy on an acquired read-write lock\n", __func__);
    }
    delete lock;
}

void MXUser_AcquireForRead(MXUserRWLock* lock) { Acquire(lock, kForRead); }
void MXUser_AcquireForWrite(MXUserRWLock* lock) { Acquire(lock, kForWrite); }

void MXUser_ReleaseRWLock(MXUserRWLock* lock) {
    LockHolding* mine = LockHolding_Find(lock);
    if (mine == nullptr) {
        MXUserDumpAndPanic(lock, "%s: Release of an unacquired read-write lock\n", __func__);
    }
    // The records go while the native lock is still held. Were it unlocked first, another thread
    // could acquire, release and destroy the lock while this holder was still counted, and Destroy
    // would panic.
    LockHolding_Remove(mine);
    lock->holderCount--;
    // One call ends either mode, so the mode in the holding isn't needed.
    pthread_rwlock_unlock(&lock->nativeLock);
    LockOrder_Release(lock);
}

// Answers for the calling thread only. A reader gets true for Read and Either and false for Write,
// even while other threads read too.
bool MXUser_IsCurThreadHoldingRWLock(MXUserRWLock* lock, MXUserRWQuery query) {
    const LockHolding* mine = LockHolding_Find(lock);
    switch (query) {
        case MXUserRWQuery::Read:
            return mine != nullptr && mine->state == kForRead;
        case MXUserRWQuery::Write:
            return mine != nullptr && mine->state == kForWrite;
        case MXUserRWQuery::Either:
            return mine != nullptr;
    }
    // Reached only by a number outside 0 to 2 cast to the enum, as each named query returns above.
    Panic("%s: unknown query type %d\n", __func__, static_cast<int>(query));
}
