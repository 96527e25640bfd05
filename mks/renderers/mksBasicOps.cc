// The renderer that needs nothing but memory: every machine can run it, and has it until the guest
// wants more. 2D only.
//
// A surface is a block of memory with one image in it. Mapping one copies nothing.
#include <array>
#include <vector>

#include "lib/misc/pageIn.h"
#include "lib/panic/panic.h"
#include "lib/raster/rasterCursor.h"
#include "lib/raster/rasterScale.h"
#include "lib/raster/rasterops.h"
#include "lib/svga/svga3dBlt.h"
#include "lib/svga/svga3dLimits.h"
#include "mks/main/mksMemMgr.h"
#include "mks/renderers/mksRenderGeneric.h"
#include "mks/renderers/mksRenderOps.h"

namespace {

constexpr uint32_t kMaxTextureSize = 32768;
constexpr uint32_t kBytesPerPixel = 4;  // of all that is scaled and blended

// The block behind one surface. Its data is null for an id that was never defined or has been
// destroyed.
struct Memory {
    uint8_t* data = nullptr;
    // Such memory is never freed here.
    bool isExternal = false;  // the caller's own
};
// Only DefineSurface makes it grow. The other operations index it unchecked, so an id must be
// defined before they use it.
std::vector<Memory> memories;  // by surface id

// By MKSSurfaceClass.
constexpr std::array<MKSMemTag, MKS_NUM_SURFACE_CLASSES> kMemTags = {
    MKSMemTag::HostedSurface, MKSMemTag::MKSBasicOps,   MKSMemTag::MKSBasicOps,
    MKSMemTag::MKSBasicOps,   MKSMemTag::SVGAVO,        MKSMemTag::SVGAScreen,
    MKSMemTag::MKSBasicOps,   MKSMemTag::VGAScreen,     MKSMemTag::SWBScreenComp,
    MKSMemTag::SWBWinComp,    MKSMemTag::SWBScreenTemp, MKSMemTag::MKSBasicOps,
    MKSMemTag::MKSBasicOps,
};

// Describes an image where it lies. The pointer is the start of the block whatever face or mip
// level is asked for, which relies on a surface having a single image.
Svga3dImageView ViewOf(const MKSRenderImageId& image) {
    const MKSRenderSurface& surface = mksRenderOps.surfaces[image.surfaceId];
    Svga3dImageView view = {.format = surface.format,
                            .extent = SVGA3dExtent_MipLevel(surface.extent, image.mipLevel),
                            .rowPitch = 0,
                            .slicePitch = 0,
                            .data = memories[image.surfaceId].data};
    // The pitch is computed from the format and the width each time and stored nowhere.
    view.rowPitch = SVGA3dFormat_GetRowPitch(SVGA3dFormat_GetInfo(view.format), view.extent);
    SVGA3dSurface_ComputeSlicePitch(&view);
    return view;
}

// ---- Start and end ----------------------------------------------------------------------------

bool Start(SVGA3dRendererLimits* limits) {
    memories.clear();
    *limits = {.maxTextureSize = kMaxTextureSize};
    return true;
}

void Stop() {
    // The owners of surfaces destroy them before a renderer stops; whatever they left goes with it.
    for (uint32_t sid = 0; sid < memories.size(); sid++) {
        // Ids without a surface are gaps or already destroyed, and external memory stays with its
        // owner.
        if (const MKSRenderSurface* surface = MKSRenderOps_GetSurface(sid);
            surface && !memories[sid].isExternal) {
            MKSMemMgrFree(kMemTags[surface->usageClass], memories[sid].data);
        }
    }
    memories.clear();
}

bool QueryFeature(uint32_t feature) {
    VERIFY(feature < MKS_NUM_FEATURES);
    // Several maps at once are no problem, since a map is just a pointer into the block. The
    // generic blits ask for this and then work directly from image to image.
    return feature == MKS_FEATURE_MULTIPLE_MAPS || feature == MKS_FEATURE_SCALED_REGIONS;
}

// ---- Surfaces ---------------------------------------------------------------------------------

void DefineSurface(uint32_t sid, const MKSRenderSurface& surface, void* memory) {
    // Ids may come in any order. If 5 is defined while there are two entries, the vector grows to
    // six, and 2 to 4 stay null.
    if (sid >= memories.size()) {
        memories.resize(sid + 1);
    }
    if (memory) {
        // The caller's memory must have the row pitch that ViewOf computes, as there is no way to
        // pass another one.
        memories[sid] = {.data = static_cast<uint8_t*>(memory), .isExternal = true};
        return;
    }
    const uint32_t size =
        SVGA3dSurface_GetSerializedSize(surface.format, surface.extent, surface.mipLevels,
                                        surface.arraySize, surface.sampleCount, 0);
    memories[sid] = {
        .data = static_cast<uint8_t*>(MKSMemMgrSafeMalloc(kMemTags[surface.usageClass], size)),
        .isExternal = false};
    if (surface.usageClass == MKS_SURFACE_VGA_SCREEN ||
        surface.usageClass == MKS_SURFACE_SCREEN_COMP) {
        PageIn_ForWriting(memories[sid].data, size);  // the next frame draws all of it
    }
}

// The surface must still be in the renderer's table at this point, because its class gives the tag
// that the block was allocated with.
void DestroySurface(uint32_t sid) {
    if (!memories[sid].isExternal) {
        MKSMemMgrFree(kMemTags[mksRenderOps.surfaces[sid].usageClass], memories[sid].data);
    }
    // Leaves no dangling pointer behind, and no external flag for the next surface with this id.
    memories[sid] = {};
}

void MapImage(const MKSRenderImageId& image, uint32_t mode, MKSRenderImageMap* map) {
    *map = {ViewOf(image), image, {}, mode, nullptr};
}

void MapImageBox(const MKSRenderImageId& image, const MKSRenderBox& box, uint32_t mode,
                 MKSRenderImageMap* map) {
    // The whole image is mapped first, and then the pointer moves to the box. The pitches remain
    // those of the image.
    MapImage(image, mode, map);
    MKSRenderOps_SetBox(map, box);
}

// There is nothing to write back, as writes went straight into the surface. Boxes are unmapped by
// this too.
void UnmapImage(MKSRenderImageMap* map) { map->data = nullptr; }

// ---- Drawing ----------------------------------------------------------------------------------

void SurfaceCopy(const MKSRenderImageId& src, const MKSRenderImageId& dst,
                 const MKSRenderCopyBox& box) {
    SVGA3dBlt_ConvertImage(ViewOf(src), ViewOf(dst), box);
}

// Turns origin and size into corners, where the second corner is just outside: x 8 with width 20
// becomes 8 to 28. Depth is dropped, as scaling is 2D.
miBox ToRect(const MKSRenderBox& box) {
    return {static_cast<int32_t>(box.x), static_cast<int32_t>(box.y),
            static_cast<int32_t>(box.x + box.width), static_cast<int32_t>(box.y + box.height)};
}

// Scales srcRect to dstRect but writes only what lies inside the clip. The scaler gets the full
// target as well as the visible part, so clipping doesn't change the scale: 64 columns drawn to 3
// to 19 with a clip from 4 still shrink by four.
void Scale(const MKSRenderImageId& src, const MKSRenderImageId& dst, const miBox& srcRect,
           const miBox& dstRect, const miBox& clip, RasterFilter filter) {
    const Svga3dImageView from = ViewOf(src);
    const Svga3dImageView to = ViewOf(dst);
    miBox visible;
    // Without an overlap nothing is drawn, and the alpha step below never sees an empty rectangle.
    if (!Rect_Intersect(&visible, dstRect, clip)) {
        return;
    }
    Raster_ScaleImage(to.data, to.rowPitch, dstRect, visible, from.data, from.rowPitch, srcRect,
                      filter);
    const auto hasAlpha = [](const Svga3dImageView& image) {
        return (SVGA3dFormat_GetInfo(image.format).flags & SVGA3D_FMT_ALPHA) != 0;
    };
    // The scaler isn't told the formats, so the unused byte of a source without alpha could end up
    // as the target's alpha. It is made opaque, and only in the visible part, so that pixels
    // outside the clip keep theirs.
    if (!hasAlpha(from) && hasAlpha(to)) {
        Raster_SetAlpha(to.data, to.rowPitch, 0xFF, static_cast<uint32_t>(visible.x1),
                        static_cast<uint32_t>(visible.y1),
                        static_cast<uint32_t>(Rect_Width(visible)),
                        static_cast<uint32_t>(Rect_Height(visible)));
    }
}

void SurfaceStretchBlt(const MKSRenderImageId& src, const MKSRenderImageId& dst,
                       const MKSRenderBox& srcBox, const MKSRenderBox& dstBox, uint32_t filter) {
    const miBox dstRect = ToRect(dstBox);
    // The target is its own clip, so nothing is cut off. Any filter but 0 means smooth.
    Scale(src, dst, ToRect(srcBox), dstRect, dstRect,
          filter ? RasterFilter::Smooth : RasterFilter::Nearest);
}

void ScaledBlit(const MKSRenderImageId& src, const MKSRenderImageId& dst,
                const MKSRenderBox& srcBox, const MKSRenderBox& dstBox, const miBox& clip) {
    // There is no choice of filter here: clipped blits are always smooth.
    Scale(src, dst, ToRect(srcBox), ToRect(dstBox), clip, RasterFilter::Smooth);
}

void BasicBitBlt(const MKSRenderImageId& src, const MKSRenderImageId& dst, uint16_t op,
                 const MKSRenderCopyBox& box) {
    // The choice below takes whatever isn't AND for XOR, so other operations must be stopped here.
    VERIFY(op == MKS_BITBLT_AND || op == MKS_BITBLT_XOR);
    const Svga3dImageView from = ViewOf(src);
    const Svga3dImageView to = ViewOf(dst);
    // Works on raw pixels without converting, so both images must have four bytes a pixel.
    Raster_RopCopy(to.data, to.rowPitch, from.data, from.rowPitch, kBytesPerPixel, box.srcX,
                   box.srcY, op == MKS_BITBLT_AND ? RASTER_OP_AND : RASTER_OP_XOR, box.x, box.y,
                   box.width, box.height);
}

void BasicAlphaBlend(const MKSRenderImageId& src, const MKSRenderImageId& dst, uint32_t /*alpha*/,
                     const MKSRenderBox& srcBox, const MKSRenderBox& dstBox) {
    const Svga3dImageView from = ViewOf(src);
    const Svga3dImageView to = ViewOf(dst);
    // Blends one to one: the size is that of the target box, and the source box gives only its
    // origin.
    Raster_AlphaBlend(to.data, dstBox.x, dstBox.y, to.rowPitch, from.data, srcBox.x, srcBox.y,
                      from.rowPitch, dstBox.width, dstBox.height);
}

using Generic = MKSRenderGeneric<MKSRenderOpsBasic>;

}  // namespace

// Operations are finished when they return, so every fence is passed.
const MKSRenderOpsTable MKSRenderOpsBasic = {
    .Start = Start,
    .Stop = Stop,
    .DefineSurface = DefineSurface,
    .DestroySurface = DestroySurface,
    .ClearSurface = Generic::ClearSurface,
    .SurfaceCopy = SurfaceCopy,
    .CopyWithinSurface = Generic::CopyWithinSurface,
    .PaletteBlit = Generic::PaletteBlit,
    .ZeroSurface = Generic::ZeroSurface,
    .SurfaceStretchBlt = SurfaceStretchBlt,
    .ScaledBlit = ScaledBlit,
    .ColorKeyBlit = Generic::ColorKeyBlit,
    .ScreenRegionRead = Generic::ScreenRegionRead,
    .WriteSurfaceBox = Generic::WriteSurfaceBox,
    .ReadSurfaceBox = Generic::ReadSurfaceBox,
    .MapImage = MapImage,
    .UnmapImage = UnmapImage,
    .MapImageBox = MapImageBox,
    .UnmapImageBox = UnmapImage,
    .QueryFeature = QueryFeature,
    .CreateFence = [] { return uint64_t{1}; },
    .DestroyFence = [](uint64_t) {},
    .IsFenceSignalled = [](uint64_t) { return true; },
    .BasicBitBlt = BasicBitBlt,
    .FillRect = Generic::FillRect,
    .BasicAlphaBlend = BasicAlphaBlend,
    .DebugMarker = [](const char*) {},
    .FillSurfaceOnes = Generic::FillSurfaceOnes,
};
