// A machine in a window, as its user has it: with the example's program, on a real X server.
#include <gtest/gtest.h>

#include <stdlib.h>

#include <memory>

#include "mks/x11/testing/xvfb.h"
#include "monitor/boot/testing/realMachine.h"

namespace {

std::string FindObstacle() {
    if (system("/usr/bin/python3 -c 'import Xlib' 2>/dev/null && which xwd convert >/dev/null")) {
        return "needs python3-xlib, x11-apps and imagemagick";
    }
    return RealMachine::GetClientObstacle();
}

// Waits until something is drawn on the server's screen.
bool ShowsText() {
    return system(
               "for i in $(seq 200); do"
               "  [ $(xwd -silent -root | convert xwd:- -format %k info:) -gt 1 ] && exit 0;"
               "  sleep 0.1; done; exit 1") == 0;
}

void OpenWindow(const RealMachine& machine) {
    const std::string program = "/usr/bin/python3 " QEV_SOURCE_DIR "/examples/window.py ";
    const std::string output = machine.Path("window.log");
    EXPECT_EQ(system((program + machine.Path("vm.qev") + " >" + output + " 2>&1 &").c_str()), 0);
}

TEST(Window, AMachineOutlivesTheServerThatShowsIt) {
    if (const std::string obstacle = FindObstacle(); !obstacle.empty()) {
        GTEST_SKIP() << obstacle;
    }
    auto server = std::make_unique<Xvfb>("1024x768x24");
    if (server->Name().empty()) {
        GTEST_SKIP() << "there is no Xvfb";
    }
    const std::string name = server->Name();
    setenv("DISPLAY", name.c_str(), 1);
    RealMachine machine("");
    ASSERT_TRUE(machine.Start());
    ASSERT_TRUE(machine.Expect("No drive can boot"));
    OpenWindow(machine);
    EXPECT_TRUE(ShowsText()) << machine.Log();

    server = nullptr;
    EXPECT_TRUE(machine.Ask("PowerState"));
    server = std::make_unique<Xvfb>("1024x768x24");
    if (server->Name() != name) {
        GTEST_SKIP() << "somebody else has taken the display's number";
    }
    OpenWindow(machine);
    EXPECT_TRUE(ShowsText()) << machine.Log();
    EXPECT_TRUE(machine.Ask("PowerState.InitiatePowerOff"));
    EXPECT_EQ(machine.Wait(), 0);
}

}  // namespace
