// The guest's tools in a Linux guest, as management clients see them through the machine.
#include <gmock/gmock.h>

#include "monitor/boot/testing/linuxGuest.h"

using testing::HasSubstr;
using testing::Optional;

namespace {

// Runs the same on every host, whatever its KVM makes of long string I/O.
bool Boot(LinuxGuest* guest) {
    return guest->Start({"-s", "monitor.virtual_exec=software"}) && guest->AwaitShell();
}

class LinuxTools : public testing::Test {
  protected:
    void SetUp() override {
        SKIP_WITHOUT_LINUX();
        if (const std::string obstacle = RealMachine::GetClientObstacle(); !obstacle.empty()) {
            GTEST_SKIP() << obstacle;
        }
    }
};

TEST_F(LinuxTools, ObeyAndReport) {
    LinuxGuest guest(LinuxGuest::kOnAHCI + LinuxGuest::kWithTools + "machine.id = here\n");
    ASSERT_TRUE(Boot(&guest));
    guest.StartTools();
    EXPECT_EQ(guest.Run("guestTools rpc machine.id.get"), "1 here\n");
    EXPECT_THAT(guest.Ask("Tools"), Optional(HasSubstr("stateChangeSupported: true\n")));
    // The guest shuts itself down.
    EXPECT_THAT(guest.Ask("PowerState.InitiatePowerOff opType=1"), Optional(std::string()));
    EXPECT_EQ(guest.Wait(), 0);
}

}  // namespace
