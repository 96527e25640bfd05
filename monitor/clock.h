// The guest's clock, which the process's time tracker has set up
// (vmcore/time/timeTracker.h). The hardware lets the guest run in time, so that there is
// nothing to catch up: apparent time is the host's, but for the time that the machine is paused.
#pragma once

#include <cstdint>

// The machine's time begins, or goes on, now. What the guest can ask the process about its clocks
// is made true. Before the first virtual CPU runs.
void MonitorClock_Start();

// Brings apparent time up to a count of the pseudo-TSC and returns the apparent cycles that it
// gained. A paused machine gains none, now or later. Any thread; takes the tracker's lock.
uint64_t MonitorClock_Advance(uint64_t ptsc, bool paused);

// Apparent time, which isn't paused, as MonitorClock_Advance would bring it up to date now. Any
// thread, with any lock.
uint64_t MonitorClock_Now();

// A count that goes on while the machine is paused, at the speed of the guest's TSC. Any thread.
uint64_t MonitorClock_Count();
// For how long apparent time has been paused, in the same cycles; only differences mean something.
// Any thread.
uint64_t MonitorClock_PausedFor();
