/*
 * Checks the scaler with small pictures whose results can be calculated, with noise, and with one
 * drawn scene that is compared to a stored picture. Sizes are chosen so that the different methods
 * get used: copying, doubling, nearest, linear and averaging. A method is picked for each axis on
 * its own, so several tests scale width and height by different factors. Most go through one
 * helper that scales a whole picture without clipping.
 */
#include "lib/raster/rasterScale.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <vector>

#include "lib/raster/testing/pictures.h"

namespace {

// Rows are packed, so the stride is four bytes for each pixel of the width.
struct Picture {
    Picture(int32_t width, int32_t height, uint32_t pixel = 0)
        : width(width), height(height), pixels(size_t(width) * height, pixel) {}
    miBox Box() const { return {0, 0, width, height}; }
    uint32_t Stride() const { return static_cast<uint32_t>(width) * 4; }

    int32_t width;
    int32_t height;
    std::vector<uint32_t> pixels;
};

Picture Noise(int32_t width, int32_t height) {
    Picture picture(width, height);
    // The seed depends on the size alone, so a failure can be repeated with the same pixels.
    std::mt19937 random(width * 1000 + height);
    for (uint32_t& pixel : picture.pixels) {
        pixel = random();
    }
    return picture;
}

Picture Scaled(const Picture& source, int32_t width, int32_t height, RasterFilter filter) {
    Picture result(width, height);
    Raster_ScaleImage(result.pixels.data(), result.Stride(), result.Box(), result.Box(),
                      source.pixels.data(), source.Stride(), source.Box(), filter);
    return result;
}

// A step of exactly one pixel selects copying before the filter is looked at, so Smooth must not
// blur here either.
TEST(RasterScale, TheSameSizeIsACopy) {
    const Picture source = Noise(13, 7);
    EXPECT_EQ(Scaled(source, 13, 7, RasterFilter::Nearest).pixels, source.pixels);
    EXPECT_EQ(Scaled(source, 13, 7, RasterFilter::Smooth).pixels, source.pixels);
}

// Doubling makes the step half a pixel. Smooth starts at 1/4 - 1/2 = -1/4, which takes the first
// pixel as it is, and goes on at 1/4, 3/4, 5/4 and so on. At 9/4 the channels 0x80 and 0xFF give
// (128 * 192 + 255 * 64) / 256 = 159.75, cut to 0x9F. The last position, 13/4, is past the last
// pixel and takes that one unmixed.
TEST(RasterScale, Weights) {
    Picture source(4, 1);
    source.pixels = {0x00000000, 0x40404040, 0x80808080, 0xFF00FF00};
    EXPECT_EQ(Scaled(source, 8, 1, RasterFilter::Nearest).pixels,
              (std::vector<uint32_t>{0, 0, 0x40404040, 0x40404040, 0x80808080, 0x80808080,
                                     0xFF00FF00, 0xFF00FF00}));
    // The ends are the source's own, and what is between is mixed by a quarter and three quarters.
    EXPECT_EQ(Scaled(source, 8, 1, RasterFilter::Smooth).pixels,
              (std::vector<uint32_t>{0, 0x10101010, 0x30303030, 0x50505050, 0x70707070, 0x9F609F60,
                                     0xDF20DF20, 0xFF00FF00}));
}

// Each pixel of a smaller picture is the average of its own part of the source, and no pixel of the
// source is lost, at no edge.
TEST(RasterScale, SmallerPicturesAreMadeOfAllPixels) {
    // Factors from 2 up are averaged. A row tests the horizontal sums and a column the vertical
    // ones, which are separate code.
    for (const int32_t factor : {2, 3, 4, 7, 16}) {
        for (const bool isColumn : {false, true}) {
            SCOPED_TRACE(testing::Message() << factor << (isColumn ? " down" : " across"));
            constexpr int32_t kSize = 4;
            for (int32_t lit = 0; lit < kSize * factor; lit++) {
                Picture source = isColumn ? Picture(1, kSize * factor) : Picture(kSize * factor, 1);
                source.pixels[static_cast<size_t>(lit)] = 0xFFFFFFFF;
                const Picture scaled = isColumn ? Scaled(source, 1, kSize, RasterFilter::Smooth)
                                                : Scaled(source, kSize, 1, RasterFilter::Smooth);
                for (int32_t i = 0; i < kSize; i++) {
                    // One lit pixel adds 255 / factor to the pixel that covers it and nothing to
                    // the others. The weights are whole numbers that add up to 256, so they can
                    // differ by one: for a factor of 3 they are 85, 86 and 85. The tolerance of 2
                    // allows for that.
                    EXPECT_NEAR(scaled.pixels[static_cast<size_t>(i)] & 0xFF,
                                i == lit / factor ? 255 / factor : 0, 2)
                        << lit << ", " << i;
                }
            }
        }
    }
}

// However much a picture shrinks or grows, its brightness stays.
TEST(RasterScale, KeepsAPlainColor) {
    // The colour must come back exactly. Weights add up to 256, so a channel v gives (256 * v +
    // 128) >> 8 = v when averaged, and mixing two equal pixels gives v too. The sizes lie on both
    // sides of the change from linear to averaging, which comes at 150 across and at 100 down.
    const Picture source(300, 200, 0xFE80017F);
    for (const int32_t size : {1, 2, 3, 7, 99, 100, 101, 150, 199, 201, 450}) {
        const Picture scaled = Scaled(source, size, size, RasterFilter::Smooth);
        EXPECT_EQ(scaled.pixels, Picture(size, size, 0xFE80017F).pixels) << size;
    }
}

TEST(RasterScale, AClipGivesTheSamePixels) {
    const Picture source = Noise(50, 40);
    for (const RasterFilter filter : {RasterFilter::Nearest, RasterFilter::Smooth}) {
        // These pairs shrink one axis while the other grows, shrink both, or double both. For 100
        // the clip starts at column 33, in the middle of a doubled source pixel, so the nearest
        // filter has to write a single pixel before the pairs.
        for (const auto& [width, height] : {std::pair{120, 25}, {20, 90}, {9, 7}, {100, 80}}) {
            const Picture whole = Scaled(source, width, height, filter);
            Picture part(width, height, 0xEE);
            const miBox clip = {width / 3, height / 4, width - 2, height - 1};
            Raster_ScaleImage(part.pixels.data(), part.Stride(), part.Box(), clip,
                              source.pixels.data(), source.Stride(), source.Box(), filter);
            for (int32_t y = 0; y < height; y++) {
                for (int32_t x = 0; x < width; x++) {
                    const size_t i = size_t(y) * width + x;
                    // Outside the clip the fill value must survive, which shows that nothing is
                    // written there.
                    ASSERT_EQ(part.pixels[i],
                              Rect_ContainsPoint(clip, {x, y}) ? whole.pixels[i] : 0xEE)
                        << x << ", " << y << " of " << width << " x " << height;
                }
            }
            // This clip has no width, so the call must return before it uses the null images.
            Raster_ScaleImage(nullptr, 0, part.Box(), {5, 5, 5, 9}, nullptr, 0, source.Box(),
                              filter);
        }
    }
}

// A disc with a fine grid, smaller and larger, side by side.
TEST(RasterScale, LooksRight) {
    Picture source(64, 64);
    for (int32_t y = 0; y < 64; y++) {
        for (int32_t x = 0; x < 64; x++) {
            const bool isInside = std::hypot(x - 31.5, y - 31.5) < 28;
            const bool isOnGrid = x % 8 == 0 || y % 8 == 0;
            // The grid lines are one pixel wide and show uneven sampling, the disc shows its edge,
            // and the ramp outside it shows steps. The ramp reaches 63 * 4 = 252, which fits its
            // channel.
            source.pixels[y * 64 + x] = isOnGrid ? 0xFFFFFF : isInside ? 0x3070D0 : x * 4 << 16;
        }
    }
    Picture all(230, 110, 0x404040);
    // The box is also the clip, so it is drawn whole. The six boxes below don't touch, and none
    // hides a part of another.
    const auto place = [&](int32_t x, int32_t y, int32_t size, RasterFilter filter) {
        const miBox box = {x, y, x + size, y + size};
        Raster_ScaleImage(all.pixels.data(), all.Stride(), box, box, source.pixels.data(),
                          source.Stride(), source.Box(), filter);
    };
    place(5, 5, 100, RasterFilter::Smooth);
    place(110, 5, 45, RasterFilter::Smooth);
    place(160, 5, 20, RasterFilter::Smooth);
    place(185, 5, 40, RasterFilter::Nearest);
    place(110, 55, 50, RasterFilter::Smooth);
    place(165, 55, 50, RasterFilter::Nearest);
    // The order in which the compiler adds up floats may change the last bit.
    ExpectPicture("sizes", PictureOf(all.pixels.data(), all.width, all.height, all.Stride()), 1);
}

// Each pixel holds its own column, so a result tells which one was read. With 16 bits of fraction,
// columns from 32768 on would overflow a signed 32-bit position, and both checks read beyond that.
TEST(RasterScale, PositionsInWidePicturesDontWrap) {
    Picture source(40000, 1);
    for (int32_t x = 0; x < source.width; x++) {
        source.pixels[x] = x;
    }
    const Picture scaled = Scaled(source, 60000, 1, RasterFilter::Nearest);
    EXPECT_EQ(scaled.pixels[59999], 39999u);
    // 51000 * 2 / 3 is exactly 34000. The step is rounded up; rounded down, the position would
    // fall just short and read 33999.
    EXPECT_EQ(scaled.pixels[51000], 34000u);
}

}  // namespace
