// The price of UTF-8 names: a wrapped call against the host's own.
#include "lib/misc/posix.h"

#include <benchmark/benchmark.h>

namespace {

const std::string kPath = "/usr/share/a directory/of a machine/gr\xC3\xBC\xC3\x9F.qev";

void HostAccess(benchmark::State& state) {
    for (auto _ : state) {
        benchmark::DoNotOptimize(access(kPath.c_str(), R_OK));
    }
}
BENCHMARK(HostAccess);

void PosixAccess(benchmark::State& state) {
    for (auto _ : state) {
        benchmark::DoNotOptimize(Posix_Access(kPath, R_OK));
    }
}
BENCHMARK(PosixAccess);

void HostAccessExisting(benchmark::State& state) {
    const std::string path = "/usr/bin/env";
    for (auto _ : state) {
        benchmark::DoNotOptimize(access(path.c_str(), R_OK));
    }
}
BENCHMARK(HostAccessExisting);

void PosixAccessExisting(benchmark::State& state) {
    const std::string path = "/usr/bin/env";
    for (auto _ : state) {
        benchmark::DoNotOptimize(Posix_Access(path, R_OK));
    }
}
BENCHMARK(PosixAccessExisting);

}  // namespace
