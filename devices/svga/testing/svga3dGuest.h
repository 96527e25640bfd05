// For tests of the adapter's 3D: the machine of svgaGuest.h with 3D, drawn by the renderer that
// checks its callers. Included by one source of a test program, instead of svgaGuest.h.
//
//     class Surfaces : public svga3dGuest::Guest {};
//
//     TEST_F(Surfaces, CanBeDefined) {
//         PowerOn3D();
//         const SVGAUserLockScope lock;
//         ...
#pragma once

#include "devices/svga/objects/svga3d.h"
#include "devices/svga/objects/svga3dGuestCaps.h"
#include "devices/svga/testing/svgaGuest.h"
#include "lib/pollDefault/pollDefault.h"
#include "mks/renderers/testing/checkingRenderer.h"

namespace svga3dGuest {

// What the machine's renderer can do.
inline SVGA3dRendererLimits limits = [] {
    SVGA3dRendererLimits all;
    checkingRenderOps.Start(&all);
    return all;
}();

class Guest : public svgaGuest::Guest {
  protected:
    void SetUp() override {}

    void PowerOn3D(const std::string& settings = "") {
        static const bool hasPoll = (PollDefault_Init(), true);  // for timers that nobody runs
        EXPECT_TRUE(hasPoll);
        PowerOn("mks.enable3d = TRUE\n" + settings);
    }

    // It draws in 2D, too. RenderMain_SetWant3D does nothing here.
    void StartRenderer() override {
        ASSERT_TRUE(RenderMain_PowerOn());
        checkingRenderOps.Stop();  // of the machine before
        MKSRenderOps_InstallRenderer(checkingRenderOps);
        renderMainIn.has3D = true;
    }

    // For tests that have StartRenderer do this instead: OpenGL draws from the beginning.
    static void StartGL() {
        mks.config.enableEGL = true;
        mks.config.glAllowBlacklistedDrivers = true;
        mks.config.prefer3dRenderer = mks.config.allowAcceleratedRenderers = 1;
        mks.config.enableGLRenderer = 1;
        mks.config.runFullRendererOnlyWhenNeeded = 0;
        ASSERT_TRUE(RenderMain_PowerOn());
        ASSERT_EQ(RenderMain_GetActiveRenderer(), MKS_RENDERER_GL);
        limits = RenderMain_GetLimits();
    }
};

}  // namespace svga3dGuest

// In place of the renderers' registry.
const SVGA3dRendererLimits& RenderMain_GetFullLimits() { return svga3dGuest::limits; }
void RenderMain_SetWant3D(bool) {}
