// What a context binds is brought into the renderer before it draws, part by part.
#include <algorithm>
#include <utility>

#include "devices/svga/dx/svgaDX.h"
#include "devices/svga/dx/svgaDXKind.h"
#include "devices/svga/dx/svgaDXQuery.h"
#include "devices/svga/dx/svgaDXView.h"
#include "devices/svga/memory/svgaTransfer.h"
#include "devices/svga/objects/svgaSurface.h"

namespace {

// ---- Objects -----------------------------------------------------------------------------------

// Objects that the guest hasn't defined, or not so that they can be used, are unbound.
bool PrepareObjects(SVGADXContext* context, SVGACOTableType type) {
    // Kinds without a row give null here, and the result is used unchecked, so the type must be
    // one that SVGADXKind_Get knows. Queries have none and are prepared by PrepareQueries.
    const SVGADXKind& kind = *SVGADXKind_Get(type);
    const bool isTarget = type == SVGA_COTABLE_RTVIEW || type == SVGA_COTABLE_DSVIEW;
    for (uint32_t stage = 0; stage < kind.stages; stage++) {
        for (uint32_t slot = 0; slot < kind.slots; slot++) {
            const uint32_t id = kind.binding(&context->ids, stage, slot);
            // A view is looked at each time, as its surface may have to be uploaded.
            if (id == kSVGA3dNoId ||
                (!kind.isView && kind.binding(&context->state, stage, slot) != kSVGA3dNoId)) {
                continue;
            }
            // SVGADXObject_Get is given the guest's id, while the test above looks at the
            // renderer's id in the same place. An object that isn't a view is therefore skipped
            // once its place holds a renderer's id.
            SVGADXObject* const object = SVGADXObject_Get(*context, type, id);
            // The guest's shader types are one above the stage index. In the place of stage 0 only
            // a shader of type 1 is accepted, and one of another type is treated like a missing
            // object.
            const bool isUsable =
                object != nullptr && (type != SVGA_COTABLE_DXSHADER ||
                                      object->As<SVGADXShaderEntry>().type == stage + 1);
            if (!isUsable) {
                // The place is emptied and this attempt fails. The next attempt skips the empty
                // place, unless the kind is one that PrepareNeeded insists on.
                SVGADXObject_Bind(context, type, stage + 1, slot, kSVGA3dNoId);
                return false;
            }
            if (!SVGADXObject_Realize(object)) {
                return false;
            }
            // Only targets are written by a draw. They are marked after they have been realized,
            // so a view that failed isn't taken for changed.
            if (isTarget) {
                SVGADXView_MarkWritten(*object);
            }
        }
    }
    return true;
}

// The type is a template argument so that each kind yields a plain function pointer that fits
// kParts.
template <SVGACOTableType type>
bool Prepare(SVGADXContext* context) {
    return PrepareObjects(context, type);
}

// Nothing can be drawn without one.
template <SVGACOTableType type>
bool PrepareNeeded(SVGADXContext* context) {
    return SVGADXKind_Get(type)->binding(&context->ids, 0, 0) != kSVGA3dNoId &&
           PrepareObjects(context, type);
}

// ---- Surfaces ----------------------------------------------------------------------------------

// The renderer's id of a bound surface. False when there is none. True in *changed if
// the id is another one than before.
bool PrepareSurface(const uint32_t& sid, uint32_t* hostSid, bool* changed) {
    // An empty place counts as ready, and neither *hostSid nor *changed is touched.
    if (sid == kSVGA3dNoId) {
        return true;
    }
    // The sid is a reference into the context's bindings, and this call may empty the place it
    // refers to. With a copy, the second test below could not notice that.
    SVGASurface* const surface = SVGASurface_Get(sid);
    if (sid == kSVGA3dNoId) {
        return true;  // the number is now that of a surface which can't be bound here
    }
    if (surface == nullptr || !SVGASurface_Realize(surface)) {
        return false;
    }
    *changed |= std::exchange(*hostSid, surface->hostSid) != surface->hostSid;
    return true;
}

bool PrepareInput(SVGADXContext* context) {
    if (!PrepareObjects(context, SVGA_COTABLE_ELEMENTLAYOUT)) {
        return false;
    }
    SVGADXContextState& state = context->state;
    SVGADXDirtySet& dirty = context->dirty;
    // Only a change of the renderer's id marks the buffers. The count covers the slots up to the
    // highest changed one: if buffers 0 and 3 change, it becomes max(1, 4) = 4.
    const auto prepare = [&dirty](const uint32_t& sid, uint32_t* hostSid,
                                  uint32_t vertexBufferCount) {
        bool changed = false;
        const bool isReady = PrepareSurface(sid, hostSid, &changed);
        if (changed) {
            dirty.groups |= SVGADX_DIRTY_INPUT_BUFFERS;
            dirty.vertexBufferCount =
                std::max(dirty.vertexBufferCount, static_cast<uint8_t>(vertexBufferCount));
        }
        return isReady;
    };
    for (uint32_t i = 0; i < kSVGADXVertexBuffers; i++) {
        if (!prepare(context->ids.vertexBuffers[i].surfaceId, &state.vertexBuffers[i].surfaceId,
                     i + 1)) {
            return false;
        }
    }
    // The index buffer passes 0, so it marks the group but leaves the count of vertex buffers as
    // it is.
    return prepare(context->ids.indexBuffer.surfaceId, &state.indexBuffer.surfaceId, 0);
}

bool PrepareConstantBuffers(SVGADXContext* context) {
    for (uint32_t stage = 0; stage < kSVGADXShaderTypes; stage++) {
        for (uint32_t slot = 0; slot < kSVGADXConstantBuffers; slot++) {
            bool changed = false;
            if (!PrepareSurface(context->ids.stages[stage].constantBuffers[slot].surfaceId,
                                &context->state.stages[stage].constantBuffers[slot].surfaceId,
                                &changed)) {
                return false;
            }
            if (changed) {
                context->dirty.groups |= SVGADX_DIRTY_CONSTANT_BUFFERS;
                // One bit for each slot of the stage, so that slot 3 sets 1 << 3 = 8 and other
                // slots aren't sent again for it.
                context->dirty.slots[stage].constantBuffers |= 1 << slot;
            }
        }
    }
    return true;
}

bool PrepareStreamOutput(SVGADXContext* context) {
    if (!PrepareObjects(context, SVGA_COTABLE_STREAMOUTPUT)) {
        return false;
    }
    bool changed = false;
    for (uint32_t i = 0; i < kSVGADXStreamOutTargets; i++) {
        uint32_t& sid = context->ids.streamOutTargetIds[i];
        // A target that can't be made ready loses both its ids, and the group is marked so that
        // the renderer learns of it. This draw fails, but the next attempt finds the place empty.
        if (!PrepareSurface(sid, &context->state.streamOutTargetIds[i], &changed)) {
            sid = kSVGA3dNoId;
            context->state.streamOutTargetIds[i] = kSVGA3dNoId;
            context->dirty.groups |= SVGADX_DIRTY_STREAM_OUTPUT;
            return false;
        }
    }
    if (changed) {
        context->dirty.groups |= SVGADX_DIRTY_STREAM_OUTPUT;
    }
    // This waits until all targets are ready. The lookup makes no record, and where it finds no
    // surface there is nothing to mark.
    for (const uint32_t sid : context->ids.streamOutTargetIds) {
        if (SVGASurface* const surface = SVGASurface_Lookup(sid)) {
            SVGASurface_HostWrites({surface, 0, 0});
        }
    }
    return true;
}

// ---- The rest ----------------------------------------------------------------------------------

// All targets have equally many samples.
bool PrepareSamples(SVGADXContext* context) {
    // 0 means that no target has been seen yet. Each target is compared with the one before it: 4
    // then 4 agree, while 4 then 1 give before = 4 and samples = 1, which is refused.
    uint32_t samples = 0;
    const auto agrees = [&](SVGACOTableType type, uint32_t id) {
        const SVGADXObject* const view = SVGADXObject_Lookup(type, context->cid, id);
        const SVGASurface* const surface =
            view == nullptr ? nullptr : SVGASurface_Lookup(view->As<SVGADXViewEntry>().sid);
        if (surface == nullptr) {
            return true;
        }
        const uint32_t before = std::exchange(samples, surface->NumSamples());
        return before == 0 || before == samples;
    };
    return agrees(SVGA_COTABLE_DSVIEW, context->ids.depthStencilViewId) &&
           std::ranges::all_of(context->ids.renderTargetViewIds,
                               [&](uint32_t id) { return agrees(SVGA_COTABLE_RTVIEW, id); });
}

bool PrepareQueries(SVGADXContext* context) {
    return std::ranges::all_of(context->activeQueryIds, [=](uint32_t id) {
        if (id == kSVGA3dNoId) {
            return true;
        }
        SVGADXQuery* const query = SVGADXQuery_Get(*context, id);
        return query != nullptr && SVGADXQuery_Realize(context, query);
    });
}

// No predicate is fine, but a bound one must be of a predicate type and have been ended. An idle
// or active query makes the draw fail.
bool PreparePredication(SVGADXContext* context) {
    const uint32_t id = context->ids.predicationQueryId;
    if (id == kSVGA3dNoId) {
        return true;
    }
    SVGADXQuery* const query = SVGADXQuery_Get(*context, id);
    return query != nullptr && query->IsReadyPredicate() && SVGADXQuery_Realize(context, query);
}

bool PrepareTopology(SVGADXContext* context) {
    return context->state.topology != SVGA3D_PRIMITIVE_INVALID;
}

// The parts are prepared in this order within a round. The context comes first, and the samples
// come after both sorts of target views, because PrepareSamples only looks up records and takes a
// view without one as agreeing.
constexpr struct {
    SVGADXPrepared part;
    bool (*prepare)(SVGADXContext* context);
} kParts[] = {
    {SVGADX_PREPARED_CONTEXT, SVGADXContext_EnsureHost},
    {SVGADX_PREPARED_INPUT, PrepareInput},
    {SVGADX_PREPARED_BLENDSTATE, PrepareNeeded<SVGA_COTABLE_BLENDSTATE>},
    {SVGADX_PREPARED_DEPTHSTENCIL, PrepareNeeded<SVGA_COTABLE_DEPTHSTENCIL>},
    {SVGADX_PREPARED_RASTERIZERSTATE, PrepareNeeded<SVGA_COTABLE_RASTERIZERSTATE>},
    {SVGADX_PREPARED_SAMPLERS, Prepare<SVGA_COTABLE_SAMPLER>},
    {SVGADX_PREPARED_SHADERS, PrepareNeeded<SVGA_COTABLE_DXSHADER>},  // that of vertices
    {SVGADX_PREPARED_QUERIES, PrepareQueries},
    {SVGADX_PREPARED_PREDICATION, PreparePredication},
    {SVGADX_PREPARED_CONSTANTBUFFERS, PrepareConstantBuffers},
    {SVGADX_PREPARED_TOPOLOGY, PrepareTopology},
    {SVGADX_PREPARED_RTVIEWS, Prepare<SVGA_COTABLE_RTVIEW>},
    {SVGADX_PREPARED_DSVIEW, Prepare<SVGA_COTABLE_DSVIEW>},
    {SVGADX_PREPARED_SAMPLES, PrepareSamples},
    {SVGADX_PREPARED_SRVIEWS, Prepare<SVGA_COTABLE_SRVIEW>},
    {SVGADX_PREPARED_STREAMOUTPUT, PrepareStreamOutput},
};

}  // namespace

// Runs the parts asked for that aren't prepared yet, and goes round again if one of them has
// undone another. False means that a part can't be had or that the rounds ran out; parts that
// succeeded keep their bits for the next call.
bool SVGADXContext_Prepare(SVGADXContext* context, uint32_t parts) {
    // What one part needs may take from the renderer what another has got: a surface that needs
    // room, or a full table of objects. That part's bit is then cleared, and it comes again.
    constexpr uint32_t kMaxRounds = 4;
    for (uint32_t round = 0; round < kMaxRounds; round++) {
        if ((parts & ~context->prepared) == 0) {
            return true;
        }
        for (const auto& [part, prepare] : kParts) {
            if ((parts & ~context->prepared & part) != 0) {
                // The bit is set before the call, so that it stays cleared if the work itself
                // undoes the part. PrepareQueries can do so: a full table makes SVGADXQuery_Get
                // remove all queries, and SVGADXQuery_Unload then clears this very bit.
                context->prepared |= part;
                if (!prepare(context)) {
                    context->prepared &= ~part;
                    return false;
                }
            }
        }
    }
    // Parts that keep displacing each other would go on for ever without this limit.
    return false;
}
