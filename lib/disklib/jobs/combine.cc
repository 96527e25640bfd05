// What surrounds a combine: its checks, change tracking, and the waiting. And attaching.
#include "lib/disklib/jobs/combine.h"

#include <algorithm>

#include "lib/disklib/changes/blockTrack.h"
#include "lib/disklib/changes/digestLink.h"
#include "lib/disklib/changes/diskDigest.h"
#include "lib/disklib/diskHandle.h"
#include "lib/disklib/diskSpace.h"
#include "lib/disklib/jobs/chainCombine.h"
#include "lib/disklib/jobs/jobMode.h"
#include "lib/disklib/upkeep/allocation.h"
#include "lib/log/log.h"

namespace {

constexpr uint64_t kSpaceErrorUnit = 65536;
constexpr uint64_t kMaxErrorExtra = 0xffffff;
constexpr unsigned kMegabyteShift = 20;

DiskLibError GetCombineRange(DiskLibHandle* handle, uint32_t offset, uint32_t count,
                             DiskLinkRange* range) {
    if (DiskLibIsInitialized() && (handle == nullptr || count < 2)) {
        Log("DISKLIB-LIB_CHAINMODIFY   : Invalid handle or numLinksToCombine.\n");
        return DISKLIB_INVAL;
    }
    return DiskLibGetRange(handle, offset, count, range);
}

DiskLibError Reported(DiskLibError error) {
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-LIB_CHAINMODIFY   : Failed to combine : %s (%d).\n", DiskLib_Err2String(error),
            error);
    }
    return error;
}

// After a failure `params.done` doesn't run.
DiskLibError SetUp(DiskLibHandle* handle, uint32_t offset, uint32_t count,
                   DiskChainCombineParams params) {
    DISKLIB_TRY(GetCombineRange(handle, offset, count, &params.range));
    DISKLIB_TRY(DiskChainCheckCombine(*handle->chain, params.range));
    DISKLIB_TRY(DiskLib_IsCombinePossible(handle, offset, count, params.progress));

    const auto tracker = std::make_shared<std::unique_ptr<ChangeTracker>>();
    DISKLIB_TRY(DiskLib_BlockTrackStartCombine(handle, offset, count, tracker.get()));
    // A history that can't be handed over is begun anew at the next open; the data doesn't suffer.
    const auto endTracking = [handle, tracker](DiskLibError result) {
        static_cast<void>(
            DiskLib_BlockTrackEndCombine(handle, !DiskLib_Failed(result), std::move(*tracker)));
    };
    params.done = [endTracking, done = std::move(params.done)](DiskLibError result) {
        endTracking(result);
        done(result);
    };
    params.chunkSectors = std::max<uint64_t>(params.chunkSectors, 1);
    const DiskLibError error = DiskChainCombine(handle->chain.get(), std::move(params));
    if (DiskLib_Failed(error)) {
        endTracking(error);
    }
    return error;
}

DiskLibError DiskLibCombineInt(DiskLibHandle* handle, uint32_t offset, uint32_t count,
                               DiskLibProgressCallback progress) {
    DiskLibResultSlot slot;  // ASYNC when a chunk is due
    DISKLIB_TRY(
        SetUp(handle, offset, count,
              {
                  .chunkSectors = static_cast<uint64_t>(diskLibMiscOptions.copyChunkSectors),
                  .progress = progress,
                  .chunkReady = [&] { DiskLibAsyncDone(&slot, DISKLIB_ASYNC); },
                  .done = [&](DiskLibError result) { DiskLibAsyncDone(&slot, result); },
              }));
    DiskChain* chain = handle->chain.get();
    const DiskLibJobMode mode(chain);
    do {
        slot.done = false;
        static_cast<void>(DiskChainCombineNextChunk(chain, DiskChainIssue::Now));
    } while (DiskChainWait(chain, slot) == DISKLIB_ASYNC);
    return slot.result;
}

DiskLibError DiskLibSpaceNeededForCombineInt(DiskLibHandle* handle, uint32_t offset, uint32_t count,
                                             DiskLibEstimate estimate,
                                             DiskLibProgressCallback progress, uint64_t* bytes) {
    *bytes = 0;
    DiskLinkRange range;
    DISKLIB_TRY(DiskLibGetRange(handle, offset, count, &range));
    const auto sources = static_cast<uint32_t>(range.size() - 1);
    if (sources == 0 ||
        !DiskLib_CreateTypeHas(range.back()->Contents().createType, DISKLIB_HAS_ALLOCATION_MAP)) {
        return DISKLIB_SUCCESS;
    }
    if (estimate == DiskLibEstimate::Precise && !(handle->flags & OPEN_NOIO)) {
        DISKLIB_TRY(
            DiskLibCountAllocatedBytes(handle, offset, sources, offset + sources, progress, bytes));
        *bytes += diskLibMiscOptions.createSpaceSafetyMargin * DISKLIB_SECTOR_SIZE;
        return DISKLIB_SUCCESS;
    }
    DiskExtentSizeInfo source;
    DiskExtentSizeInfo destination;
    DISKLIB_TRY(DiskLibGetLinkSizes(range.first(sources), &source));
    DISKLIB_TRY(DiskLibGetLinkSizes(range.last(1), &destination));
    const uint64_t capacity = handle->chain->Capacity() * DISKLIB_SECTOR_SIZE;
    *bytes =
        std::min(source.allocatedBytes, capacity - std::min(capacity, destination.allocatedBytes));
    return DISKLIB_SUCCESS;
}

// Takes the parent's links, and leaves its handle empty.
DiskLibError DiskLibAttachInt(DiskLibHandle* parent, DiskLibHandle* child) {
    if (parent->chain->combine != nullptr || child->chain->combine != nullptr) {
        return DISKLIB_BUSY;
    }
    DiskChainPoll(parent->chain.get());
    DiskChainPoll(child->chain.get());
    DiskLibBlockTrackSuspend(parent);
    return DiskChainAttach(parent->chain.get(), child->chain.get());
}

DiskLibError AttachWithDigests(DiskLibHandle* parent, DiskLibHandle* child) {
    if ((parent->digest == nullptr) != (child->digest == nullptr)) {
        Log("DISKLIB-LIB_CHAINMODIFY   : %s: digest disks absent on one of the chain.\n",
            "DiskLib_Attach");
        return DISKLIB_INVAL;
    }
    // The data first: digests that are joined while their disks aren't would answer wrongly.
    DISKLIB_TRY(DiskLibAttachInt(parent, child));
    if (child->digest == nullptr) {
        return DISKLIB_SUCCESS;
    }
    if (DigestLib_AttachBegin(child->digest.get()) != DIGEST_SUCCESS ||
        DiskLib_Failed(
            DiskLibAttachInt(DiskLib_DigestGetDisk(parent), DiskLib_DigestGetDisk(child))) ||
        DigestLib_AttachEnd(child->digest.get()) != DIGEST_SUCCESS) {
        Log("DISKLIB-LIB_CHAINMODIFY   : %s: could not attach digest disks.\n", "DiskLib_Attach");
        child->digest.reset();
    }
    return DISKLIB_SUCCESS;
}

// The pages of a combine may reach the disk in any order. So the destination's header is gone
// before any hash of another link can lie behind it; the combine brings that of the topmost link.
DiskLibError ClearDigestHeader(DiskLibHandle* digest, DiskLink* destination) {
    IOVector vector;
    iovec entry;
    IOV_InitSingleEntry(&vector, &entry, 0, 1, DISKLIB_SECTOR_SIZE, DiskLibZeroBuffer(), false);
    DiskLibResultSlot slot;
    DiskLibIOCounter counter;
    DiskLibIOCounter_Init(&counter, vector.numBytes, DiskLibAsyncDone, &slot);
    DiskChainRWv(destination, vector, &counter, ROUTE_NEEDS_PARENT);
    DISKLIB_TRY(DiskChainWait(digest->chain.get(), slot));
    return DiskLinkSync(destination);
}

DiskLibError CombineDigest(DiskLibHandle* digest, uint32_t offset, uint32_t count,
                           DiskLibProgressCallback progress) {
    DiskLinkRange range;
    DISKLIB_TRY(GetCombineRange(digest, offset, count, &range));
    DISKLIB_TRY(DiskChainCheckCombine(*digest->chain, range));
    DISKLIB_TRY(ClearDigestHeader(digest, range.back().get()));
    return DiskLibCombineInt(digest, offset, count, progress);
}

}  // namespace

DiskLibError DiskLib_Combine(DiskLibHandle* handle, uint32_t offset, uint32_t count,
                             DiskLibProgressCallback progress) {
    DISKLIB_TRY(Reported(DiskLibCheckHandle(handle)));
    DiskLibDigestProgress halves(*handle, progress);
    if (DiskLibHandle* digest = DiskLib_DigestGetDisk(handle)) {
        DISKLIB_TRY(Reported(CombineDigest(digest, offset, count, halves.ForDigest())));
    }
    return Reported(DiskLibCombineInt(handle, offset, count, halves.ForDisk()));
}

DiskLibError DiskLibCombine(DiskLibHandle* handle, uint32_t offset, uint32_t count,
                            DiskLibProgressCallback progress,
                            const DiskLibCombineCallbacks& callbacks) {
    const auto done = [callbacks](DiskLibError result) {
        callbacks.done(callbacks.clientData, Reported(result));
    };
    if (DiskLib_DigestGetDisk(handle) != nullptr) {
        Log("DISKLIB-LIB_CHAINMODIFY   : %s: async mode is not supported with digest disks.\n",
            __func__);
        done(DISKLIB_NOTSUPPORTED);
        return DISKLIB_ASYNC;
    }
    const DiskLibError error =
        SetUp(handle, offset, count,
              {
                  .chunkSectors = diskLibMiscOptions.combineSize,
                  .progress = progress,
                  .chunkReady = [callbacks] { callbacks.chunkReady(callbacks.clientData); },
                  .done = done,
              });
    if (DiskLib_Failed(error)) {
        done(error);
        return DISKLIB_ASYNC;
    }
    return DiskChainCombineNextChunk(handle->chain.get(), DiskChainIssue::UnlessPolling);
}

DiskLibError DiskLib_CombineNextChunk(DiskLibHandle* handle) {
    DISKLIB_TRY(DiskLibCheckHandle(handle));
    return DiskChainCombineNextChunk(handle->chain.get(), DiskChainIssue::UnlessPolling);
}

DiskLibError DiskLib_CombineCancel(DiskLibHandle* handle) {
    DISKLIB_TRY(DiskLibCheckHandle(handle));
    return DiskChainCombineCancel(handle->chain.get());
}

DiskLibError DiskLib_SpaceNeededForCombine(DiskLibHandle* handle, uint32_t offset, uint32_t count,
                                           DiskLibEstimate estimate,
                                           DiskLibProgressCallback progress, uint64_t* bytes) {
    const DiskLibError error =
        DiskLibSpaceNeededForCombineInt(handle, offset, count, estimate, progress, bytes);
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-LIB_CHAINMODIFY   : %s: failed to get space for combine operation: %s (%d).\n",
            __func__, DiskLib_Err2String(error), error);
        return error;
    }
    uint64_t forDigest;
    if (DiskLibHandle* digest = DiskLib_DigestGetDisk(handle);
        digest != nullptr && !DiskLib_Failed(DiskLibSpaceNeededForCombineInt(
                                 digest, offset, count, estimate, {}, &forDigest))) {
        *bytes += forDigest;
    }
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLib_IsCombinePossible(DiskLibHandle* handle, uint32_t offset, uint32_t count,
                                       DiskLibProgressCallback progress) {
    DiskLinkRange range;
    DISKLIB_TRY(GetCombineRange(handle, offset, count, &range));
    const std::string& path = range.back()->Path();
    const int64_t freeSpace = ObjLib_GetFreeSpace(path);
    if (freeSpace < 0) {
        const DiskLibError error = DiskLib_MakeErrorFromFileIO(FIO_ERROR);
        Log("DISKLIB-LIB   : %s: Could not get free space on disk using %s.\n", __func__,
            path.c_str());
        return error;
    }
    const auto available = static_cast<uint64_t>(freeSpace);
    uint64_t needed;
    DISKLIB_TRY(DiskLib_SpaceNeededForCombine(handle, offset, count, DiskLibEstimate::Quick,
                                              progress, &needed));
    if (available < needed) {
        Log("DISKLIB-LIB   : %s: Free disk space is less than imprecise space neeeded for combine "
            "(0x%lx < 0x%lx, in sectors). Getting precise space needed for combine...\n",
            __func__, available / DISKLIB_SECTOR_SIZE, needed / DISKLIB_SECTOR_SIZE);
        DISKLIB_TRY(DiskLib_SpaceNeededForCombine(handle, offset, count, DiskLibEstimate::Precise,
                                                  progress, &needed));
    }
    if (available < needed) {
        Log("DISKLIB-LIB   : %s: Insufficient space for combine. Have %lu bytes, need %lu bytes.\n",
            __func__, available, needed);
        return DiskLib_MakeError(
            DISKLIB_NOSPACE,
            std::min((needed + kSpaceErrorUnit - 1) / kSpaceErrorUnit, kMaxErrorExtra));
    }
    Log("DISKLIB-LIB   : %s: Combine %u links at %u. Need %lu MB of free space (%lu MB "
        "available)\n",
        __func__, count, offset, needed >> kMegabyteShift, available >> kMegabyteShift);
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLib_FixDescriptorAfterCombine(DiskLibHandle* handle, uint32_t offset,
                                               uint32_t count) {
    DiskLinkRange range;
    DISKLIB_TRY(GetCombineRange(handle, offset, count, &range));
    const DiskLibError error = DiskChainFixDescriptorAfterCombine(range);
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-LIB   : %s: Failed to update descriptor after combine: %s (%d).\n", __func__,
            DiskLib_Err2String(error), error);
    }
    return error;
}

DiskLibError DiskLib_Attach(DiskLibHandle* parent, DiskLibHandle* child) {
    DISKLIB_TRY(DiskLibCheckHandle(parent));
    if (parent == child) {
        return DISKLIB_INVAL;
    }
    const std::unique_ptr<DiskLibHandle> usedUp(parent);
    const DiskLibError error = child == nullptr ? DISKLIB_INVAL : AttachWithDigests(parent, child);
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-LIB_CHAINMODIFY   : Failed to attach %p to %p: %s.\n", child, parent,
            child == nullptr ? "One of the handles passed in is invalid" : "Chain->attach failed");
    }
    return error;
}
