// The timers of the local APICs. The monitor runs them; the process sets how much of the guest's
// work must get done between two of their interrupts.
#include "lib/moduleTable/moduleRows.h"
#include "lib/string/str.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/host/ptsc.h"
#include "qev/main/pollQEV.h"
#include "qev/main/vm.h"
#include "vmcore/intr/intr.h"
#include "vmcore/time/timeTracker.h"

namespace {

uint64_t CyclesOf(uint32_t microseconds) {
    return RateConv_ConvertNearest(ptscInfo.usToTicks, microseconds);
}

bool PowerOn() {
    const int32_t progressUs = ConfigDB_GetInt32(50, "apicTimer.minProgressUsec");
    // A setting of zero or less means no minimum. Without the test, the cast would turn -1 into
    // 4294967295 microseconds.
    const uint64_t cycles = progressUs > 0 ? CyclesOf(static_cast<uint32_t>(progressUs)) : 0;
    for (int vcpu = 0; vcpu < theCurrentVM->numVCPUs; vcpu++) {
        TimeTracker_InitClient(TimeTracker_GetClient(vcpu),
                               Str_AsprintfOrPanic("APIC%d", vcpu).c_str(),
                               static_cast<int64_t>(cycles), 0);
    }
    return true;
}
POWERON_ROW(114, "APICTimer", PowerOn, nullptr);

void EndOverride(void*) { TimeTracker_CopyClientProgress(); }

}  // namespace

TimeTrackerClient* Intr_GetApicTimerClient(int vcpu) { return TimeTracker_GetClient(vcpu); }

void Intr_OverrideApicTimerProgress(uint32_t progressUs, bool flag, uint32_t durationUs) {
    if (TimeTracker_HasLazyApic()) {
        return;
    }
    // An override that is still running ends first; otherwise its timer would cut the new one
    // short.
    Intr_EndApicTimerOverride();
    TimeTracker_OverrideClientProgress(static_cast<uint32_t>(CyclesOf(progressUs)), flag);
    // Without a timer nothing would end the override later, so it is taken back at once.
    if (PollQEV_AddVTimeTimer(EndOverride, nullptr, durationUs, nullptr) != PollSuccess) {
        EndOverride(nullptr);
    }
}

void Intr_EndApicTimerOverride() {
    // Progress is put back here only if a timer was still pending. One that has fired has already
    // called EndOverride.
    if (!TimeTracker_HasLazyApic() && PollQEV_RemoveVTimeTimer(EndOverride, nullptr)) {
        EndOverride(nullptr);
    }
}
