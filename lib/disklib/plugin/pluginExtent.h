// The one extent of a disk that a plug-in serves, and the part of the disk's database that the
// plug-in keeps. Inside the library only; the database calls need the chain's lock.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "lib/disklib/descriptor/descriptorText.h"
#include "lib/disklib/extent.h"

// Opens the disk at "NAME://REST" and makes up its descriptor. Of `params` the flags and the lock
// count.
[[nodiscard]] DiskLibError DescriptorOpenPlugin(const std::string& path,
                                                const DiskExtentOpenParams& params,
                                                DescriptorContents* contents,
                                                std::unique_ptr<DiskExtent>* extent);

// These take extents that DescriptorOpenPlugin has made. A missing entry is no failure.
[[nodiscard]] DiskLibError DiskLibPlugin_DBGet(DiskExtent* extent, const std::string& name,
                                               std::optional<std::string>* value);
[[nodiscard]] DiskLibError DiskLibPlugin_DBSet(DiskExtent* extent, const std::string& name,
                                               const std::string& value);
std::vector<std::string> DiskLibPlugin_DBListNames(DiskExtent* extent);
// Offers the database's adapter and geometries to the plug-in. Afterwards the database has what the
// plug-in has, also when that has refused.
[[nodiscard]] DiskLibError DiskLibPlugin_SetGeometry(DiskExtent* extent, DescriptorDB* db);
