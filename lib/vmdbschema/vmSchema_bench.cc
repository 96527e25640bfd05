// The declaration of a machine's whole tree, which is part of every start, beside a plain map with
// the same paths and defaults.
#include "lib/vmdbschema/vmSchema.h"

#include <benchmark/benchmark.h>

#include <map>

#include "lib/panic/panic.h"
#include "lib/vmdb/vmdbInt.h"

namespace {

// A declaration that returns a negative result trips VERIFY, so a tree that is only partly
// declared is not timed.
std::unique_ptr<VmdbDb> DeclareTree() {
    std::unique_ptr<VmdbDb> db = Vmdb_AllocDb();
    VERIFY(VmdbSchema_Run(db.get(), VmSchema_Declare) >= 0);
    return db;
}

// The paths and defaults are copied out of the schema before the loop, so the timed part is
// insertion alone. A node without a default is stored with an empty text.
void MapInsert(benchmark::State& state) {
    const std::unique_ptr<VmdbDb> db = DeclareTree();
    std::vector<std::pair<std::string, std::string>> nodes;
    for (const auto [path, node] : db->schema) {
        nodes.emplace_back(path, node.Default().value_or(""));
    }
    for (auto _ : state) {
        std::map<std::string, std::string> map;
        for (const auto& [path, defaultValue] : nodes) {
            map.emplace(path, defaultValue);
        }
        // Clearing is kept off the clock; the map is then already empty when its scope ends, with
        // timing on again.
        state.PauseTiming();
        map.clear();
        state.ResumeTiming();
    }
    state.counters["nodes"] = nodes.size();
}
BENCHMARK(MapInsert)->Unit(benchmark::kMicrosecond);

void Declare(benchmark::State& state) {
    for (auto _ : state) {
        std::unique_ptr<VmdbDb> db = DeclareTree();
        state.PauseTiming();
        db.reset();
        state.ResumeTiming();
    }
}
BENCHMARK(Declare)->Unit(benchmark::kMicrosecond);

}  // namespace
