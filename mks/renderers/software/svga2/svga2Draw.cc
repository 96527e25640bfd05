// State, draws, clears, shaders and stream outputs.
//
// The state of a guest context is sent in groups, as its dirty set marks them, and only as much of
// it as the operation needs. What isn't sent stays marked.
#include <algorithm>
#include <cmath>

#include "lib/log/log.h"
#include "mks/renderers/software/plugin/swPluginLoader.h"
#include "mks/renderers/software/svga2/svga2.h"

namespace {

// Sets bit n for item n. The one is 64 bits wide because shifting a plain int would be undefined
// for items from 31 up.
constexpr uint64_t Items(std::initializer_list<Shim3DFixedItem> items) {
    uint64_t mask = 0;
    for (Shim3DFixedItem item : items) {
        mask |= uint64_t{1} << item;
    }
    return mask;
}
// These items go out together in a single depth, stencil and alpha object, so a change to one of
// them resends the whole object.
constexpr uint64_t kDepthStencilItems = Items(
    {SHIM3D_DEPTH_ENABLE, SHIM3D_DEPTH_WRITE_ENABLE, SHIM3D_ALPHA_TEST_ENABLE,
     SHIM3D_STENCIL_ENABLE, SHIM3D_STENCIL_READ_MASK, SHIM3D_STENCIL_WRITE_MASK, SHIM3D_DEPTH_FUNC,
     SHIM3D_ALPHA_FUNC, SHIM3D_STENCIL_FUNC, SHIM3D_STENCIL_FAIL_OP, SHIM3D_STENCIL_DEPTH_FAIL_OP,
     SHIM3D_STENCIL_PASS_OP, SHIM3D_ALPHA_REF, SHIM3D_BACK_STENCIL_FUNC,
     SHIM3D_BACK_STENCIL_FAIL_OP, SHIM3D_BACK_STENCIL_DEPTH_FAIL_OP, SHIM3D_BACK_STENCIL_PASS_OP});
// SendFixedState handles these apart from the two big objects. Leaving one out would put it in
// kRasterizerItems below, and a new stencil reference, say, would then rebuild the rasterizer
// state.
constexpr uint64_t kOtherItems =
    Items({SHIM3D_STENCIL_REF, SHIM3D_SAMPLE_MASK, SHIM3D_PRIMITIVE_RESTART_ENABLE,
           SHIM3D_PRIMITIVE_RESTART_INDEX, SHIM3D_DITHER_ENABLE});
// This is the remainder, so a fixed item added later counts as rasterizer state until it is named
// in one of the lists above.
constexpr uint64_t kRasterizerItems = SHIM3D_ALL_FIXED_ITEMS & ~kDepthStencilItems & ~kOtherItems;

template <typename Mask, typename Visit>
void ForEachBit(Mask mask, Visit visit) {
    // Each step clears the lowest set bit, so slots are visited in ascending order. For 0b10100
    // the visits are 2, then 4, and the mask is then 0.
    for (; mask; mask &= mask - 1) {
        visit(static_cast<uint32_t>(std::countr_zero(mask)));
    }
}

// The surface's resource, if it is a buffer.
SWPResource* GetBuffer(uint32_t sid) {
    // Null covers an unknown id, a surface without a resource and a texture alike, and callers
    // treat them all as nothing bound. The pointer is borrowed; the surface keeps its reference.
    const svga2_surface* surface = svga2->surfaces.Get(sid);
    return surface && surface->resource && surface->resource->desc.target == SWP_TARGET_BUFFER
               ? surface->resource.get()
               : nullptr;
}

// ---- Groups of state ----

void SendRenderTargets(const Shim3DDrawState& state) {
    st_context* const st = svga2->st.get();
    SWPFramebuffer framebuffer = {};
    // Starting at the maximum lets the first view set the size, after which the smallest wins per
    // axis. A colour view of 800x600 with a depth view of 1024x512 gives 800x512.
    uint32_t width = UINT32_MAX, height = UINT32_MAX;
    const auto add = [&](Shim3DView* view) -> SWPSurface* {
        SWPSurface* surface = view ? static_cast<svga2_view*>(view)->surface.get() : nullptr;
        if (surface) {
            width = std::min(width, surface->width);
            height = std::min(height, surface->height);
        }
        return surface;
    };
    // Gaps are kept, since a slot number has meaning to the pixel shader. Views in slots 0 and 2
    // give numColors 3 with a null in slot 1.
    for (uint32_t i = 0; i < kSVGADXRenderTargets; i++) {
        framebuffer.colors[i] = add(state.renderTargetViews[i]);
        if (framebuffer.colors[i]) {
            framebuffer.numColors = i + 1;
        }
    }
    framebuffer.depth = add(state.depthStencilView);
    st->hasColorView = framebuffer.numColors != 0;
    st->hasDepthView = framebuffer.depth != nullptr;
    // With no view at all the minimum is still UINT32_MAX, so the size is left at the zero it was
    // initialised to.
    if (st->hasColorView || st->hasDepthView) {
        framebuffer.width = width;
        framebuffer.height = height;
    }
    st->width = framebuffer.width;
    st->height = framebuffer.height;
    swPlugin->SetFramebuffer(st->state, &framebuffer);
}

void SendShaders(const Shim3DDrawState& state, const Shim3DDirtySet& dirty) {
    for (const SWPStage stage : {SWP_VERTEX, SWP_PIXEL, SWP_GEOMETRY}) {
        // The shift binds tighter than the AND, so this tests the stage's own bit. Stages whose
        // bit is clear keep the shader they have.
        if (dirty.stages >> stage & 1) {
            st_bind_shader(svga2->st.get(), stage, svga2->shaders.Get(state.shaders[stage]));
        }
    }
}

using Registers = std::vector<std::array<uint32_t, 4>>;

// The changed ones of a program's registers of one kind; all of them when the program is new in its
// stage. `get` gives the value of one.
template <typename Get>
void SendRegisters(SWPStage stage, uint32_t base, uint32_t count, const Svga3dRange& changed,
                   bool isNew, Get get) {
    // The changed range is inclusive and may reach past what the program uses, so it is clipped to
    // count. Lowest 3 and highest 9 with a count of 5 sends registers 3 and 4. A new program can't
    // rely on what was written for the one before it, so its range is 0 to count.
    const uint32_t first = isNew ? 0 : std::max(changed.lowest, 0);
    const uint32_t end = isNew ? count : std::min<uint32_t>(count, changed.highest + 1);
    Registers values;
    for (uint32_t i = first; i < end; i++) {
        values.push_back(get(i));
    }
    // The kinds of register share one constant space per stage, and base moves this kind to its
    // place there. The values start at register first, not at 0, hence the sum.
    st_write_constants(svga2->st.get(), stage, base + first, values);
}

void SendLegacyConstants(const Shim3DDrawState& state, const Shim3DDirtySet& dirty) {
    for (const SWPStage stage : {SWP_VERTEX, SWP_PIXEL}) {
        const st_shader* shader = svga2->st->shaders[stage];
        // The shaders are read from the st_context and not from the guest's state, so SendShaders
        // has to run before this. Without a program there is no layout to say where a register
        // goes.
        if (!shader || !shader->layout.HasConstants() || !state.legacyState) {
            continue;
        }
        const st_vmgi_layout& layout = shader->layout;
        const SVGALegacyConstants& values = state.legacyState->constants[stage];
        const auto& ranges = dirty.constantRanges[stage];
        const bool isNew = dirty.stages >> stage & 1;
        const auto bits = [](const Svga3dVector& value) {
            // Registers are written as raw words, so floats and integers go through one path with
            // their bits unchanged.
            return std::bit_cast<std::array<uint32_t, 4>>(value);
        };
        SendRegisters(stage, 0, layout.numFloats, ranges[SVGA3D_CONST_FLOAT], isNew,
                      [&](uint32_t i) {
                          // A constant that the vertex shader defines for itself wins over the
                          // guest's value for the same register. Without this check, resending a
                          // range would overwrite it. The first match is taken, and the pixel
                          // stage has no such overrides here.
                          for (const StateRefLiteral& own : state.vertexConstantOverrides) {
                              if (stage == SWP_VERTEX && own.reg == i) {
                                  return bits(own.value);
                              }
                          }
                          return bits(values.floats[i]);
                      });
        SendRegisters(
            stage, layout.IntBase(), layout.numInts, ranges[SVGA3D_CONST_INT], isNew,
            [&](uint32_t i) { return std::bit_cast<std::array<uint32_t, 4>>(values.ints[i]); });
        SendRegisters(stage, layout.BoolBase(), layout.numBools, ranges[SVGA3D_CONST_BOOL], isNew,
                      [&](uint32_t i) {
                          // The value is repeated in all four components, so a read of any
                          // component gives the same answer.
                          const uint32_t value = values.bools[i];
                          return std::array<uint32_t, 4>{value, value, value, value};
                      });
        // These registers have a dirty range of their own, because their values come from the
        // state's ffpConstants and not from the constants that the guest sets.
        SendRegisters(stage, layout.StateBase(), layout.numStates, dirty.stateConstantRanges[stage],
                      isNew, [&](uint32_t i) { return bits(state.ffpConstants[stage][i]); });
    }
}

void SendSamplerViews(uint32_t stage, const Shim3DDrawState& state,
                      const std::array<uint64_t, 2>& changed) {
    // This is one past the highest changed slot. With bit 2 set in the second word it is 64 + 3 =
    // 67, which covers slots 0 to 66.
    const uint32_t highest =
        changed[1] ? 64 + std::bit_width(changed[1]) : std::bit_width(changed[0]);
    // Slots from 0 up to count are sent again from the current state, changed or not. Taking in
    // the previous number makes sure that views bound earlier are overwritten, with null where the
    // guest has removed them.
    const uint32_t count = std::max(highest, svga2->numSamplerViews[stage]);
    std::array<SWPSamplerView*, kSVGADXShaderResources> views = {};
    // The number is counted afresh as one past the last view found. If five views were bound and
    // slot 4 is now empty, five entries go out, the last of them null, and the number falls to 4.
    svga2->numSamplerViews[stage] = 0;
    for (uint32_t i = 0; i < count; i++) {
        if (Shim3DView* view = state.stageBindings[stage][i].view) {
            views[i] = static_cast<svga2_view*>(view)->samplerView.get();
            svga2->numSamplerViews[stage] = i + 1;
        }
    }
    swPlugin->SetSamplerViews(svga2->st->state, stage, count, views.data());
}

void SendStages(const svga2_context& context, const Shim3DDrawState& state,
                const Shim3DDirtySet& dirty) {
    st_context* const st = svga2->st.get();
    for (uint32_t stage = 0; stage < SWP_STAGES; stage++) {
        const SVGADXDirtySet::Slots& slots = dirty.slots[stage];
        // Contexts that aren't DX get their constants through SendLegacyConstants, so their
        // constant buffer slots are passed over.
        if (dirty.groups & SHIM3D_DIRTY_CONSTANT_BUFFERS && context.isDX) {
            ForEachBit(slots.constantBuffers, [&](uint32_t slot) {
                const SVGADXConstantBuffer& buffer = state.constantBuffers[stage][slot];
                SWPResource* resource = GetBuffer(buffer.surfaceId);
                // An id that doesn't resolve to a buffer clears the slot, with offset and size
                // zeroed to match, instead of leaving the previous buffer there.
                st_set_constant_buffer(st, stage, slot, resource, resource ? buffer.offset : 0,
                                       resource ? buffer.size : 0);
            });
        }
        if (dirty.groups & SHIM3D_DIRTY_SHADER_RESOURCES) {
            SendSamplerViews(stage, state, slots.shaderResources);
        }
        if (dirty.groups & SHIM3D_DIRTY_SAMPLERS && slots.samplers) {
            ForEachBit(slots.samplers, [&](uint32_t slot) {
                Shim3DSampler* sampler = state.stageBindings[stage][slot].sampler;
                // The sampler is copied because seamlessCubeMap depends on the kind of context and
                // is set below; writing it into the object itself would change the guest's
                // sampler. An empty slot gets a zeroed sampler.
                SWPSampler value =
                    sampler ? static_cast<svga2_sampler*>(sampler)->state : SWPSampler{};
                value.seamlessCubeMap = context.isDX;
                swPlugin->SetSampler(st->state, stage, slot, &value);
            });
            // The slots are set one by one and committed once for the stage, after the last of
            // them.
            swPlugin->CommitSamplers(st->state, stage);
        }
    }
}

void SendFixedState(const Shim3DDrawState& state, uint64_t items) {
    st_context* const st = svga2->st.get();
    const Shim3DFixedState& fixed = state.fixed;
    // One changed item is enough to build the whole object again from the fixed state, so a
    // partial update is never sent.
    if (items & kDepthStencilItems) {
        const SWPDepthStencilAlpha value = svga2_depth_stencil(fixed);
        swPlugin->SetDepthStencilAlpha(st->state, &value);
    }
    if (items >> SHIM3D_STENCIL_REF & 1) {
        const uint8_t reference = fixed.stencilRef;
        // The guest has one reference for both faces, while the plugin takes a pair. Only the low
        // 8 bits are kept.
        const uint8_t references[] = {reference, reference};
        swPlugin->SetStencilRef(st->state, references);
    }
    // The rasterizer state also depends on whether the vertex shader writes a point size, which is
    // no fixed item. The flag therefore forces a rebuild even when items is 0, and is cleared once
    // that is done.
    if (items & kRasterizerItems || st->rasterizerDirty) {
        const SWPRasterizer value = svga2_rasterizer(fixed, st->vertexShaderWritesPointSize);
        swPlugin->SetRasterizer(st->state, &value);
        st->rasterizerDirty = false;
    }
    if (items >> SHIM3D_SAMPLE_MASK & 1) {
        swPlugin->SetSampleMask(st->state, fixed.sampleMask);
    }
    // Restart belongs to the draw and not to a state object, so it is only remembered here.
    // SetIndexes copies both values into each indexed draw.
    st->restartEnable = fixed.primitiveRestartEnable;
    st->restartIndex = fixed.primitiveRestartIndex;
}

void SendBlendState(const Shim3DDrawState& state) {
    // Without a blend object, colours are written unblended to all four channels. A state that is
    // merely zeroed has a write mask of 0 and would drop every colour.
    SWPBlendState writesAll = {};
    writesAll.targets[0].writeMask = 0xF;
    const SWPBlendState& value =
        state.blendState ? static_cast<svga2_blend*>(state.blendState)->state : writesAll;
    swPlugin->SetBlend(svga2->st->state, &value);
    // The blend factor has no dirty bit of its own here, so it is sent along with the blend state.
    swPlugin->SetBlendColor(svga2->st->state, state.blendFactor.data());
}

// Slot 0 goes through the plugin and the others through the pipe. For a count of 3 the second call
// starts at slot 1 and takes 2 viewports. The count must not exceed kSVGADXViewports, the size of
// the local array.
void SendViewports(const Shim3DDrawState& state, uint32_t count) {
    std::array<SWPViewport, kSVGADXViewports> viewports;
    std::transform(state.viewports.begin(), state.viewports.begin() + count, viewports.begin(),
                   svga2_viewport);
    if (count) {
        swPlugin->SetViewport(svga2->st->state, &viewports[0]);
    }
    // The comparison also keeps count - 1 from wrapping around when the count is 0.
    if (count > 1) {
        svga2->pipe->ops->setViewports(svga2->pipe, 1, count - 1, &viewports[1]);
    }
}

void SendScissors(const Shim3DDrawState& state, uint32_t count) {
    // The array isn't initialised; the first count entries are filled and just those are passed
    // on. As with viewports, count must fit in kSVGADXViewports.
    std::array<SWPScissor, kSVGADXViewports> scissors;
    std::transform(state.scissorRects.begin(), state.scissorRects.begin() + count, scissors.begin(),
                   svga2_scissor);
    svga2->pipe->ops->setScissors(svga2->pipe, 0, count, scissors.data());
}

// The stream target over a whole buffer. It is made when it is first needed.
SWPStreamTarget* GetStreamTarget(svga2_surface* surface) {
    // The target is kept on the surface because DrawAuto later takes its vertex count from it; a
    // new target at each bind would lose that. The surface must already have a buffer resource, as
    // GetBuffer checks, since it is dereferenced here.
    if (!surface->streamTarget) {
        SWPPipe* const pipe = svga2->pipe;
        SWPResource* const buffer = surface->resource.get();
        surface->streamTarget = SWPRef<SWPStreamTarget>(
            pipe->ops->createStreamTarget(pipe, buffer, 0, buffer->desc.width));
    }
    return surface->streamTarget.get();
}

void SendStreamOutputs(const Shim3DDrawState& state) {
    // This offset means that writing goes on where the target stands.
    constexpr uint32_t kAppend = UINT32_MAX;
    std::array<SWPStreamTarget*, kSVGADXStreamOutTargets> targets = {};
    std::array<uint32_t, kSVGADXStreamOutTargets> offsets = {};
    for (uint32_t i = 0; i < targets.size(); i++) {
        const uint32_t sid = state.streamOutTargets[i];
        if (GetBuffer(sid)) {
            svga2_surface* surface = svga2->surfaces.Get(sid);
            targets[i] = GetStreamTarget(surface);
            // An offset set by svga2_setSOState is used for one bind. After an offset of 256 is
            // set, the first send passes 256 and later ones append; otherwise each resend would
            // start over at 256 and overwrite what had been written.
            offsets[i] =
                std::exchange(surface->isStreamOffsetSet, false) ? surface->streamOffset : kAppend;
        }
    }
    // All slots are sent, so a target that the guest has removed goes out as null and is unbound.
    swPlugin->SetStreamOutputs(svga2->st->state, targets.size(), targets.data(), offsets.data());
    const auto* output = static_cast<svga2_stream_output*>(state.streamOutput);
    st_set_stream_output(svga2->st.get(), output ? output->declaration : nullptr);
}

void SendVertexBuffers(const Shim3DDrawState& state, uint32_t count) {
    std::array<SWPVertexBuffer, kSVGADXVertexBuffers> buffers = {};
    for (uint32_t i = 0; i < count; i++) {
        const Svga3dVertexBuffer& from = state.vertexBuffers[i];
        // An empty slot is normal and passes silently, while an id that can't be resolved is
        // logged below. Either way the zeroed entry is sent, which takes the previous buffer out
        // of the slot.
        if (from.surfaceId == MKS_RENDER_NO_ID) {
            continue;
        }
        if (SWPResource* resource = GetBuffer(from.surfaceId)) {
            // The stride is cut to its low 16 bits, so 0x10020 becomes 0x20.
            buffers[i] = {from.stride & 0xFFFF, from.offset, resource, nullptr};
        } else {
            Log("MKS-SWP: no buffer resource for id %d\n", from.surfaceId);
        }
    }
    swPlugin->SetVertexBuffers(svga2->st->state, 0, count, buffers.data());
}

// The topology is the index into the table. A number past its end falls back to the first entry:
// topology 4 gives 3, but 40 gives 4.
uint32_t Primitive(uint32_t topology) {
    // By SVGA3dPrimitiveType.
    static constexpr uint8_t kPrimitives[] = {4, 4, 0, 1, 3, 5, 6, 10, 11, 12, 13};
    return topology < std::size(kPrimitives) ? kPrimitives[topology] : kPrimitives[0];
}

// What only draws need.
void SendForDraw(const svga2_context& context, const Shim3DDrawState& state,
                 const Shim3DDirtySet& dirty) {
    const uint32_t groups = dirty.groups;
    if (groups & SHIM3D_DIRTY_SHADERS) {
        SendShaders(state, dirty);
    }
    // A change of shader is enough to get here, even if no constant changed, because a new program
    // needs its registers filled.
    if (groups & (SHIM3D_DIRTY_SHADERS | SHIM3D_DIRTY_CONSTANTS)) {
        SendLegacyConstants(state, dirty);
    }
    SendStages(context, state, dirty);
    // rasterizerDirty lives in the st_context and not in the dirty set, so it has to be checked
    // beside the group's bit or the rebuild would wait for the next change of fixed state.
    if (groups & SHIM3D_DIRTY_FIXED_STATE || svga2->st->rasterizerDirty) {
        SendFixedState(state, dirty.fixedState);
    }
    if (groups & SHIM3D_DIRTY_BLEND_STATE) {
        SendBlendState(state);
    }
    if (groups & SHIM3D_DIRTY_CLIP_PLANES) {
        // The planes are copied into a plain array of floats because that is the form the pipe
        // takes.
        float planes[kSVGA3dClipPlanes][4];
        for (uint32_t i = 0; i < kSVGA3dClipPlanes; i++) {
            std::copy(state.clipPlanes[i].begin(), state.clipPlanes[i].end(), planes[i]);
        }
        svga2->pipe->ops->setClipPlanes(svga2->pipe, planes);
    }
    // The dirty set's counts say how many leading slots to send, here and for scissors and vertex
    // buffers.
    if (groups & SHIM3D_DIRTY_VIEWPORTS) {
        SendViewports(state, dirty.viewportCount);
    }
    if (groups & SHIM3D_DIRTY_SCISSOR_RECTS) {
        SendScissors(state, dirty.scissorCount);
    }
    if (groups & SHIM3D_DIRTY_STREAM_OUTPUT) {
        SendStreamOutputs(state);
    }
    if (groups & SHIM3D_DIRTY_ELEMENT_LAYOUT && state.elementLayout) {
        const std::vector<SWPVertexElement> elements = svga2_vertex_elements(*state.elementLayout);
        swPlugin->SetVertexElements(svga2->st->state, elements.size(), elements.data());
    }
    if (groups & SHIM3D_DIRTY_INPUT_BUFFERS) {
        SendVertexBuffers(state, dirty.vertexBufferCount);
    }
    if (groups & SHIM3D_DIRTY_TOPOLOGY) {
        // The primitive is only remembered; Draw puts it into each draw, so it holds until the
        // topology changes again.
        svga2->st->primitive = Primitive(state.topology);
    }
}

// ---- Draws ----

// False if there is nothing to draw from.
bool SetIndexes(const Shim3DDrawState& state, uint32_t startIndex, SWPDraw* draw) {
    const SVGADXIndexBuffer& indexes = state.indexBuffer;
    // Having no index buffer is no error. The draw then reads 32-bit indexes from
    // svga2->noIndexes, beginning at startIndex.
    draw->indexSize = sizeof(uint32_t);
    draw->indexBuffer = svga2->noIndexes.get();
    draw->start = startIndex;
    if (indexes.surfaceId != MKS_RENDER_NO_ID) {
        // Any other format gives a size of 0. The buffer then stays null, which refuses the draw
        // and also keeps the division below from dividing by 0.
        draw->indexSize = indexes.format == SVGA3D_R16_UINT   ? 2
                          : indexes.format == SVGA3D_R32_UINT ? 4
                                                              : 0;
        draw->indexBuffer = draw->indexSize ? GetBuffer(indexes.surfaceId) : nullptr;
        if (draw->indexBuffer) {
            // The guest's offset is in bytes while a draw starts at an index. With 2-byte indexes,
            // an offset of 12 and a start of 4 give 4 + 6 = 10. The sum is taken in 64 bits and
            // capped, so a large start can't wrap around to the front of the buffer.
            const uint64_t start = uint64_t{startIndex} + indexes.offset / draw->indexSize;
            draw->start = std::min<uint64_t>(start, UINT32_MAX);
        }
    }
    if (!draw->indexBuffer) {
        Log("MKS-SWP: unable to resolve a non-NULL index buffer\n");
        return false;
    }
    // SendFixedState left these in the st_context, so the state must have been validated before
    // this call.
    draw->restartEnable = svga2->st->restartEnable;
    draw->restartIndex = svga2->st->restartIndex;
    return true;
}

void Draw(uint32_t cid, const Shim3DDrawState& state, Shim3DDirtySet* dirty, SWPDraw draw,
          bool isIndexed) {
    // This is asked first because svga2_validate returns false both for an unknown context and for
    // a predicate that rules the work out, and its result isn't used here.
    if (!svga2->contexts.Get(cid)) {
        return;
    }
    // The state is sent even if the draw turns out to be empty, because SetIndexes and the
    // primitive below read what this leaves in the st_context. The dirty set is clear afterwards.
    svga2_validate(cid, state, dirty, svga2_level::Draw);
    st_validate_shaders(svga2->st.get());
    // The guest's start goes in by value and SetIndexes may replace draw.start with one that
    // includes the buffer's offset. The draw is this function's own copy, so the caller's isn't
    // touched.
    if (draw.instanceCount == 0 || (isIndexed && !SetIndexes(state, draw.start, &draw))) {
        return;
    }
    draw.primitive = svga2->st->primitive;
    // The highest index isn't known here, so no limit is claimed.
    draw.maxIndex = UINT32_MAX;
    svga2->pipe->ops->draw(svga2->pipe, &draw);
}

// The defaults describe one instance from 0 with no bias. Fields not set here are zero, so a draw
// has no index buffer until SetIndexes gives it one.
SWPDraw MakeDraw(uint32_t count, uint32_t start, uint32_t instanceCount = 1,
                 uint32_t startInstance = 0, int32_t indexBias = 0) {
    SWPDraw draw = {};
    draw.count = count;
    draw.start = start;
    draw.instanceCount = instanceCount;
    draw.startInstance = startInstance;
    draw.indexBias = indexBias;
    return draw;
}

// The guest gives no vertex count; it comes from what stream output has written to the buffer in
// vertex slot 0. That needs a stream target on the surface, which exists once SendStreamOutputs
// has bound the buffer.
void DrawAuto(uint32_t cid, const Shim3DDrawState& state, Shim3DDirtySet* dirty) {
    const uint32_t sid = state.vertexBuffers[0].surfaceId;
    svga2_surface* surface = GetBuffer(sid) ? svga2->surfaces.Get(sid) : nullptr;
    if (!surface || !surface->streamTarget) {
        Log("MKS-SWP: DrawAuto without a valid set source buffer\n");
        return;
    }
    if (std::exchange(surface->isStreamOffsetSet, false)) {
        // The count goes on from the offset that was set, once the target is bound there.
        SWPStreamTarget* const target = surface->streamTarget.get();
        swPlugin->SetStreamOutputs(svga2->st->state, 1, &target, &surface->streamOffset);
        // Binding the one target has replaced the guest's set, so the group is marked and
        // svga2_validate binds the real targets again before the draw. The offset is used up by
        // now, so that bind won't apply it a second time.
        dirty->groups |= SHIM3D_DIRTY_STREAM_OUTPUT;
    }
    SWPDraw draw = MakeDraw(0, 0);
    // The count of 0 above is a placeholder, as the draw takes its count from this target.
    draw.countFrom = surface->streamTarget.get();
    Draw(cid, state, dirty, draw, false);
}

// ---- Clears ----

// What a float becomes in a target of integers.
SWPColor ClearColor(uint32_t format, const std::array<float, 4>& color) {
    SWPColor value;
    for (uint32_t i = 0; i < color.size(); i++) {
        const float component = color[i];
        // Floats go through unchanged for other formats. Integer targets need a conversion that
        // saturates, because C++ leaves a float out of the integer's range undefined.
        if (!swPlugin->FormatIsPureInteger(format)) {
            value.f[i] = component;
        } else if (swPlugin->FormatIsPureSignedInteger(format)) {
            // 3.7 becomes 3 and -3.7 becomes -3, while 5e9 becomes INT32_MAX. The upper limit is
            // 2^31 itself, because INT32_MAX can't be written exactly as a float.
            value.i[i] = std::isnan(component)   ? 0
                         : component <= -0x1p31f ? INT32_MIN
                         : component >= 0x1p31f  ? INT32_MAX
                                                 : static_cast<int32_t>(component);
        } else {
            // Written as a negated comparison so that NaN, for which any comparison is false, ends
            // up at 0 together with negative values.
            value.u[i] = !(component > 0)       ? 0
                         : component >= 0x1p32f ? UINT32_MAX
                                                : static_cast<uint32_t>(component);
        }
    }
    return value;
}

void ClearRenderTargetView(uint32_t cid, const Shim3DDrawState& state, Shim3DDirtySet* dirty,
                           Shim3DView* view, const std::array<float, 4>& color) {
    // The view is named by the call, so the bound render targets don't matter; at this level they
    // stay marked for a later draw or clear.
    svga2_validate(cid, state, dirty, svga2_level::Copy);
    if (SWPSurface* surface = view ? static_cast<svga2_view*>(view)->surface.get() : nullptr) {
        const SWPColor value = ClearColor(surface->desc.format, color);
        svga2->pipe->ops->clearColor(svga2->pipe, surface, &value, surface->width, surface->height,
                                     true);
    }
}

void ClearDepthStencilView(uint32_t cid, const Shim3DDrawState& state, Shim3DDirtySet* dirty,
                           Shim3DView* view, uint16_t flags, uint16_t stencil, float depth) {
    svga2_validate(cid, state, dirty, svga2_level::Copy);
    if (SWPSurface* surface = view ? static_cast<svga2_view*>(view)->surface.get() : nullptr) {
        const uint32_t buffers =
            (flags & SHIM3D_CLEAR_DEPTH ? 1 : 0) | (flags & SHIM3D_CLEAR_STENCIL ? 2 : 0);
        // Depth is clamped to 0..1, so 1.5 becomes 1 and -0.2 becomes 0. NaN fails the comparison
        // and gives 0 too.
        svga2->pipe->ops->clearDepthStencil(svga2->pipe, surface, buffers,
                                            depth > 0 ? std::min(depth, 1.0f) : 0, stencil,
                                            surface->width, surface->height, true);
    }
}

void Clear(uint32_t cid, const Shim3DDrawState& state, Shim3DDirtySet* dirty, uint32_t flags,
           const std::array<float, 4>& color, uint32_t stencil, float depth,
           std::span<const MKSRenderRect> rects) {
    // This clear works on the bound targets, so they must be sent first. Other groups stay marked,
    // apart from predication.
    svga2_validate(cid, state, dirty, svga2_level::Clear);
    st_clear(svga2->st.get(), flags, color, stencil, depth, rects);
}

// ---- Shaders and stream outputs ----

void DestroyShader(uint32_t id) {
    // Taking the shader out of the table frees the id at once and leaves this function as the
    // owner until the delete at the end.
    std::unique_ptr<st_shader> shader = svga2->shaders.Take(id);
    st_context* const st = svga2->st.get();
    for (const SWPStage stage : {SWP_VERTEX, SWP_PIXEL, SWP_GEOMETRY}) {
        // A bound shader is unbound, the change is validated and the pipe is flushed before the
        // delete, so that the program isn't freed while still in use. The order of these three
        // calls matters.
        if (shader && st->shaders[stage] == shader.get()) {
            st_bind_shader(st, stage, nullptr);
            st_validate_shaders(st);
            svga2->pipe->ops->flush(svga2->pipe, nullptr, 0);
        }
    }
    st_shader_delete(st, std::move(shader));
}

void DefineShader(VMGIProgramKind kind, uint32_t id, std::span<const uint32_t> tokens) {
    // Defining an id again replaces its shader. The old one goes first, so if the new one can't be
    // created the id is left without a shader.
    DestroyShader(id);
    if (std::unique_ptr<st_shader> shader = st_shader_create(static_cast<SWPStage>(kind), tokens)) {
        svga2->shaders.Put(id, std::move(shader));
    }
}

Shim3DStreamOutput* CreateStreamOutput(std::span<const MKSRenderStreamOutputEntry> entries,
                                       uint32_t stride) {
    auto* output = new svga2_stream_output;
    // The entries are copied, so the caller's span may go away after this call. The declaration is
    // shared because st_set_stream_output is handed it too, and the guest can destroy the output
    // object on its own schedule. The object itself belongs to the caller until
    // DestroyStreamOutput.
    output->declaration = std::make_shared<const st_so_declaration>(
        st_so_declaration{{entries.begin(), entries.end()}, stride});
    return output;
}

// Nothing is sent from here. The offset waits on the surface until SendStreamOutputs or DrawAuto
// takes it.
void svga2_setSOState(uint32_t sid, const MKSRenderStreamOutState& state) {
    constexpr uint32_t kAppend = UINT32_MAX;
    svga2_surface* surface = svga2->surfaces.Get(sid);
    if (!surface) {
        Log("MKS-SWP: %s: attempt to use an undefined surface sid=%u as a streamout target.\n",
            __func__, sid);
        return;
    }
    if (!GetBuffer(sid)) {
        Log("MKS-SWP: %s: unable to resolve a buffer for surface sid=%u.\n", __func__, sid);
        return;
    }
    if (state.offset == kAppend) {
        if (surface->streamTarget || surface->isStreamOffsetSet) {
            return;  // it goes on where it is
        }
        Log("MKS-SWP: %s: unable to resolve a streamout target for append.\n", __func__);
    }
    surface->streamOffset = state.offset;
    surface->isStreamOffsetSet = true;
}

}  // namespace

// Brings the renderer up to the given level: Copy sends predication, Clear adds the render
// targets, and Draw sends the rest. The result is false for an unknown context or when the
// predicate is known to rule the operation out.
bool svga2_validate(uint32_t cid, const Shim3DDrawState& state, Shim3DDirtySet* dirty,
                    svga2_level level) {
    svga2_context* const context = svga2->contexts.Get(cid);
    if (!context) {
        return false;
    }
    // The renderer still holds another context's state, so nothing can be taken as already sent
    // and the whole set is marked.
    if (svga2->current != context) {
        svga2_make_current(context);
        Shim3DDirtySet_MarkAll(dirty);
    }
    // Groups made stale outside a guest's dirty set gather in pendingDirty. They are moved over
    // and zeroed, so each mark is acted on once.
    dirty->groups |= std::exchange(svga2->pendingDirty, 0);
    st_query* const predicate = svga2->queries.Get(state.predicateQuery);
    // Predication is sent at every level, since it affects clears as well as draws.
    if (dirty->groups & SHIM3D_DIRTY_PREDICATION) {
        st_set_render_condition(svga2->st.get(), predicate, state.predicateValue != 0);
        dirty->groups &= ~SHIM3D_DIRTY_PREDICATION;
    }
    if (level != svga2_level::Copy && dirty->groups & SHIM3D_DIRTY_RENDER_TARGETS) {
        SendRenderTargets(state);
        dirty->groups &= ~SHIM3D_DIRTY_RENDER_TARGETS;
        // The count belongs to the group's mark and is reset with it.
        dirty->renderTargetCount = 0;
    }
    if (level == svga2_level::Draw) {
        SendForDraw(*context, state, *dirty);
        // At this level nothing may stay marked: the two groups above have been dealt with and
        // SendForDraw takes the others.
        Shim3DDirtySet_Clear(dirty);
    }
    std::array<uint64_t, 11> result;
    // A result that isn't available yet counts as a go-ahead. With a predicate value of 1, a
    // nonzero result gives false and a zero result gives true.
    return !predicate || !st_query_get_result(predicate, result.data()) ||
           (result[0] != 0) != (state.predicateValue != 0);
}

void svga2_fill_draw_ops(Shim3DOps* ops) {
    ops->DestroyShader = DestroyShader;
    ops->Clear = Clear;
    ops->ClearRenderTargetView = ClearRenderTargetView;
    ops->ClearDepthStencilView = ClearDepthStencilView;
    ops->DefineShader = DefineShader;
    ops->Draw = [](uint32_t cid, const Shim3DDrawState& state, Shim3DDirtySet* dirty,
                   uint32_t count,
                   uint32_t start) { Draw(cid, state, dirty, MakeDraw(count, start), false); };
    // A plain indexed draw is one instance starting at instance 0; those two have to be spelled
    // out because the base vertex is the last argument.
    ops->DrawIndexed = [](uint32_t cid, const Shim3DDrawState& state, Shim3DDirtySet* dirty,
                          uint32_t count, uint32_t start, int32_t baseVertex) {
        Draw(cid, state, dirty, MakeDraw(count, start, 1, 0, baseVertex), true);
    };
    ops->DrawInstanced = [](uint32_t cid, const Shim3DDrawState& state, Shim3DDirtySet* dirty,
                            uint32_t count, uint32_t instances, uint32_t start,
                            uint32_t startInstance) {
        Draw(cid, state, dirty, MakeDraw(count, start, instances, startInstance), false);
    };
    ops->DrawIndexedInstanced = [](uint32_t cid, const Shim3DDrawState& state,
                                   Shim3DDirtySet* dirty, uint32_t count, uint32_t instances,
                                   uint32_t start, int32_t baseVertex, uint32_t startInstance) {
        // The op's arguments come in another order than MakeDraw's: start and instances change
        // places, as do the base vertex and the first instance. They are integers, so a mix-up
        // would compile.
        Draw(cid, state, dirty, MakeDraw(count, start, instances, startInstance, baseVertex), true);
    };
    ops->DrawAuto = DrawAuto;
    ops->CreateStreamOutput = CreateStreamOutput;
    // The cast gives delete the type that CreateStreamOutput allocated, so the declaration's
    // reference is released as well.
    ops->DestroyStreamOutput = [](Shim3DStreamOutput* output) {
        delete static_cast<svga2_stream_output*>(output);
    };
    ops->SetSurfaceSOState = svga2_setSOState;
    ops->GetSurfaceSOState = [](uint32_t, MKSRenderStreamOutState* state) { *state = {}; };
}
