/*
 * Checks name lookups, the starting values of legacy and DX contexts, and the sets that record
 * what changed in them. Tests of a starting state overwrite it with junk, run the init function
 * and then sample entries, often at high indexes. Tests of changes take one dirty set through
 * clearing and marking, so their expectations depend on the calls before them.
 */
#include "lib/svga/svga3dState.h"

#include <gtest/gtest.h>

#include <cstring>
#include <memory>

namespace {

TEST(SVGA3dNames, Values) {
    EXPECT_STREQ(SVGA3dPrimitiveType_Name(42), "SVGA3D_PRIMITIVE_32_CONTROL_POINT_PATCH");
    // The cast keeps the low byte, so 0x101 arrives as 1.
    EXPECT_STREQ(SVGA3dPrimitiveType_Name(uint8_t(0x101)), "SVGA3D_PRIMITIVE_TRIANGLELIST");
    EXPECT_STREQ(SVGA3dRenderTargetType_Name(0xFFFFFFFF), "SVGA3D_RT_INVALID");
    EXPECT_STREQ(SVGA3dRenderTargetType_Name(10), "SVGA3D_TRANSFORM_UNKNOWN");
    EXPECT_STREQ(SVGA3dComparison_Name(SVGA3D_CMP_LESS), "LESS");
    EXPECT_STREQ(SVGA3dQuery_Name(9), "QueryTypeUnknown");
    EXPECT_EQ(SVGA3dQuery_ResultSize(SVGA3D_QUERY_PIPELINE_STATS), 88u);
    EXPECT_EQ(SVGA3dQuery_ResultSize(9), 8u);
}

TEST(SVGA3dNames, Flags) {
    EXPECT_EQ(SVGA3dSurfaceFlags_Names(0), "NONE");
    EXPECT_EQ(SVGA3dSurfaceFlags_Names(0x1), "UNKNOWN");
    // Bits 1, 12 and 34, named from the lowest up. Bit 34 is lost if the flags ever narrow to 32
    // bits.
    EXPECT_EQ(SVGA3dSurfaceFlags_Names(0x400001002), "HINT_STATIC|MOB_PITCH|TRANSFER_TO_BUFFER");
    EXPECT_EQ(SVGA3dVertexBlend_Names(3), "SVGA3D_VBLEND_1WEIGHT|SVGA3D_VBLEND_2WEIGHT");
}

TEST(SVGA3dState, LegacyContextsBegin) {
    const auto state = std::make_unique<SVGALegacyContextState>();
    // A pattern other than 0 shows fields that the init function leaves alone; in zeroed memory
    // the checks for 0 could pass without it.
    memset(static_cast<void*>(state.get()), 0xEE, sizeof *state);
    SVGA3dState_InitLegacy(state.get());
    EXPECT_EQ(state->renderTargets[9], (Svga3dImageId{kSVGA3dNoId, 0, 0}));
    EXPECT_EQ(state->renderStates[SVGA3D_RS_CULL_MODE], 3u);
    EXPECT_EQ(state->RenderStateF(SVGA3D_RS_POINT_SIZE_MAX), 64);
    // The default here is the stage's own index, which stage 0 could not tell from a plain 0.
    EXPECT_EQ(state->textureStages[31][SVGA3D_TS_TEX_INDEX], 31u);
    EXPECT_EQ(state->textureStages[31][SVGA3D_TS_BOUND_TEXTURE], kSVGA3dNoId);
    EXPECT_EQ(state->TextureStateF(0, SVGA3D_TS_GAMMA), 1);
    EXPECT_EQ(state->transforms[14][3], (Svga3dVector{0, 0, 0, 1}));
    EXPECT_EQ(state->lights[7].data.attenuation1, 1);
    EXPECT_EQ(state->lights[7].enabled, 0u);
    EXPECT_EQ(state->constants[1].floats[255], Svga3dVector());
    EXPECT_EQ(state->streamSources[31].surfaceId, kSVGA3dNoId);
}

// Each default is a value that a guest may set.
TEST(SVGA3dState, DefaultsAreWithinTheirLimits) {
    for (uint32_t i = 1; i < kSVGA3dRenderStates; i++) {
        // Limits are exclusive, and 0 means that there is none to check.
        const uint32_t limit = svga3dRenderStateMaxValues[i];
        EXPECT_TRUE(limit == 0 || svga3dRenderStateDefaultValues[i] < limit) << i;
    }
    for (uint32_t i = 1; i < kSVGA3dTextureStates; i++) {
        const uint32_t limit = svga3dTextureStateMaxValues[i];
        EXPECT_TRUE(limit == 0 || svga3dTextureStateDefaultValues[i] < limit) << i;
    }
}

TEST(SVGA3dState, ChangesOfLegacyContexts) {
    SVGALegacyDirtySet dirty;
    SVGA3dState_ClearChanged(&dirty);
    EXPECT_EQ(dirty.groups, 0);
    // An empty range has its first register above its last, so taking the minimum and maximum with
    // register 5 gives {5, 5} without a special case.
    EXPECT_EQ(dirty.constants[SVGA_LEGACY_PIXEL][SVGA3D_CONST_INT], (Svga3dRange{15, 0}));
    SVGA3dState_MarkRangeChanged(&dirty, SVGA_LEGACY_PIXEL);
    EXPECT_EQ(dirty.groups, SVGA_LEGACY_DIRTY_CONSTANTS);
    EXPECT_EQ(dirty.constants[SVGA_LEGACY_PIXEL][SVGA3D_CONST_FLOAT], (Svga3dRange{0, 255}));
    EXPECT_EQ(dirty.constants[SVGA_LEGACY_VERTEX][SVGA3D_CONST_FLOAT], (Svga3dRange{255, 0}));
    SVGA3dState_MarkAllChanged(&dirty);
    // These are 35 ones: with 64 states to a word, word 1 holds states 64 to 98. Bits past the
    // last state stay clear.
    EXPECT_EQ(dirty.renderStates[1], 0x7FFFFFFFFu);
    EXPECT_EQ(dirty.textureStates[31], 0x1FFFFFFFFu);
    EXPECT_TRUE(dirty.HasRenderState(SVGA3D_RS_LINE_WIDTH));
}

TEST(SVGA3dState, DXContextsBegin) {
    const auto state = std::make_unique<SVGADXContextState>();
    memset(static_cast<void*>(state.get()), 0xEE, sizeof *state);
    SVGA3dState_InitDxBindings(state.get());
    EXPECT_EQ(state->stages[5].shaderResourceViewIds[127], kSVGA3dNoId);
    EXPECT_EQ(state->stages[5].constantBuffers[15].surfaceId, kSVGA3dNoId);
    EXPECT_EQ(state->stages[5].constantBuffers[15].size, 0u);
    EXPECT_EQ(state->stages[0].shaderBytecode, nullptr);
    EXPECT_EQ(state->renderTargetViewIds[7], kSVGA3dNoId);
    EXPECT_EQ(state->predicationQueryId, kSVGA3dNoId);
    EXPECT_EQ(state->topology, 0u);
    EXPECT_EQ(state->numViewports, 0);
    SVGADXDirtySet dirty;
    SVGA3dState_MarkAllChanged(&dirty);
    EXPECT_EQ(dirty.vertexBufferCount, 32);
    // With 64 slots to a word, word 1 holds views 64 to 127, so it is full.
    EXPECT_EQ(dirty.slots[5].shaderResources[1], UINT64_MAX);
    SVGA3dState_ClearChanged(&dirty);
    EXPECT_EQ(dirty.groups, 0);
    EXPECT_EQ(dirty.slots[5].shaderResources[1], 0u);
}

}  // namespace
