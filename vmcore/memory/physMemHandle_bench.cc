// Reading and writing guest memory as devices do, beside memcpy between the same addresses.
#include "vmcore/memory/physMemHandle.h"

#include <benchmark/benchmark.h>

#include <cstring>

#include "lib/misc/page.h"
#include "qev/main/vm.h"
#include "vmcore/memory/physMemInt.h"

namespace {

constexpr uint64_t kPages = 1024;
constexpr uint64_t kAddress = 0x10040;

uint8_t memory[kPages * kPageSize];
uint8_t buffer[4096];

uint8_t* Map(const PhysMemMapRecord& record, void* data) {
    return static_cast<uint8_t*>(data) + record.extent.firstPage * kPageSize;
}

// A machine with main memory, and nothing behind it.
void SetUp() {
    static VM vm;
    static PhysMemShared shared;
    theCurrentVM = &vm;
    thePhysMem = &shared;
    shared.topGPPN = kPages;
    shared.regions[kPhysMemMainMemory].numPages = kPages;
    physMemRegionsQEV[kPhysMemMainMemory].functions.map = Map;
    physMemRegionsQEV[kPhysMemMainMemory].data = memory;
    physMemRegionsQEV[kPhysMemMainMemory].readable = memory;
    const auto mapping = [](uint32_t region, uint64_t last, uint32_t key) {
        return PhysMemMapping{region, kPhysMemAllVCPUs, 0, 0, last, key, true, false};
    };
    physMemMappings.slots = {mapping(kPhysMemBusError, kPhysMemLastGPPN, 1),
                             mapping(kPhysMemMainMemory, kPages - 1, 2 << 24 | 1)};
    physMemMappings.highWater = 2;
    PhysMemBuildGlobalLookups();
}

void Memcpy(benchmark::State& state) {
    const auto length = static_cast<size_t>(state.range(0));
    const uint8_t* source = memory + kAddress;
    for (auto _ : state) {
        benchmark::DoNotOptimize(source);
        memcpy(buffer, source, length);
        benchmark::ClobberMemory();
    }
}
BENCHMARK(Memcpy)->Arg(64)->Arg(4096);

void Read(benchmark::State& state) {
    SetUp();
    const auto length = static_cast<size_t>(state.range(0));
    for (auto _ : state) {
        PhysMem_Read(kAddress, buffer, length, 0, 5);
        benchmark::ClobberMemory();
    }
}
BENCHMARK(Read)->Arg(64)->Arg(4096);

void Write(benchmark::State& state) {
    SetUp();
    const auto length = static_cast<size_t>(state.range(0));
    for (auto _ : state) {
        PhysMem_Write(kAddress, buffer, length, 0, 5);
        benchmark::ClobberMemory();
    }
}
BENCHMARK(Write)->Arg(64)->Arg(4096);

}  // namespace
