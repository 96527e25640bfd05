// Making a new disk.
//
//     DiskLib_Create({.path = "disk.vuvu", .capacity = sectors,
//                     .layout = DiskLibMonolithicFlat{}});
//
// The disk is on stable storage when the call returns, and a failure leaves nothing behind. A file
// that is there already is never touched.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "lib/diskgeo/diskGeo.h"
#include "lib/disklib/dataKeys.h"
#include "lib/disklib/diskLib.h"
#include "lib/disklib/extentParams.h"

// ---- Layouts: one record for each create type that can be made. Sizes are in sectors. --------

inline constexpr uint64_t DISKLIB_DEFAULT_GRAIN = 128;

// One file that grows with its contents.
struct DiskLibMonolithicSparse {
    uint64_t grainSize = DISKLIB_DEFAULT_GRAIN;
    uint32_t compressAlgorithm = COMPRESSION_NONE;
};
// The same, compressed, for being written once from start to end.
struct DiskLibStreamOptimized {
    uint64_t grainSize = DISKLIB_DEFAULT_GRAIN;
};
// A descriptor and NAME-s001.EXT, NAME-s002.EXT, ...
struct DiskLibSplitSparse {
    uint64_t grainSize = DISKLIB_DEFAULT_GRAIN;
    uint32_t compressAlgorithm = COMPRESSION_NONE;
    bool singleExtent = false;
    uint64_t splitSize = 0;  // 0: DiskLib_GetMaxExtentSize
};
// A descriptor and the raw image NAME-flat.EXT.
struct DiskLibMonolithicFlat {
    DiskLibAllocType allocType = DISKLIB_ALLOC_UNSET;  // which stands for being filled with zeros
};
// A descriptor and NAME-f001.EXT, ...
struct DiskLibSplitFlat {
    bool preallocate = false;
    uint64_t splitSize = 0;
};
// NAME.EXT, NAME-02.EXT, ... without a descriptor. A base disk is cut to whole cylinders.
struct DiskLibLegacySparse {
    bool dynamicGrainTables = false;
};
// A descriptor for a disk of the host, which also gives the capacity.
struct DiskLibFullDevice {
    std::string devicePath;
};
// The same with only the selected partitions of the list (host/devicePartitions.h), and a private
// copy of the partition tables in NAME-pt.EXT.
struct DiskLibPartitionedDevice {
    std::shared_ptr<const DevCreatPartitionList> partitions;
    bool hideLeadingArea = false;  // else what lies before the first partition can be read
};
// The types of the cluster file system, of which this host can make only DISKLIB_TYPE_KLFS.
struct DiskLibKlfsLayout {
    DiskLibCreateType type = DISKLIB_TYPE_KLFS;
    DiskLibAllocType allocType = DISKLIB_ALLOC_UNSET;
    uint32_t cowGranularity = 0;
    std::string devicePath;
};
// Any extents, which also give the capacity. Without a path the descriptor lies inside the first.
struct DiskLibCustomLayout {
    std::vector<DiskLibExtentCreateParam> extents;
};

using DiskLibLayout =
    std::variant<DiskLibMonolithicSparse, DiskLibStreamOptimized, DiskLibSplitSparse,
                 DiskLibMonolithicFlat, DiskLibSplitFlat, DiskLibLegacySparse, DiskLibFullDevice,
                 DiskLibPartitionedDevice, DiskLibKlfsLayout, DiskLibCustomLayout>;

DiskLibCreateType DiskLib_LayoutCreateType(const DiskLibLayout& layout);
// With its defaults; empty for a type that can't be made.
std::optional<DiskLibLayout> DiskLib_LayoutOfCreateType(DiskLibCreateType type);

// ---- Creating --------------------------------------------------------------------------------

enum DiskLibCreateFlags : uint32_t {
    DISKLIB_CREATE_NATIVE = 0x2,         // a child is to be a snapshot that the storage takes
    DISKLIB_CREATE_DRY_RUN = 0x4,        // a clone is deleted again
    DISKLIB_CREATE_NO_DIGEST = 0x8,      // a child or clone doesn't get its source's digest
    DISKLIB_CREATE_LINKED_CLONE = 0x20,  // a child is a managed disk of its own
    DISKLIB_CREATE_NO_FILTERS = 0x100,   // a child doesn't get its parent's tracking and filters
};

struct DiskLibCreateParam {
    std::string path;       // of the descriptor, or of the only file
    uint64_t capacity = 0;  // sectors
    DiskLibLayout layout;
    DiskLibAdapterType adapterType = DISKLIB_ADAPTER_NONE;
    DiskGeometry geometry = {};  // all zeros: computed
    uint32_t logicalSectorSize = DISKLIB_SECTOR_SIZE;
    uint32_t physicalSectorSize = DISKLIB_SECTOR_SIZE;
    uint32_t flags = 0;                        // DiskLibCreateFlags
    uint32_t dbCopyFlags = 0;                  // DiskLibDBCopyFlags, for a clone
    std::optional<ObjLibExtParams> objParams;  // none: plain files
    DiskLibCreateCryptoParam crypto;
    std::string permissionHint;  // a file whose permissions the option createFileFunc may copy
};

[[nodiscard]] DiskLibError DiskLib_Create(const DiskLibCreateParam& param,
                                          DiskLibProgressCallback progress = {});

// ---- Kinds of storage ------------------------------------------------------------------------

bool DiskLib_IsCreateTypeSupported(DiskLibCreateType type, ObjLibType objType);
[[nodiscard]] DiskLibError DiskLib_GetDefaultObjType(const std::string& path,
                                                     DiskLibCreateType type, ObjLibType* objType);
// OBJTYPE_INVALID stands for the default of the path.
[[nodiscard]] DiskLibError DiskLib_CreateObjExtParams(const std::string& path,
                                                      DiskLibCreateType type, ObjLibType objType,
                                                      const std::optional<std::string>& policy,
                                                      ObjLibExtParams* params);

// Whether a storage policy asks for I/O filters, which this host can't apply.
bool DiskLibPolicyNamesFilters(std::string_view policy);
inline constexpr uint32_t FILTLIB_SYSTEM_ERROR = 28;
