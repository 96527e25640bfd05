// 3D commands that show surfaces on the guest's screens, and define screen targets.
#include <optional>

#include "devices/svga/cmd/svgaCommand.h"
#include "devices/svga/cmd/svgaFence.h"
#include "devices/svga/cmd/svgaLongCommand.h"
#include "devices/svga/memory/svgaMob.h"
#include "devices/svga/memory/svgaTransfer.h"
#include "devices/svga/objects/svga3d.h"
#include "devices/svga/objects/svgaSurface.h"
#include "devices/svga/screen/svgaScreen.h"
#include "devices/svga/screen/svgaScreenCheck.h"
#include "devices/svga/screen/svgaUpdate.h"
#include "devices/svga/svgaShared.h"
#include "lib/svga/svga3dBlt.h"
#include "mks/main/mksLocks.h"
#include "mks/renderers/mksRenderOps.h"

namespace {

// Shows surfaces on screens of each kind and copies screens back. A handler first checks the
// guest's values, then has SVGASurface_MakeReady prepare the surface, returning Retry while it
// isn't ready, and only then blits or reports the changed rectangle to the screen. Handlers with a
// list of boxes go through it with SVGALongList, whose End gives their status. A screen target
// exists twice, as an entry in the guest's table and as an SVGAScreen, and the commands that
// define, bind or destroy it update both. Direct calls of the renderer's operations are made under
// an MKSLockScope.
constexpr uint32_t kBlack = 0xFF000000;
constexpr uint32_t kSmooth = 1;

// Whether pictures of such a surface can be shown: a plain image in colour.
bool IsPresentable(const SVGASurface& surface) {
    constexpr uint64_t kOtherShapes = SVGA3D_SURFACE_CUBEMAP | SVGA3D_SURFACE_VOLUME |
                                      SVGA3D_SURFACE_1D | SVGA3D_SURFACE_MULTISAMPLE;
    // Depth, compressed and other formats fall to the default. So does SVGA3D_P8, whose pixels are
    // indexes; for screen targets CopyIndexes deals with it.
    switch (surface.format) {
        case SVGA3D_X8R8G8B8:
        case SVGA3D_A8R8G8B8:
        case SVGA3D_R5G6B5:
        case SVGA3D_X1R5G5B5:
        case SVGA3D_A1R5G5B5:
        case SVGA3D_ARGB_S10E5:
        case SVGA3D_A2R10G10B10:
            return !surface.Has(kOtherShapes);
        default:
            return false;
    }
}

miBox GetBox(const SVGASurface& surface) {
    return {0, 0, static_cast<int32_t>(surface.extent.width),
            static_cast<int32_t>(surface.extent.height)};
}

// ---- Screens in the frame buffer ---------------------------------------------------------------

struct Present {
    uint32_t sid;
};
struct PresentRect {
    int32_t x, y, width, height, sourceX, sourceY;
};
SVGACmdStatus PresentSurface(const Present& c, std::span<const uint32_t> more) {
    constexpr size_t kWords = sizeof(PresentRect) / sizeof(uint32_t);
    SVGASurface* const surface = SVGASurface_GetActive(c.sid);
    const SVGAScreenType type = SVGAScreen_CurrentType();
    // Only screens in the frame buffer are served here; screen objects have BlitToScreen. With 8
    // bits a pixel the screen shows indexes, for which these colour surfaces have no use.
    if (surface == nullptr || !IsPresentable(*surface) ||
        (type != SVGAScreenType::RegisterMode && type != SVGAScreenType::TopologyMode) ||
        svgaUser.shared->Get(SVGA_REG_BITS_PER_PIXEL) == 8) {
        return SVGACmdStatus::Refused;
    }
    // This comes before the list, because hostSid is read for each rectangle and has to name a
    // surface that the renderer can use.
    if (!SVGASurface_MakeReady(surface)) {
        return SVGACmdStatus::Retry;
    }
    // A rectangle has 6 words. Words left over are ignored: 13 words make 2 rectangles.
    SVGALongList list(more.size() / kWords);
    while (list.Next()) {
        const auto& rect =
            *reinterpret_cast<const PresentRect*>(more.subspan(list.Index() * kWords).data());
        miBox from;
        miBox to;
        // Both boxes take the same width and height, so this command never scales. When one
        // rectangle is refused, those before it have already been shown.
        if (!Rect_SetXYWHClamped(&from, rect.sourceX, rect.sourceY, rect.width, rect.height) ||
            !Rect_SetXYWHClamped(&to, rect.x, rect.y, rect.width, rect.height) ||
            !SVGAScreen_BlitSurfaceToScreens({surface->hostSid, 0, 0}, from, to)) {
            return SVGACmdStatus::Refused;
        }
        // Each rectangle is charged with the whole surface, however small it is: one from a
        // surface of 1024 by 768 counts 786432 pixels. The product is made in 64 bits, as two
        // widths of 32 bits could overflow.
        list.AddPixels(uint64_t{surface->extent.width} * surface->extent.height);
    }
    return list.End();
}

struct Nothing {};
SVGACmdStatus ReadScreenBack(const Nothing&, std::span<const uint32_t> more) {
    constexpr size_t kWords = 4;
    // Four words for each rectangle: x, y, width and height. From 10 words come 2 rectangles, and
    // the rest is ignored.
    SVGALongList list(more.size() / kWords);
    while (list.Next()) {
        const std::span rect = more.subspan(list.Index() * kWords, kWords);
        miBox box;
        Rect_SetXYWHClamped(&box, static_cast<int32_t>(rect[0]), static_cast<int32_t>(rect[1]),
                            static_cast<int32_t>(rect[2]), static_cast<int32_t>(rect[3]));
        SVGAUpdate_ReadbackBox(box);
    }
    return list.End();
}

// ---- Screen objects ----------------------------------------------------------------------------

// The width and height of the box fit into 31 bits.
bool IsRepresentable(const miBox& box) {
    // The difference is taken in 64 bits, because from -2000000000 to 2000000000 it is 4000000000,
    // which would wrap in 32. This limits only the size: a box whose x2 lies before its x1 passes.
    return int64_t{box.x2} - box.x1 < INT32_MAX && int64_t{box.y2} - box.y1 < INT32_MAX;
}

struct Blit {
    Svga3dImageId image;
    miBox source;
    uint32_t screenId;
    miBox destination;
};

// Where the pixels of a blit come from, by the place on the screen that they go to.
struct BlitSource {
    MKSRenderImageId image;
    // The place on the screen minus the place in the image. When (10, 10) is shown at (110, 60),
    // this is (100, 50), and a piece at (120, 70) comes from (20, 20).
    miPoint toScreen;  // from the image's coordinates
};

void CopyPiece(const BlitSource& source, const SVGAScreen& screen, const miBox& piece) {
    {
        // The lock covers the blit alone and is released before the screen is told of the
        // rectangle.
        const MKSLockScope lock;
        MKSRenderOps_BlitRect(source.image, {screen.surface, 0, 0},
                              Rect_OffsetNegated(piece, source.toScreen), piece, kSmooth);
    }
    SVGAScreen_ReportRect(screen, piece);
}

// Copies the pieces of `to` that the guest's boxes, in coordinates of `frame`, leave visible.
SVGACmdStatus CopyVisible(const BlitSource& source, const SVGAScreen& screen, const miBox& frame,
                          const miBox& to, std::span<const miBox> visible) {
    // The frame moved to its own origin: (100, 50) to (300, 150) becomes (0, 0) to (200, 100), the
    // coordinates in which the guest's boxes are given.
    const miBox extent = Rect_OffsetNegated(frame, {frame.x1, frame.y1});
    SVGALongList list(visible.size());
    while (list.Next()) {
        const miBox& box = visible[list.Index()];
        miBox piece;
        // Checked for each box as its turn comes, so pieces of earlier boxes may already be on the
        // screen when the command is refused.
        if (!IsRepresentable(box)) {
            return SVGACmdStatus::Refused;
        }
        // The box is cut to the frame before it is moved, so that huge coordinates can't overflow
        // in the addition. With a frame from (100, 50) to (300, 150), the box (150, 20) to (500,
        // 80) is cut to (150, 20) to (200, 80) and moved to (250, 70) to (300, 130). The second
        // cut, with `to`, removes what lies off the screen. A box of which nothing remains is
        // passed over without an error.
        if (Rect_Intersect(&piece, box, extent) &&
            Rect_Intersect(&piece, Rect_Offset(piece, {frame.x1, frame.y1}), to)) {
            CopyPiece(source, screen, piece);
            list.AddPixels(static_cast<uint64_t>(Rect_Width(piece)) *
                           static_cast<uint64_t>(Rect_Height(piece)));
        }
    }
    return list.End();
}

// There are three ways to the screen. Without visible boxes one blit does it all, scaled or not.
// With boxes and equal sizes each piece is copied straight from the surface. With boxes and
// scaling, a temporary surface takes the scaled picture first, and the pieces come from there.
SVGACmdStatus BlitToScreen(const Blit& c, std::span<const uint32_t> more) {
    const SVGAScreen* const screen = SVGAScreen_Get(c.screenId);
    const std::optional image = SVGASurface_FindImage(c.image);
    // The image is looked at only after it is known to exist, so !image must stay in front of the
    // checks that follow it. The sizes of both boxes are checked here because the mapping below
    // calculates with them.
    if (screen == nullptr || !screen->IsObject() || screen->object.IsBlank() || !image ||
        !IsPresentable(*image->surface) || c.image.face != 0 || c.image.mipLevel != 0 ||
        !IsRepresentable(c.source) || !IsRepresentable(c.destination)) {
        return SVGACmdStatus::Refused;
    }
    miBox to;
    miBox from;
    // What is cut from the destination at the screen's edges is cut from the source in proportion,
    // so only the part that is really shown has to lie within the surface. The call fills `from`,
    // which the second condition needs.
    if (!Rect_ClipAndMapScaled(&to, c.destination, screen->GetLocalRect(), &from, c.source) ||
        !Rect_ContainsRect(GetBox(*image->surface), from)) {
        return SVGACmdStatus::Refused;
    }
    if (!SVGASurface_MakeReady(image->surface)) {
        return SVGACmdStatus::Retry;
    }
    const std::span visible(reinterpret_cast<const miBox*>(more.data()),
                            more.size_bytes() / sizeof(miBox));
    // No boxes means that everything is visible, not that nothing is.
    if (visible.empty()) {
        {
            const MKSLockScope lock;
            MKSRenderOps_BlitRect(image->HostId(), {screen->surface, 0, 0}, from, to, kSmooth);
        }
        SVGAScreen_ReportRect(*screen, to);
        return SVGACmdStatus::Done;
    }
    if (Rect_SameSize(from, to)) {
        // The guest counts its boxes from the corner of the whole destination, so c.destination is
        // the frame here. With the clipped `to`, the boxes would be misplaced whenever the left or
        // top edge is off the screen.
        return CopyVisible({image->HostId(), {to.x1 - from.x1, to.y1 - from.y1}}, *screen,
                           c.destination, to, visible);
    }
    // Scaled as a whole, so that the pieces fit together.
    uint32_t scaled;
    {
        // The temporary surface is as large as the clipped destination and is filled from its own
        // (0, 0). That is why the offset to the screen below is simply the corner of `to`.
        const MKSLockScope lock;
        scaled = MKSRenderOps_DefineSurface({.format = SVGA3D_X8R8G8B8,
                                             .extent = {static_cast<uint32_t>(Rect_Width(to)),
                                                        static_cast<uint32_t>(Rect_Height(to)), 1},
                                             .usageClass = MKS_SURFACE_PRESENT});
        MKSRenderOps_BlitRect(image->HostId(), {scaled, 0, 0}, from,
                              Rect_OffsetNegated(to, {to.x1, to.y1}), kSmooth);
    }
    // The status is kept rather than returned at once, so that the temporary surface is destroyed
    // whether the pieces were copied, refused or put off. No lock is held here, as CopyPiece takes
    // it for each piece.
    const SVGACmdStatus status =
        CopyVisible({{scaled, 0, 0}, {to.x1, to.y1}}, *screen, c.destination, to, visible);
    const MKSLockScope lock;
    MKSRenderOps_DestroySurface(scaled);
    return status;
}

// ---- Screen targets ----------------------------------------------------------------------------

SVGAScreen* GetTarget(uint32_t id) {
    SVGAScreen* const screen = SVGAScreen_Get(id);
    // A screen of another type under this id counts as no target, so the commands below can't
    // touch screen objects.
    return screen != nullptr && screen->type == SVGAScreenType::ScreenTarget ? screen : nullptr;
}

struct DefineTargetCommand {
    uint32_t id;
    uint32_t width, height;
    int32_t x, y;
    uint32_t flags;
    uint32_t dpi;
};
SVGACmdStatus DefineTarget(const DefineTargetCommand& c) {
    const SVGAScreenTarget target = {
        .width = c.width, .height = c.height, .x = c.x, .y = c.y, .flags = c.flags, .dpi = c.dpi};
    SVGAScreenTarget old;
    // The guest's table decides whether the id is taken. A target that has a size must be
    // destroyed before it is defined again.
    if (!SVGA3d_ReadScreenTarget(c.id, &old) || old.width != 0 || old.height != 0 ||
        !SVGAScreen_CheckTarget(c.id, target)) {
        return SVGACmdStatus::Refused;
    }
    SVGAScreen_DefineTarget(c.id, target);
    return SVGACmd_DoneIf(SVGA3d_WriteScreenTarget(c.id, target));
}

struct TargetId {
    uint32_t id;
};
SVGACmdStatus DestroyTarget(const TargetId& c) {
    SVGAScreenTarget old;
    if (!SVGA3d_ReadScreenTarget(c.id, &old) || old.width == 0 || old.height == 0) {
        return SVGACmdStatus::Refused;
    }
    // The table can hold a target for which the adapter has no screen. Its entry is cleared all
    // the same.
    if (GetTarget(c.id) != nullptr) {
        SVGAScreen_Destroy(c.id);
    }
    return SVGACmd_DoneIf(SVGA3d_WriteScreenTarget(c.id, {}));
}

struct BindTargetCommand {
    uint32_t id;
    Svga3dImageId image;
};
SVGACmdStatus BindTarget(const BindTargetCommand& c) {
    const SVGAScreen* const screen = GetTarget(c.id);
    SVGAScreenTarget entry;
    // No surface at all is allowed and unbinds the target. Any other must fit the size of the
    // screen. The entry is read again because it lies in the guest's memory: if its size no longer
    // agrees with the screen, nothing is bound.
    if (screen == nullptr || c.image.face != 0 || c.image.mipLevel != 0 ||
        (c.image.surfaceId != kSVGA3dNoId &&
         !SVGA3d_IsScreenTarget(c.image.surfaceId, screen->width, screen->height)) ||
        !SVGA3d_ReadScreenTarget(c.id, &entry) || entry.width != screen->width ||
        entry.height != screen->height) {
        return SVGACmdStatus::Refused;
    }
    // Only the image is replaced in the entry just read, so position, flags and dpi are written
    // back unchanged.
    entry.image = c.image;
    SVGAScreen_BindTargetImage(c.id, c.image);
    return SVGACmd_DoneIf(SVGA3d_WriteScreenTarget(c.id, entry));
}

struct UpdateTargetCommand {
    uint32_t id;
    int32_t x, y, width, height;
};
SVGACmdStatus UpdateTarget(const UpdateTargetCommand& c) {
    const SVGAScreen* const screen = GetTarget(c.id);
    if (screen == nullptr) {
        return SVGACmdStatus::Refused;
    }
    // What the guest has drawn into the surface's memory gets to the renderer now.
    SVGASurface* const surface = SVGASurface_GetActive(screen->target.image.surfaceId);
    // The report has to wait for this, or the screen would be drawn from the old picture. A target
    // without a surface is still reported.
    if (surface != nullptr && !SVGASurface_MakeReady(surface)) {
        return SVGACmdStatus::Retry;
    }
    miBox box;
    Rect_SetXYWHClamped(&box, c.x, c.y, c.width, c.height);
    SVGAScreen_ReportRect(*screen, box);
    return SVGACmdStatus::Done;
}

// ---- Reading a screen target back --------------------------------------------------------------

struct ReadTargetCommand {
    uint32_t id;
    Svga3dImageId image;
    uint32_t mobid;  // gets whether it was copied; kSVGA3dNoId: none
    uint32_t offset;
    uint32_t reserved1;  // kSVGA3dNoId
    uint32_t reserved2;  // 0
};

// The copy back never scales, so both sizes must be equal.
bool IsTargetCopy(const SVGASurface& surface, const SVGAScreen& screen) {
    return SVGASurface_IsSimple(surface) && surface.extent.width == screen.width &&
           surface.extent.height == screen.height;
}

// Renderers write the colours of indexes with 32 bits a pixel; other formats are converted to.
void CopyIndexes(const MKSRenderImageId& source, const SVGAScreen& screen,
                 const SVGAImage& destination) {
    const uint32_t format = destination.surface->format;
    const bool isDirect = format == SVGA3D_X8R8G8B8 || format == SVGA3D_A8R8G8B8;
    // A destination with 32 bits a pixel takes the colours directly. For SVGA3D_R5G6B5, say, they
    // go into a temporary surface first, and SurfaceCopy converts them from there. CopyTarget
    // holds the lock during all of this.
    const MKSRenderImageId colors =
        isDirect ? destination.HostId()
                 : MKSRenderImageId{
                       MKSRenderOps_DefineSurface({.format = SVGA3D_X8R8G8B8,
                                                   .extent = {screen.width, screen.height, 1},
                                                   .usageClass = MKS_SURFACE_PRESENT}),
                       0, 0};
    mksRenderOps.active.PaletteBlit(source, {SVGAScreen_GetPaletteSurface(), 0, 0}, colors,
                                    {0, 0, screen.width, screen.height, 0, 0});
    if (!isDirect) {
        mksRenderOps.active.SurfaceCopy(colors, destination.HostId(),
                                        {0, 0, 0, screen.width, screen.height, 1, 0, 0, 0});
        MKSRenderOps_DestroySurface(colors.surfaceId);
    }
}

// False when there is no conversion between the formats.
bool CopyTarget(const SVGAScreen& screen, const SVGASurface& shown, const SVGAImage& destination) {
    // The target already shows the destination itself, so there is nothing to copy, and the guest
    // is told that it succeeded.
    if (&shown == destination.surface) {
        return true;
    }
    const uint32_t format = destination.surface->format;
    // From indexes to indexes is a plain copy. Only a destination in colour needs the palette, and
    // then the conversion starts from SVGA3D_X8R8G8B8, the format that the palette blit writes.
    const bool hasIndexes = shown.format == SVGA3D_P8 && format != SVGA3D_P8;
    if (!SVGA3dBlt_CanConvert(hasIndexes ? uint32_t{SVGA3D_X8R8G8B8} : shown.format, format)) {
        return false;
    }
    const MKSRenderImageId source = {shown.hostSid, 0, 0};
    const MKSLockScope lock;
    if (hasIndexes) {
        CopyIndexes(source, screen, destination);
    } else {
        mksRenderOps.active.SurfaceCopy(source, destination.HostId(),
                                        {0, 0, 0, screen.width, screen.height, 1, 0, 0, 0});
    }
    return true;
}

SVGACmdStatus ReadTarget(const ReadTargetCommand& c) {
    const SVGAScreen* const screen = GetTarget(c.id);
    const std::optional image = SVGASurface_FindImage(c.image);
    if (c.reserved1 != kSVGA3dNoId || c.reserved2 != 0 || screen == nullptr || !image ||
        c.image.face != 0 || c.image.mipLevel != 0 || !IsTargetCopy(*image->surface, *screen) ||
        (c.mobid != kSVGA3dNoId && !SVGAMob_CoversRange(c.mobid, c.offset, sizeof(uint32_t)))) {
        return SVGACmdStatus::Refused;
    }
    const uint32_t shownSid = screen->target.image.surfaceId;
    // The size is checked again, as the surface behind the id may no longer be the one that was
    // bound. If it doesn't fit, the target counts as showing nothing.
    SVGASurface* const shown = SVGA3d_IsScreenTarget(shownSid, screen->width, screen->height)
                                   ? SVGASurface_Lookup(shownSid)
                                   : nullptr;
    // Noted before SVGASurface_MakeReady, which may itself realize the surface.
    const bool wasRealized = image->surface->IsRealized();
    if (!SVGASurface_MakeReady(image->surface) ||
        (shown != nullptr && !SVGASurface_MakeReady(shown))) {
        return SVGACmdStatus::Retry;
    }
    // There are three outcomes. A copy gives true. Formats without a conversion give false and
    // leave the picture alone. A target without a usable surface gives false too, but the
    // destination is filled with black.
    const bool isCopied = shown != nullptr && CopyTarget(*screen, *shown, *image);
    if (shown == nullptr) {
        const MKSLockScope lock;
        mksRenderOps.active.FillRect(image->HostId(), kBlack,
                                     {0, 0, screen->width, screen->height});
    }
    SVGASurface_HostWrites(*image);
    if (!wasRealized) {
        (void)SVGASurface_ReadbackImage(*image);  // the guest looks for it in its memory
    }
    if (c.mobid != kSVGA3dNoId) {
        // The sync is added after the copy and before the write is asked for, so that the guest
        // doesn't read the answer before the picture is there. The answer takes 4 bytes, for which
        // the range was checked at the start.
        SVGAFence_AddHostSync();
        SVGAMob_WriteWhenDone(c.mobid, c.offset, isCopied, sizeof(uint32_t));
    }
    return SVGACmdStatus::Done;
}

// ---- The table ---------------------------------------------------------------------------------

using Needs = SVGACmdNeeds;

// The first three commands carry a list of boxes behind their fixed part, which their handlers get
// as `more`. The others have a fixed form.
constexpr SVGACmdRow kRows[] = {
    SVGACmd_Row<PresentSurface>(SVGA_CMD_PRESENT, Needs::Capability3D),
    SVGACmd_Row<ReadScreenBack>(SVGA_CMD_PRESENT_READBACK, Needs::Capability3D),
    SVGACmd_Row<BlitToScreen>(SVGA_CMD_BLIT_SURFACE_TO_SCREEN, Needs::Renderer3D),
    SVGACmd_ExactRow<DefineTarget>(SVGA_CMD_DEFINE_SCREEN_TARGET, Needs::GuestBacked),
    SVGACmd_ExactRow<DestroyTarget>(SVGA_CMD_DESTROY_SCREEN_TARGET, Needs::GuestBacked),
    SVGACmd_ExactRow<BindTarget>(SVGA_CMD_BIND_SCREEN_TARGET, Needs::GuestBacked),
    SVGACmd_ExactRow<UpdateTarget>(SVGA_CMD_UPDATE_SCREEN_TARGET, Needs::GuestBacked),
    SVGACmd_ExactRow<ReadTarget>(SVGA_CMD_READ_SCREEN_TARGET, Needs::PriorityQueue),
};
const SVGACmdRows rows(kRows);

}  // namespace
