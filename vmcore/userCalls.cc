// The dispatcher of the monitor's calls, and those that need no module of their own.
#include "vmcore/userCalls.h"

#include <atomic>

#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/misc/util.h"
#include "lib/panic/panic.h"
#include "lib/poll/poll.h"
#include "lib/vprobe/fire.h"
#include "qev/calls/disk.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/qev.h"
#include "qev/main/vm.h"
#include "vmcore/cpu/msr.h"
#include "vmcore/monitorLoop.h"

// Claims, where there are any.
#define USER_CALL_ROW(number, name) \
    extern "C" __attribute__((weak)) const UserCallEntry claimOf##name;
#include "vmcore/userCalls.def"
#undef USER_CALL_ROW

namespace {

constexpr size_t kNumCalls = kLastUserCall - kFirstUserCall + 1;

// One flag for each call number, atomic because several virtual CPUs may make the same call at
// once.
std::atomic<bool> unservedLogged[kNumCalls];

// Calls that need no VM lock pass null, which takes none; the probe fires for them too.
void Serve(const UserCallEntry& entry, UserCallBlock* block) {
    const RecLockScope lock(entry.vmLock == UserCallVMLock::Held ? theCurrentVM->vmLock : nullptr);
    VProbe_FireStatic(VProbeStatic::ProcessUserCallAcquiredLock);
    entry.handler(block);
}

// ---- Calls -------------------------------------------------------------------------------------

void Nothing(UserCallBlock*) {}
// Claiming a call with an empty handler keeps it from being logged as not served.
USER_CALL(USERCALL_NOTHING, UserCallVMLock::Free, Nothing);
USER_CALL(USERCALL_END_THREAD, UserCallVMLock::Free,
          Nothing);  // ends the thread: see Monitor_RunVCPU
USER_CALL(USERCALL_IGNORED_LOCKED_A, UserCallVMLock::Held, Nothing);
USER_CALL(USERCALL_IGNORED_LOCKED_B, UserCallVMLock::Held, Nothing);
USER_CALL(USERCALL_IGNORED_A, UserCallVMLock::Free, Nothing);
USER_CALL(USERCALL_IGNORED_B, UserCallVMLock::Free, Nothing);

void ExitUnconditionally(UserCallBlock*) {
    Warning("Received request for unconditional exit.\n");
    Util_ExitImmediately(1);
}
USER_CALL(USERCALL_EXIT, UserCallVMLock::Free, ExitUnconditionally);

void RequestSuspend(UserCallBlock*) { QEVRequestSuspend(nullptr, nullptr); }
USER_CALL(USERCALL_SUSPEND, UserCallVMLock::Held, RequestSuspend);

void ReadHostMSR(UserCallBlock* block) {
    struct Arguments {
        uint32_t msr;
        uint64_t value;  // at 8; out
    };
    auto* const arguments = block->As<Arguments>();
    // The result goes into the block that brought the argument, where the monitor finds it after
    // the call.
    arguments->value = MSR_GetHost(arguments->msr);
}
USER_CALL(USERCALL_READ_HOST_MSR, UserCallVMLock::Free, ReadHostMSR);

void CheckBootRecord(UserCallBlock*) { Disk_CheckMBR(); }
USER_CALL(USERCALL_CHECK_BOOT_RECORD, UserCallVMLock::Held, CheckBootRecord);

// Checkpoints run on the main thread.
void PassCheckpointMode(void* mode) {
    Checkpoint_ProcessMode(static_cast<CheckpointMode>(reinterpret_cast<intptr_t>(mode)));
}
// Hands the mode over to the main thread and returns without waiting for it. The number travels in
// the client data pointer itself, so there is no memory to free, even if the callback is removed
// before it runs.
void ReportCheckpointMode(UserCallBlock* block) {
    const intptr_t mode = *block->As<int32_t>();
    VERIFY(Poll_Callback(PollMaskMainThread, PollFlagRemoveAtPowerOff, PassCheckpointMode,
                         reinterpret_cast<void*>(mode), PollRTime, 0, nullptr) == PollSuccess);
}
USER_CALL(USERCALL_CHECKPOINT_MODE, UserCallVMLock::Held, ReportCheckpointMode);

}  // namespace

// The list of calls expands into one case for each name. The claims are weak symbols, so the
// address of one that no module defines is null: an unclaimed call and an unknown number give the
// same answer.
const UserCallEntry* UserCall_GetEntry(int number) {
    switch (number) {
#define USER_CALL_ROW(number, name) \
    case name:                      \
        return &::claimOf##name;
#include "vmcore/userCalls.def"
#undef USER_CALL_ROW
        default:
            return nullptr;
    }
}

void MonitorLoop_DispatchUserCall(UserCallBlock* block, int number) {
    // The number also indexes the flags below, 301 giving row 0 and 389 row 88, so one out of
    // range must not get past here.
    VERIFY(number >= kFirstUserCall && number <= kLastUserCall);
    const int row = number - kFirstUserCall;
    VProbe_FireStatic(VProbeStatic::ProcessUserCallEnter);
    if (const UserCallEntry* const entry = UserCall_GetEntry(number)) {
        Serve(*entry, block);
    } else if (!unservedLogged[row].exchange(true)) {
        // The exchange returns the old value, so of several threads that get here together just
        // one writes the line.
        Log("%s: call %d of the monitor is not served.\n", __func__, number);
    }
    // Fires for calls that were not served as well, so that each enter has its exit.
    VProbe_FireStatic(VProbeStatic::ProcessUserCallExit, number);
}
