/*
 * Runs a table of capacities and sector sizes through SectorFormat_IsValid and prints a row's
 * three numbers when its answer is wrong.
 */
#include "lib/disklib/sectorFormat.h"

#include <gtest/gtest.h>

TEST(SectorFormat, IsValid) {
    // The largest ratio is met by 512 << 15, a physical sector of 16,777,216 bytes, and passed by
    // 512 << 16.
    const struct {
        uint64_t capacity;
        uint32_t logical;
        uint32_t physical;
        bool valid;
    } rows[] = {
        {1048576, 512, 512, true},         {1048576, 512, 4096, true},
        {4096, 4096, 4096, true},          {1048576, 512, 512u << 15, true},
        {1048576, 512, 512u << 16, false}, {1048576, 0, 512, false},
        {1048576, 256, 512, false},        {1048576, 1536, 1536, false},
        {1048576, 512, 1536, false},       {1048576, 512, 0, false},
        {1048576, 4096, 512, false},       {0, 512, 512, false},
        {1000, 512, 512, false},
    };
    for (const auto& row : rows) {
        EXPECT_EQ(SectorFormat_IsValid(row.capacity, row.logical, row.physical), row.valid)
            << row.capacity << " " << row.logical << " " << row.physical;
    }
}
