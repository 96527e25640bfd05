// Allocation maps of links.
#include "lib/disklib/upkeep/allocation.h"

#include <algorithm>
#include <bit>

#include "lib/disklib/create/diskCreate.h"
#include "lib/disklib/diskHandle.h"
#include "lib/log/log.h"

namespace {

// Finds out which chunks of a disk a range of links holds, by letting the extents mark their parts
// in one shared bitmap. The chunk size comes first, as a power of two that suits the finest grain
// in the range, and the bitmap functions rely on it. Counting bytes goes over the disk window by
// window, so its memory use doesn't grow with the capacity. Fragmentation needs no bitmap and adds
// up figures from the extents of the whole chain.
constexpr uint64_t kChunksPerWindow = 1 << 25;  // 4 MiB of bitmap

// Cuts the window to each extent and converts it to the extent's own sectors. For a window of 4096
// to 8192 and an extent of 4096 sectors from 6144 on, the extent is asked for 2048 sectors from
// its sector 0, and its bits begin 2048 sectors into the bitmap.
DiskLibError DiskLinkGetAllocatedSectorChunks(const DiskLink& link, uint64_t chunkSectors,
                                              uint64_t start, uint64_t end, BitVector* bitmap) {
    for (const std::unique_ptr<DiskExtent>& extent : link.extents) {
        const uint64_t first = std::max(start, extent->startSector);
        const uint64_t last = std::min(end, extent->startSector + extent->numSectors);
        // Extents outside the window are skipped; for them the unsigned last - first would be zero
        // or wrap around.
        if (first < last) {
            DISKLIB_TRY(DiskExtent_GetAllocatedSectorChunks(extent.get(), chunkSectors,
                                                            first - extent->startSector,
                                                            last - first, first - start, bitmap));
        }
    }
    return DISKLIB_SUCCESS;
}

}  // namespace

// On success the size is at least 1, so callers may divide by it; on failure it stays 0.
DiskLibError DiskLib_GetChunkSize(DiskLibHandle* handle, uint32_t offset, uint32_t count,
                                  uint64_t* chunkSectors) {
    *chunkSectors = 0;
    DiskLinkRange range;
    DISKLIB_TRY(DiskLibGetRange(handle, offset, count, &range));
    uint64_t smallest = UINT64_MAX;
    for (const std::unique_ptr<DiskLink>& link : range) {
        std::vector<DiskExtentInfo> extents;
        DISKLIB_TRY(DiskLinkGetExtentInfos(*link, &extents));
        for (const DiskExtentInfo& extent : extents) {
            if (extent.grainSize != 0 &&
                DiskLib_CreateTypeHas(link->Contents().createType, DISKLIB_HAS_ALLOCATION_MAP)) {
                // Rounds down to a power of two, which DiskLib_GetAllocatedSectorChunks insists
                // on: a grain of 192 gives 128.
                smallest = std::min<uint64_t>(smallest, std::bit_floor(extent.grainSize));
            }
        }
    }
    *chunkSectors = smallest == UINT64_MAX ? DISKLIB_DEFAULT_GRAIN : smallest;
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLib_GetAllocatedSectorChunks(DiskLibHandle* handle, uint32_t offset,
                                              uint32_t count, uint64_t chunkSectors,
                                              uint64_t startSector, uint64_t maxChunks,
                                              std::unique_ptr<BitVector>* result) {
    constexpr char kName[] = "DiskLibGetAllocatedSectorChunksInRangeInt";
    result->reset();
    DiskLinkRange range;
    DISKLIB_TRY(DiskLibGetRange(handle, offset, count, &range));
    // A size of 0 isn't a single bit either, so the first test also keeps the remainder from
    // dividing by zero.
    if (!std::has_single_bit(chunkSectors) || startSector % chunkSectors != 0) {
        Log("DISKLIB-LIB_MISC   : %s : invalid parameter, chunkSize=%lu, nbBits=%lu, offset=%lu\n",
            kName, chunkSectors, maxChunks, startSector);
        return DISKLIB_INVAL;
    }
    const uint64_t capacity = handle->chain->Capacity();
    // Past the end is no error: the caller gets success and a null bitmap, and has to check for
    // it.
    if (startSector >= capacity || maxChunks == 0) {
        return DISKLIB_SUCCESS;
    }
    // Rounds up without a sum that could overflow: 8195 sectors in chunks of 128 give 8194 / 128 +
    // 1 = 65. Capping here also keeps a maxChunks of UINT64_MAX out of the multiplication below.
    const uint64_t chunks = std::min(maxChunks, (capacity - startSector - 1) / chunkSectors + 1);
    // Kept in a local until every link has answered, so that a failure leaves the caller's result
    // null.
    std::unique_ptr<BitVector> bitmap = BitVector_Alloc(chunks);
    if (bitmap == nullptr) {
        Log("DISKLIB-LIB_MISC   : %s: BitVector_Alloc failed for %lu bits\n", kName, chunks);
        return DISKLIB_INVAL;
    }
    for (const std::unique_ptr<DiskLink>& link : range) {
        // The end may lie past the disk, as 65 * 128 = 8320 does for 8195 sectors; the cut to each
        // extent takes care of it.
        const DiskLibError error = DiskLinkGetAllocatedSectorChunks(
            *link, chunkSectors, startSector, startSector + chunks * chunkSectors, bitmap.get());
        if (DiskLib_Failed(error)) {
            Log("DISKLIB-LIB_MISC   : %s: failed to get allocated sector bitmap with '%s' (%d).\n",
                kName, DiskLib_Err2String(error), error);
            return error;
        }
    }
    *result = std::move(bitmap);
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLib_GetAllocatedChunksAll(DiskLibHandle* handle, uint32_t offset, uint32_t count,
                                           uint64_t* chunkSectors,
                                           std::unique_ptr<BitVector>* bitmap) {
    bitmap->reset();
    DISKLIB_TRY(DiskLib_GetChunkSize(handle, offset, count, chunkSectors));
    if (handle->chain->Capacity() / *chunkSectors > BitVector_MaxBits()) {
        Log("DISKLIB-LIB_MISC   : %s: the disk capacity [%lu] is too big. Can't return the bitmap "
            "for the full disk.\n",
            __func__, handle->chain->Capacity());
        return DISKLIB_INVAL;
    }
    // UINT64_MAX asks for everything, and is cut to the chunks the disk has.
    return DiskLib_GetAllocatedSectorChunks(handle, offset, count, *chunkSectors, 0, UINT64_MAX,
                                            bitmap);
}

// Whole chunks are counted, the last one too, so the result can exceed the capacity: 65 chunks of
// 128 sectors are 8320 sectors on a disk of 8195. It stays 0 on failure or when cancelled.
DiskLibError DiskLibCountAllocatedBytes(DiskLibHandle* handle, uint32_t offset, uint32_t count,
                                        std::optional<uint32_t> except,
                                        DiskLibProgressCallback progress, uint64_t* bytes) {
    *bytes = 0;
    uint64_t chunk;
    DISKLIB_TRY(DiskLib_GetChunkSize(handle, offset, count, &chunk));
    uint64_t chunks = 0;
    // With chunks of 128 sectors a window spans 2^32 sectors, or 2 TiB. Each start is a multiple
    // of the chunk and below the capacity, so the bitmaps are never null here.
    for (uint64_t start = 0; start < handle->chain->Capacity(); start += chunk * kChunksPerWindow) {
        std::unique_ptr<BitVector> held;
        std::unique_ptr<BitVector> excepted;
        DISKLIB_TRY(DiskLib_GetAllocatedSectorChunks(handle, offset, count, chunk, start,
                                                     kChunksPerWindow, &held));
        if (except) {
            // Uses the chunk size of the range rather than the link's own, so that the bits of
            // both bitmaps stand for the same sectors.
            DISKLIB_TRY(DiskLib_GetAllocatedSectorChunks(handle, *except, 1, chunk, start,
                                                         kChunksPerWindow, &excepted));
        }
        chunks += except ? BitVector_OrCountNew(held.get(), excepted.get())
                         : BitVector_CountSetBits(held.get());
        // The figures are fixed and say nothing about how far the count has come; only the answer
        // matters.
        if (progress.function != nullptr && !progress.function(progress.clientData, 0, 100)) {
            return DISKLIB_CANCELLED;
        }
    }
    *bytes = chunks * chunk * DISKLIB_SECTOR_SIZE;
    return DISKLIB_SUCCESS;
}

// Adds up the counts before dividing, so large extents weigh more: 10 of 100 and 0 of 300 give
// 1000 / 400 = 2, rounded down. A chain with nothing allocated gives 0.
DiskLibError DiskLib_GetFragmentation(DiskLibHandle* handle, uint32_t* percent) {
    *percent = 0;
    DISKLIB_TRY(DiskLibCheckHandle(handle));
    uint64_t allFragmented = 0;
    uint64_t allAllocated = 0;
    for (const std::unique_ptr<DiskLink>& link : handle->chain->links) {
        for (const std::unique_ptr<DiskExtent>& extent : link->extents) {
            uint32_t fragmented;
            uint32_t allocated;
            DISKLIB_TRY(DiskExtent_GetFragmentation(extent.get(), &fragmented, &allocated));
            allFragmented += fragmented;
            allAllocated += allocated;
        }
    }
    *percent = allAllocated == 0 ? 0 : static_cast<uint32_t>(allFragmented * 100 / allAllocated);
    return DISKLIB_SUCCESS;
}
