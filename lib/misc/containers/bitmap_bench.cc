// Searching an empty sparse bitmap beside a plain one.
#include "lib/misc/containers/bitmap.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <vector>

namespace {

void NextBitOfEmpty(benchmark::State& state) {  // all 2^32 indices
    auto bitmap = Bitmap_Create();
    for (auto _ : state) {
        benchmark::DoNotOptimize(Bitmap_NextBit(bitmap.get(), 0, true));
    }
}
BENCHMARK(NextBitOfEmpty);

void FindInVectorOfBool(benchmark::State& state) {  // 2^24, the grains of a disk of 1 TiB
    std::vector<bool> bits(1 << 24);
    for (auto _ : state) {
        benchmark::DoNotOptimize(std::find(bits.begin(), bits.end(), true));
    }
}
BENCHMARK(FindInVectorOfBool);

// The next of many set bits that lie close together.
void NextBitOfDense(benchmark::State& state) {
    auto bitmap = Bitmap_Create();
    for (uint32_t i = 0; i < 1 << 16; i += 40) {
        Bitmap_Set(bitmap.get(), i, true);
    }
    uint32_t index = 0;
    for (auto _ : state) {
        index = Bitmap_NextBit(bitmap.get(), index, true) % 65000;
    }
    benchmark::DoNotOptimize(index);
}
BENCHMARK(NextBitOfDense);

}  // namespace
