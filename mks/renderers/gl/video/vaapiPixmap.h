// Pictures of VA-API as a texture, through a pixmap of the X server: the driver scales them into it
// and makes RGB of them, and GLX gives it to GL. Nothing passes through the processor's memory.
//
//     VAAPIPixmap pixmap(width, height);
//     if (pixmap.Draw(display, picture, srcRect, dstRect)) { ... pixmap.GetTexture() ... }
//
// With a context of GLX current, whose display is the rendering one. libva's own GLX part does the
// same, but takes a format of 10 bits a channel where the driver has one, for pixels of 8 bits.
#pragma once

#include <memory>

#include "mks/renderers/mksRenderTypes.h"
#include "mks/renderers/video/vaapiLib.h"

class VAAPIPixmap {
  public:
    // The host needs GLX_EXT_texture_from_pixmap.
    static bool IsSupported();

    VAAPIPixmap(uint32_t width, uint32_t height);
    ~VAAPIPixmap();
    VAAPIPixmap(const VAAPIPixmap&) = delete;
    VAAPIPixmap& operator=(const VAAPIPixmap&) = delete;

    const VideoPictureSize& GetSize() const { return size_; }
    // False when the host refuses. The rectangles lie inside the picture and the pixmap.
    [[nodiscard]] bool Draw(VADisplay display, VASurfaceID picture, const MKSRenderRect& src,
                            const MKSRenderRect& dst);
    uint32_t GetTexture() const { return texture_; }  // of GL_TEXTURE_2D, with one level

  private:
    void Bind() const;

    const VideoPictureSize size_;
    bool isGood_ = false;
    Pixmap pixmap_ = kXNone;
    XID glxPixmap_ = kXNone;
    uint32_t texture_ = 0;
};

// A pixmap of that size, which is the last one if it fits.
VAAPIPixmap& VAAPIPixmap_Get(std::unique_ptr<VAAPIPixmap>* last, const VideoPictureSize& size);
