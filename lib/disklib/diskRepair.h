// Opening a disk whose links may need a repair. Inside the library only.
#pragma once

#include <memory>
#include <string>

#include "lib/disklib/diskLib.h"

// As DiskLibOpenInt. Each link is repaired once at most; with OPEN_FORCE_REPAIR also where that may
// lose data.
[[nodiscard]] DiskLibError DiskLibOpenWithRepair(const std::string& path, uint32_t flags,
                                                 const KeySafeUserRing* ring,
                                                 std::unique_ptr<DiskLibHandle>* handle);
