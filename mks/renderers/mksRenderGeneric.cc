/*
 * Does the operations of a renderer in memory, for renderers that have no way of their own. The
 * functions get the renderer's table and either map images through it, to work on them with the
 * raster and blit libraries, or pass the call on to another entry. Maps are held by scoped
 * objects, so the scopes decide how many are open at a time. Where a renderer can't have several,
 * the palette and colour-key blits carry pixels through scratch rows. Box maps can be built on
 * maps of whole images, and those must be undone by the matching function here.
 */
#include "mks/renderers/mksRenderGeneric.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <vector>

#include "lib/panic/panic.h"
#include "lib/raster/rasterConv.h"
#include "lib/raster/rasterops.h"
#include "lib/region/tileBitmap.h"
#include "lib/svga/svga3dBlt.h"
#include "mks/main/mks.h"
#include "mks/renderers/mksRenderOps.h"

namespace {

constexpr uint32_t kMaxStrip = 16384;  // pixels that are copied out at once where maps exclude
                                       // each other
constexpr uint32_t kTileSize = 8;

const MKSRenderSurface& Surface(const MKSRenderImageId& image) {
    return mksRenderOps.surfaces[image.surfaceId];
}

// An image, or a box of it, that is mapped as long as this lives.
class Mapping {
  public:
    Mapping(const MKSRenderOpsTable& ops, const MKSRenderImageId& image, uint32_t mode)
        : ops_(ops), isBox_(false) {
        ops_.MapImage(image, mode, &map_);
    }
    Mapping(const MKSRenderOpsTable& ops, const MKSRenderImageId& image, const MKSRenderBox& box,
            uint32_t mode)
        : ops_(ops), isBox_(true) {
        ops_.MapImageBox(image, box, mode, &map_);
    }
    // A box has to be released by the call that belongs to its kind of map.
    ~Mapping() { isBox_ ? ops_.UnmapImageBox(&map_) : ops_.UnmapImage(&map_); }
    // A copy would unmap the same map twice.
    Mapping(const Mapping&) = delete;
    Mapping& operator=(const Mapping&) = delete;

    // Callers often use this on a temporary, which lives until the end of the full expression. The
    // image is thus mapped during the call that gets the view and released right after it.
    const MKSRenderImageMap& operator*() const { return map_; }
    const MKSRenderImageMap* operator->() const { return &map_; }

  private:
    // Kept by reference, so the table must outlive the mapping.
    const MKSRenderOpsTable& ops_;
    const bool isBox_;
    MKSRenderImageMap map_;
};

// Sets all bytes of an image, whatever its format. The view is turned into bytes first, so that
// its width can be compared with the row pitch.
void FillBytes(const Svga3dImageView& image, uint8_t value) {
    const Svga3dImageView bytes = SVGA3dImage_AsBytes(image);
    // With 256 bytes in a row, a pitch of 256 and 48 rows, each slice is one memset of 12,288
    // bytes. With a pitch of 320 it takes 48 of 256 bytes, and the 64 between the rows stay as
    // they are.
    const bool isWhole = bytes.rowPitch == bytes.extent.width;  // nothing between the rows
    const size_t length = size_t{bytes.extent.width} * (isWhole ? bytes.extent.height : 1);
    const uint32_t numPieces = isWhole ? 1 : bytes.extent.height;
    for (uint32_t z = 0; z < bytes.extent.depth; z++) {
        for (uint32_t y = 0; y < numPieces; y++) {
            memset(bytes.data + size_t{z} * bytes.slicePitch + size_t{y} * bytes.rowPitch, value,
                   length);
        }
    }
}

// Calls draw(x, y, width) for pieces of the rectangle that fit into the scratch rows.
template <typename Draw>
void ForEachStrip(uint32_t width, uint32_t height, Draw draw) {
    // A row of 40,000 pixels comes in pieces of 16,384, 16,384 and 7,232. Pieces never span rows,
    // and an empty rectangle gives no call.
    for (uint32_t y = 0; y < height; y++) {
        for (uint32_t x = 0; x < width; x += kMaxStrip) {
            draw(x, y, std::min(kMaxStrip, width - x));
        }
    }
}

// Both must agree: the configuration can force the way through scratch rows even on a renderer
// that could map several images.
bool CanMapTogether(const MKSRenderOpsTable& ops, bool isAllowed) {
    return isAllowed && ops.QueryFeature(MKS_FEATURE_MULTIPLE_MAPS);
}

}  // namespace

// A box can be mapped by itself only where each pixel has its own bytes and there is a single
// slice. Formats that pack several pixels into a block have to be mapped whole.
bool MKSRenderOps_IsBoxMappable(const MKSRenderSurface& surface) {
    const Svga3dExtent& block = SVGA3dFormat_GetInfo(surface.format).block;
    return block == Svga3dExtent{1, 1, 1} && surface.extent.depth == 1;
}

// Narrows the map of a whole image to a box. It adds to the pointer, so it may be applied only
// once to a map, and the pitches stay those of the image.
void MKSRenderOps_SetBox(MKSRenderImageMap* map, const MKSRenderBox& box) {
    const Svga3dFormatInfo& info = SVGA3dFormat_GetInfo(map->format);
    // Offsets count blocks, not pixels. With blocks of 4 by 4 pixels and 8 bytes, a box at 8, 4
    // starts one row pitch and 16 bytes further on. The division rounds down, so a box should
    // start on a block's edge. The sizes are widened first, as the products may not fit into 32
    // bits.
    map->data += size_t{box.z} * map->slicePitch +
                 size_t{box.y / info.block.height} * map->rowPitch +
                 size_t{box.x / info.block.width} * info.bytesPerBlock;
    map->extent = {box.width, box.height, box.depth};
    map->box = box;
}

// ---- Filling ----------------------------------------------------------------------------------

void MKSRenderOps_ClearSurface(const MKSRenderOpsTable& ops, uint32_t sid) { ops.ZeroSurface(sid); }

void MKSRenderOps_ZeroSurface(const MKSRenderOpsTable& ops, uint32_t sid) {
    const MKSRenderSurface& surface = mksRenderOps.surfaces[sid];
    if (surface.sampleCount > 1) {
        NOT_IMPLEMENTED();
    }
    for (uint32_t mip = 0; mip < surface.mipLevels; mip++) {
        for (uint32_t face = 0; face < surface.arraySize; face++) {
            // The old contents may be discarded because every pixel is overwritten. Each image is
            // unmapped before the next is mapped.
            FillBytes(*Mapping(ops, {sid, face, mip}, MKS_MAP_WRITE | MKS_MAP_DISCARD), 0);
        }
    }
}

void MKSRenderOps_FillSurfaceOnes(const MKSRenderOpsTable& ops, const MKSRenderImageId& image) {
    const MKSRenderSurface& surface = Surface(image);
    if (surface.sampleCount > 1) {
        return;
    }
    // A renderer fills what it can draw to without a way through memory.
    const bool isPlain = surface.usageKind == MKS_USAGE_2D && surface.arraySize == 1 &&
                         surface.mipLevels == 1 && (surface.flags & MKS_SURFACE_RENDER_TARGET);
    switch (surface.format) {
        case SVGA3D_X8R8G8B8:
        case SVGA3D_A8R8G8B8:
        case SVGA3D_R5G6B5:
        case SVGA3D_X1R5G5B5:
        case SVGA3D_A1R5G5B5:
        case SVGA3D_R8G8B8A8_UNORM:
        case SVGA3D_P8:
        case SVGA3D_B8G8R8A8_UNORM:
        case SVGA3D_B8G8R8X8_UNORM:
            // The surface's extent is that of its first level, so it covers the image only because
            // a plain surface has no other levels. Other surfaces leave the switch and are filled
            // through a map.
            if (isPlain) {
                ops.FillRect(image, 0xFFFFFFFF,
                             {0, 0, surface.extent.width, surface.extent.height});
                return;
            }
            break;
        default:
            break;
    }
    FillBytes(*Mapping(ops, image, MKS_MAP_WRITE | MKS_MAP_DISCARD), 0xFF);
}

void MKSRenderOps_FillRect(const MKSRenderOpsTable& ops, const MKSRenderImageId& image,
                           uint32_t color, const MKSRenderRect& rect) {
    // Other pixels of the image must survive, so this map doesn't ask for discarding.
    const Mapping map(ops, image, {rect.x, rect.y, 0, rect.width, rect.height, 1},
                      MKS_MAP_WRITE | MKS_MAP_BOX_WRITE);
    // The map already begins at the rectangle, hence the fill starts at 0, 0. The depth is in
    // bits: 32 gives four bytes a pixel.
    Raster_FillRect(map->data, map->rowPitch, SVGA3dFormat_GetRasterDepth(map->format) / 8, color,
                    0, 0, rect.width, rect.height);
}

// ---- Copying ----------------------------------------------------------------------------------

void MKSRenderOps_CopyWithinSurface(const MKSRenderOpsTable& ops, const MKSRenderImageId& image,
                                    const MKSRenderCopyBox& box) {
    // One map is both source and target, so this also works where maps exclude each other.
    SVGA3dBlt_CopyWithinImage(*Mapping(ops, image, MKS_MAP_READ | MKS_MAP_WRITE), box);
}

void MKSRenderOps_WriteSurfaceBox(const MKSRenderOpsTable& ops, const MKSRenderImageMap& src,
                                  const MKSRenderImageId& dst, uint32_t mode,
                                  const MKSRenderCopyBox& box) {
    if (!MKSRenderOps_IsBoxMappable(Surface(dst))) {
        // The whole image is mapped here, so the box keeps its place in the target.
        SVGA3dBlt_ConvertImage(src, *Mapping(ops, dst, mode | MKS_MAP_WRITE), box);
        return;
    }
    MKSRenderCopyBox inBox = box;
    // The map begins at the target box, so its offset must not be added again. A copy from 5, 5 to
    // 9, 9 becomes one from 5, 5 to 0, 0; the source offset stays, as the source is the caller's
    // whole view.
    inBox.x = inBox.y = inBox.z = 0;
    SVGA3dBlt_ConvertImage(src,
                           *Mapping(ops, dst, SVGA3dCopyRegion_Destination(box),
                                    mode | MKS_MAP_WRITE | MKS_MAP_BOX_WRITE),
                           inBox);
}

void MKSRenderOps_ReadSurfaceBox(const MKSRenderOpsTable& ops, const MKSRenderImageId& src,
                                 const MKSRenderImageMap& dst, const MKSRenderCopyBox& box) {
    if (!MKSRenderOps_IsBoxMappable(Surface(src))) {
        SVGA3dBlt_ConvertImage(*Mapping(ops, src, MKS_MAP_READ), dst, box);
        return;
    }
    MKSRenderCopyBox inBox = box;
    // The mirror image of writing: now the source map begins at the box, and the target keeps its
    // offset.
    inBox.srcX = inBox.srcY = inBox.srcZ = 0;
    SVGA3dBlt_ConvertImage(*Mapping(ops, src, SVGA3dCopyRegion_Source(box), MKS_MAP_READ), dst,
                           inBox);
}

void MKSRenderOps_ScaledBlit(const MKSRenderOpsTable& ops, const MKSRenderImageId& src,
                             const MKSRenderImageId& dst, const MKSRenderBox& srcBox,
                             const MKSRenderBox& dstBox) {
    // The last argument asks for the smooth filter.
    ops.SurfaceStretchBlt(src, dst, srcBox, dstBox, 1);
}

void MKSRenderOps_PaletteBlit(const MKSRenderOpsTable& ops, const MKSRenderImageId& src,
                              const MKSRenderImageId& palette, const MKSRenderImageId& dst,
                              const MKSRenderCopyRect& rect) {
    // The colours are stored as they are in the palette, 32 bits each, so the target's pixels must
    // have that size.
    VERIFY(SVGA3dFormat_GetInfo(Surface(dst).format).bytesPerBlock == sizeof(uint32_t));
    std::array<uint32_t, 256> colors;
    // Takes 1,024 bytes, so the palette image must hold 256 colours in one piece. The map is gone
    // after this statement, before the other images are mapped.
    memcpy(colors.data(), Mapping(ops, palette, MKS_MAP_READ)->data, sizeof colors);

    if (CanMapTogether(ops, mks.config.allowPalletBltFallbackMultimap)) {
        const Mapping from(ops, src, MKS_MAP_READ);
        const Mapping to(ops, dst, MKS_MAP_WRITE);
        Raster_ConvertIndexedTo32(to->data, to->rowPitch, from->data, from->rowPitch, colors.data(),
                                  rect.srcX, rect.srcY, rect.x, rect.y, rect.width, rect.height);
        return;
    }
    std::vector<uint8_t> indexes(kMaxStrip);
    ForEachStrip(rect.width, rect.height, [&](uint32_t x, uint32_t y, uint32_t width) {
        {
            // This map lives only in the inner block. It must be closed before the target is
            // mapped, since the renderer may not allow both.
            const Mapping from(ops, src, MKS_MAP_READ);
            Raster_CopyRect(indexes.data(), kMaxStrip, from->data, from->rowPitch, 1, rect.srcX + x,
                            rect.srcY + y, 0, 0, width, 1);
        }
        // Mapped anew for each strip and without discarding, so that earlier strips and the pixels
        // around the rectangle are kept.
        const Mapping to(ops, dst, MKS_MAP_WRITE);
        // The indexes were copied to the start of the scratch row, so they are read from 0, 0,
        // while the target position moves with the strip.
        Raster_ConvertIndexedTo32(to->data, to->rowPitch, indexes.data(), kMaxStrip, colors.data(),
                                  0, 0, rect.x + x, rect.y + y, width, 1);
    });
}

void MKSRenderOps_ColorKeyBlit(const MKSRenderOpsTable& ops, const MKSRenderImageId& dst,
                               const MKSRenderImageId& keyImage, const MKSRenderImageId& src,
                               uint32_t key, const miPoint& srcPoint, const miBox& rect) {
    // Keys are read in the depth of their own image, which may differ from the 32 bits of source
    // and target.
    const uint32_t keyDepth = SVGA3dFormat_GetRasterDepth(Surface(keyImage).format);
    // Coordinates are 64 bits wide here, so that the product of row and pitch can't overflow.
    const auto pixel = [](const MKSRenderImageMap& map, int64_t x, int64_t y, uint32_t bytes) {
        return map.data + y * map.rowPitch + x * bytes;
    };
    const auto width = static_cast<uint32_t>(Rect_Width(rect));
    const auto height = static_cast<uint32_t>(Rect_Height(rect));

    if (CanMapTogether(ops, mks.config.allowApplyColorKeyFallbackMultimap)) {
        const Mapping keys(ops, keyImage, MKS_MAP_READ);
        const Mapping from(ops, src, MKS_MAP_READ);
        const Mapping to(ops, dst, MKS_MAP_WRITE);
        // The key image and the target share the coordinates of the rectangle, so their pointers
        // aren't moved. Only the source has an origin of its own, and its pointer is moved there
        // beforehand.
        Raster_ColorKeyCopy(to->data, pixel(*from, srcPoint.x, srcPoint.y, 4), keys->data,
                            to->rowPitch, from->rowPitch, keys->rowPitch, key,
                            static_cast<uint32_t>(rect.x1), static_cast<uint32_t>(rect.y1), width,
                            height, keyDepth);
        return;
    }
    // Four bytes a pixel make 65,536 bytes, which is enough for the source and for keys of up to
    // 32 bits.
    constexpr uint32_t kPitch = kMaxStrip * 4;
    std::vector<uint8_t> keyRow(kPitch);
    std::vector<uint8_t> sourceRow(kPitch);
    // The map closes when this returns, so keys, source and target are mapped one after another
    // and never together.
    const auto copyOut = [&](const MKSRenderImageId& image, int64_t x, int64_t y, uint32_t bytes,
                             uint32_t count, std::vector<uint8_t>* row) {
        const Mapping from(ops, image, MKS_MAP_READ);
        memcpy(row->data(), pixel(*from, x, y, bytes), size_t{count} * bytes);
    };
    ForEachStrip(width, height, [&](uint32_t x, uint32_t y, uint32_t count) {
        copyOut(keyImage, int64_t{rect.x1} + x, int64_t{rect.y1} + y, keyDepth / 8, count, &keyRow);
        copyOut(src, int64_t{srcPoint.x} + x, int64_t{srcPoint.y} + y, 4, count, &sourceRow);
        const Mapping to(ops, dst, MKS_MAP_WRITE);
        // All three pointers are already at the strip, so its position is passed as 0, 0.
        Raster_ColorKeyCopy(pixel(*to, int64_t{rect.x1} + x, int64_t{rect.y1} + y, 4),
                            sourceRow.data(), keyRow.data(), to->rowPitch, kPitch, kPitch, key, 0,
                            0, count, 1, keyDepth);
    });
}

// ---- Reading a screen -------------------------------------------------------------------------

std::optional<uint32_t> MKSRenderOps_ReportRegion(int32_t format, const Svga3dExtent& extent,
                                                  std::span<const miBox> boxes,
                                                  std::span<uint8_t> changes) {
    // The boxes are stored either as they are or as a bitmap of tiles. The result is the number of
    // bytes used, or nothing if the buffer can't take the report; a list of boxes is never cut
    // short.
    if (format == MKS_CHANGES_RECTS) {
        if (changes.size() < boxes.size_bytes()) {
            return std::nullopt;
        }
        memcpy(changes.data(), boxes.data(), boxes.size_bytes());
        return boxes.size_bytes();
    }
    std::optional<TileBitmap> tiles =
        TileBitmap_CreateOnBuffer(changes, extent.width, extent.height, kTileSize);
    if (!tiles) {
        return std::nullopt;
    }
    // The bitmap lies in the caller's buffer, whose old bytes would otherwise count as changes.
    TileBitmap_ClearAll(&*tiles);
    for (const miBox& box : boxes) {
        TileBitmap_SetBox(&*tiles, box);
    }
    return tiles->rows * tiles->rowBytes;
}

void MKSRenderOps_ScreenRegionRead(const MKSRenderOpsTable& ops, const MKSRenderImageId& image,
                                   const miRegion& region, int32_t* format,
                                   std::span<uint8_t> changes, uint32_t* changesSize, void* pixels,
                                   uint32_t pitch) {
    const std::span<const miBox> boxes = miRegionBoxes(region);
    {
        const Mapping from(ops, image, MKS_MAP_READ);
        for (const miBox& box : boxes) {
            const auto x = static_cast<uint32_t>(box.x1);
            const auto y = static_cast<uint32_t>(box.y1);
            // Pixels go to the same position that they have on the screen, so the caller's buffer
            // must be laid out like the whole screen, at four bytes a pixel.
            Raster_CopyRect(pixels, pitch, from->data, from->rowPitch, 4, x, y, x, y,
                            static_cast<uint32_t>(Rect_Width(box)),
                            static_cast<uint32_t>(Rect_Height(box)));
        }
    }
    // The format is read here as the caller's wish and may be overwritten below as the answer.
    VERIFY(*format == MKS_CHANGES_RECTS || *format == MKS_CHANGES_TILES);
    const std::optional<uint32_t> size =
        MKSRenderOps_ReportRegion(*format, Surface(image).extent, boxes, changes);
    *changesSize = size.value_or(0);
    // The pixels have been copied all the same; only the report of what changed is missing.
    if (!size) {
        *format = MKS_CHANGES_NONE;
    }
}

// ---- Boxes by whole images --------------------------------------------------------------------

void MKSRenderOps_MapImageBoxByImage(const MKSRenderOpsTable& ops, const MKSRenderImageId& image,
                                     const MKSRenderBox& box, uint32_t mode,
                                     MKSRenderImageMap* map) {
    // Lives on the heap because it is needed until the box is unmapped. It keeps the pointer as
    // the renderer gave it, while the caller's copy is moved to the box.
    auto* whole = new MKSRenderImageMap;
    // Only the box is written, so the rest of the image must be kept.
    ops.MapImage(image, mode & ~MKS_MAP_BOX_WRITE, whole);
    *map = *whole;
    MKSRenderOps_SetBox(map, box);
    // The caller sees the mode that it asked for, including the flag that was held back from the
    // renderer.
    map->mode = mode;
    map->inner = whole;
}

// Takes only maps made by the function above, whose inner pointer owns the map of the whole image.
void MKSRenderOps_UnmapImageBoxByImage(const MKSRenderOpsTable& ops, MKSRenderImageMap* map) {
    auto* whole = static_cast<MKSRenderImageMap*>(map->inner);
    // The renderer gets its own map back, not the one whose pointer and extent were changed for
    // the box.
    ops.UnmapImage(whole);
    delete whole;
    map->data = nullptr;
    map->inner = nullptr;
}
