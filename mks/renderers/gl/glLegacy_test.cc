// The fixed pipeline and the shaders of legacy contexts on GL.
#include <gtest/gtest.h>

#include <algorithm>

#include "mks/lib/stateFFP/testing/legacyCases.h"
#include "mks/renderers/gl/testing/glTest.h"
#include "mks/renderers/gl/testing/legacyRenderOps.h"

namespace {

TEST(GLLegacy, ScenesLookLikeTheirPictures) {
    GLTest gl({.egl = true});
    if (!gl.Starts()) {
        GTEST_SKIP() << "there is no usable GL here";
    }
    for (const char* name : {"scene-fixed", "scene-shaders"}) {
        SCOPED_TRACE(name);
        const std::string path =
            std::string(QEV_SOURCE_DIR) + "/mks/renderers/gl/glLegacy_test.cases/" + name;
        const std::vector<ShaderCase> scenes = ShaderCases_Read(path + ".txt");
        LegacyRenderOps device;
        LegacyDrawer drawer(scenes.at(0), &device);
        drawer.DrawAll();
        drawer.CheckPicture(path + ".png");
    }
}

// With both forms of samples.
TEST(GLLegacy, CasesGiveTheirPixels) {
    GLTest gl({.egl = true});
    if (!gl.Starts()) {
        GTEST_SKIP() << "there is no usable GL here";
    }
    std::vector<ShaderCase> cases = LegacyCases_Read("fixed");
    std::ranges::move(LegacyCases_Read("legacy"), std::back_inserter(cases));
    std::erase_if(cases, LegacyDrawer_HasStageConstants);
    for (const bool emulatesLegacyTex : {false, true}) {
        mks.config.shimEmulateLegacyTex = emulatesLegacyTex;
        for (const ShaderCase& test : cases) {
            SCOPED_TRACE(test.name);
            LegacyRenderOps device;
            LegacyDrawer drawer(test, &device);
            drawer.DrawAll();
            drawer.Check();
        }
    }
}

// Rectangles limit a clear, and viewports don't.
TEST(GLLegacy, ClearsWithoutRectanglesAreWhole) {
    constexpr uint32_t kSize = 16;
    GLTest gl({.egl = true});
    if (!gl.Starts()) {
        GTEST_SKIP() << "there is no usable GL here";
    }
    LegacyRenderOps device;
    const uint32_t target =
        device.DefineTarget(SVGA3D_A8R8G8B8, kSize, kSize, SVGA3D_SURFACE_BIND_RENDER_TARGET);
    SVGALegacyContextState state;
    SVGA3dState_InitLegacy(&state);
    state.renderTargets[SVGA3D_RT_COLOR0] = {target, 0, 0};
    state.viewport = {2, 2, 4, 4};
    state.depthRange = {0, 1};
    SVGALegacyDirtySet changes;
    SVGA3dState_MarkAllChanged(&changes);
    const uint32_t cid = mksRenderOps.active.CreateContext();
    mksRenderOps.active.ClearLegacy(cid, state, changes, 1, 0xFF102030, 0, 1, {});
    EXPECT_EQ(device.ReadTarget(target), std::vector<uint32_t>(kSize * kSize, 0xFF102030));
    mksRenderOps.active.DestroyContext(cid);
}

}  // namespace
