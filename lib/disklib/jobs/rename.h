// Giving a link, with all its files, another name or directory. Its parent is found as before; its
// children must be told (reparent.h). Extents in other directories stay where they are.
//
// After a failure the disk has its old name. After a crash it is whole under the old name or the
// new one, or under both, which then share their data: the files get their new names before they
// lose the old ones. Only a file system without hard links can't promise that.
#pragma once

#include <string>

#include "lib/disklib/diskLib.h"

// X_FS when the new path is on another file system.
[[nodiscard]] DiskLibError DiskLib_Rename(const std::string& path, const std::string& newPath,
                                          const KeySafeUserRing* ring);
// Clones a base disk there instead, and then deletes it here. When only that fails the copy stays.
[[nodiscard]] DiskLibError DiskLib_RenameWithCopy(const std::string& path,
                                                  const std::string& newPath,
                                                  const KeySafeUserRing* ring,
                                                  DiskLibProgressCallback progress = {});
