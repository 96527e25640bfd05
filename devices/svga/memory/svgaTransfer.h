// The contents of surfaces on their way between the guest's memory and the renderer.
//
//     const std::optional image = SVGASurface_FindImage({command.sid, command.face, command.mip});
//     if (!image || !image->Has(command.box)) return SVGACmdStatus::Refused;
//     SVGASurface_UpdateImage(*image, command.box);
//
// Whoever has the renderer write to an image calls SVGASurface_HostWrites before. Functions that
// are false couldn't reach the guest's memory.
//
// On the adapter's thread with the user lock held, or while the thread is stopped. The MKS lock is
// taken here, around calls of the renderer.
#pragma once

#include <cstdint>
#include <optional>

#include "devices/svga/memory/svgaMob.h"
#include "devices/svga/objects/svgaSurface.h"
#include "lib/svga/svga3dRegion.h"
#include "mks/renderers/mksRenderTypes.h"

// An image that exists.
struct SVGAImage {
    SVGASurface* surface;
    uint32_t face;
    uint32_t mipLevel;

    Svga3dExtent Extent() const { return SVGA3dExtent_MipLevel(surface->extent, mipLevel); }
    Svga3dRegion Whole() const {
        const Svga3dExtent extent = Extent();
        return {0, 0, 0, extent.width, extent.height, extent.depth};
    }
    // Whether the box is a part of it, and not empty.
    bool Has(const Svga3dRegion& box) const {
        return box.width != 0 && box.height != 0 && box.depth != 0 &&
               SVGA3dRegion_IsInside(box, Extent());
    }
    MKSRenderImageId HostId() const { return {surface->hostSid, face, mipLevel}; }
    bool operator==(const SVGAImage&) const = default;
};
// Whether both images have their part of the copy, and there is something to copy.
inline bool SVGAImage_CanCopyBox(const SVGAImage& source, const SVGAImage& destination,
                                 const Svga3dCopyRegion& box) {
    return source.Has(SVGA3dCopyRegion_Source(box)) &&
           destination.Has(SVGA3dCopyRegion_Destination(box));
}

// Nothing for an inactive surface, too. The other form takes a number that counts all mip levels of
// each face.
std::optional<SVGAImage> SVGASurface_FindImage(const Svga3dImageId& id);
std::optional<SVGAImage> SVGASurface_FindSubresource(uint32_t sid, uint32_t subresource);

// A box of the same place in source and destination.
inline Svga3dCopyRegion SVGAImage_CopyInPlace(const Svga3dRegion& box) {
    return {box.x, box.y, box.z, box.width, box.height, box.depth, box.x, box.y, box.z};
}

// The box of a compressed format grown to whole blocks, as renderers want them, but not beyond the
// images. A source that is null sets no limit.
Svga3dCopyRegion SVGASurface_ToWholeBlocks(uint32_t format, const Svga3dExtent* source,
                                           const Svga3dExtent& destination,
                                           const Svga3dCopyRegion& box);

// ---- The guest's copy --------------------------------------------------------------------------

struct SVGAGuestImage {
    MKSRenderImageMap map = {};
    SVGAMobMapping mob;  // as long as it exists, `map` is good
};
[[nodiscard]] bool SVGASurface_MapGuestImage(const SVGAImage& image, uint32_t sample,
                                             SVGAMobAccess access, SVGAGuestImage* result);

// Between two guests' copies, with conversion between formats that have one.
[[nodiscard]] bool SVGASurface_CopyGuestImage(const SVGAImage& source, const SVGAImage& destination,
                                              const Svga3dCopyRegion& box);
// All bytes; both surfaces have equally many.
[[nodiscard]] bool SVGASurface_CopyGuestBuffer(const SVGASurface& source, SVGASurface* destination);

// ---- Between guest and renderer ----------------------------------------------------------------

// Copy whatever the states of the images are, and leave them as they are. The surface on the
// renderer's side is realized. Multisampled images are copied whole. `mode` has MKSRenderMapMode
// bits.
[[nodiscard]] bool SVGASurface_CopyToHost(const SVGAImage& source, const SVGAImage& destination,
                                          const Svga3dCopyRegion& box, uint32_t mode);
[[nodiscard]] bool SVGASurface_CopyFromHost(const SVGAImage& source, const SVGAImage& destination,
                                            const Svga3dCopyRegion& box);

// The guest has changed its copy of the box: the renderer gets it, at once or before it shows it.
// Nothing is to be done for a surface that isn't realized.
[[nodiscard]] bool SVGASurface_UpdateImage(const SVGAImage& image, const Svga3dRegion& box);
[[nodiscard]] bool SVGASurface_UploadImage(const SVGAImage& image, const Svga3dRegion& box);
[[nodiscard]] bool SVGASurface_UploadAll(SVGASurface* surface);
void SVGASurface_UploadPending(SVGASurface* surface);  // what the guest has changed, only

// Copy what the renderer has written since the last time.
[[nodiscard]] bool SVGASurface_ReadbackImage(const SVGAImage& image);
[[nodiscard]] bool SVGASurface_ReadbackAll(SVGASurface* surface);

// ---- States ------------------------------------------------------------------------------------

// The renderer is told to write to the image: the guest's copy is out of date from now on.
void SVGASurface_HostWrites(const SVGAImage& image);
// There is something new in the guest's copy. Nobody may have needed the contents before, but the
// renderer gets them now when it gets the surface. Does nothing for a realized surface.
void SVGASurface_GuestCopyWritten(SVGASurface* surface);
// Nobody needs the contents any more.
void SVGASurface_DiscardImage(const SVGAImage& image);
void SVGASurface_DropReadbacks(SVGASurface* surface);  // of all images
// The guest's memory is another one.
void SVGASurface_MarkGuestChanged(SVGASurface* surface);
// Contexts prepare the surface again before they draw to it: a draw marks what it writes only when
// it prepares. Called when an image's state was HostNewer and isn't any more.
void SVGASurface_ContentsChanging(const SVGASurface& surface);

// ---- Bindings ----------------------------------------------------------------------------------

// Legacy contexts, DX contexts and screens that have bound the surface get its `hostSid`.
void SVGASurface_RepointBindings(const SVGASurface& surface);
void SVGASurface_ClearBindings(uint32_t sid);
bool SVGASurface_IsReferenced(uint32_t sid);  // by a context or a screen
