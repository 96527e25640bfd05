// Partition lists of host disks.
#include "lib/disklib/host/devicePartitions.h"

#include <algorithm>
#include <cstring>

#include "lib/disklib/diskHandle.h"
#include "lib/disklib/sectorBuffer.h"
#include "lib/log/log.h"
#include "lib/string/strUtil.h"

namespace {

// Reads the partition tables of a host disk, and decides from them how a virtual disk shows some
// of its partitions to the guest. One filter turns tables into a list, whether the sectors come
// from the device or from an open virtual disk, so that the two lists can be compared entry by
// entry. To make a disk, a caller gets the device's list, marks partitions as selected and passes
// it on to be laid out as windows. For an existing disk the selection is found again from its
// extents, and a check compares its tables with the device's.
DiskLibError DevCreat_BuildPartitionList(const PartitionDisk& disk, DevCreatPartitionList* list) {
    std::optional<PartitionList> tables = Partition_GetList(disk);
    if (!tables) {
        Warning("DEVCREAT: Unable to read partitions from device\n");
        return DISKLIB_INVALIDPARTITIONTABLE;
    }
    for (const PartitionEntry& entry : tables->entries) {
        // The tests that skip an entry come before those that reject the whole list, so an empty
        // entry with a nonsensical start does no harm.
        if (Partition_IsExtended(entry)) {
            continue;
        }
        if (entry.kind == PartitionKind::BSD) {
            Log("DEVCREAT: Unsupported partition type encountered. Skipping.\n");
        } else if (entry.size == 0) {
            Log("DEVCREAT: Zero size partition encountered. Skipping.\n");
        } else if (entry.start == 0) {
            Log("DEVCREAT: Start sector 0 partition encountered. Skipping.\n");
        } else if (entry.kind == PartitionKind::BIOS && entry.active != 0 &&
                   entry.active != PARTITION_ACTIVE) {
            Log("DEVCREAT: Bogus partition table detected. Invalid active flag.\n");
            // Subtracting from the capacity avoids a sum that could wrap, and the first test keeps
            // the subtraction from wrapping. With a capacity of 1000, start 900 and size 200 fail
            // because 200 > 100.
            return DISKLIB_INVALIDPARTITIONTABLE;
        } else if (entry.start >= disk.capacity || entry.size > disk.capacity - entry.start) {
            Log("DEVCREAT: Bogus partition table detected. Invalid start/size.\n");
            return DISKLIB_INVALIDPARTITIONTABLE;
        } else {
            list->partitions.push_back({.entry = entry});
        }
    }
    Log("DEVCREAT: PartitionTables : %d\n", static_cast<int>(tables->tables.size()));
    for (const PartitionTable& table : tables->tables) {
        Log("DEVCREAT: At %ld\n", table.firstSector);
    }
    // Moved last, because the loops above still read the entries and tables.
    list->tables = std::move(*tables);
    return DISKLIB_SUCCESS;
}

DiskLibError ReadDevice(const std::string& path, DevCreatPartitionList* list) {
    list->devicePath = path;
    OwnedObject device;
    DISKLIB_TRY(DiskLib_MakeErrorFromObjLib(
        ObjLib_Open({.path = path, .objClass = OBJCLASS_VDISK}, device.Out())));
    DISKLIB_TRY(DiskLib_MakeErrorFromObjLib(BlockDevice_GetFacts(path, &list->facts)));
    // The limit keeps the byte offset within a signed 64-bit number. The function refers to the
    // local device, so it can be used only until ReadDevice returns.
    const auto read = [&](uint64_t sector, uint64_t count, void* buffer) {
        return sector <= INT64_MAX / DISKLIB_SECTOR_SIZE &&
               !ObjLib_Failed(ObjLib_Read(device.Get(), buffer, count * DISKLIB_SECTOR_SIZE,
                                          sector * DISKLIB_SECTOR_SIZE));
    };
    return DevCreat_BuildPartitionList(
        {.read = read, .capacity = list->facts.capacityBytes / DISKLIB_SECTOR_SIZE}, list);
}

DiskLibError GetListOfLink(const DiskLink& link, DevCreatPartitionList* list) {
    std::vector<DiskExtentInfo> extents;
    DISKLIB_TRY(DiskLinkGetExtentInfos(link, &extents));
    // Only the first extent on a block device counts: the link's partitions are taken to lie on a
    // single device.
    const auto device = std::ranges::find_if(extents, [](const DiskExtentInfo& extent) {
        return HostDisk_IsBlockDevice(extent.fileName);
    });
    if (device == extents.end()) {
        Log("DEVCREAT: Your disk doesn't have a single partition selected.  Please regenerate.\n");
        return DISKLIB_PARTMISMATCH;
    }
    Log("DEVCREAT: Found a device: %s\n", device->fileName.c_str());
    return DevCreat_GetPartitionList(device->fileName, list);
}

// The order of the arguments matters: only the disk's own entry may have a hidden or reserved
// type.
bool Agree(const PartitionEntry& inDisk, const PartitionEntry& onDevice) {
    if (inDisk.start != onDevice.start || inDisk.size != onDevice.size) {
        Log("DEVCREAT: Partition start or size mismatch\n");
        return false;
    }
    // DevCreat_LayOut hides the partitions that weren't selected, so their type in the disk's copy
    // says nothing about the device. Place and size must still match.
    const std::string_view name = Partition_TypeName(inDisk);
    if (name != PARTITION_HIDDEN_NAME && name != PARTITION_RESERVED_NAME &&
        !StrUtil_EqualsNoCase(name, Partition_TypeName(onDevice))) {
        Log("DEVCREAT: Partition type mismatch\n");
        return false;
    }
    return true;
}

}  // namespace

DiskLibError DevCreat_GetPartitionList(const std::string& devicePath, DevCreatPartitionList* list) {
    *list = {};
    if (!HostDisk_IsBlockDevice(devicePath)) {
        Log("DEVCREAT: '%s' does not appear to be a device\n", devicePath.c_str());
        return DISKLIB_INVALIDDEVICE;
    }
    const DiskLibError error = ReadDevice(devicePath, list);
    // ReadDevice fills in the path, the facts and perhaps some partitions before it fails.
    // Emptying the list keeps callers from seeing half of it.
    if (DiskLib_Failed(error)) {
        Log("DEVCREAT: Failed to get partition list of '%s': %s (%d).\n", devicePath.c_str(),
            DiskLib_Err2String(error), error);
        *list = {};
    }
    return error;
}

// The functions keep the bare handle, so the result must not be used after the handle is closed.
// The capacity is the one at the time of this call.
PartitionDisk DiskLib_AsPartitionDisk(DiskLibHandle* handle) {
    // The disk may be open for direct I/O, which the tables' memory isn't aligned for.
    const auto read = [handle](uint64_t sector, uint64_t count, void* buffer) {
        const DiskLibSectorBuffer aligned(count * DISKLIB_SECTOR_SIZE);
        if (DiskLib_Failed(DiskLib_Read(handle, sector, count, aligned.Data()))) {
            return false;
        }
        memcpy(buffer, aligned.Data(), count * DISKLIB_SECTOR_SIZE);
        return true;
    };
    const auto write = [handle](uint64_t sector, uint64_t count, const void* buffer) {
        const DiskLibSectorBuffer aligned(count * DISKLIB_SECTOR_SIZE);
        memcpy(aligned.Data(), buffer, count * DISKLIB_SECTOR_SIZE);
        return !DiskLib_Failed(DiskLib_Write(handle, sector, count, aligned.Data()));
    };
    return {read, write, handle->chain->Capacity()};
}

DiskLibError DevCreat_GetSelectedPartitions(const DiskLink& link, DevCreatPartitionList* list) {
    DISKLIB_TRY(GetListOfLink(link, list));
    for (DevCreatPartition& partition : list->partitions) {
        // DevCreat_LayOut gives each partition a window at its own start sector, so an extent must
        // begin exactly there. If none does, the device's table has changed since, or the extents
        // come from elsewhere.
        const auto extent =
            std::ranges::find(link.extents, partition.entry.start, &DiskExtent::startSector);
        if (extent == link.extents.end()) {
            Log("DEVCREAT: Partition mismatch!\n");
            *list = {};
            return DISKLIB_PARTMISMATCH;
        }
        // A partition at sector 2048 is selected if the extent that starts at 2048 is flat. Any
        // other kind of extent there leaves it unselected.
        partition.selected = (*extent)->kind == EXTENT_FLAT;
    }
    return DISKLIB_SUCCESS;
}

DiskLibError DevCreat_CheckPartitions(DiskLibHandle* handle) {
    const DiskLink& base = *handle->chain->Bottom();
    if (base.Contents().createType != DISKLIB_TYPE_PARTITIONED_DEVICE) {
        return DISKLIB_SUCCESS;
    }
    DevCreatPartitionList device;
    DevCreatPartitionList disk;
    DISKLIB_TRY(GetListOfLink(base, &device));
    // The disk's tables are read through the open handle, not from the base link's extents, while
    // the device's come straight from the host.
    DISKLIB_TRY(DevCreat_BuildPartitionList(DiskLib_AsPartitionDisk(handle), &disk));
    if (disk.partitions.size() != device.partitions.size()) {
        Log("DEVCREAT: num Partition mismatch!\n");
        return DISKLIB_PARTMISMATCH;
    }
    // Entries are compared pairwise in list order, so the same partitions in another order are a
    // mismatch too.
    return std::ranges::equal(disk.partitions, device.partitions, Agree, &DevCreatPartition::entry,
                              &DevCreatPartition::entry)
               ? DISKLIB_SUCCESS
               : DISKLIB_PARTMISMATCH;
}

// Walks the disk from sector 0 to its capacity and appends one window per step, so the windows
// follow each other without gaps. The partitions must already be sorted by start. The outputs are
// appended to, not cleared, and after a failure they hold an incomplete layout.
DiskLibError DevCreat_LayOut(const DevCreatPartitionList& list, bool hideLeadingArea,
                             std::vector<DevCreatWindow>* windows, std::string* tableBytes) {
    // Hiding changes the tables, and the caller's list has to stay as it is.
    PartitionList copy = list.tables;
    for (const DevCreatPartition& partition : list.partitions) {
        if (!partition.selected && !Partition_Hide(&copy, partition.entry, DISKLIB_SECTOR_SIZE)) {
            Log("DISKLIB-LIB_CREATE   : Couldn't hide partition\n");
            return DISKLIB_INVAL;
        }
    }
    // The walk goes through the tables once, forwards.
    std::ranges::sort(copy.tables, {}, &PartitionTable::firstSector);

    const uint64_t capacity = list.facts.capacityBytes / DISKLIB_SECTOR_SIZE;
    auto table = copy.tables.begin();
    auto partition = list.partitions.begin();
    const auto nextTable = [&] {
        // At the end of the list the capacity stands in for the next start, so the last gap
        // reaches to the end of the disk.
        return table == copy.tables.end() ? capacity : table->firstSector;
    };
    const auto nextPartition = [&] {
        return partition == list.partitions.end() ? capacity : partition->entry.start;
    };
    uint64_t position = 0;
    for (; position < capacity; position += windows->back().length) {
        // What overlaps would let the guest reach into a partition that isn't its own.
        const uint64_t next = std::min(nextTable(), nextPartition());
        // With a partition of 50 sectors at 100, the position becomes 150; a table or partition at
        // 120 then lies behind it and is refused. A table and a partition at the same sector clash
        // as well, unless both are just the capacity, which means that none are left.
        if (next < position || (next < capacity && nextTable() == nextPartition())) {
            return DISKLIB_INVALIDPARTITIONTABLE;
        }
        if (position < next) {
            // True only for gaps before the first partition. With a one-sector table at 0 and the
            // first partition at 2048, this is the window of 2047 sectors at 1.
            const bool shown = partition == list.partitions.begin() && !hideLeadingArea;
            windows->push_back({shown ? DevCreatSource::ReadOnlyDevice : DevCreatSource::Zeros,
                                position, next - position});
        } else if (position == nextTable()) {
            // The iterator moves on here, so nextTable() below means the table after this one. The
            // window is cut where that table or the next partition begins: 63 sectors of bytes
            // with a partition at 32 give a window of 32.
            const std::vector<uint8_t>& bytes = (table++)->bytes;
            const uint64_t length = std::min({bytes.size() / DISKLIB_SECTOR_SIZE,
                                              nextTable() - position, nextPartition() - position});
            // The offset is the size of the copy so far, so the window has to be added before the
            // bytes. After a first table of one sector, the second gets offset 1.
            windows->push_back(
                {DevCreatSource::Tables, tableBytes->size() / DISKLIB_SECTOR_SIZE, length});
            tableBytes->append(Secret_AsText(std::span(bytes).first(length * DISKLIB_SECTOR_SIZE)));
        } else {
            windows->push_back(
                {partition->selected ? DevCreatSource::Device : DevCreatSource::Zeros, position,
                 partition->entry.size});
            ++partition;
        }
    }
    // Catches an overlap that the loop can't see, because it ended first. With a capacity of 1000,
    // a partition of 500 sectors at 500 ends the walk and leaves one at 600 over.
    return partition == list.partitions.end() ? DISKLIB_SUCCESS : DISKLIB_INVALIDPARTITIONTABLE;
}
