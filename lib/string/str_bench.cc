// The print engine beside the host's snprintf.
#include <benchmark/benchmark.h>

#include <cstdio>

#include "lib/string/str.h"

namespace {

using Format = int (*)(char* buffer, size_t size, const char* format, ...);

// The print function is a parameter, so that both candidates run the same body with a typical mix
// of strings and integers.
void LogLine(benchmark::State& state, Format format) {
    char buffer[256];
    for (auto _ : state) {
        format(buffer, sizeof buffer, "%s: Opened \"%s\" (0x%x), %d of %lu sectors.\n", "DISKLIB",
               "/machines/first/disk-0001.img", 0x204, 17, 83886080UL);
        // Makes the compiler treat the buffer as used, so that it can't drop the work.
        benchmark::DoNotOptimize(buffer);
    }
}

void Real(benchmark::State& state, Format format) {
    char buffer[256];
    double value = 1234.56789;
    for (auto _ : state) {
        format(buffer, sizeof buffer, "%.6f", value);
        // Changes the digits from round to round, so the conversion isn't timed on one number.
        value += 0.001;
        benchmark::DoNotOptimize(buffer);
    }
}

BENCHMARK_CAPTURE(LogLine, Str_Snprintf, Str_Snprintf);
BENCHMARK_CAPTURE(LogLine, snprintf, snprintf);
BENCHMARK_CAPTURE(Real, Str_Snprintf, Str_Snprintf);
BENCHMARK_CAPTURE(Real, snprintf, snprintf);

}  // namespace
