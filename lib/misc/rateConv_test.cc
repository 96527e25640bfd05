/*
 * Checks the computed ratios at the edges of their range and then converts counts with them, so
 * that wrong rounding, a wrong shift or a lost upper half of the product shows. A second test does
 * the same for parameters with an addend of either sign.
 */
#include "lib/misc/rateConv.h"

#include <gtest/gtest.h>

namespace {

TEST(RateConv, RatiosThatFitConvert) {
    constexpr uint64_t two32 = uint64_t{1} << 32;
    const struct {
        uint64_t sourceHz, targetHz;
        bool ok;
        uint32_t multiplier, shift;
        uint64_t count, converted;
    } cases[] = {
        {1000000, 1000000000, true, 4194304000, 22, 1, 1000},
        {7, 7, true, 0x80000000, 31, ~uint64_t{0}, ~uint64_t{0}},
        {two32, 1, true, 0x80000000, 63, two32 * 5, 5},
        {two32 * 2, 1, false, 0, 0, 0, 0},
        {1, two32, false, 0, 0, 0, 0},
        {1, two32 - 1, true, 0xFFFFFFFF, 0, 2, 2 * (two32 - 1)},
        // Ratios so close below a power of two that the multiplier rounds up to 2^32.
        {uint64_t{1} << 40, (uint64_t{1} << 40) - 1, true, 0x80000000, 31, 1000, 1000},
        {(uint64_t{1} << 20) + 0, (uint64_t{1} << 52) - 1, false, 0, 0, 0, 0},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(testing::Message() << row.sourceHz << " -> " << row.targetHz);
        // Zeroed because the failing rows expect 0 in both fields, which proves that nothing was
        // written. Converting with a multiplier of 0 then gives their 0 as well.
        RateConv_Ratio ratio = {};
        ASSERT_EQ(RateConv_ComputeRatio(row.sourceHz, row.targetHz, &ratio), row.ok);
        EXPECT_EQ(ratio.multiplier, row.multiplier);
        EXPECT_EQ(ratio.shift, row.shift);
        EXPECT_EQ(RateConv_Convert(ratio, row.count), row.converted);
    }
}

TEST(RateConv, ParametersJoinTwoPointsInTime) {
    RateConv_Params params;
    // The ratio 2 turns 5 into 10, so the addend is 90 and 6 becomes 12 + 90 = 102.
    ASSERT_TRUE(RateConv_ComputeParams(1000, 5, 2000, 100, &params));
    EXPECT_EQ(RateConv_Convert(params, 5), 100u);
    EXPECT_EQ(RateConv_Convert(params, 6), 102u);
    // Here 1000 becomes 2000, which is above the target's 100: the addend is -1900, and 1001
    // becomes 2002 - 1900 = 102.
    ASSERT_TRUE(RateConv_ComputeParams(1000, 1000, 2000, 100, &params));
    EXPECT_LT(params.addend, 0);
    EXPECT_EQ(RateConv_Convert(params, 1001), 102u);
}

}  // namespace
