// Reading a register of the calling virtual CPU, beside reading it through a pointer that the
// caller has kept.
#include "vmcore/cpu/vcpuRegisters.h"

#include <benchmark/benchmark.h>

#include "qev/main/qev.h"
#include "vmcore/sharedArea.h"

namespace {

VCPUContext context;
VCPUContext* contexts[] = {&context};

void KeptPointer(benchmark::State& state) {
    VCPUContext* kept = &context;
    benchmark::DoNotOptimize(kept);
    for (auto _ : state) {
        benchmark::DoNotOptimize(static_cast<uint32_t>(kept->generalRegisters[VCPU_RBX]));
        benchmark::ClobberMemory();
    }
}
BENCHMARK(KeptPointer);

void GetReg32(benchmark::State& state) {
    vcpuContextPtrs = contexts;
    QEV_SetCurrentVCPU(0);
    for (auto _ : state) {
        benchmark::DoNotOptimize(VC_GetReg32(VCPU_RBX));
        benchmark::ClobberMemory();
    }
}
BENCHMARK(GetReg32);

}  // namespace
