// A change of the whole screen, 1920 by 1080, in each encoding, beside zlib on the same pixels.
#include "lib/vnc/vncEncoder.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <cmath>

#include "lib/misc/random.h"
#include "lib/vnc/vncScroll.h"

namespace {

constexpr int kWidth = 1920;
constexpr int kHeight = 1080;

// A page of text in a window beside a photograph, which takes the right third.
std::vector<uint32_t> Desktop() {
    std::vector<uint32_t> pixels;
    RandomPCG32 random;
    // The seed is fixed, so that every run encodes the same picture and the results can be
    // compared.
    Random_PCG32Seed(&random, 1, 1);
    // Room for 96 letters of 16 rows by 8 pixels, 128 pixels each; about a quarter of them become
    // dark.
    std::vector<uint32_t> glyphs(96 * 16 * 8);
    for (uint32_t& pixel : glyphs) {
        pixel = Random_PCG32Next(&random) % 4 == 0 ? 0x202020 : 0xF8F8F8;
    }
    for (int y = 0; y < kHeight; y++) {
        for (int x = 0; x < kWidth; x++) {
            if (x < kWidth * 2 / 3) {
                const int letter = (x / 8 * 31 + y / 16 * 17 + (x / 8) * (y / 16)) % 96;
                const bool isBlank = letter % 5 == 0 || y / 16 % 9 == 8;
                pixels.push_back(
                    isBlank ? 0xF8F8F8
                            : glyphs[static_cast<size_t>(letter * 128 + y % 16 * 8 + x % 8)]);
            } else {
                // The waves reach from 28 to 228 and the noise adds up to 7, so a channel stays
                // between 28 and 235 and never spills into its neighbour.
                const auto channel = [&](double scale) {
                    return static_cast<uint32_t>(128 +
                                                 100 * std::sin(x / scale) * std::cos(y / scale) +
                                                 Random_PCG32Next(&random) % 8);
                };
                pixels.push_back(channel(90) << 16 | channel(130) << 8 | channel(60));
            }
        }
    }
    return pixels;
}

void Encode(benchmark::State& state, const VNCEncoderSettings& settings) {
    // The screen points into these pixels, so they have to stay in place until the last round.
    const std::vector<uint32_t> pixels = Desktop();
    VNCPicture picture;
    const VNCScreen screen = {
        .rect = {0, 0, kWidth, kHeight}, .pixels = pixels.data(), .strideBytes = 4 * kWidth};
    if (!picture.SetScreens({&screen, 1})) {
        return;
    }
    picture.SetClientSize(kWidth, kHeight);
    VNCEncoder encoder;
    encoder.Configure(settings);
    const miPoint size = encoder.PieceSize();
    VNCOutput output;
    for (auto _ : state) {
        // Emptied in each round, so the size counted at the end is that of one picture.
        output.building.clear();
        // Pieces are cut at the right and lower edges: with tight's 128 rows the last ones begin
        // at 1024 and are 56 high.
        for (int y = 0; y < kHeight; y += size.y) {
            for (int x = 0; x < kWidth; x += size.x) {
                benchmark::DoNotOptimize(encoder.PutRect(
                    picture, {x, y, std::min(x + size.x, kWidth), std::min(y + size.y, kHeight)},
                    VNCDetail::Rough, &output));
            }
        }
    }
    state.counters["KB"] = static_cast<double>(output.building.size()) / 1024;
}

// What a change costs clients that copy, before anything is encoded.
void FindScroll(benchmark::State& state) {
    const std::vector<uint32_t> pixels = Desktop();
    VNCPicture picture;
    const VNCScreen screen = {
        .rect = {0, 0, kWidth, kHeight}, .pixels = pixels.data(), .strideBytes = 4 * kWidth};
    if (!picture.SetScreens({&screen, 1})) {
        return;
    }
    picture.SetClientSize(kWidth, kHeight);
    VNCScroll scroll;
    for (auto _ : state) {
        // Marked anew in each round, so that all rounds start alike, whatever Find does to the
        // marks.
        picture.MarkDirty(picture.ClientBox());
        benchmark::DoNotOptimize(scroll.Find(&picture));
    }
}
BENCHMARK(FindScroll)->Unit(benchmark::kMillisecond);

void Zlib(benchmark::State& state) {
    const std::vector<uint32_t> pixels = Desktop();
    std::vector<uint8_t> bytes;
    VNCPutPixels(&bytes, pixels, 3);
    // One stream serves all rounds, as it does for a client. The round before is no help to it: a
    // picture has 6220800 bytes, and zlib looks back 32 KiB at most.
    VNCDeflate stream;
    std::vector<uint8_t> compressed;
    for (auto _ : state) {
        compressed.clear();
        benchmark::DoNotOptimize(stream.Compress(bytes, 1, &compressed));
    }
    state.counters["KB"] = static_cast<double>(compressed.size()) / 1024;
}
BENCHMARK(Zlib)->Unit(benchmark::kMillisecond);
// Settings left out keep their defaults: zlib level 1, as in Zlib above, and JPEG quality 0, which
// is lossless.
BENCHMARK_CAPTURE(Encode, Raw, {.encoding = RFB_RAW})->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Encode, Zrle, {.encoding = RFB_ZRLE})->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Encode, Tight, {.encoding = RFB_TIGHT})->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Encode, TightWithJpeg, {.encoding = RFB_TIGHT, .jpegQuality = 80})
    ->Unit(benchmark::kMillisecond);

}  // namespace
