// The monitor's switches: 128 flags that work around guests, turn features off or help to debug.
//
// They are fixed at power-on, by rules for the guest's system and by settings
// "monitor_control.NAME" that override them, and shared with the monitor from the power-on of
// "MonitorControl" on. Any thread may ask.
#pragma once

#include <cstdint>

#include "qev/calls/vcpus.h"

enum MonitorControlFlag : int {
#define MONITOR_CONTROL(number, constant, name) MONITOR_CONTROL_##constant = number,
#include "vmcore/monitorControlFlags.inc"
#undef MONITOR_CONTROL
};
inline constexpr int kMonitorControlFlags = 128;

bool MonitorControl_IsSet(MonitorControlFlag flag);
// While the machine powers on, or for the flag below.
void MonitorControl_Set(MonitorControlFlag flag);
void MonitorControl_Clear(MonitorControlFlag flag);

// Changes made while the machine runs; ignored without one. Main thread.
void MonitorControl_LogDisableAccel(bool on);  // only logged

// The machine's configuration file may be written. Always true.
bool MonitorControl_ConfigWriteAllowed();

// The backdoor command with which test code in the guest asks for flags. On the thread of a virtual
// CPU.
uint32_t MonitorControl_BackdoorCallback(void* data);
