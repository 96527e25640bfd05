// What the layers of a disk cost on top of the host's calls, with all files in the host's cache.
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <unistd.h>
#include <zlib.h>

#include <cstdlib>
#include <random>
#include <vector>

#include "lib/disklib/create/diskCreate.h"
#include "lib/disklib/sparse/grainRecord.h"
#include "lib/disklib/tracking/changeTracker.h"
#include "lib/misc/descriptor.h"
#include "lib/misc/testing/testDirectory.h"

namespace {

constexpr uint64_t kSector = DISKLIB_SECTOR_SIZE;
// With 512-byte sectors, 1 << 18 of them make 128 MiB. The capacity has to stay a multiple of
// kPage, kGrain and kMiB, because the loops below step by these and count on ending exactly at the
// disk's end.
constexpr uint64_t kCapacity = 1 << 18;  // these four in sectors
constexpr uint64_t kPage = 8;
constexpr uint64_t kGrain = DISKLIB_DEFAULT_GRAIN;
constexpr uint64_t kMiB = 2048;

// Works in every build, unlike assert, so the calls under test can stand inside its argument.
void Require(bool done) {
    if (!done) {
        abort();
    }
}

// Text-like bytes that compress to about half.
std::vector<uint8_t>& Data() {
    // The fixed seed gives each run the same bytes. Sixteen letters carry 4 bits per byte, hence
    // the half. No request may take more than kMiB sectors from here. BarePread and ObjectRead
    // also read into this buffer; their files hold copies of it, so it stays text-like.
    static std::vector<uint8_t> data = [] {
        std::minstd_rand random(1);
        std::vector<uint8_t> bytes(kMiB * kSector);
        for (uint8_t& byte : bytes) {
            byte = static_cast<uint8_t>('a' + random() % 16);
        }
        return bytes;
    }();
    return data;
}

uint64_t RandomPage() {
    static std::minstd_rand random(1);
    // Rounds to a page start, so that a whole page fits before the end: there are 32768 pages, and
    // a draw of 32770 gives page 2, sector 16.
    return random() % (kCapacity / kPage) * kPage;
}

struct Disk {
    enum Contents { Empty, Full };

    Disk(const DiskLibLayout& layout, Contents contents) {
        static const bool started = DiskLib_Init();
        DiskLibHandle* opened = nullptr;
        Require(started &&
                !DiskLib_Failed(DiskLib_Create(
                    {.path = directory.Path("d"), .capacity = kCapacity, .layout = layout})) &&
                !DiskLib_Failed(DiskLib_Open(directory.Path("d"), OPEN_LOCK, nullptr, &opened)));
        handle.reset(opened);
        // The first write renews the content id.
        Write(0, kGrain);
        // An empty disk skips this loop, but has its first grain written by the line above.
        for (uint64_t sector = 0; contents == Full && sector < kCapacity; sector += kMiB) {
            Write(sector, kMiB);
        }
    }
    void Write(uint64_t sector, uint64_t count) const {
        Require(!DiskLib_Failed(DiskLib_Write(handle.get(), sector, count, Data().data())));
    }

    // Declared before the handle, so that it exists when the constructor builds paths and outlives
    // the handle on destruction.
    const TestDirectory directory;
    std::unique_ptr<DiskLibHandle> handle;
};

void BarePread(benchmark::State& state) {
    const Disk disk(DiskLibMonolithicFlat{}, Disk::Full);
    const Descriptor fd(open(disk.directory.Path("d-flat").c_str(), O_RDONLY));
    for (auto _ : state) {
        Require(pread(fd.Get(), Data().data(), kPage * kSector,
                      static_cast<off_t>(RandomPage() * kSector)) > 0);
    }
}
BENCHMARK(BarePread);

void ObjectRead(benchmark::State& state) {
    const Disk disk(DiskLibMonolithicFlat{}, Disk::Full);
    OwnedObject object;
    Require(!ObjLib_Failed(ObjLib_Open({.path = disk.directory.Path("d-flat")}, object.Out())));
    for (auto _ : state) {
        Require(!ObjLib_Failed(
            ObjLib_Read(object.Get(), Data().data(), kPage * kSector, RandomPage() * kSector)));
    }
}
BENCHMARK(ObjectRead);

// The argument is the request's sectors: pages are read at random, the rest in order.
void Read(benchmark::State& state, const DiskLibLayout& layout) {
    const Disk disk(layout, Disk::Full);
    const auto count = static_cast<uint64_t>(state.range(0));
    std::vector<uint8_t> buffer(count * kSector);
    uint64_t sector = 0;
    for (auto _ : state) {
        // The ordered case starts at `count` and wraps: with 2048 sectors, 260096 is followed by
        // 0. The argument must divide kCapacity, or a request would run over the end.
        sector = count == kPage ? RandomPage() : (sector + count) % kCapacity;
        Require(!DiskLib_Failed(DiskLib_Read(disk.handle.get(), sector, count, buffer.data())));
    }
}
BENCHMARK_CAPTURE(Read, flat, DiskLibMonolithicFlat{})->Arg(kPage)->Arg(kMiB);
BENCHMARK_CAPTURE(Read, sparse, DiskLibMonolithicSparse{})->Arg(kPage)->Arg(kMiB);

// Each grain of a sparse disk once.
void WriteGrain(benchmark::State& state, Disk::Contents contents) {
    const Disk disk(DiskLibMonolithicSparse{}, contents);
    uint64_t sector = 0;
    for (auto _ : state) {
        // Moves on before it writes, since the constructor has already written grain 0.
        disk.Write(sector += kGrain, kGrain);
    }
}
// The fixed count ends the run at the last grain; one more iteration would write past the
// capacity.
BENCHMARK_CAPTURE(WriteGrain, again, Disk::Full)->Iterations(kCapacity / kGrain - 1);
BENCHMARK_CAPTURE(WriteGrain, first, Disk::Empty)->Iterations(kCapacity / kGrain - 1);

constexpr GrainRecordFormat kCompressed = {
    .grainSectors = kGrain, .markers = true, .dataKey = nullptr};

void BareCompress(benchmark::State& state) {
    std::vector<uint8_t> record(GrainRecord_MaxSectors(kCompressed) * kSector);
    for (auto _ : state) {
        // compress2 takes the buffer's room in `length` and leaves the compressed size there, so
        // it is set anew each time.
        uLongf length = record.size();
        Require(compress2(record.data(), &length, Data().data(), kGrain * kSector, Z_BEST_SPEED) ==
                Z_OK);
    }
}
BENCHMARK(BareCompress);

// Takes the same input as BareCompress, so the difference between the two is what building a
// record adds.
void CompressGrain(benchmark::State& state) {
    std::vector<uint8_t> record(GrainRecord_MaxSectors(kCompressed) * kSector);
    const iovec grain = {Data().data(), kGrain * kSector};
    for (auto _ : state) {
        Require(GrainRecord_Build(kCompressed, 0, {&grain, 1}, record.data()).has_value());
    }
}
BENCHMARK(CompressGrain);

void RecordWrite(benchmark::State& state) {
    std::unique_ptr<ChangeTracker> tracker;
    // Covers the same capacity that RandomPage draws from, so every recorded page lies inside the
    // tracker's range.
    Require(ChangeTracker_Init("", kCapacity, 0, &tracker) == ChangeTrackerError{});
    for (auto _ : state) {
        ChangeTracker_RecordWrite(tracker.get(), RandomPage(), kPage);
    }
}
BENCHMARK(RecordWrite);

}  // namespace
