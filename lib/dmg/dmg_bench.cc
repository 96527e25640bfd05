// 64 KiB reads of a DMG: of an extent in the cache beside memcpy, and of others beside inflate.
#include <benchmark/benchmark.h>
#include <zlib.h>

#include <cstdlib>
#include <cstring>
#include <fstream>

#include "lib/aiomgr/aioMgr.h"
#include "lib/dmg/dmg.h"
#include "lib/dmg/testing/dmgWriter.h"
#include "lib/misc/testing/testDirectory.h"

namespace {

// Times 64 KiB reads of a DMG against the work that bounds them. Memcpy and Cached walk the four
// parts of one 256 KiB extent and report bytes per second, while Inflate and Uncached give the
// time for one extent each round. Cached and Uncached share one image of 32 extents, made on disk
// at first use, before their timed loops begin.
constexpr size_t kRead = 64 << 10;
constexpr size_t kExtent = 256 << 10;  // as usual images have
constexpr size_t kExtents = 32;        // more than the cache holds

std::string ExtentText(size_t number) { return DMGWriter::Text(kExtent, number); }

struct Image {
    Image() {
        DMGWriter writer;
        for (size_t i = 0; i < kExtents; i++) {
            writer.Add(DMGWriter::kZlib, ExtentText(i));
        }
        // The stream is a temporary, so it is flushed and closed at the end of this statement,
        // before the file is opened for reading.
        std::ofstream(directory.Path("disc.dmg")) << writer.Finish();
        AIOMgr_Init();
        AIOHandle* opened;
        if (AIOMgr_Open(&opened, directory.Path("disc.dmg"), FIO_READ, FIO_ACT_OPEN, "Simple") !=
            AIOMGR_SUCCESS) {
            abort();
        }
        file.reset(opened);
        image = DMG_Open(opened);
    }
    void Read(uint64_t offset) {
        DMG_Read(
            image.get(), buffer, offset,
            [](void*, DMGStatus status) {
                if (status != DMG_OK) {
                    abort();
                }
            },
            nullptr);
        benchmark::DoNotOptimize(buffer);
    }

    // Destroyed from the last to the first: the image goes before its handle, and the handle
    // before the directory with the file.
    const TestDirectory directory;
    std::unique_ptr<AIOHandle> file;
    std::unique_ptr<DMGImage> image;
    uint8_t buffer[kRead];
};
Image& TheImage() {
    static Image image;
    return image;
}

void Memcpy(benchmark::State& state) {
    static uint8_t from[kExtent], to[kRead];
    size_t offset = 0;
    for (auto _ : state) {
        memcpy(to, from + offset, kRead);
        benchmark::DoNotOptimize(to);
        offset = (offset + kRead) % kExtent;
    }
    state.SetBytesProcessed(state.iterations() * int64_t{kRead});
}
BENCHMARK(Memcpy);

void Cached(benchmark::State& state) {
    Image& image = TheImage();
    // Runs through 0, 64, 128 and 192 KiB, all in the first extent, so one inflation can serve the
    // later reads.
    size_t offset = 0;
    for (auto _ : state) {
        image.Read(offset);
        offset = (offset + kRead) % kExtent;
    }
    state.SetBytesProcessed(state.iterations() * int64_t{kRead});
}
BENCHMARK(Cached);

// Each reads one extent, of which the guest wants the first part.
void Inflate(benchmark::State& state) {
    const std::string text = ExtentText(0);
    std::string packed(compressBound(kExtent), 0), unpacked(kExtent, 0);
    uLongf length = packed.size();
    compress(reinterpret_cast<Bytef*>(packed.data()), &length,
             reinterpret_cast<const Bytef*>(text.data()), kExtent);
    for (auto _ : state) {
        // uncompress takes the room from here and leaves the length in it, so it is set anew each
        // round.
        uLongf size = kExtent;
        if (uncompress(reinterpret_cast<Bytef*>(unpacked.data()), &size,
                       reinterpret_cast<const Bytef*>(packed.data()), length) != Z_OK) {
            abort();
        }
    }
}
BENCHMARK(Inflate);

void Uncached(benchmark::State& state) {
    Image& image = TheImage();
    // Taking all 32 in turn puts 31 other extents between two reads of the same one.
    size_t extent = 0;
    for (auto _ : state) {
        image.Read(extent * kExtent);
        extent = (extent + 1) % kExtents;
    }
}
BENCHMARK(Uncached);

}  // namespace
