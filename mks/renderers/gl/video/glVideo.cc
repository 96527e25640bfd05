/*
 * Connects the guest's video operations to the one host back-end picked at start, and lets decoded
 * pictures stand in for the images of surfaces. A frame to process goes stream by stream through
 * ProcessItem, which has the back-end's processor draw the decoded picture or falls back to a
 * blit. GLVideoLink claims a slice for a picture and fills the texture from it on CopyBack. The
 * back-end and the processors live in one variable, set up after the libraries are loaded and
 * reset by GLVideo_Stop.
 */
#include "mks/renderers/gl/video/glVideo.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "mks/main/mks.h"
#include "mks/renderers/gl/glManager.h"
#include "mks/renderers/gl/surfaces/glSurfaceCopy.h"
#include "mks/renderers/gl/surfaces/glSurfaceTexture.h"
#include "mks/renderers/gl/surfaces/glSurfaceUtil.h"
#include "mks/renderers/mksRenderOps.h"
#include "mks/renderers/video/videoWatermark.h"
#include "mks/renderers/video/xvbaLib.h"

namespace {

// "H264" and "OGL".
constexpr char kWatermark[] =
    "                "
    " * * ** *** * * "
    " * *  * *   * * "
    " *** ** *** *** "
    " * * *  * *   * "
    " * * ** ***   * "
    "                "
    "                "
    "                "
    "                "
    "  **   **  *    "
    " *  * *    *    "
    " *  * * ** *    "
    " *  * *  * *    "
    "  **   **  **** "
    "                ";

// A slot counts as taken by its flag and not by its pointer: where the back-end has no
// CreateProcessor, a valid processor has a null pointer and works by blits.
struct Video {
    const GLVideoBackend* backend = nullptr;
    std::array<bool, VMVA_MAX_OBJECTS> processorsInUse = {};
    std::array<std::unique_ptr<GLVideoProcessor>, VMVA_MAX_OBJECTS> processors;
};
Video video;

// The cache entry is made on first use and owned by the surface; the key only points to it.
// `image.surface` must not be null.
VideoCacheKey GetKey(const GLSurfaceImage& image) {
    if (!image.surface->video) {
        image.surface->video = std::make_unique<VideoCacheSurface>(image.surface->id);
    }
    return {image.surface->video.get(), image.face};
}

MKSRenderBox ToBox(const MKSRenderRect& rect) {
    return {rect.x, rect.y, 0, rect.width, rect.height, 1};
}

// Subtracts because a sum could wrap: with an extent of 100, x = 90 and width = 0xFFFFFFF0 add up
// to 74 in 32 bits, while 100 - 90 = 10 rejects them. The tests of x and y come first so that the
// differences can't go below zero. Empty rectangles count as outside.
bool IsInside(const MKSRenderRect& rect, const Svga3dExtent& extent) {
    return rect.width != 0 && rect.height != 0 && rect.x < extent.width && rect.y < extent.height &&
           rect.width <= extent.width - rect.x && rect.height <= extent.height - rect.y;
}

void ProcessItem(GLVideoProcessor* processor, const VideoItem& item, const GLSurfaceImage& dst) {
    const GLSurfaceImage src = GLSurface_GetImage(item.image);
    const Svga3dExtent size = dst.Extent();
    MKSRenderRect srcRect = item.srcRect, dstRect = item.dstRect;
    // The source rectangle has to lie inside its image as it is, while the destination may stick
    // out and is clipped along with the source. A bad item is dropped without stopping the others.
    if (!src.surface || src.surface->IsBuffer() || !IsInside(item.srcRect, src.Extent()) ||
        !VideoItem_Clip({size.width, size.height}, &srcRect, &dstRect)) {
        return;
    }
    // Only whole frames at mip 0 can come from a picture, since a link claims no other level. The
    // lookup is skipped otherwise, so no cache entry is made for nothing.
    const bool isProcessed = processor && !mks.config.glUseVideoPPBlits &&
                             item.frameFormat == VIDEO_FRAME_PROGRESSIVE && src.mip == 0;
    const VideoPicture* const picture =
        isProcessed ? VideoRenderer_FindPicture(GetKey(src)) : nullptr;
    if (picture) {
        const Svga3dExtent srcSize = src.Extent();
        // The processor draws only `dstRect`, so the rest of the image has to be current first. It
        // is marked as written only on success; after a failure the blit below draws the same
        // clipped rectangles.
        GLSurfaceImage_Sync(dst);
        if (processor->Draw(*picture, {srcSize.width, srcSize.height}, srcRect, dst, dstRect)) {
            GLSurfaceImage_MarkWritten(dst);
            return;
        }
    }
    GLSurface_StretchBlit(src, dst, ToBox(srcRect), ToBox(dstRect), GL_BLIT_SMOOTH);
}

// On failure `key` and `size` are left alone.
bool FindTarget(const MKSRenderImageId& target, VideoCacheKey* key, VideoPictureSize* size) {
    const GLSurfaceImage image = GLSurface_GetImage(target);
    if (!image.surface || image.surface->IsBuffer()) {
        return false;
    }
    const Svga3dExtent extent = image.Extent();
    *key = GetKey(image);
    *size = {extent.width, extent.height};
    return true;
}

constexpr VideoRenderer kRenderer = {.ops = &MKSRenderOpsGL, .FindTarget = FindTarget};

}  // namespace

// ---- Start and stop ----------------------------------------------------------------------------

void GLVideo_LoadLibraries() {
    if (mks.config.enableHardwareVideo) {
        XVBA_Load();
        static_cast<void>(VDPAU_Load());
        static_cast<void>(VAAPI_Load());
    }
}

// The common part starts even with hardware video off, which matches the unconditional stop in
// GLVideo_Stop. It has to run before a back-end is offered to it.
void GLVideo_Start() {
    VideoRenderer_Start(kRenderer);
    if (!mks.config.enableHardwareVideo) {
        return;
    }
    // The order is the preference. If none is accepted, the back-end stays null and the
    // capabilities are 0.
    for (const GLVideoBackend* const backend : {&glVideoXvBA, &glVideoVDPAU, &glVideoVAAPI}) {
        if (VideoRenderer_UseBackend(backend->host)) {
            video.backend = backend;
            return;
        }
    }
}

void GLVideo_Stop() {
    // Destroys the processors while the common part is still running.
    video = {};
    VideoRenderer_Stop();
}

void GLVideo_UnloadLibraries() { XVBA_Unload(); }

uint32_t GLVideo_GetVideoCaps(uint32_t capability) {
    return video.backend ? video.backend->GetVideoCaps(capability) : 0;
}

// Decoding alone isn't enough, as the guest also needs frames processed.
bool GLVideo_IsSupported() {
    return GLVideo_GetVideoCaps(VIDEO_CAP_PROCESS) != 0 &&
           (GLVideo_GetVideoCaps(VIDEO_CAP_DECODE) & VIDEO_DECODES_H264) != 0;
}

// ---- Render operations -------------------------------------------------------------------------

uint32_t GLRender_VideoDefineProcessor(uint32_t /*width*/, uint32_t /*height*/,
                                       uint32_t /*framesPerSecond*/, uint32_t /*outputFormat*/) {
    // Takes the lowest free slot: with 0 and 2 in use, the id is 1.
    const auto free = std::ranges::find(video.processorsInUse, false);
    if (free == video.processorsInUse.end()) {
        return MKS_RENDER_NO_ID;
    }
    const auto id = static_cast<uint32_t>(free - video.processorsInUse.begin());
    *free = true;
    if (video.backend) {
        if (video.backend->CreateProcessor) {
            video.processors[id] = video.backend->CreateProcessor();
        }
        MKSVideoWatermark_Create(MKSRenderOpsGL, kWatermark);
    }
    return id;
}

void GLRender_VideoDestroyProcessor(uint32_t processor) {
    // Unknown ids and repeated calls are ignored.
    if (processor < VMVA_MAX_OBJECTS && video.processorsInUse[processor]) {
        video.processorsInUse[processor] = false;
        video.processors[processor] = nullptr;
        MKSVideoWatermark_Destroy();
    }
}

bool GLRender_VideoProcessFrame(uint32_t processor, const MKSRenderImageId& dst,
                                std::span<const MKSRenderVideoStream> streams,
                                std::span<const MKSRenderImageId> images) {
    const GLSurfaceImage image = GLSurface_GetImage(dst);
    if (processor >= VMVA_MAX_OBJECTS || !video.processorsInUse[processor] || !video.backend ||
        !image.surface || image.surface->IsBuffer()) {
        return false;
    }
    // Stream i goes with image i, so three streams with two images draw two items. Later ones
    // cover earlier ones, and the watermark goes on top.
    const size_t count = std::min({streams.size(), images.size(), VIDEO_MAX_ITEMS});
    for (size_t i = 0; i < count; i++) {
        ProcessItem(video.processors[processor].get(), VideoItem_FromStream(streams[i], images[i]),
                    image);
    }
    MKSVideoWatermark_Draw(MKSRenderOpsGL, dst);
    return true;
}

// ---- Pictures ----------------------------------------------------------------------------------

GLVideoLink::~GLVideoLink() { Detach(GLImageRelease::Drop); }

// Attaching again to the same slice keeps the claim. Otherwise the old one is dropped before level
// 0 of the new slice is set up; a surface that is gone leaves the link detached.
void GLVideoLink::Attach(const VideoCacheKey& key) {
    GLSurface* const target = GLManager_GetSurface(key.surface->sid);
    if (surface != target || firstSlice != key.slice) {
        Detach(GLImageRelease::Drop);
        if (target) {
            GLImageClaim_Init(this, target, 0, 1, key.slice, 1);
        }
    }
}

void GLVideoLink::MarkNewer(const VideoCacheKey& key) {
    if (surface) {
        GLImageClaim_Claim(this, 0, key.slice, 1);
    }
}

void GLVideoLink::Detach(GLImageRelease release) { GLImageClaim_Release(this, release); }

// The count can be ignored, because the claim covers a single slice.
void GLVideoLink::CopyBack(uint32_t mip, uint32_t first, uint32_t /*count*/) {
    TransferToGL({surface, first, mip});
}

void GLVideo_Upload(const GLSurfaceImage& image, const GLVideoMemory& memory) {
    GLVideoPlanes planes;
    if (!GLVideoPlaneLayout(*image.surface, &planes)) {
        return;
    }
    const Svga3dExtent extent = image.Extent();
    Svga3dImageView view = {image.surface->format, extent, memory.pitches[0], 0, nullptr};
    const MKSRenderBox box = {0, 0, 0, extent.width, extent.height, 1};
    if (planes.count == 1) {
        SVGA3dSurface_ComputeSlicePitch(&view);
        view.data = const_cast<uint8_t*>(memory.planes[0]);  // is only read
        GLSurfaceTexture_Upload(image, view, box);
        return;
    }
    // A view has one pointer and one row pitch, so two separate planes are first gathered into one
    // block. For a packed 64x32 NV12 image that is 64 * 32 + 64 * 16 = 3072 bytes. Copying row by
    // row leaves out the padding of the decoder's pitch.
    std::vector<uint8_t> tight(planes.offsets[1] + size_t{planes.pitches[1]} * planes.rows[1]);
    for (uint32_t plane = 0; plane < planes.count; plane++) {
        for (uint32_t row = 0; row < planes.rows[plane]; row++) {
            memcpy(&tight[planes.offsets[plane] + size_t{row} * planes.pitches[plane]],
                   memory.planes[plane] + size_t{row} * memory.pitches[plane],
                   planes.pitches[plane]);
        }
    }
    view.rowPitch = planes.pitches[0];
    SVGA3dSurface_ComputeSlicePitch(&view);
    view.data = tight.data();
    GLSurfaceTexture_Upload(image, view, box);
}
