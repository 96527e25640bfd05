// A machine in a window that GL draws.
#include <gtest/gtest.h>

#include <signal.h>
#include <stdlib.h>
#include <unistd.h>

#include <algorithm>
#include <memory>
#include <vector>

#include "mks/x11/testing/xvfb.h"
#include "monitor/boot/testing/realMachine.h"
#include "monitor/boot/testing/screenPort.h"

namespace {

// Boots real machines and checks that their picture reaches a window, or a remote viewer, through
// the renderer that the settings ask for, and that another takes over when the X server or the GL
// library is gone. The evidence is the machine's log, the colours on the X server's root window
// and the pixels an RfbClient gets. The window tests first look for obstacles and a server, then
// start the machine, wait for its boot message and only then open a window. The environment is
// prepared before a start, since child processes inherit it.
constexpr uint32_t kGrey = 0xAAAAAA;  // of the machine's text

// The settings steer the choice of renderer; the name in the first member is only compared with
// the log, and also becomes the test's name.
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
        // GoogleTest needs different names within a suite. GLBasic occurs twice, so the row with a
        // version becomes GLBasicOnOldGL.
        return info.param.renderer + std::string(info.param.glVersion ? "OnOldGL" : "");
    });

// Returns the reason for a skip, or an empty string if there is none. The command's status is zero
// only if Python can import Xlib and both programs are found.
std::string GetWindowObstacle() {
    return system("/usr/bin/python3 -c 'import Xlib' 2>/dev/null && which xwd convert >/dev/null")
               ? "needs python3-xlib, x11-apps and imagemagick"
               : RealMachine::GetClientObstacle();
}

// Opens a window that shows the machine's text.
void ExpectWindow(const RealMachine& machine) {
    const std::string output = machine.Path("window.log");
    // The trailing & leaves the window running in the background, so the zero only says that the
    // shell could launch it. Whether anything is shown is for the next command to find out.
    EXPECT_EQ(system(("/usr/bin/python3 " QEV_SOURCE_DIR "/examples/window.py " +
                      machine.Path("vm.qev") + " >" + output + " 2>&1 &")
                         .c_str()),
              0);
    // Captures the root window up to 200 times, a tenth of a second apart, and so waits at least
    // 20 seconds before it gives up. The histogram lists colours in hexadecimal, where kGrey
    // appears as AAAAAA. On failure the window's own output is printed.
    EXPECT_EQ(system(("for i in $(seq 200); do"
                      "  xwd -silent -root | convert xwd:- -format %c histogram:info: | "
                      "  grep -q AAAAAA && exit 0;"
                      "  sleep 0.1; done; cat " +
                      output + "; exit 1")
                         .c_str()),
              0)
        << machine.Log();
}

TEST_P(GLWindowTest, ShowsTheMachine) {
    if (const std::string obstacle = GetWindowObstacle(); !obstacle.empty()) {
        GTEST_SKIP() << obstacle;
    }
    const Xvfb server("1024x768x24");
    if (server.Name().empty()) {
        GTEST_SKIP() << "there is no Xvfb";
    }
    // Has to precede the machine's start and ExpectWindow, whose commands find the server by this
    // variable.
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
    // The running machine has its own copy of the environment. Left set, the variable would also
    // reach the tests that follow in this process.
    unsetenv("MESA_GL_VERSION_OVERRIDE");
    ASSERT_TRUE(machine.Expect("No drive can boot"));
    ExpectWindow(machine);
    if (const char* command = getenv("QEV_TEST_WINDOW")) {  // for a look
        EXPECT_EQ(system(command), 0);
    }
    EXPECT_NE(machine.Log().find(std::string("Found Full Renderer: ") + choice.renderer),
              std::string::npos)
        << machine.Log();
    EXPECT_TRUE(machine.Ask("PowerState.InitiatePowerOff"));
    EXPECT_EQ(machine.Wait(), 0);
}

// The renderer is the one expected before the server is killed, the substitute the one expected
// after. The options go to the machine's command line.
struct Loss {
    const char* name;
    const char* renderer;
    const char* settings;
    std::vector<std::string> options;
    const char* substitute;  // while there is no X server
};

class GLWindowLossTest : public testing::TestWithParam<Loss> {};
INSTANTIATE_TEST_SUITE_P(
    , GLWindowLossTest,
    testing::Values(
        Loss{"GLRenderer", "GLRenderer", "mks.prefer3dRenderer = TRUE\n", {}, "GLRenderer"},
        Loss{"GLRendererWithoutEGL",
             "GLRenderer",
             "mks.prefer3dRenderer = TRUE\n",
             {"-s", "vmgl.libEGL=/nowhere/libEGL.so"},
             "MKSBasicOps"},
        Loss{"GLBasic", "GLBasic", "mks.enableGLRenderer = FALSE\n", {}, "MKSBasicOps"}),
    [](const auto& info) { return info.param.name; });

TEST_P(GLWindowLossTest, MachinesOutliveTheServer) {
    std::string obstacle = GetWindowObstacle();
    // The same string takes the reason from either check, so one skip below serves both.
    const auto server = obstacle.empty() ? Xvfb::StartAlone("1024x768x24", &obstacle) : nullptr;
    if (!server) {
        GTEST_SKIP() << obstacle;
    }
    const ScreenPort screen;
    RealMachine machine(
        "mks.allowAcceleratedRenderers = \"TRUE\"\n"
        "mks.gl.allowBlacklistedDrivers = \"TRUE\"\n"
        "mks.runFullRendererOnlyWhenNeeded = \"FALSE\"\n" +
        screen.Settings() + GetParam().settings);
    ASSERT_TRUE(machine.Start(GetParam().options));
    ASSERT_TRUE(machine.Expect("No drive can boot"));
    // The server may only be killed once the renderer runs on it; otherwise there would be no loss
    // to observe.
    machine.AwaitLog(std::string("MKS-RenderMain: Started ") + GetParam().renderer);
    ExpectWindow(machine);
    const std::unique_ptr<RfbClient> viewer = screen.Watch();
    // More than 100 grey pixels mean that the text has been drawn, so the picture is worth
    // comparing with later ones.
    ASSERT_TRUE(viewer->WaitFor([&] { return std::ranges::count(viewer->pixels, kGrey) > 100; }));
    // Connects anew for each comparison, so that the picture has to come from the renderer of that
    // moment and isn't left over from the first connection.
    const auto showsTheSame = [&] {
        const std::unique_ptr<RfbClient> another = screen.Watch();
        return another->WaitFor([&] { return another->pixels == viewer->pixels; });
    };
    server->Kill();
    // The later searches start at this position. "Started GLRenderer" is already in the log from
    // the first start, and a search from the beginning would find that line again.
    const size_t loss = machine.AwaitLog("MKS-RenderMain: LostRenderer").value_or(0);
    machine.AwaitLog(std::string("MKS-RenderMain: Started ") + GetParam().substitute, loss);
    EXPECT_TRUE(showsTheSame());
    // The server comes back, and windows with it.
    const Xvfb next("1024x768x24", server->Name());
    // The machine knows the server by its old name, so a new one under another name would prove
    // nothing about the return.
    ASSERT_EQ(next.Name(), server->Name());
    ExpectWindow(machine);
    // Compares as strings, since two char pointers would be compared by address. In the row
    // without EGL, the wait below ends only when GLRenderer has replaced MKSBasicOps.
    if (GetParam().renderer != std::string("GLBasic")) {
        machine.AwaitLog("MKS-RenderMain: Started GLRenderer", loss);
        EXPECT_TRUE(showsTheSame());
    }
    EXPECT_EQ(machine.Log().find("lost capabilities"), std::string::npos) << machine.Log();
    EXPECT_TRUE(machine.Ask("PowerState.InitiatePowerOff")) << machine.Log();
    EXPECT_EQ(machine.Wait(), 0);
}

// Powers a machine on and off, and returns its log.
std::string RunWith(const std::string& settings, const std::vector<std::string>& options = {}) {
    // Without DISPLAY no X server is found through the environment, and Mesa's surfaceless
    // platform gives EGL without any window system. Both changes outlast this call.
    unsetenv("DISPLAY");
    setenv("EGL_PLATFORM", "surfaceless", 1);
    RealMachine machine(
        "mks.allowAcceleratedRenderers = \"TRUE\"\n"
        "mks.runFullRendererOnlyWhenNeeded = \"FALSE\"\n" +
        settings);
    // EXPECT and not ASSERT, because ASSERT returns without a value and so can't be used in a
    // function that returns a string.
    EXPECT_TRUE(machine.Start(options));
    EXPECT_TRUE(machine.Expect("No drive can boot"));
    EXPECT_TRUE(machine.Ask("PowerState.InitiatePowerOff"));
    EXPECT_EQ(machine.Wait(), 0);
    return machine.Log();
}

// A guest that was promised 3D can't do without, so it is drawn off screen.
TEST(GLWindow, MachinesAreResumedWithoutTheirServer) {
    std::string obstacle;
    const auto server = Xvfb::StartAlone("1024x768x24", &obstacle);
    if (!server) {
        GTEST_SKIP() << obstacle;
    }
    const ScreenPort screen;
    RealMachine machine(
        "mks.enable3d = \"TRUE\"\n"
        "mks.gl.allowBlacklistedDrivers = \"TRUE\"\n"
        "signal.suspendOnHUP = \"TRUE\"\n" +
        screen.Settings());
    ASSERT_TRUE(machine.Start());
    ASSERT_TRUE(machine.Expect("No drive can boot"));
    if (machine.Log().find("Full Renderer: GLRenderer") == std::string::npos) {
        GTEST_SKIP() << "there is no OpenGL here";
    }
    server->Kill();
    // With signal.suspendOnHUP the signal suspends the machine, which then has to end with status
    // 0. The second Start resumes it while the server is still gone.
    kill(machine.Pid(), SIGHUP);
    ASSERT_EQ(machine.Wait(), 0);
    ASSERT_TRUE(machine.Start());
    const std::unique_ptr<RfbClient> viewer = screen.Watch();
    EXPECT_TRUE(viewer->WaitFor([&] { return std::ranges::count(viewer->pixels, kGrey) > 100; }));
}

TEST(GLWindow, MachinesRunWithoutAServer) {
    if (const std::string obstacle = RealMachine::GetClientObstacle(); !obstacle.empty()) {
        GTEST_SKIP() << obstacle;
    }
    const std::string log = RunWith(
        "mks.enableEGL = \"TRUE\"\n"
        "mks.prefer3dRenderer = \"TRUE\"\n");
    // A host without usable GL has no such line, and there it is enough that the machine booted
    // and powered off.
    if (log.find("OpenGL Renderer") != std::string::npos) {
        EXPECT_NE(log.find("Started GLRenderer"), std::string::npos) << log;
    }
}

TEST(GLWindow, MachinesRunWithoutGL) {
    if (const std::string obstacle = RealMachine::GetClientObstacle(); !obstacle.empty()) {
        GTEST_SKIP() << obstacle;
    }
    // The path leads nowhere, so loading GL fails. The machine must then start the basic renderer,
    // and not merely do without the GL one.
    const std::string log = RunWith("", {"-s", "vmgl.libGL=/nowhere/libGL.so"});
    EXPECT_EQ(log.find("Started GLRenderer"), std::string::npos) << log;
    EXPECT_NE(log.find("Started MKSBasicOps"), std::string::npos) << log;
}

}  // namespace
