// Draws of a DX guest for tests: a square target of blue, a strip that covers it, and a shader that
// paints it. Tests change what they are about.
#pragma once

#include <gtest/gtest.h>

#include <array>
#include <bit>
#include <cstring>
#include <functional>
#include <vector>

#include "mks/lib/shaders/shaderParseSM4.h"
#include "mks/lib/stateFFP/testing/sm4Stream.h"
#include "mks/renderers/gl/testing/glTest.h"

// Hands v0 on as the position.
inline const SM4Tokens kPositionShader = SM4Stream(
    SM4_VS_4_0,
    {SM4Instr(SM4_OP_DCL_INPUT, {SM4Dst(SM4_OPERAND_INPUT), 0}),
     SM4Instr(SM4_OP_DCL_OUTPUT_SIV, {SM4Dst(SM4_OPERAND_OUTPUT), 0, SM4_SYSTEM_POSITION}),
     SM4Instr(SM4_OP_MOV, {SM4Dst(SM4_OPERAND_OUTPUT), 0, SM4Src(SM4_OPERAND_INPUT), 0}),
     SM4Instr(SM4_OP_RET)});
// The colour is part of the code, as the raw bits of four floats (1.0 is 0x3F800000), so another
// colour needs another shader.
inline SM4Tokens PaintShader(float red, float green, float blue, float alpha) {
    const auto bits = [](float value) { return std::bit_cast<uint32_t>(value); };
    return SM4Stream(SM4_PS_4_0,
                     {SM4Instr(SM4_OP_DCL_OUTPUT, {SM4Dst(SM4_OPERAND_OUTPUT), 0}),
                      SM4Instr(SM4_OP_MOV, {SM4Dst(SM4_OPERAND_OUTPUT), 0, 0x4002, bits(red),
                                            bits(green), bits(blue), bits(alpha)}),
                      SM4Instr(SM4_OP_RET)});
}

// The constructor builds a state that can be drawn with at once, and SetUp clears the target. A
// test then changes `state_`, directly or through the helpers, calls Draw and reads pixels back.
class GLDrawFixture : public testing::TestWithParam<GLTestHost> {
  public:
    static constexpr uint32_t kSize = 16;
    using Point = std::array<float, 4>;

  protected:
    // A constructor can't skip a test, so without GL it stops early and leaves the skipping to
    // SetUp.
    GLDrawFixture() : gl_(GetParam()) {
        if (!gl_.Starts()) {
            return;
        }
        // Has to come before the bindings are filled in: `state_` has no initializer, and a later
        // call could undo them.
        SVGA3dState_InitDxBindings(&state_);
        cid_ = Ops().DXDefineContext();
        target_ = Define(SVGA3D_B8G8R8A8_UNORM, 1);
        state_.renderTargetViewIds[0] =
            Ops().DXDefineRenderTargetView(target_, SVGA3D_B8G8R8A8_UNORM, 3, {0, 0, 1});
        state_.numViewports = 1;
        state_.viewports[0] = {0, 0, kSize, kSize, 0, 1};
        state_.sampleMask = ~0U;
        SetRasterizer([](MKSRenderRasterizerState*) {});
        state_.stages[0].shaderId = DefineShader(0, kPositionShader);
        // Differs from the background in all four channels, and red, green and blue differ from
        // each other, so channels that change places show.
        Paint(1, 0.5F, 0, 0.5F);
        const MKSRenderInputElement position = {0, 0, SVGA3D_R32G32B32A32_FLOAT, 0, 0, 0};
        state_.elementLayoutId = Ops().DXDefineElementLayout({&position, 1});
        state_.topology = SVGA3D_PRIMITIVE_TRIANGLESTRIP;
        // The corners of clip space in strip order, with w = 1: two triangles over all 256 pixels.
        SetVertices({{-1, 1, 0, 1}, {1, 1, 0, 1}, {-1, -1, 0, 1}, {1, -1, 0, 1}});
    }
    void SetUp() override {
        if (!gl_.Starts()) {
            GTEST_SKIP() << "there is no usable GL here";
        }
        Clear();
    }

    static const MKSRenderOpsTable& Ops() { return mksRenderOps.active; }
    static uint32_t Define(uint32_t format, uint32_t samples) {
        return MKSRenderOps_DefineSurface({.format = format,
                                           .extent = {kSize, kSize, 1},
                                           .usageClass = MKS_SURFACE_GUEST,
                                           .sampleCount = samples});
    }
    static uint32_t DefineBuffer(const void* data, size_t size, uint16_t flags) {
        const uint32_t sid =
            MKSRenderOps_DefineSurface({.format = SVGA3D_BUFFER,
                                        .extent = {static_cast<uint32_t>(size), 1, 1},
                                        .usageClass = MKS_SURFACE_GUEST,
                                        .flags = flags,
                                        .usageKind = MKS_USAGE_BUFFER});
        MKSRenderImageMap map;
        Ops().MapImage({sid, 0, 0}, MKS_MAP_WRITE, &map);
        memcpy(map.data, data, size);
        Ops().UnmapImage(&map);
        return sid;
    }
    static uint32_t DefineShader(uint32_t type, const SM4Tokens& tokens) {
        const uint32_t shader = Ops().DXDefineShader(
            type, {reinterpret_cast<const uint8_t*>(tokens.data()), tokens.size() * 4});
        EXPECT_NE(shader, MKS_RENDER_NO_ID);
        return shader;
    }
    // Each call starts from the values below and not from the current state, so the changes of two
    // calls don't add up: make them in one function.
    void SetRasterizer(const std::function<void(MKSRenderRasterizerState*)>& change) {
        MKSRenderRasterizerState rasterizer = {};
        rasterizer.fillMode = 3;
        rasterizer.cullMode = 1;
        rasterizer.depthClipEnable = 1;
        rasterizer.lineWidth = 1;
        change(&rasterizer);
        state_.rasterizerStateId = Ops().DXDefineRasterizerState(rasterizer);
    }
    // Puts the points into a new buffer, 16 bytes apart, and sets the count for later draws: 3
    // points make one triangle of the strip.
    void SetVertices(const std::vector<Point>& points) {
        state_.vertexBuffers[0] = {DefineBuffer(points.data(), points.size() * sizeof points[0],
                                                MKS_SURFACE_VERTEX_BUFFER),
                                   sizeof points[0], 0};
        count_ = static_cast<uint32_t>(points.size());
    }
    void Paint(float red, float green, float blue, float alpha) {
        state_.stages[1].shaderId = DefineShader(1, PaintShader(red, green, blue, alpha));
    }
    // Clears the view in slot 0, whatever it is, while Pixel and CountPainted read `target_`. A
    // test that binds another view has to allow for that.
    void Clear() {
        SVGA3dState_MarkAllChanged(&dirty_);
        Ops().DXClearRenderTargetView(cid_, state_, dirty_, state_.renderTargetViewIds[0],
                                      {0, 0, 1, 1});
    }
    void Draw() {
        // Tests write to `state_` directly and nothing records what they changed, so everything is
        // marked before each draw.
        SVGA3dState_MarkAllChanged(&dirty_);
        Ops().DXDraw(cid_, state_, dirty_, count_, 0);
    }
    // Reads the whole target back at each call. Both coordinates must be below kSize; Pixel(2, 1)
    // is word 18.
    uint32_t Pixel(uint32_t x, uint32_t y) const {
        std::vector<uint32_t> pixels(kSize * kSize);
        MKSRenderOps_ReadSurfaceToBuffer({target_, 0, 0}, pixels.data(), kSize * 4);
        return pixels[y * kSize + x];
    }
    // Any difference counts, even in alpha alone. A strip over the whole target gives 256, but
    // opaque blue gives 0.
    uint32_t CountPainted() const {
        std::vector<uint32_t> pixels(kSize * kSize);
        MKSRenderOps_ReadSurfaceToBuffer({target_, 0, 0}, pixels.data(), kSize * 4);
        return static_cast<uint32_t>(
            std::ranges::count_if(pixels, [](uint32_t pixel) { return pixel != kBackground; }));
    }

    // The colour of Clear as a B8G8R8A8 word: alpha 0xFF at the top, red and green 0, blue 0xFF at
    // the bottom. The two have to change together.
    static constexpr uint32_t kBackground = 0xFF0000FF;
    // Starts and installs the renderer before the constructor's body runs, which already defines
    // surfaces and shaders through Ops.
    GLTest gl_;
    uint32_t cid_ = 0;
    uint32_t target_ = 0;
    uint32_t count_ = 0;
    SVGADXContextState state_;
    SVGADXDirtySet dirty_ = {};
};
