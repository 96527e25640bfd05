// Reading the pseudo-TSC, from the host's TSC and from its clock, beside the clock itself.
#include "qev/main/host/ptsc.h"

#include <benchmark/benchmark.h>

#include <ctime>

#include "lib/pollDefault/pollDefault.h"
#include "qev/main/config/configLayers.h"

namespace {

void Clock(benchmark::State& state) {
    timespec now;
    for (auto _ : state) {
        benchmark::DoNotOptimize(clock_gettime(CLOCK_MONOTONIC, &now));
    }
}
BENCHMARK(Clock);

void PTSC(benchmark::State& state, const char* setting) {
    [[maybe_unused]] static const bool ready = [] {
        PollDefault_Init();
        ConfigDB_InitDictionaries(ConfigManagedVM::Yes);
        return true;
    }();
    ConfigDB_ClearDictionary(ConfigLayer::NonPersistent);
    ConfigDB_SetFromString(ConfigLayer::NonPersistent, setting, ConfigReplace::Yes);
    if (!PTSC_Init(2'000'000'000)) {
        state.SkipWithError("no clock");
    }
    for (auto _ : state) {
        benchmark::DoNotOptimize(PTSC_Get());
    }
}
BENCHMARK_CAPTURE(PTSC, FromTSC, "ptsc.useTSC=TRUE");
BENCHMARK_CAPTURE(PTSC, FromClock, "ptsc.noTSC=TRUE");

}  // namespace
