// A Linux guest's own drivers get what is typed.
#include "monitor/boot/testing/linuxGuest.h"

namespace {

TEST(LinuxInput, EveryKeyArrives) {
    LinuxGuest guest(LinuxGuest::kOnAHCI);
    SKIP_WITHOUT_LINUX();
    if (!RealMachine::GetClientObstacle().empty()) {
        GTEST_SKIP() << RealMachine::GetClientObstacle();
    }
    ASSERT_TRUE(guest.Boot());
    // The kernel's text console turns keys into characters, with a US layout.
    guest.Run("for i in 1 2 3 4 5; do head -n 1; done </dev/tty1 >/tmp/typed & sleep 1");
    const std::string text =
        "The quick brown fox jumps over 13 lazy dogs; (\\\\ [{|}] ~!@#$%^&*_+=<>?:) 0";
    std::string expected;
    for (int i = 0; i < 5; i++) {
        guest.Ask("MKS.SendKeySequence 'sequence=" + text + "\n'");
        expected += text + "\n";
    }
    EXPECT_EQ(guest.Run("sleep 2; cat /tmp/typed"), expected);
    guest.PowerOff();
}

}  // namespace
