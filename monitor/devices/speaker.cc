// Tells the process when the speaker's tone changes. The engine serves the timer and port 0x61
// without leaving guest code, so the monitor has to look, and does so only where the host can make
// a sound.
#include "devices/pit/pitShared.h"
#include "monitor/devices/halves.h"
#include "monitor/vcpu.h"
#include "vmcore/time/timeTracker.h"

namespace {

constexpr uint64_t kLooksPerSecond = 200;

void Look(MonitorVCPU* vcpu);
MonitorTimer timer(Look);

void Report(MonitorVCPU* vcpu) {
    const auto* const request = Monitor_NewArguments<SpeakerRequest>(vcpu);
    Monitor_Call(vcpu, USERCALL_SPEAKER);
    if (request->isAudible) {
        timer.Set(TimeTracker_GetApparentTime() + *ttApparentHz / kLooksPerSecond);
    }
}
MONITOR_START_HANDLER(Report);

void Look(MonitorVCPU* vcpu) {
    MonitorPIT_Save(vcpu);
    Report(vcpu);
}

}  // namespace
