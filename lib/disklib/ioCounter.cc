// Counters of split requests, progress records, and the chain's lock.
#include "lib/disklib/ioCounter.h"

#include <algorithm>
#include <cerrno>
#include <memory>
#include <utility>

#include "lib/disklib/diskLibOptions.h"
#include "lib/panic/panic.h"

namespace {

// Joins the pieces of a split request: each completed piece takes the chain's lock and credits its
// bytes to a counter, and the last credit runs the request's callback. That happens with the lock
// held, so callbacks that mustn't run under it are deferred, and run when the outermost holder
// releases the lock. Progress records are separate and need no lock here, so they are for use by
// one thread at a time.
constexpr uint64_t kProgressSteps = 1000;

}  // namespace

void DiskChainLock::Release() {
    // Testing first_ is enough, because more_ is filled only while first_ is taken, and both are
    // emptied together.
    if (--depth_ != 0 || first_.done == nullptr) {
        mutex_.unlock();
        return;
    }
    // A callback may close the disk, and this lock with it.
    const Deferred first = std::exchange(first_, {});
    const std::vector<Deferred> more = std::exchange(more_, {});
    mutex_.unlock();
    first.done(first.clientData, first.result);
    for (const Deferred& deferred : more) {
        deferred.done(deferred.clientData, deferred.result);
    }
}

// The callback must not be null, since null marks first_ as free. Callbacks run in the order they
// were deferred.
void DiskChainLock::Defer(DiskLibDoneFn done, void* clientData, DiskLibError result) {
    if (first_.done == nullptr) {
        first_ = {done, clientData, result};
    } else {
        more_.push_back({done, clientData, result});
    }
}

void DiskLibIOCounter_Init(DiskLibIOCounter* counter, uint64_t bytes, DiskLibDoneFn callback,
                           void* clientData) {
    // Relaxed stores suffice only because no other thread may have the counter yet.
    counter->remainingBytes.store(bytes, std::memory_order_relaxed);
    counter->result.store(DISKLIB_SUCCESS, std::memory_order_relaxed);
    counter->callback = callback;
    counter->clientData = clientData;
}

DiskLibIOCounter* DiskLibIOCounter_Create(uint64_t bytes, DiskLibDoneFn callback,
                                          void* clientData) {
    auto* counter = new DiskLibIOCounter;
    DiskLibIOCounter_Init(counter, bytes, callback, clientData);
    counter->freeWhenDone = true;
    return counter;
}

void DiskLibIOCounter_Done(DiskLibIOCounter* counter, uint64_t bytes, DiskLibError result) {
    if (DiskLib_Failed(result)) {
        // Stored before the bytes are subtracted, so that whoever credits the last ones sees the
        // failure.
        counter->result = result;
    }
    if (bytes == 0) {
        return;
    }
    // The old value tells exactly one caller that he was last. Of two credits of 4096 to 8192, the
    // first sees 8192 and returns, the second sees 4096 and goes on.
    const uint64_t before = counter->remainingBytes.fetch_sub(bytes);
    VERIFY(before >= bytes);
    if (before != bytes) {
        return;
    }
    // Frees a counter made with new after the callback, even if there is none. Any other counter
    // may be freed by its callback, so it isn't touched afterwards.
    const std::unique_ptr<DiskLibIOCounter> owned(counter->freeWhenDone ? counter : nullptr);
    if (counter->callback != nullptr) {
        counter->callback(counter->clientData, counter->result);
    }
}

struct DiskLibIOPiece {
    DiskLibIOCounter* counter;
    uint64_t bytes;
    DiskChainLock* lock;
};

DiskLibIOPiece* DiskLibIOCounter_PieceCreate(DiskLibIOCounter* counter, uint64_t bytes,
                                             DiskChainLock* lock) {
    return new DiskLibIOPiece{counter, bytes, lock};
}

void DiskLibIOCounter_PieceDone(void* record, uint32_t, uint64_t bytesDone, ObjLibError error) {
    const std::unique_ptr<DiskLibIOPiece> piece(static_cast<DiskLibIOPiece*>(record));
    DiskLibError result = DiskLib_MakeErrorFromObjLib(error);
    if (!DiskLib_Failed(result) && bytesDone < piece->bytes) {
        result = DiskLib_MakeErrorFromErrno(EIO);
    }
    const DiskChainLockScope scope(piece->lock);
    // A failed or short piece credits its full size too; otherwise the counter wouldn't reach zero
    // and the request wouldn't complete.
    DiskLibIOCounter_Done(piece->counter, piece->bytes, result);
}

// Both minimums are 1, so an empty job doesn't lead to a division by zero. 2000000 sectors give a
// step of 2000, and 500 give 1.
DiskLibProgress::DiskLibProgress(uint64_t totalSectors, DiskLibProgressCallback progressCallback)
    : total(std::max<uint64_t>(totalSectors, 1)),
      step(std::max<uint64_t>(total / kProgressSteps, 1)),
      callback(progressCallback) {}

bool DiskLibProgress_Update(DiskLibProgress* progress, uint64_t bytes) {
    if (progress == nullptr) {
        return true;
    }
    if (progress->cancelled || progress->finished) {
        return !progress->cancelled;
    }
    const uint64_t before = progress->done;
    // Each call rounds down to whole sectors, and surplus bytes are cut off at the total.
    progress->done = std::min(before + bytes / DISKLIB_SECTOR_SIZE, progress->total);
    progress->finished = progress->done == progress->total;
    const DiskLibProgressCallback& callback = progress->callback;
    // Calls back when a multiple of the step is reached or passed: with a step of 2000, going from
    // 1900 to 2100 does, from 2100 to 3900 doesn't. The end is reported in any case, once.
    if (callback.function != nullptr &&
        (progress->finished || progress->done / progress->step > before / progress->step)) {
        progress->cancelled =
            !callback.function(callback.clientData, progress->done, progress->total);
    }
    return !progress->cancelled;
}
