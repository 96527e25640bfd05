/*
 * Builds the tables of default and highest state values and sets the context records and their
 * dirty sets to the two ends of their life: new, and fully changed or unchanged. The tables come
 * from one list, svga3dState.inc, included once for each table with macros that pick a single
 * column. The init functions zero a record first and then fill in what must not be 0, above all
 * the ids of objects that aren't bound. They don't touch the dirty sets, so a caller marks those
 * separately.
 */
#include "lib/svga/svga3dState.h"

#include <algorithm>

namespace {

// State arrays hold floats as their bits; RenderStateF and TextureStateF turn them back.
constexpr uint32_t Float(float value) { return std::bit_cast<uint32_t>(value); }

constexpr Svga3dMatrix kIdentity = {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}};

// By SVGA3dShaderConstantType.
constexpr std::array<int32_t, kSVGA3dConstantTypes> kLastConstant = {
    kSVGA3dFloatConstants - 1, kSVGA3dIntConstants - 1, kSVGA3dBoolConstants - 1};

}  // namespace

// Entries are placed by their order and not by `number`. With the 0 in front taking index 0, the
// list must run from 1 upwards without gaps, or the values stop matching the enums in the header.
#define RENDER_STATE(number, name, initial, limit) initial,
#define TEXTURE_STATE(number, name, initial, limit)
const std::array<uint32_t, kSVGA3dRenderStates> svga3dRenderStateDefaultValues = {
    0,
#include "lib/svga/svga3dState.inc"
};
#undef RENDER_STATE
#undef TEXTURE_STATE

// The limits are bytes, and a constant above 255 in these braces would not compile.
#define RENDER_STATE(number, name, initial, limit) limit,
#define TEXTURE_STATE(number, name, initial, limit)
const std::array<uint8_t, kSVGA3dRenderStates> svga3dRenderStateMaxValues = {
    0,
#include "lib/svga/svga3dState.inc"
};
#undef RENDER_STATE
#undef TEXTURE_STATE

// The roles are swapped: render states now expand to nothing, and texture states give the values.
#define RENDER_STATE(number, name, initial, limit)
#define TEXTURE_STATE(number, name, initial, limit) initial,
const Svga3dTextureStage svga3dTextureStateDefaultValues = {
    0,
#include "lib/svga/svga3dState.inc"
};
#undef RENDER_STATE
#undef TEXTURE_STATE

#define RENDER_STATE(number, name, initial, limit)
#define TEXTURE_STATE(number, name, initial, limit) limit,
const std::array<uint8_t, kSVGA3dTextureStates> svga3dTextureStateMaxValues = {
    0,
#include "lib/svga/svga3dState.inc"
};
#undef RENDER_STATE
#undef TEXTURE_STATE

void SVGA3dState_CopyRenderStateDefaults(std::span<uint32_t> values) {
    // `values` may be shorter than the table but not longer, as the copy would read past its end.
    std::copy_n(svga3dRenderStateDefaultValues.begin(), values.size(), values.begin());
}

void SVGA3dState_InitLegacy(SVGALegacyContextState* state) {
    *state = {};
    state->renderTargets.fill({.surfaceId = kSVGA3dNoId});
    state->renderStates = svga3dRenderStateDefaultValues;
    state->textureStages.fill(svga3dTextureStateDefaultValues);
    // Has to follow the fill, which gives every stage the same index.
    for (uint32_t stage = 0; stage < kSVGA3dTextureStages; stage++)
        state->textureStages[stage][SVGA3D_TS_TEX_INDEX] = stage;
    state->materialFace = SVGA3D_FACE_FRONT;
    state->transforms.fill(kIdentity);
    // Members that aren't named become 0, so the lights begin disabled.
    state->lights.fill({.data = {.type = SVGA3D_LIGHTTYPE_POINT, .attenuation1 = 1}});
    state->shaders.fill({.id = kSVGA3dNoId});
    state->streamSources.fill({.surfaceId = kSVGA3dNoId});
}

void SVGA3dState_InitDxBindings(SVGADXContextState* state) {
    *state = {};
    for (SVGADXStage& stage : state->stages) {
        stage.shaderId = kSVGA3dNoId;
        stage.constantBuffers.fill({.surfaceId = kSVGA3dNoId});
        stage.shaderResourceViewIds.fill(kSVGA3dNoId);
        stage.samplerIds.fill(kSVGA3dNoId);
    }
    state->elementLayoutId = kSVGA3dNoId;
    state->vertexBuffers.fill({.surfaceId = kSVGA3dNoId});
    state->indexBuffer.surfaceId = kSVGA3dNoId;
    state->blendStateId = kSVGA3dNoId;
    state->depthStencilStateId = kSVGA3dNoId;
    state->rasterizerStateId = kSVGA3dNoId;
    state->depthStencilViewId = kSVGA3dNoId;
    state->renderTargetViewIds.fill(kSVGA3dNoId);
    state->uaViewIds.fill(kSVGA3dNoId);
    state->uaViewSpliceIndex = kSVGA3dNoId;
    state->streamOutTargetIds.fill(kSVGA3dNoId);
    state->streamOutputId = kSVGA3dNoId;
    state->predicationQueryId = kSVGA3dNoId;
}

void SVGA3dState_MarkAllChanged(SVGALegacyDirtySet* dirty) {
    dirty->groups = UINT16_MAX;
    dirty->shaders = UINT8_MAX;
    dirty->lightData = UINT8_MAX;
    dirty->lightEnable = UINT8_MAX;
    dirty->textureStages = UINT32_MAX;
    // 99 states take all of the first word and 99 - 64 = 35 bits of the second; bits without a
    // state stay clear.
    dirty->renderStates = {UINT64_MAX, (uint64_t{1} << (kSVGA3dRenderStates - 64)) - 1};
    dirty->textureStates.fill((uint64_t{1} << kSVGA3dTextureStates) - 1);
    for (SVGALegacyStage stage : {SVGA_LEGACY_VERTEX, SVGA_LEGACY_PIXEL, SVGA_LEGACY_GEOMETRY})
        SVGA3dState_MarkRangeChanged(dirty, stage);
}

void SVGA3dState_MarkRangeChanged(SVGALegacyDirtySet* dirty, SVGALegacyStage stage) {
    // Adds to the groups, so that changes already noted are kept.
    dirty->groups |= SVGA_LEGACY_DIRTY_CONSTANTS;
    for (uint32_t type = 0; type < kSVGA3dConstantTypes; type++)
        dirty->constants[stage][type] = {0, kLastConstant[type]};
}

void SVGA3dState_ClearChanged(SVGALegacyDirtySet* dirty) {
    *dirty = {};
    // A zeroed range would be 0 to 0, which means that constant 0 changed. An empty one runs from
    // the last index down to 0, so widening it by minimum and maximum with 7 gives exactly 7 to 7.
    for (auto& stage : dirty->constants) {
        for (uint32_t type = 0; type < kSVGA3dConstantTypes; type++)
            stage[type] = {kLastConstant[type], 0};
    }
}

void SVGA3dState_MarkAllChanged(SVGADXDirtySet* dirty) {
    *dirty = {.groups = UINT16_MAX,
              .stages = UINT8_MAX,
              .vertexBufferCount = kSVGADXVertexBuffers,
              .renderTargetCount = kSVGADXRenderTargets,
              .viewportCount = kSVGADXViewports,
              .scissorCount = kSVGADXViewports,
              .uaViewCount = kSVGADXUAViews};
    // One bit for each slot: 16 constant buffers, 16 samplers, and 128 shader resources in two
    // words.
    dirty->slots.fill({UINT16_MAX, UINT16_MAX, {UINT64_MAX, UINT64_MAX}});
}

// Zero is enough here, since this set has only bits and counts and no ranges.
void SVGA3dState_ClearChanged(SVGADXDirtySet* dirty) { *dirty = {}; }
