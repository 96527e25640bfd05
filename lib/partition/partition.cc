// Reading partition tables.
#include "lib/partition/partition.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "lib/log/log.h"
#include "lib/misc/encoding/checksum.h"
#include "lib/partition/partitionFormat.h"

using namespace partitionFormat;

namespace {

constexpr uint32_t kMinSectorSize = 512;
constexpr uint64_t kTableSectors = 63;  // the most that a table record holds
// Bounds the recursion of MbrReader::ReadTable, whose depth is otherwise set by the links on the
// disk.
constexpr uint32_t kMaxNesting = 128;
// Numbers 1 to 4 belong to the four slots of the MBR, even where slots are empty.
constexpr int32_t kFirstLogicalNumber = 5;

constexpr std::string_view kGptSignature = "EFI PART";
constexpr uint32_t kMinGptHeaderSize = 92;
// With the largest entry size this gives 65,536 * 4096 = 268,435,456 bytes, so the product of the
// two header fields fits in 32 bits once both were checked.
constexpr uint32_t kMaxGptEntries = 65536;
constexpr uint32_t kMinGptEntrySize = 128;
constexpr uint32_t kMaxGptEntrySize = 4096;
// A smaller array is logged but accepted.
constexpr uint32_t kMinGptArrayBytes = 16384;

// A BSD disklabel, in the second sector of its slice.
constexpr uint32_t kBsdMagic = 0x82564557;
constexpr size_t kBsdSecondMagic = 132;
constexpr size_t kBsdCount = 138;
constexpr size_t kBsdEntries = 148;
constexpr size_t kBsdEntryBytes = 16;
constexpr size_t kBsdSize = 0;
constexpr size_t kBsdOffset = 4;
constexpr size_t kBsdType = 12;

constexpr uint8_t kExtendedTypes[] = {0x05, 0x0F, 0x85};
constexpr uint8_t kBsdSliceTypes[] = {0xA5, 0xA6, 0xA9, 0xB7};

struct TypeName {
    uint8_t type;
    const char* name;
};
struct GuidName {
    PartitionGuid type;
    const char* name;
};
#include "lib/partition/partitionNames.inc"

bool IsOneOf(uint8_t type, std::span<const uint8_t> types) {
    return std::ranges::find(types, type) != types.end();
}

bool HasValidSectorSize(const PartitionDisk& disk) {
    if (disk.sectorSize < kMinSectorSize) {
        Log("Partition:Invalid sector size (%u)\n", disk.sectorSize);
    }
    return disk.sectorSize >= kMinSectorSize;
}

// Empty on failure.
std::vector<uint8_t> ReadSectors(const PartitionDisk& disk, uint64_t sector, uint64_t count) {
    std::vector<uint8_t> bytes(count * disk.sectorSize);
    // A failed read leaves no partial data behind, so callers need to test for emptiness only.
    if (!disk.read(sector, count, bytes.data())) {
        bytes.clear();
    }
    return bytes;
}

bool HasMbrMagic(std::span<const uint8_t> sector) {
    // An empty sector is a failed read and counts as one without the magic. The offset is within
    // the sector because the public functions turn away sectors below 512 bytes before they come
    // here.
    return !sector.empty() && LoadLittleEndian<uint16_t>(&sector[kMbrMagicOffset]) == kMbrMagic;
}

bool IsProtective(std::span<uint8_t> sector) {
    // One protective entry in any of the slots is enough. Without the magic number the slots
    // aren't looked at.
    for (uint32_t slot = 0; HasMbrMagic(sector) && slot < kMbrSlots; slot++) {
        if (MbrEntry(sector, slot)[kMbrType] == kTypeProtective) {
            return true;
        }
    }
    return false;
}

bool HasGptSignature(std::span<const uint8_t> sector) {
    return !sector.empty() &&
           memcmp(sector.data(), kGptSignature.data(), kGptSignature.size()) == 0;
}

// Tells whether the disk claims to have a GPT, by signatures and the protective MBR; checksums are
// left to ReadGpt. A disk can therefore count as GPT and still give no list. The last sector is
// tried only when the first header isn't recognised and the capacity is known, that is, not 0.
bool HasGpt(const PartitionDisk& disk, uint64_t capacity) {
    if (!HasGptSignature(ReadSectors(disk, kGptPrimaryLba, 1)) &&
        (capacity == 0 || !HasGptSignature(ReadSectors(disk, capacity - 1, 1)))) {
        return false;
    }
    std::vector<uint8_t> mbr = ReadSectors(disk, 0, 1);
    if (!IsProtective(mbr)) {
        Log("Partition:Warning: Disk has a valid GPT signature but the Protective MBR is not "
            "valid\n");
        return false;
    }
    return true;
}

// ---- GPT -------------------------------------------------------------------------------------

bool IsValidGptHeader(std::span<const uint8_t> sector, uint64_t expectedLba) {
    if (!HasGptSignature(sector)) {
        return false;
    }
    const uint8_t* header = sector.data();
    const uint32_t size = Load32(header + kGptHeaderSize);
    const uint32_t count = Load32(header + kGptNumEntries);
    const uint32_t entrySize = Load32(header + kGptEntrySize);
    // Must be the first check: HeaderCrc copies as many bytes as this field says, and a size above
    // the sector's would read past its end.
    if (size < kMinGptHeaderSize || size > sector.size()) {
        Log("Partition:invalid GPT header size (%u)\n", size);
    } else if (HeaderCrc(header) != Load32(header + kGptHeaderCrc)) {
        Log("Partition:gpt header crc invalid origCrc=0x%x calculatedCrc=0x%x\n",
            Load32(header + kGptHeaderCrc), HeaderCrc(header));
    } else if (Load64(header + kGptMyLba) != expectedLba) {
        Log("Partition:invalid myLba 0x%lx in gpt hdr\n", Load64(header + kGptMyLba));
    } else if (count == 0 || count > kMaxGptEntries) {
        Log("Partition: invalid number of GPT partition entries (%u)\n", count);
    } else if (entrySize < kMinGptEntrySize || entrySize > kMaxGptEntrySize) {
        Log("Partition:invalid GPT partition entry size (%u)\n", entrySize);
    } else {
        // Only a note, for example for 100 entries of 128 bytes, which make 12,800; the header
        // still passes.
        if (count * entrySize < kMinGptArrayBytes) {
            Log("Partition:GPT entry array size (%u*%u) is less than minimum EFI size (%u)\n",
                count, entrySize, kMinGptArrayBytes);
        }
        return true;
    }
    return false;
}

// Reads one copy, header and entry array, and returns it as a single run of sectors in the order
// in which it lies on the disk. Nothing is returned unless the header and the checksum of the
// array are both valid.
std::optional<PartitionTable> TryGptCopy(const PartitionDisk& disk, uint64_t headerSector) {
    const bool isPrimary = headerSector == kGptPrimaryLba;
    // The primary copy is read from sector 0, so that the MBR is part of it. In both cases the
    // header is the last sector read.
    const uint64_t leadingSectors = isPrimary ? 2 : 1;
    std::vector<uint8_t> bytes = ReadSectors(disk, isPrimary ? 0 : headerSector, leadingSectors);
    if (bytes.empty() || !IsValidGptHeader(std::span(bytes).last(disk.sectorSize), headerSector)) {
        return std::nullopt;
    }
    // Points into `bytes`, so it is good only until the insert below, which may move them.
    const uint8_t* header = &bytes[bytes.size() - disk.sectorSize];
    const uint32_t arrayBytes = Load32(header + kGptNumEntries) * Load32(header + kGptEntrySize);
    // Rounds up to whole sectors: 128 entries of 128 bytes are 16,384 bytes, or 32 sectors of 512;
    // one byte more would take 33.
    const uint64_t arraySectors = (uint64_t{arrayBytes} + disk.sectorSize - 1) / disk.sectorSize;
    // The whole copy must fit in a table record: 61 sectors of entries for the primary, 62 for the
    // secondary. The secondary's array must also fit between sector 0 and its header, or the start
    // computed at the end would be 0 or wrap around.
    if (leadingSectors + arraySectors > kTableSectors ||
        (!isPrimary && arraySectors >= headerSector)) {
        Log("Partition:Insufficient memory to read the gpt partition table\n");
        return std::nullopt;
    }
    const std::vector<uint8_t> array =
        ReadSectors(disk, Load64(header + kGptEntriesLba), arraySectors);
    if (array.empty()) {
        Log("Partition:Failed to read gpt partition table\n");
        return std::nullopt;
    }
    // Covers the entries only, not the rest of the last sector that was read with them.
    const uint32_t crc = Util_Crc32(array.data(), arrayBytes);
    if (crc != Load32(header + kGptEntriesCrc)) {
        Log("Partition:partition entry crc invalid. origCrc=0x%x calculated=0x%x\n",
            Load32(header + kGptEntriesCrc), crc);
        return std::nullopt;
    }
    // The primary's array goes behind its header, the secondary's in front. With 32 sectors of
    // entries, the primary is 34 sectors from sector 0, and the secondary 33 sectors from
    // headerSector - 32.
    bytes.insert(isPrimary ? bytes.end() : bytes.begin(), array.begin(), array.end());
    return PartitionTable{isPrimary ? 0 : headerSector - arraySectors, std::move(bytes)};
}

// Collects whichever copies are valid and takes the entries from one of them. It fails only if
// neither can be used.
bool ReadGpt(const PartitionDisk& disk, PartitionList* list) {
    const auto add = [&](uint64_t headerSector) {
        if (std::optional<PartitionTable> table = ReadGptCopy(disk, headerSector)) {
            list->tables.push_back(std::move(*table));
        }
    };
    add(kGptPrimaryLba);
    // With a capacity of 2 the last sector would be the primary header itself. An unknown
    // capacity, 0, leaves the primary alone as well.
    if (disk.capacity > kGptPrimaryLba + 1) {
        add(disk.capacity - 1);
    }
    if (list->tables.empty()) {
        Warning("Partition:Both Primary and Secondary GPT tables are corrupt\n");
        return false;
    }
    // The last table is the secondary if that was valid, else the primary. The view points into
    // the list, so no table may be added while it is in use.
    const GptCopy copy(&list->tables.back(), disk.sectorSize);
    for (uint32_t slot = 0; slot < copy.numEntries; slot++) {
        if (!copy.IsUsed(slot)) {
            continue;
        }
        const uint8_t* bytes = copy.Entry(slot);
        const uint64_t first = Load64(bytes + kEntryFirst);
        const uint64_t last = Load64(bytes + kEntryLast);
        // Without this check the size below would wrap around. The last sector is part of the
        // partition: 2048 to 4095 gives a size of 2048.
        if (last < first) {
            Warning("Partition: Ignoring GPT partition with invalid ending LBA.\n");
            continue;
        }
        const PartitionGptData data = {LoadGuid(bytes + kEntryType), LoadGuid(bytes + kEntryUnique),
                                       Load64(bytes + kEntryAttributes),
                                       LoadLittleEndian<decltype(data.name)>(bytes + kEntryName)};
        // The number follows the slot, so unused slots leave gaps: slot 3 is number 4 even if it
        // is the only one. `type` is the same for every GPT entry; the real type is the GUID in
        // `gpt`.
        list->entries.push_back({.number = static_cast<int32_t>(slot + 1),
                                 .active = data.type == kEfiSystemType,
                                 .kind = PartitionKind::GPT,
                                 .type = kTypeProtective,
                                 .start = first,
                                 .size = last - first + 1,
                                 .slot = slot,
                                 .gpt = data});
    }
    return true;
}

// ---- MBR -------------------------------------------------------------------------------------

class MbrReader {
  public:
    MbrReader(const PartitionDisk& disk, PartitionList* list) : disk_(disk), list_(list) {}

    // Links in extended boot records count from `base`, the start of the extended partition.
    bool ReadTable(uint64_t base, uint64_t offset, uint32_t level);

  private:
    // Adds the partitions of a BSD slice. An unreadable or malformed label returns false, which
    // makes the whole list fail; a single bad entry is only skipped.
    bool ReadDisklabel(uint64_t sliceStart);
    // Primary partitions are numbered by slot. The others, BSD partitions included, take the next
    // number from 5 on in the order in which they are found, so the order of the calls decides the
    // numbers.
    void Add(PartitionEntry entry) {
        entry.number = entry.table == 0 && entry.kind == PartitionKind::BIOS
                           ? static_cast<int32_t>(entry.slot + 1)
                           : nextNumber_++;
        list_->entries.push_back(entry);
    }

    const PartitionDisk& disk_;
    PartitionList* const list_;
    int32_t nextNumber_ = kFirstLogicalNumber;
};

bool MbrReader::ReadDisklabel(uint64_t sliceStart) {
    const std::vector<uint8_t> label = ReadSectors(disk_, sliceStart + 1, 1);
    if (label.empty()) {
        return false;
    }
    if (Load32(label.data()) != kBsdMagic || Load32(&label[kBsdSecondMagic]) != kBsdMagic) {
        Log("Partition:Invalid slice magic number.\n");
        return false;
    }
    const auto count = LoadLittleEndian<uint16_t>(&label[kBsdCount]);
    // Keeps the loop within the sector. With 512 bytes, 22 entries end at 148 + 22 * 16 = 500 and
    // pass; 23 would end at 516.
    if (kBsdEntries + count * kBsdEntryBytes > label.size()) {
        Log("Partition: Too many BSD partitions (%u)\n", count);
        return false;
    }
    for (size_t i = 0; i < count; i++) {
        const uint8_t* bytes = &label[kBsdEntries + i * kBsdEntryBytes];
        const PartitionEntry entry = {.kind = PartitionKind::BSD,
                                      .type = bytes[kBsdType],
                                      .start = Load32(bytes + kBsdOffset),
                                      .size = Load32(bytes + kBsdSize)};
        // An unused entry, skipped without a message.
        if (entry.type == 0) {
            continue;
        }
        // Offsets in the label count from the start of the disk, not of the slice, so they are
        // stored as they are and can't lie before the slice.
        if (entry.start < sliceStart) {
            Log("Partition: Ignoring BSD partition with invalid offset.\n");
        } else if (entry.size == 0) {
            Log("Partition: Ignoring BSD partition with size 0.\n");
        } else {
            Add(entry);
        }
    }
    return true;
}

// Reads the table at `base` + `offset` and follows its link by recursion. Level 0 is the MBR;
// deeper levels are the boot records of the extended partition. False gives up the whole list,
// while an ignored entry only costs itself.
bool MbrReader::ReadTable(uint64_t base, uint64_t offset, uint32_t level) {
    const uint64_t sector = base + offset;
    // Reads up to 63 sectors, fewer near the end of a disk of known size: at sector 980 of 1000 it
    // reads 20. If the capacity is unknown or not above the sector, it asks for all 63 and leaves
    // the outcome to the read.
    std::vector<uint8_t> bytes = ReadSectors(
        disk_, sector,
        disk_.capacity > sector ? std::min(kTableSectors, disk_.capacity - sector) : kTableSectors);
    if (!HasMbrMagic(bytes)) {
        Log("Partition:Invalid sector magic number.\n");
        return false;
    }
    // The list gets a copy; the loop goes on with this call's own bytes while nested calls add
    // further tables.
    list_->tables.push_back({sector, bytes});
    bool hasLink = false;
    bool hasData = false;
    for (uint32_t slot = 0; slot < kMbrSlots; slot++) {
        const uint8_t* fields = MbrEntry(bytes, slot);
        const uint64_t start = Load32(fields + kMbrStart);
        // The start counts from the sector of this table, which suits the MBR and data partitions:
        // in a boot record at 6144, a start of 63 means sector 6207. Links count differently and
        // are corrected below.
        PartitionEntry entry = {.active = fields[kMbrActive],
                                .type = fields[kMbrType],
                                .start = sector + start,
                                .size = Load32(fields + kMbrSize),
                                .table = level,
                                .slot = slot};
        // Marks entries that hold other partitions, so that a listing can leave them out.
        entry.container = Partition_IsExtended(entry) || IsOneOf(entry.type, kBsdSliceTypes);
        if (entry.type == 0) {
            continue;
        }
        // Start 0 would place the partition on top of the table that describes it.
        if (start == 0) {
            Warning("Partition: Ignoring partition with starting sector 0.\n");
        } else if (entry.size == 0) {
            Warning("Partition: Ignoring partition with size 0.\n");
        } else if (!entry.container) {
            // A boot record describes one data partition at most, the MBR up to four. The exchange
            // tests for an earlier one and notes this one in a single step.
            if (level != 0 && std::exchange(hasData, true)) {
                Log("Partition: Bad table format(multiple entries in non-MBR desc. sector)\n");
                return false;
            }
            Add(entry);
        } else if (!Partition_IsExtended(entry)) {
            if (level != 0) {
                Warning("Partition: Invalid entry (BSD slice in non-MBR desc. sector)\n");
                return false;
            }
            Add(entry);
            // The slice is in the MBR here, where `sector` is 0, so the raw start is already the
            // sector on the disk.
            if (!ReadDisklabel(start)) {
                return false;
            }
        } else if (std::exchange(hasLink, true)) {
            Warning(
                "Partition:Partition table has a bad format.  Ignoring additional extended "
                "partition.\n");
        } else if (start <= offset) {
            // Links must lead forward within the extended partition. As each offset is larger than
            // the one before, a chain can't run in a circle. From the MBR the offset is 0 and any
            // start passes.
            Warning("Partition: Ignoring extended partition with invalid starting sector.\n");
        } else if (level > kMaxNesting) {
            // Ends the chain but keeps what was found so far.
            Warning("Partition: Too many partitions. Ignoring additional extended partition.\n");
        } else {
            entry.start = base + start;
            // Added before its contents are read, so it comes before them in the list.
            Add(entry);
            // The link in the MBR sets the base for all deeper ones. With an extended partition at
            // 2048, a link of 4096 in its first record leads to 2048 + 4096 = 6144, and a link of
            // 8192 found there to 10,240, not 14,336.
            if (!(level == 0 ? ReadTable(start, 0, 1) : ReadTable(base, start, level + 1))) {
                return false;
            }
        }
    }
    return true;
}

std::optional<PartitionList> GetList(const PartitionDisk& disk, PartitionScope scope) {
    PartitionList list = {.type = Partition_GetTableType(disk, scope)};
    if (list.type == PartitionTableType::None ||
        !(list.type == PartitionTableType::GPT ? ReadGpt(disk, &list)
                                               : MbrReader(disk, &list).ReadTable(0, 0, 0))) {
        return std::nullopt;
    }
    // At equal starts the larger entry comes first, so a container stands before a partition that
    // begins with it. Full ties keep the order in which they were found.
    std::ranges::stable_sort(list.entries, [](const PartitionEntry& a, const PartitionEntry& b) {
        return a.start != b.start ? a.start < b.start : a.size > b.size;
    });
    return list;
}

template <typename Names, typename Type>
const char* NameOf(const Names& names, const Type& type) {
    // Takes the first row that matches; a type without a row is "Unknown".
    const auto* found =
        std::ranges::find_if(names, [&](const auto& row) { return row.type == type; });
    return found == std::end(names) ? "Unknown" : found->name;
}

}  // namespace

// The checksum is defined with its own field as zero, so it is computed on a copy and the caller's
// header stays unchanged. The size field must have been checked against the sector before.
uint32_t partitionFormat::HeaderCrc(const uint8_t* header) {
    std::vector<uint8_t> copy(header, header + Load32(header + kGptHeaderSize));
    StoreLittleEndian<uint32_t>(&copy[kGptHeaderCrc], 0);
    return Util_Crc32(copy.data(), copy.size());
}

std::optional<PartitionTable> partitionFormat::ReadGptCopy(const PartitionDisk& disk,
                                                           uint64_t headerSector) {
    // Adds only the warning that names the copy; the particular reason may have been logged by
    // then.
    std::optional<PartitionTable> table = TryGptCopy(disk, headerSector);
    if (!table) {
        Warning("Partition:%s GPT partition table corrupt or unreadable\n",
                headerSector == kGptPrimaryLba ? "Primary" : "Secondary");
    }
    return table;
}

PartitionTableType Partition_GetTableType(const PartitionDisk& disk, PartitionScope scope) {
    if (!HasValidSectorSize(disk)) {
        return PartitionTableType::None;
    }
    // Comes before the MBR test, since a GPT disk has the MBR's magic number as well.
    if (scope == PartitionScope::Any && HasGpt(disk, disk.capacity)) {
        return PartitionTableType::GPT;
    }
    std::vector<uint8_t> mbr = ReadSectors(disk, 0, 1);
    // MBROnly takes a protective MBR for an ordinary table and lists its entries. With Any, a
    // protective MBR whose disk has no GPT signature yields None.
    return HasMbrMagic(mbr) && (scope == PartitionScope::MBROnly || !IsProtective(mbr))
               ? PartitionTableType::MBR
               : PartitionTableType::None;
}

std::optional<PartitionGuid> Partition_GetDiskGUID(const PartitionDisk& disk) {
    // Capacity 0 keeps HasGpt from accepting the secondary header, because the GUID is read from
    // the primary one.
    if (!HasValidSectorSize(disk) || !HasGpt(disk, 0)) {
        return std::nullopt;
    }
    const std::vector<uint8_t> header = ReadSectors(disk, kGptPrimaryLba, 1);
    return header.empty() ? std::nullopt : std::optional(LoadGuid(&header[kGptDiskGuid]));
}

std::optional<uint32_t> Partition_GetMBRSignature(const PartitionDisk& disk) {
    if (!HasValidSectorSize(disk)) {
        return std::nullopt;
    }
    const std::vector<uint8_t> mbr = ReadSectors(disk, 0, 1);
    if (!HasMbrMagic(mbr)) {
        Log("Partition:Invalid sector magic number.\n");
        return std::nullopt;
    }
    return Load32(&mbr[kMbrSignature]);
}

std::optional<PartitionList> Partition_GetList(const PartitionDisk& disk) {
    return GetList(disk, PartitionScope::Any);
}
std::optional<PartitionList> Partition_GetListMBR(const PartitionDisk& disk) {
    return GetList(disk, PartitionScope::MBROnly);
}

const char* Partition_TypeName(const PartitionEntry& entry) {
    switch (entry.kind) {
        case PartitionKind::BIOS:
            return NameOf(kMbrNames, entry.type);
        case PartitionKind::BSD:
            return NameOf(kBsdNames, entry.type);
        case PartitionKind::GPT:
            return NameOf(kGptNames, entry.gpt.type);
    }
    return "Bug!";
}

const char* Partition_KindName(PartitionKind kind) {
    switch (kind) {
        case PartitionKind::BIOS:
            return "BIOS";
        case PartitionKind::BSD:
            return "BSD";
        case PartitionKind::GPT:
            return "GPT";
    }
    return "Unknown";
}

bool Partition_IsExtended(const PartitionEntry& entry) {
    // The kind matters: BSD labels have type numbers of their own, so a BSD partition of type 5
    // isn't an extended one.
    return entry.kind == PartitionKind::BIOS && IsOneOf(entry.type, kExtendedTypes);
}

void Partition_Dump(FILE* stream, PartitionContainers containers, const PartitionList& list) {
    fputs("Nr      Start       Size Type Id Sytem                   \n", stream);
    fputs("-- ---------- ---------- ---- -- ------------------------\n", stream);
    for (const PartitionEntry& entry : list.entries) {
        // Containers are left out unless asked for, as their sectors show up again in the
        // partitions inside them. Start and size are in sectors.
        if (!entry.container || containers == PartitionContainers::Show) {
            fprintf(stream, "%2d %10ld %10ld %4s %2X %s\n", entry.number, entry.start, entry.size,
                    Partition_KindName(entry.kind), entry.type, Partition_TypeName(entry));
        }
    }
}
