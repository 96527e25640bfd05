// Deleting a disk.
#pragma once

#include <string>

#include "lib/disklib/diskLib.h"

// Deletes one link: its descriptor, the extents that belong to it, its tracking file and its
// digest. Nothing is touched when it is in use, or marked as not deletable (MARKEDASNODELETE).
// Extents in other directories stay.
// Whether it has children isn't known. The descriptor goes last, so that a deletion which fails
// halfway can be tried again. `flags` are ObjLibUnlinkFlags.
[[nodiscard]] DiskLibError DiskLib_Unlink(const std::string& path, const KeySafeUserRing* ring);
[[nodiscard]] DiskLibError DiskLib_UnlinkEx(const std::string& path, const KeySafeUserRing* ring,
                                            uint32_t flags);

// The same for a disk that is open, with its lock, whatever it is marked as.
[[nodiscard]] DiskLibError DiskLibUnlinkOpen(std::unique_ptr<DiskLibHandle> handle,
                                             const KeySafeUserRing* ring, uint32_t flags = 0);
