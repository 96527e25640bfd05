// Space accounting.
#include "lib/disklib/diskSpace.h"

#include <algorithm>

#include "lib/disklib/changes/diskDigest.h"
#include "lib/disklib/diskHandle.h"
#include "lib/disklib/diskPath.h"
#include "lib/disklib/host/hostDisk.h"
#include "lib/file/file.h"
#include "lib/log/log.h"

namespace {

// A split disk has 32 files at most, unless that makes them larger than a sparse file can be.
constexpr uint64_t kMinSplitSectors = 0x7F0000;
constexpr uint64_t kMaxSplitSectors = 0xFE000000;
constexpr uint64_t kSplitFiles = 32;
constexpr uint64_t kSplitAlignment = 0x10000;

DiskLibError AddSizes(const DiskLink& link, DiskExtentSizeInfo* total) {
    const DiskChainLockScope scope(link.lock);
    uint64_t allocated = 0;
    uint64_t unique = link.DB().GetNumber(DDB_NATIVE_DELTA_BYTES);
    for (const std::unique_ptr<DiskExtent>& extent : link.extents) {
        DiskExtentSizeInfo sizes;
        DISKLIB_TRY(DiskExtent_GetSizeInfo(extent.get(), &sizes));
        allocated += sizes.allocatedBytes;
        unique += sizes.uniqueBytes;
        total->logicalBytes += sizes.logicalBytes;
        total->sharedBytes += sizes.sharedBytes;
        total->flags &= sizes.flags;
    }
    total->allocatedBytes += allocated;
    total->uniqueBytes += std::min(allocated, unique);
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLinkGetSpaceUsedInfo(const DiskLink& link, DiskLibSpaceUsedList* used) {
    const DiskLibCreateType type = link.Contents().createType;
    for (const std::unique_ptr<DiskExtent>& extent : link.extents) {
        DiskExtentFileSpace space;
        DISKLIB_TRY(DiskExtent_GetSpaceUsedInfo(extent.get(), &space));
        if (space.bytes == 0 ||
            (type == DISKLIB_TYPE_PARTITIONED_DEVICE && !HostDisk_IsBlockDevice(space.fileName))) {
            continue;
        }
        const std::optional<std::string> name = DiskLib_CreateTypeIsDeviceBacked(type)
                                                    ? space.fileName
                                                    : File_GetBlockDevice(space.fileName);
        if (!name) {
            Log("DISKLIB-LINK  :%s: Failed to get the file system unique id for file %s, using id "
                "as \"remote\"\n",
                __func__, space.fileName.c_str());
        }
        DiskLibAddSpaceUsed(used, name.value_or("remote"), space.bytes);
    }
    return DISKLIB_SUCCESS;
}

// Those that go with the disk's links of the range.
DiskLinkRange DigestLinks(const DiskLibHandle& handle, uint32_t offset, size_t count) {
    const DiskLibHandle* digest = DiskLib_DigestGetDisk(&handle);
    return digest == nullptr ? DiskLinkRange{}
                             : DiskChainRange(*digest->chain, offset, static_cast<uint32_t>(count));
}

}  // namespace

DiskLibError DiskLibGetLinkSizes(DiskLinkRange links, DiskExtentSizeInfo* sizes) {
    *sizes = {.flags = UINT32_MAX};
    for (const std::unique_ptr<DiskLink>& link : links) {
        DISKLIB_TRY(AddSizes(*link, sizes));
    }
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLib_GetSpaceUsed(DiskLibHandle* handle, uint32_t offset, uint32_t count,
                                  DiskExtentSizeInfo* sizes) {
    *sizes = {};
    DiskLinkRange range;
    DISKLIB_TRY(DiskLibGetRange(handle, offset, count, &range));
    DISKLIB_TRY(DiskLibGetLinkSizes(range, sizes));
    for (const std::unique_ptr<DiskLink>& link : DigestLinks(*handle, offset, range.size())) {
        DISKLIB_TRY(AddSizes(*link, sizes));
    }
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLib_GetSpaceUsedByFS(DiskLibHandle* handle, uint32_t offset, uint32_t count,
                                      DiskLibSpaceUsedList* used, DiskLibDigestSpace digest) {
    used->clear();
    DiskLinkRange range;
    DISKLIB_TRY(DiskLibGetRange(handle, offset, count, &range));
    DiskLibSpaceUsedList total;
    for (const std::unique_ptr<DiskLink>& link : range) {
        DISKLIB_TRY(DiskLinkGetSpaceUsedInfo(*link, &total));
    }
    if (digest == DiskLibDigestSpace::Counted) {
        for (const std::unique_ptr<DiskLink>& link : DigestLinks(*handle, offset, range.size())) {
            DISKLIB_TRY(DiskLinkGetSpaceUsedInfo(*link, &total));
        }
    }
    *used = std::move(total);
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLib_GetDataBytes(DiskLibHandle* handle, uint32_t offset, uint32_t count,
                                  uint64_t* bytes) {
    *bytes = 0;
    DiskLinkRange range;
    DISKLIB_TRY(DiskLibGetRange(handle, offset, count, &range));
    for (const std::unique_ptr<DiskLink>& link : range) {
        const DiskChainLockScope scope(link->lock);
        for (const std::unique_ptr<DiskExtent>& extent : link->extents) {
            *bytes +=
                DiskExtent_GetAllocatedSectors(extent.get()).value_or(0) * DISKLIB_SECTOR_SIZE;
        }
    }
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLib_BottomLinkSpaceUsed(DiskLibHandle* handle, uint64_t* bytes,
                                         DiskLibDigestSpace digest) {
    DiskLibSpaceUsedList used;
    DiskLibError error = DiskLib_GetSpaceUsedByFS(handle, 0, 1, &used, digest);
    if (used.size() > 1) {
        error = DISKLIB_INVAL;
    }
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-LIB_SIZE   : %s: Failed to get the space used: %s (%d).\n", __func__,
            DiskLib_Err2String(error), error);
    }
    *bytes = used.size() == 1 ? used.front().bytes : 0;
    return error;
}

DiskLibError DiskLib_GetMaxExtentSize(const std::string& path, uint64_t capacity,
                                      uint64_t* sectors) {
    constexpr uint64_t kUnit = kSplitFiles * kSplitAlignment;
    const uint64_t size =
        capacity >= kMaxSplitSectors
            ? kMaxSplitSectors
            : std::max((capacity + kUnit - 1) / kUnit * kSplitAlignment, kMinSplitSectors);
    const bool fits = DiskLibFSSupportsSize(DiskLibPathDirectory(path), size * DISKLIB_SECTOR_SIZE);
    *sectors = fits ? size : 0;
    return fits ? DISKLIB_SUCCESS : DISKLIB_TOOBIGFORFS;
}

DiskLibError DiskLib_GetMaxSizeInfo(const std::string& directory, uint64_t* fileSize,
                                    uint64_t* diskCapacity) {
    return DiskLib_MakeErrorFromObjLib(ObjLib_GetMaxSizeInfo(directory, fileSize, diskCapacity));
}

DiskLibError DiskLibCheckFreeSectors(const std::string& path, uint64_t sectors) {
    const int64_t free = File_GetFreeSpace(path, FileMissing::UseParent);
    if (free < 0) {
        Log("DISKLIB-LIB_SIZE   : %s: free space check failed on %s.\n", "DiskLibCheckFreeSpace",
            path.c_str());
        return DISKLIB_INVAL;
    }
    return static_cast<uint64_t>(free) / DISKLIB_SECTOR_SIZE <
                   diskLibMiscOptions.createSpaceSafetyMargin + sectors
               ? DISKLIB_NOSPACE
               : DISKLIB_SUCCESS;
}

DiskLibError DiskLibCheckFreeSpace(std::span<const DiskLibExtentCreateParam> extents) {
    DiskLibSpaceNeededList needed;
    for (const DiskLibExtentCreateParam& extent : extents) {
        if (extent.objParams.type == OBJTYPE_FILE &&
            !DiskExtent_SpaceNeededForCreate(extent, &needed)) {
            FileData directory;
            const int missing = File_GetData(DiskLibPathDirectory(extent.path), &directory);
            return missing != 0 ? DiskLib_MakeErrorFromErrno(missing) : DISKLIB_TOOBIGFORFS;
        }
    }
    for (const DiskLibSpaceNeeded& fileSystem : needed) {
        DISKLIB_TRY(DiskLibCheckFreeSectors(fileSystem.path, fileSystem.sectors));
    }
    return DISKLIB_SUCCESS;
}
