// The file of a change tracker. Integers are little-endian.
//
//     offset  length
//     0       4       0xF61972A2
//     4       4       version: 1
//     12      4       the header's size: 512
//     16      8       the disk's capacity, in sectors
//     24      4       epoch counter
//     28      4       the counter at the last flush that found a change
//     32      4       ChangeTrackerFileFlags
//     36      4       block size, in sectors
//     40      4       number of blocks
//     44      16      change UUID
//     60      452     kept as found
//     512     4 each  for each block, the counter at the flush that last found it changed; or 0
#pragma once

#include <array>
#include <span>
#include <string>

#include "lib/disklib/tracking/changeTracker.h"
#include "lib/file/fileIO.h"
#include "lib/uuid/uuid.h"

enum ChangeTrackerFileFlags : uint32_t {
    CTK_CLEAN = 0x1,  // the last writer has flushed everything and closed the file
    CTK_INVALID = 0x2,
    CTK_EPOCH_ZERO_KNOWN = 0x4,  // a query from epoch 0 has an answer
};

inline constexpr size_t CTK_HEADER_BYTES = 512;

struct ChangeTrackerHeader {
    uint64_t capacity = 0;
    uint32_t epochCounter = 0;
    uint32_t lastChangeEpoch = 0;
    uint32_t flags = 0;
    uint32_t blockSize = 0;
    uint32_t blockCount = 0;
    UUID uuid = {};
    std::array<uint8_t, CTK_HEADER_BYTES> stored = {};  // as it was read
};

// Whether blocks of that size are so small that a disk of that capacity has too many.
bool ChangeTrackerFile_HasTooManyBlocks(uint64_t capacity, uint64_t blockSize);

// NEEDREINIT for a header whose sizes don't fit each other or the file.
ChangeTrackerError ChangeTrackerFile_ReadHeader(const FileIODescriptor& file,
                                                ChangeTrackerHeader* header);
// Syncs before, so that the header never counts stamps that may be lost, and after.
ChangeTrackerError ChangeTrackerWriteHeader(const FileIODescriptor& file,
                                            const ChangeTrackerHeader& header);

ChangeTrackerError ChangeTrackerFile_ReadStamps(const FileIODescriptor& file, uint64_t firstBlock,
                                                std::span<uint32_t> stamps);
ChangeTrackerError ChangeTrackerFile_WriteStamps(const FileIODescriptor& file, uint64_t firstBlock,
                                                 std::span<const uint32_t> stamps);
[[nodiscard]] bool ChangeTrackerFile_SetBlockCount(const FileIODescriptor& file, uint32_t count);

// An empty file in place of any other, open for reading and writing. `caller` is for the log.
ChangeTrackerError ChangeTrackerFile_Create(const char* caller, const std::string& path,
                                            const std::string& permissionHint,
                                            FileIODescriptor* file);
// A new file with all the bytes of another. After a failure there is none.
ChangeTrackerError ChangeTrackerFile_Copy(const char* caller, const FileIODescriptor& source,
                                          const std::string& path,
                                          const std::string& permissionHint,
                                          FileIODescriptor* copy);
