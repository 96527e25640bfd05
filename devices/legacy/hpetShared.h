// The High Precision Event Timer as the process and the monitor share it. The monitor serves its
// registers and runs its timers; the process creates, resets, saves and restores it.
#pragma once

#include <cstddef>
#include <cstdint>

#include "lib/misc/rateConv.h"
#include "vmcore/lock/mxLock.h"
#include "vmcore/sharedArea.h"
#include "vmcore/time/timeTrackerShared.h"

inline constexpr uint64_t kHPETHz = 14'318'180;
inline constexpr int kHPETTimers = 16;
// A timer whose comparator is further ahead than these 30 days looks again then.
inline constexpr uint64_t kHPETLongestWait = 0x21C0FAA51400;

// The general configuration.
inline constexpr uint64_t HPET_ENABLE = 0x1;
inline constexpr uint64_t HPET_LEGACY = 0x2;  // timers 0 and 1 replace the PIT and the RTC

// A timer's configuration. The upper half has a bit for each line that it can be routed to.
inline constexpr uint64_t HPET_TN_LEVEL = 0x2;
inline constexpr uint64_t HPET_TN_ENABLE = 0x4;  // its interrupt
inline constexpr uint64_t HPET_TN_PERIODIC = 0x8;
inline constexpr uint64_t HPET_TN_SET_VALUE = 0x40;
inline constexpr uint64_t HPET_TN_32BIT = 0x100;
inline constexpr uint64_t HPET_TN_ROUTE = 0x3E00;
inline constexpr int kHPETRouteShift = 9;

// Times are values of the main counter.
struct HPETTimer {
    TimeTrackerClient client;
    uint64_t nextMatch;
    uint32_t level;     // of its line
    uint8_t setsValue;  // the next write of a periodic timer's comparator sets more than the period
    uint64_t config;
    uint64_t comparator;
    uint64_t lastWrite;  // of the comparator: the period
    uint64_t fsbRoute;
    uint8_t reserved[24];
};
static_assert(sizeof(HPETTimer) == 448);

// Guarded by `lock` while virtual CPUs run.
struct HPETShared {
    char name[8];
    uint8_t ready;  // the machine has an HPET
    uint8_t counterInGuestTime;
    uint8_t timersInGuestTime;
    uint64_t capabilities;
    uint64_t config;   // the RTC reads it without the lock
    uint64_t counter;  // while it is halted
    uint64_t counterLastRead;
    uint64_t counterOffset;
    uint64_t status;  // a bit for each level-triggered timer
    uint64_t reserved64;
    HPETTimer timers[kHPETTimers];
    uint8_t reserved7240[32];
    uint64_t counterMark;  // the running counter had this value at that apparent time
    uint64_t apparentMark;
    RateConv_Ratio toApparent;
    RateConv_Ratio fromApparent;
    uint64_t ticksPerMinute;
    MXLock lock;
};
static_assert(offsetof(HPETShared, timers) == 72 && offsetof(HPETShared, counterMark) == 7272 &&
              offsetof(HPETShared, lock) == 7312 && sizeof(HPETShared) == 7328);
inline constexpr SharedPerVM<HPETShared> kSharedHPET{"hpetBlock"};

// The interrupt line of a timer.
inline uint32_t HPET_GetLine(const HPETShared& hpet, int timer) {
    constexpr uint32_t kLegacyLines[] = {2, 8};
    if ((hpet.config & HPET_LEGACY) != 0 && timer < 2) {
        return kLegacyLines[timer];
    }
    return static_cast<uint32_t>((hpet.timers[timer].config & HPET_TN_ROUTE) >> kHPETRouteShift);
}
