// The host's timers as the monitor needs them: whether they are exact, and how fast they tick.
#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/moduleTable/moduleRows.h"
#include "qev/main/host/host.h"
#include "vmcore/monitorControl.h"
#include "vmcore/userCalls.h"

namespace {

bool useFastClock = false;

bool PowerOn() {
    useFastClock = ConfigDB_GetBool(true, "host.useFastclock");
    if (useFastClock) {
        Host_SetClockRate(0);
    }
    if (ConfigDB_NotSet("monitor_control.disable_apic_timer_handler") && !Host_HasHighResClock()) {
        Log("MonTimer: host does not have high resolution timers.\n");
        MonitorControl_Set(MONITOR_CONTROL_DISABLE_APIC_TIMER_HANDLER);
    }
    return true;
}

void SetClockRate(UserCallBlock* block) {
    if (useFastClock) {
        Host_SetClockRate(*block->As<uint32_t>());
    }
}

}  // namespace

POWERON_ROW(59, "MonTimer", PowerOn, nullptr);
USER_CALL(USERCALL_SET_CLOCK_RATE, UserCallVMLock::Held, SetClockRate);
