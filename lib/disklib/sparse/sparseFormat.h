// The files of sparse extents, in both generations: headers, sizes, and the rules that a header
// must meet before any of its numbers is used.
//
// Integers are little-endian; offsets count sectors from the start of the file. A grain is the unit
// of allocation. A grain table (GT) has a 32-bit entry (GTE) for each grain, and the grain
// directory (GD) one for each table. The redundant directory and tables (RGD, RGT) are a second
// copy.
//
//     header | embedded descriptor | RGD, RGTs | GD, GTs | zeros up to overHead | grains
//
//     offset  length  header
//     0       4       SPARSE_MAGIC
//     4       4       version: 3 with an incompatible flag, else 2 with FLAG_MAGIC_GTE, else 1
//     8       4       SparseFlags
//     12      8       capacity
//     20      8       grainSize: a power of two, at least 8
//     28      8       descriptorOffset, or 0
//     36      8       descriptorSize, or 0
//     44      4       numGTEsPerGT: a power of two
//     48      8       rgdOffset; 0 with FLAG_MARKERS
//     56      8       gdOffset, or GD_AT_END
//     64      8       overHead: where the grains begin
//     72      1       uncleanShutdown
//     73      4       "\n \r\n", which a copy in text mode changes
//     77      2       compressAlgorithm
//
// A file with FLAG_MARKERS ends in a sector of zeros, may lack tables, and may have them anywhere.
// With GD_AT_END its real header is the sector before the last.
//
// A legacy file has no redundant copy, no zeroed grains and no compression, may lack tables, and
// describes the whole disk in its header:
//
//     header (4 sectors) | GD | tables and grains in any order
//
//     offset  length  legacy header
//     0x000   4       LEGACY_SPARSE_MAGIC
//     0x004   4 each  version, LegacySparseFlags, numSectors, grainSize, rootOffset,
//                     numRootEntries, freeSector
//     0x020   1024    of a root: cylinders, heads, sectors (4 each); of a child: parentFileName
//     0x420   4 each  parentGeneration, generation
//     0x428   60      name
//     0x464   512     description
//     0x664   4       savedGeneration
//     0x668   8       driveType
//     0x670   4 each  diskNum, numDisks, totalCylinders, totalHeads, totalSectors, totalCapacity,
//                     sequenceNumber, singleCOWDiskSize, virtualHWVersion, toolsVersion
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>

#include "lib/disklib/diskLibError.h"
#include "lib/objlib/objLib.h"

inline constexpr uint32_t SPARSE_MAGIC = 0x564D444B;
inline constexpr uint32_t LEGACY_SPARSE_MAGIC = 0x44574F43;  // "COWD"
inline constexpr size_t SPARSE_HEADER_BYTES = 512;
inline constexpr size_t LEGACY_SPARSE_HEADER_BYTES = 2048;
inline constexpr uint32_t LEGACY_SPARSE_HEADER_SECTORS = 4;

enum SparseFlags : uint32_t {
    FLAG_NL_CHECK = 0x1,
    FLAG_REDUNDANT_GT = 0x2,  // without it every redundant entry is 0
    FLAG_MAGIC_GTE = 0x4,
    FLAG_COMPRESSED = 0x10000,  // grains are stored as records (grainRecord.h)
    FLAG_MARKERS = 0x20000,     // stream-optimized

    SPARSE_KNOWN_FLAGS = 0x30007,
    SPARSE_INCOMPATIBLE_FLAGS = 0xFFFF0000,  // a reader must know them
};

inline constexpr uint32_t SPARSE_MAX_VERSION = 3;
inline constexpr uint64_t SPARSE_MIN_GRAIN_SECTORS = 8;
// Entries have 32 bits, and so have the sectors that they can name.
inline constexpr uint64_t SPARSE_MAX_SECTORS = 0xFFFFFFFF;
inline constexpr uint64_t GD_AT_END = UINT64_MAX;
inline constexpr std::array<uint8_t, 4> SPARSE_NEWLINE_BYTES = {'\n', ' ', '\r', '\n'};

// Grains and tables are held in memory whole, and so is the directory. The format sets them no
// limits; these keep a hostile header from exhausting memory.
inline constexpr uint64_t SPARSE_MAX_GRAIN_SECTORS = 1 << 13;  // 4 MiB; each request may hold one
inline constexpr uint32_t SPARSE_MAX_GTES_PER_GT = 1 << 18;    // 1 MiB
inline constexpr uint64_t SPARSE_MAX_GTS = 1 << 24;            // 64 MiB

// Entries that name no sector.
inline constexpr uint32_t UNALLOCATED_GTE = 0;
inline constexpr uint32_t MAGIC_GTE = 1;  // reads as zeros, and hides the parent's data

struct SparseExtentHeader {
    uint32_t version = 0;
    uint32_t flags = 0;
    uint64_t capacity = 0;
    uint64_t grainSize = 0;
    uint64_t descriptorOffset = 0;
    uint64_t descriptorSize = 0;
    uint32_t numGTEsPerGT = 0;
    uint64_t rgdOffset = 0;
    uint64_t gdOffset = 0;
    uint64_t overHead = 0;
    uint8_t uncleanShutdown = 0;
    std::array<uint8_t, 4> newlineBytes = SPARSE_NEWLINE_BYTES;
    uint16_t compressAlgorithm = 0;
};

enum LegacySparseFlags : uint32_t {
    LEGACY_ROOT = 0x1,
    LEGACY_CHECKCAPABLE = 0x2,
    LEGACY_INCONSISTENT = 0x4,
    LEGACY_BIG = 0x8,  // one of the files of a split disk
    LEGACY_VERSIONED = 0x10,
    LEGACY_KNOWN_FLAGS = 0x1F,
};

inline constexpr uint32_t LEGACY_GTES_PER_GT = 512;
inline constexpr uint32_t KLFS_SPARSE_GTES_PER_GT = 4096;
inline constexpr uint32_t LEGACY_MAX_GRAIN_SECTORS = 128;
inline constexpr size_t LEGACY_MAX_PARENT_NAME = 1023;

struct LegacySparseHeader {
    uint32_t version = 0;
    uint32_t flags = 0;
    uint32_t numSectors = 0;
    uint32_t grainSize = 0;
    uint32_t rootOffset = 0;
    uint32_t numRootEntries = 0;
    uint32_t freeSector = 0;
    uint32_t cylinders = 0;  // these three of a root
    uint32_t heads = 0;
    uint32_t sectors = 0;
    std::string parentFileName;  // of a child
    uint32_t parentGeneration = 0;
    uint32_t generation = 0;
    std::string name;
    std::string description;
    uint32_t savedGeneration = 0;
    std::string driveType;
    uint32_t diskNum = 0;
    uint32_t numDisks = 0;
    uint32_t totalCylinders = 0;
    uint32_t totalHeads = 0;
    uint32_t totalSectors = 0;
    uint32_t totalCapacity = 0;
    uint32_t sequenceNumber = 0;
    uint32_t singleCOWDiskSize = 0;
    uint32_t virtualHWVersion = 0;
    uint32_t toolsVersion = 0;
};

// Decoding tests the magic number alone: all other fields are as the file has them, unchecked.
std::optional<SparseExtentHeader> SparseFormat_DecodeHeader(
    std::span<const uint8_t, SPARSE_HEADER_BYTES> bytes);
void SparseFormat_EncodeHeader(const SparseExtentHeader& header,
                               std::span<uint8_t, SPARSE_HEADER_BYTES> bytes);
std::optional<LegacySparseHeader> SparseFormat_DecodeLegacyHeader(
    std::span<const uint8_t, LEGACY_SPARSE_HEADER_BYTES> bytes);
void SparseFormat_EncodeLegacyHeader(const LegacySparseHeader& header,
                                     std::span<uint8_t, LEGACY_SPARSE_HEADER_BYTES> bytes);

// The same from an open object. INVAL when there is no such header at that byte.
[[nodiscard]] DiskLibError SparseFormat_ReadHeader(ObjLibHandle object, uint64_t offset,
                                                   SparseExtentHeader* header);
// Empty, with success, when the object isn't a legacy file.
[[nodiscard]] DiskLibError SparseFormat_ReadLegacyHeader(ObjLibHandle object,
                                                         std::optional<LegacySparseHeader>* header);

uint32_t SparseFormat_VersionOfFlags(uint32_t flags);
// The sectors of the legacy file that begins at `startSector` of its disk.
uint64_t SparseFormat_LegacyCapacity(const LegacySparseHeader& header, uint64_t startSector);

// The sizes of one directory with its tables.
struct SparseGeometry {
    uint64_t grainSectors = 0;
    uint32_t numGTEsPerGT = 0;
    uint32_t numGTs = 0;
    uint32_t gtSectors = 0;
    uint32_t gdSectors = 0;

    uint64_t MetaSectors() const { return gdSectors + uint64_t{numGTs} * gtSectors; }
    uint64_t SectorsPerGT() const { return numGTEsPerGT * grainSectors; }
    // Where the table of a directory at `directory` lies, in a file that has them all from birth.
    uint64_t TableSector(uint64_t directory, uint32_t table) const {
        return directory + gdSectors + uint64_t{table} * gtSectors;
    }
};

// Empty when one of the numbers is not a power of two where it must be, or beyond the limits.
std::optional<SparseGeometry> SparseFormat_Geometry(uint64_t capacity, uint64_t grainSectors,
                                                    uint32_t numGTEsPerGT);
// Both copies of the directory count, whether they are used or not.
uint64_t SparseFormat_OverHead(const SparseGeometry& geometry, uint64_t descriptorSectors);
