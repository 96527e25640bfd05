// CRC-32C beside zlib's CRC-32, and the Internet checksum beside a copy.
#include "lib/misc/encoding/checksum.h"

#include <benchmark/benchmark.h>
#include <zlib.h>

#include <cstring>
#include <vector>

namespace {

void Crc32c(benchmark::State& state) {
    const std::vector<unsigned char> data(static_cast<size_t>(state.range(0)), 7);
    for (auto _ : state) {
        // Keeps the compiler from dropping a call whose result nobody uses.
        benchmark::DoNotOptimize(Crc32c_Update(0, data.data(), data.size()));
    }
    state.SetBytesProcessed(state.iterations() * state.range(0));
}
// The sizes take different paths with the instruction: 64 bytes go by single words, 4096 are one
// round of 4080 and two words, and 1 << 20 are 257 such rounds and two words.
BENCHMARK(Crc32c)->Arg(64)->Arg(4096)->Arg(1 << 20);

void ZlibCrc32(benchmark::State& state) {
    const std::vector<unsigned char> data(static_cast<size_t>(state.range(0)), 7);
    for (auto _ : state) {
        benchmark::DoNotOptimize(crc32_z(0, data.data(), data.size()));
    }
    state.SetBytesProcessed(state.iterations() * state.range(0));
}
BENCHMARK(ZlibCrc32)->Arg(64)->Arg(4096)->Arg(1 << 20);

void InternetSum(benchmark::State& state) {
    // A length that isn't a multiple of the wide registers, so the narrow tail of 28 bytes is
    // timed too.
    const std::vector<unsigned char> data(1500, 7);
    for (auto _ : state) {
        benchmark::DoNotOptimize(InetCsum_Partial(data.data(), data.size()));
    }
    state.SetBytesProcessed(state.iterations() * 1500);
}
BENCHMARK(InternetSum);

void Copy(benchmark::State& state) {
    const std::vector<unsigned char> data(1500, 7);
    std::vector<unsigned char> copy(1500);
    for (auto _ : state) {
        memcpy(copy.data(), data.data(), data.size());
        // Makes the copied bytes count as read; without it the memcpy could be removed.
        benchmark::ClobberMemory();
    }
    state.SetBytesProcessed(state.iterations() * 1500);
}
BENCHMARK(Copy);

}  // namespace
