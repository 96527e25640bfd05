// Giving a base disk a larger capacity. Children of it become useless.
//
// The disk has its old capacity or its new one after a failure, a cancel or a crash, and its data
// in any case. A sparse disk in one file is rebuilt beside itself, and needs that room.
#pragma once

#include <cstdint>
#include <string>

#include "lib/disklib/diskLib.h"

enum class DiskLibGrowGeometry {
    MoreCylinders,  // heads and sectors stay, if the disk has them
    Recompute,
};

// The capacity is in sectors; that of a sparse disk is rounded up to whole grains.
[[nodiscard]] DiskLibError DiskLib_Grow(
    const std::string& path, const KeySafeUserRing* ring, uint64_t capacity,
    DiskLibGrowGeometry geometry = DiskLibGrowGeometry::MoreCylinders,
    DiskLibProgressCallback progress = {});
// For a disk that is open for writing and takes no requests meanwhile. The handle stays valid.
[[nodiscard]] DiskLibError DiskLib_GrowWithHandle(
    DiskLibHandle* handle, const KeySafeUserRing* ring, uint64_t capacity,
    DiskLibGrowGeometry geometry = DiskLibGrowGeometry::MoreCylinders,
    DiskLibProgressCallback progress = {});

// Moves the backup of the disk's GUID partition table, if it has one, to its new end.
[[nodiscard]] DiskLibError DiskLib_UpdateGptHeader(DiskLibHandle* handle, bool* changed);
