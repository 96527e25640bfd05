#include "monitor/clock.h"

#include <atomic>

#include "qev/main/host/ptsc.h"
#include "vmcore/sharedArea.h"
#include "vmcore/time/timeTrackerShared.h"

namespace {

TimeTrackerShared* tracker;  // of the machine: looked up once, since every exit advances the clock
std::atomic<uint64_t> pausedFor;

}  // namespace

void MonitorClock_Start() {
    tracker = kSharedTimeTracker.Get();
    constexpr uint32_t kApicBusHz = 1'000'000'000;  // the timers of KVM's local APICs know no other
    *kSharedApicBusHz.Get() = kApicBusHz;
    // Nobody measures for how long virtual CPUs wait for a processor.
    tracker->stealClock = 0;
    MonitorClock_Advance(PTSC_Get(), true);
}

uint64_t MonitorClock_Advance(uint64_t ptsc, bool paused) {
    const MXRecLockScope scope(&tracker->lock);
    const uint64_t target = RateConv_Convert(tracker->hostToGuest, ptsc);
    // Rounding, or a count that was taken earlier, doesn't turn the clock back.
    const auto behind = static_cast<int64_t>(target - tracker->apparentTime);
    uint64_t gained = 0;
    if (paused) {
        __atomic_fetch_sub(&tracker->hostToGuest.addend, behind, __ATOMIC_RELAXED);
        pausedFor.fetch_add(static_cast<uint64_t>(behind), std::memory_order_relaxed);
    } else if (behind > 0) {
        gained = static_cast<uint64_t>(behind);
        __atomic_store_n(&tracker->apparentTime, target, __ATOMIC_RELAXED);
    }
    tracker->lastPTSC = ptsc;
    return gained;
}

uint64_t MonitorClock_Now() {
    // Only the addend changes while there are virtual CPUs.
    const RateConv_Params& params = tracker->hostToGuest;
    return RateConv_Convert(RateConv_Ratio{params.multiplier, params.shift}, PTSC_Get()) +
           static_cast<uint64_t>(__atomic_load_n(&params.addend, __ATOMIC_RELAXED));
}

uint64_t MonitorClock_Count() {
    // Only the addend changes while there are virtual CPUs.
    const RateConv_Params& params = kSharedTimeTracker.Get()->hostToGuest;
    return RateConv_Convert(RateConv_Ratio{params.multiplier, params.shift}, PTSC_Get());
}

uint64_t MonitorClock_PausedFor() { return pausedFor.load(std::memory_order_relaxed); }
