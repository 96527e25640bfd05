// Snapshots and clones that the storage takes by itself, and the objects of such storage.
//
// No extent format of this host can take them. These calls check what they are given and refuse, or
// succeed where there is nothing to do; none changes a disk's data. Disks that were made elsewhere
// keep their native parent's name in the database (jobs/reparent.h).
#pragma once

#include <string>

#include "lib/disklib/diskLib.h"

// NOTSUPPORTED, through the completion.
DiskLibError DiskLib_PrepareChildNativeSnap(DiskLibHandle* handle, DiskLibDoneFn done,
                                            void* clientData);
// NOTSUPPORTED when the child is one link of one extent, as is the parent's top link.
[[nodiscard]] DiskLibError DiskLib_RevertChild(DiskLibHandle* child, DiskLibHandle* parent);
// NOTSUPPORTED when the storage has a copy in preparation.
[[nodiscard]] DiskLibError DiskLib_FinalizeCopiedChild(DiskLibHandle* handle);

// Notices that no storage of this host takes. They succeed.
DiskLibError DiskLib_NotifySnapshotPrepare(DiskLibHandle* handle, DiskLibDoneFn done = nullptr,
                                           void* clientData = nullptr);
DiskLibError DiskLib_NotifySnapshotFailure(DiskLibHandle* handle);
DiskLibError DiskLib_NotifyCollapse(DiskLibHandle* handle);
DiskLibError DiskLib_SkelpHintBegin(const std::string& path);
DiskLibError DiskLib_SkelpHintComplete(const std::string& path);

// INVALIDDISK, INVALIDDISK and INVAL for a disk that opens.
[[nodiscard]] DiskLibError DiskLib_GetObjectIdByFilename(const std::string& path,
                                                         const KeySafeUserRing* ring,
                                                         std::string* id);
[[nodiscard]] DiskLibError DiskLib_ConsolidateKembDisks(const std::string& childPath,
                                                        const std::string& parentPath,
                                                        const KeySafeUserRing* ring);
[[nodiscard]] DiskLibError DiskLib_ReleaseManagedObject(const std::string& path);

// Replaces an estimate of the bytes that a disk holds beyond its native parent by their count.
[[nodiscard]] DiskLibError DiskLib_RefreshDeltaBytes(const std::string& path,
                                                     const KeySafeUserRing* ring,
                                                     DiskLibProgressCallback progress = {});

inline bool DiskLib_IsPMemObjectPath(const std::string&) { return false; }
inline bool DiskLib_DirSupportsKlfsSparse(const std::string&) { return false; }
