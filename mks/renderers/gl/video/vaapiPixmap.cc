#include "mks/renderers/gl/video/vaapiPixmap.h"

#include <algorithm>
#include <span>

#include "mks/renderers/gl/host/glHost.h"
#include "mks/renderers/gl/host/vmglWindow.h"
#include "mks/renderers/gl/surfaces/glTextureView.h"
#include "mks/x11/xConnection.h"

namespace {

constexpr int kChannelBits = 8;
constexpr unsigned kDepthWithAlpha = 32, kDepthWithoutAlpha = 24;

// GLX puts those with more bits a channel first.
GLXFBConfig ChooseConfig(Display* display, int screen, bool hasAlpha) {
    const int attributes[] = {GLX_DRAWABLE_TYPE,
                              GLX_PIXMAP_BIT,
                              GLX_RENDER_TYPE,
                              GLX_RGBA_BIT,
                              GLX_X_RENDERABLE,
                              kXTrue,
                              GLX_RED_SIZE,
                              kChannelBits,
                              GLX_GREEN_SIZE,
                              kChannelBits,
                              GLX_BLUE_SIZE,
                              kChannelBits,
                              GLX_ALPHA_SIZE,
                              hasAlpha ? kChannelBits : 0,
                              hasAlpha ? GLX_BIND_TO_TEXTURE_RGBA_EXT : GLX_BIND_TO_TEXTURE_RGB_EXT,
                              kXTrue,
                              GLX_Y_INVERTED_EXT,
                              kXTrue,
                              0};
    int count = 0;
    GLXFBConfig* const configs = _vmglXChooseFBConfig(display, screen, attributes, &count);
    if (!configs) {
        return nullptr;
    }
    const std::span all(configs, static_cast<size_t>(count));
    const auto found = std::ranges::find_if(all, [&](GLXFBConfig config) {
        int bits = 0;
        return _vmglXGetFBConfigAttrib(display, config, GLX_GREEN_SIZE, &bits) == 0 &&
               bits == kChannelBits;
    });
    const GLXFBConfig config = found == all.end() ? nullptr : *found;
    MKSXlib_XFree(configs);
    return config;
}

// Drivers don't expect a server to go, and GLX and VA-API call it through them.
bool IsServerThere(Display* display) {
    MKSXlib_XSync(display, kXFalse);
    return !MKSXlib_IsDisplayLost(display);
}

}  // namespace

bool VAAPIPixmap::IsSupported() {
    return vmGLX_EXT_texture_from_pixmap.present && GLHostX11_GetContext();
}

// The Xlib calls have their own lock; it is recursive, and held around those of GLX.
VAAPIPixmap::VAAPIPixmap(uint32_t width, uint32_t height) : size_{width, height} {
    Display* const display = XConnection_GetRenderingDisplay();
    const MKSXlibScope scope;
    if (!IsServerThere(display)) {
        return;
    }
    const int screen = MKSXlib_DefaultScreen(display);
    const auto depth = static_cast<unsigned>(MKSXlib_DefaultDepth(display, screen));
    const bool hasAlpha = depth == kDepthWithAlpha;
    const GLXFBConfig config =
        hasAlpha || depth == kDepthWithoutAlpha ? ChooseConfig(display, screen, hasAlpha) : nullptr;
    if (!config) {
        return;
    }
    pixmap_ =
        MKSXlib_XCreatePixmap(display, MKSXlib_DefaultRootWindow(display), width, height, depth);
    const int attributes[] = {GLX_TEXTURE_TARGET_EXT,
                              GLX_TEXTURE_2D_EXT,
                              GLX_MIPMAP_TEXTURE_EXT,
                              kXFalse,
                              GLX_TEXTURE_FORMAT_EXT,
                              hasAlpha ? GLX_TEXTURE_FORMAT_RGBA_EXT : GLX_TEXTURE_FORMAT_RGB_EXT,
                              0};
    glxPixmap_ = _vmglXCreatePixmap(display, config, pixmap_, attributes);
    if (glxPixmap_ == kXNone) {
        return;
    }
    _vmglGenTextures(1, &texture_);
    Bind();
    _vmglTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    _vmglXBindTexImageEXT(display, glxPixmap_, GLX_FRONT_LEFT_EXT, nullptr);
    GLint boundWidth = 0;
    _vmglGetTexLevelParameteriv(GL_TEXTURE_2D, 0, GL_TEXTURE_WIDTH, &boundWidth);
    isGood_ = boundWidth != 0;
}

VAAPIPixmap::~VAAPIPixmap() {
    Display* const display = XConnection_GetRenderingDisplay();
    const MKSXlibScope scope;
    if (!IsServerThere(display)) {
        return;  // all went with it
    }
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

void VAAPIPixmap::Bind() const {
    GLTextureView_DisturbUnits();
    _vmglActiveTexture(GL_TEXTURE0);
    _vmglBindTexture(GL_TEXTURE_2D, texture_);
}

bool VAAPIPixmap::Draw(VADisplay display, VASurfaceID picture, const MKSRenderRect& src,
                       const MKSRenderRect& dst) {
    const auto at = [](uint32_t value) { return static_cast<short>(value); };
    const auto size = [](uint32_t value) { return static_cast<unsigned short>(value); };
    Display* const xDisplay = XConnection_GetRenderingDisplay();
    const MKSXlibScope scope;
    if (!isGood_ || !IsServerThere(xDisplay) ||
        vaapi_funcs.vaSyncSurface(display, picture) != VA_STATUS_SUCCESS ||
        vaapi_funcs.vaPutSurface(display, picture, pixmap_, at(src.x), at(src.y), size(src.width),
                                 size(src.height), at(dst.x), at(dst.y), size(dst.width),
                                 size(dst.height), nullptr, 0, 0) != VA_STATUS_SUCCESS) {
        return false;
    }
    // What has been drawn into the pixmap is in the texture when it is bound again.
    _vmglXWaitX();
    Bind();
    _vmglXReleaseTexImageEXT(xDisplay, glxPixmap_, GLX_FRONT_LEFT_EXT);
    _vmglXBindTexImageEXT(xDisplay, glxPixmap_, GLX_FRONT_LEFT_EXT, nullptr);
    return true;
}

VAAPIPixmap& VAAPIPixmap_Get(std::unique_ptr<VAAPIPixmap>* last, const VideoPictureSize& size) {
    if (!*last || (*last)->GetSize() != size) {
        *last = nullptr;  // before the next takes its memory
        *last = std::make_unique<VAAPIPixmap>(size.width, size.height);
    }
    return **last;
}
