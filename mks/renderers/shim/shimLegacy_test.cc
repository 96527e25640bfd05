// Legacy contexts on a renderer that records its calls. Programs are made up here: their keys are
// the guest's shaders, and nothing else.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "mks/main/mks.h"
#include "mks/renderers/mksRenderOps.h"
#include "mks/renderers/shim/shimOps.h"
#include "mks/renderers/shim/stateFFPBuild.h"
#include "mks/renderers/shim/stateFFPKeyUpdate.h"
#include "mks/renderers/shim/testing/recordingBackend.h"

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

namespace {
// Runs legacy draws, fills and clears through the shim and compares the calls and state that reach
// a recording renderer. The StateFFP functions defined here make program keys from guest shader
// ids alone, so a test picks a program simply by setting a shader. The fixture holds the guest's
// state next to a set of changes; its setters write both, and Draw passes them to the shim, clears
// the changes and returns only that draw's calls. State altered without its change bit tests
// nothing unless everything is already marked, as it is after Start.
int numBuilt;
constexpr uint32_t kBrokenShader = 666;

// Counts failed builds too, because the test of broken shaders needs to see whether one is tried
// again. The count runs on across tests, so only differences mean something.
bool Build(uint32_t shaderId, VMGIProgramResult* result) {
    numBuilt++;
    if (shaderId == kBrokenShader) {
        return false;
    }
    result->tokens = {0};
    return true;
}
}  // namespace

// Reports a key change only when the shader group is marked. A test that wants another program
// therefore has to go through SetShader, even if state_ already holds the right id.
bool StateFFP_UpdateKeys(const SVGALegacyContextState& state, std::span<const MKSRenderVertexDecl>,
                         bool, const SVGALegacyDirtySet& changes, const StateFFPTextureQueries&,
                         uint32_t, const Shim3DCaps&, StateFFPKeyBlock* keys) {
    if (!(changes.groups & SVGA_LEGACY_DIRTY_SHADERS)) {
        return false;
    }
    keys->vertex.shaderId = state.shaders[SVGA_LEGACY_VERTEX].id;
    keys->pixel.shaderId = state.shaders[SVGA_LEGACY_PIXEL].id;
    return true;
}
void StateFFP_SetPrimClass(StateFFPKeyBlock* keys, StateFFPPrimClass primClass) {
    keys->geometry.primClass = primClass;
}
// Maps input register 2 to the position whatever the key says. The tests look for that register in
// the element layout, which shows that the layout follows the program's input map and not the
// order of the vertex declarations.
bool StateFFP_BuildVertexProgram(const StateFFPKeyBlock& keys, std::span<const uint32_t>,
                                 const Shim3DCaps&, VMGIProgramResult* result, VMGIInputMap* inputs,
                                 std::vector<VMGIOutputSemantic>*) {
    (*inputs)[2] = {VMGI_SEMANTIC_POSITION, 0, true};
    return Build(keys.vertex.shaderId, result);
}
// Fails every time, so no test here gets a geometry program.
bool StateFFP_BuildGeometryProgram(const StateFFPKeyBlock&, std::span<const VMGIOutputSemantic>,
                                   VMGIProgramResult*) {
    return false;
}
bool StateFFP_BuildPixelProgram(const StateFFPKeyBlock& keys, std::span<const uint32_t>,
                                const Shim3DCaps&, VMGIProgramResult* result) {
    return Build(keys.pixel.shaderId, result);
}

namespace {

class ShimLegacyTest : public testing::Test {
  protected:
    // The configuration is global and is reset before Start, which creates the context.
    // FullCacheDestroysItsOldestProgram depends on the size of 16.
    ShimLegacyTest() {
        mks.config = {};
        mks.config.stateFFPCacheSize = 16;
        Start();
    }
    // Each test expects object, shader and surface numbers to begin afresh, so the recorder is
    // stopped after every one.
    ~ShimLegacyTest() override { recordingShim.Stop(); }

    // Can be called again with other caps, after recordingShim.Stop(). The order of definition
    // matters: the expected strings know the color target as surface 0 and the depth target as
    // surface 1. Marking everything changed makes the first draw send the whole state to a context
    // that has seen none of it.
    void Start(const Shim3DCaps& caps = kOpenGLCaps) {
        recordingShim.Start(caps);
        SVGA3dState_InitLegacy(&state_);
        SVGA3dState_MarkAllChanged(&changes_);
        color_ = {Define(SVGA3D_X8R8G8B8, 32), 0, 0};
        depth_ = {Define(SVGA3D_Z_D16, 32), 0, 0};
        state_.renderTargets[SVGA3D_RT_COLOR0] = color_;
        state_.renderTargets[SVGA3D_RT_DEPTH] = depth_;
        cid_ = Shim3D_CreateContext();
    }

    // Cubes get an array size of 6, one slice for each face, which is why their views are expected
    // with slices 0+6.
    static uint32_t Define(uint32_t format, uint32_t size,
                           MKSSurfaceUsageKind kind = MKS_USAGE_2D) {
        MKSRenderSurface surface = {
            .format = format, .extent = {size, size, 1}, .usageClass = MKS_SURFACE_GUEST};
        surface.usageKind = kind;
        surface.arraySize = kind == MKS_USAGE_CUBE ? 6 : 1;
        return MKSRenderOps_DefineSurface(surface);
    }

    void Set(SVGA3dRenderState state, uint32_t value) {
        state_.renderStates[state] = value;
        changes_.groups |= SVGA_LEGACY_DIRTY_RENDER_STATES;
        // One bit per state in 64-bit words: state 70 would be bit 6 of word 1. The one must be 64
        // bits wide, or shifts of 32 and more would be undefined.
        changes_.renderStates[state / 64] |= uint64_t{1} << state % 64;
    }
    // Floats are stored as their bits, as the guest does. Integer values need the u suffix at the
    // call, since a plain int converts equally well to either overload and would not compile.
    void Set(SVGA3dRenderState state, float value) { Set(state, std::bit_cast<uint32_t>(value)); }
    void Set(uint32_t stage, SVGA3dTextureState state, uint32_t value) {
        state_.textureStages[stage][state] = value;
        changes_.groups |= SVGA_LEGACY_DIRTY_TEXTURE_STAGES;
        changes_.textureStages |= 1u << stage;
        changes_.textureStates[stage] |= uint64_t{1} << state;
    }
    void SetTarget(SVGA3dRenderTargetType target, uint32_t sid) {
        state_.renderTargets[target] = {sid, 0, 0};
        changes_.groups |= SVGA_LEGACY_DIRTY_RENDER_TARGETS;
    }
    void SetShader(SVGALegacyStage stage, uint32_t id) {
        state_.shaders[stage].id = id;
        changes_.groups |= SVGA_LEGACY_DIRTY_SHADERS;
    }

    // Two triangles without indexes, starting at vertex 5, which is recorded as "Draw 0: 6 5".
    // Nonzero flags mark the vertices as already transformed.
    std::vector<std::string> Draw(uint8_t flags = 0,
                                  uint32_t primitive = SVGA3D_PRIMITIVE_TRIANGLELIST) {
        return Draw({{primitive, 2, MKS_RENDER_NO_ID, 0, 0, 0, 5}}, {}, flags);
    }
    std::vector<std::string> Draw(std::vector<MKSRenderPrimitiveRange> ranges,
                                  std::vector<uint32_t> divisors = {}, uint8_t flags = 0) {
        // The usage changes to 9 together with the flags, so that the declaration agrees with them
        // on transformed positions.
        const MKSRenderVertexDecl decl = {2, 0, flags ? 9u : 0u, 0, 77, 8, 12, 0, 0};
        // Drops calls left over from setup or from other entry points, so that the result holds
        // this draw alone.
        recordingShim.TakeCalls();
        Shim3D_DrawPrimitives(cid_, state_, changes_, {&decl, 1}, flags, divisors, ranges);
        // The next draw reports only what is set after this one, which lets tests check that
        // unchanged state costs nothing.
        changes_ = {};
        return recordingShim.TakeCalls();
    }

    SVGALegacyContextState state_;
    SVGALegacyDirtySet changes_;
    Svga3dImageId color_, depth_;
    uint32_t cid_;
    // Refers to the recorder's live state, so it shows the latest draw without being fetched
    // again.
    const Shim3DDrawState& drawn_ = recordingShim.state;
};

TEST_F(ShimLegacyTest, MakesObjectsOnceAndDraws) {
    EXPECT_THAT(Draw(), ElementsAre(StartsWith("#1 = blend 0 1 [0:2,1,1:2,1,1:15 "),
                                    "#2 = target 0 format 1 dimension 2 mips 0+1 slices 0+1",
                                    "#3 = depth 1 format 8 dimension 2 mips 0+1 slices 0+1",
                                    "DefineShader 0 0", "DefineShader 1 1", "Draw 0: 6 5"));
    EXPECT_EQ(drawn_.elementLayout->elements[0].inputRegister, 2u);
    EXPECT_EQ(drawn_.elementLayout->elements[0].format, SVGA3D_R32G32B32_FLOAT);
    EXPECT_EQ(drawn_.vertexBuffers[0].surfaceId, 77u);
    EXPECT_EQ(drawn_.vertexBuffers[0].offset, 8u);
    EXPECT_THAT(Draw(), ElementsAre("Draw 0: 6 5"));
    EXPECT_EQ(recordingShim.dirty.fixedState, 0u);
}

// Counts follow from the primitive type: 4 lines take 8 vertices as a list but 5 as a strip, and a
// fan of 4 triangles takes 6. One-byte indexes draw nothing. In a divisor, bit 30 goes with an
// instance count in the low bits, so 1u << 30 | 7 draws 7 instances.
TEST_F(ShimLegacyTest, CountsVerticesAndInstances) {
    Draw();
    const uint32_t none = MKS_RENDER_NO_ID;
    const struct {
        MKSRenderPrimitiveRange range;
        std::vector<uint32_t> divisors;
        std::vector<std::string> calls;
    } cases[] = {
        {{SVGA3D_PRIMITIVE_POINTLIST, 4, none, 0, 0, 0, 0}, {}, {"Draw 0: 4 0"}},
        {{SVGA3D_PRIMITIVE_LINELIST, 4, none, 0, 0, 0, 0}, {}, {"Draw 0: 8 0"}},
        {{SVGA3D_PRIMITIVE_LINESTRIP, 4, none, 0, 0, 0, 0}, {}, {"Draw 0: 5 0"}},
        {{SVGA3D_PRIMITIVE_TRIANGLEFAN, 4, 9, 6, 2, 2, -1}, {}, {"DrawIndexed 0: 6 0 -1"}},
        {{SVGA3D_PRIMITIVE_TRIANGLELIST, 1, 9, 0, 1, 1, 0}, {}, {}},  // no such indexes
        {{SVGA3D_PRIMITIVE_TRIANGLELIST, 1, 9, 0, 4, 4, 3},
         {1u << 30 | 7},
         {"DrawIndexedInstanced 0: 3 7 0 3 0"}},
        {{SVGA3D_PRIMITIVE_TRIANGLELIST, 1, none, 0, 0, 0, 3},
         {1u << 31 | 1},
         {"DrawInstanced 0: 3 1 3 0"}},
    };
    for (const auto& test : cases) {
        EXPECT_EQ(Draw({test.range}, test.divisors), test.calls) << test.range.primitiveType;
    }
}

TEST_F(ShimLegacyTest, TranslatesRenderStates) {
    Draw();
    // The low half is the repeat count and the high half the pattern. The count is passed on less
    // one, so 3 becomes 2.
    Set(SVGA3D_RS_LINE_PATTERN, 0x00FF0003u);
    Set(SVGA3D_RS_STENCIL_PASS, 5u);
    Set(SVGA3D_RS_POINT_SIZE, 200.0f);  // above the maximum
    // The color is packed as ARGB: full alpha and full blue come out as {0, 0, 1, 1}.
    Set(SVGA3D_RS_BLEND_COLOR, 0xFF0000FFu);
    Set(SVGA3D_RS_ALPHA_REF, 0.5f);  // a renderer without the test gets a program for it
    Draw();
    const Shim3DFixedState& fixed = drawn_.fixed;
    EXPECT_EQ(fixed.linePattern, (Shim3DLinePattern{1, 2, 0xFF}));
    EXPECT_EQ(fixed.stencilPassOp, 5);
    // With one-sided stencil the back faces copy the front operation. Once two-sided stencil is on
    // below, they go by their own state, which still holds 1.
    EXPECT_EQ(fixed.backStencilPassOp, 5);
    EXPECT_EQ(fixed.pointSize, 64);
    EXPECT_EQ(fixed.alphaRef, 0);
    EXPECT_EQ(drawn_.blendFactor, (std::array<float, 4>{0, 0, 1, 1}));

    Set(SVGA3D_RS_TWO_SIDED_STENCIL_ENABLE, 1u);
    Draw();
    EXPECT_EQ(fixed.backStencilPassOp, 1);
}

// A nonzero Z bias wins over both other states: it is limited to 16 and negated, so 20 gives -16,
// with a fixed slope of -1.1. Otherwise the depth bias is scaled to the steps of the 16-bit depth
// target, 0.5 * 65536 = 32768, and the guest's slope is used.
TEST_F(ShimLegacyTest, ComputesTheDepthBias) {
    Draw();
    const struct {
        float zBias, depthBias;
        float expectedBias, expectedSlope;
    } cases[] = {{20, 0.5f, -16, -1.1f}, {3, 0, -3, -1.1f}, {0, 0.5f, 32768, 2}, {0, 0, 0, 2}};
    Set(SVGA3D_RS_SLOPE_SCALE_DEPTH_BIAS, 2.0f);
    for (const auto& test : cases) {
        Set(SVGA3D_RS_Z_BIAS, test.zBias);
        Set(SVGA3D_RS_DEPTH_BIAS, test.depthBias);
        Draw();
        EXPECT_EQ(drawn_.fixed.depthBias, test.expectedBias);
        EXPECT_EQ(drawn_.fixed.slopeScaledDepthBias, test.expectedSlope);
    }
}

TEST_F(ShimLegacyTest, BlendStatesKeepTheirWriteMasks) {
    Draw();
    Set(SVGA3D_RS_COLOR_WRITE_ENABLE_1, 0x3u);
    Set(SVGA3D_RS_COLOR_WRITE_ENABLE_2, 0u);
    // Only the low four bits are channels, so 0x1F is expected as 15.
    Set(SVGA3D_RS_COLOR_WRITE_ENABLE_3, 0x1Fu);
    std::string expected = "#4 = blend 0 1 [";
    for (const char* mask : {"15 ", "3 ", "0 ", "15 ", "15 ", "15 ", "15 ", "15]"}) {
        expected += std::string("0:2,1,1:2,1,1:") + mask;
    }
    EXPECT_THAT(Draw(), ElementsAre(expected, "Draw 0: 6 5"));
}

TEST_F(ShimLegacyTest, EvictedBlendStatesAreNeverUsedAgain) {
    Draw();
    const SVGALegacyContextState firstState = state_;
    // The flood comes from a second context, so the first one is never told that its blend state
    // has gone.
    const uint32_t first = std::exchange(cid_, Shim3D_CreateContext());
    SVGA3dState_MarkAllChanged(&changes_);
    Set(SVGA3D_RS_BLEND_ENABLE, 1u);
    for (uint32_t i = 0; i < 600; i++) {  // more than are kept
        Set(SVGA3D_RS_SRC_BLEND, i);
        Draw();
    }
    cid_ = first;
    state_ = firstState;
    // No change is marked here, yet the state must be made anew and flagged for the renderer. A
    // context that trusted what it last bound would use a destroyed object.
    EXPECT_THAT(Draw(), ElementsAre(HasSubstr("= blend 0 1 [0:2,1,1:2,1,1:15 "),
                                    StartsWith("Destroy"), "Draw 0: 6 5"));
    EXPECT_TRUE(recordingShim.dirty.groups & SHIM3D_DIRTY_BLEND_STATE);
}

TEST_F(ShimLegacyTest, BindsTextures) {
    Draw();
    const uint32_t cube = Define(SVGA3D_A8R8G8B8, 8, MKS_USAGE_CUBE);
    Set(5, SVGA3D_TS_BOUND_TEXTURE, cube);
    // Stages from 16 on belong to the vertex shader, so 17 is its slot 1. The gamma of 2.2 calls
    // for an sRGB view, hence two views of one surface, while both stages share one sampler.
    Set(17, SVGA3D_TS_BOUND_TEXTURE, cube);  // the vertex shader's second
    Set(17, SVGA3D_TS_GAMMA, std::bit_cast<uint32_t>(2.2f));
    EXPECT_THAT(
        Draw(),
        ElementsAre("#4 = texture 2 format 2 dimension 4 mips 0+1 slices 0+6",
                    "#5 = sampler address 6,6,6 filter 0,2,2 LOD 0..1000 anisotropy 1",
                    "#6 = texture 2 sRGB format 2 dimension 4 mips 0+1 slices 0+6", "Draw 0: 6 5"));
    const auto& slots = recordingShim.dirty.slots;
    EXPECT_EQ(slots[VMGI_PROGRAM_PIXEL].shaderResources[0], 1u << 5);
    EXPECT_EQ(slots[VMGI_PROGRAM_VERTEX].samplers, 1u << 1);

    // The device unbinds surfaces that are gone; until then there is nothing in their place.
    MKSRenderOps_DestroySurface(cube);
    // The guest's state still names the cube and no change is marked; destroying the surface has
    // to be enough to make the slot dirty and empty.
    Draw();
    EXPECT_EQ(slots[VMGI_PROGRAM_PIXEL].shaderResources[0], 1u << 5);
    EXPECT_EQ(drawn_.stageBindings[VMGI_PROGRAM_PIXEL][5].view, nullptr);
}

// The color surface is bound as a texture too. Each fill needs a view of a new surface, which
// pushes older views out although their surfaces still exist. The last draw has no marked changes
// and must still find the lost views and make them again.
TEST_F(ShimLegacyTest, ViewsThatMadeRoomAreMadeAgain) {
    Set(5, SVGA3D_TS_BOUND_TEXTURE, color_.surfaceId);
    Draw();
    // One target after another, until the texture's view is the oldest.
    for (uint32_t i = 0; i < 2100; i++) {
        Shim3D_FillRect({Define(SVGA3D_X8R8G8B8, 1), 0, 0}, 0, {0, 0, 1, 1});
    }
    EXPECT_THAT(Draw(), Contains(HasSubstr("= texture 0")));
    EXPECT_NE(drawn_.stageBindings[VMGI_PROGRAM_PIXEL][5].view, nullptr);
    EXPECT_NE(drawn_.depthStencilView, nullptr);
}

// A 1x1 color target beside the 32x32 depth buffer is left out only when color writes are off.
// With writes on it is a real target and stays bound.
TEST_F(ShimLegacyTest, SmallColorTargetsStandForNone) {
    SetTarget(SVGA3D_RT_COLOR0, Define(SVGA3D_X8R8G8B8, 1));
    Draw();
    EXPECT_NE(drawn_.renderTargetViews[0], nullptr);
    Set(SVGA3D_RS_COLOR_WRITE_ENABLE, 0u);
    Draw();
    EXPECT_EQ(drawn_.renderTargetViews[0], nullptr);
    EXPECT_NE(drawn_.depthStencilView, nullptr);
}

TEST_F(ShimLegacyTest, TransformedVerticesHaveTheWholeDepthRange) {
    state_.depthRange = {0.25f, 0.75f};
    Draw();
    EXPECT_EQ(drawn_.viewports[0].minDepth, 0.25f);
    // Only the flags differ between these draws. The viewport has to follow them in both
    // directions, to 0..1 here and back to the guest's range below.
    Draw(1);
    EXPECT_EQ(drawn_.viewports[0].minDepth, 0);
    EXPECT_EQ(drawn_.viewports[0].maxDepth, 1);
    EXPECT_EQ(drawn_.elementLayout->elements[0].inputRegister, 2u);
    Draw();
    EXPECT_EQ(drawn_.viewports[0].maxDepth, 0.75f);
}

// Without native point sprites a program turns points into larger shapes, which wireframe mode
// would draw as outlines, so they get fill mode 3. Triangles keep the guest's mode, and the switch
// happens although only the primitive type changed.
TEST_F(ShimLegacyTest, PointsThatAProgramEnlargesAreFilled) {
    constexpr uint32_t kWireframe = 2;
    for (const bool isNative : {true, false}) {
        recordingShim.Stop();
        Shim3DCaps caps = kOpenGLCaps;
        caps.pointSprites = isNative;
        Start(caps);
        Set(SVGA3D_RS_POINT_SPRITE_ENABLE, 1u);
        Set(SVGA3D_RS_FILL_MODE, kWireframe);
        Draw(0, SVGA3D_PRIMITIVE_POINTLIST);
        EXPECT_EQ(drawn_.fixed.fillMode, isNative ? kWireframe : 3u);
        Draw(0, SVGA3D_PRIMITIVE_TRIANGLELIST);
        EXPECT_EQ(drawn_.fixed.fillMode, kWireframe);
    }
}

// ---- Programs ----

TEST_F(ShimLegacyTest, ProgramsGoWithTheirShaderAndContext) {
    Draw();
    const uint32_t first = cid_;
    const uint32_t second = cid_ = Shim3D_CreateContext();
    SVGA3dState_MarkAllChanged(&changes_);
    SetShader(SVGA_LEGACY_VERTEX, 3);
    Draw();
    cid_ = first;
    // The id is already 3 from the other context's draw; this call is needed for its change bit.
    // Programs are not shared between contexts, so the same guest shader is built again as number
    // 4, while the pixel program is reused.
    SetShader(SVGA_LEGACY_VERTEX, 3);
    EXPECT_THAT(Draw(), ElementsAre("DefineShader 0 4", "Draw 0: 6 5"));

    Shim3D_DestroyShader(first, 3, VMGI_PROGRAM_VERTEX);
    EXPECT_THAT(recordingShim.TakeCalls(), ElementsAre("DestroyShader 4"));
    // Nothing is marked as changed, so the context itself must notice that its program is gone and
    // build another.
    EXPECT_THAT(Draw(), ElementsAre("DefineShader 0 5", "Draw 0: 6 5"));
    Shim3D_DestroyContext(first);
    EXPECT_THAT(recordingShim.TakeCalls(), Contains("DestroyShader 0"));
    cid_ = second;
    // The second context draws without defining anything, which shows that its own program for
    // shader 3 outlived both the shader and the context destroyed on the first.
    EXPECT_THAT(Draw(), ElementsAre("Draw 1: 6 5"));
}

TEST_F(ShimLegacyTest, BrokenShadersDrawNothingAndAreTriedOnce) {
    SetShader(SVGA_LEGACY_PIXEL, kBrokenShader);
    EXPECT_THAT(Draw(), Not(Contains(StartsWith("Draw"))));
    // The failure has to be remembered under its key. Otherwise each draw with the broken shader
    // would repeat the build.
    const int built = numBuilt;
    Draw();
    EXPECT_EQ(numBuilt, built);
    SetShader(SVGA_LEGACY_PIXEL, MKS_RENDER_NO_ID);
    EXPECT_THAT(Draw(), Contains(StartsWith("Draw")));
}

// The first draw's vertex program and those for shaders 0 to 14 fill the 16 entries without loss.
// Shader 15 needs room, and the oldest, program 0, goes.
TEST_F(ShimLegacyTest, FullCacheDestroysItsOldestProgram) {
    Draw();
    for (uint32_t shader = 0; shader < 15; shader++) {
        SetShader(SVGA_LEGACY_VERTEX, shader);
        EXPECT_THAT(Draw(), Not(Contains(StartsWith("DestroyShader"))));
    }
    SetShader(SVGA_LEGACY_VERTEX, 15);
    EXPECT_THAT(Draw(), Contains("DestroyShader 0"));
}

TEST_F(ShimLegacyTest, ClearsWithTheColorAsFloats) {
    const MKSRenderRect rect = {1, 2, 3, 4};
    Shim3D_ClearLegacy(cid_, state_, changes_, SHIM3D_CLEAR_COLOR | SHIM3D_CLEAR_DEPTH, 0x00FF0000,
                       7, 0.5f, {&rect, 1});
    // Only the last call is compared, as others may be recorded before it. The color is unpacked
    // from ARGB, so 0x00FF0000 becomes red 1 with alpha 0.
    EXPECT_EQ(recordingShim.TakeCalls().back(), "Clear 0: 3 [1 0 0 0] 7 0.5 [(1,2 3x4)]");
}

}  // namespace
