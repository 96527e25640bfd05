/*
 * Checks the raster operations against results worked out slowly, byte by byte, or written down as
 * constants. Noise fills the buffers from a seed, so a failure can be repeated with the same
 * bytes. Several tests compare whole buffers, not just the rectangle, so a stray write beside it
 * shows up as well. The expansion of bitmaps and the end of the process on unknown pixel sizes are
 * covered too.
 */
#include "lib/raster/rasterops.h"

#include <gtest/gtest.h>

#include <cstring>
#include <random>
#include <vector>

#include "lib/raster/bits2pixels.h"

namespace {

constexpr uint32_t kStride = 132;  // a multiple of every pixel's size
constexpr uint32_t kRows = 12;

std::vector<uint8_t> Noise(uint32_t seed) {
    std::mt19937 random(seed);
    std::vector<uint8_t> bytes(kStride * kRows);
    for (uint8_t& byte : bytes) {
        byte = static_cast<uint8_t>(random());
    }
    return bytes;
}

// The reference for the logical functions, which shares no arithmetic with the code under test.
// Numbers above 15 leave the destination as it is.
uint8_t Combine(uint32_t op, uint8_t s, uint8_t d) {
    // Bit by bit, from the truth table behind each number.
    static constexpr bool kTables[16][4] = {
        // S and D: 00, 01, 10, 11
        {0, 0, 0, 0}, {0, 0, 0, 1}, {0, 0, 1, 0}, {0, 0, 1, 1}, {0, 1, 0, 0}, {0, 1, 0, 1},
        {0, 1, 1, 0}, {0, 1, 1, 1}, {1, 0, 0, 0}, {1, 0, 0, 1}, {1, 0, 1, 0}, {1, 0, 1, 1},
        {1, 1, 0, 0}, {1, 1, 0, 1}, {1, 1, 1, 0}, {1, 1, 1, 1},
    };
    if (op > 15) {
        return d;
    }
    uint8_t result = 0;
    for (int bit = 0; bit < 8; bit++) {
        // The bit of S counts 2 and that of D counts 1. For op 6, S = 1 and D = 0 choose entry 2
        // of {0, 1, 1, 0}, which is 1. Each row of the table is its own number in binary.
        result |= kTables[op][(s >> bit & 1) * 2 + (d >> bit & 1)] << bit;
    }
    return result;
}

TEST(RasterOps, CopyAndFillForEveryFunctionAndPixelSize) {
    // Nine pixels make rows of 9, 18, 27 and 36 bytes, none a multiple of 8, so both the words and
    // the single bytes of CombineRow are used.
    constexpr uint32_t kWidth = 9;
    constexpr uint32_t kHeight = 5;
    constexpr uint32_t kPixel = 0x12F08DA7;
    // 16 and 17 stand for numbers that are no RasterOp.
    for (uint32_t op = 0; op <= 17; op++) {
        for (uint32_t size = 1; size <= 4; size++) {
            SCOPED_TRACE(testing::Message() << "op " << op << ", " << size << " bytes");
            const std::vector<uint8_t> source = Noise(op);
            std::vector<uint8_t> copied = Noise(100);
            std::vector<uint8_t> filled = copied;
            std::vector<uint8_t> expectedCopy = copied;
            std::vector<uint8_t> expectedFill = copied;
            for (uint32_t row = 0; row < kHeight; row++) {
                for (uint32_t i = 0; i < kWidth * size; i++) {
                    // The same corners as in the calls below: the destination at (2, 4), the
                    // source at (3, 1).
                    const size_t to = (4 + row) * kStride + 2 * size + i;
                    const size_t from = (1 + row) * kStride + 3 * size + i;
                    expectedCopy[to] = Combine(op, source[from], copied[to]);
                    expectedFill[to] =
                        Combine(op, static_cast<uint8_t>(kPixel >> i % size * 8), filled[to]);
                }
            }
            Raster_RopCopy(copied.data(), kStride, source.data(), kStride, size, 3, 1, op, 2, 4,
                           kWidth, kHeight);
            EXPECT_EQ(copied, expectedCopy);
            Raster_RopFill(filled.data(), kStride, size, kPixel, op, 2, 4, kWidth, kHeight);
            EXPECT_EQ(filled, expectedFill);
            // An empty rectangle must leave the result of the fill before it untouched.
            Raster_RopFill(filled.data(), kStride, size, kPixel, op, 2, 4, 0, kHeight);
            Raster_RopFill(filled.data(), kStride, size, kPixel, op, 2, 4, kWidth, 0);
            EXPECT_EQ(filled, expectedFill);
        }
    }
}

// Wherever a rectangle moves within its own buffer, the result is that of a copy by way of another.
TEST(RasterOps, OverlappingCopies) {
    // Two functions, since a plain copy goes through memmove and XOR through CombineRow.
    for (const uint32_t op : {RASTER_OP_COPY, RASTER_OP_XOR}) {
        for (int dy = -1; dy <= 1; dy++) {
            // Three pixels of 3 bytes are 9 bytes, so the shifts lie on both sides of the 8 bytes
            // of a Word.
            for (int dx = -3; dx <= 3; dx++) {
                SCOPED_TRACE(testing::Message() << "op " << op << " by " << dx << ", " << dy);
                std::vector<uint8_t> pixels = Noise(1);
                const std::vector<uint8_t> before = pixels;
                std::vector<uint8_t> expected = pixels;
                // The reference reads from `before`, a separate buffer, so the order of copying
                // can't affect it.
                Raster_RopCopy(expected.data(), kStride, before.data(), kStride, 3, 4, 4, op,
                               4 + dx, 4 + dy, 25, 6);
                Raster_RopCopy(pixels.data(), kStride, pixels.data(), kStride, 3, 4, 4, op, 4 + dx,
                               4 + dy, 25, 6);
                EXPECT_EQ(pixels, expected);
            }
        }
    }
    std::vector<uint8_t> whole = Noise(1);
    const std::vector<uint8_t> before = whole;
    // 33 pixels of 4 bytes fill the stride, so the 11 rows are joined into one memmove of 1452
    // bytes that overlaps itself.
    Raster_CopyRect(whole.data(), kStride, whole.data(), kStride, 4, 0, 0, 0, 1, kStride / 4,
                    kRows - 1);
    EXPECT_EQ(memcmp(whole.data() + kStride, before.data(), whole.size() - kStride), 0);
}

TEST(RasterOps, ContiguousRowsOfNothing) {
    std::vector<uint8_t> pixels = Noise(1);
    const std::vector<uint8_t> before = pixels;
    // The width fills the stride, so this takes the path that joins rows, where a height of 0 has
    // to survive.
    Raster_CopyRect(pixels.data(), kStride, pixels.data() + 8, kStride, 4, 0, 0, 0, 0, kStride / 4,
                    0);
    Raster_FillRect(pixels.data(), kStride, 4, 0, 0, 0, kStride / 4, 0);
    // A width of 0 equals a stride of 0, so five empty rows are joined into one empty row.
    Raster_FillRect(pixels.data(), 0, 4, 0, 0, 0, 0, 5);
    EXPECT_EQ(pixels, before);
}

TEST(RasterOps, AlphaAndColorKey) {
    uint32_t pixels[] = {0x11223344, 0xFFFFFFFF, 0x55667788, 0};
    // A stride of 8 makes the array 2 x 2 pixels, so column 1 is made of elements 1 and 3.
    Raster_SetAlpha(pixels, 8, 0x1AB, 1, 0, 1, 2);
    EXPECT_EQ(pixels[0], 0x11223344u);
    EXPECT_EQ(pixels[1], 0xABFFFFFFu);
    EXPECT_EQ(pixels[3], 0xAB000000u);

    const uint32_t source[] = {1, 2, 3};
    // From x = 1 on, the first two keys match once the top byte is masked off, and 0x10A doesn't.
    const uint32_t keys32[] = {0, 0xFF00000Au, 0x0000000A, 0x0000010A};
    uint32_t destination[4] = {};
    Raster_ColorKeyCopy(destination, source, keys32, 16, 12, 16, 0x7700000A, 1, 0, 3, 1, 32);
    EXPECT_EQ(std::vector<uint32_t>(destination, destination + 4),
              (std::vector<uint32_t>{0, 1, 2, 0}));
    // From x = 1 on, the keys are 7, 1 and 7. The 2 in the middle of the result is left from the
    // copy before.
    const uint8_t keys8[] = {7, 7, 1, 7};
    Raster_ColorKeyCopy(destination, source, keys8, 16, 12, 4, 7, 1, 0, 3, 1, 8);
    EXPECT_EQ(std::vector<uint32_t>(destination, destination + 4),
              (std::vector<uint32_t>{0, 1, 2, 3}));
}

TEST(RasterOps, PaddedSize) {
    // 0xFFFFFFE0 bits is the longest row that is accepted, and one bit more overflows. 0x10000 x
    // 0x10000 bits would wrap to 0 if multiplied in 32 bits.
    static constexpr struct {
        uint32_t width, height, depth, size;
    } kCases[] = {
        {1, 1, 1, 4},
        {33, 2, 1, 16},
        {3, 2, 24, 24},
        {0, 5, 32, 0},
        {0xFFFFFFE0, 1, 1, 0x1FFFFFFC},
        {0xFFFFFFE1, 1, 1, kRasterSizeOverflow},
        {0x10000, 1, 0x10000, kRasterSizeOverflow},
        {0x10000, 0x10000, 32, kRasterSizeOverflow},
    };
    for (const auto& row : kCases) {
        EXPECT_EQ(Raster_PaddedImageSize(row.width, row.height, row.depth), row.size)
            << row.width << " x " << row.height << " at " << row.depth;
    }
}

TEST(RasterOps, BitmapsStartAtTheHighestBit) {
    // Pixel 0 is bit 7 of the first byte and pixel 9 is bit 6 of the second. Only one row is asked
    // for, so the second row of pixels keeps its 0xEEEE.
    const uint8_t bitmap[] = {0x80, 0x40, 0xFF, 0xFF};
    uint16_t pixels[2][10];
    std::fill_n(&pixels[0][0], 20, 0xEEEE);
    Raster_BitsToPixels(bitmap, 2, pixels, sizeof pixels[0], 2, 10, 1, 0x12345, 0x6789A);
    EXPECT_EQ(pixels[0][0], 0x2345);
    EXPECT_EQ(pixels[0][1], 0x789A);
    EXPECT_EQ(pixels[0][8], 0x789A);
    EXPECT_EQ(pixels[0][9], 0x2345);
    EXPECT_EQ(pixels[1][0], 0xEEEE);
}

// GoogleTest runs suites whose names end in DeathTest before the others.
TEST(RasterOpsDeathTest, UnknownPixelSizes) {
    uint32_t pixel = 0;
    EXPECT_DEATH(Raster_FillRect(&pixel, 8, 5, 0, 0, 0, 1, 1),
                 "NOT_IMPLEMENTED lib/raster/rasterops:");
    EXPECT_DEATH(Raster_BitsToPixels(&pixel, 1, &pixel, 4, 3, 1, 1, 0, 0),
                 "NOT_IMPLEMENTED lib/raster/bits2pixels:");
}

}  // namespace
