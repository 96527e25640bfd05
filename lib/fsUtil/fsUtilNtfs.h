// Finds the parts of a disk that its NTFS volumes don't use, so that the storage behind them can be
// reported or given back.
//
// Only clusters that a volume's own bitmap calls free count as unused, and those of its page file.
// Everything else is in use: what lies outside the partitions, other file systems, and volumes with
// anything unexpected in them. Nothing is written. Everything blocks.
//
// For a program that shrinks the disks of Windows guests. This program doesn't link it.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "lib/misc/containers/bitVector.h"
#include "lib/partition/partition.h"

struct KeySafeUserRing;

// A bit for each chunk of the disk: set when the disk's files hold the chunk and no file system
// uses any of it. Null when the disk can't be read. `ring` may be null.
std::unique_ptr<BitVector> FsUtil_GetUnusedChunks(const std::string& diskPath,
                                                  const KeySafeUserRing* ring, uint32_t* chunkKB);

struct FsUtilPartition {
    uint64_t start = 0;  // sectors
    uint64_t size = 0;
    uint64_t clusterSectors = 0;
    uint64_t numClusters = 0;
    std::vector<uint8_t> bitmap;  // bit n: cluster n is in use. Empty: all of the partition is
};

enum class FsUtilPageFile { InUse, Free };
// The partitions of a disk with sectors of 512 bytes, by start.
std::vector<FsUtilPartition> FsUtil_ReadPartitions(const PartitionDisk& disk,
                                                   FsUtilPageFile pageFile);

// True when one of the partitions uses the sector, or none has it.
bool FsUtil_IsChildDiskSectorAllocated(const std::vector<FsUtilPartition>& partitions,
                                       uint64_t sector);
// The same for a range; null when it is too long for a bitmap.
std::unique_ptr<BitVector> FsUtil_GetSectorAllocationBitmap(
    const std::vector<FsUtilPartition>& partitions, uint64_t firstSector, uint64_t count);
// For debugging: a line for each bit, "a" where it is set and "-" where not.
void FsUtil_DumpBitmap(const BitVector* bitmap, const std::string& path);
