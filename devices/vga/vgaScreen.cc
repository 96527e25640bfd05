// What the VGA puts on the machine's screen.
//
// The monitor reports changes by request 2. The adapter's thread then gives screen 0 the mode's
// size, and asks for a frame; the picture is drawn when the frame is prepared. Only then is the
// monitor told, by clearing `updating`, that it may ask again. So nothing is drawn, and hardly
// anything asked for, while nobody watches.
//
// The guest's memory is copied under the shared user lock and drawn after that, so that a guest
// that writes text doesn't wait for who shows it.
#include <algorithm>
#include <atomic>
#include <cstring>
#include <memory>
#include <utility>

#include "devices/svga/svga.h"
#include "devices/vga/vga.h"
#include "devices/vga/vgaDraw.h"
#include "devices/vga/vgaInt.h"
#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/poll/poll.h"
#include "mks/main/mksFrame.h"
#include "mks/main/mksLocks.h"
#include "mks/renderers/mksRenderOps.h"
#include "mks/swb/swbScreenComp.h"
#include "qev/main/host/ptsc.h"

namespace {

constexpr int32_t kScreen = 0;
constexpr int64_t kHandOverDelayUs = 100'000;

// Lives from power-on to power-off. The screen's definition and the surfaces have separate lives:
// a change of the renderer drops the surfaces and leaves the screen defined.
struct Screen {
    // Changed with the GL lock and the MKS lock held.
    bool isDefined = false;
    // The size that the surfaces get when the next frame creates them.
    uint32_t width = 0;
    uint32_t height = 0;
    // Without an id, the next frame creates the surfaces and draws everything.
    uint32_t surface = MKS_RENDER_NO_ID;
    uint32_t attributePalette = MKS_RENDER_NO_ID;
    uint32_t dacPalette = MKS_RENDER_NO_ID;

    // Guarded by the GL lock.
    VGAPainter painter;
    // A frame has been requested and not yet prepared.
    bool updatePending = false;
    VGACursor cursor = {};  // as it was drawn last

    bool truncatesPalette = false;
    // Whoever exchanges true for false has decided the hand-over: either it is carried out or it
    // is revoked.
    std::atomic<bool> handOverArmed = false;
};
std::unique_ptr<Screen> screen;

// ---- Surfaces ----------------------------------------------------------------------------------

void DestroySurface(uint32_t* surface) {
    // The id is cleared along with the surface, so releasing twice does no harm.
    if (const uint32_t id = std::exchange(*surface, MKS_RENDER_NO_ID); id != MKS_RENDER_NO_ID) {
        MKSRenderOps_DestroySurface(id);
    }
}

// With the MKS lock held.
void ReleaseSurfaces() {
    // The screen lets go of its surface before that is destroyed.
    if (screen->surface != MKS_RENDER_NO_ID && screen->isDefined) {
        SWBScreenComp_SetBackingSurface(kScreen, MKS_RENDER_NO_ID);
    }
    DestroySurface(&screen->surface);
    DestroySurface(&screen->attributePalette);
    DestroySurface(&screen->dacPalette);
}

uint32_t DefineSurface(uint32_t format, uint32_t width, uint32_t height) {
    const uint32_t id = MKSRenderOps_DefineSurface(
        {.format = format, .extent = {width, height, 1}, .usageClass = MKS_SURFACE_VGA_SCREEN});
    // The painter leaves out what lies beyond its limits for graphics, so those pixels keep what
    // is put here.
    mksRenderOps.active.ClearSurface(id);
    return id;
}

void DefineSurfaces() {
    // Pixels are palette indices, so a change of colours needs no redrawing of them.
    screen->surface = DefineSurface(SVGA3D_P8, screen->width, screen->height);
    screen->attributePalette = DefineSurface(SVGA3D_X8R8G8B8, kVGAColors, 1);
    screen->dacPalette = DefineSurface(SVGA3D_X8R8G8B8, kVGAColors, 1);
    SWBScreenComp_SetBackingSurface(kScreen, screen->surface);
}

void WritePalette(uint32_t surface, const VGAPalette& palette) {
    MKSRenderImageMap map;
    mksRenderOps.active.MapImage({surface, 0, 0}, MKS_MAP_WRITE | MKS_MAP_DISCARD, &map);
    // The palette's 0x00RRGGBB is this format's layout on a little-endian host. All of it is
    // written, so the old contents can be discarded.
    memcpy(map.data, palette.data(), sizeof palette);
    mksRenderOps.active.UnmapImage(&map);
}

// ---- Drawing -----------------------------------------------------------------------------------

struct Changes {
    VGARect area = {};
    bool all = false;
    bool palette = false;
};

// Copies what has changed. False when there is nothing to draw, or not yet: a change of the size
// comes as a request of its own.
bool TakeChanges(bool all, Changes* changes) {
    VGAShared* const shared = vgaUser.shared;
    const MXLockScope lock(&shared->userLock);
    // Cleared even if nothing is drawn now; otherwise the monitor would wait for this frame and
    // not report again.
    shared->updating = 0;
    // Returning here leaves the other notes in place for a later frame.
    if (shared->svgaActive != 0 || shared->sizeChanged != 0 || !screen->isDefined) {
        return false;
    }
    // Each kind of change includes the next: fonts redraw everything, and that rewrites the
    // palettes. New surfaces, for which `all` stands, need the lot.
    const bool fonts = (std::exchange(shared->fontChanged, 0) != 0) | all;
    changes->all = (std::exchange(shared->redrawAll, 0) != 0) | fonts;
    changes->palette = (std::exchange(shared->paletteChanged, 0) != 0) | changes->all;
    // Taken and emptied under the same lock as the copy, so a later write by the guest counts for
    // the next frame.
    changes->area = std::exchange(shared->dirty, {});
    // A full redraw passes for a change of fonts, because the painter may not have copied plane 2
    // before.
    screen->painter.Update(shared->mode, shared->shown, vgaUser.memory, changes->all);
    return true;
}

// The cursor is no part of the memory: its old and its new place are drawn anew when it has moved.
void AddBlinkingParts(VGARect* area) {
    VGAPainter& painter = screen->painter;
    const VGAShared& shared = *vgaUser.shared;
    // The first half of each double period is off and the second on: with a period of 100, a time
    // of 150 is on and 250 is off. The period must not be 0.
    const bool isOn = PTSC_Get() % (2 * shared.blinkPeriod) > shared.blinkPeriod;
    if (painter.SetBlinkPhase(shared.blinkEnabled != 0, isOn)) {
        area->Add(painter.FindBlinking());
    }
    const VGACursor cursor = painter.GetCursor();
    if (cursor != screen->cursor) {
        // Stores the new cursor and adds the old one's place, which has to be drawn without it.
        area->Add(std::exchange(screen->cursor, cursor).area);
        area->Add(cursor.area);
    }
}

void Draw(const Changes& changes) {
    const VGAPainter& painter = screen->painter;
    if (changes.palette) {
        // Both palettes are kept up to date; the mode decides which of them the screen uses.
        WritePalette(screen->attributePalette,
                     painter.GetAttributePalette(screen->truncatesPalette));
        WritePalette(screen->dacPalette, painter.GetDACPalette(screen->truncatesPalette));
        SWBScreenComp_SetPalette(
            kScreen, painter.UsesDACPalette() ? screen->dacPalette : screen->attributePalette);
        // New colours can change pixels that aren't drawn again.
        SWBScreenComp_DamageScreen(kScreen);
    }
    if (changes.area.IsEmpty()) {
        return;
    }
    MKSRenderImageMap map;
    // Not discarded, unlike a palette: only the area is drawn, and the rest has to survive.
    mksRenderOps.active.MapImage({screen->surface, 0, 0}, MKS_MAP_WRITE, &map);
    painter.Draw(changes.area, map.data, map.rowPitch);
    mksRenderOps.active.UnmapImage(&map);
    SWBScreenComp_AddDamage(kScreen, painter.GetBox(changes.area));
}

void RequestFrame() {
    // Set before the request, so that the frame finds it.
    screen->updatePending = true;
    MKSFrame_Request();
}

// ---- The return of the VGA ---------------------------------------------------------------------

void PostHandOver(void*) { SVGAThread_PostRequest(kSharedSVGA.Get(), SVGA_REQUEST_VGA_HAND_OVER); }

}  // namespace

// ---- Power cycle -------------------------------------------------------------------------------

void VGAScreenPowerOn() {
    screen = std::make_unique<Screen>();
    screen->truncatesPalette = ConfigDB_GetBool(false, "vga.truncatePaletteTo16bpp");
    constexpr int32_t kFewColors = 16;
    // A remote display forced to 16 bits turns truncation on even where its own option is off.
    if (!screen->truncatesPalette && ConfigDB_GetBool(false, "remoteDisplay.forceDepth") &&
        ConfigDB_GetInt32(0, "RemoteDisplay.depth") == kFewColors) {
        Log("VGA: Enabling vga.truncatePaletteTo16bpp hack for autoinstalls\n");
        screen->truncatesPalette = true;
    }
}

void VGAScreenPowerOff() {
    (void)VGA_ArmHandOver(false);
    // Only after the hand-over has been revoked, as that still uses the screen.
    screen.reset();
}

// ---- Frames ------------------------------------------------------------------------------------

void VGA_ModeChanged() {
    VGAShared* const shared = vgaUser.shared;
    VGAMode mode;
    bool isResized = false;
    {
        // The mode is copied out, so that the user lock is free again before the MKS lock is
        // taken.
        const MXLockScope lock(&shared->userLock);
        mode = shared->mode;
        if (shared->svgaActive != 0 || mode.width == 0) {
            // No frame will follow to clear this, so it happens here.
            shared->updating = 0;
            screen->updatePending = false;
            return;
        }
        isResized = std::exchange(shared->sizeChanged, 0) != 0;
    }
    if (isResized || !screen->isDefined) {
        const MKSLockScope lock;
        // This also makes the next frame create surfaces of the new size and draw everything.
        ReleaseSurfaces();
        screen->width = mode.width;
        screen->height = mode.height;
        // If this fails, the screen counts as undefined: frames draw nothing, and the next request
        // tries again.
        screen->isDefined = SWBScreen_Define({.id = kScreen,
                                              .flags = SWB_SCREEN_VGA | SWB_SCREEN_PRIMARY,
                                              .width = mode.width,
                                              .height = mode.height,
                                              .x = 0,
                                              .y = 0}) != nullptr;
    }
    RequestFrame();
}

void VGA_PrepareFrame() {
    if (screen == nullptr || !std::exchange(screen->updatePending, false)) {
        return;
    }
    const bool needsSurfaces = screen->surface == MKS_RENDER_NO_ID;
    Changes changes;
    if (!TakeChanges(needsSurfaces, &changes)) {
        return;
    }
    // Works on the painter's new state, so it follows TakeChanges. It is needed before a full
    // redraw, too, because it sets the blink phase and remembers the cursor.
    AddBlinkingParts(&changes.area);
    if (changes.all) {
        changes.area = VGAMode_WholeScreen(screen->painter.Mode());
    }
    // The user lock is free again by now, so the guest isn't held up by the drawing.
    const MKSLockScope lock;
    if (needsSurfaces) {
        DefineSurfaces();
    }
    Draw(changes);
}

// What has changed is still noted, and the monitor doesn't ask again before it is drawn.
void VGA_SkipFrame() {}

void VGA_BeforeRendererChange() {
    if (screen != nullptr) {
        const MKSLockScope lock;
        // The screen stays defined; only its surfaces go.
        ReleaseSurfaces();
    }
}

void VGA_RendererChanged() {
    if (screen != nullptr) {
        // The missing surfaces make this frame a full one, even if the guest has changed nothing.
        RequestFrame();
    }
}

void VGA_ThreadExit() {
    if (screen == nullptr) {
        return;
    }
    // Keeps a late frame from creating the surfaces again.
    screen->updatePending = false;
    const MKSLockScope lock;
    ReleaseSurfaces();
}

// ---- Who has the screen ------------------------------------------------------------------------

void VGA_SetSVGAActive(bool active) {
    VGAShared* const shared = vgaUser.shared;
    {
        const MXLockScope lock(&shared->userLock);
        // Set before the screen is taken down, so that a frame in between finds nothing to draw.
        shared->svgaActive = active;
        if (!active) {
            // Has VGA_ModeChanged define the screen again, and the frame after it draw everything.
            shared->sizeChanged = shared->redrawAll = 1;
            VGARefresh();
        }
    }
    if (active && screen->isDefined) {
        const MKSLockScope lock;
        // Comes before the screen is destroyed, because the surface is detached only from a
        // defined screen.
        ReleaseSurfaces();
        SWBScreen_Destroy(kScreen);
        screen->isDefined = false;
    }
}

bool VGA_ArmHandOver(bool arm) {
    const bool wasArmed = screen->handOverArmed.exchange(arm);
    if (wasArmed) {
        // Arming again starts the delay anew. If the callback has already posted its request, the
        // cleared flag makes VGA_HandOver ignore that.
        Poll_CallbackRemoveRTime(PostHandOver, nullptr, false);
    }
    if (!arm) {
        return wasArmed;
    }
    if (Poll_CallbackRTime(PostHandOver, nullptr, kHandOverDelayUs, false, nullptr) !=
        PollSuccess) {
        // Nothing will come, so a later call mustn't report a hand-over as still pending.
        screen->handOverArmed = false;
        return false;
    }
    return true;
}

void VGA_HandOver() {
    // A request that was revoked after it had been posted ends here.
    if (screen->handOverArmed.exchange(false)) {
        const SVGAUserLockScope lock;
        SVGA_SetDisplayMode(0);
    }
}

// ---- The text on the screen --------------------------------------------------------------------

VGATextScreen VGA_TextSnapshot() {
    VGAShared* const shared = vgaUser.shared;
    if (shared == nullptr) {
        // No rows: that is how VGA_LogScreenshot sees that there is no text.
        return {};
    }
    const MXLockScope lock(&shared->userLock);
    const VGAMode& mode = shared->mode;
    if (shared->svgaActive != 0 || mode.kind != VGA_MODE_TEXT) {
        return {};
    }
    VGATextScreen text = {.columns = mode.columns, .rows = mode.rows};
    for (uint32_t row = 0; row < mode.rows; row++) {
        for (uint32_t column = 0; column < mode.columns; column++) {
            // Read from the guest's memory and not from the painter's copy, so the user lock is
            // enough and no frame has to be drawn first.
            const uint16_t offset =
                VGAMode_GetOffset(mode, mode.start + row * mode.lineOffset + column, 0);
            text.characters += static_cast<char>(vgaUser.memory[offset]);
            text.attributes.push_back(vgaUser.memory[kVGAPlaneBytes + offset]);
        }
    }
    return text;
}

void VGA_LogScreenshot() {
    // The snapshot is a copy, so no lock is held while the log is written.
    const VGATextScreen text = VGA_TextSnapshot();
    if (text.rows == 0) {
        return;
    }
    Log("VGA: Starting %dx%d screenshot\n", text.columns, text.rows);
    for (uint32_t row = 0; row < text.rows; row++) {
        std::string line = text.characters.substr(size_t{row} * text.columns, text.columns);
        // One space for each character keeps the columns aligned. Codes above 0x7E are caught
        // whether char is signed or not: as negative numbers they are below the space.
        std::ranges::replace_if(
            line, [](char c) { return c < ' ' || c > '~'; }, ' ');
        Log("%s\n", line.c_str());
    }
    Log("VGA: Ending %dx%d screenshot\n", text.columns, text.rows);
}
