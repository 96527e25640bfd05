// Questions about the links of a disk and their files. Offset 0 is the top link.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "lib/disklib/diskLib.h"

[[nodiscard]] DiskLibError DiskLib_GetDiskPathAtOffset(DiskLibHandle* handle, uint32_t offset,
                                                       std::string* path);
// The object under a link of one extent (else NOTSUPPORTED); borrowed while the disk is open.
[[nodiscard]] DiskLibError DiskLib_GetDiskFHIDAtOffset(DiskLibHandle* handle, uint32_t offset,
                                                       ObjLibHandle* object);

// Whether `count` links from `offset` on may be deleted by promoting their contents.
[[nodiscard]] DiskLibError DiskLib_IsPromoteAllowed(DiskLibHandle* handle, uint32_t offset,
                                                    uint32_t count, bool* allowed);

// The names of a link's extents, in order; empty for one without a name. With FilesOnly there are
// none for a link in an object store. The handle is one of a single link.
enum class DiskLibExtentNames { All, FilesOnly };
[[nodiscard]] DiskLibError DiskLib_EnumExtentsFromHandle(DiskLibHandle* handle,
                                                         DiskLibExtentNames which,
                                                         std::vector<std::string>* names);
[[nodiscard]] DiskLibError DiskLib_EnumExtents(const std::string& path, const KeySafeUserRing* ring,
                                               DiskLibExtentNames which,
                                               std::vector<std::string>* names);

// The name of the only extent of the only link.
[[nodiscard]] DiskLibError DiskLib_GetObjectId(DiskLibHandle* handle, std::string* id);
// Records another name for it in the descriptor, and with Follow tells its object store.
enum class DiskLibBackingObject { Leave, Follow };
[[nodiscard]] DiskLibError DiskLib_SetObjectId(DiskLibHandle* handle, const std::string& id,
                                               DiskLibBackingObject backing);

// No format of this host can tell: UNSUPPORTEDFEATURE.
[[nodiscard]] DiskLibError DiskLib_GetStorageBlockSizes(DiskLibHandle* handle,
                                                        ObjLibBlockSizes* sizes);
