/*
 * Keeps one small surface with the mark and copies it onto pictures. Create fills the surface from
 * a character bitmap, Draw copies it, and Destroy frees it; the shared id tells all three whether
 * a mark is there.
 */
#include "mks/renderers/video/videoWatermark.h"

#include "lib/log/log.h"
#include "lib/svga/svga3dFormat.h"
#include "mks/main/mks.h"
#include "mks/renderers/mksRenderOps.h"

namespace {

constexpr uint32_t kPosition = 16;  // of the mark in a picture
constexpr uint32_t kDark = 0xFF004000;
constexpr uint32_t kWhite = 0xFFFFFFFF;

// MKS_RENDER_NO_ID means that there is no mark.
uint32_t watermark = MKS_RENDER_NO_ID;

}  // namespace

void MKSVideoWatermark_Create(const MKSRenderOpsTable& ops, const char* bitmap) {
    if (!mks.config.remoteDisplayDebugClientH264 || watermark != MKS_RENDER_NO_ID) {
        return;
    }
    watermark =
        MKSRenderOps_DefineSurface({.format = SVGA3D_A8R8G8B8,
                                    .extent = {VIDEO_WATERMARK_SIZE, VIDEO_WATERMARK_SIZE, 1},
                                    .usageClass = MKS_SURFACE_HOSTED});
    const MKSRenderImageId image = {watermark, 0, 0};
    MKSRenderImageMap map = {};
    ops.MapImage(image, MKS_MAP_WRITE | MKS_MAP_DISCARD, &map);
    // Destroy also resets the id, so Draw skips the unfilled mark and a later Create can try
    // again.
    if (!map.data) {
        Warning("Failed to create the H264 watermark.\n");
        MKSVideoWatermark_Destroy();
        return;
    }
    for (uint32_t y = 0; y < VIDEO_WATERMARK_SIZE; y++) {
        // Rows are `rowPitch` bytes apart, which may be more than the 64 bytes of 16 pixels.
        auto* const row = reinterpret_cast<uint32_t*>(map.data + size_t{y} * map.rowPitch);
        for (uint32_t x = 0; x < VIDEO_WATERMARK_SIZE; x++) {
            // `bitmap` has to hold 256 characters: row 2, column 3 is character 35.
            row[x] = bitmap[y * VIDEO_WATERMARK_SIZE + x] == ' ' ? kDark : kWhite;
        }
    }
    ops.UnmapImage(&map);
}

void MKSVideoWatermark_Destroy() {
    if (watermark != MKS_RENDER_NO_ID) {
        MKSRenderOps_DestroySurface(watermark);
        watermark = MKS_RENDER_NO_ID;
    }
}

void MKSVideoWatermark_Draw(const MKSRenderOpsTable& ops, const MKSRenderImageId& image) {
    const MKSRenderSurface* const surface = MKSRenderOps_GetSurface(image.surfaceId);
    if (watermark == MKS_RENDER_NO_ID || !surface) {
        return;
    }
    // The copy needs a box inside both.
    const uint32_t end = kPosition + VIDEO_WATERMARK_SIZE;
    // The mark ends at 16 + 16 = 32. A 1920x1080 image still takes it at mip level 5, which is
    // 60x33, but not at level 6, which is 30x16.
    if (surface->extent.width >> image.mipLevel < end ||
        surface->extent.height >> image.mipLevel < end) {
        return;
    }
    ops.SurfaceCopy({watermark, 0, 0}, image,
                    {.x = kPosition,
                     .y = kPosition,
                     .z = 0,
                     .width = VIDEO_WATERMARK_SIZE,
                     .height = VIDEO_WATERMARK_SIZE,
                     .depth = 1,
                     .srcX = 0,
                     .srcY = 0,
                     .srcZ = 0});
}
