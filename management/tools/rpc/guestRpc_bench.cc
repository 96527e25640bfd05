// What the guest's tools cost: a command through all its steps, beside calling its handler, and a
// program that asks for work in vain, which it does ten times a second.
#include <benchmark/benchmark.h>

#include "devices/firmware/backdoor.h"
#include "devices/firmware/backdoorShared.h"
#include "lib/lock/lockRanks.h"
#include "lib/lock/userLock.h"
#include "lib/poll/poll.h"
#include "management/tools/rpc/guestMsg.h"
#include "management/tools/rpc/guestRpcInt.h"
#include "management/tools/tools.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/device/device.h"
#include "qev/main/qev.h"
#include "qev/main/testing/modules.h"
#include "qev/main/vm.h"
#include "vmcore/cpu/vcpuContext.h"
#include "vmcore/ports/ioSpace.h"
#include "vmcore/userCalls.h"

int QEV_GetCurrentVCPU() { return 0; }
void Backdoor_SetMsgChannelFlag(bool, unsigned) {}
void Backdoor_SetRpcChannelFlag(bool, unsigned) {}
PollStatus Poll_CallbackRTime(PollCallbackFn, void*, int64_t, bool, MXUserRecLock*) {
    return PollSuccess;
}
PollStatus Poll_Callback(PollClassMask, uint32_t, PollCallbackFn, void*, PollCallbackType, int64_t,
                         MXUserRecLock*) {
    return PollSuccess;
}
void Tools_AppChannelReady(const std::string&) {}
void ToolsSetAppRunningStatusVMDB(const std::string&, int, int, uint32_t) {}

namespace {

VCPUContext context;
UserCallBlock block;

uint32_t Step(GuestMsgStep step, uint32_t channel, uint32_t argument) {
    static const UserCallHandler dispatch = UserCall_GetEntry(USERCALL_BACKDOOR)->handler;
    uint64_t* const registers = context.generalRegisters;
    registers[VCPU_RAX] = kBackdoorMagic;
    registers[VCPU_RBX] = argument;
    registers[VCPU_RCX] = BACKDOOR_CMD_MESSAGE | step << 16;
    registers[VCPU_RDX] = channel << 16;
    *block.As<BackdoorRequest>() = {.size = sizeof(uint32_t), .direction = IOSPACE_IN};
    dispatch(&block);
    return static_cast<uint32_t>(registers[VCPU_RCX]) >> 16;
}

void Send(uint32_t channel, std::string_view message) {
    Step(GUESTMSG_SEND_SIZE, channel, static_cast<uint32_t>(message.size()));
    for (size_t i = 0; i < message.size(); i += 4) {
        uint32_t bytes = 0;
        memcpy(&bytes, message.data() + i, std::min<size_t>(4, message.size() - i));
        Step(GUESTMSG_SEND_PAYLOAD, channel, bytes);
    }
}
size_t Receive(uint32_t channel) {
    Step(GUESTMSG_RECEIVE_SIZE, channel, 0);
    const size_t size = context.generalRegisters[VCPU_RBX];
    for (size_t i = 0; i < size; i += 4) {
        Step(GUESTMSG_RECEIVE_PAYLOAD, channel, 1);
    }
    if (size != 0) {
        Step(GUESTMSG_RECEIVE_STATUS, channel, 1);
    }
    return size;
}

void PowerOn() {
    static const bool done = [] {
        static VCPUContext* contexts[] = {&context};
        vcpuContextPtrs = contexts;
        ConfigDB_InitDictionaries(ConfigManagedVM::Yes);
        ConfigDB_SetString("here", "machine.id");
        theCurrentVM = new VM;
        theCurrentVM->vmLock = MXUser_CreateRecLock("vm", kVMLockRank);
        theCurrentVM->defaultDeviceLock = MXUser_CreateRecLock("device", kDefaultDeviceLockRank);
        return PowerOnModule("GuestMsg") && PowerOnModule("GuestRpc");
    }();
    static_cast<void>(done);
}

void Command(benchmark::State& state) {
    PowerOn();
    Step(GUESTMSG_OPEN, 0, 0x49435052);
    const auto channel = static_cast<uint32_t>(context.generalRegisters[VCPU_RDX]) >> 16;
    size_t size = 0;
    for (auto _ : state) {
        Send(channel, "machine.id.get");
        size = Receive(channel);
    }
    if (size != strlen("1 here")) {
        state.SkipWithError("the command wasn't run");
    }
    Step(GUESTMSG_CLOSE, channel, 0);
}
BENCHMARK(Command);

void Direct(benchmark::State& state) {
    PowerOn();
    std::string answer;
    for (auto _ : state) {
        GuestRpcRunCommand({}, "machine.id.get",
                           [&](std::string text) { answer = std::move(text); });
        benchmark::DoNotOptimize(answer);
    }
}
BENCHMARK(Direct);

void AskInVain(benchmark::State& state) {
    PowerOn();
    Step(GUESTMSG_OPEN, 0, 0x4F4C4354);
    const auto channel = static_cast<uint32_t>(context.generalRegisters[VCPU_RDX]) >> 16;
    Send(channel, "");
    Receive(channel);
    Send(channel, "OK ATR toolbox");
    for (auto _ : state) {
        Send(channel, "");
        context.generalRegisters[VCPU_RBX] = 0;
        Receive(channel);
    }
}
BENCHMARK(AskInVain);

}  // namespace
