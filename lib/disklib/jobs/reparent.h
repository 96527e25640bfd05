// Changing where a child looks for its parent. No data moves, and a parent that isn't the one that
// the child was made on is refused at the next open.
#pragma once

#include <span>
#include <string>

#include "lib/disklib/diskLib.h"
#include "lib/file/file.h"

// A native parent (storage/nativeLinks.h) is opened for its content id, and the child's estimate of
// its own bytes takes in the ancestors that are left out. INVAL for a disk without a parent.
enum class DiskLibLinkedClone { No, Mark };
[[nodiscard]] DiskLibError DiskLib_Reparent(
    const std::string& childPath, const std::string& parentPath, const KeySafeUserRing* ring,
    DiskLibLinkedClone linkedClone = DiskLibLinkedClone::No);
[[nodiscard]] DiskLibError DiskLib_ReparentNoDelta(const std::string& childPath,
                                                   const std::string& parentPath,
                                                   const KeySafeUserRing* ring);

enum class DiskLibDelta { Keep, Estimate };
[[nodiscard]] DiskLibError DiskLib_RemoveNativeParent(const std::string& path,
                                                      const KeySafeUserRing* ring,
                                                      DiskLibDelta delta);

// After directories have moved: exchanges the first prefix that fits in the disk's hints, and if
// asked in those of its ancestors. `failedPath`, which may be null, names the link that failed.
enum class DiskLibAncestors { Leave, Follow };
[[nodiscard]] DiskLibError DiskLib_PathPrefixChange(const std::string& path,
                                                    const KeySafeUserRing* ring,
                                                    std::span<const FilePathPrefix> prefixes,
                                                    DiskLibAncestors ancestors,
                                                    std::string* failedPath);
