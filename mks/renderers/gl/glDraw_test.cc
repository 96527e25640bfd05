// What draws do beside shading: queries, streams, blending, samples, lines and indexes.
#include <gtest/gtest.h>

#include <cstring>
#include <functional>
#include <random>
#include <utility>

#include "mks/lib/shaders/shaderParseSM4.h"
#include "mks/renderers/gl/glDrawParts.h"
#include "mks/renderers/gl/host/vmgl.h"
#include "mks/renderers/gl/testing/glDrawFixture.h"

namespace {

// Makes draws through the renderer's operations and checks what they leave: pixels, counts of
// queries, bytes in buffers and calls of GL. A test changes the fixture's state_, then uses Draw()
// or calls an operation itself, and reads back the result. For draws called directly, state_ says
// what is bound and dirty_ what of it is new; an empty set claims that nothing is. Shaders are put
// together from SM4 tokens, so that a test has just the instructions it needs. Tests of long draws
// check that the parts add up to the whole.
constexpr uint32_t kSize = GLDrawFixture::kSize;

using Point = GLDrawFixture::Point;

// Adds nothing to the fixture. It gives the suite a name of its own, to which the list of hosts
// below is tied.
class GLDrawTest : public GLDrawFixture {};
// Each test runs once for each of these hosts. The host's name ends the name of the test, so it
// has to be unique and made of letters and digits, or gtest refuses it. What a host may lack is
// asked for in the test, which then skips itself.
INSTANTIATE_TEST_SUITE_P(
    , GLDrawTest,
    testing::Values(GLTestHost{}, kOldGL, GLTestHost{.name = "GLX", .egl = false},
                    GLTestHost{.name = "Compat", .egl = false, .compat = true}),
    [](const auto& info) { return info.param.name; });

TEST_P(GLDrawTest, ClearsPaintsAndBlends) {
    EXPECT_EQ(Pixel(3, 3), kBackground);
    Draw();
    EXPECT_EQ(Pixel(3, 3), 0x80FF8000u);
    // Blending mixes with what is there, so the first draw has to go before the second can be
    // measured against the background.
    Clear();
    MKSRenderBlendState blend = {};
    blend.targets[0] = {1, 5, 6, 1, 2, 1, 1, 0xF, 0, 0};  // by the source's alpha
    state_.blendStateId = Ops().DXDefineBlendState(blend);
    Draw();
    const uint32_t pixel = Pixel(3, 3);
    // The source's alpha is 0x80, about a half. Red falls from 255 to 128 and green from 128 to
    // 64, as the background has neither. The source has no blue: 128 is half of the background's.
    // Drivers may round differently, by one.
    EXPECT_NEAR(pixel >> 16 & 0xFF, 128, 1);
    EXPECT_NEAR(pixel >> 8 & 0xFF, 64, 1);
    EXPECT_NEAR(pixel & 0xFF, 128, 1);
}

// Every call of GL that isn't replaced ends the process.
TEST_P(GLDrawTest, UnchangedStateCostsNoCalls) {
    // Static, since the function that counts is put into a plain function pointer and can't
    // capture anything. It outlives the run for one host, so it is set to 0 again for the next.
    static uint32_t numDraws;
    numDraws = 0;
    // Sends the state while GL can still be called. The draws below then have nothing left to
    // send.
    Draw();
// The list of functions is included twice with two meanings of GL_FUNCTION. Here each pointer is
// swapped for DLSym_Null and the real one is kept in a local named after it; below they are put
// back from there.
#define GL_FUNCTION(name)   \
    const auto old_##name = \
        std::exchange(_vm##name, reinterpret_cast<decltype(_vm##name)>(&DLSym_Null));
#include "mks/renderers/gl/host/glFunctions.inc"
#undef GL_FUNCTION
    // Has to come after the swap, which would overwrite it. The real function is already kept in
    // its local, so the second pass over the list replaces this one, too.
    _vmglDrawArrays = [](GLenum, GLint, GLsizei) { numDraws++; };
    // The empty set says that nothing has changed since the draw before. A single look at state
    // that GL must be asked for would end the process here.
    Ops().DXDraw(cid_, state_, {}, count_, 0);
    Ops().DXDraw(cid_, state_, {}, count_, 0);
// The pointers outlive the test. They are put back before the check, so that even a failed one
// leaves a GL that works.
#define GL_FUNCTION(name) _vm##name = old_##name;
#include "mks/renderers/gl/host/glFunctions.inc"
#undef GL_FUNCTION
    EXPECT_EQ(numDraws, 2u);
}

TEST_P(GLDrawTest, DestroyedBuffersAreNotRead) {
    // Begins with the second vertex. The count is one less, so that the draw ends with the same
    // vertex as before.
    state_.vertexBuffers[0].offset = sizeof(Point);
    count_--;
    Draw();
    const uint32_t numPainted = CountPainted();
    // A draw that paints nothing would make the comparison at the end hold for no reason.
    EXPECT_NE(numPainted, 0u);
    MKSRenderOps_DestroySurface(state_.vertexBuffers[0].surfaceId);
    Ops().DXDraw(cid_, state_, {}, count_, 0);  // nothing has changed, says the guest
    // Nothing was cleared in between, so the first picture is still there. Whatever the second
    // draw painted outside it would raise the count.
    EXPECT_EQ(CountPainted(), numPainted);
}

// The shader declares more than the buffer has, so that GL can't read it in its place.
TEST_P(GLDrawTest, ConstantsAreTheNewest) {
    // Four constants of 16 bytes make 64, and the buffer has only the 16 of one colour.
    constexpr uint32_t kDeclared = 4;
    state_.stages[1].shaderId = DefineShader(
        1,
        SM4Stream(SM4_PS_4_0, {SM4Instr(SM4_OP_DCL_CONSTANT_BUFFER,
                                        {SM4Src(SM4_OPERAND_CONSTANT_BUFFER, 2), 0, kDeclared}),
                               SM4Instr(SM4_OP_DCL_OUTPUT, {SM4Dst(SM4_OPERAND_OUTPUT), 0}),
                               SM4Instr(SM4_OP_MOV, {SM4Dst(SM4_OPERAND_OUTPUT), 0,
                                                     SM4Src(SM4_OPERAND_CONSTANT_BUFFER, 2), 0, 0}),
                               SM4Instr(SM4_OP_RET)}));
    const Point red = {1, 0, 0, 1}, green = {0, 1, 0, 1};
    const uint32_t buffer = DefineBuffer(&red, sizeof red, MKS_SURFACE_CONSTANT_BUFFER);
    state_.stages[1].constantBuffers[0] = {buffer, 0, sizeof red};
    Draw();
    EXPECT_EQ(Pixel(3, 3), 0xFFFF0000u);
    // The new colour gets into the buffer by a map. Neither state_ nor the empty set of changes
    // tells the draw about it, so a copy kept from the first draw would leave the pixel red.
    MKSRenderImageMap map;
    Ops().MapImage({buffer, 0, 0}, MKS_MAP_WRITE, &map);
    memcpy(map.data, &green, sizeof green);
    Ops().UnmapImage(&map);
    Ops().DXDraw(cid_, state_, {}, count_, 0);  // the bindings are the same
    EXPECT_EQ(Pixel(3, 3), 0xFF00FF00u);
}

TEST_P(GLDrawTest, TopIsUpAndScissorsCut) {
    // From 1 down to 0.5 is the top quarter of clip space: rows 0 to 3 are painted and row 4
    // isn't. Upside down, the strip would be at the bottom and both checks would fail.
    SetVertices({{-1, 1, 0, 1}, {1, 1, 0, 1}, {-1, 0.5F, 0, 1}, {1, 0.5F, 0, 1}});
    Draw();
    EXPECT_NE(Pixel(8, 3), kBackground);
    EXPECT_EQ(Pixel(8, 4), kBackground);
    Clear();
    SetRasterizer([](MKSRenderRasterizerState* state) { state->scissorEnable = 1; });
    state_.numScissorRects = 1;
    // Left, top, right and bottom, the last two being outside. Columns 2 to 5 and rows 1 and 2
    // make 4 * 2 = 8 pixels, all within the quarter that the strip paints. Pixel (2, 1) is the
    // first of them.
    state_.scissorRects[0] = {2, 1, 6, 3};
    Draw();
    EXPECT_EQ(CountPainted(), 8u);
    EXPECT_NE(Pixel(2, 1), kBackground);
}

TEST_P(GLDrawTest, LinesPointsAndIndexes) {
    state_.topology = SVGA3D_PRIMITIVE_LINELIST;
    // The target has 16 pixels to a side, so one is 2 / 16 = 0.125 of clip space, and 0.0625 is
    // the middle of a row. On the border of two rows, the choice between them would be up to
    // rounding.
    SetVertices({{-1, 0.0625F, 0, 1}, {1, 0.0625F, 0, 1}});
    Draw();
    EXPECT_EQ(CountPainted(), kSize);
    Clear();
    SetRasterizer([](MKSRenderRasterizerState* state) { state->lineWidth = 4; });
    Draw();
    // Four rows of kSize pixels. One row more or less is allowed, since the edges of a wide line
    // may fall on either side of a pixel's centre.
    EXPECT_NEAR(CountPainted(), 4 * kSize, kSize);
    Clear();
    SetRasterizer([](MKSRenderRasterizerState* state) {
        state->lineStippleEnable = 1;
        state->lineStippleFactor = 0;  // less one
        // Eight of the 16 bits are set and each stands for one pixel, as the factor is stored less
        // one. A line of 16 pixels therefore keeps 8, or kSize / 2.
        state->lineStipplePattern = 0x00FF;
    });
    Draw();
    EXPECT_NEAR(CountPainted(), kSize / 2, 1);
    Clear();
    SetRasterizer([](MKSRenderRasterizerState*) {});
    state_.topology = SVGA3D_PRIMITIVE_POINTLIST;
    // Both are centres of pixels: (0.0625 + 1) * 8 = 8.5 and (-0.4375 + 1) * 8 = 4.5. Each point
    // fills just the one pixel around it.
    SetVertices({{0.0625F, 0.0625F, 0, 1}, {-0.4375F, 0.0625F, 0, 1}});
    Draw();
    EXPECT_EQ(CountPainted(), 2u);

    Clear();
    state_.topology = SVGA3D_PRIMITIVE_TRIANGLESTRIP;
    SetVertices({{9, 9, 9, 1}, {1, -1, 0, 1}, {-1, -1, 0, 1}, {1, 1, 0, 1}, {-1, 1, 0, 1}});
    // The binding's offset of two bytes skips the first index, and the base vertex of 1 is added
    // to the rest: 3, 2, 1, 0 become vertices 4, 3, 2, 1, the corners of the target. If either
    // were ignored, the strip would have other corners and leave part of the target empty.
    const uint16_t indexes[] = {0, 3, 2, 1, 0};
    state_.indexBuffer = {DefineBuffer(indexes, sizeof indexes, MKS_SURFACE_INDEX_BUFFER), 2, 2,
                          SVGA3D_R16_UINT};
    // The topology, the vertices and the index buffer are new. An operation called directly hears
    // of that only through dirty_.
    SVGA3dState_MarkAllChanged(&dirty_);
    Ops().DXDrawIndexed(cid_, state_, dirty_, 4, 0, 1);
    EXPECT_EQ(CountPainted(), kSize * kSize);
}

TEST_P(GLDrawTest, QueriesCountSamples) {
    alignas(8) std::array<uint8_t, MKS_RENDER_QUERY_RESULT_SIZE> result = {};
    const uint32_t query = Ops().DXCreateQuery(cid_, 0, 0, result.data());
    ASSERT_NE(query, MKS_RENDER_NO_ID);
    Ops().DXBeginQuery(query);
    Draw();
    Draw();
    Ops().DXEndQuery(query);
    // GL has the result some time after the query's end, so it is asked for until it is there.
    while (!Ops().DXGetQueryResult(query, result.data())) {
    }
    uint32_t samples;
    memcpy(&samples, result.data(), sizeof samples);
    // The second draw covers the same pixels and counts again: a query counts the samples that
    // pass, not the pixels that are different afterwards.
    EXPECT_EQ(samples, 2 * kSize * kSize);
    Ops().DXDestroyQuery(query);
}

TEST_P(GLDrawTest, StreamsKeepVertices) {
    // Room for eight vertices, twice what is captured. The zeros make sure that what is found
    // later was written by the draw.
    const std::vector<Point> zeros(8);
    const uint32_t buffer = DefineBuffer(zeros.data(), zeros.size() * sizeof zeros[0],
                                         MKS_SURFACE_STREAM_OUTPUT | MKS_SURFACE_VERTEX_BUFFER);
    const MKSRenderStreamOutputEntry entry = {0, 0, 0xF, 0};
    state_.streamOutputId = Ops().DXDefineStreamOutput({&entry, 1}, sizeof(Point));
    ASSERT_NE(state_.streamOutputId, MKS_RENDER_NO_ID);
    state_.streamOutTargetIds[0] = buffer;
    state_.topology = SVGA3D_PRIMITIVE_POINTLIST;
    Draw();
    // The buffer is taken from the outputs, and a draw made without it, before it is read and
    // becomes a source of vertices. It can't be written and read by the same draw.
    state_.streamOutTargetIds[0] = MKS_RENDER_NO_ID;
    state_.streamOutputId = MKS_RENDER_NO_ID;
    Draw();
    MKSRenderImageMap map;
    Ops().MapImage({buffer, 0, 0}, MKS_MAP_READ, &map);
    std::array<Point, 4> points;
    memcpy(points.data(), map.data, sizeof points);
    Ops().UnmapImage(&map);
    // The two differ from the zeros and from each other, so they show that vertices were captured
    // and that they kept their order.
    EXPECT_EQ(points[1], (Point{1, 1, 0, 1}));
    EXPECT_EQ(points[2], (Point{-1, -1, 0, 1}));

    Clear();
    state_.topology = SVGA3D_PRIMITIVE_TRIANGLESTRIP;
    state_.vertexBuffers[0].surfaceId = buffer;
    SVGA3dState_MarkAllChanged(&dirty_);
    // Takes no count: it follows from how far the buffer was filled. The four captured points, now
    // read as a strip, cover the whole target, which they couldn't if the count were lost.
    Ops().DXDrawAuto(cid_, state_, dirty_);
    EXPECT_EQ(CountPainted(), kSize * kSize);

    // Guests can write anything into a buffer's fill state.
    constexpr uint32_t kBytes = 8 * sizeof(Point);
    Ops().SetBufferStreamOutState(buffer, {5, {UINT32_MAX, UINT32_MAX}, 0});
    MKSRenderStreamOutState state;
    Ops().GetBufferStreamOutState(buffer, &state);
    // The buffer has 128 bytes. An offset of 5 is rounded down to 4, a multiple of four. The first
    // of the large values is cut to the 128 - 4 = 124 bytes behind the offset, the second to 128 /
    // 4 = 32.
    EXPECT_EQ(state.offset, 4u);
    EXPECT_EQ(state.reserved[0], kBytes - 4);
    EXPECT_EQ(state.reserved[1], kBytes / 4);
}

// What GL can't draw itself takes a stage of ours, behind which nothing of the guest's is captured.
TEST_P(GLDrawTest, LinesOfAnyKindAreKept) {
    const std::vector<Point> zeros(2);
    const MKSRenderStreamOutputEntry entry = {0, 0, 0xF, 0};
    state_.streamOutputId = Ops().DXDefineStreamOutput({&entry, 1}, sizeof(Point));
    state_.topology = SVGA3D_PRIMITIVE_LINELIST;
    SetVertices({{-1, 0.0625F, 0, 1}, {1, 0.0625F, 0, 1}});
    // A wide line, one with a stipple, and a wide one with smooth edges. Each lambda has a type of
    // its own, so std::function is what lets them share an array.
    const std::function<void(MKSRenderRasterizerState*)> kinds[] = {
        [](auto* state) { state->lineWidth = 4; },
        [](auto* state) {
            state->lineStippleEnable = 1;
            state->lineStipplePattern = 0x00FF;
        },
        [](auto* state) {
            state->lineWidth = 4;
            state->antialiasedLineEnable = 1;
        },
    };
    for (const auto& kind : kinds) {
        // A new buffer of zeros for each kind. In a shared one, the vertices of the kind before
        // could pass for this one's.
        const uint32_t buffer = state_.streamOutTargetIds[0] =
            DefineBuffer(zeros.data(), zeros.size() * sizeof zeros[0], MKS_SURFACE_STREAM_OUTPUT);
        SetRasterizer(kind);
        Clear();
        Draw();
        // The stippled line paints the fewest pixels, half a row. The difference of the pointers
        // is the number of the kind, to tell which one failed.
        EXPECT_GE(CountPainted(), kSize / 2) << &kind - kinds;
        MKSRenderImageMap map;
        Ops().MapImage({buffer, 0, 0}, MKS_MAP_READ, &map);
        std::array<Point, 2> points;
        memcpy(points.data(), map.data, sizeof points);
        Ops().UnmapImage(&map);
        // It has to be the guest's own end of the line, exactly. A corner of the widened line
        // would be above or below it.
        EXPECT_EQ(points[1], (Point{1, 0.0625F, 0, 1})) << &kind - kinds;
    }
}

TEST_P(GLDrawTest, SamplesAreResolved) {
    if (!gl_.Limits().multisample4x) {
        GTEST_SKIP() << "this GL has one sample";
    }
    const uint32_t samples = Define(SVGA3D_B8G8R8A8_UNORM, 4);
    state_.renderTargetViewIds[0] =
        Ops().DXDefineRenderTargetView(samples, SVGA3D_B8G8R8A8_UNORM, 3, {0, 0, 1});
    SetRasterizer([](MKSRenderRasterizerState* state) { state->multisampleEnable = 1; });
    Clear();
    Paint(1, 0, 0, 1);
    // The right edge is at (0.0625 + 1) * 8 = 8.5, the middle of pixel 8. Pixel 7 is covered and 9
    // isn't; of pixel 8, two of four samples are red, and their mean is 255 / 2, about 128.
    // Without multisampling it would be all or nothing.
    SetVertices({{-1, 1, 0, 1}, {0.0625F, 1, 0, 1}, {-1, -1, 0, 1}, {0.0625F, -1, 0, 1}});
    Draw();
    // Turns the four samples of each pixel into one. The checks below look at target_, not at the
    // surface that was drawn to.
    Ops().DXResolveCopy({target_, 0, 0}, {samples, 0, 0}, SVGA3D_B8G8R8A8_UNORM);
    EXPECT_EQ(Pixel(7, 3), 0xFFFF0000u);
    EXPECT_EQ(Pixel(9, 3), kBackground);
    EXPECT_NEAR(Pixel(8, 3) >> 16 & 0xFF, 128, 2);
}

// What is the same for all instances doesn't depend on the first one.
TEST_P(GLDrawTest, ConstantsDontBeginWithTheInstances) {
    const std::vector<Point> moves = {{0, 0, 0, 0}, {9, 0, 0, 0}, {9, 0, 0, 0}, {0, 1, 0, 0}};
    // The stride of 0 gives each instance the first move, which is zero. Were the first instance
    // added here, instance 3 would get the move up from this stream and again from the next, and
    // leave the target altogether.
    state_.vertexBuffers[1] = {
        DefineBuffer(moves.data(), moves.size() * sizeof moves[0], MKS_SURFACE_VERTEX_BUFFER), 0,
        0};
    // The same buffer with a stride, so that this move does depend on the instance: none for 0,
    // far to the right for 1, and up by half the target for 3.
    state_.vertexBuffers[2] = {state_.vertexBuffers[1].surfaceId, sizeof(Point), 0};
    state_.stages[0].shaderId = DefineShader(
        0, SM4Stream(SM4_VS_4_0,
                     {SM4Instr(SM4_OP_DCL_INPUT, {SM4Dst(SM4_OPERAND_INPUT), 0}),
                      SM4Instr(SM4_OP_DCL_INPUT, {SM4Dst(SM4_OPERAND_INPUT), 1}),
                      SM4Instr(SM4_OP_DCL_INPUT, {SM4Dst(SM4_OPERAND_INPUT), 2}),
                      SM4Instr(SM4_OP_DCL_OUTPUT_SIV,
                               {SM4Dst(SM4_OPERAND_OUTPUT), 0, SM4_SYSTEM_POSITION}),
                      SM4Instr(SM4_OP_DCL_TEMPS, {1}),
                      SM4Instr(SM4_OP_ADD, {SM4Dst(SM4_OPERAND_TEMP), 0, SM4Src(SM4_OPERAND_INPUT),
                                            0, SM4Src(SM4_OPERAND_INPUT), 1}),
                      SM4Instr(SM4_OP_ADD, {SM4Dst(SM4_OPERAND_OUTPUT), 0, SM4Src(SM4_OPERAND_TEMP),
                                            0, SM4Src(SM4_OPERAND_INPUT), 2}),
                      SM4Instr(SM4_OP_RET)}));
    const std::array<MKSRenderInputElement, 3> inputs = {
        {{0, 0, SVGA3D_R32G32B32A32_FLOAT, 0, 0, 0},
         {1, 0, SVGA3D_R32G32B32A32_FLOAT, 1, 1, 1},
         {2, 0, SVGA3D_R32G32B32A32_FLOAT, 1, 1, 2}}};
    state_.elementLayoutId = Ops().DXDefineElementLayout(inputs);
    // Expected are the whole target for instance 0, nothing for 1, which is moved out of sight,
    // and the half that is left for 3.
    for (const auto& [first, painted] :
         {std::pair(0U, kSize * kSize), {1, 0}, {3, kSize * kSize / 2}}) {
        Clear();
        SVGA3dState_MarkAllChanged(&dirty_);
        Ops().DXDrawInstanced(cid_, state_, dirty_, count_, 1, 0, first);
        EXPECT_EQ(CountPainted(), painted) << first;
    }
}

// GL draws only where all targets have pixels. One that isn't written doesn't count.
TEST_P(GLDrawTest, UnwrittenTargetsCutNothing) {
    const auto define = [](uint32_t format, uint32_t size, uint16_t flags) {
        return MKSRenderOps_DefineSurface({.format = format,
                                           .extent = {size, size, 1},
                                           .usageClass = MKS_SURFACE_GUEST,
                                           .flags = flags});
    };
    // The colour target has half the side of the depth buffer. The first pixel is in both, the
    // last one only in the depth buffer.
    const uint32_t small = define(SVGA3D_B8G8R8A8_UNORM, kSize / 2, MKS_SURFACE_RENDER_TARGET);
    const uint32_t depth = define(SVGA3D_D32_FLOAT, kSize, MKS_SURFACE_DEPTH_STENCIL);
    state_.renderTargetViewIds[0] =
        Ops().DXDefineRenderTargetView(small, SVGA3D_B8G8R8A8_UNORM, 3, {0, 0, 1});
    state_.depthStencilViewId =
        Ops().DXDefineDepthStencilView(depth, SVGA3D_D32_FLOAT, 3, 0, 0, 1, 0);
    MKSRenderDepthStencilState depthState = {};
    depthState.depthEnable = depthState.depthWriteMask = 1;
    depthState.depthFunc = 8;  // always
    state_.depthStencilStateId = Ops().DXDefineDepthStencilState(depthState);
    MKSRenderBlendState blend = {};
    blend.targets[0] = {0, 2, 1, 1, 2, 1, 1, 0xF, 0, 0};
    const uint32_t writing = Ops().DXDefineBlendState(blend);
    // The only difference between the two states. With a mask of 0 the small target is still bound
    // but isn't written.
    blend.targets[0].renderTargetWriteMask = 0;
    const uint32_t reading = Ops().DXDefineBlendState(blend);
    SetVertices({{-1, 1, 0.5F, 1}, {1, 1, 0.5F, 1}, {-1, -1, 0.5F, 1}, {1, -1, 0.5F, 1}});
    // Writing again after reading shows that the small target isn't left out for good: its size
    // has to count again as soon as the mask does.
    for (const auto& [state, last] : {std::pair(writing, 0.0F), {reading, 0.5F}, {writing, 0.0F}}) {
        SVGA3dState_MarkAllChanged(&dirty_);
        // Sets the depths back to 0, so that a 0.5 comes from this turn's draw. In the last pixel
        // it shows that the draw went beyond the small target.
        Ops().DXClearDepthStencilView(cid_, state_, dirty_, SHIM3D_CLEAR_DEPTH, 0,
                                      state_.depthStencilViewId, 0);
        state_.blendStateId = state;
        Draw();
        std::array<float, kSize * kSize> depths;
        MKSRenderOps_ReadSurfaceToBuffer({depth, 0, 0}, depths.data(), kSize * sizeof depths[0]);
        EXPECT_EQ(depths.front(), 0.5F);
        EXPECT_EQ(depths.back(), last);
    }
}

// ---- Draws in parts ----------------------------------------------------------------------------

constexpr uint32_t kVertexId = 2, kInstanceId = 3;  // inputs behind the position and the instance's

// The position is moved by what the instance has; a colour of the vertex's and the instance's
// number goes to the pixels. With a loop, which ends at once, long draws begin with small parts.
SM4Tokens NumberShader(bool hasLoop) {
    constexpr uint32_t kScale = std::bit_cast<uint32_t>(1.0F / 256);
    // The lowest bit of a mask is x. Mask 5 puts the vertex's number into x and z, mask 10 the
    // instance's into y and w. NumberPixels() later replaces z with the primitive's.
    const auto number = [](uint32_t input, uint32_t mask) {
        return SM4Instr(SM4_OP_UTOF, {SM4Dst(SM4_OPERAND_TEMP, mask), 0,
                                      SM4Component(SM4_OPERAND_INPUT, 0), input});
    };
    const auto declare = [](uint32_t input, uint32_t name) {
        return SM4Instr(SM4_OP_DCL_INPUT_SGV, {SM4Dst(SM4_OPERAND_INPUT, 1), input, name});
    };
    // The loop changes no register, so both variants compute the same and their pictures can be
    // compared pixel by pixel.
    return SM4Stream(
        SM4_VS_4_0,
        {SM4Instr(SM4_OP_DCL_INPUT, {SM4Dst(SM4_OPERAND_INPUT), 0}),
         SM4Instr(SM4_OP_DCL_INPUT, {SM4Dst(SM4_OPERAND_INPUT), 1}),
         declare(kVertexId, SM4_SYSTEM_VERTEX_ID), declare(kInstanceId, SM4_SYSTEM_INSTANCE_ID),
         SM4Instr(SM4_OP_DCL_OUTPUT_SIV, {SM4Dst(SM4_OPERAND_OUTPUT), 0, SM4_SYSTEM_POSITION}),
         SM4Instr(SM4_OP_DCL_OUTPUT, {SM4Dst(SM4_OPERAND_OUTPUT), 1}),
         SM4Instr(SM4_OP_DCL_TEMPS, {1}),
         hasLoop
             ? SM4Tokens{SM4_OP_LOOP | 1 << 24, SM4_OP_BREAK | 1 << 24, SM4_OP_ENDLOOP | 1 << 24}
             : SM4Tokens(),
         SM4Instr(SM4_OP_ADD, {SM4Dst(SM4_OPERAND_OUTPUT), 0, SM4Src(SM4_OPERAND_INPUT), 0,
                               SM4Src(SM4_OPERAND_INPUT), 1}),
         number(kVertexId, 5), number(kInstanceId, 10),
         SM4Instr(SM4_OP_MUL, {SM4Dst(SM4_OPERAND_OUTPUT), 1, SM4Src(SM4_OPERAND_TEMP), 0, 0x4002,
                               kScale, kScale, kScale, kScale}),
         SM4Instr(SM4_OP_RET)});
}

// The vertex's number is red, the instance's green, the primitive's blue.
SM4Tokens NumberPixels() {
    // Without interpolation, a primitive has the number of one of its vertices in all its pixels.
    // If a part took the vertices in another order, the colour would change even where the shape
    // stays the same.
    constexpr uint32_t kConstant = 1, kPrimitive = 2;
    constexpr uint32_t kScale = std::bit_cast<uint32_t>(1.0F / 256);
    // Vertex and instance come scaled, and only the primitive's number is scaled here. Numbers can
    // be greater than 255, so the fraction is kept: vertex 300 gives 300 / 256 = 1.17 and a red of
    // 0.17. Clamped, the higher ones would all look alike.
    return SM4Stream(
        SM4_PS_4_0,
        {SM4Instr(SM4_OP_DCL_INPUT_PS, {SM4Dst(SM4_OPERAND_INPUT), 1}, kConstant),
         SM4Instr(SM4_OP_DCL_INPUT_PS_SGV,
                  {SM4Dst(SM4_OPERAND_INPUT, 1), kPrimitive, SM4_SYSTEM_PRIMITIVE_ID}, kConstant),
         SM4Instr(SM4_OP_DCL_OUTPUT, {SM4Dst(SM4_OPERAND_OUTPUT), 0}),
         SM4Instr(SM4_OP_DCL_TEMPS, {1}),
         SM4Instr(SM4_OP_MOV, {SM4Dst(SM4_OPERAND_TEMP), 0, SM4Src(SM4_OPERAND_INPUT), 1}),
         SM4Instr(SM4_OP_UTOF,
                  {SM4Dst(SM4_OPERAND_TEMP, 4), 0, SM4Component(SM4_OPERAND_INPUT, 0), kPrimitive}),
         SM4Instr(SM4_OP_MUL, {SM4Dst(SM4_OPERAND_TEMP, 4), 0, SM4Src(SM4_OPERAND_TEMP), 0, 0x4002,
                               kScale, kScale, kScale, kScale}),
         SM4Instr(SM4_OP_FRC, {SM4Dst(SM4_OPERAND_OUTPUT), 0, SM4Src(SM4_OPERAND_TEMP), 0}),
         SM4Instr(SM4_OP_RET)});
}

TEST_P(GLDrawTest, PartsLookLikeTheWhole) {
    constexpr uint32_t kVertices = 700, kInstances = 11, kWide = 128;
    // The highest index of 16 bits ends a strip and begins a new one. No vertex has that number,
    // as there are only 700.
    constexpr uint16_t kCut = 0xFFFF;
    // A fixed seed, and remainders instead of the library's distributions, whose results differ
    // between implementations: a failure can be had again.
    std::mt19937 random(1);
    // From -most to just below +most, in steps of most / 500.
    const auto coordinate = [&](float most) {
        return static_cast<float>(random() % 1000) / 500 * most - most;
    };
    std::vector<Point> vertices, moves;
    Point at = {0, 0, 0, 1};
    for (uint32_t i = 0; i < kVertices; i++) {
        // Eight vertices in a row lie around one centre, which keeps most primitives of the draws
        // without indexes small. Large ones would cover each other and hide mistakes.
        if (i % 8 == 0) {
            at = {coordinate(0.6F), coordinate(0.6F), 0, 1};
        }
        vertices.push_back({at[0] + coordinate(0.2F), at[1] + coordinate(0.2F), 0, 1});
    }
    for (uint32_t i = 0; i < kInstances; i++) {
        moves.push_back({coordinate(0.3F), coordinate(0.3F), 0, 0});
    }
    std::vector<uint16_t> indexes;
    for (uint32_t i = 0; i < kVertices; i++) {
        // About one in 37 is a cut, some 19 in all, so that strips end at odd places and parts
        // have to cope with cuts inside them.
        indexes.push_back(random() % 37 == 0 ? kCut : static_cast<uint16_t>(random() % kVertices));
    }
    SetVertices(vertices);
    state_.vertexBuffers[1] = {
        DefineBuffer(moves.data(), moves.size() * sizeof moves[0], MKS_SURFACE_VERTEX_BUFFER),
        sizeof(Point), 0};
    state_.indexBuffer = {
        DefineBuffer(indexes.data(), indexes.size() * 2, MKS_SURFACE_INDEX_BUFFER), 2, 0,
        SVGA3D_R16_UINT};
    // The second input moves on after three instances. A part that begins with instance 4 must
    // still use move 1 for instances 4 and 5, and can't start counting the three anew.
    const std::array<MKSRenderInputElement, 2> inputs = {
        {{0, 0, SVGA3D_R32G32B32A32_FLOAT, 0, 0, 0}, {1, 0, SVGA3D_R32G32B32A32_FLOAT, 1, 3, 1}}};
    state_.elementLayoutId = Ops().DXDefineElementLayout(inputs);
    // Every other triangle of a strip is turned round. With culling, a part that begins with an
    // odd one and forgets this loses the wrong triangles.
    SetRasterizer([](MKSRenderRasterizerState* state) { state->cullMode = 3; });
    const uint32_t target = MKSRenderOps_DefineSurface({.format = SVGA3D_B8G8R8A8_UNORM,
                                                        .extent = {kWide, kWide, 1},
                                                        .usageClass = MKS_SURFACE_GUEST});
    state_.renderTargetViewIds[0] =
        Ops().DXDefineRenderTargetView(target, SVGA3D_B8G8R8A8_UNORM, 3, {0, 0, 1});
    state_.viewports[0] = {0, 0, kWide, kWide, 0, 1};
    state_.stages[1].shaderId = DefineShader(1, NumberPixels());
    // The first draws without small parts and gives the picture to compare with; the second is the
    // one that is cut.
    const uint32_t shaders[] = {DefineShader(0, NumberShader(false)),
                                DefineShader(0, NumberShader(true))};

    // They differ in where a part may begin. Lists can be cut between primitives, strips need the
    // last vertices of the part before once more, and a fan needs its first vertex in each part.
    constexpr SVGA3dPrimitiveType kTopologies[] = {
        SVGA3D_PRIMITIVE_POINTLIST,       SVGA3D_PRIMITIVE_LINELIST,
        SVGA3D_PRIMITIVE_LINESTRIP,       SVGA3D_PRIMITIVE_TRIANGLELIST,
        SVGA3D_PRIMITIVE_TRIANGLESTRIP,   SVGA3D_PRIMITIVE_TRIANGLEFAN,
        SVGA3D_PRIMITIVE_LINELIST_ADJ,    SVGA3D_PRIMITIVE_LINESTRIP_ADJ,
        SVGA3D_PRIMITIVE_TRIANGLELIST_ADJ};
    for (const uint32_t topology : kTopologies) {
        for (const bool isIndexed : {false, true}) {
            for (const uint32_t instances : {1U, kInstances}) {
                SCOPED_TRACE(testing::Message() << topology << isIndexed << instances);
                state_.topology = topology;
                std::array<std::vector<uint32_t>, 2> pictures;
                for (size_t i = 0; i < pictures.size(); i++) {
                    state_.stages[0].shaderId = shaders[i];
                    Clear();
                    SVGA3dState_MarkAllChanged(&dirty_);
                    if (isIndexed) {
                        // Begins with index 5 and ends with the last one, 5 + 695 = 700. With a
                        // start other than 0, it shows when a part adds the start twice or not at
                        // all.
                        Ops().DXDrawIndexedInstanced(cid_, state_, dirty_, kVertices - 5, instances,
                                                     5, 0, 0);
                    } else {
                        Ops().DXDrawInstanced(cid_, state_, dirty_, kVertices - 5, instances, 5, 0);
                    }
                    pictures[i].resize(kWide * kWide);
                    MKSRenderOps_ReadSurfaceToBuffer({target, 0, 0}, pictures[i].data(), kWide * 4);
                }
                EXPECT_EQ(pictures[0], pictures[1]);
                // Two empty pictures would be equal as well, so something must have been painted.
                EXPECT_GT(
                    std::ranges::count_if(pictures[0], [](uint32_t p) { return p != kBackground; }),
                    100);
            }
        }
    }
}

// The caller has its turn while the draw goes on.
TEST_P(GLDrawTest, LongDrawsAreGoneOnWith) {
    constexpr uint32_t kPoints = 5'000'000;
    alignas(8) std::array<uint8_t, MKS_RENDER_QUERY_RESULT_SIZE> result = {};
    const uint32_t query = Ops().DXCreateQuery(cid_, 0, 0, result.data());
    SetVertices({{0, 0, 0, 1}});
    // With a stride of 0 all five million points read the one vertex there is, and so does a draw
    // that starts with vertex 7. No large buffer is needed.
    state_.vertexBuffers[0].stride = 0;
    state_.topology = SVGA3D_PRIMITIVE_POINTLIST;
    SVGA3dState_MarkAllChanged(&dirty_);
    // The query stays open over all turns, so that it adds up what each of them draws.
    Ops().DXBeginQuery(query);
    MKSRenderDrawProgress progress;
    uint32_t turns = 0;
    // The same draw is called with the same arguments until it is done, and progress carries the
    // place where it goes on. The scope lasts for one call: outside it, a draw isn't given up half
    // way.
    do {
        const MKSRenderLongDraw scope(&progress);
        Ops().DXDraw(cid_, state_, dirty_, kPoints, 7);
        turns++;
    } while (progress.isUnfinished);
    Ops().DXEndQuery(query);
    while (!Ops().DXGetQueryResult(query, result.data())) {
    }
    uint32_t samples;
    memcpy(&samples, result.data(), sizeof samples);
    // Each point covers one sample. A vertex drawn by two turns would make it more, one lost
    // between them less.
    EXPECT_EQ(samples, kPoints);
    EXPECT_GT(turns, 1u);

    // In between the guest can take away what the draw needs.
    progress = {.isUnfinished = true, .vertex = 64};
    state_.topology = SVGA3D_PRIMITIVE_INVALID;
    {
        const MKSRenderLongDraw scope(&progress);
        SVGA3dState_MarkAllChanged(&dirty_);
        Ops().DXDraw(cid_, state_, dirty_, kPoints, 7);
    }
    // A draw that can't go on has to count as finished. Otherwise a caller with a loop like the
    // one above would call it forever.
    EXPECT_FALSE(progress.isUnfinished);
    Ops().DXDestroyQuery(query);
}

TEST_P(GLDrawTest, EndlessLoopsEnd) {
    if (!vmGL_ARB_buffer_storage.present) {
        GTEST_SKIP() << "this GL can't be told to end a loop";
    }
    // A tenth of a second instead of ten, to keep the test short. The variable is shared by later
    // tests, so it is put back at the end, and nothing returns before that.
    const auto longest = std::exchange(glLongestLoops, std::chrono::milliseconds(100));
    // The loop has no break, and what it computes goes to the output, so the draw can't do without
    // it.
    state_.stages[1].shaderId = DefineShader(
        1, SM4Stream(
               SM4_PS_4_0,
               {SM4Instr(SM4_OP_DCL_OUTPUT, {SM4Dst(SM4_OPERAND_OUTPUT), 0}),
                SM4Instr(SM4_OP_DCL_TEMPS, {1}), SM4Instr(SM4_OP_LOOP),
                SM4Instr(SM4_OP_FRC, {SM4Dst(SM4_OPERAND_TEMP), 0, SM4Src(SM4_OPERAND_TEMP), 0}),
                SM4Instr(SM4_OP_ENDLOOP),
                SM4Instr(SM4_OP_MOV, {SM4Dst(SM4_OPERAND_OUTPUT), 0, SM4Src(SM4_OPERAND_TEMP), 0}),
                SM4Instr(SM4_OP_RET)}));
    // Some four million pixels run into the loop. Ending it for one of them isn't enough: the rest
    // of the draw has to end, too.
    const uint32_t target = MKSRenderOps_DefineSurface({.format = SVGA3D_B8G8R8A8_UNORM,
                                                        .extent = {2048, 2048, 1},
                                                        .usageClass = MKS_SURFACE_GUEST});
    const uint32_t view =
        std::exchange(state_.renderTargetViewIds[0],
                      Ops().DXDefineRenderTargetView(target, SVGA3D_B8G8R8A8_UNORM, 3, {0, 0, 1}));
    state_.viewports[0] = {0, 0, 2048, 2048, 0, 1};
    Draw();  // would take minutes
    // What was stopped must not stay stopped. The next draw, with the fixture's target and
    // viewport again, has to paint as usual.
    state_.renderTargetViewIds[0] = view;
    state_.viewports[0] = {0, 0, kSize, kSize, 0, 1};
    Paint(1, 1, 1, 1);
    Draw();
    EXPECT_EQ(Pixel(3, 3), 0xFFFFFFFFu);
    glLongestLoops = longest;
}

// A triangle with a long shader takes a while on a large target, which is drawn in bands. Together
// they have each pixel that the guest's scissors leave, and none twice.
TEST_P(GLDrawTest, LongShadersDrawInBands) {
    constexpr uint32_t kWide = 4096, kInstructions = 4000;
    constexpr uint32_t kOne = std::bit_cast<uint32_t>(1.0F);
    // Both are static, because the lambda below goes into a plain function pointer. `draw` keeps
    // the real function for it to call.
    static uint32_t numDraws;
    static decltype(_vmglDrawArrays) draw;
    // Turns t into t * t + 1. Each takes the result of the one before, so that they form one chain
    // of 4000.
    const SM4Tokens one =
        SM4Instr(SM4_OP_MAD, {SM4Dst(SM4_OPERAND_TEMP), 0, SM4Src(SM4_OPERAND_TEMP), 0,
                              SM4Src(SM4_OPERAND_TEMP), 0, 0x4002, kOne, kOne, kOne, kOne});
    state_.stages[1].shaderId = DefineShader(
        1, SM4Stream(SM4_PS_4_0, {SM4Instr(SM4_OP_DCL_OUTPUT, {SM4Dst(SM4_OPERAND_OUTPUT), 0}),
                                  SM4Instr(SM4_OP_DCL_TEMPS, {1}), SM4Repeat(kInstructions, one),
                                  SM4Instr(SM4_OP_MOV, {SM4Dst(SM4_OPERAND_OUTPUT), 0,
                                                        SM4Src(SM4_OPERAND_TEMP), 0}),
                                  SM4Instr(SM4_OP_RET)}));
    // One byte for a pixel: 4096 * 4096 make 16 MiB, a quarter of what four channels would take.
    const uint32_t target = MKSRenderOps_DefineSurface(
        {.format = SVGA3D_R8_UNORM, .extent = {kWide, kWide, 1}, .usageClass = MKS_SURFACE_GUEST});
    state_.renderTargetViewIds[0] =
        Ops().DXDefineRenderTargetView(target, SVGA3D_R8_UNORM, 3, {0, 0, 1});
    state_.viewports[0] = {0, 0, kWide, kWide, 0, 1};
    SetRasterizer([](MKSRenderRasterizerState* state) { state->scissorEnable = 1; });
    state_.numScissorRects = 1;
    // 100 columns and 3000 rows. Being tall, it reaches over several bands, and it begins and ends
    // away from the target's edges, so that bands have to be cut by it and not replace it.
    state_.scissorRects[0] = {100, 1000, 200, 4000};

    alignas(8) std::array<uint8_t, MKS_RENDER_QUERY_RESULT_SIZE> result = {};
    const uint32_t query = Ops().DXCreateQuery(cid_, 0, 0, result.data());
    Ops().DXBeginQuery(query);
    numDraws = 0;
    // The lambda reads `draw`, which gets its value when the exchange returns. That is in time, as
    // nothing draws before the next statement.
    draw = std::exchange(_vmglDrawArrays, [](GLenum mode, GLint first, GLsizei count) {
        numDraws++;
        draw(mode, first, count);
    });
    Draw();
    _vmglDrawArrays = draw;
    Ops().DXEndQuery(query);
    while (!Ops().DXGetQueryResult(query, result.data())) {
    }
    uint32_t samples;
    memcpy(&samples, result.data(), sizeof samples);
    // Exact on purpose: a row that two bands share would add 100 samples, a row between them that
    // is missing would take 100 away.
    EXPECT_EQ(samples, 100u * 3000u);
    EXPECT_GT(numDraws, 2u);
    Ops().DXDestroyQuery(query);
}

TEST_P(GLDrawTest, PixelsKnowTheirViewport) {
    if (!vmGL_ARB_viewport_array.present) {
        GTEST_SKIP() << "this GL has one viewport";
    }
    SM4Tokens vertices;
    // Three times the same four instructions, one round for each corner. What a geometry shader
    // has written is undefined after an emit, so the indexes are set again for each vertex. Both
    // are in register 1: x is the target's, 0, and y the viewport's, 1.
    for (uint32_t i = 0; i < 3; i++) {
        for (const SM4Tokens& part :
             {SM4Instr(SM4_OP_MOV,
                       {SM4Dst(SM4_OPERAND_OUTPUT), 0, SM4Src(SM4_OPERAND_INPUT, 2), i, 0}),
              SM4Instr(SM4_OP_MOV, {SM4Dst(SM4_OPERAND_OUTPUT, 1), 1, SM4Immediate, 0}),
              SM4Instr(SM4_OP_MOV, {SM4Dst(SM4_OPERAND_OUTPUT, 2), 1, SM4Immediate, 1}),
              SM4Instr(SM4_OP_EMIT)}) {
            vertices.insert(vertices.end(), part.begin(), part.end());
        }
    }
    state_.stages[2].shaderId = DefineShader(
        2,
        SM4Stream(
            SM4_GS_4_0,
            {SM4Instr(SM4_OP_DCL_INPUT_SIV,
                      {SM4Dst(SM4_OPERAND_INPUT, 0xF, 2), 3, 0, SM4_SYSTEM_POSITION}),
             SM4Instr(SM4_OP_DCL_GS_INPUT_PRIMITIVE, {}, 3),
             SM4Instr(SM4_OP_DCL_GS_OUTPUT_PRIMITIVE_TOPOLOGY, {}, 5),
             SM4Instr(SM4_OP_DCL_OUTPUT_SIV, {SM4Dst(SM4_OPERAND_OUTPUT), 0, SM4_SYSTEM_POSITION}),
             SM4Instr(SM4_OP_DCL_OUTPUT_SIV,
                      {SM4Dst(SM4_OPERAND_OUTPUT, 1), 1, SM4_SYSTEM_TARGET_INDEX}),
             SM4Instr(SM4_OP_DCL_OUTPUT_SIV,
                      {SM4Dst(SM4_OPERAND_OUTPUT, 2), 1, SM4_SYSTEM_VIEWPORT_INDEX}),
             SM4Instr(SM4_OP_DCL_MAX_OUTPUT_VERTEX_COUNT, {3}), vertices, SM4Instr(SM4_OP_RET)}));
    // Reads the viewport's index from y of register 1, where the geometry shader put it, and
    // writes it to all channels: 1 becomes white, 0 would be transparent black.
    state_.stages[1].shaderId = DefineShader(
        1, SM4Stream(SM4_PS_4_0,
                     {SM4Instr(SM4_OP_DCL_INPUT_PS_SIV,
                               {SM4Dst(SM4_OPERAND_INPUT, 2), 1, SM4_SYSTEM_VIEWPORT_INDEX}, 1),
                      SM4Instr(SM4_OP_DCL_OUTPUT, {SM4Dst(SM4_OPERAND_OUTPUT), 0}),
                      SM4Instr(SM4_OP_UTOF, {SM4Dst(SM4_OPERAND_OUTPUT), 0,
                                             SM4Component(SM4_OPERAND_INPUT, 1), 1}),
                      SM4Instr(SM4_OP_RET)}));
    state_.numViewports = 2;
    // The right half of the target. The triangles go there alone, so the left half, which viewport
    // 0 would also cover, keeps its background.
    state_.viewports[1] = {kSize / 2, 0, kSize / 2, kSize, 0, 1};
    Draw();
    EXPECT_EQ(Pixel(2, 5), kBackground);
    EXPECT_EQ(Pixel(12, 5), 0xFFFFFFFFu);
}

// Compilers that know a place in a texture to be no number, or one that nothing has set, made reads
// of anywhere from it.
TEST_P(GLDrawTest, TexturesHaveNoPlaceForNoNumbers) {
    if (!vmGL_ARB_texture_gather.present) {
        GTEST_SKIP() << "this GL doesn't gather texels";
    }
    const uint32_t texture = MKSRenderOps_DefineSurface({.format = SVGA3D_R8G8B8A8_UNORM,
                                                         .extent = {kSize, kSize, 1},
                                                         .mipLevels = 3,
                                                         .usageClass = MKS_SURFACE_GUEST});
    state_.stages[1].shaderResourceViewIds[0] =
        Ops().DXDefineShaderResourceView(texture, SVGA3D_R8G8B8A8_UNORM, 3, {0, 0, 3, 1});
    // Not tried as a place itself. It chooses the variant that reads register 2, which is declared
    // but never written.
    constexpr uint32_t kUnset = 0;
    for (const uint32_t place : {0x7FC00000u, 0x7F800000u, 0xFF800000u, kUnset}) {
        // Each way of addressing turns a place outside the texture into a texel by a calculation
        // of its own, so each has to cope with these values.
        for (const uint32_t address : {1u, 2u, 3u, 4u}) {
            state_.stages[1].samplerIds[0] =
                Ops().DXDefineSamplerState({.filter = 0x15,
                                            .addressU = static_cast<uint8_t>(address),
                                            .addressV = static_cast<uint8_t>(address),
                                            .addressW = static_cast<uint8_t>(address),
                                            .maxLOD = 9});
            // Gives both kinds of read the same place: register 2 for kUnset, else a constant that
            // the compiler can see in all four components.
            const auto read = [&](SM4Opcode opcode, uint32_t temp, uint32_t sampler) {
                return place == kUnset
                           ? SM4Instr(opcode,
                                      {SM4Dst(SM4_OPERAND_TEMP), temp, SM4Src(SM4_OPERAND_TEMP), 2,
                                       SM4Src(SM4_OPERAND_RESOURCE), 0, sampler, 0})
                           : SM4Instr(opcode,
                                      {SM4Dst(SM4_OPERAND_TEMP), temp, 0x4002, place, place, place,
                                       place, SM4Src(SM4_OPERAND_RESOURCE), 0, sampler, 0});
            };
            // Gathering needs shader model 4.1. The two results are added, so that neither read is
            // unused and could be dropped.
            state_.stages[1].shaderId = DefineShader(
                1,
                SM4Stream(
                    SM4_PS_4_1,
                    {SM4Instr(SM4_OP_DCL_SAMPLER, {SM4Plain(SM4_OPERAND_SAMPLER), 0}),
                     SM4Instr(SM4_OP_DCL_RESOURCE, {SM4Plain(SM4_OPERAND_RESOURCE), 0, 0x5555}, 3),
                     SM4Instr(SM4_OP_DCL_OUTPUT, {SM4Dst(SM4_OPERAND_OUTPUT), 0}),
                     SM4Instr(SM4_OP_DCL_TEMPS, {3}),
                     read(SM4_OP_GATHER4, 0, SM4Component(SM4_OPERAND_SAMPLER, 0)),
                     read(SM4_OP_SAMPLE, 1, SM4Plain(SM4_OPERAND_SAMPLER)),
                     SM4Instr(SM4_OP_ADD, {SM4Dst(SM4_OPERAND_OUTPUT), 0, SM4Src(SM4_OPERAND_TEMP),
                                           0, SM4Src(SM4_OPERAND_TEMP), 1}),
                     SM4Instr(SM4_OP_RET)}));
            Draw();
            // The colour itself isn't checked. It is enough that the draw comes back and that each
            // pixel has something other than the background.
            EXPECT_EQ(CountPainted(), kSize * kSize);
        }
    }
}

// Each function calls the next one twice, and compilers put them in line.
TEST_P(GLDrawTest, CallsDontMultiply) {
    // Put in line, function n is there 2^n times. The last of 40 would be there 2^39 times, more
    // than 500 billion.
    constexpr uint32_t kFunctions = 40;
    const auto shader = [](uint32_t functions) {
        const auto call = [](uint32_t number) {
            return SM4Instr(SM4_OP_CALL, {SM4Plain(SM4_OPERAND_LABEL), number});
        };
        SM4Tokens calls;
        for (uint32_t i = 0; i < functions; i++) {
            const SM4Tokens label = SM4Instr(SM4_OP_LABEL, {SM4Plain(SM4_OPERAND_LABEL), i});
            calls.insert(calls.end(), label.begin(), label.end());
            // The last function calls nothing, which is where the chain ends.
            if (i + 1 < functions) {
                const SM4Tokens twice = SM4Repeat(2, call(i + 1));
                calls.insert(calls.end(), twice.begin(), twice.end());
            }
            calls.push_back(SM4_OP_RET | 1 << 24);
        }
        // The functions stand behind the return of the main part, so they run only when called.
        return SM4Stream(SM4_PS_4_0,
                         {SM4Instr(SM4_OP_DCL_OUTPUT, {SM4Dst(SM4_OPERAND_OUTPUT), 0}), call(0),
                          SM4Instr(SM4_OP_MOV, {SM4Dst(SM4_OPERAND_OUTPUT), 0, 0x4002, 0, 0, 0, 0}),
                          SM4Instr(SM4_OP_RET), calls});
    };
    state_.stages[1].shaderId = DefineShader(1, shader(kFunctions));
    Draw();
    // So many calls aren't drawn at all: the zeros that the shader would write don't arrive.
    EXPECT_EQ(Pixel(3, 3), kBackground);
    // Four functions come to 1 + 2 + 4 + 8 = 15 calls, which is fine. The shader's zeros arrive,
    // so it is the number of calls that decides, not that there are any, and the refusal before
    // has no effect on this one.
    state_.stages[1].shaderId = DefineShader(1, shader(4));
    Draw();
    EXPECT_EQ(Pixel(3, 3), 0u);
}

}  // namespace
