// One query through all layers of the configuration, beside one look-up in a hash map.
#include "qev/main/config/configLayers.h"

#include <benchmark/benchmark.h>

#include <unordered_map>

#include "lib/moduleTable/moduleRows.h"

extern "C" const ModuleInitEntry initRow9;  // "Defaults"

namespace {

constexpr int kKeys = 300;

std::string Key(int i) { return "ethernet" + std::to_string(i) + ".startConnected"; }

// Every layer exists and holds settings; the program's defaults are registered.
void FillLayers() {
    static const bool once = [] {
        ConfigDB_InitDictionaries(ConfigManagedVM::No);
        initRow9.init();
        for (int layer = 0; layer < kConfigLayers; layer++) {
            ConfigDB_SetFromString(ConfigLayer{layer}, "layer" + std::to_string(layer) + "=1",
                                   ConfigReplace::Yes);
        }
        for (int i = 0; i < kKeys; i++) {
            ConfigDB_SetFromString(ConfigLayer::Site, Key(i) + "=TRUE", ConfigReplace::Yes);
        }
        return true;
    }();
    benchmark::DoNotOptimize(once);
}

void UnorderedMap(benchmark::State& state) {
    std::unordered_map<std::string, bool> map;
    for (int i = 0; i < kKeys; i++) {
        map[Key(i)] = true;
    }
    const char* key = "ethernet7.startConnected";
    for (auto _ : state) {
        benchmark::DoNotOptimize(key);
        benchmark::DoNotOptimize(map.find(key)->second);
    }
}
BENCHMARK(UnorderedMap);

void GetBoolFromTheSite(benchmark::State& state) {
    FillLayers();
    for (auto _ : state) {
        benchmark::DoNotOptimize(ConfigDB_GetBool(false, "ethernet7.startConnected"));
    }
}
BENCHMARK(GetBoolFromTheSite);

void GetBoolOfNoLayer(benchmark::State& state) {
    FillLayers();
    for (auto _ : state) {
        benchmark::DoNotOptimize(ConfigDB_GetBool(false, "ethernet7.noSuchSetting"));
    }
}
BENCHMARK(GetBoolOfNoLayer);

void GetBoolWithFormat(benchmark::State& state) {
    FillLayers();
    for (auto _ : state) {
        benchmark::DoNotOptimize(ConfigDB_GetBool(false, "ethernet%d.startConnected", 7));
    }
}
BENCHMARK(GetBoolWithFormat);

}  // namespace
