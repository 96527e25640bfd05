// Misses in a HashCache that has seen a million insertions, beside those in a fresh one.
#include "lib/misc/containers/hashCache.h"

#include <benchmark/benchmark.h>

#include "lib/misc/encoding/cityHash.h"

namespace {

constexpr uint32_t kCapacity = 1024;

// Keys are numbers in place of pointers.
uint64_t HashNumber(const void* key) {
    auto number = reinterpret_cast<uint64_t>(key);
    return CityHash64(&number, sizeof number);
}
bool SameNumber(const void* a, const void* b) { return a == b; }

void Miss(benchmark::State& state) {
    auto cache = HashCache_Create(kCapacity, HashNumber, SameNumber, [](void*, void*) {});
    uintptr_t key = 1;
    for (int64_t i = 0; i < state.range(0); i++) {
        HashCache_Insert(cache.get(), reinterpret_cast<void*>(key++), cache.get());
    }
    for (auto _ : state) {
        auto* absent = reinterpret_cast<void*>(key++);
        benchmark::DoNotOptimize(HashCache_Lookup(cache.get(), absent, HashNumber(absent)));
    }
}
BENCHMARK(Miss)->ArgName("insertions")->Arg(kCapacity)->Arg(1000000);

}  // namespace
