// The device elements of the configuration tree, as its two directions see them.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>

#include "lib/vmdb/vmdb.h"

// The elements that one read publishes: "dev/#_scsiCtlr0/". All others are of devices that the
// configuration has no more.
using VmdbVmCfgSeenSet = std::set<std::string>;

struct VmdbVmCfgDevRecord {
    std::string path;              // of the element, with its final "/"
    int32_t index = -1;            // "ix" of the class; -1 when it has none
    int32_t controllerIndex = -1;  // "ctlrIx"
    bool present = false;
};

// By class, in the order of the tree.
using VmdbVmCfgDevIndex = std::multimap<std::string, VmdbVmCfgDevRecord, std::less<>>;

VmdbError VmdbVmCfgDevIndexBuild(VmdbCtx* context, VmdbVmCfgDevIndex* index);

// The first present device of the class with these numbers, else the last one that a client has
// marked as removed, else null. A number that isn't given fits all.
const VmdbVmCfgDevRecord* VmdbVmCfgDevIndexLookup(const VmdbVmCfgDevIndex& index,
                                                  std::string_view className,
                                                  std::optional<int32_t> controller,
                                                  std::optional<int32_t> number);
