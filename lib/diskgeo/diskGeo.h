// The BIOS geometry of a disk, as its partition table tells it.
#pragma once

#include <cstdint>

struct DiskGeometry {
    uint32_t cylinders;
    uint32_t heads;    // 1 to 255
    uint32_t sectors;  // a track, 1 to 63
};

// Finds heads and sectors with which every cylinder/head/sector address in the partition table of
// `firstSector` (512 bytes) agrees with the block address beside it; the cylinders follow from the
// capacity. 0, or -1 and `geometry` untouched when there is no table or no such geometry.
[[nodiscard]] int DiskGeo_GuessFromPartitionTable(const uint8_t* firstSector,
                                                  uint64_t capacitySectors, DiskGeometry* geometry);
