// Commands that move pixels between a surface and memory that isn't its own: guest memory regions,
// and buffers.
#include <algorithm>
#include <cstring>

#include "devices/svga/cmd/svgaCommand.h"
#include "devices/svga/cmd/svgaFence.h"
#include "devices/svga/cmd/svgaLongCommand.h"
#include "devices/svga/dx/svgaDXContext.h"
#include "devices/svga/memory/svgaGMR.h"
#include "devices/svga/memory/svgaMob.h"
#include "devices/svga/memory/svgaTransfer.h"
#include "devices/svga/objects/svga3d.h"
#include "devices/svga/objects/svgaHB.h"
#include "lib/svga/svga3dCaps.h"
#include "lib/svga/svga3dSize.h"
#include "mks/main/mksLocks.h"
#include "mks/renderers/mksRenderOps.h"

namespace {

using Words = std::span<const uint32_t>;

constexpr uint32_t kMaxPitch = INT32_MAX - 1;

// ---- Guest memory regions ----------------------------------------------------------------------

enum Direction : uint32_t { TO_SURFACE = 1, FROM_SURFACE = 2 };

struct Dma {
    SVGAGuestPtr memory;
    uint32_t pitch;  // 0: the smallest
    Svga3dImageId image;
    uint32_t direction;
};

// Behind the boxes. Older drivers leave out its end, or all of it.
enum DmaFlags : uint32_t { DMA_DISCARD = 0x1, DMA_UNSYNCHRONIZED = 0x2 };
uint32_t GetDmaFlags(Words suffix) {
    constexpr size_t kFlags = 2;  // behind the suffix's size and the largest offset
    return !suffix.empty() && suffix[0] >= (kFlags + 1) * sizeof(uint32_t) && suffix.size() > kFlags
               ? suffix[kFlags]
               : 0;
}
uint32_t ToMapMode(uint32_t dmaFlags) {
    return ((dmaFlags & DMA_DISCARD) != 0 ? uint32_t{MKS_MAP_DISCARD} : 0) |
           ((dmaFlags & DMA_UNSYNCHRONIZED) != 0 ? uint32_t{MKS_MAP_NO_WAIT} : 0);
}

// Whether a surface's format can have an image of that size in guest memory.
bool CheckGuestExtent(const SVGASurface& surface, const Svga3dExtent& extent) {
    constexpr uint32_t kMaxBufferBytes = 128u << 20;
    if ((SVGA3dFormat_GetInfo(surface.format).flags & SVGA3D_FMT_PLANAR) != 0) {
        return extent.width % 2 == 0 && extent.height % 2 == 0 && extent.depth == 1;
    }
    if (surface.format == SVGA3D_BUFFER) {
        return extent.width <= kMaxBufferBytes && extent.height <= 1 && extent.depth <= 1;
    }
    const uint32_t limit = std::min(SVGA3d_GetDevCap(SVGA3D_CAP_MAX_TEXTURE_WIDTH),
                                    SVGA3d_GetDevCap(SVGA3D_CAP_MAX_TEXTURE_HEIGHT));
    const uint32_t depthLimit =
        extent.depth > 1 ? std::min(limit, SVGA3d_GetDevCap(SVGA3D_CAP_MAX_VOLUME_EXTENT)) : 1;
    return extent.width <= limit && extent.height <= limit && extent.depth <= depthLimit &&
           (extent.depth == 1 ||
            (surface.Has(SVGA3D_SURFACE_VOLUME) && extent.depth <= surface.extent.depth));
}

// The guest's image, without its memory: what the boxes cover of it. `bytes` is its size.
bool LayOutGuestImage(const SVGAImage& image, const Svga3dExtent& covered, uint32_t pitch,
                      MKSRenderImageMap* map, uint32_t* bytes) {
    const Svga3dFormatInfo& info = SVGA3dFormat_GetInfo(image.surface->format);
    const Svga3dExtent mip = image.Extent();
    map->format = image.surface->format;
    map->extent = covered;
    if ((info.flags & SVGA3D_FMT_PLANAR) != 0) {
        map->extent = mip;
    } else if (covered.depth > info.block.depth) {
        map->extent.height = mip.height;  // so far apart are the slices
    }
    if (covered.width > map->extent.width || covered.height > map->extent.height ||
        covered.depth > map->extent.depth) {
        return false;
    }
    const uint32_t smallest = SVGA3dFormat_GetRowPitch(info, map->extent);
    const bool isOneRow =
        map->extent.height <= info.block.height && map->extent.depth <= info.block.depth;
    map->rowPitch = isOneRow ? smallest : pitch != 0 ? pitch : SVGA3dFormat_GetRowPitch(info, mip);
    if (map->rowPitch > kMaxPitch || map->rowPitch < smallest) {
        return false;
    }
    map->slicePitch = SVGA3dFormat_GetSlicePitch(info, map->extent, map->rowPitch);
    *bytes = SVGA3dFormat_GetImageSize(info, map->extent, map->rowPitch);
    return *bytes != UINT32_MAX;
}

Svga3dCopyRegion Reverse(const Svga3dCopyRegion& box) {
    return {box.srcX, box.srcY, box.srcZ, box.width, box.height, box.depth, box.x, box.y, box.z};
}

SVGACmdStatus CopyWithMemory(const Dma& c, Words more) {
    constexpr size_t kBoxWords = sizeof(Svga3dCopyRegion) / sizeof(uint32_t);
    const std::optional image = SVGASurface_FindImage(c.image);
    if ((c.direction != TO_SURFACE && c.direction != FROM_SURFACE) || !image ||
        image->surface->Has(SVGA3D_SURFACE_MULTISAMPLE)) {
        return SVGACmdStatus::Refused;
    }
    // A box's destination is in the surface, whichever way the pixels go.
    const Svga3dExtent extent = image->Extent();
    std::vector<Svga3dCopyRegion> boxes;
    for (; more.size() >= kBoxWords; more = more.subspan(kBoxWords)) {
        Svga3dCopyRegion box;
        memcpy(&box, more.data(), sizeof box);
        if (SVGA3dCopyRegion_Clip(nullptr, &extent, box, &box)) {
            boxes.push_back(
                SVGASurface_ToWholeBlocks(image->surface->format, nullptr, extent, box));
        }
    }
    if (boxes.empty()) {
        return SVGACmdStatus::Done;
    }
    Svga3dExtent covered;
    SVGA3dCopyRegion_Bounds(boxes, &covered, nullptr);
    MKSRenderImageMap memory;
    uint32_t bytes;
    if (!CheckGuestExtent(*image->surface, covered) ||
        !LayOutGuestImage(*image, covered, c.pitch, &memory, &bytes) ||
        !SVGAGMR_InBounds(c.memory, bytes)) {
        return SVGACmdStatus::Refused;
    }

    SVGALongList list(boxes.size());
    // Once the first boxes are there, nothing is discarded.
    const uint32_t flags = list.IsBegun() ? 0 : GetDmaFlags(more);
    const bool isUpload = c.direction == TO_SURFACE;
    if (isUpload && (flags & DMA_DISCARD) != 0) {
        if (!svgaUser.gbObjects && image->surface->format == SVGA3D_BUFFER) {
            // The renderer may still read the old contents. It doesn't matter if it has to wait.
            (void)SVGAHB_RenameSurfaceMob(image->surface);
        }
        SVGASurface_DiscardImage(*image);
    }
    if (!SVGASurface_MakeReady(image->surface)) {
        return SVGACmdStatus::Retry;
    }
    memory.data = SVGAGMR_Map(c.memory, bytes, isUpload ? SVGA_GMR_READ : SVGA_GMR_WRITE);
    if (memory.data == nullptr) {
        return SVGACmdStatus::Refused;
    }
    {
        const MKSLockScope lock;
        uint32_t mode = ToMapMode(flags);
        while (list.Next()) {
            const Svga3dCopyRegion& box = boxes[list.Index()];
            if (isUpload) {
                mksRenderOps.active.WriteSurfaceBox(memory, image->HostId(), mode, box);
                mode &= ~uint32_t{MKS_MAP_DISCARD};  // of the boxes before
            } else {
                mksRenderOps.active.ReadSurfaceBox(image->HostId(), memory, Reverse(box));
            }
        }
    }
    SVGAGMR_Unmap();
    if (isUpload) {
        SVGASurface_HostWrites(*image);
    }
    return list.End();
}

// ---- Buffers -----------------------------------------------------------------------------------

// An image's box in a buffer.
struct Place {
    uint32_t buffer;
    uint32_t offset;
    uint32_t rowPitch;
    uint32_t slicePitch;
};

// The bytes from the offset on; nothing when the box can't be there.
std::optional<uint32_t> FindBytes(const Place& place, const SVGASurface& buffer,
                                  const SVGAImage& image, const Svga3dRegion& box) {
    constexpr uint32_t kAlignment = 16;
    const Svga3dFormatInfo& info = SVGA3dFormat_GetInfo(image.surface->format);
    if ((info.flags & (SVGA3D_FMT_PLANAR | SVGA3D_FMT_BUFFER)) != 0 ||
        image.surface->NumSamples() > 1 || !SVGA3dRegion_IsInside(box, image.Extent()) ||
        box.width == 0 || box.height == 0 || box.depth == 0) {
        return {};
    }
    const Svga3dExtent extent = {box.width, box.height, 1};
    const uint32_t row = SVGA3dFormat_GetRowPitch(info, extent);
    const uint32_t slice = SVGA3dFormat_GetSlicePitch(info, extent, place.rowPitch);
    const bool mustBeExact = !(info.block == Svga3dExtent{1, 1, 1});
    const auto fits = [=](uint32_t pitch, uint32_t smallest) {
        return pitch <= kMaxPitch && (mustBeExact ? pitch == smallest : pitch >= smallest);
    };
    if (!fits(place.rowPitch, row) || place.rowPitch % info.bytesPerBlock != 0 ||
        !fits(place.slicePitch, slice) || place.slicePitch % place.rowPitch != 0 ||
        box.x % info.block.width != 0 || box.y % info.block.height != 0 ||
        box.z % info.block.depth != 0 || place.offset % kAlignment != 0) {
        return {};
    }
    const uint64_t bytes = uint64_t{place.slicePitch} * box.depth;
    return place.offset + bytes <= buffer.extent.width ? std::optional(static_cast<uint32_t>(bytes))
                                                       : std::nullopt;
}

MKSRenderImageMap MapPlace(const Place& place, const SVGAImage& image, const Svga3dRegion& box,
                           const SVGAMobMapping& memory) {
    MKSRenderImageMap map;
    map.format = image.surface->format;
    map.extent = {box.width, box.height, box.depth};
    map.rowPitch = place.rowPitch;
    map.slicePitch = place.slicePitch;
    map.data = memory.Data();
    return map;
}

struct FromBuffer {
    Place place;
    uint32_t surface;
    uint32_t subresource;
    Svga3dRegion box;
};

struct Transfer {
    SVGASurface* buffer;
    SVGAImage image;
    uint32_t bytes;
};
std::optional<Transfer> CheckFromBuffer(const FromBuffer& c) {
    SVGASurface* const buffer = SVGASurface_Get(c.place.buffer);
    const std::optional image = SVGASurface_FindSubresource(c.surface, c.subresource);
    if (buffer == nullptr || !buffer->Has(SVGA3D_SURFACE_TRANSFER_FROM_BUFFER) || !image) {
        return {};
    }
    const std::optional bytes = FindBytes(c.place, *buffer, *image, c.box);
    return bytes ? std::optional(Transfer{buffer, *image, *bytes}) : std::nullopt;
}

SVGACmdStatus CopyFromBuffer(const FromBuffer& c) {
    const std::optional transfer = CheckFromBuffer(c);
    if (!transfer || !SVGASurface_Realize(transfer->image.surface)) {
        return SVGACmdStatus::Refused;
    }
    const SVGAImage& image = transfer->image;
    bool canRendererCopy;
    {
        const MKSLockScope lock;
        canRendererCopy = mksRenderOps.active.QueryFeature(MKS_FEATURE_TRANSFER_BUFFERS);
    }
    if (canRendererCopy) {
        if (!SVGASurface_Realize(transfer->buffer)) {
            return SVGACmdStatus::Refused;
        }
        const MKSLockScope lock;
        mksRenderOps.active.DXTransferFromBuffer(transfer->buffer->hostSid, c.place.offset,
                                                 c.place.rowPitch, c.place.slicePitch,
                                                 image.HostId(), c.box);
    } else {
        const SVGAMobMapping memory =
            SVGASurface_ReadbackAll(transfer->buffer)
                ? SVGAMob_MapRange(transfer->buffer->backingMob, SVGA_MOB_READ, c.place.offset,
                                   transfer->bytes)
                : SVGAMobMapping();
        if (!memory) {
            return SVGACmdStatus::Refused;
        }
        const Svga3dRegion& b = c.box;
        const MKSLockScope lock;
        mksRenderOps.active.WriteSurfaceBox(MapPlace(c.place, image, b, memory), image.HostId(),
                                            b == image.Whole() ? uint32_t{MKS_MAP_DISCARD} : 0,
                                            {b.x, b.y, b.z, b.width, b.height, b.depth, 0, 0, 0});
    }
    SVGASurface_HostWrites(image);
    return SVGACmdStatus::Done;
}

SVGACmdStatus PredicatedCopyFromBuffer(const FromBuffer& c) {
    const std::optional transfer = CheckFromBuffer(c);
    if (!transfer || !SVGASurface_Realize(transfer->image.surface) ||
        !SVGASurface_Realize(transfer->buffer)) {
        return SVGACmdStatus::Refused;
    }
    SVGADXContext* const context = SVGADX_GetCurrentContext();
    if (context == nullptr || !SVGADXContext_Prepare(context, SVGADX_PREPARE_COPY)) {
        return SVGACmdStatus::Refused;
    }
    {
        const MKSLockScope lock;
        mksRenderOps.active.DXPredTransferFromBuffer(
            context->hostCid, context->state, context->dirty, transfer->buffer->hostSid,
            c.place.offset, c.place.rowPitch, c.place.slicePitch, transfer->image.HostId(), c.box);
    }
    SVGA3dState_ClearChanged(&context->dirty);
    SVGASurface_HostWrites(transfer->image);
    return SVGACmdStatus::Done;
}

struct ToBuffer {
    uint32_t surface;
    uint32_t subresource;
    Svga3dRegion box;
    Place place;
    uint32_t flags;
};
SVGACmdStatus CopyToBuffer(const ToBuffer& c) {
    const std::optional image = SVGASurface_FindSubresource(c.surface, c.subresource);
    SVGASurface* const buffer = SVGASurface_Get(c.place.buffer);
    if (!image || c.flags > 1 || buffer == nullptr || buffer->format != SVGA3D_BUFFER ||
        !buffer->Has(SVGA3D_SURFACE_TRANSFER_TO_BUFFER)) {
        return SVGACmdStatus::Refused;
    }
    const std::optional bytes = FindBytes(c.place, *buffer, *image, c.box);
    if (!bytes || !SVGASurface_Realize(image->surface)) {
        return SVGACmdStatus::Refused;
    }
    SVGASurface_ReleaseHost(buffer);  // the buffer's new contents are in guest memory
    const SVGAMobMapping memory =
        SVGAMob_MapRange(buffer->backingMob, SVGA_MOB_WRITE, c.place.offset, *bytes);
    if (!memory) {
        return SVGACmdStatus::Refused;
    }
    SVGASurface_GuestCopyWritten(buffer);
    const Svga3dRegion& b = c.box;
    const MKSLockScope lock;
    mksRenderOps.active.ReadSurfaceBox(image->HostId(), MapPlace(c.place, *image, b, memory),
                                       {0, 0, 0, b.width, b.height, b.depth, b.x, b.y, b.z});
    return SVGACmdStatus::Done;
}

using enum SVGACmdNeeds;
constexpr SVGACmdRow kRows[] = {
    SVGACmd_Row<CopyWithMemory>(SVGA_CMD_SURFACE_DMA, Capability3D),
    SVGACmd_ExactRow<CopyFromBuffer>(SVGA_CMD_DX_TRANSFER_FROM_BUFFER, DX3D),
    SVGACmd_ExactRow<PredicatedCopyFromBuffer>(SVGA_CMD_DX_PRED_TRANSFER_FROM_BUFFER, DXContext),
    SVGACmd_ExactRow<CopyToBuffer>(SVGA_CMD_DX_TRANSFER_TO_BUFFER, DX23D),
};
const SVGACmdRows rows(kRows);

}  // namespace
