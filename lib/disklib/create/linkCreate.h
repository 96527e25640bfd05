// From the parameters of a new disk to its files. Inside the library only.
//
// The descriptor is written once, complete, and after the extents: until then the files are no
// disk, and afterwards they are the whole one.
#pragma once

#include <string>
#include <vector>

#include "lib/disklib/create/diskCreate.h"
#include "lib/disklib/descriptor/descriptorText.h"

struct DiskLinkPlan {
    // With a full path, and with its object parameters. Laying out may change the capacity and the
    // geometry.
    DiskLibCreateParam param;
    DescriptorContents contents;  // all but the extents and the keys
    bool sizeOnly = false;        // the caller writes every sector itself

    // What laying out gives.
    std::vector<DiskLibExtentCreateParam> extents;
    bool ownDescriptorFile = true;
    DiskGeometry biosGeometry = {};
    std::string partitionTables;  // the contents of a partitioned device's own file
};

// Checks the parameters, fills in what they leave open, and starts a plan with them.
[[nodiscard]] DiskLibError DiskLibStartPlan(const DiskLibCreateParam& param, DiskLinkPlan* plan);
[[nodiscard]] DiskLibError DiskLibLayOut(DiskLinkPlan* plan);

// An extent with what all extents of the plan share.
DiskLibExtentCreateParam DiskLibPlanExtent(const DiskLinkPlan& plan, DescriptorExtentKind kind,
                                           const std::string& path, uint64_t length);

// The tag in the name of the only extent of a type; null when it has none.
const char* DiskLibExtentTag(DiskLibCreateType type);

[[nodiscard]] DiskLibError DiskLibCreateLinks(DiskLinkPlan* plan, DiskLibProgressCallback progress);

// Makes the extents, which begin at `startSector` of their link. After a failure none of the new
// files is left.
[[nodiscard]] DiskLibError DiskLinkCreateExtents(std::vector<DiskLibExtentCreateParam>* extents,
                                                 const std::shared_ptr<CryptoDataKey>& dataKey,
                                                 uint64_t startSector, DiskLibProgress* progress);
void DiskLinkRemoveCreated(std::span<const DiskLibExtentCreateParam> extents);

// A base disk from a plan that has been started.
[[nodiscard]] DiskLibError DiskLibPostCreate(DiskLinkPlan* plan, DiskLibProgressCallback progress);
