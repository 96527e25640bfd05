// The dispatcher of the monitor's calls, and those that need no module of their own.
#include "vmcore/qev/main/userCalls.h"

#include <atomic>
#include <iterator>

#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/misc/util.h"
#include "lib/panic/panic.h"
#include "lib/poll/poll.h"
#include "qev/calls/disk.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/qev.h"
#include "qev/main/vm.h"
#include "vmcore/qev/main/cpu/msr.h"
#include "vmcore/qev/main/monitorLoop.h"
#include "vmcore/qev/main/vprobe.h"

// clang-format off
#define TEN(ROW, tens)                                                      \
    ROW(tens##0) ROW(tens##1) ROW(tens##2) ROW(tens##3) ROW(tens##4)        \
    ROW(tens##5) ROW(tens##6) ROW(tens##7) ROW(tens##8) ROW(tens##9)
#define ALL_CALLS(ROW)                                                      \
    ROW(301) ROW(302) ROW(303) ROW(304) ROW(305) ROW(306) ROW(307) ROW(308) \
    ROW(309) TEN(ROW, 31) TEN(ROW, 32) TEN(ROW, 33) TEN(ROW, 34)            \
    TEN(ROW, 35) TEN(ROW, 36) TEN(ROW, 37) TEN(ROW, 38)
// clang-format on

// Claims, where there are any.
#define DECLARE(number) extern "C" __attribute__((weak)) const UserCallEntry userCall##number;
ALL_CALLS(DECLARE)
#undef DECLARE

namespace {

const UserCallEntry* const kCalls[] = {
#define CLAIM(number) &userCall##number,
    ALL_CALLS(CLAIM)
#undef CLAIM
};
constexpr size_t kNumCalls = kLastUserCall - kFirstUserCall + 1;
static_assert(std::size(kCalls) == kNumCalls);

std::atomic<bool> unservedLogged[kNumCalls];

void FireProbe(VProbeStatic probe, int number = 0) {
    if (vprobeExecMask != 0) {
        VProbe_FireStatic4(probe, static_cast<uint64_t>(number), 0, 0, 0);
    }
}

void Serve(const UserCallEntry& entry, UserCallBlock* block) {
    const RecLockScope lock(entry.vmLock == UserCallVMLock::Held ? theCurrentVM->vmLock : nullptr);
    FireProbe(VPROBE_USER_CALL_LOCKED);
    entry.handler(block);
}

// ---- Calls -------------------------------------------------------------------------------------

void Nothing(UserCallBlock*) {}
USER_CALL(301, UserCallVMLock::Free, Nothing);
USER_CALL(305, UserCallVMLock::Free, Nothing);  // ends the thread: see Monitor_RunVCPU
USER_CALL(316, UserCallVMLock::Held, Nothing);
USER_CALL(317, UserCallVMLock::Held, Nothing);
USER_CALL(319, UserCallVMLock::Free, Nothing);
USER_CALL(320, UserCallVMLock::Free, Nothing);

void ExitUnconditionally(UserCallBlock*) {
    Warning("Received request for unconditional exit.\n");
    Util_ExitImmediately(1);
}
USER_CALL(306, UserCallVMLock::Free, ExitUnconditionally);

void RequestSuspend(UserCallBlock*) { QEVRequestSuspend(nullptr, nullptr); }
USER_CALL(307, UserCallVMLock::Held, RequestSuspend);

void ReadHostMSR(UserCallBlock* block) {
    struct Arguments {
        uint32_t msr;
        uint64_t value;  // at 8; out
    };
    auto* const arguments = block->As<Arguments>();
    arguments->value = MSR_GetHost(arguments->msr);
}
USER_CALL(308, UserCallVMLock::Free, ReadHostMSR);

void CheckBootRecord(UserCallBlock*) { Disk_CheckMBR(); }
USER_CALL(311, UserCallVMLock::Held, CheckBootRecord);

// Checkpoints run on the main thread.
void PassCheckpointMode(void* mode) {
    Checkpoint_ProcessMode(static_cast<CheckpointMode>(reinterpret_cast<intptr_t>(mode)));
}
void ReportCheckpointMode(UserCallBlock* block) {
    const intptr_t mode = *block->As<int32_t>();
    VERIFY(Poll_Callback(PollMaskMainThread, 0, PassCheckpointMode, reinterpret_cast<void*>(mode),
                         PollRTime, 0, nullptr) == PollSuccess);
}
USER_CALL(333, UserCallVMLock::Held, ReportCheckpointMode);

}  // namespace

void MonitorLoop_DispatchUserCall(UserCallBlock* block, int number) {
    VERIFY(number >= kFirstUserCall && number <= kLastUserCall);
    const int row = number - kFirstUserCall;
    FireProbe(VPROBE_USER_CALL);
    if (kCalls[row] != nullptr) {
        Serve(*kCalls[row], block);
    } else if (!unservedLogged[row].exchange(true)) {
        Log("%s: call %d of the monitor is not served.\n", __func__, number);
    }
    FireProbe(VPROBE_USER_CALL_DONE, number);
}
