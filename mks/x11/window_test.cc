// A machine in a window, as its user has it: with the example's program, on a real X server.
#include <gtest/gtest.h>

#include <signal.h>
#include <stdlib.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <memory>
#include <optional>
#include <string>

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

// Whatever ends a machine that has the input, the user's keyboard is as before: modifiers,
// repetition, and the pointer's speed.
TEST(Window, AMachineThatEndsGivesTheInputBack) {
    if (const std::string obstacle = FindObstacle(); !obstacle.empty()) {
        GTEST_SKIP() << obstacle;
    }
    if (system("which xdotool xset xmodmap >/dev/null") != 0) {
        GTEST_SKIP() << "needs xdotool and x11-xserver-utils";
    }
    const Xvfb server("1024x768x24");
    if (server.Name().empty()) {
        GTEST_SKIP() << "there is no Xvfb";
    }
    setenv("DISPLAY", server.Name().c_str(), 1);
    const std::string query = "xset q | grep -e 'repeat:' -e acceleration; xmodmap";
    const std::optional<std::string> before = RunOnHost(query);
    const auto awaitInput = [&](bool isUsual) {
        for (int i = 0; i < 200 && (RunOnHost(query) == before) != isUsual; i++) {
            usleep(50'000);
        }
        return RunOnHost(query);
    };
    for (const int signal : {SIGTERM, SIGABRT, SIGKILL}) {
        SCOPED_TRACE(signal);
        RealMachine machine("");
        ASSERT_TRUE(machine.Start());
        ASSERT_TRUE(machine.Expect("No drive can boot"));
        OpenWindow(machine);
        ASSERT_TRUE(ShowsText()) << machine.Log();
        RunOnHost("xdotool mousemove 100 100 click 1");
        ASSERT_NE(awaitInput(false), before) << machine.Log();
        kill(machine.Pid(), signal);
        machine.Wait();
        EXPECT_EQ(awaitInput(true), before) << machine.Log();
    }
}

// A laptop sleeps at the other end of ssh, say. The machine can draw through that server, too.
TEST(Window, AMachinePowersOffThoughItsServerIsFrozen) {
    if (const std::string obstacle = FindObstacle(); !obstacle.empty()) {
        GTEST_SKIP() << obstacle;
    }
    (void)Xvfb::HideOthers();
    // As a rule, a machine draws the picture by itself.
    const std::string kDrawnByServer =
        "mks.enable3d = TRUE\nmks.enableGLRenderer = TRUE\nmks.gl.allowBlacklistedDrivers = TRUE\n"
        "mks.prefer3dRenderer = TRUE\nmks.runFullRendererOnlyWhenNeeded = FALSE\n";
    for (const std::string& settings : {std::string(), kDrawnByServer}) {
        SCOPED_TRACE(settings);
        Xvfb server("1024x768x24");
        if (server.Name().empty()) {
            GTEST_SKIP() << "there is no Xvfb";
        }
        setenv("DISPLAY", server.Name().c_str(), 1);
        RealMachine machine(settings);
        ASSERT_TRUE(machine.Start());
        ASSERT_TRUE(machine.Expect("No drive can boot"));
        OpenWindow(machine);
        ASSERT_TRUE(ShowsText()) << machine.Log();
        server.Freeze();
        EXPECT_TRUE(machine.Ask("PowerState.InitiatePowerOff"));
        EXPECT_EQ(machine.Wait(), 0);
    }
}

// Has a /tmp of its own from here on, so it comes last.
TEST(Window, AMachineHasOneThoughItsDirectoryIsTaken) {
    if (const std::string obstacle = FindObstacle(); !obstacle.empty()) {
        GTEST_SKIP() << obstacle;
    }
    if (std::filesystem::canonical(QEV_SOURCE_DIR).string().starts_with("/tmp/")) {
        GTEST_SKIP() << "covers /tmp, where this checkout is";
    }
    constexpr uid_t kNobody = 65534;
    constexpr char kTaken[] = "/tmp/zorvan-root";
    if (geteuid() != 0 || !Xvfb::HideOthers() ||
        mount("tmpfs", "/tmp", "tmpfs", 0, "mode=1777") != 0) {
        GTEST_SKIP() << "only root can play another user";
    }
    ASSERT_EQ(mkdir(kTaken, 0777), 0);
    ASSERT_EQ(chown(kTaken, kNobody, kNobody), 0);
    const Xvfb server("1024x768x24");
    if (server.Name().empty()) {
        GTEST_SKIP() << "there is no Xvfb";
    }
    setenv("DISPLAY", server.Name().c_str(), 1);
    RealMachine machine("");
    ASSERT_TRUE(machine.Start());
    ASSERT_TRUE(machine.Expect("No drive can boot"));
    OpenWindow(machine);
    EXPECT_TRUE(ShowsText()) << machine.Log();
}

}  // namespace
