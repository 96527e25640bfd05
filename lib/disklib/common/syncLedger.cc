#include "lib/disklib/common/syncLedger.h"

#include <utility>

DiskLibError SyncLedger::End(const Ticket& ticket, DiskLibError result) {
    if (DiskLib_Failed(result)) {
        numFailures_++;
        lastFailure_ = result;
        for (const auto& [block, sync] : unsynced_) {
            doubtful_.insert(block);
        }
        unsynced_.clear();
        isLengthInDoubt_ = true;
    } else if (numFailures_ == ticket.numFailures) {
        std::erase_if(unsynced_, [&](const auto& entry) { return entry.second < ticket.number; });
    }
    return DiskLib_FirstError(result, FailureSince(ticket.numFailures));
}

DiskLibError SyncLedger::Sync(FileExtent* extent) {
    const Ticket ticket = Begin();
    return End(ticket, DiskLib_MakeErrorFromObjLib(ObjLib_Sync(extent->object.Get())));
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
        static_cast<void>(End(ticket, result));
        isSyncing_ = false;
        numTogether_++;
        waiters_.WakeAll();
    }
    // The host may have told only a caller's sync of what this one hasn't saved.
    const uint64_t numBegun = numBegun_;
    while (!callers_.empty() && *callers_.begin() <= numBegun) {
        co_await waiters_.Wait();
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
        ticket = Begin();
        callers_.insert(ticket.number);
    }
    const DiskLibError result = ExtentFile_Sync(extent);  // requests go on meanwhile
    const DiskChainLockScope scope(extent->lock);
    DiskLibError error = End(ticket, result);
    error = DiskLib_FirstError(error, TakeNews());
    callers_.erase(ticket.number);
    waiters_.WakeAll();
    return error;
}

DiskLibError SyncLedger::TakeNews() {
    const DiskLibError news = FailureSince(numTold_);
    numTold_ = numFailures_;
    return news;
}

DiskLibError SyncLedger::Restore(FileExtent* extent,
                                 const std::function<DiskLibError(uint32_t block)>& rewrite) {
    DiskLibError error = DISKLIB_SUCCESS;
    if (isLengthInDoubt_) {
        // Without what was at its end the file may be shorter. Its last sector brings that back.
        const ObjLibHandle object = extent->object.Get();
        uint8_t last[DISKLIB_SECTOR_SIZE];
        uint64_t end;
        error = ExtentFile_GetSize(object, &end);
        if (!DiskLib_Failed(error)) {
            error = ExtentFile_Read(object, last, sizeof last, end - sizeof last);
        }
        if (!DiskLib_Failed(error)) {
            error = ExtentFile_Write(object, last, sizeof last, end - sizeof last);
        }
        isLengthInDoubt_ = DiskLib_Failed(error);
    }
    while (!DiskLib_Failed(error) && !doubtful_.empty()) {
        const uint32_t block = *doubtful_.begin();
        if (error = rewrite(block); !DiskLib_Failed(error)) {
            doubtful_.erase(block);
            Wrote(block);
        }
    }
    return error;
}
