// DX contexts: their state, their objects, and what is drawn and copied with them.
//
// The adapter hands over a context's whole state with each operation, and what of it has changed.
// The changed parts are copied into the draw state, where objects are the renderer's own.
#include "mks/lib/shaders/shaderParseSM4.h"
#include "mks/lib/shaders/shaderTransSM4.h"
#include "mks/renderers/mksRenderGeneric.h"
#include "mks/renderers/shim/shimInt.h"
#include "mks/renderers/shim/shimSurfaceViews.h"

namespace {

// Shim3D_DXPresentBlt masks its mode with this, so the low three bits reach StretchBlt and higher
// ones are dropped: a mode of 0xA arrives as 2.
constexpr uint32_t kPresentModes = 7;
constexpr uint32_t kGenMipsFilter = 2;  // linear

// ---- State ----

// Calls visit(index) for each bit.
template <typename Mask, typename Visit>
void ForEachBit(Mask mask, Visit visit) {
    // `mask & (mask - 1)` clears the lowest set bit, so the loop runs once per set bit, from low
    // to high. 0b1010 visits 1, becomes 0b1000, visits 3 and ends. An empty mask visits nothing,
    // so countr_zero is never asked about zero.
    for (; mask; mask &= mask - 1) {
        visit(static_cast<uint32_t>(std::countr_zero(mask)));
    }
}

// Counts in the dirty set say how many leading slots need attention. They must not shrink while
// earlier marks may still be pending: with 5 marked, a later change of 2 slots leaves 5.
void Raise(uint8_t* count, uint8_t to) { *count = std::max(*count, to); }

// Run calls this before it applies the first changes, so that whatever the same operation brings
// can still override these values. Each one is marked as well as set, since the renderer goes by
// the marks.
void ApplyDefaults(Shim3DContext* context) {
    Shim3DFixedState& fixed = context->state.fixed;
    fixed.pixelCenter = 1;
    fixed.primitiveRestartEnable = 1;
    // This is the restart value for 32-bit indices. ApplyInput switches it to 0xFFFF once a 16-bit
    // index buffer is bound.
    fixed.primitiveRestartIndex = UINT32_MAX;
    fixed.lineWidth = 1;
    for (Shim3DFixedItem item : {SHIM3D_PIXEL_CENTER, SHIM3D_PRIMITIVE_RESTART_ENABLE,
                                 SHIM3D_PRIMITIVE_RESTART_INDEX, SHIM3D_LINE_WIDTH}) {
        context->dirty.MarkFixed(item);
    }
    // Without this flag the defaults would be written again at the next operation, over state that
    // has been applied since.
    context->hasDxDefaults = true;
}

// What the stages bind.
void ApplyStages(Shim3DContext* context, const SVGADXContextState& from,
                 const SVGADXDirtySet& changes) {
    Shim3DDrawState& state = context->state;
    Shim3DDirtySet& dirty = context->dirty;
    // Shaders stay ids in the draw state, unlike views and samplers, which become pointers. The
    // ids of all stages are copied, but just the stages named in the changes are marked.
    if (changes.groups & SVGADX_DIRTY_SHADERS) {
        for (uint32_t i = 0; i < SHIM3D_STAGES; i++) {
            state.shaders[i] = from.stages[i].shaderId;
        }
        dirty.groups |= SHIM3D_DIRTY_SHADERS;
        dirty.stages |= changes.stages;
    }
    // Shared walk over the stages for one kind of binding. The group bit decides whether anything
    // happens at all; the slot masks then tell the visitor which slots to copy. Visitors merge
    // their masks into the dirty set with OR, so marks left from earlier operations are kept.
    const auto forEachStage = [&](SVGADXDirtyGroup group, Shim3DDirtyGroup mark, auto visit) {
        if (changes.groups & group) {
            for (uint32_t i = 0; i < SHIM3D_ACTIVE_STAGES; i++) {
                visit(i, from.stages[i], changes.slots[i], &dirty.slots[i]);
            }
            dirty.groups |= mark;
        }
    };
    forEachStage(SVGADX_DIRTY_CONSTANT_BUFFERS, SHIM3D_DIRTY_CONSTANT_BUFFERS,
                 [&](uint32_t i, const SVGADXStage& stage, const SVGADXDirtySet::Slots& changed,
                     SVGADXDirtySet::Slots* marks) {
                     // Slots outside the mask keep what they had, so the changes must name each
                     // slot that differs from the draw state.
                     ForEachBit(changed.constantBuffers, [&](uint32_t slot) {
                         state.constantBuffers[i][slot] = stage.constantBuffers[slot];
                     });
                     marks->constantBuffers |= changed.constantBuffers;
                 });
    forEachStage(SVGADX_DIRTY_SHADER_RESOURCES, SHIM3D_DIRTY_SHADER_RESOURCES,
                 [&](uint32_t i, const SVGADXStage& stage, const SVGADXDirtySet::Slots& changed,
                     SVGADXDirtySet::Slots* marks) {
                     // The slots don't fit in one 64-bit mask, so the marks are split in two
                     // words. Slot 70 is bit 6 of word 1, and comes back as 1 * 64 + 6.
                     for (uint32_t half = 0; half < 2; half++) {
                         ForEachBit(changed.shaderResources[half], [&](uint32_t bit) {
                             const uint32_t slot = half * 64 + bit;
                             // The id is resolved here, once, and the draw state then holds a
                             // plain pointer. That is why UnbindShaderResource has to clear it
                             // before the view is destroyed.
                             state.stageBindings[i][slot].view =
                                 shim3D.shaderResourceViews.Get(stage.shaderResourceViewIds[slot]);
                         });
                         marks->shaderResources[half] |= changed.shaderResources[half];
                     }
                 });
    forEachStage(SVGADX_DIRTY_SAMPLERS, SHIM3D_DIRTY_SAMPLERS,
                 [&](uint32_t i, const SVGADXStage& stage, const SVGADXDirtySet::Slots& changed,
                     SVGADXDirtySet::Slots* marks) {
                     // A slot's sampler and its view share one entry of stageBindings. Each
                     // visitor writes its own half, so a change of samplers leaves the views
                     // alone.
                     ForEachBit(changed.samplers, [&](uint32_t slot) {
                         state.stageBindings[i][slot].sampler =
                             shim3D.samplers.Get(stage.samplerIds[slot]);
                     });
                     marks->samplers |= changed.samplers;
                 });
}

void ApplyInput(Shim3DContext* context, const SVGADXContextState& from,
                const SVGADXDirtySet& changes) {
    Shim3DDrawState& state = context->state;
    Shim3DDirtySet& dirty = context->dirty;
    if (changes.groups & SVGADX_DIRTY_INPUT_BUFFERS) {
        state.indexBuffer = from.indexBuffer;
        // The restart index has to be the largest value of the index type: 0xFFFF for 16-bit
        // indices, 0xFFFFFFFF for others. Comparing 16-bit indices with 0xFFFFFFFF would never
        // restart a strip.
        const uint32_t restartIndex =
            from.indexBuffer.format == SVGA3D_R16_UINT ? UINT16_MAX : UINT32_MAX;
        // With no index buffer bound the format means nothing, so the old restart index stays. It
        // is marked just when it differs, which spares the renderer fixed state that is the same.
        if (from.indexBuffer.surfaceId != MKS_RENDER_NO_ID &&
            state.fixed.primitiveRestartIndex != restartIndex) {
            state.fixed.primitiveRestartIndex = restartIndex;
            dirty.MarkFixed(SHIM3D_PRIMITIVE_RESTART_INDEX);
        }
        // Copies the leading slots up to the count, whether or not each one changed. Slots past it
        // keep their old buffers.
        std::copy_n(from.vertexBuffers.begin(), changes.vertexBufferCount,
                    state.vertexBuffers.begin());
        dirty.groups |= SHIM3D_DIRTY_INPUT_BUFFERS;
        Raise(&dirty.vertexBufferCount, changes.vertexBufferCount);
    }
    if (changes.groups & SVGADX_DIRTY_ELEMENT_LAYOUT) {
        // The table owns the layout through a unique_ptr and the draw state borrows it.
        // Shim3D_DXDestroyElementLayout must therefore repoint the contexts before the layout is
        // freed.
        state.elementLayout = shim3D.elementLayouts.Get(from.elementLayoutId).get();
        dirty.groups |= SHIM3D_DIRTY_ELEMENT_LAYOUT;
    }
    if (changes.groups & SVGADX_DIRTY_TOPOLOGY) {
        // ApplyStateObjects reads this to decide on multisampling, so it has to be stored before
        // that runs.
        state.topology = from.topology;
        dirty.groups |= SHIM3D_DIRTY_TOPOLOGY;
    }
}

// Covers lists and strips, with and without adjacency. The answer matters for rasterizer states
// that multisample everything except lines.
bool IsLineTopology(uint32_t topology) {
    return topology == SVGA3D_PRIMITIVE_LINELIST || topology == SVGA3D_PRIMITIVE_LINESTRIP ||
           topology == SVGA3D_PRIMITIVE_LINELIST_ADJ || topology == SVGA3D_PRIMITIVE_LINESTRIP_ADJ;
}

void ApplyStateObjects(Shim3DContext* context, const SVGADXContextState& from,
                       const SVGADXDirtySet& changes) {
    Shim3DDrawState& state = context->state;
    Shim3DDirtySet& dirty = context->dirty;
    if (changes.groups & SVGADX_DIRTY_BLEND_STATE) {
        // The guest sets the sample mask together with the blend state, but here it is an item of
        // the fixed state. One change therefore needs two marks: the blend group and the fixed
        // item.
        state.blendState = shim3D.blendStates.Get(from.blendStateId);
        state.blendFactor = from.blendFactor;
        state.fixed.sampleMask = from.sampleMask;
        dirty.groups |= SHIM3D_DIRTY_BLEND_STATE;
        dirty.MarkFixed(SHIM3D_SAMPLE_MASK);
    }

    // Collects one bit per fixed item that has to be sent, from depth-stencil, rasterizer and
    // multisampling together, and is merged into the dirty set once at the end.
    uint64_t items = 0;
    if (changes.groups & SVGADX_DIRTY_DEPTH_STENCIL_STATE) {
        items |=
            StateFFP_ApplyDepthStencil(from.depthStencilStateId, from.stencilRef, &state.fixed);
    }
    const bool rasterizerChanged = changes.groups & SVGADX_DIRTY_RASTERIZER_STATE;
    if (rasterizerChanged) {
        // The multisample mode is kept in the context rather than in the fixed state, because a
        // later change of topology alone needs it again.
        items |= StateFFP_ApplyRasterizer(from.rasterizerStateId, &state.fixed,
                                          &context->multisampleMode);
    }
    // Read after the rasterizer state has been applied, since that may just have changed the mode.
    const bool isForAllButLines = context->multisampleMode == STATEFFP_MULTISAMPLE_NOT_LINES;
    // With the mode for all but lines, the enable depends on both rasterizer state and topology,
    // so either change recomputes it. Going from a triangle list to a line list turns
    // multisampling off though the rasterizer state is the same. With other modes a change of
    // topology has no effect here.
    if (rasterizerChanged || (isForAllButLines && changes.groups & SVGADX_DIRTY_TOPOLOGY)) {
        state.fixed.multisampleEnable = isForAllButLines
                                            ? !IsLineTopology(state.topology)
                                            : context->multisampleMode == STATEFFP_MULTISAMPLE_ON;
        items |= uint64_t{1} << SHIM3D_MULTISAMPLE_ENABLE;
    }
    // Neither source may have produced items, and then the fixed state group isn't marked for
    // nothing.
    if (items) {
        dirty.groups |= SHIM3D_DIRTY_FIXED_STATE;
        dirty.fixedState |= items;
    }
}

void ApplyOutput(Shim3DContext* context, const SVGADXContextState& from,
                 const SVGADXDirtySet& changes) {
    Shim3DDrawState& state = context->state;
    Shim3DDirtySet& dirty = context->dirty;
    if (changes.groups & SVGADX_DIRTY_RENDER_TARGETS) {
        // The depth-stencil view shares its group with the render targets, so it is looked up
        // again whenever any of them changes. It needs no count of its own.
        state.depthStencilView = shim3D.depthStencilViews.Get(from.depthStencilViewId);
        for (uint32_t i = 0; i < changes.renderTargetCount; i++) {
            state.renderTargetViews[i] = shim3D.renderTargetViews.Get(from.renderTargetViewIds[i]);
        }
        dirty.groups |= SHIM3D_DIRTY_RENDER_TARGETS;
        Raise(&dirty.renderTargetCount, changes.renderTargetCount);
    }
    if (changes.groups & SVGADX_DIRTY_UA_VIEWS) {
        for (uint32_t i = 0; i < changes.uaViewCount; i++) {
            state.uaViews[i] = shim3D.uaViews.Get(from.uaViewIds[i]);
        }
        // The splice index belongs to the set of views as a whole, so it is copied along with them
        // and has no mark of its own.
        state.uaViewSpliceIndex = from.uaViewSpliceIndex;
        dirty.groups |= SHIM3D_DIRTY_UA_VIEWS;
        Raise(&dirty.uaViewCount, changes.uaViewCount);
    }
    if (changes.groups & SVGADX_DIRTY_VIEWPORTS) {
        std::copy_n(from.viewports.begin(), changes.viewportCount, state.viewports.begin());
        dirty.groups |= SHIM3D_DIRTY_VIEWPORTS;
        Raise(&dirty.viewportCount, changes.viewportCount);
    }
    if (changes.groups & SVGADX_DIRTY_SCISSOR_RECTS) {
        std::copy_n(from.scissorRects.begin(), changes.scissorCount, state.scissorRects.begin());
        dirty.groups |= SHIM3D_DIRTY_SCISSOR_RECTS;
        Raise(&dirty.scissorCount, changes.scissorCount);
    }
    // The stream output becomes a pointer to the renderer's object, while its target buffers stay
    // surface ids. All the targets are copied, as the changes carry no count for them.
    if (changes.groups & SVGADX_DIRTY_STREAM_OUTPUT) {
        state.streamOutput = shim3D.streamOutputs.Get(from.streamOutputId);
        state.streamOutTargets = from.streamOutTargetIds;
        dirty.groups |= SHIM3D_DIRTY_STREAM_OUTPUT;
    }
    if (changes.groups & SVGADX_DIRTY_PREDICATION) {
        // The query is kept by id and not resolved here, so destroying a query leaves no pointer
        // behind in the draw state.
        state.predicateQuery = from.predicationQueryId;
        state.predicateValue = from.predicateValue;
        dirty.groups |= SHIM3D_DIRTY_PREDICATION;
    }
}

// Brings the context's draw state up to date, and then has the renderer do something with it.
template <typename... Parameters, typename... Arguments>
void Run(void (*Shim3DOps::*slot)(uint32_t, const Shim3DDrawState&, Shim3DDirtySet*, Parameters...),
         uint32_t cid, const SVGADXContextState& from, const SVGADXDirtySet& changes,
         const Arguments&... arguments) {
    Shim3DContext& context = Shim3DGetContext(cid);
    // The defaults come first so that the changes below can replace them. This also happens when
    // the operation brings no changes.
    if (!context.hasDxDefaults) {
        ApplyDefaults(&context);
    }
    if (changes.groups) {
        // ApplyInput must come before ApplyStateObjects, which looks at the new topology. The
        // operation is called even if no group changed, and it gets the dirty set by pointer, with
        // any marks still pending from before.
        ApplyStages(&context, from, changes);
        ApplyInput(&context, from, changes);
        ApplyStateObjects(&context, from, changes);
        ApplyOutput(&context, from, changes);
    }
    (shim3D.ops->*slot)(cid, context.state, &context.dirty, arguments...);
}

// ---- Objects ----

MKSRenderImageId ImageOf(uint32_t sid, uint32_t subresource) {
    // Subresources count through all mips of one slice before the next slice. With 5 mips,
    // subresource 13 is slice 13 / 5 = 2 and mip 13 % 5 = 3. A surface that isn't found counts as
    // having one mip, which also keeps the division from being by zero.
    const MKSRenderSurface* surface = MKSRenderOps_GetSurface(sid);
    const uint32_t mipLevels = surface ? std::max(surface->mipLevels, 1u) : 1;
    return {sid, subresource / mipLevels, subresource % mipLevels};
}

// The guest's dimensions of views.
enum ResourceDimension : uint32_t {
    // The guest's numbers start at 1, and DimensionCode relies on these five being consecutive.
    RESOURCE_BUFFER = 1,
    RESOURCE_TEXTURE1D = 2,
    RESOURCE_TEXTURE2D = 3,
    RESOURCE_TEXTURE3D = 4,
    RESOURCE_TEXTURECUBE = 5,
};

// Shifts the guest's number down by one, so a 2D texture goes from 3 to 2. This relies on
// MKSSurfaceUsageKind listing the same kinds in the same order from 0. Numbers outside 1 to 5
// become a buffer, and a view's description is then read as a range of elements.
MKSSurfaceUsageKind DimensionCode(uint32_t dimension) {
    return dimension >= RESOURCE_BUFFER && dimension <= RESOURCE_TEXTURECUBE
               ? static_cast<MKSSurfaceUsageKind>(dimension - RESOURCE_BUFFER)
               : MKS_USAGE_BUFFER;
}
// Render target and unordered access views are refused for cubes and for unknown numbers. Shader
// resource views, which are just read, don't go through this check.
bool CanBeWritten(uint32_t dimension) {
    return dimension >= RESOURCE_BUFFER && dimension <= RESOURCE_TEXTURE3D;
}

// Makes an object and gives it an id, if there is one left. A failed one has none.
template <typename Objects, typename Create>
uint32_t Define(Objects* objects, Create create) {
    // Checked before the object is made, since an object without an id could never be destroyed by
    // the guest.
    if (objects->IsFull()) {
        return MKS_RENDER_NO_ID;
    }
    auto object = create();
    return object ? objects->Add(std::move(object)) : MKS_RENDER_NO_ID;
}

// For states: a renderer may have no object for one, which is as good as its default.
template <typename Objects, typename Create>
uint32_t DefineState(Objects* objects, Create create) {
    // Unlike Define, this stores the result of create() even if it is null. The guest then holds a
    // usable id that stands for no object, and Destroy does nothing for it later.
    return objects->IsFull() ? MKS_RENDER_NO_ID : objects->Add(create());
}

// Clears a binding of the object. `group` is what the binding belongs to. True if it was there.
template <typename Object>
bool Unbind(Object** binding, const Object* object, Shim3DDirtyGroup group, Shim3DDirtySet* dirty) {
    // The result tells callers that index their bindings whether to mark the slot or widen the
    // count as well; the group alone would not say which slots to look at.
    if (*binding != object) {
        return false;
    }
    *binding = nullptr;
    dirty->groups |= group;
    return true;
}

// One view can be bound in several slots and stages, so the search goes on after a match.
void UnbindShaderResource(Shim3DContext* context, const Shim3DView* object) {
    for (uint32_t stage = 0; stage < SHIM3D_ACTIVE_STAGES; stage++) {
        for (uint32_t slot = 0; slot < kSVGADXShaderResources; slot++) {
            if (Unbind(&context->state.stageBindings[stage][slot].view, object,
                       SHIM3D_DIRTY_SHADER_RESOURCES, &context->dirty)) {
                // Same split as in ApplyStages: slot 70 sets bit 6 of word 1. The remainder is
                // taken before the shift.
                context->dirty.slots[stage].shaderResources[slot / 64] |= uint64_t{1} << slot % 64;
            }
        }
    }
}
void UnbindSampler(Shim3DContext* context, const Shim3DSampler* object) {
    for (uint32_t stage = 0; stage < SHIM3D_ACTIVE_STAGES; stage++) {
        for (uint32_t slot = 0; slot < kSVGADXSamplers; slot++) {
            if (Unbind(&context->state.stageBindings[stage][slot].sampler, object,
                       SHIM3D_DIRTY_SAMPLERS, &context->dirty)) {
                // Sampler slots fit in one mask, so the slot number is the bit.
                context->dirty.slots[stage].samplers |= 1 << slot;
            }
        }
    }
}
void UnbindRenderTarget(Shim3DContext* context, const Shim3DView* object) {
    for (Shim3DView*& view : context->state.renderTargetViews) {
        if (Unbind(&view, object, SHIM3D_DIRTY_RENDER_TARGETS, &context->dirty)) {
            // The count covers leading slots, so it is raised to the full number to be sure it
            // includes the cleared one. Clearing slot 3 with a count of 2 would leave the renderer
            // with the old target.
            context->dirty.renderTargetCount = kSVGADXRenderTargets;
        }
    }
}
void UnbindDepthStencil(Shim3DContext* context, const Shim3DView* object) {
    Unbind(&context->state.depthStencilView, object, SHIM3D_DIRTY_RENDER_TARGETS, &context->dirty);
}
void UnbindUAView(Shim3DContext* context, const Shim3DUAView* object) {
    for (Shim3DUAView*& view : context->state.uaViews) {
        if (Unbind(&view, object, SHIM3D_DIRTY_UA_VIEWS, &context->dirty)) {
            // As for render targets, the full count makes sure that the cleared slot is within the
            // marked range.
            context->dirty.uaViewCount = kSVGADXUAViews;
        }
    }
}
void UnbindBlendState(Shim3DContext* context, const Shim3DBlendState* object) {
    Unbind(&context->state.blendState, object, SHIM3D_DIRTY_BLEND_STATE, &context->dirty);
}
void UnbindStreamOutput(Shim3DContext* context, const Shim3DStreamOutput* object) {
    Unbind(&context->state.streamOutput, object, SHIM3D_DIRTY_STREAM_OUTPUT, &context->dirty);
}

// Destroys an object, if there is one. No context is left with it.
template <typename Object>
void Destroy(Object* object, void (*destroy)(Object*),
             void (*unbind)(Shim3DContext*, const Object*)) {
    // Null comes from states that had no renderer object, and from views already destroyed
    // together with their surface.
    if (object) {
        // Draw states hold plain pointers, so every context is cleared before the object goes. In
        // the other order the next operation would hand the renderer a pointer to a destroyed
        // object.
        Shim3DForEachContext([&](Shim3DContext& context) { unbind(&context, object); });
        destroy(object);
    }
}

// Destroys the views of one surface in one table. The table's type fixes the kind of view, so the
// matching destroy and unbind functions are passed in with it.
template <typename View, uint32_t capacity>
void DestroyViewsOf(uint32_t sid, Shim3DObjects<Shim3DDefinedView<View>, capacity>* views,
                    void (*destroy)(View*), void (*unbind)(Shim3DContext*, const View*)) {
    views->ForEach([&](Shim3DDefinedView<View>& view) {
        if (view.sid == sid) {
            // The entry is emptied in place before its view is destroyed. If the guest later
            // destroys the same id, it finds no view there and nothing is destroyed twice.
            Destroy(std::exchange(view, {}).view, destroy, unbind);
        }
    });
}

// Bits of a sampler's filter.
enum SamplerFilter : uint32_t {
    // The bits combine: 0x15 is linear for mip, mag and min, 0x55 adds anisotropy to that, and
    // 0x95 adds comparison instead. A clear linear bit means point filtering.
    FILTER_MIP_LINEAR = 0x1,
    FILTER_MAG_LINEAR = 0x4,
    FILTER_MIN_LINEAR = 0x10,
    FILTER_ANISOTROPIC = 0x40,
    FILTER_COMPARE = 0x80,
};

void Fill(const MKSRenderImageId& image, uint32_t color, Shim3DLogicOp op,
          const MKSRenderRect& rect) {
    // A surface that can be a render target is filled by the renderer through a view. One that is
    // unknown, lacks the flag or gets no view is filled by the general MKSRenderOps_FillRect.
    const MKSRenderSurface* surface = MKSRenderOps_GetSurface(image.surfaceId);
    Shim3DView* view = surface && surface->flags & MKS_SURFACE_RENDER_TARGET
                           ? Shim3DSurfaceViews_GetTarget(SHIM3D_VIEW_RENDER_TARGET, image, false)
                           : nullptr;
    if (view) {
        shim3D.ops->ColorFill(view, color, op, rect);
    } else {
        MKSRenderOps_FillRect(*shim3D.renderOps, image, color, rect);
    }
}

}  // namespace

// ---- Draws and clears -------------------------------------------------------------------------

void Shim3D_DXDraw(uint32_t cid, const SVGADXContextState& state, const SVGADXDirtySet& dirty,
                   uint32_t vertexCount, uint32_t startVertex) {
    // This and the functions after it just pick the renderer's operation and pass on its
    // arguments. Run does the shared work of bringing the context up to date first.
    Run(&Shim3DOps::Draw, cid, state, dirty, vertexCount, startVertex);
}

void Shim3D_DXDrawIndexed(uint32_t cid, const SVGADXContextState& state,
                          const SVGADXDirtySet& dirty, uint32_t indexCount, uint32_t startIndex,
                          int32_t baseVertex) {
    Run(&Shim3DOps::DrawIndexed, cid, state, dirty, indexCount, startIndex, baseVertex);
}

void Shim3D_DXDrawInstanced(uint32_t cid, const SVGADXContextState& state,
                            const SVGADXDirtySet& dirty, uint32_t verticesPerInstance,
                            uint32_t instanceCount, uint32_t startVertex, uint32_t startInstance) {
    Run(&Shim3DOps::DrawInstanced, cid, state, dirty, verticesPerInstance, instanceCount,
        startVertex, startInstance);
}

void Shim3D_DXDrawIndexedInstanced(uint32_t cid, const SVGADXContextState& state,
                                   const SVGADXDirtySet& dirty, uint32_t indicesPerInstance,
                                   uint32_t instanceCount, uint32_t startIndex, int32_t baseVertex,
                                   uint32_t startInstance) {
    Run(&Shim3DOps::DrawIndexedInstanced, cid, state, dirty, indicesPerInstance, instanceCount,
        startIndex, baseVertex, startInstance);
}

void Shim3D_DXDrawAuto(uint32_t cid, const SVGADXContextState& state, const SVGADXDirtySet& dirty) {
    // There are no counts to pass: an automatic draw takes its vertex count from what stream
    // output wrote to the bound buffer.
    Run(&Shim3DOps::DrawAuto, cid, state, dirty);
}

void Shim3D_DXClearRenderTargetView(uint32_t cid, const SVGADXContextState& state,
                                    const SVGADXDirtySet& dirty, uint32_t view,
                                    const std::array<float, 4>& rgba) {
    // The view to clear is looked up from its own id, so it needn't be one of the bound render
    // targets.
    Run(&Shim3DOps::ClearRenderTargetView, cid, state, dirty, shim3D.renderTargetViews.Get(view),
        rgba);
}

void Shim3D_DXClearDepthStencilView(uint32_t cid, const SVGADXContextState& state,
                                    const SVGADXDirtySet& dirty, uint16_t flags, uint16_t stencil,
                                    uint32_t view, float depth) {
    Run(&Shim3DOps::ClearDepthStencilView, cid, state, dirty, shim3D.depthStencilViews.Get(view),
        flags, stencil, depth);
}

void Shim3D_DXClearUAViewUint(uint32_t cid, const SVGADXContextState& state,
                              const SVGADXDirtySet& dirty, uint32_t view,
                              const std::array<uint32_t, 4>& values) {
    Run(&Shim3DOps::ClearUAViewUint, cid, state, dirty, shim3D.uaViews.Get(view), values);
}

void Shim3D_DXClearUAViewFloat(uint32_t cid, const SVGADXContextState& state,
                               const SVGADXDirtySet& dirty, uint32_t view,
                               const std::array<float, 4>& values) {
    Run(&Shim3DOps::ClearUAViewFloat, cid, state, dirty, shim3D.uaViews.Get(view), values);
}

// ---- Copies -----------------------------------------------------------------------------------

void Shim3D_DXPredCopyRegion(uint32_t cid, const SVGADXContextState& state,
                             const SVGADXDirtySet& dirty, uint32_t dst, uint32_t dstSubresource,
                             uint32_t src, uint32_t srcSubresource, const MKSRenderCopyBox& box) {
    // The guest names the destination first, the renderer's operations take the source first. Both
    // are the same type, so a mix-up would compile and copy the wrong way.
    Run(&Shim3DOps::PredCopyRegion, cid, state, dirty, ImageOf(src, srcSubresource),
        ImageOf(dst, dstSubresource), box);
}

void Shim3D_DXPredCopy(uint32_t cid, const SVGADXContextState& state, const SVGADXDirtySet& dirty,
                       uint32_t dst, uint32_t src) {
    // Whole surfaces are copied here, so plain ids do and there is no subresource to split. The
    // order is again source, then destination.
    Run(&Shim3DOps::PredCopy, cid, state, dirty, src, dst);
}

void Shim3D_DXPredConvertRegion(uint32_t cid, const SVGADXContextState& state,
                                const SVGADXDirtySet& dirty, uint32_t dst, uint32_t dstSubresource,
                                const MKSRenderBox& dstBox, uint32_t src, uint32_t srcSubresource,
                                const MKSRenderBox& srcBox) {
    // The boxes are swapped along with the images, so that each stays in step with its own side.
    Run(&Shim3DOps::PredConvertRegion, cid, state, dirty, ImageOf(src, srcSubresource),
        ImageOf(dst, dstSubresource), srcBox, dstBox);
}

void Shim3D_DXPredConvert(uint32_t cid, const SVGADXContextState& state,
                          const SVGADXDirtySet& dirty, uint32_t dst, uint32_t src) {
    Run(&Shim3DOps::PredConvert, cid, state, dirty, src, dst);
}

void Shim3D_DXPredResolveCopy(uint32_t cid, const SVGADXContextState& state,
                              const SVGADXDirtySet& dirty, const MKSRenderImageId& dst,
                              const MKSRenderImageId& src, uint32_t format) {
    Run(&Shim3DOps::PredResolveCopy, cid, state, dirty, src, dst, format);
}

void Shim3D_DXPresentBlt(const MKSRenderImageId& src, const MKSRenderImageId& dst,
                         const MKSRenderBox& srcBox, const MKSRenderBox& dstBox, uint32_t mode) {
    // Goes straight to the renderer: a present has no context, so there is no state to apply and
    // no dirty set to pass.
    shim3D.ops->StretchBlt(src, dst, srcBox, dstBox, mode & kPresentModes);
}

void Shim3D_DXGenMips(uint32_t cid, const SVGADXContextState& state, const SVGADXDirtySet& dirty,
                      uint32_t shaderResourceView) {
    Run(&Shim3DOps::GenMips, cid, state, dirty, shim3D.shaderResourceViews.Get(shaderResourceView),
        kGenMipsFilter);
}

void Shim3D_DXTransferFromBuffer(uint32_t src, uint32_t srcOffset, uint32_t srcPitch,
                                 uint32_t srcSlicePitch, const MKSRenderImageId& dst,
                                 const MKSRenderBox& dstBox) {
    // Takes no context and so bypasses Run. Shim3D_DXPredTransferFromBuffer does the same transfer
    // with a context's state, which includes the predicate.
    shim3D.ops->TransferFromBuffer(src, srcOffset, srcPitch, srcSlicePitch, dst, dstBox);
}

void Shim3D_DXPredTransferFromBuffer(uint32_t cid, const SVGADXContextState& state,
                                     const SVGADXDirtySet& dirty, uint32_t src, uint32_t srcOffset,
                                     uint32_t srcPitch, uint32_t srcSlicePitch,
                                     const MKSRenderImageId& dst, const MKSRenderBox& dstBox) {
    Run(&Shim3DOps::PredTransferFromBuffer, cid, state, dirty, src, srcOffset, srcPitch,
        srcSlicePitch, dst, dstBox);
}

void Shim3D_LogicOpsColorFill(const MKSRenderImageId& dst, uint16_t op, uint32_t color,
                              const MKSRenderRect& rect) {
    Fill(dst, color, static_cast<Shim3DLogicOp>(op), rect);
}

void Shim3D_FillRect(const MKSRenderImageId& dst, uint32_t color, const MKSRenderRect& rect) {
    // A plain fill is a logic operation that copies the color, so it can share Fill with
    // Shim3D_LogicOpsColorFill.
    Fill(dst, color, SHIM3D_LOGIC_COPY, rect);
}

// ---- Views ------------------------------------------------------------------------------------

uint32_t Shim3D_DXDefineShaderResourceView(uint32_t sid, uint32_t format, uint32_t dimension,
                                           const std::array<uint32_t, 4>& desc) {
    return Define(&shim3D.shaderResourceViews, [&] {
        Shim3DViewDesc view = {};
        view.kind = SHIM3D_VIEW_SHADER_RESOURCE;
        view.sid = sid;
        view.format = format;
        view.dimension = DimensionCode(dimension);
        // Tests the translated dimension, not the guest's, so that an unknown number, which became
        // a buffer, is also read as one.
        if (view.dimension == MKS_USAGE_BUFFER) {
            view.firstElement = desc[0];
            view.numElements = desc[1];
        } else {
            // The four values are first mip, first slice, number of mips and number of slices. {2,
            // 0, 3, 1} covers mips 2 to 4 of slice 0.
            view.firstMip = desc[0];
            view.firstSlice = desc[1];
            view.mipLevels = desc[2];
            view.arraySize = desc[3];
        }
        // The surface's id is stored next to the view so that Shim3DDestroyDefinedViews can find
        // it when given just the surface.
        return Shim3DDefinedView<Shim3DView>{shim3D.ops->CreateView(view), sid};
    });
}

uint32_t Shim3D_DXDefineRenderTargetView(uint32_t sid, uint32_t format, uint32_t dimension,
                                         const std::array<uint32_t, 3>& desc) {
    // Refused before the table or the renderer is involved, so nothing has to be undone.
    if (!CanBeWritten(dimension)) {
        return MKS_RENDER_NO_ID;
    }
    return Define(&shim3D.renderTargetViews, [&] {
        Shim3DViewDesc view = {};
        view.kind = SHIM3D_VIEW_RENDER_TARGET;
        view.sid = sid;
        view.format = format;
        view.dimension = DimensionCode(dimension);
        if (view.dimension == MKS_USAGE_BUFFER) {
            view.firstElement = desc[0];
            view.numElements = desc[1];
        } else {
            view.firstMip = desc[0];
            // A render target view covers a single mip, so the guest sends no count. The
            // description is one value shorter than for a shader resource, and the slices follow
            // the mip directly.
            view.mipLevels = 1;
            view.firstSlice = desc[1];
            view.arraySize = desc[2];
        }
        return Shim3DDefinedView<Shim3DView>{shim3D.ops->CreateView(view), sid};
    });
}

uint32_t Shim3D_DXDefineDepthStencilView(uint32_t sid, uint32_t format, uint32_t dimension,
                                         uint32_t mipSlice, uint32_t firstArraySlice,
                                         uint32_t arraySize, uint32_t) {
    return Define(&shim3D.depthStencilViews, [&] {
        Shim3DViewDesc view = {};
        view.kind = SHIM3D_VIEW_DEPTH_STENCIL;
        view.sid = sid;
        view.format = format;
        view.dimension = DimensionCode(dimension);
        // The guest passes mip and slices as separate values rather than as a description, so
        // there is no reading as a buffer here. One mip is written at a time, as with render
        // targets.
        view.firstMip = mipSlice;
        view.mipLevels = 1;
        view.firstSlice = firstArraySlice;
        view.arraySize = arraySize;
        return Shim3DDefinedView<Shim3DView>{shim3D.ops->CreateView(view), sid};
    });
}

uint32_t Shim3D_DXDefineUAView(uint32_t sid, uint32_t format, uint32_t dimension,
                               const std::array<uint32_t, 4>& desc, uint32_t flags) {
    if (!CanBeWritten(dimension)) {
        return MKS_RENDER_NO_ID;
    }
    return Define(&shim3D.uaViews, [&] {
        Shim3DUAViewDesc view = {};
        view.sid = sid;
        view.format = format;
        view.dimension = DimensionCode(dimension);
        view.flags = flags;
        if (view.dimension == MKS_USAGE_BUFFER) {
            view.firstElement = desc[0];
            view.numElements = desc[1];
        } else {
            // The view has one mip field and no number of mips, since it covers exactly one. For a
            // texture the fourth value of the description isn't read.
            view.mip = desc[0];
            view.firstSlice = desc[1];
            view.arraySize = desc[2];
        }
        return Shim3DDefinedView<Shim3DUAView>{shim3D.ops->CreateUAView(view), sid};
    });
}

void Shim3D_DXDestroyShaderResourceView(uint32_t view) {
    // Take removes the id from the table and hands over the entry, so the id no longer leads to
    // the view by the time it is unbound and destroyed.
    Destroy(shim3D.shaderResourceViews.Take(view).view, shim3D.ops->DestroyView,
            UnbindShaderResource);
}
void Shim3D_DXDestroyRenderTargetView(uint32_t view) {
    Destroy(shim3D.renderTargetViews.Take(view).view, shim3D.ops->DestroyView, UnbindRenderTarget);
}
void Shim3D_DXDestroyDepthStencilView(uint32_t view) {
    Destroy(shim3D.depthStencilViews.Take(view).view, shim3D.ops->DestroyView, UnbindDepthStencil);
}
void Shim3D_DXDestroyUAView(uint32_t view) {
    Destroy(shim3D.uaViews.Take(view).view, shim3D.ops->DestroyUAView, UnbindUAView);
}

// Clears a surface out of all four tables. The first three hold the same type and share
// DestroyView, but each needs its own unbind function, because its views are bound in a different
// part of the draw state.
void Shim3DDestroyDefinedViews(uint32_t sid) {
    const Shim3DOps& ops = *shim3D.ops;
    DestroyViewsOf(sid, &shim3D.shaderResourceViews, ops.DestroyView, UnbindShaderResource);
    DestroyViewsOf(sid, &shim3D.renderTargetViews, ops.DestroyView, UnbindRenderTarget);
    DestroyViewsOf(sid, &shim3D.depthStencilViews, ops.DestroyView, UnbindDepthStencil);
    DestroyViewsOf(sid, &shim3D.uaViews, ops.DestroyUAView, UnbindUAView);
}

// ---- State objects ----------------------------------------------------------------------------

uint32_t Shim3D_DXDefineElementLayout(std::span<const MKSRenderInputElement> elements) {
    return Define(&shim3D.elementLayouts, [&] {
        auto layout = std::make_unique<Shim3DElementLayout>();
        // The layout has a fixed array, so elements beyond SHIM3D_MAX_ELEMENTS are dropped. The
        // guest still gets an id for the shortened layout.
        layout->count = std::min<size_t>(elements.size(), SHIM3D_MAX_ELEMENTS);
        std::copy_n(elements.begin(), layout->count, layout->elements.begin());
        layout->isGuestDefined = true;
        return layout;
    });
}

void Shim3D_DXDestroyElementLayout(uint32_t id) {
    // Ownership moves from the table to this local, which frees the layout on return. By then the
    // loop below has moved the contexts off it.
    const std::unique_ptr<Shim3DElementLayout> layout = shim3D.elementLayouts.Take(id);
    Shim3DForEachContext([&](Shim3DContext& context) {
        // An unknown id gives a null layout. Without the first test it would match contexts that
        // have no layout bound and change them.
        if (layout && context.state.elementLayout == layout.get()) {
            // The context falls back to a layout of its own, which lives as long as the context,
            // instead of to null as other bindings do.
            context.state.elementLayout = &context.legacyLayout;
            context.dirty.groups |= SHIM3D_DIRTY_ELEMENT_LAYOUT;
        }
    });
}

uint32_t Shim3D_DXDefineBlendState(const MKSRenderBlendState& state) {
    // DefineState is used, so the guest gets an id even if the renderer makes no object for this
    // state.
    return DefineState(&shim3D.blendStates, [&] {
        return shim3D.ops->CreateBlendState(state.alphaToCoverageEnable != 0,
                                            state.independentBlendEnable != 0, state.targets);
    });
}
void Shim3D_DXDestroyBlendState(uint32_t state) {
    Destroy(shim3D.blendStates.Take(state), shim3D.ops->DestroyBlendState, UnbindBlendState);
}

uint32_t Shim3D_DXDefineDepthStencilState(const MKSRenderDepthStencilState& state) {
    // Depth-stencil and rasterizer states have no renderer object. StateFFP keeps them by id, and
    // ApplyStateObjects writes their values into the fixed state when they are bound.
    return StateFFP_DefineDepthStencil(state);
}
// No context is unbound here, unlike for blend states: binding such a state writes into the
// context's fixed state instead of storing a renderer object.
void Shim3D_DXDestroyDepthStencilState(uint32_t state) { StateFFP_DestroyDepthStencil(state); }

uint32_t Shim3D_DXDefineRasterizerState(const MKSRenderRasterizerState& state) {
    return StateFFP_DefineRasterizer(state);
}
void Shim3D_DXDestroyRasterizerState(uint32_t state) { StateFFP_DestroyRasterizer(state); }

uint32_t Shim3D_DXDefineSamplerState(const MKSRenderSamplerState& state) {
    // Turns one bit of the guest's filter into linear or point. A filter of 0x10 gives linear for
    // min and point for mag and mip.
    const auto filter = [&](SamplerFilter linear) {
        return state.filter & linear ? SHIM3D_FILTER_LINEAR : SHIM3D_FILTER_POINT;
    };
    return DefineState(&shim3D.samplers, [&] {
        // A maximum anisotropy of 1 means none, so the guest's own value is passed on just when
        // the anisotropic bit is set. Decoding of sRGB is always on, as the guest's state is not
        // consulted for it.
        return shim3D.ops->CreateSampler({
            .addressU = state.addressU,
            .addressV = state.addressV,
            .addressW = state.addressW,
            .mipFilter = filter(FILTER_MIP_LINEAR),
            .magFilter = filter(FILTER_MAG_LINEAR),
            .minFilter = filter(FILTER_MIN_LINEAR),
            .comparison = (state.filter & FILTER_COMPARE) != 0,
            .comparisonFunc = state.comparisonFunc,
            .srgbDecode = true,
            .borderColor = state.borderColor,
            .minLOD = state.minLOD,
            .maxLOD = state.maxLOD,
            .mipLODBias = state.mipLODBias,
            .maxAnisotropy = state.filter & FILTER_ANISOTROPIC ? state.maxAnisotropy : 1u,
        });
    });
}
void Shim3D_DXDestroySamplerState(uint32_t state) {
    Destroy(shim3D.samplers.Take(state), shim3D.ops->DestroySampler, UnbindSampler);
}

// ---- Shaders and stream outputs ---------------------------------------------------------------

uint32_t Shim3D_DXDefineShader(uint32_t type, std::span<const uint8_t> bytecode) {
    // The bytes needn't be aligned for 32-bit reads, so they are copied into tokens. The division
    // drops an incomplete last token: 10 bytes give 2 tokens and the copy takes 8.
    VMGITokens tokens(bytecode.size() / sizeof(uint32_t));
    std::copy_n(bytecode.data(), tokens.size() * sizeof(uint32_t),
                reinterpret_cast<uint8_t*>(tokens.data()));
    SM4Shader shader;
    // The bytecode names its own kind, and it has to agree with the type the guest asked for.
    // Otherwise the shader would be registered for a stage it wasn't written for.
    if (!ShaderParseSM4_Parse(tokens, &shader) || shader.kind != type) {
        return MKS_RENDER_NO_ID;
    }
    const VMGIProgramPtr program = VMGIProgram_Create(shader.kind);
    // The translation depends on what the renderer supports, so the resulting tokens fit this
    // renderer's caps and not the guest's bytecode alone.
    ShaderTransSM4_Translate(shader,
                             {.directOutputs = shim3D.caps.directOutputs != 0,
                              .booleanFrontFace = shim3D.caps.boolFrontFace != 0},
                             program.get());
    VMGIProgramResult result;
    // Finalizing can fail too, and then no shader is defined. On success the tokens, not the SM4
    // bytecode, are what gets registered.
    return VMGIProgram_Finalize(program.get(), &result)
               ? Shim3DDefineShader(shader.kind, result.tokens)
               : MKS_RENDER_NO_ID;
}
void Shim3D_DXDestroyShader(uint32_t shader) { Shim3DDestroyShader(shader); }

uint32_t Shim3D_DXDefineStreamOutput(std::span<const MKSRenderStreamOutputEntry> entries,
                                     uint32_t stride) {
    // As for blend states, a null result still gets an id, which then stands for no stream output.
    return DefineState(&shim3D.streamOutputs,
                       [&] { return shim3D.ops->CreateStreamOutput(entries, stride); });
}
void Shim3D_DXDestroyStreamOutput(uint32_t streamOutput) {
    Destroy(shim3D.streamOutputs.Take(streamOutput), shim3D.ops->DestroyStreamOutput,
            UnbindStreamOutput);
}

void Shim3D_SetBufferStreamOutState(uint32_t sid, const MKSRenderStreamOutState& state) {
    // This state belongs to the buffer's surface and not to a context, so it bypasses Run and no
    // draw state is touched.
    shim3D.ops->SetSurfaceSOState(sid, state);
}
void Shim3D_GetBufferStreamOutState(uint32_t sid, MKSRenderStreamOutState* state) {
    shim3D.ops->GetSurfaceSOState(sid, state);
}
