/*
 * Draws decoded pictures for the renderers without 3D in two steps: a back-end copies the picture
 * in its own size into a scratch surface, and the renderer's 2D stretch scales that into the
 * target. Everything is kept in one global, which BasicVideo_Start fills and BasicVideo_Stop
 * empties, so the other functions belong between the two. FindTarget gives each image the key
 * under which its picture is found again when a processor draws it. Those keys point into a map of
 * surfaces, so BasicVideo_SurfaceDestroyed has to be told when a surface goes.
 */
#include "mks/renderers/video/basicVideo.h"

#include <map>
#include <utility>

#include "lib/log/log.h"
#include "lib/svga/svga3dFormat.h"
#include "mks/main/mksLocks.h"
#include "mks/renderers/mksRenderOps.h"
#include "mks/renderers/video/videoWatermark.h"
#include "mks/x11/xConnection.h"

namespace {

struct Video {
    VideoRenderer renderer = {};
    // Only the pointer is kept, so the text has to stay valid until the stop.
    const char* watermark = nullptr;
    // Null when no back-end could start. Processors can still be defined then, but draw nothing.
    const BasicVideoBackend* backend = nullptr;
    // Keys hold pointers to these elements. A std::map leaves its elements in place while others
    // come and go, which a vector or a flat table would not.
    std::map<uint32_t, VideoCacheSurface> surfaces;  // those with pictures, by id
    // What pictures are copied into, to be scaled from there.
    uint32_t copy = MKS_RENDER_NO_ID;
    // Means something only while `copy` has an id.
    VideoPictureSize copySize = {};
};
Video video;

VideoPictureSize GetSize(const MKSRenderSurface& surface) {
    return {surface.extent.width, surface.extent.height};
}

// An entry is added only if the surface has none yet, so an image gets the same key each time.
// Faces 0 and 3 of one surface share the pointer and differ in the second member.
VideoCacheKey GetKey(const MKSRenderImageId& image) {
    return {&video.surfaces.try_emplace(image.surfaceId, image.surfaceId).first->second,
            image.face};
}

// Leaves key and size untouched when it returns false. Buffers are refused because they have no
// picture's width and height.
bool FindTarget(const MKSRenderImageId& image, VideoCacheKey* key, VideoPictureSize* size) {
    const MKSRenderSurface* const surface = MKSRenderOps_GetSurface(image.surfaceId);
    if (!surface || surface->format == SVGA3D_BUFFER) {
        return false;
    }
    *key = GetKey(image);
    *size = GetSize(*surface);
    return true;
}

// ---- Processing --------------------------------------------------------------------------------

void CreateProcessor(uint32_t /*processor*/) {
    if (video.backend) {
        MKSVideoWatermark_Create(*video.renderer.ops, video.watermark);
    }
}

void DestroyProcessor(uint32_t /*processor*/) { MKSVideoWatermark_Destroy(); }

// Only what 2D drawing knows, and the one image that such a surface has.
bool IsDrawable(const MKSRenderImageId& image) {
    const MKSRenderSurface* const surface = MKSRenderOps_GetSurface(image.surfaceId);
    return surface && SVGA3dFormat_GetRasterDepth(surface->format) == 32 && image.face == 0 &&
           image.mipLevel == 0;
}

MKSRenderBox ToBox(const MKSRenderRect& rect) {
    return {rect.x, rect.y, 0, rect.width, rect.height, 1};
}

void DestroyCopy() {
    if (video.copy != MKS_RENDER_NO_ID) {
        // The exchange clears the id before the surface is destroyed, so the field doesn't name
        // one that is gone.
        MKSRenderOps_DestroySurface(std::exchange(video.copy, MKS_RENDER_NO_ID));
    }
}

uint32_t GetCopy(const VideoPictureSize& size) {
    // One surface serves all pictures of a size. Streams of two sizes drawn in turn replace it at
    // each change.
    if (video.copy == MKS_RENDER_NO_ID || video.copySize != size) {
        DestroyCopy();
        video.copy = MKSRenderOps_DefineSurface({.format = SVGA3D_X8R8G8B8,
                                                 .extent = {size.width, size.height, 1},
                                                 .usageClass = MKS_SURFACE_RENDERER});
        video.copySize = size;
    }
    return video.copy;
}

void ProcessItem(const MKSRenderImageId& dst, const VideoItem& item) {
    const MKSRenderSurface* const source = MKSRenderOps_GetSurface(item.image.surfaceId);
    MKSRenderRect srcRect = item.srcRect, dstRect = item.dstRect;
    // The source rectangle is checked unclipped against the source, and one that reaches outside
    // drops the item. Clipping then trims both rectangles together to keep the scale: of 16 pixels
    // drawn 1:1 with 8 beyond the border, 8 are read. The target is dereferenced without a check
    // because ProcessFrame has passed it through IsDrawable.
    if (!source || item.image.mipLevel != 0 || item.srcRect.width == 0 ||
        item.srcRect.height == 0 || !SVGA3dRegion_IsInside(ToBox(item.srcRect), source->extent) ||
        !VideoItem_Clip(GetSize(*MKSRenderOps_GetSurface(dst.surfaceId)), &srcRect, &dstRect)) {
        return;
    }
    const VideoCacheKey key = GetKey(item.image);
    const VideoPicture* const picture = VideoRenderer_FindPicture(key);
    // A back-end that keeps pictures has nothing to copy for an image that was not decoded. For
    // one that doesn't, null is normal, and it goes by the key.
    if (VideoRenderer_KeepsPictures() && !picture) {
        static uint32_t counter = 0;
        WarningThrottled(&counter, "%s: No surface found, skipping.\n", video.backend->host.name);
        return;
    }
    const VideoPictureSize size = GetSize(*source);
    const uint32_t copy = GetCopy(size);
    // The whole picture is copied even when srcRect is a small part of it. If the copy fails, the
    // target keeps what it had there.
    if (video.backend->CopyPicture(key, picture, size, copy)) {
        constexpr uint32_t kSmooth = 1;
        video.renderer.ops->SurfaceStretchBlt({copy, 0, 0}, dst, ToBox(srcRect), ToBox(dstRect),
                                              kSmooth);
    }
}

void ProcessFrame(uint32_t /*processor*/, const MKSRenderImageId& dst,
                  std::span<const VideoItem> items) {
    if (video.backend && IsDrawable(dst)) {
        for (const VideoItem& item : items) {
            ProcessItem(dst, item);
        }
        // Comes after the items, which are drawn in their order, so that none of them covers the
        // mark.
        MKSVideoWatermark_Draw(*video.renderer.ops, dst);
    }
}

constexpr VMVAVideoCallbacks kCallbacks = {
    .CreateProcessor = CreateProcessor,
    .DestroyProcessor = DestroyProcessor,
    .ProcessFrame = ProcessFrame,
};

void ReleaseDisplay() {
    const MKSLockScope lock;
    XConnection_UnreferenceRenderingDisplay();
}

}  // namespace

// ---- Start and stop ----------------------------------------------------------------------------

void BasicVideo_Start(const MKSRenderOpsTable& ops, const char* watermark,
                      std::span<const BasicVideoBackend* const> backends) {
    video = {};
    video.renderer = {.ops = &ops, .FindTarget = FindTarget};
    video.watermark = watermark;
    // Runs before any return below, so BasicVideo_Stop can call VideoRenderer_Stop whether or not
    // a back-end was found.
    VideoRenderer_Start(video.renderer);
    if (backends.empty()) {
        return;
    }
    {
        // The lock covers only the reference and is released before a back-end starts. The
        // reference must come first, since VA-API's start asks for the rendering display.
        const MKSLockScope lock;
        if (!XConnection_ReferenceRenderingDisplay(nullptr)) {
            Warning("Failed to reference display\n");
            return;
        }
    }
    // The order is the preference: the first one that starts is used, and the rest are not tried.
    for (const BasicVideoBackend* const backend : backends) {
        if (VideoRenderer_UseBackend(backend->host)) {
            video.backend = backend;
            return;
        }
    }
    // No back-end took the display. BasicVideo_Stop gives the reference back only when there is
    // one, so it has to be returned here.
    ReleaseDisplay();
}

void BasicVideo_Stop() {
    // Needs the renderer still running, as this destroys a surface of it. The display goes after
    // VideoRenderer_Stop because back-ends draw on it until then.
    DestroyCopy();
    video.surfaces.clear();
    VideoRenderer_Stop();
    if (video.backend) {
        ReleaseDisplay();
    }
    video = {};
}

// Erasing an id that isn't in the map does nothing, so this may be called for surfaces that never
// had a picture.
void BasicVideo_SurfaceDestroyed(uint32_t sid) { video.surfaces.erase(sid); }

// ---- Render operations -------------------------------------------------------------------------

uint32_t BasicVideo_DefineProcessor(uint32_t width, uint32_t height, uint32_t framesPerSecond,
                                    uint32_t outputFormat) {
    return VMVAOnMKSVideo_DefineProcessorFallback(kCallbacks, width, height, framesPerSecond,
                                                  outputFormat);
}

void BasicVideo_DestroyProcessor(uint32_t processor) {
    VMVAOnMKSVideo_DestroyProcessorFallback(kCallbacks, processor);
}

bool BasicVideo_ProcessFrame(uint32_t processor, const MKSRenderImageId& dst,
                             std::span<const MKSRenderVideoStream> streams,
                             std::span<const MKSRenderImageId> images) {
    return VMVAOnMKSVideo_ProcessFrameFallback(kCallbacks, processor, dst, streams, images);
}

// ---- For the back-ends -------------------------------------------------------------------------

BasicVideoPixels::BasicVideoPixels(uint32_t sid) {
    // With discard, the old pixels are not preserved, so a back-end that writes only a part leaves
    // the rest undefined.
    video.renderer.ops->MapImage({sid, 0, 0}, MKS_MAP_WRITE | MKS_MAP_DISCARD, &map_);
}
BasicVideoPixels::~BasicVideoPixels() { video.renderer.ops->UnmapImage(&map_); }
