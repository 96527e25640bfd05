// VA-API for the renderers without 3D. See basicVideo.h.
#include "mks/renderers/video/basicVaapi.h"

#include "lib/raster/rasterops.h"
#include "mks/x11/xConnection.h"

namespace {

// Points at the caller's output without copying it, so that has to outlive the back-end.
const BasicVaapiOutput* way;    // while the back-end runs
VADisplay vaDisplay = nullptr;  // likewise

// Has the driver convert the picture into an image of its own.
bool CopyThroughMemory(VASurfaceID picture, const VideoPictureSize& size, uint32_t sid) {
    // Lengths are rounded up to multiples of 16: 1080 becomes 1095 / 16 * 16 = 1088, while 1920
    // stays as it is. Only the image is that large; what is fetched and copied keeps the true
    // size.
    constexpr uint32_t kAlignment = 16;
    const auto align = [](uint32_t length) {
        return static_cast<int>((length + kAlignment - 1) / kAlignment * kAlignment);
    };
    VAImageFormat format = VAAPI_GetImageFormat(SVGA3D_X8R8G8B8);
    VAImage image;
    if (format.fourcc == VAAPI_NO_FORMAT ||
        vaapi_funcs.vaCreateImage(vaDisplay, &format, align(size.width), align(size.height),
                                  &image) != VA_STATUS_SUCCESS) {
        return false;
    }
    void* data = nullptr;
    // The chain stops at the first failure, so the buffer is mapped only after the picture has
    // arrived in it, and unmapped below only if it was mapped. The image itself exists by now and
    // is destroyed either way.
    const bool isCopied = vaapi_funcs.vaGetImage(vaDisplay, picture, 0, 0, size.width, size.height,
                                                 image.image_id) == VA_STATUS_SUCCESS &&
                          vaapi_funcs.vaMapBuffer(vaDisplay, image.buf, &data) == VA_STATUS_SUCCESS;
    if (isCopied) {
        const BasicVideoPixels pixels(sid);
        // The two sides have pitches of their own, so rows are copied one by one, each of
        // size.width * 4 bytes.
        Raster_CopyRect((*pixels).data, (*pixels).rowPitch,
                        static_cast<const uint8_t*>(data) + image.offsets[0], image.pitches[0],
                        sizeof(uint32_t), 0, 0, 0, 0, size.width, size.height);
        vaapi_funcs.vaUnmapBuffer(vaDisplay, image.buf);
    }
    vaapi_funcs.vaDestroyImage(vaDisplay, image.image_id);
    return isCopied;
}

// Refusing each copy sends BasicVaapi_CopyPicture on to CopyThroughMemory.
constexpr BasicVaapiOutput kThroughMemory = {
    .Stop = [] {},
    .Copy = [](VADisplay, VASurfaceID, const VideoPictureSize&, uint32_t) { return false; },
};

}  // namespace

bool BasicVaapi_Start(const BasicVaapiOutput& output) {
    vaDisplay =
        VAAPI_Load() ? vaapi_funcs.vaGetDisplay(XConnection_GetRenderingDisplay()) : nullptr;
    if (vaDisplay && !VAAPI_Init(vaDisplay)) {
        vaDisplay = nullptr;
    }
    way = &output;
    return vaDisplay != nullptr;
}

void BasicVaapi_Stop() {
    // The output stops first, while the display that its Copy was given is still open.
    way->Stop();
    VAAPI_Exit(vaDisplay);
    vaDisplay = nullptr;
}

// A failed creation becomes null here, so no picture is made around an invalid surface.
std::unique_ptr<VideoPicture> BasicVaapi_CreatePicture(const VideoPictureSize& size) {
    const VASurfaceID surface = VAAPI_CreateSurface(vaDisplay, size);
    return surface == VA_INVALID_SURFACE ? nullptr
                                         : std::make_unique<VAAPIPicture>(vaDisplay, surface);
}

std::unique_ptr<VideoDecoder> BasicVaapi_CreateDecoder(const VideoDecoderConfig& config) {
    return VAAPI_CreateDecoder(vaDisplay, config);
}

bool BasicVaapi_CopyPicture(const VideoCacheKey&, const VideoPicture* picture,
                            const VideoPictureSize& size, uint32_t sid) {
    // Waits until the driver has finished with the surface, since a copy made earlier could show a
    // half-decoded picture. The output's own way is tried next, and memory only when that
    // declines. The picture must not be null.
    return vaapi_funcs.vaSyncSurface(vaDisplay, picture->handle) == VA_STATUS_SUCCESS &&
           (way->Copy(vaDisplay, picture->handle, size, sid) ||
            CopyThroughMemory(picture->handle, size, sid));
}

const BasicVideoBackend basicVideoVAAPI = BasicVaapi_MakeBackend<kThroughMemory>();
