/*
 * Tracks which texture holds the newest contents of a surface's images, makes and destroys
 * surfaces, and maps their images for the CPU. Once a surface has had a claim, its images carry
 * version numbers, one in the surface and one in each claim; a copy is out of date where its
 * number differs from the newest. A write raises the number and sets or clears the owner. A read
 * first brings contents over, from the owner into the surface's texture and from there into the
 * claim that needs them. Mapping keeps the same order: sync, map, unmap, then mark what was
 * written.
 */
#include "mks/renderers/gl/surfaces/glSurface.h"

#include <algorithm>

#include "mks/main/mksMemMgr.h"
#include "mks/renderers/gl/glManager.h"
#include "mks/renderers/gl/glQuery.h"
#include "mks/renderers/gl/glStateMap.h"
#include "mks/renderers/gl/glStreamOut.h"
#include "mks/renderers/gl/surfaces/glFbo.h"
#include "mks/renderers/gl/surfaces/glSurfaceBuffer.h"
#include "mks/renderers/gl/surfaces/glSurfaceTexture.h"
#include "mks/renderers/gl/surfaces/glTextureView.h"
#include "mks/renderers/mksRenderGeneric.h"

namespace {

// The depth-stencil flag is ignored on volumes, which get the plain use.
GLFormatUse GetUse(const MKSRenderSurface& surface) {
    return surface.usageKind != MKS_USAGE_3D && (surface.flags & MKS_SURFACE_DEPTH_STENCIL)
               ? GLFormatUse::DepthStencil
               : GLFormatUse::Plain;
}

// The base depth is the stride at each mip level, so smaller levels of a volume leave gaps but
// never collide. With depth 8 and array size 1, sheet 1 of mip 2 is 2 * 8 * 1 + 1 = 17.
// GLImageClaim_Init sizes its arrays by the same product.
size_t ImageIndex(const GLSurface& surface, uint32_t mip, uint32_t slice) {
    return size_t{mip} * surface.extent.depth * surface.arraySize + slice;
}

// For an owned image, `image.version` may lag behind, since it tells what the surface's texture
// holds.
uint64_t NewestVersion(const GLSurface& surface, size_t index) {
    const GLSurface::Image& image = surface.images[index];
    return image.owner ? image.owner->versions[index] : image.version;
}

// Calls visit(first, count) for each run of slices that `needs` holds for.
template <typename Needs, typename Visit>
void ForEachRun(uint32_t first, uint32_t count, Needs needs, Visit visit) {
    const uint32_t end = first + count;
    while (first < end) {
        uint32_t next = first;
        // `needs` also gets the run's first slice, so that a run can be kept to slices that match
        // it. With owners A, A, B the runs are (0, 2) and (2, 1).
        while (next < end && needs(next, first)) {
            next++;
        }
        if (next > first) {
            visit(first, next - first);
        }
        // The slice that ended a run is tested again as the start of the next, since it may have
        // failed only for differing from the first. After an empty run the step is one slice, or
        // the loop would not end.
        first = std::max(next, first + 1);
    }
}

}  // namespace

// ---- Contents in other textures ---------------------------------------------------------------

void GLImageClaim_Init(GLImageClaim* claim, GLSurface* surface, uint32_t firstMip,
                       uint32_t mipCount, uint32_t firstSlice, uint32_t sliceCount) {
    const size_t numImages =
        size_t{surface->mipLevels} * surface->extent.depth * surface->arraySize;
    // The first claim makes the array, with each image unowned at version 1. Later claims must
    // keep it, as it holds the owners and versions of the others.
    if (surface->images.empty()) {
        surface->images.resize(numImages);
    }
    claim->surface = surface;
    claim->firstMip = firstMip;
    claim->mipCount = mipCount;
    claim->firstSlice = firstSlice;
    claim->sliceCount = sliceCount;
    // Zero differs from every image's version, so the first GLImageClaim_Sync refreshes whatever
    // hasn't been claimed before.
    claim->versions.assign(numImages, 0);
}

void GLImageClaim_Claim(GLImageClaim* claim, uint32_t mip, uint32_t firstSlice, uint32_t count) {
    GLSurface& surface = *claim->surface;
    for (uint32_t slice = firstSlice; slice < firstSlice + count; slice++) {
        const size_t index = ImageIndex(surface, mip, slice);
        // Counted from the newest version, whoever has it, so that all other copies become out of
        // date. If the surface is at 1 and another claim at 2, this one gets 3. The former owner's
        // contents are not copied back, so a claim that is written in part has to be synced
        // before.
        claim->versions[index] = NewestVersion(surface, index) + 1;
        surface.images[index].owner = claim;
    }
}

void GLImageClaim_Sync(GLImageClaim* claim, uint32_t mip, uint32_t firstSlice, uint32_t count) {
    GLSurface& surface = *claim->surface;
    ForEachRun(
        firstSlice, count,
        [&](uint32_t slice, uint32_t) {
            const size_t index = ImageIndex(surface, mip, slice);
            // Images that this claim owns are equal here by definition, and are never overwritten
            // with the surface's older contents.
            return claim->versions[index] != NewestVersion(surface, index);
        },
        [&](uint32_t first, uint32_t length) {
            // Refresh reads the surface's texture, so another owner's newer images must get there
            // first. That owner stays the owner; both claims then have the same version.
            GLSurface_SyncMip(&surface, mip, first, length);
            claim->Refresh(mip, first, length);
            for (uint32_t slice = first; slice < first + length; slice++) {
                const size_t index = ImageIndex(surface, mip, slice);
                claim->versions[index] = NewestVersion(surface, index);
            }
        });
}

void GLImageClaim_Release(GLImageClaim* claim, GLImageRelease release) {
    // A claim that was never set up, or was released before, has no surface, so releasing twice
    // does nothing.
    if (!claim->surface) {
        return;
    }
    GLSurface& surface = *claim->surface;
    for (uint32_t mip = claim->firstMip; mip < claim->firstMip + claim->mipCount; mip++) {
        if (release == GLImageRelease::CopyBack) {
            ForEachRun(
                claim->firstSlice, claim->sliceCount,
                [&](uint32_t slice, uint32_t) {
                    return surface.images[ImageIndex(surface, mip, slice)].owner == claim;
                },
                [&](uint32_t first, uint32_t count) {
                    // This calls the claim's own CopyBack, so its texture must still exist.
                    GLSurface_SyncMip(&surface, mip, first, count);
                });
        }
        for (uint32_t i = 0; i < claim->sliceCount; i++) {
            GLSurface::Image& image =
                surface.images[ImageIndex(surface, mip, claim->firstSlice + i)];
            // Images that another claim has taken over since stay with it. After a copy back the
            // surface's version equals the claim's, so clearing the owner loses nothing; after a
            // drop the surface's older version counts as the newest again.
            if (image.owner == claim) {
                image.owner = nullptr;
            }
        }
    }
    claim->surface = nullptr;
}

void GLSurface_SyncMip(GLSurface* surface, uint32_t mip, uint32_t firstSlice, uint32_t count) {
    if (surface->images.empty()) {
        return;
    }
    const auto image = [&](uint32_t slice) -> GLSurface::Image& {
        return surface->images[ImageIndex(*surface, mip, slice)];
    };
    ForEachRun(
        firstSlice, count,
        [&](uint32_t slice, uint32_t first) {
            // A run has one owner, because a single CopyBack call serves it. The owner is kept
            // afterwards, and the equal versions make a second sync do nothing.
            return image(slice).owner && image(slice).owner == image(first).owner &&
                   image(slice).version !=
                       NewestVersion(*surface, ImageIndex(*surface, mip, slice));
        },
        [&](uint32_t first, uint32_t length) {
            // First, since a copy that draws binds the surface, and so comes here again.
            for (uint32_t slice = first; slice < first + length; slice++) {
                image(slice).version = NewestVersion(*surface, ImageIndex(*surface, mip, slice));
            }
            image(first).owner->CopyBack(mip, first, length);
        });
}

void GLSurface_MarkMipWritten(GLSurface* surface, uint32_t mip, uint32_t firstSlice,
                              uint32_t count) {
    // One counter serves all surfaces, so a number is never given out twice, and 0 remains for a
    // surface that was never marked. It advances even when there are no claims to track.
    static uint64_t lastVersion = 0;
    surface->contentsVersion = ++lastVersion;
    if (surface->images.empty()) {
        return;
    }
    for (uint32_t slice = firstSlice; slice < firstSlice + count; slice++) {
        const size_t index = ImageIndex(*surface, mip, slice);
        // The right side is evaluated before the assignment, so the version still comes from the
        // old owner. If that had 2 and the surface 1, the surface gets 3, and the claim is out of
        // date.
        surface->images[index] = {.owner = nullptr, .version = NewestVersion(*surface, index) + 1};
    }
}

void GLSurfaceImage_Sync(const GLSurfaceImage& image) {
    // A volume's image means the whole mip level, so `face` is not used.
    if (image.surface->IsVolume()) {
        GLSurface_SyncMip(image.surface, image.mip, 0,
                          GLSurface_GetSliceCount(*image.surface, image.mip));
    } else {
        GLSurface_SyncMip(image.surface, image.mip, image.face, 1);
    }
}

void GLSurfaceImage_MarkWritten(const GLSurfaceImage& image) {
    if (image.surface->IsVolume()) {
        GLSurface_MarkMipWritten(image.surface, image.mip, 0,
                                 GLSurface_GetSliceCount(*image.surface, image.mip));
    } else {
        GLSurface_MarkMipWritten(image.surface, image.mip, image.face, 1);
    }
}

// ---- Surfaces ---------------------------------------------------------------------------------

GLSurface::GLSurface() = default;

// Members are destroyed after this body, when the texture or buffer is already gone. What refers
// to either is therefore let go here first, and the GL object is deleted last.
GLSurface::~GLSurface() {
    video = nullptr;  // decoded pictures have claims on the images
    GLTextureView_DropInternal(this);
    if (framebuffers != 0) {
        GLSurface_EvictFramebuffers(this);
    }
    if (IsBuffer()) {
        GLStreamOut_DetachBuffer(this);
        GLSurfaceBuffer_Destroy(this);
    } else if (texture != 0) {
        _vmglDeleteTextures(1, &texture);
    }
}

std::unique_ptr<GLSurface> GLSurface_Create(const MKSRenderSurface& definition, void* memory) {
    auto surface = std::make_unique<GLSurface>();
    static_cast<MKSRenderSurface&>(*surface) = definition;
    surface->extent.width = std::max(surface->extent.width, 1U);
    if (GLFormat_HasPairs(definition.format)) {
        // Rounds up to whole pairs: a width of 5 becomes 6, and 6 stays. The minimum is applied
        // before, so 0 becomes 1 and then 2.
        surface->extent.width += surface->extent.width % 2;
    }
    surface->extent.height = std::max(surface->extent.height, 1U);
    // Either the depth or the array size is always 1, which lets ImageIndex multiply the two.
    surface->extent.depth = surface->IsVolume() ? std::max(surface->extent.depth, 1U) : 1;
    surface->arraySize = surface->IsVolume() ? 1 : std::max(surface->arraySize, 1U);
    surface->mipLevels = std::max(surface->mipLevels, 1U);
    const bool isMultisampled = !surface->IsBuffer() && definition.sampleCount > 1;
    const GLFormatUse use = GetUse(definition);
    surface->gl = GLManagerUtil_GetFormatInfo(definition.format, use, !isMultisampled);
    surface->storedFormat = GLSurface_StoredFormat(definition.format, use);
    surface->samples = isMultisampled ? std::min(definition.sampleCount, glManager.maxSamples) : 0;
    // One sample, as when the driver's maximum is 1, counts as not multisampled, which is written
    // as 0.
    if (surface->samples == 1) {
        surface->samples = 0;
    }
    surface->storedAsArray = surface->IsVolume() && GLFormat_IsCompressed(definition.format);
    const bool isMade = surface->IsBuffer() ? GLSurfaceBuffer_Allocate(surface.get(), memory)
                                            : GLSurfaceTexture_Allocate(surface.get());
    // On failure the surface is destroyed on return, so the destructor must also cope with one
    // whose texture is still 0.
    return isMade ? std::move(surface) : nullptr;
}

GLenum GLSurface_GetTarget(const GLSurface& surface) {
    return surface.storedAsArray
               ? GL_TEXTURE_2D_ARRAY
               : GLTextureTarget(surface.usageKind, surface.arraySize, surface.samples != 0);
}

GLenum GLSurface_GetFaceTarget(const GLSurface& surface, uint32_t face) {
    const GLenum target = GLSurface_GetTarget(surface);
    // The six face targets have consecutive values, so face 2 gives
    // GL_TEXTURE_CUBE_MAP_POSITIVE_Y.
    return target == GL_TEXTURE_CUBE_MAP ? GL_TEXTURE_CUBE_MAP_POSITIVE_X + face : target;
}

void GLSurface_BindTexture(const GLSurface& surface) {
    // The binding replaces whatever unit 0 had for this target, and unit 0 stays active.
    GLTextureView_DisturbUnits();
    _vmglActiveTexture(GL_TEXTURE0);
    _vmglBindTexture(GLSurface_GetTarget(surface), surface.texture);
}

Svga3dExtent GLSurface_MipExtent(const GLSurface& surface, uint32_t mip) {
    return SVGA3dExtent_MipLevel(surface.extent, mip);
}

uint32_t GLSurface_GetSliceCount(const GLSurface& surface, uint32_t mip) {
    // Depth shrinks with the mip level, the number of array elements doesn't.
    return surface.IsVolume() ? GLSurface_MipExtent(surface, mip).depth : surface.arraySize;
}

GLSurfaceImage GLSurface_GetImage(const MKSRenderImageId& image) {
    GLSurface* const surface = GLManager_GetSurface(image.surfaceId);
    // The surface is also null for a face or mip level out of range. A volume has an array size of
    // 1, so its face must be 0.
    const bool exists =
        surface && image.face < surface->arraySize && image.mipLevel < surface->mipLevels;
    return {exists ? surface : nullptr, image.face, image.mipLevel};
}

// ---- Render operations ------------------------------------------------------------------------

void GLSurface_MapImage(const MKSRenderImageId& image, uint32_t mode, MKSRenderImageMap* map) {
    // The size comes from the definition, so it is known even when there is no GL surface.
    const Svga3dExtent extent =
        SVGA3dExtent_MipLevel(mksRenderOps.surfaces[image.surfaceId].extent, image.mipLevel);
    GLSurface_MapImageBox(image, {0, 0, 0, extent.width, extent.height, extent.depth}, mode, map);
    // An empty box marks a map of the whole image from here on, also for the unmap.
    map->box = {};
}

void GLSurface_MapImageBox(const MKSRenderImageId& id, const MKSRenderBox& box, uint32_t mode,
                           MKSRenderImageMap* map) {
    const GLSurfaceImage image = GLSurface_GetImage(id);
    *map = {};
    map->format = mksRenderOps.surfaces[id.surfaceId].format;
    map->image = id;
    map->box = box;
    map->mode = mode;
    map->extent = {box.width, box.height, box.depth};
    // Both pitches are those of the box, not of the whole image.
    map->rowPitch = SVGA3dFormat_GetRowPitch(SVGA3dFormat_GetInfo(map->format), map->extent);
    SVGA3dSurface_ComputeSlicePitch(map);
    if (image.surface) {
        // Needed for maps that only write, too: the box may cover just a part, and the unmap marks
        // the whole image as the newest, which would discard an owner's newer contents around it.
        GLSurfaceImage_Sync(image);
        const bool isMapped = image.surface->IsBuffer()
                                  ? (map->data = GLSurfaceBuffer_Map(image.surface, mode, box.x,
                                                                     box.width)) != nullptr
                                  : GLSurfaceTexture_Map(image, map);
        if (isMapped) {
            return;
        }
    }
    // Callers rely on the memory, also when the driver has none: what they write is lost then.
    map->data = static_cast<uint8_t*>(
        MKSMemMgrSafeCalloc(MKSMemTag::GLBuffer, 1, size_t{map->slicePitch} * map->extent.depth));
    map->inner = map->data;
    // Mode 0 tells GLSurface_UnmapImage to free the memory, and without the write bit nothing is
    // marked as written.
    map->mode = 0;
}

void GLSurface_UnmapImage(MKSRenderImageMap* map) {
    const GLSurfaceImage image = GLSurface_GetImage(map->image);
    // Tested first, because the surface may be null in this case. For other modes the surface is
    // looked up again by id, so it must outlive the map.
    if (map->mode == 0) {
        MKSMemMgrFree(MKSMemTag::GLBuffer, map->inner);
    } else if (image.surface->IsBuffer()) {
        GLSurfaceBuffer_Unmap(image.surface);
    } else {
        GLSurfaceTexture_Unmap(image, map);
    }
    if (image.surface && (map->mode & MKS_MAP_WRITE)) {
        GLSurfaceImage_MarkWritten(image);
    }
    map->data = nullptr;
    map->inner = nullptr;
}
