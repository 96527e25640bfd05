// The text of Linux's console, as the machine's clients find it on the screen.
#include <signal.h>

#include <regex>

#include "monitor/boot/testing/linuxGuest.h"

namespace {

std::string GetScreen(const RealMachine& machine) {
    machine.Ask("MKS.RefreshTextScreen");
    const std::string fields = machine.Ask("MKS").value_or("");
    std::smatch text;
    return std::regex_search(fields, text, std::regex("characterData: \"([^\"]*)\""))
               ? text.str(1)
               : "none in " + fields;
}

TEST(LinuxScreen, ShowsTheConsoleAlsoAfterASuspend) {
    SKIP_WITHOUT_LINUX();
    if (const std::string obstacle = RealMachine::GetClientObstacle(); !obstacle.empty()) {
        GTEST_SKIP() << obstacle;
    }
    LinuxGuest guest(LinuxGuest::kOnAHCI + "signal.suspendOnHUP = TRUE\n");
    ASSERT_TRUE(guest.Boot());
    // The console scrolls by moving the start of the screen through the VGA's memory.
    guest.Run("seq -s ' ' 1 1000 >/dev/tty1; seq 1 2000 >/dev/tty1");
    const std::string text = guest.Run("cat /dev/vcs1");
    EXPECT_EQ(text.size(), 80u * 25);
    EXPECT_NE(text.find("1999"), std::string::npos);
    EXPECT_EQ(GetScreen(guest), text);

    kill(guest.Pid(), SIGHUP);
    ASSERT_EQ(0, guest.Wait());
    ASSERT_TRUE(guest.Start());
    EXPECT_EQ(GetScreen(guest), text);
    guest.Run("echo 2001 >/dev/tty1");
    EXPECT_EQ(GetScreen(guest), guest.Run("cat /dev/vcs1"));
    guest.PowerOff();
}

}  // namespace
