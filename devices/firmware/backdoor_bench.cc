// A backdoor command from the monitor's call on, beside calling its handler directly. The checks
// and the lock may add 100 ns.
#include <benchmark/benchmark.h>

#include "devices/firmware/backdoor.h"
#include "devices/firmware/backdoorShared.h"
#include "lib/lock/userLock.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/qev.h"
#include "vmcore/cpu/vcpuContext.h"
#include "vmcore/ports/ioSpace.h"
#include "vmcore/userCalls.h"

int QEV_GetCurrentVCPU() { return 0; }

namespace {

uint32_t Answer(void*) { return 42; }

void Dispatch(benchmark::State& state) {
    static VCPUContext context;
    static VCPUContext* contexts[] = {&context};
    static UserCallBlock block;
    static MXUserRecLock* const lock = [] {
        ConfigDB_InitDictionaries(ConfigManagedVM::Yes);
        return MXUser_CreateRecLock("command", 0);
    }();
    vcpuContextPtrs = contexts;
    context.generalRegisters[VCPU_RAX] = kBackdoorMagic;
    context.generalRegisters[VCPU_RCX] = BACKDOOR_CMD_GET_VERSION;
    Backdoor_RegisterCommand(BACKDOOR_CMD_GET_VERSION, "", Answer, nullptr, lock,
                             BACKDOOR_ANY_PRIVILEGE);
    const UserCallHandler dispatch = UserCall_GetEntry(USERCALL_BACKDOOR)->handler;
    for (auto _ : state) {
        *block.As<BackdoorRequest>() = {.size = sizeof(uint32_t), .direction = IOSPACE_IN};
        dispatch(&block);
    }
    if (block.As<BackdoorRequest>()->data != Answer(nullptr)) {
        state.SkipWithError("the command wasn't run");
    }
}
BENCHMARK(Dispatch);

void Direct(benchmark::State& state) {
    BackdoorHandler handler = Answer;
    for (auto _ : state) {
        benchmark::DoNotOptimize(handler);
        benchmark::DoNotOptimize(handler(nullptr));
    }
}
BENCHMARK(Direct);

}  // namespace
