// Virtual disks: chains of files that hold the contents of one disk.
//
// So far the library's start, its options, what tells whether a disk is encrypted, and what the
// upgrade of a machine asks of its disks.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "lib/disklib/createType.h"
#include "lib/disklib/diskLibError.h"
#include "lib/disklib/diskLibOptions.h"
#include "lib/disklib/openFlags.h"

// Counted: each start has its end. The first one sets the options to their defaults.
void DiskLib_Init();
void DiskLib_Exit();

struct DiskLibHandle;
struct KeySafeUserRing;

struct DiskLibInfo {
    bool dataEncrypted = false;
    bool descriptorEncrypted = false;
    uint32_t createType = 0;  // DiskLibCreateType
};
// The ring, which may be null, opens encrypted disks. Flags are DiskLibOpenFlags.
[[nodiscard]] DiskLibError DiskLib_Open(const std::string& path, uint32_t flags,
                                        const KeySafeUserRing* ring, DiskLibHandle** handle);
[[nodiscard]] DiskLibError DiskLib_OpenWithInfo(const std::string& path, uint32_t flags,
                                                const KeySafeUserRing* ring, DiskLibHandle** handle,
                                                DiskLibInfo* info);
DiskLibError DiskLib_Close(DiskLibHandle* handle);

// Entries of the disk's database. A missing one is no failure.
[[nodiscard]] DiskLibError DiskLib_DBGetStrict(DiskLibHandle* handle, const std::string& name,
                                               std::optional<std::string>* value);
[[nodiscard]] DiskLibError DiskLib_DBSet(DiskLibHandle* handle, const std::string& name,
                                         const std::string& value);

// What the disk's own files take on the host, without the disks that it builds on.
[[nodiscard]] DiskLibError DiskLib_BottomLinkSpaceUsed(DiskLibHandle* handle, uint64_t* bytes);

// Rewrites a disk of an old format in the current one; any other is left as it is. After a failure
// or a crash the old disk is there.
[[nodiscard]] DiskLibError DiskLib_Migrate(const std::string& path, const KeySafeUserRing* ring);
