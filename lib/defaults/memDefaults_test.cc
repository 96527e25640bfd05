/*
 * Checks the limits for a table of host sizes, then that the machine running the test tells its
 * own.
 */
#include "lib/defaults/memDefaults.h"

#include <gtest/gtest.h>

TEST(MemDefaults, FollowTheHostsSize) {
    // At 128 MB the reserve takes everything. At 1024 MB an eighth equals the least reserve of 128
    // MB; at 8192 MB the eighth decides, 1024 MB, and leaves 7168.
    const struct {
        uint64_t mb;
        uint32_t hostMB, minMB, maxMB;
    } rows[] = {
        {64, 64, 32, 0},     {128, 128, 32, 0},      {510, 512, 64, 382},
        {800, 800, 64, 672}, {1024, 1024, 128, 896}, {8192, 8192, 128, 7168},
    };
    for (const auto& row : rows) {
        const MemDefaults limits = MemDefaults_ForHostPages(row.mb * 256);
        EXPECT_EQ(limits.hostMB, row.hostMB) << row.mb;
        EXPECT_EQ(limits.minReservedMB, row.minMB) << row.mb;
        EXPECT_EQ(limits.maxReservedMB, row.maxMB) << row.mb;
        EXPECT_EQ(limits.recommendedMB, row.maxMB) << row.mb;
    }
    MemDefaults own;
    ASSERT_TRUE(MemDefaults_GetHostMemoryLimits(&own));
    EXPECT_GT(own.hostMB, 0u);
}
