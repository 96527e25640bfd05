// Commands that copy between surfaces, scale, and make mip levels.
//
// A surface's contents may be in the renderer, in its own memory, or in both. Copies go where both
// surfaces are already, or to the renderer.
#include <algorithm>

#include "devices/svga/cmd/svgaCommand.h"
#include "devices/svga/cmd/svgaFence.h"
#include "devices/svga/cmd/svgaLongCommand.h"
#include "devices/svga/memory/svgaTransfer.h"
#include "devices/svga/objects/svga3d.h"
#include "devices/svga/objects/svga3dGuestCaps.h"
#include "devices/svga/svgaShared.h"
#include "lib/svga/svga3dBlt.h"
#include "lib/svga/svga3dCaps.h"
#include "lib/svga/svga3dCompat.h"
#include "mks/main/mksLocks.h"
#include "mks/renderers/mksRenderOps.h"

namespace {

using Words = std::span<const uint32_t>;

// ---- Which formats go together -----------------------------------------------------------------

Svga3dFormatSet SetOf(std::initializer_list<SVGA3dFormat> formats) {
    Svga3dFormatSet set;
    for (const SVGA3dFormat format : formats) {
        set[format] = true;
    }
    return set;
}

// CanCopy lets none of these convert: a depth format goes only to itself, apart from the pair of
// Z_D16 and LUMINANCE16 that it handles earlier. CanStretch also keeps them from being scaled,
// even to the same format.
const Svga3dFormatSet kDepthFormats =
    SetOf({SVGA3D_Z_D32, SVGA3D_Z_D16, SVGA3D_Z_D24S8, SVGA3D_Z_D15S1, SVGA3D_Z_D24X8,
           SVGA3D_D32_FLOAT_S8X24_UINT, SVGA3D_D32_FLOAT, SVGA3D_D24_UNORM_S8_UINT, SVGA3D_Z_DF16,
           SVGA3D_Z_DF24, SVGA3D_Z_D24S8_INT, SVGA3D_D16_UNORM});
// Each is copied to and from itself alone.
const Svga3dFormatSet kNeverConvertedFrom =
    SetOf({SVGA3D_P8, SVGA3D_R9G9B9E5_SHAREDEXP, SVGA3D_R8G8_B8G8_UNORM, SVGA3D_G8R8_G8B8_UNORM,
           SVGA3D_B8G8R8A8_TYPELESS, SVGA3D_B8G8R8X8_TYPELESS});
// P8 is in this list and in kNeverConvertedFrom, so it can only go to P8. R11G11B10_FLOAT is
// barred as a destination alone; as a source it may still convert if the other tests in CanCopy
// pass.
const Svga3dFormatSet kNeverConvertedTo = SetOf({SVGA3D_P8, SVGA3D_R11G11B10_FLOAT});
// Signed numbers, which scaling doesn't keep.
const Svga3dFormatSet kNeverScaledTo =
    SetOf({SVGA3D_R16G16B16A16_SNORM, SVGA3D_R16_SNORM, SVGA3D_R8_SNORM, SVGA3D_R8G8B8A8_SNORM,
           SVGA3D_R16G16_SNORM, SVGA3D_R8G8_SNORM});
// A format that can't be a scaled destination can't be a scaled source either. The bump formats,
// V16U16 and the like are added for the source side only, so the two lists must be looked up with
// the right end of the copy.
const Svga3dFormatSet kNeverScaledFrom =
    kNeverScaledTo | SetOf({SVGA3D_V16U16, SVGA3D_BUMPU8V8, SVGA3D_BUMPL6V5U5, SVGA3D_V8U8,
                            SVGA3D_X8L8V8U8, SVGA3D_A2W10V10U10});

// Integers that don't stand for 0 to 1 or -1 to 1.
bool IsPlainInteger(uint32_t flags) {
    // The mask keeps every bit that would change the meaning of the number, and the comparison
    // then wants exactly one sign bit. SIGNED alone passes, while SIGNED with NORMALIZED gives a
    // different value and isn't a plain integer.
    const uint32_t kind = flags & (SVGA3D_FMT_SIGNED | SVGA3D_FMT_UNSIGNED | SVGA3D_FMT_NORMALIZED |
                                   SVGA3D_FMT_DEPTH | SVGA3D_FMT_STENCIL);
    return kind == SVGA3D_FMT_SIGNED || kind == SVGA3D_FMT_UNSIGNED;
}

bool Has(uint32_t format, uint32_t flags) {
    // One common bit is enough, so a caller can ask about several properties at once, such as
    // buffer or compressed.
    return (SVGA3dFormat_GetInfo(format).flags & flags) != 0;
}

// Whether pixels can be copied, and converted if need be.
bool CanCopy(uint32_t source, uint32_t destination) {
    // Has to come first: the lists and loops below would turn away depth, compressed, integer and
    // buffer formats, which may all be copied to their own format.
    if (source == destination) {
        return true;
    }
    // Tested before the loop, which would refuse Z_D16 as a depth format. Both directions depend
    // on the same device capability.
    if ((source == SVGA3D_Z_D16 && destination == SVGA3D_LUMINANCE16) ||
        (source == SVGA3D_LUMINANCE16 && destination == SVGA3D_Z_D16)) {
        return SVGA3d_GetDevCap(SVGA3D_CAP_ALLOW_D16_L16_COPY) != 0;
    }
    // From here on the formats differ. One end of an excluded kind is enough to refuse, whichever
    // end it is.
    for (const uint32_t format : {source, destination}) {
        if (kDepthFormats[format] || Has(format, SVGA3D_FMT_BUFFER | SVGA3D_FMT_COMPRESSED) ||
            IsPlainInteger(SVGA3dFormat_GetInfo(format).flags)) {
            return false;
        }
    }
    const SVGA3dFormatSupport& formats = svga3dGuestCaps.formats;
    // Support as a render target or depth target is asked of the destination only. The plain and
    // texture routes need both formats to have it. SVGA3dBlt_CanConvert has the last word on the
    // pair itself.
    return !kNeverConvertedFrom[source] && !kNeverConvertedTo[destination] &&
           (formats.renderTarget[destination] || formats.depthStencil[destination] ||
            (formats.offscreenPlain[source] && formats.offscreenPlain[destination]) ||
            (formats.texture[source] && formats.texture[destination])) &&
           SVGA3dBlt_CanConvert(source, destination);
}

bool CanStretch(const SVGASurface& source, const SVGASurface& destination, bool isScaled) {
    const uint32_t from = source.format;
    const uint32_t to = destination.format;
    // Stricter than CanCopy even without scaling: buffers and multisampled surfaces are refused,
    // and so is Z_D16 to LUMINANCE16, though the opposite direction may still pass.
    if (from == SVGA3D_BUFFER || !CanCopy(from, to) ||
        (from == SVGA3D_Z_D16 && to == SVGA3D_LUMINANCE16) ||
        source.Has(SVGA3D_SURFACE_MULTISAMPLE) || destination.Has(SVGA3D_SURFACE_MULTISAMPLE)) {
        return false;
    }
    if (!isScaled) {
        return true;
    }
    // Compares surfaces, not images: scaling from one mip level of a surface to another level of
    // the same surface is refused as well, while an unscaled stretch between them has already been
    // accepted above.
    if (kDepthFormats[from] || kDepthFormats[to] || kNeverScaledFrom[from] || kNeverScaledTo[to] ||
        &source == &destination) {
        return false;
    }
    // CanCopy has let P8 through only if the destination is P8 too, so this accepts P8 to P8 and
    // skips the render target tests below.
    if (from == SVGA3D_P8) {
        return true;
    }
    const SVGA3dFormatSupport& formats = svga3dGuestCaps.formats;
    // A scaled destination has to be something the renderer can draw to, so both its format's
    // support and the surface's own bind flags are checked. The source needs no bind flag.
    return (formats.renderTarget[to] || formats.depthStencil[to]) &&
           !Has(from, SVGA3D_FMT_COMPRESSED | SVGA3D_FMT_TYPELESS) &&
           !Has(to, SVGA3D_FMT_COMPRESSED | SVGA3D_FMT_TYPELESS) &&
           destination.Has(SVGA3D_SURFACE_BIND_RENDER_TARGET | SVGA3D_SURFACE_BIND_DEPTH_STENCIL);
}

// ---- Boxes -------------------------------------------------------------------------------------

Svga3dCopyRegion ToWholeBlocks(const SVGAImage& source, const SVGAImage& destination,
                               const Svga3dCopyRegion& box) {
    const Svga3dExtent extent = source.Extent();
    return SVGASurface_ToWholeBlocks(source.surface->format, &extent, destination.Extent(), box);
}

// Both surfaces must be in the renderer already, since only their host ids are passed on. Callers
// see to that with Place or SVGASurface_Realize.
void CopyInRenderer(const SVGAImage& source, const SVGAImage& destination,
                    const Svga3dCopyRegion& box) {
    const Svga3dCopyRegion blocks = ToWholeBlocks(source, destination, box);
    // Records that the renderer's contents of the destination are about to be the newer ones. It
    // is done before the lock is taken, as in the other commands here that write through the
    // renderer.
    SVGASurface_HostWrites(destination);
    const MKSLockScope lock;
    mksRenderOps.active.SurfaceCopy(source.HostId(), destination.HostId(), blocks);
}

// Whether a copy takes the surface's contents in the renderer.
bool PrefersRenderer(const SVGASurface& surface) {
    // Without guest-backed objects the answer is yes for every surface. Otherwise a surface counts
    // if it is in the renderer now, or if its flags say that it will be drawn to or shown.
    return !svgaUser.gbObjects || surface.IsRealized() ||
           surface.Has(SVGA3D_SURFACE_HINT_RENDERTARGET | SVGA3D_SURFACE_SCREENTARGET);
}

// Three of the four combinations occur. ChoosePlacement puts the source in the renderer whenever
// the destination is there, so CopyBoxes has no path from guest memory to the renderer.
struct Placement {
    bool isSourceInRenderer;
    bool isDestinationInRenderer;
};
Placement ChoosePlacement(const SVGASurface& source, const SVGASurface& destination) {
    // Without 3D nothing is brought into the renderer for a copy. It is used only if both surfaces
    // are there already; if just one is, both are handled in guest memory.
    if (SVGA3d_GetDevCap(SVGA3D_CAP_3D) == 0) {
        const bool areBoth = source.IsRealized() && destination.IsRealized();
        return {areBoth, areBoth};
    }
    // Differing formats force the renderer, because the paths that end in guest memory are meant
    // for equal formats. A source in the renderer doesn't pull the destination there: that case
    // reads back into guest memory.
    const bool isDestination = PrefersRenderer(destination) || source.format != destination.format;
    return {isDestination || PrefersRenderer(source), isDestination};
}

// False when the command has to wait.
bool Place(SVGASurface* surface, bool isInRenderer) {
    if (isInRenderer) {
        return SVGASurface_MakeReady(surface);
    }
    SVGASurface_ReleaseHost(surface);
    return true;
}

// Shared by the command for one box and by CopyBoxes when both images are the same. The box is
// checked before SVGASurface_MakeReady, so a bad one is refused without any waiting, and nothing
// is marked as written until the surface is ready.
SVGACmdStatus CopyWithin(const SVGAImage& image, const Svga3dCopyRegion& box) {
    if (image.surface->Has(SVGA3D_SURFACE_MULTISAMPLE) ||
        !SVGAImage_CanCopyBox(image, image, box)) {
        return SVGACmdStatus::Refused;
    }
    if (!SVGASurface_MakeReady(image.surface)) {
        return SVGACmdStatus::Retry;
    }
    SVGASurface_HostWrites(image);
    const MKSLockScope lock;
    mksRenderOps.active.CopyWithinSurface(image.HostId(), ToWholeBlocks(image, image, box));
    return SVGACmdStatus::Done;
}

uint64_t CountPixels(const Svga3dCopyRegion& box) {
    // The first factor is widened so that the product is made in 64 bits. A box of 65536 by 65536
    // by 1 counts 4294967296 pixels; in 32 bits it would count 0.
    return uint64_t{box.width} * box.height * box.depth;
}

struct Copy {
    Svga3dImageId source;
    Svga3dImageId destination;
};
// May run several times for one command. A Retry leaves before any box of that run is copied, and
// the checks and the choice of placement are made afresh on the next run.
SVGACmdStatus CopyBoxes(const Copy& c, Words more) {
    // The number of boxes comes from the length of the command, rounded down, so words at the end
    // that don't fill a box are ignored.
    const std::span boxes(reinterpret_cast<const Svga3dCopyRegion*>(more.data()),
                          more.size_bytes() / sizeof(Svga3dCopyRegion));
    const std::optional source = SVGASurface_FindImage(c.source);
    const std::optional destination = SVGASurface_FindImage(c.destination);
    if (!source || !destination) {
        return SVGACmdStatus::Refused;
    }
    // Same surface and same subresource. Two levels of one surface are different images and take
    // the general path below.
    if (*source == *destination) {
        SVGALongList list(boxes.size());
        while (list.Next()) {
            const Svga3dCopyRegion& box = boxes[list.Index()];
            const SVGACmdStatus status = CopyWithin(*source, box);
            if (status == SVGACmdStatus::Retry) {
                return SVGACmdStatus::Retry;  // only the first one of a part can
            }
            // Here a refused box is skipped and the rest still run, with 0 pixels counted for it.
            // Between different images, one bad box refuses the whole command.
            list.AddPixels(status == SVGACmdStatus::Done ? CountPixels(box) : 0);
        }
        return list.End();
    }
    // All boxes are checked before the first is copied, so a bad box at the end can't leave the
    // destination half written.
    if (!CanCopy(source->surface->format, destination->surface->format) ||
        source->surface->Has(SVGA3D_SURFACE_MULTISAMPLE) ||
        destination->surface->Has(SVGA3D_SURFACE_MULTISAMPLE) ||
        !std::ranges::all_of(boxes, [&](const Svga3dCopyRegion& box) {
            return SVGAImage_CanCopyBox(*source, *destination, box);
        })) {
        return SVGACmdStatus::Refused;
    }

    const Placement placement = ChoosePlacement(*source->surface, *destination->surface);
    if (!Place(source->surface, placement.isSourceInRenderer)) {
        return SVGACmdStatus::Retry;
    }
    // A single box that covers the whole destination leaves none of its old contents, so they are
    // dropped before Place would bring them to the renderer. With several boxes this isn't tried,
    // even if together they cover everything.
    if (placement.isDestinationInRenderer && boxes.size() == 1 &&
        SVGA3dCopyRegion_Destination(boxes[0]) == destination->Whole()) {
        SVGASurface_DiscardImage(*destination);
    }
    // Follows the source's Place, and can return Retry after the source is already in position.
    // The next run then finds the source there and goes on to the destination.
    if (!Place(destination->surface, placement.isDestinationInRenderer)) {
        return SVGACmdStatus::Retry;
    }
    SVGALongList list(boxes.size());
    while (list.Next()) {
        const Svga3dCopyRegion& box = boxes[list.Index()];
        list.AddPixels(CountPixels(box));
        // Three paths: renderer to renderer, renderer to guest memory, and guest memory to guest
        // memory. The first two round the box to whole blocks; the last passes it on as the guest
        // gave it.
        if (placement.isDestinationInRenderer) {
            CopyInRenderer(*source, *destination, box);
        } else if (!(placement.isSourceInRenderer
                         ? SVGASurface_CopyFromHost(*source, *destination,
                                                    ToWholeBlocks(*source, *destination, box))
                         : SVGASurface_CopyGuestImage(*source, *destination, box))) {
            return SVGACmdStatus::Refused;
        }
    }
    // Only the first path gives the renderer work that writes the destination, so only that one
    // asks for a host sync.
    if (placement.isDestinationInRenderer) {
        SVGAFence_AddHostSync();
    }
    return list.End();
}

struct CopyInImage {
    Svga3dImageId image;
    Svga3dCopyRegion box;
};
SVGACmdStatus CopyWithinImage(const CopyInImage& c) {
    const std::optional image = SVGASurface_FindImage(c.image);
    return image ? CopyWithin(*image, c.box) : SVGACmdStatus::Refused;
}

// Both copies of the destination get the pixels: the guest looks at its own at once.
struct CopySimple {
    uint32_t source;
    uint32_t destination;
    Svga3dCopyRegion box;
};
SVGACmdStatus CopySimpleSurface(const CopySimple& c) {
    const std::optional source = SVGASurface_FindImage({c.source, 0, 0});
    const std::optional destination = SVGASurface_FindImage({c.destination, 0, 0});
    // The readbacks stand last in the condition, so a command that fails a cheap check costs no
    // transfer. They must succeed for both surfaces, because the copy at the end reads and writes
    // guest memory.
    if (!source || !destination || c.source == c.destination ||
        !SVGASurface_IsSimple(*source->surface) || !SVGASurface_IsSimple(*destination->surface) ||
        !SVGA3dFormat_IsLike(source->surface->format, destination->surface->format) ||
        !SVGAImage_CanCopyBox(*source, *destination, c.box) ||
        !SVGASurface_ReadbackAll(source->surface) ||
        !SVGASurface_ReadbackAll(destination->surface)) {
        return SVGACmdStatus::Refused;
    }
    // If the destination is also in the renderer, that copy has to get the same pixels. When there
    // is no room to realize the source, the destination's renderer copy is given up instead, as it
    // would otherwise keep the old pixels.
    if (destination->surface->IsRealized()) {
        if (SVGASurface_RealizeIfRoom(source->surface)) {
            const MKSLockScope lock;
            mksRenderOps.active.SurfaceCopy(source->HostId(), destination->HostId(), c.box);
        } else {
            SVGASurface_ReleaseHost(destination->surface);
        }
    }
    return SVGACmd_DoneIf(SVGASurface_CopyGuestImage(*source, *destination, c.box));
}

// ---- Whole surfaces and buffers ----------------------------------------------------------------

struct CopyAll {
    uint32_t source;
    uint32_t destination;
};
// Copies the guest buffers as they are, with no conversion and no boxes. Therefore everything that
// shapes the layout has to match: format, extent, mip levels, array size, sample count and both
// byte sizes.
SVGACmdStatus CopyWholeSurface(const CopyAll& c) {
    SVGASurface* const source = SVGASurface_Get(c.source);
    SVGASurface* const destination = SVGASurface_Get(c.destination);
    if (source == nullptr || destination == nullptr || source == destination ||
        source->format != destination->format || !(source->extent == destination->extent) ||
        source->numMipLevels != destination->numMipLevels ||
        source->arraySize != destination->arraySize ||
        source->multisampleCount != destination->multisampleCount ||
        source->hostBytes != destination->hostBytes || source->mobBytes != destination->mobBytes) {
        return SVGACmdStatus::Refused;
    }
    // Neither surface may stay in the renderer: the copy below works on guest memory alone, and a
    // renderer copy of the destination would still have the old contents.
    SVGASurface_ReleaseHost(source);
    SVGASurface_ReleaseHost(destination);
    return SVGACmd_DoneIf(SVGASurface_CopyGuestBuffer(*source, destination));
}

struct CopyBytes {
    uint32_t destination;
    uint32_t source;
    uint32_t x;
    uint32_t sourceX;
    uint32_t width;
};
SVGACmdStatus CopyBuffer(const CopyBytes& c) {
    const std::optional source = SVGASurface_FindImage({c.source, 0, 0});
    const std::optional destination = SVGASurface_FindImage({c.destination, 0, 0});
    // A buffer is treated as an image one row high and one slice deep, so the usual box check also
    // covers ranges that pass the end of either buffer.
    const Svga3dCopyRegion box = {c.x, 0, 0, c.width, 1, 1, c.sourceX, 0, 0};
    if (!source || !destination || c.source == c.destination ||
        source->surface->format != SVGA3D_BUFFER || destination->surface->format != SVGA3D_BUFFER ||
        !SVGAImage_CanCopyBox(*source, *destination, box) ||
        !SVGASurface_Realize(source->surface) || !SVGASurface_Realize(destination->surface)) {
        return SVGACmdStatus::Refused;
    }
    CopyInRenderer(*source, *destination, box);
    SVGAFence_AddHostSync();
    return SVGACmdStatus::Done;
}

// ---- Scaling -----------------------------------------------------------------------------------

bool IsScaled(const Svga3dRegion& a, const Svga3dRegion& b) {
    // Only sizes count. A 64 by 64 box moved from (0, 0) to (10, 20) isn't scaled; 64 by 64 to 64
    // by 32 is.
    return a.width != b.width || a.height != b.height || a.depth != b.depth;
}
bool IsFlat(const Svga3dRegion& box) { return box.z == 0 && box.depth == 1; }

// The images differ, their boxes are inside, and only flat ones are scaled.
bool CheckBoxes(const SVGAImage& source, const SVGAImage& destination, const Svga3dRegion& from,
                const Svga3dRegion& to) {
    return source != destination && source.Has(from) && destination.Has(to) &&
           (!IsScaled(from, to) || (IsFlat(from) && IsFlat(to)));
}

struct Stretch {
    Svga3dImageId source;
    Svga3dImageId destination;
    Svga3dRegion from;
    Svga3dRegion to;
    uint32_t mode;  // SVGA3dStretchBltMode
};
SVGACmdStatus StretchBlt(const Stretch& c) {
    const std::optional source = SVGASurface_FindImage(c.source);
    const std::optional destination = SVGASurface_FindImage(c.destination);
    if (!source || !destination || c.mode > SVGA3D_STRETCH_BLT_LINEAR ||
        !CheckBoxes(*source, *destination, c.from, c.to) ||
        !CanStretch(*source->surface, *destination->surface, IsScaled(c.from, c.to)) ||
        !SVGASurface_Realize(source->surface) || !SVGASurface_Realize(destination->surface)) {
        return SVGACmdStatus::Refused;
    }
    // Everything that can refuse the command is behind us, so the destination is marked as written
    // only when the renderer really gets the stretch.
    SVGASurface_HostWrites(*destination);
    {
        // The braces end the lock before the fence is told, so the mks lock isn't held during
        // SVGAFence_AddHostSync.
        const MKSLockScope lock;
        mksRenderOps.active.SurfaceStretchBlt(source->HostId(), destination->HostId(), c.from, c.to,
                                              c.mode);
    }
    SVGAFence_AddHostSync();
    return SVGACmdStatus::Done;
}

// Names its images by surface and subresource number, where Stretch uses image ids. After the
// lookup both commands work on the same kind of image.
struct Present {
    uint32_t source;
    uint32_t sourceSubresource;
    uint32_t destination;
    uint32_t subresource;
    Svga3dRegion from;
    Svga3dRegion to;
    uint32_t mode;
};
const Svga3dFormatSet kPresentFormats =
    SetOf({SVGA3D_X8R8G8B8, SVGA3D_A8R8G8B8, SVGA3D_R5G6B5, SVGA3D_X1R5G5B5, SVGA3D_A1R5G5B5,
           SVGA3D_R8G8B8A8_UNORM, SVGA3D_R8G8B8A8_UNORM_SRGB, SVGA3D_P8,
           SVGA3D_R10G10B10_XR_BIAS_A2_UNORM, SVGA3D_B8G8R8A8_UNORM_SRGB, SVGA3D_R16G16B16A16_FLOAT,
           SVGA3D_R10G10B10A2_UNORM, SVGA3D_B8G8R8A8_UNORM, SVGA3D_B8G8R8X8_UNORM});

bool CanPresent(const SVGASurface& source, const SVGASurface& destination, bool isScaled) {
    const bool isSampled = source.Has(SVGA3D_SURFACE_MULTISAMPLE);
    if (!kPresentFormats[source.format] || !kPresentFormats[destination.format]) {
        return false;
    }
    // The one case where multisampled surfaces pass: both are multisampled, the boxes have equal
    // sizes, and format and sample count agree. Any other mix goes on to CanStretch, which refuses
    // multisampled surfaces.
    if (!isScaled && isSampled && destination.Has(SVGA3D_SURFACE_MULTISAMPLE)) {
        return source.format == destination.format &&
               source.multisampleCount == destination.multisampleCount;
    }
    return CanStretch(source, destination, isScaled);
}

SVGACmdStatus PresentBlt(const Present& c) {
    constexpr uint32_t kModes = 8;
    constexpr uint32_t kFromExtendedRange = 0x4;
    const std::optional source = SVGASurface_FindSubresource(c.source, c.sourceSubresource);
    const std::optional destination = SVGASurface_FindSubresource(c.destination, c.subresource);
    // The mode is a set of three bits, 0 to 7. Mode 5 includes 0x4 and therefore needs an XR_BIAS
    // source; mode 3 doesn't include it and takes any source format that CanPresent allows.
    if (!source || !destination || c.mode >= kModes ||
        ((c.mode & kFromExtendedRange) != 0 &&
         source->surface->format != SVGA3D_R10G10B10_XR_BIAS_A2_UNORM) ||
        !CheckBoxes(*source, *destination, c.from, c.to) ||
        !CanPresent(*source->surface, *destination->surface, IsScaled(c.from, c.to)) ||
        !SVGASurface_Realize(source->surface) || !SVGASurface_Realize(destination->surface)) {
        return SVGACmdStatus::Refused;
    }
    SVGASurface_HostWrites(*destination);
    {
        const MKSLockScope lock;
        mksRenderOps.active.DXPresentBlt(source->HostId(), destination->HostId(), c.from, c.to,
                                         c.mode);
    }
    SVGAFence_AddHostSync();
    return SVGACmdStatus::Done;
}

// ---- Mip levels --------------------------------------------------------------------------------

struct Mipmaps {
    uint32_t surface;
    uint32_t filter;
};
SVGACmdStatus GenerateMipmaps(const Mipmaps& c) {
    constexpr uint32_t kMaxFilter = 3;
    SVGASurface* const surface = SVGASurface_GetActive(c.surface);
    if (surface == nullptr || !surface->Has(SVGA3D_SURFACE_AUTOGENMIPMAPS) ||
        c.filter > kMaxFilter || !SVGASurface_Realize(surface)) {
        return SVGACmdStatus::Refused;
    }
    // The filter is kept with the surface, and the entry is marked stale only when the value
    // changes, so repeating a command with the same filter causes no extra update. The cast can't
    // lose anything, as the value is at most 3.
    if (surface->autogenFilter != c.filter) {
        surface->autogenFilter = static_cast<uint8_t>(c.filter);
        surface->state |= SVGA_SURFACE_ENTRY_STALE;
    }
    const MKSLockScope lock;
    mksRenderOps.active.GenerateMipmaps(surface->hostSid, c.filter);
    return SVGACmdStatus::Done;
}

using enum SVGACmdNeeds;
// Ties each command to its handler and to what the device must offer for it. The row for CopyBoxes
// asks for less than the one for StretchBlt, in line with ChoosePlacement, which can also do
// without the renderer.
constexpr SVGACmdRow kRows[] = {
    SVGACmd_Row<CopyBoxes>(SVGA_CMD_COPY_SURFACE, Any3DOrGuestBacked),
    SVGACmd_Row<StretchBlt>(SVGA_CMD_STRETCH_SURFACE, Renderer3D),
    SVGACmd_Row<GenerateMipmaps>(SVGA_CMD_GENERATE_MIPMAPS, Renderer3D),
    SVGACmd_ExactRow<PresentBlt>(SVGA_CMD_DX_PRESENT_BLT, DXContext),
    SVGACmd_ExactRow<CopyBuffer>(SVGA_CMD_DX_COPY_BUFFER, DX3D),
    SVGACmd_ExactRow<CopySimpleSurface>(SVGA_CMD_DX_COPY_SIMPLE_SURFACE, DX),
    SVGACmd_ExactRow<CopyWithinImage>(SVGA_CMD_COPY_WITHIN_IMAGE, IntraSurfaceCopy),
    SVGACmd_ExactRow<CopyWholeSurface>(SVGA_CMD_COPY_WHOLE_SURFACE, DX2),
};
const SVGACmdRows rows(kRows);

}  // namespace
