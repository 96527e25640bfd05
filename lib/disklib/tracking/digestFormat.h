// The layout of a digest disk.
//
//     sectors 0 to 7    the header
//     journal bitmap    a bit for each region whose hashes another program has made stale
//     hash bitmap       a bit for each block whose entry is right
//     hash array        the entries, block 0 first, without gaps; it begins at a multiple of 64 KiB
//
// Numbers are little-endian, and bit n of a bitmap is bit n % 8 of its byte n / 8.
#pragma once

#include <cstddef>
#include <cstdint>

#include "lib/disklib/tracking/digestFile.h"

inline constexpr uint32_t DIGEST_MAGIC = 0xDCC0DEDC;
inline constexpr uint64_t DIGEST_HEADER_SECTORS = 8;

// Offsets and lengths are in sectors.
struct [[gnu::packed]] DigestHeader {
    uint32_t magic;
    uint32_t blockSize;  // bytes
    uint32_t numBlocks;
    uint32_t coveredSectors;
    uint32_t contentId;
    uint8_t algorithm;
    uint8_t formatFlag;
    uint8_t entrySize;
    uint8_t valid;  // 0 while hashes are being written; the hash bitmap holds all the same
    uint8_t sectorCopied;
    uint8_t dualHash;
    uint8_t reserved1[2];
    uint32_t numRegions;
    uint32_t journalCoverage;  // bytes
    uint64_t baseSector;       // the first that is covered; only 0 is understood here
    uint64_t journalOffset;
    uint64_t hashBitmapOffset;
    uint64_t hashArrayOffset;
    uint64_t hashBitmapLength;
    uint64_t journalLength;
    uint32_t hashBitmapBytes;
    uint32_t journalBytes;
    uint64_t hashChunk;  // how much of the hash array is written at a time
    uint64_t hashSectorsPerRegion;
    uint8_t firstSector[DISKLIB_SECTOR_SIZE];  // of the data disk
    uint8_t reserved2[17];
    uint8_t storedOption;
    uint8_t reserved3[3458];
};
static_assert(sizeof(DigestHeader) == DIGEST_HEADER_SECTORS * DISKLIB_SECTOR_SIZE);
static_assert(offsetof(DigestHeader, firstSector) == 0x6C);

bool DigestOptionsAreValid(const DigestOptions& options);
DigestOptions DigestHeaderOptions(const DigestHeader& header);

// All that follows from valid options and a capacity of at most DIGEST_MAX_CAPACITY.
DigestHeader DigestMakeHeader(const DigestOptions& options, uint64_t capacity);
// Whether the header is one that DigestMakeHeader gives, for a digest disk of that capacity. No
// field of one that isn't may be used.
bool DigestHeaderIsSound(const DigestHeader& header, uint64_t digestCapacity);

uint64_t DigestHashArraySectors(const DigestHeader& header);

inline uint64_t DigestBlocksPerRegion(const DigestHeader& header) {
    return header.journalCoverage / header.blockSize;
}
