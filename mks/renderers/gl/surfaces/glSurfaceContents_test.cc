// What surfaces have after draws, copies and transfers.
#include <gtest/gtest.h>

#include "lib/svga/svga3dFormat.h"
#include "mks/renderers/gl/testing/glDrawFixture.h"

namespace {

class GLSurfaceContentsTest : public GLDrawFixture {
  protected:
    static std::vector<uint8_t> Read(const MKSRenderImageId& image, uint32_t rowPitch,
                                     uint32_t rows) {
        std::vector<uint8_t> bytes(rowPitch * rows);
        MKSRenderOps_ReadSurfaceToBuffer(image, bytes.data(), rowPitch);
        return bytes;
    }
    static uint32_t FirstPixel(const std::vector<uint8_t>& bytes) {
        uint32_t pixel;
        memcpy(&pixel, bytes.data(), sizeof pixel);
        return pixel;
    }
};
INSTANTIATE_TEST_SUITE_P(, GLSurfaceContentsTest, testing::Values(GLTestHost{}, kOldGL),
                         [](const auto& info) { return info.param.name; });

// Software GL draws in the background. It has missed what was drawn into a surface that an earlier
// draw had read.
TEST_P(GLSurfaceContentsTest, HaveTheLastDrawing) {
    constexpr uint32_t kWide = 1024, kTurns = 20;
    const auto define = [] {
        return MKSRenderOps_DefineSurface({.format = SVGA3D_B8G8R8A8_UNORM,
                                           .extent = {kWide, kWide, 1},
                                           .usageClass = MKS_SURFACE_GUEST});
    };
    const uint32_t first = define(), second = define(), copy = define();
    const uint32_t firstView =
        Ops().DXDefineRenderTargetView(first, SVGA3D_B8G8R8A8_UNORM, 3, {0, 0, 1});
    const uint32_t secondView =
        Ops().DXDefineRenderTargetView(second, SVGA3D_B8G8R8A8_UNORM, 3, {0, 0, 1});
    const uint32_t texture =
        Ops().DXDefineShaderResourceView(first, SVGA3D_B8G8R8A8_UNORM, 3, {0, 0, 1, 1});
    const uint32_t reading = DefineShader(
        1, SM4Stream(SM4_PS_4_0,
                     {SM4Instr(SM4_OP_DCL_RESOURCE, {SM4Plain(SM4_OPERAND_RESOURCE), 0, 0x5555}, 3),
                      SM4Instr(SM4_OP_DCL_OUTPUT, {SM4Dst(SM4_OPERAND_OUTPUT), 0}),
                      SM4Instr(SM4_OP_LD, {SM4Dst(SM4_OPERAND_OUTPUT), 0, 0x4002, 0, 0, 0, 0,
                                           SM4Src(SM4_OPERAND_RESOURCE), 0}),
                      SM4Instr(SM4_OP_RET)}));
    const std::array<uint32_t, 2> paints = {DefineShader(1, PaintShader(1, 0, 0, 1)),
                                            DefineShader(1, PaintShader(0, 1, 0, 1))};
    constexpr std::array<uint32_t, 2> kColors = {0xFFFF0000, 0xFF00FF00};
    state_.viewports[0] = {0, 0, kWide, kWide, 0, 1};
    for (const bool isCopied : {false, true}) {
        uint32_t numWrong = 0;
        for (uint32_t turn = 0; turn < kTurns; turn++) {
            state_.stages[1].shaderId = reading;
            state_.stages[1].shaderResourceViewIds[0] = texture;
            state_.renderTargetViewIds[0] = secondView;
            Draw();
            state_.stages[1].shaderId = paints[turn % 2];
            state_.stages[1].shaderResourceViewIds[0] = MKS_RENDER_NO_ID;
            state_.renderTargetViewIds[0] = firstView;
            Draw();
            state_.renderTargetViewIds[0] = secondView;
            Draw();
            if (isCopied) {
                Ops().SurfaceCopy({first, 0, 0}, {copy, 0, 0}, {0, 0, 0, kWide, kWide, 1, 0, 0, 0});
            }
            const std::vector<uint8_t> bytes =
                Read({isCopied ? copy : first, 0, 0}, kWide * 4, kWide);
            numWrong += FirstPixel(bytes) != kColors[turn % 2];
        }
        EXPECT_EQ(numWrong, 0u) << "of " << kTurns << (isCopied ? " copies" : " reads");
    }
}

}  // namespace
