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

std::array<uint8_t, 512> Table(const std::vector<Entry>& entries) {
    std::array<uint8_t, 512> sector = {};
    sector[510] = 0x55;
    sector[511] = 0xAA;
    uint8_t* at = &sector[446];
    for (const Entry& entry : entries) {
        const auto putChs = [](uint8_t* to, const Chs& chs) {
            to[0] = chs.head;
            to[1] = chs.sector | (chs.cylinder >> 8) << 6;
            to[2] = chs.cylinder;
        };
        putChs(at + 1, entry.start);
        at[4] = entry.type;
        putChs(at + 5, entry.end);
        for (int i = 0; i < 4; i++) {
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
            EXPECT_EQ(geometry.cylinders, kCapacity / c.heads / c.sectors);
        }
    }
}

TEST(DiskGeo, NeedsTheSignature) {
    auto sector = Table({{7, 2048, 20'000'000, {0, 32, 33}, {1023, 254, 63}}});
    std::swap(sector[510], sector[511]);
    DiskGeometry geometry;
    EXPECT_EQ(DiskGeo_GuessFromPartitionTable(sector.data(), 40'000'000, &geometry), -1);
}

}  // namespace
