#include "monitor/clock.h"

#include <gtest/gtest.h>

#include "vmcore/testing/fakeSharedArea.h"
#include "vmcore/time/timeTrackerShared.h"

namespace {

TEST(MonitorClock, StandsWithTheMachine) {
    fakeSharedArea::PowerOn(1);
    MX_Setup();
    auto* const tracker = kSharedTimeTracker.Get();
    MX_InitLock(&tracker->lock.lock, 1998);
    MonitorClock_Start();
    ASSERT_TRUE(RateConv_ComputeParams(1'000'000, 500, 2'000'000, 7000, &tracker->hostToGuest));
    tracker->apparentTime = 7000;

    const struct {
        uint64_t ptsc;
        bool paused;
        uint64_t gained;
        uint64_t apparentTime;
    } kSteps[] = {
        {600, false, 200, 7200}, {600, false, 0, 7200}, {550, false, 0, 7200},
        {900, true, 0, 7200},    {1900, true, 0, 7200}, {2000, false, 200, 7400},
    };
    for (const auto& step : kSteps) {
        SCOPED_TRACE(step.ptsc);
        EXPECT_EQ(MonitorClock_Advance(step.ptsc, step.paused), step.gained);
        EXPECT_EQ(tracker->apparentTime, step.apparentTime);
        EXPECT_EQ(tracker->lastPTSC, step.ptsc);
    }
    MX_Teardown();
    fakeSharedArea::PowerOff();
}

}  // namespace
