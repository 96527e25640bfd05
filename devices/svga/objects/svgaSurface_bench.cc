// Finding the mapping of a memory object, beside finding an entry of std::unordered_map: it may
// take 3 times as long.
//
// Uploading a surface of a desktop's size from scattered pages, beside one memcpy: 1.5 times.
#include <benchmark/benchmark.h>

#include <unordered_map>

#include "devices/svga/memory/svgaMob.h"
#include "devices/svga/memory/svgaTransfer.h"
#include "devices/svga/testing/svga3dGuest.h"

// Measures two costs, each beside a plain yardstick: mapping a memory object against a lookup in
// std::unordered_map, and uploading a full surface against one memcpy of the same size. Rig powers
// on a guest with 3D and fills its tables by hand before the timed loops start. It holds the user
// lock from its constructor to its destructor, so the loops don't take it themselves.
bool MKSThread_RunLater(PollCallbackFn, void*, int64_t) { return false; }
bool MKSThread_Cancel(PollCallbackFn, void*) { return false; }

namespace {

constexpr uint32_t kWidth = 1920;
constexpr uint32_t kHeight = 1080;
constexpr uint32_t kBytes = kWidth * kHeight * 4;
constexpr uint32_t kTables = 0x10;  // pages
constexpr uint32_t kPageNumbers = 0x20;
constexpr uint32_t kFirstPage = 0x100;
constexpr uint32_t kMobs = 500;

// A machine whose renderer has its surfaces in memory. The first object has every other page from
// kFirstPage on, the rest one page each.
class Rig : public svga3dGuest::Guest {
  public:
    Rig() {
        PowerOn("memsize = 64\nvirtualHW.version = 16\nmks.enable3d = TRUE\n");
        lock_ = std::make_unique<SVGAUserLockScope>();
        SVGAOTable_Set(SVGA_OTABLE_MOB, kTables, 4 * kPageSize, SVGA_MOB_RANGE);
        SVGAOTable_Set(SVGA_OTABLE_SURFACE, kTables + 8, kPageSize, SVGA_MOB_RANGE);
        constexpr uint32_t kInPage = kPageSize / sizeof(uint32_t);
        // The surface's 8294400 bytes take 2025 pages of 4096. Their numbers fill one page with
        // 1024 entries and a second with 1001, and the page at kPageNumbers lists those two.
        for (uint32_t i = 0; i * kPageSize < kBytes; i++) {
            Poke((kPageNumbers + 1 + i / kInPage) * kPageSize + i % kInPage * 4,
                 kFirstPage + i * 2);
            Poke(kPageNumbers * kPageSize + i / kInPage * 4, kPageNumbers + 1 + i / kInPage);
        }
        Define(0, SVGAMobEntry::Make(SVGA_MOB_PT_2, kBytes, kPageNumbers));
        // These pages overlap those of the first object, which does no harm as they are mapped for
        // reading.
        for (uint32_t mobid = 1; mobid < kMobs; mobid++) {
            Define(mobid, SVGAMobEntry::Make(SVGA_MOB_PT_0, kPageSize, kFirstPage + mobid));
        }
    }
    ~Rig() override {
        // The lock goes before the machine does. TearDown is called by hand, since no test runner
        // owns this object.
        lock_.reset();
        TearDown();
    }

  private:
    static void Define(uint32_t mobid, const SVGAMobEntry& entry) {
        // Mapping each object once shows a bad entry before any time is taken.
        VERIFY(SVGAOTable_SetEntry(mobid, entry) && SVGAMob_Map(mobid, SVGA_MOB_READ));
    }
    void TestBody() override {}

    std::unique_ptr<SVGAUserLockScope> lock_;
};

void BM_MapMob(benchmark::State& state) {
    Rig rig;
    uint32_t mobid = 0;
    for (auto _ : state) {
        // 7 and 500 have no common factor, so the steps visit all 500 objects before one comes
        // again.
        mobid = (mobid + 7) % kMobs;
        benchmark::DoNotOptimize(SVGAMob_Map(mobid, SVGA_MOB_READ).Data());
    }
}
BENCHMARK(BM_MapMob);

void BM_Find(benchmark::State& state) {
    std::unordered_map<uint32_t, std::unique_ptr<uint32_t>> map;
    for (uint32_t i = 0; i < kMobs; i++) {
        map.emplace(i, std::make_unique<uint32_t>(i));
    }
    uint32_t id = 0;
    for (auto _ : state) {
        // The same steps as in BM_MapMob, so both loops visit their ids in the same order.
        id = (id + 7) % kMobs;
        benchmark::DoNotOptimize(*map.find(id)->second);
    }
}
BENCHMARK(BM_Find);

void BM_Upload(benchmark::State& state) {
    Rig rig;
    SVGASurfaceEntry desc = {.format = SVGA3D_X8R8G8B8,
                             .flagsLow = SVGA3D_SURFACE_BIND_SHADER_RESOURCE,
                             .numMipLevels = 1,
                             .extent = {kWidth, kHeight, 1},
                             .mobid = 0,
                             .arraySize = 1};
    VERIFY(SVGAOTable_SetEntry(1, desc));
    SVGASurface* const surface = SVGASurface_Get(1);
    // Realized outside the loop, so that the time is that of the upload alone.
    VERIFY(surface != nullptr && SVGASurface_Realize(surface));
    for (auto _ : state) {
        VERIFY(SVGASurface_UploadAll(surface));
    }
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations()) * kBytes);
}
BENCHMARK(BM_Upload);

void BM_Copy(benchmark::State& state) {
    const std::vector<uint8_t> source(kBytes, 1);
    std::vector<uint8_t> destination(kBytes);
    for (auto _ : state) {
        memcpy(destination.data(), source.data(), kBytes);
        // Makes the compiler treat the copied bytes as used, so it can't drop the memcpy.
        benchmark::ClobberMemory();
    }
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations()) * kBytes);
}
BENCHMARK(BM_Copy);

}  // namespace
