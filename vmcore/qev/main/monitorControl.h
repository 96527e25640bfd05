// The monitor's switches: settings "monitor_control.NAME", shared with it once it runs.
#pragma once

enum MonitorControlFlag : int {
    MONITOR_CONTROL_DISABLE_BALLOONING = 6,
};

// Any thread.
bool MonitorControl_IsSet(MonitorControlFlag flag);
