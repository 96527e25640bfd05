#include <algorithm>
#include <bit>
#include <cstring>
#include <map>
#include <type_traits>
#include <vector>

#include "lib/svga/svga3dState.h"
#include "mks/renderers/mksRenderGeneric.h"
#include "mks/renderers/mksRenderOps.h"
#include "mks/renderers/mksRenderRecordInt.h"

namespace {

constexpr uint32_t kNoContext = UINT32_MAX;

struct State {
    uint32_t dxContext = kNoContext;  // of the last record
    uint32_t numFences = 0;
    std::map<uint64_t, uint32_t> fences;  // the renderer's, and their numbers
};
State state;

const MKSRenderOpsTable& Real() { return mksRenderOps.installed; }

// ---- Records -----------------------------------------------------------------------------------

// Fields one after the other, as they are in memory. A list contributes its entries.
class Body {
  public:
    template <typename... Fields>
    explicit Body(const Fields&... fields) {
        (Add(fields), ...);
    }

    template <typename T>
    void Add(const T& field) {
        static_assert(std::is_trivially_copyable_v<T> && !std::is_pointer_v<T>);
        AddBytes(&field, sizeof field);
    }
    template <typename T>
    void Add(std::span<T> entries) {
        AddBytes(entries.data(), entries.size_bytes());
    }
    void AddBytes(const void* data, size_t size) {
        const auto* const from = static_cast<const uint8_t*>(data);
        bytes_.insert(bytes_.end(), from, from + size);
    }

    std::span<const uint8_t> Get() const { return bytes_; }
    std::span<const uint8_t> GetWords() {  // padded
        bytes_.resize((bytes_.size() + 3) / 4 * 4);
        return bytes_;
    }

  private:
    std::vector<uint8_t> bytes_;
};

template <typename... Fields>
void Command(uint32_t command, const Fields&... fields) {
    MKSRenderRecordWriteCommand(command, Body(fields...).GetWords());
}
template <typename... Fields>
void Own(MKSRecordKind kind, const Fields&... fields) {
    MKSRenderRecordWriteKind(kind, Body(fields...).Get());
}

struct Subresource {
    uint32_t surface;
    uint32_t index;
};
Subresource GetSubresource(const MKSRenderImageId& image) {
    const MKSRenderSurface* const surface = MKSRenderOps_GetSurface(image.surfaceId);
    return {image.surfaceId,
            image.face * (surface == nullptr ? 1 : surface->mipLevels) + image.mipLevel};
}

// A long draw is recorded with its last part.
bool IsDrawUnfinished() {
    return mksRenderOps.drawProgress != nullptr && mksRenderOps.drawProgress->isUnfinished;
}

// ---- Slots that follow a pattern ---------------------------------------------------------------

template <auto slot>
struct Op;
template <typename Result, typename... Args, Result (*MKSRenderOpsTable::*slot)(Args...)>
struct Op<slot> {
    // Not recorded.
    static Result Pass(Args... args) { return (Real().*slot)(args...); }
    // The record has the arguments in their order.
    template <uint32_t command>
    static Result Record(Args... args) {
        if constexpr (std::is_void_v<Result>) {
            (Real().*slot)(args...);
            Command(command, args...);
        } else {
            const Result result = (Real().*slot)(args...);
            Command(command, result, args...);  // the id, first
            return result;
        }
    }
    // The same in a record of its own kind.
    template <MKSRecordKind kind>
    static Result RecordOwn(Args... args) {
        (Real().*slot)(args...);
        Own(kind, args...);
    }
};

// ---- Pixels ------------------------------------------------------------------------------------

// An image's pixels without gaps between rows; `view` stays as it is.
std::vector<uint8_t> Pack(const Svga3dImageView& view, uint32_t* pitch) {
    const Svga3dImageView bytes = SVGA3dImage_AsBytes(view);
    *pitch = bytes.extent.width;
    std::vector<uint8_t> packed;
    packed.reserve(size_t{*pitch} * bytes.extent.height * bytes.extent.depth);
    for (uint32_t z = 0; z < bytes.extent.depth; z++) {
        for (uint32_t y = 0; y < bytes.extent.height; y++) {
            const uint8_t* const row =
                bytes.data + size_t{z} * bytes.slicePitch + size_t{y} * bytes.rowPitch;
            packed.insert(packed.end(), row, row + *pitch);
        }
    }
    return packed;
}

// The mode that reaches the renderer: it must wait for surfaces that screens are shown from.
uint32_t GetMapMode(const MKSRenderImageId& image, uint32_t mode) {
    const MKSRenderSurface* const surface = MKSRenderOps_GetSurface(image.surfaceId);
    const bool isScreen = surface != nullptr && surface->miscFlags & MKS_MISC_SCREEN_TARGET;
    return isScreen ? mode & ~uint32_t{MKS_MAP_NO_WAIT} : mode;
}

void RecordWrite(const Svga3dImageView& pixels, const MKSRenderImageId& image, uint32_t mode,
                 const MKSRenderCopyBox& box) {
    const uint32_t flags = (mode & MKS_MAP_DISCARD ? 1 : 0) | (mode & MKS_MAP_NO_WAIT ? 2 : 0);
    uint32_t pitch;
    const std::vector<uint8_t> packed = Pack(pixels, &pitch);
    Own(MKSRecordKind::WriteImage, image, flags, box, pitch, static_cast<uint32_t>(packed.size()),
        std::span(packed));
}

void RecordUnmap(const MKSRenderImageMap& map) {
    MKSRenderBox box = map.box;
    if (box.width == 0) {
        box = {0, 0, 0, map.extent.width, map.extent.height, map.extent.depth};
    }
    if (map.mode & MKS_MAP_WRITE) {
        const MKSRenderCopyBox copy = {box.x,     box.y, box.z, box.width, box.height,
                                       box.depth, 0,     0,     0};
        RecordWrite(map, map.image, map.mode, copy);
    } else {
        Own(MKSRecordKind::ReadMap, map.image, box);
    }
}

void WriteSurfaceBox(const MKSRenderImageMap& src, const MKSRenderImageId& dst, uint32_t mode,
                     const MKSRenderCopyBox& box) {
    Real().WriteSurfaceBox(src, dst, mode, box);
    RecordWrite(src, dst, mode, box);
}

void WriteImages(std::span<const MKSRenderImageMap> src, const MKSRenderImageId& dst) {
    Real().WriteImages(src, dst);
    uint32_t pitch = 0;
    std::vector<uint8_t> all;
    for (const MKSRenderImageMap& image : src) {
        const std::vector<uint8_t> packed = Pack(image, &pitch);
        all.insert(all.end(), packed.begin(), packed.end());
    }
    Own(MKSRecordKind::WriteImages, dst, pitch, static_cast<uint32_t>(all.size()), std::span(all));
}

void ReadbackImage(const MKSRenderImageId& src, std::span<const MKSRenderImageMap> dst) {
    Real().ReadbackImage(src, dst);
    Own(MKSRecordKind::ReadbackImage, src);
}

void MapImage(const MKSRenderImageId& image, uint32_t mode, MKSRenderImageMap* map) {
    Real().MapImage(image, GetMapMode(image, mode), map);
}
void UnmapImage(MKSRenderImageMap* map) {
    RecordUnmap(*map);
    Real().UnmapImage(map);
}
void MapImageBox(const MKSRenderImageId& image, const MKSRenderBox& box, uint32_t mode,
                 MKSRenderImageMap* map) {
    Real().MapImageBox(image, box, GetMapMode(image, mode), map);
}
void UnmapImageBox(MKSRenderImageMap* map) {
    RecordUnmap(*map);
    Real().UnmapImageBox(map);
}

// ---- Surfaces and 2D ---------------------------------------------------------------------------

void DefineSurface(uint32_t sid, const MKSRenderSurface& surface, void* memory) {
    Real().DefineSurface(sid, surface, memory);
    const uint64_t flags = MKSRenderOps_SurfaceFlagsToSVGA(surface.flags) |
                           MKSRenderOps_BindKindToSVGA(surface.bindKind) |
                           MKSRenderOps_UsageKindToSVGA(surface.usageKind) |
                           MKSRenderOps_MiscFlagsToSVGA(surface.miscFlags);
    const bool generatesMips = surface.miscFlags & MKS_MISC_GENERATE_MIPMAPS;
    const uint32_t samples = surface.miscFlags & MKS_MISC_MULTISAMPLE ? surface.sampleCount : 0;
    Command(1239, sid, flags, surface.format, generatesMips ? 1 : surface.mipLevels, samples,
            surface.samplePattern, surface.qualityLevel, 0, surface.extent, surface.arraySize);
}

void CopyWithinSurface(const MKSRenderImageId& image, const MKSRenderCopyBox& box) {
    Real().CopyWithinSurface(image, box);
    Command(1042, image, image, box);
}

void BasicBitBlt(const MKSRenderImageId& src, const MKSRenderImageId& dst, uint16_t op,
                 const MKSRenderCopyBox& box) {
    Real().BasicBitBlt(src, dst, op, box);
    Own(MKSRecordKind::BasicBitBlt, src, dst, uint32_t{op}, box);
}

void LogicOpsBitBlt(const MKSRenderImageId& src, const MKSRenderImageId& dst, uint16_t op,
                    const MKSRenderCopyBox& box) {
    Real().LogicOpsBitBlt(src, dst, op, box);
    Command(1259, src, dst, uint32_t{op}, box);
}

void LogicOpsColorFill(const MKSRenderImageId& dst, uint16_t op, uint32_t color,
                       const MKSRenderRect& rect) {
    Real().LogicOpsColorFill(dst, op, color, rect);
    Command(1262, dst, uint32_t{op}, color, rect);
}

void DebugMarker(const char* text) {
    Real().DebugMarker(text);
    const std::span<const char> characters(text, strlen(text));
    Own(MKSRecordKind::DebugMarker, static_cast<uint32_t>(characters.size()), characters);
}

bool QueryFeature(uint32_t feature) {
    // Sharing surfaces with others would get past the recorder.
    constexpr uint32_t kSharing[] = {3, 4};
    return std::find(std::begin(kSharing), std::end(kSharing), feature) == std::end(kSharing) &&
           Real().QueryFeature(feature);
}

// ---- Fences ------------------------------------------------------------------------------------
//
// Some are older than the recording and have no number.

uint64_t CreateFence() {
    const uint64_t fence = Real().CreateFence();
    state.fences[fence] = ++state.numFences;
    Own(MKSRecordKind::CreateFence, state.numFences);
    return fence;
}

void ForgetFence(uint64_t fence) {
    if (const auto entry = state.fences.find(fence); entry != state.fences.end()) {
        Own(MKSRecordKind::DestroyFence, entry->second);
        state.fences.erase(entry);
    }
}

void DestroyFence(uint64_t fence) {
    Real().DestroyFence(fence);
    ForgetFence(fence);
}

bool IsFenceSignalled(uint64_t fence) {
    const bool isSignalled = Real().IsFenceSignalled(fence);
    if (isSignalled) {
        ForgetFence(fence);
    }
    return isSignalled;
}

// ---- Legacy contexts ---------------------------------------------------------------------------

void RecordConstants(uint32_t cid, const SVGALegacyContextState& context,
                     const SVGALegacyDirtySet& dirty) {
    for (uint32_t stage = 0; stage < kSVGALegacyShaderStages; stage++) {
        const SVGALegacyConstants& constants = context.constants[stage];
        for (uint32_t type = 0; type < kSVGA3dConstantTypes; type++) {
            const Svga3dRange range = dirty.constants[stage][type];
            if (range.lowest > range.highest) {
                continue;
            }
            Body body(cid, range.lowest, stage + 1, type);
            for (auto i = static_cast<size_t>(range.lowest);
                 i <= static_cast<size_t>(range.highest); i++) {
                if (type == 0) {
                    body.Add(constants.floats[i]);
                } else if (type == 1) {
                    body.Add(constants.ints[i]);
                } else {
                    body.Add(std::array<uint32_t, 4>{constants.bools[i]});
                }
            }
            MKSRenderRecordWriteCommand(1062, body.Get());
        }
    }
}

void RecordSamplerStates(uint32_t cid, const SVGALegacyContextState& context,
                         const SVGALegacyDirtySet& dirty) {
    Body textures(cid);
    for (uint32_t stage = 0; stage < kSVGA3dTextureStages; stage++) {
        for (uint64_t left = dirty.textureStates[stage]; left != 0; left &= left - 1) {
            const auto index = static_cast<uint32_t>(std::countr_zero(left));
            textures.Add(std::array{stage, index, context.textureStages[stage][index]});
        }
    }
    MKSRenderRecordWriteCommand(1051, textures.Get());
}

void RecordRenderStates(uint32_t cid, const SVGALegacyContextState& context,
                        const SVGALegacyDirtySet& dirty) {
    Body states(cid);
    for (uint32_t index = 0; index < kSVGA3dRenderStates; index++) {
        if (dirty.HasRenderState(index)) {
            states.Add(std::array{index, context.renderStates[index]});
        }
    }
    MKSRenderRecordWriteCommand(1049, states.Get());
}

void RecordLights(uint32_t cid, const SVGALegacyContextState& context,
                  const SVGALegacyDirtySet& dirty) {
    for (uint32_t i = 0; i < kSVGA3dLights; i++) {
        if (dirty.lightData >> i & 1) {
            Command(1053, cid, i, context.lights[i].data);
        }
        if (dirty.lightEnable >> i & 1) {
            Command(1054, cid, i, context.lights[i].enabled);
        }
    }
}

void RecordLegacyState(uint32_t cid, const SVGALegacyContextState& context,
                       const SVGALegacyDirtySet& dirty) {
    const auto has = [&](SVGALegacyDirtyGroup group) { return (dirty.groups & group) != 0; };
    for (uint32_t stage = 0; stage < kSVGALegacyShaderStages && has(SVGA_LEGACY_DIRTY_SHADERS);
         stage++) {
        Command(1061, cid, stage + 1, context.shaders[stage].id);
    }
    if (has(SVGA_LEGACY_DIRTY_CONSTANTS)) {
        RecordConstants(cid, context, dirty);
    }
    if (has(SVGA_LEGACY_DIRTY_TEXTURE_STAGES)) {
        RecordSamplerStates(cid, context, dirty);
    }
    if (has(SVGA_LEGACY_DIRTY_RENDER_STATES)) {
        RecordRenderStates(cid, context, dirty);
    }
    for (uint32_t i = 1; i < kSVGA3dTransforms && has(SVGA_LEGACY_DIRTY_TRANSFORMS); i++) {
        Command(1047, cid, i, context.transforms[i]);
    }
    if (has(SVGA_LEGACY_DIRTY_LIGHTS)) {
        RecordLights(cid, context, dirty);
    }
    if (has(SVGA_LEGACY_DIRTY_MATERIAL)) {
        Command(1052, cid, context.materialFace, context.material);
    }
    for (uint32_t i = 0; i < kSVGA3dRenderTargets && has(SVGA_LEGACY_DIRTY_RENDER_TARGETS); i++) {
        Command(1050, cid, i, context.renderTargets[i]);
    }
    for (uint32_t i = 0; i < kSVGA3dClipPlanes && has(SVGA_LEGACY_DIRTY_CLIP_PLANES); i++) {
        Command(1056, cid, i, context.clipPlanes[i]);
    }
    if (has(SVGA_LEGACY_DIRTY_DEPTH_RANGE)) {
        Command(1048, cid, context.depthRange);
    }
    if (has(SVGA_LEGACY_DIRTY_VIEWPORT)) {
        Command(1055, cid, context.viewport);
    }
    if (has(SVGA_LEGACY_DIRTY_SCISSOR)) {
        Command(1064, cid, context.scissorRect);
    }
}

void DrawPrimitives(uint32_t cid, const SVGALegacyContextState& context,
                    const SVGALegacyDirtySet& dirty, std::span<const MKSRenderVertexDecl> decls,
                    uint8_t flags, std::span<const uint32_t> divisors,
                    std::span<const MKSRenderPrimitiveRange> ranges) {
    Real().DrawPrimitives(cid, context, dirty, decls, flags, divisors, ranges);
    RecordLegacyState(cid, context, dirty);
    if (!IsDrawUnfinished()) {
        Command(1063, cid, static_cast<uint32_t>(decls.size()),
                static_cast<uint32_t>(ranges.size()), decls, ranges, divisors);
    }
}

void ClearLegacy(uint32_t cid, const SVGALegacyContextState& context,
                 const SVGALegacyDirtySet& dirty, uint32_t flags, uint32_t color, uint32_t stencil,
                 float depth, std::span<const MKSRenderRect> rects) {
    Real().ClearLegacy(cid, context, dirty, flags, color, stencil, depth, rects);
    RecordLegacyState(cid, context, dirty);
    Command(1057, cid, flags, color, depth, stencil, rects);
}

void DefineShader(uint32_t cid, uint32_t shader, uint32_t type, std::span<const uint8_t> bytecode) {
    Real().DefineShader(cid, shader, type, bytecode);
    Command(1059, cid, shader, type + 1, bytecode);
}

void DestroyShader(uint32_t cid, uint32_t shader, uint32_t type) {
    Real().DestroyShader(cid, shader, type);
    Command(1060, cid, shader, type + 1);
}

// ---- DX contexts -------------------------------------------------------------------------------

constexpr uint32_t kRecordedStages = 3;  // vertex, pixel, geometry

// Writes the ids from the first slot of the mask to its last.
template <size_t size>
void RecordSlots(uint32_t command, uint32_t stage, uint64_t mask, uint32_t firstSlot,
                 const std::array<uint32_t, size>& ids) {
    if (mask != 0) {
        const uint32_t first = firstSlot + static_cast<uint32_t>(std::countr_zero(mask));
        const uint32_t end = firstSlot + static_cast<uint32_t>(std::bit_width(mask));
        Command(command, first, stage + 1, std::span(ids).subspan(first, end - first));
    }
}

void RecordStage(const SVGADXContextState& context, const SVGADXDirtySet& dirty, uint32_t stage) {
    const SVGADXStage& bound = context.stages[stage];
    const SVGADXDirtySet::Slots& slots = dirty.slots[stage];
    for (uint32_t left = slots.constantBuffers; left != 0; left &= left - 1) {
        const auto slot = static_cast<uint32_t>(std::countr_zero(left));
        Command(1148, slot, stage + 1, bound.constantBuffers[slot]);
    }
    for (uint32_t half = 0; half < slots.shaderResources.size(); half++) {
        RecordSlots(1149, stage, slots.shaderResources[half], 64 * half,
                    bound.shaderResourceViewIds);
    }
    if (dirty.stages >> stage & 1) {
        Command(1150, bound.shaderId, stage + 1);
    }
    RecordSlots(1151, stage, slots.samplers, 0, bound.samplerIds);
}

void RecordDXState(uint32_t cid, const SVGADXContextState& context, const SVGADXDirtySet& dirty) {
    if (state.dxContext != cid) {
        state.dxContext = cid;
        Own(MKSRecordKind::DXContext, cid);
    }
    const auto has = [&](SVGADXDirtyGroup group) { return (dirty.groups & group) != 0; };
    for (uint32_t stage = 0; stage < kRecordedStages; stage++) {
        RecordStage(context, dirty, stage);
    }
    if (has(SVGADX_DIRTY_INPUT_BUFFERS)) {
        const SVGADXIndexBuffer& index = context.indexBuffer;
        Command(1158, 0, std::span(context.vertexBuffers).first(dirty.vertexBufferCount));
        Command(1159, index.surfaceId, index.format, index.offset);
    }
    if (has(SVGADX_DIRTY_ELEMENT_LAYOUT)) {
        Command(1157, context.elementLayoutId);
    }
    if (has(SVGADX_DIRTY_TOPOLOGY)) {
        Command(1160, context.topology);
    }
    if (has(SVGADX_DIRTY_BLEND_STATE)) {
        Command(1162, context.blendStateId, context.blendFactor, context.sampleMask);
    }
    if (has(SVGADX_DIRTY_DEPTH_STENCIL_STATE)) {
        Command(1163, context.depthStencilStateId, context.stencilRef);
    }
    if (has(SVGADX_DIRTY_RASTERIZER_STATE)) {
        Command(1164, context.rasterizerStateId);
    }
    if (has(SVGADX_DIRTY_RENDER_TARGETS)) {
        Command(1161, context.depthStencilViewId,
                std::span(context.renderTargetViewIds).first(dirty.renderTargetCount));
    }
    if (has(SVGADX_DIRTY_UA_VIEWS)) {
        Command(1250, context.uaViewSpliceIndex,
                std::span(context.uaViewIds).first(dirty.uaViewCount));
    }
    if (has(SVGADX_DIRTY_STREAM_OUTPUT)) {
        Command(1206, context.streamOutputId);
        Own(MKSRecordKind::StreamOutTargets, context.streamOutTargetIds);
    }
    if (has(SVGADX_DIRTY_VIEWPORTS)) {
        Command(1174, cid, std::span(context.viewports).first(dirty.viewportCount));
    }
    if (has(SVGADX_DIRTY_SCISSOR_RECTS)) {
        Command(1175, 1175, std::span(context.scissorRects).first(dirty.scissorCount));
    }
    if (has(SVGADX_DIRTY_PREDICATION)) {
        Command(1172, context.predicationQueryId, context.predicateValue);
    }
}

// Operations on a context: the record has what follows the context's state.
template <auto slot>
struct ContextOp;
template <typename... Args, void (*MKSRenderOpsTable::*slot)(uint32_t, const SVGADXContextState&,
                                                             const SVGADXDirtySet&, Args...)>
struct ContextOp<slot> {
    template <uint32_t command>
    static void Record(uint32_t cid, const SVGADXContextState& context, const SVGADXDirtySet& dirty,
                       Args... args) {
        RecordDXState(cid, context, dirty);
        (Real().*slot)(cid, context, dirty, args...);
        if (!IsDrawUnfinished()) {
            Command(command, args...);
        }
    }
};

void DXPredResolveCopy(uint32_t cid, const SVGADXContextState& context, const SVGADXDirtySet& dirty,
                       const MKSRenderImageId& dst, const MKSRenderImageId& src, uint32_t format) {
    RecordDXState(cid, context, dirty);
    Real().DXPredResolveCopy(cid, context, dirty, dst, src, format);
    Command(1241, GetSubresource(dst), GetSubresource(src), format);
}

void DXResolveCopy(const MKSRenderImageId& dst, const MKSRenderImageId& src, uint32_t format) {
    Real().DXResolveCopy(dst, src, format);
    Command(1240, GetSubresource(dst), GetSubresource(src), format);
}

void DXPresentBlt(const MKSRenderImageId& src, const MKSRenderImageId& dst,
                  const MKSRenderBox& srcBox, const MKSRenderBox& dstBox, uint32_t mode) {
    Real().DXPresentBlt(src, dst, srcBox, dstBox, mode);
    Command(1180, GetSubresource(src), GetSubresource(dst), srcBox, dstBox, mode);
}

void DXTransferFromBuffer(uint32_t src, uint32_t srcOffset, uint32_t srcPitch,
                          uint32_t srcSlicePitch, const MKSRenderImageId& dst,
                          const MKSRenderBox& dstBox) {
    Real().DXTransferFromBuffer(src, srcOffset, srcPitch, srcSlicePitch, dst, dstBox);
    Command(1210, src, srcOffset, srcPitch, srcSlicePitch, GetSubresource(dst), dstBox);
}

void DXPredTransferFromBuffer(uint32_t cid, const SVGADXContextState& context,
                              const SVGADXDirtySet& dirty, uint32_t src, uint32_t srcOffset,
                              uint32_t srcPitch, uint32_t srcSlicePitch,
                              const MKSRenderImageId& dst, const MKSRenderBox& dstBox) {
    RecordDXState(cid, context, dirty);
    Real().DXPredTransferFromBuffer(cid, context, dirty, src, srcOffset, srcPitch, srcSlicePitch,
                                    dst, dstBox);
    Command(1215, src, srcOffset, srcPitch, srcSlicePitch, GetSubresource(dst), dstBox);
}

uint32_t DXDefineShader(uint32_t type, std::span<const uint8_t> bytecode) {
    const uint32_t shader = Real().DXDefineShader(type, bytecode);
    Own(MKSRecordKind::DXDefineShader, shader, type + 1, uint16_t{0},
        static_cast<uint32_t>(bytecode.size()), bytecode);
    return shader;
}

uint32_t DXDefineBlendState(const MKSRenderBlendState& blend) {
    const uint32_t id = Real().DXDefineBlendState(blend);
    struct Target {  // as the guest's command has it
        MKSRenderBlendTarget state;
        uint16_t reserved;
    };
    static_assert(sizeof(Target) == 12);
    std::array<Target, 8> targets;
    std::ranges::transform(blend.targets, targets.begin(), [](const MKSRenderBlendTarget& state) {
        return Target{state, 0};
    });
    Command(1193, id, blend.alphaToCoverageEnable, blend.independentBlendEnable, uint16_t{0},
            targets);
    return id;
}

uint32_t DXDefineStreamOutput(std::span<const MKSRenderStreamOutputEntry> entries,
                              uint32_t stride) {
    constexpr size_t kMaxEntries = 64;
    const uint32_t id = Real().DXDefineStreamOutput(entries, stride);
    std::array<MKSRenderStreamOutputEntry, kMaxEntries> all{};
    std::copy_n(entries.begin(), std::min(entries.size(), kMaxEntries), all.begin());
    constexpr std::array<uint32_t, 4> kRest{};  // further strides, and the rasterized stream
    Command(1204, id, static_cast<uint32_t>(entries.size()), all, stride, kRest);
    return id;
}

uint32_t DXCreateQuery(uint32_t cid, uint32_t type, uint32_t flags, const void* result) {
    const uint32_t query = Real().DXCreateQuery(cid, type, flags, result);
    const std::span<const uint8_t> start(static_cast<const uint8_t*>(result),
                                         result == nullptr ? 0 : SVGA3dQuery_ResultSize(type));
    Own(MKSRecordKind::DXCreateQuery, cid, query, type, flags, start);
    return query;
}

// ---- Video -------------------------------------------------------------------------------------

bool VideoDecodeFrame(uint32_t decoder, const MKSRenderImageId& target,
                      std::span<const MKSRenderVideoBuffer> buffers, uint32_t flags,
                      std::span<const MKSRenderImageId> references) {
    constexpr size_t kMaxReferences = 16;
    const bool isDone = Real().VideoDecodeFrame(decoder, target, buffers, flags, references);
    std::array<Subresource, kMaxReferences> all;
    all.fill({MKS_RENDER_NO_ID, 0});
    std::transform(references.begin(),
                   references.begin() + std::min(references.size(), kMaxReferences), all.begin(),
                   GetSubresource);
    Command(1232, decoder, GetSubresource(target), all, buffers);
    return isDone;
}

bool VideoDecoderQuery(uint32_t decoder, const MKSRenderImageId& target,
                       std::span<const MKSRenderVideoData> data, uint32_t flags) {
    const bool isDone = Real().VideoDecoderQuery(decoder, target, data, flags);
    Body body(decoder, target, flags, static_cast<uint32_t>(data.size()));
    for (const MKSRenderVideoData& entry : data) {
        body.Add(std::array{entry.type, entry.size, entry.numMacroblocks, uint32_t{0}});
        body.AddBytes(entry.data, entry.size);
    }
    MKSRenderRecordWriteKind(MKSRecordKind::VideoData, body.Get());
    return isDone;
}

bool VideoProcessorBlt(uint32_t processor, const MKSRenderImageId& dst,
                       std::span<const MKSRenderVideoStream> streams,
                       std::span<const MKSRenderImageId> images) {
    const bool isDone = Real().VideoProcessorBlt(processor, dst, streams, images);
    constexpr std::array<uint8_t, 65> kParameters{};  // the renderers have none
    constexpr std::array<uint8_t, 3> kPadding{};
    Body body(processor, kParameters, GetSubresource(dst), kPadding);
    for (size_t i = 0; i < std::min(streams.size(), images.size()); i++) {
        body.Add(GetSubresource(images[i]));
        body.Add(streams[i]);
    }
    MKSRenderRecordWriteCommand(1233, body.GetWords());
    return isDone;
}

#define PASS(name) .name = Op<&MKSRenderOpsTable::name>::Pass
#define RECORD(name, command) .name = Op<&MKSRenderOpsTable::name>::Record<command>
#define RECORD_OWN(name) .name = Op<&MKSRenderOpsTable::name>::RecordOwn<MKSRecordKind::name>
#define RECORD_CONTEXT(name, command) .name = ContextOp<&MKSRenderOpsTable::name>::Record<command>

}  // namespace

void MKSRenderRecordOps_Reset() { state = {}; }

const MKSRenderOpsTable MKSRenderOpsRecord = {
    RECORD(CreateContext, 1045),
    RECORD(DestroyContext, 1046),
    .DefineSurface = DefineSurface,
    RECORD(DestroySurface, 1041),
    PASS(ClearSurface),
    RECORD(SurfaceCopy, 1042),
    .CopyWithinSurface = CopyWithinSurface,
    RECORD_OWN(PaletteBlit),
    RECORD(ZeroSurface, 1255),
    RECORD(SurfaceStretchBlt, 1043),
    PASS(ScaledBlit),
    RECORD_OWN(ColorKeyBlit),
    PASS(ScreenRegionRead),
    RECORD(GenerateMipmaps, 1071),
    .WriteSurfaceBox = WriteSurfaceBox,
    .ReadSurfaceBox = MKSRenderGeneric<MKSRenderOpsRecord>::ReadSurfaceBox,
    .WriteImages = WriteImages,
    .ReadbackImage = ReadbackImage,
    .MapImage = MapImage,
    .UnmapImage = UnmapImage,
    .MapImageBox = MapImageBox,
    .UnmapImageBox = UnmapImageBox,
    .DefineShader = DefineShader,
    .DestroyShader = DestroyShader,
    .QueryFeature = QueryFeature,
    .DrawPrimitives = DrawPrimitives,
    .ClearLegacy = ClearLegacy,
    PASS(CreateQuery),
    PASS(BeginQuery),
    PASS(EndQuery),
    PASS(GetQueryResult),
    PASS(DestroyQuery),
    .CreateFence = CreateFence,
    .DestroyFence = DestroyFence,
    .IsFenceSignalled = IsFenceSignalled,
    .LogicOpsBitBlt = LogicOpsBitBlt,
    .BasicBitBlt = BasicBitBlt,
    RECORD(LogicOpsTransBlt, 1260),
    RECORD(LogicOpsStretchBlt, 1261),
    .LogicOpsColorFill = LogicOpsColorFill,
    RECORD_OWN(FillRect),
    RECORD(LogicOpsAlphaBlend, 1263),
    RECORD_OWN(BasicAlphaBlend),
    RECORD(LogicOpsClearTypeBlend, 1264),
    .DebugMarker = DebugMarker,
    .FillSurfaceOnes = MKSRenderGeneric<MKSRenderOpsRecord>::FillSurfaceOnes,
    RECORD(DXDefineContext, 1143),
    RECORD(DXDestroyContext, 1144),
    RECORD_CONTEXT(DXDraw, 1152),
    RECORD_CONTEXT(DXDrawIndexed, 1153),
    RECORD_CONTEXT(DXDrawInstanced, 1154),
    RECORD_CONTEXT(DXDrawIndexedInstanced, 1155),
    RECORD_CONTEXT(DXDrawAuto, 1156),
    RECORD_CONTEXT(DXClearRenderTargetView, 1176),
    RECORD_CONTEXT(DXClearDepthStencilView, 1177),
    RECORD_CONTEXT(DXClearUAViewUint, 1247),
    RECORD_CONTEXT(DXClearUAViewFloat, 1248),
    RECORD_CONTEXT(DXPredCopyRegion, 1178),
    RECORD_CONTEXT(DXPredCopy, 1179),
    RECORD_CONTEXT(DXPredConvertRegion, 1242),
    RECORD_CONTEXT(DXPredConvert, 1243),
    .DXResolveCopy = DXResolveCopy,
    .DXPredResolveCopy = DXPredResolveCopy,
    .DXPresentBlt = DXPresentBlt,
    RECORD_CONTEXT(DXGenMips, 1181),
    .DXTransferFromBuffer = DXTransferFromBuffer,
    .DXPredTransferFromBuffer = DXPredTransferFromBuffer,
    RECORD(DXDefineShaderResourceView, 1185),
    RECORD(DXDestroyShaderResourceView, 1186),
    RECORD(DXDefineRenderTargetView, 1187),
    RECORD(DXDestroyRenderTargetView, 1188),
    RECORD(DXDefineDepthStencilView, 1189),
    RECORD(DXDestroyDepthStencilView, 1190),
    RECORD(DXDefineUAView, 1245),
    RECORD(DXDestroyUAView, 1246),
    RECORD(DXDefineElementLayout, 1191),
    RECORD(DXDestroyElementLayout, 1192),
    .DXDefineBlendState = DXDefineBlendState,
    RECORD(DXDestroyBlendState, 1194),
    RECORD(DXDefineDepthStencilState, 1195),
    RECORD(DXDestroyDepthStencilState, 1196),
    RECORD(DXDefineRasterizerState, 1197),
    RECORD(DXDestroyRasterizerState, 1198),
    RECORD(DXDefineSamplerState, 1199),
    RECORD(DXDestroySamplerState, 1200),
    .DXDefineShader = DXDefineShader,
    RECORD_OWN(DXDestroyShader),
    .DXDefineStreamOutput = DXDefineStreamOutput,
    RECORD(DXDestroyStreamOutput, 1205),
    .SetBufferStreamOutState =
        Op<&MKSRenderOpsTable::SetBufferStreamOutState>::RecordOwn<MKSRecordKind::StreamOutState>,
    PASS(GetBufferStreamOutState),
    .DXCreateQuery = DXCreateQuery,
    RECORD(DXBeginQuery, 1169),
    RECORD(DXEndQuery, 1170),
    PASS(DXGetQueryResult),
    RECORD_OWN(DXDestroyQuery),
    RECORD(CreateVideoDecoder, 1228),
    RECORD(DestroyVideoDecoder, 1229),
    .VideoDecodeFrame = VideoDecodeFrame,
    .VideoDecoderQuery = VideoDecoderQuery,
    RECORD(CreateVideoProcessor, 1230),
    RECORD(DestroyVideoProcessor, 1231),
    .VideoProcessorBlt = VideoProcessorBlt,
};
