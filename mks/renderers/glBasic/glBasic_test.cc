// The 2D-only GL renderer gives the pixels that the basic renderer gives.
#include <gtest/gtest.h>

#include <array>

#include "lib/log/capturedLog.h"
#include "mks/renderers/gl/testing/glTest.h"
#include "mks/renderers/glBasic/glBasic.h"
#include "mks/renderers/testing/plainScene.h"

namespace {

// Each test runs on three hosts: the default one, one without EGL, and one without EGL that has
// the compatibility flag set.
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
    glBasic.drawsClears = true;  // as on drivers that forget uploads
    // The second round must give the same pixels although clears now take another path.
    EXPECT_EQ(PlainScene_Compare(expected, PlainScene_Draw()), "");
    // Video objects do nothing without the host's decoders.
    const MKSRenderOpsTable& ops = mksRenderOps.active;
    const uint32_t decoder = ops.CreateVideoDecoder(2, 64, 64, SVGA3D_NV12, 2);
    const uint32_t processor = ops.CreateVideoProcessor(0, 0, 2, SVGA3D_A8R8G8B8);
    // Decoding has to fail, yet the ids must still be good for the calls that destroy them.
    EXPECT_FALSE(ops.VideoDecodeFrame(decoder, {0, 0, 0}, {}, 0, {}));
    ops.DestroyVideoProcessor(processor);
    ops.DestroyVideoDecoder(decoder);
    // GL keeps an error until somebody reads it, so this also catches what earlier calls left
    // behind.
    EXPECT_EQ(_vmglGetError(), 0u);
}

// Mesa's software has no GPU that could be reset, so the driver's answer is made up.
TEST_P(GLBasicTest, ReportsALostContextOnce) {
    GLTest gl(GetParam());
    if (!gl.Starts()) {
        GTEST_SKIP() << "there is no usable GL here";
    }
    // Faked only after the start, so that the context itself comes up without a reset.
    vmGL_ARB_robustness.present = true;
    _vmglGetGraphicsResetStatusARB = []() -> GLenum { return GL_GUILTY_CONTEXT_RESET_ARB; };
    // The loop runs without the MKS lock, which is taken again before the host is destroyed.
    MKS_ReleaseLock();
    capturedLog.clear();
    // The made-up reset is there in all three rounds, so a renderer that forgot its first report
    // would repeat it.
    for (int i = 0; i < 3; i++) {
        MKS_ReleaseGLLock();
        MKS_AcquireGLLock();
        MKS_RunActions();
    }
    MKS_AcquireLock();
    const std::string report = "MKS-RenderMain: LostRenderer\n";
    EXPECT_NE(capturedLog.find(report), std::string::npos);
    // The first and the last match are at the same place only if there is a single report.
    EXPECT_EQ(capturedLog.find(report), capturedLog.rfind(report));
}

// Eight samples of what a pixel covers: exact where that has one colour.
TEST_P(GLBasicTest, ShrinksWindows) {
    GLTest gl(GetParam());
    if (!gl.Starts()) {
        GTEST_SKIP() << "there is no usable GL here";
    }
    const auto define = [](uint32_t width, uint32_t height) {
        return MKSRenderOps_DefineSurface({.format = SVGA3D_X8R8G8B8,
                                           .extent = {width, height, 1},
                                           .usageClass = MKS_SURFACE_WIN_COMP});
    };
    // kOld marks the pixels that the blit must leave alone.
    constexpr uint32_t kBack = 0xFF204060, kFront = 0xFFE0C0A0, kOld = 0xFF00FF00;
    const uint32_t screen = define(64, 48), window = define(20, 20);
    const MKSRenderOpsTable& ops = mksRenderOps.active;
    ops.FillRect({screen, 0, 0}, kBack, {0, 0, 64, 48});
    ops.FillRect({screen, 0, 0}, kFront, {8, 12, 20, 16});
    ops.FillRect({window, 0, 0}, kOld, {0, 0, 20, 20});
    // Both axes shrink by four, so the kFront area from 8, 12 to 28, 28 lands on 5, 5 to 10, 9.
    // Its edges fall on whole target pixels, so no pixel mixes two colours.
    ops.ScaledBlit({screen, 0, 0}, {window, 0, 0}, {0, 0, 0, 64, 48, 1}, {3, 2, 0, 16, 12, 1},
                   {4, 0, 20, 20});
    std::vector<uint32_t> pixels(20 * 20);
    MKSRenderOps_ReadSurfaceToBuffer({window, 0, 0}, pixels.data(), 20 * 4);
    for (uint32_t i = 0; i < pixels.size(); i++) {
        const uint32_t x = i % 20, y = i / 20;
        // The target box spans columns 3 to 19, and the clip takes column 3 away.
        const bool isDrawn = x >= 4 && x < 19 && y >= 2 && y < 14;
        const bool isFront = x >= 5 && x < 10 && y >= 5 && y < 9;
        EXPECT_EQ(pixels[i], !isDrawn ? kOld : isFront ? kFront : kBack) << x << "," << y;
    }
}

}  // namespace
