// What a DX context draws, clears and copies. Commands act on the context that their buffer names,
// and copies take its predication into account.
#include <optional>

#include "devices/svga/cmd/svgaCommand.h"
#include "devices/svga/cmd/svgaFence.h"
#include "devices/svga/cmd/svgaLongCommand.h"
#include "devices/svga/dx/svgaDX.h"
#include "devices/svga/dx/svgaDXQuery.h"
#include "devices/svga/dx/svgaDXView.h"
#include "devices/svga/memory/svgaTransfer.h"
#include "devices/svga/objects/svga3dGuestCaps.h"
#include "lib/svga/svga3dCompat.h"
#include "mks/main/mksLocks.h"
#include "mks/renderers/mksRenderOps.h"

namespace {

// Calls an operation of the renderer that takes a context's state, which it then has.
template <typename... Parameters, typename... Arguments>
void Run(SVGADXContext* context,
         void (*MKSRenderOpsTable::*operation)(uint32_t, const SVGADXContextState&,
                                               const SVGADXDirtySet&, Parameters...),
         const Arguments&... arguments) {
    // Held until the function returns, so the changes are also marked as seen under the lock.
    const MKSLockScope lock;
    (mksRenderOps.active.*operation)(context->hostCid, context->state, context->dirty,
                                     arguments...);
    // Comes after the call, which needs the set to know what to update. The next operation then
    // gets only what changes from here on.
    SVGA3dState_ClearChanged(&context->dirty);
}

SVGADXContext* PrepareCurrent(uint32_t parts) {
    SVGADXContext* const context = SVGADX_GetCurrentContext();
    // A context that can't be prepared looks the same to callers as having none, so they need just
    // one test.
    return context != nullptr && SVGADXContext_Prepare(context, parts) ? context : nullptr;
}

// ---- Draws -------------------------------------------------------------------------------------

SVGADXContext* PrepareDraw() {
    // Counting and delivering come before the context is looked at, so they also happen for a draw
    // that is then refused.
    SVGAFence_CountDraw();
    SVGADXQuery_DeliverEnded();
    return PrepareCurrent(SVGADX_PREPARE_DRAW);
}

template <typename... Parameters, typename... Arguments>
SVGACmdStatus RunDraw(void (*MKSRenderOpsTable::*operation)(uint32_t, const SVGADXContextState&,
                                                            const SVGADXDirtySet&, Parameters...),
                      const Arguments&... arguments) {
    SVGADXContext* const context = PrepareDraw();
    if (context == nullptr) {
        return SVGACmdStatus::Refused;
    }
    // The function object refers to locals of this call and to the dirty set that is cleared right
    // below, so it has to have run by the time SVGALongCommand_Draw returns. Unlike Run, this
    // takes no lock of its own.
    const SVGACmdStatus status = SVGALongCommand_Draw([&] {
        (mksRenderOps.active.*operation)(context->hostCid, context->state, context->dirty,
                                         arguments...);
    });
    // Done whatever the status is; the status is only passed on to the caller.
    SVGA3dState_ClearChanged(&context->dirty);
    SVGAFence_AddHostSync();
    return status;
}

struct Draw {
    uint32_t vertexCount;
    uint32_t startVertex;
};
SVGACmdStatus RunDrawPlain(const Draw& c) {
    return RunDraw(&MKSRenderOpsTable::DXDraw, c.vertexCount, c.startVertex);
}

struct DrawIndexed {
    uint32_t indexCount;
    uint32_t startIndex;
    // Signed, unlike the other fields, as an offset to the indices may be negative.
    int32_t baseVertex;
};
SVGACmdStatus RunDrawIndexed(const DrawIndexed& c) {
    return RunDraw(&MKSRenderOpsTable::DXDrawIndexed, c.indexCount, c.startIndex, c.baseVertex);
}

struct DrawInstanced {
    uint32_t verticesPerInstance;
    uint32_t instanceCount;
    uint32_t startVertex;
    uint32_t startInstance;
};
SVGACmdStatus RunDrawInstanced(const DrawInstanced& c) {
    return RunDraw(&MKSRenderOpsTable::DXDrawInstanced, c.verticesPerInstance, c.instanceCount,
                   c.startVertex, c.startInstance);
}

struct DrawIndexedInstanced {
    uint32_t indicesPerInstance;
    uint32_t instanceCount;
    uint32_t startIndex;
    int32_t baseVertex;
    uint32_t startInstance;
};
SVGACmdStatus RunDrawIndexedInstanced(const DrawIndexedInstanced& c) {
    return RunDraw(&MKSRenderOpsTable::DXDrawIndexedInstanced, c.indicesPerInstance,
                   c.instanceCount, c.startIndex, c.baseVertex, c.startInstance);
}

// Draws as many vertices as a stream output has written.
struct DrawAuto {
    // Nothing reads this word, but it is part of the command's size.
    uint32_t unused;
};
SVGACmdStatus RunDrawAuto(const DrawAuto&) {
    const SVGADXContext* const context = SVGADX_GetCurrentContext();
    // The buffer in slot 0 is the one whose written vertices are counted, so it is the only slot
    // looked at.
    const SVGASurface* const source =
        context == nullptr ? nullptr : SVGASurface_Get(context->ids.vertexBuffers[0].surfaceId);
    // A missing context makes source null, so the test stops before it reaches the context's ids.
    // Refusing here, ahead of RunDraw, also means that the draw isn't counted.
    if (source == nullptr || !source->Has(SVGA3D_SURFACE_BIND_STREAM_OUTPUT) ||
        context->ids.elementLayoutId == kSVGA3dNoId) {
        return SVGACmdStatus::Refused;
    }
    return RunDraw(&MKSRenderOpsTable::DXDrawAuto);
}

// ---- Views -------------------------------------------------------------------------------------

// The current context, ready to do something with a view that the renderer has. No context when the
// guest has no such view.
struct ContextAndView {
    SVGADXContext* context;
    const SVGADXObject* view;
};
ContextAndView PrepareView(SVGACOTableType type, uint32_t id) {
    SVGADXContext* const context = PrepareCurrent(SVGADX_PREPARE_COPY);
    SVGADXObject* const view = context == nullptr ? nullptr : SVGADXObject_Get(*context, type, id);
    // Either both pointers are set or neither is, so callers test just the context and may then
    // use the view.
    return view != nullptr && SVGADXObject_Realize(view) ? ContextAndView{context, view}
                                                         : ContextAndView{};
}

struct ClearTarget {
    uint32_t view;
    std::array<float, 4> rgba;
};
SVGACmdStatus ClearRenderTargetView(const ClearTarget& c) {
    const auto [context, view] = PrepareView(SVGA_COTABLE_RTVIEW, c.view);
    if (context == nullptr) {
        return SVGACmdStatus::Refused;
    }
    // Marked before the renderer is called, and only once the view is known to exist there.
    SVGADXView_MarkWritten(*view);
    // The renderer knows the view by its hostId; the id in the command is the guest's and means
    // something only in the context's table.
    Run(context, &MKSRenderOpsTable::DXClearRenderTargetView, view->hostId, c.rgba);
    SVGAFence_AddHostSync();
    return SVGACmdStatus::Done;
}

struct ClearDepth {
    uint16_t flags;
    uint16_t stencil;
    uint32_t view;
    float depth;
};
SVGACmdStatus ClearDepthStencilView(const ClearDepth& c) {
    const auto [context, view] = PrepareView(SVGA_COTABLE_DSVIEW, c.view);
    if (context == nullptr) {
        return SVGACmdStatus::Refused;
    }
    // As with render targets, the view is marked first and then cleared by its hostId. Flags,
    // stencil and depth go on unchanged.
    SVGADXView_MarkWritten(*view);
    Run(context, &MKSRenderOpsTable::DXClearDepthStencilView, c.flags, c.stencil, view->hostId,
        c.depth);
    SVGAFence_AddHostSync();
    return SVGACmdStatus::Done;
}

struct ViewId {
    uint32_t id;
};
SVGACmdStatus GenerateMips(const ViewId& c) {
    const auto [context, view] = PrepareView(SVGA_COTABLE_SRVIEW, c.id);
    // The context is tested first because the view is null without one. A buffer has no levels to
    // generate.
    if (context == nullptr || view->As<SVGADXViewEntry>().dimension == SVGADX_BUFFER) {
        return SVGACmdStatus::Refused;
    }
    SVGASurface* const surface = SVGASurface_Lookup(view->As<SVGADXViewEntry>().sid);
    // The renderer draws the smaller levels, so the surface must be allowed as a render target,
    // and one with multisampling is refused.
    if (surface == nullptr || !surface->Has(SVGA3D_SURFACE_BIND_RENDER_TARGET) ||
        surface->Has(SVGA3D_SURFACE_MULTISAMPLE)) {
        return SVGACmdStatus::Refused;
    }
    // Level 0 is the source and isn't marked. All others are, in every face, whichever part the
    // view shows: 6 faces with 4 levels make 18 images.
    for (uint32_t face = 0; face < surface->arraySize; face++) {
        for (uint32_t level = 1; level < surface->numMipLevels; level++) {
            SVGASurface_HostWrites({surface, face, level});
        }
    }
    Run(context, &MKSRenderOpsTable::DXGenMips, view->hostId);
    SVGAFence_AddHostSync();
    return SVGACmdStatus::Done;
}

// ---- Copies ------------------------------------------------------------------------------------

Svga3dSurfaceKind KindOf(const SVGASurface& surface) {
    // Gathers what the compatibility checks of the copies go by, so that they don't depend on the
    // surface itself.
    return {surface.flags, surface.format, surface.extent};
}

bool HasSameSamples(const SVGASurface& a, const SVGASurface& b) {
    // The flag and the number must both agree, since neither copies nor conversions here change
    // the number of samples.
    return a.Has(SVGA3D_SURFACE_MULTISAMPLE) == b.Has(SVGA3D_SURFACE_MULTISAMPLE) &&
           a.NumSamples() == b.NumSamples();
}

// Two images, or two surfaces as a whole.
struct ImagePair {
    SVGAImage to;
    SVGAImage from;
    // Compares images, not just surfaces, so a copy from one level of a surface to another is not
    // ruled out here. PredCopyWhole compares the surfaces instead.
    bool IsSame() const { return to == from; }
};
std::optional<ImagePair> FindImages(uint32_t toSid, uint32_t to, uint32_t fromSid, uint32_t from) {
    // The second look-up can't make the first one's surface vanish.
    const std::optional toImage = SVGASurface_FindSubresource(toSid, to);
    const std::optional fromImage = SVGASurface_FindSubresource(fromSid, from);
    return toImage && fromImage ? std::optional(ImagePair{*toImage, *fromImage}) : std::nullopt;
}

// Both surfaces are in the renderer, which is going to write to the one image. False if there is
// no room for both.
bool BeginCopy(const ImagePair& images) {
    // The source is realized first, then the target. If the first fails, the second isn't tried
    // and nothing is marked as written.
    if (!SVGASurface_Realize(images.from.surface) || !SVGASurface_Realize(images.to.surface)) {
        return false;
    }
    SVGASurface_HostWrites(images.to);
    // Asks again because making room for the target may have pushed the source out after it was
    // realized. Both calls can succeed and still leave only one of the two in place.
    return images.from.surface->IsRealized() && images.to.surface->IsRealized();
}

struct CopyRegion {
    uint32_t toSid;
    uint32_t toSubresource;
    uint32_t fromSid;
    uint32_t fromSubresource;
    Svga3dCopyRegion box;
};
SVGACmdStatus PredCopyRegion(const CopyRegion& c) {
    SVGADXContext* const context = PrepareCurrent(SVGADX_PREPARE_COPY);
    const std::optional images = FindImages(c.toSid, c.toSubresource, c.fromSid, c.fromSubresource);
    // The order matters: the images are used only after it is known that there are two, and
    // BeginCopy is last because it alone marks the target as written. A copy refused by an earlier
    // test leaves the target's state alone.
    if (context == nullptr || !images || images->IsSame() ||
        !SVGA3dSurface_CanCopy(KindOf(*images->from.surface), KindOf(*images->to.surface)) ||
        !HasSameSamples(*images->from.surface, *images->to.surface) ||
        !SVGAImage_CanCopyBox(images->from, images->to, c.box) || !BeginCopy(*images)) {
        return SVGACmdStatus::Refused;
    }
    // Surfaces go by the renderer's ids, while the subresource numbers are the guest's own.
    Run(context, &MKSRenderOpsTable::DXPredCopyRegion, images->to.surface->hostSid, c.toSubresource,
        images->from.surface->hostSid, c.fromSubresource, c.box);
    SVGAFence_AddHostSync();
    return SVGACmdStatus::Done;
}

struct ConvertRegion {
    uint32_t toSid;
    uint32_t toSubresource;
    // Each side has its own box because the two may differ in size when a block of one format
    // stands for a texel of the other.
    Svga3dRegion toBox;
    uint32_t fromSid;
    uint32_t fromSubresource;
    Svga3dRegion fromBox;
};
bool IsWholeBlocks(const SVGAImage& image, const Svga3dRegion& box) {
    // The box must lie within the image and consist of whole blocks. In a format with blocks of
    // 4x4, one that begins at x = 2 is refused.
    return image.Has(box) &&
           SVGA3dRegion_IsBlockAligned(SVGA3dFormat_GetInfo(image.surface->format).block, box);
}
uint32_t BytesOf(const SVGAImage& image, const Svga3dRegion& box) {
    // Counts in the image's own format and from the box's size alone; its position makes no
    // difference.
    return SVGA3dFormat_GetImageSize(SVGA3dFormat_GetInfo(image.surface->format),
                                     {box.width, box.height, box.depth}, 0);
}
SVGACmdStatus PredConvertRegion(const ConvertRegion& c) {
    SVGADXContext* const context = PrepareCurrent(SVGADX_PREPARE_COPY);
    const std::optional images = FindImages(c.toSid, c.toSubresource, c.fromSid, c.fromSubresource);
    // Sizes are compared in bytes rather than texels. A 16x16 box of BC1 is 4x4 blocks of 8 bytes,
    // 128 in all, and matches a 4x4 box of a format with 8 bytes per texel. As in PredCopyRegion,
    // BeginCopy stays last, since it marks the target.
    if (context == nullptr || !images || images->IsSame() ||
        !SVGA3dSurface_CanCopyCrossClass(KindOf(*images->from.surface),
                                         KindOf(*images->to.surface)) ||
        !HasSameSamples(*images->from.surface, *images->to.surface) ||
        !IsWholeBlocks(images->to, c.toBox) || !IsWholeBlocks(images->from, c.fromBox) ||
        BytesOf(images->to, c.toBox) != BytesOf(images->from, c.fromBox) || !BeginCopy(*images)) {
        return SVGACmdStatus::Refused;
    }
    Run(context, &MKSRenderOpsTable::DXPredConvertRegion, images->to.surface->hostSid,
        c.toSubresource, c.toBox, images->from.surface->hostSid, c.fromSubresource, c.fromBox);
    SVGAFence_AddHostSync();
    return SVGACmdStatus::Done;
}

struct CopyWhole {
    uint32_t toSid;
    uint32_t fromSid;
};
bool HasSameBytes(const SVGASurface& a, const SVGASurface& b) {
    const auto getSize = [](const SVGASurface& surface) {
        // Adds up all levels, array elements and samples, so surfaces of different extents can
        // match, as they do when one is compressed and the other isn't.
        return SVGA3dSurface_GetSerializedSize(surface.format, surface.extent, surface.numMipLevels,
                                               surface.arraySize, surface.NumSamples(), 0);
    };
    return getSize(a) == getSize(b);
}
bool HasSameExtent(const SVGASurface& a, const SVGASurface& b) { return a.extent == b.extent; }

// One body serves two commands. Plain copies ask for compatible formats and equal extents;
// conversions take formats across classes and ask for equal bytes instead.
template <bool (*canCopy)(const Svga3dSurfaceKind&, const Svga3dSurfaceKind&),
          bool (*hasSameSize)(const SVGASurface&, const SVGASurface&), auto operation>
SVGACmdStatus PredCopyWhole(const CopyWhole& c) {
    SVGADXContext* const context = PrepareCurrent(SVGADX_PREPARE_COPY);
    // Subresource 0 merely stands for its surface here; it shows that both exist and gives
    // BeginCopy something to work on.
    const std::optional images = FindImages(c.toSid, 0, c.fromSid, 0);
    if (context == nullptr || !images) {
        return SVGACmdStatus::Refused;
    }
    SVGASurface* const to = images->to.surface;
    const SVGASurface* const from = images->from.surface;
    // Equal array sizes and level counts let the renderer pair the subresources one to one. A
    // surface can't be copied to itself as a whole, not even between different levels.
    if (to == from || !canCopy(KindOf(*from), KindOf(*to)) || to->arraySize != from->arraySize ||
        to->numMipLevels != from->numMipLevels || !HasSameSamples(*from, *to) ||
        !hasSameSize(*from, *to) || !BeginCopy(*images)) {
        return SVGACmdStatus::Refused;
    }
    // BeginCopy has marked only the first image, but the copy writes them all. With 6 faces and 5
    // levels, 30 images are marked, the first of them for the second time.
    for (uint32_t face = 0; face < to->arraySize; face++) {
        for (uint32_t level = 0; level < to->numMipLevels; level++) {
            SVGASurface_HostWrites({to, face, level});
        }
    }
    Run(context, operation, to->hostSid, from->hostSid);
    SVGAFence_AddHostSync();
    return SVGACmdStatus::Done;
}

// ---- Resolving ---------------------------------------------------------------------------------

struct Resolve {
    uint32_t toSid;
    uint32_t toSubresource;
    uint32_t fromSid;
    uint32_t fromSubresource;
    uint32_t format;  // that both are seen as
};
std::optional<ImagePair> PrepareResolve(const Resolve& c) {
    const std::optional images = FindImages(c.toSid, c.toSubresource, c.fromSid, c.fromSubresource);
    // The number comes from the guest, so it must be a valid format before it picks a bit of the
    // supported ones. After that the formats of both surfaces have to be convertible through it.
    // The extents compared are those of the two images, so a smaller level may match another
    // surface's level 0. The source must have multisampling and the target must not: many samples
    // become one.
    if (!images || !SVGA3dFormat_IsValid(c.format) ||
        !svga3dGuestCaps.formats.supported.test(c.format) ||
        !SVGA3dSurface_CanConvertThrough(KindOf(*images->from.surface), KindOf(*images->to.surface),
                                         c.format) ||
        images->from.Extent() != images->to.Extent() ||
        !images->from.surface->Has(SVGA3D_SURFACE_MULTISAMPLE) ||
        images->to.surface->Has(SVGA3D_SURFACE_MULTISAMPLE) || !BeginCopy(*images)) {
        return {};
    }
    return images;
}

SVGACmdStatus ResolveCopy(const Resolve& c) {
    // No context is prepared, because this resolve ignores predication and uses no context state.
    const std::optional images = PrepareResolve(c);
    if (!images) {
        return SVGACmdStatus::Refused;
    }
    {
        // Run isn't used without a context, so the lock is taken here. The block releases it
        // before the fence is told about the work.
        const MKSLockScope lock;
        mksRenderOps.active.DXResolveCopy(images->to.HostId(), images->from.HostId(), c.format);
    }
    SVGAFence_AddHostSync();
    return SVGACmdStatus::Done;
}

SVGACmdStatus PredResolveCopy(const Resolve& c) {
    SVGADXContext* const context = PrepareCurrent(SVGADX_PREPARE_COPY);
    // PrepareResolve marks the target as written, so it is called only once there is a context to
    // go on with.
    const std::optional images = context == nullptr ? std::nullopt : PrepareResolve(c);
    if (!images) {
        return SVGACmdStatus::Refused;
    }
    // Goes through Run, unlike ResolveCopy, so that the renderer has the context's state,
    // predication included, when it resolves.
    Run(context, &MKSRenderOpsTable::DXPredResolveCopy, images->to.HostId(), images->from.HostId(),
        c.format);
    SVGAFence_AddHostSync();
    return SVGACmdStatus::Done;
}

// Resolves and conversions need SM41; the other commands need no more than a DX context. Both uses
// of PredCopyWhole are set apart here by their checks and their renderer operation.
constexpr SVGACmdRow kRows[] = {
    SVGACmd_ExactRow<RunDrawPlain>(SVGA_CMD_DX_DRAW, SVGACmdNeeds::DXContext),
    SVGACmd_ExactRow<RunDrawIndexed>(SVGA_CMD_DX_DRAW_INDEXED, SVGACmdNeeds::DXContext),
    SVGACmd_ExactRow<RunDrawInstanced>(SVGA_CMD_DX_DRAW_INSTANCED, SVGACmdNeeds::DXContext),
    SVGACmd_ExactRow<RunDrawIndexedInstanced>(SVGA_CMD_DX_DRAW_INDEXED_INSTANCED,
                                              SVGACmdNeeds::DXContext),
    SVGACmd_ExactRow<RunDrawAuto>(SVGA_CMD_DX_DRAW_AUTO, SVGACmdNeeds::DXContext),
    SVGACmd_ExactRow<ClearRenderTargetView>(SVGA_CMD_DX_CLEAR_RTVIEW, SVGACmdNeeds::DXContext),
    SVGACmd_ExactRow<ClearDepthStencilView>(SVGA_CMD_DX_CLEAR_DSVIEW, SVGACmdNeeds::DXContext),
    SVGACmd_ExactRow<PredCopyRegion>(SVGA_CMD_DX_PRED_COPY_REGION, SVGACmdNeeds::DXContext),
    SVGACmd_ExactRow<
        PredCopyWhole<SVGA3dSurface_CanCopy, HasSameExtent, &MKSRenderOpsTable::DXPredCopy>>(
        SVGA_CMD_DX_PRED_COPY, SVGACmdNeeds::DXContext),
    SVGACmd_ExactRow<GenerateMips>(SVGA_CMD_DX_GENERATE_MIPMAPS, SVGACmdNeeds::DXContext),
    SVGACmd_ExactRow<ResolveCopy>(SVGA_CMD_DX_RESOLVE_COPY, SVGACmdNeeds::SM41),
    SVGACmd_ExactRow<PredResolveCopy>(SVGA_CMD_DX_PRED_RESOLVE_COPY, SVGACmdNeeds::SM41),
    SVGACmd_ExactRow<PredConvertRegion>(SVGA_CMD_DX_PRED_CONVERT_REGION, SVGACmdNeeds::SM41),
    SVGACmd_ExactRow<PredCopyWhole<SVGA3dSurface_CanCopyCrossClass, HasSameBytes,
                                   &MKSRenderOpsTable::DXPredConvert>>(SVGA_CMD_DX_PRED_CONVERT,
                                                                       SVGACmdNeeds::SM41),
};
const SVGACmdRows rows(kRows);

}  // namespace
