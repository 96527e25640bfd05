/*
 * Keeps the marks that tell a renderer which parts of a context's draw state it has yet to take
 * over, and sets up that state with nothing bound. Marks are bit masks, slot counts or index
 * ranges, and each sort has its own empty value and its own way of being joined. Clearing and
 * merging look at ranges and slot masks only if their group bits are set, so whoever marks one
 * must set its group as well.
 */
#include "mks/renderers/shim/shimDrawState.h"

#include <algorithm>

namespace {

// By SVGA3dShaderConstantType.
constexpr std::array<int32_t, kSVGA3dConstantTypes> kLastConstant = {
    kSVGA3dFloatConstants - 1, kSVGA3dIntConstants - 1, kSVGA3dBoolConstants - 1};
constexpr int32_t kLastStateConstant = STATEREF_SLOTS - 1;

constexpr uint32_t kGroupsWithSlots =
    SHIM3D_DIRTY_SHADER_RESOURCES | SHIM3D_DIRTY_SAMPLERS | SHIM3D_DIRTY_CONSTANT_BUFFERS;

// An empty range is turned round, from the last index down to 0, so that Widen needs no special
// case. If the last index were 15, {15, 0} widened by {4, 6} would become {4, 6}.
void ClearRanges(Shim3DDirtySet* dirty) {
    for (uint32_t stage = 0; stage < SHIM3D_ACTIVE_STAGES; stage++) {
        for (uint32_t type = 0; type < kSVGA3dConstantTypes; type++) {
            dirty->constantRanges[stage][type] = {kLastConstant[type], 0};
        }
        dirty->stateConstantRanges[stage] = {kLastStateConstant, 0};
    }
}

// The result also covers the gap between two separate ranges: {2, 3} and {8, 9} give {2, 9}, which
// marks 4 to 7 too.
void Widen(const Svga3dRange& from, Svga3dRange* into) {
    into->lowest = std::min(into->lowest, from.lowest);
    into->highest = std::max(into->highest, from.highest);
}

}  // namespace

void Shim3DDrawState_Init(Shim3DDrawState* state) {
    *state = {};
    // The cleared record has null pointers, which do mean nothing bound, but its ids are 0 rather
    // than MKS_RENDER_NO_ID. Each id field therefore has to be set here.
    state->shaders.fill(MKS_RENDER_NO_ID);
    state->indexBuffer.surfaceId = MKS_RENDER_NO_ID;
    for (Svga3dVertexBuffer& buffer : state->vertexBuffers) {
        buffer.surfaceId = MKS_RENDER_NO_ID;
    }
    for (auto& stage : state->constantBuffers) {
        for (SVGADXConstantBuffer& buffer : stage) {
            buffer.surfaceId = MKS_RENDER_NO_ID;
        }
    }
    state->streamOutTargets.fill(MKS_RENDER_NO_ID);
    state->blendFactor = {0, 0, 0, 1};
    state->fixed.sampleMask = UINT32_MAX;
    state->predicateQuery = MKS_RENDER_NO_ID;
}

void Shim3DDirtySet_Init(Shim3DDirtySet* dirty) {
    *dirty = {};
    ClearRanges(dirty);
}

void Shim3DDirtySet_MarkAll(Shim3DDirtySet* dirty) {
    dirty->groups = SHIM3D_DIRTY_ALL;
    // One bit for each active stage: (1 << 3) - 1 = 7.
    dirty->stages = (1 << SHIM3D_ACTIVE_STAGES) - 1;
    dirty->vertexBufferCount = kSVGADXVertexBuffers;
    dirty->renderTargetCount = kSVGADXRenderTargets;
    dirty->uaViewCount = kSVGADXUAViews;
    dirty->viewportCount = kSVGADXViewports;
    dirty->scissorCount = kSVGADXViewports;
    dirty->fixedState = SHIM3D_ALL_FIXED_ITEMS;
    for (uint32_t stage = 0; stage < SHIM3D_ACTIVE_STAGES; stage++) {
        for (uint32_t type = 0; type < kSVGA3dConstantTypes; type++) {
            dirty->constantRanges[stage][type] = {0, kLastConstant[type]};
        }
        dirty->stateConstantRanges[stage] = {0, kLastStateConstant};
        dirty->slots[stage] = {UINT16_MAX, UINT16_MAX, {UINT64_MAX, UINT64_MAX}};
    }
}

void Shim3DDirtySet_Clear(Shim3DDirtySet* dirty) {
    // The groups tell which details need a reset, so they must be tested before they are zeroed
    // below. Ranges can't simply be zeroed: {0, 0} would mark constant 0.
    if (dirty->groups & SHIM3D_DIRTY_CONSTANTS) {
        ClearRanges(dirty);
    }
    if (dirty->groups & kGroupsWithSlots) {
        std::fill_n(dirty->slots.begin(), SHIM3D_ACTIVE_STAGES, SVGADXDirtySet::Slots{});
    }
    dirty->groups = 0;
    dirty->stages = 0;
    dirty->vertexBufferCount = 0;
    dirty->renderTargetCount = 0;
    dirty->uaViewCount = 0;
    dirty->viewportCount = 0;
    dirty->scissorCount = 0;
    dirty->fixedState = 0;
}

void Shim3DDirtySet_Merge(const Shim3DDirtySet& from, Shim3DDirtySet* into) {
    into->groups |= from.groups;
    into->stages |= from.stages;
    into->fixedState |= from.fixedState;
    // A count is one past the highest changed slot, so the larger one covers both sets: 3 and 5
    // give 5, not 8.
    into->vertexBufferCount = std::max(into->vertexBufferCount, from.vertexBufferCount);
    into->renderTargetCount = std::max(into->renderTargetCount, from.renderTargetCount);
    into->uaViewCount = std::max(into->uaViewCount, from.uaViewCount);
    into->viewportCount = std::max(into->viewportCount, from.viewportCount);
    into->scissorCount = std::max(into->scissorCount, from.scissorCount);
    if (from.groups & SHIM3D_DIRTY_CONSTANTS) {
        for (uint32_t stage = 0; stage < SHIM3D_ACTIVE_STAGES; stage++) {
            for (uint32_t type = 0; type < kSVGA3dConstantTypes; type++) {
                Widen(from.constantRanges[stage][type], &into->constantRanges[stage][type]);
            }
            Widen(from.stateConstantRanges[stage], &into->stateConstantRanges[stage]);
        }
    }
    if (from.groups & kGroupsWithSlots) {
        for (uint32_t stage = 0; stage < SHIM3D_ACTIVE_STAGES; stage++) {
            const SVGADXDirtySet::Slots& source = from.slots[stage];
            SVGADXDirtySet::Slots& target = into->slots[stage];
            target.constantBuffers |= source.constantBuffers;
            target.samplers |= source.samplers;
            target.shaderResources[0] |= source.shaderResources[0];
            target.shaderResources[1] |= source.shaderResources[1];
        }
    }
}
