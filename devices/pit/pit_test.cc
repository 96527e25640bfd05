/*
 * Fakes the clock, powers on the module "Timer" and puts its counters in the shared area into a
 * waiting state. It then saves them, edits the saved items to look like other checkpoints and
 * restores them, checking the same counters in place. Saving must come first, since the edits need
 * its items.
 */
#include <gtest/gtest.h>

#include "devices/pit/pitShared.h"
#include "lib/moduleTable/moduleRows.h"
#include "qev/checkpoint/testing/testCheckpoint.h"
#include "qev/main/device/device.h"
#include "qev/main/testing/modules.h"
#include "qev/main/vm.h"
#include "vmcore/testing/fakeSharedArea.h"
#include "vmcore/time/timeTracker.h"

uint64_t TimeTracker_GetApparentTime() { return 5000; }
void TimeTracker_InitClient(TimeTrackerClient*, const char*, int64_t, uint64_t) {}

namespace {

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
    TestCheckpoint checkpoint;
    ASSERT_EQ(checkpoint.Save("Timer"), CHECKPOINT_DONE);
    EXPECT_TRUE(checkpoint.Get<bool>({"doCountdown", 0}));
    EXPECT_FALSE(checkpoint.Get<bool>({"doCountdown", 1}));

    checkpoint.Erase({"counterVATS", 0});
    checkpoint.Set("numtimers", uint32_t{9});
    // 0x31 has access 3, mode 0 and the BCD bit, so the restore has to derive `bcd` from the
    // status.
    checkpoint.Set({"status", 2}, uint8_t{0x31});
    checkpoint.Set({"awaitingCount", 2}, false);
    ASSERT_EQ(checkpoint.Restore("Timer"), CHECKPOINT_DONE);
    EXPECT_EQ(counters[0].startedAt, 5000u);
    // Counter 0 still awaits its count, so the saved "doCountdown" mustn't set it counting.
    EXPECT_EQ(counters[0].counts, 0);
    EXPECT_EQ(counters[2].counts, 1);
    EXPECT_EQ(counters[2].bcd, 1);

    DevicesPowerOffAll();
    MX_Teardown();
    theCurrentVM = nullptr;
}

}  // namespace
