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

}  // namespace
