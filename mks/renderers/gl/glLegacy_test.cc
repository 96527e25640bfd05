// The fixed pipeline and the shaders of legacy contexts on GL.
#include <gtest/gtest.h>

#include <algorithm>

#include "lib/svga/svga3dNames.h"
#include "mks/lib/stateFFP/stateRefValues.h"
#include "mks/lib/stateFFP/testing/legacyCases.h"
#include "mks/renderers/gl/testing/glTest.h"
#include "mks/renderers/gl/testing/legacyRenderOps.h"

namespace {

// Each scene is read from a text file, drawn in full, and then compared with the PNG of the same
// name beside it. The trace puts the scene's name into any failure, since both go through the same
// lines.
TEST(GLLegacy, ScenesLookLikeTheirPictures) {
    GLTest gl({.egl = true});
    // A machine where GL doesn't start skips the test instead of failing it.
    if (!gl.Starts()) {
        GTEST_SKIP() << "there is no usable GL here";
    }
    for (const char* name : {"scene-fixed", "scene-shaders"}) {
        SCOPED_TRACE(name);
        const std::string path =
            std::string(QEV_SOURCE_DIR) + "/mks/renderers/gl/glLegacy_test.cases/" + name;
        // Only the first case of a file is drawn. A file that yields none makes at() throw, so an
        // empty scene can't pass unnoticed.
        const std::vector<ShaderCase> scenes = ShaderCases_Read(path + ".txt");
        LegacyRenderOps device;
        LegacyDrawer drawer(scenes.at(0), &device);
        drawer.DrawAll();
        drawer.CheckPicture(path + ".png");
    }
}

// With both forms of samples.
TEST(GLLegacy, CasesGiveTheirPixels) {
    // Both case lists are joined and run twice, once for each value of the setting. Here the
    // expected pixels come with the cases, so no pictures are read.
    GLTest gl({.egl = true});
    if (!gl.Starts()) {
        GTEST_SKIP() << "there is no usable GL here";
    }
    std::vector<ShaderCase> cases = LegacyCases_Read("fixed");
    std::ranges::move(LegacyCases_Read("legacy"), std::back_inserter(cases));
    // Cases with stage constants are dropped before the loops, so neither pass draws them.
    std::erase_if(cases, LegacyDrawer_HasStageConstants);
    for (const bool emulatesLegacyTex : {false, true}) {
        mks.config.shimEmulateLegacyTex = emulatesLegacyTex;
        for (const ShaderCase& test : cases) {
            SCOPED_TRACE(test.name);
            // Each case gets its own device and drawer, which end with the iteration, before gl
            // does.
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
    // The viewport covers 4 by 4 of the 16 by 16 pixels. A clear that kept to it would leave 240
    // of the 256 pixels without the color, and the comparison below would fail.
    state.viewport = {2, 2, 4, 4};
    state.depthRange = {0, 1};
    SVGALegacyDirtySet changes;
    // The context is new and has seen no state yet, so all of it counts as changed.
    SVGA3dState_MarkAllChanged(&changes);
    const uint32_t cid = mksRenderOps.active.CreateContext();
    // The empty list at the end is what makes this a clear without rectangles.
    mksRenderOps.active.ClearLegacy(cid, state, changes, 1, 0xFF102030, 0, 1, {});
    EXPECT_EQ(device.ReadTarget(target), std::vector<uint32_t>(kSize * kSize, 0xFF102030));
    mksRenderOps.active.DestroyContext(cid);
}

// Old guests sample a pixel at its corner. There a picture that is drawn as large as it is has the
// edges of its texels, and a target the edge of what covers it.
TEST(GLLegacy, PicturesStayInTheirPlace) {
    constexpr uint32_t kWide = 640, kHigh = 480;
    for (const GLTestHost& host : {GLTestHost{}, kOldGL}) {
        GLTest gl(host);
        // The skip returns from the whole test, so if the second host doesn't start, the test is
        // reported as skipped although the first host's rows have run.
        if (!gl.Starts()) {
            GTEST_SKIP() << "there is no usable GL here";
        }
        LegacyRenderOps device;
        VMGITestTexture texture;
        VMGITestLevel& level = texture.levels.emplace_back();
        level.width = kWide;
        level.height = kHigh;
        std::vector<uint32_t> wanted;
        // Red grows by 7 a column and green by 5 a row, modulo 256, so neighboring texels always
        // differ and a shift by one shows. At i = 680, column 40 of row 1, red is 280 % 256 = 24
        // and green 5, which gives 0xFF180500.
        for (uint32_t i = 0; i < kWide * kHigh; i++) {
            const uint32_t color =
                0xFF000000 | (i % kWide * 7 % 256) << 16 | (i / kWide * 5 % 256) << 8;
            wanted.push_back(color);
            level.texels.push_back(VMGI_Words(StateFFP_UnpackColor(color)));
        }
        const uint32_t target =
            device.DefineTarget(SVGA3D_A8R8G8B8, kWide, kHigh, SVGA3D_SURFACE_BIND_RENDER_TARGET);
        SVGALegacyContextState state;
        SVGA3dState_InitLegacy(&state);
        state.renderTargets[SVGA3D_RT_COLOR0] = {target, 0, 0};
        state.viewport = {0, 0, kWide, kHigh};
        state.depthRange = {0, 1};
        state.renderStates[SVGA3D_RS_LIGHTING_ENABLE] = state.renderStates[SVGA3D_RS_Z_ENABLE] = 0;
        state.renderStates[SVGA3D_RS_CULL_MODE] = SVGA3D_FACE_NONE;
        // This is a reference into state, so the filters set in the loop below reach the draw.
        Svga3dTextureStage& stage = state.textureStages[0];
        stage[SVGA3D_TS_BOUND_TEXTURE] = device.DefineTexture(texture);
        // Color and alpha both take the texture's value as it is, so the pixels can be compared
        // exactly with the texels.
        stage[SVGA3D_TS_COLOR_OP] = stage[SVGA3D_TS_ALPHA_OP] = SVGA3D_TC_SELECTARG1;
        stage[SVGA3D_TS_COLOR_ARG_1] = stage[SVGA3D_TS_ALPHA_ARG_1] = SVGA3D_TA_TEXTURE;
        // Half a pixel to the left and up there are no edges.
        constexpr struct {
            float move;
            uint32_t filter;
        } kRows[] = {{0, SVGA3D_TEX_FILTER_NEAREST},
                     {0.5F, SVGA3D_TEX_FILTER_NEAREST},
                     {0.5F, SVGA3D_TEX_FILTER_LINEAR}};
        for (const auto& [move, filter] : kRows) {
            // Clip space is 2 wide, so a pixel is 2 / 640 across and a move of 0.5 shifts x by -1
            // / 640; y grows upward, hence its other sign. Sampled at its corner, pixel i then
            // falls at i + 0.5 in texels, the middle of texel i, where even the linear filter
            // gives one texel unmixed. Unmoved, it falls on the edge between two texels, so that
            // row uses only the nearest filter.
            const float x = -2 * move / kWide, y = 2 * move / kHigh;
            const std::array<float, 24> vertices = {
                x - 1, y + 1, 0, 1, 0, 0, x + 1, y + 1, 0, 1, 1, 0,
                x - 1, y - 1, 0, 1, 0, 1, x + 1, y - 1, 0, 1, 1, 1};
            constexpr uint32_t kStride = 6 * sizeof(float);
            const uint32_t buffer = device.DefineBuffer(std::as_bytes(std::span(vertices)),
                                                        SVGA3D_SURFACE_BIND_VERTEX_BUFFER);
            // A vertex is six floats: four of position, then two texture coordinates, which start
            // at byte 16 of 24.
            const std::array<MKSRenderVertexDecl, 2> decls = {
                {{.type = 3, .usage = 0, .surfaceId = buffer, .stride = kStride},
                 {.type = 1,
                  .usage = 5,
                  .surfaceId = buffer,
                  .offset = 4 * sizeof(float),
                  .stride = kStride}}};
            stage[SVGA3D_TS_MIN_FILTER] = stage[SVGA3D_TS_MAG_FILTER] = filter;
            // The wanted colors have 0 in their lowest byte and this one has 255, so a pixel the
            // strip fails to cover counts as wrong.
            device.Clear(state, 1, 0xFF0000FF, 1);
            device.Draw(state, decls, {},
                        {.primitiveType = SVGA3D_PRIMITIVE_TRIANGLESTRIP,
                         .primitiveCount = 2,
                         .indexSurfaceId = MKS_RENDER_NO_ID});
            const std::vector<uint32_t> pixels = device.ReadTarget(target);
            // Counting keeps a failure to one number instead of printing 307200 pixels.
            uint32_t count = 0;
            for (size_t i = 0; i < pixels.size(); i++) {
                count += pixels[i] != wanted[i];
            }
            EXPECT_EQ(count, 0u) << host.name << " " << move << " " << filter;
        }
    }
}

}  // namespace
