#include <gtest/gtest.h>

#include "devices/pit/pitShared.h"
#include "lib/moduleTable/moduleRows.h"
#include "qev/checkpoint/testing/fakeCheckpoint.h"
#include "qev/main/device/device.h"
#include "qev/main/testing/modules.h"
#include "qev/main/vm.h"
#include "vmcore/qev/main/testing/fakeSharedArea.h"
#include "vmcore/qev/main/time/timeTracker.h"

uint64_t TimeTracker_GetApparentTime() { return 5000; }
void TimeTracker_InitClient(TimeTrackerClient*, const char*, int64_t, uint64_t) {}

namespace {

using fakeCheckpoint::Get;
using fakeCheckpoint::items;
using fakeCheckpoint::Set;

TEST(PIT, RestoresCheckpointsOfAllVersions) {
    VM vm;
    theCurrentVM = &vm;
    MX_Setup();
    ASSERT_TRUE(PowerOnModule("Timer"));
    EXPECT_NE(vm.pit, nullptr);
    PITShared::Counter(&counters)[3] = kSharedPIT.Get()->counters;

    // A counter that waits for its count is saved as counting if its gate is open, unless the gate
    // is what starts it.
    for (PITShared::Counter& counter : counters) {
        counter.awaitsCount = 1;
        counter.counts = 0;
        counter.gate = 1;
    }
    counters[1].status = 0x32;  // mode 1
    ASSERT_EQ(fakeCheckpoint::Run("Timer", CHECKPOINT_MODE_SAVING), CHECKPOINT_DONE);
    EXPECT_TRUE(Get<bool>("doCountdown", 0));
    EXPECT_FALSE(Get<bool>("doCountdown", 1));

    items.erase({"counterVATS", 0, -1});
    Set("numtimers", -1, -1, uint32_t{9});
    Set("status", 2, -1, uint8_t{0x31});
    Set("awaitingCount", 2, -1, false);
    ASSERT_EQ(fakeCheckpoint::Run("Timer", CHECKPOINT_MODE_RESTORING), CHECKPOINT_DONE);
    EXPECT_EQ(counters[0].startedAt, 5000u);
    EXPECT_EQ(counters[0].counts, 0);
    EXPECT_EQ(counters[2].counts, 1);
    EXPECT_EQ(counters[2].bcd, 1);

    DevicesPowerOffAll();
    MX_Teardown();
    theCurrentVM = nullptr;
}

}  // namespace
