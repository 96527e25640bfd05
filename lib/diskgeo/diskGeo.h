// The cylinders, heads and sectors of a disk: from its capacity, or as its partition table tells.
#pragma once

#include <cstdint>

struct DiskGeometry {
    uint32_t cylinders;
    uint32_t heads;    // 1 to 255
    uint32_t sectors;  // a track, 1 to 63

    bool operator==(const DiskGeometry&) const = default;
};

// `adapter` is a DiskLibAdapterType: this one has IDE's rules, and every other one those of SCSI.
inline constexpr uint32_t DISKGEO_ADAPTER_IDE = 1;
inline constexpr uint32_t DISKGEO_ADAPTER_SCSI = 2;

// Large SCSI disks have 63 sectors a track, or on request 56.
enum class DiskGeoTrack { Sectors63, Sectors56 };

// False only for a capacity of 0.
bool DiskGeo_Compute(uint32_t adapter, uint64_t capacitySectors, DiskGeometry* geometry,
                     DiskGeoTrack track = DiskGeoTrack::Sectors63);
// What a BIOS makes of it: large IDE disks get more heads, and at most 1,024 cylinders.
void DiskGeo_ComputeBios(uint32_t adapter, uint64_t capacitySectors, DiskGeometry* geometry);
// For a disk of whole cylinders, to which the capacity is rounded down; false when there is not
// one. Only for the two adapters above.
[[nodiscard]] bool DiskGeo_ComputeForCreate(uint32_t adapter, uint64_t capacitySectors,
                                            uint64_t* roundedSectors, DiskGeometry* geometry);

// Finds heads and sectors with which every cylinder/head/sector address in the partition table of
// `firstSector` (512 bytes) agrees with the block address beside it; the cylinders follow from the
// capacity. 0, or -1 and `geometry` untouched when there is no table or no such geometry.
[[nodiscard]] int DiskGeo_GuessFromPartitionTable(const uint8_t* firstSector,
                                                  uint64_t capacitySectors, DiskGeometry* geometry);
