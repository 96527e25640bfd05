// A person in front of a window: a click gives the keyboard and the mouse to the guest, and
// Ctrl-Alt gives them back.
#include <stdlib.h>

#include "mks/x11/testing/xvfb.h"
#include "monitor/boot/testing/linuxGuest.h"

namespace {

std::string FindObstacle() {
    if (system("/usr/bin/python3 -c 'import Xlib' 2>/dev/null && "
               "which xdotool xwd convert >/dev/null") != 0) {
        return "needs python3-xlib, xdotool, x11-apps and imagemagick";
    }
    return RealMachine::GetClientObstacle();
}

TEST(LinuxGrab, InputGoesToTheGuestWhileItIsGrabbed) {
    if (const std::string obstacle = FindObstacle(); !obstacle.empty()) {
        GTEST_SKIP() << obstacle;
    }
    const Xvfb server("1024x768x24");
    if (server.Name().empty()) {
        GTEST_SKIP() << "there is no Xvfb";
    }
    setenv("DISPLAY", server.Name().c_str(), 1);
    LinuxGuest guest(LinuxGuest::kOnAHCI);
    SKIP_WITHOUT_LINUX();
    ASSERT_TRUE(guest.Boot());
    const std::string program = "/usr/bin/python3 " QEV_SOURCE_DIR "/examples/window.py ";
    ASSERT_EQ(
        system(
            (program + guest.Path("vm.qev") + " >" + guest.Path("window.log") + " 2>&1 &").c_str()),
        0);
    ASSERT_TRUE(
        RunOnHost("for i in $(seq 200); do"
                  "  [ $(xwd -silent -root | convert xwd:- -format %k info:) -gt 1 ] &&"
                  "    exit 0;"
                  "  sleep 0.1; done; exit 1"));

    guest.FindMouse();
    guest.Run("cat </dev/tty1 >>/tmp/typed & cat </dev/input/mice >>/tmp/moved &");
    const auto type = [&](const std::string& keys) {
        RunOnHost("xdotool " + keys + " key --delay 30 a b c Return; sleep 1");
        return guest.Run("cat /tmp/typed; : >/tmp/typed");
    };
    const std::string release = "keydown Control_L keydown Alt_L keyup Alt_L keyup Control_L";
    EXPECT_EQ(type("mousemove 900 700"), "");
    EXPECT_EQ(type("mousemove 200 200 click 1 sleep 1 keydown Shift_L key x keyup Shift_L"),
              "Xabc\n");
    RunOnHost("xdotool mousemove_relative 1 1; sleep 1");  // tells where the pointer is
    guest.Run(": >/tmp/moved");
    RunOnHost("xdotool mousemove_relative 7 5; sleep 1");
    EXPECT_EQ(guest.Run("hexdump -ve '/1 \"%02x \"' /tmp/moved"), "28 07 fb ");

    // The host's pointer is free again, and a key over the window takes the input back. A button
    // that is held meanwhile goes up for the guest.
    EXPECT_EQ(type("mousedown 1 " + release + " sleep 1 mousemove 900 700"), "");
    EXPECT_EQ(guest.Run("hexdump -ve '/1 \"%02x \"' /tmp/moved"), "28 07 fb 09 00 00 08 00 00 ");
    RunOnHost("xdotool mouseup 1");
    EXPECT_EQ(RunOnHost("xdotool getmouselocation --shell | head -n 1"), "X=900\n");
    EXPECT_EQ(type("mousemove 200 200"), "abc\n");
    guest.PowerOff();
}

}  // namespace
