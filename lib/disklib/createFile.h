// New files of a disk, with the permissions that the option createFileFunc asks for.
#pragma once

#include <string>

#include "lib/disklib/diskLibError.h"
#include "lib/objlib/objLib.h"

// `permissionHint` names a file whose permissions may be copied, or is empty. Fills in the mode of
// `params` and creates the object.
[[nodiscard]] DiskLibError DiskLibCreateObjectWithPerms(ObjLibCreateParams* params,
                                                        const std::string& permissionHint);

// An empty file. `objParams` may be null. FILEEXISTS for one that is there, unless it may be
// replaced.
enum class DiskLibExisting { Refuse, Replace };
[[nodiscard]] DiskLibError DiskLibCreateFile(const std::string& path,
                                             const ObjLibExtParams* objParams,
                                             const std::string& permissionHint,
                                             DiskLibExisting existing);
