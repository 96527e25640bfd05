// Sidecars: files beside a disk in which I/O filters keep their state, each under a key.
//
// A descriptor of this host can't list them, so a disk has none and gets none. All calls answer
// NOIO for a handle with OPEN_NOIO.
#pragma once

#include <string>

#include "lib/disklib/diskLib.h"

// RDONLY on a read-only disk, else INVAL. No file is made.
[[nodiscard]] DiskLibError DiskLib_SidecarCreate(DiskLibHandle* handle, const std::string& key);
[[nodiscard]] DiskLibError DiskLib_SidecarOpen(DiskLibHandle* handle,
                                               const std::string& key);  // FILENOTFOUND
// These two succeed; the second not on a read-only disk.
[[nodiscard]] DiskLibError DiskLib_SidecarOpenAll(DiskLibHandle* handle);
[[nodiscard]] DiskLibError DiskLib_SidecarDeleteAll(DiskLibHandle* handle);
