// Legacy contexts: their state in the form that renderers take, draws and clears.
//
// The guest sets values one by one, and binds surfaces where a renderer wants views and samplers.
// Programs stand for what the pipeline of that time did by itself (shimPrograms.h).
#include <optional>

#include "mks/renderers/shim/shimInt.h"
#include "mks/renderers/shim/shimPrograms.h"
#include "mks/renderers/shim/shimSurfaceViews.h"
#include "mks/renderers/shim/stateFFPKeyUpdate.h"

namespace {

using State = SVGALegacyContextState;
using Changes = SVGALegacyDirtySet;

constexpr uint32_t kFillPoint = 1;
constexpr uint32_t kFillSolid = 3;

constexpr uint32_t kFirstColorTarget = SVGA3D_RT_COLOR0;

// ---- Render states ----

template <typename Field>
Field FromGuest(uint32_t value) {
    // Guests send each value as 32 bits, and floats as their bit pattern: 0x3F800000 has to become
    // 1.0f. A cast would turn it into 1065353216. Other fields keep the low bits that fit, so
    // 0x104 is 4 in a field of 8 bits.
    if constexpr (std::is_same_v<Field, float>) {
        return std::bit_cast<float>(value);
    } else {
        return static_cast<Field>(value);
    }
}

// One function for each field, so that the table below can hold plain function pointers although
// the fields have different types. The type comes from the field itself, and changing it in
// Shim3DFixedState needs no change here.
template <auto field>
void Store(Shim3DFixedState* fixed, uint32_t value) {
    fixed->*field = FromGuest<std::remove_reference_t<decltype(fixed->*field)>>(value);
}

// The repeat factor is in the lower half of the guest's value, the pattern in the upper.
void StoreLinePattern(Shim3DFixedState* fixed, uint32_t value) {
    // Starts from zeros, so a value of 0 turns the pattern off. For 0xAAAA0003 the result is {1,
    // 2, 0xAAAA}: on, a repeat factor of 3 stored less one, and the pattern.
    fixed->linePattern = {};
    if (value) {
        fixed->linePattern = {1, static_cast<uint8_t>(value - 1),
                              static_cast<uint16_t>(value >> 16)};
    }
}

// States that have a field of their own.
struct FixedStateRow {
    SVGA3dRenderState state;
    Shim3DFixedItem item;
    void (*store)(Shim3DFixedState* fixed, uint32_t value);
    // When it is set and the renderer lacks the ability, the row is passed over: the field keeps
    // its value and isn't marked. A null pointer means that the state is stored for every
    // renderer.
    uint8_t Shim3DCaps::*cap = nullptr;  // only for renderers that do this themselves
};
using Fixed = Shim3DFixedState;
// Each row takes one guest value to one field. Values that are put together from several states,
// such as the point size, the back stencil and the depth bias, have functions of their own.
constexpr FixedStateRow kFixedStates[] = {
    {SVGA3D_RS_Z_ENABLE, SHIM3D_DEPTH_ENABLE, Store<&Fixed::depthEnable>},
    {SVGA3D_RS_Z_WRITE_ENABLE, SHIM3D_DEPTH_WRITE_ENABLE, Store<&Fixed::depthWriteEnable>},
    {SVGA3D_RS_ALPHA_TEST_ENABLE, SHIM3D_ALPHA_TEST_ENABLE, Store<&Fixed::alphaTestEnable>,
     &Shim3DCaps::alphaTest},
    {SVGA3D_RS_DITHER_ENABLE, SHIM3D_DITHER_ENABLE, Store<&Fixed::ditherEnable>},
    {SVGA3D_RS_STENCIL_ENABLE, SHIM3D_STENCIL_ENABLE, Store<&Fixed::stencilEnable>},
    {SVGA3D_RS_POINT_SPRITE_ENABLE, SHIM3D_POINT_SPRITE_ENABLE, Store<&Fixed::pointSpriteEnable>},
    {SVGA3D_RS_STENCIL_REF, SHIM3D_STENCIL_REF, Store<&Fixed::stencilRef>},
    {SVGA3D_RS_STENCIL_MASK, SHIM3D_STENCIL_READ_MASK, Store<&Fixed::stencilReadMask>},
    {SVGA3D_RS_STENCIL_WRITE_MASK, SHIM3D_STENCIL_WRITE_MASK, Store<&Fixed::stencilWriteMask>},
    {SVGA3D_RS_CLIP_PLANE_ENABLE, SHIM3D_CLIP_PLANE_ENABLE, Store<&Fixed::clipPlaneEnable>,
     &Shim3DCaps::clipPlanes},
    {SVGA3D_RS_FILL_MODE, SHIM3D_FILL_MODE, Store<&Fixed::fillMode>},
    {SVGA3D_RS_SHADE_MODE, SHIM3D_SHADE_MODE, Store<&Fixed::shadeMode>},
    {SVGA3D_RS_LINE_PATTERN, SHIM3D_LINE_PATTERN, StoreLinePattern},
    {SVGA3D_RS_CULL_MODE, SHIM3D_CULL_MODE, Store<&Fixed::cullMode>},
    {SVGA3D_RS_Z_FUNC, SHIM3D_DEPTH_FUNC, Store<&Fixed::depthFunc>},
    {SVGA3D_RS_ALPHA_FUNC, SHIM3D_ALPHA_FUNC, Store<&Fixed::alphaFunc>, &Shim3DCaps::alphaTest},
    {SVGA3D_RS_STENCIL_FUNC, SHIM3D_STENCIL_FUNC, Store<&Fixed::stencilFunc>},
    {SVGA3D_RS_STENCIL_FAIL, SHIM3D_STENCIL_FAIL_OP, Store<&Fixed::stencilFailOp>},
    {SVGA3D_RS_STENCIL_Z_FAIL, SHIM3D_STENCIL_DEPTH_FAIL_OP, Store<&Fixed::stencilDepthFailOp>},
    {SVGA3D_RS_STENCIL_PASS, SHIM3D_STENCIL_PASS_OP, Store<&Fixed::stencilPassOp>},
    {SVGA3D_RS_ALPHA_REF, SHIM3D_ALPHA_REF, Store<&Fixed::alphaRef>, &Shim3DCaps::alphaTest},
    {SVGA3D_RS_FRONT_WINDING, SHIM3D_FRONT_WINDING, Store<&Fixed::frontWinding>},
    {SVGA3D_RS_SCISSOR_ENABLE, SHIM3D_SCISSOR_ENABLE, Store<&Fixed::scissorEnable>},
    {SVGA3D_RS_MULTISAMPLE_ENABLE, SHIM3D_MULTISAMPLE_ENABLE, Store<&Fixed::multisampleEnable>},
    {SVGA3D_RS_MULTISAMPLE_MASK, SHIM3D_SAMPLE_MASK, Store<&Fixed::sampleMask>},
    {SVGA3D_RS_LINE_AA_ENABLE, SHIM3D_ANTIALIASED_LINE_ENABLE,
     Store<&Fixed::antialiasedLineEnable>},
    {SVGA3D_RS_LINE_WIDTH, SHIM3D_LINE_WIDTH, Store<&Fixed::lineWidth>},
};

// Bits in the layout of the dirty set's renderStates, so that one test of two words tells whether
// some state of the set has changed. State 70, for example, is bit 6 of word 1. States have to be
// below 128.
struct StateSet {
    std::array<uint64_t, 2> bits = {};
    constexpr StateSet(std::initializer_list<SVGA3dRenderState> states) {
        for (SVGA3dRenderState state : states) {
            bits[state / 64] |= uint64_t{1} << state % 64;
        }
    }
    bool HasChanged(const Changes& changes) const {
        return (changes.renderStates[0] & bits[0]) || (changes.renderStates[1] & bits[1]);
    }
};
constexpr StateSet kBlendStates = {SVGA3D_RS_BLEND_ENABLE,
                                   SVGA3D_RS_SRC_BLEND,
                                   SVGA3D_RS_DST_BLEND,
                                   SVGA3D_RS_BLEND_EQUATION,
                                   SVGA3D_RS_COLOR_WRITE_ENABLE,
                                   SVGA3D_RS_COLOR_WRITE_ENABLE_1,
                                   SVGA3D_RS_COLOR_WRITE_ENABLE_2,
                                   SVGA3D_RS_COLOR_WRITE_ENABLE_3,
                                   SVGA3D_RS_SRC_BLEND_ALPHA,
                                   SVGA3D_RS_SEPARATE_ALPHA_BLEND_ENABLE,
                                   SVGA3D_RS_DST_BLEND_ALPHA,
                                   SVGA3D_RS_BLEND_EQUATION_ALPHA};
// Has the front values too, as the back face copies them while two-sided stencil is off. Without
// them a change of the front would leave the back face with old values.
constexpr StateSet kStencilStates = {
    SVGA3D_RS_STENCIL_FUNC,       SVGA3D_RS_STENCIL_FAIL,     SVGA3D_RS_STENCIL_Z_FAIL,
    SVGA3D_RS_STENCIL_PASS,       SVGA3D_RS_CCW_STENCIL_FUNC, SVGA3D_RS_CCW_STENCIL_FAIL,
    SVGA3D_RS_CCW_STENCIL_Z_FAIL, SVGA3D_RS_CCW_STENCIL_PASS, SVGA3D_RS_TWO_SIDED_STENCIL_ENABLE};
constexpr StateSet kPointSizeStates = {SVGA3D_RS_POINT_SIZE, SVGA3D_RS_POINT_SIZE_MIN,
                                       SVGA3D_RS_POINT_SIZE_MAX};
constexpr StateSet kDepthBiasStates = {SVGA3D_RS_Z_BIAS, SVGA3D_RS_SLOPE_SCALE_DEPTH_BIAS,
                                       SVGA3D_RS_DEPTH_BIAS};

// Renderers have values for both faces at all times. With two-sided stencil the back takes the
// guest's CCW states, otherwise the front's, so both faces then behave alike. Which set is used
// depends on the enabling state, so all four are written and marked together.
void ApplyBackStencil(Shim3DContext* context, const State& from) {
    const auto& values = from.renderStates;
    const bool isTwoSided = values[SVGA3D_RS_TWO_SIDED_STENCIL_ENABLE] != 0;
    const auto value = [&](SVGA3dRenderState front, SVGA3dRenderState back) {
        return static_cast<uint8_t>(values[isTwoSided ? back : front]);
    };
    Shim3DFixedState& fixed = context->state.fixed;
    fixed.backStencilFunc = value(SVGA3D_RS_STENCIL_FUNC, SVGA3D_RS_CCW_STENCIL_FUNC);
    fixed.backStencilFailOp = value(SVGA3D_RS_STENCIL_FAIL, SVGA3D_RS_CCW_STENCIL_FAIL);
    fixed.backStencilDepthFailOp = value(SVGA3D_RS_STENCIL_Z_FAIL, SVGA3D_RS_CCW_STENCIL_Z_FAIL);
    fixed.backStencilPassOp = value(SVGA3D_RS_STENCIL_PASS, SVGA3D_RS_CCW_STENCIL_PASS);
    for (Shim3DFixedItem item : {SHIM3D_BACK_STENCIL_FUNC, SHIM3D_BACK_STENCIL_FAIL_OP,
                                 SHIM3D_BACK_STENCIL_DEPTH_FAIL_OP, SHIM3D_BACK_STENCIL_PASS_OP}) {
        context->dirty.MarkFixed(item);
    }
}

void ApplyRenderStates(Shim3DContext* context, const State& from, const Changes& changes) {
    Shim3DFixedState& fixed = context->state.fixed;
    for (const FixedStateRow& row : kFixedStates) {
        // The mark and the store go together: a state that the renderer can't take must not be
        // marked either.
        if (changes.HasRenderState(row.state) && (!row.cap || shim3D.caps.*row.cap)) {
            row.store(&fixed, from.renderStates[row.state]);
            context->dirty.MarkFixed(row.item);
        }
    }
    if (kPointSizeStates.HasChanged(changes)) {
        // The lower limit is applied first, so the upper one wins if the two cross. With limits 4
        // and 64, a size of 1 becomes 4 and one of 100 becomes 64. A change of a limit alone can
        // change the result, hence the test of all three states.
        fixed.pointSize = std::min(std::max(from.RenderStateF(SVGA3D_RS_POINT_SIZE),
                                            from.RenderStateF(SVGA3D_RS_POINT_SIZE_MIN)),
                                   from.RenderStateF(SVGA3D_RS_POINT_SIZE_MAX));
        context->dirty.MarkFixed(SHIM3D_POINT_SIZE);
    }
    // The blend colour is a value of the draw, not part of the blend object. It shares that
    // object's dirty group, but needs no new object.
    if (changes.HasRenderState(SVGA3D_RS_BLEND_COLOR)) {
        context->state.blendFactor = StateFFP_UnpackColor(from.renderStates[SVGA3D_RS_BLEND_COLOR]);
        context->dirty.groups |= SHIM3D_DIRTY_BLEND_STATE;
    }
    // Comes last and reads the guest's values, not the fields that the table has filled, so it
    // doesn't depend on the loop above.
    if (kStencilStates.HasChanged(changes)) {
        ApplyBackStencil(context, from);
    }
}

// ---- Render targets ----

struct TargetInfo {
    Svga3dExtent size;
    uint32_t format;
    uint32_t sampleCount;
};

// Empty without a surface.
std::optional<TargetInfo> GetTarget(const Svga3dImageId& image) {
    const MKSRenderSurface* surface = MKSRenderOps_GetSurface(image.surfaceId);
    if (!surface) {
        return std::nullopt;
    }
    // The size is that of the bound mip level, so a comparison of colour and depth is about what
    // is really drawn into.
    return TargetInfo{SVGA3dExtent_MipLevel(surface->extent, image.mipLevel), surface->format,
                      surface->sampleCount};
}

// Works out anew from the first colour target and the depth target whether they fit each other,
// then fetches the views. The flags stay in the context, because ApplyState uses them to decide
// when targets must be looked at again. With one of the two missing, nothing counts as different.
void ApplyRenderTargets(Shim3DContext* context, const State& from) {
    const Svga3dImageId& depth = from.renderTargets[SVGA3D_RT_DEPTH];
    const std::optional<TargetInfo> colorInfo = GetTarget(from.renderTargets[kFirstColorTarget]);
    const std::optional<TargetInfo> depthInfo = GetTarget(depth);
    const bool hasBoth = colorInfo && depthInfo;
    const bool differs = hasBoth && !(colorInfo->size == depthInfo->size);
    context->dummyColor1x1 = differs && colorInfo->size == Svga3dExtent{1, 1, 1};
    context->dummyColor8x8 = differs && colorInfo->size == Svga3dExtent{8, 8, 1};
    context->sampleMismatch = hasBoth && colorInfo->sampleCount != depthInfo->sampleCount;

    Shim3DDrawState& state = context->state;
    for (uint32_t i = 0; i < kSVGADXRenderTargets; i++) {
        const Svga3dImageId& image = from.renderTargets[kFirstColorTarget + i];
        state.renderTargetViews[i] =
            Shim3DSurfaceViews_GetTarget(SHIM3D_VIEW_RENDER_TARGET, image, context->srgbWrite);
    }
    // An 8x8 target beside a depth target of another size is left out in any case. One of 1x1 is
    // left out only while the first colour write mask is 0, since it could be drawn to otherwise.
    // That is why a change of this mask leads back here.
    if (context->dummyColor8x8 ||
        (context->dummyColor1x1 && from.renderStates[SVGA3D_RS_COLOR_WRITE_ENABLE] == 0)) {
        state.renderTargetViews[0] = nullptr;
    }
    // Colour and depth with different sample counts aren't bound together: the colour target stays
    // and depth is dropped.
    state.depthStencilView = context->sampleMismatch ? nullptr
                                                     : Shim3DSurfaceViews_GetTarget(
                                                           SHIM3D_VIEW_DEPTH_STENCIL, depth, false);
    context->dirty.groups |= SHIM3D_DIRTY_RENDER_TARGETS;
    // Slots without a surface are included, so that targets bound by an earlier draw are replaced
    // too.
    context->dirty.renderTargetCount = kSVGADXRenderTargets;
}

// How many steps a depth buffer has.
float DepthScale(uint32_t format) {
    // The guest gives its bias as a fraction of the depth range, and this factor turns it into
    // steps. Formats that aren't listed count as 24 bits.
    switch (format) {
        case SVGA3D_Z_D32:
            return 0x1p32f;
        case SVGA3D_Z_D16:
        case SVGA3D_Z_DF16:
            return 0x1p16f;
        default:
            return 0x1p24f;
    }
}

void ApplyDepthBias(Shim3DContext* context, const State& from) {
    // An old way to say that a surface lies on another: the more, the closer to the viewer.
    constexpr float kMaxZBias = 16;
    // Goes with each Z_BIAS other than 0, in place of the guest's own slope.
    constexpr float kZBiasSlope = -1.1f;

    Shim3DFixedState& fixed = context->state.fixed;
    fixed.slopeScaledDepthBias = from.RenderStateF(SVGA3D_RS_SLOPE_SCALE_DEPTH_BIAS);
    fixed.depthBias = 0;
    const float zBias = from.RenderStateF(SVGA3D_RS_Z_BIAS);
    // Z_BIAS goes before the newer states. A value of 2 gives a bias of -2 and one of 20 gives
    // -16, as it is capped.
    if (zBias != 0) {
        fixed.slopeScaledDepthBias = kZBiasSlope;
        fixed.depthBias = -std::min(zBias, kMaxZBias);
    } else if (const auto depth = GetTarget(from.renderTargets[SVGA3D_RT_DEPTH])) {
        // A bias of 1/4096 is 16 steps in a D16 buffer and 4096 in one of 24 bits. The result
        // depends on the bound format, so it has to be computed again when the targets change.
        // Without a depth surface it stays 0.
        fixed.depthBias = from.RenderStateF(SVGA3D_RS_DEPTH_BIAS) * DepthScale(depth->format);
    }
    context->dirty.MarkFixed(SHIM3D_SLOPE_SCALED_DEPTH_BIAS);
    context->dirty.MarkFixed(SHIM3D_DEPTH_BIAS);
}

// ---- Textures ----

// Whether the format has a twin whose colours are sRGB.
bool CanBeSRGB(uint32_t format) {
    switch (format) {
        case SVGA3D_R8G8B8A8_UNORM:
        case SVGA3D_B5G6R5_UNORM:
        case SVGA3D_B8G8R8A8_UNORM:
        case SVGA3D_B8G8R8X8_UNORM:
        case SVGA3D_A2R10G10B10:
            return true;
        default:
            // These ranges go by the order of the format enum, ends included.
            return (format >= SVGA3D_X8R8G8B8 && format <= SVGA3D_A4R4G4B4) ||
                   (format >= SVGA3D_LUMINANCE8 && format <= SVGA3D_DXT5);
    }
}

// A mask in the layout of textureStates, a bit for each state of a stage. States have to be below
// 64.
constexpr uint64_t Bits(std::initializer_list<SVGA3dTextureState> states) {
    uint64_t bits = 0;
    for (SVGA3dTextureState state : states) {
        bits |= uint64_t{1} << state;
    }
    return bits;
}
constexpr uint64_t kViewStates = Bits({SVGA3D_TS_BOUND_TEXTURE, SVGA3D_TS_GAMMA});
// Includes the view states because a stage without a surface has no sampler: binding a texture
// there has to fetch one, even if no filter or address mode has changed.
constexpr uint64_t kSamplerStates =
    kViewStates |
    Bits({SVGA3D_TS_ADDRESS_U, SVGA3D_TS_ADDRESS_V, SVGA3D_TS_ADDRESS_W, SVGA3D_TS_MIP_FILTER,
          SVGA3D_TS_MAG_FILTER, SVGA3D_TS_MIN_FILTER, SVGA3D_TS_BORDER_COLOR,
          SVGA3D_TS_MIP_MAP_LEVEL, SVGA3D_TS_LOD_BIAS, SVGA3D_TS_ANISOTROPIC_LEVEL});

// Fetches views and samplers for the stages that need them, for one of two reasons: the guest has
// changed the stage, or an object that it used was destroyed. Other stages keep their bindings and
// aren't marked.
void ApplyTextures(Shim3DContext* context, const State& from, const Changes& changes) {
    const bool hasChanges = changes.groups & SVGA_LEGACY_DIRTY_TEXTURE_STAGES;
    // Taken and reset in one step, so that the repair is done once. The bits of stages are
    // independent of the guest's changes below.
    const uint32_t withoutView = std::exchange(context->texturesWithoutView, 0);
    const uint32_t withoutSampler = std::exchange(context->texturesWithoutSampler, 0);
    for (uint32_t i = 0; i < SHIM3D_LEGACY_TEXTURES; i++) {
        // The states of a stage count only if the group and the bit of that stage are both set.
        // Otherwise there are no changes, and only the two masks above can ask for work.
        const uint64_t changed =
            hasChanges && changes.textureStages >> i & 1 ? changes.textureStates[i] : 0;
        const bool needsView = changed & kViewStates || withoutView >> i & 1;
        const bool needsSampler = changed & kSamplerStates || withoutSampler >> i & 1;
        if (!needsView && !needsSampler) {
            continue;
        }
        const Svga3dTextureStage& stage = from.textureStages[i];
        const uint32_t sid = stage[SVGA3D_TS_BOUND_TEXTURE];
        const MKSRenderSurface* surface = MKSRenderOps_GetSurface(sid);
        // A texture stage of the guest isn't a slot of the pixel shader by definition: the slot
        // names its shader stage as well, and the marks have to go to that same stage.
        const Shim3DTextureSlot slot = Shim3DLegacyTextureSlot(i);
        Shim3DStageBinding& binding = context->state.stageBindings[slot.stage][slot.index];
        SVGADXDirtySet::Slots& marks = context->dirty.slots[slot.stage];
        if (needsView) {
            // A gamma above 1 asks for sRGB decoding, which a view does by its format. Formats
            // without an sRGB twin are read as they are.
            const bool srgb =
                surface && from.TextureStateF(i, SVGA3D_TS_GAMMA) > 1 && CanBeSRGB(surface->format);
            binding.view = surface ? Shim3DSurfaceViews_GetTexture(sid, srgb) : nullptr;
            marks.shaderResources[0] |= uint64_t{1} << slot.index;
            context->dirty.groups |= SHIM3D_DIRTY_SHADER_RESOURCES;
        }
        if (needsSampler) {
            // Without a surface the sampler is null, like the view, and the slot is still marked
            // so that the renderer drops what it had.
            binding.sampler =
                surface ? Shim3DLegacySamplers_Get(context->samplers.get(), stage) : nullptr;
            marks.samplers |= 1 << slot.index;
            context->dirty.groups |= SHIM3D_DIRTY_SAMPLERS;
        }
    }
}

// ---- All of it ----

void ApplyDepthRange(Shim3DContext* context, float minDepth, float maxDepth) {
    // Changes only the depth of the viewport, as its rectangle comes from ApplyState. Both the
    // guest's range and the forced 0..1 go through here.
    context->state.viewports[0].minDepth = minDepth;
    context->state.viewports[0].maxDepth = maxDepth;
    context->dirty.groups |= SHIM3D_DIRTY_VIEWPORTS;
    // Raises the count to cover viewport 0, and doesn't lower what is marked already.
    context->dirty.viewportCount = std::max<uint8_t>(context->dirty.viewportCount, 1);
}

// Widens the ranges that are still to be sent, as a draw that was given up may have left some: {4,
// 7} and {6, 9} become {4, 9}. A range with its lowest above its highest is empty, and min and max
// leave the other as it was.
void ApplyConstants(Shim3DDirtySet* dirty, const Changes& changes) {
    for (uint32_t stage = 0; stage < kSVGALegacyStages; stage++) {
        for (uint32_t type = 0; type < kSVGA3dConstantTypes; type++) {
            const Svga3dRange& from = changes.constants[stage][type];
            Svga3dRange& into = dirty->constantRanges[stage][type];
            into = {std::min(into.lowest, from.lowest), std::max(into.highest, from.highest)};
        }
    }
    dirty->groups |= SHIM3D_DIRTY_CONSTANTS;
}

// Brings the context's draw state up to date with what the guest has changed, and collects the
// marks in context.dirty until a draw or clear hands them to the renderer. Later steps use flags
// that earlier ones set, so the order matters.
void ApplyState(Shim3DContext* context, const State& from, const Changes& changes) {
    // Adds the groups left by destroyed objects, once. They come without masks of single states,
    // which is why hasRenderStates looks at the guest's groups alone.
    const uint32_t groups = changes.groups | std::exchange(context->pendingLegacyDirty, 0);
    const bool hasRenderStates = changes.groups & SVGA_LEGACY_DIRTY_RENDER_STATES;
    Shim3DDrawState& state = context->state;
    Shim3DDirtySet& dirty = context->dirty;

    if (groups & SVGA_LEGACY_DIRTY_CONSTANTS) {
        ApplyConstants(&dirty, changes);
    }
    // While the sample counts don't match, the targets are looked at each time, even if nothing in
    // them is marked.
    bool needsTargets = groups & SVGA_LEGACY_DIRTY_RENDER_TARGETS || context->sampleMismatch;
    if (hasRenderStates) {
        ApplyRenderStates(context, from, changes);
        const bool srgbWrite = from.RenderStateF(SVGA3D_RS_OUTPUT_GAMMA) > 1;
        // sRGB encoding is a matter of the view's format. Crossing the limit of 1 therefore needs
        // other views of the same targets, though a gamma going from 2.2 to 1.8 doesn't.
        needsTargets |= srgbWrite != context->srgbWrite;
        needsTargets |=
            context->dummyColor1x1 && changes.HasRenderState(SVGA3D_RS_COLOR_WRITE_ENABLE);
        // Has to be stored before ApplyRenderTargets, which picks the views by it.
        context->srgbWrite = srgbWrite;
    }
    // A context starts without a blend state, so the first call fetches one even if the guest
    // hasn't set a blend value.
    if (!state.blendState || (hasRenderStates && kBlendStates.HasChanged(changes))) {
        state.blendState = Shim3DLegacyBlendStates_Get(from);
        dirty.groups |= SHIM3D_DIRTY_BLEND_STATE;
    }
    // The guest has two groups for what is a single viewport here, so a change of either writes it
    // whole.
    if (groups & (SVGA_LEGACY_DIRTY_VIEWPORT | SVGA_LEGACY_DIRTY_DEPTH_RANGE)) {
        state.viewports[0].x = static_cast<float>(from.viewport.x);
        state.viewports[0].y = static_cast<float>(from.viewport.y);
        state.viewports[0].width = static_cast<float>(from.viewport.width);
        state.viewports[0].height = static_cast<float>(from.viewport.height);
        ApplyDepthRange(context, from.depthRange[0], from.depthRange[1]);
        // The guest's range has just replaced a forced one. Shim3D_DrawPrimitives sees from this
        // that it must force 0..1 again for transformed vertices.
        context->depthRangeForced = false;
    }
    if (groups & SVGA_LEGACY_DIRTY_SCISSOR) {
        const Svga3dRect& rect = from.scissorRect;
        // The guest gives a corner and a size, the renderer takes edges: x 10, y 20, width 30 and
        // height 40 become 10, 20, 40, 60.
        state.scissorRects[0] = {static_cast<int32_t>(rect.x), static_cast<int32_t>(rect.y),
                                 static_cast<int32_t>(rect.x + rect.width),
                                 static_cast<int32_t>(rect.y + rect.height)};
        dirty.groups |= SHIM3D_DIRTY_SCISSOR_RECTS;
        dirty.scissorCount = std::max<uint8_t>(dirty.scissorCount, 1);
    }
    if (needsTargets) {
        ApplyRenderTargets(context, from);
    }
    // New targets may have another depth format, which changes the scale of the bias even when the
    // guest's bias is the same.
    if (needsTargets || (hasRenderStates && kDepthBiasStates.HasChanged(changes))) {
        ApplyDepthBias(context, from);
    }
    if (groups & SVGA_LEGACY_DIRTY_TEXTURE_STAGES) {
        ApplyTextures(context, from, changes);
    }
    if (groups & SVGA_LEGACY_DIRTY_CLIP_PLANES && shim3D.caps.clipPlanes) {
        state.clipPlanes = from.clipPlanes;
        dirty.groups |= SHIM3D_DIRTY_CLIP_PLANES;
    }
}

// What draws and clears begin with.
Shim3DContext& Prepare(uint32_t cid, const State& state, const Changes& changes,
                       std::span<const MKSRenderVertexDecl> decls, bool isTransformed,
                       uint32_t primitiveType) {
    // Lets the key code ask about textures without knowing of the renderer or its surfaces. A
    // surface that doesn't exist has format 0.
    static constexpr StateFFPTextureQueries kTextureQueries = {
        .dimension = [](uint32_t sid) { return shim3D.ops->GetSurfaceDimension(sid); },
        .format =
            [](uint32_t sid) {
                const MKSRenderSurface* surface = MKSRenderOps_GetSurface(sid);
                return surface ? surface->format : 0;
            },
    };
    // Comes first: it makes this context the current one, and the program pointers in shim3D
    // belong to the current context.
    Shim3DContext& context = Shim3DPrograms_SetContext(cid);
    // Points to the caller's state, which therefore has to outlive the draw or clear. It is set
    // anew each time, so a pointer from an earlier call isn't used.
    context.state.legacyState = &state;
    context.state.vertexConstantOverrides = {};
    // Comes before ApplyState, which takes views and samplers from these caches and binds them.
    Shim3DSurfaceViews_MakeRoom(context.samplers.get());
    // The keys say which programs are needed. The context is told of a change only when a key
    // really differs, so draws with the same keys keep their programs.
    if (StateFFP_UpdateKeys(state, decls, isTransformed, changes, kTextureQueries, primitiveType,
                            shim3D.caps, &context.keys)) {
        Shim3DPrograms_KeysChanged(&context);
    }
    ApplyState(&context, state, changes);
    // Matrices derived from the transforms are kept between draws, and have to be dropped when a
    // transform changes.
    if (changes.groups & SVGA_LEGACY_DIRTY_TRANSFORMS) {
        StateFFP_InitMatrixCache(&context.matrixCache);
    }
    Shim3DPrograms_Invalidate(&context, changes.groups);
    return context;
}

// ---- Vertices ----

constexpr uint32_t kUsagePosition = 0;
constexpr uint32_t kUsageTransformedPosition = 9;

// By the type of a vertex declaration.
constexpr SVGA3dFormat kElementFormats[] = {
    SVGA3D_R32_FLOAT,          SVGA3D_R32G32_FLOAT,       SVGA3D_R32G32B32_FLOAT,
    SVGA3D_R32G32B32A32_FLOAT, SVGA3D_B8G8R8A8_UNORM,     SVGA3D_R8G8B8A8_UINT,
    SVGA3D_R16G16_SINT,        SVGA3D_R16G16B16A16_SINT,  SVGA3D_R8G8B8A8_UNORM,
    SVGA3D_R16G16_SNORM,       SVGA3D_R16G16B16A16_SNORM, SVGA3D_R16G16_UNORM,
    SVGA3D_R16G16B16A16_UNORM, SVGA3D_R10G10B10A2_UINT,   SVGA3D_R10G10B10A2_UNORM,
    SVGA3D_R16G16_FLOAT,       SVGA3D_R16G16B16A16_FLOAT};

// A vertex stream's divisor.
constexpr uint32_t kDivisorInstanceData = 1u << 31;
constexpr uint32_t kDivisorIndexedData = 1u << 30;
// The low 30 bits, as the two flags take the upper two: 2^30 - 1.
constexpr uint32_t kDivisorValue = kDivisorIndexedData - 1;

// Instances to draw; empty for a plain draw.
std::optional<uint32_t> CountInstances(std::span<const uint32_t> divisors) {
    // A stream with the indexed flag says how often the geometry is repeated: 0x40000064 means
    // 100. One with the instance flag alone counts as 1, so {0x40000064, 0x80000001} gives 100.
    // The result is at least 1 once a flag is seen, and empty if there is none.
    std::optional<uint32_t> count;
    for (uint32_t divisor : divisors) {
        if (divisor & (kDivisorInstanceData | kDivisorIndexedData)) {
            count = std::max(count.value_or(1),
                             divisor & kDivisorIndexedData ? divisor & kDivisorValue : 1);
        }
    }
    return count;
}

void ApplyVertices(Shim3DContext* context, std::span<const MKSRenderVertexDecl> decls,
                   std::span<const uint32_t> divisors, bool isTransformed) {
    // Each declaration gets an input slot of its own, even if several read the same surface. Its
    // offset goes into the buffer binding, so the offset in the element is 0. The layout in the
    // context is rewritten in place for each draw.
    Shim3DElementLayout& layout = context->legacyLayout;
    Shim3DDrawState& state = context->state;
    // Declarations beyond what the layout can hold are dropped.
    const uint32_t count = std::min<size_t>(decls.size(), SHIM3D_MAX_ELEMENTS);
    bool hasPosition = false;
    for (uint32_t i = 0; i < count; i++) {
        const MKSRenderVertexDecl& decl = decls[i];
        uint32_t usage = decl.usage;
        // The vertex programs look for a position by the plain usage. The first transformed
        // position with index 0 takes its place, and a second one keeps its own usage.
        if (isTransformed && !hasPosition && usage == kUsageTransformedPosition &&
            decl.usageIndex == 0) {
            usage = kUsagePosition;
            hasPosition = true;
        }
        // There may be fewer divisors than declarations. The rest are ordinary vertex data.
        const uint32_t divisor = i < divisors.size() ? divisors[i] : 0;
        // 0x80000001 is instance data that advances by one element for each instance. The indexed
        // flag alone leaves a stream as vertex data.
        const bool isInstanceData = divisor & kDivisorInstanceData;
        layout.elements[i] = {
            .inputSlot = i,
            .alignedByteOffset = 0,
            .format = decl.type < std::size(kElementFormats) ? kElementFormats[decl.type]
                                                             : SVGA3D_FORMAT_INVALID,
            .inputSlotClass = isInstanceData,
            .instanceDataStepRate = isInstanceData ? divisor & kDivisorValue : 0,
            .inputRegister = Shim3DPrograms_FindInput(usage, decl.usageIndex),
        };
        state.vertexBuffers[i] = {decl.surfaceId, decl.stride, decl.offset};
    }
    layout.count = count;
    // Unbinds the slots that the last draw used beyond these. After a draw with 5 streams, one
    // with 3 clears slots 3 and 4 and marks 5 slots, so that the renderer hears of them.
    for (uint32_t i = count; i < context->legacyStreamCount; i++) {
        state.vertexBuffers[i] = {MKS_RENDER_NO_ID, 0, 0};
    }
    context->dirty.groups |=
        SHIM3D_DIRTY_INPUT_BUFFERS | SHIM3D_DIRTY_ELEMENT_LAYOUT | SHIM3D_DIRTY_TOPOLOGY;
    context->dirty.vertexBufferCount = std::max(count, context->legacyStreamCount);
    // Only after the marked count above, which still needs the number of the last draw.
    context->legacyStreamCount = count;
    // The pointer is the same from draw to draw although the contents change, so a renderer can't
    // tell by comparing it. The layout group is marked above for that reason.
    state.elementLayout = &layout;
}

// Lists need all corners of each primitive, strips and fans share them: two triangles are 6
// vertices as a list and 4 as a strip. An unknown type gives 0.
uint32_t CountVertices(const MKSRenderPrimitiveRange& range) {
    const uint32_t n = range.primitiveCount;
    switch (range.primitiveType) {
        case SVGA3D_PRIMITIVE_TRIANGLELIST:
            return n * 3;
        case SVGA3D_PRIMITIVE_POINTLIST:
            return n;
        case SVGA3D_PRIMITIVE_LINELIST:
            return n * 2;
        case SVGA3D_PRIMITIVE_LINESTRIP:
            return n + 1;
        case SVGA3D_PRIMITIVE_TRIANGLESTRIP:
        case SVGA3D_PRIMITIVE_TRIANGLEFAN:
            return n + 2;
        default:
            return 0;
    }
}

// False for an index size that there isn't.
bool BindIndexes(Shim3DContext* context, const MKSRenderPrimitiveRange& range) {
    // Stays like this for a range without indexes, which unbinds the buffer of an earlier one.
    SVGADXIndexBuffer buffer = {MKS_RENDER_NO_ID, 0, 0, 0};
    if (range.indexSurfaceId != MKS_RENDER_NO_ID) {
        // Refused before the context is touched, so the old binding stays in place and DrawRange
        // gives up this range alone.
        if (range.indexStride != 2 && range.indexStride != 4) {
            return false;
        }
        buffer = {range.indexSurfaceId, range.indexStride, range.indexOffset,
                  range.indexStride == 2 ? SVGA3D_R16_UINT : SVGA3D_R32_UINT};
    }
    context->state.indexBuffer = buffer;
    context->dirty.groups |= SHIM3D_DIRTY_INPUT_BUFFERS;
    return true;
}

// Points that a geometry program enlarges are triangles by the time they are filled.
uint8_t FillMode(const Shim3DFixedState& fixed, const State& state, uint32_t primitiveType) {
    // Starts from the guest's mode, not from the field in fixed, which may hold the result for an
    // earlier range. In point mode the enlarged triangles would show up as their corners, so they
    // are filled: a point list of size 4 without wide points gets kFillSolid whatever the guest's
    // mode.
    const uint8_t mode = state.renderStates[SVGA3D_RS_FILL_MODE];
    const bool arePointsEmulated = (!shim3D.caps.pointSprites && fixed.pointSpriteEnable) ||
                                   (!shim3D.caps.widePoints && fixed.pointSize > 1);
    return arePointsEmulated && (primitiveType == SVGA3D_PRIMITIVE_POINTLIST || mode == kFillPoint)
               ? kFillSolid
               : mode;
}

// Does what depends on the type and indexes of a range, after Shim3D_DrawPrimitives has done what
// they share. Ranges of one call may differ in type, so topology, programs and fill mode are
// compared and, where needed, changed for each.
void DrawRange(uint32_t cid, Shim3DContext* context, const State& from,
               const MKSRenderPrimitiveRange& range, std::optional<uint32_t> instances) {
    Shim3DDrawState& state = context->state;
    if (state.topology != range.primitiveType) {
        state.topology = range.primitiveType;
        context->dirty.groups |= SHIM3D_DIRTY_TOPOLOGY;
    }
    // Prepare made the keys for the first range. A later one of another class, say lines after
    // triangles, needs other programs, which have to be chosen before they are validated.
    if (context->keys.geometry.primClass != StateFFP_PrimClass(range.primitiveType)) {
        StateFFP_SetPrimClass(&context->keys, StateFFP_PrimClass(range.primitiveType));
        Shim3DPrograms_KeysChanged(context);
    }
    // Also when an earlier range of this kind had no programs.
    if (!Shim3DPrograms_Validate(context, from)) {
        return;
    }
    if (!BindIndexes(context, range)) {
        return;
    }
    // Set after the programs and indexes are known to be there. The field is compared first, so
    // ranges of the same kind don't mark the fixed state again.
    const uint8_t fillMode = FillMode(state.fixed, from, range.primitiveType);
    if (state.fixed.fillMode != fillMode) {
        state.fixed.fillMode = fillMode;
        context->dirty.MarkFixed(SHIM3D_FILL_MODE);
    }

    // The renderer gets the dirty set by pointer along with the state. indexBias is added to
    // indexes in an indexed draw, and is the first vertex in one without indexes.
    const Shim3DOps& ops = *shim3D.ops;
    const uint32_t count = CountVertices(range);
    const bool isIndexed = range.indexSurfaceId != MKS_RENDER_NO_ID;
    if (isIndexed && instances) {
        ops.DrawIndexedInstanced(cid, state, &context->dirty, count, *instances, 0, range.indexBias,
                                 0);
    } else if (isIndexed) {
        ops.DrawIndexed(cid, state, &context->dirty, count, 0, range.indexBias);
    } else if (instances) {
        ops.DrawInstanced(cid, state, &context->dirty, count, 1, range.indexBias, 0);
    } else {
        ops.Draw(cid, state, &context->dirty, count, range.indexBias);
    }
}

}  // namespace

void Shim3D_DrawPrimitives(uint32_t cid, const SVGALegacyContextState& state,
                           const SVGALegacyDirtySet& dirty,
                           std::span<const MKSRenderVertexDecl> decls, uint8_t flags,
                           std::span<const uint32_t> divisors,
                           std::span<const MKSRenderPrimitiveRange> ranges) {
    const bool isTransformed = flags != 0;
    // The type of the first range goes into the keys, and DrawRange corrects them for others.
    // Without ranges it is 0.
    Shim3DContext& context = Prepare(cid, state, dirty, decls, isTransformed,
                                     ranges.empty() ? 0 : ranges.front().primitiveType);
    // Without programs nothing can be drawn. What Prepare has changed stays marked in the context,
    // and goes to the renderer with the next draw or clear.
    if (!Shim3DPrograms_Validate(&context, state)) {
        return;
    }
    Shim3DFixedState& fixed = context.state.fixed;
    // Transformed vertices are clipped by depth only while the depth test is on, so that with the
    // test off their depth can't make them vanish. Other vertices are clipped in either case.
    const uint8_t depthClip = isTransformed ? fixed.depthEnable : 1;
    if (fixed.depthClipEnable != depthClip) {
        fixed.depthClipEnable = depthClip;
        context.dirty.MarkFixed(SHIM3D_DEPTH_CLIP_ENABLE);
    }
    // Transformed vertices carry their final depth, which the guest's range must not scale once
    // more. The viewport is changed only when switching between the two kinds, and the guest's
    // range is put back by the first draw of ordinary vertices.
    if (context.depthRangeForced != isTransformed) {
        context.depthRangeForced = isTransformed;
        ApplyDepthRange(&context, isTransformed ? 0 : state.depthRange[0],
                        isTransformed ? 1 : state.depthRange[1]);
    }
    ApplyVertices(&context, decls, divisors, isTransformed);
    const std::optional<uint32_t> instances = CountInstances(divisors);
    MKSRenderDrawProgress* const progress = mksRenderOps.drawProgress;
    // A draw that was broken off goes on with the range that was unfinished, not with the first,
    // or earlier ranges would be drawn twice. Without progress to keep it starts at 0.
    for (uint32_t i = progress ? progress->range : 0; i < ranges.size(); i++) {
        DrawRange(cid, &context, state, ranges[i], instances);
        if (progress && progress->isUnfinished) {
            // Stores the index of this range, not the next, as it still has work left. The caller
            // comes back with the same ranges.
            progress->range = i;
            return;
        }
    }
}

void Shim3D_ClearLegacy(uint32_t cid, const SVGALegacyContextState& state,
                        const SVGALegacyDirtySet& dirty, uint32_t flags, uint32_t color,
                        uint32_t stencil, float depth, std::span<const MKSRenderRect> rects) {
    // There are no vertices, so the declarations are empty and the primitive type is 0. The state
    // is still applied in full, since targets, viewport and scissor rectangle may have changed
    // since the last draw.
    Shim3DContext& context = Prepare(cid, state, dirty, {}, false, 0);
    std::array<float, 4> rgba = StateFFP_UnpackColor(color);
    // A clear runs no pixel program, so the conversion that the pixel key asks for is done on the
    // colour here. The key is up to date only after Prepare.
    if (flags & SHIM3D_CLEAR_COLOR && context.keys.pixel.outputGamma) {
        StateFFP_LinearToSRGB(&rgba);
    }
    shim3D.ops->Clear(cid, context.state, &context.dirty, flags, rgba, stencil, depth, rects);
}
