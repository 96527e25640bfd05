/*
 * Keeps a copy of the guest's screens in memory while there are VNC back-ends, and passes changes
 * of picture, layout and cursor on to them. A change of the screens only marks the topology as
 * pending; the copies are made anew at the next frame or when a client attaches. For each frame,
 * the damaged tiles of a screen are copied from its present surface, and those still marked
 * afterwards go to the back-ends. VNCSWBStart has to come first: until then the frame and cursor
 * calls do nothing.
 */
#include "mks/backends/vnc/vncSwb.h"

#include <algorithm>
#include <memory>
#include <vector>

#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "lib/region/blit2d.h"
#include "mks/backends/vnc/vncBackendInt.h"
#include "mks/main/mks.h"
#include "mks/main/mksFrame.h"
#include "mks/main/mksMemMgr.h"
#include "mks/renderers/mksRenderOps.h"
#include "mks/swb/swbCursor.h"
#include "mks/swb/swbScreen.h"
#include "mks/swb/swbScreenComp.h"

namespace {

// The changes after which the mirror's screens aren't the guest's any more.
constexpr uint32_t kTopologyChanges = SWB_SCREEN_DEFINED | SWB_SCREEN_DESTROYED |
                                      SWB_SCREEN_RESIZED | SWB_SCREEN_MOVED |
                                      SWB_SCREEN_BOUNDS_CHANGED;

struct MirroredScreen {
    // Used to find the screen for an update. The back-ends know a screen by its place in the list
    // instead, which can differ from this.
    int32_t id;
    miBox rect;  // on the guest's desktop
    // Rows follow each other without padding, so the stride is the width times four bytes.
    MKSMemPtr<uint32_t, MKSMemTag::SWBVNCBackend> pixels;
    // All clear between two updates.
    TileBitmap tiles;     // to look at in this frame
    bool isRead = false;  // the pixels have been the guest's once
};

// Under the MKS lock.
struct Mirror {
    bool isActive = false;
    // While this is set, the list below may still describe the screens from before the change.
    bool isTopologyPending = false;
    std::vector<MirroredScreen> screens;
    bool isCursorVisible = false;  // as the clients know it
} mirror;

// The result points into the mirror's pixels, so it holds only until the screens are cleared. A
// screen that hasn't been read yet has null pixels: its size is known, but there is no picture to
// send.
std::vector<VNCScreen> Topology() {
    std::vector<VNCScreen> topology;
    for (const MirroredScreen& screen : mirror.screens) {
        topology.push_back(
            {.rect = screen.rect,
             .pixels = screen.isRead ? screen.pixels.get() : nullptr,
             .strideBytes = static_cast<size_t>(Rect_Width(screen.rect)) * sizeof(uint32_t)});
    }
    return topology;
}

// The pixels of all screens are gone, so the next frame has to bring them all.
void WantTopology() {
    // The old copies stay in place until ReadTopology, so servers can go on reading them.
    mirror.isTopologyPending = true;
    SWBScreenComp_DamageAll();
    MKSFrame_RequestWithDelay();
}

void ReadTopology() {
    mirror.isTopologyPending = false;
    // Has to come before the list is cleared, which frees pixels that the servers may still point
    // to.
    VNCBackendTopologyChanging();
    mirror.screens.clear();
    uint32_t cursor = 0;
    while (const SWBScreen* screen = SWBScreen_IterNext(&cursor)) {
        MirroredScreen mirrored = {.id = screen->id, .rect = SWBScreen_GetRect(*screen)};
        // The count is multiplied as size_t, so a large screen doesn't overflow 32 bits. The
        // pixels start as zeros.
        mirrored.pixels.reset(static_cast<uint32_t*>(MKSMemMgrCalloc(
            MKSMemTag::SWBVNCBackend, size_t{screen->width} * screen->height, sizeof(uint32_t))));
        std::optional<TileBitmap> tiles =
            TileBitmap_CreateWithData(screen->width, screen->height, VNC_TILE_SIZE);
        // A screen without memory is left out and the others are still mirrored. Those behind it
        // move up one place, which the back-ends see as the screen's number.
        if (mirrored.pixels == nullptr || !tiles) {
            Warning(
                "VNC-SWBCommon: failed to create shadowFrameBuffer for screen: %zu "
                "(mksScreenID: %d)\n",
                mirror.screens.size(), screen->id);
            continue;
        }
        mirrored.tiles = std::move(*tiles);
        mirror.screens.push_back(std::move(mirrored));
    }
    VNCBackendSetTopology(Topology());
}

// Copies the marked tiles, and leaves those marked that differed. False when there is no picture of
// the screen's size.
bool CopyTiles(MirroredScreen* screen, uint32_t surface) {
    MKSRenderImageMap map;
    mksRenderOps.active.MapImage({surface, 0, 0}, MKS_MAP_READ, &map);
    const int32_t width = Rect_Width(screen->rect);
    const int32_t height = Rect_Height(screen->rect);
    const size_t pitch = static_cast<size_t>(width) * sizeof(uint32_t);
    // The surface may be larger than the screen but not smaller, or the copy would read beyond its
    // end.
    const bool isWhole = map.data != nullptr && map.extent.width >= static_cast<uint32_t>(width) &&
                         map.extent.height >= static_cast<uint32_t>(height);
    // Without the comparison, which is a setting, marked tiles stay marked even if their pixels
    // are the same.
    const bool isCopied =
        isWhole && Blit_Copy2D({.dst = screen->pixels.get(),
                                .dstPitch = static_cast<int32_t>(pitch),
                                .dstSize = pitch * static_cast<size_t>(height),
                                .src = map.data,
                                .srcPitch = static_cast<int32_t>(map.rowPitch),
                                .srcSize = size_t{map.rowPitch} * map.extent.height,
                                .bpp = 32,
                                .width = width,
                                .height = height,
                                .compare = mks.config.remoteDisplayEnableFramebufferDiffing,
                                .clearXChannel = true},
                               &screen->tiles);
    // A surface that was mapped but turned out too small has to be unmapped as well.
    if (map.data != nullptr) {
        mksRenderOps.active.UnmapImage(&map);
    }
    return isCopied;
}

VNCCursor GuestCursor() {
    VNCCursor image;
    const RasterCursor* cursor = SWBCursor_GetDefinition();
    // A hidden or undefined cursor is passed on as an empty image.
    if (!SWBCursor_IsVisible() || cursor == nullptr) {
        return image;
    }
    std::unique_ptr<RasterCursor> converted;
    // A cursor made of masks is converted to one with alpha first. If that fails, the pointer is
    // null and the image stays empty.
    if (cursor->type == RasterCursorType::Masks) {
        converted = SWBCursorImage_ToAlpha(*cursor, SWBInvert::AllowInvert);
        cursor = converted.get();
    }
    if (cursor != nullptr) {
        image = {.width = static_cast<int32_t>(cursor->width),
                 .height = static_cast<int32_t>(cursor->height),
                 .hotX = static_cast<int32_t>(cursor->hotSpotX),
                 .hotY = static_cast<int32_t>(cursor->hotSpotY),
                 .argb = cursor->pixels};
    }
    return image;
}

miPoint GuestCursorPosition() {
    const SWBCursorPosition position = SWBCursor_GetPosition();
    const SWBScreen* screen = SWBScreen_Get(position.screenId);
    const miPoint point = {position.x, position.y};
    // On a screen whose corner is at 1920,0 the position 10,20 becomes 1930,20. If the screen
    // isn't known, the position is passed on unchanged.
    return screen == nullptr ? point : SWBScreen_LocalToGlobal(*screen, point);
}

}  // namespace

void VNCSWBStart(VNCSWBClients clients) {
    VERIFY(!mirror.isActive);
    mirror.isActive = true;
    mirror.isCursorVisible = SWBCursor_IsVisible();
    MKSFrame_SetWatching(MKSFrameWatcher::RemoteDisplay, true);
    WantTopology();
    // Reading at once clears the pending mark but not the damage, so the next frame still fills
    // the new copies. Otherwise the topology stays pending until that frame.
    if (clients == VNCSWBClients::AreNew) {
        ReadTopology();
    }
}

void VNCSWBStop() {
    // Frees the mirrored pixels and resets the flags, so VNCSWBStart can be called again.
    mirror = {};
    MKSFrame_SetWatching(MKSFrameWatcher::RemoteDisplay, false);
}

VNCResult VNCSWBAttach(VNCServer* server) {
    if (SWBCursor_IsDefined()) {
        VNCEncode_ServerSetCursor(server, GuestCursor());
        const miPoint position = GuestCursorPosition();
        VNCEncode_ServerSetCursorPosition(server, position.x, position.y);
    }
    // A position in the list of screens, not the mouse cursor. The call below only finds out
    // whether there is any screen.
    uint32_t cursor = 0;
    if (mirror.isTopologyPending && SWBScreen_IterNext(&cursor) != nullptr) {
        ReadTopology();
    }
    // One that is still pending reaches the new client with all others.
    return mirror.isTopologyPending || mirror.screens.empty()
               ? VNC_SUCCESS
               : VNCEncode_ServerSetTopology(server, Topology());
}

void VNCSWB_ScreenChanged(int32_t, uint32_t changes) {
    // If a topology is already pending, everything is damaged and a frame is on its way, so
    // further changes need nothing more.
    if (mirror.isActive && (changes & kTopologyChanges) != 0 && !mirror.isTopologyPending) {
        WantTopology();
    }
}

void VNCSWB_UpdateScreen(int32_t screenId) {
    if (!mirror.isActive) {
        return;
    }
    if (mirror.isTopologyPending) {
        // However many changes came before this frame, the copies are made anew once.
        ReadTopology();
    }
    const auto screen = std::ranges::find(mirror.screens, screenId, &MirroredScreen::id);
    if (screen == mirror.screens.end()) {
        // Shared by all screens and never reset, so the message doesn't come with every frame.
        static bool isLogged = false;
        if (!isLogged) {
            isLogged = true;
            Log("VNC-SWBCommon: Unable to process VNC update: no shadow framebuffer for MKS screen "
                "%d\n",
                screenId);
        }
        return;
    }
    for (const miBox& box : miRegionBoxes(SWBScreenComp_GetDamage(screenId))) {
        TileBitmap_SetBox(&screen->tiles, box);
    }
    const uint32_t surface = SWBScreenComp_GetPresentSurface(screenId);
    // Without a usable picture the screen is blanked, and all its tiles are marked so that clients
    // don't keep the old content.
    if (surface == MKS_RENDER_NO_ID || !CopyTiles(&*screen, surface)) {
        std::fill_n(screen->pixels.get(),
                    static_cast<size_t>(Rect_Width(screen->rect)) *
                        static_cast<size_t>(Rect_Height(screen->rect)),
                    0);
        TileBitmap_SetAll(&screen->tiles);
    }
    if (!screen->isRead) {
        // The first update sends the topology again, now with pixels in place of null, so it needs
        // no separate list of tiles.
        screen->isRead = true;
        VNCBackendSetTopology(Topology());
    } else if (TileBitmap_CountSet(screen->tiles) > 0) {
        VNCBackendUpdateScreen(static_cast<size_t>(screen - mirror.screens.begin()), screen->tiles);
    }
    // Marks left over would have their tiles copied again in the next frame.
    TileBitmap_ClearAll(&screen->tiles);
}

void VNCSWB_UpdateCursor() {
    if (mirror.isActive) {
        mirror.isCursorVisible = SWBCursor_IsVisible();
        VNCBackendSetCursor(GuestCursor());
    }
}

void VNCSWB_UpdateCursorPosition() {
    if (!mirror.isActive) {
        return;
    }
    // Visibility can change without a new cursor image, so it is compared here too, and the image
    // goes out before the position.
    if (mirror.isCursorVisible != SWBCursor_IsVisible()) {
        VNCSWB_UpdateCursor();
    }
    VNCBackendSetCursorPosition(GuestCursorPosition());
}
