// VA-API for the GL renderer. See glVideo.h.
//
// Decoded pictures reach textures within the GPU where GL gets at the driver's memory, and
// otherwise through the processor's. Scaled ones are drawn by the driver into a pixmap of X, which
// GL uses as a texture.
#include "mks/renderers/gl/host/glManagerUtil.h"
#include "mks/renderers/gl/host/vmglWindow.h"
#include "mks/renderers/gl/surfaces/glSurfaceCopy.h"
#include "mks/renderers/gl/surfaces/glSurfaceUtil.h"
#include "mks/renderers/gl/surfaces/glTextureView.h"
#include "mks/renderers/gl/video/glVideo.h"
#include "mks/renderers/gl/video/vaapiPixmap.h"
#include "mks/x11/xConnection.h"
//
#include <va/va_drmcommon.h>

namespace {

// Start sets it and Stop clears it. The code below uses it without a test for null, so pictures
// are made and drawn between those two.
VADisplay vaDisplay = nullptr;  // while the back-end runs

// ---- Pictures ----------------------------------------------------------------------------------

// A picture in the layout of a format: the decoder's own when its surface has that already, or else
// a copy that the driver makes.
class PictureImage {
  public:
    // Tries the decoder's own memory first, which saves a copy, and otherwise has the driver copy
    // the picture into a new image. Failures aren't reported from here: IsGood stays false, and
    // the caller has to ask.
    PictureImage(VASurfaceID surface, const VAImageFormat& format, const Svga3dExtent& extent) {
        constexpr uint32_t kAlignment = 16;
        // Rounds up to whole blocks of 16: 1080 becomes 1095 / 16 * 16 = 1088.
        const auto align = [](uint32_t size) {
            return static_cast<int>((size + kAlignment - 1) / kAlignment * kAlignment);
        };
        // Waits until the decoder has finished with the surface; before that its contents may be
        // incomplete.
        if (vaapi_funcs.vaSyncSurface(vaDisplay, surface) != VA_STATUS_SUCCESS) {
            return;
        }
        // Deriving is tried for NV12 alone. The driver chooses the layout of a derived image, so
        // the result may still be another one; it is then given back, and the flag is cleared so
        // that the copy below is made instead.
        hasImage_ = format.fourcc == VA_FOURCC_NV12 &&
                    vaapi_funcs.vaDeriveImage(vaDisplay, surface, &image_) == VA_STATUS_SUCCESS;
        if (hasImage_ && image_.format.fourcc != format.fourcc) {
            vaapi_funcs.vaDestroyImage(vaDisplay, image_.image_id);
            hasImage_ = false;
        }
        if (!hasImage_) {
            VAImageFormat wanted = format;
            hasImage_ =
                vaapi_funcs.vaCreateImage(vaDisplay, &wanted, align(extent.width),
                                          align(extent.height), &image_) == VA_STATUS_SUCCESS;
            // If the image was created but couldn't be filled, hasImage_ stays true, so the
            // destructor still frees it, while isGood_ stays false.
            if (!hasImage_ ||
                vaapi_funcs.vaGetImage(vaDisplay, surface, 0, 0, extent.width, extent.height,
                                       image_.image_id) != VA_STATUS_SUCCESS) {
                return;
            }
        }
        // A larger image is fine, as the sizes may have been rounded up. A smaller one would be
        // read past its end.
        isGood_ = image_.width >= extent.width && image_.height >= extent.height;
    }
    ~PictureImage() {
        if (hasImage_) {
            vaapi_funcs.vaDestroyImage(vaDisplay, image_.image_id);
        }
    }
    // A copy would destroy the same image a second time.
    PictureImage(const PictureImage&) = delete;
    PictureImage& operator=(const PictureImage&) = delete;

    bool IsGood() const { return isGood_; }

    // Copies it within the GPU. False where GL doesn't get at the driver's memory.
    bool CopyAsTexture(const GLSurfaceImage& to) const {
        GLVideoPlanes planes;
        if (!vmGL_INTEL_texture_from_handle.present || !vmGL_ARB_copy_image.present ||
            !GLVideoPlaneLayout(*to.surface, &planes)) {
            return false;
        }
        // All planes are in one texture, whose rows are the first one's.
        const uint32_t pitch = image_.pitches[0];
        // One texture can span the planes if they share a pitch and each begins at the start of a
        // row. With a pitch of 1920, a second plane at offset 1920 * 1088 begins at row 1088.
        for (uint32_t plane = 0; plane < planes.count; plane++) {
            if (pitch == 0 || image_.pitches[plane] != pitch ||
                image_.offsets[plane] % pitch != 0) {
                return false;
            }
        }
        VABufferInfo memory = {};
        memory.mem_type = VA_SURFACE_ATTRIB_MEM_TYPE_KERNEL_DRM;
        if (vaapi_funcs.vaAcquireBufferHandle(vaDisplay, image_.buf, &memory) !=
            VA_STATUS_SUCCESS) {
            return false;
        }
        const GLFormatInfo& format = to.surface->gl;
        const uint32_t last = planes.count - 1;
        const auto size = [](uint32_t value) { return static_cast<GLsizei>(value); };
        GLTextureView_DisturbUnits();
        // Clears errors of earlier calls, so that the check after the copies sees those of this
        // import and copy alone.
        GLManagerUtil_DrainErrors();
        GLuint texture = 0;
        _vmglGenTextures(1, &texture);
        _vmglActiveTexture(GL_TEXTURE0);
        _vmglBindTexture(GL_TEXTURE_2D, texture);
        _vmglTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
        // The width is the pitch in pixels, padding included, and the height reaches to the end of
        // the last plane. If that one starts at row 1088 and has 540 rows, the texture is 1628
        // high.
        _vmglTextureFromHandleINTEL(GL_TEXTURE_2D, 0, static_cast<GLint>(format.internalFormat),
                                    size(pitch / planes.bytesPerPixel),
                                    size(image_.offsets[last] / pitch + planes.rows[last]),
                                    memory.handle, format.pixelFormat, format.pixelType);
        for (uint32_t plane = 0; plane < planes.count; plane++) {
            // Source and destination may place the planes at different rows, so each side works
            // out its own. The width copied is the destination's.
            _vmglCopyImageSubData(texture, GL_TEXTURE_2D, 0, 0, size(image_.offsets[plane] / pitch),
                                  0, to.surface->texture, GLSurface_GetTarget(*to.surface),
                                  size(to.mip), 0, size(planes.offsets[plane] / planes.pitches[0]),
                                  size(to.face), size(planes.pitches[plane] / planes.bytesPerPixel),
                                  size(planes.rows[plane]), 1);
        }
        const bool isCopied = !GLManagerUtil_DrainErrors();
        _vmglFlush();  // before the decoder writes there again
        _vmglDeleteTextures(1, &texture);
        // Balances vaAcquireBufferHandle on both outcomes of the copy, and comes after the texture
        // that was using the memory is deleted.
        vaapi_funcs.vaReleaseBufferHandle(vaDisplay, image_.buf);
        return isCopied;
    }

    // If the buffer can't be mapped, the texture keeps what it had; nothing tells the caller.
    void CopyThroughMemory(const GLSurfaceImage& to) const {
        void* data = nullptr;
        if (vaapi_funcs.vaMapBuffer(vaDisplay, image_.buf, &data) == VA_STATUS_SUCCESS) {
            const auto* const bytes = static_cast<const uint8_t*>(data);
            GLVideo_Upload(to, {.planes = {bytes + image_.offsets[0], bytes + image_.offsets[1]},
                                .pitches = {image_.pitches[0], image_.pitches[1]}});
            vaapi_funcs.vaUnmapBuffer(vaDisplay, image_.buf);
        }
    }

  private:
    // hasImage_ says that there is an image to destroy, isGood_ that it holds the picture and is
    // large enough. The first can be true without the second.
    bool hasImage_ = false;
    bool isGood_ = false;
    VAImage image_ = {};
};

// Joins a decoder surface to its GL copy. The link is attached before decoding and marked newer
// afterwards; TransferToGL then does the actual copying into a GL image.
class Picture final : public VAAPIPicture, public GLVideoLink {
  public:
    explicit Picture(VASurfaceID surface) : VAAPIPicture(vaDisplay, surface) {}

    void BeforeDecode(const VideoCacheKey& key) override { Attach(key); }
    void AfterDecode(const VideoCacheKey& key) override { MarkNewer(key); }
    void OnUnbind() override { Detach(GLImageRelease::Drop); }
    void BeforeReuse() override { Detach(GLImageRelease::CopyBack); }

  private:
    void TransferToGL(const GLSurfaceImage& image) override {
        const VAImageFormat format = VAAPI_GetImageFormat(image.surface->format);
        // Without a matching VA format nothing is copied, and the image keeps its contents.
        if (format.fourcc == VAAPI_NO_FORMAT) {
            return;
        }
        // The image lives for this one transfer. The way through memory is taken when the GPU copy
        // returns false, be it for a missing extension, an unsuitable layout or a GL error.
        const PictureImage picture(handle, format, image.Extent());
        if (picture.IsGood() && !picture.CopyAsTexture(image)) {
            picture.CopyThroughMemory(image);
        }
    }
};

std::unique_ptr<VideoPicture> CreatePicture(const VideoPictureSize& size) {
    const VASurfaceID surface = VAAPI_CreateSurface(vaDisplay, size);
    return surface == VA_INVALID_SURFACE ? nullptr : std::make_unique<Picture>(surface);
}

// ---- Processing --------------------------------------------------------------------------------

class Processor final : public GLVideoProcessor {
  public:
    // The driver scales and converts the picture into a pixmap as large as the destination. GL
    // then copies dstRect to the same place, which is why both boxes of the pair are equal. False
    // means that nothing was drawn to `dst`.
    bool Draw(const VideoPicture& picture, const VideoPictureSize&, const MKSRenderRect& srcRect,
              const GLSurfaceImage& dst, const MKSRenderRect& dstRect) override {
        const Svga3dExtent extent = dst.Extent();
        VAAPIPixmap& pixmap = VAAPIPixmap_Get(&pixmap_, {extent.width, extent.height});
        if (!pixmap.Draw(vaDisplay, picture.handle, srcRect, dstRect)) {
            return false;
        }
        const MKSRenderBox box = {dstRect.x, dstRect.y, 0, dstRect.width, dstRect.height, 1};
        const GLBoxPair pair = {box, box};
        const GLuint texture = pixmap.GetTexture();
        GLSurfaceTexture_DrawBoxes(GL_TEXTURE_2D, {&texture, 1}, GLProgram::Copy2D, dst,
                                   {&pair, 1});
        // Makes GL's reading of the pixmap come before later X rendering, such as the next picture
        // drawn into it.
        _vmglXWaitGL();
        return true;
    }

  private:
    // Kept from one draw to the next, and handed to VAAPIPixmap_Get with the size that is wanted
    // now.
    std::unique_ptr<VAAPIPixmap> pixmap_;
};

// ---- The back-end ------------------------------------------------------------------------------

void Stop() {
    VAAPI_Exit(vaDisplay);
    vaDisplay = nullptr;
}

// What can be tested without a VA display is tested first. If initialisation fails, vaDisplay goes
// back to null, so a failed start leaves no display behind.
bool Start() {
    Display* const display = XConnection_GetRenderingDisplay();
    if (!vaapi_funcs.isLoaded || !display || !VAAPIPixmap::IsSupported()) {
        return false;
    }
    vaDisplay = vaapi_funcs.vaGetDisplay(display);
    if (!vaDisplay || !VAAPI_Init(vaDisplay)) {
        vaDisplay = nullptr;
        return false;
    }
    return true;
}

}  // namespace

const GLVideoBackend glVideoVAAPI = {
    .host =
        {
            .name = "VAAPI",
            .needsLongSlices = true,
            .Start = Start,
            .Stop = Stop,
            .createPicture = CreatePicture,
            .CreateDecoder =
                [](const VideoDecoderConfig& config) {
                    return VAAPI_CreateDecoder(vaDisplay, config);
                },
        },
    .GetVideoCaps = [](uint32_t capability) { return VAAPI_GetVideoCaps(vaDisplay, capability); },
    .CreateProcessor = []() -> std::unique_ptr<GLVideoProcessor> {
        return std::make_unique<Processor>();
    },
};
