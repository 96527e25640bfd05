// The monitor's part in probes: it says when scripts begin and end, and fires its own points and
// timers. All of it happens on virtual CPU 0, but for the points of exits.
#include <x86intrin.h>

#include <algorithm>
#include <array>

#include "lib/vprobe/exec.h"
#include "lib/vprobe/fire.h"
#include "monitor/vcpu.h"
#include "vmcore/time/timeTracker.h"
#include "vmcore/vprobe/vprobeShared.h"

namespace {

constexpr int kMeasuredFirings = 100;
constexpr uint64_t kTicksPerSecond = 10;
constexpr uint64_t kUsPerSecond = 1000000;

bool Call(MonitorVCPU* vcpu, VProbeCallType type, uint64_t request = 0) {
    auto* const call = Monitor_NewArguments<VProbeCall>(vcpu);
    call->type = type;
    call->request = request;
    Monitor_Call(vcpu, USERCALL_VPROBE);
    return call->result != 0;
}

// ---- Timers ------------------------------------------------------------------------------------

void FireDue(MonitorVCPU* vcpu);
MonitorTimer timer(FireDue);

// In the guest's apparent time. The first is the tick; the others are those of the shared table, of
// which only timers have one.
std::array<uint64_t, 1 + kVpDynamicProbes> deadlines;
uint64_t numTicks;

uint64_t PeriodOf(const VpDynamicProbes& timers, size_t deadline) {
    const uint64_t us =
        deadline == 0 ? kUsPerSecond / kTicksPerSecond : timers.rows[deadline - 1].probe.value;
    return *ttApparentHz * us / kUsPerSecond;
}

void SetTimer(size_t numDeadlines) {
    timer.Set(*std::min_element(deadlines.begin(), deadlines.begin() + numDeadlines));
}

void StartTimers() {
    const VpDynamicProbes& timers = *kSharedVProbeTimers.Get();
    const uint64_t now = TimeTracker_GetApparentTime();
    for (size_t i = 0; i <= timers.count; i++) {
        const bool isTimer = i == 0 || timers.rows[i - 1].IsTimer();
        deadlines[i] = isTimer ? now + PeriodOf(timers, i) : UINT64_MAX;
    }
    numTicks = 0;
    SetTimer(timers.count + 1);
}

void Tick(MonitorVCPU* vcpu) {
    VProbe_FireStatic(VProbeStatic::VMM10Hz);
    if (++numTicks % kTicksPerSecond == 0) {
        VProbe_FireStatic(VProbeStatic::VMM1Hz);
    }
    Call(vcpu, VPROBE_CALL_TICK);
}

// Periods that have been missed aren't caught up on: those of less than a millisecond get longer.
void FireDue(MonitorVCPU* vcpu) {
    const VpDynamicProbes& timers = *kSharedVProbeTimers.Get();
    const uint64_t now = TimeTracker_GetApparentTime();
    MonitorRegisters_Share(vcpu);
    for (size_t i = 0; i <= timers.count; i++) {
        if (deadlines[i] > now) {
            continue;
        }
        deadlines[i] = std::max(deadlines[i] + PeriodOf(timers, i), now);
        if (i == 0) {
            Tick(vcpu);
        } else {
            VpFireProbes(timers.rows[i - 1].probe, 0, nullptr);
        }
    }
    SetTimer(timers.count + 1);
}

// ---- Scripts -----------------------------------------------------------------------------------

uint64_t loadedScript;  // the request that loaded it

void MeasureFiring() {
    uint64_t least = UINT32_MAX;
    for (int i = 0; i < kMeasuredFirings; i++) {
        const uint64_t start = __rdtsc();
        VProbe_FireStatic(VProbeStatic::VMMLoad);
        least = std::min<uint64_t>(least, __rdtsc() - start);
    }
    *kSharedVProbeStaticCost.Get() = static_cast<uint32_t>(least);
    *kSharedVProbeDynamicCost.Get() = static_cast<uint32_t>(least);
}

void Load(MonitorVCPU* vcpu, const VProbeMsg& msg) {
    if (!Call(vcpu, VPROBE_CALL_LOAD, msg.request)) {
        return;
    }
    Call(vcpu, VPROBE_CALL_START);
    if (msg.measure != 0) {
        MeasureFiring();
    } else {
        MonitorVProbe_Fire(vcpu, VProbeStatic::VMMLoad);
    }
    StartTimers();
    loadedScript = msg.request;
    *kSharedVProbeResult.Get() = 1;
    Call(vcpu, VPROBE_CALL_LOAD_VERDICT, msg.request);
}

void Unload(MonitorVCPU* vcpu, const VProbeMsg& msg) {
    if (msg.script != 0 && msg.script != loadedScript) {
        *kSharedVProbeResult.Get() = 1;
        Call(vcpu, VPROBE_CALL_UNLOAD_VERDICT, msg.request);
        return;
    }
    timer.Cancel();
    MonitorVProbe_Fire(vcpu, VProbeStatic::VMMUnload);
    Call(vcpu, VPROBE_CALL_STOP);
    Call(vcpu, VPROBE_CALL_UNLOAD, msg.request);
}

}  // namespace

void MonitorVProbe_Serve(MonitorVCPU* vcpu, const VProbeMsg& msg) {
    if (msg.type == VPROBE_MSG_LOAD) {
        Load(vcpu, msg);
    } else {
        Unload(vcpu, msg);
    }
}
