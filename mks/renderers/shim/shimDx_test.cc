// DX contexts, and what all contexts share, on a renderer that records its calls.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "mks/lib/stateFFP/testing/sm4Stream.h"
#include "mks/renderers/mksRenderOps.h"
#include "mks/renderers/shim/shimOps.h"
#include "mks/renderers/shim/testing/recordingBackend.h"

using testing::Each;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

namespace {

constexpr uint32_t kNone = MKS_RENDER_NO_ID;

// Tests edit state_ the way a guest would, put the marks for what they edited into changes_, and
// then call Draw. The backend starts before a test body runs and stops after it, so calls,
// contexts and surfaces don't carry over from one test to the next.
class ShimDxTest : public testing::Test {
  protected:
    ShimDxTest() {
        recordingShim.Start();
        SVGA3dState_InitDxBindings(&state_);
    }
    ~ShimDxTest() override { recordingShim.Stop(); }

    // Three mip levels and a single slice or face unit matter to the tests: subresource numbers
    // count three to a face, and level 1 of this 16x16 surface is the one that fills are aimed at.
    static uint32_t DefineTexture(uint16_t flags = MKS_SURFACE_SHADER_RESOURCE |
                                                   MKS_SURFACE_RENDER_TARGET) {
        MKSRenderSurface surface = {.format = SVGA3D_B8G8R8A8_UNORM,
                                    .extent = {16, 16, 1},
                                    .usageClass = MKS_SURFACE_GUEST};
        surface.flags = flags;
        surface.mipLevels = 3;
        return MKSRenderOps_DefineSurface(surface);
    }

    // Draws after these groups have changed, and gives the groups that the renderer is told.
    uint32_t Draw(uint32_t cid, uint16_t groups) {
        // Overwrites the groups alone, so slot masks that a test has put into changes_ beforehand
        // reach the draw. The whole set is cleared afterwards, or the next draw would report old
        // slots as changed again.
        changes_.groups = groups;
        Shim3D_DXDraw(cid, state_, changes_, 3, 0);
        changes_ = {};
        return recordingShim.dirty.groups;
    }

    SVGADXContextState state_;
    SVGADXDirtySet changes_ = {};
};

// Merging takes the larger count, max(3, 5) = 5, the hull of the ranges, {4, 7} and {6, 9} giving
// {4, 9}, and the union of the slot bits, 0x6 | 0x1 = 0x7.
TEST(Shim3DDirtySet, MergesAndClears) {
    Shim3DDirtySet from;
    Shim3DDirtySet into;
    Shim3DDirtySet_Init(&from);
    Shim3DDirtySet_Init(&into);
    from.groups = SHIM3D_DIRTY_CONSTANTS | SHIM3D_DIRTY_SAMPLERS;
    from.renderTargetCount = 3;
    from.constantRanges[1][SVGA3D_CONST_INT] = {4, 7};
    from.slots[1].samplers = 0x6;
    into.renderTargetCount = 5;
    into.constantRanges[1][SVGA3D_CONST_INT] = {6, 9};
    into.slots[1].samplers = 0x1;
    Shim3DDirtySet_Merge(from, &into);
    EXPECT_EQ(into.renderTargetCount, 5);
    EXPECT_EQ(into.constantRanges[1][SVGA3D_CONST_INT], (Svga3dRange{4, 9}));
    EXPECT_EQ(into.slots[1].samplers, 0x7);
    Shim3DDirtySet_Clear(&into);
    // An empty range has its lowest above its highest. Merging {4, 7} into {15, 0} then gives
    // min(15, 4) = 4 and max(0, 7) = 7, with no special case for empty.
    EXPECT_EQ(into.constantRanges[1][SVGA3D_CONST_INT], (Svga3dRange{15, 0}));
    EXPECT_EQ(into.slots[1].samplers, 0);
}

TEST_F(ShimDxTest, MarksWhatHasChangedAndNoMore) {
    const uint32_t cid = Shim3D_DXDefineContext();
    EXPECT_EQ(Draw(cid, 0), SHIM3D_DIRTY_FIXED_STATE);  // the defaults of such contexts
    EXPECT_EQ(recordingShim.state.fixed.primitiveRestartEnable, 1);
    // The first draw has used up the marks of the defaults, so a draw without changes tells the
    // renderer nothing.
    EXPECT_EQ(Draw(cid, 0), 0u);

    state_.topology = SVGA3D_PRIMITIVE_TRIANGLELIST;
    EXPECT_EQ(Draw(cid, SVGADX_DIRTY_TOPOLOGY), SHIM3D_DIRTY_TOPOLOGY);

    const uint32_t texture = DefineTexture();
    state_.stages[VMGI_PROGRAM_PIXEL].shaderResourceViewIds[70] =
        Shim3D_DXDefineShaderResourceView(texture, SVGA3D_B8G8R8A8_UNORM, 3, {0, 0, 3, 1});
    // Marks for shader resources are 64 to a word: slot 70 is 64 + 6, hence bit 6 of word 1.
    changes_.slots[VMGI_PROGRAM_PIXEL].shaderResources[1] = 1 << 6;
    EXPECT_EQ(Draw(cid, SVGADX_DIRTY_SHADER_RESOURCES), SHIM3D_DIRTY_SHADER_RESOURCES);
    EXPECT_EQ(recordingShim.dirty.slots[VMGI_PROGRAM_PIXEL].shaderResources[1], 1u << 6);
    EXPECT_NE(recordingShim.state.stageBindings[VMGI_PROGRAM_PIXEL][70].view, nullptr);

    // The index that restarts a strip follows the size of indexes.
    state_.indexBuffer = {texture, 2, 0, SVGA3D_R16_UINT};
    EXPECT_EQ(Draw(cid, SVGADX_DIRTY_INPUT_BUFFERS),
              SHIM3D_DIRTY_INPUT_BUFFERS | SHIM3D_DIRTY_FIXED_STATE);
    EXPECT_EQ(recordingShim.state.fixed.primitiveRestartIndex, 0xFFFFu);
    // The buffer is marked again, but its indexes are still 16 bits wide. The restart index stays
    // 0xFFFF, so the fixed state must not be marked this time.
    EXPECT_EQ(Draw(cid, SVGADX_DIRTY_INPUT_BUFFERS), SHIM3D_DIRTY_INPUT_BUFFERS);
}

TEST_F(ShimDxTest, StateObjectsBecomeFixedState) {
    const uint32_t cid = Shim3D_DXDefineContext();
    Draw(cid, 0);
    MKSRenderRasterizerState rasterizer = {};
    rasterizer.fillMode = 2;
    rasterizer.frontCounterClockwise = 1;
    rasterizer.depthBias = -7;
    rasterizer.antialiasedLineEnable = 1;
    rasterizer.multisampleEnable = 2;  // all but lines
    state_.rasterizerStateId = Shim3D_DXDefineRasterizerState(rasterizer);
    MKSRenderDepthStencilState depth = {};
    depth.depthEnable = 1;
    depth.backEnable = 1;
    depth.frontStencilFunc = 5;  // isn't enabled
    depth.backStencilFunc = 6;
    state_.depthStencilStateId = Shim3D_DXDefineDepthStencilState(depth);
    state_.stencilRef = 9;
    state_.topology = SVGA3D_PRIMITIVE_TRIANGLELIST;
    Draw(cid,
         SVGADX_DIRTY_RASTERIZER_STATE | SVGADX_DIRTY_DEPTH_STENCIL_STATE | SVGADX_DIRTY_TOPOLOGY);
    // A reference into the recorder, not a copy: the check after the second draw below reads what
    // that draw has left there.
    const Shim3DFixedState& fixed = recordingShim.state.fixed;
    EXPECT_EQ(fixed.fillMode, 2);
    // A set frontCounterClockwise arrives as winding 2, the form that legacy contexts use as well.
    EXPECT_EQ(fixed.frontWinding, 2);
    EXPECT_EQ(fixed.depthBias, -7);
    EXPECT_EQ(fixed.antialiasedLineEnable, 1);
    EXPECT_EQ(fixed.depthEnable, 1);
    // The front face isn't enabled, so its 5 is replaced by 8, while the enabled back face keeps
    // its 6. One enabled face is enough to need this, as both share the stencil test.
    EXPECT_EQ(fixed.stencilFunc, 8);
    EXPECT_EQ(fixed.backStencilFunc, 6);
    EXPECT_EQ(fixed.stencilRef, 9u);
    EXPECT_EQ(fixed.multisampleEnable, 1);

    state_.topology = SVGA3D_PRIMITIVE_LINELIST;
    // The rasterizer state isn't marked here. Its multisample mode 2 means 1 for triangles and 0
    // for lines, so a new topology alone has to recompute the value, and the next check wants no
    // other fixed item marked.
    EXPECT_EQ(Draw(cid, SVGADX_DIRTY_TOPOLOGY), SHIM3D_DIRTY_TOPOLOGY | SHIM3D_DIRTY_FIXED_STATE);
    EXPECT_EQ(recordingShim.dirty.fixedState, uint64_t{1} << SHIM3D_MULTISAMPLE_ENABLE);
    EXPECT_EQ(fixed.multisampleEnable, 0);
}

TEST_F(ShimDxTest, UnboundBlendStateIsNoLongerInForce) {
    const uint32_t cid = Shim3D_DXDefineContext();
    Draw(cid, 0);
    state_.blendStateId = Shim3D_DXDefineBlendState({});
    Draw(cid, SVGADX_DIRTY_BLEND_STATE);
    EXPECT_NE(recordingShim.state.blendState, nullptr);
    state_.blendStateId = kNone;
    // Tests the one bit, then the pointer: the renderer has to hear of the change and also find
    // null, or it would go on blending with the old object.
    EXPECT_TRUE(Draw(cid, SVGADX_DIRTY_BLEND_STATE) & SHIM3D_DIRTY_BLEND_STATE);
    EXPECT_EQ(recordingShim.state.blendState, nullptr);
}

// The limit is the capacity of the table of depth-stencil views, 1024. Ids come from a bitmap that
// is searched from its lowest word.
TEST_F(ShimDxTest, ObjectsHaveTheLowestFreeIdsUpToTheirLimit) {
    const uint32_t texture = DefineTexture();
    const auto define = [&] {
        return Shim3D_DXDefineDepthStencilView(texture, SVGA3D_D16_UNORM, 3, 0, 0, 1, 0);
    };
    for (uint32_t i = 0; i < 1024; i++) {
        ASSERT_EQ(define(), i);
    }
    EXPECT_THAT(recordingShim.TakeCalls(), SizeIs(1024));
    // A full table is noticed before the renderer is asked, so no view is made that would have no
    // id.
    EXPECT_EQ(define(), kNone);
    EXPECT_THAT(recordingShim.TakeCalls(), IsEmpty());
    Shim3D_DXDestroyDepthStencilView(700);
    Shim3D_DXDestroyDepthStencilView(70);
    // The second destroy finds the bit of 70 clear and does nothing. If it lowered the count
    // again, the table would later take more than its limit.
    Shim3D_DXDestroyDepthStencilView(70);
    // 700 was freed first, but the search meets 70 first: it is in word 1 (64 + 6), and 700 in
    // word 10 (640 + 60).
    EXPECT_EQ(define(), 70u);
    EXPECT_EQ(define(), 700u);

    // A view that the renderer can't make must not use up an id: the next one that succeeds still
    // gets 0.
    recordingShim.failViews = true;
    EXPECT_EQ(Shim3D_DXDefineRenderTargetView(texture, 0, 3, {}), kNone);
    recordingShim.failViews = false;
    EXPECT_EQ(Shim3D_DXDefineRenderTargetView(texture, 0, 3, {}), 0u);
    EXPECT_EQ(Shim3D_DXDefineRenderTargetView(texture, 0, 5, {}), kNone);  // a cube
}

// Ids of contexts are the renderer's choice and index the table of contexts, which therefore has
// to grow to hold 500.
TEST_F(ShimDxTest, ContextsMayHaveHighIdsAndAreDestroyedWithTheRest) {
    recordingShim.nextContext = 500;
    const uint32_t cid = Shim3D_DXDefineContext();
    EXPECT_EQ(cid, 500u);
    Draw(cid, 0);
    const uint32_t legacy = Shim3D_CreateContext();
    Shim3D_DXDestroyContext(cid);
    // A DX context is created with 1 and a legacy one with 0. Destroying 500 leaves 501 alone, so
    // no call for it appears here.
    EXPECT_THAT(recordingShim.TakeCalls(), ElementsAre("CreateContext 1", "Draw 500: 3 0",
                                                       "CreateContext 0", "DestroyContext 500"));
    EXPECT_EQ(legacy, 501u);  // left to the stop
}

// Unlike views, a destroyed layout isn't replaced by null: the renderer gets one that the guest
// hasn't defined. The second draw marks nothing, so the destroy itself has to bring this about.
TEST_F(ShimDxTest, DestroyedElementLayoutIsUnbound) {
    const uint32_t cid = Shim3D_DXDefineContext();
    const MKSRenderInputElement element = {0, 12, SVGA3D_R32_FLOAT, 0, 0, 2};
    state_.elementLayoutId = Shim3D_DXDefineElementLayout({&element, 1});
    Draw(cid, SVGADX_DIRTY_ELEMENT_LAYOUT);
    EXPECT_EQ(recordingShim.state.elementLayout->elements[0].alignedByteOffset, 12u);
    Shim3D_DXDestroyElementLayout(state_.elementLayoutId);
    Draw(cid, 0);
    EXPECT_FALSE(recordingShim.state.elementLayout->isGuestDefined);
}

// Two rounds with the same bindings: first the objects are destroyed one by one, then the surface
// under the views. state_ keeps the old ids throughout, and the draws that follow mark nothing.
TEST_F(ShimDxTest, DestroyedObjectsAreUnbound) {
    const uint32_t cid = Shim3D_DXDefineContext();
    const uint32_t texture = DefineTexture();
    const uint32_t other = DefineTexture();
    SVGADXStage& pixel = state_.stages[VMGI_PROGRAM_PIXEL];
    const auto defineAndBind = [&] {
        state_.renderTargetViewIds[7] = Shim3D_DXDefineRenderTargetView(texture, 0, 3, {});
        state_.depthStencilViewId = Shim3D_DXDefineDepthStencilView(texture, 0, 3, 0, 0, 1, 0);
        state_.uaViewIds[1] = Shim3D_DXDefineUAView(texture, 0, 3, {}, 0);
        pixel.shaderResourceViewIds[70] = Shim3D_DXDefineShaderResourceView(texture, 0, 3, {});
        // A view of another surface, next to the one that goes. It has to stay bound, and its slot
        // must not be marked.
        pixel.shaderResourceViewIds[71] = Shim3D_DXDefineShaderResourceView(other, 0, 3, {});
        SVGA3dState_MarkAllChanged(&changes_);
        Draw(cid, changes_.groups);
    };
    state_.blendStateId = Shim3D_DXDefineBlendState({});
    state_.streamOutputId = Shim3D_DXDefineStreamOutput({}, 0);
    pixel.samplerIds[2] = Shim3D_DXDefineSamplerState({});
    const Shim3DDrawState& drawn = recordingShim.state;
    const auto& bindings = drawn.stageBindings[VMGI_PROGRAM_PIXEL];
    constexpr uint32_t kViewGroups =
        SHIM3D_DIRTY_RENDER_TARGETS | SHIM3D_DIRTY_UA_VIEWS | SHIM3D_DIRTY_SHADER_RESOURCES;
    const auto expectNoViews = [&] {
        EXPECT_EQ(drawn.renderTargetViews[7], nullptr);
        EXPECT_EQ(drawn.depthStencilView, nullptr);
        EXPECT_EQ(drawn.uaViews[1], nullptr);
        EXPECT_EQ(bindings[70].view, nullptr);
        EXPECT_NE(bindings[71].view, nullptr);
        // Bit 6 is slot 70. Slot 71 would be bit 7 of the same word, so this fails if a whole word
        // is marked.
        EXPECT_EQ(recordingShim.dirty.slots[VMGI_PROGRAM_PIXEL].shaderResources[1], 1u << 6);
    };
    const auto destroyViews = [&] {
        Shim3D_DXDestroyRenderTargetView(state_.renderTargetViewIds[7]);
        Shim3D_DXDestroyDepthStencilView(state_.depthStencilViewId);
        Shim3D_DXDestroyUAView(state_.uaViewIds[1]);
        Shim3D_DXDestroyShaderResourceView(pixel.shaderResourceViewIds[70]);
    };

    defineAndBind();
    EXPECT_NE(bindings[70].view, nullptr);
    destroyViews();
    Shim3D_DXDestroyBlendState(state_.blendStateId);
    Shim3D_DXDestroyStreamOutput(state_.streamOutputId);
    Shim3D_DXDestroySamplerState(pixel.samplerIds[2]);
    EXPECT_EQ(Draw(cid, 0), kViewGroups | SHIM3D_DIRTY_BLEND_STATE | SHIM3D_DIRTY_STREAM_OUTPUT |
                                SHIM3D_DIRTY_SAMPLERS);
    expectNoViews();
    EXPECT_EQ(drawn.blendState, nullptr);
    EXPECT_EQ(drawn.streamOutput, nullptr);
    EXPECT_EQ(bindings[2].sampler, nullptr);

    // A surface takes its views along. Their ids are free once they are destroyed as well.
    defineAndBind();
    MKSRenderOps_DestroySurface(texture);
    // The blend state, stream output and sampler have been gone since the first round, so this
    // time the views alone cause changes.
    EXPECT_EQ(Draw(cid, 0), kViewGroups);
    expectNoViews();
    recordingShim.TakeCalls();
    destroyViews();
    // The views ended with the surface. Destroying them now frees their ids and must not reach the
    // renderer, which would be handed views that no longer exist.
    EXPECT_THAT(recordingShim.TakeCalls(), IsEmpty());
    EXPECT_EQ(Shim3D_DXDefineRenderTargetView(other, 0, 3, {}), state_.renderTargetViewIds[7]);
}

TEST_F(ShimDxTest, ShadersAreTranslatedOrRefused) {
    const SM4Tokens good = SM4Stream(SM4_VS_4_0, {SM4Instr(SM4_OP_RET)});
    // The interface takes bytes, as the guest sends them, and a token is four bytes.
    const auto bytes = [](const SM4Tokens& tokens) {
        return std::span(reinterpret_cast<const uint8_t*>(tokens.data()), tokens.size() * 4);
    };
    const uint32_t shader = Shim3D_DXDefineShader(VMGI_PROGRAM_VERTEX, bytes(good));
    EXPECT_EQ(shader, 0u);
    // The tokens say that they are a vertex shader, so the same stream is refused as a pixel
    // shader.
    EXPECT_EQ(Shim3D_DXDefineShader(VMGI_PROGRAM_PIXEL, bytes(good)), kNone);
    // Five bytes are one token and a quarter of the next.
    EXPECT_EQ(Shim3D_DXDefineShader(VMGI_PROGRAM_VERTEX, bytes(good).first(5)), kNone);
    Shim3D_DXDestroyShader(kNone);
    Shim3D_DXDestroyShader(shader);
    // Neither the refused shaders nor the destroy of kNone got as far as the renderer.
    EXPECT_THAT(recordingShim.TakeCalls(), ElementsAre("DefineShader 0 0", "DestroyShader 0"));
}

TEST_F(ShimDxTest, CopiesGoFromSourceToDestination) {
    const uint32_t cid = Shim3D_DXDefineContext();
    const uint32_t a = DefineTexture();
    const uint32_t b = DefineTexture();
    recordingShim.TakeCalls();
    const MKSRenderCopyBox box = {1, 2, 0, 3, 4, 1, 5, 6, 0};
    // Subresource 2 is face 0, level 2. Subresource 4 is 1 * 3 + 1, face 1, level 1. The
    // destination comes first in the arguments, while the recorder writes the source first: 0/1/1,
    // then 1/0/2.
    Shim3D_DXPredCopyRegion(cid, state_, changes_, b, 2, a, 4, box);  // three mip levels a face
    Shim3D_DXPredCopy(cid, state_, changes_, b, a);
    EXPECT_THAT(
        recordingShim.TakeCalls(),
        ElementsAre("PredCopyRegion 0: 0/1/1 1/0/2 (1,2,0 3x4x1) from (5,6,0)", "PredCopy 0: 0 1"));
}

// With a render target flag a fill goes through a view that both fills share and that ends with
// the surface. Without the flag the pixels are written in memory, and the renderer isn't called.
TEST_F(ShimDxTest, FillsAreDrawnWhereTheSurfaceAllowsIt) {
    const uint32_t target = DefineTexture();
    Shim3D_LogicOpsColorFill({target, 0, 1}, SHIM3D_LOGIC_XOR, 0xFF, {1, 2, 3, 4});
    Shim3D_FillRect({target, 0, 1}, 0xFF, {1, 2, 3, 4});
    MKSRenderOps_DestroySurface(target);
    EXPECT_THAT(
        recordingShim.TakeCalls(),
        ElementsAre("#1 = target 0 format 141 dimension 2 mips 1+1 slices 0+1",
                    "ColorFill #1 255 5 (1,2 3x4)", "ColorFill #1 255 1 (1,2 3x4)", "Destroy #1"));
    const uint32_t plain = DefineTexture(MKS_SURFACE_SHADER_RESOURCE);
    Shim3D_FillRect({plain, 0, 0}, 0x11223344, {2, 0, 1, 1});
    MKSRenderImageMap map;
    mksRenderOps.active.MapImage({plain, 0, 0}, MKS_MAP_READ, &map);
    // The rectangle starts at x = 2 in row 0 and pixels are four bytes, so it is the third word of
    // the map.
    EXPECT_EQ(reinterpret_cast<const uint32_t*>(map.data)[2], 0x11223344u);
    mksRenderOps.active.UnmapImage(&map);
    EXPECT_THAT(recordingShim.TakeCalls(), IsEmpty());
}

// ---- Multisampled surfaces ----

class ShimMultisampleTest : public ShimDxTest {
  protected:
    static MKSRenderImageId DefineTarget(uint32_t format, uint16_t flags) {
        MKSRenderSurface surface = {
            .format = format, .extent = {4, 4, 1}, .usageClass = MKS_SURFACE_GUEST};
        surface.flags = flags;
        surface.sampleCount = 4;
        return {MKSRenderOps_DefineSurface(surface), 0, 0};
    }
    // Describes one 4x4 image for each sample over pixels_. A row is 4 * 4 = 16 bytes and an image
    // 64, the size of the arrays, so formats must have four bytes a pixel. The span is of images_,
    // and lasts as long as the test.
    std::span<MKSRenderImageMap> Samples(uint32_t format) {
        for (size_t i = 0; i < 4; i++) {
            images_[i].format = format;
            images_[i].extent = {4, 4, 1};
            images_[i].rowPitch = 4 * 4;
            images_[i].slicePitch = 4 * 4 * 4;
            images_[i].data = pixels_[i].data();
        }
        return images_;
    }
    // Counts calls that begin with the text. "#" therefore finds what was created, and doesn't
    // count "Destroy #1".
    static int Count(const std::vector<std::string>& calls, const char* text) {
        return std::count_if(calls.begin(), calls.end(),
                             [&](const std::string& call) { return call.find(text) == 0; });
    }

    std::array<MKSRenderImageMap, 4> images_ = {};
    std::array<std::array<uint8_t, 64>, 4> pixels_ = {};
};

TEST_F(ShimMultisampleTest, DrawsOnceForEachSample) {
    const MKSRenderImageId target = DefineTarget(SVGA3D_R8G8B8A8_UINT, MKS_SURFACE_RENDER_TARGET);
    Shim3D_WriteMultisample(Samples(SVGA3D_R8G8B8A8_UINT), target);
    const std::vector<std::string> calls = recordingShim.TakeCalls();
    EXPECT_EQ(Count(calls, "Draw 0: 4 0"), 4);
    EXPECT_EQ(Count(calls, "DefineShader"), 2);
    EXPECT_EQ(calls.back(), "DestroyContext 0");
    // All that was made is gone again.
    const int created = Count(calls, "#");
    EXPECT_EQ(Count(calls, "Destroy #"), created);
    EXPECT_EQ(mksRenderOps.surfacesOfClass[MKS_SURFACE_RENDERER], 1);  // the rectangle
}

TEST_F(ShimMultisampleTest, DrawsStencilBitByBit) {
    const MKSRenderImageId source = DefineTarget(SVGA3D_Z_D24S8, MKS_SURFACE_DEPTH_STENCIL);
    Shim3D_ReadMultisample(source, Samples(SVGA3D_Z_D24S8));
    const std::vector<std::string> calls = recordingShim.TakeCalls();
    // Depth takes one draw for each of 4 samples. Stencil takes 8 more for each sample, one a bit:
    // 4 + 32 = 36 draws of four vertices.
    EXPECT_EQ(Count(calls, "Draw 0: 4 0"), 4 + 4 * 8);
    EXPECT_EQ(Count(calls, "ClearDepthStencilView"), 4);
    EXPECT_EQ(Count(calls, "PredCopy 0:"), 1);  // into a surface that can be read plane by plane
    // Left by the last draw, which writes bit 7.
    EXPECT_EQ(recordingShim.state.fixed.stencilWriteMask, 0x80u);
    EXPECT_EQ(recordingShim.state.renderTargetViews[0], nullptr);
}

TEST_F(ShimMultisampleTest, LeavesTheImagesAloneWithoutItsConstants) {
    const MKSRenderImageId source = DefineTarget(
        SVGA3D_B8G8R8A8_UNORM, MKS_SURFACE_RENDER_TARGET | MKS_SURFACE_SHADER_RESOURCE);
    const auto samples = Samples(SVGA3D_B8G8R8A8_UNORM);
    Shim3D_ReadMultisample(source, samples);  // makes the rectangle
    for (auto& sample : pixels_) {
        sample.fill(0x5A);
    }
    recordingShim.TakeCalls();
    // The first read has made the rectangle already, so the map that fails now is that of the
    // constants. Nothing may be drawn without them, and the images must keep their 0x5A.
    recordingShim.failMaps = true;
    Shim3D_ReadMultisample(source, samples);
    recordingShim.failMaps = false;
    EXPECT_EQ(Count(recordingShim.TakeCalls(), "Draw"), 0);
    EXPECT_THAT(pixels_[3], Each(0x5A));
}

}  // namespace
