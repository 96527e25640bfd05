// Virtual disks: chains of files that hold the contents of one disk.
//
// So far the library's start, its options, what tells whether a disk is encrypted, and what the
// upgrade of a machine asks of its disks.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

enum DiskLibWritePolicy : uint32_t {
    DISKLIB_WRITE_NO_DELAY = 0,
    DISKLIB_WRITE_DELAY_TO_FLUSH = 1,
    DISKLIB_WRITE_PERIODIC = 2,
};

enum DiskLibCreateFunction : uint32_t {
    DISKLIB_CREATE_LEGACY = 0,
    DISKLIB_CREATE_POSIX_UMASK = 1,
    DISKLIB_CREATE_POSIX_CLONE = 2,
};

// Sizes are in sectors unless named otherwise.
struct DiskLibMiscOptions {
    int64_t flatAllocWriteSize = 128;
    int64_t createSpaceSafetyMargin = 8192;
    int64_t defaultEmbeddedDescSize = 20;
    uint32_t defaultGTEsPerGT = 512;
    int32_t gtCacheSizeKB = 1024;
    std::string aioMgrName = "Simple";
    std::string tmpShrinkDefragExtension = "-dfgshkgrw-tmp";
    bool locking = true;
    bool redundantGrainMetadata = true;
    bool disableSparseChecker = false;
    bool ignorePermissions = false;
    int32_t traceLevel = 0;
    uint32_t gtWritePolicy = DISKLIB_WRITE_NO_DELAY;  // of grain tables, and of the redundant ones
    uint32_t rgtWritePolicy = DISKLIB_WRITE_NO_DELAY;
    uint32_t bigJobGTWritePolicy = DISKLIB_WRITE_DELAY_TO_FLUSH;
    uint32_t bigJobRGTWritePolicy = DISKLIB_WRITE_DELAY_TO_FLUSH;
    bool grainCoalescing = true;
    int32_t maxNumGrainsCoalesced = 10;
    uint32_t sparseRFPWriteSizeThreshold = 32;
    int32_t copyChunkSectors = 16384;
    uint32_t sparseSplitStress = 0;
    bool legacyCheckerTolerateHoles = true;
    uint32_t redoGrainSize = 128;
    bool sparseOpenForceCheck = false;
    bool sparseMaxFileSizeCheck = true;
    uint32_t combineSize = 1280;
    int64_t sparsePreallocSectors = 102400;
    std::string sparsePreallocMode = "auto";
    bool sparseDoSyncPrealloc = false;
    uint32_t createFileFunc = DISKLIB_CREATE_LEGACY;
    uint32_t openRetries = 5;
    // Told, in bytes, what the library allocates (above 0) and frees for its large tables.
    void (*memoryHook)(int64_t bytes) = nullptr;
};

inline const DiskLibMiscOptions defaultDiskLibMiscOptions;
// Changed at start-up only.
extern DiskLibMiscOptions diskLibMiscOptions;

// Counted: each start has its end. The first one sets the options to their defaults.
void DiskLib_Init();
void DiskLib_Exit();

struct DiskLibHandle;
struct KeySafeUserRing;

// The code stands in the low 8 bits, what the layer underneath says above.
using DiskLibError = uint32_t;
constexpr bool DiskLib_Failed(DiskLibError error) { return (error & 0xff) != 0; }
const char* DiskLib_Err2String(DiskLibError error);  // English

enum DiskLibOpenFlags : uint32_t {
    OPEN_NOIO = 0x1,    // for the disk's information only
    OPEN_PARENT = 0x2,  // with the disks that it builds on
    OPEN_RDONLY = 0x4,
};

// How a disk's contents are stored. Other numbers are other ways.
enum DiskLibCreateType : uint32_t {
    DISKLIB_TYPE_LEGACY_SPARSE = 4,
};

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
