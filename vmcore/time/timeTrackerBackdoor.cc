// The guest's questions about time.
#include <algorithm>

#include "lib/lock/userLock.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/misc/page.h"
#include "qev/calls/backdoor.h"
#include "vmcore/cpu/vcpuRegisters.h"
#include "vmcore/memory/physMem.h"
#include "vmcore/monitorAction.h"
#include "vmcore/time/timeTrackerInt.h"

namespace {

struct HostTime {
    uint64_t seconds;  // since 1970
    uint32_t us;
    uint64_t maxLagUs;    // from here on the guest sets its clock anew
    uint64_t latenessUs;  // that the monitor is still catching up
};

// The lag and its conversion to microseconds are read under the tracker's lock, which
// TimeTracker_GetLag requires. The host's time of day needs no lock and is taken before it.
HostTime GetHostTime() {
    const uint64_t nowUs = static_cast<uint64_t>(Hostinfo_GetTimeOfDayUS());
    RecLockScope scope(timeTrackerLock);
    // The lag is negative when apparent time is ahead of the host's. Without the clamp to 0, the
    // unsigned cast below would turn that into an enormous lateness.
    const int64_t lag = std::max<int64_t>(TimeTracker_GetLag(), 0);
    return {.seconds = nowUs / 1'000'000,
            .us = static_cast<uint32_t>(nowUs % 1'000'000),
            .maxLagUs = uint64_t{ttpriv->maxLagMs} * 1000,
            .latenessUs = static_cast<uint64_t>(TimeTracker_CyclesToUs(lag))};
}

// RCX holds limit and lateness as one sum: a limit of 1000 ms and a guest 250,000 us behind give
// 1,250,000.
uint32_t GetTime(void*) {
    const HostTime time = GetHostTime();
    VC_SetReg64(VCPU_RBX, time.us);
    VC_SetReg64(VCPU_RCX, time.maxLagUs + time.latenessUs);
    VC_SetReg64(VCPU_RDX, 0);
    return static_cast<uint32_t>(time.seconds);
}

// For guests that will see more seconds than 32 bits hold. `separate` isn't null: the lag and the
// lateness come in registers of their own.
uint32_t GetTimeFull(void* separate) {
    const HostTime time = GetHostTime();
    VC_SetReg64(VCPU_RBX, time.us);
    // The seconds are split into halves: 0x100000005 puts 5 in RDX and 1 in RSI.
    VC_SetReg64(VCPU_RDX, static_cast<uint32_t>(time.seconds));
    VC_SetReg64(VCPU_RSI, time.seconds >> 32);
    if (separate == nullptr) {
        VC_SetReg64(VCPU_RCX, time.maxLagUs + time.latenessUs);
    } else {
        VC_SetReg64(VCPU_RCX, time.maxLagUs);
        VC_SetReg64(VCPU_RDI, time.latenessUs);
    }
    // The seconds are already in RDX and RSI, so the guest's own RAX value is handed back.
    return VC_GetReg32(VCPU_RAX);
}

// Only raises a flag that the monitor clears, so the 0 returned doesn't mean that the catch-up has
// ended.
uint32_t StopCatchup(void*) {
    ttpriv->stopCatchup = 1;
    return 0;
}

uint32_t GetApparentHz(void*) {
    // The command is registered for any privilege level, so the check is made here. Outside ring 0
    // the caller gets its RAX back, and RBX and RCX stay as they were.
    if (!VC_IsCPL0()) {
        return VC_GetReg32(VCPU_RAX);
    }
    // High half in RBX, low half returned: 5,000,000,000 Hz gives 1 and 705,032,704.
    VC_SetReg64(VCPU_RBX, *ttApparentHz >> 32);
    VC_SetReg64(VCPU_RCX, *ttApicBusHz);
    return static_cast<uint32_t>(*ttApparentHz);
}

// Turns the guest's steal clock on, at an address that it gives, or off with an address that can't
// hold one.
uint32_t SetStealClock(void*) {
    if (VC_GetReg32(VCPU_RBX) != 0 || ttpriv->stealClock == 0) {
        return UINT32_MAX;
    }
    const uint64_t address = uint64_t{VC_GetReg32(VCPU_RSI)} << 32 | VC_GetReg32(VCPU_RDI);
    // The address must be a multiple of 64, its page number must fit 32 bits and all 64 bytes must
    // be valid guest memory. 0x1020 fails the first test, so it turns the clock off.
    const bool valid = address % 64 == 0 && address >> kPageShift <= UINT32_MAX &&
                       PhysMem_IsValidRange(address, 64);
    const StealClockMsg message = {
        .disable = !valid, .reserved = 0, .guestPA = valid ? address : 0};
    // Sent for a bad address too, since that is how the clock is turned off; the result is then 0,
    // not the UINT32_MAX of a refusal.
    MonitorAction_EnqueueMsg(MonitorAction_BuildMsg(MONITOR_MSG_STEAL_CLOCK, message),
                             MonitorAction_TargetVCPU());
    return valid;
}

}  // namespace

uint32_t TimeTracker_BackdoorEnableLazyTimerEmulation(void*) {
    if (!VC_IsCPL0()) {
        return VC_GetReg32(VCPU_RAX);
    }
    MonitorAction_EnqueueMsg(MonitorAction_BuildMsg(MONITOR_MSG_LAZY_TIMER),
                             MonitorAction_TargetVCPU());
    VC_SetReg64(VCPU_RBX, kBackdoorMagic);
    return ttpriv->ignoresInterrupts;
}

void TimeTracker_RegisterBackdoor() {
    // Only its address counts, as a non-null `data` for command 55. It is static because the
    // handler gets the pointer after this function has returned.
    static char separate;
    const struct {
        int command;
        const char* isolation;
        BackdoorHandler handler;
        void* data;
        uint32_t flags;
    } kCommands[] = {
        {23, "getTimeDisable", GetTime, nullptr, BACKDOOR_VM_LOCK | BACKDOOR_ANY_PRIVILEGE},
        {46, "getTimeDisable", GetTimeFull, nullptr, BACKDOOR_VM_LOCK | BACKDOOR_ANY_PRIVILEGE},
        {55, "getTimeDisable", GetTimeFull, &separate, BACKDOOR_VM_LOCK | BACKDOOR_ANY_PRIVILEGE},
        {24, "stopCatchupDisable", StopCatchup, nullptr, BACKDOOR_VM_LOCK | BACKDOOR_ANY_PRIVILEGE},
        {45, "getApparentHzDisable", GetApparentHz, nullptr,
         BACKDOOR_VM_LOCK | BACKDOOR_ANY_PRIVILEGE},
        {91, "stealclockDisable", SetStealClock, nullptr, 0},
    };
    for (const auto& row : kCommands) {
        Backdoor_RegisterCommand(row.command, row.isolation, row.handler, row.data, nullptr,
                                 row.flags);
    }
}
