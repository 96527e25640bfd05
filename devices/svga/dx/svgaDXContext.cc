/*
 * Loads DX contexts from guest memory on demand, keeps them in a table and writes them back. Each
 * has two sets of bindings: `ids` holds what the guest has bound, `state` the renderer's ids for
 * these places and the plain values. Load copies the image, splits it over both and has Sanitize
 * correct it; Drop takes the context out again, with or without writing the image. `dirty` and
 * `prepared` tell what to send or prepare again, so code that changes a binding has to keep both
 * sets and these marks in step. The renderer's side of a context is made separately, by
 * EnsureHost.
 */
#include "devices/svga/dx/svgaDXContext.h"

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstring>
#include <optional>

#include "devices/svga/cmd/svgaCmdBuffer.h"
#include "devices/svga/dx/svgaDX.h"
#include "devices/svga/dx/svgaDXKind.h"
#include "devices/svga/dx/svgaDXQuery.h"
#include "devices/svga/memory/svgaOTable.h"
#include "devices/svga/objects/svga3d.h"
#include "devices/svga/objects/svgaSurface.h"
#include "devices/svga/svga.h"
#include "lib/panic/panic.h"
#include "lib/svga/svgaObjectTable.h"
#include "mks/main/mksLocks.h"

namespace {

constexpr uint32_t kMaxContexts = 256;

SVGAObjectTable<SVGADXContext> contexts;
// Goes up in EnsureHost and down in DestroyHost, so it equals the number of contexts with a
// hostCid.
uint32_t hostContexts;

template <typename Function>
void ForEachContext(Function function) {
    SVGAObjectTableIter iter = SVGAObjectTable_IterFirst(contexts);
    // Drop deletes the context that it is handed, so the iterator must have no need of it
    // afterwards.
    while (SVGADXContext* const context = SVGAObjectTable_IterNext(contexts, &iter)) {
        function(context);
    }
}

// ---- The image ---------------------------------------------------------------------------------

struct StageImage {
    uint32_t shaderId;
    std::array<SVGADXConstantBuffer, kSVGADXConstantBuffers> constantBuffers;
    std::array<uint32_t, kSVGADXShaderResources> shaderResourceViewIds;
    std::array<uint32_t, kSVGADXSamplers> samplerIds;
};
static_assert(sizeof(StageImage) == 772);

// A context in guest memory. Reserved words are written as 0 and not read.
struct Image {
    // Order and sizes are the format in guest memory, which the asserts below hold in place. The
    // number in a reserved field's name is its offset: indexBufferId is at 388, so the next word
    // is reserved392.
    uint32_t elementLayoutId;
    std::array<Svga3dVertexBuffer, kSVGADXVertexBuffers> vertexBuffers;
    uint32_t indexBufferId;
    uint32_t reserved392;
    uint32_t indexOffset;
    uint32_t indexFormat;
    uint32_t topology;
    uint32_t blendStateId;
    std::array<uint32_t, 4> blendFactor;  // floats; see ReadBlendFactor
    uint32_t sampleMask;
    uint32_t depthStencilStateId;
    uint32_t stencilRef;
    uint32_t rasterizerStateId;
    uint32_t depthStencilViewId;
    std::array<uint32_t, kSVGADXRenderTargets> renderTargetViewIds;
    std::array<uint32_t, kSVGADXUAViews> uaViewIds;  // none, here and below
    std::array<uint32_t, kSVGADXStreamOutTargets> streamOutTargetIds;
    uint32_t streamOutputId;
    std::array<uint32_t, 10> reserved532;
    uint32_t uaViewSpliceIndex;
    uint8_t numViewports;
    uint8_t numScissorRects;
    std::array<uint8_t, 14> reserved578;
    std::array<SVGADXViewport, kSVGADXViewports> viewports;
    std::array<uint32_t, 32> reserved976;
    std::array<SVGADXScissorRect, kSVGADXViewports> scissorRects;
    std::array<uint32_t, 64> reserved1360;
    uint32_t predicationQueryId;
    uint32_t predicateValue;
    std::array<uint32_t, 2> reserved1624;
    // Six stages of 772 bytes take up 1632 to 6264, where reserved6264 starts.
    std::array<StageImage, kSVGADXStages> stages;
    std::array<uint32_t, 26> reserved6264;
    std::array<uint32_t, kSVGADXActiveQueries> activeQueryIds;
    std::array<uint32_t, 12> tableMobs;  // by SVGACOTableType; the last is for UA views
    std::array<uint32_t, 380> reserved6672;
};
static_assert(sizeof(Image) == kSVGADXContextBytes);
static_assert(offsetof(Image, indexBufferId) == 388 && offsetof(Image, blendFactor) == 412);
static_assert(offsetof(Image, uaViewSpliceIndex) == 572 && offsetof(Image, viewports) == 592);
static_assert(offsetof(Image, scissorRects) == 1104 && offsetof(Image, stages) == 1632);
static_assert(offsetof(Image, activeQueryIds) == 6368 && offsetof(Image, tableMobs) == 6624);

SVGAMobMapping MapImage(uint32_t cid) {
    const std::optional entry =
        cid <= kSVGADXMaxId ? SVGAOTable_GetEntry<SVGADXContextEntry>(cid) : std::nullopt;
    // The entry must name its own id and a mob; otherwise there is no such context, and callers
    // get an empty mapping.
    if (!entry || entry->cid != cid || entry->mobid == kSVGA3dNoId) {
        return {};
    }
    return SVGAMob_MapRange(entry->mobid, SVGA_MOB_READ_WRITE, 0, kSVGADXContextBytes);
}

Image MakeDefaultImage() {
    Image image = {};
    // Zero is an id like others, so each id has to be set to none; the remaining words stay 0.
    image.elementLayoutId = kSVGA3dNoId;
    image.vertexBuffers.fill({.surfaceId = kSVGA3dNoId, .stride = 0, .offset = 0});
    image.indexBufferId = kSVGA3dNoId;
    image.blendStateId = image.depthStencilStateId = image.rasterizerStateId = kSVGA3dNoId;
    image.depthStencilViewId = kSVGA3dNoId;
    image.renderTargetViewIds.fill(kSVGA3dNoId);
    image.uaViewIds.fill(kSVGA3dNoId);
    image.streamOutTargetIds.fill(kSVGA3dNoId);
    image.streamOutputId = image.uaViewSpliceIndex = image.predicationQueryId = kSVGA3dNoId;
    for (StageImage& stage : image.stages) {
        stage.shaderId = kSVGA3dNoId;
        stage.constantBuffers.fill({.surfaceId = kSVGA3dNoId, .offset = 0, .size = 0});
        stage.shaderResourceViewIds.fill(kSVGA3dNoId);
        stage.samplerIds.fill(kSVGA3dNoId);
    }
    image.activeQueryIds.fill(kSVGA3dNoId);
    image.tableMobs.fill(kSVGA3dNoId);
    return image;
}

// Older images have whole numbers. As floats their words would be next to nothing.
float ReadBlendFactor(uint32_t word) {
    // A word of 1 becomes 1.0, where its bits would be about 1.4e-45. 0x3F800000 is above the
    // limit and is taken as the bits of 1.0. Negative floats are read as bits too, since their top
    // bit makes them large here.
    constexpr uint32_t kSmallestNormal = 0x00800000;
    return word < kSmallestNormal ? static_cast<float>(word) : std::bit_cast<float>(word);
}

// Takes the values as they are, so Sanitize has to follow. Guest ids go to `ids`; the renderer's
// ids in `state` stay as they were, except for constant buffers, whose setter looks the surface
// up.
void ReadImage(const Image& image, SVGADXContext* context) {
    SVGADXContextState& ids = context->ids;
    SVGADXContextState& state = context->state;
    ids.elementLayoutId = image.elementLayoutId;
    for (uint32_t i = 0; i < kSVGADXVertexBuffers; i++) {
        ids.vertexBuffers[i].surfaceId = image.vertexBuffers[i].surfaceId;
        state.vertexBuffers[i].stride = image.vertexBuffers[i].stride;
        state.vertexBuffers[i].offset = image.vertexBuffers[i].offset;
    }
    ids.indexBuffer.surfaceId = image.indexBufferId;
    state.indexBuffer.offset = image.indexOffset;
    state.indexBuffer.format = image.indexFormat;
    state.indexBuffer.indexSize = SVGADX_IndexSizeOfFormat(image.indexFormat);
    state.topology = image.topology;
    ids.blendStateId = image.blendStateId;
    std::ranges::transform(image.blendFactor, state.blendFactor.begin(), ReadBlendFactor);
    state.sampleMask = image.sampleMask;
    ids.depthStencilStateId = image.depthStencilStateId;
    state.stencilRef = image.stencilRef;
    ids.rasterizerStateId = image.rasterizerStateId;
    ids.depthStencilViewId = image.depthStencilViewId;
    ids.renderTargetViewIds = image.renderTargetViewIds;
    ids.streamOutTargetIds = image.streamOutTargetIds;
    ids.streamOutputId = image.streamOutputId;
    state.numViewports = image.numViewports;
    state.numScissorRects = image.numScissorRects;
    state.viewports = image.viewports;
    state.scissorRects = image.scissorRects;
    ids.predicationQueryId = image.predicationQueryId;
    state.predicateValue = image.predicateValue;
    for (uint32_t i = 0; i < kSVGADXShaderTypes; i++) {
        ids.stages[i].shaderId = image.stages[i].shaderId;
        for (uint32_t slot = 0; slot < kSVGADXConstantBuffers; slot++) {
            const SVGADXConstantBuffer& buffer = image.stages[i].constantBuffers[slot];
            SVGADXContext_SetConstantBuffer(context, i + 1, slot, buffer.surfaceId, buffer.offset,
                                            buffer.size);
        }
        ids.stages[i].shaderResourceViewIds = image.stages[i].shaderResourceViewIds;
        ids.stages[i].samplerIds = image.stages[i].samplerIds;
    }
    context->activeQueryIds = image.activeQueryIds;
    // The image has twelve places, the last for UA views; the context keeps only the first
    // kSVGACOTables.
    std::copy_n(image.tableMobs.begin(), kSVGACOTables, context->tableMobs.begin());
}

// The reverse of ReadImage. Bound ids are taken from `ids` throughout: those in `state` are the
// renderer's and would mean nothing to the guest.
Image MakeImage(const SVGADXContext& context) {
    const SVGADXContextState& ids = context.ids;
    const SVGADXContextState& state = context.state;
    // The defaults fill what a context doesn't keep: UA views, reserved words, and whatever stages
    // lie beyond kSVGADXShaderTypes.
    Image image = MakeDefaultImage();
    image.elementLayoutId = ids.elementLayoutId;
    for (uint32_t i = 0; i < kSVGADXVertexBuffers; i++) {
        image.vertexBuffers[i] = {ids.vertexBuffers[i].surfaceId, state.vertexBuffers[i].stride,
                                  state.vertexBuffers[i].offset};
    }
    image.indexBufferId = ids.indexBuffer.surfaceId;
    image.indexOffset = state.indexBuffer.offset;
    image.indexFormat = state.indexBuffer.format;
    image.topology = state.topology;
    image.blendStateId = ids.blendStateId;
    // Written as float bits, so 1.0 is stored as 0x3F800000 and ReadBlendFactor gives it back
    // unchanged.
    image.blendFactor = std::bit_cast<std::array<uint32_t, 4>>(state.blendFactor);
    image.sampleMask = state.sampleMask;
    image.depthStencilStateId = ids.depthStencilStateId;
    image.stencilRef = state.stencilRef;
    image.rasterizerStateId = ids.rasterizerStateId;
    image.depthStencilViewId = ids.depthStencilViewId;
    image.renderTargetViewIds = ids.renderTargetViewIds;
    image.streamOutTargetIds = ids.streamOutTargetIds;
    image.streamOutputId = ids.streamOutputId;
    image.numViewports = state.numViewports;
    image.numScissorRects = state.numScissorRects;
    image.viewports = state.viewports;
    image.scissorRects = state.scissorRects;
    image.predicationQueryId = ids.predicationQueryId;
    image.predicateValue = state.predicateValue;
    for (uint32_t i = 0; i < kSVGADXShaderTypes; i++) {
        StageImage& stage = image.stages[i];
        stage.shaderId = ids.stages[i].shaderId;
        for (uint32_t slot = 0; slot < kSVGADXConstantBuffers; slot++) {
            const SVGADXConstantBuffer& buffer = state.stages[i].constantBuffers[slot];
            stage.constantBuffers[slot] = {ids.stages[i].constantBuffers[slot].surfaceId,
                                           buffer.offset, buffer.size};
        }
        stage.shaderResourceViewIds = ids.stages[i].shaderResourceViewIds;
        stage.samplerIds = ids.stages[i].samplerIds;
    }
    image.activeQueryIds = context.activeQueryIds;
    std::ranges::copy(context.tableMobs, image.tableMobs.begin());
    return image;
}

// ---- Life --------------------------------------------------------------------------------------

SVGADXContext* Load(uint32_t cid) {
    Image image;
    {
        // The image is copied once and everything after works on the copy, as the guest can write
        // to its memory meanwhile. The mapping is gone before other contexts are evicted, which
        // map their own images.
        const SVGAMobMapping mapping = MapImage(cid);
        if (!mapping) {
            return nullptr;
        }
        memcpy(&image, mapping.Data(), sizeof image);
    }
    // With 256 contexts loaded, the next one makes all of them go. Pointers to contexts that a
    // caller still holds end here.
    if (contexts.used == contexts.capacity) {
        SVGADXContext_EvictAll();
    }
    SVGADXContext* const context = SVGAObjectTable_Create(&contexts, cid, SVGADXKind_Hash(cid));
    VERIFY(context != nullptr);
    context->cid = cid;
    SVGA3dState_InitDxBindings(&context->state);
    SVGA3dState_InitDxBindings(&context->ids);
    SVGA3dState_MarkAllChanged(&context->dirty);
    ReadImage(image, context);
    // The image can hold anything, such as ids of the wrong kind or counts out of range, so this
    // comes before a caller gets the context.
    SVGADXContext_Sanitize(context);
    if (SVGADXKind_IsHalfUsed(contexts)) {
        SVGAThread_PostRequest(svgaUser.shared, SVGA_REQUEST_RECLAIM);
    }
    return context;
}

enum class Save { No, Yes };

// With the context go its objects: their records would say nothing without the tables that it
// names.
void Drop(SVGADXContext* context, Save save) {
    const uint32_t cid = context->cid;
    if (save == Save::Yes) {
        SVGADXQuery_RemoveContext(cid);
        // Comes to nothing when the guest has taken the image away; the context goes all the same.
        SVGADXContext_Readback(*context);
    } else {
        SVGADXQuery_DropContext(cid);
    }
    // Objects go while the context is still in the table: Unload looks it up to clear the places
    // that bind them.
    for (uint32_t type = 0; type < kSVGACOTables; type++) {
        if (SVGADXKind_Get(type) != nullptr) {
            SVGADXObject_RemoveAll(static_cast<SVGACOTableType>(type), cid);
        }
    }
    // The record holds hostCid, so the renderer's context must go before the record does.
    SVGADXContext_DestroyHost(context);
    SVGAObjectTable_Delete(&contexts, cid, SVGADXKind_Hash(cid));
}

// ---- Checks ------------------------------------------------------------------------------------

bool IsBuffer(const SVGASurface* surface, SVGA3dSurfaceFlags flag) {
    // A surface without a record passes: only one that is there and is of the wrong kind gets its
    // binding cleared.
    return surface == nullptr || (surface->Has(flag) && surface->format == SVGA3D_BUFFER);
}

// Clears an id, of which the renderer may have its own. True if it was set.
bool Clear(uint32_t* id, uint32_t* hostId) {
    *hostId = kSVGA3dNoId;
    return std::exchange(*id, kSVGA3dNoId) != kSVGA3dNoId;
}

// A record has been checked when it was made, so its type is enough. Without one the guest's entry
// is copied and checked the same way, but no record is made and the bytecode isn't loaded, so Get
// can still refuse it.
bool CanBindShader(const SVGADXContext& context, uint32_t stage, uint32_t id) {
    if (const SVGADXObject* const shader =
            SVGADXObject_Lookup(SVGA_COTABLE_DXSHADER, context.cid, id)) {
        return shader->As<SVGADXShaderEntry>().type == stage;
    }
    const std::optional entry =
        SVGADX_ReadEntry<SVGADXShaderEntry>(context, SVGA_COTABLE_DXSHADER, id);
    return entry && entry->type == stage &&
           SVGADXObject_Check(SVGA_COTABLE_DXSHADER, id,
                              {reinterpret_cast<const uint8_t*>(&*entry), sizeof *entry});
}

bool IsQueryActive(const SVGADXContext& context, uint32_t id) {
    // A record comes before the guest's entry, which may be behind it.
    if (const SVGADXQuery* const query = SVGADXQuery_Lookup(context.cid, id)) {
        return query->entry.state == SVGADX_QUERY_ACTIVE;
    }
    const std::optional entry =
        SVGADX_ReadEntry<SVGADXQueryEntry>(context, SVGA_COTABLE_DXQUERY, id);
    return entry && entry->state == SVGADX_QUERY_ACTIVE && SVGADXQuery_Check(id, *entry);
}

// Each of these corrects a part, and is true if it had to.

bool CorrectRects(SVGADXContextState* state) {
    bool changed = false;
    for (uint8_t* const count : {&state->numViewports, &state->numScissorRects}) {
        if (*count > kSVGADXViewports) {
            *count = 0;
            changed = true;
        }
    }
    // All places are checked, also those past numScissorRects, as the count may rise later. With
    // left 10 and right 5 a rect becomes all 0; equal edges are left as an empty rect.
    for (SVGADXScissorRect& rect : state->scissorRects) {
        if (rect.right < rect.left || rect.bottom < rect.top) {
            rect = {};
            changed = true;
        }
    }
    if (state->topology > SVGA3D_PRIMITIVE_TRIANGLESTRIP_ADJ) {
        state->topology = SVGA3D_PRIMITIVE_INVALID;
        changed = true;
    }
    return changed;
}

bool CorrectStages(SVGADXContext* context) {
    bool changed = false;
    for (uint32_t stage = 1; stage <= kSVGADXShaderTypes; stage++) {
        const uint32_t shaderId = context->ids.stages[stage - 1].shaderId;
        // Bind with none clears the id in both sets and marks the shader as changed, which a plain
        // assignment would leave out.
        if (shaderId != kSVGA3dNoId && !CanBindShader(*context, stage, shaderId)) {
            SVGADXObject_Bind(context, SVGA_COTABLE_DXSHADER, stage, 0, kSVGA3dNoId);
            changed = true;
        }
        for (uint32_t slot = 0; slot < kSVGADXConstantBuffers; slot++) {
            const uint32_t sid = context->ids.stages[stage - 1].constantBuffers[slot].surfaceId;
            const auto& [host, offset, size] =
                context->state.stages[stage - 1].constantBuffers[slot];
            if (!SVGADX_IsConstantBufferValid(sid, offset, size)) {
                SVGADXContext_SetConstantBuffer(context, stage, slot, kSVGA3dNoId, 0, 0);
                changed = true;
            }
        }
    }
    return changed;
}

bool CorrectBuffers(SVGADXContext* context) {
    SVGADXContextState& ids = context->ids;
    SVGADXContextState& state = context->state;
    bool changed = false;
    SVGADXIndexBuffer& index = state.indexBuffer;
    const uint32_t indexId = ids.indexBuffer.surfaceId;
    // With no buffer bound, format and offset must both be 0. With one, the format has to be one
    // of the three index formats, and the surface, if it has a record, an index buffer.
    const bool isIndexValid =
        indexId == kSVGA3dNoId
            ? index.format == 0 && index.offset == 0
            : SVGADX_IndexSizeOfFormat(index.format) != 0 &&
                  IsBuffer(SVGASurface_Lookup(indexId), SVGA3D_SURFACE_BIND_INDEX_BUFFER);
    if (!isIndexValid) {
        index = {.surfaceId = kSVGA3dNoId, .indexSize = 0, .offset = 0, .format = 0};
        ids.indexBuffer.surfaceId = kSVGA3dNoId;
        changed = true;
    }
    for (uint32_t i = 0; i < kSVGADXVertexBuffers; i++) {
        uint32_t& id = ids.vertexBuffers[i].surfaceId;
        if (!IsBuffer(SVGASurface_Lookup(id), SVGA3D_SURFACE_BIND_VERTEX_BUFFER)) {
            changed |= Clear(&id, &state.vertexBuffers[i].surfaceId);
        }
    }
    for (uint32_t i = 0; i < kSVGADXStreamOutTargets; i++) {
        uint32_t& id = ids.streamOutTargetIds[i];
        const SVGASurface* const surface = SVGASurface_Lookup(id);
        if (surface != nullptr && !surface->Has(SVGA3D_SURFACE_BIND_STREAM_OUTPUT)) {
            changed |= Clear(&id, &state.streamOutTargetIds[i]);
        }
    }
    return changed;
}

bool CorrectQueries(SVGADXContext* context) {
    bool changed = false;
    const auto begin = context->activeQueryIds.begin();
    for (auto place = begin; place != context->activeQueryIds.end(); ++place) {
        // std::find looks only at the places before this one, so of an id that occurs twice the
        // first place is kept: 7, 3, 7 becomes 7, 3, none. A query that isn't active is cleared
        // wherever it stands.
        if (*place != kSVGA3dNoId &&
            (std::find(begin, place, *place) != place || !IsQueryActive(*context, *place))) {
            *place = kSVGA3dNoId;
            changed = true;
        }
    }
    return changed;
}

// ---- Surfaces ----------------------------------------------------------------------------------

// Calls function(guest's id, renderer's id, part to prepare) for each place that binds the surface
// itself, and marks the place as changed.
template <typename Function>
void ForEachSurfaceBinding(SVGADXContext* context, uint32_t sid, Function function) {
    // `sid` has to be a real id: kSVGA3dNoId would match each empty place. The functions get
    // pointers and may overwrite both ids. Views aren't covered, which is why callers deal with
    // them separately.
    SVGADXContextState& ids = context->ids;
    SVGADXContextState& state = context->state;
    SVGADXDirtySet& dirty = context->dirty;
    if (ids.indexBuffer.surfaceId == sid) {
        function(&ids.indexBuffer.surfaceId, &state.indexBuffer.surfaceId, SVGADX_PREPARED_INPUT);
        dirty.groups |= SVGADX_DIRTY_INPUT_BUFFERS;
    }
    for (uint32_t i = 0; i < kSVGADXVertexBuffers; i++) {
        if (ids.vertexBuffers[i].surfaceId == sid) {
            function(&ids.vertexBuffers[i].surfaceId, &state.vertexBuffers[i].surfaceId,
                     SVGADX_PREPARED_INPUT);
            dirty.groups |= SVGADX_DIRTY_INPUT_BUFFERS;
            // Counts from the first place up to the last changed one: a change at index 4 raises
            // it to at least 5, and a higher count stays.
            dirty.vertexBufferCount =
                std::max(dirty.vertexBufferCount, static_cast<uint8_t>(i + 1));
        }
    }
    for (uint32_t stage = 0; stage < kSVGADXShaderTypes; stage++) {
        for (uint32_t slot = 0; slot < kSVGADXConstantBuffers; slot++) {
            uint32_t& id = ids.stages[stage].constantBuffers[slot].surfaceId;
            if (id == sid) {
                function(&id, &state.stages[stage].constantBuffers[slot].surfaceId,
                         SVGADX_PREPARED_CONSTANTBUFFERS);
                dirty.groups |= SVGADX_DIRTY_CONSTANT_BUFFERS;
                dirty.slots[stage].constantBuffers |= 1 << slot;
            }
        }
    }
    for (uint32_t i = 0; i < kSVGADXStreamOutTargets; i++) {
        if (ids.streamOutTargetIds[i] == sid) {
            function(&ids.streamOutTargetIds[i], &state.streamOutTargetIds[i],
                     SVGADX_PREPARED_STREAMOUTPUT);
            dirty.groups |= SVGADX_DIRTY_STREAM_OUTPUT;
        }
    }
}

}  // namespace

void SVGADXContext_Init() {
    SVGAObjectTable_Init(&contexts, kMaxContexts, SVGADXKind_CountPages,
                         OvhdUser_SvgaDXContextTable);
    hostContexts = 0;
}

void SVGADXContext_Exit() { SVGAObjectTable_Destroy(&contexts); }

SVGADXContext* SVGADXContext_Lookup(uint32_t cid) {
    return SVGAObjectTable_Lookup(contexts, cid, SVGADXKind_Hash(cid));
}

SVGADXContext* SVGADX_GetContext(uint32_t cid) {
    SVGADXContext* const context = SVGADXContext_Lookup(cid);
    // A capacity of 0 means that DX is off, and nothing is loaded. Otherwise Load may evict all
    // other contexts, so a pointer from an earlier call can't be used after this one.
    return context != nullptr || contexts.capacity == 0 ? context : Load(cid);
}

SVGADXContext* SVGADX_GetCurrentContext() { return SVGADX_GetContext(SVGACB_GetDXContext()); }

bool SVGADXContext_Readback(const SVGADXContext& context) {
    // The image is located anew each time. Where the guest has none any more, nothing is written
    // and the caller gets false.
    const SVGAMobMapping mapping = MapImage(context.cid);
    if (!mapping) {
        return false;
    }
    const Image image = MakeImage(context);
    memcpy(mapping.Data(), &image, sizeof image);
    return true;
}

void SVGADXContext_Evict(uint32_t cid) {
    if (SVGADXContext* const context = SVGADXContext_Lookup(cid)) {
        Drop(context, Save::Yes);
    }
}

void SVGADXContext_Invalidate(uint32_t cid) {
    if (SVGADXContext* const context = SVGADXContext_Lookup(cid)) {
        Drop(context, Save::No);
    }
}

bool SVGADXContext_EnsureHost(SVGADXContext* context) {
    // For a context that has its renderer's side already, a call just sets the bit again, which
    // Sanitize may have cleared.
    if (context->hostCid == kSVGA3dNoId) {
        {
            const MKSLockScope lock;
            context->hostCid = mksRenderOps.active.DXDefineContext();
        }
        if (context->hostCid == kSVGA3dNoId) {
            return false;
        }
        hostContexts++;
        SVGA3d_UpdateIdleTimer();
        // The renderer's new context knows nothing of the state, so everything has to be sent and
        // prepared again.
        SVGA3dState_MarkAllChanged(&context->dirty);
        context->prepared = 0;
    }
    context->prepared |= SVGADX_PREPARED_CONTEXT;
    return true;
}

void SVGADXContext_DestroyHost(SVGADXContext* context) {
    if (context->hostCid == kSVGA3dNoId) {
        return;
    }
    // Queries leave first, while the renderer's context that they belong to exists.
    SVGADXQuery_UnloadContext(context->cid);
    {
        const MKSLockScope lock;
        mksRenderOps.active.DXDestroyContext(std::exchange(context->hostCid, kSVGA3dNoId));
    }
    context->prepared = 0;
    hostContexts--;
    SVGA3d_UpdateIdleTimer();
}

uint32_t SVGADX_CountHostContexts() { return hostContexts; }

// ---- All contexts ------------------------------------------------------------------------------

void SVGADXContext_ReadbackAll() {
    ForEachContext([](SVGADXContext* context) { SVGADXContext_Readback(*context); });
}

void SVGADXContext_EvictAll() {
    ForEachContext([](SVGADXContext* context) { Drop(context, Save::Yes); });
    if (contexts.capacity != 0) {
        SVGAObjectTable_Clear(&contexts);
    }
}

void SVGADXContext_InvalidateAll() {
    ForEachContext([](SVGADXContext* context) { Drop(context, Save::No); });
}

void SVGADXContext_DestroyAllHost() { ForEachContext(SVGADXContext_DestroyHost); }

void SVGADXContext_Maintain() {
    if (SVGADXKind_IsHalfUsed(contexts)) {
        SVGADXContext_EvictAll();
    }
}

void SVGADX_ClearPrepared(uint32_t parts) {
    ForEachContext([=](SVGADXContext* context) { context->prepared &= ~parts; });
}

// ---- State -------------------------------------------------------------------------------------

bool SVGADXContext_Sanitize(SVGADXContext* context) {
    bool changed = CorrectRects(&context->state);
    // With |= every correction runs; || would skip the rest after the first change.
    changed |= CorrectStages(context);
    changed |= CorrectBuffers(context);
    changed |= CorrectQueries(context);
    if (changed) {
        // A correction may have touched values that the renderer already has, and not each of them
        // sets its own marks, so all are set here.
        context->prepared = 0;
        SVGA3dState_MarkAllChanged(&context->dirty);
    }
    // True means that nothing had to be corrected, the opposite of what the Correct functions
    // return.
    return !changed;
}

bool SVGADXContext_CheckAll() {
    bool isValid = true;
    // Sanitize runs for each context, also after one has failed, so all are corrected when this
    // returns.
    ForEachContext([&](SVGADXContext* context) { isValid &= SVGADXContext_Sanitize(context); });
    return isValid;
}

bool SVGADX_IsConstantBufferValid(uint32_t sid, uint32_t offset, uint32_t size) {
    constexpr uint32_t kOffsetAlignment = 256;
    constexpr uint32_t kSizeAlignment = 16;
    constexpr uint32_t kMaxSize = 0x10000;
    if (sid == kSVGA3dNoId) {
        // Offset and size of an empty place must be 0, so clearing a surface id alone leaves a
        // buffer invalid.
        return offset == 0 && size == 0;
    }
    // A size of 256 passes, 24 fails as no multiple of 16, and 0x10000 is the largest.
    if (size == 0 || size % kSizeAlignment != 0 || size > kMaxSize) {
        return false;
    }
    const SVGASurface* const surface = SVGASurface_Lookup(sid);
    // Offset is compared first, so width - offset can't wrap. With a width of 1024 and an offset
    // of 768, a size of 256 fits and 272 doesn't. Without a record of the surface its limits are
    // unknown and the buffer passes.
    return surface == nullptr ||
           (surface->Has(SVGA3D_SURFACE_BIND_CONSTANT_BUFFER) && offset % kOffsetAlignment == 0 &&
            offset <= surface->extent.width && size <= surface->extent.width - offset);
}

void SVGADXContext_SetConstantBuffer(SVGADXContext* context, uint32_t stage, uint32_t slot,
                                     uint32_t sid, uint32_t offset, uint32_t size) {
    // Checks nothing itself, so callers have to check the values or run Sanitize afterwards. A
    // surface without a record leaves none in `state`; clearing the prepared bit has the buffers
    // looked at again.
    const SVGASurface* const surface = SVGASurface_Lookup(sid);
    context->ids.stages[stage - 1].constantBuffers[slot].surfaceId = sid;
    context->state.stages[stage - 1].constantBuffers[slot] = {
        surface == nullptr ? kSVGA3dNoId : surface->hostSid, offset, size};
    context->dirty.groups |= SVGADX_DIRTY_CONSTANT_BUFFERS;
    context->dirty.slots[stage - 1].constantBuffers |= 1 << slot;
    context->prepared &= ~SVGADX_PREPARED_CONSTANTBUFFERS;
}

uint32_t SVGADX_IndexSizeOfFormat(uint32_t format) {
    switch (format) {
        case SVGA3D_R8_UINT:
            return 1;
        case SVGA3D_R16_UINT:
            return 2;
        case SVGA3D_R32_UINT:
            return 4;
        default:
            return 0;
    }
}

// ---- For the surfaces --------------------------------------------------------------------------

void SVGADXContext_RepointSurface(uint32_t sid, uint32_t hostSid) {
    ForEachContext([=](SVGADXContext* context) {
        ForEachSurfaceBinding(context, sid, [=](uint32_t*, uint32_t* hostId, uint32_t part) {
            *hostId = hostSid;
            // With a new id the place is right at once and stays prepared. With none the surface
            // has left the renderer, and the part must be prepared before the next draw. The
            // guest's id stays in both cases.
            if (hostSid == kSVGA3dNoId) {
                context->prepared &= ~part;
            }
        });
    });
    // Views were made from the old surface in the renderer, so they go too; Realize makes them
    // from the new one.
    SVGADX_UnloadViews(sid);
}

void SVGADXContext_UnbindSurface(uint32_t sid) {
    ForEachContext([=](SVGADXContext* context) {
        ForEachSurfaceBinding(context, sid, [=](uint32_t* id, uint32_t* hostId, uint32_t part) {
            *id = *hostId = kSVGA3dNoId;
            context->prepared &= ~part;
        });
        // Constant buffers that aren't there have no size, nor does an index buffer.
        SVGADXContext_Sanitize(context);
    });
    SVGADX_DestroyViews(sid);
}

bool SVGADXContext_IsSurfaceBound(uint32_t sid) {
    bool isBound = false;
    ForEachContext([&](SVGADXContext* context) {
        // Only loaded contexts are asked; a binding that exists just in a context's image isn't
        // found.
        ForEachSurfaceBinding(context, sid,
                              [&](uint32_t*, uint32_t*, uint32_t) { isBound = true; });
    });
    return isBound || SVGADX_HasViews(sid);
}

// ---- The guest's memory ------------------------------------------------------------------------

void SVGADX_WriteDefaultContextImage(uint8_t* image) {
    const Image initial = MakeDefaultImage();
    memcpy(image, &initial, sizeof initial);
}

bool SVGADXContext_SetTableMob(uint32_t cid, SVGACOTableType type, uint32_t mobid) {
    const SVGAMobMapping mapping = MapImage(cid);
    if (!mapping) {
        return false;
    }
    // Type 2 is written at 6624 + 2 * 4 = 6632.
    memcpy(mapping.Data() + offsetof(Image, tableMobs) + type * sizeof mobid, &mobid, sizeof mobid);
    // A loaded context has its own copy, and the next Readback would put the old mob back into the
    // image if it weren't changed too.
    if (SVGADXContext* const context = SVGADXContext_Lookup(cid)) {
        context->tableMobs[type] = mobid;
    }
    return true;
}

std::optional<uint32_t> SVGADXContext_GetTableMob(uint32_t cid, SVGACOTableType type) {
    // A loaded context is asked first. No value means that the context doesn't exist, while
    // kSVGA3dNoId means that it has no table of this type.
    if (const SVGADXContext* const context = SVGADXContext_Lookup(cid)) {
        return context->tableMobs[type];
    }
    const SVGAMobMapping mapping = MapImage(cid);
    if (!mapping) {
        return {};
    }
    uint32_t mobid;
    memcpy(&mobid, mapping.Data() + offsetof(Image, tableMobs) + type * sizeof mobid, sizeof mobid);
    return mobid;
}
