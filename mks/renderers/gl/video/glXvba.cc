// XvBA for the GL renderer. See glVideo.h.
//
// Each picture goes into its texture as soon as it is decoded, and pictures are scaled by the
// renderer's blits.
#include <vector>

#include "lib/svga/svga3dFormat.h"
#include "mks/renderers/gl/glManager.h"
#include "mks/renderers/gl/host/glHost.h"
#include "mks/renderers/gl/video/glVideo.h"
#include "mks/renderers/video/xvbaLib.h"

namespace {

uint32_t GetSurfaceType(uint32_t format) {
    switch (format) {
        case SVGA3D_NV12:
            return XVBA_NV12;
        case SVGA3D_AYUV:
            return XVBA_AYUV;
        case SVGA3D_A8R8G8B8:
            return XVBA_ARGB;
        default:
            return 0;
    }
}

void ReadBack(const XVBAPicture& picture, const GLSurfaceImage& image) {
    const Svga3dExtent extent = image.Extent();
    const uint32_t type = GetSurfaceType(image.surface->format);
    if (type == 0 || extent.width > picture.size.width || extent.height > picture.size.height) {
        return;
    }
    const bool isNV12 = type == XVBA_NV12;
    const uint32_t pitch = isNV12 ? extent.width : extent.width * 4;
    std::vector<uint8_t> pixels(size_t{extent.width} * extent.height * 4);
    XVBAGetSurfaceInput input = {.size = sizeof input,
                                 .session = picture.session,
                                 .surface = picture.surface,
                                 .pixels = pixels.data(),
                                 .pitch = pitch,
                                 .width = extent.width,
                                 .height = extent.height,
                                 .target = {sizeof input.target, type, 0}};
    if (xvba_funcs.XVBAGetSurface(&input) == XVBA_SUCCESS) {
        // Only NV12 has a second plane.
        const uint8_t* const chroma = pixels.data() + size_t{pitch} * extent.height;
        GLVideo_Upload(image, {.planes = {pixels.data(), chroma}, .pitches = {pitch, pitch}});
    }
}

void OnDecoded(const VideoCacheKey& key, const XVBAPicture& picture) {
    const GLSurfaceImage image = GLSurface_GetImage({key.surface->sid, key.slice, 0});
    if (!image.surface) {
        return;
    }
    // The driver shares only textures whose storage may still change.
    const GLSurface& surface = *image.surface;
    const Svga3dExtent extent = image.Extent();
    const bool canShare = !vmGL_ARB_texture_storage.present && surface.arraySize == 1 &&
                          surface.gl.internalFormat == GL_RGBA;
    if (!canShare || !XVBA_CopyToTexture(picture, GLHostX11_GetContext(), surface.texture,
                                         {extent.width, extent.height})) {
        ReadBack(picture, image);
    }
    GLSurfaceImage_MarkWritten(image);
}

constexpr XVBARenderer kGLTextures = {.OnDecoded = OnDecoded};

}  // namespace

const GLVideoBackend glVideoXvBA = {
    .host = XVBA_MakeBackend<kGLTextures>("XVBA"),
    .GetVideoCaps = XVBA_GetVideoCaps,
    .CreateProcessor = nullptr,
};
