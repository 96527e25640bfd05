#include "lib/misc/fixedPoint.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

TEST(FixedPoint, Logarithms) {
    const struct {
        uint64_t value;
        int32_t numerator;
    } cases[] = {{0, -65'536}, {1, 0}, {3, 103'872}, {256, 524'288}, {257, 524'288 + 368}};
    int32_t numerator, denominator;
    for (const auto& c : cases) {
        FixedPoint_Log2(c.value, &numerator, &denominator);
        EXPECT_EQ(numerator, c.numerator) << c.value;
        EXPECT_EQ(denominator, 65'536);
    }
    for (uint64_t value = 1; value < uint64_t{1} << 62; value += value / 3 + 1) {
        FixedPoint_Log2(value, &numerator, &denominator);
        // Between rows of the table the curve is taken for a line.
        EXPECT_NEAR(double(numerator) / denominator, std::log2(value), 1e-4) << value;
        FixedPoint_Log10(value, &numerator, &denominator);
        EXPECT_NEAR(double(numerator) / denominator, std::log10(value), 1e-4) << value;
    }
    FixedPoint_Log2(UINT64_MAX, &numerator, &denominator);
    EXPECT_EQ(numerator, 63 * 65'536 + 65'351);
}

}  // namespace
