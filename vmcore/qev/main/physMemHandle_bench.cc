// Reading and writing guest memory as devices do, beside memcpy between the same addresses.
#include "vmcore/qev/main/physMemHandle.h"

#include <benchmark/benchmark.h>

#include <cstring>

#include "vmcore/qev/main/guestMemoryTest.h"

namespace {

constexpr uint64_t kAddress = 0x10040;

struct Machine : guestMemoryTest::GuestMemory {
    Machine() { SetUp(); }
    ~Machine() override { TearDown(); }
    void TestBody() override {}
};

uint8_t buffer[4096];

void Memcpy(benchmark::State& state) {
    const Machine machine;
    const auto length = static_cast<size_t>(state.range(0));
    const auto* memory =
        static_cast<const uint8_t*>(physMemRegionsQEV[kPhysMemMainMemory].data) + kAddress;
    for (auto _ : state) {
        benchmark::DoNotOptimize(memory);
        memcpy(buffer, memory, length);
        benchmark::ClobberMemory();
    }
}
BENCHMARK(Memcpy)->Arg(64)->Arg(4096);

void Read(benchmark::State& state) {
    const Machine machine;
    const auto length = static_cast<size_t>(state.range(0));
    for (auto _ : state) {
        PhysMem_Read(kAddress, buffer, length, 0, 5);
        benchmark::ClobberMemory();
    }
}
BENCHMARK(Read)->Arg(64)->Arg(4096);

void Write(benchmark::State& state) {
    const Machine machine;
    const auto length = static_cast<size_t>(state.range(0));
    for (auto _ : state) {
        PhysMem_Write(kAddress, buffer, length, 0, 5);
        benchmark::ClobberMemory();
    }
}
BENCHMARK(Write)->Arg(64)->Arg(4096);

}  // namespace
