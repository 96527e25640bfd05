/*
 * Copies, scales, converts and resolves images of surfaces, and draws one into the window. Most
 * requests meet in the stretching blit, which takes the first route that fits: a copy of the
 * region, a draw with a shader, a framebuffer blit, or a conversion in memory. Multisampled
 * sources are resolved first and then take the same way again. Draws read their source through a
 * binding object that has to live until the draw is issued, as its destructor restores the
 * texture's range of levels. Much of the care goes to sRGB: colours that are decoded on reading
 * must be encoded on writing.
 */
#include "mks/renderers/gl/surfaces/glSurfaceCopy.h"

#include <algorithm>
#include <memory>
#include <vector>

#include "lib/log/log.h"
#include "lib/svga/svga3dBlt.h"
#include "mks/renderers/gl/glManager.h"
#include "mks/renderers/gl/glSampler.h"
#include "mks/renderers/gl/glState.h"
#include "mks/renderers/gl/host/glContextMux.h"
#include "mks/renderers/gl/host/glManagerUtil.h"
#include "mks/renderers/gl/shaders/glPrograms.h"
#include "mks/renderers/gl/surfaces/glFbo.h"
#include "mks/renderers/gl/surfaces/glRegionCopy.h"
#include "mks/renderers/gl/surfaces/glSurfaceBuffer.h"
#include "mks/renderers/gl/surfaces/glSurfaceTexture.h"
#include "mks/renderers/gl/surfaces/glTextureView.h"

namespace {

// AYUV has the flag as well, but CanSample refuses it, so it isn't drawn with the video programs.
bool IsYUV(uint32_t format) {
    return (SVGA3dFormat_GetInfo(format).flags & SVGA3D_FMT_YUV) != 0 && format != SVGA3D_AYUV;
}

// Whether GL's channels mean what the shader's output does.
bool DrawsPlain(const GLSurface& surface) {
    // No swizzle means that the channels are stored as GL names them. A swizzle that takes alpha
    // from green marks a two-channel texture: what a shader writes as green would be read back as
    // alpha, so such a surface isn't drawn to.
    const GLSwizzle* const swizzle = surface.gl.swizzle;
    return !IsYUV(surface.format) && !GLFormat_IsCompressed(surface.format) &&
           surface.gl.channelClass != GL_CHANNEL_OTHER &&
           !(surface.gl.channelClass & GL_CHANNEL_BUMP) &&
           (!swizzle || ((*swizzle)[0] == GL_RED && (*swizzle)[3] != GL_GREEN));
}

// The copy programs read ordinary textures that return floats. GL needs other sampler types in the
// shader for multisampled and for integer textures.
bool CanSample(const GLSurface& surface) {
    return surface.samples == 0 && !surface.gl.IsInteger() && surface.format != SVGA3D_AYUV &&
           !(surface.gl.channelClass & GL_CHANNEL_BUMP);
}

GLProgram GetCopyProgram(GLenum target) {
    switch (target) {
        case GL_TEXTURE_1D:
            return GLProgram::Copy1D;
        case GL_TEXTURE_1D_ARRAY:
            return GLProgram::Copy1DArray;
        case GL_TEXTURE_2D_ARRAY:
            return GLProgram::Copy2DArray;
        case GL_TEXTURE_3D:
            return GLProgram::Copy3D;
        case GL_TEXTURE_CUBE_MAP:
            return GLProgram::CopyCube;
        case GL_TEXTURE_CUBE_MAP_ARRAY:
            return GLProgram::CopyCubeArray;
        default:
            return GLProgram::Copy2D;
    }
}

GLRect ToRect(const MKSRenderBox& box) {
    return {static_cast<float>(box.x), static_cast<float>(box.y), static_cast<float>(box.width),
            static_cast<float>(box.height)};
}

GLProgram GetVideoProgram(const GLSurface& surface) {
    GLVideoProgram program = GL_VIDEO_PACKED_TO_RGB;
    if (surface.format == SVGA3D_NV12) {
        program = surface.arraySize > 1 ? GL_VIDEO_NV12_ARRAY_TO_RGB : GL_VIDEO_NV12_TO_RGB;
    } else if (surface.format == SVGA3D_YV12) {
        program = GL_VIDEO_YV12_TO_RGB;
    }
    // The value of GLVideoProgram is added to the first video entry of GLProgram, so both enums
    // must list these programs in the same order.
    return static_cast<GLProgram>(static_cast<uint32_t>(GLProgram::FirstVideo) + program);
}

// Chooses the program that reads the source; false when there is none.
bool UseSourceProgram(const GLSurfaceImage& src, const MKSRenderBox& srcBox, float z,
                      uint32_t mode) {
    const GLSurface& surface = *src.surface;
    const Svga3dExtent extent = src.Extent();
    if (IsYUV(surface.format)) {
        if (!GLPrograms_Use(GetVideoProgram(surface))) {
            return false;
        }
        GLPrograms_Set("size", static_cast<float>(extent.width), static_cast<float>(extent.height));
        GLPrograms_SetInt("isUYVY", surface.format == SVGA3D_UYVY);
        GLPrograms_Set("layer", static_cast<float>(src.face));
        return true;
    }
    const GLenum target = GLSurface_GetTarget(surface);
    GLProgram program = GetCopyProgram(target);
    // The variants for extended range and for opaque colours are chosen for plain 2D textures
    // alone; the other targets keep the program picked by their shape.
    if (target == GL_TEXTURE_2D) {
        const uint32_t flags = SVGA3dFormat_GetInfo(surface.format).flags;
        if (mode & GL_BLIT_XR_BIAS) {
            program = GLProgram::CopyXRBias;
        } else if (!glManager.textureSwizzle && (flags & SVGA3D_FMT_COLOR) &&
                   !(flags & SVGA3D_FMT_ALPHA)) {
            // Without texture swizzles, GL can't be told to return one for an alpha that the
            // format doesn't have, so a separate program is used.
            program = GLProgram::CopyOpaque;
        }
    }
    if (!GLPrograms_Use(program)) {
        return false;
    }
    if (target != GL_TEXTURE_1D && target != GL_TEXTURE_2D) {
        const float depth = static_cast<float>(extent.depth);
        // A volume's coordinate runs from 0 to 1 over its depth: in a volume of 4 slices, box z =
        // 1 with z = 0.5 gives 1.5 / 4 = 0.375, the middle of slice 1. Array layers are counted in
        // whole numbers and aren't divided.
        const float layer = surface.storedAsArray ? static_cast<float>(srcBox.z) + z
                            : surface.IsVolume()  ? (static_cast<float>(srcBox.z) + z) / depth
                                                  : static_cast<float>(src.face);
        GLPrograms_Set("layer", layer);
    }
    return true;
}

bool DrawBlit(const GLSurfaceImage& src, const GLSurfaceImage& dst, const MKSRenderBox& srcBox,
              const MKSRenderBox& dstBox, uint32_t mode) {
    // False here means that nothing was drawn, and the caller tries another route. The shaders
    // write float colours, so depth and integer destinations are refused.
    if (!CanSample(*src.surface) || !DrawsPlain(*dst.surface) || dst.surface->gl.IsDepth() ||
        dst.surface->gl.IsInteger()) {
        return false;
    }
    const Svga3dExtent srcExtent = src.Extent(), dstExtent = dst.Extent();
    // Neighbouring values of video formats can be brightness and colour difference, so filtering
    // between them would mix unlike things.
    const bool isSmooth = (mode & GL_BLIT_SMOOTH) && !IsYUV(src.surface->format);
    // Colours that are decoded have to be encoded again, which GL does where it stores them as
    // sRGB.
    const bool isDecoded = !(mode & GL_BLIT_RAW) && GLFormat_IsSRGB(src.surface->format) &&
                           (GLFormat_IsSRGB(dst.surface->format) || dst.surface->gl.srgbStorage);
    // A linear source is encoded for an sRGB destination even though nothing was decoded.
    // GL_BLIT_ENCODE forces encoding whatever the destination's format. With GL_BLIT_RAW alone
    // neither step happens, and grey 0x80 stays 0x80.
    const bool isEncoded = isDecoded || (mode & GL_BLIT_ENCODE) ||
                           (!(mode & GL_BLIT_RAW) && GLFormat_IsSRGB(dst.surface->format));
    const uint32_t flags = isEncoded ? uint32_t{GL_QUAD_ENCODE_SRGB} : 0;
    for (uint32_t i = 0; i < dstBox.depth; i++) {
        const uint32_t slice = dst.surface->IsVolume() ? dstBox.z + i : dst.face;
        // Takes the middle of each destination slice back to the source box. From 4 slices to 2,
        // the passes get z = 1 and z = 3, each the border between the two source slices that it
        // stands for.
        const float z = (static_cast<float>(i) + 0.5F) * static_cast<float>(srcBox.depth) /
                        static_cast<float>(dstBox.depth);
        if (!GLFBO_BindImage(dst, slice, GL_DRAW_FRAMEBUFFER)) {
            return false;
        }
        // Lives for one pass of the loop, so the texture's range of levels is restored after each
        // slice is drawn.
        const GLSourceBinding binding(src, 0, isSmooth, isDecoded);
        if (!UseSourceProgram(src, srcBox, z, mode)) {
            return false;
        }
        GLManagerUtil_DrawQuad(ToRect(srcBox), srcExtent.width, srcExtent.height, ToRect(dstBox),
                               dstExtent.width, dstExtent.height, flags);
    }
    return true;
}

// In memory, for formats that GL can't draw to or sample.
void ConvertBlit(const GLSurfaceImage& src, const GLSurfaceImage& dst,
                 const MKSRenderCopyBox& box) {
    const uint32_t from = src.surface->format, to = dst.surface->format;
    // A pair of formats without a conversion leaves the destination's pixels as they were. The log
    // is throttled because a guest may repeat the same blit for each frame.
    if (!SVGA3dBlt_CanConvert(from, to)) {
        static uint32_t counter = 0;
        LogThrottled(&counter, "GLManager: Unhandled blt: srcFormat=%u, destFormat=%u\n", from, to);
        return;
    }
    const auto makeView = [](uint32_t format, const Svga3dExtent& extent,
                             std::vector<uint8_t>* memory) {
        Svga3dImageView view = {format, extent, 0, 0, nullptr};
        view.rowPitch = SVGA3dFormat_GetRowPitch(SVGA3dFormat_GetInfo(format), extent);
        memory->resize(size_t{SVGA3dSurface_ComputeSlicePitch(&view)} * extent.depth);
        // Taken after the resize, which may move the vector's memory. The vectors are declared
        // outside so that the views' pointers stay valid until the upload.
        view.data = memory->data();
        return view;
    };
    std::vector<uint8_t> srcMemory, dstMemory;
    const Svga3dExtent srcExtent = src.Extent(), dstExtent = dst.Extent();
    const Svga3dImageView srcView = makeView(from, srcExtent, &srcMemory);
    const Svga3dImageView dstView = makeView(to, dstExtent, &dstMemory);
    GLSurfaceTexture_Download(src, srcView,
                              {0, 0, 0, srcExtent.width, srcExtent.height, srcExtent.depth});
    // The destination is read as well, because the box may cover just a part of it while the whole
    // level is uploaded afterwards. Without this, the pixels around the box would turn to zeros.
    GLSurfaceTexture_Download(dst, dstView,
                              {0, 0, 0, dstExtent.width, dstExtent.height, dstExtent.depth});
    SVGA3dBlt_ConvertImage(srcView, dstView, box);
    GLSurfaceTexture_Upload(dst, dstView,
                            {0, 0, 0, dstExtent.width, dstExtent.height, dstExtent.depth});
}

// Through views in the sRGB format. False where GL has none, or nothing is to be averaged.
bool ResolveEncoded(const GLSurfaceImage& src, const GLSurfaceImage& dst, uint32_t format) {
    const Svga3dExtent extent = src.Extent();
    // Texture views are what lets the same storage be seen in an sRGB format. The extents must
    // match because GL can't scale while it resolves samples.
    if (!vmGL_ARB_texture_view.present || glManager.quirks.buggySRGBView ||
        src.surface->IsBuffer() || dst.surface->IsBuffer() || src.surface->samples == 0 ||
        dst.surface->samples != 0 || dst.Extent() != extent) {
        return false;
    }
    const auto createView = [format](const GLSurfaceImage& image) {
        return std::unique_ptr<GLTextureView>(
            GLTextureView_Create({.kind = SHIM3D_VIEW_RENDER_TARGET,
                                  .sid = image.surface->id,
                                  .format = format,
                                  .srgb = false,
                                  .dimension = MKS_USAGE_2D,
                                  .firstMip = image.mip,
                                  .mipLevels = 1,
                                  .firstSlice = image.face,
                                  .arraySize = 1,
                                  .firstElement = 0,
                                  .numElements = 0},
                                 false));
    };
    const auto from = createView(src), to = createView(dst);
    // The averaging below is right only if GL itself treats the source as sRGB, which the internal
    // format of its view tells.
    if (!from || !to || from->storage || to->storage ||
        from->gl.internalFormat != GL_SRGB8_ALPHA8) {
        return false;
    }
    GLContextMux_Deactivate();
    GLFBO_FinishDrawing(*src.surface);
    // A scissor rectangle left from drawing would clip the blit, as GL applies it to framebuffer
    // blits too.
    GLState_Set(GLSwitch::ScissorTest, false);
    // With this on, GL decodes the samples, averages them as light and encodes the result. Two
    // white and two black samples give 188 instead of 128.
    GLState_Set(GLSwitch::FramebufferSRGB, true);
    GLState_SetColorMask(kGLWriteAll);
    GLManager_MarkDisturbed();
    GLManagerUtil_DrainErrors();
    if (!GLFBO_BindView(to.get(), GL_DRAW_FRAMEBUFFER) ||
        !GLFBO_BindView(from.get(), GL_READ_FRAMEBUFFER)) {
        // After a false result the caller resolves through the stretching blit instead, which
        // writes the whole image again.
        return false;
    }
    const auto width = static_cast<GLint>(extent.width), height = static_cast<GLint>(extent.height);
    _vmglBlitFramebuffer(0, 0, width, height, 0, 0, width, height, GL_COLOR_BUFFER_BIT, GL_NEAREST);
    GLTextureView_MarkWritten(to.get());
    return !GLManagerUtil_DrainErrors();
}

}  // namespace

// ---- Source textures --------------------------------------------------------------------------

GLSourceBinding::GLSourceBinding(const GLSurfaceImage& image, GLuint unit, bool isSmooth,
                                 bool decodesSRGB)
    : surface_(*image.surface), unit_(unit) {
    const GLenum target = GLSurface_GetTarget(surface_);
    // The texture is bound directly with GL, so what the view code remembers of the texture units
    // is out of date.
    GLTextureView_DisturbUnits();
    _vmglActiveTexture(GL_TEXTURE0 + unit);
    _vmglBindTexture(target, surface_.texture);
    // GL has no filters or level range for multisampled textures, and setting them is an error.
    // The destructor repeats this test so that it restores just what was changed.
    if (surface_.samples != 0) {
        return;
    }
    if (surface_.mipLevels > 1) {  // only this level, as others may be drawn to
        _vmglTexParameteri(target, GL_TEXTURE_BASE_LEVEL, static_cast<GLint>(image.mip));
        _vmglTexParameteri(target, GL_TEXTURE_MAX_LEVEL, static_cast<GLint>(image.mip));
    }
    const GLFixedSampler sampler =
        isSmooth ? (decodesSRGB ? GLFixedSampler::LinearDecoding : GLFixedSampler::Linear)
                 : (decodesSRGB ? GLFixedSampler::NearestDecoding : GLFixedSampler::Nearest);
    // Filter and decoding come from a fixed sampler, so the texture needn't have its own
    // parameters changed for them.
    GLSampler_Bind(GLSampler_GetFixed(sampler), unit, target, 0);
}

GLSourceBinding::~GLSourceBinding() {
    const GLenum target = GLSurface_GetTarget(surface_);
    if (surface_.samples == 0 && surface_.mipLevels > 1) {
        // The draw may have made another unit active. The texture itself must still be bound to
        // this unit, as the calls below change whatever is bound there.
        _vmglActiveTexture(GL_TEXTURE0 + unit_);
        // The level range belongs to the texture object and outlasts the binding. Left at one
        // level, it would make later draws see that level in place of the whole chain.
        _vmglTexParameteri(target, GL_TEXTURE_BASE_LEVEL, 0);
        _vmglTexParameteri(target, GL_TEXTURE_MAX_LEVEL,
                           static_cast<GLint>(surface_.mipLevels) - 1);
    }
    if (vmGL_ARB_sampler_objects.present) {
        // A bound sampler overrides the parameters of the textures that are bound to this unit
        // later, so it must not stay.
        _vmglBindSampler(unit_, 0);
    }
}

// ---- Blits ------------------------------------------------------------------------------------

bool GLSurfaceTexture_FramebufferBlitImages(const GLSurfaceImage& src, const GLSurfaceImage& dst,
                                            const MKSRenderBox& srcBox, const MKSRenderBox& dstBox,
                                            GLenum filter) {
    const GLFormatInfo& from = src.surface->gl;
    const GLFormatInfo& to = dst.surface->gl;
    // GL rejects blits that mix integers with other numbers, or signed integers with unsigned
    // ones, and depth or stencil can't become colour. Compressed textures can't be attached to a
    // framebuffer. False sends the caller to another route.
    if (from.IsDepth() != to.IsDepth() || from.HasStencil() != to.HasStencil() ||
        from.IsInteger() != to.IsInteger() ||
        (from.IsInteger() && from.IsSigned() != to.IsSigned()) || srcBox.depth != dstBox.depth ||
        GLFormat_IsCompressed(src.surface->format) || GLFormat_IsCompressed(dst.surface->format)) {
        return false;
    }
    const bool isColor = !from.IsDepth();
    const GLbitfield mask = isColor             ? GL_COLOR_BUFFER_BIT
                            : from.HasStencil() ? GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT
                                                : GL_DEPTH_BUFFER_BIT;
    GLContextMux_Deactivate();
    if (srcBox.width == dstBox.width && srcBox.height == dstBox.height) {  // may just be copied
        GLFBO_FinishDrawing(*src.surface);
    }
    GLState_Set(GLSwitch::ScissorTest, false);
    // Samples are averaged as light, not as they are encoded.
    const bool isAveraged = src.surface->samples != 0 && dst.surface->samples == 0;
    // Both sides have to be sRGB in GL. If the source were decoded but the destination not
    // encoded, the picture would come out darker.
    GLState_Set(GLSwitch::FramebufferSRGB, isAveraged && GLFormat_IsSRGB(src.surface->format) &&
                                               from.internalFormat == GL_SRGB8_ALPHA8 &&
                                               to.internalFormat == GL_SRGB8_ALPHA8);
    GLState_SetColorMask(kGLWriteAll);
    GLManager_MarkDisturbed();
    GLManagerUtil_DrainErrors();
    for (uint32_t i = 0; i < dstBox.depth; i++) {
        // Volumes advance by a slice in each pass, while other surfaces keep the face that the
        // image names.
        if (!GLFBO_BindImage(dst, dst.surface->IsVolume() ? dstBox.z + i : dst.face,
                             GL_DRAW_FRAMEBUFFER) ||
            !GLFBO_BindImage(src, src.surface->IsVolume() ? srcBox.z + i : src.face,
                             GL_READ_FRAMEBUFFER)) {
            return false;
        }
        const auto at = [](uint32_t value) { return static_cast<GLint>(value); };
        // GL wants corners, not sizes: x = 8 with a width of 16 is given as 8 and 24. Linear
        // filtering is an error for depth and stencil and for integers, so these use the nearest
        // pixel whatever the caller asked for.
        _vmglBlitFramebuffer(at(srcBox.x), at(srcBox.y), at(srcBox.x + srcBox.width),
                             at(srcBox.y + srcBox.height), at(dstBox.x), at(dstBox.y),
                             at(dstBox.x + dstBox.width), at(dstBox.y + dstBox.height), mask,
                             isColor && !from.IsInteger() ? filter : GL_NEAREST);
    }
    return !GLManagerUtil_DrainErrors();
}

// The order of the routes matters. An exact copy needs no shader and keeps the bits, drawing
// handles most changes of format and size, and conversion in memory comes last because it reads
// both images back and can't scale.
void GLSurface_StretchBlit(const GLSurfaceImage& src, const GLSurfaceImage& dst,
                           const MKSRenderBox& srcBox, const MKSRenderBox& dstBox, uint32_t mode) {
    GLSurface& from = *src.surface;
    GLSurface& to = *dst.surface;
    if (from.IsBuffer() || to.IsBuffer()) {
        if (from.IsBuffer() && to.IsBuffer()) {
            // Buffers have one dimension, so x and width serve as offset and length. The shorter
            // width is taken since bytes can't be stretched, and a pair of a buffer and a texture
            // is left alone.
            GLSurfaceBuffer_Copy(&from, &to, srcBox.x, dstBox.x,
                                 std::min(srcBox.width, dstBox.width));
        }
        return;
    }
    const bool isSameSize = srcBox.width == dstBox.width && srcBox.height == dstBox.height &&
                            srcBox.depth == dstBox.depth;
    const MKSRenderCopyBox copy = {dstBox.x,     dstBox.y, dstBox.z, dstBox.width, dstBox.height,
                                   dstBox.depth, srcBox.x, srcBox.y, srcBox.z};
    // Encoding and extended range change the numbers, so a plain copy would be wrong even between
    // equal formats.
    const bool keepsColors = !(mode & (GL_BLIT_ENCODE | GL_BLIT_XR_BIAS));
    if (isSameSize && from.format == to.format && from.samples == to.samples && keepsColors) {
        GLSurface_CopyRegion(src, dst, copy);
        return;
    }
    GLSurfaceImage_Sync(src);
    // The destination is brought up to date too, because the box may leave a part of it that has
    // to keep its contents.
    GLSurfaceImage_Sync(dst);
    const GLenum filter = mode & GL_BLIT_SMOOTH ? GL_LINEAR : GL_NEAREST;
    if (from.samples != 0) {
        GLSurface* const resolved = GLSurfaceTexture_GetResolved(&from);
        // Samples are resolved at their own size first, with the source box on both sides. The
        // scaling or change of format is left to the second call, which reads the resolved
        // surface.
        if (resolved && GLSurfaceTexture_FramebufferBlitImages(src, {resolved, src.face, src.mip},
                                                               srcBox, srcBox, GL_NEAREST)) {
            GLSurface_StretchBlit({resolved, src.face, src.mip}, dst, srcBox, dstBox, mode);
        }
        return;
    }
    // A framebuffer blit moves channels as GL stores them, without the swizzles and conversions of
    // a shader. So it is tried for depth, for integers and between equal formats, where the
    // channels mean the same on both sides.
    const bool isDrawn = DrawBlit(src, dst, srcBox, dstBox, mode) ||
                         ((from.gl.IsDepth() || from.gl.IsInteger() || from.format == to.format) &&
                          GLSurfaceTexture_FramebufferBlitImages(src, dst, srcBox, dstBox, filter));
    if (!isDrawn && isSameSize) {
        ConvertBlit(src, dst, copy);
    }
    GLSurfaceImage_MarkWritten(dst);
}

void GLSurface_Resolve(const GLSurfaceImage& src, const GLSurfaceImage& dst, uint32_t format) {
    const bool isEncodedBySurface = GLFormat_IsSRGB(src.surface->format);
    // A surface that is sRGB itself needs no views, since the framebuffer blit already averages
    // its samples as light. Views are for a format such as B8G8R8A8_UNORM_SRGB on a typeless
    // surface. If they can't be used, the samples are averaged as plain numbers.
    if (!GLFormat_IsSRGB(format) || isEncodedBySurface || !ResolveEncoded(src, dst, format)) {
        const Svga3dExtent extent = src.Extent();
        const MKSRenderBox box = {0, 0, 0, extent.width, extent.height, extent.depth};
        GLSurface_StretchBlit(src, dst, box, box, GL_BLIT_RAW);
    }
}

void GLSurface_Blit(const GLSurfaceImage& src, const GLSurfaceImage& dst,
                    const MKSRenderCopyBox& box) {
    // A copy box has a single size for both sides, so nothing is scaled, and the raw mode keeps
    // sRGB numbers as they are stored.
    GLSurface_StretchBlit(src, dst, SVGA3dCopyRegion_Source(box), SVGA3dCopyRegion_Destination(box),
                          GL_BLIT_RAW);
}

void GLSurface_FilteredStretch(const GLSurfaceImage& src, const GLSurfaceImage& dst,
                               const MKSRenderBox& srcBox, const MKSRenderBox& dstBox) {
    const GLSurface& surface = *src.surface;
    // The box filter reads one plain 2D texture and writes colours. Other combinations get the
    // ordinary stretch with linear filtering.
    if (GLSurface_GetTarget(surface) != GL_TEXTURE_2D || !CanSample(surface) ||
        IsYUV(surface.format) || !DrawsPlain(*dst.surface) || dst.surface->gl.IsDepth() ||
        dst.surface->gl.IsInteger()) {
        GLSurface_StretchBlit(src, dst, srcBox, dstBox, GL_BLIT_SMOOTH);
        return;
    }
    GLSurfaceImage_Sync(src);
    if (!GLFBO_BindImage(dst, dst.face, GL_DRAW_FRAMEBUFFER)) {
        return;
    }
    const Svga3dExtent from = src.Extent(), to = dst.Extent();
    const GLSourceBinding binding(src, 0, true, false);
    if (GLPrograms_Use(GLProgram::BoxFilter)) {
        // The part of the source texture that one destination pixel covers. Shrinking 64 texels to
        // 16 pixels in a texture 128 wide gives 64 / (16 * 128) = 0.03125, which is 4 texels.
        const auto footprint = [](uint32_t srcSize, uint32_t dstSize, uint32_t whole) {
            return static_cast<float>(srcSize) /
                   (static_cast<float>(dstSize) * static_cast<float>(whole));
        };
        GLPrograms_Set("filterSize", footprint(srcBox.width, dstBox.width, from.width),
                       footprint(srcBox.height, dstBox.height, from.height));
        GLManagerUtil_DrawQuad(ToRect(srcBox), from.width, from.height, ToRect(dstBox), to.width,
                               to.height, 0);
    }
}

void GLSurfaceTexture_DrawBoxes(GLenum target, std::span<const GLuint> textures, GLProgram program,
                                const GLSurfaceImage& dst, std::span<const GLBoxPair> boxes) {
    if (!GLFBO_BindImage(dst, dst.face, GL_DRAW_FRAMEBUFFER) || !GLPrograms_Use(program)) {
        return;
    }
    GLTextureView_DisturbUnits();
    GLint width = 0, height = 0;
    for (GLuint unit = 0; unit < textures.size(); unit++) {
        _vmglActiveTexture(GL_TEXTURE0 + unit);
        _vmglBindTexture(target, textures[unit]);
        GLSampler_Bind(GLSampler_GetFixed(GLFixedSampler::Nearest), unit, target, 0);
        // Each turn overwrites the size, so the last texture's counts. The textures should
        // therefore be equally large, as the boxes are scaled by this one size for all of them.
        _vmglGetTexLevelParameteriv(target, 0, GL_TEXTURE_WIDTH, &width);
        _vmglGetTexLevelParameteriv(target, 0, GL_TEXTURE_HEIGHT, &height);
    }
    // Also ends the call when the span of textures is empty, since both values then are still
    // zero.
    if (width <= 0 || height <= 0) {
        return;
    }
    // Coordinates of rectangle textures are pixels.
    const bool isRectangle = target == GL_TEXTURE_RECTANGLE;
    const uint32_t srcWidth = isRectangle ? 1 : static_cast<uint32_t>(width);
    const uint32_t srcHeight = isRectangle ? 1 : static_cast<uint32_t>(height);
    const Svga3dExtent extent = dst.Extent();
    const bool isPlanar = dst.surface->format == SVGA3D_NV12 || dst.surface->format == SVGA3D_YV12;
    // The colour planes lie below the brightness in the same texture, so it has half as many rows
    // again: 480 rows of picture make 720. Without this, boxes in the planes would be outside the
    // target.
    const uint32_t dstHeight = isPlanar ? extent.height * 3 / 2 : extent.height;
    for (const GLBoxPair& pair : boxes) {
        GLManagerUtil_DrawQuad(ToRect(pair.src), srcWidth, srcHeight, ToRect(pair.dst),
                               extent.width, dstHeight, 0);
    }
    // Samplers are taken off again, since they would override the parameters of textures bound to
    // these units later.
    for (GLuint unit = 0; vmGL_ARB_sampler_objects.present && unit < textures.size(); unit++) {
        _vmglBindSampler(unit, 0);
    }
}

// The first two textures are the brightness of the two fields and the last two their colour
// differences. Each field has half of the picture's rows.
void GLSurfaceTexture_WeaveFields(const GLSurfaceImage& dst, const std::array<GLuint, 4>& fields) {
    const auto program = [](GLVideoProgram video) {
        return static_cast<GLProgram>(static_cast<uint32_t>(GLProgram::FirstVideo) + video);
    };
    const auto [width, height, depth] = dst.Extent();
    const GLBoxPair luma = {{0, 0, 0, width, height / 2, 1}, {0, 0, 0, width, height, 1}};
    // A texel has both colour differences, which the surface has side by side.
    const GLBoxPair chroma = {{0, 0, 0, width / 2, height / 4, 1},
                              {0, height, 0, width, height / 2, 1}};
    const std::span textures(fields);
    // Two draws fill the two parts of the surface. For a picture of 1920 by 1080, brightness goes
    // to rows 0 to 1079, and colour textures of 960 by 270 are spread over the 540 rows below.
    GLSurfaceTexture_DrawBoxes(GL_TEXTURE_2D, textures.first(2), program(GL_VIDEO_WEAVE), dst,
                               {&luma, 1});
    GLSurfaceTexture_DrawBoxes(GL_TEXTURE_2D, textures.last(2), program(GL_VIDEO_WEAVE_CHROMA), dst,
                               {&chroma, 1});
}

bool GLSurface_Present(uint32_t sid, const MKSRenderBox& box, uint32_t windowWidth,
                       uint32_t windowHeight) {
    const GLSurfaceImage image = GLSurface_GetImage({sid, 0, 0});
    // Buffers and formats that the copy programs can't read, such as integers or multisampled
    // surfaces, are refused before the window's state is touched.
    if (!image.surface || image.surface->IsBuffer() || !CanSample(*image.surface)) {
        return false;
    }
    GLSurfaceImage_Sync(image);
    GLFBO_ForgetBindings();  // the window's own is bound now
    // Drawing goes to the window's back buffer, so it becomes visible when the buffers are
    // swapped, which isn't done here.
    _vmglDrawBuffer(GL_BACK);
    const GLSourceBinding binding(image, 0, false, false);
    if (!UseSourceProgram(image, box, 0, 0)) {
        return false;
    }
    // A window's rows begin at the bottom.
    const GLRect target = {static_cast<float>(box.x), static_cast<float>(windowHeight - box.y),
                           static_cast<float>(box.width), -static_cast<float>(box.height)};
    const Svga3dExtent extent = image.Extent();
    // The negative height of the target turns the picture over. In a window 600 high, a box at y =
    // 100 with a height of 200 starts at 500 and goes down to 300, so the first row of the surface
    // is on top.
    GLManagerUtil_DrawQuad(ToRect(box), extent.width, extent.height, target, windowWidth,
                           windowHeight, 0);
    return true;
}
