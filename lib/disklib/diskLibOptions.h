// What all layers of the disk library share: its options, the sector, and the buffer of zeros.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

// Capacities, offsets and counts are in these sectors wherever a name doesn't say bytes.
inline constexpr uint32_t DISKLIB_SECTOR_SIZE = 512;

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

// Tells the memory hook, if there is one.
void DiskLibAccountMemory(int64_t bytes);

// Read-only, page-aligned zeros: the data of every write of zeros. Not const, since it goes into
// I/O vectors; the address tells an extent that an entry holds nothing else.
inline constexpr size_t DISKLIB_ZERO_BUFFER_SIZE = 2 << 20;
void* DiskLibZeroBuffer();
