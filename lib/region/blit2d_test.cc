/*
 * Checks tile bitmaps and copies against results worked out by hand. Pictures hold random pixels
 * from fixed seeds, and SpecOf describes a copy between two of them. The tests change a few pixels
 * or fields and compare the whole destination, so a write in the wrong place shows up as well as a
 * missing one.
 */
#include "lib/region/blit2d.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>
#include <vector>

namespace {

using testing::ElementsAre;

// 100 pixels in tiles of 8 make 13 columns, which take 2 bytes a row, and 50 make 7 rows. All 13 *
// 7 = 91 tiles are counted, without the 3 spare bits of each row.
TEST(TileBitmap, Sizes) {
    auto bitmap = TileBitmap_CreateWithData(100, 50, 8);
    ASSERT_TRUE(bitmap);
    EXPECT_EQ(bitmap->cols, 13u);
    EXPECT_EQ(bitmap->rows, 7u);
    EXPECT_EQ(bitmap->rowBytes, 2u);
    EXPECT_EQ(bitmap->data.size(), 14u);
    TileBitmap_SetAll(&*bitmap);
    EXPECT_EQ(TileBitmap_CountSet(*bitmap), 91u);
    TileBitmap_ClearAll(&*bitmap);
    EXPECT_EQ(TileBitmap_CountSet(*bitmap), 0u);

    // One byte short of the 14 for 7 rows; a height of 48 needs only 6 rows, 12 bytes.
    std::vector<uint8_t> buffer(13);
    EXPECT_FALSE(TileBitmap_CreateOnBuffer(buffer, 100, 50, 8));
    EXPECT_TRUE(TileBitmap_CreateOnBuffer(buffer, 100, 48, 8));
    EXPECT_FALSE(TileBitmap_CreateWithData(100, 50, 0));
    EXPECT_FALSE(TileBitmap_CreateWithData(UINT32_MAX, UINT32_MAX, 1));
}

// 30 by 24 pixels have 4 by 3 tiles, so each row is one byte. The box from 23 to 999 touches
// column 2 with its first pixels and is cut at the right edge, which gives bits 2 and 3, 0xC. The
// last two boxes, one empty and one wholly to the left, mark nothing.
TEST(TileBitmap, MarksWhatABoxTouches) {
    static constexpr struct {
        miBox box;
        uint8_t rows[3];
    } kCases[] = {
        {{0, 0, 8, 8}, {1, 0, 0}},        {{7, 7, 9, 9}, {3, 3, 0}}, {{-5, -5, 1, 99}, {1, 1, 1}},
        {{23, 16, 999, 17}, {0, 0, 0xC}}, {{5, 5, 5, 9}, {0, 0, 0}}, {{-9, 0, -1, 8}, {0, 0, 0}},
    };
    for (const auto& row : kCases) {
        auto bitmap = TileBitmap_CreateWithData(30, 24, 8);
        TileBitmap_SetBox(&*bitmap, row.box);
        EXPECT_THAT(bitmap->data, testing::ElementsAreArray(row.rows))
            << row.box.x1 << ", " << row.box.y1;
    }
}

// A picture in memory that has just the size for it, so that sanitizers see a step outside.
struct Picture {
    Picture(int32_t width, int32_t height, uint32_t seed)
        : width(width), pixels(size_t(width) * height) {
        std::mt19937 random(seed);
        // The set bit keeps byte 3 from being 0 by chance, so clearing it always changes the
        // pixel.
        std::generate(pixels.begin(), pixels.end(), [&random] { return random() | 0x01000000; });
    }
    int32_t width;
    std::vector<uint32_t> pixels;
};

// Both sizes come from `from`, so the two pictures need the same number of pixels, also when one
// is turned.
BlitSpec2D SpecOf(Picture* to, const Picture& from) {
    const auto bytes = from.pixels.size() * 4;
    return {.dst = to->pixels.data(),
            .dstPitch = to->width * 4,
            .dstSize = bytes,
            .src = from.pixels.data(),
            .srcPitch = from.width * 4,
            .srcSize = bytes,
            .bpp = 32,
            .width = from.width,
            .height = static_cast<int32_t>(from.pixels.size()) / from.width};
}

// Tile 0 differs only in byte 3 and isn't copied. Tile 1 differs in its first row and is copied
// whole. The last tile of the second row differs in colour only at row 15, so just that row is
// copied.
TEST(Blit, CopiesTilesThatDiffer) {
    constexpr int32_t kWidth = 30;  // the last column of tiles is narrower, the last row lower
    const Picture source(kWidth, 20, 1);
    for (const bool clearXChannel : {false, true}) {
        Picture copy = source;
        auto tiles = TileBitmap_CreateWithData(kWidth, 20, 8);
        TileBitmap_SetAll(&*tiles);
        tiles->data[2] = 0xF7;                        // not the last tile of the last row
        copy.pixels[0] ^= 0xFF000000;                 // only what isn't colour
        copy.pixels[8] ^= 1;                          // the first row of a tile
        copy.pixels[8 + 3 * kWidth] ^= 0xFF000000;    // and one further down
        copy.pixels[15 * kWidth + 29] ^= 0x800000;    // the last row of a tile
        copy.pixels[13 * kWidth + 29] ^= 0xFF000000;  // and one above it
        copy.pixels[19 * kWidth + 29] ^= 1;           // in the tile that isn't marked
        // Taken after the changes, because whatever isn't copied must keep them, such as row 13
        // and the unmarked tile.
        std::vector<uint32_t> expected = copy.pixels;
        const auto expectCopied = [&](int32_t x1, int32_t y1, int32_t x2, int32_t y2) {
            for (int32_t y = y1; y < y2; y++) {
                for (int32_t x = x1; x < x2; x++) {
                    const size_t i = y * kWidth + x;
                    expected[i] = source.pixels[i] & (clearXChannel ? 0x00FFFFFF : 0xFFFFFFFF);
                }
            }
        };
        expectCopied(8, 0, 16, 8);
        expectCopied(24, 15, 30, 16);

        BlitSpec2D spec = SpecOf(&copy, source);
        spec.compare = true;
        spec.clearXChannel = clearXChannel;
        ASSERT_TRUE(Blit_Copy2D(spec, &*tiles));
        EXPECT_EQ(copy.pixels, expected);
        // 0xF2 and 0xF8 are bit 1 and bit 3 with the four spare bits; in the last row no marked
        // tile differed.
        EXPECT_THAT(tiles->data, ElementsAre(0xF2, 0xF8, 0xF0));  // spare bits stay

        // Without comparing, marked tiles are copied and stay marked.
        spec.compare = false;
        tiles->data[0] = tiles->data[1] = 0;
        tiles->data[2] = 0x08;
        ASSERT_TRUE(Blit_Copy2D(spec, &*tiles));
        expectCopied(24, 16, 30, 20);
        EXPECT_EQ(copy.pixels, expected);
        EXPECT_THAT(tiles->data, ElementsAre(0, 0, 0x08));
    }
}

TEST(Blit, Rotates) {
    Picture source(3, 2, 0);
    source.pixels = {1, 2, 3, 4, 5, 6};
    static const struct {
        BlitRotation rotation;
        int32_t width;
        std::vector<uint32_t> pixels;
    } kCases[] = {
        {BlitRotation::None, 3, {1, 2, 3, 4, 5, 6}},
        {BlitRotation::Rotate90, 2, {3, 6, 2, 5, 1, 4}},
        {BlitRotation::Rotate180, 3, {6, 5, 4, 3, 2, 1}},
        {BlitRotation::Rotate270, 2, {4, 1, 5, 2, 6, 3}},
    };
    for (const auto& row : kCases) {
        for (const bool hasTiles : {false, true}) {
            Picture copy(row.width, 6 / row.width, 5);
            BlitSpec2D spec = SpecOf(&copy, source);
            spec.rotate = row.rotation;
            spec.compare = true;
            auto tiles = TileBitmap_CreateWithData(3, 2, 2);
            TileBitmap_SetAll(&*tiles);
            ASSERT_TRUE(Blit_Copy2D(spec, hasTiles ? &*tiles : nullptr));
            EXPECT_EQ(copy.pixels, row.pixels) << static_cast<int>(row.rotation);
            // Compares with the turned result, and so checks that AreSame finds the pixels where
            // Copy has put them.
            ASSERT_TRUE(Blit_Copy2D(spec, &*tiles));
            EXPECT_EQ(TileBitmap_CountSet(*tiles), 0u);  // nothing differs now
        }
    }
}

// Each change breaks one rule of a good spec. The rows have no padding, so one byte less of memory
// is enough. After a quarter turn a row is 20 pixels or 80 bytes, one more than the pitch of 79.
TEST(Blit, RefusesWhatDoesNotFit) {
    const Picture source(30, 20, 1);
    Picture copy(30, 20, 2);
    const std::vector<uint32_t> before = copy.pixels;
    auto otherTiles = TileBitmap_CreateWithData(60, 20, 8);
    const BlitSpec2D good = SpecOf(&copy, source);
    const auto refuses = [&good](auto change) {
        BlitSpec2D spec = good;
        change(&spec);
        return !Blit_Copy2D(spec, nullptr);
    };
    EXPECT_TRUE(refuses([](BlitSpec2D* spec) { spec->width = 0; }));
    EXPECT_TRUE(refuses([](BlitSpec2D* spec) { spec->height = -1; }));
    EXPECT_TRUE(refuses([](BlitSpec2D* spec) { spec->dstSize--; }));
    EXPECT_TRUE(refuses([](BlitSpec2D* spec) { spec->srcSize--; }));
    EXPECT_TRUE(refuses([](BlitSpec2D* spec) { spec->srcPitch = -120; }));
    EXPECT_TRUE(refuses(
        [](BlitSpec2D* spec) { spec->rotate = BlitRotation::Rotate90, spec->dstPitch = 79; }));
    EXPECT_TRUE(refuses([](BlitSpec2D* spec) { spec->bpp = 12; }));
    EXPECT_FALSE(Blit_Copy2D(good, &*otherTiles));
    EXPECT_EQ(copy.pixels, before);
}

// The source planes start at bytes 0, 24 and 32. The gaps in the expected values, such as from 3
// to 6, are the padding that is skipped.
TEST(Blit, CopiesPlanes) {
    std::vector<uint8_t> source(6 * 4 + 4 * 2 +
                                3 * 2);  // rows of 4, 2 and 2 with different padding
    for (size_t i = 0; i < source.size(); i++) {
        source[i] = static_cast<uint8_t>(i);
    }
    std::vector<uint8_t> copy(4 * 4 + 2 * 2 * 2);
    ASSERT_TRUE(Blit_CopyPlanar420(copy.data(), 4, copy.size(), source.data(), {6, 4, 3},
                                   source.size(), 4, 4));
    EXPECT_THAT(copy, ElementsAre(0, 1, 2, 3, 6, 7, 8, 9, 12, 13, 14, 15, 18, 19, 20, 21,  //
                                  24, 25, 28, 29,                                          //
                                  32, 33, 35, 36));
    // The first two planes take 20 of the 23 bytes, and the last one needs 4.
    EXPECT_FALSE(Blit_CopyPlanar420(copy.data(), 4, copy.size() - 1, source.data(), {6, 4, 3},
                                    source.size(), 4, 4));
}

}  // namespace
