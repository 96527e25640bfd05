#include "management/tools/backup/throttledJob.h"

#include "qev/main/testing/machineTest.h"

namespace {

int runs = 0;
void Work();
ThrottledJob job(Work, 3'600'000'000);

// A guest that goes on asking gets the next run after the rest, too.
void Work() {
    if (runs++ == 0) {
        job.Request();
    }
}

class ThrottledJobTest : public machineTest::Machine {};

TEST_F(ThrottledJobTest, RestsHoweverOftenItIsAskedFor) {
    job.Request();
    job.Request();
    EXPECT_EQ(RunTimers().size(), 1u);
    EXPECT_EQ(runs, 1);
    ASSERT_EQ(machineTest::timers.size(), 1u);
    EXPECT_GT(machineTest::timers[0].delayUs, 0);
    job.Finish();
    EXPECT_EQ(runs, 2);
    EXPECT_TRUE(machineTest::timers.empty());
}

}  // namespace
