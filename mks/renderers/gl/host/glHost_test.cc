// The host's GL when its X server leaves.
#include <gtest/gtest.h>

#include "lib/pollDefault/pollDefault.h"
#include "lib/sig/sig.h"
#include "mks/renderers/gl/host/glHost.h"
#include "mks/renderers/gl/testing/glTest.h"
#include "mks/swb/swbWindow.h"
#include "mks/x11/testing/xCutter.h"

namespace {

// In a window of its own, as in a user interface's.
void ShowWindow() {
    // Nothing is made when composing can't start, so the clean-up below is needed only after a
    // start that succeeded.
    if (!GLHost_StartCompose()) {
        return;
    }
    Display* const display = XConnection_GetDisplay();
    SWBWindow window;
    window.id = 1;
    window.hostWidth = window.hostHeight = 100;
    window.hostWindow = MKSXlib_XCreateSimpleWindow(display, MKSXlib_DefaultRootWindow(display), 0,
                                                    0, 100, 100, 0, 0, 0);
    // The second pass defines the same id again at 101 by 100, so a change of size meets the loss
    // as well. A definition that fails ends the loop.
    for (int i = 0; i < 2 && GLHost_DefineWindow(window); i++) {
        if (GLHost_MakeWindowCurrent(window.id)) {
            _vmglClear(GL_COLOR_BUFFER_BIT);
            GLHost_SwapBuffers();
        }
        GLHost_ReleaseCurrent();
        GLHost_MakeCurrent();
        window.hostWidth++;
    }
    GLHost_DestroyWindow(window.id);
    GLHost_StopCompose();
}

// A driver or library that takes the loss badly ends the process.
TEST(GLHost, OutlivesServersThatLeaveAtAnyMoment) {
    std::string obstacle;
    const auto server = Xvfb::StartAlone("640x480x24", &obstacle);
    if (!server) {
        GTEST_SKIP() << obstacle;
    }
    XCutter cutter(server->Name());
    PollDefault_Init();
    ASSERT_TRUE(Sig_Init());
    bool starts = false;
    uint32_t messages = 0;
    do {
        // The limit goes 0, 1, 2 and so on, one higher with each pass. The loop ends with the
        // first pass that wasn't cut.
        cutter.CutAfter(messages++);
        GLTest gl({.egl = false, .driver = "llvmpipe", .display = cutter.Name()});
        starts = gl.Starts();
        if (starts) {
            ShowWindow();
        }
    } while (cutter.IsCut());
    // This is the answer of the last pass, which kept its server. Earlier passes may fail to
    // start.
    if (!starts) {
        GTEST_SKIP() << "there is no usable GL here";
    }
    // Counts the passes, so that a loop that ended early can't pass for a full test.
    EXPECT_GT(messages, 40U);
}

}  // namespace
