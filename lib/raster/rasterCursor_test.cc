/*
 * Checks clipping, blending, drawing, scaling and mask conversion of pointers against values
 * worked out by hand. Most inputs are a few pixels, so each expected number can be followed on
 * paper. The tests share no state beyond a helper that builds a square alpha pointer. Calls that
 * must end the process run as death tests.
 */
#include "lib/raster/rasterCursor.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace {

// The hot spot is the same on both axes, so a test can swap x and y and expect the same numbers.
RasterCursor AlphaCursor(uint32_t size, uint32_t hotSpot, uint32_t pixel) {
    RasterCursor cursor{.hotSpotX = hotSpot, .hotSpotY = hotSpot, .width = size, .height = size};
    cursor.pixels.assign(size_t{size} * size, pixel);
    return cursor;
}

TEST(RasterCursor, IsClippedToTheScreen) {
    const RasterCursor cursor = AlphaCursor(16, 2, 0);
    // The image starts 2 pixels before the position given. At -1 it starts at -3, so 3 columns are
    // skipped and 13 remain; at 95 it starts at 93 and 7 fit. 102 and -14 are the first positions
    // where nothing is left, as the image then starts at 100 or ends at 0. The extremes would
    // overflow if the hot spot were subtracted in 32 bits.
    static constexpr struct {
        int32_t x;
        bool isVisible;
        uint32_t left, width, skipped;
    } kCases[] = {
        {52, true, 50, 16, 0},       {-1, true, 0, 13, 3},        {95, true, 93, 7, 0},
        {102, false, 0, 0, 0},       {-14, false, 0, 0, 0},       {-13, true, 0, 1, 15},
        {INT32_MIN, false, 0, 0, 0}, {INT32_MAX, false, 0, 0, 0},
    };
    for (const auto& row : kCases) {
        SCOPED_TRACE(row.x);
        RasterCursorClip clip;
        // Visibility is asserted first, because the fields of the clip are compared only for a
        // visible pointer.
        ASSERT_EQ(Raster_ClipCursor(100, 100, cursor, row.x, 50, &clip), row.isVisible);
        RasterCursorClip turned;
        ASSERT_EQ(Raster_ClipCursor(100, 100, cursor, 50, row.x, &turned), row.isVisible);
        if (row.isVisible) {
            EXPECT_EQ(clip.x, row.left);
            EXPECT_EQ(clip.width, row.width);
            EXPECT_EQ(clip.sourceX, row.skipped);
            EXPECT_EQ(clip.y, 48u);
            EXPECT_EQ(turned.y, row.left);
            EXPECT_EQ(turned.height, row.width);
            EXPECT_EQ(turned.sourceY, row.skipped);
        }
    }
}

TEST(RasterCursor, Blending) {
    // A result is the source plus the destination times (255 - alpha) / 255. In the third row
    // alpha is 0x80, so 127 of 255 stay: 0x40 + 0x7F = 0xBF where the destination was 0xFF, and
    // 0x40 where it was 0. The top byte is the destination's in each row.
    static constexpr struct {
        uint32_t source, destination, result;
    } kCases[] = {
        {0xFF102030, 0x77FFFFFF, 0x77102030},
        {0x00102030, 0x77FF0001, 0x77FF2031},  // adds, and stops at 255
        {0x80404040, 0x00FFFF00, 0x00BFBF40},
        {0x00000000, 0x12345678, 0x12345678},
    };
    for (const auto& row : kCases) {
        uint32_t pixel = row.destination;
        Raster_AlphaBlend(&pixel, 0, 0, 4, &row.source, 0, 0, 4, 1, 1);
        EXPECT_EQ(pixel, row.result) << std::hex << row.source;
    }
}

TEST(RasterCursor, IsDrawnOverTheScreenOrACopy) {
    // In order: black, white, the screen, the screen inverted.
    RasterCursor cursor{.type = RasterCursorType::Masks, .width = 4, .height = 1};
    // The highest bit is the leftmost pixel. The AND row 0011 and the XOR row 0101 give the four
    // combinations, one a pixel.
    const uint8_t masks[] = {0x30, 0x50};
    Raster_CursorSetMasks(&cursor, 1, 1, masks);
    const std::vector<uint32_t> expected = {0x11111111, 0,          0xFFFFFFFF,
                                            0x11111111, 0xEEEEEEEE, 0x11111111};

    std::vector<uint32_t> screen(6, 0x11111111);
    const std::vector<uint32_t> before = screen;
    const RasterCursorClip clip = {
        .x = 1, .y = 0, .width = 4, .height = 1, .sourceX = 0, .sourceY = 0};
    std::vector<uint32_t> copy(4);
    // This call must leave the screen alone, since the next one draws on the same pixels and
    // expects them unchanged.
    Raster_DrawCursor(screen.data(), 24, copy.data(), 16, cursor, clip);
    EXPECT_EQ(screen, before);
    // The clip starts at column 1 of the screen but at column 0 of the copy, hence the shift by
    // one.
    EXPECT_TRUE(std::equal(copy.begin(), copy.end(), expected.begin() + 1));
    Raster_DrawCursor(screen.data(), 24, nullptr, 0, cursor, clip);
    EXPECT_EQ(screen, expected);

    // One image, whose alpha is the AND mask.
    const uint32_t image[] = {0, 0x00FFFFFF, 0xFF000000, 0xFFFFFFFF};
    Raster_CursorSetMasks(&cursor, 16, 32, image);
    EXPECT_EQ(cursor.andPlane, (std::vector<uint32_t>{0, 0, 0xFFFFFFFF, 0xFFFFFFFF}));
}

TEST(RasterCursor, Scaling) {
    // The sizes agree with a border, on each side, of 3 source pixels for 2 and 0.5, and of 2 for
    // 1: (32 + 6) * 2 = 76 with the hot spot at (7 + 3) * 2 = 20, and 32 + 4 = 36 with it at 9.
    static constexpr struct {
        double scale;
        uint32_t size, hotSpot;
    } kCases[] = {{2, 76, 20}, {0.5, 19, 5}, {1, 36, 9}};
    for (const auto& row : kCases) {
        SCOPED_TRACE(row.scale);
        const RasterCursor cursor = AlphaCursor(32, 7, 0xFF0000FF);
        const auto scaled = Raster_ScaleCursor(cursor, row.scale, row.scale);
        EXPECT_EQ(scaled->width, row.size);
        EXPECT_EQ(scaled->height, row.size);
        EXPECT_EQ(scaled->hotSpotX, row.hotSpot);
        ASSERT_EQ(scaled->pixels.size(), size_t{row.size} * row.size);
        EXPECT_EQ(scaled->pixels[0], 0u);
        // The index is that of row size / 2 and column size / 2, the middle, where smoothing must
        // not change a plain colour.
        EXPECT_EQ(scaled->pixels[row.size / 2 * (row.size + 1)], 0xFF0000FFu);
    }
    RasterCursor masks{.type = RasterCursorType::Masks, .width = 8, .height = 8};
    masks.andPlane.assign(64, 0);
    masks.xorPlane.assign(64, 0x00FFFFFF);
    const auto scaled = Raster_ScaleCursor(masks, 1.5, 1.5);
    EXPECT_EQ(scaled->andPlane.front(), 0xFFFFFFFFu);  // the border keeps the screen
    EXPECT_EQ(scaled->xorPlane.front(), 0u);
    // A pixel that hides the screen must still have the full XOR colour. One with a mixed colour
    // at the edge would be counted on the left only.
    EXPECT_EQ(std::count(scaled->andPlane.begin(), scaled->andPlane.end(), 0u),
              std::count(scaled->xorPlane.begin(), scaled->xorPlane.end(), 0x00FFFFFFu));
}

TEST(RasterCursor, MasksOfMixedDepths) {
    const uint32_t andMask = 0x00000040;  // the second pixel
    // Three pixels of 16 bits take 6 bytes and are padded to 8, so the fourth element is padding.
    // Both planes together need 16 bytes, which is why 15 must fail below.
    const uint16_t xorMask[] = {0x1111, 0x2222, 0x3333, 0};
    uint16_t planes[8] = {};
    Raster_ConvertCursorMasks(3, 1, 1, &andMask, 16, xorMask, 16, planes, sizeof planes);
    EXPECT_EQ(std::vector<uint16_t>(planes, planes + 8),
              (std::vector<uint16_t>{0, 0xFFFF, 0, 0, 0x1111, 0x2222, 0x3333, 0}));
    EXPECT_DEATH(Raster_ConvertCursorMasks(3, 1, 1, &andMask, 16, xorMask, 16, planes, 15),
                 "VERIFY");
    EXPECT_DEATH(Raster_ConvertCursorMasks(3, 1, 1, &andMask, 8, xorMask, 16, planes, 16),
                 "NOT_IMPLEMENTED");
}

}  // namespace
