/*
 * Stands in for a renderer that draws nothing: it checks that its callers keep the rules of the
 * interface, and aborts at the first breach. Objects get their ids from one counter and are found
 * again by id and kind, while surfaces have real memory, so that maps, transfers and plain copies
 * move bytes. For a context it keeps its own copy of the state. A call that brings a state and a
 * dirty set copies the marked parts into that copy and demands that the unmarked ones are equal to
 * it. Then whatever the state refers to must be alive and of the right sort. All of this lives in
 * one global renderer, and the checks on surfaces and states require the MKS lock to be held.
 */
#include "mks/renderers/testing/checkingRenderer.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <map>
#include <numeric>
#include <vector>

#include "lib/svga/svga3dBlt.h"
#include "lib/svga/svga3dLimits.h"
#include "mks/main/mksLocks.h"
#include "mks/renderers/mksRenderGeneric.h"
#include "mks/renderers/mksRenderOps.h"

// Rises by one after a draw has passed its checks, legacy or DX. Clears and copies have their
// state checked as well but do not count, and Stop leaves the number as it is.
uint32_t numCheckedDraws = 0;

namespace {

// Unlike assert, this stays in builds with NDEBUG, so code after it may rely on the condition. It
// is one statement that needs its semicolon, and can stand in an if without braces. The text of
// the condition is the message, which is why compound rules are often split into several.
#define EXPECT_RULE(condition)                                                              \
    do {                                                                                    \
        if (!(condition)) {                                                                 \
            fprintf(stderr, "Renderer: %s, line %d: %s\n", __func__, __LINE__, #condition); \
            abort();                                                                        \
        }                                                                                   \
    } while (0)

// ---- Objects -----------------------------------------------------------------------------------

enum class Kind {
    LegacyContext,
    DXContext,
    Query,
    DXQuery,
    // From here to UAView the order matters: DestroySurface takes this range of kinds for views
    // and compares their detail with a surface id. A kind put in between whose detail means
    // something else, such as a shader type, would be erased whenever the numbers happen to agree.
    ShaderResourceView,
    RenderTargetView,
    DepthStencilView,
    UAView,
    ElementLayout,
    BlendState,
    DepthStencilState,
    RasterizerState,
    SamplerState,
    Shader,
    StreamOutput,
};

// One number besides the kind is enough, since descriptions are checked at creation and not kept.
// The detail is 0 for kinds whose creators pass none, such as contexts and state objects.
struct Object {
    Kind kind;
    uint32_t detail;  // of a view, its surface; of a shader, its type; of a query, its context
};

// The bytes belong either to this struct or to whoever defined the surface. In the second case
// memory stays empty and data points outside, so erasing the entry frees nothing of the caller's.
// The vector keeps its size after DefineSurface, which keeps data valid.
struct Surface {
    std::vector<uint8_t> memory;
    uint8_t* data = nullptr;
};

struct LegacyContext {
    SVGALegacyContextState state;                               // as far as it was marked
    // The type is part of the key, so one id may stand for two shaders of different types in the
    // same context.
    std::map<std::pair<uint32_t, uint32_t>, uint32_t> shaders;  // by type and id: the size
};

// Everything the checks remember between calls. Stop assigns a fresh value, which forgets all
// objects at once and lets the ids start from 1 again.
struct Renderer {
    std::map<uint32_t, Object> objects;
    std::map<uint32_t, Surface> surfaces;
    std::map<uint32_t, LegacyContext> legacy;
    std::map<uint32_t, SVGADXContextState> dx;
    uint32_t nextId = 1;  // none is used again, so that a forgotten one is found
};
// Allocated and not deleted, so that no destructor runs at exit and static objects that are
// destroyed late can still call the renderer.
Renderer& renderer = *new Renderer;

// One counter serves all kinds, so a view's id passed where a shader is wanted cannot match by
// accident: Find sees the wrong kind. Counting starts at 1, which leaves 0 as an id that is not
// found.
uint32_t Add(Kind kind, uint32_t detail = 0) {
    const uint32_t id = renderer.nextId++;
    renderer.objects[id] = {kind, detail};
    return id;
}

// The basis of the checks on ids. Existence and kind are separate rules, so the message tells a
// destroyed or invented id from one that was mixed up. The reference holds until the object is
// erased, as nodes of a map do not move.
const Object& Find(Kind kind, uint32_t id) {
    const auto found = renderer.objects.find(id);
    EXPECT_RULE(found != renderer.objects.end());
    EXPECT_RULE(found->second.kind == kind);
    return found->second;
}

// Destroying twice aborts, because Find no longer sees the id. The kind is a template parameter
// and not an argument, so that an instance has the plain signature the table wants.
template <Kind kind>
void Destroy(uint32_t id) {
    Find(kind, id);
    renderer.objects.erase(id);
}

// For slots that may be empty: MKS_RENDER_NO_ID passes, anything else must be a live object of
// this kind.
void ExpectIfAny(Kind kind, uint32_t id) {
    if (id != MKS_RENDER_NO_ID) {
        Find(kind, id);
    }
}

// ---- Surfaces ----------------------------------------------------------------------------------

const MKSRenderSurface& Expect(uint32_t sid) {
    // Other overloads end up here, so they ask for the lock too. The map is consulted first, so
    // that an id not defined here aborts before its description is looked up. That description
    // comes from MKSRenderOps_GetSurface, as this renderer itself stores only the bytes.
    EXPECT_RULE(MKS_IsLocked());
    EXPECT_RULE(renderer.surfaces.contains(sid));
    return *MKSRenderOps_GetSurface(sid);
}

// Yields the extent of the mip level and not of the whole surface, so that the overloads below can
// use it as the bounds for boxes.
Svga3dExtent Expect(const MKSRenderImageId& image) {
    const MKSRenderSurface& surface = Expect(image.surfaceId);
    EXPECT_RULE(image.face < surface.arraySize);
    EXPECT_RULE(image.mipLevel < surface.mipLevels);
    return SVGA3dExtent_MipLevel(surface.extent, image.mipLevel);
}

void Expect(const MKSRenderImageId& image, const MKSRenderBox& box) {
    EXPECT_RULE(SVGA3dRegion_IsInside(box, Expect(image)));
}
// A rectangle is a box one slice deep at z 0: x 10, y 20, 30 wide and 40 high becomes the box from
// (10, 20, 0) with the size 30 by 40 by 1.
void Expect(const MKSRenderImageId& image, const MKSRenderRect& rect) {
    Expect(image, MKSRenderBox{rect.x, rect.y, 0, rect.width, rect.height, 1});
}
// A copy box has one size and two positions, so both ends are checked, each against its own image.
void Expect(const MKSRenderImageId& src, const MKSRenderImageId& dst, const MKSRenderCopyBox& box) {
    Expect(src, SVGA3dCopyRegion_Source(box));
    Expect(dst, SVGA3dCopyRegion_Destination(box));
}

// Subresources number the levels of one array element before going on to the next. With 5 levels,
// subresource 7 is face 7 / 5 = 1 and level 7 % 5 = 2. A number that is too large gives a face
// beyond arraySize, which Expect catches once the image is used. DefineSurface refuses 0 levels,
// so the division has a divisor.
MKSRenderImageId ImageOf(uint32_t sid, uint32_t subresource) {
    const uint32_t levels = Expect(sid).mipLevels;
    return {sid, subresource / levels, subresource % levels};
}

// Describes an image where it lies in the surface's memory, without copying. What is written
// through the view is in the surface at once, and the view is good only until the surface is
// destroyed.
Svga3dImageView ViewOf(const MKSRenderImageId& image) {
    const MKSRenderSurface& surface = Expect(image.surfaceId);
    Svga3dImageView view = {.format = surface.format,
                            .extent = Expect(image),
                            .rowPitch = 0,
                            .slicePitch = 0,
                            .data = renderer.surfaces[image.surfaceId].data};
    // The row pitch follows from the extent of the level, as rows are packed. The slice pitch is
    // then worked out from the view alone, so format, extent and row pitch have to be filled in
    // before.
    view.rowPitch = SVGA3dFormat_GetRowPitch(SVGA3dFormat_GetInfo(view.format), view.extent);
    SVGA3dSurface_ComputeSlicePitch(&view);
    // Until here data points to the beginning of the surface. The offset leads to this level of
    // this face.
    view.data += SVGA3dSurface_GetImageOffset(surface.format, surface.extent, surface.mipLevels,
                                              surface.arraySize, image.mipLevel, image.face, 0, 0);
    return view;
}

void DefineSurface(uint32_t sid, const MKSRenderSurface& surface, void* memory) {
    // Expect cannot be used here, as it demands that the surface is already known; hence the lock
    // is checked directly.
    EXPECT_RULE(MKS_IsLocked());
    EXPECT_RULE(!renderer.surfaces.contains(sid));
    EXPECT_RULE(SVGA3dFormat_IsValid(surface.format));
    EXPECT_RULE(surface.extent.width != 0 && surface.extent.height != 0 &&
                surface.extent.depth != 0);
    EXPECT_RULE(surface.mipLevels != 0 && surface.arraySize != 0 && surface.sampleCount != 0);
    // The size covers all levels, array elements and samples, so one block of memory serves the
    // whole surface and ViewOf can find an image by its offset.
    const uint32_t size =
        SVGA3dSurface_GetSerializedSize(surface.format, surface.extent, surface.mipLevels,
                                        surface.arraySize, surface.sampleCount, 0);
    // UINT32_MAX stands for a size that cannot be given. It must be refused before the resize
    // below, which would otherwise ask for 4 GB.
    EXPECT_RULE(size != UINT32_MAX);
    Surface& own = renderer.surfaces[sid];
    // Memory of our own starts as zeros, since resize initializes the new bytes. Memory handed in
    // by the caller is used as it is and has to outlive the surface.
    if (memory == nullptr) {
        own.memory.resize(size);
    }
    own.data = memory != nullptr ? static_cast<uint8_t*>(memory) : own.memory.data();
}

// Views of the surface go with it.
void DestroySurface(uint32_t sid) {
    Expect(sid);
    renderer.surfaces.erase(sid);
    // A view that goes this way cannot be destroyed afterwards, as Find would abort. Callers
    // therefore destroy the views first or leave them to this. A context that still has such a
    // view bound aborts at its next draw.
    std::erase_if(renderer.objects, [sid](const auto& entry) {
        const auto& [kind, detail] = entry.second;
        return kind >= Kind::ShaderResourceView && kind <= Kind::UAView && detail == sid;
    });
}

void MapImage(const MKSRenderImageId& image, uint32_t mode, MKSRenderImageMap* map) {
    // A single view cannot describe several samples, so multisampled surfaces are refused; they go
    // through WriteImages and ReadbackImage with a view for each sample. The map points straight
    // into the surface, so nothing has to be written back on unmapping.
    EXPECT_RULE(Expect(image.surfaceId).sampleCount == 1);
    *map = {ViewOf(image), image, {}, mode, nullptr};
}

// Both boxes are checked before the views are made, so a copy that leaves its image aborts before
// any byte is moved.
void Copy(const MKSRenderImageId& src, const MKSRenderImageId& dst, const MKSRenderCopyBox& box) {
    Expect(src, dst, box);
    const Svga3dImageView from = ViewOf(src);
    const Svga3dImageView to = ViewOf(dst);
    // For a pair of formats that cannot be converted, the copy is checked and leaves the
    // destination unchanged; this is not a breach of the rules.
    if (SVGA3dBlt_CanConvert(from.format, to.format)) {
        SVGA3dBlt_ConvertImage(from, to, box);
    }
}

// For blits that may scale: the two boxes can differ in size, and each has to lie inside its own
// image. No pixels are written.
void ExpectBoxes(const MKSRenderImageId& src, const MKSRenderImageId& dst,
                 const MKSRenderBox& srcBox, const MKSRenderBox& dstBox) {
    Expect(src, srcBox);
    Expect(dst, dstBox);
}

// Of a multisampled image: a view for each sample.
void ExpectSamples(const MKSRenderImageId& image, std::span<const MKSRenderImageMap> maps) {
    const Svga3dExtent extent = Expect(image);
    EXPECT_RULE(maps.size() == Expect(image.surfaceId).sampleCount);
    // The maps belong to the caller, so their extent is compared with that of the image's mip
    // level. A size that differs would mean that some samples are cut off or read past their end.
    for (const MKSRenderImageMap& map : maps) {
        EXPECT_RULE(map.extent == extent && map.data != nullptr);
    }
}

// ---- What has changed --------------------------------------------------------------------------

// A part of a context's state as it is now, and as the renderer has it.
template <typename Part>
void Take(bool isMarked, const Part& now, Part* known) {
    // This is what finds a forgotten mark. A marked part is copied; an unmarked one must be what
    // it was at the last call. If a viewport's width goes from 640 to 800 without its mark, the
    // next draw aborts. A mark without a change is allowed. Bytes are compared and not values, so
    // 0.0 and -0.0 differ, and padding would count if a part had some.
    if (isMarked) {
        memcpy(known, &now, sizeof now);
    } else {
        const bool isUnchanged = memcmp(known, &now, sizeof now) == 0;
        EXPECT_RULE(isUnchanged);
    }
}

// For arrays of which a dirty set marks the first few elements by a count. With a count of 2,
// elements 0 and 1 are copied, and the others have to be unchanged. If the group is not marked,
// the count means nothing and all elements have to be unchanged.
template <typename Parts>
void TakeFirst(bool isMarked, size_t count, const Parts& now, Parts* known) {
    for (size_t i = 0; i < now.size(); i++) {
        Take(isMarked && i < count, now[i], &(*known)[i]);
    }
}

// Dirty sets keep their bits in one integer or, where there are more of them, in an array of
// 64-bit words. In an array, bit 70 is bit 70 % 64 = 6 of word 70 / 64 = 1. The caller has to keep
// the bit within the words there are.
template <typename Word>
bool HasBit(const Word& words, uint32_t bit) {
    if constexpr (std::is_integral_v<Word>) {
        return words >> bit & 1;
    } else {
        return words[bit / 64] >> bit % 64 & 1;
    }
}

void ExpectCode(const uint32_t* bytecode, uint32_t byteSize) {
    // Reads all of it, for the sanitizer to see whether it is there.
    [[maybe_unused]] static volatile uint32_t sum;
    // The sum goes to a volatile variable, without which the compiler could drop the reads. Whole
    // words are read: of 10 bytes, the first 8.
    sum = std::accumulate(bytecode, bytecode + byteSize / sizeof(uint32_t), 0u);
}

// An empty slot passes. Otherwise the surface must be a buffer and must have been defined with the
// flag for the use it is put to, so a vertex buffer bound as an index buffer aborts unless it has
// both flags.
void ExpectBuffer(uint32_t sid, uint16_t flag) {
    if (sid != MKS_RENDER_NO_ID) {
        EXPECT_RULE(Expect(sid).format == SVGA3D_BUFFER);
        EXPECT_RULE((Expect(sid).flags & flag) != 0);
    }
}

// ---- DX contexts -------------------------------------------------------------------------------

void TakeStages(const SVGADXContextState& now, const SVGADXDirtySet& dirty,
                SVGADXContextState* known) {
    const auto has = [&](SVGADXDirtyGroup group) { return (dirty.groups & group) != 0; };
    // The index of a stage is also the number of its shader type, which DXDefineShader stores as
    // the detail of the shader.
    for (uint32_t i = 0; i < 3; i++) {
        const SVGADXStage& stage = now.stages[i];
        SVGADXStage& seen = known->stages[i];
        const auto& slots = dirty.slots[i];
        // Two marks are needed, the one of the group and the one of the stage or slot. A slot's
        // bit without that of its group does not count, and a change then aborts.
        Take(has(SVGADX_DIRTY_SHADERS) && HasBit(dirty.stages, i), stage.shaderId, &seen.shaderId);
        // Runs whether or not the stage was marked, because the shader may have been destroyed
        // since the last call while its id stayed in the state.
        if (stage.shaderId != MKS_RENDER_NO_ID) {
            EXPECT_RULE(Find(Kind::Shader, stage.shaderId).detail == i);
        }
        for (uint32_t n = 0; n < kSVGADXConstantBuffers; n++) {
            const SVGADXConstantBuffer& buffer = stage.constantBuffers[n];
            // Surface, offset and size of a constant buffer are one part, so a new offset alone
            // needs the slot's mark too.
            Take(has(SVGADX_DIRTY_CONSTANT_BUFFERS) && HasBit(slots.constantBuffers, n), buffer,
                 &seen.constantBuffers[n]);
            ExpectBuffer(buffer.surfaceId, MKS_SURFACE_CONSTANT_BUFFER);
            if (buffer.surfaceId != MKS_RENDER_NO_ID) {
                // The width of a buffer is its size in bytes. The sum is made in 64 bits: in 32,
                // offset 0xFFFFFFF0 and size 0x20 would wrap to 0x10 and pass.
                EXPECT_RULE(uint64_t{buffer.offset} + buffer.size <=
                            Expect(buffer.surfaceId).extent.width);
            }
        }
        for (uint32_t n = 0; n < kSVGADXShaderResources; n++) {
            const uint32_t view = stage.shaderResourceViewIds[n];
            Take(has(SVGADX_DIRTY_SHADER_RESOURCES) && HasBit(slots.shaderResources, n), view,
                 &seen.shaderResourceViewIds[n]);
            ExpectIfAny(Kind::ShaderResourceView, view);
        }
        for (uint32_t n = 0; n < kSVGADXSamplers; n++) {
            Take(has(SVGADX_DIRTY_SAMPLERS) && HasBit(slots.samplers, n), stage.samplerIds[n],
                 &seen.samplerIds[n]);
            ExpectIfAny(Kind::SamplerState, stage.samplerIds[n]);
        }
    }
}

void TakeInput(const SVGADXContextState& now, const SVGADXDirtySet& dirty,
               SVGADXContextState* known) {
    const bool hasBuffers = (dirty.groups & SVGADX_DIRTY_INPUT_BUFFERS) != 0;
    // The count applies to the vertex buffers only. The index buffer has no mark of its own and is
    // copied whenever the group is marked.
    TakeFirst(hasBuffers, dirty.vertexBufferCount, now.vertexBuffers, &known->vertexBuffers);
    Take(hasBuffers, now.indexBuffer, &known->indexBuffer);
    Take((dirty.groups & SVGADX_DIRTY_ELEMENT_LAYOUT) != 0, now.elementLayoutId,
         &known->elementLayoutId);
    Take((dirty.groups & SVGADX_DIRTY_TOPOLOGY) != 0, now.topology, &known->topology);
    // Goes through all slots and not just the first vertexBufferCount, so a buffer that was
    // destroyed while still bound is found in any of them.
    for (const Svga3dVertexBuffer& buffer : now.vertexBuffers) {
        ExpectBuffer(buffer.surfaceId, MKS_SURFACE_VERTEX_BUFFER);
    }
    ExpectBuffer(now.indexBuffer.surfaceId, MKS_SURFACE_INDEX_BUFFER);
    ExpectIfAny(Kind::ElementLayout, now.elementLayoutId);
    EXPECT_RULE(now.topology <= SVGA3D_PRIMITIVE_TRIANGLESTRIP_ADJ);
}

void TakeOutput(const SVGADXContextState& now, const SVGADXDirtySet& dirty,
                SVGADXContextState* known) {
    const auto has = [&](SVGADXDirtyGroup group) { return (dirty.groups & group) != 0; };
    // The depth stencil view shares the group of the render targets but not their count: with a
    // count of 0 and the group marked, it is still copied.
    TakeFirst(has(SVGADX_DIRTY_RENDER_TARGETS), dirty.renderTargetCount, now.renderTargetViewIds,
              &known->renderTargetViewIds);
    Take(has(SVGADX_DIRTY_RENDER_TARGETS), now.depthStencilViewId, &known->depthStencilViewId);
    Take(has(SVGADX_DIRTY_STREAM_OUTPUT), now.streamOutputId, &known->streamOutputId);
    // The stream output targets are one part, so a change to one of them needs the same mark as
    // the stream output object and takes them all.
    Take(has(SVGADX_DIRTY_STREAM_OUTPUT), now.streamOutTargetIds, &known->streamOutTargetIds);
    TakeFirst(has(SVGADX_DIRTY_VIEWPORTS), dirty.viewportCount, now.viewports, &known->viewports);
    TakeFirst(has(SVGADX_DIRTY_SCISSOR_RECTS), dirty.scissorCount, now.scissorRects,
              &known->scissorRects);
    for (const uint32_t view : now.renderTargetViewIds) {
        ExpectIfAny(Kind::RenderTargetView, view);
    }
    ExpectIfAny(Kind::DepthStencilView, now.depthStencilViewId);
    ExpectIfAny(Kind::StreamOutput, now.streamOutputId);
    for (const uint32_t sid : now.streamOutTargetIds) {
        ExpectBuffer(sid, MKS_SURFACE_STREAM_OUTPUT);
    }
    // These counts did not limit the comparison above, which went through the whole arrays. Here
    // they are only held to the number of slots.
    EXPECT_RULE(now.numViewports <= kSVGADXViewports && now.numScissorRects <= kSVGADXViewports);
}

void TakeStateObjects(const SVGADXContextState& now, const SVGADXDirtySet& dirty,
                      SVGADXContextState* known) {
    const auto has = [&](SVGADXDirtyGroup group) { return (dirty.groups & group) != 0; };
    // One mark covers an object and the values that go with it: a new blend factor needs
    // SVGADX_DIRTY_BLEND_STATE even if the blend state object is the same.
    Take(has(SVGADX_DIRTY_BLEND_STATE), now.blendStateId, &known->blendStateId);
    Take(has(SVGADX_DIRTY_BLEND_STATE), now.blendFactor, &known->blendFactor);
    Take(has(SVGADX_DIRTY_BLEND_STATE), now.sampleMask, &known->sampleMask);
    Take(has(SVGADX_DIRTY_DEPTH_STENCIL_STATE), now.depthStencilStateId,
         &known->depthStencilStateId);
    Take(has(SVGADX_DIRTY_DEPTH_STENCIL_STATE), now.stencilRef, &known->stencilRef);
    Take(has(SVGADX_DIRTY_RASTERIZER_STATE), now.rasterizerStateId, &known->rasterizerStateId);
    Take(has(SVGADX_DIRTY_PREDICATION), now.predicationQueryId, &known->predicationQueryId);
    Take(has(SVGADX_DIRTY_PREDICATION), now.predicateValue, &known->predicateValue);
    ExpectIfAny(Kind::BlendState, now.blendStateId);
    ExpectIfAny(Kind::DepthStencilState, now.depthStencilStateId);
    ExpectIfAny(Kind::RasterizerState, now.rasterizerStateId);
    // A query from a legacy context does not pass here, as it has a kind of its own.
    ExpectIfAny(Kind::DXQuery, now.predicationQueryId);
}

// Calls that bring a DX state come through here before they do anything else, so the known copy
// stays in step with the dirty sets. A caller may clear its marks after the call; the same state
// with an empty set then passes.
void TakeDX(uint32_t cid, const SVGADXContextState& now, const SVGADXDirtySet& dirty) {
    EXPECT_RULE(MKS_IsLocked());
    Find(Kind::DXContext, cid);
    // Find has to come before this, since the brackets would add an entry for an unknown context
    // and compare with an empty state.
    SVGADXContextState* const known = &renderer.dx[cid];
    TakeStages(now, dirty, known);
    TakeInput(now, dirty, known);
    TakeOutput(now, dirty, known);
    TakeStateObjects(now, dirty, known);
}

// The DX draws of the table have different numbers behind the dirty set. The pack takes them all
// unseen, and each entry of the table picks the instance that fits its signature.
template <typename... Args>
void DXDraw(uint32_t cid, const SVGADXContextState& state, const SVGADXDirtySet& dirty, Args...) {
    TakeDX(cid, state, dirty);
    numCheckedDraws++;
}

// Makes a view of one of three kinds after checking that it stays inside its surface. The numbers
// in desc mean different things by kind and dimension, as the branches below show. The surface's
// id becomes the detail, by which DestroySurface finds the view.
template <Kind kind, typename... Args>
uint32_t DefineView(uint32_t sid, uint32_t format, uint32_t dimension, Args... args) {
    const MKSRenderSurface& surface = Expect(sid);
    EXPECT_RULE(SVGA3dFormat_IsValid(format));
    constexpr uint32_t kBuffer = 1, kVolume = 4, kCube = 5;
    EXPECT_RULE(dimension >= kBuffer && dimension <= kCube);
    std::array<uint32_t, 4> desc = {};
    // The description comes either as one array of three or four numbers or as separate numbers.
    // Both end up in desc, where what was not given stays 0.
    if constexpr (sizeof...(args) == 1) {
        std::ranges::copy(std::get<0>(std::tuple(args...)), desc.begin());
    } else {
        std::ranges::copy(std::array<uint32_t, sizeof...(args)>{args...}, desc.begin());
    }
    if (dimension == kBuffer) {
        // For a buffer, desc holds the first element and their number, counted in elements of the
        // view's format. First 4 and count 12 with 16 bytes each end at (4 + 12) * 16 = 256, so
        // the buffer must be at least 256 bytes wide. The 64-bit sum cannot wrap.
        const uint64_t end = uint64_t{desc[0]} + desc[1];
        EXPECT_RULE(surface.format == SVGA3D_BUFFER);
        EXPECT_RULE(end * SVGA3dFormat_GetInfo(format).bytesPerBlock <= surface.extent.width);
        return Add(kind, sid);
    }
    EXPECT_RULE(surface.format != SVGA3D_BUFFER);
    const bool isResource = kind == Kind::ShaderResourceView;
    // A shader resource view has first level, first slice, number of levels, number of slices. The
    // other kinds have level, first slice, number of slices, and see a single level.
    const uint64_t levels = isResource ? desc[2] : 1;
    const uint64_t slices = isResource ? desc[3] : desc[2];
    // With 5 levels, a view from level 3 may have 2 of them and not 3. This also makes sure that
    // the level exists before its depth is asked for below.
    EXPECT_RULE(levels != 0 && desc[0] + levels <= surface.mipLevels);
    // In a volume the slices are those of its depth, which depends on the level; elsewhere they
    // are array elements.
    const uint32_t available = dimension == kVolume
                                   ? SVGA3dExtent_MipLevel(surface.extent, desc[0]).depth
                                   : surface.arraySize;
    // A shader resource view of a volume has no choice of slices, so its numbers for them are not
    // looked at.
    if (dimension != kVolume || !isResource) {
        EXPECT_RULE(slices != 0 && desc[1] + slices <= available);
    }
    return Add(kind, sid);
}

// ---- Legacy contexts ---------------------------------------------------------------------------

void TakeFixedState(const SVGALegacyContextState& now, const SVGALegacyDirtySet& dirty,
                    SVGALegacyContextState* known) {
    const auto has = [&](SVGALegacyDirtyGroup group) { return (dirty.groups & group) != 0; };
    Take(has(SVGA_LEGACY_DIRTY_VIEWPORT), now.viewport, &known->viewport);
    Take(has(SVGA_LEGACY_DIRTY_SCISSOR), now.scissorRect, &known->scissorRect);
    Take(has(SVGA_LEGACY_DIRTY_DEPTH_RANGE), now.depthRange, &known->depthRange);
    Take(has(SVGA_LEGACY_DIRTY_MATERIAL), now.material, &known->material);
    Take(has(SVGA_LEGACY_DIRTY_CLIP_PLANES), now.clipPlanes, &known->clipPlanes);
    Take(has(SVGA_LEGACY_DIRTY_TRANSFORMS), now.transforms, &known->transforms);
    // Render states have a bit each below that of the group, so changing one state and marking
    // another aborts.
    for (uint32_t i = 0; i < kSVGA3dRenderStates; i++) {
        Take(has(SVGA_LEGACY_DIRTY_RENDER_STATES) && dirty.HasRenderState(i), now.renderStates[i],
             &known->renderStates[i]);
    }
    for (uint32_t i = 0; i < kSVGA3dLights; i++) {
        // What a light is and whether it is on are marked apart: a light that is switched on with
        // only its enable bit set must have the same data as before.
        Take(has(SVGA_LEGACY_DIRTY_LIGHTS) && HasBit(dirty.lightData, i), now.lights[i].data,
             &known->lights[i].data);
        Take(has(SVGA_LEGACY_DIRTY_LIGHTS) && HasBit(dirty.lightEnable, i), now.lights[i].enabled,
             &known->lights[i].enabled);
    }
}

void TakeTextures(const SVGALegacyContextState& now, const SVGALegacyDirtySet& dirty,
                  SVGALegacyContextState* known) {
    const bool hasStages = (dirty.groups & SVGA_LEGACY_DIRTY_TEXTURE_STAGES) != 0;
    for (uint32_t i = 0; i < kSVGA3dTextureStages; i++) {
        for (uint32_t n = SVGA3D_TS_BOUND_TEXTURE; n < kSVGA3dTextureStates; n++) {
            // Three marks have to agree: the group, the stage, and the state within the stage.
            Take(hasStages && HasBit(dirty.textureStages, i) && HasBit(dirty.textureStates[i], n),
                 now.textureStages[i][n], &known->textureStages[i][n]);
        }
        // The bound texture is one of the texture states, and its value is a surface id. It is
        // checked on each call, marked or not, as the surface may be gone by now.
        const uint32_t sid = now.textureStages[i][SVGA3D_TS_BOUND_TEXTURE];
        EXPECT_RULE(sid == MKS_RENDER_NO_ID || Expect(sid).format != SVGA3D_BUFFER);
    }
}

void TakePrograms(const SVGALegacyContextState& now, const SVGALegacyDirtySet& dirty,
                  LegacyContext* context) {
    SVGALegacyContextState* const known = &context->state;
    const bool hasShaders = (dirty.groups & SVGA_LEGACY_DIRTY_SHADERS) != 0;
    const bool hasConstants = (dirty.groups & SVGA_LEGACY_DIRTY_CONSTANTS) != 0;
    for (uint32_t i = 0; i < kSVGALegacyShaderStages; i++) {
        const SVGALegacyShader& shader = now.shaders[i];
        // Only the id is compared. The address of the bytecode may change without a mark, and the
        // code is read again below each time.
        Take(hasShaders && HasBit(dirty.shaders, i), shader.id, &known->shaders[i].id);
        if (shader.id != MKS_RENDER_NO_ID) {
            // Legacy shaders belong to a context, and the stage is the type they were defined
            // with. A shader defined in another context or for another stage is not found.
            EXPECT_RULE(context->shaders.contains({i, shader.id}));
            ExpectCode(shader.bytecode, shader.byteSize);
        }
        const auto takeRange = [&](SVGA3dShaderConstantType type, const auto& from, auto* to) {
            // The marked registers are a range with both ends included: lowest 4 and highest 6
            // copies 4, 5 and 6, and the others must be unchanged. If lowest is above highest,
            // none is marked. The loop counts in signed numbers so that the comparison with the
            // ends is signed as well.
            const Svga3dRange& range = dirty.constants[i][type];
            for (int32_t n = 0; n < static_cast<int32_t>(from.size()); n++) {
                const auto at = static_cast<size_t>(n);
                Take(hasConstants && range.lowest <= n && n <= range.highest, from[at], &(*to)[at]);
            }
        };
        takeRange(SVGA3D_CONST_FLOAT, now.constants[i].floats, &known->constants[i].floats);
        takeRange(SVGA3D_CONST_INT, now.constants[i].ints, &known->constants[i].ints);
        takeRange(SVGA3D_CONST_BOOL, now.constants[i].bools, &known->constants[i].bools);
    }
}

// The legacy counterpart of TakeDX, with the same order: lock, context, then the parts of the
// state, and last the render targets.
void TakeLegacy(uint32_t cid, const SVGALegacyContextState& now, const SVGALegacyDirtySet& dirty) {
    EXPECT_RULE(MKS_IsLocked());
    Find(Kind::LegacyContext, cid);
    LegacyContext* const context = &renderer.legacy[cid];
    TakeFixedState(now, dirty, &context->state);
    TakeTextures(now, dirty, &context->state);
    TakePrograms(now, dirty, context);
    const bool hasTargets = (dirty.groups & SVGA_LEGACY_DIRTY_RENDER_TARGETS) != 0;
    for (uint32_t i = 0; i < kSVGA3dRenderTargets; i++) {
        const Svga3dImageId& target = now.renderTargets[i];
        // There is one mark for all render targets, so any change to them copies the whole set.
        Take(hasTargets, target, &context->state.renderTargets[i]);
        if (target.surfaceId != MKS_RENDER_NO_ID) {
            // Checks the face and the mip level as well as the surface, since a target is a single
            // image.
            Expect(target);
        }
    }
}

void DrawPrimitives(uint32_t cid, const SVGALegacyContextState& state,
                    const SVGALegacyDirtySet& dirty, std::span<const MKSRenderVertexDecl> decls,
                    uint8_t, std::span<const uint32_t> divisors,
                    std::span<const MKSRenderPrimitiveRange> ranges) {
    // The state comes first. The declarations and ranges belong to this one draw, so they are
    // checked for themselves and not compared with earlier ones.
    TakeLegacy(cid, state, dirty);
    // Without instancing there may be no divisors at all; otherwise there is one for each
    // declaration.
    EXPECT_RULE(divisors.empty() || divisors.size() == decls.size());
    for (const MKSRenderVertexDecl& decl : decls) {
        EXPECT_RULE(decl.type <= 16 && decl.method <= 6 && decl.usage <= 13);
        ExpectBuffer(decl.surfaceId, MKS_SURFACE_VERTEX_BUFFER);
    }
    for (const MKSRenderPrimitiveRange& range : ranges) {
        EXPECT_RULE(range.primitiveType != SVGA3D_PRIMITIVE_INVALID &&
                    range.primitiveType <= SVGA3D_PRIMITIVE_TRIANGLEFAN);
        // A range without indices has MKS_RENDER_NO_ID here, which passes.
        ExpectBuffer(range.indexSurfaceId, MKS_SURFACE_INDEX_BUFFER);
    }
    numCheckedDraws++;
}

// ---- Queries -----------------------------------------------------------------------------------

template <Kind kind, Kind contextKind>
uint32_t CreateQuery(uint32_t cid, uint32_t, uint32_t, const void*) {
    // The table pairs the kinds, so a DX query can be made on a DX context only and a legacy one
    // on a legacy context only.
    Find(contextKind, cid);
    return Add(kind, cid);
}
// Serves both beginning and ending a query: it checks that the query is alive, and does not follow
// the order of the two.
template <Kind kind>
void UseQuery(uint32_t query) {
    Find(kind, query);
}
template <Kind kind>
bool GetQueryResult(uint32_t query, void* result) {
    Find(kind, query);
    // The result is there at once and is all zeros, so callers that wait for a query do not hang.
    // The whole size is written whatever the type of the query, so the caller's buffer must have
    // room for MKS_RENDER_QUERY_RESULT_SIZE bytes.
    memset(result, 0, MKS_RENDER_QUERY_RESULT_SIZE);
    return true;
}

using Generic = MKSRenderGeneric<checkingRenderOps>;

// There is no device to open, so this cannot fail. The limits decide which paths callers may take;
// those not named here get their default values.
bool Start(SVGA3dRendererLimits* limits) {
    *limits = {.supports3D = true,
               .dxContext = true,
               .sm41 = true,
               .multisample2x = true,
               .multisample4x = true,
               .maxPointSize = 63,
               .maxTextureSize = 16384,
               .maxVolumeExtent = 2048,
               .maxTextureAnisotropy = 16,
               .surfaceFormatAYUV = true,
               .lineAA = true,
               .lineStipple = true,
               .maxLineWidth = 10,
               .maxAALineWidth = 10,
               .dxProvokingVertex = true,
               .dxMaxConstantBuffers = 14,
               .logicOps = true,
               .logicBlendOps = true,
               .allowD16L16Copy = true};
    return true;
}

}  // namespace

// Entries either check and do nothing more, work on the bytes of the surfaces, or hand over to
// Generic, which takes this very table as its parameter and can so call back into the entries
// here. The lambdas capture nothing, as they have to become plain function pointers.
const MKSRenderOpsTable checkingRenderOps = {
    .Start = Start,
    .Stop = [] { renderer = {}; },
    .CreateContext =
        [] {
            const uint32_t cid = Add(Kind::LegacyContext);
            // The first call is compared with this initial state, so a new context's caller has to
            // mark whatever differs from it.
            renderer.legacy[cid] = {};
            return cid;
        },
    .DestroyContext =
        [](uint32_t cid) {
            // Checks the id before the state is dropped, so an unknown or already destroyed
            // context aborts. Queries of the context stay until they are destroyed themselves.
            Destroy<Kind::LegacyContext>(cid);
            renderer.legacy.erase(cid);
        },
    .DefineSurface = DefineSurface,
    .DestroySurface = DestroySurface,
    .ClearSurface = [](uint32_t sid) { Expect(sid); },
    .SurfaceCopy = Copy,
    .CopyWithinSurface =
        [](const MKSRenderImageId& image, const MKSRenderCopyBox& box) {
            // Both ends lie in one image and may overlap, so the copy has a function of its own
            // and does not go through Copy.
            Expect(image, image, box);
            SVGA3dBlt_CopyWithinImage(ViewOf(image), box);
        },
    .PaletteBlit = Generic::PaletteBlit,
    .ZeroSurface =
        [](uint32_t sid) {
            Expect(sid);
            std::ranges::fill(renderer.surfaces[sid].memory, 0);
        },
    .SurfaceStretchBlt = [](const MKSRenderImageId& src, const MKSRenderImageId& dst,
                            const MKSRenderBox& srcBox, const MKSRenderBox& dstBox,
                            uint32_t) { ExpectBoxes(src, dst, srcBox, dstBox); },
    .ScaledBlit = [](const MKSRenderImageId& src, const MKSRenderImageId& dst,
                     const MKSRenderBox& srcBox, const MKSRenderBox& dstBox,
                     const miBox&) { ExpectBoxes(src, dst, srcBox, dstBox); },
    .ColorKeyBlit = Generic::ColorKeyBlit,
    .ScreenRegionRead = Generic::ScreenRegionRead,
    .GenerateMipmaps = [](uint32_t sid, uint32_t) { Expect(sid); },
    .WriteSurfaceBox =
        [](const MKSRenderImageMap& src, const MKSRenderImageId& dst, uint32_t mode,
           const MKSRenderCopyBox& box) {
            Expect(dst, SVGA3dCopyRegion_Destination(box));
            // The source is memory of the caller and no surface, so its own extent is the bound.
            // Both checks have to come before the generic version touches the bytes.
            EXPECT_RULE(SVGA3dRegion_IsInside(SVGA3dCopyRegion_Source(box), src.extent));
            Generic::WriteSurfaceBox(src, dst, mode, box);
        },
    .ReadSurfaceBox =
        [](const MKSRenderImageId& src, const MKSRenderImageMap& dst, const MKSRenderCopyBox& box) {
            Expect(src, SVGA3dCopyRegion_Source(box));
            // The reverse of WriteSurfaceBox: here the destination is the caller's memory, and the
            // box must fit the extent it claims.
            EXPECT_RULE(SVGA3dRegion_IsInside(SVGA3dCopyRegion_Destination(box), dst.extent));
            Generic::ReadSurfaceBox(src, dst, box);
        },
    .WriteImages = [](std::span<const MKSRenderImageMap> src,
                      const MKSRenderImageId& dst) { ExpectSamples(dst, src); },
    .ReadbackImage = [](const MKSRenderImageId& src,
                        std::span<const MKSRenderImageMap> dst) { ExpectSamples(src, dst); },
    .MapImage = MapImage,
    .UnmapImage = [](MKSRenderImageMap* map) { map->data = nullptr; },
    .MapImageBox =
        [](const MKSRenderImageId& image, const MKSRenderBox& box, uint32_t mode,
           MKSRenderImageMap* map) {
            Expect(image, box);
            Generic::MapImageBox(image, box, mode, map);
        },
    .UnmapImageBox = Generic::UnmapImageBox,
    .DefineShader =
        [](uint32_t cid, uint32_t shader, uint32_t type, std::span<const uint8_t> bytecode) {
            Find(Kind::LegacyContext, cid);
            EXPECT_RULE(type < kSVGALegacyShaderStages);
            auto& shaders = renderer.legacy[cid].shaders;
            // The insertion tells by its result whether the type and id were free in this context.
            // It is done outside the macro, so that a rule has no side effects.
            const bool isNew =
                shaders.insert({{type, shader}, static_cast<uint32_t>(bytecode.size())}).second;
            EXPECT_RULE(isNew);
            ExpectCode(reinterpret_cast<const uint32_t*>(bytecode.data()),
                       static_cast<uint32_t>(bytecode.size()));
        },
    .DestroyShader =
        [](uint32_t cid, uint32_t shader, uint32_t type) {
            Find(Kind::LegacyContext, cid);
            // Aborts for a shader that was not defined or is already gone. If it is still bound,
            // the next draw of the context aborts in TakePrograms.
            const bool wasThere = renderer.legacy[cid].shaders.erase({type, shader}) == 1;
            EXPECT_RULE(wasThere);
        },
    .QueryFeature =
        [](uint32_t feature) {
            // Anything not listed is reported as absent, so callers have to do without it.
            return feature == MKS_FEATURE_MULTIPLE_MAPS ||
                   feature == MKS_FEATURE_TRANSFER_BUFFERS || feature == MKS_FEATURE_3D;
        },
    .DrawPrimitives = DrawPrimitives,
    .ClearLegacy = [](uint32_t cid, const SVGALegacyContextState& state,
                      const SVGALegacyDirtySet& dirty, uint32_t, uint32_t, uint32_t, float,
                      std::span<const MKSRenderRect>) { TakeLegacy(cid, state, dirty); },
    .CreateQuery = CreateQuery<Kind::Query, Kind::LegacyContext>,
    .BeginQuery = UseQuery<Kind::Query>,
    .EndQuery = UseQuery<Kind::Query>,
    .GetQueryResult = GetQueryResult<Kind::Query>,
    .DestroyQuery = Destroy<Kind::Query>,
    .CreateFence = [] { return uint64_t{1}; },
    .DestroyFence = [](uint64_t) {},
    .IsFenceSignalled = [](uint64_t) { return true; },
    .LogicOpsBitBlt = [](const MKSRenderImageId& src, const MKSRenderImageId& dst, uint16_t,
                         const MKSRenderCopyBox& box) { Expect(src, dst, box); },
    .BasicBitBlt = [](const MKSRenderImageId& src, const MKSRenderImageId& dst, uint16_t,
                      const MKSRenderCopyBox& box) { Expect(src, dst, box); },
    .LogicOpsTransBlt = [](const MKSRenderImageId& src, const MKSRenderImageId& dst, uint32_t,
                           uint32_t, const MKSRenderBox& srcBox,
                           const MKSRenderBox& dstBox) { ExpectBoxes(src, dst, srcBox, dstBox); },
    .LogicOpsStretchBlt = [](const MKSRenderImageId& src, const MKSRenderImageId& dst, uint16_t,
                             uint16_t, const MKSRenderBox& srcBox,
                             const MKSRenderBox& dstBox) { ExpectBoxes(src, dst, srcBox, dstBox); },
    .LogicOpsColorFill = [](const MKSRenderImageId& dst, uint16_t, uint32_t,
                            const MKSRenderRect& rect) { Expect(dst, rect); },
    .FillRect = Generic::FillRect,
    .LogicOpsAlphaBlend = [](const MKSRenderImageId& src, const MKSRenderImageId& dst, uint32_t,
                             uint32_t, const MKSRenderBox& srcBox,
                             const MKSRenderBox& dstBox) { ExpectBoxes(src, dst, srcBox, dstBox); },
    .BasicAlphaBlend = [](const MKSRenderImageId& src, const MKSRenderImageId& dst, uint32_t,
                          const MKSRenderBox& srcBox,
                          const MKSRenderBox& dstBox) { ExpectBoxes(src, dst, srcBox, dstBox); },
    .LogicOpsClearTypeBlend =
        [](const MKSRenderImageId& tmp, const MKSRenderImageId& dst, const MKSRenderImageId& gamma,
           const MKSRenderImageId& alpha, int32_t gammaIndex, uint32_t, uint32_t, const miPoint&,
           std::span<const MKSRenderBox> boxes) {
            Expect(tmp);
            // A negative index means that no gamma image is used. The id in gamma may then be
            // anything, and is not looked up.
            if (gammaIndex >= 0) {
                Expect(gamma);
            }
            Expect(alpha);
            for (const MKSRenderBox& box : boxes) {
                Expect(dst, box);
            }
        },
    .DebugMarker = [](const char*) {},
    .FillSurfaceOnes = Generic::FillSurfaceOnes,

    .DXDefineContext =
        [] {
            const uint32_t cid = Add(Kind::DXContext);
            renderer.dx[cid] = {};
            return cid;
        },
    .DXDestroyContext =
        [](uint32_t cid) {
            Destroy<Kind::DXContext>(cid);
            renderer.dx.erase(cid);
        },
    .DXDraw = DXDraw,
    .DXDrawIndexed = DXDraw,
    .DXDrawInstanced = DXDraw,
    .DXDrawIndexedInstanced = DXDraw,
    .DXDrawAuto = DXDraw,
    .DXClearRenderTargetView =
        [](uint32_t cid, const SVGADXContextState& state, const SVGADXDirtySet& dirty,
           uint32_t view, const std::array<float, 4>&) {
            // Clears bring the state along too, so its marks are taken here and may be gone by the
            // next draw. The view itself is given by id and need not be bound.
            TakeDX(cid, state, dirty);
            Find(Kind::RenderTargetView, view);
        },
    .DXClearDepthStencilView =
        [](uint32_t cid, const SVGADXContextState& state, const SVGADXDirtySet& dirty, uint16_t,
           uint16_t, uint32_t view, float) {
            TakeDX(cid, state, dirty);
            Find(Kind::DepthStencilView, view);
        },
    .DXPredCopyRegion =
        [](uint32_t cid, const SVGADXContextState& state, const SVGADXDirtySet& dirty, uint32_t dst,
           uint32_t dstSubresource, uint32_t src, uint32_t srcSubresource,
           const MKSRenderCopyBox& box) {
            TakeDX(cid, state, dirty);
            // The call names the destination first and Copy the source first, so the order is
            // turned round.
            Copy(ImageOf(src, srcSubresource), ImageOf(dst, dstSubresource), box);
        },
    .DXPredCopy =
        [](uint32_t cid, const SVGADXContextState& state, const SVGADXDirtySet& dirty, uint32_t dst,
           uint32_t src) {
            TakeDX(cid, state, dirty);
            // Copying a whole surface needs the same shape on both sides: extent, levels and array
            // size. The formats are not compared, and no bytes are moved.
            EXPECT_RULE(Expect(src).extent == Expect(dst).extent);
            EXPECT_RULE(Expect(src).mipLevels == Expect(dst).mipLevels);
            EXPECT_RULE(Expect(src).arraySize == Expect(dst).arraySize);
        },
    .DXPredConvertRegion =
        [](uint32_t cid, const SVGADXContextState& state, const SVGADXDirtySet& dirty, uint32_t dst,
           uint32_t dstSubresource, const MKSRenderBox& dstBox, uint32_t src,
           uint32_t srcSubresource, const MKSRenderBox& srcBox) {
            TakeDX(cid, state, dirty);
            ExpectBoxes(ImageOf(src, srcSubresource), ImageOf(dst, dstSubresource), srcBox, dstBox);
        },
    .DXPredConvert =
        [](uint32_t cid, const SVGADXContextState& state, const SVGADXDirtySet& dirty, uint32_t dst,
           uint32_t src) {
            TakeDX(cid, state, dirty);
            Expect(dst);
            Expect(src);
        },
    .DXResolveCopy =
        [](const MKSRenderImageId& dst, const MKSRenderImageId& src, uint32_t format) {
            // Compares the extents of the two mip levels, not of the surfaces: level 1 of a large
            // surface may be resolved into level 0 of one half its size.
            EXPECT_RULE(Expect(dst) == Expect(src));
            EXPECT_RULE(SVGA3dFormat_IsValid(format));
        },
    .DXPredResolveCopy =
        [](uint32_t cid, const SVGADXContextState& state, const SVGADXDirtySet& dirty,
           const MKSRenderImageId& dst, const MKSRenderImageId& src, uint32_t format) {
            TakeDX(cid, state, dirty);
            // Goes through the table for the part it has in common with the call without a state,
            // so the rules are written down once.
            checkingRenderOps.DXResolveCopy(dst, src, format);
        },
    .DXPresentBlt = [](const MKSRenderImageId& src, const MKSRenderImageId& dst,
                       const MKSRenderBox& srcBox, const MKSRenderBox& dstBox,
                       uint32_t) { ExpectBoxes(src, dst, srcBox, dstBox); },
    .DXGenMips =
        [](uint32_t cid, const SVGADXContextState& state, const SVGADXDirtySet& dirty,
           uint32_t view) {
            TakeDX(cid, state, dirty);
            Find(Kind::ShaderResourceView, view);
        },
    .DXTransferFromBuffer =
        [](uint32_t src, uint32_t srcOffset, uint32_t srcPitch, uint32_t srcSlicePitch,
           const MKSRenderImageId& dst, const MKSRenderBox& dstBox) {
            const MKSRenderSurface& buffer = Expect(src);
            EXPECT_RULE(buffer.format == SVGA3D_BUFFER);
            Expect(dst, dstBox);
            const Svga3dFormatInfo& info = SVGA3dFormat_GetInfo(Expect(dst.surfaceId).format);
            // Pitches and sizes count in blocks, so for compressed formats the box has to be
            // converted before its bytes can be counted.
            const MKSRenderBox blocks = SVGA3dRegion_ToBlocks(info.block, dstBox);
            // The end of the last row that is read, which counts its blocks and not the full
            // pitch. Take 4 by 2 blocks of 8 bytes in one slice, at offset 128 with a row pitch of
            // 64: 128 + 0 + 64 + 32 = 224. A buffer of 224 bytes is enough, though two full rows
            // would end at 256. All is done in 64 bits, so large pitches do not wrap.
            const uint64_t end = uint64_t{srcOffset} + uint64_t{blocks.depth - 1} * srcSlicePitch +
                                 uint64_t{blocks.height - 1} * srcPitch +
                                 uint64_t{blocks.width} * info.bytesPerBlock;
            EXPECT_RULE(end <= buffer.extent.width);
            // Presents the part of the buffer as an image in the destination's format, just as
            // large as the box. The usual way of writing a box then does the rest.
            MKSRenderImageMap pixels;
            pixels.format = info.id;
            pixels.extent = {dstBox.width, dstBox.height, dstBox.depth};
            pixels.rowPitch = srcPitch;
            pixels.slicePitch = srcSlicePitch;
            // May be computed only now, after the end has been checked against the buffer.
            pixels.data = renderer.surfaces[src].data + srcOffset;
            // The box lies at its place in the destination and at 0, 0, 0 in the source, because
            // data already begins at srcOffset.
            Generic::WriteSurfaceBox(
                pixels, dst, 0,
                {dstBox.x, dstBox.y, dstBox.z, dstBox.width, dstBox.height, dstBox.depth, 0, 0, 0});
        },
    .DXPredTransferFromBuffer =
        [](uint32_t cid, const SVGADXContextState& state, const SVGADXDirtySet& dirty, uint32_t src,
           uint32_t srcOffset, uint32_t srcPitch, uint32_t srcSlicePitch,
           const MKSRenderImageId& dst, const MKSRenderBox& dstBox) {
            TakeDX(cid, state, dirty);
            checkingRenderOps.DXTransferFromBuffer(src, srcOffset, srcPitch, srcSlicePitch, dst,
                                                   dstBox);
        },

    .DXDefineShaderResourceView =
        [](uint32_t sid, uint32_t format, uint32_t dimension, const std::array<uint32_t, 4>& desc) {
            return DefineView<Kind::ShaderResourceView>(sid, format, dimension, desc);
        },
    .DXDestroyShaderResourceView = Destroy<Kind::ShaderResourceView>,
    .DXDefineRenderTargetView =
        [](uint32_t sid, uint32_t format, uint32_t dimension, const std::array<uint32_t, 3>& desc) {
            return DefineView<Kind::RenderTargetView>(sid, format, dimension, desc);
        },
    .DXDestroyRenderTargetView = Destroy<Kind::RenderTargetView>,
    .DXDefineDepthStencilView =
        [](uint32_t sid, uint32_t format, uint32_t dimension, uint32_t mip, uint32_t first,
           uint32_t count, uint32_t) {
            // The numbers are passed in the order DefineView reads for views that are no shader
            // resources: level, first slice, number of slices.
            return DefineView<Kind::DepthStencilView>(sid, format, dimension, mip, first, count);
        },
    .DXDestroyDepthStencilView = Destroy<Kind::DepthStencilView>,
    .DXDefineElementLayout =
        [](std::span<const MKSRenderInputElement> elements) {
            for (const MKSRenderInputElement& element : elements) {
                // The slot is an index into the vertex buffers of a context, so it has to be below
                // their number.
                EXPECT_RULE(element.inputSlot < kSVGADXVertexBuffers);
                EXPECT_RULE(SVGA3dFormat_IsValid(element.format));
            }
            return Add(Kind::ElementLayout);
        },
    .DXDestroyElementLayout = Destroy<Kind::ElementLayout>,
    .DXDefineBlendState = [](const MKSRenderBlendState&) { return Add(Kind::BlendState); },
    .DXDestroyBlendState = Destroy<Kind::BlendState>,
    .DXDefineDepthStencilState =
        [](const MKSRenderDepthStencilState&) { return Add(Kind::DepthStencilState); },
    .DXDestroyDepthStencilState = Destroy<Kind::DepthStencilState>,
    .DXDefineRasterizerState =
        [](const MKSRenderRasterizerState&) { return Add(Kind::RasterizerState); },
    .DXDestroyRasterizerState = Destroy<Kind::RasterizerState>,
    .DXDefineSamplerState = [](const MKSRenderSamplerState&) { return Add(Kind::SamplerState); },
    .DXDestroySamplerState = Destroy<Kind::SamplerState>,
    .DXDefineShader =
        [](uint32_t type, std::span<const uint8_t> bytecode) {
            // There are three stages, and the type is used as the index of one. It is kept as the
            // detail, so that TakeStages can refuse a shader bound to a stage of another type.
            // Unlike legacy shaders, these belong to no context.
            EXPECT_RULE(type < 3);
            ExpectCode(reinterpret_cast<const uint32_t*>(bytecode.data()),
                       static_cast<uint32_t>(bytecode.size()));
            return Add(Kind::Shader, type);
        },
    .DXDestroyShader = Destroy<Kind::Shader>,
    .DXDefineStreamOutput = [](std::span<const MKSRenderStreamOutputEntry>,
                               uint32_t) { return Add(Kind::StreamOutput); },
    .DXDestroyStreamOutput = Destroy<Kind::StreamOutput>,
    .SetBufferStreamOutState = [](uint32_t sid, const MKSRenderStreamOutState&) { Expect(sid); },
    .GetBufferStreamOutState =
        [](uint32_t sid, MKSRenderStreamOutState* state) {
            // Answers with a default state whatever was set before, as SetBufferStreamOutState
            // checks the surface and keeps nothing.
            Expect(sid);
            *state = {};
        },
    .DXCreateQuery = CreateQuery<Kind::DXQuery, Kind::DXContext>,
    .DXBeginQuery = UseQuery<Kind::DXQuery>,
    .DXEndQuery = UseQuery<Kind::DXQuery>,
    .DXGetQueryResult = GetQueryResult<Kind::DXQuery>,
    .DXDestroyQuery = Destroy<Kind::DXQuery>,
};
