/*
 * Checks the conversions against values worked out by hand. The table of true colour cases goes
 * through both the rectangle and the single pixel function, which should agree except for alpha.
 * Further tests cover palettes, the exchange of red and blue, the supported modes, and the depths
 * that must end the process.
 */
#include "lib/raster/rasterConv.h"

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

namespace {

constexpr uint32_t kWidth = 7;  // odd, so that vectorised loops have a rest

// The cases aim at the edges of formats: bit 15 that no channel owns, the extra green bit of depth
// 16, alpha kept from 32 to 32 bits, and depth 3 copied to itself though it can't be converted.
TEST(RasterConv, Pixels) {
    static constexpr struct {
        uint32_t from, to;
        uint32_t pixel, result;
    } kCases[] = {
        {15, 32, 0x7FFF, 0xFFFFFFFF},     {15, 32, 0x0000, 0xFF000000},
        {15, 32, 0x4210, 0xFF848484},     {15, 32, 0x8000, 0xFF000000},
        {15, 16, 0x0200, 0x0420},         {15, 16, 0x8000, 0},
        {15, 24, 0x7C00, 0xFF0000},       {15, 8, 0x7C00, 0x07},
        {16, 32, 0xF800, 0xFFFF0000},     {16, 32, 0x07E0, 0xFF00FF00},
        {16, 15, 0xFFFF, 0x7FFF},         {16, 15, 0x0020, 0},
        {24, 16, 0x0000FF, 0x001F},       {24, 32, 0x123456, 0xFF123456},
        {24, 15, 0xFF0000, 0x7C00},       {32, 8, 0x00FF0000, 0x07},
        {32, 8, 0x0000FF00, 0x38},        {32, 8, 0x000000FF, 0xC0},
        {32, 6, 0x00FFFFFF, 0x3F},        {32, 6, 0x00C08040, 0x39},
        {32, 3, 0x00808080, 0xA4},        {32, 24, 0xAB123456, 0x123456},
        {32, 32, 0xAB123456, 0xAB123456}, {3, 3, 0x5A, 0x5A},
    };
    for (const auto& row : kCases) {
        SCOPED_TRACE(testing::Message()
                     << row.from << " to " << row.to << ", 0x" << std::hex << row.pixel);
        const uint32_t fromSize = (row.from + 7) / 8;
        const uint32_t toSize = (row.to + 7) / 8;
        // One row of pixels, at (1, 1) in the source and at (2, 1) in the destination.
        std::vector<uint8_t> source(2 * 48);
        // Rows are 48 bytes apart, enough for (2 + 7) * 4 = 36. The filler shows writes outside
        // the rectangle, because the whole buffer is compared below.
        std::vector<uint8_t> destination(3 * 48, 0xEE);
        for (uint32_t i = 0; i < kWidth; i++) {
            // Takes the low bytes of the number, which come first on a little-endian machine; for
            // depth 24 that gives blue, green, red.
            memcpy(source.data() + 48 + (1 + i) * fromSize, &row.pixel, fromSize);
        }
        std::vector<uint8_t> expected = destination;
        for (uint32_t i = 0; i < kWidth; i++) {
            memcpy(expected.data() + 48 + (2 + i) * toSize, &row.result, toSize);
        }
        Raster_ConvertPixels(destination.data(), 48, row.to, source.data(), 48, row.from, nullptr,
                             1, 1, 2, 1, kWidth, 1);
        EXPECT_EQ(destination, expected);
        // Single values have no alpha of their own.
        const uint32_t one = row.to == 32 && row.from < 32 ? row.result & 0xFFFFFF : row.result;
        // For depth 24 the high byte isn't compared: 0xAB123456 from depth 32 comes back with its
        // 0xAB.
        EXPECT_EQ(Raster_ConvertOnePixel(row.pixel, row.from, row.to, nullptr) &
                      (row.to == 24 ? 0xFFFFFF : ~0u),
                  one);
    }
}

TEST(RasterConv, Palettes) {
    uint32_t palette[256] = {};
    // An alpha other than 0xFF shows that the palette's own is kept.
    palette[200] = 0x80FF8001;
    const std::vector<uint8_t> source(kWidth, 200);
    uint32_t colors[kWidth] = {};
    Raster_ConvertIndexedTo32(colors, sizeof colors, source.data(), kWidth, palette, 0, 0, 0, 0,
                              kWidth, 1);
    EXPECT_EQ(std::vector<uint32_t>(colors, colors + kWidth),
              std::vector<uint32_t>(kWidth, palette[200]));
    // One more byte than a pixel of depth 24 has; the last must remain 0.
    uint8_t bytes[4] = {};
    Raster_ConvertPixels(bytes, 4, 24, source.data(), kWidth, 8, palette, 0, 0, 0, 0, 1, 1);
    EXPECT_EQ(std::vector<uint8_t>(bytes, bytes + 4), (std::vector<uint8_t>{0x01, 0x80, 0xFF, 0}));
    uint16_t pixel = 0;
    Raster_ConvertPixels(&pixel, 2, 16, source.data(), kWidth, 8, palette, 0, 0, 0, 0, 1, 1);
    // Red 0xFF gives 0xF800, green 0x80 gives 0x0400, and blue 0x01 is too small for five bits.
    EXPECT_EQ(pixel, 0xFC00);
    EXPECT_EQ(Raster_ConvertOnePixel(200, 8, 16, palette), 0xFC00u);
    EXPECT_EQ(Raster_ConvertOnePixel(200, 8, 32, palette), palette[200]);
}

TEST(RasterConv, SwapsRedAndBlue) {
    const uint8_t source[] = {1, 2, 3, 4, 5, 6, 7, 8};
    uint8_t result[8] = {};
    Raster_SwapRedBlue(result, 8, source, 8, 4, 0, 0, 0, 0, 2, 1);
    EXPECT_EQ(std::vector<uint8_t>(result, result + 8),
              (std::vector<uint8_t>{3, 2, 1, 4, 7, 6, 5, 8}));
    // Starts at the second pixel, which is bytes 4, 5 and 6. The fourth byte of the result is
    // still the 4 from the call before.
    Raster_SwapRedBlue(result, 8, source, 8, 3, 1, 0, 0, 0, 1, 1);
    EXPECT_EQ(std::vector<uint8_t>(result, result + 4), (std::vector<uint8_t>{6, 5, 4, 4}));
}

TEST(RasterConv, Modes) {
    EXPECT_TRUE(Raster_IsModeSupported(15, 16, false));
    EXPECT_TRUE(Raster_IsModeSupported(24, 32, false));
    // Depth 77 is no format, which shows that indexed modes ignore it.
    EXPECT_TRUE(Raster_IsModeSupported(77, 8, true));
    EXPECT_FALSE(Raster_IsModeSupported(32, 32, false));
    EXPECT_FALSE(Raster_IsModeSupported(8, 8, false));
    EXPECT_FALSE(Raster_IsModeSupported(16, 16, true));
}

TEST(RasterConvDeathTest, UnknownDepths) {
    uint32_t pixel = 0;
    // The pixel serves as source, destination and, in one case, palette. That is enough, as the
    // process ends before any of them is read.
    const auto convert = [&pixel](uint32_t to, uint32_t from, const uint32_t* palette) {
        Raster_ConvertPixels(&pixel, 4, to, &pixel, 4, from, palette, 0, 0, 0, 0, 1, 1);
    };
    EXPECT_DEATH(convert(32, 16, &pixel), "invalid depth for pseudo color 16\n");
    EXPECT_DEATH(convert(32, 8, nullptr), "invalid source depth 8\n");
    EXPECT_DEATH(convert(17, 32, nullptr), "convert pixels invalid depth 17\n");
    EXPECT_DEATH(Raster_ConvertOnePixel(0, 8, 32, nullptr), "one pixel invalid source depth 8\n");
}

}  // namespace
