// Commands that draw on surfaces as a windowing system does: raster operations, colour keys, fills
// and text.
#include <algorithm>
#include <cstring>

#include "devices/svga/cmd/svgaCommand.h"
#include "devices/svga/cmd/svgaFence.h"
#include "devices/svga/cmd/svgaLongCommand.h"
#include "devices/svga/memory/svgaTransfer.h"
#include "mks/main/mksLocks.h"
#include "mks/renderers/mksRenderOps.h"

namespace {

using Words = std::span<const uint32_t>;

// ---- Images and boxes --------------------------------------------------------------------------

// Alpha8 also allows surfaces of that format, which hold letters and the like.
enum class Alpha8 { No, Yes };
// Empty if there is no such image, if its surface isn't flat, or if its format is neither simple
// nor one of the two exceptions. An ALPHA8 image gets through only when the caller asks for it.
// ClearTypeBlend does so for the letters and the gamma image but not for the work image or the
// destination, so an ALPHA8 destination is refused.
std::optional<SVGAImage> FindImage(const Svga3dImageId& id, Alpha8 alpha8 = Alpha8::No) {
    const std::optional image = SVGASurface_FindImage(id);
    if (!image || !SVGASurface_IsFlat(*image->surface)) {
        return {};
    }
    const uint32_t format = image->surface->format;
    return SVGASurface_IsSimple(*image->surface) || format == SVGA3D_B8G8R8A8_UNORM_SRGB ||
                   (format == SVGA3D_ALPHA8 && alpha8 == Alpha8::Yes)
               ? image
               : std::nullopt;
}

// Stops at the first surface that fails, and the later ones are left as they were. HostId() is
// used only after this has succeeded. Callers put it behind their other checks, so that a command
// refused by those realizes nothing.
template <typename... Images>
bool Realize(const Images&... images) {
    return (SVGASurface_Realize(images.surface) && ...);
}

// ---- Raster operations -------------------------------------------------------------------------

// A guest's code, and what only one of them has.
struct Operation {
    uint16_t code;
    // 0 to 255 for code 7, and 0xFFFF for codes 1 to 6.
    uint16_t extension;

    bool IsValid() const {
        constexpr uint16_t kLast = 7;
        constexpr uint16_t kNone = 0xFFFF;
        // {7, 0x12} and {3, 0xFFFF} are valid. {3, 0x12}, {7, 0x100}, any code 0 and any code
        // above 7 are not.
        return code != 0 &&
               (code == kLast ? extension <= UINT8_MAX : code < kLast && extension == kNone);
    }
};

struct Blit {
    Svga3dImageId source;
    Svga3dImageId destination;
    Operation operation;
};
SVGACmdStatus BitBlt(const Blit& c, Words more) {
    // The division rounds down, so words at the end that don't fill a whole box aren't counted as
    // one.
    const std::span boxes(reinterpret_cast<const Svga3dCopyRegion*>(more.data()),
                          more.size_bytes() / sizeof(Svga3dCopyRegion));
    const std::optional source = FindImage(c.source);
    const std::optional destination = FindImage(c.destination);
    // Realize comes last because it needs both images and changes something, while the tests
    // before it only look.
    if (!source || !destination || !c.operation.IsValid() || boxes.empty() ||
        !Realize(*source, *destination)) {
        return SVGACmdStatus::Refused;
    }
    // Done once and before the first box, so it also covers a list that is refused halfway, when
    // some boxes have already been drawn.
    SVGASurface_HostWrites(*destination);
    SVGAFence_AddHostSync();
    SVGALongList list(boxes.size());
    // The list decides which box is next and which status the command ends with. The loop only
    // tells it how many pixels each box has.
    while (list.Next()) {
        const Svga3dCopyRegion& box = boxes[list.Index()];
        // Each box is checked just before it is drawn. If the third of three is bad, the command
        // is refused but the first two stay drawn.
        if (!SVGAImage_CanCopyBox(*source, *destination, box)) {
            return SVGACmdStatus::Refused;
        }
        // Widened before multiplying: 65536 by 65536 pixels would be 0 in 32 bits.
        list.AddPixels(uint64_t{box.width} * box.height);
        // Taken anew for each box, so that others who wait for the MKS lock can get it between two
        // boxes.
        const MKSLockScope lock;
        mksRenderOps.active.LogicOpsBitBlt(source->HostId(), destination->HostId(),
                                           c.operation.code, box);
    }
    return list.End();
}

struct Fill {
    Svga3dImageId destination;
    uint32_t color;
    Operation operation;
};
// Works like BitBlt with one image, but a command without rectangles isn't refused.
SVGACmdStatus ColorFill(const Fill& c, Words more) {
    const std::span rects(reinterpret_cast<const MKSRenderRect*>(more.data()),
                          more.size_bytes() / sizeof(MKSRenderRect));
    const std::optional destination = FindImage(c.destination);
    if (!destination || !c.operation.IsValid() || !Realize(*destination)) {
        return SVGACmdStatus::Refused;
    }
    SVGASurface_HostWrites(*destination);
    SVGAFence_AddHostSync();
    SVGALongList list(rects.size());
    while (list.Next()) {
        const MKSRenderRect& rect = rects[list.Index()];
        // The rectangle becomes a box of depth 1 at z 0 for the check. This comes before the test
        // for emptiness, so an empty rectangle has to pass it too.
        if (!SVGA3dRegion_IsInside({rect.x, rect.y, 0, rect.width, rect.height, 1},
                                   destination->Extent())) {
            return SVGACmdStatus::Refused;
        }
        // An empty rectangle is skipped. It counts no pixels and doesn't reach the renderer, and
        // the list goes on.
        if (rect.width != 0 && rect.height != 0) {
            list.AddPixels(uint64_t{rect.width} * rect.height);
            const MKSLockScope lock;
            mksRenderOps.active.LogicOpsColorFill(destination->HostId(), c.operation.code, c.color,
                                                  rect);
        }
    }
    return list.End();
}

// ---- From one box to another -------------------------------------------------------------------

struct BoxToBox {
    Svga3dImageId source;
    Svga3dImageId destination;
    // The first is a colour or an alpha value, the second a flag that must be 0 or 1. DrawBox
    // reads neither: the callers hand them to the renderer themselves.
    uint32_t parameters[2];
    Svga3dRegion from;
    Svga3dRegion to;
};
// The part that TransparentBlt, AlphaBlend and StretchBlt share. It finds and checks both images,
// realizes them, and calls `draw` once with their host ids and the MKS lock held. The callers test
// their own parameters first, so a bad flag is refused before a surface is looked up.
template <typename Draw>
SVGACmdStatus DrawBox(const BoxToBox& c, Draw draw) {
    const std::optional source = FindImage(c.source);
    const std::optional destination = FindImage(c.destination);
    // Each box is checked against its own image, and their sizes aren't compared: 10 by 10 pixels
    // may go to 20 by 20.
    if (!source || !destination || !source->Has(c.from) || !destination->Has(c.to) ||
        !Realize(*source, *destination)) {
        return SVGACmdStatus::Refused;
    }
    SVGASurface_HostWrites(*destination);
    {
        const MKSLockScope lock;
        draw(source->HostId(), destination->HostId());
    }
    SVGAFence_AddHostSync();
    return SVGACmdStatus::Done;
}

// These two have a colour or an alpha value, and one flag. Words behind the boxes are unused.
struct BoxToBoxLong {
    BoxToBox blit;
    uint32_t reserved[6];
};
SVGACmdStatus TransparentBlt(const BoxToBoxLong& command) {
    const BoxToBox& c = command.blit;
    const auto& [color, flags] = c.parameters;
    // The lambda holds references to the command. That works because DrawBox calls it before it
    // returns and doesn't keep it.
    return flags > 1 ? SVGACmdStatus::Refused : DrawBox(c, [&](const auto& from, const auto& to) {
        mksRenderOps.active.LogicOpsTransBlt(from, to, c.parameters[0], c.parameters[1], c.from,
                                             c.to);
    });
}
SVGACmdStatus AlphaBlend(const BoxToBoxLong& command) {
    const BoxToBox& c = command.blit;
    return c.parameters[1] > 1 ? SVGACmdStatus::Refused
                               : DrawBox(c, [&](const auto& from, const auto& to) {
                                     mksRenderOps.active.LogicOpsAlphaBlend(
                                         from, to, c.parameters[0], c.parameters[1], c.from, c.to);
                                 });
}

struct Stretch {
    Svga3dImageId source;
    Svga3dImageId destination;
    uint16_t mode;
    // 0 to 2; StretchBlt refuses the rest.
    uint16_t operation;
    Svga3dRegion from;
    Svga3dRegion to;
    uint32_t reserved[6];
};
// Builds a BoxToBox for DrawBox with its parameters left at zero, since the mode and the operation
// reach the renderer through the lambda.
SVGACmdStatus StretchBlt(const Stretch& c) {
    constexpr uint16_t kMaxOperation = 2;
    return c.operation > kMaxOperation
               ? SVGACmdStatus::Refused
               : DrawBox({c.source, c.destination, {}, c.from, c.to},
                         [&](const auto& from, const auto& to) {
                             mksRenderOps.active.LogicOpsStretchBlt(from, to, c.mode, c.operation,
                                                                    c.from, c.to);
                         });
}

// ---- Text --------------------------------------------------------------------------------------

struct Text {
    // Must be on another surface than the destination and at least as large as each box. Its
    // contents are discarded after the drawing.
    Svga3dImageId work;
    Svga3dImageId destination;
    Svga3dImageId gamma;
    Svga3dImageId alpha;  // the letters
    int32_t gammaIndex;   // -1: no gamma image
    uint32_t color;
    uint32_t flags;
    miPoint alphaOffset;  // from the destination to the letters
};

// There are two valid forms. Either the index is -1 and the id is exactly the empty one, and
// `gamma` stays empty; or the index is 0 to 15 and the image is 512 by 16. On failure `gamma` may
// be set all the same, as with index 16 and an existing image, so look at it only after success.
bool CheckGamma(const Text& c, std::optional<SVGAImage>* gamma) {
    constexpr int32_t kMaxIndex = 15;
    constexpr Svga3dExtent kExtent = {512, 16, 1};
    if (c.gammaIndex == -1) {
        return c.gamma == Svga3dImageId{kSVGA3dNoId, 0, 0};
    }
    *gamma = FindImage(c.gamma, Alpha8::Yes);
    return c.gammaIndex >= 0 && c.gammaIndex <= kMaxIndex && *gamma &&
           (*gamma)->Extent() == kExtent;
}

// A box has to fit three images: it lies inside the destination, it is no larger than the work
// image, and moved by the offset it lies inside the letters.
bool CheckTextBox(const Svga3dRegion& box, const SVGAImage& work, const SVGAImage& destination,
                  const SVGAImage& alpha, const miPoint& offset) {
    const Svga3dExtent room = work.Extent();
    // The offset may be negative, so the sum is signed and has 64 bits. A box at 10 with offset
    // -30 gives -20 and is refused, where unsigned 32-bit numbers would wrap to 4294967276.
    const int64_t x = int64_t{box.x} + offset.x;
    const int64_t y = int64_t{box.y} + offset.y;
    // Only the box's size is compared with the work image, not its position: a box of 50 by 20 at
    // x 1000 is fine with a work image of 64 by 32. The bounds on x and y make the casts below
    // exact.
    return box.z == 0 && box.depth == 1 && destination.Has(box) && box.width <= room.width &&
           box.height <= room.height && x >= 0 && y >= 0 && x <= INT32_MAX && y <= INT32_MAX &&
           alpha.Has(
               {static_cast<uint32_t>(x), static_cast<uint32_t>(y), 0, box.width, box.height, 1});
}

SVGACmdStatus ClearTypeBlend(const Text& c, Words more) {
    const std::span boxes(reinterpret_cast<const Svga3dRegion*>(more.data()),
                          more.size_bytes() / sizeof(Svga3dRegion));
    const std::optional work = FindImage(c.work);
    const std::optional destination = FindImage(c.destination);
    const std::optional alpha = FindImage(c.alpha, Alpha8::Yes);
    std::optional<SVGAImage> gamma;
    // The order matters: the box check dereferences the three images, so they must have been found
    // by then. Comparing surfaces rather than images also rules out two faces or mip levels of one
    // surface. Unlike in BitBlt, all boxes are checked before any is drawn, so a bad one leaves
    // the destination untouched.
    if (!work || !destination || !alpha || !CheckGamma(c, &gamma) ||
        destination->surface->format == SVGA3D_P8 || work->surface == destination->surface ||
        boxes.empty() || !std::ranges::all_of(boxes, [&](const Svga3dRegion& box) {
            return CheckTextBox(box, *work, *destination, *alpha, c.alphaOffset);
        })) {
        return SVGACmdStatus::Refused;
    }
    if (!Realize(*work, *destination, *alpha) || (gamma && !Realize(*gamma))) {
        return SVGACmdStatus::Refused;
    }
    SVGASurface_HostWrites(*destination);
    SVGALongList list(boxes.size());
    while (list.Next()) {
        const Svga3dRegion& box = boxes[list.Index()];
        list.AddPixels(uint64_t{box.width} * box.height);
        const MKSLockScope lock;
        // Gets one box per call, so that the list can count each of them and the lock is released
        // in between.
        mksRenderOps.active.LogicOpsClearTypeBlend(
            work->HostId(), destination->HostId(),
            gamma ? gamma->HostId() : MKSRenderImageId{MKS_RENDER_NO_ID, 0, 0}, alpha->HostId(),
            c.gammaIndex, c.color, c.flags, c.alphaOffset, {&box, 1});
    }
    // Only after the loop, since every box is drawn with the help of the work image.
    SVGASurface_DiscardImage(*work);
    SVGAFence_AddHostSync();
    return list.End();
}

using enum SVGACmdNeeds;
constexpr SVGACmdRow kRows[] = {
    SVGACmd_Row<BitBlt>(SVGA_CMD_BIT_BLT, LogicOps),
    SVGACmd_Row<TransparentBlt>(SVGA_CMD_TRANSPARENT_BLT, LogicOps),
    SVGACmd_Row<StretchBlt>(SVGA_CMD_STRETCH_BLT, LogicOps),
    SVGACmd_Row<ColorFill>(SVGA_CMD_COLOR_FILL, LogicOps),
    SVGACmd_Row<AlphaBlend>(SVGA_CMD_ALPHA_BLEND, LogicOps),
    SVGACmd_Row<ClearTypeBlend>(SVGA_CMD_CLEAR_TYPE_BLEND, LogicOps),
};
// Nothing in this file names it again. The handlers are reached through the table it is given, not
// by direct calls.
const SVGACmdRows rows(kRows);

}  // namespace
