// Consolidating a child of 256 MiB beside a copy of its file.
#include <benchmark/benchmark.h>

#include <filesystem>
#include <fstream>
#include <random>
#include <vector>

#include "lib/disklib/create/diskCreate.h"
#include "lib/file/file.h"
#include "lib/misc/testing/testDirectory.h"
#include "lib/panic/panic.h"
#include "lib/snapshot/consolidation.h"

namespace {

constexpr uint64_t kBytes = 256 << 20;
constexpr uint64_t kSectors = kBytes / DISKLIB_SECTOR_SIZE;

// A machine with a deleted snapshot below 256 MiB of new data.
class Machine {
  public:
    Machine() {
        VERIFY(Snapshot_Init(nullptr));
        VERIFY(!DiskLib_Failed(DiskLib_Create({.path = directory_.Path("disk.vuvu"),
                                               .capacity = kSectors,
                                               .layout = DiskLibMonolithicSparse{},
                                               .adapterType = DISKLIB_ADAPTER_LSILOGIC})));
        std::ofstream(machine_.configPath)
            << "config.version = 8\nsata0.present = TRUE\nsata0:0.present = TRUE\n"
               "sata0:0.fileName = disk.vuvu\n";
        int32_t uid;
        VERIFY(!Snapshot_Take(machine_, {}, 0, &uid, nullptr).Failed());
        Fill();
        VERIFY(!Snapshot_Delete(machine_, {&uid, 1}, SnapshotChildren::Keep).Failed());
    }
    ~Machine() { Snapshot_Exit(); }

    std::string Child() const { return directory_.Path("disk-000001.vuvu"); }
    std::string Path(const std::string& name) const { return directory_.Path(name); }
    const SnapshotMachine& Get() const { return machine_; }

  private:
    void Fill() const {
        constexpr uint64_t kChunk = 2048;
        std::vector<uint32_t> data(kChunk * DISKLIB_SECTOR_SIZE / sizeof(uint32_t));
        std::mt19937 random(1);
        DiskLibHandle* disk;
        VERIFY(!DiskLib_Failed(DiskLib_Open(Child(), OPEN_LOCK | OPEN_PARENT, nullptr, &disk)));
        for (uint64_t sector = 0; sector < kSectors; sector += kChunk) {
            std::ranges::generate(data, random);
            VERIFY(!DiskLib_Failed(DiskLib_Write(disk, sector, kChunk, data.data())));
        }
        VERIFY(!DiskLib_Failed(DiskLib_Close(disk)));
    }

    const TestDirectory directory_;
    const SnapshotMachine machine_ = {directory_.Path("vm.qev")};
};

void BM_Consolidate(benchmark::State& state) {
    for (auto _ : state) {
        state.PauseTiming();
        const Machine machine;
        state.ResumeTiming();
        VERIFY(!Snapshot_Consolidate(machine.Get(), {}).Failed());
        state.PauseTiming();
        VERIFY(!File_Exists(machine.Child()));
        state.ResumeTiming();
    }
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * kBytes));
}
BENCHMARK(BM_Consolidate)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(3);

// With the sync that makes it as safe.
void BM_CopyFile(benchmark::State& state) {
    const Machine machine;
    for (auto _ : state) {
        VERIFY(system(("cp " + machine.Child() + " " + machine.Path("copy") + " && sync " +
                       machine.Path("copy"))
                          .c_str()) == 0);
        state.PauseTiming();
        std::filesystem::remove(machine.Path("copy"));
        state.ResumeTiming();
    }
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * kBytes));
}
BENCHMARK(BM_CopyFile)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(3);

}  // namespace
