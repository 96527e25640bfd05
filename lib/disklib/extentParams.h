// The records that pass between a link and its extents: what an extent is opened and created from,
// and what it tells about itself.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "lib/objlib/objLibParams.h"

struct CryptoDataKey;
class DiskChainLock;

// The format of an extent. The numbers are passed on to clients.
enum DescriptorExtentKind : uint32_t {
    EXTENT_SPARSE = 0,
    EXTENT_FLAT = 1,
    EXTENT_ZERO = 2,
    EXTENT_KLFS = 3,
    EXTENT_VPCSPARSE = 4,
    EXTENT_VHDX = 5,
    EXTENT_NBD = 6,
    EXTENT_VPCFLAT = 7,
    EXTENT_LEGACYKLFS = 8,
    EXTENT_KLFSSPARSE = 9,
    EXTENT_EMPTY = 10,
    EXTENT_KLFSRDM = 11,
    EXTENT_KLFSRAW = 12,
    EXTENT_KLFSFLATDELTA = 13,
    EXTENT_LEGACYKLFSSPARSE = 14,
    EXTENT_LEGACYKLFSRDM = 15,
    EXTENT_PARALLELSSPARSE = 16,
    EXTENT_THIRDPARTY = 17,
    EXTENT_PLUGIN = 18,
    EXTENT_SESPARSE = 19,
    EXTENT_ZELKSPARSE = 20,
    EXTENT_PLUGIN_ATTACHED = 24,  // in the head of an open plug-in extent
};

enum DescriptorAccess : uint32_t {
    ACCESS_RDONLY = 1,
    ACCESS_RW = 2,
    ACCESS_NOACCESS = 3,
};

struct DiskExtentOpenParams {
    uint32_t flags = 0;  // the link's DiskLibOpenFlags
    DescriptorAccess access = ACCESS_RW;
    uint64_t startSector = 0;  // in the link
    uint64_t numSectors = 0;   // 0 takes the size from the file
    DescriptorExtentKind kind = EXTENT_SPARSE;
    DiskChainLock* lock = nullptr;           // null for an extent that one thread has to itself
    std::shared_ptr<CryptoDataKey> dataKey;  // of an encrypted disk
};

// ---- Creation -----------------------------------------------------------------------------------

// How a flat extent gets its storage. 2 and 4 occur too, and have no names.
enum DiskLibAllocType : uint32_t {
    DISKLIB_ALLOC_UNSET = 0,
    DISKLIB_ALLOC_ON_DEMAND = 1,
    DISKLIB_ALLOC_PRE_ALLOCATE = 2,  // not zeroed
    DISKLIB_ALLOC_SCRUBBED_PRE_ALLOCATE = 3,
    DISKLIB_ALLOC_EAGER_SCRUBBED = 4,
    DISKLIB_ALLOC_ZERO_PRE_ALLOCATE = 5,
};

enum SparseLayout : uint32_t {
    SPARSE_LAYOUT_NEW = 1,
    SPARSE_LAYOUT_LEGACY = 2,
};

enum DiskLibCompression : uint32_t {
    COMPRESSION_NONE = 0,
    COMPRESSION_DEFLATE = 1,
};

// The sectors of each file of a split legacy disk, unless its header says otherwise.
inline constexpr uint32_t LEGACY_SPARSE_MEMBER_SECTORS = 0x3FF800;

// What the header of a new legacy sparse file says about the whole disk.
struct LegacySparseCreateValues {
    bool isRoot = true;
    std::string driveType;  // "ide" or "scsi"
    uint32_t diskNum = 0;
    uint32_t numDisks = 1;
    uint32_t totalCapacity = 0;
    uint32_t cylinders = 0;  // these three of a root
    uint32_t heads = 0;
    uint32_t sectors = 0;
    std::string parentFileName;  // these two of a child
    uint32_t parentGeneration = 0;
    uint32_t generation = 0;
    uint32_t virtualHWVersion = 0;  // 0 stands for 2
    uint32_t toolsVersion = 0;
    uint32_t singleCOWDiskSize = 0;  // 0 stands for LEGACY_SPARSE_MEMBER_SECTORS
};

// One extent of a new disk. Sizes are in sectors.
struct DiskLibExtentCreateParam {
    DescriptorExtentKind kind = EXTENT_SPARSE;
    DescriptorAccess access = ACCESS_RW;
    std::string path;         // empty when an object store is to choose the name
    std::string createdPath;  // filled in when the object got another name
    std::string basePath;     // the descriptor's directory
    std::string permissionHint;
    uint64_t length = 0;
    bool create = true;  // false: the file is there
    ObjLibExtParams objParams = {.objClass = OBJCLASS_VDISK};

    // Flat extents and those of cluster file systems.
    uint64_t fileOffset = 0;
    DiskLibAllocType allocType = DISKLIB_ALLOC_ON_DEMAND;
    bool sizeOnly = false;  // nothing is written into a thin extent; a new file gets its length
    uint32_t cowGranularity = 0;
    std::string devicePath;

    // Sparse extents.
    uint64_t grainSize = 128;
    uint64_t embeddedDescSize = 0;
    SparseLayout layout = SPARSE_LAYOUT_NEW;
    std::optional<LegacySparseCreateValues> legacy;  // with SPARSE_LAYOUT_LEGACY, and only then
    bool dynamicGrainTables = false;
    bool streamOptimized = false;
    uint32_t compressAlgorithm = COMPRESSION_NONE;
};

// ---- Information --------------------------------------------------------------------------------

struct DiskExtentInfo {
    std::string fileName;  // empty for a zero extent that names none
    uint64_t capacity = 0;
    DescriptorAccess access = ACCESS_RW;
    DescriptorExtentKind kind = EXTENT_SPARSE;
    ObjLibExtParams objParams;
    uint32_t grainSize = 0;   // 0 where the format has no unit of allocation
    ObjLibHandle object = 0;  // borrowed, while the extent is open; or none
    uint32_t contentID = 0;   // of formats that keep it in the extent
    uint32_t compressAlgorithm = COMPRESSION_NONE;
};

struct DiskExtentFileSpace {
    std::string fileName;
    uint64_t bytes = 0;
};

// A link adds the counters of its extents and ANDs their flags.
struct DiskExtentSizeInfo {
    uint64_t logicalBytes = 0;
    uint64_t allocatedBytes = 0;
    uint64_t uniqueBytes = 0;
    uint64_t sharedBytes = 0;
    uint32_t flags = 0;
};

// All zero: the extent can't give storage back.
struct DiskExtentUnmapInfo {
    uint64_t words[4] = {};
};

enum DescriptorLegacyAdapter : uint32_t {
    LEGACY_ADAPTER_IDE = 1,
    LEGACY_ADAPTER_BUSLOGIC = 2,
    LEGACY_ADAPTER_LSILOGIC = 3,
    LEGACY_ADAPTER_NONE = 5,
};

// What the header of an image says in place of a descriptor.
struct DescriptorLegacyInfo {
    uint32_t numMembers = 1;  // the files of the disk, and which of them this is
    uint32_t memberNumber = 0;
    uint64_t capacity = 0;  // of the whole disk
    uint64_t memberCapacity = 0;
    uint32_t contentID = 0;
    uint32_t toolsVersion = 0;
    uint32_t virtualHWVersion = 0;
    uint32_t adapter = LEGACY_ADAPTER_NONE;
    bool hasParent = false;
    std::string parentFileName;  // these two with a parent
    uint32_t parentContentID = 0;
    uint32_t cylinders = 0;  // these three without
    uint32_t heads = 0;
    uint32_t sectors = 0;
};

// ---- Checking -----------------------------------------------------------------------------------

// A check only ever raises these, so that one record can gather those of many extents.
struct DiskCheckSummary {
    bool needsRepair = false;
    bool unrepairable = false;
    bool mayLoseData = false;  // the repair could drop what the guest wrote
    uint64_t lostSectors = 0;  // the same for legacy extents, as an estimate

    bool RepairLosesData() const { return mayLoseData || lostSectors != 0; }
};

// What a check found, for the repair of the same file. Each format derives its own.
struct DiskExtentProblems {
    virtual ~DiskExtentProblems() = default;
};
