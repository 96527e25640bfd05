// VA-API for the GL renderer. See glVideo.h.
//
// Decoded pictures reach textures through memory. Scaled ones are drawn by the driver into a pixmap
// of X, which GL uses as a texture.
#include <algorithm>
#include <optional>

#include "mks/renderers/gl/glSurfaceCopy.h"
#include "mks/renderers/gl/glVideo.h"
#include "mks/renderers/gl/vaapiPixmap.h"
#include "mks/renderers/gl/vmglWindow.h"
#include "mks/x11/xConnection.h"

namespace {

VADisplay vaDisplay = nullptr;  // while the back-end runs

// ---- Pictures ----------------------------------------------------------------------------------

// A picture as memory, in the driver's own when its surface has the format already.
class MappedImage {
  public:
    // Waits until the surface is decoded, then gets at its pixels in one of two ways: the driver's
    // own memory for NV12, or else a new image that vaGetImage fills with a copy. Any failure
    // leaves data_ null, and Get() then returns nothing.
    MappedImage(VASurfaceID surface, const VAImageFormat& format, const Svga3dExtent& extent) {
        constexpr uint32_t kAlignment = 16;
        // Rounds up to a multiple of 16: a height of 1080 becomes (1080 + 15) / 16 * 16 = 1088,
        // while a width of 1920 stays as it is. The copy below still covers the exact extent only.
        const auto align = [](uint32_t size) {
            return static_cast<int>((size + kAlignment - 1) / kAlignment * kAlignment);
        };
        if (vaapi_funcs.vaSyncSurface(vaDisplay, surface) != VA_STATUS_SUCCESS) {
            return;
        }
        hasImage_ = format.fourcc == VA_FOURCC_NV12 &&
                    vaapi_funcs.vaDeriveImage(vaDisplay, surface, &image_) == VA_STATUS_SUCCESS;
        // The driver derives an image in whatever layout the surface has. One that isn't in the
        // wanted format is given back, and the copying path takes over.
        if (hasImage_ && image_.format.fourcc != format.fourcc) {
            vaapi_funcs.vaDestroyImage(vaDisplay, image_.image_id);
            hasImage_ = false;
        }
        if (!hasImage_) {
            VAImageFormat wanted = format;
            hasImage_ =
                vaapi_funcs.vaCreateImage(vaDisplay, &wanted, align(extent.width),
                                          align(extent.height), &image_) == VA_STATUS_SUCCESS;
            // When only vaGetImage fails, hasImage_ stays true, so that the destructor still
            // destroys the image, but nothing has been mapped.
            if (!hasImage_ ||
                vaapi_funcs.vaGetImage(vaDisplay, surface, 0, 0, extent.width, extent.height,
                                       image_.image_id) != VA_STATUS_SUCCESS) {
                return;
            }
        }
        void* data = nullptr;
        // An image smaller than the picture isn't mapped, as an upload of the full extent would
        // read past its end.
        if (image_.width >= extent.width && image_.height >= extent.height &&
            vaapi_funcs.vaMapBuffer(vaDisplay, image_.buf, &data) == VA_STATUS_SUCCESS) {
            data_ = static_cast<const uint8_t*>(data);
        }
    }
    // Undoes just what the constructor achieved, going by data_ and hasImage_. The buffer belongs
    // to the image, so it is unmapped first.
    ~MappedImage() {
        if (data_) {
            vaapi_funcs.vaUnmapBuffer(vaDisplay, image_.buf);
        }
        if (hasImage_) {
            vaapi_funcs.vaDestroyImage(vaDisplay, image_.image_id);
        }
    }
    // A copy would unmap and destroy the same image a second time.
    MappedImage(const MappedImage&) = delete;
    MappedImage& operator=(const MappedImage&) = delete;

    // The pointers lead into the mapping and are valid only while this object lives. Two planes
    // are handed on, each at its offset in the one mapped buffer.
    std::optional<GLVideoMemory> Get() const {
        if (!data_) {
            return std::nullopt;
        }
        return GLVideoMemory{.planes = {data_ + image_.offsets[0], data_ + image_.offsets[1]},
                             .pitches = {image_.pitches[0], image_.pitches[1]}};
    }

  private:
    bool hasImage_ = false;
    VAImage image_ = {};
    const uint8_t* data_ = nullptr;
};

// A decoder's surface that is linked to GL images. The hooks keep the link in step with decoding:
// it is attached before a decode and marked newer after it. Unbinding drops the images, while
// reuse of the surface asks for a copy back first.
class Picture final : public VAAPIPicture, public GLVideoLink {
  public:
    explicit Picture(VASurfaceID surface) : VAAPIPicture(vaDisplay, surface) {}

    void BeforeDecode(const VideoCacheKey& key) override { Attach(key); }
    void AfterDecode(const VideoCacheKey& key) override { MarkNewer(key); }
    void OnUnbind() override { Detach(GLImageRelease::Drop); }
    void BeforeReuse() override { Detach(GLImageRelease::CopyBack); }

  private:
    // Does nothing for a format that VA-API has no image for, or when the surface can't be mapped.
    void TransferToGL(const GLSurfaceImage& image) override {
        const VAImageFormat format = VAAPI_GetImageFormat(image.surface->format);
        if (format.fourcc == VAAPI_NO_FORMAT) {
            return;
        }
        // Has to stay in scope until the upload returns, since the memory it describes is unmapped
        // by its destructor.
        const MappedImage mapped(handle, format, image.Extent());
        if (const std::optional<GLVideoMemory> memory = mapped.Get()) {
            GLVideo_Upload(image, *memory);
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
    // Works in two steps: the driver scales the picture into a pixmap as large as the destination,
    // then GL draws the pixmap's texture into the destination. Returns false before any GL drawing
    // if the driver fails.
    bool Draw(const VideoPicture& picture, const VideoPictureSize&, const MKSRenderRect& srcRect,
              const GLSurfaceImage& dst, const MKSRenderRect& dstRect) override {
        const Svga3dExtent extent = dst.Extent();
        VAAPIPixmap& pixmap = VAAPIPixmap_Get(&pixmap_, {extent.width, extent.height});
        if (!pixmap.Draw(vaDisplay, picture.handle, srcRect, dstRect)) {
            return false;
        }
        // Source and destination boxes are equal because the scaling is already done. With a
        // dstRect of 640x360 at (10, 20), the driver has put the result at that very place in the
        // pixmap.
        const MKSRenderBox box = {dstRect.x, dstRect.y, 0, dstRect.width, dstRect.height, 1};
        const GLBoxPair pair = {box, box};
        const GLuint texture = pixmap.GetTexture();
        GLSurfaceTexture_DrawBoxes(GL_TEXTURE_2D, {&texture, 1}, GLProgram::Copy2D, dst,
                                   {&pair, 1});
        // Makes GL's read of the pixmap come before X requests that follow, so a later picture
        // can't overwrite it too early.
        _vmglXWaitGL();
        return true;
    }

  private:
    std::unique_ptr<VAAPIPixmap> pixmap_;
};

// ---- The back-end ------------------------------------------------------------------------------

void Stop() {
    VAAPI_Exit(vaDisplay);
    vaDisplay = nullptr;
}

// vaDisplay is set only if this returns true. The pixmaps are checked for here because Processor
// has no other way to draw.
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
                    // The lambdas capture nothing and read vaDisplay when they are called, so the
                    // table can be constant although the display comes and goes.
                    return VAAPI_CreateDecoder(vaDisplay, config);
                },
        },
    .GetVideoCaps = [](uint32_t capability) { return VAAPI_GetVideoCaps(vaDisplay, capability); },
    .CreateProcessor = []() -> std::unique_ptr<GLVideoProcessor> {
        return std::make_unique<Processor>();
    },
};
