#include "lib/diskgeo/diskGeo.h"

#include <algorithm>
#include <span>

// The master boot record: four partition entries of 16 bytes from offset 446, and 55 AA at 510.
//
//     offset  size  of an entry
//     0       1     boot flag
//     1       3     first sector: head; sector in bits 0 to 5 and the cylinder's bits 8 and 9 in 6
//                   and 7; the cylinder's low bits
//     4       1     type, 0 for a free entry
//     5       3     last sector, the same way
//     8       4     first sector's block address, little-endian
//     12      4     number of sectors, little-endian

namespace {

constexpr uint32_t kMaxCylinder = 1023;
constexpr uint32_t kMaxHeads = 255;
constexpr uint32_t kMaxSectors = 63;

struct MbrChsPoint {
    uint32_t head;
    uint32_t sector;
    uint32_t cylinder;
    uint32_t lba;
};

struct Partition {
    MbrChsPoint start;
    MbrChsPoint end;
};

uint32_t ReadLe32(const uint8_t* bytes) {
    return bytes[0] | bytes[1] << 8 | bytes[2] << 16 | uint32_t{bytes[3]} << 24;
}

MbrChsPoint ReadPoint(const uint8_t* chs, uint32_t lba) {
    return {chs[0], chs[1] & 0x3Fu, (chs[1] & 0xC0u) << 2 | chs[2], lba};
}

// Cylinders beyond 1,023 don't fit the table. Programs have stored them modulo 1,024, up to two too
// low, or clamped to one of the last two.
bool DiskGeo_ChsMismatch(const MbrChsPoint& point, uint32_t heads, uint32_t sectors, bool isStart) {
    const uint32_t sector = point.lba % sectors + 1;
    const uint32_t head = point.lba / sectors % heads;
    const uint32_t cylinder = point.lba / sectors / heads;
    const uint32_t recorded = point.cylinder;
    if (point.head == head && point.sector == sector &&
        (recorded == cylinder || recorded == cylinder % (kMaxCylinder + 1) ||
         (recorded < cylinder && cylinder <= recorded + 2))) {
        return false;
    }
    const bool clamped = recorded == kMaxCylinder || recorded == kMaxCylinder - 1;
    if (point.head == heads - 1 && point.sector == sectors &&
        ((cylinder > kMaxCylinder && clamped) ||
         (cylinder == kMaxCylinder && recorded == kMaxCylinder - 1))) {
        return false;
    }
    return !(isStart && point.head == 0 && point.sector == 1 &&
             ((cylinder >= kMaxCylinder && clamped) ||
              (cylinder == kMaxCylinder - 1 && recorded == kMaxCylinder - 1)));
}

bool DiskGeo_TableMismatch(std::span<const Partition> partitions, uint32_t heads,
                           uint32_t sectors) {
    return heads > kMaxHeads || std::ranges::any_of(partitions, [=](const Partition& partition) {
               return DiskGeo_ChsMismatch(partition.start, heads, sectors, true) ||
                      DiskGeo_ChsMismatch(partition.end, heads, sectors, false);
           });
}

}  // namespace

int DiskGeo_GuessFromPartitionTable(const uint8_t* firstSector, uint64_t capacitySectors,
                                    DiskGeometry* geometry) {
    if (firstSector[510] != 0x55 || firstSector[511] != 0xAA) {
        return -1;
    }
    Partition table[4];
    size_t used = 0;
    uint32_t minHeads = 1;
    uint32_t minSectors = 1;
    for (int slot = 0; slot < 4; slot++) {
        const uint8_t* entry = firstSector + 446 + 16 * slot;
        const uint32_t lba = ReadLe32(entry + 8);
        const uint32_t count = ReadLe32(entry + 12);
        if (entry[4] == 0 || count == 0) {
            continue;
        }
        const Partition& partition =
            table[used++] = {ReadPoint(entry + 1, lba), ReadPoint(entry + 5, lba + count - 1)};
        minHeads = std::max({minHeads, partition.start.head + 1, partition.end.head + 1});
        minSectors = std::max({minSectors, partition.start.sector, partition.end.sector});
    }
    if (used == 0) {
        return -1;
    }
    const std::span<const Partition> partitions(table, used);

    const auto found = [=](uint32_t heads, uint32_t sectors) {
        *geometry = {static_cast<uint32_t>(capacitySectors / sectors / heads), heads, sectors};
        return 0;
    };
    if (!DiskGeo_TableMismatch(partitions, minHeads, minSectors)) {
        return found(minHeads, minSectors);
    }

    // The track that holds a point begins at a multiple of the sectors, and its number less the
    // head is a multiple of the heads.
    const Partition& first = partitions[0];
    const uint32_t startTrack = first.start.lba + 1 - first.start.sector;
    const uint32_t endTrack = first.end.lba + 1 - first.end.sector;
    for (uint32_t sectors = minSectors; sectors <= kMaxSectors; sectors++) {
        if (startTrack % sectors != 0 || endTrack % sectors != 0) {
            continue;
        }
        for (uint32_t heads = minHeads; heads <= kMaxHeads; heads++) {
            if ((startTrack / sectors - first.start.head) % heads == 0 &&
                (endTrack / sectors - first.end.head) % heads == 0 &&
                !DiskGeo_TableMismatch(partitions, heads, sectors)) {
                return found(heads, sectors);
            }
        }
    }
    return -1;
}
