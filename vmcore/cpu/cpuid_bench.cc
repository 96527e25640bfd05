// Making a guest's CPUID from this host's, beside executing the instruction for the same leaves.
#include <benchmark/benchmark.h>
#include <cpuid.h>

#include "lib/cpuid/cpuidSet.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/host/vmmonUser.h"
#include "qev/main/testing/modules.h"
#include "qev/main/vm.h"
#include "vmcore/cpu/guestCpuid.h"
#include "vmcore/memory/physMem.h"
#include "vmcore/monitorControl.h"
#include "vmmon/hostCPUs.h"

bool VMMon_GetAllCPUID(CPUIDGetRequest* request) {
    HostCPUs_GetCPUID(nullptr, request);
    return true;
}
uint32_t PhysMem_GetPhysBits() { return 43; }
bool MonitorControl_IsSet(MonitorControlFlag) { return false; }
void* SharedArea_GetPerVM(const char*, size_t) {
    static uint64_t any;
    return &any;
}

namespace {

void Start() {
    if (theCurrentVM == nullptr) {
        ConfigDB_InitDictionaries(ConfigManagedVM::Yes);
        ConfigDB_SetInt32(16, "virtualHW.version");
        theCurrentVM = new VM;
        FindInitModule("CPUID").init();
        FindInitModule("CPUIDLate").init();
        CPUID_BuildGuest(nullptr);
    }
}

void BuildGuest(benchmark::State& state) {
    Start();
    for (auto _ : state) {
        CPUID_BuildGuest(nullptr);
    }
}
BENCHMARK(BuildGuest);

void ExecuteCPUID(benchmark::State& state) {
    Start();
    for (auto _ : state) {
        for (CPUIDLeaf record : CPUID_GetGuest()->leaves) {
            CPUIDRegs& regs = record.regs;
            __cpuid_count(record.leaf, record.subleaf, regs.eax, regs.ebx, regs.ecx, regs.edx);
            benchmark::DoNotOptimize(regs);
        }
    }
}
BENCHMARK(ExecuteCPUID);

}  // namespace
