// Pixel operations on a screen of 1920 x 1080 pixels, beside what is quickest.
#include <benchmark/benchmark.h>
#include <pixman.h>

#include <cstring>
#include <vector>

#include "lib/raster/rasterConv.h"
#include "lib/raster/rasterCursor.h"
#include "lib/raster/rasterScale.h"
#include "lib/raster/rasterops.h"

namespace {

constexpr uint32_t kWidth = 1920;
constexpr uint32_t kHeight = 1080;
constexpr uint32_t kPixels = kWidth * kHeight;
constexpr uint32_t kStride = kWidth * 4 + 64;  // so that rows are copied one by one

// Both vectors are written from end to end when a Screens is made, ahead of the timed loop, so the
// first touch of their memory isn't part of the result.
struct Screens {
    std::vector<uint8_t> source = std::vector<uint8_t>(kStride * kHeight, 0x5A);
    std::vector<uint8_t> destination = std::vector<uint8_t>(kStride * kHeight);
};

void BM_CopyRect(benchmark::State& state) {
    Screens screens;
    for (auto _ : state) {
        Raster_CopyRect(screens.destination.data(), kStride, screens.source.data(), kStride, 4, 0,
                        0, 0, 0, kWidth, kHeight);
        // A barrier for the compiler: stores to memory that others can see must be done by here,
        // so they can't be put off or merged from one round to the next.
        benchmark::ClobberMemory();
    }
}
BENCHMARK(BM_CopyRect);

void BM_CopyRectByMemcpy(benchmark::State& state) {
    Screens screens;
    for (auto _ : state) {
        for (size_t y = 0; y < kHeight; y++) {
            memcpy(screens.destination.data() + y * kStride, screens.source.data() + y * kStride,
                   kWidth * 4);
        }
        benchmark::ClobberMemory();
    }
}
BENCHMARK(BM_CopyRectByMemcpy);

void BM_XorRect(benchmark::State& state) {
    Screens screens;
    for (auto _ : state) {
        Raster_RopCopy(screens.destination.data(), kStride, screens.source.data(), kStride, 4, 0, 0,
                       RASTER_OP_XOR, 0, 0, kWidth, kHeight);
        benchmark::ClobberMemory();
    }
}
BENCHMARK(BM_XorRect);

void BM_32To16(benchmark::State& state) {
    Screens screens;
    for (auto _ : state) {
        Raster_ConvertFrom32(screens.destination.data(), kWidth * 2, 16, screens.source.data(),
                             kStride, 0, 0, 0, 0, kWidth, kHeight);
        benchmark::ClobberMemory();
    }
}
BENCHMARK(BM_32To16);

void BM_32To16ByPlainLoop(benchmark::State& state) {
    Screens screens;
    for (auto _ : state) {
        for (size_t y = 0; y < kHeight; y++) {
            const auto* const from =
                reinterpret_cast<const uint32_t*>(screens.source.data() + y * kStride);
            auto* const to =
                reinterpret_cast<uint16_t*>(screens.destination.data() + y * kWidth * 2);
            for (size_t x = 0; x < kWidth; x++) {
                // Keeps the top 5, 6 and 5 bits of red, green and blue. The source's 0x5A5A5A5A
                // gives 0x5800 | 0x02C0 | 0x000B, which is 0x5ACB.
                to[x] = static_cast<uint16_t>((from[x] >> 8 & 0xF800) | (from[x] >> 5 & 0x07E0) |
                                              (from[x] >> 3 & 0x001F));
            }
        }
        benchmark::ClobberMemory();
    }
}
BENCHMARK(BM_32To16ByPlainLoop);

void BM_AlphaBlend(benchmark::State& state) {
    Screens screens;
    for (auto _ : state) {
        // The alpha byte of each source pixel is 0x5A, neither 0 nor 255, so no pixel is wholly
        // transparent or wholly opaque.
        Raster_AlphaBlend(screens.destination.data(), 0, 0, kStride, screens.source.data(), 0, 0,
                          kStride, kWidth, kHeight);
        benchmark::ClobberMemory();
    }
}
BENCHMARK(BM_AlphaBlend);

// From a quarter of the screen to all of it, or the other way round.
void Scale(benchmark::State& state, int32_t fromWidth, int32_t fromHeight, int32_t toWidth,
           int32_t toHeight) {
    // Both vectors have room for a full screen, whichever side is the smaller. A side of 960 x 540
    // uses the first quarter, with its rows packed.
    const std::vector<uint32_t> source(kPixels, 0x5A5A5A5A);
    std::vector<uint32_t> destination(kPixels);
    const miBox to = {0, 0, toWidth, toHeight};
    for (auto _ : state) {
        Raster_ScaleImage(destination.data(), toWidth * 4, to, to, source.data(), fromWidth * 4,
                          {0, 0, fromWidth, fromHeight}, RasterFilter::Smooth);
        benchmark::ClobberMemory();
    }
}
void BM_ScaleTwice(benchmark::State& state) { Scale(state, 960, 540, 1920, 1080); }
void BM_ScaleHalf(benchmark::State& state) { Scale(state, 1920, 1080, 960, 540); }
// One destination pixel is 4/3 of a source pixel wide, so the positions between source pixels
// repeat after three pixels. At twice the size they repeat after two, at half the size after one.
void BM_ScaleThreeQuarters(benchmark::State& state) { Scale(state, 1920, 1080, 1440, 810); }
BENCHMARK(BM_ScaleTwice);
BENCHMARK(BM_ScaleHalf);
BENCHMARK(BM_ScaleThreeQuarters);

void BM_ScaleTwiceByPixman(benchmark::State& state) {
    std::vector<uint32_t> source(kPixels / 4, 0x5A5A5A5A);
    std::vector<uint32_t> destination(kPixels);
    // Pixman works on the caller's memory here and doesn't copy it, so the vectors have to outlive
    // both images. A row of 960 pixels takes 3840 bytes, which is kWidth * 2.
    pixman_image_t* const from = pixman_image_create_bits(PIXMAN_a8r8g8b8, kWidth / 2, kHeight / 2,
                                                          source.data(), kWidth * 2);
    pixman_image_t* const to =
        pixman_image_create_bits(PIXMAN_a8r8g8b8, kWidth, kHeight, destination.data(), kWidth * 4);
    pixman_transform_t half;
    // The transform leads from destination to source coordinates, so 0.5 makes the picture twice
    // as large.
    pixman_transform_init_scale(&half, pixman_double_to_fixed(0.5), pixman_double_to_fixed(0.5));
    pixman_image_set_transform(from, &half);
    pixman_image_set_filter(from, PIXMAN_FILTER_BILINEAR, nullptr, 0);
    // The centre of the first destination pixel falls at 0.25 in the source, left of the first
    // source pixel's centre at 0.5. Padding repeats the edge pixel there; without it the edges
    // would blend with transparent black.
    pixman_image_set_repeat(from, PIXMAN_REPEAT_PAD);
    for (auto _ : state) {
        pixman_image_composite32(PIXMAN_OP_SRC, from, nullptr, to, 0, 0, 0, 0, 0, 0, kWidth,
                                 kHeight);
        benchmark::ClobberMemory();
    }
    pixman_image_unref(from);
    pixman_image_unref(to);
}
BENCHMARK(BM_ScaleTwiceByPixman);

}  // namespace
