// VA-API for the GL renderer. See glVideo.h.
//
// Decoded pictures reach textures through memory. Scaled ones are drawn by the driver into a pixmap
// of X, which GL uses as a texture.
#include <algorithm>
#include <optional>

#include "mks/renderers/gl/glSurfaceCopy.h"
#include "mks/renderers/gl/glTextureView.h"
#include "mks/renderers/gl/glVideo.h"
#include "mks/renderers/gl/vmglWindow.h"
#include "mks/x11/xConnection.h"

namespace {

VADisplay vaDisplay = nullptr;  // while the back-end runs

// ---- Pictures ----------------------------------------------------------------------------------

// A picture as memory, in the driver's own when its surface has the format already.
class MappedImage {
  public:
    MappedImage(VASurfaceID surface, const VAImageFormat& format, const Svga3dExtent& extent) {
        constexpr uint32_t kAlignment = 16;
        const auto align = [](uint32_t size) {
            return static_cast<int>((size + kAlignment - 1) / kAlignment * kAlignment);
        };
        if (vaapi_funcs.vaSyncSurface(vaDisplay, surface) != VA_STATUS_SUCCESS) {
            return;
        }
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
            if (!hasImage_ ||
                vaapi_funcs.vaGetImage(vaDisplay, surface, 0, 0, extent.width, extent.height,
                                       image_.image_id) != VA_STATUS_SUCCESS) {
                return;
            }
        }
        void* data = nullptr;
        if (image_.width >= extent.width && image_.height >= extent.height &&
            vaapi_funcs.vaMapBuffer(vaDisplay, image_.buf, &data) == VA_STATUS_SUCCESS) {
            data_ = static_cast<const uint8_t*>(data);
        }
    }
    ~MappedImage() {
        if (data_) {
            vaapi_funcs.vaUnmapBuffer(vaDisplay, image_.buf);
        }
        if (hasImage_) {
            vaapi_funcs.vaDestroyImage(vaDisplay, image_.image_id);
        }
    }
    MappedImage(const MappedImage&) = delete;
    MappedImage& operator=(const MappedImage&) = delete;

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
        if (format.fourcc == VAAPI_NO_FORMAT) {
            return;
        }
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

// A pixmap of the X server that is a texture, too. The Xlib calls have their own lock; it is
// recursive, and held around those of GLX.
class PixmapTexture {
  public:
    PixmapTexture(uint32_t width, uint32_t height) {
        Display* const display = XConnection_GetRenderingDisplay();
        const MKSXlibScope scope;
        const Window root = MKSXlib_DefaultRootWindow(display);
        const int screen = MKSXlib_DefaultScreen(display);
        const auto depth = static_cast<unsigned>(MKSXlib_DefaultDepth(display, screen));
        constexpr unsigned kWithAlpha = 32, kWithoutAlpha = 24;
        if (depth != kWithAlpha && depth != kWithoutAlpha) {
            return;
        }
        const GLXFBConfig config = ChooseConfig(display, screen, depth == kWithAlpha);
        if (!config) {
            return;
        }
        pixmap_ = MKSXlib_XCreatePixmap(display, root, width, height, depth);
        const int attributes[] = {
            GLX_TEXTURE_TARGET_EXT,
            GLX_TEXTURE_2D_EXT,
            GLX_MIPMAP_TEXTURE_EXT,
            kXFalse,
            GLX_TEXTURE_FORMAT_EXT,
            depth == kWithAlpha ? GLX_TEXTURE_FORMAT_RGBA_EXT : GLX_TEXTURE_FORMAT_RGB_EXT,
            0};
        glxPixmap_ = _vmglXCreatePixmap(display, config, pixmap_, attributes);
        if (glxPixmap_ == kXNone) {
            return;
        }
        _vmglGenTextures(1, &texture_);
        Bind();
        _vmglXBindTexImageEXT(display, glxPixmap_, GLX_FRONT_LEFT_EXT, nullptr);
        GLint boundWidth = 0;
        _vmglGetTexLevelParameteriv(GL_TEXTURE_2D, 0, GL_TEXTURE_WIDTH, &boundWidth);
        isGood_ = boundWidth != 0;
    }
    ~PixmapTexture() {
        Display* const display = XConnection_GetRenderingDisplay();
        const MKSXlibScope scope;
        if (texture_ != 0) {
            Bind();
            _vmglXReleaseTexImageEXT(display, glxPixmap_, GLX_FRONT_LEFT_EXT);
            _vmglDeleteTextures(1, &texture_);
        }
        if (glxPixmap_ != kXNone) {
            _vmglXDestroyPixmap(display, glxPixmap_);
        }
        if (pixmap_ != kXNone) {
            MKSXlib_XFreePixmap(display, pixmap_);
        }
    }
    PixmapTexture(const PixmapTexture&) = delete;
    PixmapTexture& operator=(const PixmapTexture&) = delete;

    bool IsGood() const { return isGood_; }
    Pixmap GetPixmap() const { return pixmap_; }
    GLuint GetTexture() const { return texture_; }

    // What has been drawn into the pixmap since is in the texture afterwards.
    void Refresh() {
        const MKSXlibScope scope;
        Display* const display = XConnection_GetRenderingDisplay();
        _vmglXWaitX();
        Bind();
        _vmglXReleaseTexImageEXT(display, glxPixmap_, GLX_FRONT_LEFT_EXT);
        _vmglXBindTexImageEXT(display, glxPixmap_, GLX_FRONT_LEFT_EXT, nullptr);
    }

  private:
    static GLXFBConfig ChooseConfig(Display* display, int screen, bool hasAlpha) {
        const int attributes[] = {
            GLX_DRAWABLE_TYPE,
            GLX_PIXMAP_BIT,
            GLX_RENDER_TYPE,
            GLX_RGBA_BIT,
            GLX_X_RENDERABLE,
            kXTrue,
            GLX_RED_SIZE,
            8,
            GLX_GREEN_SIZE,
            8,
            GLX_BLUE_SIZE,
            8,
            GLX_ALPHA_SIZE,
            hasAlpha ? 8 : 0,
            hasAlpha ? GLX_BIND_TO_TEXTURE_RGBA_EXT : GLX_BIND_TO_TEXTURE_RGB_EXT,
            kXTrue,
            GLX_Y_INVERTED_EXT,
            kXTrue,
            0};
        int count = 0;
        GLXFBConfig* const configs = _vmglXChooseFBConfig(display, screen, attributes, &count);
        const GLXFBConfig config = configs && count > 0 ? configs[0] : nullptr;
        if (configs) {
            MKSXlib_XFree(configs);
        }
        return config;
    }
    void Bind() const {
        GLTextureView_DisturbUnits();
        _vmglActiveTexture(GL_TEXTURE0);
        _vmglBindTexture(GL_TEXTURE_2D, texture_);
    }

    bool isGood_ = false;
    Pixmap pixmap_ = kXNone;
    GLXPixmap glxPixmap_ = kXNone;
    GLuint texture_ = 0;
};

class Processor final : public GLVideoProcessor {
  public:
    bool Draw(const VideoPicture& picture, const VideoPictureSize&, const MKSRenderRect& srcRect,
              const GLSurfaceImage& dst, const MKSRenderRect& dstRect) override {
        const Svga3dExtent extent = dst.Extent();
        if (!target_ || size_ != VideoPictureSize{extent.width, extent.height}) {
            target_ = nullptr;  // before the next takes its memory
            target_ = std::make_unique<PixmapTexture>(extent.width, extent.height);
            size_ = {extent.width, extent.height};
        }
        if (!target_->IsGood()) {
            return false;
        }
        const auto at = [](uint32_t value) { return static_cast<short>(value); };
        const auto size = [](uint32_t value) { return static_cast<unsigned short>(value); };
        {
            const MKSXlibScope scope;
            if (vaapi_funcs.vaSyncSurface(vaDisplay, picture.handle) != VA_STATUS_SUCCESS ||
                vaapi_funcs.vaPutSurface(vaDisplay, picture.handle, target_->GetPixmap(),
                                         at(srcRect.x), at(srcRect.y), size(srcRect.width),
                                         size(srcRect.height), at(dstRect.x), at(dstRect.y),
                                         size(dstRect.width), size(dstRect.height), nullptr, 0,
                                         0) != VA_STATUS_SUCCESS) {
                return false;
            }
        }
        target_->Refresh();
        const MKSRenderBox box = {dstRect.x, dstRect.y, 0, dstRect.width, dstRect.height, 1};
        const GLBoxPair pair = {box, box};
        const GLuint texture = target_->GetTexture();
        GLSurfaceTexture_DrawBoxes(GL_TEXTURE_2D, {&texture, 1}, GLProgram::Copy2D, dst,
                                   {&pair, 1});
        _vmglXWaitGL();
        return true;
    }

  private:
    std::unique_ptr<PixmapTexture> target_;
    VideoPictureSize size_ = {};
};

// ---- The back-end ------------------------------------------------------------------------------

void Stop() {
    VAAPI_Exit(vaDisplay);
    vaDisplay = nullptr;
}

bool Start() {
    Display* const display = XConnection_GetRenderingDisplay();
    if (!vaapi_funcs.isLoaded || !display || !vmGLX_EXT_texture_from_pixmap.present) {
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
    .needsLongSlices = true,
    .Start = Start,
    .Stop = Stop,
    .GetVideoCaps = [](uint32_t capability) { return VAAPI_GetVideoCaps(vaDisplay, capability); },
    .createPicture = CreatePicture,
    .CreateDecoder =
        [](const VideoDecoderConfig& config) {
            VideoDecoderConfig named = config;
            named.name = "VAAPI";
            return VAAPI_CreateDecoder(vaDisplay, named);
        },
    .CreateProcessor = []() -> std::unique_ptr<GLVideoProcessor> {
        return std::make_unique<Processor>();
    },
};
