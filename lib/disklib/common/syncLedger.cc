/*
 * Tracks which blocks of metadata have been written but not yet covered by a good sync, and which
 * a failed sync has put in doubt. Begin and End enclose each sync: a good one drops the blocks
 * that were written before it began, a failed one moves all unsynced blocks to the doubtful ones.
 * Restore writes those again and passes them to Wrote, so that they wait for a later sync like any
 * other block.
 */
#include "lib/disklib/common/syncLedger.h"

#include <cerrno>
#include <utility>

void SyncLedger::Wrote(uint32_t block, uint64_t numFailures) {
    if (numFailures == numFailures_) {
        unsynced_[block] = numBegun_;
    } else {
        unsynced_.erase(block);
        doubtful_.insert(block);
    }
}

DiskLibError SyncLedger::End(FileExtent* extent, const Ticket& ticket, DiskLibError result) {
    uint64_t numFailed;
    static_cast<void>(ObjLib_CountFailedSyncs(extent->object.Get(), &numFailed));
    // A count that has risen since the last look makes this sync fail even if it reported success:
    // from 2 known failures to 3 gives EIO.
    if (std::exchange(numKnown_, numFailed) < numFailed && !DiskLib_Failed(result)) {
        result = DiskLib_MakeErrorFromErrno(EIO);
    }
    if (DiskLib_Failed(result)) {
        numFailures_++;
        lastFailure_ = result;
        for (const auto& [block, sync] : unsynced_) {
            doubtful_.insert(block);
        }
        unsynced_.clear();
        isLengthInDoubt_ = true;
    } else if (numFailures_ == ticket.numFailures) {
        // A block written while sync 3 runs carries the number 3. The end of sync 3 keeps it,
        // since 3 < 3 is false, and sync 4 drops it.
        std::erase_if(unsynced_, [&](const auto& entry) { return entry.second < ticket.number; });
    }
    return DiskLib_FirstError(result, FailureSince(ticket.numFailures));
}

DiskLibError SyncLedger::Sync(FileExtent* extent) {
    const Ticket ticket = Begin();
    const DiskLibError result = DiskLib_MakeErrorFromObjLib(ObjLib_Sync(extent->object.Get()));
    return End(extent, ticket, result);
}

ExtentStep SyncLedger::SyncTogether(FileExtent* extent) {
    const uint64_t numFailures = numFailures_;
    // One that has begun already may miss what the caller has written.
    const uint64_t needed = numTogether_ + (isSyncing_ ? 2 : 1);
    while (numTogether_ < needed) {
        if (isSyncing_) {
            co_await waiters_.Wait();
            continue;
        }
        isSyncing_ = true;
        const Ticket ticket = Begin();
        const DiskLibError result = co_await ExtentTask_Sync(extent, extent->object.Get());
        static_cast<void>(End(extent, ticket, result));
        // Cleared before the wake-up, so that the first task that needs another sync can start it
        // and the rest wait for that one.
        isSyncing_ = false;
        numTogether_++;
        waiters_.WakeAll();
    }
    co_return FailureSince(numFailures);
}

DiskLibError SyncLedger::SyncForCaller(FileExtent* extent, DiskLibError (*flush)(FileExtent*)) {
    Ticket ticket;
    {
        const DiskChainLockScope scope(extent->lock);
        if (const DiskLibError error = flush(extent); DiskLib_Failed(error)) {
            return error;
        }
        // Begun under the same hold of the lock as the flush, so the ticket covers all that the
        // flush has written.
        ticket = Begin();
    }
    const DiskLibError result = ExtentFile_Sync(extent);  // requests go on meanwhile
    const DiskChainLockScope scope(extent->lock);
    const DiskLibError error = End(extent, ticket, result);
    // Asked after End, so that a failure of this very sync counts as told and the next call
    // doesn't report it again.
    return DiskLib_FirstError(error, TakeNews());
}

DiskLibError SyncLedger::TakeNews() {
    const DiskLibError news = FailureSince(numTold_);
    numTold_ = numFailures_;
    return news;
}

DiskLibError SyncLedger::Restore(const std::function<DiskLibError()>& restoreLength,
                                 const std::function<DiskLibError(uint32_t block)>& rewrite) {
    DiskLibError error = DISKLIB_SUCCESS;
    if (isLengthInDoubt_) {
        error = restoreLength();
        isLengthInDoubt_ = DiskLib_Failed(error);
    }
    while (!DiskLib_Failed(error) && !doubtful_.empty()) {
        const uint32_t block = *doubtful_.begin();
        // A block leaves the doubtful ones only when it has been rewritten. A failure ends the
        // loop and keeps it for the next call.
        if (error = rewrite(block); !DiskLib_Failed(error)) {
            doubtful_.erase(block);
            Wrote(block, numFailures_);
        }
    }
    return error;
}
