// The layouts of partition tables, for the library's own sources. Numbers are little-endian.
//
//     offset  length  MBR and extended boot record
//     440     4       disk signature
//     446     4 x 16  entries: boot indicator, start CHS (3), type, end CHS (3), start (4),
//                     size (4)
//     510     2       0x55 0xAA
//
//     offset  length  GPT header                      offset  length  GPT entry
//     0       8       "EFI PART"                      0       16      type; all zeros: unused
//     12      4       size of the header              16      16      unique GUID
//     16      4       its CRC-32                      32      8       first sector
//     24      8       its own sector                  40      8       last sector
//     32      8       that of the other copy          48      8       attributes
//     40      8       first usable sector             56      72      name
//     48      8       last usable sector
//     56      16      disk GUID
//     72      8       first sector of the entries
//     80      4 each  their number, size and CRC-32
#pragma once

#include <cstring>
#include <optional>
#include <span>

#include "lib/misc/encoding/littleEndian.h"
#include "lib/partition/partition.h"

namespace partitionFormat {

constexpr size_t kMbrSignature = 440;
constexpr size_t kMbrEntries = 446;
constexpr size_t kMbrEntryBytes = 16;
constexpr uint32_t kMbrSlots = 4;
constexpr size_t kMbrMagicOffset = 510;
constexpr uint16_t kMbrMagic = 0xAA55;

constexpr size_t kMbrActive = 0;
constexpr size_t kMbrType = 4;
constexpr size_t kMbrEndHead = 5;
constexpr size_t kMbrEndSector = 6;  // with bits 8 and 9 of the cylinder on top
constexpr size_t kMbrEndCylinder = 7;
constexpr size_t kMbrStart = 8;
constexpr size_t kMbrSize = 12;

constexpr uint8_t kTypeNtfs = 0x07;
constexpr uint8_t kTypeHidden = 0x2D;
constexpr uint8_t kTypeProtective = 0xEE;

constexpr size_t kGptHeaderSize = 12;
constexpr size_t kGptHeaderCrc = 16;
constexpr size_t kGptMyLba = 24;
constexpr size_t kGptAlternateLba = 32;
constexpr size_t kGptFirstUsable = 40;
constexpr size_t kGptLastUsable = 48;
constexpr size_t kGptDiskGuid = 56;
constexpr size_t kGptEntriesLba = 72;
constexpr size_t kGptNumEntries = 80;
constexpr size_t kGptEntrySize = 84;
constexpr size_t kGptEntriesCrc = 88;
constexpr uint64_t kGptPrimaryLba = 1;

constexpr size_t kEntryType = 0;
constexpr size_t kEntryUnique = 16;
constexpr size_t kEntryFirst = 32;
constexpr size_t kEntryLast = 40;
constexpr size_t kEntryAttributes = 48;
constexpr size_t kEntryName = 56;

// From the groups of the text form, the last two joined.
constexpr PartitionGuid MakeGuid(uint32_t first, uint16_t second, uint16_t third, uint64_t rest) {
    const uint64_t head = first | uint64_t{second} << 32 | uint64_t{third} << 48;
    PartitionGuid guid = {};
    for (int i = 0; i < 8; i++) {
        guid[i] = static_cast<uint8_t>(head >> 8 * i);
        guid[15 - i] = static_cast<uint8_t>(rest >> 8 * i);
    }
    return guid;
}
constexpr PartitionGuid kReservedType = MakeGuid(0x3B8D52F7, 0x96E1, 0x4A0C, 0xB4D3C08E1F6A2795);
constexpr PartitionGuid kBasicDataType = MakeGuid(0xEBD0A0A2, 0xB9E5, 0x4433, 0x87C068B6B72699C7);
constexpr PartitionGuid kEfiSystemType = MakeGuid(0xC12A7328, 0xF81F, 0x11D2, 0xBA4B00A0C93EC93B);

inline uint32_t Load32(const uint8_t* at) { return LoadLittleEndian<uint32_t>(at); }
inline uint64_t Load64(const uint8_t* at) { return LoadLittleEndian<uint64_t>(at); }
inline PartitionGuid LoadGuid(const uint8_t* at) { return LoadLittleEndian<PartitionGuid>(at); }

inline uint8_t* MbrEntry(std::span<uint8_t> sector, uint32_t slot) {
    return &sector[kMbrEntries + slot * kMbrEntryBytes];
}

// A view of a GPT copy that has been checked.
struct GptCopy {
    GptCopy(PartitionTable* table, uint32_t sectorSize)
        : isPrimary(table->firstSector == 0),
          header(table->bytes.data() + (isPrimary ? sectorSize : table->bytes.size() - sectorSize)),
          entries(table->bytes.data() + (isPrimary ? 2 * sectorSize : 0)),
          numEntries(Load32(header + kGptNumEntries)),
          entrySize(Load32(header + kGptEntrySize)) {}

    uint8_t* Entry(uint32_t index) const { return entries + size_t{index} * entrySize; }
    bool IsUsed(uint32_t index) const {
        return LoadGuid(Entry(index) + kEntryType) != PartitionGuid{};
    }
    size_t EntryBytes() const { return size_t{numEntries} * entrySize; }

    const bool isPrimary;
    uint8_t* const header;
    uint8_t* const entries;
    const uint32_t numEntries;
    const uint32_t entrySize;
};

// With its own field counted as 0.
uint32_t HeaderCrc(const uint8_t* header);
// The copy whose header is at `headerSector`, if it is sound.
std::optional<PartitionTable> ReadGptCopy(const PartitionDisk& disk, uint64_t headerSector);

}  // namespace partitionFormat
