// Children: sparse links that take a disk's writes from now on, and leave the disk as it is.
#pragma once

#include <string>

#include "lib/disklib/create/diskCreate.h"

// The parameters of the child that suits the disk.
[[nodiscard]] DiskLibError DiskLib_InitChildCreateParam(DiskLibHandle* parent,
                                                        const std::string& path,
                                                        DiskLibCreateParam* param);

// Makes the child without opening it. It has the parent's capacity whatever `param` says; an
// encrypted one also carries the data keys of the parent's chain. The parent has no requests
// running, and is unchanged by a failure. Writing to it afterwards makes the child useless.
[[nodiscard]] DiskLibError DiskLib_CreateChild(DiskLibHandle* parent,
                                               const DiskLibCreateParam& param,
                                               DiskLibProgressCallback progress = {});

// The bytes that the host's file system must report as free for the same call: most are for tables.
[[nodiscard]] DiskLibError DiskLib_SpaceNeededForChild(DiskLibHandle* parent,
                                                       const DiskLibCreateParam& param,
                                                       uint64_t* bytes);
