// Rewriting a disk in another format, or under other keys.
//
//     std::unique_ptr<DiskLibConversion> conversion;
//     DiskLibError error = DiskLib_Convert(path, ring, {.layout = ...}, progress, &conversion);
//     if (!DiskLib_Failed(error)) { error = DiskLib_ConvertCommit(std::move(conversion)); }
//
// Only the link that is named is rewritten. It keeps its content id, its parent and its children.
// The copy is built at PATH-converttmp, which needs the room. A commit renames the old disk to
// PATH-convertold, gives the copy its place, and deletes the old disk last. After a failure the
// disk is as it was. After a crash it is whole under PATH or PATH-convertold, from where
// DiskLib_ConvertRecover brings it back.
#pragma once

#include <memory>
#include <string>

#include "lib/disklib/create/diskCreate.h"

// A copy that waits for its commit.
struct DiskLibConversion;

// Deletes the copy. A unique_ptr calls it by itself.
void DiskLib_ConvertAbort(DiskLibConversion* conversion);

template <>
struct std::default_delete<DiskLibConversion> {
    void operator()(DiskLibConversion* conversion) const { DiskLib_ConvertAbort(conversion); }
};

// The path and the capacity of `param` don't count, nor do the names of custom extents. The disk
// must not be open for writing. NOTSUPPORTED for layouts on devices and cluster file systems.
[[nodiscard]] DiskLibError DiskLib_Convert(const std::string& path, const KeySafeUserRing* ring,
                                           DiskLibCreateParam param,
                                           DiskLibProgressCallback progress,
                                           std::unique_ptr<DiskLibConversion>* conversion);
// CID_MISMATCH when the disk has been written since it was copied.
[[nodiscard]] DiskLibError DiskLib_ConvertCommit(std::unique_ptr<DiskLibConversion> conversion);

// Puts the old disk back when a crash has stopped a commit before the copy had its place; otherwise
// it succeeds and leaves the disk alone. Conversions and migrations begin with it.
[[nodiscard]] DiskLibError DiskLib_ConvertRecover(const std::string& path,
                                                  const KeySafeUserRing* ring);

// A conversion that encrypts as `crypto` says, into the current format that is most like `layout`,
// or like the disk's own for null.
[[nodiscard]] DiskLibError DiskLib_ReencryptStart(const std::string& path,
                                                  const KeySafeUserRing* ring,
                                                  const DiskLibCreateCryptoParam& crypto,
                                                  const DiskLibLayout* layout,
                                                  DiskLibProgressCallback progress,
                                                  std::unique_ptr<DiskLibConversion>* conversion);

// Rewrites a disk of an old format in the current one; one of a current format is left as it is. A
// legacy plain disk keeps its data files, and only gets a new descriptor.
enum class DiskLibMigrateTo { SplitFiles, OneFile };  // for sparse disks
[[nodiscard]] DiskLibError DiskLib_Migrate(const std::string& path, const KeySafeUserRing* ring,
                                           DiskLibMigrateTo target = DiskLibMigrateTo::SplitFiles,
                                           DiskLibProgressCallback progress = {});
