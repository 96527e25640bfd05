// What a DX context binds: surfaces, views, shaders and state objects, and the values beside them.
//
// Commands act on the context that their buffer names. A list of bindings is taken up to the first
// that can't be bound.
#include <algorithm>
#include <cstring>

#include "devices/svga/cmd/svgaCommand.h"
#include "devices/svga/dx/svgaDX.h"
#include "devices/svga/dx/svgaDXQuery.h"
#include "devices/svga/objects/svgaSurface.h"
#include "mks/main/mksLocks.h"
#include "mks/renderers/mksRenderOps.h"

namespace {

using Words = std::span<const uint32_t>;

// Shader types count from 1. For 0 the unsigned subtraction wraps to UINT32_MAX, so one comparison
// refuses both 0 and anything above kSVGADXShaderTypes. Callers rely on this before they use type
// - 1 as an index or hand the type on as a stage.
bool IsShaderType(uint32_t type) { return type - 1 < kSVGADXShaderTypes; }

// Whether `count` places from `first` on are among `size`.
bool IsRange(uint32_t first, size_t count, uint32_t size) {
    // Written without first + count, which could wrap for a large `first`. The subtraction can't
    // wrap, because first <= size is tested before it. With size 16 and first 14, a count of 2
    // passes and 3 fails. An empty range passes even at first == size.
    return first <= size && count <= size - first;
}

// Binds one object to a slot, or unbinds the slot when the id is kSVGA3dNoId. The lookup comes
// before the bind, so an unknown id returns false with the slot as it was.
bool BindObject(SVGADXContext* context, SVGACOTableType type, uint32_t stage, uint32_t slot,
                uint32_t id) {
    if (id != kSVGA3dNoId && SVGADXObject_Get(*context, type, id) == nullptr) {
        return false;
    }
    SVGADXObject_Bind(context, type, stage, slot, id);
    return true;
}

// A surface that may be bound in this way. Null for kSVGA3dNoId, which unbinds.
struct Bindable {
    SVGASurface* surface;
    // To be tested before `surface` is used. A surface that exists but lacks the bind flag gives a
    // non-null pointer with isValid false, and an unbind gives null with isValid true.
    bool isValid;
    // Reads hostSid at the time of the call, not at the time of the lookup. SetStreamOutTargets
    // depends on that, since it realizes the surface in between.
    uint32_t HostSid() const { return surface == nullptr ? kSVGA3dNoId : surface->hostSid; }
};
Bindable FindSurface(uint32_t sid, SVGA3dSurfaceFlags bind) {
    if (sid == kSVGA3dNoId) {
        return {nullptr, true};
    }
    SVGASurface* const surface = SVGASurface_GetActive(sid);
    return {surface, surface != nullptr && surface->Has(bind)};
}

// ---- Stages ------------------------------------------------------------------------------------

struct SetSingleConstantBuffer {
    uint32_t slot;
    uint32_t type;  // SVGA3dShaderType
    uint32_t sid;
    uint32_t offset;
    uint32_t size;
};
// The surface's bind flag and the range of offset and size are checked separately, and both must
// pass before the context changes. kSVGA3dNoId passes the flag check, so for an unbind it is the
// range check that still decides.
SVGACmdStatus SetConstantBuffer(const SetSingleConstantBuffer& c) {
    SVGADXContext* const context = SVGADX_GetCurrentContext();
    if (context == nullptr || c.slot >= kSVGADXConstantBuffers || !IsShaderType(c.type) ||
        !FindSurface(c.sid, SVGA3D_SURFACE_BIND_CONSTANT_BUFFER).isValid ||
        !SVGADX_IsConstantBufferValid(c.sid, c.offset, c.size)) {
        return SVGACmdStatus::Refused;
    }
    // The stage goes before the slot here, the reverse of their order in the command. Both are
    // plain integers, so a swap would compile.
    SVGADXContext_SetConstantBuffer(context, c.type, c.slot, c.sid, c.offset, c.size);
    return SVGACmdStatus::Done;
}

struct SetBufferOffset {
    uint32_t slot;
    uint32_t offset;
};
// Moves the window of a buffer that is already bound, with the surface and size kept. It fills in
// a whole SetSingleConstantBuffer and runs it through SetConstantBuffer, so the new offset is
// checked together with the old size. The stage is a template argument and needs no check of its
// own.
template <SVGA3dShaderType type>
SVGACmdStatus SetConstantBufferOffset(const SetBufferOffset& c) {
    SVGADXContext* const context = SVGADX_GetCurrentContext();
    if (context == nullptr || c.slot >= kSVGADXConstantBuffers) {
        return SVGACmdStatus::Refused;
    }
    // The per-stage arrays count from 0 and the shader types from 1, hence type - 1. The surface
    // id comes from `ids`, which holds ids as commands give them; `state` holds the size.
    const uint32_t sid = context->ids.stages[type - 1].constantBuffers[c.slot].surfaceId;
    const uint32_t size = context->state.stages[type - 1].constantBuffers[c.slot].size;
    // With no surface bound there is nothing to move, so the command is refused and not treated as
    // an unbind.
    return sid == kSVGA3dNoId ? SVGACmdStatus::Refused
                              : SetConstantBuffer({c.slot, type, sid, c.offset, size});
}

struct SetOfStage {
    uint32_t first;
    uint32_t type;  // SVGA3dShaderType
};
// Binds a run of slots in one stage, starting at c.first. The whole range is checked before the
// first bind, so a list that is too long changes nothing.
template <SVGACOTableType kind, uint32_t slots>
SVGACmdStatus SetObjectsOfStage(const SetOfStage& c, Words ids) {
    SVGADXContext* const context = SVGADX_GetCurrentContext();
    if (context == nullptr || !IsShaderType(c.type) || !IsRange(c.first, ids.size(), slots)) {
        return SVGACmdStatus::Refused;
    }
    for (uint32_t i = 0; i < ids.size(); i++) {
        // A bad id stops the list but doesn't undo it. With first = 2 and three ids of which the
        // second is unknown, slot 2 has its new object while slots 3 and 4 keep what they had.
        if (!BindObject(context, kind, c.type, c.first + i, ids[i])) {
            return SVGACmdStatus::Refused;
        }
    }
    return SVGACmdStatus::Done;
}
// Differs from the shared handler only for an empty list, which is refused here; SetObjectsOfStage
// would accept it as long as c.first is within range.
SVGACmdStatus SetSamplers(const SetOfStage& c, Words ids) {
    return ids.empty() ? SVGACmdStatus::Refused
                       : SetObjectsOfStage<SVGA_COTABLE_SAMPLER, kSVGADXSamplers>(c, ids);
}

struct SetShader {
    uint32_t id;
    uint32_t type;  // SVGA3dShaderType
};
// Does its own lookup in place of BindObject, because it needs the shader's entry as well as its
// existence. The id kSVGA3dNoId skips the lookup and unbinds the stage.
SVGACmdStatus BindShader(const SetShader& c) {
    SVGADXContext* const context = SVGADX_GetCurrentContext();
    if (context == nullptr || !IsShaderType(c.type)) {
        return SVGACmdStatus::Refused;
    }
    if (c.id != kSVGA3dNoId) {
        const SVGADXObject* const shader = SVGADXObject_Get(*context, SVGA_COTABLE_DXSHADER, c.id);
        // The entry's type must match the stage named by the command. Otherwise a pixel shader,
        // say, could end up bound as the vertex shader. The null test has to come first.
        if (shader == nullptr || shader->As<SVGADXShaderEntry>().type != c.type) {
            return SVGACmdStatus::Refused;
        }
    }
    // A stage has one shader, so the slot is always 0.
    SVGADXObject_Bind(context, SVGA_COTABLE_DXSHADER, c.type, 0, c.id);
    return SVGACmdStatus::Done;
}

// ---- State objects -----------------------------------------------------------------------------

struct ObjectId {
    uint32_t id;
};
// For kinds that belong to no shader stage and have a single place in the context. They are bound
// as stage 1, slot 0, as are the blend state, the depth-stencil state and the depth-stencil view
// below.
template <SVGACOTableType kind>
SVGACmdStatus SetObject(const ObjectId& c) {
    SVGADXContext* const context = SVGADX_GetCurrentContext();
    return SVGACmd_DoneIf(context != nullptr && BindObject(context, kind, 1, 0, c.id));
}

struct BlendState {
    uint32_t id;
    std::array<float, 4> factor;
    uint32_t sampleMask;
};
SVGACmdStatus SetBlendState(const BlendState& c) {
    SVGADXContext* const context = SVGADX_GetCurrentContext();
    // The bind is part of the test, so a refused id leaves the blend factor and sample mask
    // untouched along with the object.
    if (context == nullptr || !BindObject(context, SVGA_COTABLE_BLENDSTATE, 1, 0, c.id)) {
        return SVGACmdStatus::Refused;
    }
    context->state.blendFactor = c.factor;
    context->state.sampleMask = c.sampleMask;
    return SVGACmdStatus::Done;
}

struct DepthStencilState {
    uint32_t id;
    uint32_t stencilRef;
};
SVGACmdStatus SetDepthStencilState(const DepthStencilState& c) {
    SVGADXContext* const context = SVGADX_GetCurrentContext();
    if (context == nullptr || !BindObject(context, SVGA_COTABLE_DEPTHSTENCIL, 1, 0, c.id)) {
        return SVGACmdStatus::Refused;
    }
    // Reached only once the object is bound, so the reference value never changes without it.
    context->state.stencilRef = c.stencilRef;
    return SVGACmdStatus::Done;
}

// ---- Input -------------------------------------------------------------------------------------

struct FirstSlot {
    uint32_t first;
};
SVGACmdStatus SetVertexBuffers(const FirstSlot& c, Words more) {
    constexpr size_t kWords = sizeof(Svga3dVertexBuffer) / sizeof(uint32_t);
    // Rounds down: with three words to a buffer, seven words make two buffers and the last word is
    // ignored.
    const size_t count = more.size() / kWords;
    SVGADXContext* const context = SVGADX_GetCurrentContext();
    // Checked before the loop, so `slot` stays below kSVGADXVertexBuffers and can index both
    // arrays.
    if (context == nullptr || !IsRange(c.first, count, kSVGADXVertexBuffers)) {
        return SVGACmdStatus::Refused;
    }
    for (uint32_t i = 0; i < count; i++) {
        const uint32_t* const words = &more[i * kWords];
        const Svga3dVertexBuffer buffer = {words[0], words[1], words[2]};
        const Bindable bindable = FindSurface(buffer.surfaceId, SVGA3D_SURFACE_BIND_VERTEX_BUFFER);
        if (!bindable.isValid) {
            return SVGACmdStatus::Refused;
        }
        const uint32_t slot = c.first + i;
        // Each binding is kept twice: `ids` has the id from the command, and `state` has the
        // host's id, or kSVGA3dNoId for an unbind. The two must change together.
        context->ids.vertexBuffers[slot].surfaceId = buffer.surfaceId;
        context->state.vertexBuffers[slot] = {bindable.HostSid(), buffer.stride, buffer.offset};
        // Marked inside the loop and not after it, so that buffers taken before a refusal are
        // still marked as changed.
        context->dirty.groups |= SVGADX_DIRTY_INPUT_BUFFERS;
        // One past the highest slot changed so far, not the number of changes. Setting only slot 3
        // raises it to 4, and a later change to slot 0 leaves it at 4.
        context->dirty.vertexBufferCount =
            std::max(context->dirty.vertexBufferCount, static_cast<uint8_t>(slot + 1));
        context->prepared &= ~SVGADX_PREPARED_INPUT;
    }
    return SVGACmdStatus::Done;
}

struct IndexBuffer {
    uint32_t sid;
    uint32_t format;
    uint32_t offset;
};
SVGACmdStatus SetIndexBuffer(const IndexBuffer& c) {
    SVGADXContext* const context = SVGADX_GetCurrentContext();
    const Bindable bindable = FindSurface(c.sid, SVGA3D_SURFACE_BIND_INDEX_BUFFER);
    const uint32_t indexSize = SVGADX_IndexSizeOfFormat(c.format);
    // An unbind must have format and offset both zero. Otherwise the surface must allow use as an
    // index buffer, and the format must be one with a known index size; a size of 0 means it has
    // none.
    const bool isValid =
        c.sid == kSVGA3dNoId ? c.format == 0 && c.offset == 0 : bindable.isValid && indexSize != 0;
    if (context == nullptr || !isValid) {
        return SVGACmdStatus::Refused;
    }
    context->ids.indexBuffer.surfaceId = c.sid;
    // Keeps the index size next to the format it came from, so both must be replaced together.
    context->state.indexBuffer = {bindable.HostSid(), indexSize, c.offset, c.format};
    context->dirty.groups |= SVGADX_DIRTY_INPUT_BUFFERS;
    context->prepared &= ~SVGADX_PREPARED_INPUT;
    return SVGACmdStatus::Done;
}

struct Topology {
    uint32_t type;  // SVGA3dPrimitiveType
};
SVGACmdStatus SetTopology(const Topology& c) {
    SVGADXContext* const context = SVGADX_GetCurrentContext();
    // Only the upper end is checked, so type 0 is accepted too.
    if (context == nullptr || c.type > SVGA3D_PRIMITIVE_TRIANGLESTRIP_ADJ) {
        return SVGACmdStatus::Refused;
    }
    context->state.topology = c.type;
    context->dirty.groups |= SVGADX_DIRTY_TOPOLOGY;
    context->prepared &= ~SVGADX_PREPARED_TOPOLOGY;
    return SVGACmdStatus::Done;
}

// ---- Output ------------------------------------------------------------------------------------

struct RenderTargets {
    uint32_t depthStencilView;
};
SVGACmdStatus SetRenderTargets(const RenderTargets& c, Words views) {
    SVGADXContext* const context = SVGADX_GetCurrentContext();
    // The order matters: the number of views is tested before the depth-stencil view is bound, so
    // a list that is too long changes nothing.
    if (context == nullptr || views.size() > kSVGADXRenderTargets ||
        !BindObject(context, SVGA_COTABLE_DSVIEW, 1, 0, c.depthStencilView)) {
        return SVGACmdStatus::Refused;
    }
    for (uint32_t i = 0; i < views.size(); i++) {
        // By now the depth-stencil view is bound, and it stays so if a render target is refused,
        // as do the targets before the bad one. Slots past the end of the list aren't touched by
        // this loop.
        if (!BindObject(context, SVGA_COTABLE_RTVIEW, 1, i, views[i])) {
            return SVGACmdStatus::Refused;
        }
    }
    return SVGACmdStatus::Done;
}

// The leading word of commands whose list follows it. The handlers don't read it, but it has to be
// taken off so that the list starts at the right word.
struct Unused {
    uint32_t unused;
};

struct StreamOutTarget {
    uint32_t sid;
    uint32_t offset;  // kAppend: where the last draw ended
    uint32_t size;
};
SVGACmdStatus SetStreamOutTargets(const Unused&, Words more) {
    constexpr uint32_t kAppend = UINT32_MAX;
    constexpr size_t kWords = sizeof(StreamOutTarget) / sizeof(uint32_t);
    const size_t count = more.size() / kWords;
    SVGADXContext* const context = SVGADX_GetCurrentContext();
    if (context == nullptr || count > kSVGADXStreamOutTargets) {
        return SVGACmdStatus::Refused;
    }
    // Targets fill the slots from 0 up. The command has no first slot, unlike the one for vertex
    // buffers.
    for (uint32_t i = 0; i < count; i++) {
        const uint32_t* const words = &more[i * kWords];
        const StreamOutTarget target = {words[0], words[1], words[2]};
        const Bindable bindable = FindSurface(target.sid, SVGA3D_SURFACE_BIND_STREAM_OUTPUT);
        if (!bindable.isValid) {
            return SVGACmdStatus::Refused;
        }
        // An unbind has no surface to realize and no offset to set, so it goes straight to the
        // bookkeeping below.
        if (bindable.surface != nullptr) {
            // The end of the buffer counts as inside. With a width of 4096, offset 4096 passes and
            // 4097 is refused. kAppend is let through separately, as it is a marker and not a
            // position.
            const bool isInside = target.offset <= bindable.surface->extent.width;
            if ((target.offset != kAppend && !isInside) || !SVGASurface_Realize(bindable.surface)) {
                return SVGACmdStatus::Refused;
            }
            // Held to the end of this block, so it covers the render call alone and is taken anew
            // for each target. The surface has been realized before this, and its hostSid is read
            // only afterwards.
            const MKSLockScope lock;
            mksRenderOps.active.SetBufferStreamOutState(bindable.surface->hostSid,
                                                        {target.offset, {0, 0}, target.size});
        }
        context->ids.streamOutTargetIds[i] = target.sid;
        context->state.streamOutTargetIds[i] = bindable.HostSid();
        context->dirty.groups |= SVGADX_DIRTY_STREAM_OUTPUT;
        context->prepared &= ~SVGADX_PREPARED_STREAMOUTPUT;
    }
    return SVGACmdStatus::Done;
}

// Takes a whole list. What was in use behind it becomes zero.
template <typename Item>
void SetList(Words words, std::array<Item, kSVGADXViewports>* items, uint8_t* count,
             uint8_t* changedCount) {
    // Callers must have checked that the list fits in kSVGADXViewports. Nothing here does, and
    // both the narrowing and the copy below depend on it.
    const auto newCount = static_cast<uint8_t>(words.size_bytes() / sizeof(Item));
    memcpy(items->data(), words.data(), newCount * sizeof(Item));
    // Clears the entries that the old list used and the new one doesn't. Going from three items to
    // one zeroes items 1 and 2, and *changedCount becomes at least 3, so the cleared ones count as
    // changed too. This needs the old *count, which is therefore overwritten last.
    for (uint32_t i = newCount; i < *count; i++) {
        (*items)[i] = {};
    }
    *changedCount = std::max({*changedCount, newCount, *count});
    *count = newCount;
}

SVGACmdStatus SetViewports(const Unused&, Words words) {
    SVGADXContext* const context = SVGADX_GetCurrentContext();
    // Compares whole viewports, so a partial one at the end doesn't count, just as SetList leaves
    // it out.
    if (context == nullptr || words.size_bytes() / sizeof(SVGADXViewport) > kSVGADXViewports) {
        return SVGACmdStatus::Refused;
    }
    SetList(words, &context->state.viewports, &context->state.numViewports,
            &context->dirty.viewportCount);
    context->dirty.groups |= SVGADX_DIRTY_VIEWPORTS;
    return SVGACmdStatus::Done;
}

SVGACmdStatus SetScissorRects(const Unused&, Words words) {
    constexpr size_t kWords = sizeof(SVGADXScissorRect) / sizeof(uint32_t);
    SVGADXContext* const context = SVGADX_GetCurrentContext();
    if (context == nullptr || words.size() / kWords > kSVGADXViewports) {
        return SVGACmdStatus::Refused;
    }
    // Every rectangle is checked before any is stored, so one bad rectangle refuses the list as a
    // whole and the old one stays. The loop condition skips an incomplete rectangle at the end.
    for (size_t i = 0; i + kWords <= words.size(); i += kWords) {
        SVGADXScissorRect rect;
        memcpy(&rect, &words[i], sizeof rect);
        // Edges may coincide, which gives an empty rectangle; only reversed edges are refused.
        if (rect.right < rect.left || rect.bottom < rect.top) {
            return SVGACmdStatus::Refused;
        }
    }
    SetList(words, &context->state.scissorRects, &context->state.numScissorRects,
            &context->dirty.scissorCount);
    context->dirty.groups |= SVGADX_DIRTY_SCISSOR_RECTS;
    return SVGACmdStatus::Done;
}

struct Predication {
    uint32_t query;
    uint32_t value;
};
SVGACmdStatus SetPredication(const Predication& c) {
    SVGADXContext* const context = SVGADX_GetCurrentContext();
    if (context == nullptr || c.value > 1) {
        return SVGACmdStatus::Refused;
    }
    // Stays kSVGA3dNoId when the command names no query, which turns the predicate off. The value
    // is still stored in that case and still has to be 0 or 1.
    uint32_t hostId = kSVGA3dNoId;
    if (c.query != kSVGA3dNoId) {
        const SVGADXQuery* const query = SVGADXQuery_Get(*context, c.query);
        // The query must exist and be ready as a predicate before its host id is taken. Nothing in
        // the context has changed yet, so a refusal keeps the earlier predicate.
        if (query == nullptr || !query->IsReadyPredicate()) {
            return SVGACmdStatus::Refused;
        }
        hostId = query->hostId;
    }
    // As with buffers, `ids` gets the id from the command and `state` the host's.
    context->ids.predicationQueryId = c.query;
    context->state.predicationQueryId = hostId;
    context->state.predicateValue = c.value;
    context->dirty.groups |= SVGADX_DIRTY_PREDICATION;
    context->prepared &= ~SVGADX_PREPARED_PREDICATION;
    return SVGACmdStatus::Done;
}

// Ties each command to its handler. Handlers that take a list after the fixed part use
// SVGACmd_Row, and those with only the fixed part use SVGACmd_ExactRow. A new handler has to be
// entered here, with the form that fits its parameters.
constexpr SVGACmdRow kRows[] = {
    SVGACmd_ExactRow<SetConstantBuffer>(SVGA_CMD_DX_SET_CONSTANT_BUFFER, SVGACmdNeeds::DXContext),
    SVGACmd_Row<SetObjectsOfStage<SVGA_COTABLE_SRVIEW, kSVGADXShaderResources>>(
        SVGA_CMD_DX_SET_SHADER_RESOURCES, SVGACmdNeeds::DXContext),
    SVGACmd_ExactRow<BindShader>(SVGA_CMD_DX_SET_SHADER, SVGACmdNeeds::DXContext),
    SVGACmd_Row<SetSamplers>(SVGA_CMD_DX_SET_SAMPLERS, SVGACmdNeeds::DXContext),
    SVGACmd_ExactRow<SetObject<SVGA_COTABLE_ELEMENTLAYOUT>>(SVGA_CMD_DX_SET_ELEMENT_LAYOUT,
                                                            SVGACmdNeeds::DXContext),
    SVGACmd_Row<SetVertexBuffers>(SVGA_CMD_DX_SET_VERTEX_BUFFERS, SVGACmdNeeds::DXContext),
    SVGACmd_ExactRow<SetIndexBuffer>(SVGA_CMD_DX_SET_INDEX_BUFFER, SVGACmdNeeds::DXContext),
    SVGACmd_ExactRow<SetTopology>(SVGA_CMD_DX_SET_TOPOLOGY, SVGACmdNeeds::DXContext),
    SVGACmd_Row<SetRenderTargets>(SVGA_CMD_DX_SET_RENDER_TARGETS, SVGACmdNeeds::DXContext),
    SVGACmd_ExactRow<SetBlendState>(SVGA_CMD_DX_SET_BLEND_STATE, SVGACmdNeeds::DXContext),
    SVGACmd_ExactRow<SetDepthStencilState>(SVGA_CMD_DX_SET_DEPTH_STENCIL_STATE,
                                           SVGACmdNeeds::DXContext),
    SVGACmd_ExactRow<SetObject<SVGA_COTABLE_RASTERIZERSTATE>>(SVGA_CMD_DX_SET_RASTERIZER_STATE,
                                                              SVGACmdNeeds::DXContext),
    SVGACmd_ExactRow<SetPredication>(SVGA_CMD_DX_SET_PREDICATION, SVGACmdNeeds::DXContext),
    SVGACmd_Row<SetStreamOutTargets>(SVGA_CMD_DX_SET_STREAM_OUT_TARGETS, SVGACmdNeeds::DXContext),
    SVGACmd_Row<SetViewports>(SVGA_CMD_DX_SET_VIEWPORTS, SVGACmdNeeds::DXContext),
    SVGACmd_Row<SetScissorRects>(SVGA_CMD_DX_SET_SCISSOR_RECTS, SVGACmdNeeds::DXContext),
    SVGACmd_ExactRow<SetObject<SVGA_COTABLE_STREAMOUTPUT>>(SVGA_CMD_DX_SET_STREAM_OUTPUT,
                                                           SVGACmdNeeds::DXContext),
    SVGACmd_ExactRow<SetConstantBufferOffset<SVGA3D_SHADERTYPE_VS>>(
        SVGA_CMD_DX_SET_VS_CONSTANT_BUFFER_OFFSET, SVGACmdNeeds::DXContext),
    SVGACmd_ExactRow<SetConstantBufferOffset<SVGA3D_SHADERTYPE_PS>>(
        SVGA_CMD_DX_SET_PS_CONSTANT_BUFFER_OFFSET, SVGACmdNeeds::DXContext),
    SVGACmd_ExactRow<SetConstantBufferOffset<SVGA3D_SHADERTYPE_GS>>(
        SVGA_CMD_DX_SET_GS_CONSTANT_BUFFER_OFFSET, SVGACmdNeeds::DXContext),
};
// Nothing else in this file names this object; constructing it is what passes the table on.
const SVGACmdRows rows(kRows);

}  // namespace
