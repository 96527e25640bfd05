// What a power-on pays for the monitor's image: linking it from its modules, and relocating all of
// its sections once.
#include "vmcore/loader/monitorImage.h"

#include <benchmark/benchmark.h>

#include <cstddef>
#include <vector>

#include "lib/moduleTable/moduleRows.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/testing/modules.h"
#include "qev/main/vm.h"

namespace {

void LinkAndLoad(benchmark::State& state) {
    ConfigDB_InitDictionaries(ConfigManagedVM::Yes);
    VM vm;
    vm.numVCPUs = 4;
    theCurrentVM = &vm;
    for (auto _ : state) {
        benchmark::DoNotOptimize(PowerOnModule("VMLoader"));
        const VMLoaderImage* image = VMLoader_GetImage();
        for (size_t section = 0; section < image->sections.size(); section++) {
            std::vector<std::byte> bytes(image->sections[section].size);
            if (!bytes.empty()) {
                VMLoader_LoadImageSection(image, section, bytes.data());
            }
        }
        VMLoader_Release();
        PowerOffModule("SharedArea");
    }
    theCurrentVM = nullptr;
    ConfigDB_Exit();
}
BENCHMARK(LinkAndLoad)->Unit(benchmark::kMicrosecond);

}  // namespace
