// What the time tracker shares with the monitor, which keeps the guest's time.
//
// Apparent time is counted in cycles of the guest's clock, "ttApparentHz". Where the host lets the
// guest run in time it is the pseudo-TSC (qev/main/host/ptsc.h) turned into such cycles; a guest
// that has fallen behind is caught up by the monitor. A timer whose interrupts must not be lost is
// a client: it has a deadline, and apparent time passes no deadline that hasn't been served.
#pragma once

#include <cstddef>
#include <cstdint>

#include "lib/misc/rateConv.h"
#include "vmcore/lock/mxLock.h"
#include "vmcore/sharedArea.h"
#include "vmmon/requests.h"

inline constexpr uint64_t kTimeTrackerAperiodic = ~uint64_t{0};

// Times are apparent cycles. Devices keep theirs in shared memory; the monitor runs the timer.
struct TimeTrackerClient {
    uint64_t deadline;  // 0: none
    uint64_t period;    // or kTimeTrackerAperiodic
    uint64_t reserved16;
    uint64_t tenMs;           // cycles in 10 ms
    uint64_t sampleDeadline;  // pseudo-TSC: when the monitor takes its next sample of the client
    uint64_t reserved40;
    uint64_t lateness;
    uint64_t rate;    // as the device gave it
    VCPUSet targets;  // the virtual CPUs that its interrupts go to
    uint32_t loweredSteps;
    uint32_t raisedSteps;
    uint32_t minProgress;  // pseudo-TSC cycles of guest code between two interrupts
    uint32_t reserved332;
    uint64_t registeredAt;  // virtual clock of virtual CPU 0
    uint32_t interrupts;    // delivered
    uint16_t lastTarget;    // all ones: none yet
    uint8_t reserved350;
    uint8_t pending;
    uint32_t reported;     // `interrupts` at the last report
    uint32_t requested;    // interrupts that the device's settings asked for
    uint32_t lowProgress;  // deliveries put off, since the guest had run too little
    uint32_t retries;
    uint8_t reserved368[8];
};
static_assert(offsetof(TimeTrackerClient, tenMs) == 24 &&
              offsetof(TimeTrackerClient, sampleDeadline) == 32 &&
              offsetof(TimeTrackerClient, lateness) == 48 &&
              offsetof(TimeTrackerClient, rate) == 56 &&
              offsetof(TimeTrackerClient, loweredSteps) == 320 &&
              offsetof(TimeTrackerClient, minProgress) == 328 &&
              offsetof(TimeTrackerClient, registeredAt) == 336 &&
              offsetof(TimeTrackerClient, interrupts) == 344 &&
              offsetof(TimeTrackerClient, lastTarget) == 348 &&
              offsetof(TimeTrackerClient, pending) == 351 &&
              offsetof(TimeTrackerClient, reported) == 352 &&
              offsetof(TimeTrackerClient, retries) == 364 && sizeof(TimeTrackerClient) == 376);

// The variable "ttpriv". `lock` guards the conversions, the two samples and the clients' progress;
// the rest is fixed when the machine powers on or is restored, unless it says otherwise. Durations
// are apparent cycles.
struct TimeTrackerShared {
    MXRecLock lock;  // "timeTracker", rank 1998

    RateConv_Params hostToGuest;  // pseudo-TSC to apparent time, without any lag
    RateConv_Ratio tsc;           // pseudo-TSC to the guest's TSC: for the hardware
    RateConv_Ratio apparentToPTSC;
    RateConv_Ratio catchupToPTSC;  // at the speed of a catch-up
    RateConv_Ratio apicBusToApparent;
    RateConv_Ratio apparentToApicBus;
    RateConv_Ratio apparentToNS;
    RateConv_Params ptscToRealNS;  // real time that the machine has been on

    uint32_t catchupPercentage;  // faster than real time
    uint32_t catchupLimitPercentage;
    uint32_t gradualApproach;  // the last 1/n of a lag is caught up slowly
    uint32_t minATIncrement;   // of two readings of apparent time
    uint64_t catchupIfBehindBy;
    uint64_t giveupIfBehindBy;
    uint64_t catchupLimitMaxAllowance;
    uint64_t lazyApicMinPeriod;
    uint64_t tenSecondsPTSC;
    uint64_t eighthSecond;  // and a little more

    // The scheme that lets no virtual CPU get far ahead of the others.
    uint64_t gpMaxAllowance;
    uint64_t gpClientPeriod;
    uint64_t gpToAllowance;
    uint64_t gpBackoff;

    uint64_t alignMaxAdjustment;  // of the guest's clock, in steps that it doesn't notice

    // The monitor keeps both current.
    uint64_t apparentTime;  // read without the lock
    uint64_t lastPTSC;      // when apparentTime was computed

    uint32_t gpAllowanceCount;
    uint32_t alignInitialDelay;       // seconds
    uint32_t alignLargeStepInterval;  // seconds
    uint32_t pmTimerStep;             // one tick of the 3.58 MHz timer, at least

    uint8_t fastPath;     // guest reads of time need no monitor
    uint8_t stopCatchup;  // the guest asked for it; cleared by the monitor
    uint8_t lazyApic;
    uint8_t ignoresInterrupts;  // apparent time passes deadlines
    uint8_t hideLateness;
    uint8_t smoothDelivery;
    uint8_t solarisGTC;
    uint8_t unboundedCatchup;
    uint8_t globalProgress;
    uint8_t globalProgressClient;
    uint8_t alignEnabled;
    uint8_t apicOverride;     // the APIC timers' progress is overridden; see timeTracker.h
    uint8_t realTimeMode;     // the monitor's: apparent time is real time
    uint8_t smoothingActive;  // the monitor's
    uint8_t stealClock;       // the guest may have one
    uint8_t reserved;
    uint32_t maxLagMs;  // after which the guest's clock is to be set anew

    // The monitor's statistics.
    uint32_t stops;  // catch-ups that ended since the guest asked
    uint32_t giveups;
    uint32_t steps;
    uint32_t largeSteps;
    uint64_t catchupLimited;  // apparent cycles

    uint8_t monitor[288];
};
static_assert(offsetof(TimeTrackerShared, apparentTime) == 208 && sizeof(TimeTrackerShared) == 576);

// The variable "vtscInfo": the virtual TSCs of machines whose processors disagree.
struct VTSCInfo {
    MXRecLock lock;         // "vtscInfo", rank 250
    uint64_t stopAllDelay;  // apparent cycles
    uint64_t stopAllDelayRelaxed;
    uint64_t allowedDivergence;  // pseudo-TSC cycles until the virtual TSCs are set anew
    uint64_t minDifference;      // of two TSCs that counts, in pseudo-TSC cycles
    uint64_t reserved56;
    uint8_t emulated;  // reads go to the monitor
    uint8_t synchronized;
    uint8_t reserved66[2];
    uint32_t rdtscCountThreshold;
    uint8_t monitor[32];
};
static_assert(offsetof(VTSCInfo, emulated) == 64 && offsetof(VTSCInfo, rdtscCountThreshold) == 68 &&
              sizeof(VTSCInfo) == 104);

// The variable "stclock", one for each virtual CPU: the time that it was ready and didn't run,
// which its monitor writes into guest memory.
struct StealClock {
    uint8_t enabled;
    uint8_t reserved[7];
    uint64_t counter;
    uint64_t guestPA;
    uint64_t monitor;
};
static_assert(offsetof(StealClock, guestPA) == 16 && sizeof(StealClock) == 32);

// Messages of the kind MONITOR_MSG_STEAL_CLOCK.
struct StealClockMsg {
    uint32_t disable;
    uint32_t reserved;
    uint64_t guestPA;
};
static_assert(offsetof(StealClockMsg, guestPA) == 8);

// An entry of the variable "ttGPPerVcpu".
struct GlobalProgress {
    uint64_t virtualClock;
    uint64_t monitor;
};

inline constexpr SharedPerVM<uint32_t> kSharedApicBusHz{"ttApicBusHz"};
inline constexpr SharedPerVM<uint64_t> kSharedApparentHz{"ttApparentHz"};
inline constexpr SharedPerVM<TimeTrackerShared> kSharedTimeTracker{"ttpriv"};
