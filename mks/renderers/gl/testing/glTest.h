// The GL renderer in tests, on the kinds of host that Mesa gives without a GPU. GALLIUM_DRIVER=
// softpipe in the environment has its other driver try the same; QEV_TEST_LOG=1 shows the log.
//
//     GLTest gl({.egl = true});
//     if (!gl.Starts()) { GTEST_SKIP() << "there is no GL here"; }
//     ... render operations ...
#pragma once

#include <stdio.h>
#include <stdlib.h>

#include <memory>
#include <string>

#include "lib/log/logOutput.h"
#include "lib/svga/svga3dLimits.h"
#include "mks/main/mks.h"
#include "mks/main/mksLocks.h"
#include "mks/renderers/mksRenderOps.h"
#include "mks/x11/testing/xvfb.h"
#include "mks/x11/xConnection.h"

struct GLTestHost {
    const char* name = "EGL";
    bool egl = true;      // without an X server
    bool compat = false;  // GLX only
};

class GLTest {
  public:
    explicit GLTest(const GLTestHost& host) {
        if (!mksLocks.mksLock) {
            if (getenv("QEV_TEST_LOG")) {
                Log_StartCustomOutput([](int, const char* text) { fputs(text, stderr); }, 130);
            }
            MKSLocks_Init();
            XConnection_Init();
        }
        setenv("LIBGL_ALWAYS_SOFTWARE", "1", 1);
        mks.config = MKS_ReadConfig();
        mks.config.enableEGL = host.egl;
        mks.config.glAllowCompatProfile = host.compat;
        mks.config.glAllowBlacklistedDrivers = true;
        if (host.egl) {
            setenv("EGL_PLATFORM", "surfaceless", 1);
        } else {
            server_ = std::make_unique<Xvfb>("640x480x24");
            setenv("DISPLAY", server_->Name().c_str(), 1);
        }
        MKSRenderOps_PowerOn();
        MKS_AcquireGLLock();
        starts_ = (host.egl || !server_->Name().empty()) && MKSRenderOpsGL.Start(&limits_);
        if (starts_) {
            MKSRenderOps_InstallRenderer(MKSRenderOpsGL);
            MKS_AcquireLock();
        }
    }
    ~GLTest() {
        if (starts_) {
            MKS_ReleaseLock();
            MKSRenderOpsGL.Stop();
            MKSRenderOps_UninstallRenderer();
        }
        MKS_ReleaseGLLock();
        MKSRenderOps_PowerOff();
    }
    GLTest(const GLTest&) = delete;
    GLTest& operator=(const GLTest&) = delete;

    bool Starts() const { return starts_; }
    const SVGA3dRendererLimits& Limits() const { return limits_; }

  private:
    std::unique_ptr<Xvfb> server_;
    SVGA3dRendererLimits limits_;
    bool starts_ = false;
};
