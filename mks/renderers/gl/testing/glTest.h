// The GL renderer in tests, on the kinds of host that Mesa gives without a GPU. GALLIUM_DRIVER=
// softpipe in the environment has its other driver try the same, where the test leaves the driver
// open; QEV_TEST_LOG=1 shows the log.
//
//     GLTest gl({.egl = true});
//     if (!gl.Starts()) { GTEST_SKIP() << "there is no GL here"; }
//     ... render operations ...
#pragma once

#include <stdio.h>
#include <stdlib.h>

#include <memory>
#include <string>
#include <vector>

#include "lib/log/logOutput.h"
#include "lib/svga/svga3dLimits.h"
#include "mks/main/mks.h"
#include "mks/main/mksLocks.h"
#include "mks/renderers/gl/host/vmglWindow.h"
#include "mks/renderers/mksRenderOps.h"
#include "mks/x11/testing/xvfb.h"
#include "mks/x11/xConnection.h"
#include "qev/main/config/configLayers.h"

struct GLTestHost {
    const char* name = "EGL";
    bool egl = true;                   // without an X server
    bool compat = false;               // GLX only
    std::vector<const char*> without;  // extensions that aren't used
    bool video = false;                // with the host's decoders
    const char* driver = nullptr;      // of Mesa's: "llvmpipe" or "softpipe"
    std::string display;               // of a server that is there, or else it gets its own
    const MKSRenderOpsTable* ops = &MKSRenderOpsGL;
};

// A GL of 2010, so to speak.
inline const GLTestHost kOldGL = {
    .name = "Old",
    .without = {"GL_ARB_base_instance", "GL_ARB_clip_control", "GL_ARB_copy_image",
                "GL_ARB_direct_state_access", "GL_ARB_sample_shading", "GL_ARB_sampler_objects",
                "GL_ARB_texture_gather", "GL_ARB_texture_query_levels", "GL_ARB_texture_query_lod",
                "GL_ARB_texture_storage", "GL_ARB_texture_swizzle", "GL_EXT_texture_swizzle",
                "GL_ARB_texture_view", "GL_ARB_viewport_array", "GL_ARB_shader_bit_encoding",
                "GL_ARB_texture_buffer_range", "GL_EXT_texture_sRGB_decode"}};

class GLTest {
  public:
    explicit GLTest(const GLTestHost& host) : ops_(*host.ops), isEGL_(host.egl) {
        if (!mksLocks.mksLock) {
            if (getenv("QEV_TEST_LOG")) {
                Log_StartCustomOutput([](int, const char* text) { fputs(text, stderr); }, 130);
            }
            MKSLocks_Init();
            XConnection_Init();
        }
        setenv("LIBGL_ALWAYS_SOFTWARE", "1", 1);
        if (host.driver) {
            setenv("GALLIUM_DRIVER", host.driver, 1);
        }
        ConfigDB_InitDictionaries(ConfigManagedVM::Yes);
        for (const std::string extension : host.without) {
            ConfigDB_SetFromString(ConfigLayer::NonPersistent,
                                   ("vmgl." + extension + "=FALSE").c_str(), ConfigReplace::Yes);
        }
        mks.config = MKS_ReadConfig();
        mks.config.enableEGL = host.egl;
        mks.config.glAllowCompatProfile = host.compat;
        mks.config.glAllowBlacklistedDrivers = true;
        mks.config.enableHardwareVideo = host.video;
        if (host.egl) {
            setenv("EGL_PLATFORM", "surfaceless", 1);
        } else {
            server_ = host.display.empty() ? std::make_unique<Xvfb>("640x480x24") : nullptr;
            setenv("DISPLAY", server_ ? server_->Name().c_str() : host.display.c_str(), 1);
        }
        MKSRenderOps_PowerOn();
        MKS_AcquireGLLock();
        starts_ = (!server_ || !server_->Name().empty()) && ops_.Start(&limits_);
        if (starts_) {
            MKSRenderOps_InstallRenderer(ops_);
            MKS_AcquireLock();
        }
    }
    ~GLTest() {
        if (starts_) {
            MKS_ReleaseLock();
            ops_.Stop();
            MKSRenderOps_UninstallRenderer();
        }
        if (isEGL_ && starts_) {
            _vmeglTerminate(_vmeglGetDisplay(EGL_DEFAULT_DISPLAY));  // it would keep its driver
        }
        MKS_ReleaseGLLock();
        MKSRenderOps_PowerOff();
        ConfigDB_Exit();
    }
    GLTest(const GLTest&) = delete;
    GLTest& operator=(const GLTest&) = delete;

    bool Starts() const { return starts_; }
    const SVGA3dRendererLimits& Limits() const { return limits_; }
    void KillServer() { server_->Kill(); }

  private:
    const MKSRenderOpsTable& ops_;
    const bool isEGL_;
    std::unique_ptr<Xvfb> server_;
    SVGA3dRendererLimits limits_;
    bool starts_ = false;
};
