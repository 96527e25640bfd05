/*
 * Creates the storage of GL textures and moves pixels between them and memory in the guest's
 * layout, by upload, download, clearing and mapping. Uploads go to GL straight from the caller's
 * memory where GL can describe its layout, and otherwise through a tightly packed and perhaps
 * converted copy; downloads do the reverse. Surfaces with several samples go through a twin with
 * one sample, which is blitted from or to the real texture. A map takes its memory from a GL
 * buffer used as a ring or from a plain block, and its unmap sends the pixels to the texture. The
 * spare block and the ring are shared by all transfers without a lock, and
 * GLSurfaceTexture_ExitStaging releases both.
 */
#include "mks/renderers/gl/surfaces/glSurfaceTexture.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "lib/log/log.h"
#include "lib/svga/svga3dBlt.h"
#include "mks/main/mks.h"
#include "mks/main/mksMemMgr.h"
#include "mks/renderers/gl/glManager.h"
#include "mks/renderers/gl/glState.h"
#include "mks/renderers/gl/host/glContextMux.h"
#include "mks/renderers/gl/host/glManagerUtil.h"
#include "mks/renderers/gl/surfaces/glFbo.h"
#include "mks/renderers/gl/surfaces/glSurfaceCopy.h"
#include "mks/renderers/gl/surfaces/glSurfaceUtil.h"
#include "mks/renderers/gl/surfaces/glTextureView.h"
#include "mks/renderers/mksRenderGeneric.h"

namespace {

constexpr MKSMemTag kTag = MKSMemTag::GLBuffer;
using Block = MKSMemPtr<uint8_t, kTag>;

// ---- Memory for transfers ---------------------------------------------------------------------

// The block of the last transfer, so that a screen's next one touches no new pages.
struct Spare {
    Block block;
    // Zero while the block is lent out, so that GiveBlock then accepts a block of whatever size
    // comes back first.
    size_t size = 0;
};
Spare spare;

// The block may be larger than asked for and holds old bytes. Its real size goes to `blockSize`
// and must be handed to GiveBlock with it: a spare of 8 MB serves a request for 1 MB and is still
// reported as 8 MB.
Block TakeBlock(size_t size, size_t* blockSize) {
    // The pointer is tested too, because a failed allocation that is given back can leave a size
    // without a block.
    if (spare.size >= size && spare.block) {
        *blockSize = std::exchange(spare.size, 0);
        return std::move(spare.block);
    }
    *blockSize = size;
    return Block(static_cast<uint8_t*>(MKSMemMgrAlloc(kTag, size)));
}

// Keeps the larger of the spare and the returned block. One above 64 MB, or smaller than the
// spare, is dropped with the parameter.
void GiveBlock(Block block, size_t size) {
    constexpr size_t kMost = size_t{64} << 20;
    if (size <= kMost && size >= spare.size) {
        spare = {std::move(block), size};
    }
}

// A block that is given back at the end.
class Scratch {
  public:
    explicit Scratch(size_t size) : block_(TakeBlock(size, &size_)) {}
    ~Scratch() { GiveBlock(std::move(block_), size_); }
    Scratch(const Scratch&) = delete;
    Scratch& operator=(const Scratch&) = delete;
    // Null when the allocation failed, so users test it before they write.
    uint8_t* Get() const { return block_.get(); }

  private:
    // Has to be declared before block_. Members are initialized in this order, and TakeBlock
    // writes the size while block_ is being made; the other way round, the zero here would
    // overwrite it.
    size_t size_ = 0;
    Block block_;
};

// The buffer that mapped images are written into. Only one piece can be mapped at a time; further
// maps use plain memory.
constexpr uint32_t kRingSize = 16 << 20;
// Must be a power of two, since MapRing rounds with a mask.
constexpr uint32_t kRingAlignment = 16;
// Pieces are handed out from the front to the back, and then from the start again with new
// storage. `next` never exceeds `size`.
struct Ring {
    GLuint buffer = 0;
    uint32_t size = 0;
    // Bytes from here on have not been handed out since the storage was new or last invalidated,
    // which is what lets MapRing skip synchronization.
    uint32_t next = 0;
    bool isMapped = false;
};
Ring ring;

// GL may give the name of a deleted buffer to a new one, so GLState is told too. The reset size of
// 0 makes the next MapRing create a buffer.
void DeleteRing() {
    if (ring.buffer != 0) {
        _vmglDeleteBuffers(1, &ring.buffer);
        GLState_ForgetBuffers();
    }
    ring = {};
}

// Null when a piece is mapped already, or when GL can't create or map the buffer;
// GLSurfaceTexture_Map then takes a plain block. On success `offset` is where GL finds the piece
// after the unmap.
uint8_t* MapRing(uint32_t size, uint32_t* offset) {
    if (ring.isMapped) {
        return nullptr;
    }
    if (size > ring.size) {
        DeleteRing();
        // Older errors are removed first, so that the check below speaks only for the creation of
        // this buffer.
        GLManagerUtil_DrainErrors();
        _vmglGenBuffers(1, &ring.buffer);
        _vmglBindBuffer(GL_COPY_WRITE_BUFFER, ring.buffer);
        // A request above 16 MB gets a buffer of just its own size, which GLSurfaceTexture_Unmap
        // deletes again after use.
        ring.size = std::max(size, kRingSize);
        _vmglBufferData(GL_COPY_WRITE_BUFFER, ring.size, nullptr, GL_STREAM_DRAW);
        if (GLManagerUtil_DrainErrors()) {
            DeleteRing();
            return nullptr;
        }
    }
    // GL doesn't wait for earlier uploads that still read the buffer. That works only because this
    // piece lies behind all that was handed out before.
    GLbitfield access = GL_MAP_WRITE_BIT | GL_MAP_UNSYNCHRONIZED_BIT;
    // Written as a subtraction, which can't wrap because next is at most size. With 16 MB and next
    // at 12 MB, a piece of 5 MB doesn't fit into the remaining 4 MB and starts at 0. Invalidating
    // lets GL supply new storage while pending uploads still read the old one.
    if (size > ring.size - ring.next) {
        ring.next = 0;
        access = GL_MAP_WRITE_BIT | GL_MAP_INVALIDATE_BUFFER_BIT;
    }
    _vmglBindBuffer(GL_COPY_WRITE_BUFFER, ring.buffer);
    void* const memory = _vmglMapBufferRange(GL_COPY_WRITE_BUFFER, ring.next, size, access);
    if (!memory) {
        return nullptr;
    }
    ring.isMapped = true;
    *offset = ring.next;
    // Rounds up to the alignment: a piece of 100 bytes at 0 gives 115 & -16 = 112. The minimum is
    // for a buffer whose size is no multiple of 16, where rounding would pass the end and make the
    // subtraction above wrap.
    ring.next = std::min(ring.size, (ring.next + size + kRingAlignment - 1) & -kRingAlignment);
    return static_cast<uint8_t*>(memory);
}

// Has to come before an upload from the buffer, as GL refuses to read from one that is mapped this
// way.
void UnmapRing() {
    _vmglBindBuffer(GL_COPY_WRITE_BUFFER, ring.buffer);
    _vmglUnmapBuffer(GL_COPY_WRITE_BUFFER);
    ring.isMapped = false;
}

// ---- Layouts ----------------------------------------------------------------------------------

Svga3dImageView MakeView(uint32_t format, const Svga3dExtent& extent, uint8_t* data) {
    // Gives the tight layout of an extent. `data` may be null when only pitches and sizes are
    // wanted, or when the memory is attached later.
    Svga3dImageView view = {format, extent, 0, 0, data};
    view.rowPitch = SVGA3dFormat_GetRowPitch(SVGA3dFormat_GetInfo(format), extent);
    SVGA3dSurface_ComputeSlicePitch(&view);
    return view;
}

// Widened before the product, so that large volumes don't overflow 32 bits.
size_t SizeOf(const Svga3dImageView& view) { return size_t{view.slicePitch} * view.extent.depth; }

bool IsPlanar(uint32_t format) {
    return (SVGA3dFormat_GetInfo(format).flags & SVGA3D_FMT_PLANAR) != 0;
}

// A planar image is stored as rows of bytes, one plane below the other.
Svga3dExtent StoredExtent(const GLSurface& surface, uint32_t mip) {
    Svga3dExtent extent = GLSurface_MipExtent(surface, mip);
    if (IsPlanar(surface.format)) {
        // The colours have half the rows of the brightness: an image of 1080 rows is stored as
        // 1620.
        extent.height += extent.height / 2;
    }
    if (surface.storedAsArray) {
        extent.depth = surface.extent.depth;  // an array has its elements at every level
    }
    return extent;
}

// A single slice may have any slice pitch, as there is no second slice to find with it.
bool IsTight(const Svga3dImageView& view) {
    const Svga3dImageView tight = MakeView(view.format, view.extent, nullptr);
    return view.rowPitch == tight.rowPitch &&
           (view.extent.depth == 1 || view.slicePitch == tight.slicePitch);
}

// GL counts the length of rows in texels, and that of slices in rows.
bool CanDescribe(const Svga3dImageView& view) {
    // With 4 bytes per texel a row pitch of 1026 can't be told to GL, since 1026 % 4 is 2, and the
    // upload repacks the rows. Planar images pass with any pitch, because AsStored makes their
    // texels single bytes.
    const Svga3dFormatInfo& format = SVGA3dFormat_GetInfo(view.format);
    return (format.flags & SVGA3D_FMT_PLANAR) ||
           (view.rowPitch % format.bytesPerBlock == 0 &&
            (view.extent.depth == 1 || view.slicePitch % view.rowPitch == 0));
}

// Rows of bytes for GL, whatever the format's planes are.
struct Stored {
    Svga3dImageView view;
    MKSRenderBox box;
};
// Other formats come back unchanged. For planar ones the box is replaced by the whole picture, so
// the view must hold all of it, with the planes directly below each other at the same row pitch. A
// picture of 640x480 with a pitch of 640 becomes 640x720 bytes with a slice pitch of 460800.
Stored AsStored(const GLSurface& surface, Svga3dImageView view, MKSRenderBox box) {
    if (IsPlanar(surface.format)) {
        view.extent.height += view.extent.height / 2;
        view.format = SVGA3D_R8_UNORM;
        view.slicePitch = view.rowPitch * view.extent.height;
        box = {0, 0, 0, view.extent.width, view.extent.height, 1};
    }
    return {view, box};
}

// Compressed and planar images are transferred as they are, even if their GL format is marked as
// needing conversion.
bool IsConverted(const GLSurface& surface) {
    return surface.gl.needsConversion && !GLFormat_IsCompressed(surface.format) &&
           !IsPlanar(surface.format);
}

// ---- Calls of GL by the texture's shape -------------------------------------------------------

void SubImage(const GLSurfaceImage& image, const Svga3dImageView& view, const MKSRenderBox& box,
              const void* data) {
    // `data` is an address, or an offset into the buffer bound to GL_PIXEL_UNPACK_BUFFER if there
    // is one. The view tells only the layout, and its first pixel is the box's corner, not the
    // image's.
    const GLSurface& surface = *image.surface;
    const GLenum target = GLSurface_GetTarget(surface);
    const GLenum faceTarget = GLSurface_GetFaceTarget(surface, image.face);
    const auto mip = static_cast<GLint>(image.mip);
    const auto face = static_cast<GLint>(image.face);
    const auto x = static_cast<GLint>(box.x), y = static_cast<GLint>(box.y);
    const auto width = static_cast<GLsizei>(box.width), height = static_cast<GLsizei>(box.height);
    const bool isLayered = target == GL_TEXTURE_2D_ARRAY || target == GL_TEXTURE_CUBE_MAP_ARRAY;
    const bool hasDepth = surface.IsVolume();
    // A volume is addressed by the box, also when its slices are stored as elements of an array.
    // Otherwise the face selects the layer, and one layer is written per call.
    const GLint z = hasDepth ? static_cast<GLint>(box.z) : face;
    const GLsizei depth = hasDepth ? static_cast<GLsizei>(box.depth) : 1;
    const bool is3D = isLayered || target == GL_TEXTURE_3D;

    GLSurface_BindTexture(surface);
    if (GLFormat_IsCompressed(surface.format)) {
        const auto size = static_cast<GLsizei>(SizeOf(view));
        const GLenum format = surface.gl.internalFormat;
        // GL then takes the rows as tight, which GLSurfaceTexture_Upload ensures by repacking
        // compressed data that isn't.
        GLState_SetUnpackRowLength(0, 0);
        if (is3D) {
            _vmglCompressedTexSubImage3D(target, mip, x, y, z, width, height, depth, format, size,
                                         data);
        } else {
            _vmglCompressedTexSubImage2D(faceTarget, mip, x, y, width, height, format, size, data);
        }
        return;
    }
    const GLenum format = surface.gl.pixelFormat;
    const GLenum type = surface.gl.pixelType;
    GLManagerUtil_SetupImagePixelPacking(view, GLTransfer::Upload);
    if (target == GL_TEXTURE_1D) {
        _vmglTexSubImage1D(target, mip, x, width, format, type, data);
    } else if (target == GL_TEXTURE_1D_ARRAY) {
        // To GL the elements of a 1D array are rows, so the face becomes y and one row is written.
        _vmglTexSubImage2D(target, mip, x, face, width, 1, format, type, data);
    } else if (is3D) {
        _vmglTexSubImage3D(target, mip, x, y, z, width, height, depth, format, type, data);
    } else {
        _vmglTexSubImage2D(faceTarget, mip, x, y, width, height, format, type, data);
    }
}

// Defines a level without pixels, so its contents are undefined until something is written. Format
// and type must still suit the internal format, or GL reports an error.
void DefineMip(const GLSurface& surface, uint32_t mip) {
    const Svga3dExtent extent = StoredExtent(surface, mip);
    const GLenum target = GLSurface_GetTarget(surface);
    const auto level = static_cast<GLint>(mip);
    const auto internal = static_cast<GLint>(surface.gl.internalFormat);
    const auto width = static_cast<GLsizei>(extent.width);
    const auto height = static_cast<GLsizei>(extent.height);
    const auto layers = static_cast<GLsizei>(surface.arraySize);
    const auto depth = surface.IsVolume() ? static_cast<GLsizei>(extent.depth) : layers;
    const GLenum format = surface.gl.pixelFormat, type = surface.gl.pixelType;
    switch (target) {
        case GL_TEXTURE_1D:
            _vmglTexImage1D(target, level, internal, width, 0, format, type, nullptr);
            break;
        case GL_TEXTURE_1D_ARRAY:
            _vmglTexImage2D(target, level, internal, width, layers, 0, format, type, nullptr);
            break;
        case GL_TEXTURE_CUBE_MAP:
            // glTexImage2D defines one face at a time, while the glTexStorage2D call in
            // DefineStorage makes all six at once.
            for (GLenum face = 0; face < 6; face++) {
                _vmglTexImage2D(GL_TEXTURE_CUBE_MAP_POSITIVE_X + face, level, internal, width,
                                height, 0, format, type, nullptr);
            }
            break;
        case GL_TEXTURE_2D:
            _vmglTexImage2D(target, level, internal, width, height, 0, format, type, nullptr);
            break;
        default:
            _vmglTexImage3D(target, level, internal, width, height, depth, 0, format, type,
                            nullptr);
            break;
    }
}

// Needs the texture bound to its target. Errors are left in GL's queue, where
// GLSurfaceTexture_Allocate looks for them.
void DefineStorage(GLSurface* surface) {
    const Svga3dExtent extent = StoredExtent(*surface, 0);
    const GLenum target = GLSurface_GetTarget(*surface);
    const GLenum internal = surface->gl.internalFormat;
    const auto levels = static_cast<GLsizei>(surface->mipLevels);
    const auto width = static_cast<GLsizei>(extent.width);
    const auto height = static_cast<GLsizei>(extent.height);
    const auto layers = static_cast<GLsizei>(surface->arraySize);
    const auto depth = surface->IsVolume() ? static_cast<GLsizei>(extent.depth) : layers;
    const auto samples = static_cast<GLsizei>(surface->samples);
    // The two kinds of texture depend on different extensions. The result is kept in the surface
    // because GL creates texture views only from immutable storage.
    surface->hasImmutableStorage = samples != 0 ? vmGL_ARB_texture_storage_multisample.present
                                                : vmGL_ARB_texture_storage.present;
    // Multisample textures have a single level, so the count of levels plays no part here. GL_TRUE
    // asks for sample positions that are the same in all texels.
    if (samples != 0) {
        const bool isArray = target == GL_TEXTURE_2D_MULTISAMPLE_ARRAY;
        if (surface->hasImmutableStorage && isArray) {
            _vmglTexStorage3DMultisample(target, samples, internal, width, height, layers, GL_TRUE);
        } else if (surface->hasImmutableStorage) {
            _vmglTexStorage2DMultisample(target, samples, internal, width, height, GL_TRUE);
        } else if (isArray) {
            _vmglTexImage3DMultisample(target, samples, internal, width, height, layers, GL_TRUE);
        } else {
            _vmglTexImage2DMultisample(target, samples, internal, width, height, GL_TRUE);
        }
    } else if (!surface->hasImmutableStorage) {
        // Without immutable storage each level has to be defined by itself; one left out would
        // make the texture incomplete for sampling.
        for (uint32_t mip = 0; mip < surface->mipLevels; mip++) {
            DefineMip(*surface, mip);
        }
    } else {
        switch (target) {
            case GL_TEXTURE_1D:
                _vmglTexStorage1D(target, levels, internal, width);
                break;
            case GL_TEXTURE_1D_ARRAY:
                _vmglTexStorage2D(target, levels, internal, width, layers);
                break;
            case GL_TEXTURE_2D:
            case GL_TEXTURE_CUBE_MAP:
                _vmglTexStorage2D(target, levels, internal, width, height);
                break;
            default:
                _vmglTexStorage3D(target, levels, internal, width, height, depth);
                break;
        }
    }
}

// ---- Reading ----------------------------------------------------------------------------------

bool CanReadPartially(const GLSurface& surface) {
    // GL's functions for reading textures don't take multisample ones, whatever extensions there
    // are.
    return vmGL_ARB_get_texture_sub_image.present && !glManager.quirks.avoidGetTextureSubImage &&
           surface.samples == 0;
}

// A box into tight rows. `size` is the memory's.
void ReadBox(const GLSurfaceImage& image, const MKSRenderBox& box, uint8_t* data, size_t size) {
    const GLSurface& surface = *image.surface;
    const GLenum target = GLSurface_GetTarget(surface);
    const auto mip = static_cast<GLint>(image.mip), face = static_cast<GLint>(image.face);
    const bool isRow = target == GL_TEXTURE_1D || target == GL_TEXTURE_1D_ARRAY;
    // For a 1D array this call expects the element in y, just as SubImage writes it.
    const GLint y = isRow ? face : static_cast<GLint>(box.y);
    // The face goes into z even for a plain cube map, because this call names the texture and not
    // a face target.
    const GLint z = surface.IsVolume() ? static_cast<GLint>(box.z) : isRow ? 0 : face;
    const auto x = static_cast<GLint>(box.x);
    const auto width = static_cast<GLsizei>(box.width), height = static_cast<GLsizei>(box.height);
    const auto depth = static_cast<GLsizei>(box.depth);
    // GL checks the memory's size against the box and reports an error instead of writing past the
    // end.
    const auto bytes = static_cast<GLsizei>(size);
    GLState_SetPackRowLength(0);
    if (GLFormat_IsCompressed(surface.format)) {
        _vmglGetCompressedTextureSubImage(surface.texture, mip, x, y, z, width, height, depth,
                                          bytes, data);
    } else {
        _vmglGetTextureSubImage(surface.texture, mip, x, y, z, width, height, depth,
                                surface.gl.pixelFormat, surface.gl.pixelType, bytes, data);
    }
}

// The whole mip level; of an array with all its elements.
void ReadLevel(const GLSurfaceImage& image, uint8_t* data) {
    // GL isn't told how large the memory is here, so `data` must have room for the full level. For
    // a cube map the face target limits the read to one face.
    const GLSurface& surface = *image.surface;
    const GLenum target = GLSurface_GetFaceTarget(surface, image.face);
    GLSurface_BindTexture(surface);
    GLState_SetPackRowLength(0);
    if (GLFormat_IsCompressed(surface.format)) {
        _vmglGetCompressedTexImage(target, static_cast<GLint>(image.mip), data);
    } else {
        _vmglGetTexImage(target, static_cast<GLint>(image.mip), surface.gl.pixelFormat,
                         surface.gl.pixelType, data);
    }
}

bool IsWholeMip(const GLSurfaceImage& image, const MKSRenderBox& box) {
    const Svga3dExtent extent = image.Extent();
    return box.x == 0 && box.y == 0 && box.z == 0 && box.width == extent.width &&
           box.height == extent.height && box.depth == extent.depth;
}

// Reads a box in the stored format, into memory with tight rows.
void ReadStored(const GLSurfaceImage& image, const MKSRenderBox& box, const Svga3dImageView& view) {
    // Tries the cheapest way first: just the box, then the level straight into the caller's
    // memory, and last the level into scratch memory from which the box is cut.
    const GLSurface& surface = *image.surface;
    GLFBO_FinishDrawing(surface);
    if (CanReadPartially(surface)) {
        ReadBox(image, box, view.data, SizeOf(view));
        return;
    }
    const GLenum target = GLSurface_GetFaceTarget(surface, image.face);
    // GL reads an array's level with all its elements, more than the caller's memory is made for,
    // so arrays never take the direct way below.
    const bool isArray = target == GL_TEXTURE_1D_ARRAY || target == GL_TEXTURE_2D_ARRAY ||
                         target == GL_TEXTURE_CUBE_MAP_ARRAY;
    // Planar images are tested apart, since the box from AsStored counts the rows of the colours
    // too and wouldn't equal the image's extent.
    if (!isArray && (IsPlanar(surface.format) || IsWholeMip(image, box))) {
        ReadLevel(image, view.data);
        return;
    }
    Svga3dExtent extent = StoredExtent(surface, image.mip);
    const uint32_t face = surface.IsVolume() ? 0 : image.face;
    if (!surface.IsVolume()) {
        extent.depth = isArray ? surface.arraySize : 1;
    }
    Svga3dImageView level = MakeView(view.format, {extent.width, extent.height, 1}, nullptr);
    const size_t sliceSize = level.slicePitch;
    const Scratch scratch(sliceSize * extent.depth);
    if (!scratch.Get()) {
        return;
    }
    ReadLevel(image, scratch.Get());
    for (uint32_t z = 0; z < box.depth; z++) {
        level.data = scratch.Get() + sliceSize * (face + box.z + z);
        Svga3dImageView slice = view;
        slice.extent.depth = 1;
        slice.data += size_t{view.slicePitch} * z;
        // The destination starts at its own corner and the source at the box's. Both have the same
        // format, so this only copies.
        SVGA3dBlt_ConvertImage(level, slice, {0, 0, 0, box.width, box.height, 1, box.x, box.y, 0});
    }
}

// What a mapped image keeps.
struct Mapping {
    MKSRenderBox box;  // that is in the memory
    Svga3dImageView view;
    Block block;
    // The block's real size, perhaps more than the view needs; GiveBlock wants it back.
    size_t blockSize = 0;
    // The view's data then points into the mapped buffer, and there is no block.
    bool isInRing = false;
    // Replaces the pointer once the buffer is unmapped, when GL reads the pixels from it.
    uint32_t ringOffset = 0;
};

}  // namespace

// The storage can fail after the name was made; the name then stays in surface->texture although
// the result is false.
bool GLSurfaceTexture_Allocate(GLSurface* surface) {
    // An error left by earlier calls would otherwise be taken for a failure of this texture.
    GLManagerUtil_DrainErrors();
    _vmglGenTextures(1, &surface->texture);
    if (surface->texture == 0) {
        Log("GLSurfaceTexture: Failed to allocate GL texture object.\n");
        return false;
    }
    GLSurface_BindTexture(*surface);
    DefineStorage(surface);
    if (const GLenum error = _vmglGetError(); error != GL_NO_ERROR) {
        static uint32_t counter = 0;
        WarningThrottled(&counter,
                         "%s: glTexImage failed. format=%u glInternalFormat=%u glFormat=%u "
                         "glType=%u size=%ux%ux%u error=%u\n",
                         __func__, surface->format, surface->gl.internalFormat,
                         surface->gl.pixelFormat, surface->gl.pixelType, surface->extent.width,
                         surface->extent.height, surface->extent.depth, error);
        GLManagerUtil_DrainErrors();
        return false;
    }
    // Multisample textures have no sampler state in GL and no further levels, so only the swizzle
    // applies to them.
    if (surface->samples == 0) {
        GLSurfaceTexture_SetParameters(GLSurface_GetTarget(*surface), surface->mipLevels,
                                       surface->gl, surface->storedFormat);
    } else {
        GLSurfaceTexture_SetSwizzle(GLSurface_GetTarget(*surface), surface->gl);
    }
    return true;
}

// Acts on the texture that is bound to `target`. A format without a swizzle keeps GL's own order.
void GLSurfaceTexture_SetSwizzle(GLenum target, const GLFormatInfo& format) {
    if (glManager.textureSwizzle && format.swizzle) {
        _vmglTexParameteriv(target, GL_TEXTURE_SWIZZLE_RGBA, format.swizzle->data());
    }
}

void GLSurfaceTexture_SetParameters(GLenum target, uint32_t mipLevels, const GLFormatInfo& format,
                                    uint32_t storedFormat) {
    _vmglTexParameteri(target, GL_TEXTURE_BASE_LEVEL, 0);
    if (glManager.quirks.allowTextureViewMaxLevel) {
        // GL counts levels from 0, so a texture with 5 of them gets 4. The default is 1000.
        _vmglTexParameteri(target, GL_TEXTURE_MAX_LEVEL, static_cast<GLint>(mipLevels) - 1);
    }
    GLSurfaceTexture_SetSwizzle(target, format);
    // The compatibility profile returns depth as luminance, in three channels. With GL_RED it is
    // in red alone, as in the core profile.
    if (glManager.compatibilityProfile && GLFormat_IsDepth(storedFormat)) {
        _vmglTexParameteri(target, GL_DEPTH_TEXTURE_MODE, GL_RED);
    }
    // These two formats look at the stencil part of a combined texture, where sampling would
    // otherwise return the depth.
    if (glManager.stencilTexturing &&
        (storedFormat == SVGA3D_X32_G8X24_UINT || storedFormat == SVGA3D_X24_G8_UINT)) {
        _vmglTexParameteri(target, GL_DEPTH_STENCIL_TEXTURE_MODE, GL_STENCIL_INDEX);
    }
    // Sampling then returns the stored numbers and doesn't turn them into linear light, unless a
    // sampler object says otherwise.
    if (glManager.srgbDecode && format.srgbStorage) {
        _vmglTexParameteri(target, GL_TEXTURE_SRGB_DECODE_EXT, GL_SKIP_DECODE_EXT);
    }
}

// Creates the twin at first use and keeps it in the surface. Null if that fails, and the next call
// tries again.
GLSurface* GLSurfaceTexture_GetResolved(GLSurface* surface) {
    if (!surface->resolved) {
        MKSRenderSurface definition = *surface;
        // The twin must come out with samples == 0, because Upload and Download call themselves
        // with it and would otherwise not end.
        definition.sampleCount = 1;
        surface->resolved = GLSurface_Create(definition, nullptr);
    }
    return surface->resolved.get();
}

// `box` is the place in the texture, while `view` starts at the first pixel of the box. If no
// memory can be had, the texture stays as it was.
void GLSurfaceTexture_Upload(const GLSurfaceImage& image, const Svga3dImageView& view,
                             const MKSRenderBox& box) {
    GLSurface& surface = *image.surface;
    // GL can't upload to multisample textures. The pixels go into the twin, and the blit then
    // gives them to the samples.
    if (surface.samples != 0) {
        if (GLSurface* const resolved = GLSurfaceTexture_GetResolved(&surface)) {
            const GLSurfaceImage plain = {resolved, image.face, image.mip};
            GLSurfaceTexture_Upload(plain, view, box);
            GLSurfaceTexture_FramebufferBlitImages(plain, image, box, box, GL_NEAREST);
        }
        return;
    }
    GLContextMux_Deactivate();
    const Stored stored = AsStored(surface, view, box);
    // Compressed data must be tight, whereas for the rest it is enough that GL can express the
    // pitches.
    if (!IsConverted(surface) &&
        (GLFormat_IsCompressed(surface.format) ? IsTight(view) : CanDescribe(view))) {
        SubImage(image, stored.view, stored.box, stored.view.data);
        return;
    }
    Svga3dImageView packed =
        MakeView(IsConverted(surface) ? surface.storedFormat : view.format, view.extent, nullptr);
    const Scratch scratch(SizeOf(packed));
    packed.data = scratch.Get();
    if (!packed.data) {
        return;
    }
    if (IsConverted(surface)) {
        GLConvertToHost(surface.format, view, packed);
    } else {
        SVGA3dBlt_ConvertImage(view, packed, {0, 0, 0, box.width, box.height, box.depth, 0, 0, 0});
    }
    // The box can be used as it is, since planar images have left by the direct way above: they
    // are never converted, and CanDescribe accepts them.
    SubImage(image, packed, box, packed.data);
}

// The pixels must be in the stored format already, with pitches GL can describe, because nothing
// here converts or repacks them.
void GLSurfaceTexture_UploadFromBuffer(const GLSurfaceImage& image, GLuint buffer, uint64_t offset,
                                       uint32_t rowPitch, uint32_t slicePitch,
                                       const MKSRenderBox& box) {
    const Svga3dImageView view = {image.surface->storedFormat,
                                  {box.width, box.height, box.depth},
                                  rowPitch,
                                  slicePitch,
                                  nullptr};
    GLContextMux_Deactivate();
    _vmglBindBuffer(GL_PIXEL_UNPACK_BUFFER, buffer);
    SubImage(image, view, box, reinterpret_cast<const void*>(offset));
    // If the buffer stayed bound, GL would take the memory addresses of later uploads for offsets
    // into it.
    _vmglBindBuffer(GL_PIXEL_UNPACK_BUFFER, 0);
}

void GLSurfaceTexture_Download(const GLSurfaceImage& image, const Svga3dImageView& view,
                               const MKSRenderBox& box) {
    GLSurface& surface = *image.surface;
    if (surface.samples != 0) {
        if (GLSurface* const resolved = GLSurfaceTexture_GetResolved(&surface)) {
            const GLSurfaceImage plain = {resolved, image.face, image.mip};
            // The blit resolves the samples. Both boxes are the same, as GL doesn't scale while it
            // resolves.
            GLSurfaceTexture_FramebufferBlitImages(image, plain, box, box, GL_NEAREST);
            GLSurfaceTexture_Download(plain, view, box);
        }
        return;
    }
    GLContextMux_Deactivate();
    // ReadStored delivers tight rows in the stored format, so other layouts and converted formats
    // need the packed copy below.
    if (!IsConverted(surface) && IsTight(view)) {
        const Stored stored = AsStored(surface, view, box);
        ReadStored(image, stored.box, stored.view);
        return;
    }
    Svga3dImageView packed =
        MakeView(IsConverted(surface) ? surface.storedFormat : view.format, view.extent, nullptr);
    const Scratch scratch(SizeOf(packed));
    packed.data = scratch.Get();
    if (!packed.data) {
        return;
    }
    ReadStored(image, box, packed);
    if (IsConverted(surface)) {
        GLConvertFromHost(surface.format, packed, view);
    } else {
        SVGA3dBlt_ConvertImage(packed, view, {0, 0, 0, box.width, box.height, box.depth, 0, 0, 0});
    }
}

void GLSurfaceTextureZeroImage(GLSurface* surface) {
    for (uint32_t mip = 0; mip < surface->mipLevels; mip++) {
        // A converted format may have other values for the guest's zeros.
        if (vmGL_ARB_clear_texture.present && !GLFormat_IsCompressed(surface->format) &&
            !IsConverted(*surface)) {
            // Null data makes GL fill the level with zeros.
            _vmglClearTexImage(surface->texture, static_cast<GLint>(mip), surface->gl.pixelFormat,
                               surface->gl.pixelType, nullptr);
        } else if (surface->samples != 0) {
            GLFBO_ClearMip(surface, mip);
        } else {
            // Pieces of rows from one block of zeros, which bounds the memory.
            const Svga3dExtent extent = GLSurface_MipExtent(*surface, mip);
            // The view is one row of blocks, so its slice pitch is the cost of the smallest piece
            // that can be uploaded.
            const Svga3dFormatInfo& format = SVGA3dFormat_GetInfo(surface->format);
            const Svga3dImageView row =
                MakeView(surface->format, {extent.width, format.block.height, 1}, nullptr);
            const uint32_t most =
                static_cast<uint32_t>(std::max(mks.config.glMaxClearAllocationSize, 0));
            // With rows of 4096 bytes and a limit of 1 MB this gives 256 rows. Compressed pieces
            // stay whole blocks high, and a limit of zero or less still allows one row of blocks.
            uint32_t height =
                std::max(most / std::max(row.slicePitch, 1U), 1U) * format.block.height;
            // AsStored uploads a planar picture as a whole whatever the box says, so it can't be
            // cut into pieces.
            if (IsPlanar(surface->format) || height > extent.height) {
                height = extent.height;
            }
            Svga3dImageView piece = MakeView(surface->format, {extent.width, height, 1}, nullptr);
            const MKSMemPtr<uint8_t, kTag> zeros(
                static_cast<uint8_t*>(MKSMemMgrCalloc(kTag, 1, SizeOf(piece))));
            if (!zeros) {
                return;
            }
            piece.data = zeros.get();
            for (uint32_t slice = 0; slice < GLSurface_GetSliceCount(*surface, mip); slice++) {
                const bool isVolume = surface->IsVolume();
                for (uint32_t y = 0; y < extent.height; y += height) {
                    // The last piece may be shorter: 600 rows in pieces of 256 are 256, 256 and
                    // 88.
                    const uint32_t rows = std::min(height, extent.height - y);
                    Svga3dImageView part =
                        MakeView(surface->format, {extent.width, rows, 1}, piece.data);
                    GLSurfaceTexture_Upload({surface, isVolume ? 0 : slice, mip}, part,
                                            {0, y, isVolume ? slice : 0, extent.width, rows, 1});
                }
            }
        }
        GLSurface_MarkMipWritten(surface, mip, 0, GLSurface_GetSliceCount(*surface, mip));
    }
}

// ---- Mapping ----------------------------------------------------------------------------------

bool GLSurfaceTexture_Map(const GLSurfaceImage& image, MKSRenderImageMap* map) {
    // On success map->inner owns the Mapping until GLSurfaceTexture_Unmap takes it back, so each
    // successful map needs its unmap. On failure the map is left untouched.
    GLSurface& surface = *image.surface;
    auto mapping = std::make_unique<Mapping>();
    const Svga3dExtent extent = image.Extent();
    // Where a box can't be mapped by itself, the whole image is mapped and the map is then pointed
    // at the box.
    const bool isBox = MKSRenderOps_IsBoxMappable(surface) && !IsPlanar(surface.format);
    mapping->box =
        isBox ? map->box : MKSRenderBox{0, 0, 0, extent.width, extent.height, extent.depth};
    mapping->view = MakeView(
        surface.format, {mapping->box.width, mapping->box.height, mapping->box.depth}, nullptr);
    const size_t size = SizeOf(mapping->view);
    // Unmap writes back all that was mapped. If only a box of a whole mapped image is to be
    // written, the pixels around it must first be real ones, so they are downloaded; discarding
    // the image, or mapping just the box, makes that needless.
    const bool coversBox = isBox || (map->mode & MKS_MAP_DISCARD);
    const bool needsContents = !(map->mode & MKS_MAP_WRITE) ||
                               !(map->mode & (MKS_MAP_DISCARD | MKS_MAP_BOX_WRITE)) || !coversBox;
    // The ring is mapped for writing only, so it can't serve reads, nor formats that must be
    // converted from memory afterwards. The limit on the size keeps the 32-bit sums in MapRing
    // from wrapping.
    if (!needsContents && !(map->mode & MKS_MAP_READ) && !IsConverted(surface) &&
        surface.samples == 0 && !GLFormat_IsCompressed(surface.format) && size <= UINT32_MAX / 2) {
        mapping->view.data = MapRing(static_cast<uint32_t>(size), &mapping->ringOffset);
        mapping->isInRing = mapping->view.data != nullptr;
    }
    // Also reached when the ring is busy or GL fails to map it.
    if (!mapping->view.data) {
        mapping->block = TakeBlock(size, &mapping->blockSize);
        mapping->view.data = mapping->block.get();
        if (!mapping->view.data) {
            return false;
        }
        // Without the download the block holds bytes of earlier transfers, and the caller has to
        // write all that it mapped.
        if (needsContents) {
            GLSurfaceTexture_Download(image, mapping->view, mapping->box);
        }
    }
    map->rowPitch = mapping->view.rowPitch;
    map->slicePitch = mapping->view.slicePitch;
    map->data = mapping->view.data;
    if (!isBox) {
        const MKSRenderBox box = map->box;
        MKSRenderOps_SetBox(map, box);
    }
    map->inner = mapping.release();
    return true;
}

// With image.surface null nothing is uploaded, but the memory is still released.
void GLSurfaceTexture_Unmap(const GLSurfaceImage& image, MKSRenderImageMap* map) {
    const std::unique_ptr<Mapping> mapping(static_cast<Mapping*>(map->inner));
    if (mapping->isInRing) {
        // Done before the upload, as GL can't read a mapped buffer. From here on the pixels are
        // known only by their offset.
        UnmapRing();
        if (image.surface) {
            const Stored stored = AsStored(*image.surface, mapping->view, mapping->box);
            GLContextMux_Deactivate();
            _vmglBindBuffer(GL_PIXEL_UNPACK_BUFFER, ring.buffer);
            SubImage(image, stored.view, stored.box,
                     reinterpret_cast<const void*>(uintptr_t{mapping->ringOffset}));
            _vmglBindBuffer(GL_PIXEL_UNPACK_BUFFER, 0);
        }
        // Keeps one huge map from holding its memory: after one of 20 MB the next map starts a
        // ring of 16 MB. GL itself keeps the storage until the upload has read it.
        if (ring.size > kRingSize) {
            DeleteRing();
        }
        return;
    }
    // A map that was only read has nothing to send back.
    if (image.surface && (map->mode & MKS_MAP_WRITE)) {
        GLSurfaceTexture_Upload(image, mapping->view, mapping->box);
    }
    GiveBlock(std::move(mapping->block), mapping->blockSize);
}

// Needs a current GL context for the deletion, and must follow the last unmap, which would
// otherwise look for its pixels in a deleted buffer. Both states are reset, so later transfers
// start afresh.
void GLSurfaceTexture_ExitStaging() {
    DeleteRing();
    spare = {};
}
