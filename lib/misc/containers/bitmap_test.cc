/*
 * Runs random operations on the sparse bitmap and on a std::set side by side, then checks by its
 * size that nodes appear only where bits differ and stay afterwards.
 */
#include "lib/misc/containers/bitmap.h"

#include <gtest/gtest.h>

#include <random>
#include <set>

namespace {

TEST(Bitmap, AgreesWithASet) {
    std::mt19937 random{1};
    auto bitmap = Bitmap_Create();
    std::set<uint32_t> expected;
    // Around the borders of words, nodes and the whole.
    const uint32_t borders[] = {0, 32, 1 << 14, 1 << 23, 3u << 23, UINT32_MAX - 10};
    // The sum may wrap: -20 from border 0 gives indices just below 2^32, so both ends get tested.
    auto anyIndex = [&] { return borders[random() % 6] + random() % 40 - 20; };
    for (int i = 0; i < 5000; i++) {
        uint32_t index = anyIndex();
        bool value = random() % 2;
        // insert reports whether the index was new, erase how many it removed; both reveal the
        // former value.
        bool before = value ? !expected.insert(index).second : expected.erase(index) == 1;
        ASSERT_EQ(Bitmap_Set(bitmap.get(), index, value), before) << index;

        index = anyIndex();
        ASSERT_EQ(Bitmap_Test(bitmap.get(), index), expected.count(index) == 1);
        auto set = expected.upper_bound(index);
        ASSERT_EQ(Bitmap_NextBit(bitmap.get(), index, true), set == expected.end() ? index : *set);
        uint32_t clear = index;
        do {
            // Reaching 0 means that the index wrapped and no clear bit follows.
            clear++;
        } while (clear != 0 && expected.count(clear));
        ASSERT_EQ(Bitmap_NextBit(bitmap.get(), index, false), clear == 0 ? index : clear);
    }
}

TEST(Bitmap, TakesMemoryForMixedPartsOnly) {
    auto bitmap = Bitmap_Create();
    EXPECT_EQ(Bitmap_Size(bitmap.get()), 4104u);
    EXPECT_FALSE(Bitmap_Set(bitmap.get(), 5, true));
    EXPECT_TRUE(Bitmap_Set(bitmap.get(), 5, false));
    // The top node and one on each lower level; clearing the bit frees none.
    EXPECT_EQ(Bitmap_Size(bitmap.get()), 3 * 4104u);
    EXPECT_EQ(Bitmap_NextBit(bitmap.get(), UINT32_MAX, false), UINT32_MAX);
}

}  // namespace
