// What a configuration access costs between the processor's exit and the function's handler, beside
// calling that handler directly. The process's part may take 100 ns more than the call.
#include <benchmark/benchmark.h>

#include "devices/pci/testing/pciGuest.h"

namespace {

constexpr uint32_t kDevice = 16;

void ReadIds(uint32_t, PCIConfigFlags, uint32_t* value, void*) { *value = 0x12348086; }

// A machine with one more function, for as long as the object exists.
class Machine : public pciGuest::Guest {
  public:
    Machine() {
        Start();
        function = PCI_RegisterFunctionAtSlot(PCI_GetRootBus(), kDevice, ReadIds, nullptr,
                                              Device_Lookup("PCI"), PCIHandle::None());
        ReadConfig(PCI_GetBdf(function), PCI_REG_IDS);  // which leaves it selected
        QEV_SetCurrentVCPU(0);
    }
    ~Machine() override {
        QEV_SetCurrentVCPU(-1);
        TearDown();
    }

    const PCIFunction* function;

  private:
    void TestBody() override {}
};

void DirectCall(benchmark::State& state) {
    const Machine machine;
    uint32_t value = 0;
    for (auto _ : state) {
        machine.function->handler(PCI_REG_IDS, PCIConfigFlags::ReadDword, &value, nullptr);
        benchmark::DoNotOptimize(value);
    }
}
BENCHMARK(DirectCall);

// With the VM lock, which the user call takes.
void ProcessDispatch(benchmark::State& state) {
    const Machine machine;
    UserCallBlock block = {};
    for (auto _ : state) {
        *block.As<PCIConfigRequest>() = {.mechanism = PCI_MECHANISM_WINDOW,
                                         .address = PCI_BDF(0, kDevice, 0) << kPCIFlatBDFShift,
                                         .size = sizeof(uint32_t),
                                         .flags = PCIConfigFlags::Read};
        MonitorLoop_DispatchUserCall(&block, USERCALL_PCI_CONFIG);
    }
}
BENCHMARK(ProcessDispatch);

// Both halves, without the switch between their stacks.
void DataPort(benchmark::State& state) {
    const Machine machine;
    IOSpaceLookups lookups;
    for (auto _ : state) {
        benchmark::DoNotOptimize(
            MonitorHalves_AccessPort(nullptr, &lookups, kPCIDataPort, sizeof(uint32_t), false, 0));
    }
}
BENCHMARK(DataPort);

}  // namespace
