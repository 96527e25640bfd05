// Lookups in a HashTable beside those in the standard library's map.
#include "lib/misc/containers/hashTable.h"

#include <benchmark/benchmark.h>

#include <string>
#include <string_view>
#include <unordered_map>

namespace {

// As many entries as buckets, which is how the tables of the process are sized.
constexpr int kEntries = 1024;

// Gives "scsi0.fileName" to "scsi1023.fileName", so keys share their first four characters and
// their ending, and comparisons cannot stop at the first letter.
std::vector<std::string> Names() {
    std::vector<std::string> names;
    for (int i = 0; i < kEntries; i++) {
        names.push_back("scsi" + std::to_string(i) + ".fileName");
    }
    return names;
}

// The table keeps pointers into `names`, which is declared first and so outlives it.
void LookupString(benchmark::State& state) {
    std::vector<std::string> names = Names();
    auto table = HashTable_Alloc(kEntries, HASH_STRING_KEY);
    for (std::string& name : names) {
        HashTable_Insert(table.get(), name.c_str(), &name);
    }
    // Counts on without end; the remainder cycles through all 1024 keys, so every lookup is a hit.
    size_t i = 0;
    for (auto _ : state) {
        void* value;
        benchmark::DoNotOptimize(
            HashTable_Lookup(table.get(), names[i++ % kEntries].c_str(), &value));
        benchmark::DoNotOptimize(value);
    }
}
BENCHMARK(LookupString);

// The map's keys are views of the same strings, so neither side copies text. Making a view from a
// plain string measures its length, and that is part of the measured time.
void LookupStringStandard(benchmark::State& state) {
    std::vector<std::string> names = Names();
    std::unordered_map<std::string_view, void*> table;
    for (std::string& name : names) {
        table.emplace(name, &name);
    }
    size_t i = 0;
    for (auto _ : state) {
        // The caller holds a plain string, as with HashTable.
        benchmark::DoNotOptimize(table.find(names[i++ % kEntries].c_str())->second);
    }
}
BENCHMARK(LookupStringStandard);

void LookupInteger(benchmark::State& state) {
    auto table = HashTable_Alloc(kEntries, HASH_INT_KEY | HASH_FLAG_ATOMIC);
    for (int i = 0; i < kEntries; i++) {
        // Any address serves as the value, as it is never followed.
        HashTable_Insert(table.get(), i * 64, &table);
    }
    size_t i = 0;
    for (auto _ : state) {
        void* value;
        // The remainder is taken before the multiplication: for i = 1025 the key is 1 * 64 = 64.
        benchmark::DoNotOptimize(HashTable_Lookup(table.get(), i++ % kEntries * 64, &value));
        benchmark::DoNotOptimize(value);
    }
}
BENCHMARK(LookupInteger);

// Uses the same keys, 0 to 65472 in steps of 64. All are present, so the iterator may be followed
// without a test.
void LookupIntegerStandard(benchmark::State& state) {
    std::unordered_map<uint64_t, void*> table;
    for (int i = 0; i < kEntries; i++) {
        table.emplace(i * 64, &table);
    }
    size_t i = 0;
    for (auto _ : state) {
        benchmark::DoNotOptimize(table.find(i++ % kEntries * 64)->second);
    }
}
BENCHMARK(LookupIntegerStandard);

}  // namespace
