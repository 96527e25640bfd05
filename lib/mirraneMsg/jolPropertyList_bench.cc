// Reading a property list of 60 KiB, beside copying its values into strings.
#include "lib/mirraneMsg/jolPropertyList.h"

#include <benchmark/benchmark.h>

#include "lib/panic/panic.h"

namespace {

constexpr size_t kValueSize = 100;
constexpr int kValues = 60 * 1024 / (kValueSize + 13);
const std::string kValue(kValueSize, 'x');

void Deserialize(benchmark::State& state) {
    JolPropertyList list;
    for (int id = 0; id < kValues; ++id) {
        JolPropertyList_SetString(&list, id, kValue);
    }
    std::vector<uint8_t> bytes;
    VERIFY(JolPropertyList_Serialize(list, JolProperties::All, &bytes) == JOL_OK);
    for (auto _ : state) {
        JolPropertyList read;
        VERIFY(JolPropertyList_Deserialize(&read, bytes) == JOL_OK);
        benchmark::DoNotOptimize(read);
    }
}
BENCHMARK(Deserialize);

void CopyIntoStrings(benchmark::State& state) {
    for (auto _ : state) {
        std::vector<std::string> read;
        for (int id = 0; id < kValues; ++id) {
            read.emplace_back(kValue);
        }
        benchmark::DoNotOptimize(read);
    }
}
BENCHMARK(CopyIntoStrings);

}  // namespace
