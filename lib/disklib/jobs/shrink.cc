// Spreading the upkeep of sparse files over a disk's extents.
#include "lib/disklib/jobs/shrink.h"

#include <algorithm>
#include <bit>

#include "lib/disklib/diskHandle.h"
#include "lib/disklib/jobs/jobMode.h"
#include "lib/log/log.h"
#include "lib/misc/containers/bitVector.h"

namespace {

// Visits a disk's writable extents one at a time, to shrink them, put their grains in order or
// discard grains. One progress record covers them all, and an extent without a known count adds 0
// to its total. Defragmenting and discarding go through RunOnExtents, which keeps the job mode for
// the whole run. Shrinking goes through DiskLibShrinkSteps, which holds it just during each
// Advance. Either way a chain with a combine gets BUSY.
uint64_t AllocatedSectors(const std::vector<DiskExtent*>& extents) {
    uint64_t sectors = 0;
    for (DiskExtent* extent : extents) {
        sectors += DiskExtent_GetAllocatedSectors(extent).value_or(0);
    }
    return sectors;
}

std::vector<DiskExtent*> WritableExtents(DiskLinkRange links) {
    std::vector<DiskExtent*> extents;
    for (const std::unique_ptr<DiskLink>& link : links) {
        for (const std::unique_ptr<DiskExtent>& extent : link->extents) {
            if (link->IsWritable() && extent->access == ACCESS_RW) {
                extents.push_back(extent.get());
            }
        }
    }
    return extents;
}

// An extent that fails doesn't keep the others from their turn; a cancel does.
template <typename Job>
DiskLibError RunOnExtents(DiskLibHandle* handle, const std::vector<DiskExtent*>& extents,
                          DiskLibProgressCallback callback, Job job) {
    if (handle->chain->combine != nullptr) {
        return DISKLIB_BUSY;
    }
    const DiskLibJobMode mode(handle->chain.get());
    DiskLibProgress progress(AllocatedSectors(extents), callback);
    DiskLibError result = DISKLIB_SUCCESS;
    for (DiskExtent* extent : extents) {
        // The new error goes in front of the kept one, so that a cancel is seen by the check below
        // even when an earlier extent has failed.
        result = DiskLib_FirstError(job(extent, &progress), result);
        if (result == DISKLIB_CANCELLED) {
            break;
        }
    }
    return result;
}

}  // namespace

bool DiskLib_IsShrinkable(DiskLibHandle* handle) {
    return !DiskLib_Failed(DiskLibCheckHandle(handle)) &&
           DiskLib_CreateTypeHas(handle->chain->Bottom()->Contents().createType,
                                 DISKLIB_HAS_ALLOCATION_MAP);
}

DiskLibError DiskLib_Shrink(DiskLibHandle* handle, DiskLibProgressCallback progress,
                            DiskShrinkMode mode, const std::string& temporaryDir) {
    DiskLibShrinkSteps steps(handle, progress, mode, temporaryDir);
    // Advance gives false for a failure as well as at the end, so only Result tells the two apart.
    while (steps.Advance()) {
        steps.Work();
    }
    return steps.Result();
}

DiskLibShrinkSteps::DiskLibShrinkSteps(DiskLibHandle* handle, DiskLibProgressCallback progress,
                                       DiskShrinkMode mode, std::string temporaryDir)
    : handle_(handle), callback_(progress), mode_(mode), temporaryDir_(std::move(temporaryDir)) {}

DiskLibError DiskLibShrinkSteps::Begin() {
    DISKLIB_TRY(DiskLibCheckHandle(handle_));
    Log("DISKLIB-LIB   : Shrink (%s) chain %p.\n", "Synchronous", handle_->chain.get());
    const DiskLink& top = *handle_->Top();
    if (!top.IsWritable()) {
        return DISKLIB_RDONLY;
    }
    if (top.descriptor.kind == DescriptorKind::LegacySparse && !top.IsRoot()) {
        return DISKLIB_CANTSHRINK;
    }
    extents_ = WritableExtents(DiskChainRange(*handle_->chain, 0, 1));
    // Set once nothing more can fail, since Advance takes a filled progress_ to mean that Begin
    // has succeeded.
    progress_.emplace(AllocatedSectors(extents_), callback_);
    // AdvanceExtent takes from the back, so extents A, B, C are kept as C, B, A and A still goes
    // first.
    std::ranges::reverse(extents_);
    return DISKLIB_SUCCESS;
}
DiskLibError DiskLibShrinkSteps::AdvanceExtent(bool* done) {
    if (current_ == nullptr) {
        DiskExtent* const extent = extents_.back();
        extents_.pop_back();
        const DiskLibError error = DiskExtent_BeginShrink(
            extent, &*progress_, !handle_->Top()->IsRoot(), mode_, temporaryDir_, &current_);
        // Without an object there is nothing to advance: the extent is over, with or without an
        // error, and the caller moves on to the next.
        if (current_ == nullptr) {
            *done = true;
            return error;
        }
    }
    return current_->Advance(done);
}

bool DiskLibShrinkSteps::Advance() {
    if (!progress_) {
        if (result_ = Begin(); DiskLib_Failed(result_)) {
            return false;
        }
    }
    // Asked at every step, because the job mode is given up between steps. Dropping the current
    // shrink cancels it.
    if (handle_->chain->combine != nullptr) {
        current_.reset();
        result_ = DISKLIB_BUSY;
        return false;
    }
    const DiskLibJobMode mode(handle_->chain.get());
    // Passes over extents that finish or fail until one has work to do. If A fails and B is ready,
    // A's error is noted and the answer is true.
    while (result_ != DISKLIB_CANCELLED && (current_ != nullptr || !extents_.empty())) {
        bool done = false;
        const DiskLibError error = AdvanceExtent(&done);
        if (!DiskLib_Failed(error) && !done) {
            return true;
        }
        current_.reset();
        result_ = DiskLib_FirstError(error, result_);
    }
    return false;
}

// Runs without the job mode. A failure drops the current shrink, so the next Advance starts on the
// next extent, or stops if this was a cancel.
void DiskLibShrinkSteps::Work() {
    const DiskLibError error = current_ != nullptr ? current_->Work() : DISKLIB_SUCCESS;
    if (DiskLib_Failed(error)) {
        current_.reset();
        result_ = error;
    }
}

DiskLibError DiskLib_ShrinkCancel(DiskLibHandle* handle) {
    DISKLIB_TRY(DiskLibCheckHandle(handle));
    Log("DISKLIB-LIB   : Shrink cancel (%s) chain %p.\n", "Synchronous", handle->chain.get());
    for (const std::unique_ptr<DiskExtent>& extent : handle->Top()->extents) {
        DISKLIB_TRY(DiskExtent_ShrinkCancel(extent.get()));
    }
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLib_Defragment(DiskLibHandle* handle, DiskLibProgressCallback progress,
                                const std::string& temporaryDir) {
    DISKLIB_TRY(DiskLibCheckHandle(handle));
    Log("DISKLIB-LIB   : Defragment chain %p.\n", handle->chain.get());
    // All links of the chain, where a shrink takes just the top one. RunOnExtents would call an
    // empty list a success, hence the check here.
    const std::vector<DiskExtent*> extents = WritableExtents(handle->chain->links);
    if (extents.empty()) {
        return DISKLIB_RDONLY;
    }
    return RunOnExtents(handle, extents, progress,
                        [&](DiskExtent* extent, DiskLibProgress* record) {
                            return DiskExtent_Defragment(extent, record, temporaryDir);
                        });
}

DiskLibError DiskLib_ShrinkWithAllocMap(DiskLibHandle* handle, uint32_t offset, uint32_t count,
                                        uint64_t chunkSectors, const BitVector* usedChunks,
                                        DiskLibProgressCallback progress) {
    DiskLinkRange range;
    DISKLIB_TRY(DiskLibGetRange(handle, offset, count, &range));
    // A last link without an allocation map is left out, so that of 3 links 2 remain. It then
    // needn't be writable, as that is checked afterwards.
    if (range.size() > 1 &&
        !DiskLib_CreateTypeHas(range.back()->Contents().createType, DISKLIB_HAS_ALLOCATION_MAP)) {
        range = range.first(range.size() - 1);
    }
    const std::unique_ptr<BitVector> unused = BitVector_Alloc(usedChunks->numBits);
    if (!std::has_single_bit(chunkSectors) || unused == nullptr ||
        !std::ranges::all_of(range, &DiskLink::IsWritable)) {
        return DISKLIB_INVAL;
    }
    // Turns the map round, run by run. With used chunks 1 1 0 0 1 0 the search from 0 finds 2
    // chunks at 2, the one from 4 finds 1 at 5, and the one from 6 finds none.
    uint64_t start = 0;
    uint64_t length = 0;
    while (BitVector_FindRun(usedChunks, start + length, false, &start, &length)) {
        BitVector_FillRange(unused.get(), start, length);
    }
    return RunOnExtents(
        handle, WritableExtents(range), progress, [&](DiskExtent* extent, DiskLibProgress* record) {
            return DiskExtent_InvalidateGrains(extent, chunkSectors, record, unused.get());
        });
}

DiskLibError DiskLib_Unmap(DiskLibHandle* handle, uint64_t startSector, uint64_t numSectors) {
    DISKLIB_TRY(DiskLibCheckHandle(handle));
    const DiskLink& top = *handle->Top();
    if (!top.IsWritable()) {
        return DISKLIB_RDONLY;
    }
    Log("DISKLIB-LIB   : (%s) unmap from sector %lu for %lu sectors chain %p.\n", "Synchronous",
        startSector, numSectors, handle->chain.get());
    // Written as a difference, because a sum could overflow. With a capacity of 100 and a start of
    // 90, 10 sectors pass and 11 don't. Zero sectors pass at any start.
    if (numSectors != 0 &&
        (startSector >= top.capacity || numSectors > top.capacity - startSector)) {
        Log("DISKLIB-LINK  : Cannot unmap beyond disk size\n");
        return DISKLIB_INVAL;
    }
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLib_GetUnmapInfo(DiskLibHandle* handle, DiskExtentUnmapInfo* info) {
    *info = {};
    return DiskLibCheckHandle(handle);
}
