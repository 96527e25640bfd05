// Rank locks: marks that threads are inside a region.
#include <atomic>

#include "lib/lock/holdings.h"
#include "lib/lock/userLock.h"
#include "lib/lock/userLockCore.h"
#include "lib/log/log.h"

namespace {

// Declared ahead because the constructor passes it on, while its body needs the complete struct.
void MXUserDumpRankLock(const MXUserHeader* header);

}  // namespace

struct MXUserRankLock : MXUserHeader {
    MXUserRankLock(const char* name, const void* creator, uint32_t rank)
        : MXUserHeader(LockKind::Rank, name, "Rank-", creator, rank, MXUserDumpRankLock) {}

    // The sum of the counts that threads keep in their own holdings: one thread inside twice and
    // another once have states 2 and 1, and this is 3.
    std::atomic<int32_t> holderCount = 0;  // acquisitions of all threads
};

namespace {

void MXUserDumpRankLock(const MXUserHeader* header) {
    const auto* lock = static_cast<const MXUserRankLock*>(header);
    const LockHolding* mine = LockHolding_Find(lock);
    Warning("%s: Rank lock @ 0x%p\n", __func__, static_cast<const void*>(lock));
    MXUserDumpHeader(header);
    Warning("\tholderCount %d\n", lock->holderCount.load());
    Warning("\tmyCount %d\n", mine == nullptr ? 0 : mine->state);
}

}  // namespace

MXUserRankLock* MXUser_CreateRankLock(const char* name, uint32_t rank) {
    // Taken in the public function itself, so that it is the address of the code that creates the
    // lock.
    return new MXUserRankLock(name, __builtin_return_address(0), rank);
}

void MXUser_DestroyRankLock(MXUserRankLock* lock) {
    if (lock == nullptr) {
        return;
    }
    if (lock->holderCount > 0) {
        MXUserDumpAndPanic(lock, "%s: Destroy on an acquired rank lock\n", __func__);
    }
    delete lock;
}

void MXUser_AcquireRankLock(MXUserRankLock* lock) {
    if (LockHolding* mine = LockHolding_Find(lock)) {
        mine->state++;
    } else {
        LockHolding_Add(lock, 1);
    }
    lock->holderCount++;
}

void MXUser_ReleaseRankLock(MXUserRankLock* lock) {
    LockHolding* mine = LockHolding_Find(lock);
    // Only the caller's own holding counts: a region entered on one thread can't be left on
    // another.
    if (mine == nullptr) {
        MXUserDumpAndPanic(lock, "%s: Non-owner release of an %s rank lock\n", __func__,
                           lock->holderCount == 0 ? "unacquired" : "acquired");
    }
    lock->holderCount--;
    // Dropping the entry at 0 is what lets the next release find nothing and be caught.
    if (--mine->state == 0) {
        LockHolding_Remove(mine);
    }
}
