/*
 * Keeps the guest's screens in one table and gives each a counterpart and a surface on the MKS
 * side. Definitions arrive from registers, as screen objects or as rows of the screen target
 * table, and all pass through Define, which first destroys the screens of another type, so one
 * type exists at a time. Legacy screens and objects own their surfaces; a target borrows that of a
 * guest surface. For a change of renderer, SVGAScreen_SaveForRendererChange must run while the
 * surfaces can still be read, and SVGAScreen_BackendSwitch afterwards. Checkpoints use the same
 * definition functions to rebuild the screens.
 */
#include "devices/svga/screen/svgaScreen.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <optional>
#include <utility>

#include "devices/svga/memory/svgaGMR.h"
#include "devices/svga/objects/svga3d.h"
#include "devices/svga/screen/svgaScreenCheck.h"
#include "devices/svga/screen/svgaUpdate.h"
#include "devices/svga/svgaConfig.h"
#include "lib/config/configDB.h"
#include "lib/log/guestLog.h"
#include "lib/log/log.h"
#include "lib/misc/page.h"
#include "lib/panic/panic.h"
#include "lib/raster/rasterConv.h"
#include "lib/raster/rasterops.h"
#include "mks/main/mksFrame.h"
#include "mks/main/mksLocks.h"
#include "mks/renderers/mksRenderOps.h"
#include "mks/swb/swbCursor.h"
#include "mks/swb/swbScreenComp.h"

namespace {

// Black with the alpha bits set, so that it is opaque.
constexpr uint32_t kBlack = 0xFF000000;
constexpr uint32_t kPaletteColors = 256;
constexpr uint32_t kMaxTrackedBoxes = 64;

struct Screens {
    // Indexed by the guest's screen id. A record whose type is None is free.
    std::array<SVGAScreen, kSVGAScreens> records;
    // Made when first needed and shared by all screens. It outlives them: only power-off and a
    // change of renderer destroy it.
    uint32_t palette = kSVGA3dNoId;  // a surface with the colours of 8-bit modes
    // Kept apart from the current type, which falls back to None whenever the screens are
    // destroyed. Rebuilding screens of the same type therefore logs nothing new.
    SVGAScreenType loggedType = SVGAScreenType::None;
    bool isWatchPending = false;  // a stun waits for the last frame
};
Screens svgaScreenMgr;

// The MKS side counts from 1, so screen 0 is 1 there. Define adds the same 1 itself, because the
// record has no id yet at that point.
int32_t BrokerId(const SVGAScreen& screen) { return static_cast<int32_t>(screen.id + 1); }

const char* TypeName(SVGAScreenType type) {
    // Indexed by the value of the type, so the order has to follow that of SVGAScreenType.
    constexpr const char* kNames[] = {"Invalid", "RegisterMode", "TopologyMode", "ScreenObject",
                                      "ScreenTarget"};
    return kNames[static_cast<size_t>(type)];
}

// ---- Surfaces ----------------------------------------------------------------------------------

uint32_t GetLegacyFormat() {
    switch (svgaUser.shared->Get(SVGA_REG_BITS_PER_PIXEL)) {
        case 8:
            return SVGA3D_P8;
        case 16:
            return SVGA3D_R5G6B5;
        default:
            return SVGA3D_X8R8G8B8;
    }
}

uint32_t DefineSurface(uint32_t format, uint32_t width, uint32_t height) {
    return MKSRenderOps_DefineSurface(
        {.format = format, .extent = {width, height, 1}, .usageClass = MKS_SURFACE_SVGA_SCREEN});
}

void DestroySurface(uint32_t* surface) {
    // The handle is cleared before the surface goes, so calling this again, or with no surface,
    // does nothing.
    if (const uint32_t id = std::exchange(*surface, kSVGA3dNoId); id != kSVGA3dNoId) {
        MKSRenderOps_DestroySurface(id);
    }
}

void FillBlack(const SVGAScreen& screen) {
    mksRenderOps.active.FillRect({screen.surface, 0, 0}, kBlack,
                                 {0, 0, screen.width, screen.height});
}

// With the MKS lock held, like the next three.
void ForgetPresented(SVGAScreen* screen) {
    DestroySurface(&screen->presentSurface);
    if (screen->presentTracker != -1) {
        SWBScreenComp_RemoveTracker(BrokerId(*screen), std::exchange(screen->presentTracker, -1));
    }
}

void ReleaseSurfaces(SVGAScreen* screen) {
    // The screen lets go of the surface before it is destroyed, so that it is never left showing
    // one that's gone.
    if (screen->surface != kSVGA3dNoId) {
        SWBScreenComp_SetBackingSurface(BrokerId(*screen), kSVGA3dNoId);
    }
    // A screen target shows a surface that belongs to a guest object. That one is only forgotten
    // here, not destroyed.
    if (screen->ownsSurface) {
        DestroySurface(&screen->surface);
    }
    screen->surface = kSVGA3dNoId;
    screen->ownsSurface = false;
    ForgetPresented(screen);
}

void UploadPalette() {
    const SVGAShared& svga = *svgaUser.shared;
    std::array<uint32_t, kPaletteColors> colors;
    std::ranges::copy(svga.palette, colors.begin());
    // The cursor needs the colours even while no screen uses the palette, so this comes before the
    // early return.
    SWBCursor_SetPalette(colors);
    if (svgaScreenMgr.palette == kSVGA3dNoId) {
        return;
    }
    MKSRenderImageMap map;
    mksRenderOps.active.MapImage({svgaScreenMgr.palette, 0, 0}, MKS_MAP_WRITE | MKS_MAP_DISCARD,
                                 &map);
    // The surface is one row of 256 colours and is overwritten as a whole. That is why its old
    // contents may be discarded and the row pitch doesn't matter.
    memcpy(map.data, colors.data(), sizeof colors);
    mksRenderOps.active.UnmapImage(&map);
}

void EnsurePalette() {
    if (svgaScreenMgr.palette == kSVGA3dNoId) {
        svgaScreenMgr.palette = DefineSurface(SVGA3D_X8R8G8B8, kPaletteColors, 1);
        // A new surface has no colours yet, and SVGAScreen_RefreshPalette skipped the upload as
        // long as there was none.
        UploadPalette();
    }
}

// Has the broker show the screen's surface, or nothing while the screen is blank.
void Bind(const SVGAScreen& screen) {
    const bool isBlank = (screen.flags & SVGA_SCREEN_HIDDEN) != 0 ||
                         (screen.type == SVGAScreenType::ScreenTarget &&
                          svgaUser.shared->Get(SVGA_REG_BLANK_SCREEN_TARGETS) != 0);
    const uint32_t surface = isBlank ? kSVGA3dNoId : screen.surface;
    const MKSLockScope lock;
    const MKSRenderSurface* const described =
        surface == kSVGA3dNoId ? nullptr : MKSRenderOps_GetSurface(surface);
    // Judged by the surface's own format and not by the type of the screen, so a target bound to
    // an 8-bit surface gets the palette as well.
    const bool hasPalette = described != nullptr && described->format == SVGA3D_P8;
    if (hasPalette) {
        EnsurePalette();
    }
    // Set in either case, so that a screen which changes from 8 bits to another format doesn't
    // keep the palette.
    SWBScreenComp_SetPalette(BrokerId(screen), hasPalette ? svgaScreenMgr.palette : kSVGA3dNoId);
    SWBScreenComp_SetBackingSurface(BrokerId(screen), surface);
}

void CreateSurface(SVGAScreen* screen) {
    {
        const MKSLockScope lock;
        ReleaseSurfaces(screen);
        const uint32_t format = screen->IsLegacy() ? GetLegacyFormat() : uint32_t{SVGA3D_X8R8G8B8};
        screen->surface = DefineSurface(format, screen->width, screen->height);
        screen->ownsSurface = true;
        if (format == SVGA3D_P8) {
            // An 8-bit surface holds indices into the palette, not colours, so it is cleared and
            // not filled with black.
            mksRenderOps.active.ClearSurface(screen->surface);
        } else {
            FillBlack(*screen);
        }
    }
    Bind(*screen);
}

// ---- Definition --------------------------------------------------------------------------------

void NoteType(SVGAScreenType type) {
    // With no screens the current type is None, so the first definition also gets past this, and
    // the destruction then finds nothing to do.
    if (type == SVGAScreen_CurrentType()) {
        return;
    }
    if (type != std::exchange(svgaScreenMgr.loggedType, type)) {
        GUEST_LOG("SVGA-ScreenMgr: Screen type changed to %s\n", TypeName(type));
    }
    SVGAScreen_DestroyAll();
}

// Null when the renderer can't show a screen of that size.
SVGAScreen* Define(uint32_t id, uint32_t flags, const miBox& rect, SVGAScreenType type) {
    // Has to come first, since it can empty the whole table, including the record that is filled
    // in below. The id must already be known to be less than kSVGAScreens: it is used as an index
    // without a test.
    NoteType(type);
    SVGAScreen* const screen = &svgaScreenMgr.records[id];
    {
        const MKSLockScope lock;
        uint32_t brokerFlags = 0;
        brokerFlags |= (flags & SVGA_SCREEN_PRIMARY) != 0 ? uint32_t{SWB_SCREEN_PRIMARY} : 0;
        brokerFlags |=
            (flags & SVGA_SCREEN_FULLSCREEN_HINT) != 0 ? uint32_t{SWB_SCREEN_FULLSCREEN_HINT} : 0;
        const SWBScreen* const accepted =
            SWBScreen_Define({.id = static_cast<int32_t>(id + 1),
                              .flags = brokerFlags,
                              .width = static_cast<uint32_t>(Rect_Width(rect)),
                              .height = static_cast<uint32_t>(Rect_Height(rect)),
                              .x = rect.x1,
                              .y = rect.y1});
        // When the size is refused the record isn't touched. A screen of the same type that was
        // defined earlier under this id is then still there.
        if (accepted == nullptr) {
            return nullptr;
        }
        // The size and place are taken from the answer and not from the request, so the surface
        // created later matches what the MKS side really has. The record's old surface is left for
        // the caller to keep or release.
        screen->width = accepted->width;
        screen->height = accepted->height;
        screen->x = accepted->x;
        screen->y = accepted->y;
    }
    screen->id = id;
    screen->type = type;
    screen->flags = flags;
    SVGAScreen_RequestFullFrame(*screen);
    return screen;
}

void DefineLegacy(uint32_t id, uint32_t flags, const miBox& rect, SVGAScreenType type) {
    if (SVGAScreen* const screen = Define(id, flags, rect, type)) {
        CreateSurface(screen);
        (void)SVGAScreen_DirtyRect(screen->GetRect());
    }
}

// A part of the frame buffer that the guest's driver shows on a display of its own.
bool IsDisplayInside(const SVGADisplay& display) {
    const SVGAShared& svga = *svgaUser.shared;
    // Added up in 64 bits, and right only for positions that aren't negative, which the caller
    // tests first. In a mode of 1920 by 1080 at 32 bits with a pitch of 7680, a display at x = 960
    // that is 960 wide ends at 7680 bytes and fits; at x = 1000 it would end at 7840 and is left
    // out.
    const uint64_t right = display.x + uint64_t{display.width};
    const uint64_t bottom = display.y + uint64_t{display.height};
    const uint32_t pitch = svga.Get(SVGA_REG_BYTES_PER_LINE);
    return right * (svga.Get(SVGA_REG_BITS_PER_PIXEL) / 8) <= pitch &&
           bottom * pitch <= svga.Get(SVGA_REG_FB_SIZE) && right <= svga.Get(SVGA_REG_WIDTH) &&
           bottom <= svga.Get(SVGA_REG_HEIGHT);
}

void DefineTopology() {
    const SVGAShared& svga = *svgaUser.shared;
    // The number comes from the guest, so it is capped to the displays there can be.
    const uint32_t count = std::min<uint32_t>(svga.numGuestDisplays, kSVGAMaxDisplays);
    for (uint32_t i = 0; i < count; i++) {
        // Works on a copy, so the values that pass the checks are the ones the screen is defined
        // with.
        const SVGADisplay display = svga.displays[i];
        if (display.x >= 0 && display.y >= 0 &&
            SVGAScreen_CheckGeometry(i, display.width, display.height, display.x, display.y,
                                     SVGAScreenType::TopologyMode) &&
            IsDisplayInside(display)) {
            DefineLegacy(i, display.isPrimary != 0 ? uint32_t{SVGA_SCREEN_PRIMARY} : 0,
                         {display.x, display.y, display.x + static_cast<int32_t>(display.width),
                          display.y + static_cast<int32_t>(display.height)},
                         SVGAScreenType::TopologyMode);
        }
    }
}

void RebuildTargets() {
    SVGAScreen_DestroyAll();
    for (uint32_t id = 0; id < kSVGAScreens; id++) {
        SVGAScreenTarget entry;
        // A row without width or height stands for no screen. The others are checked like a
        // definition by command; one that fails is skipped and the rest still come back.
        if (SVGA3d_ReadScreenTarget(id, &entry) && entry.width != 0 && entry.height != 0 &&
            SVGAScreen_CheckTarget(id, entry)) {
            // The definition has to come before the binding, which ignores ids that aren't screen
            // targets yet.
            SVGAScreen_DefineTarget(id, entry);
            SVGAScreen_BindTargetImage(id, entry.image);
        }
    }
}

void ClearTargetTable() {
    for (uint32_t id = 0; id < kSVGAScreens; id++) {
        // Stops at the first row that can't be written.
        if (!SVGA3d_WriteScreenTarget(id, SVGAScreenTarget{})) {
            return;
        }
    }
}

// The renderer's surfaces behind the guest's may have been made anew.
void RebindTargets() {
    for (SVGAScreen* screen : SVGAScreen_GetAll()) {
        if (screen->type == SVGAScreenType::ScreenTarget) {
            // Binding the same image again looks up the host surface anew, which is the purpose
            // here.
            SVGAScreen_BindTargetImage(screen->id, screen->target.image);
        }
    }
}

// ---- Pictures ----------------------------------------------------------------------------------

MKSRenderBox ToRenderBox(const miBox& box) {
    return {static_cast<uint32_t>(box.x1),          static_cast<uint32_t>(box.y1),           0,
            static_cast<uint32_t>(Rect_Width(box)), static_cast<uint32_t>(Rect_Height(box)), 1};
}

// Part of a screen's surface as memory, while it exists. The MKS lock is held meanwhile.
class MappedSurface {
  public:
    MappedSurface(const SVGAScreen& screen, const miBox& box, uint32_t mode) {
        mksRenderOps.active.MapImageBox({screen.surface, 0, 0}, ToRenderBox(box), mode, &map_);
    }
    ~MappedSurface() { mksRenderOps.active.UnmapImageBox(&map_); }
    MappedSurface(const MappedSurface&) = delete;
    MappedSurface& operator=(const MappedSurface&) = delete;

    uint8_t* Data() const { return map_.data; }
    uint32_t Pitch() const { return map_.rowPitch; }

  private:
    // As a member this lock is taken before the constructor's body maps the surface, and released
    // after the destructor's body has unmapped it.
    const MKSLockScope lock_;
    MKSRenderImageMap map_;
};

std::vector<uint32_t> ReadImage(const SVGAScreen& screen) {
    // The pixels start as zeros, which is what a screen without a surface returns. Rows are
    // packed, 4 bytes a pixel.
    std::vector<uint32_t> pixels(size_t{screen.width} * screen.height);
    if (screen.surface != kSVGA3dNoId) {
        const MKSLockScope lock;
        MKSRenderOps_ReadSurfaceToBuffer({screen.surface, 0, 0}, pixels.data(), screen.width * 4);
    }
    return pixels;
}

void WriteImage(const SVGAScreen& screen, const uint32_t* pixels, uint32_t pitch) {
    // A blank screen object shows black whatever the pixels say, and `pixels` isn't read then.
    if (screen.object.IsBlank()) {
        const MKSLockScope lock;
        return FillBlack(screen);
    }
    const MappedSurface surface(screen, screen.GetLocalRect(), MKS_MAP_WRITE | MKS_MAP_BOX_WRITE);
    Raster_CopyRect(surface.Data(), surface.Pitch(), pixels, pitch, sizeof *pixels, 0, 0, 0, 0,
                    screen.width, screen.height);
}

void WriteBacking(SVGAScreen* screen) {
    const SVGAScreenObject& object = screen->object;
    const MKSLockScope lock;
    // Starts with the whole screen and is narrowed to the changed boxes only if there is a
    // tracker. The first write after a definition is therefore complete, and later ones copy just
    // what changed since ResetTracker.
    miRegion region(screen->GetLocalRect());
    if (screen->tracker != -1) {
        (void)miRegionCopy(&region,
                           &SWBScreenComp_GetTrackerRegion(BrokerId(*screen), screen->tracker));
    }
    uint8_t* const store =
        SVGAGMR_Map(object.backing, SVGAScreen_BackingSize(object), SVGA_GMR_WRITE);
    if (store == nullptr) {
        return;
    }
    for (const miBox& box : miRegionBoxes(region)) {
        const MappedSurface surface(*screen, box, MKS_MAP_READ);
        // The mapping begins at the box's own corner, so the source position is 0, 0, while the
        // box's position counts in the guest's store.
        Raster_CopyRect(store, object.pitch, surface.Data(), surface.Pitch(), 4, 0, 0,
                        static_cast<uint32_t>(box.x1), static_cast<uint32_t>(box.y1),
                        static_cast<uint32_t>(Rect_Width(box)),
                        static_cast<uint32_t>(Rect_Height(box)));
    }
    SVGAGMR_Unmap();
}

// To be called when the surface and its backing store are equal. From then on the tracker collects
// what differs between them.
void ResetTracker(SVGAScreen* screen) {
    const MKSLockScope lock;
    if (screen->tracker == -1) {
        screen->tracker =
            SWBScreenComp_AddTracker(BrokerId(*screen), SWBDamageAlign::Exact, kMaxTrackedBoxes);
    } else {
        SWBScreenComp_ClearTracker(BrokerId(*screen), screen->tracker);
    }
}

// A rectangle in guest memory, as svgaUser.gmrFB describes it.
struct GuestRect {
    SVGAGuestPtr ptr;
    uint32_t bytes;
    uint32_t pitch;
    uint32_t depth;  // as Raster_ConvertPixels has it
};
std::optional<GuestRect> LocateGMRFB(int64_t x, int64_t y, const miBox& box) {
    const SVGAGMRFB& gmrFB = svgaUser.gmrFB;
    const uint64_t bytesPerPixel = gmrFB.bitsPerPixel / 8;
    if (x < 0 || y < 0 || gmrFB.bytesPerLine == 0 || Rect_IsEmpty(box)) {
        return {};
    }
    // Worked out in 64 bits. With 32 bits a pixel, 4096 bytes a line and offset 0, a box of 100 by
    // 50 at 10, 2 starts at 2 * 4096 + 40 = 8232 and spans 49 * 4096 + 400 = 201104 bytes. The
    // last row counts only up to its last pixel, so a rectangle that ends exactly at the end of
    // the region isn't refused.
    const uint64_t start = gmrFB.ptr.offset + static_cast<uint64_t>(x) * bytesPerPixel +
                           static_cast<uint64_t>(y) * gmrFB.bytesPerLine;
    const uint64_t bytes = static_cast<uint64_t>(Rect_Height(box) - 1) * gmrFB.bytesPerLine +
                           static_cast<uint64_t>(Rect_Width(box)) * bytesPerPixel;
    // The start and the length go into fields of 32 bits, so a rectangle that ends beyond them is
    // refused and not cut off.
    if (start + bytes > UINT32_MAX) {
        return {};
    }
    // Pixels of 32 bits are handled with depth 32, whatever colour depth the guest gave. Only
    // narrower ones need it, as 15 and 16 bits both take 2 bytes.
    const bool isWide = gmrFB.bitsPerPixel == 32;
    return GuestRect{.ptr = {gmrFB.ptr.gmrId, static_cast<uint32_t>(start)},
                     .bytes = static_cast<uint32_t>(bytes),
                     .pitch = gmrFB.bytesPerLine,
                     .depth = isWide ? 32u : gmrFB.colorDepth};
}

constexpr uint32_t kSurfaceDepth = 32;  // of screen objects

}  // namespace

// ---- Queries -----------------------------------------------------------------------------------

void SVGAScreen_Reset() { svgaScreenMgr = {}; }

SVGAScreen* SVGAScreen_Get(uint32_t id) {
    // Ids out of range get null just like free ones, so an id from the guest can be passed in
    // directly.
    if (id >= kSVGAScreens || svgaScreenMgr.records[id].type == SVGAScreenType::None) {
        return nullptr;
    }
    return &svgaScreenMgr.records[id];
}

std::vector<SVGAScreen*> SVGAScreen_GetAll() {
    std::vector<SVGAScreen*> screens;
    for (uint32_t id = 0; id < kSVGAScreens; id++) {
        if (SVGAScreen* const screen = SVGAScreen_Get(id)) {
            screens.push_back(screen);
        }
    }
    return screens;
}

SVGAScreenType SVGAScreen_CurrentType() {
    const std::vector<SVGAScreen*> screens = SVGAScreen_GetAll();
    // The first screen speaks for all, since NoteType doesn't let two types exist together.
    return screens.empty() ? SVGAScreenType::None : screens.front()->type;
}

// ---- Definition --------------------------------------------------------------------------------

void SVGAScreen_RebuildLegacy() {
    const SVGAShared& svga = *svgaUser.shared;
    SVGAScreen_DestroyAll();
    // Updates still waiting were meant for the screens that are now gone.
    SVGAUpdate_Discard();
    const uint32_t enable = svga.Get(SVGA_REG_ENABLE);
    // Screens exist only while the device is on and not hidden at the same time.
    if ((enable & (SVGA_ENABLE_ON | SVGA_ENABLE_HIDE)) != SVGA_ENABLE_ON) {
        return;
    }
    const uint32_t width = svga.Get(SVGA_REG_WIDTH);
    const uint32_t height = svga.Get(SVGA_REG_HEIGHT);
    if (SVGA3d_HasScreenTargetTable()) {
        // With a table of screen targets, the table decides what is shown. Setting a mode then
        // empties its rows and defines no screen from the registers.
        return ClearTargetTable();
    }
    if (svga.topologyPresent != 0) {
        DefineTopology();
    }
    // An arrangement without a display that fits the mode isn't complete, or another driver's.
    const bool isArranged =
        svga.topologyPresent != 0 && (svga.numGuestDisplays == 0 || !SVGAScreen_GetAll().empty());
    // The fallback is a single primary screen 0 that covers the whole mode. A guest that has
    // announced an arrangement of zero displays doesn't get it and stays without a screen.
    if (!isArranged && width != 0 && height != 0) {
        DefineLegacy(0, SVGA_SCREEN_PRIMARY,
                     {0, 0, static_cast<int32_t>(width), static_cast<int32_t>(height)},
                     SVGAScreenType::RegisterMode);
    }
}

void SVGAScreen_ApplyObject(const SVGAScreenObject& definition) {
    const SVGAScreen* const old = SVGAScreen_Get(definition.id);
    // To be decided before Define, which overwrites the size in the very record that `old` points
    // to. The surface stays for the same size, except when a visible screen turns blank: that one
    // needs a new surface, which starts black. From blank to visible the black surface is simply
    // kept.
    const bool keepsSurface = old != nullptr && old->IsObject() && old->width == definition.width &&
                              old->height == definition.height &&
                              (old->object.IsBlank() || !definition.IsBlank());
    uint32_t flags = 0;
    flags |= (definition.flags & SVGA_OBJECT_PRIMARY) != 0 ? uint32_t{SVGA_SCREEN_PRIMARY} : 0;
    // Without a backing or blanked, the screen is marked hidden, and Bind then gives it no surface
    // to show.
    flags |= (definition.flags & (SVGA_OBJECT_NO_BACKING | SVGA_OBJECT_BLANKED)) != 0
                 ? uint32_t{SVGA_SCREEN_HIDDEN}
                 : 0;
    flags |= (definition.flags & SVGA_OBJECT_FULLSCREEN_HINT) != 0
                 ? uint32_t{SVGA_SCREEN_FULLSCREEN_HINT}
                 : 0;
    const miBox local = {0, 0, static_cast<int32_t>(definition.width),
                         static_cast<int32_t>(definition.height)};
    SVGAScreen* const screen =
        Define(definition.id, flags, Rect_Offset(local, {definition.x, definition.y}),
               SVGAScreenType::ScreenObject);
    if (screen == nullptr) {
        return;
    }
    {
        const MKSLockScope lock;
        // What was presented and tracked belongs to the old definition. Without a tracker the next
        // WriteBacking copies the whole screen, which a new backing store needs.
        ForgetPresented(screen);
        if (screen->tracker != -1) {
            SWBScreenComp_RemoveTracker(BrokerId(*screen), std::exchange(screen->tracker, -1));
        }
    }
    screen->object = definition;
    keepsSurface ? Bind(*screen) : CreateSurface(screen);
}

void SVGAScreen_DefineTarget(uint32_t id, const SVGAScreenTarget& definition) {
    // Stored in the configuration just once, at the first screen target, since the exchange
    // returns true from then on.
    if (!std::exchange(svgaConfig.guestBackedPrimaryAware, true)) {
        ConfigDB_SetBool(true, "svga.guestBackedPrimaryAware");
    }
    const miBox local = {0, 0, static_cast<int32_t>(definition.width),
                         static_cast<int32_t>(definition.height)};
    if (SVGAScreen* const screen = Define(id, definition.flags & SVGA_SCREEN_PRIMARY,
                                          Rect_Offset(local, {definition.x, definition.y}),
                                          SVGAScreenType::ScreenTarget)) {
        screen->target = definition;
        // A newly defined target shows nothing until an image is bound. This also releases the
        // surface of an earlier definition, which may have had another size.
        SVGAScreen_BindTargetImage(id, {kSVGA3dNoId, 0, 0});
    }
}

void SVGAScreen_BindTargetImage(uint32_t id, const Svga3dImageId& image) {
    SVGAScreen* const screen = SVGAScreen_Get(id);
    if (screen == nullptr || screen->type != SVGAScreenType::ScreenTarget) {
        return;
    }
    {
        const MKSLockScope lock;
        ReleaseSurfaces(screen);
    }
    // Remembered even if no surface is found for it, so that RebindTargets can try again later.
    screen->target.image = image;
    if (image.surfaceId != kSVGA3dNoId) {
        // ownsSurface stays false after ReleaseSurfaces, which is what keeps this surface from
        // being destroyed with the screen.
        screen->surface = SVGA3d_GetHostSurface(image.surfaceId, screen->width, screen->height);
    }
    Bind(*screen);
    SVGAScreen_RequestFullFrame(*screen);
}

void SVGAScreen_SetTargetSurface(uint32_t id, uint32_t surface) {
    SVGAScreen* const screen = SVGAScreen_Get(id);
    // The old surface isn't released, only replaced, so this suits screens that borrow theirs.
    if (screen != nullptr && screen->surface != surface) {
        screen->surface = surface;
        Bind(*screen);
    }
}

void SVGAScreen_TargetTableChanged() {
    // Tells the code that reads the shared state which of the two now defines the screens, before
    // they are rebuilt from it.
    svgaUser.shared->screenTargetTable = SVGA3d_HasScreenTargetTable();
    SVGA3d_HasScreenTargetTable() ? RebuildTargets() : SVGAScreen_RebuildLegacy();
}

void SVGAScreen_Destroy(uint32_t id) {
    SVGAScreen* const screen = SVGAScreen_Get(id);
    if (screen == nullptr) {
        return;
    }
    const MKSLockScope lock;
    if (screen->tracker != -1) {
        // The order matters: the tracker and the surfaces go while the MKS screen still exists,
        // and the record is cleared last because BrokerId and ReleaseSurfaces read it.
        SWBScreenComp_RemoveTracker(BrokerId(*screen), screen->tracker);
    }
    ReleaseSurfaces(screen);
    SWBScreen_Destroy(BrokerId(*screen));
    *screen = {};
}

void SVGAScreen_DestroyAll() {
    for (uint32_t id = 0; id < kSVGAScreens; id++) {
        SVGAScreen_Destroy(id);
    }
}

void SVGAScreen_PowerOff() {
    SVGAScreen_DestroyAll();
    const MKSLockScope lock;
    // Destroying the screens leaves the shared palette, so it is dropped separately.
    DestroySurface(&svgaScreenMgr.palette);
}

uint32_t SVGAScreen_GetPaletteSurface() {
    EnsurePalette();
    return svgaScreenMgr.palette;
}

void SVGAScreen_SetFullscreenHint(bool on) {
    for (SVGAScreen* screen : SVGAScreen_GetAll()) {
        if (screen->IsLegacy()) {
            // The flag is kept in the record as well, because SVGAScreen_HasFullscreenHint reads
            // it from there for a checkpoint. Screen objects and targets bring flags of their own
            // and are left alone.
            screen->flags = (screen->flags & ~uint32_t{SVGA_SCREEN_FULLSCREEN_HINT}) |
                            (on ? uint32_t{SVGA_SCREEN_FULLSCREEN_HINT} : 0);
            const MKSLockScope lock;
            SWBScreen_SetFullscreenHint(BrokerId(*screen), on);
        }
    }
}

bool SVGAScreen_HasFullscreenHint() {
    return std::ranges::any_of(SVGAScreen_GetAll(), [](const SVGAScreen* screen) {
        return screen->IsLegacy() && (screen->flags & SVGA_SCREEN_FULLSCREEN_HINT) != 0;
    });
}

// ---- Changes -----------------------------------------------------------------------------------

bool SVGAScreen_DirtyRect(const miBox& box) {
    const std::vector<SVGAScreen*> screens = SVGAScreen_GetAll();
    // With no screen there is nothing to show, which counts as done.
    if (screens.empty()) {
        return true;
    }
    // Objects and targets don't show the frame buffer directly, so a change in it isn't a change
    // on them and the caller is told so.
    if (!screens.front()->IsLegacy()) {
        return false;
    }
    SVGAUpdate_AddUpdate(box);
    MKSFrame_RequestWithDelay();
    return true;
}

void SVGAScreen_AddDamage(const SVGAScreen& screen, const miBox& box) {
    miBox clipped;
    // The box is in the screen's own coordinates. Parts outside are cut off, and a box wholly
    // outside is ignored.
    if (Rect_Intersect(&clipped, box, screen.GetLocalRect())) {
        const MKSLockScope lock;
        SWBScreenComp_AddDamage(BrokerId(screen), clipped);
    }
}

void SVGAScreen_ReportRect(const SVGAScreen& screen, const miBox& box) {
    SVGAScreen_AddDamage(screen, box);
    // A whole screen asks for a frame at once; a smaller change may wait, so that several can
    // share one.
    box == screen.GetLocalRect() ? MKSFrame_Request() : MKSFrame_RequestWithDelay();
}

void SVGAScreen_RequestFullFrame(const SVGAScreen& screen) {
    SVGAScreen_ReportRect(screen, screen.GetLocalRect());
}

void SVGAScreen_RefreshTargets() {
    if (SVGAScreen_CurrentType() == SVGAScreenType::ScreenTarget) {
        RebindTargets();
        MKSFrame_Request();
    }
}

void SVGAScreen_RefreshPalette() {
    {
        const MKSLockScope lock;
        UploadPalette();
    }
    for (const SVGAScreen* screen : SVGAScreen_GetAll()) {
        if (screen->IsLegacy()) {
            // New colours change how 8-bit pixels look although no pixel was written, so the
            // legacy screens are marked as changed in full.
            SVGAScreen_AddDamage(*screen, screen->GetLocalRect());
        }
    }
    MKSFrame_RequestWithDelay();
}

void SVGAScreen_TakeTraces() {
    SVGAShared* const svga = svgaUser.shared;
    // Returns before the traces are taken, so that writes made meanwhile are kept for later.
    if (svga->paused != 0) {
        return;
    }
    // One number holds both ends: the first page in the upper 32 bits and the page after the last
    // one in the lower. Taking and clearing it in one step leaves later writes for the next call.
    // If the test below fails, the traces are dropped on purpose.
    const uint64_t traced = svga->traced.exchange(0);
    const uint64_t pitch = svga->Get(SVGA_REG_BYTES_PER_LINE);
    const uint64_t bytesPerPixel = svga->Get(SVGA_REG_BITS_PER_PIXEL) / 8;
    const auto width = static_cast<int32_t>(svga->Get(SVGA_REG_WIDTH));
    const auto height = static_cast<int32_t>(svga->Get(SVGA_REG_HEIGHT));
    const bool isTraced =
        svga->fifoOn == 0 || svga->forceTraces != 0 || svga->Get(SVGA_REG_TRACES) != 0;
    if (traced == 0 || pitch == 0 || bytesPerPixel == 0 || !svga->IsEnabled() || !isTraced) {
        return;
    }
    // With pages of 4096 bytes, a first page of 3 and an end of 5 give the bytes 12288 to 20479.
    // At a pitch of 7680 they touch rows 1 and 2, so the box spans y 1 to 3 at full width.
    const uint64_t first = (traced >> 32) * kPageSize;
    const uint64_t last = (traced & UINT32_MAX) * kPageSize - 1;
    const auto clamp = [](uint64_t value, int32_t limit) {
        return static_cast<int32_t>(std::min(value, static_cast<uint64_t>(limit)));
    };
    miBox box = {0, clamp(first / pitch, height), width, clamp(last / pitch + 1, height)};
    // Pages within a single row also narrow the columns. With a pitch of 16384 and 4 bytes a
    // pixel, page 1 alone covers the bytes 4096 to 8191, which are the columns 1024 to 2048.
    if (first / pitch == last / pitch) {
        box.x1 = clamp(first % pitch / bytesPerPixel, width);
        box.x2 = clamp(last % pitch / bytesPerPixel + 1, width);
    }
    (void)SVGAScreen_DirtyRect(box);
}

// ---- Pictures ----------------------------------------------------------------------------------

void SVGAScreen_WriteBackingAll() {
    for (SVGAScreen* screen : SVGAScreen_GetAll()) {
        if (screen->IsObject() && screen->object.HasBacking() && screen->surface != kSVGA3dNoId) {
            WriteBacking(screen);
            // Follows the write directly, so the next call copies only what changes from here on.
            ResetTracker(screen);
        }
    }
}

void SVGAScreen_LoadFromBacking(SVGAScreen* screen) {
    const SVGAScreenObject& object = screen->object;
    if (screen->surface == kSVGA3dNoId) {
        return;
    }
    const uint8_t* const store =
        SVGAGMR_Map(object.backing, SVGAScreen_BackingSize(object), SVGA_GMR_READ);
    if (store == nullptr) {
        return;
    }
    // Goes the other way from WriteBacking and always covers the whole screen.
    WriteImage(*screen, reinterpret_cast<const uint32_t*>(store), object.pitch);
    SVGAGMR_Unmap();
    SVGAScreen_RequestFullFrame(*screen);
    // Comes after the full frame was requested. That request reports the whole screen as damaged,
    // which would otherwise make the next WriteBacking copy back pixels the store already has.
    ResetTracker(screen);
}

bool SVGAScreen_CopyFromGMRFB(const SVGAScreen& screen, int32_t x, int32_t y, const miBox& box) {
    // False is for a screen that can't take the copy. A box that misses the screen or memory that
    // can't be mapped still returns true.
    if (!screen.IsObject() || screen.object.IsBlank()) {
        return false;
    }
    miBox clipped;
    if (!Rect_Intersect(&clipped, box, screen.GetLocalRect())) {
        return true;
    }
    const std::optional<GuestRect> rect =
        LocateGMRFB(int64_t{x} + clipped.x1 - box.x1, int64_t{y} + clipped.y1 - box.y1, clipped);
    const uint8_t* const pixels =
        rect ? SVGAGMR_Map(rect->ptr, rect->bytes, SVGA_GMR_READ) : nullptr;
    if (pixels == nullptr) {
        return true;
    }
    {
        // The inner block ends the mapping, and with it the lock, before the guest's memory is let
        // go and the change is reported.
        const MappedSurface surface(screen, clipped, MKS_MAP_WRITE | MKS_MAP_BOX_WRITE);
        Raster_ConvertPixels(surface.Data(), surface.Pitch(), kSurfaceDepth, pixels, rect->pitch,
                             rect->depth, nullptr, 0, 0, 0, 0,
                             static_cast<uint32_t>(Rect_Width(clipped)),
                             static_cast<uint32_t>(Rect_Height(clipped)));
    }
    SVGAGMR_Unmap();
    SVGAScreen_ReportRect(screen, clipped);
    return true;
}

bool SVGAScreen_CopyToGMRFB(const SVGAScreen& screen, const miBox& box, int32_t x, int32_t y) {
    // Nothing is clipped in this direction: a box that isn't wholly on the screen is refused.
    if (!screen.IsObject() || Rect_IsEmpty(box) || !Rect_ContainsRect(screen.GetLocalRect(), box)) {
        return false;
    }
    const std::optional<GuestRect> rect = LocateGMRFB(x, y, box);
    uint8_t* const pixels = rect ? SVGAGMR_Map(rect->ptr, rect->bytes, SVGA_GMR_WRITE) : nullptr;
    if (pixels == nullptr) {
        return false;
    }
    const auto width = static_cast<uint32_t>(Rect_Width(box));
    const auto height = static_cast<uint32_t>(Rect_Height(box));
    // The guest reads black from a blank screen, whatever its surface holds.
    if (screen.object.IsBlank()) {
        Raster_FillRect(pixels, rect->pitch, svgaUser.gmrFB.bitsPerPixel / 8, kBlack, 0, 0, width,
                        height);
    } else {
        const MappedSurface surface(screen, box, MKS_MAP_READ);
        Raster_ConvertPixels(pixels, rect->pitch, rect->depth, surface.Data(), surface.Pitch(),
                             kSurfaceDepth, nullptr, 0, 0, 0, 0, width, height);
    }
    SVGAGMR_Unmap();
    return true;
}

bool SVGAScreen_BlitSurfaceToScreens(const Svga3dImageId& source, const miBox& from,
                                     const miBox& to) {
    const MKSLockScope lock;
    const MKSRenderSurface* const surface = MKSRenderOps_GetSurface(source.surfaceId);
    // The copy doesn't scale, so both rectangles must have the same size. Neither may begin at a
    // negative position.
    if (surface == nullptr || Rect_IsEmpty(from) || from.x1 < 0 || from.y1 < 0 || to.x1 < 0 ||
        to.y1 < 0 || !Rect_SameSize(from, to)) {
        return false;
    }
    const miBox whole = {0, 0, static_cast<int32_t>(surface->extent.width),
                         static_cast<int32_t>(surface->extent.height)};
    // Leads from the source to the screens' common coordinates, and is taken before anything is
    // clipped. The part of `from` beyond the surface is cut first, then what is left is moved
    // over.
    const miPoint distance = {to.x1 - from.x1, to.y1 - from.y1};
    miBox visible;
    if (!Rect_Intersect(&visible, from, whole)) {
        return false;
    }
    visible = Rect_Offset(visible, distance);
    for (const SVGAScreen* screen : SVGAScreen_GetAll()) {
        miBox local;
        miBox global;
        if (screen->surface == kSVGA3dNoId ||
            !Rect_ClipRelative(screen->GetRect(), visible, &local, &global)) {
            continue;
        }
        // Each screen gets its share. Take a source of x 0 to 200 that goes to 1820, with two
        // screens 1920 wide side by side: the first gets the columns 0 to 100 at its 1820, the
        // second 100 to 200 at its own 0.
        const miBox part = Rect_OffsetNegated(global, distance);
        mksRenderOps.active.SurfaceCopy(
            source, {screen->surface, 0, 0},
            {static_cast<uint32_t>(local.x1), static_cast<uint32_t>(local.y1), 0,
             static_cast<uint32_t>(Rect_Width(local)), static_cast<uint32_t>(Rect_Height(local)), 1,
             static_cast<uint32_t>(part.x1), static_cast<uint32_t>(part.y1), 0});
        SVGAScreen_ReportRect(*screen, local);
    }
    // Registered once for the whole visible rectangle, after all the screens have it.
    SVGAUpdate_AddReadback(visible);
    return true;
}

// ---- Renderers ---------------------------------------------------------------------------------

// Nothing can be read from the surfaces any more, and must not replace what the guest's memory has.
void SVGAScreen_ForgetPictures() {
    // Waiting readbacks are thrown away, not carried out, since they would copy from surfaces that
    // have lost their contents.
    SVGAUpdate_Discard();
    const MKSLockScope lock;
    for (SVGAScreen* screen : SVGAScreen_GetAll()) {
        ReleaseSurfaces(screen);
    }
}

void SVGAScreen_SaveForRendererChange() {
    // Readbacks and backing stores are written first, because both read the surfaces that are
    // released below.
    SVGAUpdate_FlushReadbacks();
    SVGAScreen_WriteBackingAll();
    for (SVGAScreen* screen : SVGAScreen_GetAll()) {
        // The only pictures with no other home: legacy screens are drawn again from the frame
        // buffer, targets from the guest's surfaces, and objects with a backing store from that.
        // SVGAScreen_BackendSwitch puts these back.
        if (screen->IsObject() && !screen->object.HasBacking() && !screen->object.IsBlank()) {
            screen->saved = ReadImage(*screen);
        }
        const MKSLockScope lock;
        ReleaseSurfaces(screen);
    }
    const MKSLockScope lock;
    // The palette belongs to the old renderer too. Bind makes a new one when an 8-bit surface
    // needs it.
    DestroySurface(&svgaScreenMgr.palette);
}

void SVGAScreen_BackendSwitch() {
    if (svgaUser.shared->started == 0) {
        Log("SVGA-ScreenMgr: Skipping SVGAScreenMgr backend switch since svga is uninitialized.\n");
        return;
    }
    for (SVGAScreen* screen : SVGAScreen_GetAll()) {
        if (screen->type == SVGAScreenType::ScreenTarget) {
            continue;
        }
        // Each screen starts with a new black surface, which is then filled from wherever its
        // picture was kept.
        CreateSurface(screen);
        if (screen->IsLegacy()) {
            (void)SVGAScreen_DirtyRect(screen->GetRect());
        } else if (screen->object.HasBacking()) {
            SVGAScreen_LoadFromBacking(screen);
        } else if (!screen->saved.empty()) {
            // Takes the saved pixels out of the record, so the memory is freed and an old picture
            // can't return at a later switch.
            WriteImage(*screen, std::exchange(screen->saved, {}).data(), screen->width * 4);
        }
        SVGAScreen_RequestFullFrame(*screen);
    }
    // Targets have no surface of their own to create. They look up the host surface behind their
    // image once more.
    RebindTargets();
}

// ---- Checkpoints -------------------------------------------------------------------------------

bool SVGAScreen_CheckpointWait(CheckpointMode mode) {
    if (mode != CHECKPOINT_MODE_STUNNING || !svgaUser.shared->IsEnabled()) {
        return true;
    }
    // The wait takes two calls. The first starts watching, asks for a frame and returns false; the
    // next finds the flag set, clears it, stops watching and returns true. A later stun thus
    // begins anew.
    if (std::exchange(svgaScreenMgr.isWatchPending, false)) {
        MKSFrame_SetWatching(MKSFrameWatcher::ScreenManager, false);
        return true;
    }
    svgaScreenMgr.isWatchPending = true;
    MKSFrame_SetWatching(MKSFrameWatcher::ScreenManager, true);
    MKSFrame_Request();
    return false;
}

void SVGAScreen_CheckpointPhase(CheckpointMode mode) {
    if (!svgaUser.shared->IsEnabled()) {
        return;
    }
    if (mode == CHECKPOINT_MODE_STUNNING) {
        // Brings the guest's memory up to date with the surfaces before it is saved. The other
        // modes go the opposite way and redraw the screens.
        SVGAUpdate_FlushReadbacks();
        SVGAScreen_WriteBackingAll();
        return;
    }
    for (SVGAScreen* screen : SVGAScreen_GetAll()) {
        if (screen->IsLegacy()) {
            (void)SVGAScreen_DirtyRect(screen->GetRect());
        } else if (mode == CHECKPOINT_MODE_RESTORE_SYNC && screen->object.HasBacking()) {
            // Only in this mode is the store read back. In the others the surface may be newer
            // than the guest's memory, and loading would undo that.
            SVGAScreen_LoadFromBacking(screen);
        }
    }
    if (SVGA3d_HasScreenTargetTable() && mode == CHECKPOINT_MODE_RESTORE_SYNC) {
        // The rows of the table are in guest memory, so the targets are read from there and not
        // from items of the checkpoint.
        RebuildTargets();
    }
    RebindTargets();
    MKSFrame_Request();
}

namespace {

// The displays that the guest's driver has described by registers.
bool MoveTopology(CheckpointState* state) {
    SVGAShared* const svga = svgaUser.shared;
    Checkpoint_Uint16(state, "numGuestDisplays", &svga->numGuestDisplays);
    Checkpoint_Uint16(state, "currentDisplayId", &svga->currentDisplay);
    Checkpoint_Uint32(state, "guestNotifyDispTopology", &svga->topologyPresent);
    // The first is a count and may equal the maximum; the second is an index and may not. Both are
    // checked before the loop indexes the displays with them.
    if (svga->numGuestDisplays > kSVGAMaxDisplays || svga->currentDisplay >= kSVGAMaxDisplays) {
        return false;
    }
    for (uint16_t i = 0; i < svga->numGuestDisplays; i++) {
        SVGADisplay& display = svga->displays[i];
        // Positions can be negative, and the items are unsigned. The two casts bring -1920 back
        // unchanged.
        auto x = static_cast<uint32_t>(display.x);
        auto y = static_cast<uint32_t>(display.y);
        Checkpoint_Uint16(state, {"displayId", i}, &display.id);
        // The id always follows the place in the array, whatever the checkpoint said.
        display.id = i;
        Checkpoint_Uint16(state, {"isPrimary", i}, &display.isPrimary);
        Checkpoint_Uint32(state, {"width", i}, &display.width);
        Checkpoint_Uint32(state, {"height", i}, &display.height);
        Checkpoint_Uint32(state, {"positionX", i}, &x);
        Checkpoint_Uint32(state, {"positionY", i}, &y);
        display.x = static_cast<int32_t>(x);
        display.y = static_cast<int32_t>(y);
    }
    return true;
}

void SaveObjects(CheckpointState* state) {
    uint32_t end = 0;
    for (const SVGAScreen* screen : SVGAScreen_GetAll()) {
        // The ids come in ascending order, so the last object decides: objects 0 and 3 give 4.
        end = screen->IsObject() ? screen->id + 1 : end;
    }
    Checkpoint_Uint32(state, "screens.arraySize", &end);
    for (uint32_t id = 0; id < kSVGAScreens; id++) {
        SVGAScreen* const screen = SVGAScreen_Get(id);
        uint32_t exists = screen != nullptr && screen->IsObject();
        Checkpoint_Uint32(state, {"screens.exists", id}, &exists);
        if (exists != 0) {
            // The size is an item of its own ahead of the data, since a restore needs it to know
            // how much to read.
            Checkpoint_Uint32(state, {"screens.objSize", id}, &screen->object.size);
            Checkpoint_Block(state, {"screens.objData", id}, &screen->object, screen->object.size);
        }
    }
}

bool RestoreObjects(CheckpointState* state) {
    uint32_t count = 0;
    Checkpoint_Uint32(state, "screens.arraySize", &count);
    // A larger count would lead past the table, so the restore fails.
    if (count > kSVGAScreens) {
        Log("Checkpoint exceeds maximum number of screens.\n");
        return false;
    }
    // Only guests that have the newer capability get the fields beyond the small size.
    const uint32_t maxSize = (svgaUser.fifoCaps & SVGA_FIFO_CAP_SCREEN_OBJECT_2) != 0
                                 ? uint32_t{sizeof(SVGAScreenObject)}
                                 : SVGAScreenObject::kSmallSize;
    for (uint32_t id = 0; id < count; id++) {
        uint32_t exists = 0;
        Checkpoint_Uint32(state, {"screens.exists", id}, &exists);
        if (exists == 0) {
            continue;
        }
        uint32_t size = 0;
        Checkpoint_Uint32(state, {"screens.objSize", id}, &size);
        SVGAScreenObject object = {};
        // Reads no more than the structure holds, and the object's own size must then agree with
        // what was read. A size below the smallest form, or one cut by the limit, fails the
        // restore.
        const uint32_t read = std::min(size, maxSize);
        if (read < SVGAScreenObject::kSmallSize ||
            !Checkpoint_Block(state, {"screens.objData", id}, &object, read) ||
            object.size != read) {
            Log("SVGA-ScreenMgr: Size mismatch in screen checkpoint #%d\n", id);
            return false;
        }
        // The id inside the data picks the record later, so it has to match the slot it was read
        // from.
        if (object.id != id) {
            Log("SVGA-ScreenMgr: Bad screen id in checkpoint: expected %d, got %d\n", id,
                object.id);
            return false;
        }
        // An object that is well formed but can't be shown is left out, and the restore goes on.
        if (SVGAScreen_CheckObject(object)) {
            SVGAScreen_ApplyObject(object);
        }
    }
    return true;
}

// The pictures that nothing else holds.
void MoveContents(CheckpointState* state) {
    for (SVGAScreen* screen : SVGAScreen_GetAll()) {
        // With guest-backed objects, a screen that has a backing store gets its picture from guest
        // memory, so storing the pixels again would only make the checkpoint larger.
        if (!screen->IsObject() || (svgaUser.gbObjects && screen->object.HasBacking())) {
            continue;
        }
        std::vector<uint32_t> pixels(size_t{screen->width} * screen->height);
        if (Checkpoint_IsSaving()) {
            pixels = ReadImage(*screen);
        }
        // One call for both directions. When restoring, the picture is written only if the item
        // could be read; otherwise the surface stays as it was created.
        if (Checkpoint_Block(state, {"screen.baseBGRA", screen->id}, pixels.data(),
                             pixels.size() * sizeof pixels[0]) &&
            !Checkpoint_IsSaving() && screen->surface != kSVGA3dNoId) {
            WriteImage(*screen, pixels.data(), screen->width * 4);
        }
    }
}

}  // namespace

CheckpointResult SVGAScreen_Checkpoint(CheckpointState* state) {
    // The displays come first, because the legacy screens are rebuilt from them just below.
    if (!MoveTopology(state)) {
        return CHECKPOINT_IO_ERROR;
    }
    const bool saving = Checkpoint_IsSaving();
    // The mode has been restored without them. A table of screen targets, which the guest's memory
    // holds already, would be emptied.
    if (!saving && svgaUser.shared->topologyPresent != 0 && !SVGA3d_HasScreenTargetTable()) {
        SVGAScreen_RebuildLegacy();
    }
    if (svgaUser.shared->IsEnabled()) {
        if (!SVGA3d_HasScreenTargetTable()) {
            if (saving) {
                SaveObjects(state);
            } else if (!RestoreObjects(state)) {
                return CHECKPOINT_IO_ERROR;
            }
        }
        // Follows the objects, since a restored picture needs the screen and surface that
        // RestoreObjects has just made.
        MoveContents(state);
    }
    bool isFullscreen = SVGAScreen_HasFullscreenHint();
    // Moved last: the hint is set on screens that exist, so they have to be restored by then.
    Checkpoint_Bool(state, "guestHints.fullscreen", &isFullscreen);
    if (!saving) {
        SVGAScreen_SetFullscreenHint(isFullscreen);
    }
    return CHECKPOINT_DONE;
}
