/*
 * Keeps the guest's 3D contexts in one shared table and gives each a renderer context when it is
 * first prepared. Every binding is held twice: under the guest's surface number in the ID arrays,
 * and under the host's number in the state that renderers see. Binding calls only record numbers,
 * mark state dirty and clear prepared bits; SVGA3dContext_Prepare later loads, checks and realizes
 * what those bits say is missing. Unrealizing gives up the renderer's side but keeps the guest's
 * bindings, so a later preparation can rebuild it. Surfaces call back in here when their host
 * number changes or they go away.
 */
#include "devices/svga/objects/svgaContext.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "devices/svga/cmd/svgaFence.h"
#include "devices/svga/memory/svgaTransfer.h"
#include "devices/svga/objects/svga3d.h"
#include "devices/svga/objects/svga3dGuestCaps.h"
#include "devices/svga/objects/svgaHB.h"
#include "devices/svga/svgaShared.h"
#include "mks/main/mksLocks.h"
#include "mks/renderers/mksRenderOps.h"
#include "vmcore/memory/ovhdMem.h"

namespace {

constexpr uint32_t kBuckets = 512;
// With more of them in use, contexts in guest memory go back there.
constexpr uint32_t kMaxUsedBuckets = kBuckets / 2;

struct Contexts {
    SVGAObjectTable<SVGA3dContext> table;
    // Contexts whose hostCid is not kSVGA3dNoId. Realize and SVGA3dContext_Unrealize must change
    // the two together.
    uint32_t numRealized = 0;
};
// Never destroyed: the adapter's thread may outlast other static objects.
Contexts& contexts = *new Contexts;

// Where the table starts searching for a number, so context 5 starts at 15. Creation, lookup and
// deletion must all pass the same start for a number, or an entry would not be found again.
uint32_t StartOf(uint32_t cid) { return cid * 3; }

// The function may delete the context it is given, as SVGA3dContext_SaveAndDestroyAll does, so the
// pointer must not be used after the call. Walks can also be nested, because each has its own
// iterator.
template <typename Function>
void ForEach(Function function) {
    SVGAObjectTableIter iter = SVGAObjectTable_IterFirst(contexts.table);
    while (SVGA3dContext* context = SVGAObjectTable_IterNext(contexts.table, &iter)) {
        function(context);
    }
}

uint32_t FindHostSurface(uint32_t sid) {
    const SVGASurface* const surface = SVGASurface_Lookup(sid);
    return surface != nullptr ? surface->hostSid : kSVGA3dNoId;
}

// ---- What renderers see ------------------------------------------------------------------------

void SetHostTarget(SVGA3dContext* context, uint32_t slot, uint32_t hostSid) {
    // Only the renderer's view changes here. The guest's number in targetIds and the prepared bits
    // stay, which lets SVGA3dContext_RepointSurface use this without forcing another preparation.
    context->state.renderTargets[slot].surfaceId = hostSid;
    context->dirty.groups |= SVGA_LEGACY_DIRTY_RENDER_TARGETS;
}

void SetHostTexture(SVGA3dContext* context, uint32_t stage, uint32_t hostSid) {
    context->state.textureStages[stage][SVGA3D_TS_BOUND_TEXTURE] = hostSid;
    context->dirty.groups |= SVGA_LEGACY_DIRTY_TEXTURE_STAGES;
    // The change is recorded at three levels: the group, the stage and the single state. For stage
    // 3 this sets bit 3, value 8, in the mask of stages.
    context->dirty.textureStages |= 1u << stage;
    context->dirty.textureStates[stage] |= uint64_t{1} << SVGA3D_TS_BOUND_TEXTURE;
}

void SetHostStream(SVGA3dContext* context, uint32_t stream, uint32_t hostSid) {
    context->state.streamSources[stream].surfaceId = hostSid;
    context->dirty.groups |= SVGA_LEGACY_DIRTY_STREAM_SOURCES;
}

// Calls SetHost...(context, index, ...) for each binding of the surface.
template <typename Target, typename Texture, typename Stream>
void ForEachBinding(uint32_t sid, Target target, Texture texture, Stream stream) {
    // Compares guest numbers, not host ones. A surface bound in several places gets a call for
    // each, and passing kSVGA3dNoId would match every empty slot. The IDs are read afresh at each
    // step, so a callback may clear the binding it was called for.
    ForEach([&](SVGA3dContext* context) {
        for (uint32_t i = 0; i < kSVGA3dRenderTargets; i++) {
            if (context->targetIds[i] == sid) {
                target(context, i);
            }
        }
        for (uint32_t i = 0; i < kSVGA3dTextureStages; i++) {
            if (context->textureIds[i] == sid) {
                texture(context, i);
            }
        }
        for (uint32_t i = 0; i < kSVGA3dStreams; i++) {
            if (context->streamIds[i] == sid) {
                stream(context, i);
            }
        }
    });
}

// ---- Preparation -------------------------------------------------------------------------------

// The context loses a surface that is loaded for it if another one of that number was bound.

bool Realize(SVGA3dContext* context) {
    if (context->hostCid != kSVGA3dNoId) {
        return true;
    }
    {
        const MKSLockScope lock;
        context->hostCid = mksRenderOps.active.CreateContext();
    }
    // Nothing has been counted or marked yet, so a failed creation leaves the context as it was
    // and the next preparation tries again.
    if (context->hostCid == kSVGA3dNoId) {
        return false;
    }
    contexts.numRealized++;
    // A new renderer context knows none of the earlier state, so every part is due again and all
    // state is sent anew. The masks for single textures and targets stay, since they record checks
    // on surfaces rather than anything in the renderer's context.
    context->prepared = 0;
    SVGA3dState_MarkAllChanged(&context->dirty);
    SVGA3d_UpdateIdleTimer();
    return true;
}

bool PrepareTextures(SVGA3dContext* context) {
    // Stages whose bit is set are skipped: after a bind to stage 2, only stage 2 is checked again.
    // The mask is filled in only when the whole loop succeeds, so a failure leaves the stages due.
    for (uint32_t stage = 0; stage < kSVGA3dTextureStages; stage++) {
        const uint32_t sid = context->textureIds[stage];
        if (sid == kSVGA3dNoId || (context->preparedTextures >> stage & 1) != 0) {
            continue;
        }
        const bool isValid = SVGA3dContext_ValidateTextureState(
            SVGA3D_TS_BOUND_TEXTURE, sid, SVGA3D_CHECK_INACTIVE | SVGA3D_CHECK_LOAD);
        // Validation may load the surface, and loading may take away this very binding. The stage
        // is then empty, which is no failure, so the array is read again instead of relying on
        // sid.
        if (context->textureIds[stage] != kSVGA3dNoId &&
            (!isValid || !SVGASurface_Realize(SVGASurface_Lookup(sid)))) {
            return false;
        }
    }
    context->preparedTextures = UINT32_MAX;
    return true;
}

bool PrepareTargets(SVGA3dContext* context) {
    for (uint32_t slot = 0; slot < kSVGA3dRenderTargets; slot++) {
        const uint32_t sid = context->targetIds[slot];
        if (sid == kSVGA3dNoId || (context->preparedTargets >> slot & 1) != 0) {
            continue;
        }
        const Svga3dImageId& target = context->state.renderTargets[slot];
        // The guest's number must come from targetIds, because surfaceId in the state holds the
        // host's. Face and mip level exist only in the state.
        const std::optional image = SVGASurface_FindImage({sid, target.face, target.mipLevel});
        // Finding the image may have removed the binding, as with textures. An empty slot needs no
        // further check.
        if (context->targetIds[slot] == kSVGA3dNoId) {
            continue;
        }
        if (!image || !image->surface->Has(SVGA3dContext_GetTargetBind(slot)) ||
            !SVGASurface_Realize(image->surface)) {
            return false;
        }
        // Runs only for slots whose bit is clear, not at every preparation.
        // SVGA3dContext_TargetChanging clears the bit to have it run again.
        SVGASurface_HostWrites(*image);
    }
    context->preparedTargets = UINT32_MAX;
    return true;
}

bool PrepareShaders(SVGA3dContext* context) {
    SVGA3dShader_Reclaim();  // while no pointer to a shader is held
    // There is no mask per stage here, so both shaders are looked up whenever this part is due. A
    // shader not in the table is loaded from guest memory.
    for (const SVGALegacyStage stage : {SVGA_LEGACY_VERTEX, SVGA_LEGACY_PIXEL}) {
        const uint32_t key = context->shaderKeys[stage];
        if (key == kSVGA3dNoId) {
            continue;
        }
        const uint32_t type =
            stage == SVGA_LEGACY_VERTEX ? SVGA3D_SHADERTYPE_VS : SVGA3D_SHADERTYPE_PS;
        SVGA3dShader* shader = SVGA3dShader_Lookup(key);
        if (shader == nullptr) {
            shader = SVGA3dShader_LoadFromOTable(key, type);
        }
        // The lookup goes by key alone, so a shader found in the table may be of the other type.
        // This check covers both ways of getting one.
        if (shader == nullptr || shader->type != type) {
            return false;
        }
        SVGA3dShader_BindToHost(shader, context);
    }
    return true;
}

bool PrepareQuery(SVGA3dContext* context) {
    // Starts an active query again after SVGA3dContext_SuspendQuery, or for the first time. The
    // count so far is handed to the new query because suspending overwrites queryResult instead of
    // adding to it. With 40 saved, the new query is created with 40 in its first word and zeros
    // after it.
    if (context->isQueryActive && context->hostQuery == kSVGA3dNoId) {
        std::array<uint32_t, MKS_RENDER_QUERY_RESULT_SIZE / sizeof(uint32_t)> result = {
            context->queryResult};
        const MKSLockScope lock;
        context->hostQuery = mksRenderOps.active.CreateQuery(
            context->hostCid, SVGA3D_QUERY_OCCLUSION, 0, result.data());
        if (context->hostQuery != kSVGA3dNoId) {
            mksRenderOps.active.BeginQuery(context->hostQuery);
        }
    }
    return true;
}

bool PrepareStreams(SVGA3dContext* context) {
    // Only the first numStreams streams are checked, and all of them each time, as there is no
    // mask for single streams.
    for (uint32_t stream = 0; stream < context->numStreams; stream++) {
        const uint32_t sid = context->streamIds[stream];
        if (sid == kSVGA3dNoId) {
            continue;
        }
        SVGASurface* const surface = SVGASurface_GetActive(sid);
        if (context->streamIds[stream] != kSVGA3dNoId &&
            (surface == nullptr || !surface->Has(SVGA3D_SURFACE_BIND_VERTEX_BUFFER) ||
             !SVGASurface_Realize(surface))) {
            return false;
        }
    }
    return true;
}

// The order here is the order of preparation. Each function returns false if its part cannot be
// used, and SVGA3dContext_Prepare then stops.
constexpr struct {
    SVGA3dContextPart part;
    bool (*prepare)(SVGA3dContext* context);
} kParts[] = {
    {SVGA3D_PREPARE_TEXTURES, PrepareTextures}, {SVGA3D_PREPARE_RENDER_TARGETS, PrepareTargets},
    {SVGA3D_PREPARE_SHADERS, PrepareShaders},   {SVGA3D_PREPARE_QUERY, PrepareQuery},
    {SVGA3D_PREPARE_STREAMS, PrepareStreams},
};

}  // namespace

// ---- The table ---------------------------------------------------------------------------------

SVGA3dContext::SVGA3dContext() {
    SVGA3dState_InitLegacy(&state);
    SVGA3dState_MarkAllChanged(&dirty);
    // These arrays hold guest numbers, and kSVGA3dNoId is the value that the preparation loops
    // skip as empty.
    targetIds.fill(kSVGA3dNoId);
    textureIds.fill(kSVGA3dNoId);
    streamIds.fill(kSVGA3dNoId);
    shaderKeys.fill(kSVGA3dNoId);
}

void SVGA3dContext_Init() {
    const auto report = [](uint32_t category, uint32_t pages) {
        OvhdMem_SetPages(static_cast<int>(category), pages);
    };
    SVGAObjectTable_Init(&contexts.table, kBuckets, report, OvhdUser_SvgaContextCache);
    contexts.numRealized = 0;
    SVGA3dShader_Init();
}

void SVGA3dContext_Exit() {
    SVGAObjectTable_Destroy(&contexts.table);
    SVGA3dShader_Exit();
}

SVGA3dContext* SVGA3dContext_Lookup(uint32_t cid) {
    return SVGAObjectTable_Lookup(contexts.table, cid, StartOf(cid));
}

// Unlike SVGA3dContext_Lookup, this may bring a context in from guest memory, but only when
// guest-backed objects are in use. Otherwise an unknown number gives nullptr.
SVGA3dContext* SVGA3dContext_Get(uint32_t cid) {
    SVGA3dContext* const context = SVGA3dContext_Lookup(cid);
    return context != nullptr || !svgaUser.gbObjects ? context : SVGA3dContext_Load(cid);
}

const SVGAObjectTable<SVGA3dContext>& SVGA3dContext_GetAll() { return contexts.table; }

SVGA3dContext* SVGA3dContext_Create(uint32_t cid) {
    SVGA3dContext* const context = SVGAObjectTable_Create(&contexts.table, cid, StartOf(cid));
    if (context == nullptr) {
        return nullptr;
    }
    context->cid = cid;
    // From 256 used buckets on, reclaiming is requested rather than done here: it destroys all
    // contexts, including the one about to be returned.
    if (svgaUser.gbObjects && contexts.table.used >= kMaxUsedBuckets) {
        SVGAThread_PostRequest(svgaUser.shared, SVGA_REQUEST_RECLAIM);
    }
    return context;
}

void SVGA3dContext_Reclaim() {
    // Checked again because the count may have changed since the request was posted. No pointer to
    // a context may be held across this call.
    if (svgaUser.gbObjects && contexts.table.used >= kMaxUsedBuckets) {
        SVGA3dContext_SaveAndDestroyAll();
    }
}

void SVGA3dContext_SaveAll() { ForEach(SVGA3dContext_Save); }

// ---- Life --------------------------------------------------------------------------------------

uint32_t SVGA3dContext_CountRealized() { return contexts.numRealized; }

// The query must have been ended. If its result is not ready, a fence is inserted and waited for
// before asking again. The query is destroyed here, so the caller has to forget its number.
uint32_t SVGA3dContext_FinishQuery(uint32_t hostQuery) {
    std::array<uint32_t, MKS_RENDER_QUERY_RESULT_SIZE / sizeof(uint32_t)> result = {};
    const MKSLockScope lock;
    if (!mksRenderOps.active.GetQueryResult(hostQuery, result.data())) {
        MKSRenderOps_WaitFence(MKSRenderOps_InsertFence());
        mksRenderOps.active.GetQueryResult(hostQuery, result.data());
    }
    mksRenderOps.active.DestroyQuery(hostQuery);
    return result[0];
}

void SVGA3dContext_SuspendQuery(SVGA3dContext* context) {
    if (context->hostQuery == kSVGA3dNoId) {
        return;
    }
    {
        // The scope closes before SVGA3dContext_FinishQuery, which takes the lock itself.
        const MKSLockScope lock;
        mksRenderOps.active.EndQuery(context->hostQuery);
    }
    context->queryResult =
        SVGA3dContext_FinishQuery(std::exchange(context->hostQuery, kSVGA3dNoId));
    // isQueryActive stays set, so with this bit cleared the next preparation of the part continues
    // the query with the saved count.
    context->prepared &= ~SVGA3D_PREPARE_QUERY;
}

void SVGA3dContext_Unrealize(SVGA3dContext* context) {
    if (context->hostCid == kSVGA3dNoId) {
        return;
    }
    // The query's result has to be fetched while the renderer's context still exists, so this
    // comes before anything is destroyed.
    SVGA3dContext_SuspendQuery(context);
    SVGAFence_FetchEffects();  // queries that have ended belong to the renderer's context, too
    // A context keeps no list of the shaders bound to the host for it, so all shaders are searched
    // by the guest's context number.
    SVGAObjectTableIter iter = SVGAObjectTable_IterFirst(SVGA3dShader_GetAll());
    while (SVGA3dShader* shader = SVGAObjectTable_IterNext(SVGA3dShader_GetAll(), &iter)) {
        if (shader->boundCid == context->cid) {
            SVGA3dShader_UnbindFromHost(shader);
        }
    }
    {
        const MKSLockScope lock;
        mksRenderOps.active.DestroyContext(context->hostCid);
    }
    context->hostCid = kSVGA3dNoId;
    contexts.numRealized--;
    SVGA3d_UpdateIdleTimer();
}

void SVGA3dContext_UnrealizeAll() { ForEach(SVGA3dContext_Unrealize); }

void SVGA3dContext_Destroy(uint32_t cid) {
    SVGA3dContext* const context = SVGA3dContext_Lookup(cid);
    if (context == nullptr) {
        return;
    }
    SVGA3dContext_Unrealize(context);
    // Unbinding makes each target surface recount its bindings. Without it, SVGA_SURFACE_TARGET
    // could stay set on a surface for a context that is gone. Binding textures and streams leaves
    // no such flag, so they need no step here.
    for (uint32_t slot = 0; slot < kSVGA3dRenderTargets; slot++) {
        SVGA3dContext_BindTarget(context, slot, {kSVGA3dNoId, 0, 0});
    }
    SVGAObjectTable_Delete(&contexts.table, cid, StartOf(cid));
}

void SVGA3dContext_SaveAndDestroy(uint32_t cid) {
    // Uses the plain lookup, so a context that is not in the table is not loaded merely to be
    // saved and destroyed.
    if (SVGA3dContext* const context = SVGA3dContext_Lookup(cid)) {
        SVGA3dContext_Save(context);
        SVGA3dContext_Destroy(cid);
    }
}

void SVGA3dContext_DestroyAll() {
    ForEach([](SVGA3dContext* context) {
        if (svgaUser.gbObjects) {
            SVGA3dContext_Destroy(context->cid);
        } else {
            SVGAHB_DestroyContext(context->cid);
        }
    });
}

void SVGA3dContext_SaveAndDestroyAll() {
    ForEach([](SVGA3dContext* context) { SVGA3dContext_SaveAndDestroy(context->cid); });
    // Deleted entries leave marks that still count as used. Left in place, they could keep the
    // count at the limit and trigger reclaiming again with few contexts alive.
    if (contexts.table.used != 0) {
        SVGAObjectTable_Clear(&contexts.table);  // of the marks that are left
    }
}

// ---- Preparation -------------------------------------------------------------------------------

bool SVGA3dContext_Prepare(SVGA3dContext* context, uint32_t parts) {
    // Must come first: it resets the prepared bits for a new renderer context, and preparing a
    // query needs hostCid.
    if (!Realize(context)) {
        return false;
    }
    for (const auto& row : kParts) {
        // A part runs if it is asked for and not yet prepared. When textures and shaders are asked
        // for and textures are already prepared, only shaders run. Parts finished before a failure
        // keep their bits, so a retry need not repeat them.
        if ((parts & ~context->prepared & row.part) != 0) {
            if (!row.prepare(context)) {
                return false;
            }
            context->prepared |= row.part;
        }
    }
    return true;
}

void SVGA3dContext_InvalidateBindings() {
    ForEach([](SVGA3dContext* context) {
        // The masks must be cleared along with the parts; otherwise the texture and target loops
        // would run but skip every slot already marked.
        context->prepared = context->preparedTargets = context->preparedTextures = 0;
    });
}

// ---- A context's bindings ----------------------------------------------------------------------

void SVGA3dContext_BindTarget(SVGA3dContext* context, uint32_t slot, const Svga3dImageId& image) {
    // The array is changed before the recounts, which read it. Both surfaces are recounted: the
    // old one keeps its flag if another slot or context still has it as a target.
    const uint32_t before = std::exchange(context->targetIds[slot], image.surfaceId);
    for (const uint32_t sid : {before, image.surfaceId}) {
        if (SVGASurface* const surface = SVGASurface_Lookup(sid)) {
            SVGASurface_RecountRTBindings(surface);
        }
    }
    // This copies the guest's number into the state for a moment, and the next call replaces it
    // with the host's. The two must stay in this order.
    context->state.renderTargets[slot] = image;
    SetHostTarget(context, slot, FindHostSurface(image.surfaceId));
    context->prepared &= ~SVGA3D_PREPARE_RENDER_TARGETS;
    context->preparedTargets &= ~(1u << slot);
}

void SVGA3dContext_BindTexture(SVGA3dContext* context, uint32_t stage, uint32_t sid) {
    context->textureIds[stage] = sid;
    SetHostTexture(context, stage, FindHostSurface(sid));
    context->prepared &= ~SVGA3D_PREPARE_TEXTURES;
    context->preparedTextures &= ~(1u << stage);
}

void SVGA3dContext_BindStream(SVGA3dContext* context, uint32_t stream,
                              const Svga3dVertexBuffer& buffer) {
    context->streamIds[stream] = buffer.surfaceId;
    context->state.streamSources[stream] = buffer;
    SetHostStream(context, stream, FindHostSurface(buffer.surfaceId));
    context->prepared &= ~SVGA3D_PREPARE_STREAMS;
}

void SVGA3dContext_BindShader(SVGA3dContext* context, SVGALegacyStage stage, uint32_t key) {
    context->shaderKeys[stage] = key;
    // The renderer's view stays empty until PrepareShaders finds the shader. A key that names no
    // shader is therefore accepted here and makes the preparation fail later.
    context->state.shaders[stage] = {kSVGA3dNoId, 0, nullptr};
    context->dirty.groups |= SVGA_LEGACY_DIRTY_SHADERS;
    context->dirty.shaders |= static_cast<uint8_t>(1u << stage);
    context->prepared &= ~SVGA3D_PREPARE_SHADERS;
}

// ---- For the surfaces --------------------------------------------------------------------------

void SVGA3dContext_RepointSurface(uint32_t sid, uint32_t hostSid) {
    // Gives the three setters, which take a host number as well, the shape that ForEachBinding
    // calls. Guest numbers and prepared bits are left alone.
    const auto with = [hostSid](auto set) {
        return [=](SVGA3dContext* context, uint32_t i) { set(context, i, hostSid); };
    };
    ForEachBinding(sid, with(SetHostTarget), with(SetHostTexture), with(SetHostStream));
}

void SVGA3dContext_UnbindSurface(uint32_t sid) {
    ForEachBinding(
        sid,
        [](SVGA3dContext* context, uint32_t slot) {
            SVGA3dContext_BindTarget(context, slot, {kSVGA3dNoId, 0, 0});
        },
        [](SVGA3dContext* context, uint32_t stage) {
            SVGA3dContext_BindTexture(context, stage, kSVGA3dNoId);
        },
        [](SVGA3dContext* context, uint32_t stream) {
            const Svga3dVertexBuffer& buffer = context->state.streamSources[stream];
            // Only the surface is dropped; stride and offset are carried over. They are copied
            // into a new value first, so overwriting the state they come from does no harm.
            SVGA3dContext_BindStream(context, stream, {kSVGA3dNoId, buffer.stride, buffer.offset});
        });
}

bool SVGA3dContext_IsSurfaceBound(uint32_t sid) {
    bool isBound = false;
    const auto found = [&](SVGA3dContext*, uint32_t) { isBound = true; };
    ForEachBinding(sid, found, found, found);
    return isBound;
}

void SVGA3dContext_TargetChanging(const SVGASurface& surface) {
    // Spares the walk over all contexts for surfaces that are no target. This relies on
    // SVGASurface_RecountRTBindings having run after every change to targetIds.
    if ((surface.state & SVGA_SURFACE_TARGET) == 0) {
        return;
    }
    ForEach([&](SVGA3dContext* context) {
        for (uint32_t slot = 0; slot < kSVGA3dRenderTargets; slot++) {
            if (context->targetIds[slot] == surface.sid) {
                context->prepared &= ~SVGA3D_PREPARE_RENDER_TARGETS;
                context->preparedTargets &= ~(1u << slot);
            }
        }
    });
}

// Works the flag out afresh from all contexts instead of keeping a count, so calling it twice for
// one surface gives the same result.
void SVGASurface_RecountRTBindings(SVGASurface* surface) {
    surface->state &= ~SVGA_SURFACE_TARGET;
    ForEach([=](const SVGA3dContext* context) {
        if (std::ranges::count(context->targetIds, surface->sid) != 0) {
            surface->state |= SVGA_SURFACE_TARGET;
        }
    });
}
