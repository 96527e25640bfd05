// 3D commands that define surfaces, give them memory, and say which copy of their contents is the
// newer one.
#include <algorithm>
#include <array>
#include <numeric>

#include "devices/svga/cmd/svgaCommand.h"
#include "devices/svga/memory/svgaOTable.h"
#include "devices/svga/memory/svgaTransfer.h"
#include "devices/svga/objects/svgaContext.h"
#include "devices/svga/objects/svgaHB.h"
#include "devices/svga/objects/svgaSurface.h"
#include "mks/main/mksLocks.h"
#include "mks/renderers/mksRenderOps.h"

namespace {

constexpr uint32_t kFaces = 6;
// What the older commands don't say about a surface, for SVGASurface_NormalizeDesc to settle.
// DefineGB2 passes fewer of these bits and DefineGB3 none.
constexpr uint32_t kAllMissing = SVGA_DESC_BINDS | SVGA_DESC_VOLUME | SVGA_DESC_MULTISAMPLE;

struct SurfaceId {
    uint32_t sid;
};

// ---- Surfaces that aren't guest-backed ---------------------------------------------------------

struct Legacy {
    uint32_t sid;
    uint32_t flags;
    uint32_t format;
    // A cube map has the same number for all six; otherwise only the first counts and the others
    // must be 0. So {5, 5, 5, 5, 5, 5} fits a cube map and {5, 0, 0, 0, 0, 0} anything else.
    std::array<uint32_t, kFaces> numMipLevels;  // of each face
};

// `sizes` has the size of each image.
SVGACmdStatus DefineWithSizes(const Legacy& c, uint32_t multisampleCount, uint32_t autogenFilter,
                              std::span<const uint32_t> sizes) {
    constexpr size_t kWords = sizeof(Svga3dExtent) / sizeof(uint32_t);
    const bool isCube = (c.flags & SVGA3D_SURFACE_CUBEMAP) != 0;
    const uint32_t numLevels = c.numMipLevels[0];
    const bool isRegular = std::all_of(c.numMipLevels.begin() + 1, c.numMipLevels.end(),
                                       [=](uint32_t n) { return n == (isCube ? numLevels : 0); });
    // In 64 bits, because the guest chooses the number: 1431655766 levels of a cube map would make
    // 4 images in 32 bits, and four sizes would then seem enough.
    const uint64_t numImages = uint64_t{numLevels} * (isCube ? kFaces : 1);
    // There must be exactly one size for each image. A cube map with 3 levels has 18 images and so
    // 54 words. Refusing 0 images also makes images[0] below valid.
    if (!isRegular || numImages == 0 || sizes.size() != numImages * kWords) {
        return SVGACmdStatus::Refused;
    }
    const std::span images(reinterpret_cast<const Svga3dExtent*>(sizes.data()), numImages);
    // The sizes behind the first are only checked. The description keeps images[0] and the number
    // of levels.
    if (!SVGA3dExtent_CheckMipSizes(images, numLevels, isCube)) {
        return SVGACmdStatus::Refused;
    }
    // The guest can't define a surface as inactive: that flag is taken out here.
    SVGASurfaceEntry desc = {.format = c.format,
                             .flagsLow = c.flags & ~uint32_t{SVGA3D_SURFACE_INACTIVE},
                             .numMipLevels = numLevels,
                             .multisampleCount = multisampleCount,
                             .autogenFilter = autogenFilter,
                             .extent = images[0]};
    // Before SVGASurface_CanDefine, so that what is checked is the same description that gets
    // defined.
    SVGASurface_NormalizeDesc(&desc, kAllMissing);
    return SVGACmd_DoneIf(SVGASurface_CanDefine(c.sid, desc) &&
                          SVGAHB_DefineSurface(c.sid, desc) != nullptr);
}

SVGACmdStatus DefineLegacy(const Legacy& c, std::span<const uint32_t> sizes) {
    return DefineWithSizes(c, 0, 0, sizes);
}

struct Legacy2 {
    Legacy legacy;
    uint32_t multisampleCount;
    uint32_t autogenFilter;
};
SVGACmdStatus DefineLegacy2(const Legacy2& c, std::span<const uint32_t> sizes) {
    return DefineWithSizes(c.legacy, c.multisampleCount, c.autogenFilter, sizes);
}

// The surface may be inactive, as SVGASurface_Get is asked here and not SVGASurface_GetActive.
SVGACmdStatus DestroyLegacy(const SurfaceId& c) {
    if (SVGASurface_Get(c.sid) == nullptr) {
        return SVGACmdStatus::Refused;
    }
    SVGAHB_DestroySurface(c.sid);
    return SVGACmdStatus::Done;
}

// Counts the surface as active before making it so, since the counting may refuse. If the
// activation then fails, the count is taken back; otherwise it would stay too high.
SVGACmdStatus Activate(const SurfaceId& c) {
    SVGASurface* const surface = SVGASurface_Get(c.sid);
    if (surface == nullptr || !SVGASurface_CountActive(surface)) {
        return SVGACmdStatus::Refused;
    }
    if (!SVGAHB_ActivateSurface(surface)) {
        SVGASurface_CountInactive(surface);
        return SVGACmdStatus::Refused;
    }
    return SVGACmdStatus::Done;
}

SVGACmdStatus Deactivate(const SurfaceId& c) {
    // Finds active surfaces only, so a second deactivation is refused and the surface isn't
    // counted out twice.
    SVGASurface* const surface = SVGASurface_GetActive(c.sid);
    if (surface == nullptr) {
        return SVGACmdStatus::Refused;
    }
    // Before the host's surface goes, so that contexts don't go on with bindings to it.
    SVGA3dContext_InvalidateBindings();
    SVGAImageState_Free(surface);  // the contents are lost
    SVGASurface_ReleaseHost(surface);
    SVGAHB_DeactivateSurface(surface);
    SVGASurface_CountInactive(surface);
    return SVGACmdStatus::Done;
}

// ---- Guest-backed surfaces ---------------------------------------------------------------------

SVGACmdStatus DefineEntry(uint32_t sid, SVGASurfaceEntry desc, uint32_t missing) {
    // The common end of the three guest-backed definitions. `missing` names what the command
    // couldn't tell. The entry must exist and be free, so a surface in use can't be defined over.
    const std::optional old = SVGAOTable_GetEntry<SVGASurfaceEntry>(sid);
    // Must come before the check below, which is for the complete description.
    SVGASurface_NormalizeDesc(&desc, missing);
    if (!old || old->format != SVGA3D_FORMAT_INVALID || !SVGASurface_IsActiveDesc(sid, desc)) {
        return SVGACmdStatus::Refused;
    }
    SVGASurface_DestroyGB(sid);  // in case the guest has freed the entry by itself
    return SVGACmd_DoneIf(SVGAOTable_SetEntry(sid, desc));
}

struct Define {
    uint32_t sid, flags, format, numMipLevels, multisampleCount, autogenFilter;
    Svga3dExtent extent;

    // The fields this command doesn't have, such as the array size, keep their defaults. DefineGB2
    // sets the array size afterwards.
    SVGASurfaceEntry Entry() const {
        return {.format = format,
                .flagsLow = flags,
                .numMipLevels = numMipLevels,
                .multisampleCount = multisampleCount,
                .autogenFilter = autogenFilter,
                .extent = extent};
    }
};
SVGACmdStatus DefineGB(const Define& c) { return DefineEntry(c.sid, c.Entry(), kAllMissing); }

struct Define2 {
    Define define;
    uint32_t arraySize;
    uint32_t reserved;
};
SVGACmdStatus DefineGB2(const Define2& c) {
    SVGASurfaceEntry desc = c.define.Entry();
    desc.arraySize = c.arraySize;
    return DefineEntry(c.define.sid, desc, SVGA_DESC_VOLUME | SVGA_DESC_MULTISAMPLE);
}

struct Define3 {
    uint32_t sid, flagsLow, flagsHigh, format, numMipLevels, multisampleCount, multisamplePattern,
        qualityLevel, autogenFilter;
    Svga3dExtent extent;
    uint32_t arraySize;
};
// This command brings every field itself, so nothing is named as missing.
SVGACmdStatus DefineGB3(const Define3& c) {
    return DefineEntry(c.sid,
                       {.format = c.format,
                        .flagsLow = c.flagsLow,
                        .numMipLevels = c.numMipLevels,
                        .multisampleCount = c.multisampleCount,
                        .autogenFilter = c.autogenFilter,
                        .extent = c.extent,
                        .arraySize = c.arraySize,
                        .flagsHigh = c.flagsHigh,
                        .multisamplePattern = static_cast<uint8_t>(c.multisamplePattern),
                        .qualityLevel = static_cast<uint8_t>(c.qualityLevel)},
                       0);
}

SVGACmdStatus DestroyGB(const SurfaceId& c) {
    // Done first, whatever the entry says. If the guest has already freed the entry, the command
    // is refused, but the surface is gone all the same.
    SVGASurface_DestroyGB(c.sid);
    const std::optional entry = SVGAOTable_GetEntry<SVGASurfaceEntry>(c.sid);
    return SVGACmd_DoneIf(entry && entry->format != SVGA3D_FORMAT_INVALID &&
                          SVGAOTable_InitEntry(SVGA_OTABLE_SURFACE, c.sid));
}

struct Bind {
    uint32_t sid, mobid;
};
// Passes pitch 0, for no pitch given. BindGBWithPitch refuses a 0 from the guest for that reason,
// unless it takes the memory away.
SVGACmdStatus BindGB(const Bind& c) {
    SVGASurface* const surface = SVGASurface_Get(c.sid);
    return SVGACmd_DoneIf(surface != nullptr && SVGASurface_BindMob(surface, c.mobid, 0));
}

struct BindWithPitch {
    uint32_t sid, mobid, pitch;
};
SVGACmdStatus BindGBWithPitch(const BindWithPitch& c) {
    SVGASurface* const surface = SVGASurface_Get(c.sid);
    return SVGACmd_DoneIf(surface != nullptr && (c.mobid == kSVGA3dNoId || c.pitch != 0) &&
                          SVGASurface_BindMob(surface, c.mobid, c.pitch));
}

struct CondBind {
    uint32_t sid, oldMobid, mobid, how;
};
// The guest may ask for a readback, an update or neither, but not for both at once. The old memory
// object's id goes along for SVGASurface_RebindMob to judge.
SVGACmdStatus CondBindGB(const CondBind& c) {
    constexpr uint32_t kBoth = SVGA_REBIND_READBACK | SVGA_REBIND_UPDATE;
    SVGASurface* const surface = SVGASurface_Get(c.sid);
    return SVGACmd_DoneIf(surface != nullptr && (c.how & kBoth) != kBoth &&
                          SVGASurface_RebindMob(surface, c.mobid, c.oldMobid, c.how));
}

// ---- Contents ----------------------------------------------------------------------------------

struct ImageId {
    Svga3dImageId image;
};
struct Subresource {
    uint32_t sid, subresource;
};

// The update commands for an image, a subresource and a buffer end here. An image that wasn't
// found and a box that reaches beyond the image are both refused.
SVGACmdStatus Update(const std::optional<SVGAImage>& image, const Svga3dRegion& box) {
    return SVGACmd_DoneIf(image && image->Has(box) && SVGASurface_UpdateImage(*image, box));
}

struct ImageBox {
    Svga3dImageId image;
    Svga3dRegion box;
};
SVGACmdStatus UpdateImage(const ImageBox& c) {
    return Update(SVGASurface_FindImage(c.image), c.box);
}

struct SubresourceBox {
    Subresource image;
    Svga3dRegion box;
};
SVGACmdStatus UpdateSubresource(const SubresourceBox& c) {
    return Update(SVGASurface_FindSubresource(c.image.sid, c.image.subresource), c.box);
}

struct BufferRange {
    uint32_t sid, x, width;
};
// A buffer is treated as an image one row high: x 256 and width 64 become the box {256, 0, 0, 64,
// 1, 1}. Other formats are refused, since for them the range would mean a part of the first row.
SVGACmdStatus UpdateBuffer(const BufferRange& c) {
    const std::optional image = SVGASurface_FindImage({c.sid, 0, 0});
    return image && image->surface->format == SVGA3D_BUFFER
               ? Update(image, {c.x, 0, 0, c.width, 1, 1})
               : SVGACmdStatus::Refused;
}

SVGACmdStatus UpdateSurface(const SurfaceId& c) {
    SVGASurface* const surface = SVGASurface_Get(c.sid);
    if (surface == nullptr) {
        return SVGACmdStatus::Refused;
    }
    // A single image is updated as one whole box. With more of them, the surface is uploaded in
    // one go.
    if (surface->NumImages() == 1) {
        const SVGAImage image = {surface, 0, 0};
        return SVGACmd_DoneIf(SVGASurface_UpdateImage(image, image.Whole()));
    }
    return SVGACmd_DoneIf(SVGASurface_UploadAll(surface));
}

// The image, subresource and part commands end here; an image that wasn't found is refused.
SVGACmdStatus Readback(const std::optional<SVGAImage>& image) {
    return SVGACmd_DoneIf(image && SVGASurface_ReadbackImage(*image));
}
SVGACmdStatus ReadbackImage(const ImageId& c) { return Readback(SVGASurface_FindImage(c.image)); }
SVGACmdStatus ReadbackSubresource(const Subresource& c) {
    return Readback(SVGASurface_FindSubresource(c.sid, c.subresource));
}

struct ReadbackBox {
    ImageBox image;
    uint32_t isInverted;  // outside or inside of the box is needed: the guest gets both
};
// Reads back the whole image, which contains whatever part was asked for. The box isn't looked at,
// so it can't be a reason to refuse.
SVGACmdStatus ReadbackPart(const ReadbackBox& c) {
    return Readback(SVGASurface_FindImage(c.image.image));
}

SVGACmdStatus ReadbackSurface(const SurfaceId& c) {
    SVGASurface* const surface = SVGASurface_Get(c.sid);
    return SVGACmd_DoneIf(surface != nullptr && SVGASurface_ReadbackAll(surface));
}

// Discarding gives no result, so the command fails only when there is no such image.
SVGACmdStatus Invalidate(const std::optional<SVGAImage>& image) {
    if (image) {
        SVGASurface_DiscardImage(*image);
    }
    return SVGACmd_DoneIf(image.has_value());
}
SVGACmdStatus InvalidateImage(const ImageId& c) {
    return Invalidate(SVGASurface_FindImage(c.image));
}
SVGACmdStatus InvalidateSubresource(const Subresource& c) {
    return Invalidate(SVGASurface_FindSubresource(c.sid, c.subresource));
}

SVGACmdStatus InvalidateSurface(const SurfaceId& c) {
    SVGASurface* const surface = SVGASurface_Get(c.sid);
    if (surface != nullptr) {
        SVGASurface_DropReadbacks(surface);
    }
    return SVGACmd_DoneIf(surface != nullptr);
}

// Leaves zeros in every image. A surface that the renderer already has is cleared there; otherwise
// its old state is reset and it is made ready.
SVGACmdStatus ZeroSurface(const SurfaceId& c) {
    SVGASurface* const surface = SVGASurface_Get(c.sid);
    if (surface == nullptr) {
        return SVGACmdStatus::Refused;
    }
    if (surface->IsRealized()) {
        const MKSLockScope lock;
        mksRenderOps.active.ZeroSurface(surface->hostSid);
    } else {
        // Before making it ready, so that the surface doesn't start from what was recorded
        // earlier.
        SVGASurface_ResetStateRecord(surface);
        // On Retry the images aren't marked yet, so the host isn't called newer before it has the
        // zeros.
        if (!SVGASurface_MakeReady(surface)) {
            return SVGACmdStatus::Retry;
        }
    }
    // The guest's memory still has the old contents, so from now on the host's copy must count for
    // every image.
    SVGAImageState_SetAllHostNewer(surface);
    return SVGACmdStatus::Done;
}

// The renderer's contents are lost. What it draws on next begins with zeros.
SVGACmdStatus DiscardSurface(const SurfaceId& c) {
    SVGASurface* const surface = SVGASurface_Get(c.sid);
    if (surface == nullptr) {
        return SVGACmdStatus::Refused;
    }
    // Lets go of the same things as Deactivate, but the surface stays active and keeps its place
    // in the count.
    SVGAImageState_Free(surface);
    SVGASurface_ReleaseHost(surface);
    SVGASurface_ResetStateRecord(surface);
    return SVGACmdStatus::Done;
}

// ---- The table ---------------------------------------------------------------------------------

using Needs = SVGACmdNeeds;

// The handlers rely on these needs and don't test the capabilities themselves. One handler may
// serve several commands, as ReadbackPart does for both part readbacks.
constexpr SVGACmdRow kRows[] = {
    SVGACmd_Row<DefineLegacy>(SVGA_CMD_DEFINE_SURFACE, Needs::HostBacked3D),
    SVGACmd_Row<DestroyLegacy>(SVGA_CMD_DESTROY_SURFACE, Needs::HostBacked3D),
    SVGACmd_Row<DefineLegacy2>(SVGA_CMD_DEFINE_SURFACE_2, Needs::HostBacked3D),
    SVGACmd_Row<Activate>(SVGA_CMD_ACTIVATE_SURFACE, Needs::HostBacked3D),
    SVGACmd_Row<Deactivate>(SVGA_CMD_DEACTIVATE_SURFACE, Needs::HostBacked3D),
    SVGACmd_ExactRow<DefineGB>(SVGA_CMD_DEFINE_GB_SURFACE, Needs::GuestBacked),
    SVGACmd_ExactRow<DestroyGB>(SVGA_CMD_DESTROY_GB_SURFACE, Needs::GuestBacked),
    SVGACmd_ExactRow<BindGB>(SVGA_CMD_BIND_GB_SURFACE, Needs::GuestBacked),
    SVGACmd_ExactRow<CondBindGB>(SVGA_CMD_COND_BIND_GB_SURFACE, Needs::GuestBacked),
    SVGACmd_ExactRow<UpdateImage>(SVGA_CMD_UPDATE_GB_IMAGE, Needs::GuestBacked),
    SVGACmd_ExactRow<UpdateSurface>(SVGA_CMD_UPDATE_GB_SURFACE, Needs::GuestBacked),
    SVGACmd_ExactRow<ReadbackImage>(SVGA_CMD_READBACK_GB_IMAGE, Needs::GuestBacked),
    SVGACmd_ExactRow<ReadbackSurface>(SVGA_CMD_READBACK_GB_SURFACE, Needs::GuestBacked),
    SVGACmd_ExactRow<InvalidateImage>(SVGA_CMD_INVALIDATE_GB_IMAGE, Needs::GuestBacked),
    SVGACmd_ExactRow<InvalidateSurface>(SVGA_CMD_INVALIDATE_GB_SURFACE, Needs::GuestBacked),
    SVGACmd_ExactRow<ReadbackPart>(SVGA_CMD_READBACK_GB_IMAGE_PART, Needs::GuestBacked),
    SVGACmd_ExactRow<ReadbackPart>(SVGA_CMD_READBACK_GB_IMAGE_PART_2, Needs::GuestBacked),
    SVGACmd_ExactRow<BindGBWithPitch>(SVGA_CMD_BIND_GB_SURFACE_WITH_PITCH, Needs::GuestBacked),
    SVGACmd_ExactRow<DefineGB2>(SVGA_CMD_DEFINE_GB_SURFACE_2, Needs::GuestBacked),
    SVGACmd_ExactRow<UpdateSubresource>(SVGA_CMD_DX_UPDATE_SUBRESOURCE, Needs::DX),
    SVGACmd_ExactRow<ReadbackSubresource>(SVGA_CMD_DX_READBACK_SUBRESOURCE, Needs::DX),
    SVGACmd_ExactRow<InvalidateSubresource>(SVGA_CMD_DX_INVALIDATE_SUBRESOURCE, Needs::DX),
    SVGACmd_ExactRow<UpdateBuffer>(SVGA_CMD_DX_UPDATE_BUFFER, Needs::DX3D),
    SVGACmd_ExactRow<DefineGB3>(SVGA_CMD_DEFINE_GB_SURFACE_3, Needs::DX2),
    SVGACmd_ExactRow<ZeroSurface>(SVGA_CMD_ZERO_SURFACE, Needs::DX2),
    SVGACmd_ExactRow<DiscardSurface>(SVGA_CMD_DISCARD_SURFACE, Needs::DX2),
};
const SVGACmdRows rows(kRows);

}  // namespace
