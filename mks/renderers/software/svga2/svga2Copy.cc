/*
 * Copies texels between surfaces of the software renderer and picks the way by their formats. A
 * copy is first sorted into a CopyKind: the same layout goes to the pipe, equal block sizes can go
 * to the plugin's own copy, and where neither will do svga2_surface_copy tries a blit and then a
 * conversion in mapped memory. Operations with a predicate call svga2_validate, which may call
 * them off, before anything is copied. Blits switch the predicate off on the shared pipe and leave
 * a mark in pendingDirty. svga2_fill_copy_ops hands the operations to the shared 3D
 * implementation.
 */
#include <algorithm>
#include <optional>

#include "lib/log/log.h"
#include "lib/svga/svga3dRegion.h"
#include "mks/renderers/software/plugin/swPluginLoader.h"
#include "mks/renderers/software/svga2/svga2.h"

namespace {

// Plain selects the pipe's copyRegion and Mapped the plugin's CopyRegion. Callers must turn None
// away themselves, since Copy would treat it like Mapped.
enum class CopyKind {
    None,    // the formats' blocks differ
    Plain,   // the same layout
    Mapped,  // only the size is the same
};

CopyKind GetCopyKind(const SWPResource& src, const SWPResource& dst) {
    const bool areBuffers =
        src.desc.target == SWP_TARGET_BUFFER && dst.desc.target == SWP_TARGET_BUFFER;
    // Two buffers are Plain whatever their formats. A buffer and a texture are still compared by
    // format.
    if (src.desc.format == dst.desc.format || areBuffers) {
        return CopyKind::Plain;
    }
    const SWPFormatDescription* a = swPlugin->GetFormatDescription(src.desc.format);
    const SWPFormatDescription* b = swPlugin->GetFormatDescription(dst.desc.format);
    // Blocks must agree in bits and in both dimensions. A 64-bit block of 4x4 texels and a 64-bit
    // block of one texel give None, because the same box would cover different amounts of data. A
    // format without a description gives None too.
    if (!a || !b || a->blockBits != b->blockBits || a->blockWidth != b->blockWidth ||
        a->blockHeight != b->blockHeight) {
        return CopyKind::None;
    }
    return swPlugin->FormatsCompatible(a, b, 0) ? CopyKind::Plain : CopyKind::Mapped;
}

// The corner of a copy within one mip level; z is a layer or a slice.
struct Place {
    SWPResource* resource;
    uint32_t level;
    int32_t x, y, z;
};
Place PlaceOf(const svga2_surface& surface, const MKSRenderImageId& image, uint32_t x, uint32_t y,
              uint32_t z) {
    // Faces, array layers and slices share the z axis of the rasterizer: face 3 with z 0 becomes z
    // 3, and slice 5 of a volume, whose face is 0, becomes z 5.
    return {surface.resource.get(), image.mipLevel, static_cast<int32_t>(x),
            static_cast<int32_t>(y), static_cast<int32_t>(image.face + z)};
}

// One size serves both sides, so nothing is scaled. The box is in the source's coordinates, and
// the destination is given by its corner alone.
void Copy(CopyKind kind, const Place& src, const Place& dst, const Svga3dExtent& size) {
    const SWPBox box = {src.x,
                        src.y,
                        src.z,
                        static_cast<int32_t>(size.width),
                        static_cast<int32_t>(size.height),
                        static_cast<int32_t>(size.depth)};
    (kind == CopyKind::Plain ? svga2->pipe->ops->copyRegion : swPlugin->CopyRegion)(
        svga2->pipe, dst.resource, dst.level, dst.x, dst.y, dst.z, src.resource, src.level, &box);
}

void LogIncompatible(const char* format, const svga2_surface& src, const svga2_surface& dst) {
    Log(format, st_format_name(src.resource->desc.format),
        st_format_name(dst.resource->desc.format));
}

// Asks the screen whether the formats could be sampled and rendered to at all. It doesn't tell
// whether these two resources were created for that, which is what AreBoundForBlit looks at; a
// blit needs both.
bool CanBlit(const SWPResource& src, const SWPResource& dst) {
    SWPScreen* const screen = svga2->screen;
    return screen->ops->isFormatSupported(screen, src.desc.format, src.desc.target,
                                          src.desc.samples, SWP_BIND_SAMPLER_VIEW) &&
           screen->ops->isFormatSupported(screen, dst.desc.format, dst.desc.target,
                                          dst.desc.samples, SWP_BIND_RENDER_TARGET);
}
bool AreBoundForBlit(const SWPResource& src, const SWPResource& dst) {
    return src.desc.bindings & SWP_BIND_SAMPLER_VIEW && dst.desc.bindings & SWP_BIND_RENDER_TARGET;
}

// Blits aren't subject to the guest's predicate, which the next operation sends again.
void BeginBlit() {
    swPlugin->SetRenderCondition(svga2->st->state, nullptr, false, 0);
    // The mark goes to the device, since the callers have no dirty set of a context at hand.
    svga2->pendingDirty |= SHIM3D_DIRTY_PREDICATION;
}

// Corners, not sizes, with the end exclusive: x 16 and width 32 give 16 and 48.
std::array<int32_t, 4> Rect(uint32_t x, uint32_t y, uint32_t width, uint32_t height) {
    return {static_cast<int32_t>(x), static_cast<int32_t>(y), static_cast<int32_t>(x + width),
            static_cast<int32_t>(y + height)};
}

// Converts on the CPU, for resources that can't be blitted. Each layer is mapped on its own, so
// only row pitches matter and no slice pitch is needed.
void ConvertLayers(const MKSRenderImageId& src, const MKSRenderImageId& dst,
                   const MKSRenderCopyBox& box, uint32_t srcFormat, uint32_t dstFormat) {
    for (uint32_t i = 0; i < box.depth; i++) {
        MKSRenderImageMap from, to;
        svga2_map(src, {box.srcX, box.srcY, box.srcZ + i, box.width, box.height, 1}, MKS_MAP_READ,
                  &from);
        svga2_map(dst, {box.x, box.y, box.z + i, box.width, box.height, 1}, MKS_MAP_WRITE, &to);
        // A layer is skipped if either side couldn't be mapped; both maps are still handed to
        // svga2_unmap, and the next layer is tried.
        if (from.data && to.data) {
            swPlugin->TranslateFormat(dstFormat, to.data, to.rowPitch, 0, 0, srcFormat, from.data,
                                      from.rowPitch, 0, 0, box.width, box.height);
        }
        svga2_unmap(&from);
        svga2_unmap(&to);
    }
}

// ---- Operations with a predicate ----

void PredCopyRegion(uint32_t cid, const Shim3DDrawState& state, Shim3DDirtySet* dirty,
                    const MKSRenderImageId& src, const MKSRenderImageId& dst,
                    const MKSRenderCopyBox& box) {
    const svga2_surface* from = svga2_lookup_subresource(src);
    const svga2_surface* to = svga2_lookup_subresource(dst);
    // The surfaces come first in this test, so a missing one leaves the dirty marks as they are.
    // After it both pointers can be used.
    if (!from || !to || !svga2_validate(cid, state, dirty, svga2_level::Copy)) {
        return;
    }
    const CopyKind kind = GetCopyKind(*from->resource.get(), *to->resource.get());
    if (kind == CopyKind::None) {
        LogIncompatible("MKS-SWP: incompatible formats for verbatim copy (%s -> %s)\n", *from, *to);
        return;
    }
    Copy(kind, PlaceOf(*from, src, box.srcX, box.srcY, box.srcZ),
         PlaceOf(*to, dst, box.x, box.y, box.z), {box.width, box.height, box.depth});
}

// Copies the levels that both resources have: with last levels 4 and 2, levels 0 to 2. The sizes
// are the source's, so the destination has to be at least as large.
void CopyAll(CopyKind kind, const svga2_surface& src, const svga2_surface& dst) {
    const SWPResourceDesc& desc = src.resource->desc;
    for (uint32_t level = 0; level <= std::min(desc.lastLevel, dst.resource->desc.lastLevel);
         level++) {
        Svga3dExtent size = SVGA3dExtent_MipLevel(src.extent, level);
        // Only a volume's depth shrinks with the level. Elsewhere the depth of the box counts
        // layers, the same number at each level: 6 layers into 4 copies 4.
        if (desc.target != SWP_TARGET_3D) {
            size.depth = std::min(desc.arraySize, dst.resource->desc.arraySize);
        }
        Copy(kind, {src.resource.get(), level, 0, 0, 0}, {dst.resource.get(), level, 0, 0, 0},
             size);
    }
}

void PredCopyAll(uint32_t cid, const Shim3DDrawState& state, Shim3DDirtySet* dirty, uint32_t src,
                 uint32_t dst, std::optional<CopyKind> fixedKind) {
    // Image 0 of face 0 stands for the whole surface here; CopyAll goes through the levels and
    // layers itself.
    const svga2_surface* from = svga2_lookup_subresource({src, 0, 0});
    const svga2_surface* to = svga2_lookup_subresource({dst, 0, 0});
    if (!from || !to || !svga2_validate(cid, state, dirty, svga2_level::Copy)) {
        return;
    }
    // PredConvert fixes the kind at Mapped, so the formats aren't compared for it and the message
    // below can't appear. PredCopy passes nothing and gets the kind from the formats.
    const CopyKind kind =
        fixedKind.value_or(GetCopyKind(*from->resource.get(), *to->resource.get()));
    if (kind == CopyKind::None) {
        LogIncompatible("MKS-SWP: incompatible formats for deep copy (%s -> %s)\n", *from, *to);
        return;
    }
    CopyAll(kind, *from, *to);
}

void PredConvertRegion(uint32_t cid, const Shim3DDrawState& state, Shim3DDirtySet* dirty,
                       const MKSRenderImageId& src, const MKSRenderImageId& dst,
                       const MKSRenderBox& srcBox, const MKSRenderBox& dstBox) {
    const svga2_surface* from = svga2_lookup_subresource(src);
    const svga2_surface* to = svga2_lookup_subresource(dst);
    if (from && to && svga2_validate(cid, state, dirty, svga2_level::Copy)) {
        // Size and depth come from srcBox; of dstBox just the corner is used, so this doesn't
        // stretch.
        Copy(CopyKind::Mapped, PlaceOf(*from, src, srcBox.x, srcBox.y, srcBox.z),
             PlaceOf(*to, dst, dstBox.x, dstBox.y, dstBox.z),
             {srcBox.width, srcBox.height, srcBox.depth});
    }
}

void GenerateMipmaps(Shim3DView* view, uint32_t filter) {
    // Without a view, or with one that has no sampler view, such as a target's, nothing is done.
    const SWPSamplerView* sampled =
        view ? static_cast<svga2_view*>(view)->samplerView.get() : nullptr;
    if (sampled) {
        st_generate_mipmap(svga2->st.get(), *sampled, filter);
    }
}

}  // namespace

// Tries the cheapest way first: a direct copy, then a blit for each layer, then ConvertLayers. No
// predicate applies to any of them.
void svga2_surface_copy(const MKSRenderImageId& src, const MKSRenderImageId& dst,
                        const MKSRenderCopyBox& box) {
    const svga2_surface* from = svga2_lookup_subresource(src);
    const svga2_surface* to = svga2_lookup_subresource(dst);
    if (!from || !to) {
        return;
    }
    SWPResource& source = *from->resource.get();
    SWPResource& target = *to->resource.get();
    const uint32_t srcFormat = source.desc.format, dstFormat = target.desc.format;
    const CopyKind kind = GetCopyKind(source, target);
    // These two formats both hold 16 bits per texel, so the bits are carried over unchanged in
    // either direction. Other pairs that are merely Mapped go on to the blit, which converts
    // values.
    const bool isLuminanceOfDepth = (srcFormat == SWP_FORMAT_L16 && dstFormat == SWP_FORMAT_Z16) ||
                                    (srcFormat == SWP_FORMAT_Z16 && dstFormat == SWP_FORMAT_L16);
    if (kind == CopyKind::Plain || (kind == CopyKind::Mapped && isLuminanceOfDepth)) {
        Copy(kind, PlaceOf(*from, src, box.srcX, box.srcY, box.srcZ),
             PlaceOf(*to, dst, box.x, box.y, box.z), {box.width, box.height, box.depth});
        return;
    }
    // This ends the conversion below as well: ConvertLayers is reached just for formats that could
    // be blitted, when the resources lack the bindings.
    if (!CanBlit(source, target)) {
        Log("MKS-SWP: unsupported surface copy.\n");
        return;
    }
    if (AreBoundForBlit(source, target)) {
        BeginBlit();
        // A blit takes one layer on each side, so source and destination layers advance together.
        // With srcZ 2, z 0, depth 3 and both faces 0, layers 2, 3 and 4 go to 0, 1 and 2.
        for (uint32_t i = 0; i < box.depth; i++) {
            st_blit(svga2->st.get(),
                    {&source, src.mipLevel, src.face + box.srcZ + i,
                     Rect(box.srcX, box.srcY, box.width, box.height)},
                    {&target, dst.mipLevel, dst.face + box.z + i,
                     Rect(box.x, box.y, box.width, box.height)},
                    0);
        }
        return;
    }
    const SWPFormatDescription* description = swPlugin->GetFormatDescription(dstFormat);
    // Only the destination matters here; a compressed source is still converted.
    if (description && description->isCompressed) {
        Log("MKS-SWP: Compressed texture packing is unsupported.\n");
        return;
    }
    ConvertLayers(src, dst, box, srcFormat, dstFormat);
}

// Surfaces have one sample, so there is nothing to average and a resolve is a copy of one whole
// image.
void svga2_resolve(const MKSRenderImageId& src, const MKSRenderImageId& dst) {
    const svga2_surface* from = svga2_lookup_subresource(src);
    const svga2_surface* to = svga2_lookup_subresource(dst);
    if (!from || !to) {
        return;
    }
    const CopyKind kind = GetCopyKind(*from->resource.get(), *to->resource.get());
    if (kind == CopyKind::None) {
        LogIncompatible("MKS-SWP: incompatible formats for resolve (%s -> %s)\n", *from, *to);
        return;
    }
    // The size is that of the source's level, and face and level are chosen separately for each
    // side.
    Copy(kind, PlaceOf(*from, src, 0, 0, 0), PlaceOf(*to, dst, 0, 0, 0),
         SVGA3dExtent_MipLevel(from->extent, src.mipLevel));
}

void svga2_stretch_blit(const MKSRenderImageId& src, const MKSRenderImageId& dst,
                        const MKSRenderBox& srcBox, const MKSRenderBox& dstBox, uint32_t mode) {
    const svga2_surface* from = svga2_lookup_subresource(src);
    const svga2_surface* to = svga2_lookup_subresource(dst);
    // Buffers have no rows to stretch and are passed over without a message.
    if (!from || !to || from->kind == MKS_USAGE_BUFFER || to->kind == MKS_USAGE_BUFFER) {
        return;
    }
    SWPResource& source = *from->resource.get();
    SWPResource& target = *to->resource.get();
    if (!CanBlit(source, target)) {
        Log("MKS-SWP: Unsupported surface copy.\n");
        return;
    }
    if (!AreBoundForBlit(source, target)) {
        Log("MKS-SWP: attempt to blit between unsupported resources\n");
        return;
    }
    BeginBlit();
    // Scaling happens within a layer, not across them: layers are paired one to one from each
    // box's z. srcBox therefore needs at least dstBox.depth layers.
    for (uint32_t i = 0; i < dstBox.depth; i++) {
        st_blit(svga2->st.get(),
                {&source, src.mipLevel, src.face + srcBox.z + i,
                 Rect(srcBox.x, srcBox.y, srcBox.width, srcBox.height)},
                {&target, dst.mipLevel, dst.face + dstBox.z + i,
                 Rect(dstBox.x, dstBox.y, dstBox.width, dstBox.height)},
                mode);
    }
}

void svga2_fill_copy_ops(Shim3DOps* ops) {
    ops->PredCopyRegion = PredCopyRegion;
    ops->PredCopy = [](uint32_t cid, const Shim3DDrawState& state, Shim3DDirtySet* dirty,
                       uint32_t src,
                       uint32_t dst) { PredCopyAll(cid, state, dirty, src, dst, std::nullopt); };
    ops->PredConvertRegion = PredConvertRegion;
    ops->PredConvert = [](uint32_t cid, const Shim3DDrawState& state, Shim3DDirtySet* dirty,
                          uint32_t src, uint32_t dst) {
        PredCopyAll(cid, state, dirty, src, dst, CopyKind::Mapped);
    };
    // The lookup is inside svga2_resolve, so here the state is sent before a missing surface is
    // noticed. The last argument isn't used.
    ops->PredResolveCopy = [](uint32_t cid, const Shim3DDrawState& state, Shim3DDirtySet* dirty,
                              const MKSRenderImageId& src, const MKSRenderImageId& dst, uint32_t) {
        if (svga2_validate(cid, state, dirty, svga2_level::Copy)) {
            svga2_resolve(src, dst);
        }
    };
    ops->StretchBlt = svga2_stretch_blit;
    ops->GenerateMipmaps = GenerateMipmaps;
    // The same work as GenerateMipmaps, but subject to the context's predicate.
    ops->GenMips = [](uint32_t cid, const Shim3DDrawState& state, Shim3DDirtySet* dirty,
                      Shim3DView* view, uint32_t filter) {
        if (svga2_validate(cid, state, dirty, svga2_level::Copy)) {
            GenerateMipmaps(view, filter);
        }
    };
    ops->TransferFromBuffer = svga2_transferFromBuffer;
    ops->PredTransferFromBuffer = [](uint32_t cid, const Shim3DDrawState& state,
                                     Shim3DDirtySet* dirty, uint32_t src, uint32_t offset,
                                     uint32_t pitch, uint32_t slicePitch,
                                     const MKSRenderImageId& dst, const MKSRenderBox& box) {
        if (svga2_validate(cid, state, dirty, svga2_level::Copy)) {
            svga2_transferFromBuffer(src, offset, pitch, slicePitch, dst, box);
        }
    };
}
