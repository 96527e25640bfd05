// What the host owes an extent's file.
//
// A host that can't write something tells one sync of it and then forgets it, so that the next sync
// succeeds without having saved it. Two things follow:
// - The news may reach any of the syncs that run side by side. The object counts those that have
//   failed, so that all of them learn of it, and the caller of DiskExtent_Sync with the next one.
// - Metadata that was written before the failure is written again. Else data that the guest repeats
//   would go where nothing leads to after a power cut.
//
// The chain's lock guards a ledger, and is held by all callers but that of SyncForCaller.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <set>

#include "lib/disklib/common/extentFile.h"
#include "lib/disklib/common/extentTask.h"

class SyncLedger {
  public:
    // That block of metadata has been written. The numbers are the format's own. `numFailures` is
    // that from before the write: a sync that has failed since may have been told of this block.
    void Wrote(uint32_t block, uint64_t numFailures);

    // A sync that runs beside one that fails counts as failed.
    [[nodiscard]] DiskLibError Sync(FileExtent* extent);
    // The same for a request, while others go on. One sync serves all requests that wait for it.
    // The object always has a transfer or a sync pending meanwhile, so that polling it ends the
    // step.
    ExtentStep SyncTogether(FileExtent* extent);
    // For DiskExtent_Sync. `flush` is called with the lock held, to write what isn't in the file.
    [[nodiscard]] DiskLibError SyncForCaller(FileExtent* extent,
                                             DiskLibError (*flush)(FileExtent*));
    // A failure that the extent's caller hasn't been told of. It counts as told afterwards.
    DiskLibError TakeNews();

    uint64_t NumFailures() const { return numFailures_; }
    // SUCCESS, or a failure since there were that many.
    DiskLibError FailureSince(uint64_t numFailures) const {
        return numFailures_ != numFailures ? lastFailure_ : DISKLIB_SUCCESS;
    }

    // Whether there is something to restore; and doing it, first the file's length, which may not
    // have been saved either, and then block by block. Requests may go on meanwhile.
    bool IsInDoubt() const { return isLengthInDoubt_ || !doubtful_.empty(); }
    [[nodiscard]] DiskLibError Restore(const std::function<DiskLibError()>& restoreLength,
                                       const std::function<DiskLibError(uint32_t block)>& rewrite);

  private:
    struct Ticket {
        uint64_t number;
        uint64_t numFailures;
    };
    Ticket Begin() { return {++numBegun_, numFailures_}; }
    DiskLibError End(FileExtent* extent, const Ticket& ticket, DiskLibError result);

    // Of SyncTogether, which runs one at a time.
    ExtentWaiters waiters_;
    bool isSyncing_ = false;
    uint64_t numTogether_ = 0;  // that have ended

    std::map<uint32_t, uint64_t> unsynced_;  // by block, the last sync that had begun before
    std::set<uint32_t> doubtful_;
    bool isLengthInDoubt_ = false;
    uint64_t numBegun_ = 0;
    uint64_t numFailures_ = 0;
    uint64_t numTold_ = 0;
    uint64_t numKnown_ = 0;  // of the object's failed syncs
    DiskLibError lastFailure_ = DISKLIB_SUCCESS;
};
