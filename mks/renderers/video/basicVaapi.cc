// VA-API for the renderers without 3D. See basicVideo.h.
#include "lib/raster/rasterops.h"
#include "mks/renderers/video/basicVideo.h"
#include "mks/x11/xConnection.h"

namespace {

VADisplay vaDisplay = nullptr;  // while the back-end runs

std::unique_ptr<VideoPicture> CreatePicture(const VideoPictureSize& size) {
    const VASurfaceID surface = VAAPI_CreateSurface(vaDisplay, size);
    return surface == VA_INVALID_SURFACE ? nullptr
                                         : std::make_unique<VAAPIPicture>(vaDisplay, surface);
}

// Has the driver convert the picture into an image of its own.
bool CopyPicture(const VideoCacheKey&, const VideoPicture* picture, const VideoPictureSize& size,
                 uint32_t sid) {
    constexpr uint32_t kAlignment = 16;
    const auto align = [](uint32_t length) {
        return static_cast<int>((length + kAlignment - 1) / kAlignment * kAlignment);
    };
    VAImageFormat format = VAAPI_GetImageFormat(SVGA3D_X8R8G8B8);
    VAImage image;
    if (format.fourcc == VAAPI_NO_FORMAT ||
        vaapi_funcs.vaSyncSurface(vaDisplay, picture->handle) != VA_STATUS_SUCCESS ||
        vaapi_funcs.vaCreateImage(vaDisplay, &format, align(size.width), align(size.height),
                                  &image) != VA_STATUS_SUCCESS) {
        return false;
    }
    void* data = nullptr;
    const bool isCopied =
        vaapi_funcs.vaGetImage(vaDisplay, picture->handle, 0, 0, size.width, size.height,
                               image.image_id) == VA_STATUS_SUCCESS &&
        vaapi_funcs.vaMapBuffer(vaDisplay, image.buf, &data) == VA_STATUS_SUCCESS;
    if (isCopied) {
        const BasicVideoPixels pixels(sid);
        Raster_CopyRect((*pixels).data, (*pixels).rowPitch,
                        static_cast<const uint8_t*>(data) + image.offsets[0], image.pitches[0],
                        sizeof(uint32_t), 0, 0, 0, 0, size.width, size.height);
        vaapi_funcs.vaUnmapBuffer(vaDisplay, image.buf);
    }
    vaapi_funcs.vaDestroyImage(vaDisplay, image.image_id);
    return isCopied;
}

bool Start() {
    vaDisplay =
        VAAPI_Load() ? vaapi_funcs.vaGetDisplay(XConnection_GetRenderingDisplay()) : nullptr;
    if (vaDisplay && !VAAPI_Init(vaDisplay)) {
        vaDisplay = nullptr;
    }
    return vaDisplay != nullptr;
}

void Stop() {
    VAAPI_Exit(vaDisplay);
    vaDisplay = nullptr;
}

}  // namespace

const BasicVideoBackend basicVideoVAAPI = {
    .name = "BVAAPI",
    .needsLongSlices = true,
    .Start = Start,
    .Stop = Stop,
    .createPicture = CreatePicture,
    .CreateDecoder =
        [](const VideoDecoderConfig& config) { return VAAPI_CreateDecoder(vaDisplay, config); },
    .CopyPicture = CopyPicture,
};
