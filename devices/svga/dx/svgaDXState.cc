// State objects of DX contexts: element layouts, blend, depth-stencil and rasterizer states, and
// samplers. Numbers are Direct3D's, as svga3dNames.h has some of them.
#include <algorithm>

#include "devices/svga/dx/svgaDXKind.h"
#include "devices/svga/objects/svga3d.h"
#include "devices/svga/objects/svga3dGuestCaps.h"

namespace {

// Stricter than a truth test: 2 is refused, so that later code can rely on exactly 0 or 1.
bool IsFlag(uint32_t value) { return value <= 1; }
// Enumerations begin with 1.
bool IsOneOf(uint32_t value, uint32_t last) { return value - 1 < last; }

bool HasCap(uint32_t index) { return SVGA3d_GetDevCap(index) != 0; }

// ---- Element layouts ---------------------------------------------------------------------------

bool CheckElementLayout(uint32_t id, const SVGADXElementLayoutEntry& entry) {
    // The record must carry its own index as its id. The bound on numElements has to come before
    // the loop below, which uses it to find the end of the range.
    if (entry.id != id || entry.numElements > kSVGADXMaxElements) {
        return false;
    }
    const uint32_t registers = HasCap(SVGA3D_CAP_SM41) ? 32 : 16;
    const SVGA3dFormatSupport& formats = svga3dGuestCaps.formats;
    // Only the first numElements are looked at, and a layout with none of them passes.
    return std::all_of(
        entry.elements.begin(), entry.elements.begin() + entry.numElements,
        [&](const MKSRenderInputElement& element) {
            // The format number is checked for validity before it serves as an index into the two
            // format sets, so this order must stay. The format has to be both supported and usable
            // in vertex buffers.
            return element.inputSlot < kSVGADXVertexBuffers && element.inputRegister < registers &&
                   SVGA3dFormat_IsValid(element.format) && formats.supported.test(element.format) &&
                   formats.vertexBuffer.test(element.format) && IsFlag(element.inputSlotClass);
        });
}

// An empty record is marked by a special id here, not by a zero field as with the other kinds
// below.
bool IsElementLayoutDefined(const uint8_t* entry) {
    return svgaDXKind::Read<SVGADXElementLayoutEntry>(entry).id != kSVGA3dNoId;
}

uint32_t DefineElementLayout(const SVGADXObject& object, uint32_t) {
    const auto entry = object.As<SVGADXElementLayoutEntry>();
    // The span points into the local copy of the record, so it holds only for the length of this
    // call.
    return mksRenderOps.active.DXDefineElementLayout({entry.elements.data(), entry.numElements});
}

// ---- Blend states ------------------------------------------------------------------------------

constexpr uint32_t kBlendFactors = 19;
// Used with IsOneOf, so 1 to 5 pass; 0 wraps round in its subtraction and fails.
constexpr uint32_t kBlendOps = 5;
// Logic operations count from 0, unlike blend factors and operations, so they are compared with <
// instead of IsOneOf: 0 to 15 pass.
constexpr uint32_t kLogicOps = 16;
// As a write mask 0 is valid too, for a target that is bound but not written.
constexpr uint32_t kAllChannels = 15;

// Factors and operations must be in range even if blendEnable is 0. IsBlendStateDefined relies on
// this, as no accepted state can have a srcBlend of 0. The capability for logic operations is
// asked for only when the target enables them.
bool CheckBlendTarget(const MKSRenderBlendTarget& target) {
    return IsFlag(target.blendEnable) && IsOneOf(target.srcBlend, kBlendFactors) &&
           IsOneOf(target.destBlend, kBlendFactors) && IsOneOf(target.blendOp, kBlendOps) &&
           IsOneOf(target.srcBlendAlpha, kBlendFactors) &&
           IsOneOf(target.destBlendAlpha, kBlendFactors) &&
           IsOneOf(target.blendOpAlpha, kBlendOps) &&
           target.renderTargetWriteMask <= kAllChannels && IsFlag(target.logicOpEnable) &&
           target.logicOp < kLogicOps &&
           (target.logicOpEnable == 0 || HasCap(SVGA3D_CAP_LOGIC_BLENDOPS));
}

// What only shader model 4.1 can set for each target.
bool HasSameBlend(const MKSRenderBlendTarget& a, const MKSRenderBlendTarget& b) {
    // Leaves out blendEnable and renderTargetWriteMask, which may differ between targets even
    // without shader model 4.1. CheckBlendState compares these two itself.
    return a.srcBlend == b.srcBlend && a.destBlend == b.destBlend && a.blendOp == b.blendOp &&
           a.srcBlendAlpha == b.srcBlendAlpha && a.destBlendAlpha == b.destBlendAlpha &&
           a.blendOpAlpha == b.blendOpAlpha && a.logicOpEnable == b.logicOpEnable &&
           a.logicOp == b.logicOp;
}

bool CheckBlendState(uint32_t, const SVGADXBlendStateEntry& entry) {
    // Each target is compared with this one, itself included. For target 0 that comes down to not
    // enabling blending and logic operations at once.
    const MKSRenderBlendTarget& first = entry.targets[0];
    const bool hasSM41 = HasCap(SVGA3D_CAP_SM41);
    return IsFlag(entry.alphaToCoverageEnable) && IsFlag(entry.independentBlendEnable) &&
           std::ranges::all_of(entry.targets, [&](const MKSRenderBlendTarget& target) {
               // Either all targets blend, those that do, or they use logic operations.
               const bool mixes =
                   (target.blendEnable != 0 && (target.logicOpEnable | first.logicOpEnable) != 0) ||
                   (first.blendEnable != 0 && target.logicOpEnable != 0);
               // Without shader model 4.1, a target 1 with another srcBlend than target 0 is
               // refused whatever the flags say. If only its write mask differs, say 7 against 15,
               // it passes when independentBlendEnable is 1 and fails when it is 0. With 4.1 none
               // of this is compared.
               const bool isAllowed =
                   hasSM41 || (HasSameBlend(target, first) &&
                               (entry.independentBlendEnable != 0 ||
                                (target.blendEnable == first.blendEnable &&
                                 target.renderTargetWriteMask == first.renderTargetWriteMask)));
               return CheckBlendTarget(target) && !mixes && isAllowed;
           });
}

// Blend factors begin with 1, so a zero in the first target can only mean an empty record.
bool IsBlendStateDefined(const uint8_t* entry) {
    return svgaDXKind::Read<SVGADXBlendStateEntry>(entry).targets[0].srcBlend != 0;
}

uint32_t DefineBlendState(const SVGADXObject& object, uint32_t) {
    const auto entry = object.As<SVGADXBlendStateEntry>();
    MKSRenderBlendState state = {.alphaToCoverageEnable = entry.alphaToCoverageEnable,
                                 .independentBlendEnable = entry.independentBlendEnable,
                                 .targets = {}};
    // The copy takes its length from the record alone, so state.targets must have room for all of
    // the record's targets.
    std::ranges::copy(entry.targets, state.targets.begin());
    return mksRenderOps.active.DXDefineBlendState(state);
}

// ---- Depth-stencil states ----------------------------------------------------------------------

constexpr uint32_t kComparisons = 8;
// Stencil operations and comparisons both run from 1 to 8.
constexpr uint32_t kStencilOps = 8;

// Both faces are checked in full even if stencilEnable, frontEnable or backEnable is 0, so a guest
// has to fill in valid values for tests it doesn't use. The same goes for depthFunc, whose zero
// marks an empty record in svgaDXDepthStencilKind.
bool CheckDepthStencil(uint32_t, const SVGADXDepthStencilEntry& entry) {
    return IsFlag(entry.depthEnable) && IsFlag(entry.depthWriteMask) &&
           IsOneOf(entry.depthFunc, kComparisons) && IsFlag(entry.stencilEnable) &&
           IsFlag(entry.frontEnable) && IsFlag(entry.backEnable) &&
           IsOneOf(entry.frontStencilFailOp, kStencilOps) &&
           IsOneOf(entry.frontStencilDepthFailOp, kStencilOps) &&
           IsOneOf(entry.frontStencilPassOp, kStencilOps) &&
           IsOneOf(entry.frontStencilFunc, kComparisons) &&
           IsOneOf(entry.backStencilFailOp, kStencilOps) &&
           IsOneOf(entry.backStencilDepthFailOp, kStencilOps) &&
           IsOneOf(entry.backStencilPassOp, kStencilOps) &&
           IsOneOf(entry.backStencilFunc, kComparisons);
}

// The record goes to the renderer as it is, so its layout is also that of the renderer's argument.
uint32_t DefineDepthStencil(const SVGADXObject& object, uint32_t) {
    return mksRenderOps.active.DXDefineDepthStencilState(object.As<SVGADXDepthStencilEntry>());
}

// ---- Rasterizer states -------------------------------------------------------------------------

bool CheckRasterizerState(uint32_t, const SVGADXRasterizerStateEntry& entry) {
    // Fill and cull modes both run from 1 to 3.
    constexpr uint32_t kModes = 3;
    // 2: for all but lines.
    const uint32_t maxMultisample = HasCap(SVGA3D_CAP_SM41) ? 2 : 1;
    const MKSRenderRasterizerState& state = entry.state;
    // multisampleEnable is no plain flag: 2 passes too, but only with shader model 4.1. The width
    // test is written as a negation, so it accepts 0 and also NaN, which lineWidth >= 0 would
    // refuse. With stippling off, factor and pattern must both be 0: a pattern of 0xFF passes only
    // if lineStippleEnable is 1.
    return IsOneOf(state.fillMode, kModes) && IsOneOf(state.cullMode, kModes) &&
           IsFlag(state.frontCounterClockwise) && IsFlag(state.provokingVertexLast) &&
           IsFlag(state.depthClipEnable) && IsFlag(state.scissorEnable) &&
           state.multisampleEnable <= maxMultisample && IsFlag(state.antialiasedLineEnable) &&
           !(state.lineWidth < 0) && IsFlag(state.lineStippleEnable) &&
           (state.lineStippleEnable != 0 ||
            (state.lineStippleFactor == 0 && state.lineStipplePattern == 0));
}

// Cull modes begin with 1 and CheckRasterizerState refuses 0, so a zero here marks an empty
// record.
bool IsRasterizerStateDefined(const uint8_t* entry) {
    return svgaDXKind::Read<SVGADXRasterizerStateEntry>(entry).state.cullMode != 0;
}

uint32_t DefineRasterizerState(const SVGADXObject& object, uint32_t) {
    MKSRenderRasterizerState state = object.As<SVGADXRasterizerStateEntry>().state;
    // A guest may ask for the last vertex without the capability: CheckRasterizerState accepts the
    // flag, and it is dropped here instead of failing the definition. Only the local copy changes,
    // so the guest's record keeps its value.
    if (!HasCap(SVGA3D_CAP_DX_PROVOKING_VERTEX)) {
        state.provokingVertexLast = 0;
    }
    return mksRenderOps.active.DXDefineRasterizerState(state);
}

// ---- Samplers ----------------------------------------------------------------------------------

bool CheckSampler(uint32_t, const SVGADXSamplerEntry& entry) {
    // Address modes 1 to 6 pass. The comparison must be valid whatever the filter is, since a zero
    // comparisonFunc stands for an empty record.
    constexpr uint32_t kAddressModes = 6;
    return IsOneOf(entry.addressU, kAddressModes) && IsOneOf(entry.addressV, kAddressModes) &&
           IsOneOf(entry.addressW, kAddressModes) && IsOneOf(entry.comparisonFunc, kComparisons);
}

uint32_t DefineSampler(const SVGADXObject& object, uint32_t) {
    const auto entry = object.As<SVGADXSamplerEntry>();
    // Values are handed over field by field without conversion, in the guest's own numbering.
    return mksRenderOps.active.DXDefineSamplerState({
        .filter = entry.filter,
        .addressU = entry.addressU,
        .addressV = entry.addressV,
        .addressW = entry.addressW,
        .maxAnisotropy = entry.maxAnisotropy,
        .comparisonFunc = entry.comparisonFunc,
        .mipLODBias = entry.mipLODBias,
        .borderColor = entry.borderColor,
        .minLOD = entry.minLOD,
        .maxLOD = entry.maxLOD,
    });
}

// Samplers are bound by stage and slot, so both indexes count here, unlike in the kinds above that
// have one binding for the whole context.
uint32_t& SamplerOf(SVGADXContextState* state, uint32_t stage, uint32_t slot) {
    return state->stages[stage].samplerIds[slot];
}
// The object isn't needed, as only the change is noted and nothing of the sampler is kept in the
// stage.
void SamplerChanged(SVGADXContext* context, uint32_t stage, uint32_t slot, const SVGADXObject*) {
    context->dirty.groups |= SVGADX_DIRTY_SAMPLERS;
    // One bit for each slot within its stage: slot 5 sets 32 in that stage's mask and leaves other
    // stages alone.
    context->dirty.slots[stage].samplers |= 1 << slot;
}

}  // namespace

// Like the other states here, layouts have no load step: the record is complete in itself, so
// define can follow check directly.
const SVGADXKind svgaDXElementLayoutKind = {
    .maxRecords = 256,
    .memoryCategory = OvhdUser_SvgaDXElementLayoutTable,
    .prepared = SVGADX_PREPARED_INPUT,
    .stages = 1,
    .slots = 1,
    .binding = svgaDXKind::Only<&SVGADXContextState::elementLayoutId>,
    .changed = svgaDXKind::MarkGroup<SVGADX_DIRTY_ELEMENT_LAYOUT>,
    .isDefined = IsElementLayoutDefined,
    .check = svgaDXKind::Check<SVGADXElementLayoutEntry, CheckElementLayout>,
    .load = nullptr,
    .define = DefineElementLayout,
    .destroy = &MKSRenderOpsTable::DXDestroyElementLayout,
};

// One blend state holds for all render targets of the context, hence a single stage and slot.
const SVGADXKind svgaDXBlendStateKind = {
    .maxRecords = 256,
    .memoryCategory = OvhdUser_SvgaDXBlendStateTable,
    .prepared = SVGADX_PREPARED_BLENDSTATE,
    .stages = 1,
    .slots = 1,
    .binding = svgaDXKind::Only<&SVGADXContextState::blendStateId>,
    .changed = svgaDXKind::MarkGroup<SVGADX_DIRTY_BLEND_STATE>,
    .isDefined = IsBlendStateDefined,
    .check = svgaDXKind::Check<SVGADXBlendStateEntry, CheckBlendState>,
    .load = nullptr,
    .define = DefineBlendState,
    .destroy = &MKSRenderOpsTable::DXDestroyBlendState,
};

const SVGADXKind svgaDXDepthStencilKind = {
    .maxRecords = 256,
    .memoryCategory = OvhdUser_SvgaDXDepthStencilTable,
    .prepared = SVGADX_PREPARED_DEPTHSTENCIL,
    .stages = 1,
    .slots = 1,
    .binding = svgaDXKind::Only<&SVGADXContextState::depthStencilStateId>,
    .changed = svgaDXKind::MarkGroup<SVGADX_DIRTY_DEPTH_STENCIL_STATE>,
    .isDefined =
        svgaDXKind::IsNotZero<SVGADXDepthStencilEntry, &SVGADXDepthStencilEntry::depthFunc>,
    .check = svgaDXKind::Check<SVGADXDepthStencilEntry, CheckDepthStencil>,
    .load = nullptr,
    .define = DefineDepthStencil,
    .destroy = &MKSRenderOpsTable::DXDestroyDepthStencilState,
};

// Needs its own isDefined function because cullMode lies in the nested state, not directly in the
// record.
const SVGADXKind svgaDXRasterizerStateKind = {
    .maxRecords = 256,
    .memoryCategory = OvhdUser_SvgaDXRasterizerStateTable,
    .prepared = SVGADX_PREPARED_RASTERIZERSTATE,
    .stages = 1,
    .slots = 1,
    .binding = svgaDXKind::Only<&SVGADXContextState::rasterizerStateId>,
    .changed = svgaDXKind::MarkGroup<SVGADX_DIRTY_RASTERIZER_STATE>,
    .isDefined = IsRasterizerStateDefined,
    .check = svgaDXKind::Check<SVGADXRasterizerStateEntry, CheckRasterizerState>,
    .load = nullptr,
    .define = DefineRasterizerState,
    .destroy = &MKSRenderOpsTable::DXDestroyRasterizerState,
};

// The only kind here with a binding for each pair of stage and slot, which is why it has its own
// binding and changed functions instead of the shared templates.
const SVGADXKind svgaDXSamplerKind = {
    .maxRecords = 4096,
    .memoryCategory = OvhdUser_SvgaDXSamplerTable,
    .prepared = SVGADX_PREPARED_SAMPLERS,
    .stages = kSVGADXShaderTypes,
    .slots = kSVGADXSamplers,
    .binding = SamplerOf,
    .changed = SamplerChanged,
    .isDefined = svgaDXKind::IsNotZero<SVGADXSamplerEntry, &SVGADXSamplerEntry::comparisonFunc>,
    .check = svgaDXKind::Check<SVGADXSamplerEntry, CheckSampler>,
    .load = nullptr,
    .define = DefineSampler,
    .destroy = &MKSRenderOpsTable::DXDestroySamplerState,
};
