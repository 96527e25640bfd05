// The deflater, side by side with zlib itself.
#include "lib/crypto/dataTransform.h"

#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <unistd.h>
#include <zlib.h>

#include <random>
#include <vector>

namespace {

// The fixed seed gives both benchmarks the same 16 MiB, so their figures compare. Values of 0 to
// 15 leave four bits of content in each byte, which gives the compression something to gain.
std::vector<uint8_t> MakeData() {
    std::vector<uint8_t> data(16 << 20);
    std::mt19937 random(1);
    for (uint8_t& byte : data) {
        byte = static_cast<uint8_t>(random() % 16);
    }
    return data;
}

void Deflater(benchmark::State& state) {
    const std::vector<uint8_t> data = MakeData();
    for (auto _ : state) {
        // A new chain each time, since the end mark finishes the stream. Setting up the chain and
        // its file counts in the time, as opening the file does in the loop over zlib.
        auto chain = DataTransform_CreateDeflater(
            1, DataTransform_CreateRawFileWriter("/dev/shm/deflater.bench", {}, 0600, nullptr),
            nullptr);
        benchmark::DoNotOptimize(
            DataTransform_Write(chain.get(), DataTransformEnd::Yes, data, nullptr));
    }
    unlink("/dev/shm/deflater.bench");
    // Counted in input bytes, not in compressed ones, in both benchmarks.
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * data.size()));
}
BENCHMARK(Deflater)->Unit(benchmark::kMillisecond);

void Zlib(benchmark::State& state) {
    const std::vector<uint8_t> data = MakeData();
    std::vector<uint8_t> output(1 << 20);
    for (auto _ : state) {
        const int fd = open("/dev/shm/zlib.bench", O_WRONLY | O_CREAT | O_TRUNC, 0600);
        z_stream zlib = {};
        deflateInit(&zlib, 1);
        zlib.next_in = const_cast<uint8_t*>(data.data());
        zlib.avail_in = static_cast<uInt>(data.size());
        // With Z_FINISH a full output buffer means that more may be pending, so deflate is called
        // again until it leaves room in the 1 MiB.
        do {
            zlib.next_out = output.data();
            zlib.avail_out = static_cast<uInt>(output.size());
            deflate(&zlib, Z_FINISH);
            benchmark::DoNotOptimize(write(fd, output.data(), output.size() - zlib.avail_out));
        } while (zlib.avail_out == 0);
        deflateEnd(&zlib);
        close(fd);
    }
    unlink("/dev/shm/zlib.bench");
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * data.size()));
}
BENCHMARK(Zlib)->Unit(benchmark::kMillisecond);

}  // namespace
