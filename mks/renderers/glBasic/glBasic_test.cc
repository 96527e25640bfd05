// The 2D-only GL renderer gives the pixels that the basic renderer gives.
#include <gtest/gtest.h>

#include <array>

#include "mks/renderers/gl/testing/glTest.h"
#include "mks/renderers/glBasic/glBasic.h"
#include "mks/renderers/testing/plainScene.h"

namespace {

class GLBasicTest : public testing::TestWithParam<GLTestHost> {};
INSTANTIATE_TEST_SUITE_P(
    , GLBasicTest,
    testing::Values(
        GLTestHost{.ops = &mksRenderOpsGLBasic},
        GLTestHost{.name = "GLX", .egl = false, .ops = &mksRenderOpsGLBasic},
        GLTestHost{.name = "Compat", .egl = false, .compat = true, .ops = &mksRenderOpsGLBasic}),
    [](const auto& info) { return info.param.name; });

TEST_P(GLBasicTest, DrawsWhatTheBasicRendererDraws) {
    std::vector<PlainSceneStep> expected = PlainScene_DrawOnBasic();
    for (PlainSceneStep& step : expected) {
        if (step.name.ends_with("ToX8")) {
            step.tolerance = 0;  // so that a guest's screen of 16 bits a pixel has the same colours
        }
    }
    GLTest gl(GetParam());
    if (!gl.Starts()) {
        GTEST_SKIP() << "there is no usable GL here";
    }
    EXPECT_GE(gl.Limits().maxTextureSize, 4096u);
    EXPECT_EQ(PlainScene_Compare(expected, PlainScene_Draw()), "");
    // Video objects do nothing without the host's decoders.
    const MKSRenderOpsTable& ops = mksRenderOps.active;
    const uint32_t decoder = ops.CreateVideoDecoder(2, 64, 64, SVGA3D_NV12, 2);
    const uint32_t processor = ops.CreateVideoProcessor(0, 0, 2, SVGA3D_A8R8G8B8);
    EXPECT_FALSE(ops.VideoDecodeFrame(decoder, {0, 0, 0}, {}, 0, {}));
    ops.DestroyVideoProcessor(processor);
    ops.DestroyVideoDecoder(decoder);
    EXPECT_EQ(_vmglGetError(), 0u);
}

}  // namespace
