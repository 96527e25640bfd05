/*
 * Keeps the guest's surfaces as resources of the rasterizer and moves data in and out of them.
 * svga2_define_surface turns a guest description into a resource and puts it into the table
 * svga2->surfaces under its id, where the other functions find it until svga2_destroy_surface
 * takes it out. Maps go through svga2_lookup_subresource, which checks the id, face and mipmap
 * first, and each successful svga2_map needs an svga2_unmap. A surface may be in the table without
 * a resource, when its format has no counterpart or the creation failed, so users have to test for
 * that. The byte count in svga2 is shared by all surfaces and only serves the log.
 */
#include <algorithm>
#include <cstring>

#include "lib/log/log.h"
#include "lib/svga/svga3dCompat.h"
#include "lib/svga/svga3dSurface.h"
#include "mks/renderers/software/plugin/swPluginLoader.h"
#include "mks/renderers/software/svga2/svga2.h"

namespace {

// Indexed by the guest's format number, so the rows have to stay in the order of those numbers.
// The assertion below catches a missing or surplus row but not two that are swapped.
constexpr svga2_format kFormats[] = {
#define SW_FORMAT(format, native, emulated, isLegacy) {native, emulated, isLegacy},
#include "mks/renderers/software/svga2/svga2Formats.inc"
#undef SW_FORMAT
};
static_assert(std::size(kFormats) == kSVGA3dFormats);

constexpr uint8_t kUsageDynamic = 2;

// One layer gives the plain target, two or more the array. The size of a cube counts faces, so 6
// is a single cube and 12 an array of two.
SWPTarget GetTarget(const MKSRenderSurface& surface) {
    const uint32_t size = surface.arraySize;
    switch (surface.usageKind) {
        case MKS_USAGE_1D:
            return size >= 2 ? SWP_TARGET_1D_ARRAY : SWP_TARGET_1D;
        case MKS_USAGE_2D:
            return size >= 2 ? SWP_TARGET_2D_ARRAY : SWP_TARGET_2D;
        case MKS_USAGE_3D:
            return SWP_TARGET_3D;
        case MKS_USAGE_CUBE:
            return size >= 7 ? SWP_TARGET_CUBE_ARRAY : SWP_TARGET_CUBE;
        default:
            return SWP_TARGET_BUFFER;
    }
}

// Flags without a row here have no effect on the bindings.
uint32_t GetBindings(uint16_t flags) {
    static constexpr std::pair<MKSSurfaceFlags, SWPBinding> kBindings[] = {
        {MKS_SURFACE_VERTEX_BUFFER, SWP_BIND_VERTEX_BUFFER},
        {MKS_SURFACE_INDEX_BUFFER, SWP_BIND_INDEX_BUFFER},
        {MKS_SURFACE_CONSTANT_BUFFER, SWP_BIND_CONSTANT_BUFFER},
        {MKS_SURFACE_STREAM_OUTPUT, SWP_BIND_STREAM_OUTPUT},
        {MKS_SURFACE_SHADER_RESOURCE, SWP_BIND_SAMPLER_VIEW},
        {MKS_SURFACE_RENDER_TARGET, SWP_BIND_RENDER_TARGET},
        {MKS_SURFACE_DEPTH_STENCIL, SWP_BIND_DEPTH_STENCIL}};
    uint32_t bindings = 0;
    for (const auto& [flag, binding] : kBindings) {
        bindings |= flags & flag ? uint32_t{binding} : 0;
    }
    return bindings;
}

// Surfaces are blitted to and from whatever the guest wants to bind them as.
void AddBindings(SWPResourceDesc* desc) {
    SWPScreen* const screen = svga2->screen;
    const auto add = [&](SWPBinding binding) {
        // The screen is asked about each binding by itself, and one it refuses is left out without
        // an error.
        if (screen->ops->isFormatSupported(screen, desc->format, desc->target, desc->samples,
                                           binding)) {
            desc->bindings |= binding;
        }
    };
    if (!(desc->bindings & SWP_BIND_SAMPLER_VIEW)) {
        add(SWP_BIND_SAMPLER_VIEW);
    }
    // A surface has use for only one of the two, so if the guest asked for either nothing is
    // added.
    if (!(desc->bindings & (SWP_BIND_RENDER_TARGET | SWP_BIND_DEPTH_STENCIL))) {
        const SWPFormatDescription* format = swPlugin->GetFormatDescription(desc->format);
        // Either of the first two channels is enough, so formats with only depth or only stencil
        // count as well. A format without a description is treated as a colour format.
        const bool isDepth =
            format && format->colorSpace == SWP_SPACE_DEPTH &&
            (format->swizzle[0] != SWP_SWIZZLE_NONE || format->swizzle[1] != SWP_SWIZZLE_NONE);
        add(isDepth ? SWP_BIND_DEPTH_STENCIL : SWP_BIND_RENDER_TARGET);
    }
}

// Going over the limit is only logged; no surface is refused here. A limit of 0 turns the report
// off.
void CountMemory(uint32_t size) {
    svga2->surfaceBytes += size;
    if (svga2->surfaceBytes >= svga2->reportAt && svga2->surfaceLimit) {
        Log("MKS-SWP: surfaces %u (new %u) bytes, limit %u at %5.2f percent\n",
            static_cast<uint32_t>(svga2->surfaceBytes), size,
            static_cast<uint32_t>(svga2->surfaceLimit),
            static_cast<float>(svga2->surfaceBytes) * 100 /
                static_cast<float>(svga2->surfaceLimit));
        // Moves the threshold half of the way to the limit, so that reports get closer together
        // but don't come with each surface. With a limit of 1000 and a threshold of 600 the next
        // ones are 800 and 900.
        svga2->reportAt = (svga2->surfaceLimit + svga2->reportAt) / 2;
    }
}

// Translates bit by bit, and bits without a row are dropped.
uint32_t GetTransferUsage(uint32_t mode) {
    static constexpr std::pair<MKSRenderMapMode, uint32_t> kUsages[] = {
        {MKS_MAP_READ, SWP_TRANSFER_READ},
        {MKS_MAP_WRITE, SWP_TRANSFER_WRITE},
        {MKS_MAP_DISCARD, SWP_TRANSFER_DISCARD_ALL},
        {MKS_MAP_NO_WAIT, SWP_TRANSFER_UNSYNCHRONIZED},
        {MKS_MAP_BOX_WRITE, SWP_TRANSFER_DISCARD_RANGE}};
    uint32_t usage = 0;
    for (const auto& [bit, value] : kUsages) {
        usage |= mode & bit ? value : 0;
    }
    return usage;
}

// The format of what is stored where another layout stands in.
uint32_t StoredFormat(const svga2_surface& surface) {
    // Surfaces with a native format skip the cases, because what they store is the guest's own
    // layout.
    switch (surface.isEmulated ? surface.resource->desc.format : uint16_t{SWP_FORMAT_NONE}) {
        case SWP_FORMAT_YUYV:
            return SVGA3D_YUY2;
        case SWP_FORMAT_Z32:
            return SVGA3D_Z_D32;
        case SWP_FORMAT_Z24S8:
            return SVGA3D_Z_D24S8;
        default:
            return surface.format;
    }
}

}  // namespace

// A number beyond the table gives an empty entry, whose native and emulated formats are both 0, so
// that no resource is made for it.
svga2_format svga2_get_format(uint32_t svgaFormat) {
    return svgaFormat < std::size(kFormats) ? kFormats[svgaFormat] : svga2_format{};
}

void svga2_define_surface(uint32_t sid, const MKSRenderSurface& from, void*) {
    // Shared by all surfaces, so the message appears once per process. The sample count isn't
    // passed on: desc.samples stays 0.
    static bool hasLoggedSamples = false;
    if (from.sampleCount > 1 && !std::exchange(hasLoggedSamples, true)) {
        Log("using fake msaa for multisampled surfaces\n");
    }
    auto surface = std::make_unique<svga2_surface>();
    // A typeless format has to be settled here, since the resource needs a definite one. The depth
    // flag decides between the depth and the colour reading.
    surface->format = SVGA3dFormat_TypelessToTyped(
        from.format, from.flags & MKS_SURFACE_DEPTH_STENCIL ? SVGA3dTypelessUse::Depth
                                                            : SVGA3dTypelessUse::Color);
    surface->kind = static_cast<MKSSurfaceUsageKind>(from.usageKind);
    surface->extent = from.extent;
    surface->byteSize = SVGA3dSurface_GetSerializedSize(from.format, from.extent, from.mipLevels,
                                                        from.arraySize, 1, 0);

    SWPResourceDesc desc = {};
    desc.width = from.extent.width;
    desc.height = from.extent.height;
    desc.depth = from.extent.depth;
    desc.arraySize = from.arraySize;
    desc.target = GetTarget(from);
    desc.usage = from.bindKind == MKS_BIND_DYNAMIC ? kUsageDynamic : 0;
    desc.bindings = GetBindings(from.flags);
    if (desc.target == SWP_TARGET_BUFFER) {
        // One byte per element, so that a buffer's width is its size in bytes.
        // svga2_transferFromBuffer relies on this.
        desc.format = SWP_FORMAT_R8;
    } else {
        const svga2_format format = svga2_get_format(surface->format);
        // Also true if there is no emulated format either; desc.format is 0 then and no resource
        // is created.
        surface->isEmulated = format.native == 0;
        desc.format = format.native ? format.native : format.emulated;
        // The last level is an index, so 5 levels give 4. A count of 0 is taken as 1, as the
        // subtraction would wrap.
        desc.lastLevel = std::max(from.mipLevels, 1u) - 1;
        if (desc.format) {
            AddBindings(&desc);
        }
    }
    if (desc.format) {
        SWPScreen* const screen = svga2->screen;
        surface->resource = SWPRef<SWPResource>(screen->ops->createResource(screen, &desc));
    }
    // Counted even without a resource, because svga2_destroy_surface subtracts byteSize from every
    // surface it finds.
    CountMemory(surface->byteSize);
    svga2->surfaces.Put(sid, std::move(surface));
}

void svga2_destroy_surface(uint32_t sid) {
    // Take hands over ownership, so the surface is deleted at the end of this block. An unknown id
    // does nothing.
    if (const std::unique_ptr<svga2_surface> surface = svga2->surfaces.Take(sid)) {
        svga2->surfaceBytes -= surface->byteSize;
    }
}

// Returns null for an unknown id, a surface without a resource, or a face or level outside of it.
// The surface still belongs to the table.
svga2_surface* svga2_lookup_subresource(const MKSRenderImageId& image) {
    svga2_surface* surface = svga2->surfaces.Get(image.surfaceId);
    if (!surface || !surface->resource) {
        return nullptr;
    }
    const SWPResourceDesc& desc = surface->resource->desc;
    // In a volume the face selects a slice, so the depth is the bound there; elsewhere it is the
    // number of layers.
    if (image.face >= (desc.target == SWP_TARGET_3D ? desc.depth : desc.arraySize)) {
        Log("MKS-SWP: invalid face %u\n", image.face);
        return nullptr;
    }
    if (image.mipLevel > desc.lastLevel) {
        Log("MKS-SWP: invalid mipmap %u\n", image.mipLevel);
        return nullptr;
    }
    return surface;
}

// ---- Maps -------------------------------------------------------------------------------------

void svga2_map(const MKSRenderImageId& image, const MKSRenderBox& box, uint32_t mode,
               MKSRenderImageMap* map) {
    *map = {};
    const svga2_surface* surface = svga2_lookup_subresource(image);
    if (!surface) {
        return;
    }
    // Layers and slices share the z axis of the rasterizer's box, so face 3 with a box at z = 0
    // starts at 3.
    const SWPBox area = {static_cast<int32_t>(box.x),
                         static_cast<int32_t>(box.y),
                         static_cast<int32_t>(box.z + image.face),
                         static_cast<int32_t>(box.width),
                         static_cast<int32_t>(box.height),
                         static_cast<int32_t>(box.depth)};
    SWPTransfer* transfer = nullptr;
    void* const data = svga2->pipe->ops->map(svga2->pipe, surface->resource.get(), image.mipLevel,
                                             GetTransferUsage(mode), &area, &transfer);
    // The map was cleared at the start, so on failure data and inner are null. Callers test data.
    if (!data) {
        return;
    }
    // Tells the caller the layout the bytes really have, which for an emulated surface may differ
    // from the format the guest gave.
    map->format = StoredFormat(*surface);
    map->extent = {box.width, box.height, box.depth};
    map->rowPitch = transfer->stride;
    map->slicePitch = transfer->layerStride;
    map->data = static_cast<uint8_t*>(data);
    map->image = image;
    map->box = box;
    map->mode = mode;
    map->inner = transfer;
    // With a single row the rasterizer may give no pitch. It is then worked out from the format
    // and the width of the box.
    if (map->rowPitch == 0 && box.height <= 1 && box.depth <= 1) {
        map->rowPitch = SVGA3dFormat_GetRowPitch(SVGA3dFormat_GetInfo(map->format), map->extent);
    }
}

// Clearing inner makes a second call harmless, and a map that failed can be passed too.
void svga2_unmap(MKSRenderImageMap* map) {
    if (map->inner) {
        svga2->pipe->ops->unmap(svga2->pipe, static_cast<SWPTransfer*>(map->inner));
        map->inner = nullptr;
    }
}

void svga2_transferFromBuffer(uint32_t src, uint32_t srcOffset, uint32_t srcPitch,
                              uint32_t srcSlicePitch, const MKSRenderImageId& dst,
                              const MKSRenderBox& dstBox) {
    const svga2_surface* const source = svga2->surfaces.Get(src);
    const svga2_surface* const target = svga2_lookup_subresource(dst);
    if (!source || !source->resource || !target) {
        return;
    }
    // The guest's bytes are copied as they are, which only works if the resource stores the
    // guest's own layout.
    if (target->isEmulated) {
        Log_Level(LOG_LEVEL_WARNING,
                  "%s: can't transfer from buffer into emulated texture format\n", __func__);
        return;
    }
    MKSRenderImageMap from, to;
    // Maps the whole buffer, since the offset is added to the pointer only at the copy.
    svga2_map({src, 0, 0}, {0, 0, 0, source->resource->desc.width, 1, 1}, MKS_MAP_READ, &from);
    if (!from.data) {
        return;
    }
    // The whole box is about to be overwritten, so its old contents may be discarded.
    svga2_map(dst, dstBox, MKS_MAP_WRITE | MKS_MAP_BOX_WRITE, &to);
    if (to.data) {
        swPlugin->CopyBox(to.data, target->resource->desc.format, to.rowPitch, to.slicePitch, 0, 0,
                          0, dstBox.width, dstBox.height, dstBox.depth, from.data + srcOffset,
                          srcPitch, srcSlicePitch, 0, 0, 0);
        svga2_unmap(&to);
    }
    svga2_unmap(&from);
}
