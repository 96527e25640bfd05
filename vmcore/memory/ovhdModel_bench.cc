// Questions to the overhead model, of which a refused admission asks about 20, and charges to its
// categories beside a bare lock.
#include "vmcore/memory/ovhdModel.h"

#include <benchmark/benchmark.h>

#include <mutex>

#include "lib/config/configDB.h"
#include "lib/moduleTable/moduleRows.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/testing/modules.h"
#include "qev/main/vm.h"
#include "vmcore/memory/vmOvhd.h"

namespace {

// Times the overhead model's loading, its answers and the charging of pages. Start() sets up the
// configuration and a VM and powers on "VMOvhd" once per process, so the questions run against a
// loaded model, while LoadModel repeats the power-on in its loop. AllocPages and BareLock do
// without Start().
void Start() {
    static const bool started = [] {
        ConfigDB_InitDictionaries(ConfigManagedVM::No);
        theCurrentVM = new VM;
        return PowerOnModule("VMOvhd");
    }();
    benchmark::DoNotOptimize(started);
}

void LoadModel(benchmark::State& state) {
    Start();
    for (auto _ : state) {
        benchmark::DoNotOptimize(PowerOnModule("VMOvhd"));
    }
}
BENCHMARK(LoadModel)->Unit(benchmark::kMicrosecond);

void GetItemized(benchmark::State& state) {
    Start();
    for (auto _ : state) {
        benchmark::DoNotOptimize(
            VMOvhd_Eval("(get-itemized-qev-overheads #f)", VMOvhdMessages::Drop).value);
    }
}
BENCHMARK(GetItemized)->Unit(benchmark::kMicrosecond);

void GetOverheads(benchmark::State& state) {
    Start();
    OvhdMemTotals totals;
    for (auto _ : state) {
        benchmark::DoNotOptimize(OvhdModel_GetOverheads(262144, &totals));
    }
}
BENCHMARK(GetOverheads)->Unit(benchmark::kMicrosecond);

void AllocPages(benchmark::State& state) {
    for (auto _ : state) {
        // Each iteration gives back what it takes, so the category's count doesn't grow with the
        // number of iterations.
        OvhdMem_AllocPages(105, 1);
        OvhdMem_FreePages(105, 1);
    }
}
BENCHMARK(AllocPages)->ThreadRange(1, 4);

void BareLock(benchmark::State& state) {
    static std::recursive_mutex lock;
    static uint64_t used;
    for (auto _ : state) {
        // Two acquisitions an iteration, as many as AllocPages makes calls. Adding -1 wraps in the
        // unsigned counter, so each pair adds up to zero.
        for (int change : {1, -1}) {
            const std::lock_guard guard(lock);
            used += change;
        }
    }
    benchmark::DoNotOptimize(used);
}
BENCHMARK(BareLock)->ThreadRange(1, 4);

}  // namespace
