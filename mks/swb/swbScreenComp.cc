/*
 * Turns what the devices report into the surface that each guest screen shows. AddDamage is where
 * damage enters: it clips a box to the screen, sets the screen's bit in the shared "comp" and
 * feeds the trackers. Compose then goes through the defined screens, makes, refreshes or drops the
 * 32-bit copy of each, draws the overlays, and returns the bits. ClearDamage has to follow once
 * the frame's readers are done, or the next frame counts the same damage again; it leaves the
 * trackers alone.
 */
#include "mks/swb/swbScreenComp.h"

#include <algorithm>
#include <array>

#include "lib/panic/panic.h"
#include "lib/svga/svga3dCompat.h"
#include "mks/main/mks.h"
#include "mks/main/mksLocks.h"
#include "mks/main/mksModules.h"
#include "mks/renderers/mksRenderOps.h"
#include "mks/swb/swbDamage.h"
#include "mks/swb/swbListeners.h"

namespace {

constexpr uint32_t kMaxTrackers = 5;
constexpr int32_t kTileSize = 8;

struct Tracker {
    bool isActive = false;
    SWBDamageAlign align = SWBDamageAlign::Exact;
    uint32_t maxRects = 0;
    miRegion region;
};

struct Screen {
    bool isDefined = false;
    miBox rect = {};  // local
    miRegion damage;
    std::array<Tracker, kMaxTrackers> trackers;

    // The backing and palette surfaces are just referred to here and not destroyed; ownSurface is
    // the one that DropCopy destroys.
    uint32_t backingSurface = MKS_RENDER_NO_ID;
    uint32_t backingFormat = SVGA3D_FORMAT_INVALID;
    uint32_t paletteSurface = MKS_RENDER_NO_ID;
    uint32_t ownSurface = MKS_RENDER_NO_ID;  // the copy, while one is needed
    bool isCopyStale = false;                // as a whole, not only where there is damage
    std::array<SWBScreenOverlay, SWB_MAX_SCREEN_OVERLAYS> overlays = {};

    bool HasOverlays() const {
        return std::ranges::any_of(overlays, [](const SWBScreenOverlay& overlay) {
            return overlay.source != MKS_RENDER_NO_ID;
        });
    }
};

struct Compositor {
    std::array<Screen, SWB_MAX_SCREENS> screens;
    uint32_t changedScreens = 0;  // since the last frame
    bool isPoweredOn = false;
};
Compositor comp;

const SWBScreenOverlay kNoOverlay = {.source = MKS_RENDER_NO_ID};

Screen* GetScreen(int32_t id) {
    // A negative id becomes a large unsigned one, -1 for instance 0xFFFFFFFF, so one comparison
    // refuses both ends of the range.
    return static_cast<uint32_t>(id) < SWB_MAX_SCREENS ? &comp.screens[id] : nullptr;
}

MKSRenderImageId Image(uint32_t surface) { return {surface, 0, 0}; }

uint32_t DefineSurface(uint32_t format, const miBox& rect, MKSSurfaceClass usageClass) {
    return MKSRenderOps_DefineSurface({.format = format,
                                       .extent = {static_cast<uint32_t>(Rect_Width(rect)),
                                                  static_cast<uint32_t>(Rect_Height(rect)), 1},
                                       .usageClass = usageClass});
}

// A surface that is gone at the end of the scope.
class TemporarySurface {
  public:
    ~TemporarySurface() {
        if (id_ != MKS_RENDER_NO_ID) {
            MKSRenderOps_DestroySurface(id_);
        }
    }
    // At most once for each object: a second call would overwrite the id, and the destructor would
    // miss the first surface.
    uint32_t Define(uint32_t format, const miBox& rect) {
        return id_ = DefineSurface(format, rect, MKS_SURFACE_SCREEN_TEMP);
    }

  private:
    uint32_t id_ = MKS_RENDER_NO_ID;
};

void DropCopy(Screen* screen) {
    if (screen->ownSurface != MKS_RENDER_NO_ID) {
        MKSRenderOps_DestroySurface(screen->ownSurface);
        screen->ownSurface = MKS_RENDER_NO_ID;
    }
}

void DropSurfaces(Screen* screen) {
    DropCopy(screen);
    screen->backingSurface = MKS_RENDER_NO_ID;
    screen->backingFormat = SVGA3D_FORMAT_INVALID;
}

bool IsPlain(uint32_t format) { return SVGA3dFormat_IsBlockCompatible(format, SVGA3D_X8R8G8B8); }

}  // namespace

// ---- Screens ----------------------------------------------------------------------------------

void SWBScreenComp_PowerOn() {
    MKS_LogArea(mks.config.logLevelSWB, 1, "SWBScreenComp: Powering on SWBScreenComp\n");
    comp = {};
    for (Screen& screen : comp.screens) {
        // Value initialisation sets "source" to 0, but an empty slot is told by MKS_RENDER_NO_ID,
        // so every slot gets that explicitly.
        screen.overlays.fill(kNoOverlay);
    }
    comp.isPoweredOn = true;
}

void SWBScreenComp_PowerOff() {
    comp.changedScreens = 0;
    comp.isPoweredOn = false;
}

MKS_MODULE_ROW(20, "SWBScreenComp", .powerOn = SWBScreenComp_PowerOn,
               .powerOff = SWBScreenComp_PowerOff);

// A mere move leaves local coordinates as they were, so surfaces, damage and overlays stay. A
// definition or a new size drops the surfaces and damages the whole screen, but keeps the
// overlays; a destruction clears those too.
void SWBScreenComp_ScreenChanged(const SWBScreen& definition, uint32_t changes) {
    if (!(changes & (SWB_SCREEN_DEFINED | SWB_SCREEN_DESTROYED | SWB_SCREEN_RESIZED))) {
        return;
    }
    Screen& screen = comp.screens[definition.id];
    DropSurfaces(&screen);
    miRegionMakeEmpty(&screen.damage);
    for (Tracker& tracker : screen.trackers) {
        miRegionMakeEmpty(&tracker.region);
    }
    screen.isDefined = definition.isDefined;
    if (screen.isDefined) {
        // Must come before the damage, which is clipped to it: with the old rectangle, a screen
        // grown from 48 to 60 lines would miss the last 12.
        screen.rect = SWBScreen_GetLocalRect(definition);
        SWBScreenComp_DamageScreen(definition.id);
        return;
    }
    for (uint32_t slot = 0; slot < SWB_MAX_SCREEN_OVERLAYS; slot++) {
        SWBScreenComp_ClearOverlay(definition.id, slot);
    }
    screen.rect = {};
    // ClearOverlay damages the place of an overlay it removes, which sets the bit. So the bit is
    // cleared last, and Compose doesn't report a screen that is gone.
    comp.changedScreens &= ~(1u << definition.id);
}

void SWBScreenComp_SetBackingSurface(int32_t id, uint32_t surface) {
    Screen* screen = GetScreen(id);
    if (!screen) {
        return;
    }
    const MKSRenderSurface* record = MKSRenderOps_GetSurface(surface);
    VERIFY(record || surface == MKS_RENDER_NO_ID);
    screen->backingSurface = surface;
    screen->backingFormat = record ? record->format : uint32_t{SVGA3D_FORMAT_INVALID};
    // An existing copy still shows the former surface, and the damage needn't cover all the
    // difference.
    screen->isCopyStale = true;
}

void SWBScreenComp_SetPalette(int32_t id, uint32_t paletteSurface) {
    if (Screen* screen = GetScreen(id); screen && screen->paletteSurface != paletteSurface) {
        screen->paletteSurface = paletteSurface;
        screen->isCopyStale = true;
    }
}

bool SWBScreenComp_IsDefined(int32_t id) {
    const Screen* screen = GetScreen(id);
    return screen && screen->isDefined;
}

// The copy goes first, as it holds the overlays or the converted colours. After the last overlay
// is cleared, it is still the answer until the next ComposeScreen drops it.
uint32_t SWBScreenComp_GetPresentSurface(int32_t id) {
    const Screen* screen = GetScreen(id);
    if (!screen) {
        return MKS_RENDER_NO_ID;
    }
    // Other formats have a picture from the next frame on.
    const uint32_t backing =
        IsPlain(screen->backingFormat) ? screen->backingSurface : MKS_RENDER_NO_ID;
    return screen->ownSurface != MKS_RENDER_NO_ID ? screen->ownSurface : backing;
}

uint32_t SWBScreenComp_GetBackingSurface(int32_t id) {
    const Screen* screen = GetScreen(id);
    return screen ? screen->backingSurface : MKS_RENDER_NO_ID;
}

void SWBScreenComp_ResetSurfaces() {
    if (comp.isPoweredOn) {
        for (Screen& screen : comp.screens) {
            DropSurfaces(&screen);
        }
    }
}

// ---- Damage -----------------------------------------------------------------------------------

void SWBScreenComp_AddDamage(int32_t id, const miBox& box) {
    Screen* screen = GetScreen(id);
    miBox visible;
    // A box wholly outside doesn't even set the changed bit. What passes is inside the screen, as
    // the unsigned casts in CopyBacking need.
    if (!screen || !Rect_Intersect(&visible, box, screen->rect)) {
        return;
    }
    comp.changedScreens |= 1u << id;
    SWBDamage_Add(&screen->damage, visible,
                  static_cast<uint32_t>(mks.config.screenRegionComplexityLimit), screen->rect);
    for (Tracker& tracker : screen->trackers) {
        if (!tracker.isActive) {
            continue;
        }
        miBox part = visible;
        if (tracker.align == SWBDamageAlign::To8Pixels) {
            // Rounding out to tiles may pass the screen's edge, hence the second clipping: on a
            // screen of 200 by 100, {197, 97, 200, 100} grows to {192, 96, 200, 104} and ends as
            // {192, 96, 200, 100}.
            Rect_Intersect(&part, SWBDamage_Align(visible, kTileSize), screen->rect);
        }
        SWBDamage_Add(&tracker.region, part, tracker.maxRects, screen->rect);
    }
}

void SWBScreenComp_DamageScreen(int32_t id) {
    if (const Screen* screen = GetScreen(id)) {
        SWBScreenComp_AddDamage(id, screen->rect);
    }
}

void SWBScreenComp_DamageAll() {
    for (uint32_t id = 0; id < SWB_MAX_SCREENS; id++) {
        SWBScreenComp_DamageScreen(static_cast<int32_t>(id));
    }
}

int32_t SWBScreenComp_AddTracker(int32_t id, SWBDamageAlign align, uint32_t maxRects) {
    Screen* screen = GetScreen(id);
    // The first free slot is taken, so the number of a removed tracker is given out again. The new
    // tracker starts empty, without the damage reported before. A null screen skips the loop.
    for (uint32_t i = 0; screen && i < kMaxTrackers; i++) {
        if (Tracker& tracker = screen->trackers[i]; !tracker.isActive) {
            tracker = {.isActive = true, .align = align, .maxRects = maxRects, .region = {}};
            return static_cast<int32_t>(i);
        }
    }
    return -1;
}

// This and the next two calls index with at(), which throws when a number is out of range. The -1
// of a failed AddTracker must not get here.
void SWBScreenComp_RemoveTracker(int32_t id, int32_t tracker) {
    comp.screens.at(id).trackers.at(tracker) = {};
}

const miRegion& SWBScreenComp_GetTrackerRegion(int32_t id, int32_t tracker) {
    return comp.screens.at(id).trackers.at(tracker).region;
}

void SWBScreenComp_ClearTracker(int32_t id, int32_t tracker) {
    miRegionMakeEmpty(&comp.screens.at(id).trackers.at(tracker).region);
}

const miRegion& SWBScreenComp_GetDamage(int32_t id) {
    // Gives a bad id something to refer to. For a real screen the reference is to the live region,
    // which AddDamage and ClearDamage go on changing.
    static const miRegion kNone;
    const Screen* screen = GetScreen(id);
    return screen ? screen->damage : kNone;
}

void SWBScreenComp_ClearDamage() {
    for (Screen& screen : comp.screens) {
        miRegionMakeEmpty(&screen.damage);
    }
    comp.changedScreens = 0;
}

// ---- Overlays ---------------------------------------------------------------------------------

void SWBScreenComp_SetOverlay(int32_t id, uint32_t slot, const SWBScreenOverlay& overlay) {
    Screen* screen = GetScreen(id);
    if (!screen || slot >= SWB_MAX_SCREEN_OVERLAYS) {
        return;
    }
    SWBScreenOverlay& stored = screen->overlays[slot];
    if (stored.source != MKS_RENDER_NO_ID) {
        // The former place must be shown again without the overlay, so it is damaged before the
        // slot is overwritten. The new place needs nothing here: DrawOverlay damages what it
        // draws.
        SWBScreenComp_AddDamage(id, stored.destRect);
    }
    stored = overlay;
}

void SWBScreenComp_ClearOverlay(int32_t id, uint32_t slot) {
    SWBScreenComp_SetOverlay(id, slot, kNoOverlay);
}

void SWBScreenComp_ClearAllOverlays() {
    for (uint32_t id = 0; id < SWB_MAX_SCREENS; id++) {
        for (uint32_t slot = 0; slot < SWB_MAX_SCREEN_OVERLAYS; slot++) {
            SWBScreenComp_ClearOverlay(static_cast<int32_t>(id), slot);
        }
    }
}

// ---- Composition ------------------------------------------------------------------------------

namespace {

// Both surfaces use the same coordinates, as the copy has the screen's size. With 8-bit colours
// and no palette nothing is drawn; SetPalette then marks the copy stale, so the whole picture
// follows.
void CopyBacking(const Screen& screen, const miBox& box) {
    const auto x = static_cast<uint32_t>(box.x1);
    const auto y = static_cast<uint32_t>(box.y1);
    const auto width = static_cast<uint32_t>(Rect_Width(box));
    const auto height = static_cast<uint32_t>(Rect_Height(box));
    if (screen.backingFormat != SVGA3D_P8) {
        mksRenderOps.active.SurfaceCopy(Image(screen.backingSurface), Image(screen.ownSurface),
                                        {x, y, 0, width, height, 1, x, y, 0});
    } else if (screen.paletteSurface != MKS_RENDER_NO_ID) {
        mksRenderOps.active.PaletteBlit(Image(screen.backingSurface), Image(screen.paletteSurface),
                                        Image(screen.ownSurface), {x, y, width, height, x, y});
    }
}

// Draws the part `piece` of an overlay whose picture has the size of its place on the screen.
void DrawPiece(const Screen& screen, const SWBScreenOverlay& overlay, uint32_t source,
               uint32_t format, miPoint sourceOrigin, const miBox& piece) {
    // The piece's offset within destRect is also its offset within the picture. An overlay at x =
    // -4, whose picture starts at 2, is cut at the screen's edge 0 and so is read from 2 + 0 -
    // (-4) = 6.
    const miPoint from = {sourceOrigin.x + piece.x1 - overlay.destRect.x1,
                          sourceOrigin.y + piece.y1 - overlay.destRect.y1};
    const auto width = static_cast<uint32_t>(Rect_Width(piece));
    const auto height = static_cast<uint32_t>(Rect_Height(piece));
    const MKSRenderBox srcBox = {
        static_cast<uint32_t>(from.x), static_cast<uint32_t>(from.y), 0, width, height, 1};
    const MKSRenderBox dstBox = {
        static_cast<uint32_t>(piece.x1), static_cast<uint32_t>(piece.y1), 0, width, height, 1};
    // The key is tested before the format, so a keyed overlay isn't alpha blended. The backing
    // surface supplies the key colours, since lower slots may already be drawn into the copy.
    if (overlay.colorKey != -1) {
        mksRenderOps.active.ColorKeyBlit(Image(screen.ownSurface), Image(screen.backingSurface),
                                         Image(source), static_cast<uint32_t>(overlay.colorKey),
                                         from, piece);
    } else if (format == SVGA3D_A8R8G8B8) {
        mksRenderOps.active.BasicAlphaBlend(Image(source), Image(screen.ownSurface), 1, srcBox,
                                            dstBox);
    } else {
        mksRenderOps.active.SurfaceCopy(
            Image(source), Image(screen.ownSurface),
            {dstBox.x, dstBox.y, 0, width, height, 1, srcBox.x, srcBox.y, 0});
    }
}

// Brings the picture to a usable format, then to the size of destRect, each through a temporary
// surface where needed. After that DrawPiece can cut it by offsets alone, without fractions of
// source pixels.
void DrawOverlay(int32_t id, const SWBScreenOverlay& overlay) {
    const Screen& screen = comp.screens[id];
    miBox visible;
    if (!Rect_Intersect(&visible, overlay.destRect, screen.rect) ||
        Rect_IsEmpty(overlay.sourceRect)) {
        return;
    }
    uint32_t source = overlay.source;
    const MKSRenderSurface* record = MKSRenderOps_GetSurface(source);
    uint32_t format = record->format;
    TemporarySurface converted;
    if (!IsPlain(format) && !SVGA3dFormat_IsBlockCompatible(format, SVGA3D_A8R8G8B8)) {
        const Svga3dExtent extent = record->extent;
        format = SVGA3D_X8R8G8B8;
        source = converted.Define(format, {0, 0, static_cast<int32_t>(extent.width),
                                           static_cast<int32_t>(extent.height)});
        mksRenderOps.active.SurfaceCopy(Image(overlay.source), Image(source),
                                        {0, 0, 0, extent.width, extent.height, 1, 0, 0, 0});
    }
    miPoint origin = {overlay.sourceRect.x1, overlay.sourceRect.y1};
    TemporarySurface scaled;
    if (!Rect_SameSize(overlay.sourceRect, overlay.destRect)) {
        // The whole picture is scaled, even when part of it is hidden, and pieces are then counted
        // from the temporary surface's corner.
        const miBox size = {0, 0, Rect_Width(overlay.destRect), Rect_Height(overlay.destRect)};
        const uint32_t target = scaled.Define(format, size);
        MKSRenderOps_BlitRect(Image(source), Image(target), overlay.sourceRect, size, 1);
        source = target;
        origin = {0, 0};
    }
    const auto draw = [&](const miBox& piece) {
        DrawPiece(screen, overlay, source, format, origin, piece);
        // Done in each frame, so a screen with a visible overlay counts as changed even when the
        // guest has drawn nothing.
        SWBScreenComp_AddDamage(id, piece);
    };
    if (!overlay.clip) {
        draw(visible);
        return;
    }
    // Clip boxes are in the screen's coordinates, not the overlay's. An empty list draws nothing,
    // unlike a null one.
    for (const miBox& clip : *overlay.clip) {
        if (miBox piece; Rect_Intersect(&piece, visible, clip)) {
            draw(piece);
        }
    }
}

void ComposeScreen(int32_t id) {
    Screen& screen = comp.screens[id];
    const bool hasOverlays = screen.HasOverlays();
    // Without a backing surface there is no picture, overlays or not; a plain one without overlays
    // is shown itself. Either way an earlier copy must go, or GetPresentSurface would still prefer
    // it.
    if (screen.backingFormat == SVGA3D_FORMAT_INVALID ||
        (!hasOverlays && IsPlain(screen.backingFormat))) {
        DropCopy(&screen);
        return;
    }
    if (screen.ownSurface == MKS_RENDER_NO_ID) {
        screen.ownSurface = DefineSurface(SVGA3D_X8R8G8B8, screen.rect, MKS_SURFACE_SCREEN_COMP);
        screen.isCopyStale = true;
    }
    // Overlays are drawn anew in each frame, and what was behind them may show.
    if (screen.isCopyStale || hasOverlays) {
        CopyBacking(screen, screen.rect);
        screen.isCopyStale = false;
    } else {
        for (const miBox& box : miRegionBoxes(screen.damage)) {
            CopyBacking(screen, box);
        }
    }
    if (hasOverlays) {
        const ExclLockScope lock(mksLocks.mksScreenBufferLock);
        // Slots are drawn in ascending order, so where two overlap the higher one ends on top.
        for (const SWBScreenOverlay& overlay : screen.overlays) {
            if (overlay.source != MKS_RENDER_NO_ID) {
                DrawOverlay(id, overlay);
            }
        }
    }
}

}  // namespace

uint32_t SWBScreenComp_Compose() {
    if (!comp.isPoweredOn) {
        return 0;
    }
    for (uint32_t id = 0; id < SWB_MAX_SCREENS; id++) {
        if (comp.screens[id].isDefined) {
            ComposeScreen(static_cast<int32_t>(id));
        }
    }
    // Read after the loop, as drawing overlays sets bits too. They stay set until ClearDamage, so
    // a second call without it returns them again.
    return comp.changedScreens;
}
