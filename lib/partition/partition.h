// The partition tables of a disk: the MBR with its extended boot records and BSD disklabels, and
// the GUID partition table (GPT) with its two copies.
//
// The library opens nothing; it reads and writes through the caller's functions, and blocks as they
// do. Tables come from outside: whatever is wrong with them is logged and refused.
#pragma once

#include <array>
#include <cstdint>
#include <cstdio>
#include <functional>
#include <optional>
#include <vector>

#include "lib/diskgeo/diskGeo.h"

// A disk. Its functions return false on failure; `write` is needed for changes only.
struct PartitionDisk {
    std::function<bool(uint64_t sector, uint64_t count, void* buffer)> read;
    std::function<bool(uint64_t sector, uint64_t count, const void* buffer)> write;
    uint64_t capacity = 0;      // sectors; 0 when unknown, and no backup GPT is looked for then
    uint32_t sectorSize = 512;  // bytes; no less
};

using PartitionGuid = std::array<uint8_t, 16>;  // as it is stored

enum class PartitionTableType { MBR = 0, GPT = 1, None = 2 };
enum class PartitionKind { BIOS = 0, BSD = 1, GPT = 2 };

inline constexpr uint8_t PARTITION_ACTIVE = 0x80;
inline constexpr char PARTITION_HIDDEN_NAME[] = "Zorvan Hidden";      // in an MBR
inline constexpr char PARTITION_RESERVED_NAME[] = "Zorvan Reserved";  // in a GPT

struct PartitionGptData {
    PartitionGuid type = {};
    PartitionGuid unique = {};
    uint64_t attributes = 0;
    std::array<uint8_t, 72> name = {};  // UTF-16LE
};

struct PartitionEntry {
    // In the MBR 1 to 4; behind it a running number from 5, which links between extended boot
    // records use up too. In a GPT the entry's index from 1.
    int32_t number = 0;
    bool container = false;  // an extended partition or a BSD slice
    uint8_t active = 0;      // the boot indicator; in a GPT 1 for the EFI system partition
    PartitionKind kind = PartitionKind::BIOS;
    uint8_t type = 0;    // 0xEE in a GPT
    uint64_t start = 0;  // sectors, from the start of the disk
    uint64_t size = 0;
    uint32_t table = 0;  // where a BIOS entry stands: the list's table, and the slot in it
    uint32_t slot = 0;
    PartitionGptData gpt;
};

// Sectors as they were read, so that a change touches only what it means to:
//
//     MBR, extended boot record    the track that begins with it
//     primary GPT                  the MBR, the header, the entries
//     backup GPT                   the entries, the header
struct PartitionTable {
    uint64_t firstSector;
    std::vector<uint8_t> bytes;
};

struct PartitionList {
    PartitionTableType type = PartitionTableType::None;
    std::vector<PartitionTable> tables;
    std::vector<PartitionEntry> entries;  // by start; the larger first where that is equal
};

// ---- Reading ---------------------------------------------------------------------------------

enum class PartitionScope { Any, MBROnly };  // MBROnly takes a protective MBR as an ordinary one
PartitionTableType Partition_GetTableType(const PartitionDisk& disk,
                                          PartitionScope scope = PartitionScope::Any);
std::optional<PartitionGuid> Partition_GetDiskGUID(const PartitionDisk& disk);
std::optional<uint32_t> Partition_GetMBRSignature(const PartitionDisk& disk);

// The GPT if there is one, with the entries of its backup copy when that is sound; else the MBR.
std::optional<PartitionList> Partition_GetList(const PartitionDisk& disk);
std::optional<PartitionList> Partition_GetListMBR(const PartitionDisk& disk);

const char* Partition_TypeName(const PartitionEntry& entry);
const char* Partition_KindName(PartitionKind kind);
bool Partition_IsExtended(const PartitionEntry& entry);

enum class PartitionContainers { Show, Hide };
void Partition_Dump(FILE* stream, PartitionContainers containers, const PartitionList& list);

// ---- Changing --------------------------------------------------------------------------------
//
// A failed write leaves what was written before it; one copy of a GPT is whole at any time.

// Gives the partition a type that guests leave alone, in the list's tables only.
[[nodiscard]] bool Partition_Hide(PartitionList* list, const PartitionEntry& entry,
                                  uint32_t sectorSize);

// After a disk has grown: moves the backup GPT to its end. True also for a disk without a GPT.
[[nodiscard]] bool Partition_UpdateGptBackup(const PartitionDisk& disk, bool* rewritten);

// Adds a partition, of which start, size and `gpt` count, to a GPT and reads the list again.
[[nodiscard]] bool Partition_Insert(const PartitionDisk& disk, PartitionList* list,
                                    const PartitionEntry& entry);

enum class PartitionResizeResult {
    Done = 0,
    WriteFailed = 1,
    NoTable = 2,
    NoPartitions = 3,
    UnsupportedTable = 4,
    UnsupportedType = 5,
    TooLarge = 6,
    NoBackup = 7,
};
enum class PartitionResizeStep { Prepare, Apply, Undo };  // Prepare writes nothing
struct PartitionResize {
    std::vector<uint8_t> backup;  // of the first table: filled in, and put back by Undo
    uint32_t slot = 0;
    uint64_t newBytes = 0;
};
// Extends the last partition, if it holds NTFS, to the end of the disk; the file system is not
// touched. In an MBR the end is that of `geometry`.
PartitionResizeResult Partition_ResizeLastNTFS(const PartitionDisk& disk,
                                               const DiskGeometry& geometry,
                                               PartitionResizeStep step, PartitionResize* resize);
