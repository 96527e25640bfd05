// Saving a block of 1 GiB may take 1.1 times as long as writing and syncing the same bytes. FastLZ
// must compress a guest's pages 2.5 times as fast as zlib's level 1 does.
//
// The pages are those of the file that QEV_BENCH_PAGES names, such as the ".vmem" of a suspended
// machine, or else of this program. Pages of zeros are left out, as in a checkpoint.
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <zlib.h>

#include <algorithm>
#include <fstream>
#include <vector>

#include "lib/checkpointdumper/dumper.h"
#include "lib/checkpointdumper/dumperStorage.h"
#include "lib/checkpointdumper/fastLZ.h"
#include "lib/misc/descriptor.h"
#include "lib/misc/page.h"
#include "lib/misc/testing/testDirectory.h"
#include "lib/objlib/objLib.h"
#include "lib/panic/panic.h"

namespace {

constexpr size_t kBlockBytes = 1 << 30;
constexpr size_t kPieceBytes = 1 << 20;

template <void save(const std::string& path, std::span<const uint8_t> block)>
void SaveBlock(benchmark::State& state) {
    const TestDirectory directory;
    const std::vector<uint8_t> block(kBlockBytes, 1);
    VERIFY(ObjLib_Init());
    for (auto _ : state) {
        save(directory.Path("file"), block);
        state.PauseTiming();
        unlink(directory.Path("file").c_str());
        state.ResumeTiming();
    }
    state.SetBytesProcessed(state.iterations() * static_cast<int64_t>(kBlockBytes));
}

void WithWrite(const std::string& path, std::span<const uint8_t> block) {
    const Descriptor file(open(path.c_str(), O_WRONLY | O_CREAT, 0600));
    for (size_t done = 0; done < block.size(); done += kPieceBytes) {
        VERIFY(write(file.Get(), &block[done], kPieceBytes) == kPieceBytes);
    }
    VERIFY(fsync(file.Get()) == 0);
}

void WithDumper(const std::string& path, std::span<const uint8_t> block) {
    const DumperPtr dumper = Dumper_Create(Dumper_OpenDefault, nullptr);
    VERIFY(Dumper_BeginSaveDefault(dumper.get(), 1, path) &&
           Dumper_BeginWriteGroup(dumper.get(), "memory") &&
           Dumper_BeginWriteBlock(dumper.get(), {"Memory"}, block.size(), 0xFFFF));
    for (size_t done = 0; done < block.size(); done += kPieceBytes) {
        Dumper_WriteBlockData(dumper.get(), &block[done], kPieceBytes);
    }
    VERIFY(Dumper_EndWriteBlock(dumper.get()));
    Dumper_EndWriteGroup(dumper.get());
    VERIFY(Dumper_EndSave(dumper.get(), 1));
}

BENCHMARK(SaveBlock<WithWrite>)->UseRealTime()->Iterations(3)->Unit(benchmark::kMillisecond);
BENCHMARK(SaveBlock<WithDumper>)->UseRealTime()->Iterations(3)->Unit(benchmark::kMillisecond);

std::vector<uint8_t> LoadPages() {
    const char* const named = getenv("QEV_BENCH_PAGES");
    std::ifstream file(named != nullptr ? named : "/proc/self/exe", std::ios::binary);
    std::vector<uint8_t> pages;
    for (char page[kPageSize]; file.read(page, sizeof page);) {
        if (std::ranges::any_of(page, [](char byte) { return byte != 0; })) {
            pages.insert(pages.end(), page, page + sizeof page);
        }
    }
    return pages;
}

template <size_t compress(std::span<const uint8_t> page, uint8_t* output)>
void CompressPages(benchmark::State& state) {
    static const std::vector<uint8_t> pages = LoadPages();
    uint8_t output[2 * kPageSize];
    size_t stored = 0;
    for (auto _ : state) {
        stored = 0;
        for (size_t at = 0; at < pages.size(); at += kPageSize) {
            stored += compress({&pages[at], kPageSize}, output);
        }
    }
    state.SetBytesProcessed(state.iterations() * std::ssize(pages));
    state.counters["ratio"] = static_cast<double>(stored) / static_cast<double>(pages.size());
}

// The stream is set up once, as anybody would who compresses many pages.
size_t Zlib(std::span<const uint8_t> page, uint8_t* output) {
    static z_stream stream;
    VERIFY((stream.state == nullptr ? deflateInit(&stream, 1) : deflateReset(&stream)) == Z_OK);
    stream.next_in = const_cast<uint8_t*>(page.data());
    stream.avail_in = static_cast<uInt>(page.size());
    stream.next_out = output;
    stream.avail_out = 2 * kPageSize;
    VERIFY(deflate(&stream, Z_FINISH) == Z_STREAM_END);
    return stream.total_out;
}

BENCHMARK(CompressPages<Zlib>);
BENCHMARK(CompressPages<FastLZ_Compress>);

}  // namespace
