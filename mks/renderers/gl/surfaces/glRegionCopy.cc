/*
 * Copies parts of surfaces to others, fills mip levels and loads textures from buffers. A copy is
 * split into slices, and for each slice the ways are tried from the most direct to the most
 * general: GL's image copy, a framebuffer blit, a quad that converts depth, and last the bytes
 * through memory. A way that can't do it returns false, and the next one is tried. Functions that
 * take whole images first bring them up to date and then mark the destination as written; the
 * slice helpers leave that to their callers.
 */
#include "mks/renderers/gl/surfaces/glRegionCopy.h"

#include <algorithm>
#include <vector>

#include "lib/svga/svga3dBlt.h"
#include "mks/renderers/gl/glManager.h"
#include "mks/renderers/gl/glState.h"
#include "mks/renderers/gl/host/glContextMux.h"
#include "mks/renderers/gl/host/glManagerUtil.h"
#include "mks/renderers/gl/shaders/glPrograms.h"
#include "mks/renderers/gl/surfaces/glFbo.h"
#include "mks/renderers/gl/surfaces/glSurfaceBuffer.h"
#include "mks/renderers/gl/surfaces/glSurfaceCopy.h"
#include "mks/renderers/gl/surfaces/glSurfaceTexture.h"
#include "mks/renderers/gl/surfaces/glSurfaceUtil.h"
#include "mks/renderers/gl/surfaces/glTextureView.h"

namespace {

// A face, array element or sheet of a mip level.
struct Slice {
    GLSurface* surface;
    uint32_t mip;
    // The sheet's z in a volume, otherwise the face or array element.
    uint32_t index;

    // A volume has one face, so its sheet is left out here and goes into the z of the box instead.
    GLSurfaceImage Image() const { return {surface, surface->IsVolume() ? 0 : index, mip}; }
    MKSRenderBox Box(uint32_t x, uint32_t y, uint32_t width, uint32_t height) const {
        return {x, y, surface->IsVolume() ? index : 0, width, height, 1};
    }
};

// Width and height count the source's texels, as GL's image copy wants them. Where the block sizes
// differ, the destination's part has another size.
struct Region {
    uint32_t srcX, srcY;
    uint32_t dstX, dstY;
    uint32_t width, height;  // in the source's texels
};

// Returns false both when the formats rule the copy out and when GL reports an error, so the
// caller can go on with another way.
bool CopyImage(const Slice& src, const Slice& dst, const Region& region) {
    const GLSurface& from = *src.surface;
    const GLSurface& to = *dst.surface;
    const bool isDepth = from.gl.IsDepth() || to.gl.IsDepth();
    const bool isSame = from.gl.internalFormat == to.gl.internalFormat;
    // Equal internal formats need just equal sample counts. Different ones must be colours of one
    // copy class, as depth has no such classes in GL, and the driver must not be known to spoil
    // such copies.
    if (!vmGL_ARB_copy_image.present || from.samples != to.samples ||
        (!isSame &&
         (isDepth || from.gl.copyClass != to.gl.copyClass || glManager.quirks.buggySRGBCopy))) {
        return false;
    }
    GLContextMux_Deactivate();
    GLFBO_FinishDrawing(from);
    // Errors left by earlier calls are cleared here, so that one found after the copy belongs to
    // it.
    GLManagerUtil_DrainErrors();
    const auto at = [](uint32_t value) { return static_cast<GLint>(value); };
    // The slice's index is the z coordinate for GL, and means a layer, a cube's face or a sheet
    // alike.
    _vmglCopyImageSubData(from.texture, GLSurface_GetTarget(from), at(src.mip), at(region.srcX),
                          at(region.srcY), at(src.index), to.texture, GLSurface_GetTarget(to),
                          at(dst.mip), at(region.dstX), at(region.dstY), at(dst.index),
                          at(region.width), at(region.height), 1);
    return !GLManagerUtil_DrainErrors();
}

// The target is the source's, since the program has to sample it. The depth variants are for
// writing to a depth buffer; reading depth into red uses the colour ones.
GLProgram GetProgram(GLenum target, bool isDepth) {
    const auto plain = [&](GLProgram color, GLProgram depth) { return isDepth ? depth : color; };
    switch (target) {
        case GL_TEXTURE_1D:
            return plain(GLProgram::Copy1D, GLProgram::CopyDepth1D);
        case GL_TEXTURE_1D_ARRAY:
            return plain(GLProgram::Copy1DArray, GLProgram::CopyDepth1DArray);
        case GL_TEXTURE_2D_ARRAY:
            return plain(GLProgram::Copy2DArray, GLProgram::CopyDepth2DArray);
        case GL_TEXTURE_3D:
            return plain(GLProgram::Copy3D, GLProgram::CopyDepth3D);
        case GL_TEXTURE_CUBE_MAP:
            return plain(GLProgram::CopyCube, GLProgram::CopyDepthCube);
        case GL_TEXTURE_CUBE_MAP_ARRAY:
            return plain(GLProgram::CopyCubeArray, GLProgram::CopyDepthCubeArray);
        case GL_TEXTURE_2D_MULTISAMPLE:
            return plain(GLProgram::CopySamples, GLProgram::CopyDepthSamples);
        case GL_TEXTURE_2D_MULTISAMPLE_ARRAY:
            return plain(GLProgram::CopySamplesArray, GLProgram::CopyDepthSamplesArray);
        default:
            return plain(GLProgram::Copy2D, GLProgram::CopyDepth2D);
    }
}

// Between a depth buffer and a texture with the same numbers in red, sample by sample.
bool DrawDepth(const Slice& src, const Slice& dst, const Region& region) {
    const GLSurface& from = *src.surface;
    const GLSurface& to = *dst.surface;
    const bool toDepth = to.gl.IsDepth();
    // Accepts normalized red formats, too, as both kinds are sampled as fractions. Integer
    // textures are sampled by other shader types, so they are left out.
    const auto isFloat = [](const GLFormatInfo& format) {
        return format.pixelFormat == GL_RED && !format.IsInteger();
    };
    // A destination with stencil is refused, as the quad writes depth alone and the stencil would
    // not be copied. A source with stencil may go to red, and just its depth arrives.
    const bool goesTogether = (toDepth && from.gl.IsDepth() && !to.gl.HasStencil()) ||
                              (toDepth && !to.gl.HasStencil() && isFloat(from.gl)) ||
                              (from.gl.IsDepth() && isFloat(to.gl));
    if (!goesTogether || from.samples != to.samples ||
        !GLFBO_BindImage(dst.Image(), dst.index, GL_DRAW_FRAMEBUFFER)) {
        return false;
    }
    const GLSourceBinding binding(src.Image(), 0, false, false);
    if (!GLPrograms_Use(GetProgram(GLSurface_GetTarget(from), toDepth))) {
        return false;
    }
    const Svga3dExtent srcExtent = GLSurface_MipExtent(from, src.mip);
    const Svga3dExtent dstExtent = GLSurface_MipExtent(to, dst.mip);
    // A volume is addressed by a fraction, so the middle of the sheet is taken: sheet 2 of 8 is
    // 2.5 / 8 = 0.3125. Array layers, also those of volumes stored as arrays, are addressed by
    // their number.
    GLPrograms_Set(
        "layer", from.IsVolume() && !from.storedAsArray
                     ? (static_cast<float>(src.index) + 0.5F) / static_cast<float>(srcExtent.depth)
                     : static_cast<float>(src.index));
    const auto rect = [&](uint32_t x, uint32_t y) -> GLRect {
        return {static_cast<float>(x), static_cast<float>(y), static_cast<float>(region.width),
                static_cast<float>(region.height)};
    };
    // Single-sampled surfaces have a count of 0 and still need one pass. Others get one quad for
    // each sample, which reads the sample of that number.
    for (uint32_t sample = 0; sample < std::max(from.samples, 1U); sample++) {
        if (from.samples != 0) {
            GLPrograms_SetInt("sampleIndex", static_cast<int32_t>(sample));
        }
        GLManagerUtil_DrawQuad(rect(region.srcX, region.srcY), srcExtent.width, srcExtent.height,
                               rect(region.dstX, region.dstY), dstExtent.width, dstExtent.height,
                               (toDepth ? uint32_t{GL_QUAD_DEPTH} : 0) |
                                   (from.samples != 0 ? uint32_t{GL_QUAD_SAMPLES} : 0));
    }
    return true;
}

// Through memory, as the bytes that the guest would see.
void CopyBytes(const Slice& src, const Slice& dst, const Region& region) {
    const uint32_t from = src.surface->format, to = dst.surface->format;
    const MKSRenderBox srcBox = src.Box(region.srcX, region.srcY, region.width, region.height);
    const Svga3dExtent dstExtent = GLSurface_MipExtent(*dst.surface, dst.mip);
    // Converts the size from the source's blocks to the destination's. If a 4 by 4 block becomes
    // one texel, 16 by 8 texels become 4 by 2.
    MKSRenderBox dstBox =
        SVGA3dFormat_ConvertBox(from, {0, 0, 0, region.width, region.height, 1}, to);
    dstBox.x = region.dstX;
    dstBox.y = region.dstY;
    dstBox.z = dst.Box(0, 0, 0, 0).z;
    // The inner minimum keeps the unsigned subtraction from wrapping: at x = 70 in a level 64
    // wide, 64 - 64 leaves no width, and the copy ends below.
    dstBox.width = std::min(dstBox.width, dstExtent.width - std::min(dstBox.x, dstExtent.width));
    dstBox.height =
        std::min(dstBox.height, dstExtent.height - std::min(dstBox.y, dstExtent.height));
    if (dstBox.width == 0 || dstBox.height == 0) {
        return;
    }
    Svga3dImageView view = {from, {region.width, region.height, 1}, 0, 0, nullptr};
    view.rowPitch = SVGA3dFormat_GetRowPitch(SVGA3dFormat_GetInfo(from), view.extent);
    std::vector<uint8_t> memory(SVGA3dSurface_ComputeSlicePitch(&view));
    view.data = memory.data();
    GLSurfaceTexture_Download(src.Image(), view, srcBox);
    view.format = to;
    view.extent = {dstBox.width, dstBox.height, 1};
    // The same bytes are now described in the destination's format. The row pitch stays that of
    // the download, so the rows still begin where they were stored.
    SVGA3dSurface_ComputeSlicePitch(&view);
    // The upload may not read past the downloaded bytes. If the destination's layout needs more,
    // nothing is written.
    if (view.slicePitch <= memory.size()) {
        GLSurfaceTexture_Upload(dst.Image(), view, dstBox);
    }
}

void CopySlice(const Slice& src, const Slice& dst, const Region& region) {
    if (CopyImage(src, dst, region)) {
        return;
    }
    const GLSurface& from = *src.surface;
    const GLSurface& to = *dst.surface;
    // Sizes are equal and the filter is nearest, which GL demands for blits of depth.
    if (from.gl.internalFormat == to.gl.internalFormat && from.samples == to.samples &&
        GLSurfaceTexture_FramebufferBlitImages(
            src.Image(), dst.Image(),
            src.Box(region.srcX, region.srcY, region.width, region.height),
            dst.Box(region.dstX, region.dstY, region.width, region.height), GL_NEAREST)) {
        return;
    }
    // Depth of one and the same format has no use for a converting quad and goes on to the bytes.
    if (from.gl.IsDepth() != to.gl.IsDepth() ||
        (from.gl.IsDepth() && from.gl.internalFormat != to.gl.internalFormat)) {
        if (DrawDepth(src, dst, region)) {
            return;
        }
    }
    CopyBytes(src, dst, region);
}

// With the other half of a pair of pixels at the end, which has some of the colours.
MKSRenderCopyBox AddHalfPair(const GLSurfaceImage& src, const GLSurfaceImage& dst,
                             MKSRenderCopyBox box) {
    // Applies if both formats have pairs and both sides start on an even pixel. A width of 3
    // becomes 4, but not beyond either image: in a level that is 3 wide it stays 3.
    if (GLFormat_HasPairs(src.surface->format) && GLFormat_HasPairs(dst.surface->format) &&
        box.x % 2 == 0 && box.srcX % 2 == 0) {
        box.width = std::min(
            {box.width + box.width % 2, src.Extent().width - box.srcX, dst.Extent().width - box.x});
    }
    return box;
}

}  // namespace

void GLSurface_CopyRegion(const GLSurfaceImage& src, const GLSurfaceImage& dst,
                          const MKSRenderCopyBox& region) {
    // Buffers are copied to buffers by offset and width alone. A buffer with a texture is left
    // alone here.
    if (src.surface->IsBuffer() || dst.surface->IsBuffer()) {
        if (src.surface->IsBuffer() && dst.surface->IsBuffer()) {
            GLSurfaceBuffer_Copy(src.surface, dst.surface, region.srcX, region.x, region.width);
        }
        return;
    }
    const MKSRenderCopyBox box = AddHalfPair(src, dst, region);
    GLSurfaceImage_Sync(src);
    // The destination has to be current as well, because the texels around the box are kept.
    GLSurfaceImage_Sync(dst);
    for (uint32_t z = 0; z < box.depth; z++) {
        // Volumes step through their sheets, while other surfaces stay at their face. A copy
        // between a volume and an array element therefore takes a depth of 1.
        CopySlice({src.surface, src.mip, src.surface->IsVolume() ? box.srcZ + z : src.face},
                  {dst.surface, dst.mip, dst.surface->IsVolume() ? box.z + z : dst.face},
                  {box.srcX, box.srcY, box.x, box.y, box.width, box.height});
    }
    GLSurfaceImage_MarkWritten(dst);
}

// Copies the mip levels and array elements that both have. The extents are the source's, so the
// surfaces should agree in size.
void GLSurface_CopySurface(GLSurface* src, GLSurface* dst) {
    if (src->IsBuffer() || dst->IsBuffer()) {
        if (src->IsBuffer() && dst->IsBuffer()) {
            GLSurfaceBuffer_Copy(src, dst, 0, 0, std::min(src->Width(), dst->Width()));
        }
        return;
    }
    for (uint32_t mip = 0; mip < std::min(src->mipLevels, dst->mipLevels); mip++) {
        const Svga3dExtent extent = GLSurface_MipExtent(*src, mip);
        for (uint32_t face = 0; face < std::min(src->arraySize, dst->arraySize); face++) {
            GLSurface_CopyRegion({src, face, mip}, {dst, face, mip},
                                 {0, 0, 0, extent.width, extent.height, extent.depth, 0, 0, 0});
        }
    }
}

// Copies full slices of one level to consecutive ones, with no syncing and no marking: the caller
// has to do both.
void GLSurface_CopySlices(const GLSurfaceImage& src, const GLSurfaceImage& dst, uint32_t count) {
    const Svga3dExtent extent = src.Extent();
    for (uint32_t i = 0; i < count; i++) {
        CopySlice({src.surface, src.mip, src.face + i}, {dst.surface, dst.mip, dst.face + i},
                  {0, 0, 0, 0, extent.width, extent.height});
    }
}

// There are two ways: blits from level to level, or GL's own generation. Point filtering needs the
// blits, and so does a view of some slices, since GL would also change the others. Volumes go to
// GL whatever the filter is.
void GLTextureView_GenerateMips(GLTextureView* view, uint32_t filter) {
    constexpr uint32_t kPoint = 1, kAnisotropic = 3;
    GLSurface* const surface = view->surface;
    if (surface->IsBuffer() || surface->samples != 0 || surface->mipLevels < 2) {
        return;
    }
    // The last level is included: a view of 4 levels from level 1 ends at level 4. With one level
    // there is nothing to fill.
    const uint32_t last = view->firstMip + view->mipCount - 1;
    // GL makes those of all elements of an array.
    const bool hasAllSlices = view->sliceCount == GLSurface_GetSliceCount(*surface, view->firstMip);
    if (!surface->IsVolume() && (filter == kPoint || (filter != 0 && !hasAllSlices))) {
        // Must go upwards, as each level is made from the one just written.
        for (uint32_t mip = view->firstMip; mip < last; mip++) {
            const Svga3dExtent from = GLSurface_MipExtent(*surface, mip);
            const Svga3dExtent to = GLSurface_MipExtent(*surface, mip + 1);
            for (uint32_t i = 0; i < view->sliceCount; i++) {
                const uint32_t face = view->firstSlice + i;
                GLSurface_StretchBlit({surface, face, mip}, {surface, face, mip + 1},
                                      {0, 0, 0, from.width, from.height, 1},
                                      {0, 0, 0, to.width, to.height, 1},
                                      filter == kPoint ? 0 : uint32_t{GL_BLIT_SMOOTH});
            }
        }
        return;
    }
    if (!surface->IsVolume() && (filter == 0 || filter > kAnisotropic)) {
        return;
    }
    const GLenum target = GLSurface_GetTarget(*surface);
    // Just the first level is read, so the others needn't be current before they are replaced.
    GLSurface_SyncMip(surface, view->firstMip, 0,
                      GLSurface_GetSliceCount(*surface, view->firstMip));
    GLContextMux_Deactivate();
    GLSurface_BindTexture(*surface);
    // GL fills the levels after the base up to the maximum, so these two limits keep it within the
    // view. They are part of the texture's state and are set back to its full range below, or
    // later sampling would miss levels.
    _vmglTexParameteri(target, GL_TEXTURE_BASE_LEVEL, static_cast<GLint>(view->firstMip));
    _vmglTexParameteri(target, GL_TEXTURE_MAX_LEVEL, static_cast<GLint>(last));
    GLManagerUtil_DrainErrors();
    _vmglGenerateMipmap(target);
    GLManagerUtil_DrainErrors();
    _vmglTexParameteri(target, GL_TEXTURE_BASE_LEVEL, 0);
    _vmglTexParameteri(target, GL_TEXTURE_MAX_LEVEL, static_cast<GLint>(surface->mipLevels) - 1);
    for (uint32_t mip = view->firstMip + 1; mip <= last; mip++) {
        GLSurface_MarkMipWritten(surface, mip, 0, GLSurface_GetSliceCount(*surface, mip));
    }
}

void GLSurfaceBuffer_CopyToTexture(GLSurface* buffer, uint32_t offset, uint32_t rowPitch,
                                   uint32_t slicePitch, const GLSurfaceImage& dst,
                                   const MKSRenderBox& box) {
    GLSurface& surface = *dst.surface;
    const Svga3dFormatInfo& format = SVGA3dFormat_GetInfo(surface.format);
    if (surface.IsBuffer() || !buffer->IsBuffer() || box.width == 0 || box.height == 0 ||
        box.depth == 0) {
        return;
    }
    // The bytes that are read must lie in the buffer.
    const uint64_t blockRows = (box.height + format.block.height - 1) / format.block.height;
    const uint32_t rowBytes = SVGA3dFormat_GetRowPitch(format, {box.width, 1, 1});
    // The last slice and the last row count just the bytes they use, so a buffer may end without
    // padding. Two slices 1024 apart, with 4 rows 256 apart of 100 bytes each, need 1024 + 768 +
    // 100 = 1892. The sum has 64 bits, as the guest's pitches could overflow 32.
    const uint64_t size =
        uint64_t{slicePitch} * (box.depth - 1) + uint64_t{rowPitch} * (blockRows - 1) + rowBytes;
    // The offset is tested first, so the subtraction after it can't wrap.
    if (offset > buffer->Width() || size > buffer->Width() - offset || rowPitch < rowBytes) {
        return;
    }
    GLSurfaceImage_Sync(dst);
    GLSurface_SyncMip(buffer, 0, 0, 1);
    // GL can read straight from the buffer if the texels need no rearranging and it can express
    // the layout. It counts row lengths in texels and image heights in rows, so the pitches must
    // divide evenly: 260 bytes a row won't do for 8-byte texels, but 264 will.
    const bool isPlain = !surface.gl.needsConversion && !GLFormat_IsCompressed(surface.format) &&
                         !(format.flags & SVGA3D_FMT_PLANAR) && surface.samples == 0 &&
                         buffer->buffer != 0 && rowPitch % format.bytesPerBlock == 0 &&
                         offset % format.bytesPerBlock == 0 &&
                         (box.depth == 1 || slicePitch % rowPitch == 0);
    if (isPlain) {
        // The slice pitch has no meaning for a single slice and wasn't checked, so a fitting one
        // is made from the rows.
        GLSurfaceTexture_UploadFromBuffer(dst, buffer->buffer, offset, rowPitch,
                                          box.depth == 1 ? rowPitch * box.height : slicePitch, box);
    } else if (uint8_t* const data =
                   GLSurfaceBuffer_Map(buffer, MKS_MAP_READ, offset, static_cast<uint32_t>(size))) {
        // The transfer may use the buffer's binding: so the bytes are taken out first.
        std::vector<uint8_t> memory(data, data + size);
        GLSurfaceBuffer_Unmap(buffer);
        GLSurfaceTexture_Upload(dst,
                                {surface.format,
                                 {box.width, box.height, box.depth},
                                 rowPitch,
                                 slicePitch,
                                 memory.data()},
                                box);
    }
    GLSurfaceImage_MarkWritten(dst);
}
