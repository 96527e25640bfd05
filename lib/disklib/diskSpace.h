// The space that disks take on the host, and how large they can be there.
#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "lib/disklib/diskLib.h"
#include "lib/disklib/extentParams.h"
#include "lib/disklib/spaceTally.h"

inline constexpr uint64_t DISKLIB_MAX_CAPACITY_BYTES = 62ull << 40;

enum class DiskLibDigestSpace { Counted, LeftOut };

// Of `count` links from `offset` on, where 0 is the top; a count of 0 reaches to the bottom.
[[nodiscard]] DiskLibError DiskLib_GetSpaceUsed(DiskLibHandle* handle, uint32_t offset,
                                                uint32_t count, DiskExtentSizeInfo* sizes);
[[nodiscard]] DiskLibError DiskLib_GetSpaceUsedByFS(
    DiskLibHandle* handle, uint32_t offset, uint32_t count, DiskLibSpaceUsedList* used,
    DiskLibDigestSpace digest = DiskLibDigestSpace::Counted);
// What is in them, without their tables, which are large for a large disk.
[[nodiscard]] DiskLibError DiskLib_GetDataBytes(DiskLibHandle* handle, uint32_t offset,
                                                uint32_t count, uint64_t* bytes);
// What the files of the link that was named take, without the disks that it builds on. INVAL when
// they lie on several file systems.
[[nodiscard]] DiskLibError DiskLib_BottomLinkSpaceUsed(
    DiskLibHandle* handle, uint64_t* bytes,
    DiskLibDigestSpace digest = DiskLibDigestSpace::Counted);

// The size of the files into which a disk at `path` is split. TOOBIGFORFS when they can't be there.
[[nodiscard]] DiskLibError DiskLib_GetMaxExtentSize(const std::string& path, uint64_t capacity,
                                                    uint64_t* sectors);
// The largest file in the directory, and the largest disk whose sparse form fits one, in bytes.
[[nodiscard]] DiskLibError DiskLib_GetMaxSizeInfo(const std::string& directory, uint64_t* fileSize,
                                                  uint64_t* diskCapacity);

// Whether the new extents fit, with the option createSpaceSafetyMargin to spare: NOSPACE or
// TOOBIGFORFS otherwise.
[[nodiscard]] DiskLibError DiskLibCheckFreeSpace(std::span<const DiskLibExtentCreateParam> extents);
// The same for so many sectors at a path.
[[nodiscard]] DiskLibError DiskLibCheckFreeSectors(const std::string& path, uint64_t sectors);
