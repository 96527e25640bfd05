// The machine's time: what the guest has experienced, in microseconds.
//
// It advances while virtual CPU 0 runs and is stopped while the machine does. The clocks below
// follow it, but never run ahead of the host's time: for devices that feed something in the real
// world.
//
// Callbacks after a delay in virtual time: vtDelay.h, and qev/main/pollQEV.h for those without a
// virtual CPU.
#pragma once

#include <cstdint>
#include <memory>

// 0 until the time tracker has powered on, and again when it has powered off. Any thread.
int64_t VmTime_ReadVirtualTime();

// Virtual time in cycles of the guest's apparent frequency. VCPUProgress_GetCycles only knows how
// far the monitor has counted, which may be a while ago: the monitor sets this when the process
// starts. Any thread, with any lock.
extern uint64_t (*vmTimeReadCycles)();

// Belongs to its creator, who may call from one thread at a time. Times are in microseconds.
struct VmTimeVirtualRealClock {
    int64_t lastVirtual;
    int64_t lastReal;  // monotonic
    int64_t total;     // the clock's reading
    int64_t credit;    // real time that has passed and that the clock hasn't used
    double rate;       // the clock gains (1 + rate) for each unit of virtual time
};
static_assert(sizeof(VmTimeVirtualRealClock) == 40);

std::unique_ptr<VmTimeVirtualRealClock> VmTime_AllocVirtualRealClock();  // not initialised
// Starts at the current virtual time.
void VmTime_InitVirtualRealClock(VmTimeVirtualRealClock* clock, double rate);
// Goes on from here without what has passed since the last update.
void VmTime_ResetVirtualRealClock(VmTimeVirtualRealClock* clock);
// Brings the clock up to date and returns its reading.
int64_t VmTime_AdvanceVirtualRealClock(VmTimeVirtualRealClock* clock);

// For the timers of PollQEV_AddVirtualRealTimeTimer, whose `extra` is the clock: the poll loop
// calls these. A timer that ran gives the clock all of the real time that has passed.
void VmTime_UpdateVirtualRealTime(VmTimeVirtualRealClock* clock, int64_t realUs, int64_t virtualUs);
// The virtual time in which the clock gets to where it would be at `targetRealUs`, had it followed
// real time; 0 or less when it is there. Advances the clock.
int64_t VmTime_RemainingVirtualRealTime(VmTimeVirtualRealClock* clock, int64_t targetRealUs);

// The period of the monitor's statistics, 10 ms, in counts of the pseudo-TSC; 0 while there is no
// machine.
uint64_t Stats_GetTickPeriodCycles();
