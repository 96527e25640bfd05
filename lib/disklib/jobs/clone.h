// Copying what a disk shows, through all its links, into a new base disk.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "lib/disklib/create/diskCreate.h"

// The source is open for I/O with all its parents, and isn't written meanwhile. The clone has its
// capacity, content id, change history and database, the last as far as param.dbCopyFlags say; an
// adapter type that isn't valid stands for the source's. It is encrypted as `param` says, whatever
// the source is.
//
// The clone is on stable storage on success, and gone after a failure or a cancel. What a crash
// leaves of it names a parent that doesn't exist, so that it can't pass for a disk; only legacy
// disks have no place for that.
[[nodiscard]] DiskLibError DiskLib_Clone(DiskLibHandle* source, const DiskLibCreateParam& param,
                                         DiskLibProgressCallback progress = {});

// The parameters for a clone of the source's own type and adapter, or of another type.
[[nodiscard]] DiskLibError DiskLib_InitCloneCreateParam(DiskLibHandle* source,
                                                        const std::string& path,
                                                        std::optional<DiskLibCreateType> type,
                                                        DiskLibCreateParam* param);

// In bytes, for a clone of the source's type or of another.
[[nodiscard]] DiskLibError DiskLib_SpaceNeededForClone(DiskLibHandle* source,
                                                       std::optional<DiskLibCreateType> type,
                                                       uint64_t* bytes);

// ---- Inside the library ----------------------------------------------------------------------

enum class DiskLibCloneKind {
    Copy,
    // The same disk under another name: it keeps its keys, their users, and all of its database.
    Twin,
    // A twin that is to take the source's own name, and with it its tracking file and its digest.
    Replacement,
};
// A capacity of 0 is the source's.
[[nodiscard]] DiskLibError DiskLibCloneGrowInt(DiskLibHandle* source, DiskLibCreateParam param,
                                               DiskLibCloneKind kind,
                                               DiskLibProgressCallback progress);
