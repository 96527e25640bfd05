/*
 * Collects boxes that were drawn on one side and copies them to the other when flushed. A new box
 * joins the region of its own side and leaves the opposite one, so that the latest drawing wins. A
 * flush hands its region to Copy for each legacy screen, which clips the boxes and moves the
 * pixels through a mapped surface image. All state is in `coalesce`, which the functions use
 * without a check, so they may only be called between SVGAUpdate_Init and SVGAUpdate_Exit.
 */
#include "devices/svga/screen/svgaUpdate.h"

#include <algorithm>
#include <memory>

#include "devices/svga/screen/svgaScreen.h"
#include "devices/svga/svgaShared.h"
#include "lib/config/configDB.h"
#include "lib/raster/rasterops.h"
#include "lib/region/miRegion.h"
#include "mks/main/mksLocks.h"
#include "mks/renderers/mksRenderOps.h"

namespace {

// Arithmetic with regions of many boxes costs more than the pixels that it saves.
constexpr int32_t kMaxBoxes = 64;

// The limits are read from the configuration when this is constructed, so a later change has no
// effect until the next SVGAUpdate_Init.
struct Coalesce {
    miRegion updates;
    miRegion readbacks;
    // The updates were grown to one box, which may lie over readbacks.
    bool isGrown = false;
    size_t maxUpdates = GetLimit("svga.updateRegionComplexityLimit");
    size_t maxReadbacks = GetLimit("svga.readbackRegionComplexityLimit");

    static size_t GetLimit(const char* key) {
        // At least 1, because a region that isn't empty has at least one box and could never meet
        // a limit of 0.
        return static_cast<size_t>(std::max(1, ConfigDB_GetInt32(kMaxBoxes, "%s", key)));
    }
};
std::unique_ptr<Coalesce> coalesce;

void CheckComplexity() {
    // With a limit of 64, the 65th box turns the updates into their single bounding box. Readbacks
    // can't be grown likewise: the larger box could copy old surface pixels over what the guest
    // has just drawn. They are written out instead.
    if (miRegionBoxes(coalesce->updates).size() > coalesce->maxUpdates) {
        miRegionReset(&coalesce->updates, miRegionExtents(&coalesce->updates));
        coalesce->isGrown = true;
    }
    if (miRegionBoxes(coalesce->readbacks).size() > coalesce->maxReadbacks) {
        SVGAUpdate_FlushReadbacks();
    }
}

// A region that has run out of memory stands for everything.
void Add(miRegion* region, const miBox& box) {
    if (!miRegionOpRect(region, region, box, miUnion)) {
        const SVGAShared& svga = *svgaUser.shared;
        miRegionReset(region, {0, 0, static_cast<int32_t>(svga.Get(SVGA_REG_WIDTH)),
                               static_cast<int32_t>(svga.Get(SVGA_REG_HEIGHT))});
    }
}

enum class Direction { ToScreen, ToFrameBuffer };

// Copies what the screen shows of the region, and reports it as changed if the screen is.
void Copy(const SVGAScreen& screen, const miRegion& region, Direction direction) {
    const SVGAShared& svga = *svgaUser.shared;
    const uint32_t pitch = svga.Get(SVGA_REG_BYTES_PER_LINE);
    const uint32_t bytesPerPixel = svga.Get(SVGA_REG_BITS_PER_PIXEL) / 8;
    // The end of the last row that this screen needs, in 64 bits. With offset 0, a pitch of 7680
    // and a bottom edge of 1080 that is 8294400 bytes; if the frame buffer has fewer, nothing is
    // copied for the screen.
    const uint64_t end =
        svga.Get(SVGA_REG_FB_OFFSET) + uint64_t{pitch} * static_cast<uint32_t>(screen.GetRect().y2);
    if (screen.surface == kSVGA3dNoId || bytesPerPixel == 0 || end > svgaUser.frameBufferBytes) {
        return;
    }
    uint8_t* const frameBuffer = svgaUser.frameBuffer + svga.Get(SVGA_REG_FB_OFFSET);
    const bool toScreen = direction == Direction::ToScreen;
    const MKSLockScope lock;
    for (const miBox& box : miRegionBoxes(region)) {
        miBox local;
        miBox global;
        // `local` is relative to the screen and addresses its surface; `global` addresses the
        // frame buffer. On a screen that spans x from 1024 to 2048, a box from 1000 to 1100 gives
        // 1024 to 1100 globally and 0 to 76 locally.
        if (!Rect_ClipRelative(screen.GetRect(), box, &local, &global)) {
            continue;
        }
        const auto x = static_cast<uint32_t>(global.x1);
        const auto y = static_cast<uint32_t>(global.y1);
        const auto width = static_cast<uint32_t>(Rect_Width(local));
        const auto height = static_cast<uint32_t>(Rect_Height(local));
        const uint32_t mode =
            toScreen ? MKS_MAP_WRITE | MKS_MAP_NO_WAIT | MKS_MAP_BOX_WRITE : uint32_t{MKS_MAP_READ};
        MKSRenderImageMap map;
        mksRenderOps.active.MapImageBox(
            {screen.surface, 0, 0},
            {static_cast<uint32_t>(local.x1), static_cast<uint32_t>(local.y1), 0, width, height, 1},
            mode, &map);
        // The map begins at the box's first pixel, so its side of the copy starts at 0, 0, while
        // the frame buffer's side starts at x, y.
        if (toScreen) {
            Raster_CopyRect(map.data, map.rowPitch, frameBuffer, pitch, bytesPerPixel, x, y, 0, 0,
                            width, height);
        } else {
            Raster_CopyRect(frameBuffer, pitch, map.data, map.rowPitch, bytesPerPixel, 0, 0, x, y,
                            width, height);
        }
        mksRenderOps.active.UnmapImageBox(&map);
        // Reading back leaves the screen's picture as it was, so only the other direction is
        // damage.
        if (toScreen) {
            SVGAScreen_AddDamage(screen, local);
        }
    }
}

void CopyToAllScreens(const miRegion& region, Direction direction) {
    for (const SVGAScreen* screen : SVGAScreen_GetAll()) {
        // Other kinds of screens are skipped in both directions.
        if (screen->IsLegacy()) {
            Copy(*screen, region, direction);
        }
    }
}

}  // namespace

void SVGAUpdate_Init() { coalesce = std::make_unique<Coalesce>(); }
void SVGAUpdate_Exit() { coalesce.reset(); }

// The guest's pixels are newer than any readback owed for this box, which would otherwise
// overwrite them later.
void SVGAUpdate_AddUpdate(const miBox& box) {
    (void)miRegionOpRect(&coalesce->readbacks, &coalesce->readbacks, box, miSubtract);
    Add(&coalesce->updates, box);
    CheckComplexity();
}

void SVGAUpdate_AddReadback(const miBox& box) {
    Add(&coalesce->readbacks, box);
    (void)miRegionOpRect(&coalesce->updates, &coalesce->updates, box, miSubtract);
    // Checked after the subtraction too, since that can add boxes: a hole in the middle of one box
    // leaves four.
    CheckComplexity();
}

void SVGAUpdate_ReadbackBox(const miBox& box) {
    // Only the part that is owed inside the box is copied; the rest stays pending.
    miRegion wanted;
    (void)miRegionOpRect(&wanted, &coalesce->readbacks, box, miIntersect);
    CopyToAllScreens(wanted, Direction::ToFrameBuffer);
    (void)miRegionOpRect(&coalesce->readbacks, &coalesce->readbacks, box, miSubtract);
    CheckComplexity();
}

void SVGAUpdate_FlushUpdates() {
    if (!miRegionNotEmpty(&coalesce->updates)) {
        return;
    }
    // A grown box also covers pixels that the guest didn't draw. Where a readback is owed, the
    // frame buffer is out of date, and copying it would destroy the commands' drawing on the
    // surface. Flushing the readbacks first makes both sides equal there.
    if (std::exchange(coalesce->isGrown, false)) {
        SVGAUpdate_FlushReadbacks();
    }
    CopyToAllScreens(coalesce->updates, Direction::ToScreen);
    miRegionMakeEmpty(&coalesce->updates);
}

void SVGAUpdate_FlushReadbacks() {
    if (miRegionNotEmpty(&coalesce->readbacks)) {
        CopyToAllScreens(coalesce->readbacks, Direction::ToFrameBuffer);
        miRegionMakeEmpty(&coalesce->readbacks);
    }
}

void SVGAUpdate_FlushAll() {
    // If the updates were grown, this has already emptied the readbacks, and the second call finds
    // nothing to do.
    SVGAUpdate_FlushUpdates();
    SVGAUpdate_FlushReadbacks();
}

void SVGAUpdate_Discard() {
    miRegionMakeEmpty(&coalesce->updates);
    miRegionMakeEmpty(&coalesce->readbacks);
    // Left set, it would make the next flush of updates write out readbacks without need.
    coalesce->isGrown = false;
}

bool SVGAUpdate_IsIdle() {
    return !miRegionNotEmpty(&coalesce->updates) && !miRegionNotEmpty(&coalesce->readbacks);
}
