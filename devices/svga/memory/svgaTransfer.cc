/*
 * Moves surface contents between the guest's memory and the renderer, and uses a state for each
 * image to tell which side is newer. A guest's change enters at SVGASurface_UpdateImage, which
 * uploads it at once or collects a rectangle for SVGASurface_UploadPending to send later. In the
 * other direction, SVGASurface_HostWrites marks an image and SVGASurface_ReadbackImage copies it
 * and puts it back in step. Guest memory is mapped first, and the MKS lock is then held around the
 * renderer's call. Once an image is no longer HostNewer, contexts must prepare the surface again,
 * or the next draw to it would go unmarked.
 */
#include "devices/svga/memory/svgaTransfer.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "devices/svga/dx/svgaDX.h"
#include "devices/svga/objects/svgaContext.h"
#include "devices/svga/objects/svgaDiscard.h"
#include "devices/svga/screen/svgaScreen.h"
#include "lib/svga/svga3dBlt.h"
#include "mks/main/mksLocks.h"
#include "mks/renderers/mksRenderOps.h"

namespace {

// Images of a surface, face after face.
template <typename Function>
void ForEachImage(SVGASurface* surface, Function function) {
    // Same order as subresource numbers: with 3 mip levels, face 1 at mip level 0 comes fourth, as
    // subresource 3.
    for (uint32_t face = 0; face < surface->arraySize; face++) {
        for (uint32_t mipLevel = 0; mipLevel < surface->numMipLevels; mipLevel++) {
            function(SVGAImage{surface, face, mipLevel});
        }
    }
}

SVGAImageState GetState(const SVGAImage& image) {
    return SVGAImageState_Get(*image.surface, image.face, image.mipLevel);
}

void SetState(const SVGAImage& image, SVGAImageState state) {
    SVGASurface_SetImageState(image.surface, image.face, image.mipLevel, state);
}

// False if one sample can't be mapped.
bool MapSamples(const SVGAImage& image, uint32_t count, SVGAMobAccess access,
                std::vector<SVGAGuestImage>* samples, std::vector<MKSRenderImageMap>* maps) {
    // Each sample owns its mapping and `maps` merely points into it, so `samples` has to live
    // until the renderer is done with `maps`. After a failure both may be partly filled.
    samples->resize(count);
    for (uint32_t i = 0; i < count; i++) {
        if (!SVGASurface_MapGuestImage(image, i, access, &(*samples)[i])) {
            return false;
        }
        maps->push_back((*samples)[i].map);
    }
    return true;
}

// Whole blocks, as renderers want them.
Svga3dRegion AlignToBlocks(const SVGAImage& image, const Svga3dRegion& box) {
    // With blocks of 4x4, a box from x 5 to 7 grows to 4 to 8. On a mip level 6 wide it is then
    // cut to 4 to 6, because the last block reaches beyond the image. If clipping fails, the box
    // stays as it came.
    const Svga3dExtent& block = SVGA3dFormat_GetInfo(image.surface->format).block;
    Svga3dRegion aligned = SVGA3dRegion_FromBlocks(block, SVGA3dRegion_ToBlocks(block, box));
    return SVGA3dRegion_Clip(image.Extent(), aligned, &aligned) ? aligned : box;
}

// Who has prepared the surface for a draw does so again.
void ForgetPrepared() {
    SVGA3dContext_InvalidateBindings();
    SVGADX_ClearPrepared(SVGADX_PREPARED_SURFACES);
}

// A stream output's guest finds how full the buffer is behind its contents.
void ReadbackFillState(const SVGASurface& surface) {
    MKSRenderStreamOutState state = {};
    {
        // The inner scope gives the MKS lock back before guest memory is mapped.
        const MKSLockScope lock;
        mksRenderOps.active.GetBufferStreamOutState(surface.hostSid, &state);
    }
    // The width of a buffer is its size, so the state lands right behind the last byte: at offset
    // 512 for a buffer of 512. If the mob has no room there, the state is dropped and the readback
    // goes on.
    if (const SVGAMobMapping mob = SVGAMob_MapRange(surface.backingMob, SVGA_MOB_READ_WRITE,
                                                    surface.extent.width, sizeof state)) {
        memcpy(mob.Data(), &state, sizeof state);
    }
}

}  // namespace

std::optional<SVGAImage> SVGASurface_FindImage(const Svga3dImageId& id) {
    SVGASurface* const surface = SVGASurface_GetActive(id.surfaceId);
    if (surface == nullptr || !surface->HasImage(id.face, id.mipLevel)) {
        return {};
    }
    return SVGAImage{surface, id.face, id.mipLevel};
}

std::optional<SVGAImage> SVGASurface_FindSubresource(uint32_t sid, uint32_t subresource) {
    SVGASurface* const surface = SVGASurface_GetActive(sid);
    // The range has to be checked before the number is split, since the division alone would yield
    // a face beyond the array.
    if (surface == nullptr || subresource >= surface->NumImages()) {
        return {};
    }
    // With 3 mip levels, subresource 7 is face 2, mip level 1.
    return SVGAImage{surface, subresource / surface->numMipLevels,
                     subresource % surface->numMipLevels};
}

Svga3dCopyRegion SVGASurface_ToWholeBlocks(uint32_t format, const Svga3dExtent* source,
                                           const Svga3dExtent& destination,
                                           const Svga3dCopyRegion& box) {
    const Svga3dFormatInfo& info = SVGA3dFormat_GetInfo(format);
    if ((info.flags & SVGA3D_FMT_COMPRESSED) == 0) {
        return box;
    }
    const Svga3dExtent& block = info.block;
    // Goes to block units and back to texels. With blocks of 4x4, block 1 with a width of 1
    // becomes x 4 with a width of 4. The source's position is scaled in the same way, so both
    // sides start on a block.
    const Svga3dCopyRegion blocks = SVGA3dCopyRegion_ToBlocks(block, box);
    Svga3dCopyRegion grown = {
        blocks.x * block.width,     blocks.y * block.height,      blocks.z * block.depth,
        blocks.width * block.width, blocks.height * block.height, blocks.depth * block.depth,
        blocks.srcX * block.width,  blocks.srcY * block.height,   blocks.srcZ * block.depth};
    // Small mip levels can end inside a block, so the grown box is cut to the images. If that
    // fails, the caller gets its own box back.
    return SVGA3dCopyRegion_Clip(source, &destination, grown, &grown) ? grown : box;
}

// ---- The guest's copy --------------------------------------------------------------------------

bool SVGASurface_MapGuestImage(const SVGAImage& image, uint32_t sample, SVGAMobAccess access,
                               SVGAGuestImage* result) {
    constexpr uint32_t kAlign16Shift = 4;
    const SVGASurface& surface = *image.surface;
    // The whole surface is mapped, not just the image, because the offset below counts from the
    // start of the mob. The mapping stays in `result`, which must outlive each use of `map.data`.
    result->mob = SVGAMob_MapRange(surface.backingMob, access, 0, surface.mobBytes);
    if (!result->mob) {
        return false;
    }
    const Svga3dExtent extent = image.Extent();
    result->map = {};
    result->map.format = surface.format;
    result->map.extent = extent;
    // A pitch set for the mob wins. Zero means rows are packed, and the pitch then follows from
    // the format and the width of this mip level.
    result->map.rowPitch =
        surface.mobPitch != 0
            ? surface.mobPitch
            : SVGA3dFormat_GetRowPitch(SVGA3dFormat_GetInfo(surface.format), extent);
    // Needs the format, extent and row pitch from above, so it can't move up.
    SVGA3dSurface_ComputeSlicePitch(&result->map);
    result->map.data =
        result->mob.Data() +
        SVGA3dSurface_GetImageOffset(surface.format, surface.extent, surface.numMipLevels,
                                     surface.arraySize, image.mipLevel, image.face, sample,
                                     surface.Has(SVGA3D_SURFACE_ALIGN16) ? kAlign16Shift : 0);
    return true;
}

bool SVGASurface_CopyGuestImage(const SVGAImage& source, const SVGAImage& destination,
                                const Svga3dCopyRegion& box) {
    SVGAGuestImage from;
    SVGAGuestImage to;
    // Both sides are mapped before a byte is written, so a failure leaves the destination as it
    // was. Only sample 0 takes part.
    if (!SVGASurface_MapGuestImage(source, 0, SVGA_MOB_READ, &from) ||
        !SVGASurface_MapGuestImage(destination, 0, SVGA_MOB_WRITE, &to)) {
        return false;
    }
    SVGA3dBlt_ConvertImage(from.map, to.map, box);
    // A destination that isn't realized loses its image states here, an Undefined mark among them.
    // Otherwise the new contents might be skipped when the surface gets to the renderer.
    SVGASurface_GuestCopyWritten(destination.surface);
    return true;
}

bool SVGASurface_CopyGuestBuffer(const SVGASurface& source, SVGASurface* destination) {
    const SVGAMobMapping from =
        SVGAMob_MapRange(source.backingMob, SVGA_MOB_READ, 0, source.mobBytes);
    const SVGAMobMapping to =
        SVGAMob_MapRange(destination->backingMob, SVGA_MOB_WRITE, 0, destination->mobBytes);
    // Sizes are compared after mapping, and a mismatch is refused rather than cut to the shorter
    // one.
    if (!from || !to || from.Size() != to.Size()) {
        return false;
    }
    memmove(to.Data(), from.Data(), from.Size());  // both may have the same memory
    SVGASurface_GuestCopyWritten(destination);
    return true;
}

// ---- Between guest and renderer ----------------------------------------------------------------

bool SVGASurface_CopyToHost(const SVGAImage& source, const SVGAImage& destination,
                            const Svga3dCopyRegion& box, uint32_t mode) {
    const bool isSampled = source.surface->Has(SVGA3D_SURFACE_MULTISAMPLE);
    // One multisampled side is enough to take this path. It ignores `box` and `mode` and hands
    // over one map for each sample of the guest's image.
    if (isSampled || destination.surface->Has(SVGA3D_SURFACE_MULTISAMPLE)) {
        std::vector<SVGAGuestImage> samples;
        std::vector<MKSRenderImageMap> maps;
        if (!MapSamples(source, source.surface->NumSamples(), SVGA_MOB_READ, &samples, &maps)) {
            return false;
        }
        // Declared after the maps, so the lock is released before the mappings go.
        const MKSLockScope lock;
        mksRenderOps.active.WriteImages(maps, destination.HostId());
        return true;
    }
    SVGAGuestImage from;
    if (!SVGASurface_MapGuestImage(source, 0, SVGA_MOB_READ, &from)) {
        return false;
    }
    // If the box covers the destination, nothing of the old contents survives, and the renderer
    // needn't keep them. For an image of 64x64, that takes a box at 0, 0 with the full 64x64.
    if (SVGA3dCopyRegion_Destination(box) == destination.Whole()) {
        mode |= MKS_MAP_DISCARD;
    }
    const MKSLockScope lock;
    mksRenderOps.active.WriteSurfaceBox(from.map, destination.HostId(), mode, box);
    return true;
}

bool SVGASurface_CopyFromHost(const SVGAImage& source, const SVGAImage& destination,
                              const Svga3dCopyRegion& box) {
    const bool isSampled = destination.surface->Has(SVGA3D_SURFACE_MULTISAMPLE);
    if (isSampled || source.surface->Has(SVGA3D_SURFACE_MULTISAMPLE)) {
        std::vector<SVGAGuestImage> samples;
        std::vector<MKSRenderImageMap> maps;
        // The guest's side is the destination here, so its sample count decides how many maps
        // there are.
        if (!MapSamples(destination, destination.surface->NumSamples(), SVGA_MOB_WRITE, &samples,
                        &maps)) {
            return false;
        }
        const MKSLockScope lock;
        mksRenderOps.active.ReadbackImage(source.HostId(), maps);
        return true;
    }
    SVGAGuestImage to;
    if (!SVGASurface_MapGuestImage(destination, 0, SVGA_MOB_WRITE, &to)) {
        return false;
    }
    // The destination can be another surface than the source and not be realized. Its states are
    // dropped then, so that it is uploaded with these contents later.
    SVGASurface_GuestCopyWritten(destination.surface);
    const MKSLockScope lock;
    mksRenderOps.active.ReadSurfaceBox(source.HostId(), to.map, box);
    return true;
}

bool SVGASurface_UpdateImage(const SVGAImage& image, const Svga3dRegion& box) {
    SVGASurface* const surface = image.surface;
    const SVGAImageState state = GetState(image);
    // Only a realized screen target whose image has neither side ahead can wait. With HostNewer or
    // GuestNewer, a rectangle wouldn't say enough about the rest of the image, so the upload
    // happens now.
    if (!surface->IsRealized() || !surface->Has(SVGA3D_SURFACE_SCREENTARGET) ||
        state == SVGAImageState::HostNewer || state == SVGAImageState::GuestNewer) {
        return SVGASurface_UploadImage(image, box);
    }
    // Desktops change in small pieces, and are shown less often.
    if (!SVGAImageState_IsRect(*surface)) {
        SVGA3dContext_InvalidateBindings();
        SVGADX_ClearPrepared(SVGADX_PREPARED_SRVIEWS);
    }
    // Nothing has been copied yet, so true doesn't mean that the renderer has the contents. Depth
    // is left out, and SVGASurface_UploadPending puts it back as z 0 with a depth of 1.
    SVGAImageState_AddRect(surface, {box.x, box.y, box.width, box.height});
    return true;
}

bool SVGASurface_UploadImage(const SVGAImage& image, const Svga3dRegion& box) {
    SVGASurface* const surface = image.surface;
    if (!surface->IsRealized()) {
        // Nothing to copy to: the guest's memory holds the contents, and the renderer gets them
        // when the surface is realized.
        SetState(image, SVGAImageState::InStep);
        // What is parked for the surface can be had at once.
        return !SVGADiscard_HasEntry(surface->backingMob) || SVGASurface_Realize(surface);
    }
    const SVGAImageState state = GetState(image);
    // The mode follows the state before the upload. An image in step is written without waiting,
    // the old contents of an undefined one can go, and if either side was ahead neither shortcut
    // is taken.
    uint32_t mode = MKS_MAP_NO_WAIT;
    if (state == SVGAImageState::Undefined) {
        mode = MKS_MAP_DISCARD;
    } else if (state == SVGAImageState::HostNewer || state == SVGAImageState::GuestNewer) {
        mode = 0;
    }
    // The renderer's copy of the rest may be out of date, or may be all there is of it.
    const Svga3dRegion whole = image.Whole();
    // GuestNewer means that more than the box may have changed, so a small box still sends the
    // whole image. Multisampled images can't be copied in part.
    const Svga3dRegion changed =
        state == SVGAImageState::GuestNewer || surface->Has(SVGA3D_SURFACE_MULTISAMPLE)
            ? whole
            : AlignToBlocks(image, box);
    // A partial upload into a HostNewer image leaves the state alone. If the renderer drew 64x64
    // and the guest changes 16x16 of it, the rest still exists only at the renderer and must be
    // read back later.
    if (state != SVGAImageState::InStep &&
        (state != SVGAImageState::HostNewer || changed == whole)) {
        SetState(image, SVGAImageState::InStep);
    }
    if (state == SVGAImageState::HostNewer) {
        SVGASurface_ContentsChanging(*surface);
    }
    return SVGASurface_CopyToHost(image, image, SVGAImage_CopyInPlace(changed), mode);
}

bool SVGASurface_UploadAll(SVGASurface* surface) {
    // Comes before the test for a realized surface, since it matters just for one that isn't.
    SVGASurface_GuestCopyWritten(surface);
    bool isDone = true;
    if (surface->IsRealized()) {
        ForEachImage(surface, [&](const SVGAImage& image) {
            // After the first failure the remaining images are skipped, unlike in
            // SVGASurface_ReadbackAll.
            isDone = isDone && SVGASurface_UploadImage(image, image.Whole());
        });
    }
    return isDone;
}

void SVGASurface_UploadPending(SVGASurface* surface) {
    if (SVGAImageState_IsRect(*surface)) {
        // A copy, because the upload may change the states that the rectangle is stored with.
        const Svga3dRect rect = surface->images.rect;
        (void)SVGASurface_UploadImage({surface, 0, 0},
                                      {rect.x, rect.y, 0, rect.width, rect.height, 1});
        return;
    }
    if (SVGAImageState_IsClean(*surface)) {
        return;
    }
    ForEachImage(surface, [](const SVGAImage& image) {
        // HostNewer images are passed over: uploading them would overwrite what the renderer has
        // drawn.
        if (GetState(image) == SVGAImageState::GuestNewer) {
            (void)SVGASurface_UploadImage(image, image.Whole());
        }
    });
}

bool SVGASurface_ReadbackImage(const SVGAImage& image) {
    SVGASurface* const surface = image.surface;
    // Having nothing to fetch counts as success, so callers can ask without looking at the state
    // first.
    if (GetState(image) != SVGAImageState::HostNewer || !surface->IsRealized()) {
        return true;
    }
    if (surface->Has(SVGA3D_SURFACE_BIND_STREAM_OUTPUT)) {
        ReadbackFillState(*surface);
    }
    const bool isDone =
        SVGASurface_CopyFromHost(image, image, SVGAImage_CopyInPlace(image.Whole()));
    // Set even if the copy failed, so the return value is the caller's one chance to learn of it.
    // The next call finds the image in step and does nothing.
    SetState(image, SVGAImageState::InStep);
    // Without this, a context that still has the surface prepared would draw again without marking
    // it, and the new contents would never be read back.
    SVGASurface_ContentsChanging(*surface);
    return isDone;
}

bool SVGASurface_ReadbackAll(SVGASurface* surface) {
    bool isDone = true;
    if (SVGAImageState_AnyHostNewer(*surface)) {
        ForEachImage(surface, [&](const SVGAImage& image) {
            // The readback stands before the `&&`, so that one failure doesn't keep the other
            // images from being fetched.
            isDone = SVGASurface_ReadbackImage(image) && isDone;
        });
    }
    return isDone;
}

// ---- States ------------------------------------------------------------------------------------

void SVGASurface_HostWrites(const SVGAImage& image) { SetState(image, SVGAImageState::HostNewer); }

void SVGASurface_GuestCopyWritten(SVGASurface* surface) {
    if (!surface->IsRealized()) {
        SVGAImageState_Free(surface);
    }
}

void SVGASurface_DiscardImage(const SVGAImage& image) {
    if (GetState(image) == SVGAImageState::HostNewer) {
        SVGASurface_ContentsChanging(*image.surface);
    }
    // Lets the next upload discard the old contents, and makes readbacks skip the image.
    SetState(image, SVGAImageState::Undefined);
}

void SVGASurface_DropReadbacks(SVGASurface* surface) {
    // Has to be asked before the loop, which wipes out the HostNewer states it looks for.
    if (SVGAImageState_AnyHostNewer(*surface)) {
        SVGASurface_ContentsChanging(*surface);
    }
    ForEachImage(surface,
                 [](const SVGAImage& image) { SetState(image, SVGAImageState::Undefined); });
}

void SVGASurface_MarkGuestChanged(SVGASurface* surface) {
    if (!surface->IsRealized() || SVGAImageState_IsWhole(*surface)) {
        return;
    }
    if (SVGAImageState_AnyHostNewer(*surface)) {
        SVGASurface_ContentsChanging(*surface);
    }
    ForEachImage(surface, [](const SVGAImage& image) {
        // Undefined images stay so, since nobody needs them. HostNewer ones become GuestNewer too:
        // what the renderer wrote belonged to the old memory and isn't read back.
        if (GetState(image) != SVGAImageState::Undefined) {
            SetState(image, SVGAImageState::GuestNewer);
        }
    });
    ForgetPrepared();
}

void SVGASurface_ContentsChanging(const SVGASurface& surface) {
    // Only bindings through which a draw can write to the surface matter here. Shader resources
    // are left prepared.
    uint32_t parts = 0;
    parts |= surface.Has(SVGA3D_SURFACE_BIND_RENDER_TARGET) ? uint32_t{SVGADX_PREPARED_RTVIEWS} : 0;
    parts |= surface.Has(SVGA3D_SURFACE_BIND_DEPTH_STENCIL) ? uint32_t{SVGADX_PREPARED_DSVIEW} : 0;
    parts |=
        surface.Has(SVGA3D_SURFACE_BIND_STREAM_OUTPUT) ? uint32_t{SVGADX_PREPARED_STREAMOUTPUT} : 0;
    if (parts != 0) {
        SVGADX_ClearPrepared(parts);
    }
    if ((surface.state & SVGA_SURFACE_TARGET) != 0) {
        SVGA3dContext_TargetChanging(surface);
    }
}

// ---- Bindings ----------------------------------------------------------------------------------

namespace {

// The screens that show the surface.
template <typename Function>
void ForEachScreen(uint32_t sid, Function function) {
    for (const SVGAScreen* screen : SVGAScreen_GetAll()) {
        if (screen->type == SVGAScreenType::ScreenTarget && screen->target.image.surfaceId == sid) {
            function(*screen);
        }
    }
}

}  // namespace

void SVGASurface_RepointBindings(const SVGASurface& surface) {
    SVGA3dContext_RepointSurface(surface.sid, surface.hostSid);
    SVGADXContext_RepointSurface(surface.sid, surface.hostSid);
    // A surface without a renderer's side must be realized again before the next draw, which
    // happens when it is prepared.
    if (!surface.IsRealized()) {
        ForgetPrepared();
    }
    // Spares other surfaces the walk over the screens.
    if (surface.Has(SVGA3D_SURFACE_SCREENTARGET)) {
        ForEachScreen(surface.sid, [&](const SVGAScreen& screen) {
            SVGAScreen_SetTargetSurface(screen.id, surface.hostSid);
        });
    }
}

// Takes just the number, so it needs no surface object. Screens that showed it are bound to no
// image.
void SVGASurface_ClearBindings(uint32_t sid) {
    SVGA3dContext_UnbindSurface(sid);
    SVGADXContext_UnbindSurface(sid);
    ForEachScreen(sid, [](const SVGAScreen& screen) {
        SVGAScreen_BindTargetImage(screen.id, {kSVGA3dNoId, 0, 0});
    });
}

bool SVGASurface_IsReferenced(uint32_t sid) {
    bool isShown = false;
    ForEachScreen(sid, [&](const SVGAScreen&) { isShown = true; });
    return isShown || SVGA3dContext_IsSurfaceBound(sid) || SVGADXContext_IsSurfaceBound(sid);
}
