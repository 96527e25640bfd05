// How a virtual disk is opened.
#pragma once

#include <cstdint>

// Without OPEN_RDONLY a disk is writable. OPEN_LOCK is required unless OPEN_NOIO is given.
enum DiskLibOpenFlags : uint32_t {
    OPEN_NOIO = 0x1,    // for the disk's information only
    OPEN_PARENT = 0x2,  // with the disks that it builds on
    OPEN_RDONLY = 0x4,
    OPEN_LOCK = 0x8,
    OPEN_BUFFERED = 0x10,           // obsolete; dropped with a warning
    OPEN_OBJLIB_FLAG4 = 0x20,       // each write returns when its data is on the host's disk
    OPEN_NO_RDONLY_PARENTS = 0x40,  // shared mode: parents get the caller's flags
    OPEN_HOSTED_IO = 0x100,
    OPEN_NO_CID_UPDATE = 0x200,    // writes don't renew the content ids
    OPEN_SKIP_SIZE_CHECK = 0x400,  // with OPEN_NOIO: extents may be short or missing
    OPEN_REPAIR = 0x800,
    OPEN_FORCE_REPAIR = 0x1000,  // also where the repair may lose data
    OPEN_FIRST_PARENT_RW = 0x2000,
    OPEN_NO_RETRY = 0x4000,          // a locked file fails at once
    OPEN_DIRECT = 0x8000,            // past the host's cache
    OPEN_SKIP_PARTITIONS = 0x10000,  // the information lists no partitions of a host disk
    OPEN_WRONLY = 0x20000,           // obsolete; dropped with a warning
    OPEN_NOFILTERS = 0x80000,       // filters and change tracking wait for DiskLib_ForceLoadFilters
    OPEN_METADATA_ONLY = 0x100000,  // implies OPEN_NOIO and OPEN_SKIP_PARTITIONS
    OPEN_SESSION_LOCK = 0x400000,   // implies OPEN_LOCK

    // The library's own, refused from callers.
    OPEN_CHECK_DESCRIPTOR = 0x1000000,  // only find out what kind of file it is
    OPEN_INTERNAL_FLAGS = 0xff000000,
};

// The object library's open flags for a file of a disk. Read access is the caller's to add.
uint32_t DiskLib_ObjOpenFlags(uint32_t openFlags);
// How often an open tries again while the file is locked.
uint32_t DiskLib_OpenRetries(uint32_t openFlags);
