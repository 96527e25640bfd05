// For tests of what guests draw in 3D: the machine of svgaGuest.h with the real renderers, where
// OpenGL draws. It begins with one that has no 3D, and the first command that needs it asks for
// another. Included by one source of a test program, instead of svgaGuest.h. OpenGL needs no X
// server here; with QEV_TEST_GLX=1 in the environment it draws through one.
//
//     class Scene : public svga3dDriver::Driver<svgaGLGuest::Guest> {
//         void SetUp() override {
//             if (!HasGL()) GTEST_SKIP() << "there is no OpenGL here";
//             PowerOn("mks.enable3d = TRUE\nmemsize = 64\n");
#pragma once

#include "devices/svga/objects/svga3d.h"
#include "devices/svga/testing/svgaGuest.h"
#include "lib/pollDefault/pollDefault.h"
#include "mks/main/mksThread.h"
#include "mks/renderers/gl/testing/glTest.h"

namespace svgaGLGuest {

class Guest : public svgaGuest::Guest {
  protected:
    void SetUp() override {}

    // While the machine is off.
    static bool HasGL() {
        static const bool hasGL = [] {
            const GLTest gl({.egl = !UsesX()});
            return gl.Starts();
        }();
        MKSLocks_Exit();
        return hasGL;
    }

    void StartRenderer() override {
        mks.config.enableEGL = !UsesX();
        if (UsesX()) {
            static const Xvfb server = [] {
                PollDefault_Init();  // waits for the X server's messages
                return Xvfb("640x480x24");
            }();
            setenv("DISPLAY", server.Name().c_str(), 1);
        }
        mks.config.glAllowBlacklistedDrivers = true;
        mks.config.prefer3dRenderer = mks.config.allowAcceleratedRenderers = 1;
        mks.config.enableGLRenderer = mks.config.runFullRendererOnlyWhenNeeded = 1;
        ASSERT_TRUE(RenderMain_PowerOn());
        ASSERT_EQ(RenderMain_GetFullRenderer(), MKS_RENDERER_GL);
    }

  private:
    static bool UsesX() { return getenv("QEV_TEST_GLX") != nullptr; }
};

}  // namespace svgaGLGuest

// The machine has no poll loop. All that it would do is to end the 3D renderer when it is idle.
bool MKSThread_RunLater(PollCallbackFn, void*, int64_t) { return false; }
bool MKSThread_Cancel(PollCallbackFn, void*) { return false; }
