/*
 * Checks the box functions with small tables and hand-computed results, mostly at the places where
 * they could go wrong: starts on an edge, empty spans, sums past 32 bits, and rounding below 0.
 * The clipping and block tests describe one axis per row and build whole regions from it. The
 * tests share nothing but kMax and can run in any order.
 */
#include "lib/svga/svga3dRegion.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

constexpr uint32_t kMax = 0xFFFFFFFF;

TEST(SVGA3dRegion, Clip) {
    // The second row starts right at the limit and the third is empty. In the last, kMax - 1 + 2
    // would wrap to 0 in 32 bits, yet one pixel is left.
    static constexpr struct {
        uint32_t x, width, limit;
        uint32_t left;  // 0: nothing
    } kCases[] = {{10, 20, 25, 15}, {10, 20, 10, 0}, {10, 0, 25, 0},
                  {0, kMax, 7, 7},  {5, kMax, 7, 2}, {kMax - 1, 2, kMax, 1}};
    for (const auto& row : kCases) {
        SCOPED_TRACE(testing::Message() << row.x << " + " << row.width << " in " << row.limit);
        // On each axis in turn.
        const Svga3dRegion regions[] = {{row.x, 0, 0, row.width, 1, 1},
                                        {0, row.x, 0, 1, row.width, 1},
                                        {0, 0, row.x, 1, 1, row.width}};
        // The other two axes are 1 long in an image of 1, so only the axis under test can change
        // the outcome.
        const Svga3dExtent extents[] = {{row.limit, 1, 1}, {1, row.limit, 1}, {1, 1, row.limit}};
        const Svga3dRegion expected[] = {{row.x, 0, 0, row.left, 1, 1},
                                         {0, row.x, 0, 1, row.left, 1},
                                         {0, 0, row.x, 1, 1, row.left}};
        for (int axis = 0; axis < 3; axis++) {
            Svga3dRegion out;
            ASSERT_EQ(SVGA3dRegion_Clip(extents[axis], regions[axis], &out), row.left != 0);
            // After false, `out` holds nothing to rely on, so it isn't compared.
            if (row.left != 0) {
                EXPECT_EQ(out, expected[axis]);
            }
            // Containment differs from clipping for empty regions: 10 + 0 in 25 is inside, though
            // clipping it leaves nothing.
            EXPECT_EQ(SVGA3dRegion_IsInside(regions[axis], extents[axis]),
                      row.x <= row.limit && row.width <= row.limit - row.x);
        }
    }
}

TEST(SVGA3dRegion, ClipCopy) {
    const Svga3dExtent source = {10, 10, 1}, destination = {8, 20, 1};
    const Svga3dCopyRegion copy = {4, 6, 0, 9, 9, 9, 2, 3, 0};
    Svga3dCopyRegion out;
    ASSERT_TRUE(SVGA3dCopyRegion_Clip(&source, &destination, copy, &out));
    // Each axis is cut by a different limit: the width by the destination, 8 - 4 = 4, the height
    // by the source, 10 - 3 = 7, and the depth by both, to 1.
    EXPECT_EQ(out, (Svga3dCopyRegion{4, 6, 0, 4, 7, 1, 2, 3, 0}));
    ASSERT_TRUE(SVGA3dCopyRegion_Clip(nullptr, &destination, copy, &out));
    // Without a source only the destination limits the height, and 20 - 6 = 14 is more than the 9
    // asked for.
    EXPECT_EQ(out.height, 9u);
    EXPECT_FALSE(SVGA3dCopyRegion_Clip(&source, &destination, {0, 0, 0, 0, 1, 1, 10, 0, 0}, &out));
    // The source span 2 + 8 ends exactly at the width of 10; starting at 3, as in the next check,
    // passes it by one.
    EXPECT_TRUE(SVGA3dCopyRegion_IsInside({0, 0, 0, 8, 10, 1, 2, 0, 0}, source, destination));
    EXPECT_FALSE(SVGA3dCopyRegion_IsInside({0, 0, 0, 8, 10, 1, 3, 0, 0}, source, destination));
}

TEST(SVGA3dRegion, Overlaps) {
    const Svga3dRegion region = {0, 0, 0, 4, 4, 1};
    // The first region ends where the second begins, so they share no pixel; in the next check
    // they share just the one at (3, 3).
    EXPECT_FALSE(SVGA3dRegion_Overlaps(region, {4, 0, 0, 4, 4, 1}));
    EXPECT_TRUE(SVGA3dRegion_Overlaps(region, {3, 3, 0, 4, 4, 1}));
    // In 32 bits kMax - 1 + 4 would wrap to 2 and hide the overlap.
    EXPECT_TRUE(SVGA3dRegion_Overlaps({kMax - 1, 0, 0, 4, 4, 1}, {kMax, 0, 0, 4, 4, 1}));
    // Moved by one row, so rows 1 to 3 are both read and written.
    EXPECT_TRUE(SVGA3dCopyRegion_SelfOverlaps({0, 1, 0, 4, 4, 1, 0, 0, 0}));
}

TEST(SVGA3dRegion, Blocks) {
    const Svga3dExtent block = {4, 4, 1};
    static constexpr struct {
        uint32_t x, width;
        uint32_t blockX, blocks;
        bool isAligned;
    } kCases[] = {{3, 2, 0, 2, false},
                  {4, 4, 1, 1, true},
                  {0, 5, 0, 2, false},
                  {7, 1, 1, 1, false},
                  {8, 0, 2, 0, true}};
    for (const auto& row : kCases) {
        SCOPED_TRACE(testing::Message() << row.x << " + " << row.width);
        // The blocks are 1 deep, so z and depth have to come through unchanged.
        const Svga3dRegion region = {row.x, row.x, 1, row.width, row.width, 3};
        EXPECT_EQ(SVGA3dRegion_ToBlocks(block, region),
                  (Svga3dRegion{row.blockX, row.blockX, 1, row.blocks, row.blocks, 3}));
        EXPECT_EQ(SVGA3dRegion_IsBlockAligned(block, region), row.isAligned);
    }
    // Four pixels from 3 on touch two blocks, though they fill one in the destination.
    EXPECT_EQ(SVGA3dCopyRegion_ToBlocks(block, {4, 0, 0, 4, 4, 1, 3, 0, 0}),
              (Svga3dCopyRegion{1, 0, 0, 2, 1, 1, 0, 0, 0}));
}

TEST(SVGA3dRegion, Bounds) {
    // The second source ends at 0xFFFFFFF0 + 0x20, past 32 bits, and has to saturate. The other
    // maximums come from different copies: source height 7 + 1 = 8 from the second, source depth 6
    // from the first.
    const Svga3dCopyRegion copies[] = {{1, 2, 3, 4, 5, 6, 0xFFFFFFF0, 0, 0},
                                       {9, 0, 0, 0x20, 1, 1, 0xFFFFFFF0, 7, 0}};
    Svga3dExtent source, destination;
    SVGA3dCopyRegion_Bounds(copies, &source, &destination);
    EXPECT_EQ(source, (Svga3dExtent{kMax, 8, 6}));
    EXPECT_EQ(destination, (Svga3dExtent{41, 7, 9}));
    // `destination` still holds the earlier result, so this also shows that the bounds are set
    // anew and not grown.
    SVGA3dCopyRegion_Bounds({}, nullptr, &destination);
    EXPECT_EQ(destination, (Svga3dExtent{0, 0, 0}));
}

TEST(SVGA3dRegion, MipSizes) {
    std::vector<Svga3dExtent> sizes = {{8, 4, 1}, {4, 2, 1}, {2, 1, 1}, {1, 1, 1}};
    EXPECT_TRUE(SVGA3dExtent_CheckMipSizes(sizes, 4, false));
    // Four sizes can't be three levels of one face.
    EXPECT_FALSE(SVGA3dExtent_CheckMipSizes(sizes, 3, false));
    std::vector<Svga3dExtent> cube;
    for (int face = 0; face < 6; face++)
        cube.insert(cube.end(), sizes.begin(), sizes.end());
    EXPECT_TRUE(SVGA3dExtent_CheckMipSizes(cube, 4, true));
    // Spoils only the last level of the last face, which shows that the check gets that far.
    cube.back().width = 2;
    EXPECT_FALSE(SVGA3dExtent_CheckMipSizes(cube, 4, true));
    // A side of 8 has four levels, so a fifth is refused although its size of 1 is what MipLevel
    // returns.
    sizes.push_back({1, 1, 1});
    EXPECT_FALSE(SVGA3dExtent_CheckMipSizes(sizes, 5, false));
    // The number of sizes does match here, 0 for 0 levels, so the refusal comes from the level
    // count itself.
    EXPECT_FALSE(SVGA3dExtent_CheckMipSizes({}, 0, false));
    const Svga3dExtent empty = {0, 1, 1};
    EXPECT_FALSE(SVGA3dExtent_CheckMipSizes({&empty, 1}, 1, false));
}

TEST(SVGA3dBox, Map) {
    const Svga3dBox from = {10, 10, 0, 10, 10, 1};
    // Moves without limits of the boxes.
    EXPECT_EQ(SVGA3dBox_MapRegion(from, {-5, 0, 0, 10, 10, 1}, {12, 5, 0, 3, 4, 1}),
              (Svga3dBox{-3, -5, 0, 3, 4, 1}));
    // A third of the size, rounded outwards on both sides of 0.
    const Svga3dBox third = {0, 0, 0, 3, 3, 1};
    // On y the region runs from 9 to 11: -3 / 10 goes down to -1 and 3 / 10 up to 1, which makes a
    // height of 2.
    EXPECT_EQ(SVGA3dBox_MapRegion(from, third, {11, 9, 0, 5, 2, 1}),
              (Svga3dBox{0, -1, 0, 2, 2, 1}));
    EXPECT_EQ(SVGA3dBox_MapPoint(from, third, {9, 19, 0}), (Svga3dPoint{-1, 2, 0}));
    // The largest possible values saturate.
    const Svga3dBox tiny = {INT32_MIN, 0, 0, 1, 1, 1}, huge = {INT32_MAX, 0, 0, kMax, 2, 1};
    // The distance of 2^32 - 1 is multiplied by kMax, which no 64-bit signed product could hold.
    EXPECT_EQ(SVGA3dBox_MapPoint(tiny, huge, {INT32_MAX, 0, 0}).x, INT32_MAX);
    EXPECT_EQ(
        SVGA3dBox_MapPoint({INT32_MAX, 0, 0, 1, 1, 1}, {0, 0, 0, kMax, 2, 1}, {INT32_MIN, 0, 0}).x,
        INT32_MIN);
    // With no size to scale by, the point itself has no influence.
    EXPECT_EQ(SVGA3dBox_MapPoint({0, 0, 0, 0, 0, 0}, {7, 8, 9, 1, 1, 1}, {5, 5, 5}),
              (Svga3dPoint{7, 8, 9}));
}

}  // namespace
