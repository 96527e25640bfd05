// Disks that show the guest some partitions of a disk of the host.
//
// The guest gets a private copy of the partition tables, in which the other partitions are hidden,
// and zeros in their place. When the host's table changes, the disk's windows point at somebody
// else's data: every open for I/O therefore compares the two.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "lib/disklib/diskLib.h"
#include "lib/disklib/host/hostDisk.h"
#include "lib/partition/partition.h"

struct DiskLink;

struct DevCreatPartition {
    bool selected = false;  // the guest may use it
    PartitionEntry entry;
};

struct DevCreatPartitionList {
    std::string devicePath;
    BlockDeviceFacts facts;
    std::vector<DevCreatPartition> partitions;  // by start; without extended ones
    PartitionList tables;
};

// With nothing selected.
[[nodiscard]] DiskLibError DevCreat_GetPartitionList(const std::string& devicePath,
                                                     DevCreatPartitionList* list);

// The sectors of an open disk, for lib/partition.
PartitionDisk DiskLib_AsPartitionDisk(DiskLibHandle* handle);

// ---- Inside the library ----------------------------------------------------------------------

// The list of the link's device, with what the link maps selected.
[[nodiscard]] DiskLibError DevCreat_GetSelectedPartitions(const DiskLink& link,
                                                          DevCreatPartitionList* list);
// PARTMISMATCH when the disk's tables aren't the device's any more. Other kinds of disk pass.
[[nodiscard]] DiskLibError DevCreat_CheckPartitions(DiskLibHandle* handle);

enum class DevCreatSource { Device, ReadOnlyDevice, Tables, Zeros };
struct DevCreatWindow {
    DevCreatSource source;
    uint64_t offset;  // sectors, in the device or in the copy of the tables
    uint64_t length;
};
// The extents of a new disk, and the contents of its copy of the tables.
[[nodiscard]] DiskLibError DevCreat_LayOut(const DevCreatPartitionList& list, bool hideLeadingArea,
                                           std::vector<DevCreatWindow>* windows,
                                           std::string* tableBytes);
