#include "vmmon/soft/chips/pit.h"

#include <gtest/gtest.h>

namespace soft {
namespace {

// How many ticks a guest gets that serves each at once.
int TicksUntil(TickSchedule* schedule, uint64_t* nowNs, uint64_t endNs, uint64_t periodNs) {
    int ticks = 0;
    while ((*nowNs = schedule->DueNs()) <= endNs) {
        ticks += schedule->Take(*nowNs, periodNs);
    }
    return ticks;
}

TEST(TickSchedule, MissedTicksComeLateButNotWithoutEnd) {
    TickSchedule schedule;
    schedule.Start(1000);
    uint64_t nowNs = 0;
    EXPECT_EQ(10, TicksUntil(&schedule, &nowNs, 10'000, 1000));
    EXPECT_TRUE(schedule.Take(20'500, 1000));  // of 11 to 20
    EXPECT_EQ(21'000u, schedule.PeriodEndNs());
    EXPECT_EQ(19, TicksUntil(&schedule, &nowNs, 30'000, 1000));
    EXPECT_TRUE(schedule.Take(10'000'500, 1000));
    EXPECT_EQ(200, TicksUntil(&schedule, &nowNs, 10'100'000, 1000));
}

TEST(TickSchedule, APauseIsNotMadeUpFor) {
    TickSchedule schedule;
    schedule.Start(1000);
    EXPECT_TRUE(schedule.Take(50'500, 1000));
    schedule.DropLate();
    uint64_t nowNs = 0;
    EXPECT_EQ(10, TicksUntil(&schedule, &nowNs, 60'000, 1000));
}

TEST(TickSchedule, TheLastTickIsNotEarly) {
    TickSchedule schedule;
    schedule.Start(1000);
    EXPECT_TRUE(schedule.Take(5500, 1000));  // four more are late
    EXPECT_FALSE(schedule.Take(5900, 0));
    EXPECT_EQ(6000u, schedule.DueNs());
    EXPECT_TRUE(schedule.Take(6000, 0));
    EXPECT_EQ(kNever, schedule.DueNs());
}

// Linux counts its time-stamp counter until 10 ms have ended, and reads it after each "not yet".
TEST(PIT, AGuestThatIsHeldWhileItMeasuresSeesTheGap) {
    constexpr uint64_t kMs = 1'000'000;
    constexpr uint64_t kStepNs = 2000;
    constexpr uint16_t kTicks = 11'932;
    PIT pit;
    uint64_t nowNs = 50 * kMs;
    for (const uint64_t heldNs : {uint64_t{0}, 20 * kMs, uint64_t{0}}) {
        pit.Out(0x61, 1, nowNs);
        pit.Out(0x43, 0xB0, nowNs);
        pit.Out(0x42, kTicks & 0xFF, nowNs);
        pit.Out(0x42, kTicks >> 8, nowNs);
        const uint64_t startNs = nowNs;
        uint64_t lastNs = nowNs;
        uint64_t longestNs = 0;
        while ((pit.In(0x61, nowNs) & 0x20) == 0) {
            longestNs = std::max(longestNs, nowNs - lastNs);
            lastNs = nowNs;
            nowNs += nowNs - startNs == 5 * kMs ? kStepNs + heldNs : kStepNs;
        }
        EXPECT_NEAR(lastNs - startNs, std::max(10 * kMs, 5 * kMs + heldNs), 2 * kStepNs);
        EXPECT_EQ(longestNs, kStepNs + heldNs);
        EXPECT_NE(pit.In(0x61, nowNs) & 0x20, 0);
    }
}

}  // namespace
}  // namespace soft
