/*
 * Makes views of surfaces and finds the GL texture that shows each one. A view uses the surface's
 * own texture where that shows the same, else a GL texture over the same texels, else storage of
 * its own, which claims on the surface's images keep in step through CopyBack and Refresh.
 * Preparing must come before texels are used and marking after they are written; GetTexture
 * prepares by itself, while GetAttachment only names the texture. Shared by all views are the
 * count of bytes in such storage and a cache of the renderer's own views.
 */
#include "mks/renderers/gl/surfaces/glTextureView.h"

#include <algorithm>
#include <list>

#include "lib/log/guestLog.h"
#include "lib/log/log.h"
#include "mks/main/mks.h"
#include "mks/renderers/gl/glManager.h"
#include "mks/renderers/gl/glState.h"
#include "mks/renderers/gl/glStateMap.h"
#include "mks/renderers/gl/host/glManagerUtil.h"
#include "mks/renderers/gl/surfaces/glFbo.h"
#include "mks/renderers/gl/surfaces/glRegionCopy.h"
#include "mks/renderers/gl/surfaces/glSurfaceBuffer.h"
#include "mks/renderers/gl/surfaces/glSurfaceTexture.h"

namespace {

constexpr uint32_t kCacheSize = 128;
// For texels that views have of their own. A guest can have thousands of views of a large surface.
constexpr uint64_t kMaxStorageBytes = uint64_t{1} << 30;
// The sum of storageBytes over living views: MakeStorage adds to it and the destructor takes the
// same amount off.
uint64_t allStorageBytes = 0;
std::list<std::unique_ptr<GLTextureView>> internalViews;  // the newest first

bool IsStencilFormat(uint32_t format) {
    return format == SVGA3D_X32_G8X24_UINT || format == SVGA3D_X24_G8_UINT;
}

// A single face is seen as a plain 2D texture, whatever target the view's dimension and slice
// count would give.
bool IsCubeFace(const GLTextureView& view) {
    return view.surface->usageKind == MKS_USAGE_CUBE && view.dimension == MKS_USAGE_2D &&
           view.sliceCount == 1;
}

GLenum TargetOf(const GLTextureView& view) {
    return IsCubeFace(view)
               ? GL_TEXTURE_2D
               : GLTextureTarget(view.dimension, view.sliceCount, view.surface->samples != 0);
}

// Whether the surface's own texture shows just what the view does.
bool CanShare(const GLTextureView& view) {
    const GLSurface& surface = *view.surface;
    // The swizzles are compared by address. Equal ones at different addresses count as different,
    // which costs a texture but shows nothing wrong.
    if (view.IsBuffer() || surface.IsBuffer() ||
        view.gl.internalFormat != surface.gl.internalFormat ||
        view.gl.swizzle != surface.gl.swizzle) {
        return false;
    }
    // Whether depth or stencil is sampled is a state of the GL texture, so a single texture can't
    // show the one to this view and the other to the next.
    if (view.kind == SHIM3D_VIEW_SHADER_RESOURCE && glManager.stencilTexturing &&
        IsStencilFormat(view.requestedFormat) != IsStencilFormat(surface.format)) {
        return false;
    }
    const uint32_t allSlices = GLSurface_GetSliceCount(surface, view.firstMip);
    const bool hasAllSlices = view.firstSlice == 0 && view.sliceCount == allSlices;
    // An attachment names one level, and either one layer or all of them. Slices 2 to 4 of 8 can't
    // be named that way and need another texture.
    if (view.kind != SHIM3D_VIEW_SHADER_RESOURCE) {
        return view.sliceCount == 1 || hasAllSlices;
    }
    // Sampling has no such choice of level and layer: the shader sees the whole texture, so the
    // view must cover all mips and slices. Surfaces stored as arrays pass even when the target
    // differs, since MakeTextureView would refuse them anyway.
    return (hasAllSlices || surface.IsVolume()) && view.firstMip == 0 &&
           view.mipCount == surface.mipLevels &&
           (surface.storedAsArray || TargetOf(view) == GLSurface_GetTarget(surface));
}

GLuint NewTexture(const char* caller) {
    GLuint texture = 0;
    _vmglGenTextures(1, &texture);
    if (texture == 0) {
        Log("%s: Failed to allocate GL texture object.\n", caller);
    }
    return texture;
}

// A texture of GL over the surface's texels. 0 when the driver refuses.
GLuint MakeTextureView(const GLTextureView& view, GLenum target, uint32_t firstSlice,
                       uint32_t sliceCount) {
    const GLSurface& surface = *view.surface;
    // GL makes views only of immutable storage.
    if (!vmGL_ARB_texture_view.present || !surface.hasImmutableStorage || surface.storedAsArray) {
        return 0;
    }
    const GLuint texture = NewTexture("GLTextureView_Create");
    if (texture == 0) {
        return 0;
    }
    // Clears errors of earlier calls, so that an error found after the next call belongs to it.
    GLManagerUtil_DrainErrors();
    // To GL a 3D texture has a single layer whatever its depth, so the slices asked for don't
    // apply.
    const bool isVolume = surface.IsVolume();
    _vmglTextureView(texture, target, surface.texture, view.gl.internalFormat, view.firstMip,
                     view.mipCount, isVolume ? 0 : firstSlice, isVolume ? 1 : sliceCount);
    if (GLManagerUtil_DrainErrors()) {
        _vmglDeleteTextures(1, &texture);
        return 0;
    }
    // The bind below replaces whatever the shaders had in unit 0, so the bindings must be set
    // again before the next draw.
    GLTextureView_DisturbUnits();
    _vmglActiveTexture(GL_TEXTURE0);
    _vmglBindTexture(target, texture);
    static constexpr GLSwizzle kSwapped = {GL_BLUE, GL_GREEN, GL_RED, GL_ALPHA};
    static constexpr GLSwizzle kStencil = {GL_GREEN, GL_RED, GL_BLUE, GL_ALPHA};
    static constexpr GLSwizzle kPlain = {GL_RED, GL_GREEN, GL_BLUE, GL_ALPHA};
    const bool isStencil = IsStencilFormat(view.requestedFormat);
    GLFormatInfo info = view.gl;
    // Only one swizzle can hold, and the order decides: swapped red and blue for the driver quirk
    // come first, then stencil, then the format's own. GL delivers the stencil index in red;
    // kStencil lets the shader find it in green.
    if (GLTextureView_NeedsOutputConversion(view)) {
        info.swizzle = &kSwapped;
    } else if (isStencil) {
        info.swizzle = &kStencil;
    } else if (!info.swizzle) {
        info.swizzle = &kPlain;  // not the surface's
    }
    if (surface.samples != 0) {
        if (glManager.stencilTexturing && isStencil) {
            _vmglTexParameteri(target, GL_DEPTH_STENCIL_TEXTURE_MODE, GL_STENCIL_INDEX);
        }
        GLSurfaceTexture_SetSwizzle(target, info);
        return texture;
    }
    GLSurfaceTexture_SetParameters(target, view.mipCount, info,
                                   isStencil ? view.requestedFormat : view.format);
    return texture;
}

struct ByteRange {
    uint32_t offset;
    uint32_t size;
};
// Clamps the view's elements to the surface and drops a last partial element. With a width of 100,
// elements of 16 bytes, first 2 and count 10, the offset is 32, and the size is 68 cut to 64. A
// view past the end gets size 0. The products are taken in 64 bits, so large counts can't wrap,
// and the minimum of 1 byte keeps the remainder from dividing by zero.
ByteRange GetByteRange(const GLTextureView& view) {
    const uint32_t bytes = std::max(SVGA3dFormat_GetInfo(view.requestedFormat).bytesPerBlock, 1U);
    const uint32_t width = view.surface->Width();
    const auto offset =
        static_cast<uint32_t>(std::min<uint64_t>(uint64_t{view.firstElement} * bytes, width));
    const auto size = static_cast<uint32_t>(
        std::min<uint64_t>(uint64_t{view.numElements} * bytes, width - offset));
    return {offset, size - size % bytes};
}

void MakeStorage(GLTextureView* view);

// Elements of a buffer, for shaders. GL can't begin everywhere in a buffer: then a copy is seen.
void MakeBufferTexture(GLTextureView* view) {
    const ByteRange range = GetByteRange(*view);
    // GL can bind part of a buffer only with the range extension and at a multiple of the driver's
    // alignment. With an alignment of 256, a view from byte 64 gets a copy; without the extension,
    // so does each view of less than the whole buffer.
    const bool isWhole = range.offset == 0 && range.size == view->surface->Width();
    const bool isAligned = vmGL_ARB_texture_buffer_range.present &&
                           range.offset % glManager.textureBufferOffsetAlignment == 0;
    if (range.size == 0) {
        return;
    }
    if (!isWhole && !isAligned) {
        MakeStorage(view);
        // Storage can be refused; the view then stays without a texture.
        if (!view->storage) {
            return;
        }
    }
    const GLuint buffer = view->storage ? view->storage->buffer : view->surface->buffer;
    if (buffer == 0) {
        return;  // in its caller's memory
    }
    view->texture = NewTexture("GLTextureView_Create");
    view->textureTarget = GL_TEXTURE_BUFFER;
    GLTextureView_DisturbUnits();
    _vmglActiveTexture(GL_TEXTURE0);
    _vmglBindTexture(GL_TEXTURE_BUFFER, view->texture);
    // Storage holds just the view's bytes from offset 0, so it is bound whole like a view of the
    // entire buffer.
    if (isWhole || view->storage) {
        _vmglTexBuffer(GL_TEXTURE_BUFFER, view->gl.internalFormat, buffer);
    } else {
        _vmglTexBufferRange(GL_TEXTURE_BUFFER, view->gl.internalFormat, buffer, range.offset,
                            range.size);
    }
}

// A surface of the view's own.
void MakeStorage(GLTextureView* view) {
    GLSurface* const surface = view->surface;
    // Begins as a copy of the surface's definition, so what isn't changed below, such as the
    // sample count, carries over.
    MKSRenderSurface definition = *surface;
    definition.format = view->gl.svgaFormat;
    definition.flags = view->gl.IsDepth() ? MKS_SURFACE_DEPTH_STENCIL : MKS_SURFACE_RENDER_TARGET;
    if (surface->IsBuffer()) {
        const ByteRange range = GetByteRange(*view);
        if (view->IsBuffer()) {
            definition.format = SVGA3D_BUFFER;
            definition.extent = {range.size, 1, 1};
        } else {  // drawn to as a row of pixels
            definition.usageKind = MKS_USAGE_1D;
            definition.extent = {
                range.size /
                    std::max(SVGA3dFormat_GetInfo(view->requestedFormat).bytesPerBlock, 1U),
                1, 1};
            view->dimension = MKS_USAGE_1D;
        }
        // A buffer is a single image. What the caller asked of mips and slices is overwritten, so
        // that the claim covers that image and CopyBack and Refresh get it.
        view->firstMip = view->firstSlice = 0;
        view->mipCount = view->sliceCount = 1;
    } else {
        // The view's first mip becomes level 0 of the storage: for mips 2 to 4 of a 256 x 256
        // surface it is 64 x 64 with 3 levels. Slices of a volume become its depth, those of an
        // array its array size. CopyBack and Refresh subtract firstMip and firstSlice to match.
        const Svga3dExtent extent = GLSurface_MipExtent(*surface, view->firstMip);
        const bool isVolume = surface->IsVolume();
        definition.usageKind = view->dimension;
        definition.mipLevels = view->mipCount;
        definition.arraySize = isVolume ? 1 : view->sliceCount;
        definition.extent = {extent.width, extent.height, isVolume ? view->sliceCount : 1};
    }
    // Counted before anything is created, so a refusal leaves the total and the claims untouched.
    // The view itself lives on with null storage, which callers must expect.
    const uint64_t bytes = SVGA3dSurface_GetSerializedSize(
        definition.format, definition.extent, definition.mipLevels, definition.arraySize,
        std::max(definition.sampleCount, 1U), 0);
    if (allStorageBytes + bytes > kMaxStorageBytes) {
        GUEST_WARNING("GLTextureView: There is no memory for another view.\n");
        return;
    }
    GLImageClaim_Init(view, surface, view->firstMip, view->mipCount, view->firstSlice,
                      view->sliceCount);
    view->storage = GLSurface_Create(definition, nullptr);
    if (view->storage) {
        // Added only once the storage exists, since the destructor subtracts only for views that
        // have it.
        view->storageBytes = bytes;
        allStorageBytes += bytes;
    }
}

// Whole claims of buffers are one image.
void SyncStorage(GLTextureView* view) {
    // Smaller mips of a volume have fewer slices: 16, then 8, then 4. The view's count is that of
    // its first mip, so it is cut down for each level.
    for (uint32_t mip = view->firstMip; mip < view->firstMip + view->mipCount; mip++) {
        GLImageClaim_Sync(view, mip, view->firstSlice,
                          std::min(view->sliceCount, GLSurface_GetSliceCount(*view->surface, mip)));
    }
}

// Variants may hold 0, as a refused texture is remembered there too.
void DeleteTexture(GLuint texture) {
    if (texture != 0) {
        _vmglDeleteTextures(1, &texture);
    }
}

}  // namespace

// The framebuffers that use the view go first, while its textures still exist. The claim is
// released while the storage is alive, as members are destroyed only after this body, so texels
// can still be copied out of it. With the driver quirk they are dropped instead.
GLTextureView::~GLTextureView() {
    GLFBO_EvictView(this);
    if (storage) {
        GLImageClaim_Release(this, glManager.quirks.nvidiaGpuFreezingBug
                                       ? GLImageRelease::Drop
                                       : GLImageRelease::CopyBack);
        allStorageBytes -= storageBytes;
    }
    DeleteTexture(texture);
    for (const Variant& variant : variants) {
        DeleteTexture(variant.texture);
    }
}

// Copies from the storage to the surface; Refresh goes the other way. Mip and slice are the
// surface's numbers in both. For buffers they don't matter, because the view's whole byte range
// moves at once.
void GLTextureView::CopyBack(uint32_t mip, uint32_t slice, uint32_t count) {
    if (!storage) {
        return;
    }
    if (!surface->IsBuffer()) {
        GLSurface_CopySlices({storage.get(), slice - firstSlice, mip - firstMip},
                             {surface, slice, mip}, count);
        return;
    }
    const ByteRange range = GetByteRange(*this);
    if (storage->IsBuffer()) {
        GLSurfaceBuffer_Copy(storage.get(), surface, 0, range.offset, range.size);
        return;
    }
    // A buffer drawn to as a row of pixels. Drawing must be finished before the texels are read.
    GLFBO_FinishDrawing(*storage);
    GLSurface_BindTexture(*storage);
    GLState_SetPackRowLength(0);
    // With a pack buffer bound, GL takes the pointer as an offset into it, so the texels go
    // straight to their place in the surface's buffer without passing through memory.
    _vmglBindBuffer(GL_PIXEL_PACK_BUFFER, surface->buffer);
    _vmglGetTexImage(GL_TEXTURE_1D, 0, storage->gl.pixelFormat, storage->gl.pixelType,
                     reinterpret_cast<void*>(uintptr_t{range.offset}));
    // Left bound, it would turn the pointer of a later read to memory into an offset in this
    // buffer.
    _vmglBindBuffer(GL_PIXEL_PACK_BUFFER, 0);
}

void GLTextureView::Refresh(uint32_t mip, uint32_t slice, uint32_t count) {
    if (!storage) {
        return;
    }
    if (!surface->IsBuffer()) {
        GLSurface_CopySlices({surface, slice, mip},
                             {storage.get(), slice - firstSlice, mip - firstMip}, count);
        return;
    }
    const ByteRange range = GetByteRange(*this);
    if (storage->IsBuffer()) {
        GLSurfaceBuffer_Copy(surface, storage.get(), range.offset, 0, range.size);
    } else {
        // The width is in elements and range.size in bytes. With a single row, that size serves as
        // both pitches.
        const uint32_t width = storage->Width();
        GLSurfaceTexture_UploadFromBuffer({storage.get(), 0, 0}, surface->buffer, range.offset,
                                          range.size, range.size, {0, 0, 0, width, 1, 1});
    }
}

// Returns null for an unknown surface or a format that can't be viewed. Otherwise the caller owns
// the view, even when no texture or storage could be made for it.
GLTextureView* GLTextureView_Create(const Shim3DViewDesc& desc, bool isSubstituted) {
    GLSurface* const surface = GLManager_GetSurface(desc.sid);
    if (!surface || !SVGA3dFormat_IsValid(desc.format) || desc.format == SVGA3D_FORMAT_DEAD1) {
        return nullptr;
    }
    auto view = std::make_unique<GLTextureView>();
    view->surface = surface;
    view->kind = desc.kind;
    view->requestedFormat = desc.format;
    view->isSubstituted = isSubstituted;
    view->decodesSRGB = desc.srgb;
    view->dimension = desc.dimension;
    view->firstElement = desc.firstElement;
    view->numElements = desc.numElements;
    uint32_t format = desc.format;
    if (surface->IsBuffer()) {
        view->mipCount = view->sliceCount = 1;
    } else {
        // Ranges beyond the surface are cut, not refused: with 4 mips, first 2 and count 9 become
        // mips 2 and 3, and a count of 0 becomes 1. Limiting the first index to the last one that
        // exists leaves at least one to count, which clamp needs for its bounds to be in order.
        view->firstMip = std::min(desc.firstMip, surface->mipLevels - 1);
        view->mipCount = std::clamp(desc.mipLevels, 1U, surface->mipLevels - view->firstMip);
        const uint32_t slices = GLSurface_GetSliceCount(*surface, view->firstMip);
        view->firstSlice = std::min(desc.firstSlice, slices - 1);
        view->sliceCount = std::clamp(desc.arraySize, 1U, slices - view->firstSlice);
        // Shaders see a volume whole, as GL has no view of part of its depth.
        if (surface->IsVolume() && desc.kind == SHIM3D_VIEW_SHADER_RESOURCE) {
            view->firstSlice = 0;
            view->sliceCount = slices;
        }
        if (desc.kind == SHIM3D_VIEW_SHADER_RESOURCE) {  // a depth buffer is read as one
            // The format is turned into the depth format that the surface stores. Left as colour,
            // it would differ in kind from the surface, and the view would need a copy.
            if (format == SVGA3D_R32_FLOAT && surface->storedFormat == SVGA3D_D32_FLOAT) {
                format = SVGA3D_D32_FLOAT;
            } else if (format == SVGA3D_R16_UNORM && surface->storedFormat == SVGA3D_D16_UNORM) {
                format = SVGA3D_D16_UNORM;
            }
        }
    }
    const GLFormatUse use = view->IsBuffer()        ? GLFormatUse::BufferView
                            : surface->gl.IsDepth() ? GLFormatUse::DepthStencil
                                                    : GLFormatUse::Plain;
    view->gl = GLManagerUtil_GetFormatInfo(format, use, surface->samples == 0);
    view->format = GLSurface_StoredFormat(format, use);

    // The cheapest way is tried first. Such a view has neither texture nor storage, which
    // GetTexture and GetAttachment take to mean the surface's own.
    if (CanShare(*view)) {
        return view.release();
    }
    if (surface->IsBuffer()) {
        if (view->IsBuffer()) {
            MakeBufferTexture(view.get());
        } else {
            MakeStorage(view.get());
        }
        return view.release();
    }
    // Texels of another kind of number can't be shared.
    if (view->gl.IsDepth() == surface->gl.IsDepth() &&
        !(surface->IsVolume() && view->kind != SHIM3D_VIEW_SHADER_RESOURCE)) {
        view->textureTarget = TargetOf(*view);
        view->texture =
            MakeTextureView(*view, view->textureTarget, view->firstSlice, view->sliceCount);
    }
    if (view->texture == 0) {
        MakeStorage(view.get());
    }
    return view.release();
}

void GLTextureView_Destroy(GLTextureView* view) { delete view; }

// ---- The renderer's own views -----------------------------------------------------------------

GLTextureView* GLTextureView_GetInternal(Shim3DViewKind kind, GLSurface* surface, uint32_t mip,
                                         uint32_t slice, GLSlices slices) {
    const uint32_t count = slices == GLSlices::All ? GLSurface_GetSliceCount(*surface, mip) : 1;
    const uint32_t first = slices == GLSlices::All ? 0 : slice;
    // Format isn't compared, since these views take the surface's own.
    const auto found = std::ranges::find_if(internalViews, [&](const auto& view) {
        return view->surface == surface && view->kind == kind && view->firstMip == mip &&
               view->firstSlice == first && view->sliceCount == count;
    });
    if (found != internalViews.end()) {
        // Splicing moves the entry to the front without moving the view itself, so pointers to it
        // stay valid.
        internalViews.splice(internalViews.begin(), internalViews, found);
        return found->get();
    }
    auto view = std::make_unique<GLTextureView>();
    // Filled in by hand and not through GLTextureView_Create: in the surface's own format, one mip
    // with one slice or all of them needs neither texture nor storage.
    view->surface = surface;
    view->kind = kind;
    view->dimension = surface->usageKind == MKS_USAGE_CUBE
                          ? MKS_USAGE_2D
                          : MKSSurfaceUsageKind(surface->usageKind);
    view->format = surface->storedFormat;
    view->requestedFormat = surface->format;
    view->gl = surface->gl;
    view->firstMip = mip;
    view->mipCount = 1;
    view->firstSlice = first;
    view->sliceCount = count;
    internalViews.push_front(std::move(view));
    // The back holds the view unused for longest, and the new one is at the front, so the one
    // returned is never the one destroyed. The cache keeps ownership: callers shouldn't hold the
    // pointer, as it dies once enough other views are asked for or the surface's views are
    // dropped.
    if (internalViews.size() > kCacheSize) {
        internalViews.pop_back();
    }
    return internalViews.front().get();
}

// Must run before the surface goes. The views hold a plain pointer to it, and a later surface at
// the same address would otherwise match the old entries.
void GLTextureView_DropInternal(GLSurface* surface) {
    internalViews.remove_if([&](const auto& view) { return view->surface == surface; });
}

void GLTextureView_InitCache() { internalViews.clear(); }
void GLTextureView_ExitCache() { internalViews.clear(); }

// ---- What GL gets -----------------------------------------------------------------------------

GLTextureBinding GLTextureView_GetTexture(GLTextureView* view, GLenum target, bool comparison) {
    // GL compares only depth textures, so a colour view sampled with comparison is shown through a
    // second view in a depth format. It is made on first use and kept. The call below passes false
    // for comparison, so it goes no deeper; without an alias, the view itself is used.
    if (comparison && view->format == SVGA3D_R32_FLOAT && !view->gl.IsDepth()) {
        if (!view->depthAlias) {
            view->depthAlias.reset(
                GLTextureView_Create({.kind = view->kind,
                                      .sid = view->surface->id,
                                      .format = SVGA3D_D32_FLOAT,
                                      .srgb = false,
                                      .dimension = MKSSurfaceUsageKind(view->dimension),
                                      .firstMip = view->firstMip,
                                      .mipLevels = view->mipCount,
                                      .firstSlice = view->firstSlice,
                                      .arraySize = view->sliceCount,
                                      .firstElement = 0,
                                      .numElements = 0},
                                     false));
        }
        if (view->depthAlias) {
            return GLTextureView_GetTexture(view->depthAlias.get(), target, false);
        }
    }
    // Syncing comes before the choice of texture, so the texels are current whichever one is
    // bound.
    GLTextureView_Prepare(view);
    GLTextureBinding binding;
    if (view->texture != 0) {
        binding = {view->textureTarget, view->texture};
    } else if (view->storage) {
        binding = {GLSurface_GetTarget(*view->storage), view->storage->texture};
    } else if (!view->surface->IsBuffer()) {
        binding = {GLSurface_GetTarget(*view->surface), view->surface->texture};
    }
    if (target == GL_NONE || binding.target == target || binding.texture == 0) {
        return binding;
    }
    // The shader wants an array where there is none, or the other way round.
    for (const GLTextureView::Variant& variant : view->variants) {
        // An entry of 0 counts as found, so a refused target isn't asked of the driver at each
        // draw.
        if (variant.target == target) {
            return {target, variant.texture};
        }
    }
    const bool wantsOne =
        target == GL_TEXTURE_1D || target == GL_TEXTURE_2D || target == GL_TEXTURE_2D_MULTISAMPLE;
    // Targets without layers show just the first slice, a cube needs six, and arrays take all that
    // the view has.
    const uint32_t count = wantsOne ? 1 : target == GL_TEXTURE_CUBE_MAP ? 6 : view->sliceCount;
    // Variants are made over the surface's own texture, so a view with its own storage, whose
    // texels may differ, gets none.
    const GLuint texture = view->storage || view->IsBuffer()
                               ? 0
                               : MakeTextureView(*view, target, view->firstSlice, count);
    view->variants.push_back({target, texture});
    return {target, texture};
}

GLAttachment GLTextureView_GetAttachment(const GLTextureView& view) {
    GLAttachment attachment;
    attachment.isLayered = view.sliceCount > 1;
    // A texture or storage of the view's own already begins at its first mip and slice, so level
    // and layer are set only for the surface's texture. Nothing is synced here:
    // GLTextureView_Prepare has to be called before drawing.
    if (view.texture != 0) {
        attachment.texture = view.texture;
        attachment.target = view.textureTarget;
    } else if (view.storage) {
        attachment.texture = view.storage->texture;
        attachment.target = GLSurface_GetTarget(*view.storage);
    } else if (!view.surface->IsBuffer()) {
        const GLSurface& surface = *view.surface;
        attachment.texture = surface.texture;
        attachment.target = attachment.isLayered
                                ? GLSurface_GetTarget(surface)
                                : GLSurface_GetFaceTarget(surface, view.firstSlice);
        attachment.level = static_cast<GLint>(view.firstMip);
        attachment.layer = static_cast<GLint>(view.firstSlice);
    }
    return attachment;
}

uint32_t GLTextureView_GetSamples(const GLTextureView& view) { return view.surface->samples; }

Svga3dExtent GLTextureView_GetExtent(const GLTextureView& view) {
    // A buffer has pixels to draw to only in the view's storage; without it the extent is empty.
    if (view.surface->IsBuffer()) {
        return view.storage ? view.storage->extent : Svga3dExtent{0, 0, 0};
    }
    const Svga3dExtent extent = GLSurface_MipExtent(*view.surface, view.firstMip);
    return {extent.width, extent.height, 1};
}

void GLTextureView_Prepare(GLTextureView* view) {
    GLSurface* const surface = view->surface;
    if (surface->images.empty()) {
        return;
    }
    // Storage is brought up to date through the view's claim. Otherwise the surface's own images
    // are synced, mip by mip, with the slice count cut for the smaller levels of a volume.
    if (view->storage) {
        SyncStorage(view);
        return;
    }
    for (uint32_t mip = view->firstMip; mip < view->firstMip + view->mipCount; mip++) {
        GLSurface_SyncMip(surface, mip, view->firstSlice,
                          std::min(view->sliceCount, GLSurface_GetSliceCount(*surface, mip)));
    }
}

// To be called after drawing. With storage, the view claims the images as holder of the newest
// texels; without it, the surface's images are marked. Only the first mip counts, the level that
// GetAttachment names.
void GLTextureView_MarkWritten(GLTextureView* view) {
    if (view->surface->images.empty()) {
        return;
    }
    if (view->storage) {
        GLImageClaim_Claim(view, view->firstMip, view->firstSlice, view->sliceCount);
    } else {
        GLSurface_MarkMipWritten(view->surface, view->firstMip, view->firstSlice, view->sliceCount);
    }
}

// True with the quirk when one of the two formats is RGBA8 and the other its sRGB twin, whichever
// way round. MakeTextureView then swaps red and blue for sampling.
bool GLTextureView_NeedsOutputConversion(const GLTextureView& view) {
    const GLenum own = view.gl.internalFormat;
    const GLenum surface = view.surface->gl.internalFormat;
    return glManager.quirks.buggySRGBView && own != surface &&
           (own == GL_SRGB8_ALPHA8 || own == GL_RGBA8) &&
           (surface == GL_SRGB8_ALPHA8 || surface == GL_RGBA8);
}

// For code that binds textures behind the back of the tracked state. It isn't known which stage
// used the unit, so all slots of each are marked: 128 shader resources and 16 samplers.
void GLTextureView_DisturbUnits() {
    glManager.dirty.groups |= SHIM3D_DIRTY_SHADER_RESOURCES | SHIM3D_DIRTY_SAMPLERS;
    for (SVGADXDirtySet::Slots& slots : glManager.dirty.slots) {
        slots.shaderResources = {UINT64_MAX, UINT64_MAX};
        slots.samplers = UINT16_MAX;
    }
}
