// The devices' lights; the user interface is this file's.
#include "qev/main/device/led.h"

#include "lib/moduleTable/moduleRows.h"
#include "qev/calls/screen.h"
#include "qev/calls/vmdb.h"
#include "qev/main/testing/machineTest.h"
#include "qev/main/testing/modules.h"

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

namespace {

unsigned views;
std::vector<std::pair<int, int>> published;  // LED, state

class Lights : public machineTest::Machine {
  protected:
    void SetUp() override {
        Machine::SetUp();
        views = 1;
        ASSERT_TRUE(PowerOnModule("LED"));
    }
    void TearDown() override {
        PowerOffModule("LED");
        Machine::TearDown();
    }
    // One interval.
    static std::vector<std::pair<int, int>> Publish() {
        const std::vector<int64_t> delays = RunTimers();
        EXPECT_LE(delays.size(), 1U);
        return std::exchange(published, {});
    }
};

}  // namespace

unsigned SWBWindow_GetCount() { return views; }
void QEVVmdb_UpdateLED(int id, int state) { published.emplace_back(id, state); }

TEST_F(Lights, ShowWhatHasChanged) {
    LED* disk = LED_Create("scsi0:0", LED_DISK, 0);
    LED* nic = LED_Create("ethernet0", LED_NIC, 10);
    LED_SetActive(disk, true);
    LED_SetActive(disk, false);
    for (int pulse = 0; pulse < 9; pulse++) {
        LED_SetActive(nic, true);
    }
    EXPECT_THAT(Publish(), ElementsAre(Pair(1, LED_ON)));
    EXPECT_THAT(Publish(), ElementsAre(Pair(1, LED_OFF)));
    EXPECT_THAT(Publish(), IsEmpty());
    EXPECT_THAT(machineTest::timers, IsEmpty());

    for (int pulse = 0; pulse < 10; pulse++) {
        LED_SetActive(nic, true);
    }
    EXPECT_THAT(Publish(), ElementsAre(Pair(2, LED_ON)));
    LED_SetEnabled(nic, false);
    EXPECT_THAT(Publish(), ElementsAre(Pair(2, LED_DISCONNECTED)));
    LED_SetEnabled(nic, false);
    EXPECT_THAT(Publish(), IsEmpty());
    LED_Destroy(disk);
}

TEST_F(Lights, WaitForSomebodyToLook) {
    views = 0;
    ASSERT_TRUE(PowerOnModule("LED"));
    LED* disk = LED_Create("scsi0:0", LED_DISK, 0);
    LED_SetActive(disk, true);
    LED_Refresh();
    EXPECT_THAT(machineTest::timers, IsEmpty());
    views = 1;
    LED_Refresh();
    EXPECT_THAT(Publish(), ElementsAre(Pair(1, LED_ON)));
    views = 0;
    Publish();
    LED_SetActive(disk, false);
    EXPECT_THAT(Publish(), IsEmpty());
}
