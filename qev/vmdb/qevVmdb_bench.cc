// A context at the machine's root, beside a bare one: hundreds of callers make one for a single
// value.
#include "qev/vmdb/qevVmdb.h"

#include <benchmark/benchmark.h>

#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/pollQEV.h"

extern "C" const ModuleInitEntry initRow3;  // "QEVVmdb"

bool CnxUnix_InitSocketDir() { return true; }
bool CnxUnix_ExitSocketDir() { return true; }

namespace {

void StartTree() {
    static const bool started = [] {
        ConfigDB_InitDictionaries(ConfigManagedVM::No);
        PollQEV_Install();
        return initRow3.init();
    }();
    VERIFY(started);
}

void AllocCtx(benchmark::State& state) {
    StartTree();
    for (auto _ : state) {
        benchmark::DoNotOptimize(QEVVmdb_AllocCtx());
    }
}
BENCHMARK(AllocCtx);

void AllocBareCtx(benchmark::State& state) {
    StartTree();
    for (auto _ : state) {
        std::unique_ptr<VmdbCtx> context;
        VERIFY(Vmdb_AllocCtx(QEVVmdb_GetDb(), "U:qev", &context) >= 0);
    }
}
BENCHMARK(AllocBareCtx);

}  // namespace
