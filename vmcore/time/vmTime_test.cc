/*
 * Runs the time module against a host clock and a poll loop that are replaced here. The tests
 * place virtual time through the progress of virtual CPU 0 and real time through a plain variable,
 * then compare a clock's reading with hand-worked sums. The hooks that the module hands over at
 * power-on are kept and called directly, as the poll loop would.
 */
#include "vmcore/time/vmTime.h"

#include <gtest/gtest.h>

#include "lib/moduleTable/moduleRows.h"
#include "qev/main/host/ptsc.h"
#include "qev/main/pollQEV.h"
#include "qev/main/testing/modules.h"
#include "vmcore/testing/fakeSharedArea.h"
#include "vmcore/time/timeTracker.h"
#include "vmcore/vcpuProgress.h"

namespace {

uint64_t realUs;
PollVirtualTimeHooks hooks;

}  // namespace

uint64_t Hostinfo_MonotonicTimeNS() { return realUs * 1000; }
bool PollQEV_SetVirtualTimeHooks(const PollVirtualTimeHooks& given) {
    hooks = given;
    return true;
}

namespace {

class VmTime : public testing::Test {
  protected:
    VmTime() {
        fakeSharedArea::PowerOn(1);
        // At 2500 MHz a microsecond is 2500 cycles and a millisecond the 2'500'000 that SetTimes
        // multiplies by.
        ttApparentMHz = 2500;
    }
    ~VmTime() {
        ttApparentMHz = 0;
        fakeSharedArea::PowerOff();
    }

    static void SetTimes(int64_t virtualMs, uint64_t realMs) {
        VCPUProgress_SetCycles(0, static_cast<uint64_t>(virtualMs) * 2'500'000);
        realUs = realMs * 1000;
    }
};

TEST_F(VmTime, ReadsTheProgressOfTheFirstVirtualCPU) {
    VCPUProgress_SetCycles(0, 2'500'000);
    EXPECT_EQ(VmTime_ReadVirtualTime(), 1000);
    ttApparentMHz = 0;
    EXPECT_EQ(VmTime_ReadVirtualTime(), 0);
}

TEST_F(VmTime, VirtualRealClockNeverRunsAhead) {
    SetTimes(10, 100);
    const auto clock = VmTime_AllocVirtualRealClock();
    VmTime_InitVirtualRealClock(clock.get(), 0);
    SetTimes(15, 103);
    // Virtual time gained 5 ms but real time only 3, so the clock goes from 10 to 13 ms.
    EXPECT_EQ(VmTime_AdvanceVirtualRealClock(clock.get()), 13'000);
    SetTimes(15, 107);
    EXPECT_EQ(VmTime_AdvanceVirtualRealClock(clock.get()), 13'000);
    EXPECT_EQ(clock->credit, 4000);

    // Faster than virtual time, and beyond what fits into an integer.
    clock->rate = 1;
    SetTimes(16, 107);
    // At rate 1 the 1 ms of virtual time counts double and uses 2 of the 4 ms of credit.
    EXPECT_EQ(VmTime_AdvanceVirtualRealClock(clock.get()), 15'000);
    clock->rate = 1e300;
    SetTimes(17, 108);
    // The remaining 2 ms of credit and 1 ms of new real time cap the gain at 3 ms.
    EXPECT_EQ(VmTime_AdvanceVirtualRealClock(clock.get()), 18'000);
    EXPECT_EQ(clock->credit, 0);
}

TEST_F(VmTime, StretchesTimersOfThePollLoop) {
    ASSERT_TRUE(PowerOnModule("VmTime"));
    SetTimes(0, 100);
    VmTimeVirtualRealClock clock;
    VmTime_InitVirtualRealClock(&clock, 1);
    SetTimes(2, 110);
    // The clock gained 4 of 10 ms; the other 6 take 3 ms at twice the speed.
    EXPECT_EQ(hooks.remainingUs(&clock, 110'000), 3000);
    SetTimes(5, 112);
    // The update ignores the rate: the 6 ms of credit and 2 more of real time all go to the clock,
    // 4 + 8 = 12.
    hooks.update(&clock, 112'000, 5000);
    EXPECT_EQ(clock.total, 12'000);
    EXPECT_EQ(hooks.remainingUs(&clock, 112'000), 0);
}

TEST_F(VmTime, SetsThePeriodOfStatistics) {
    EXPECT_EQ(Stats_GetTickPeriodCycles(), 0u);
    ptscInfo.hz = 2'000'000'000;
    ASSERT_TRUE(PowerOnModule("StatsConfig"));
    EXPECT_EQ(Stats_GetTickPeriodCycles(), 20'000'000u);
    PowerOffModule("StatsConfig");
    EXPECT_EQ(Stats_GetTickPeriodCycles(), 0u);
}

}  // namespace
