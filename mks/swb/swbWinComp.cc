/*
 * Composes what each rendering window shows from the guest's screens, the overlays, the debug text
 * and the pointer, and hands it to HWinMux_PresentWindow. Notifications about windows, screens and
 * the pointer mostly just mark things in a window's Entry as damaged or stale; SWBWinComp_Compose
 * later does the drawing. Damage passes through two stages: `damage` must be drawn again, and then
 * joins `presentDamage`, which stays until a present succeeds. A window that shows exactly one
 * unscaled screen with nothing over it has no surface of its own and presents the screen's. The
 * shared state is in `comp`, whose entries exist only while the module is powered on and a
 * renderer runs.
 */
#include "mks/swb/swbWinComp.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "lib/svga/sFont.h"
#include "mks/main/mks.h"
#include "mks/main/mksFrame.h"
#include "mks/main/mksModules.h"
#include "mks/renderers/mksRenderOps.h"
#include "mks/swb/hwinMuxMain.h"
#include "mks/swb/renderMain.h"
#include "mks/swb/swbCursor.h"
#include "mks/swb/swbDamage.h"
#include "mks/swb/swbInt.h"
#include "mks/swb/swbListeners.h"
#include "mks/swb/swbScreenComp.h"

namespace {

// Opaque, since a window with a clip has a surface with alpha, where places without a screen must
// still be black and not see-through.
constexpr uint32_t kBlack = 0xFF000000;
constexpr uint32_t kTransparent = 0;
constexpr int32_t kTileSize = 8;
// The least time between two presents of a window that limits its refresh rate: 50'000 us allow
// fewer than 20 a second, 200'000 us fewer than 5.
constexpr int64_t kFastPresentUs = 50'000;
constexpr int64_t kSlowPresentUs = 200'000;
constexpr uint32_t kNearest = 0;
// Intersecting with it removes negative coordinates, which must happen before ToBox makes them
// unsigned.
constexpr miBox kPicture = {0, 0, INT32_MAX, INT32_MAX};  // where pixels have coordinates
constexpr uint32_t kOwnAlpha = 1;                         // for BasicAlphaBlend

// ---- Surfaces ---------------------------------------------------------------------------------

class Surface {
  public:
    Surface() = default;
    Surface(uint32_t format, uint32_t width, uint32_t height)
        : id_(MKSRenderOps_DefineSurface({.format = format,
                                          .extent = {width, height, 1},
                                          .usageClass = MKS_SURFACE_WIN_COMP})) {}
    // `pixels` holds the rows without gaps, at least width * height values. They are copied row by
    // row because the mapped image's rowPitch can be larger than a row.
    Surface(uint32_t format, uint32_t width, uint32_t height, const std::vector<uint32_t>& pixels)
        : Surface(format, width, height) {
        MKSRenderImageMap map;
        mksRenderOps.active.MapImage(Image(), MKS_MAP_WRITE | MKS_MAP_DISCARD, &map);
        for (uint32_t y = 0; y < height; y++) {
            memcpy(map.data + size_t{y} * map.rowPitch, &pixels[size_t{y} * width],
                   size_t{width} * sizeof(uint32_t));
        }
        mksRenderOps.active.UnmapImage(&map);
    }
    Surface(Surface&& other) noexcept : id_(std::exchange(other.id_, MKS_RENDER_NO_ID)) {}
    // The old surface goes to `other`. In `surface = {}` that is a temporary, which destroys it at
    // the end of the statement.
    Surface& operator=(Surface&& other) noexcept {
        std::swap(id_, other.id_);
        return *this;
    }
    ~Surface() {
        if (id_ != MKS_RENDER_NO_ID) {
            MKSRenderOps_DestroySurface(id_);
        }
    }

    explicit operator bool() const { return id_ != MKS_RENDER_NO_ID; }
    uint32_t Id() const { return id_; }
    MKSRenderImageId Image() const { return {id_, 0, 0}; }

  private:
    uint32_t id_ = MKS_RENDER_NO_ID;
};

// The rectangle must have been cut to coordinates from zero up: an x1 of -1 would turn into
// 4294967295.
MKSRenderBox ToBox(const miBox& rect) {
    return {static_cast<uint32_t>(rect.x1),          static_cast<uint32_t>(rect.y1),           0,
            static_cast<uint32_t>(Rect_Width(rect)), static_cast<uint32_t>(Rect_Height(rect)), 1};
}

void Fill(const Surface& surface, const miBox& rect, uint32_t color) {
    const MKSRenderBox box = ToBox(rect);
    mksRenderOps.active.FillRect(surface.Image(), color, {box.x, box.y, box.width, box.height});
}

// ---- Entries ----------------------------------------------------------------------------------

struct Overlay {
    Surface surface;
    // Empty while the overlay isn't drawn. DrawWindow damages this place before it draws the
    // overlay anew, perhaps elsewhere.
    miBox drawnRect = {};
};

struct CursorImage {
    // Set once `scaled` has been decided, as null is a valid outcome there.
    // SWBWinComp_CursorChanged resets the whole struct, so that the image and the surfaces made
    // from it can't differ.
    bool isReady = false;
    std::unique_ptr<RasterCursor> scaled;  // null: the guest's own
    std::array<Surface, 2> surfaces;       // with alpha one, else the AND and the XOR plane

    const RasterCursor& Get() const { return scaled ? *scaled : *SWBCursor_GetDefinition(); }
};

// All that is kept for one window. DefineEntry replaces it as a whole when the window's shape
// changes, so whatever must outlast that belongs in Compositor.
struct Entry {
    miRegion damage;         // what must be drawn again, in host pixels
    miRegion presentDamage;  // what must be shown again

    // The window's picture while that is drawn here; none while it shows a screen's own surface.
    Surface surface;
    bool isScaled = false;
    bool hasWholeScale = true;  // each pixel of the guest becomes a whole number of the host's

    // Not the same as a `clip` with something in it: if all boxes of the window's clip miss the
    // destination, `clip` is empty while this is true, and the whole window is transparent.
    bool hasClip = false;
    miRegion clip;
    CursorImage cursor;
    miBox cursorRect = {};  // where it is drawn now
    std::array<Overlay, SWB_NUM_OVERLAYS> overlays;
    bool isTopStale = true;  // what is drawn over the screens has changed
    miBox debugRect = {};
    int64_t lastPresentUs = 0;
};

struct Compositor {
    bool isPoweredOn = false;
    bool isSuspended = false;                // there is no renderer
    bool showsCursor = false;                // in windows without a choice of their own
    // Kept apart from the entries, so that a choice survives a new shape or another renderer. It
    // goes when the window is destroyed.
    std::map<uint32_t, bool> cursorChoices;  // by window id
    int64_t presentIntervalUs = kSlowPresentUs;
    // The index is the id, with null where there is no window. Entries are held by pointer, so
    // growing the vector doesn't move them.
    std::vector<std::unique_ptr<Entry>> entries;  // by window id
    Surface font;
};
// Never destroyed: the surfaces of a process that ends go with the renderer.
Compositor& comp = *new Compositor;

// Null for an unknown or destroyed window, and for all windows while the renderer is stopped.
// Callers use that as their check for both.
Entry* GetEntry(uint32_t id) { return id < comp.entries.size() ? comp.entries[id].get() : nullptr; }

// The window's flag is a precondition that no choice overrides. After it comes the window's own
// choice, and only without one the general setting.
bool ShowsCursor(const SWBWindow& window) {
    const auto choice = comp.cursorChoices.find(window.id);
    return window.flags & SWB_WINDOW_ENABLE_MOUSE &&
           (choice != comp.cursorChoices.end() ? choice->second : comp.showsCursor);
}

bool IsRendering(const SWBWindow& window) { return window.flags & SWB_WINDOW_IS_RENDERING; }

// The box is cut to the window after it has been aligned to tiles, so that alignment can't carry
// damage out of the window. Fill relies on this: it draws the boxes that remain without cutting
// them again.
void AddDamage(const SWBWindow& window, Entry* entry, const miBox& box) {
    const miBox host = SWBWindow_GetHostRect(window);
    if (miBox part; Rect_Intersect(&part, SWBDamage_Align(box, kTileSize), host)) {
        SWBDamage_Add(&entry->damage, part,
                      static_cast<uint32_t>(mks.config.windowRegionComplexityLimit), host);
    }
}

void DamageWindow(const SWBWindow& window, Entry* entry) {
    AddDamage(window, entry, SWBWindow_GetHostRect(window));
}

void AddPresentDamage(const SWBWindow& window, Entry* entry, const miBox& box) {
    SWBDamage_Add(&entry->presentDamage, box,
                  static_cast<uint32_t>(mks.config.windowRegionComplexityLimit),
                  SWBWindow_GetHostRect(window));
}

void LoadOverlays(const SWBWindow& window, Entry* entry) {
    for (uint32_t i = 0; i < SWB_NUM_OVERLAYS; i++) {
        // This has to come before the assignment below, which empties drawnRect: the place of the
        // old bitmap would otherwise never be drawn over.
        AddDamage(window, entry, entry->overlays[i].drawnRect);
        const SWBOverlayBitmap* bitmap = window.overlayBitmaps[i].get();
        entry->overlays[i] = {
            bitmap ? Surface(SVGA3D_A8R8G8B8, bitmap->width, bitmap->height, bitmap->pixels)
                   : Surface()};
    }
    entry->isTopStale = true;
}

void SetClip(const SWBWindow& window, Entry* entry) {
    // The surface's format depends on hasClip, so ChooseSurface must make a new one. It then also
    // damages the whole window.
    entry->surface = {};
    miRegionMakeEmpty(&entry->clip);
    entry->hasClip = window.clipRegion && !window.clipRegion->empty();
    if (!entry->hasClip) {
        return;
    }
    const miBox dest = SWBWindow_GetScaledDestRect(window);
    for (const miBox& box : *window.clipRegion) {
        // The clip comes in the window's unscaled coordinates. It is kept in host pixels, cut to
        // the destination, so that DrawScreens can subtract it directly.
        if (miBox part; Rect_Intersect(&part, SWBWindow_ScaleRect(window, box), dest)) {
            miRegionOpRect(&entry->clip, &entry->clip, part, miUnion);
        }
    }
}

void DefineEntry(const SWBWindow& window) {
    if (window.id >= comp.entries.size()) {
        comp.entries.resize(window.id + 1);
    }
    auto entry = std::make_unique<Entry>();
    const miBox dest = SWBWindow_GetScaledDestRect(window);
    // An empty source counts as one pixel, which keeps the remainders below from dividing by zero.
    const int32_t width = std::max(1, Rect_Width(window.sourceRect));
    const int32_t height = std::max(1, Rect_Height(window.sourceRect));
    entry->isScaled = Rect_Width(dest) != width || Rect_Height(dest) != height;
    // Each axis counts by itself: 640x480 shown at 1280x960 or 1280x480 has a whole scale, while
    // 960x720 leaves remainders of 320 and 240. This decides between sharp copies and the
    // smoothing path in DrawPiece.
    entry->hasWholeScale = Rect_Width(dest) % width == 0 && Rect_Height(dest) % height == 0;
    LoadOverlays(window, entry.get());
    SetClip(window, entry.get());
    DamageWindow(window, entry.get());
    // Replaces any earlier entry, whose surfaces are destroyed here.
    comp.entries[window.id] = std::move(entry);
}

void DefineAllEntries() {
    for (const uint32_t id : SWBWindow_GetIdSet()) {
        DefineEntry(*SWBWindow_Get(id));
    }
    comp.presentIntervalUs = mksRenderOps.active.QueryFeature(MKS_FEATURE_FAST_PRESENT)
                                 ? kFastPresentUs
                                 : kSlowPresentUs;
}

void UpdateWatching() {
    MKSFrame_SetWatching(MKSFrameWatcher::Windows, swb.numRenderingWindows != 0);
}

}  // namespace

void SWBWinComp_PowerOn() {
    MKS_LogArea(mks.config.logLevelSWB, 1, "SWBWinComp: Powering on SWBWinComp\n");
    // Drops what an earlier session left, isSuspended and the cursor choices included. It must
    // come before DefineAllEntries, which fills the entries.
    comp = {};
    comp.isPoweredOn = true;
    DefineAllEntries();
    UpdateWatching();
}

void SWBWinComp_PowerOff() { comp = {}; }

MKS_MODULE_ROW(17, "SWBWinComp", .powerOn = SWBWinComp_PowerOn, .powerOff = SWBWinComp_PowerOff);

// The surfaces have to go while the renderer can still destroy them. isSuspended then keeps
// SWBWinComp_WindowChanged from making new entries; cursor choices stay, as they need no renderer.
void SWBWinComp_RendererStopping() {
    comp.isSuspended = true;
    comp.entries.clear();
    comp.font = {};
}

void SWBWinComp_RendererStarted() {
    // Without power there is nothing to restore: SWBWinComp_PowerOn makes the entries itself. With
    // it, each window starts over, fully damaged.
    if (comp.isPoweredOn) {
        comp.isSuspended = false;
        DefineAllEntries();
    }
}

// ---- Changes ----------------------------------------------------------------------------------

void SWBWinComp_WindowChanged(const SWBWindow& window, uint32_t changes) {
    if (!comp.isPoweredOn) {
        return;
    }
    // This and the cursor choice don't depend on a renderer, so they are brought up to date even
    // while suspended. Otherwise a window destroyed in that time would leave its choice to a later
    // one with the same id.
    UpdateWatching();
    if (changes & SWB_WINDOW_DESTROYED) {
        comp.cursorChoices.erase(window.id);
    }
    if (comp.isSuspended) {
        return;
    }
    Entry* entry = GetEntry(window.id);
    if (changes & SWB_WINDOW_DESTROYED) {
        if (entry) {
            comp.entries[window.id].reset();
        }
        return;
    }
    constexpr uint32_t kShapeChanges =
        SWB_WINDOW_DEFINED | SWB_WINDOW_SOURCE_RECT | SWB_WINDOW_DEST | SWB_WINDOW_HOST;
    // A new shape changes the scale, the clip in host pixels and the surface's size, so the entry
    // is rebuilt rather than adjusted. A missing entry is made here too.
    if (changes & kShapeChanges || !entry) {
        DefineEntry(window);
        MKSFrame_Request();
        return;
    }
    if (changes & (SWB_WINDOW_OVERLAY_BITMAP | SWB_WINDOW_OVERLAY_RECT)) {
        LoadOverlays(window, entry);
    }
    if (changes & SWB_WINDOW_CLIP) {
        SetClip(window, entry);
    }
    // While a window isn't rendering, Compose passes it by and changes of the screens aren't added
    // to its damage. When it starts again, all of it has to be drawn.
    if (changes & (SWB_WINDOW_CLIP | SWB_WINDOW_SOURCE_SCREEN | SWB_WINDOW_RENDERING)) {
        DamageWindow(window, entry);
    }
    MKSFrame_Request();
}

// Every window is damaged, since a screen that came, went or moved can uncover black places or
// other screens in any of them. Other changes, such as of the primary screen, leave the pictures
// as they are.
void SWBWinComp_ScreenChanged(uint32_t changes) {
    if (changes &
        (SWB_SCREEN_DEFINED | SWB_SCREEN_DESTROYED | SWB_SCREEN_RESIZED | SWB_SCREEN_MOVED)) {
        for (const uint32_t id : SWBWindow_GetIdSet()) {
            if (Entry* entry = GetEntry(id)) {
                DamageWindow(*SWBWindow_Get(id), entry);
            }
        }
    }
}

// The picture itself is still valid, so this adds to what must be shown again and draws nothing.
void SWBWinComp_ExposeRect(const SWBWindow& window, const miBox& rect) {
    Entry* entry = GetEntry(window.id);
    if (miBox part; entry && Rect_Intersect(&part, rect, SWBWindow_GetScaledDestRect(window))) {
        AddPresentDamage(window, entry, part);
        MKSFrame_Request();
    }
}

// The last call wins: a general setting forgets the choices of single windows, and a later choice
// overrides it again. Nothing is marked here, because ComposeWindow asks for the pointer's place
// each time and compares it with cursorRect.
void SWBWinComp_SetShowCursor(bool isShown, uint32_t windowId) {
    if (windowId != SWB_NO_WINDOW) {
        comp.cursorChoices[windowId] = isShown;
    } else {
        comp.showsCursor = isShown;
        comp.cursorChoices.clear();
    }
}

void SWBWinComp_CursorChanged() {
    for (const auto& entry : comp.entries) {
        if (entry) {
            entry->cursor = {};
            // Needed besides the place: a new image with the same size and hot spot gives the same
            // cursorRect, and ComposeWindow would see no difference.
            entry->isTopStale = true;
        }
    }
}

// ---- What lies over the screens ---------------------------------------------------------------

namespace {

// Where the pointer belongs in the window's picture; empty when it isn't drawn.
miBox PlaceCursor(const SWBWindow& window, Entry* entry) {
    const std::optional<miBox> source = SWBWindow_GetGlobalSourceRect(window);
    if (!source || !ShowsCursor(window) || !SWBCursor_IsVisible()) {
        return {};
    }
    // Scaled at first use and then kept until the pointer's image or the window's shape changes.
    if (!entry->cursor.isReady) {
        entry->cursor.scaled =
            SWBCursorImage_Scale(*SWBCursor_GetDefinition(), SWBCursor_GetWindowScale(&window));
        entry->cursor.isReady = true;
    }
    const SWBCursorPosition position = SWBCursor_GetPosition();
    miPoint point = {position.x, position.y};
    // The position is relative to its screen, while the window's source is global. If there is no
    // such screen, the point is used as it is.
    if (const SWBScreen* screen = SWBScreen_Get(position.screenId)) {
        point = SWBScreen_LocalToGlobal(*screen, point);
    }
    point = Rect_MapPointScaled(*source, SWBWindow_GetScaledDestRect(window), point,
                                RectLastPixel::LastToLast);
    const RasterCursor& image = entry->cursor.Get();
    const miPoint hotSpot = {static_cast<int32_t>(image.hotSpotX),
                             static_cast<int32_t>(image.hotSpotY)};
    // The image's corner is the point less the hot spot: a pointer at 100 with its hot spot at 3
    // starts at 97.
    const miPoint corner = Rect_MapPoint({hotSpot.x, hotSpot.y, 0, 0}, {}, point);
    miBox rect;
    // A rectangle that touches the window is returned uncut, even with a negative corner.
    // DrawCursor needs the true corner to find which part of the image is visible.
    return Rect_SetXYWHClamped(&rect, corner.x, corner.y, static_cast<int32_t>(image.width),
                               static_cast<int32_t>(image.height)) &&
                   Rect_Intersect(nullptr, rect, SWBWindow_GetHostRect(window))
               ? rect
               : miBox{};
}

void DrawCursor(const SWBWindow& window, Entry* entry) {
    miBox visible;
    if (!Rect_Intersect(&visible, entry->cursorRect, SWBWindow_GetHostRect(window))) {
        return;
    }
    const RasterCursor& image = entry->cursor.Get();
    auto& surfaces = entry->cursor.surfaces;
    const bool hasAlpha = image.type == RasterCursorType::Alpha;
    // Made once for each image and reused for later moves. Only a pointer without alpha fills the
    // second surface.
    if (!surfaces[0] && hasAlpha) {
        surfaces[0] = Surface(SVGA3D_A8R8G8B8, image.width, image.height, image.pixels);
    } else if (!surfaces[0]) {
        surfaces[0] = Surface(SVGA3D_X8R8G8B8, image.width, image.height, image.andPlane);
        surfaces[1] = Surface(SVGA3D_X8R8G8B8, image.width, image.height, image.xorPlane);
    }
    const MKSRenderBox to = ToBox(visible);
    MKSRenderBox from = to;
    // Skips what lies outside the window: with cursorRect starting at -5 and the visible part at
    // 0, copying starts at column 5 of the image.
    from.x = static_cast<uint32_t>(visible.x1 - entry->cursorRect.x1);
    from.y = static_cast<uint32_t>(visible.y1 - entry->cursorRect.y1);
    if (hasAlpha) {
        mksRenderOps.active.BasicAlphaBlend(surfaces[0].Image(), entry->surface.Image(), kOwnAlpha,
                                            from, to);
    } else {
        const MKSRenderCopyBox box = {to.x,     to.y,   0,      to.width, to.height,
                                      to.depth, from.x, from.y, 0};
        // AND has to come before XOR. An AND of ones keeps the picture and zeros clear it; XOR
        // then sets the colour, or inverts the picture where it was kept. The other way round, the
        // AND would erase the pointer's colours.
        mksRenderOps.active.BasicBitBlt(surfaces[0].Image(), entry->surface.Image(), MKS_BITBLT_AND,
                                        box);
        mksRenderOps.active.BasicBitBlt(surfaces[1].Image(), entry->surface.Image(), MKS_BITBLT_XOR,
                                        box);
    }
    AddPresentDamage(window, entry, visible);
}

// DrawWindow calls this twice, before and after DrawCursor, so that each overlay ends up on its
// side of the pointer.
void DrawOverlays(const SWBWindow& window, Entry* entry, bool aboveMouse) {
    const miBox host = SWBWindow_GetHostRect(window);
    for (uint32_t i = 0; i < SWB_NUM_OVERLAYS; i++) {
        const SWBWindowOverlay& definition = window.overlays[i];
        Overlay& overlay = entry->overlays[i];
        if (!overlay.surface || definition.aboveMouse != aboveMouse) {
            continue;
        }
        // Overlays aren't scaled: the user interface supplies them in the right size.
        const miBox rect = SWBWindow_ScaleRect(window, definition.destRect);
        const SWBOverlayBitmap& bitmap = *window.overlayBitmaps[i];
        const MKSRenderBox to = ToBox(rect);
        // An overlay that sticks out of the window or has another size than its bitmap is left
        // out, and its drawnRect stays empty. If the window doubles sizes, a destination 100 wide
        // needs a bitmap 200 wide.
        if (Rect_ContainsRect(host, rect) && to.width == bitmap.width &&
            to.height == bitmap.height) {
            mksRenderOps.active.BasicAlphaBlend(overlay.surface.Image(), entry->surface.Image(),
                                                kOwnAlpha, {0, 0, 0, to.width, to.height, 1}, to);
            overlay.drawnRect = rect;
            AddPresentDamage(window, entry, rect);
        }
    }
}

// One cell of the font after the other, in a single row.
Surface MakeFont() {
    constexpr uint32_t kNumChars = 256;
    constexpr SDrawColor kBackground = {0, 0, 0, 1};
    constexpr SDrawColor kForeground = {1, 1, 1, 1};
    Surface font(SVGA3D_A8R8G8B8, kNumChars * kSFontCellSize, kSFontCellSize);
    MKSRenderImageMap map;
    mksRenderOps.active.MapImage(font.Image(), MKS_MAP_WRITE | MKS_MAP_DISCARD, &map);
    SDraw_FillBox(map, 0, 0, 0, map.extent.width, map.extent.height, kBackground);
    for (uint32_t i = 0; i < kNumChars; i++) {
        SFont_DrawChar(map, i * kSFontCellSize, 0, 0, kForeground, static_cast<char>(i));
    }
    mksRenderOps.active.UnmapImage(&map);
    return font;
}

void DrawDebugText(const SWBWindow& window, Entry* entry) {
    // Made when text is first drawn and shared by all windows until the renderer stops or the
    // power goes off.
    if (!comp.font) {
        comp.font = MakeFont();
    }
    const std::string text =
        std::string("Renderer: ") + RenderMain_GetRendererName(RenderMain_GetActiveRenderer());
    const miBox host = SWBWindow_GetHostRect(window);
    constexpr auto kCell = static_cast<int32_t>(kSFontCellSize);
    miBox cell = SWBWindow_ScaleRect(window, {0, 0, kCell, kCell});
    const int32_t width = Rect_Width(cell);
    // The text ends at the first cell that doesn't fit into the window as a whole, so a narrow
    // window shows only its beginning.
    for (const char character : text) {
        if (!Rect_ContainsRect(host, cell)) {
            break;
        }
        // Matches the layout of MakeFont: 'A' is 65, so its cell starts at 65 * kCell. Without the
        // cast, a character above 127 could be negative and give a place left of the font.
        const int32_t x = static_cast<uint8_t>(character) * kCell;
        MKSRenderOps_BlitRect(comp.font.Image(), entry->surface.Image(), {x, 0, x + kCell, kCell},
                              cell, kNearest);
        // Collects the cells really drawn. DrawWindow has emptied it before, and damages it the
        // next time.
        Rect_Union(&entry->debugRect, cell);
        cell = Rect_Offset(cell, {width, 0});
    }
    AddPresentDamage(window, entry, entry->debugRect);
}

// ---- The screens ------------------------------------------------------------------------------

// The screen whose own surface is all that the window shows, or SWB_NO_SCREEN.
int32_t FindDirectScreen(const SWBWindow& window, const Entry& entry) {
    const bool hasOverlay = std::ranges::any_of(
        entry.overlays, [](const Overlay& overlay) { return bool{overlay.surface}; });
    // One of these is enough to need a surface of the window's own. ShowsCursor counts even while
    // the pointer is hidden, so the pointer's appearing and hiding doesn't switch surfaces.
    if (entry.isScaled || ShowsCursor(window) || hasOverlay || entry.hasClip ||
        mks.config.enableDebugTextOverlay ||
        window.destRect != miBox{0, 0, window.hostWidth, window.hostHeight}) {
        return SWB_NO_SCREEN;
    }
    const int32_t screen = SWBWindow_GetMatchingScreen(window);
    // A screen without a surface can't be presented. The window is then composed, and DrawPiece
    // paints that screen black.
    return SWBScreenComp_GetPresentSurface(screen) != MKS_RENDER_NO_ID ? screen : SWB_NO_SCREEN;
}

// Chooses between a screen's own surface and the window's. Returns the screen.
int32_t ChooseSurface(const SWBWindow& window, Entry* entry) {
    const int32_t screen = FindDirectScreen(window, *entry);
    const miBox host = SWBWindow_GetHostRect(window);
    if (screen != SWB_NO_SCREEN && entry->surface) {
        entry->surface = {};
        // What is shown comes from another surface now, so all of it must be presented, although
        // nothing has to be drawn.
        AddPresentDamage(window, entry, host);
    } else if (screen == SWB_NO_SCREEN && !entry->surface) {
        // What is clipped away is transparent. Without a clip, nobody has to care for alpha.
        entry->surface = Surface(entry->hasClip ? SVGA3D_A8R8G8B8 : SVGA3D_X8R8G8B8,
                                 static_cast<uint32_t>(Rect_Width(host)),
                                 static_cast<uint32_t>(Rect_Height(host)));
        if (entry->hasClip) {
            Fill(entry->surface, host, kTransparent);
        }
        DamageWindow(window, entry);
    }
    return screen;
}

// Screens may overlap; a window of one screen shows no other.
bool IsShown(const SWBWindow& window, const SWBScreen& screen) {
    return window.sourceScreenId == SWB_NO_SCREEN || window.sourceScreenId == screen.id;
}

// What has changed on the screens, as damage of the window.
void AddScreenDamage(const SWBWindow& window, Entry* entry, uint32_t changedScreens) {
    const std::optional<miBox> source = SWBWindow_GetGlobalSourceRect(window);
    const miBox dest = SWBWindow_GetScaledDestRect(window);
    uint32_t cursor = 0;
    while (const SWBScreen* screen = source ? SWBScreen_IterNext(&cursor) : nullptr) {
        // `changedScreens` has one bit for each screen id: a value of 5 names screens 0 and 2.
        if (!IsShown(window, *screen) || !(changedScreens >> screen->id & 1)) {
            continue;
        }
        for (const miBox& box : miRegionBoxes(SWBScreenComp_GetDamage(screen->id))) {
            miBox part;
            // From the screen to global coordinates, cut to what the window shows, then to host
            // pixels. On a screen whose corner is at x = 640, columns 0 to 10 become 640 to 650 in
            // the first step.
            if (Rect_Intersect(&part, SWBScreen_LocalRectToGlobal(*screen, box), *source) &&
                Rect_Intersect(&part, Rect_MapRectScaled(*source, dest, part, RectFootprint::Grown),
                               dest)) {
                AddDamage(window, entry, part);
            }
        }
    }
}

// A window's source and destination, and the part of both that one screen has.
struct Mapping {
    miBox source;      // global
    miBox dest;        // in host pixels
    miBox screenRect;  // global
    miBox screenPart;  // of the source
    miBox screenDest;  // of the destination
    // Without an id when the screen has no surface.
    MKSRenderImageId picture;
};

// Draws whole pixels of the guest. The window's left and upper edges can cut one: it is drawn by
// itself, so that the others keep their size.
void DrawWholePixels(const MKSRenderImageId& from, const MKSRenderImageId& to, miBox source,
                     miBox dest) {
    // The scale must be whole, and dest may start less than one guest pixel before zero. Source 0
    // to 3 on dest -1 to 5 has a scale of 2 and a cut of 1: column 0 fills 0 to 1, and columns 1
    // to 3 fill 1 to 5.
    if (dest.x1 < 0) {
        const int32_t cut = dest.x1 + Rect_Width(dest) / Rect_Width(source);
        // The strip starts at zero, so the call doesn't come back here, but it still cuts the
        // upper edge of the strip if necessary.
        DrawWholePixels(from, to, {source.x1, source.y1, source.x1 + 1, source.y2},
                        {0, dest.y1, cut, dest.y2});
        source.x1++;
        dest.x1 = cut;
    }
    // Cutting the left column can use up a source that is one pixel wide.
    if (dest.y1 < 0 && !Rect_IsEmpty(source)) {
        const int32_t cut = dest.y1 + Rect_Height(dest) / Rect_Height(source);
        DrawWholePixels(from, to, {source.x1, source.y1, source.x2, source.y1 + 1},
                        {dest.x1, 0, dest.x2, cut});
        source.y1++;
        dest.y1 = cut;
    }
    if (!Rect_IsEmpty(source)) {
        MKSRenderOps_BlitRect(from, to, source, dest, kNearest);
    }
}

// Draws `to`, and maybe more of the screen: returns what.
miBox DrawPiece(const Entry& entry, const Mapping& mapping, const miBox& from, const miBox& to) {
    // A screen's surface starts at the screen's own corner: with that at x = 640, global column
    // 650 is column 10 of the picture.
    const auto toLocal = [&](const miBox& box) {
        return Rect_OffsetNegated(box, {mapping.screenRect.x1, mapping.screenRect.y1});
    };
    miBox visible;
    if (!Rect_Intersect(&visible, to, kPicture)) {
        return visible;
    }
    if (mapping.picture.surfaceId == MKS_RENDER_NO_ID) {
        Fill(entry.surface, visible, kBlack);
        return visible;
    }
    if (entry.hasWholeScale) {
        // `to` is passed uncut, as DrawWholePixels has to see how much of a guest pixel lies
        // outside.
        DrawWholePixels(mapping.picture, entry.surface.Image(), toLocal(from), to);
        return visible;
    }
    // All pieces are cut from one mapping, so that their seams don't show.
    mksRenderOps.active.ScaledBlit(mapping.picture, entry.surface.Image(),
                                   ToBox(toLocal(mapping.screenPart)), ToBox(mapping.screenDest),
                                   visible);
    // Without scaled regions the renderer draws the whole screenDest whatever `visible` says. The
    // caller must know, because that can cover other screens outside the damage.
    return mksRenderOps.active.QueryFeature(MKS_FEATURE_SCALED_REGIONS) ? visible
                                                                        : mapping.screenDest;
}

// Draws the part of `drawn` that `screen` is behind: what is damaged, and what screens below it
// have drawn. Takes it out of `rest`, and adds to `drawn` what is drawn beyond it.
void DrawScreen(const SWBWindow& window, Entry* entry, const SWBScreen& screen, miRegion* rest,
                miRegion* drawn) {
    Mapping mapping = {.source = *SWBWindow_GetGlobalSourceRect(window),
                       .dest = SWBWindow_GetScaledDestRect(window),
                       .screenRect = SWBScreen_GetRect(screen),
                       .screenPart = {},
                       .screenDest = {},
                       .picture = {SWBScreenComp_GetPresentSurface(screen.id), 0, 0}};
    if (!Rect_Intersect(&mapping.screenPart, mapping.source, mapping.screenRect)) {
        return;
    }
    mapping.screenDest =
        Rect_MapRectScaled(mapping.source, mapping.dest, mapping.screenPart, RectFootprint::Exact);
    if (!entry->hasWholeScale && !mksRenderOps.active.QueryFeature(MKS_FEATURE_SCALED_REGIONS)) {
        // A renderer that draws all of it has no place for what lies beyond the window. Of a pixel
        // that the window's edge cuts, all is drawn, which can move others by a part of one.
        miBox visible;
        if (!Rect_Intersect(&visible, mapping.screenDest, kPicture)) {
            return;
        }
        // Cuts the source to match. If columns 0 to 640 go to -30 to 930, the scale is 1.5: 30
        // host pixels are lost, and the source becomes 20 to 640.
        mapping.screenPart = Rect_MapRectScaled(mapping.screenDest, mapping.screenPart, visible,
                                                RectFootprint::Exact);
        mapping.screenDest = visible;
    }
    const RectFootprint footprint =
        entry->hasWholeScale ? RectFootprint::Exact : RectFootprint::Grown;
    // The loop adds to `drawn`, so it goes over a copy of the boxes.
    miRegion wanted;
    miRegionCopy(&wanted, drawn);
    for (const miBox& box : miRegionBoxes(wanted)) {
        miBox to;
        miBox from;
        // A smoothing filter takes pixels from beyond the screen's edge, but it draws none there.
        if (!Rect_Intersect(&to, box, mapping.dest) ||
            !Rect_Intersect(&from, Rect_MapRectScaled(mapping.dest, mapping.source, to, footprint),
                            mapping.screenPart) ||
            !Rect_Intersect(&to, Rect_MapRectScaled(mapping.source, mapping.dest, from, footprint),
                            mapping.screenDest)) {
            continue;
        }
        // Screens that come later lie above this one. They take `drawn` as their damage and so
        // repair whatever this piece has covered of them.
        miRegionOpRect(drawn, drawn, DrawPiece(*entry, mapping, from, to), miUnion);
        miRegionOpRect(rest, rest, to, miSubtract);
    }
}

void DrawScreens(const SWBWindow& window, Entry* entry) {
    // Smoothly scaled pieces cost more than what lies between them.
    const auto maxPieces = static_cast<size_t>(mks.config.windowScaledRegionComplexityLimit);
    if (!entry->hasWholeScale && (!mksRenderOps.active.QueryFeature(MKS_FEATURE_SCALED_REGIONS) ||
                                  miRegionBoxes(entry->damage).size() > maxPieces)) {
        // Unless the renderer can draw scaled regions, each piece would draw the whole screen
        // again, so one rectangle must do.
        miRegionReset(&entry->damage, miRegionExtents(&entry->damage));
    }
    // Both start as the damage. `rest` shrinks to what no screen covers, and `drawn` grows by what
    // the pieces cover beyond it.
    miRegion rest;
    miRegion drawn;
    miRegionCopy(&rest, &entry->damage);
    miRegionCopy(&drawn, &entry->damage);
    uint32_t cursor = 0;
    // Without a source rectangle no screen is drawn, and all the damage turns black below.
    while (const SWBScreen* screen =
               SWBWindow_GetGlobalSourceRect(window) ? SWBScreen_IterNext(&cursor) : nullptr) {
        if (IsShown(window, *screen)) {
            DrawScreen(window, entry, *screen, &rest, &drawn);
        }
    }
    for (const miBox& box : miRegionBoxes(rest)) {
        Fill(entry->surface, box, kBlack);
    }
    if (entry->hasClip) {
        // This comes last and uses `drawn` rather than the damage, because pieces can have painted
        // clipped places outside the damage too.
        miSubtract(&drawn, &drawn, &entry->clip);
        for (const miBox& box : miRegionBoxes(drawn)) {
            Fill(entry->surface, box, kTransparent);
        }
    }
}

// ---- A window ---------------------------------------------------------------------------------

void DrawWindow(const SWBWindow& window, Entry* entry, const miBox& cursorRect) {
    // What was drawn over the screens last time goes first.
    AddDamage(window, entry, entry->cursorRect);
    AddDamage(window, entry, entry->debugRect);
    for (Overlay& overlay : entry->overlays) {
        AddDamage(window, entry, overlay.drawnRect);
        overlay.drawnRect = {};
    }
    entry->debugRect = {};
    // DrawCursor reads the new place from here, so the old one must have been damaged already.
    entry->cursorRect = cursorRect;
    if (miRegionNotEmpty(&entry->damage)) {
        DrawScreens(window, entry);
    }
    DrawOverlays(window, entry, false);
    if (mks.config.enableDebugTextOverlay) {
        DrawDebugText(window, entry);
    }
    DrawCursor(window, entry);
    DrawOverlays(window, entry, true);
    entry->isTopStale = false;
}

void ComposeWindow(const SWBWindow& window, Entry* entry, uint32_t changedScreens) {
    // Must come first: it can make a surface, which damages the whole window, and what follows
    // depends on whether there is one.
    const int32_t directScreen = ChooseSurface(window, entry);
    // Recorded before any early return, since `changedScreens` is handed over just for this call.
    AddScreenDamage(window, entry, changedScreens);
    const miBox cursorRect = entry->surface ? PlaceCursor(window, entry) : miBox{};
    const bool isStale = entry->surface && (entry->isTopStale || cursorRect != entry->cursorRect);
    if (!isStale && !miRegionNotEmpty(&entry->damage) && !miRegionNotEmpty(&entry->presentDamage)) {
        return;
    }
    const int64_t now = MKS_NowUs();
    if (window.flags & SWB_WINDOW_LIMIT_REFRESH_RATE &&
        now - entry->lastPresentUs <= comp.presentIntervalUs) {
        // Nothing is lost by waiting: the damage and isTopStale stay as they are, and the delayed
        // frame finds them.
        MKSFrame_RequestWithDelay();
        return;
    }
    if (entry->surface && (isStale || miRegionNotEmpty(&entry->damage))) {
        DrawWindow(window, entry, cursorRect);
    }
    // Includes the places that DrawWindow has just restored. For a window without its own surface,
    // this is how the screen's changes reach the present without any drawing.
    miUnion(&entry->presentDamage, &entry->presentDamage, &entry->damage);
    miRegionMakeEmpty(&entry->damage);
    const uint32_t surface =
        entry->surface ? entry->surface.Id() : SWBScreenComp_GetPresentSurface(directScreen);
    if (HWinMux_PresentWindow(window, surface, entry->presentDamage)) {
        entry->lastPresentUs = now;
        miRegionMakeEmpty(&entry->presentDamage);
    } else {
        // presentDamage and lastPresentUs keep their values, so the next frame tries the same part
        // again and the refresh limit doesn't hold it back any longer than before.
        MKSFrame_Request();
    }
}

}  // namespace

void SWBWinComp_Compose(uint32_t changedScreens) {
    for (const uint32_t id : SWBWindow_GetIdSet()) {
        const SWBWindow& window = *SWBWindow_Get(id);
        if (Entry* entry = GetEntry(id); entry && IsRendering(window)) {
            ComposeWindow(window, entry, changedScreens);
        }
    }
}
