// A machine in a window that GL draws.
#include <gtest/gtest.h>

#include <sched.h>
#include <stdlib.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

#include <memory>

#include "mks/x11/testing/xvfb.h"
#include "monitor/boot/testing/realMachine.h"

namespace {

// One run of ShowsTheMachine: the settings to start with, and the renderer that the log must name
// in the end.
struct Choice {
    const char* renderer;
    const char* glVersion;  // that Mesa pretends to have, or null
    const char* settings;
};

class GLWindowTest : public testing::TestWithParam<Choice> {};
INSTANTIATE_TEST_SUITE_P(
    , GLWindowTest,
    testing::Values(Choice{"GLRenderer", nullptr, "mks.prefer3dRenderer = \"TRUE\"\n"},
                    Choice{"GLBasic", nullptr, "mks.enableGLRenderer = \"FALSE\"\n"},
                    // The GL renderer is tried first, and refuses.
                    Choice{"GLBasic", "2.1", "mks.prefer3dRenderer = \"TRUE\"\n"}),
    [](const auto& info) {
        // Test names must be unique within a suite, and two rows expect GLBasic. The suffix tells
        // them apart: GLBasic and GLBasicOnOldGL.
        return info.param.renderer + std::string(info.param.glVersion ? "OnOldGL" : "");
    });

// Starts a machine on a private X server, lets the example program show it in a window, and looks
// for the colour of its text in screenshots. The log then tells which renderer did the work.
TEST_P(GLWindowTest, ShowsTheMachine) {
    // The shell returns nonzero as soon as one of the tools is missing, which skips the test
    // instead of failing it.
    if (system("/usr/bin/python3 -c 'import Xlib' 2>/dev/null && which xwd convert >/dev/null")) {
        GTEST_SKIP() << "needs python3-xlib, x11-apps and imagemagick";
    }
    if (const std::string obstacle = RealMachine::GetClientObstacle(); !obstacle.empty()) {
        GTEST_SKIP() << obstacle;
    }
    const Xvfb server("1024x768x24");
    if (server.Name().empty()) {
        GTEST_SKIP() << "there is no Xvfb";
    }
    // Set in this process, so that the window program, started through system(), inherits it.
    setenv("DISPLAY", server.Name().c_str(), 1);
    const Choice& choice = GetParam();
    if (choice.glVersion) {
        setenv("MESA_GL_VERSION_OVERRIDE", choice.glVersion, 1);
    }
    RealMachine machine(
        "mks.allowAcceleratedRenderers = \"TRUE\"\n"
        "mks.gl.allowBlacklistedDrivers = \"TRUE\"\n"
        "mks.runFullRendererOnlyWhenNeeded = \"FALSE\"\n" +
        std::string(choice.settings));
    ASSERT_TRUE(machine.Start());
    // The override is there for the machine's start only. The programs started below and later
    // tests in this process don't get it.
    unsetenv("MESA_GL_VERSION_OVERRIDE");
    ASSERT_TRUE(machine.Expect("No drive can boot"));
    const std::string program = "/usr/bin/python3 " QEV_SOURCE_DIR "/examples/window.py ";
    const std::string output = machine.Path("window.log");
    // The trailing & puts the program in the background, so a result of 0 says only that the shell
    // could launch it. Its output goes to window.log, which the loop below prints if the text
    // doesn't appear within 200 tries, 0.1 s apart.
    EXPECT_EQ(system((program + machine.Path("vm.qev") + " >" + output + " 2>&1 &").c_str()), 0);
    // The text is light grey.
    EXPECT_EQ(system(("for i in $(seq 200); do"
                      "  xwd -silent -root | convert xwd:- -format %c histogram:info: | "
                      "  grep -q AAAAAA && exit 0;"
                      "  sleep 0.1; done; cat " +
                      output + "; exit 1")
                         .c_str()),
              0)
        << machine.Log();
    // Runs while the machine and its window are still up.
    if (const char* command = getenv("QEV_TEST_WINDOW")) {  // for a look
        EXPECT_EQ(system(command), 0);
    }
    // The picture alone isn't enough: another renderer could have drawn it after the expected one
    // refused.
    EXPECT_NE(machine.Log().find(std::string("Found Full Renderer: ") + choice.renderer),
              std::string::npos)
        << machine.Log();
    EXPECT_TRUE(machine.Ask("PowerState.InitiatePowerOff"));
    EXPECT_EQ(machine.Wait(), 0);
}

// A machine that loses its server looks for others. It must not find those of other tests, which
// may end at any moment.
bool HideOtherServers() {
    constexpr char kSockets[] = "/tmp/.X11-unix";
    // The result is ignored, as the directory often exists already. It has to be there as a mount
    // point.
    mkdir(kSockets, 01777);
    // The order matters. The process first gets mounts of its own, then makes them private, so
    // that the empty tmpfs laid over the socket directory doesn't spread to the rest of the
    // system. A failure at any step, such as missing privileges, returns false.
    return unshare(CLONE_NEWNS) == 0 &&
           mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
           mount("tmpfs", kSockets, "tmpfs", 0, "mode=1777") == 0;
}

// Kills the X server under a running machine and expects it to start a renderer again, then to
// power off normally.
TEST(GLWindow, MachinesOutliveTheServer) {
    if (system("/usr/bin/python3 -c 'import Xlib' 2>/dev/null")) {
        GTEST_SKIP() << "needs python3-xlib";
    }
    if (const std::string obstacle = RealMachine::GetClientObstacle(); !obstacle.empty()) {
        GTEST_SKIP() << obstacle;
    }
    // Must come before Xvfb starts, or the tmpfs would cover the socket of this test's own server
    // too.
    if (!HideOtherServers()) {
        GTEST_SKIP() << "only root can hide the servers of other tests";
    }
    Xvfb server("1024x768x24");
    if (server.Name().empty()) {
        GTEST_SKIP() << "there is no Xvfb";
    }
    setenv("DISPLAY", server.Name().c_str(), 1);
    RealMachine machine(
        "mks.allowAcceleratedRenderers = \"TRUE\"\n"
        "mks.gl.allowBlacklistedDrivers = \"TRUE\"\n"
        "mks.runFullRendererOnlyWhenNeeded = \"FALSE\"\n"
        "mks.enableGLRenderer = \"FALSE\"\n");
    ASSERT_TRUE(machine.Start());
    ASSERT_TRUE(machine.Expect("No drive can boot"));
    // The loss of the server only means something if a renderer that uses it was running.
    ASSERT_NE(machine.Log().find("Started GLBasic"), std::string::npos) << machine.Log();
    const std::string window = "/usr/bin/python3 " QEV_SOURCE_DIR "/examples/window.py " +
                               machine.Path("vm.qev") + " >/dev/null 2>&1 &";
    EXPECT_EQ(system(window.c_str()), 0);
    // Polls the log up to 200 times with 100 ms between, so for about 20 s. Returns where the text
    // was found at or after "from", or npos along with a failed expectation.
    const auto waitFor = [&](const char* text, size_t from = 0) {
        for (int i = 0; i < 200 && machine.Log().find(text, from) == std::string::npos; i++) {
            usleep(100'000);
        }
        const size_t place = machine.Log().find(text, from);
        EXPECT_NE(place, std::string::npos) << machine.Log();
        return place;
    };
    waitFor("GLWindow: successfully started");
    // The waits below are nested so that the inner one first finds where the renderer was lost.
    // The outer one searches from there, and the "Started" line from the machine's first start
    // doesn't count.
    server.Kill();
    // On another server, or else the one that needs none.
    waitFor("MKS-RenderMain: Started ", waitFor("MKS-RenderMain: LostRenderer"));
    EXPECT_TRUE(machine.Ask("PowerState.InitiatePowerOff")) << machine.Log();
    EXPECT_EQ(machine.Wait(), 0);
}

// Powers a machine on and off, and returns its log.
std::string RunWith(const std::string& settings, const std::vector<std::string>& options = {}) {
    // The environment stays changed after the return. Without DISPLAY, and with Mesa's surfaceless
    // platform, EGL has no X server to turn to.
    unsetenv("DISPLAY");
    setenv("EGL_PLATFORM", "surfaceless", 1);
    RealMachine machine(
        "mks.allowAcceleratedRenderers = \"TRUE\"\n"
        "mks.runFullRendererOnlyWhenNeeded = \"FALSE\"\n" +
        settings);
    // EXPECT is used throughout, since googletest's ASSERT macros can't be used in a function that
    // returns a value.
    EXPECT_TRUE(machine.Start(options));
    EXPECT_TRUE(machine.Expect("No drive can boot"));
    EXPECT_TRUE(machine.Ask("PowerState.InitiatePowerOff"));
    EXPECT_EQ(machine.Wait(), 0);
    return machine.Log();
}

TEST(GLWindow, MachinesRunWithoutAServer) {
    if (const std::string obstacle = RealMachine::GetClientObstacle(); !obstacle.empty()) {
        GTEST_SKIP() << obstacle;
    }
    const std::string log = RunWith(
        "mks.enableEGL = \"TRUE\"\n"
        "mks.prefer3dRenderer = \"TRUE\"\n");
    // Whether the host has a usable GL isn't known beforehand. If the log shows none, the test has
    // still proved that the machine runs and powers off.
    if (log.find("OpenGL Renderer") != std::string::npos) {
        EXPECT_NE(log.find("Started GLRenderer"), std::string::npos) << log;
    }
}

TEST(GLWindow, MachinesRunWithoutGL) {
    if (const std::string obstacle = RealMachine::GetClientObstacle(); !obstacle.empty()) {
        GTEST_SKIP() << obstacle;
    }
    // The path names no library, so loading GL fails even on a host that has it, and the machine
    // must fall back to MKSBasicOps.
    const std::string log = RunWith("", {"-s", "vmgl.libGL=/nowhere/libGL.so"});
    EXPECT_EQ(log.find("Started GLRenderer"), std::string::npos) << log;
    EXPECT_NE(log.find("Started MKSBasicOps"), std::string::npos) << log;
}

}  // namespace
