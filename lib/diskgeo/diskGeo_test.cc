/*
 * Checks how a disk's geometry is guessed from a partition table and how it is computed from
 * capacity and adapter type. The guessing tests build a 512-byte boot sector in memory and hand it
 * over with a fixed capacity. The computing test sends each row through the physical, the BIOS and
 * the creation calls in turn. No state is shared between tests, and a failing row is named by its
 * trace.
 */
#include "lib/diskgeo/diskGeo.h"

#include <gtest/gtest.h>

#include <array>
#include <vector>

namespace {

struct Chs {
    uint32_t cylinder;
    uint32_t head;
    uint32_t sector;
};

struct Entry {
    uint8_t type;
    uint32_t lba;
    uint32_t count;
    Chs start;
    Chs end;
};

// Room is for four entries: 446 + 4 * 16 = 510, where the signature starts. A fifth would
// overwrite the signature and run past the array.
std::array<uint8_t, 512> Table(const std::vector<Entry>& entries) {
    std::array<uint8_t, 512> sector = {};
    sector[510] = 0x55;
    sector[511] = 0xAA;
    uint8_t* at = &sector[446];
    for (const Entry& entry : entries) {
        const auto putChs = [](uint8_t* to, const Chs& chs) {
            to[0] = chs.head;
            // The sector takes the low six bits and bits 8 and 9 of the cylinder the upper two.
            // Cylinder 1023 with sector 63 gives 63 | 3 << 6 = 0xFF here and 0xFF in the next
            // byte.
            to[1] = chs.sector | (chs.cylinder >> 8) << 6;
            to[2] = chs.cylinder;
        };
        putChs(at + 1, entry.start);
        at[4] = entry.type;
        putChs(at + 5, entry.end);
        for (int i = 0; i < 4; i++) {
            // Least significant byte first: 2048 is stored as 00 08 00 00.
            at[8 + i] = entry.lba >> 8 * i;
            at[12 + i] = entry.count >> 8 * i;
        }
        at += 16;
    }
    return sector;
}

TEST(DiskGeo, GuessesFromThePartitionTable) {
    constexpr uint64_t kCapacity = 40'000'000;
    const struct {
        const char* what;
        // In the row where the second partition decides, sector 10080 is given as cylinder 10,
        // head 0, sector 1, and 10080 / 63 / 10 makes 16 heads.
        std::vector<Entry> entries;
        uint32_t heads;  // 0: no guess
        uint32_t sectors;
    } cases[] = {
        {"no partitions", {}, 0, 0},
        {"free and empty entries", {{0, 63, 1000, {}, {}}, {7, 63, 0, {}, {}}}, 0, 0},
        {"end clamped to the last cylinder",
         {{7, 2048, 20'000'000, {0, 32, 33}, {1023, 254, 63}}},
         255,
         63},
        {"end on a low head and sector", {{7, 63, 1000, {0, 1, 1}, {1, 0, 55}}}, 8, 63},
        {"a second partition that decides",
         {{7, 63, 1000, {0, 1, 1}, {1, 0, 55}}, {7, 10080, 63, {10, 0, 1}, {10, 0, 63}}},
         16,
         63},
        {"head 255", {{7, 2048, 20'000'000, {0, 32, 33}, {1023, 255, 63}}}, 0, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        // Known values, so that a failed guess can be seen to leave the cylinders as they were.
        DiskGeometry geometry = {1, 2, 3};
        const int result =
            DiskGeo_GuessFromPartitionTable(Table(c.entries).data(), kCapacity, &geometry);
        if (c.heads == 0) {
            EXPECT_EQ(result, -1);
            EXPECT_EQ(geometry.cylinders, 1u);
        } else {
            EXPECT_EQ(result, 0);
            EXPECT_EQ(geometry.heads, c.heads);
            EXPECT_EQ(geometry.sectors, c.sectors);
            // A partial last cylinder is dropped: 40,000,000 / 255 / 63 gives 2489.
            EXPECT_EQ(geometry.cylinders, kCapacity / c.heads / c.sectors);
        }
    }
}

TEST(DiskGeo, NeedsTheSignature) {
    auto sector = Table({{7, 2048, 20'000'000, {0, 32, 33}, {1023, 254, 63}}});
    // The same entry yields 255 heads and 63 sectors in the test above, so the swapped signature
    // bytes alone account for the refusal.
    std::swap(sector[510], sector[511]);
    DiskGeometry geometry;
    EXPECT_EQ(DiskGeo_GuessFromPartitionTable(sector.data(), 40'000'000, &geometry), -1);
}

}  // namespace

TEST(DiskGeo, GeometryFollowsFromCapacityAndAdapter) {
    constexpr uint32_t ide = DISKGEO_ADAPTER_IDE;
    constexpr uint32_t scsi = DISKGEO_ADAPTER_SCSI;
    const struct {
        uint32_t adapter;
        uint64_t capacity;
        DiskGeometry physical;
        DiskGeometry bios;
        // Capacity rounded down to full cylinders, or 0 when not even one fits, in which case the
        // creation call must return false. SCSI with 3000 sectors has 64 * 32 = 2048 per cylinder,
        // hence 2048, while 2047 gives 0. For IDE the physical cylinders count, not the BIOS ones:
        // 8257537 becomes 8192 * 1008 = 8257536.
        uint64_t wholeCylinders;
    } cases[] = {
        {ide, 62, {1, 1, 62}, {1, 1, 62}, 0},
        {ide, 1007, {1, 15, 63}, {1, 15, 63}, 0},
        {ide, 1008, {1, 16, 63}, {1, 16, 63}, 1008},
        {ide, 1032192, {1024, 16, 63}, {1024, 16, 63}, 1032192},
        {ide, 1032193, {1024, 16, 63}, {512, 32, 63}, 1032192},
        {ide, 8257537, {8192, 16, 63}, {514, 255, 63}, 8257536},
        {ide, 20000000, {16383, 16, 63}, {1024, 255, 63}, 20000000},
        {scsi, 2047, {1, 63, 32}, {1, 63, 32}, 0},
        {scsi, 3000, {1, 64, 32}, {1, 64, 32}, 2048},
        {scsi, 0x200000, {512, 128, 32}, {512, 128, 32}, 0x200000},
        {scsi, 0x400000, {261, 255, 63}, {261, 255, 63}, 261 * 16065},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.capacity);
        DiskGeometry geometry;
        EXPECT_TRUE(DiskGeo_Compute(c.adapter, c.capacity, &geometry));
        EXPECT_EQ(geometry, c.physical);
        DiskGeo_ComputeBios(c.adapter, c.capacity, &geometry);
        EXPECT_EQ(geometry, c.bios);
        uint64_t rounded;
        EXPECT_EQ(DiskGeo_ComputeForCreate(c.adapter, c.capacity, &rounded, &geometry),
                  c.wholeCylinders != 0);
        EXPECT_EQ(rounded, c.wholeCylinders);
    }
    DiskGeometry geometry;
    EXPECT_FALSE(DiskGeo_Compute(scsi, 0, &geometry));
}
