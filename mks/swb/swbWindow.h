// The host's windows that show the guest's desktop.
//
// A window is a wish of a user interface: show this part of the desktop there, at this scale. The
// user interface defines windows through the tree database or the control channel. What they show
// is drawn by swbWinComp.h, and appears through hwinMuxMain.h.
//
//     source    a rectangle of the desktop, or of one screen
//     dest      where it is drawn in the host's window, in units of `pixelScale` host pixels
//
// "A window point" below is in dest units. Windows of one group stand for one desktop: the pointer
// moves from one to the other.
//
// Windows are defined and destroyed with the MKS lock held. The calls marked "any thread" take
// "swbDataLock" by themselves; the others need the MKS lock.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "lib/region/rect.h"
#include "mks/swb/swbScreen.h"

inline constexpr uint32_t SWB_MAX_WINDOWS = 4096;
inline constexpr uint32_t SWB_NO_WINDOW = UINT32_MAX;
inline constexpr uint32_t SWB_NO_GROUP = UINT32_MAX;
inline constexpr uint32_t SWB_NO_BITMAP = UINT32_MAX;
inline constexpr uint32_t SWB_NUM_OVERLAYS = 4;

enum SWBWindowFlags : uint32_t {
    SWB_WINDOW_ENABLE_MOUSE = 0x1,
    SWB_WINDOW_HAS_HOST_ORIGIN = 0x2,
    SWB_WINDOW_ALLOW_GRAB = 0x4,
    SWB_WINDOW_IS_RENDERING = 0x8,
    SWB_WINDOW_LIMIT_REFRESH_RATE = 0x10,
    SWB_WINDOW_DESTROY_PENDING = 0x20,  // internal
};

// Shared and never changed, so that a changed list is another pointer.
using SWBRectList = std::vector<miBox>;
using SWBRectListRef = std::shared_ptr<const SWBRectList>;
// Groups of four decimal numbers, x1 y1 x2 y2. Null for an empty text, for one that isn't made of
// such groups, and for more than 32,768 rectangles.
SWBRectListRef SWBRectList_Parse(std::string_view text);

// A picture that the user interface lays over the window.
struct SWBWindowOverlay {
    uint32_t bitmapId = SWB_NO_BITMAP;  // below 4096
    uint32_t alpha = 255;
    bool aboveMouse = true;  // drawn over the pointer
    miBox destRect = {};
    bool operator==(const SWBWindowOverlay&) const = default;
};

struct SWBWindowDef {
    uint32_t id = SWB_NO_WINDOW;
    uint32_t flags = 0;
    uint32_t groupId = SWB_NO_GROUP;
    miBox sourceRect = {};
    int32_t sourceScreenId = SWB_NO_SCREEN;  // whose local coordinates these are; or global ones
    miPoint hostOrigin = {};                 // of the host's window on the host's desktop
    miBox destRect = {};
    uint32_t pixelScale = 1;
    uint64_t hostWindow = 0;
    uint64_t hostSurface = 0;
    uint32_t generation = 0;
    int32_t hostWidth = 0;  // of the host's window, in dest units
    int32_t hostHeight = 0;
    bool uiDraws = false;  // the user interface draws the host's window by itself
    uint64_t uiPort = 0;
    SWBRectListRef clipRegion;         // in dest units
    SWBRectListRef mouseUngrabRegion;  // where the pointer leaves the guest
    std::array<SWBWindowOverlay, SWB_NUM_OVERLAYS> overlays;
};

// The pixels of an overlay, with alpha. The windows that show one share it.
struct SWBOverlayBitmap {
    uint32_t width;
    uint32_t height;
    std::vector<uint32_t> pixels;
};

struct SWBWindow : SWBWindowDef {
    uint32_t nextInGroup = SWB_NO_WINDOW;  // a ring
    uint32_t prevInGroup = SWB_NO_WINDOW;
    std::array<std::shared_ptr<const SWBOverlayBitmap>, SWB_NUM_OVERLAYS> overlayBitmaps;
};

enum SWBWindowChange : uint32_t {
    SWB_WINDOW_DEFINED = 0x1,
    SWB_WINDOW_DESTROYED = 0x2,
    SWB_WINDOW_ATTACHED = 0x4,  // a presentation back-end gets (with 0x1) or loses (with 0x2) it
    SWB_WINDOW_SOURCE_SCREEN = 0x8,
    SWB_WINDOW_SOURCE_RECT = 0x10,
    SWB_WINDOW_DEST = 0x20,
    SWB_WINDOW_HOST = 0x40,
    SWB_WINDOW_MOUSE_ENABLED = 0x80,
    SWB_WINDOW_GRAB_ALLOWED = 0x100,
    SWB_WINDOW_GROUP = 0x200,
    SWB_WINDOW_CLIP = 0x400,
    SWB_WINDOW_HOST_ORIGIN = 0x800,
    SWB_WINDOW_UNGRAB_REGION = 0x1000,
    SWB_WINDOW_OVERLAY_BITMAP = 0x2000,
    SWB_WINDOW_OVERLAY_ALPHA = 0x4000,
    SWB_WINDOW_OVERLAY_RECT = 0x8000,
    SWB_WINDOW_OVERLAY_0 = 0x20000,  // shifted left by the number of the overlay that changed
    SWB_WINDOW_RENDERING = 0x200000,
    SWB_WINDOW_REFRESH_RATE = 0x400000,
};

// ---- Definition -------------------------------------------------------------------------------

// Checks a definition from outside, and logs why it is refused. Makes it consistent: the host's
// window is at least as large as `destRect` reaches, which begins inside it, and bitmap ids that
// can't exist become none.
[[nodiscard]] bool SWBWindow_Validate(SWBWindowDef* definition);
// Creates or changes the window. The definition has passed SWBWindow_Validate.
void SWBWindow_Define(const SWBWindowDef& definition);
void SWBWindow_Destroy(uint32_t id);  // nothing when there is no such window
void SWBWindow_DestroyAll();
// For callers that may be inside a call on the window: it is destroyed soon, as an MKS action.
void SWBWindow_MarkForDestroy(uint32_t id);
void SWBWindow_DestroyMarked();

// ---- Queries ----------------------------------------------------------------------------------

const SWBWindow* SWBWindow_Get(uint32_t id);                 // null when there is no such window
std::vector<uint32_t> SWBWindow_GetIdSet();                  // in rising order. Any thread
std::optional<SWBWindowDef> SWBWindow_GetInfo(uint32_t id);  // any thread
// unsigned SWBWindow_GetCount();   in qev/calls/screen.h

// The next one of the group; the window itself when it is alone.
const SWBWindow* SWBWindow_NextInGroup(const SWBWindow& window);
bool SWBWindow_IsAloneInGroup(uint32_t id);  // any thread

miBox SWBWindow_ScaleRect(const SWBWindowDef& window, const miBox& rect);  // dest units to pixels
miBox SWBWindow_GetScaledDestRect(const SWBWindowDef& window);             // in host pixels
// A scrolled window's destination begins at negative coordinates: this is what remains.
miBox SWBWindow_GetVisibleDestRect(const SWBWindowDef& window);
miBox SWBWindow_GetHostRect(const SWBWindowDef& window);  // {0, 0, size in host pixels}
std::optional<miPoint> SWBWindow_GetHostOrigin(const SWBWindowDef& window);
// Empty when the source's screen isn't there.
std::optional<miBox> SWBWindow_GetGlobalSourceRect(const SWBWindowDef& window);
// The screen of which the window shows exactly the whole, or SWB_NO_SCREEN.
int32_t SWBWindow_GetMatchingScreen(const SWBWindowDef& window);

// ---- Positions. Any thread --------------------------------------------------------------------

// Where a window point is on the guest's desktop; always inside the source.
std::optional<miPoint> SWBWindow_PointToGuest(uint32_t id, miPoint point);
// And on which screen.
std::optional<SWBScreenPoint> SWBWindow_PointToScreen(uint32_t id, miPoint point,
                                                      SWBNearest nearest);
// Where it is on the host's desktop. Nothing for a window that has no host origin.
std::optional<miPoint> SWBWindow_ToHostPoint(uint32_t id, miPoint point);

struct SWBWindowPoint {
    SWBWindowDef window;
    miPoint point;
};
// Which window of the group of `id` shows the guest's point, and where. The point is local to
// `screenId`, or global.
std::optional<SWBWindowPoint> SWBWindow_FindAtGuestPoint(int32_t screenId, miPoint point,
                                                         uint32_t id);

enum SWBHostPointFlags : uint32_t {
    SWB_HOST_POINT_OWN = 0x2,          // the point is inside the given window
    SWB_HOST_POINT_INSIDE = 0x4,       // inside some window
    SWB_HOST_POINT_OWN_EDGE = 0x8,     // on the outermost pixels of the given window
    SWB_HOST_POINT_OUTER_EDGE = 0x10,  // on those of some window, and no other one is next to it
};
struct SWBHostPoint {
    uint32_t windowId;
    miPoint point;   // a window point, which may be outside the window
    uint32_t flags;  // SWBHostPointFlags
};
// The window of the group of `id` that is nearest to a point of the host's desktop. Nothing when
// none of them has a host origin.
std::optional<SWBHostPoint> SWBWindow_FindAtHostPoint(miPoint hostPoint, uint32_t id);
// Whether the window point is where the pointer leaves the guest.
bool SWBWindow_InUngrabRegion(uint32_t id, miPoint point);
