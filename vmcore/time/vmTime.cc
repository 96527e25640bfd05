#include "vmcore/time/vmTime.h"

#include <algorithm>
#include <new>

#include "lib/log/log.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "lib/user/msg.h"
#include "qev/main/host/ptsc.h"
#include "qev/main/pollQEV.h"
#include "vmcore/sharedArea.h"
#include "vmcore/time/timeTracker.h"
#include "vmcore/vcpuProgress.h"

#undef VERIFY_SOURCE
#define VERIFY_SOURCE "vmcore/qev/main/vm_time"

struct Device;

namespace {

uint64_t* statsTickPeriodCycles = nullptr;

int64_t RealUs() { return static_cast<int64_t>(Hostinfo_MonotonicTimeNS() / 1000); }

bool PowerOn() {
    const PollVirtualTimeHooks hooks = {
        .readUs = VmTime_ReadVirtualTime,
        .remainingUs =
            [](void* clock, int64_t realNowUs) {
                return VmTime_RemainingVirtualRealTime(static_cast<VmTimeVirtualRealClock*>(clock),
                                                       realNowUs);
            },
        .update =
            [](void* clock, int64_t realNowUs, int64_t virtualNowUs) {
                VmTime_UpdateVirtualRealTime(static_cast<VmTimeVirtualRealClock*>(clock), realNowUs,
                                             virtualNowUs);
            },
    };
    if (PollQEV_SetVirtualTimeHooks(hooks)) {
        return true;
    }
    Msg_AppendAndPost(MsgSeverity::Error,
                      "@&!*@*@(msg.vmtime.badpoweron)Cannot enable virtual time and virtual real "
                      "time event callbacks.\n");
    Log("VmTime: Enable Virtual Time(0x%p, 0x%p, 0x%p) failed\n",
        reinterpret_cast<void*>(hooks.readUs), reinterpret_cast<void*>(hooks.update),
        reinterpret_cast<void*>(hooks.remainingUs));
    return false;
}

bool StatsPowerOn() {
    statsTickPeriodCycles = SharedArea_GetPerVM<uint64_t>("statsTickPeriodCycles");
    *statsTickPeriodCycles = ptscInfo.hz / 100;
    return true;
}

void StatsPowerOff(Device*) { statsTickPeriodCycles = nullptr; }

}  // namespace

uint64_t (*vmTimeReadCycles)() = [] { return VCPUProgress_GetCycles(0); };

int64_t VmTime_ReadVirtualTime() {
    // The poll loop asks long before the guest's frequency is known.
    const uint32_t mhz = ttApparentMHz;
    return mhz == 0 ? 0 : static_cast<int64_t>(vmTimeReadCycles()) / mhz;
}

std::unique_ptr<VmTimeVirtualRealClock> VmTime_AllocVirtualRealClock() {
    auto* clock = new (std::nothrow) VmTimeVirtualRealClock;
    VERIFY_ALLOCATED(clock);
    return std::unique_ptr<VmTimeVirtualRealClock>(clock);
}

void VmTime_InitVirtualRealClock(VmTimeVirtualRealClock* clock, double rate) {
    VmTime_ResetVirtualRealClock(clock);
    clock->rate = rate;
    clock->total = clock->lastVirtual;
}

void VmTime_ResetVirtualRealClock(VmTimeVirtualRealClock* clock) {
    clock->lastReal = RealUs();
    clock->lastVirtual = VmTime_ReadVirtualTime();
    clock->credit = 0;
}

int64_t VmTime_AdvanceVirtualRealClock(VmTimeVirtualRealClock* clock) {
    const int64_t virtualUs = VmTime_ReadVirtualTime();
    const int64_t realUs = RealUs();
    const double gained = static_cast<double>(virtualUs - clock->lastVirtual) * (1.0 + clock->rate);
    clock->lastVirtual = virtualUs;
    clock->credit += realUs - clock->lastReal;
    clock->lastReal = realUs;
    // Compared before the conversion, which a large rate would overflow.
    const int64_t step =
        gained < static_cast<double>(clock->credit) ? static_cast<int64_t>(gained) : clock->credit;
    clock->total += step;
    clock->credit -= step;
    return clock->total;
}

void VmTime_UpdateVirtualRealTime(VmTimeVirtualRealClock* clock, int64_t realUs,
                                  int64_t virtualUs) {
    clock->total += clock->credit + (realUs - clock->lastReal);
    clock->lastReal = realUs;
    clock->lastVirtual = virtualUs;
    clock->credit = 0;
}

int64_t VmTime_RemainingVirtualRealTime(VmTimeVirtualRealClock* clock, int64_t targetRealUs) {
    const int64_t target = clock->total + (targetRealUs - clock->lastReal);
    const int64_t left = target - VmTime_AdvanceVirtualRealClock(clock);
    return static_cast<int64_t>(static_cast<double>(left) / (1.0 + clock->rate));
}

uint64_t Stats_GetTickPeriodCycles() {
    return statsTickPeriodCycles == nullptr ? 0 : *statsTickPeriodCycles;
}

POWERON_ROW(22, "StatsConfig", StatsPowerOn, StatsPowerOff);
POWERON_ROW(34, "VmTime", PowerOn, nullptr);
