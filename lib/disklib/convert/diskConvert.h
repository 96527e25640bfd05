// Rewriting a disk in another format.
#pragma once

#include <string>

#include "lib/disklib/diskLibError.h"

// Rewrites a disk of an old format in the current one; any other is left as it is. After a failure
// or a crash the old disk is there.
[[nodiscard]] DiskLibError DiskLib_Migrate(const std::string& path, const KeySafeUserRing* ring);
