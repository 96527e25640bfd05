// Regions beside pixman's, and the comparing copy beside memcmp.
#include <benchmark/benchmark.h>
#include <pixman.h>

#include <cstring>
#include <random>
#include <vector>

#include "lib/region/blit2d.h"
#include "lib/region/miRegion.h"

namespace {

constexpr int32_t kWidth = 1920;
constexpr int32_t kHeight = 1080;

// Small boxes all over a screen, until they make 200.
struct Regions {
    explicit Regions(uint32_t seed) {
        pixman_region32_init(&theirs);
        std::mt19937 random(seed);
        // Counts the boxes in the region, not the rectangles added, because a union can merge
        // boxes or split them. The region may therefore end up with more than 200.
        while (miRegionBoxes(ours).size() < 200) {
            // Taking the generator's output modulo a size, one statement per draw, makes a seed
            // give the same boxes everywhere; the results of the standard distributions depend on
            // the library.
            const auto x = static_cast<int32_t>(random() % kWidth);
            const auto y = static_cast<int32_t>(random() % kHeight);
            const auto width = static_cast<int32_t>(10 + random() % 90);
            const auto height = static_cast<int32_t>(10 + random() % 60);
            // The same rectangle goes to both libraries: as corners here, as position and size to
            // pixman.
            miRegionOpRect(&ours, &ours, {x, y, x + width, y + height}, miUnion);
            pixman_region32_union_rect(&theirs, &theirs, x, y, width, height);
        }
    }
    ~Regions() { pixman_region32_fini(&theirs); }
    // A memberwise copy would share pixman's data pointer, and both destructors would release it.
    Regions(const Regions&) = delete;
    Regions& operator=(const Regions&) = delete;

    miRegion ours;
    pixman_region32_t theirs;
};

void BM_Union(benchmark::State& state) {
    // Seeds 1 and 2 are used for pixman as well, so both unions work on the same input.
    const Regions a(1);
    const Regions b(2);
    miRegion result;
    for (auto _ : state) {
        miUnion(&result, &a.ours, &b.ours);
        benchmark::DoNotOptimize(result.data);
    }
}
BENCHMARK(BM_Union);

void BM_UnionOfPixman(benchmark::State& state) {
    Regions a(1);
    Regions b(2);
    pixman_region32_t result;
    // pixman needs an initialised region as a target. Doing this and the release outside the loop
    // keeps them out of the measured time.
    pixman_region32_init(&result);
    for (auto _ : state) {
        pixman_region32_union(&result, &a.theirs, &b.theirs);
        benchmark::DoNotOptimize(result.data);
    }
    pixman_region32_fini(&result);
}
BENCHMARK(BM_UnionOfPixman);

// What every update of a screen does: one more box in place.
void BM_AddBox(benchmark::State& state) {
    const Regions a(1);
    miRegion result;
    for (auto _ : state) {
        // Restores the starting region; without it, later passes would add a box that is already
        // covered. The copy is thus part of the time, here and for pixman.
        miRegionCopy(&result, &a.ours);
        miRegionOpRect(&result, &result, {500, 500, 700, 600}, miUnion);
    }
}
BENCHMARK(BM_AddBox);

void BM_AddBoxOfPixman(benchmark::State& state) {
    Regions a(1);
    pixman_region32_t result;
    pixman_region32_init(&result);
    for (auto _ : state) {
        pixman_region32_copy(&result, &a.theirs);
        // Position and size of the box {500, 500, 700, 600} above.
        pixman_region32_union_rect(&result, &result, 500, 500, 200, 100);
    }
    pixman_region32_fini(&result);
}
BENCHMARK(BM_AddBoxOfPixman);

void BM_FindChangedTiles(benchmark::State& state) {
    const std::vector<uint32_t> source(kWidth * kHeight, 0x00123456);
    // An identical copy, so the comparison finds no difference in any of the 1920 * 1080 pixels.
    std::vector<uint32_t> copy = source;
    // Tiles of 8 pixels make 240 columns and 135 rows, or 30 bytes for each row.
    auto tiles = TileBitmap_CreateWithData(kWidth, kHeight, 8);
    const BlitSpec2D spec = {.dst = copy.data(),
                             .dstPitch = kWidth * 4,
                             .dstSize = copy.size() * 4,
                             .src = source.data(),
                             .srcPitch = kWidth * 4,
                             .srcSize = source.size() * 4,
                             .bpp = 32,
                             .width = kWidth,
                             .height = kHeight,
                             .compare = true};
    for (auto _ : state) {
        // Every pass starts with all tiles marked, whatever the one before left.
        TileBitmap_SetAll(&*tiles);
        benchmark::DoNotOptimize(Blit_Copy2D(spec, &*tiles));
    }
}
BENCHMARK(BM_FindChangedTiles);

void BM_Memcmp(benchmark::State& state) {
    const std::vector<uint32_t> source(kWidth * kHeight, 0x00123456);
    const std::vector<uint32_t> copy = source;
    for (auto _ : state) {
        // Equal contents force memcmp through all 8,294,400 bytes.
        benchmark::DoNotOptimize(memcmp(source.data(), copy.data(), source.size() * 4));
    }
}
BENCHMARK(BM_Memcmp);

}  // namespace
