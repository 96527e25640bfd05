// Render operations that can be made of others: of a renderer's own ways to map, copy and scale
// images, and work by the processor.
//
// A renderer takes them into its table with its own table as the argument:
//
//     const MKSRenderOpsTable MKSRenderOpsBasic = {
//         ...
//         .ZeroSurface = MKSRenderGeneric<MKSRenderOpsBasic>::ZeroSurface,
//
// What they do is in mksRenderOpsTable.h.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "mks/renderers/mksRenderOpsTable.h"

// Whether a box of an image of that surface can be mapped: not for compressed, planar and volume
// images, which are mapped whole.
bool MKSRenderOps_IsBoxMappable(const MKSRenderSurface& surface);
// Narrows a mapped image to a box of it.
void MKSRenderOps_SetBox(MKSRenderImageMap* map, const MKSRenderBox& box);

void MKSRenderOps_ClearSurface(const MKSRenderOpsTable& ops, uint32_t sid);
void MKSRenderOps_ZeroSurface(const MKSRenderOpsTable& ops, uint32_t sid);
void MKSRenderOps_FillSurfaceOnes(const MKSRenderOpsTable& ops, const MKSRenderImageId& image);
void MKSRenderOps_FillRect(const MKSRenderOpsTable& ops, const MKSRenderImageId& image,
                           uint32_t color, const MKSRenderRect& rect);
void MKSRenderOps_CopyWithinSurface(const MKSRenderOpsTable& ops, const MKSRenderImageId& image,
                                    const MKSRenderCopyBox& box);
void MKSRenderOps_WriteSurfaceBox(const MKSRenderOpsTable& ops, const MKSRenderImageMap& src,
                                  const MKSRenderImageId& dst, uint32_t mode,
                                  const MKSRenderCopyBox& box);
void MKSRenderOps_ReadSurfaceBox(const MKSRenderOpsTable& ops, const MKSRenderImageId& src,
                                 const MKSRenderImageMap& dst, const MKSRenderCopyBox& box);
void MKSRenderOps_PaletteBlit(const MKSRenderOpsTable& ops, const MKSRenderImageId& src,
                              const MKSRenderImageId& palette, const MKSRenderImageId& dst,
                              const MKSRenderCopyRect& rect);
void MKSRenderOps_ColorKeyBlit(const MKSRenderOpsTable& ops, const MKSRenderImageId& dst,
                               const MKSRenderImageId& keyImage, const MKSRenderImageId& src,
                               uint32_t key, const miPoint& srcPoint, const miBox& rect);
void MKSRenderOps_ScaledBlit(const MKSRenderOpsTable& ops, const MKSRenderImageId& src,
                             const MKSRenderImageId& dst, const MKSRenderBox& srcBox,
                             const MKSRenderBox& dstBox);
// A region as ScreenRegionRead reports it. The report's size, or nothing when it doesn't fit.
std::optional<uint32_t> MKSRenderOps_ReportRegion(int32_t format, const Svga3dExtent& extent,
                                                  std::span<const miBox> boxes,
                                                  std::span<uint8_t> changes);
void MKSRenderOps_ScreenRegionRead(const MKSRenderOpsTable& ops, const MKSRenderImageId& image,
                                   const miRegion& region, int32_t* format,
                                   std::span<uint8_t> changes, uint32_t* changesSize, void* pixels,
                                   uint32_t pitch);
// For renderers that can only map whole images.
void MKSRenderOps_MapImageBoxByImage(const MKSRenderOpsTable& ops, const MKSRenderImageId& image,
                                     const MKSRenderBox& box, uint32_t mode,
                                     MKSRenderImageMap* map);
void MKSRenderOps_UnmapImageBoxByImage(const MKSRenderOpsTable& ops, MKSRenderImageMap* map);

// The same as slots of a table.
template <const MKSRenderOpsTable& ops>
struct MKSRenderGeneric {
    static void ClearSurface(uint32_t sid) { MKSRenderOps_ClearSurface(ops, sid); }
    static void ZeroSurface(uint32_t sid) { MKSRenderOps_ZeroSurface(ops, sid); }
    static void FillSurfaceOnes(const MKSRenderImageId& image) {
        MKSRenderOps_FillSurfaceOnes(ops, image);
    }
    static void FillRect(const MKSRenderImageId& image, uint32_t color, const MKSRenderRect& rect) {
        MKSRenderOps_FillRect(ops, image, color, rect);
    }
    static void CopyWithinSurface(const MKSRenderImageId& image, const MKSRenderCopyBox& box) {
        MKSRenderOps_CopyWithinSurface(ops, image, box);
    }
    static void WriteSurfaceBox(const MKSRenderImageMap& src, const MKSRenderImageId& dst,
                                uint32_t mode, const MKSRenderCopyBox& box) {
        MKSRenderOps_WriteSurfaceBox(ops, src, dst, mode, box);
    }
    static void ReadSurfaceBox(const MKSRenderImageId& src, const MKSRenderImageMap& dst,
                               const MKSRenderCopyBox& box) {
        MKSRenderOps_ReadSurfaceBox(ops, src, dst, box);
    }
    static void PaletteBlit(const MKSRenderImageId& src, const MKSRenderImageId& palette,
                            const MKSRenderImageId& dst, const MKSRenderCopyRect& rect) {
        MKSRenderOps_PaletteBlit(ops, src, palette, dst, rect);
    }
    static void ColorKeyBlit(const MKSRenderImageId& dst, const MKSRenderImageId& keyImage,
                             const MKSRenderImageId& src, uint32_t key, const miPoint& srcPoint,
                             const miBox& rect) {
        MKSRenderOps_ColorKeyBlit(ops, dst, keyImage, src, key, srcPoint, rect);
    }
    // Draws all of the destination, whatever the clip.
    static void ScaledBlit(const MKSRenderImageId& src, const MKSRenderImageId& dst,
                           const MKSRenderBox& srcBox, const MKSRenderBox& dstBox, const miBox&) {
        MKSRenderOps_ScaledBlit(ops, src, dst, srcBox, dstBox);
    }
    // Reports the region itself, whatever was shown before.
    static void ScreenRegionRead(const MKSRenderImageId&, const MKSRenderImageId& image,
                                 const miRegion& region, int32_t* format,
                                 std::span<uint8_t> changes, uint32_t* changesSize, void* pixels,
                                 uint32_t pitch) {
        MKSRenderOps_ScreenRegionRead(ops, image, region, format, changes, changesSize, pixels,
                                      pitch);
    }
    static void MapImageBox(const MKSRenderImageId& image, const MKSRenderBox& box, uint32_t mode,
                            MKSRenderImageMap* map) {
        MKSRenderOps_MapImageBoxByImage(ops, image, box, mode, map);
    }
    static void UnmapImageBox(MKSRenderImageMap* map) {
        MKSRenderOps_UnmapImageBoxByImage(ops, map);
    }
};
