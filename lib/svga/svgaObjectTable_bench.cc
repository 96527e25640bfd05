// Lookups of 10,000 ids in an SVGAObjectTable beside those in the standard library's map.
#include "lib/svga/svgaObjectTable.h"

#include <benchmark/benchmark.h>

#include <unordered_map>

namespace {

constexpr uint32_t kIds = 10000;
constexpr uint32_t kCapacity = 32768;

// Guests name their objects in no order.
constexpr uint32_t NthId(uint32_t n) { return n * 7919 % kIds; }

void Lookup(benchmark::State& state) {
    SVGAObjectTable<uint64_t> table;
    SVGAObjectTable_Init(&table, kCapacity);
    for (uint32_t id = 0; id < kIds; id++)
        SVGAObjectTable_Create(&table, id, id * 3);
    uint32_t n = 0;
    for (auto _ : state) {
        const uint32_t id = NthId(n++ % kIds);
        benchmark::DoNotOptimize(SVGAObjectTable_Lookup(table, id, id * 3));
    }
}
BENCHMARK(Lookup);

void LookupStandard(benchmark::State& state) {
    std::unordered_map<uint32_t, std::unique_ptr<uint64_t>> table;
    for (uint32_t id = 0; id < kIds; id++)
        table.emplace(id, std::make_unique<uint64_t>());
    uint32_t n = 0;
    for (auto _ : state)
        benchmark::DoNotOptimize(table.find(NthId(n++ % kIds))->second.get());
}
BENCHMARK(LookupStandard);

}  // namespace
