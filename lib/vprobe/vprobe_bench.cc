// What probes cost the code that fires them, and how fast their output is written.
#include <benchmark/benchmark.h>

#include "lib/vprobe/testing/scriptTest.h"

namespace {

// Made at the first call and kept until the program exits. IndirectCall and NoScript don't call
// it.
scriptTest::Engine& TheEngine() {
    static scriptTest::Engine engine;
    return engine;
}

// Keeps a script loaded and running for one scope. It is stopped before it is unloaded, so the
// next benchmark starts without it.
class RunningScript {
  public:
    explicit RunningScript(const char* script) {
        TheEngine();
        std::string error;
        if (!VpLoadScript(script, &error)) {
            // Going on would measure a firing without the probe.
            abort();
        }
        VpStartScript();
    }
    ~RunningScript() {
        VpStopScript();
        VpUnloadScript();
    }
};

void IndirectCall(benchmark::State& state) {
    void (*function)(uint64_t) = [](uint64_t value) { benchmark::DoNotOptimize(value); };
    for (auto _ : state) {
        // Makes the compiler assume that the pointer may have changed, so the call stays indirect.
        benchmark::DoNotOptimize(function);
        function(1);
    }
}
BENCHMARK(IndirectCall);

void NoScript(benchmark::State& state) {
    for (auto _ : state) {
        VProbe_FireStatic(VProbeStatic::Disk_IOStart, 1);
    }
}
BENCHMARK(NoScript);

// A script runs, but its probe is at another place than the one that fires.
void OtherProbe(benchmark::State& state) {
    const RunningScript script("(vprobe Disk_IOFinish)");
    for (auto _ : state) {
        VProbe_FireStatic(VProbeStatic::Disk_IOStart, 1);
    }
}
BENCHMARK(OtherProbe);

void EmptyProbe(benchmark::State& state) {
    const RunningScript script("(vprobe Disk_IOStart)");
    for (auto _ : state) {
        VProbe_FireStatic(VProbeStatic::Disk_IOStart, 1);
    }
}
BENCHMARK(EmptyProbe);

constexpr int kNumbers = 1'000'000;

// The yardstick for DrainNumbers: a million numbers of seven digits, written with plain fprintf.
void PrintNumbers(benchmark::State& state) {
    FILE* const file = fopen("/dev/null", "w");
    for (auto _ : state) {
        for (int i = 0; i < kNumbers; i++) {
            fprintf(file, "%ld", 1'000'000L + i);
        }
        fflush(file);
    }
    fclose(file);
}
BENCHMARK(PrintNumbers)->Unit(benchmark::kMillisecond);

// The drain alone: the time in which the probe fills the queue isn't counted.
void DrainNumbers(benchmark::State& state) {
    // Each firing logs 1000 numbers, 999 in the loop and one after it, and leaves n at the next
    // multiple of 1000. The 1000 firings of an iteration thus make a million.
    const RunningScript script(
        "(definteger n 1000000) (vprobe Disk_IOStart"
        "  (for 0 (!= (% n 1000) 999) (setint n (+ n 1)) (logint n))"
        "  (logint n) (setint n (+ n 1)))");
    FILE* const file = fopen("/dev/null", "w");
    VpDrain_SetFiles(file, file);
    for (auto _ : state) {
        for (int i = 0; i < kNumbers / 1000; i++) {
            state.PauseTiming();
            VProbe_FireStatic(VProbeStatic::Disk_IOStart);
            state.ResumeTiming();
            scriptTest::Engine::Drain();
        }
    }
    // The drain must let go of the file before it is closed; the script is only stopped after
    // that, when the function returns.
    VpDrain_SetFiles(nullptr, nullptr);
    fclose(file);
}
BENCHMARK(DrainNumbers)->Unit(benchmark::kMillisecond);

}  // namespace
