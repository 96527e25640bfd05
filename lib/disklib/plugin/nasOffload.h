// Work on whole files that a file server could do by itself, through its maker's plug-in. That
// takes a host which knows its mounts of such servers. This one has none, so all is left to the
// caller.
#pragma once

#include <cstdint>
#include <string>

#include "lib/disklib/ioCounter.h"

enum DiskLibNasCapabilities : uint32_t {
    DISKLIB_NAS_CLONE = 0x1,
    DISKLIB_NAS_RESERVE_SPACE = 0x2,
    DISKLIB_NAS_STATISTICS = 0x4,
};

enum DiskLibNasCloneFlags : uint32_t {
    DISKLIB_NAS_CLONE_LAZY = 0x1,
    DISKLIB_NAS_CLONE_DRY_RUN = 0x4,
};

// All three answer NOTSUPPORTED. The queries clear their answers; other bits of `capabilities`
// stay.
[[nodiscard]] DiskLibError DiskLibNas_Clone(const std::string& source,
                                            const std::string& destination, uint32_t flags,
                                            DiskLibProgress* progress);
[[nodiscard]] DiskLibError DiskLibNas_QueryPath(const std::string& path, uint32_t* capabilities);
[[nodiscard]] DiskLibError DiskLib_QueryNasPath(const std::string& path, bool* capable,
                                                bool* clones);
