// Changing partition tables.
#include <algorithm>

#include "lib/log/log.h"
#include "lib/misc/encoding/checksum.h"
#include "lib/partition/partitionFormat.h"

using namespace partitionFormat;

namespace {

// In the boot record of an NTFS volume.
constexpr size_t kVolumeSignature = 3;
constexpr char kNtfsSignature[4] = {'N', 'T', 'F', 'S'};
constexpr size_t kVolumeSectorsPerTrack = 24;
constexpr size_t kVolumeHeads = 26;

constexpr uint64_t kLastChsCylinder = 1023;
constexpr uint8_t kChsSectorMask = 0x3F;

void SealHeader(uint8_t* header) { StoreLittleEndian(header + kGptHeaderCrc, HeaderCrc(header)); }

void Seal(const GptCopy& copy) {
    StoreLittleEndian(copy.header + kGptEntriesCrc, Util_Crc32(copy.entries, copy.EntryBytes()));
    SealHeader(copy.header);
}

bool Write(const PartitionDisk& disk, uint64_t sector, std::span<const uint8_t> bytes,
           const char* failure) {
    const bool written = disk.write(sector, bytes.size() / disk.sectorSize, bytes.data());
    if (!written) {
        Log("%s", failure);
    }
    return written;
}

// Both must be alike, and lie where writing them whole puts them.
bool HasBothCopies(PartitionList* list, uint32_t sectorSize) {
    if (list->tables.size() == 2) {
        const GptCopy primary(&list->tables[0], sectorSize);
        const GptCopy backup(&list->tables[1], sectorSize);
        if (primary.numEntries == backup.numEntries && primary.entrySize == backup.entrySize &&
            Load64(primary.header + kGptEntriesLba) == kGptPrimaryLba + 1 &&
            Load64(backup.header + kGptEntriesLba) == list->tables[1].firstSector) {
            return true;
        }
    }
    Log("Partition:PartitionList does not contain both GPT headers\n");
    return false;
}

// The primary copy has the entries.
bool WriteBothCopies(const PartitionDisk& disk, PartitionList* list) {
    const GptCopy primary(&list->tables[0], disk.sectorSize);
    const GptCopy backup(&list->tables[1], disk.sectorSize);
    memcpy(backup.entries, primary.entries, primary.EntryBytes());
    Seal(primary);
    Seal(backup);
    return Write(disk, 0, list->tables[0].bytes,
                 "Partition:Error writing updated primary GPT headers to disk.\n") &&
           Write(disk, list->tables[1].firstSector, list->tables[1].bytes,
                 "Partition:Error writing updated secondary GPT headers to disk.\n");
}

void HideMbrEntry(uint8_t* fields) {
    fields[kMbrType] = kTypeHidden;
    fields[kMbrActive] = 0;
}

// ---- Resizing --------------------------------------------------------------------------------

struct Candidate {
    uint32_t slot = 0;
    uint64_t start = 0;  // 0: none
};

PartitionResizeResult FindGptCandidate(PartitionList* list, uint32_t sectorSize, Candidate* last) {
    if (!HasBothCopies(list, sectorSize)) {
        return PartitionResizeResult::NoTable;
    }
    const GptCopy copy(&list->tables[0], sectorSize);
    for (uint32_t slot = 0; slot < copy.numEntries; slot++) {
        if (copy.IsUsed(slot) && Load64(copy.Entry(slot) + kEntryFirst) > last->start) {
            *last = {slot, Load64(copy.Entry(slot) + kEntryFirst)};
        }
    }
    if (last->start == 0) {
        Log("Partition:Unable to find any partition entry.\n");
        return PartitionResizeResult::NoTable;
    }
    if (LoadGuid(copy.Entry(last->slot) + kEntryType) != kBasicDataType) {
        Log("Partition:Skipped; unsupported for partition type.\n");
        return PartitionResizeResult::UnsupportedType;
    }
    return PartitionResizeResult::Done;
}

PartitionResizeResult FindMbrCandidate(PartitionList* list, uint64_t capacity, Candidate* last) {
    if (capacity > UINT32_MAX) {
        Log("Partition:Resize skipped because capacity > 2TB\n");
        return PartitionResizeResult::TooLarge;
    }
    for (uint32_t slot = 0; slot < kMbrSlots; slot++) {
        const uint32_t start = Load32(MbrEntry(list->tables[0].bytes, slot) + kMbrStart);
        if (start > last->start) {
            *last = {slot, start};
        }
    }
    if (last->start == 0) {
        Log("Partition:Resize skipped because no partitions were found.\n");
        return PartitionResizeResult::NoPartitions;
    }
    const uint8_t type = MbrEntry(list->tables[0].bytes, last->slot)[kMbrType];
    if (type != kTypeNtfs) {
        Log("Partition:Resize skipped; unsupported for partition type %u.\n", type);
        return PartitionResizeResult::UnsupportedType;
    }
    return PartitionResizeResult::Done;
}

// To the last whole cylinder of the geometry that the volume was made for. A partition that reaches
// further already stays as it is.
void ExtendMbrEntry(uint8_t* fields, uint64_t capacity, uint16_t heads, uint16_t sectors) {
    const uint64_t cylinders = capacity / (uint64_t{heads} * sectors);
    const uint64_t end = cylinders * heads * sectors;
    const uint64_t start = Load32(fields + kMbrStart);
    if (end <= start + Load32(fields + kMbrSize)) {
        return;
    }
    const uint64_t lastCylinder = std::min(cylinders - 1, kLastChsCylinder);
    fields[kMbrEndHead] = static_cast<uint8_t>(heads - 1);
    fields[kMbrEndSector] =
        static_cast<uint8_t>((sectors & kChsSectorMask) | (lastCylinder >> 8 << 6));
    fields[kMbrEndCylinder] = static_cast<uint8_t>(lastCylinder);
    StoreLittleEndian(fields + kMbrSize, static_cast<uint32_t>(end - start));
}

// The backup must be of this very table: its header is trusted from here on.
bool PutBack(PartitionList* list, uint32_t sectorSize, const std::vector<uint8_t>& backup) {
    std::vector<uint8_t>& bytes = list->tables[0].bytes;
    if (backup.size() != bytes.size()) {
        return false;
    }
    for (const size_t field : {kGptHeaderSize, kGptNumEntries, kGptEntrySize}) {
        if (list->type == PartitionTableType::GPT &&
            Load32(&backup[sectorSize + field]) != Load32(&bytes[sectorSize + field])) {
            return false;
        }
    }
    bytes = backup;
    return true;
}

}  // namespace

bool Partition_Hide(PartitionList* list, const PartitionEntry& entry, uint32_t sectorSize) {
    if (entry.kind == PartitionKind::BIOS) {
        HideMbrEntry(MbrEntry(list->tables.at(entry.table).bytes, entry.slot));
    }
    if (entry.kind != PartitionKind::GPT) {
        return entry.kind == PartitionKind::BIOS;
    }
    for (PartitionTable& table : list->tables) {
        const GptCopy copy(&table, sectorSize);
        if (entry.slot >= copy.numEntries) {
            return false;
        }
        StoreLittleEndian(copy.Entry(entry.slot) + kEntryType, kReservedType);
        Seal(copy);
        // A hybrid MBR lists the partition a second time.
        for (uint32_t slot = 0; copy.isPrimary && slot < kMbrSlots; slot++) {
            uint8_t* fields = MbrEntry(table.bytes, slot);
            if (Load32(fields + kMbrStart) == entry.start &&
                Load32(fields + kMbrSize) == entry.size) {
                HideMbrEntry(fields);
            }
        }
    }
    return true;
}

bool Partition_UpdateGptBackup(const PartitionDisk& disk, bool* rewritten) {
    *rewritten = false;
    // A disk that can't be read is not one without a GPT.
    bool readFailed = false;
    const PartitionDisk start = {.read =
                                     [&](uint64_t sector, uint64_t count, void* buffer) {
                                         readFailed |= !disk.read(sector, count, buffer);
                                         return !readFailed;
                                     },
                                 .sectorSize = disk.sectorSize};
    const bool hasGpt = Partition_GetTableType(start) == PartitionTableType::GPT;
    if (!hasGpt && !readFailed) {
        return true;
    }
    std::optional<PartitionTable> table = hasGpt ? ReadGptCopy(disk, kGptPrimaryLba) : std::nullopt;
    if (!table) {
        Log("Partition:Failed reading primary GPT header.\n");
        return false;
    }
    const GptCopy primary(&*table, disk.sectorSize);
    const std::span<const uint8_t> entries = std::span(table->bytes).subspan(2 * disk.sectorSize);
    const uint64_t backupSectors = entries.size() / disk.sectorSize + 1;
    // The backup must not land in a partition.
    if (disk.capacity <= backupSectors ||
        disk.capacity - backupSectors <= Load64(primary.header + kGptLastUsable)) {
        Log("Partition:Failed writing backup GPT header.\n");
        return false;
    }
    const uint64_t backupEntries = disk.capacity - backupSectors;
    StoreLittleEndian(primary.header + kGptLastUsable, backupEntries - 1);
    StoreLittleEndian(primary.header + kGptAlternateLba, disk.capacity - 1);
    SealHeader(primary.header);

    std::vector<uint8_t> backup(primary.header, primary.header + disk.sectorSize);
    StoreLittleEndian(&backup[kGptMyLba], disk.capacity - 1);
    StoreLittleEndian(&backup[kGptAlternateLba], kGptPrimaryLba);
    StoreLittleEndian(&backup[kGptEntriesLba], backupEntries);
    SealHeader(backup.data());
    *rewritten =
        Write(disk, disk.capacity - 1, backup, "Partition:Failed writing backup GPT header.\n") &&
        Write(disk, backupEntries, entries, "Partition:Failed writing backup partition table.\n") &&
        Write(disk, kGptPrimaryLba, {primary.header, disk.sectorSize},
              "Partition:Failed writing primary GPT header.\n");
    return *rewritten;
}

bool Partition_Insert(const PartitionDisk& disk, PartitionList* list, const PartitionEntry& entry) {
    if (list->type != PartitionTableType::GPT) {
        Log("Partition:partition table type not yet implemented for Insert\n");
        return false;
    }
    PartitionList changed = *list;
    if (!HasBothCopies(&changed, disk.sectorSize)) {
        return false;
    }
    const GptCopy primary(&changed.tables[0], disk.sectorSize);
    const uint64_t last = entry.start + entry.size - 1;
    if (entry.start < Load64(primary.header + kGptFirstUsable) || last < entry.start ||
        last > Load64(primary.header + kGptLastUsable)) {
        Log("Partition:proposed partition does not fit into the disk.\n");
        return false;
    }
    if (std::ranges::any_of(list->entries, [&](const PartitionEntry& other) {
            return other.start <= last && other.start + other.size > entry.start;
        })) {
        Log("Partition:proposed partition would overlay an existing partition.\n");
        return false;
    }
    uint32_t slot = 0;
    while (slot < primary.numEntries && primary.IsUsed(slot)) {
        slot++;
    }
    if (slot == primary.numEntries) {
        Log("Partition:did not find an unused partition entry for new partition.\n");
        return false;
    }
    uint8_t* bytes = primary.Entry(slot);
    StoreLittleEndian(bytes + kEntryType, entry.gpt.type);
    StoreLittleEndian(bytes + kEntryUnique, entry.gpt.unique);
    StoreLittleEndian(bytes + kEntryFirst, entry.start);
    StoreLittleEndian(bytes + kEntryLast, last);
    StoreLittleEndian(bytes + kEntryAttributes, entry.gpt.attributes);
    StoreLittleEndian(bytes + kEntryName, entry.gpt.name);
    if (!WriteBothCopies(disk, &changed)) {
        Log("Partition:Could not persist the header changes.\n");
        return false;
    }
    std::optional<PartitionList> fresh =
        Partition_GetList({.read = disk.read,
                           .capacity = Load64(primary.header + kGptAlternateLba) + 1,
                           .sectorSize = disk.sectorSize});
    if (!fresh) {
        Log("Partition:Error: partition list fail after Partition_Insert, disk corrupted?\n");
        return false;
    }
    *list = std::move(*fresh);
    return true;
}

PartitionResizeResult Partition_ResizeLastNTFS(const PartitionDisk& disk,
                                               const DiskGeometry& geometry,
                                               PartitionResizeStep step, PartitionResize* resize) {
    std::optional<PartitionList> list = Partition_GetList(disk);
    if (!list) {
        Log("Partition:Resize skipped; partition list not available.\n");
        return PartitionResizeResult::NoTable;
    }
    const bool isGpt = list->type == PartitionTableType::GPT;
    const uint64_t capacity = uint64_t{geometry.cylinders} * geometry.heads * geometry.sectors;
    Candidate last;
    const PartitionResizeResult found = isGpt ? FindGptCandidate(&*list, disk.sectorSize, &last)
                                              : FindMbrCandidate(&*list, capacity, &last);
    if (found != PartitionResizeResult::Done) {
        Log("Partition:Resize skipped; failed to do prologue.\n");
        return found;
    }
    std::vector<uint8_t> volume(disk.sectorSize);
    if (!disk.read(last.start, 1, volume.data())) {
        Log("Partition:Resize skipped; can't read volume boot record at sector %lu.\n", last.start);
        return PartitionResizeResult::UnsupportedType;
    }
    const auto heads = LoadLittleEndian<uint16_t>(&volume[kVolumeHeads]);
    const auto sectors = LoadLittleEndian<uint16_t>(&volume[kVolumeSectorsPerTrack]);
    if (memcmp(&volume[kVolumeSignature], kNtfsSignature, sizeof kNtfsSignature) != 0 ||
        (!isGpt && (heads == 0 || sectors == 0))) {
        Log("Partition:Resize skipped because filesystem signature is not NTFS.\n");
        return PartitionResizeResult::UnsupportedType;
    }

    PartitionTable& table = list->tables[0];
    const bool undo = step == PartitionResizeStep::Undo;
    if (!undo) {
        resize->backup = table.bytes;
    } else if (!PutBack(&*list, disk.sectorSize, resize->backup)) {
        Log("Partition:Resize skipped; failed to do epilogue.\n");
        return PartitionResizeResult::NoBackup;
    }
    uint64_t newSectors;
    if (isGpt) {
        const GptCopy copy(&table, disk.sectorSize);
        uint8_t* end = copy.Entry(last.slot) + kEntryLast;
        if (!undo) {
            StoreLittleEndian(end, std::max(Load64(end), Load64(copy.header + kGptLastUsable)));
        }
        newSectors = Load64(end) + 1 - last.start;
    } else {
        uint8_t* fields = MbrEntry(table.bytes, last.slot);
        if (!undo) {
            ExtendMbrEntry(fields, capacity, heads, sectors);
        }
        newSectors = Load32(fields + kMbrSize);
    }
    if (step != PartitionResizeStep::Prepare &&
        !(isGpt ? WriteBothCopies(disk, &*list)
                : Write(disk, 0, table.bytes,
                        "Partition:Failed writing updated MBR during epilogue.\n"))) {
        Log("Partition:Resize skipped; failed to do epilogue.\n");
        return PartitionResizeResult::WriteFailed;
    }
    resize->slot = last.slot;
    resize->newBytes = newSectors * disk.sectorSize;
    return PartitionResizeResult::Done;
}
