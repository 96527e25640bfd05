// The poll loop of the VM process, and what it offers beyond lib/poll/poll.h.
//
// Before power-on and after power-off callbacks run without any lock. While a machine is powered on
// (between the two calls of "PollLocking" in the power-on table) every callback runs with the
// virtual machine's lock, unless it was registered with PollFlagNoVMLock, and with its own; a lock
// of rank 999 or lower is taken before the machine's lock, others after it.
//
// Virtual time is the machine's time. The monitor interface supplies its clock and is told the
// earliest deadline, since only it knows when virtual time gets there: it then wakes the main loop.
#pragma once

#include "lib/poll/poll.h"

// Installs the implementation into the poll front end: classes 0 to 5.
void PollQEV_Install();

// Before the power-on table is walked. Always true.
bool PollQEV_PowerOn();
// After a failed power-on and after every run: drops the virtual clock and every registration
// with PollFlagRemoveAtPowerOff.
void PollQEV_PowerOff();

struct PollVirtualTimeHooks {
    // The machine's time in microseconds.
    int64_t (*readUs)();
    // For timers in stretched real time (both given or both null), with the timer's `extra`:
    // how much virtual time is left at this real time (above 0: the timer waits that long in
    // virtual time, else it is due), and the times at which such a timer has run.
    int64_t (*remainingUs)(void* extra, int64_t realNowUs);
    void (*update)(void* extra, int64_t realNowUs, int64_t virtualNowUs);
};

// All are called with the poll implementation's lock held and must not call it. False, and nothing
// is changed, when the set is incomplete.
[[nodiscard]] bool PollQEV_SetVirtualTimeHooks(const PollVirtualTimeHooks& hooks);

// Is told the earliest due time in virtual microseconds (0: none), at once and whenever it
// changes, on the thread that changed it; calls don't overlap. Null ends it: when this returns,
// the watcher isn't running. The watcher may not register virtual-time timers.
using PollDeadlineWatcher = void (*)(int64_t dueUs);
void PollQEV_SetVirtualTimeWatcher(PollDeadlineWatcher watcher);

// Timers in virtual time: in the main class, one-shot.
PollStatus PollQEV_AddVTimeTimer(PollCallbackFn, void* clientData, int64_t delayUs,
                                 MXUserRecLock* lock);
bool PollQEV_RemoveVTimeTimer(PollCallbackFn, void* clientData);

// Timers in real time that the virtual-time hooks may stretch. They need the last two hooks, which
// get `extra`.
PollStatus PollQEV_AddVirtualRealTimeTimer(PollCallbackFn, void* clientData, int64_t delayUs,
                                           MXUserRecLock* lock, void* extra);
bool PollQEV_RemoveVirtualRealTimeTimer(PollCallbackFn, void* clientData);
