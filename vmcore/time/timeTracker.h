// The guest's notion of time: its frequency, and the timers that must keep up with it.
//
// The monitor keeps the time; see timeTrackerShared.h for how. This side sets the frequencies and
// limits, answers the guest's questions about time, and saves its clock with the machine.
//
// From the power-on of "TimeTracker" to its power-off.
#pragma once

#include <atomic>
#include <cstdint>

#include "vmcore/time/timeTrackerShared.h"

// The variables of these names; null while there is no machine.
extern TimeTrackerShared* ttpriv;
extern uint64_t* ttApparentHz;               // the guest's clock and TSC
extern uint32_t* ttApicBusHz;                // of the timers of the local APICs
extern std::atomic<uint32_t> ttApparentMHz;  // rounded; 0 while there is no machine. Any thread.

// Apparent cycles since the machine was first switched on. Any thread.
uint64_t TimeTracker_GetApparentTime();

// Registers the timer of a device. `client` lies in shared memory and is started afresh: no
// deadline, no period. `name` has at most 31 characters. `minProgressCycles`: the pseudo-TSC cycles
// that the guest gets to run between two interrupts while it is caught up. Main thread.
void TimeTracker_InitClient(TimeTrackerClient* client, const char* name, int64_t minProgressCycles,
                            uint64_t rate);

// ---- The timers of the local APICs ----

TimeTrackerClient* TimeTracker_GetClient(int vcpu);
bool TimeTracker_HasLazyApic();  // their progress can't be overridden

// Replaces the least progress of all these timers, and sets the tracker's flag; what they had is
// kept until the second call puts it back. Each must follow the other. Main thread.
void TimeTracker_OverrideClientProgress(uint32_t minProgressCycles, bool flag);
void TimeTracker_CopyClientProgress();

// ---- For the loader of the monitor's image, and for the backdoor ----

void TimeTracker_ReserveShared();
// Serves the guest's command to run its timers lazily. On a virtual CPU's thread.
uint32_t TimeTracker_BackdoorEnableLazyTimerEmulation(void* data);
