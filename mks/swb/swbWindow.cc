/*
 * Keeps the table of windows that user interfaces define, and translates positions between guest,
 * window and host. A definition passes SWBWindow_Validate, which also completes it, and then
 * SWBWindow_Define, which stores it, works out which parts have changed and tells the listeners.
 * Changes to the table are made under swb.lock, but listeners are told after its release. Windows
 * with the same group id form a ring linked by window ids, which the searches by position walk
 * from a given window.
 */
#include "mks/swb/swbWindow.h"

#include <algorithm>
#include <charconv>
#include <utility>

#include "lib/log/log.h"
#include "mks/main/mks.h"
#include "mks/main/mksFrame.h"
#include "mks/swb/hwinMuxMain.h"
#include "mks/swb/renderMain.h"
#include "mks/swb/swbInt.h"
#include "mks/swb/swbListeners.h"
#include "qev/calls/screen.h"

namespace {

constexpr uint32_t kMaxBitmaps = 4096;
// Bounds what a text can make SWBRectList_Parse allocate: four numbers for a rectangle, thus
// 131,072 numbers.
constexpr size_t kMaxListRects = 32768;

ExclLockScope Lock() { return ExclLockScope(swb.lock.get()); }

// For ids taken from a ring's links, whose windows exist; unlike SWBWindow_Get it doesn't check.
const SWBWindow& InGroup(uint32_t id) { return *swb.windows[id]; }

void LogCount() {
    Log("SWBWindow: Number of MKSWindows changed: %d rendering MKSWindow(s) of total %d.\n",
        swb.numRenderingWindows, swb.numWindows);
}

bool IsRendering(const SWBWindowDef& window) { return window.flags & SWB_WINDOW_IS_RENDERING; }

}  // namespace

// ---- Lists of rectangles ----------------------------------------------------------------------

SWBRectListRef SWBRectList_Parse(std::string_view text) {
    constexpr const char* kSpace = " \t\n\r\f\v";
    std::vector<int32_t> numbers;
    // Skips the space itself, since std::from_chars accepts none before a number. A sign also ends
    // the number before it, so "3-5" reads as 3 and -5.
    for (size_t at = 0; (at = text.find_first_not_of(kSpace, at)) != text.npos;) {
        int32_t number;
        const auto [end, error] =
            std::from_chars(text.data() + at, text.data() + text.size(), number);
        // A character that starts no number, a value beyond 32 bits or one number too many rejects
        // the whole text, rather than giving a shortened list.
        if (error != std::errc() || numbers.size() == kMaxListRects * 4) {
            return nullptr;
        }
        numbers.push_back(number);
        at = static_cast<size_t>(end - text.data());
    }
    // Empty text is refused as well, so a list that is returned holds at least one rectangle.
    // Whether its corners are in order isn't checked.
    if (numbers.empty() || numbers.size() % 4 != 0) {
        return nullptr;
    }
    auto list = std::make_shared<SWBRectList>();
    for (size_t i = 0; i < numbers.size(); i += 4) {
        list->push_back({numbers[i], numbers[i + 1], numbers[i + 2], numbers[i + 3]});
    }
    return list;
}

// ---- Geometry ---------------------------------------------------------------------------------

miBox SWBWindow_ScaleRect(const SWBWindowDef& window, const miBox& rect) {
    // Multiplies in 64 bits and clamps, so an edge of 2,000,000,000 at scale 2 becomes INT32_MAX
    // instead of wrapping to a negative one.
    const auto edge = [&window](int64_t value) {
        return static_cast<int32_t>(
            std::clamp<int64_t>(value * window.pixelScale, INT32_MIN, INT32_MAX));
    };
    return {edge(rect.x1), edge(rect.y1), edge(rect.x2), edge(rect.y2)};
}

miBox SWBWindow_GetScaledDestRect(const SWBWindowDef& window) {
    return SWBWindow_ScaleRect(window, window.destRect);
}

// Cuts off what is scrolled out to the left and above: {-21, -30, 75, 66} becomes {0, 0, 75, 66}.
// The right and lower edges need no cut, as validation makes the host size reach them. Empty if
// the whole destination is scrolled out.
miBox SWBWindow_GetVisibleDestRect(const SWBWindowDef& window) {
    miBox visible;
    Rect_Intersect(&visible, window.destRect, {0, 0, INT32_MAX, INT32_MAX});
    return visible;
}

miBox SWBWindow_GetHostRect(const SWBWindowDef& window) {
    return SWBWindow_ScaleRect(window, {0, 0, window.hostWidth, window.hostHeight});
}

std::optional<miPoint> SWBWindow_GetHostOrigin(const SWBWindowDef& window) {
    return window.flags & SWB_WINDOW_HAS_HOST_ORIGIN ? std::optional(window.hostOrigin)
                                                     : std::nullopt;
}

// Without a source screen the rectangle already is in desktop coordinates; with one it is relative
// to that screen, and there is no result once the screen has gone.
std::optional<miBox> SWBWindow_GetGlobalSourceRect(const SWBWindowDef& window) {
    if (window.sourceScreenId == SWB_NO_SCREEN) {
        return window.sourceRect;
    }
    const SWBScreen* screen = SWBScreen_Get(window.sourceScreenId);
    return screen ? std::optional(SWBScreen_LocalRectToGlobal(*screen, window.sourceRect))
                  : std::nullopt;
}

// Looks for a screen whose rectangle equals the source exactly; a window that shows part of a
// screen, or several, gets SWB_NO_SCREEN. A window bound to a screen can match no other, even one
// at the same place.
int32_t SWBWindow_GetMatchingScreen(const SWBWindowDef& window) {
    const std::optional<miBox> source = SWBWindow_GetGlobalSourceRect(window);
    uint32_t cursor = 0;
    // Without a source rectangle the loop ends before it asks for a screen.
    while (const SWBScreen* screen = source ? SWBScreen_IterNext(&cursor) : nullptr) {
        const bool isCandidate =
            window.sourceScreenId == SWB_NO_SCREEN || window.sourceScreenId == screen->id;
        if (isCandidate && SWBScreen_GetRect(*screen) == *source) {
            return screen->id;
        }
    }
    return SWB_NO_SCREEN;
}

// ---- Validation -------------------------------------------------------------------------------

bool SWBWindow_Validate(SWBWindowDef* definition) {
    SWBWindowDef& window = *definition;
    const int64_t max = RenderMain_GetMaxTextureSize();
    const auto maxSize = static_cast<int32_t>(max);

    // The id becomes an index, and the table grows to hold it, so this bounds the table too.
    if (window.id >= SWB_MAX_WINDOWS) {
        static uint32_t counter;
        LogThrottled(&counter, "SWBWindow: Window validation failed: invalid window id %u.\n",
                     window.id);
        return false;
    }
    // Group ids are indexes in the same way, except for the value that stands for no group.
    if (window.groupId >= SWB_MAX_WINDOWS && window.groupId != SWB_NO_GROUP) {
        static uint32_t counter;
        LogThrottled(&counter, "SWBWindow: Window #%u validation failed: invalid group id %u.\n",
                     window.id, window.groupId);
        return false;
    }
    if (window.hostWindow == 0 && window.hostSurface == 0) {
        static uint32_t counter;
        LogThrottled(&counter,
                     "SWBWindow: Window #%u validation failed: no valid host window or host "
                     "surface.\n",
                     window.id);
        return false;
    }
    // Has to come before the sizes are checked, because `fits` divides by the scale.
    if (window.pixelScale == 0) {
        static uint32_t counter;
        LogThrottled(&counter, "SWBWindow: Window #%u validation failed: invalid pixel scale %u.\n",
                     window.id, window.pixelScale);
        return false;
    }

    const miBox& dest = window.destRect;
    // Divides the limit rather than multiplying the size, which rules out overflow. With a limit
    // of 16,384 and scale 3, 5,461 passes and 5,462 doesn't, as it would be 16,386 host pixels.
    const auto fits = [&](int64_t size) { return size > 0 && size <= max / window.pixelScale; };
    // Subtracts in 64 bits, since corners far apart would overflow 32; a reversed rectangle comes
    // out negative and is refused.
    if (!fits(int64_t{dest.x2} - dest.x1) || !fits(int64_t{dest.y2} - dest.y1)) {
        static uint32_t counter;
        LogThrottled(&counter,
                     "SWBWindow: Window #%u validation failed: invalid dest rect LTRB (%d, %d, %d, "
                     "%d), scale %u, maxWindowSize=%d.\n",
                     window.id, dest.x1, dest.y1, dest.x2, dest.y2, window.pixelScale, maxSize);
        return false;
    }
    // A destination may begin at negative coordinates when it is scrolled, but has a limit in
    // position as well as size. With 16,384, one that starts at -9,000 at scale 2 lies at -18,000
    // and is refused.
    if (!Rect_ContainsRect({-maxSize, -maxSize, maxSize, maxSize},
                           SWBWindow_GetScaledDestRect(window))) {
        static uint32_t counter;
        LogThrottled(&counter,
                     "SWBWindow: Window #%u definition failed: invalid dest location LTRB(%d, %d, "
                     "%d, %d), scale %u, maxWindowSize=%d.\n",
                     window.id, dest.x1, dest.y1, dest.x2, dest.y2, window.pixelScale, maxSize);
        return false;
    }
    const miBox& source = window.sourceRect;
    // The source may be larger than a texture; its width and height just have to be representable
    // in 32 bits.
    const auto isSpan = [](int64_t size) { return size > 0 && size < INT32_MAX; };
    if (!isSpan(int64_t{source.x2} - source.x1) || !isSpan(int64_t{source.y2} - source.y1)) {
        static uint32_t counter;
        LogThrottled(&counter,
                     "SWBWindow: Window #%u validation failed: invalid source rect LTRB (%d, %d, "
                     "%d, %d), maxWindowSize=%d.\n",
                     window.id, source.x1, source.y1, source.x2, source.y2, maxSize);
        return false;
    }

    // Both zero means that no host size was given. If just one is zero, it is raised to the
    // destination's edge below.
    if (window.hostWidth == 0 && window.hostHeight == 0) {
        window.hostWidth = Rect_Width(dest);
        window.hostHeight = Rect_Height(dest);
    }
    // Enlarges the host size until it reaches the destination's far edge: {10, 0, 74, 48} has a
    // width of 64, which becomes 74. The sign is noted first, because the enlarging would hide a
    // negative size.
    const auto covers = [&](int32_t* size, int32_t edge) {
        const bool isNegative = *size < 0;
        *size = std::max(*size, edge);
        return !isNegative && fits(*size);
    };
    // Both sizes are worked out before either is judged, so the message below shows the two as
    // they were adjusted.
    const bool hasWidth = covers(&window.hostWidth, dest.x2);
    if (const bool hasHeight = covers(&window.hostHeight, dest.y2); !hasWidth || !hasHeight) {
        static uint32_t counter;
        LogThrottled(&counter,
                     "SWBWindow: Window #%u validation failed: invalid host window size %d x %d, "
                     "scale %u, maxWindowSize=%d.\n",
                     window.id, window.hostWidth, window.hostHeight, window.pixelScale, maxSize);
        return false;
    }
    // An overlay with an impossible id costs the window that overlay, not its definition.
    for (SWBWindowOverlay& overlay : window.overlays) {
        if (overlay.bitmapId >= kMaxBitmaps) {
            overlay.bitmapId = SWB_NO_BITMAP;
        }
    }
    return true;
}

// ---- Groups -----------------------------------------------------------------------------------

namespace {

// Puts the window into its group's ring, right behind the head: with 1 as head of 1, 2, adding 3
// gives 1, 3, 2. Needs the lock, and the old links must already be undone.
void LinkIntoGroup(SWBWindow* window) {
    // A window without a group is a ring of its own, so walking from it needs no special case.
    window->nextInGroup = window->prevInGroup = window->id;
    if (window->groupId == SWB_NO_GROUP) {
        return;
    }
    if (window->groupId >= swb.groups.size()) {
        swb.groups.resize(window->groupId + 1, SWB_NO_WINDOW);
    }
    uint32_t& head = swb.groups[window->groupId];
    if (head == SWB_NO_WINDOW) {
        head = window->id;
        return;
    }
    SWBWindow& before = *swb.windows[head];
    window->prevInGroup = head;
    window->nextInGroup = before.nextInGroup;
    // Must read the head's old successor before the next statement replaces it. If the head was
    // alone, that successor is the head itself, which closes the ring of two.
    swb.windows[before.nextInGroup]->prevInGroup = window->id;
    before.nextInGroup = window->id;
}

// Finds its neighbours, and a lone window itself, through the table. So it has to run while the
// window is still there and before its group id is overwritten.
void UnlinkFromGroup(SWBWindow* window) {
    if (window->groupId == SWB_NO_GROUP) {
        return;
    }
    uint32_t& head = swb.groups[window->groupId];
    // The head moves on to the next window; a ring that ends leaves its group empty for the next
    // one to join.
    if (head == window->id) {
        head = window->nextInGroup == window->id ? SWB_NO_WINDOW : window->nextInGroup;
    }
    swb.windows[window->prevInGroup]->nextInGroup = window->nextInGroup;
    swb.windows[window->nextInGroup]->prevInGroup = window->prevInGroup;
}

// Calls visit(window) for each window of the group of `id`, beginning with that, until it returns
// false.
template <typename Visit>
void ForEachInGroup(uint32_t id, Visit visit) {
    // An unknown id visits nothing.
    const SWBWindow* window = SWBWindow_Get(id);
    while (window && visit(*window)) {
        // The ring has no end of its own, so the walk stops when the next window would be the one
        // it began with.
        window = window->nextInGroup == id ? nullptr : &InGroup(window->nextInGroup);
    }
}

}  // namespace

const SWBWindow* SWBWindow_NextInGroup(const SWBWindow& window) {
    // Returns the window itself if it is alone in its ring, so a caller's loop has to compare with
    // where it started.
    return SWBWindow_Get(window.nextInGroup);
}

// True for a window without a group as well; false for an id that has no window.
bool SWBWindow_IsAloneInGroup(uint32_t id) {
    const ExclLockScope lock = Lock();
    const SWBWindow* window = SWBWindow_Get(id);
    return window && window->nextInGroup == id;
}

// ---- Definition -------------------------------------------------------------------------------

namespace {

// Returns a bit for each kind of change that listeners can act on. A flag that isn't looked at
// here is still stored by Store, but nobody is told.
uint32_t Compare(const SWBWindowDef& old, const SWBWindowDef& now) {
    // XOR leaves the flags that differ, whichever way they went; the new definition tells the
    // direction.
    const uint32_t toggled = old.flags ^ now.flags;
    uint32_t changes = 0;
    const auto note = [&changes](bool hasChanged, uint32_t change) {
        changes |= hasChanged ? change : 0;
    };
    note(old.sourceScreenId != now.sourceScreenId, SWB_WINDOW_SOURCE_SCREEN);
    note(old.sourceRect != now.sourceRect, SWB_WINDOW_SOURCE_RECT);
    note(old.destRect != now.destRect || old.pixelScale != now.pixelScale, SWB_WINDOW_DEST);
    note(old.hostWindow != now.hostWindow || old.hostSurface != now.hostSurface ||
             old.generation != now.generation || old.hostWidth != now.hostWidth ||
             old.hostHeight != now.hostHeight || old.uiDraws != now.uiDraws ||
             old.uiPort != now.uiPort,
         SWB_WINDOW_HOST);
    note(toggled & SWB_WINDOW_ENABLE_MOUSE, SWB_WINDOW_MOUSE_ENABLED);
    note(toggled & SWB_WINDOW_ALLOW_GRAB, SWB_WINDOW_GRAB_ALLOWED);
    note(old.groupId != now.groupId, SWB_WINDOW_GROUP);
    note(old.clipRegion != now.clipRegion, SWB_WINDOW_CLIP);
    note(toggled & SWB_WINDOW_HAS_HOST_ORIGIN || old.hostOrigin != now.hostOrigin,
         SWB_WINDOW_HOST_ORIGIN);
    note(old.mouseUngrabRegion != now.mouseUngrabRegion, SWB_WINDOW_UNGRAB_REGION);
    note(toggled & SWB_WINDOW_IS_RENDERING, SWB_WINDOW_RENDERING);
    note(toggled & SWB_WINDOW_LIMIT_REFRESH_RATE, SWB_WINDOW_REFRESH_RATE);
    for (uint32_t i = 0; i < SWB_NUM_OVERLAYS; i++) {
        const SWBWindowOverlay& before = old.overlays[i];
        const SWBWindowOverlay& after = now.overlays[i];
        // A new opacity or place matters just where something was shown before; an overlay that
        // appears is reported by its bitmap.
        const bool wasShown = before.bitmapId != SWB_NO_BITMAP;
        note(before.bitmapId != after.bitmapId, SWB_WINDOW_OVERLAY_BITMAP);
        note(wasShown && before.alpha != after.alpha, SWB_WINDOW_OVERLAY_ALPHA);
        note(wasShown && before.destRect != after.destRect, SWB_WINDOW_OVERLAY_RECT);
        // Besides the kind of change, tells which overlay it was: overlay 2 sets
        // SWB_WINDOW_OVERLAY_0 << 2.
        note(before != after, SWB_WINDOW_OVERLAY_0 << i);
    }
    return changes;
}

// Stores the definition and returns what has changed.
uint32_t Store(const SWBWindowDef& definition) {
    if (definition.id >= swb.windows.size()) {
        // Growing the table moves the pointers but not the windows, so references to windows stay
        // good while references to slots don't.
        swb.windows.resize(definition.id + 1);
    }
    std::unique_ptr<SWBWindow>& slot = swb.windows[definition.id];
    if (!slot) {
        slot = std::make_unique<SWBWindow>(SWBWindow{definition});
        LinkIntoGroup(slot.get());
        swb.numWindows++;
        return SWB_WINDOW_DEFINED;
    }
    const uint32_t changes = Compare(*slot, definition);
    // Unlinking needs the old group id and linking the new one, hence one before and one after the
    // assignment.
    if (changes & SWB_WINDOW_GROUP) {
        UnlinkFromGroup(slot.get());
    }
    // Assigns the definition alone; what SWBWindow adds to it is left as it was.
    static_cast<SWBWindowDef&>(*slot) = definition;
    if (changes & SWB_WINDOW_GROUP) {
        LinkIntoGroup(slot.get());
    }
    return changes;
}

}  // namespace

// Defines a window or changes the one with this id. Expects a validated definition; an identical
// one ends without telling anyone.
void SWBWindow_Define(const SWBWindowDef& definition) {
    // A window that waits to be destroyed isn't revived: listeners see it go, then a new one come.
    // Otherwise they would get a mere change, or none at all.
    if (const SWBWindow* const old = SWBWindow_Get(definition.id);
        old && old->flags & SWB_WINDOW_DESTROY_PENDING) {
        SWBWindow_Destroy(definition.id);
    }
    uint32_t changes;
    {
        const ExclLockScope lock = Lock();
        changes = Store(definition);
        // Counts a window that starts rendering, whether it is new or was toggled. It is taken off
        // when it was toggled, not when it is new and doesn't render, as it was never counted.
        if (changes & (SWB_WINDOW_DEFINED | SWB_WINDOW_RENDERING)) {
            if (IsRendering(definition)) {
                swb.numRenderingWindows++;
            } else if (changes & SWB_WINDOW_RENDERING) {
                swb.numRenderingWindows--;
            }
        }
    }
    if (changes == 0) {
        return;
    }
    if (changes & (SWB_WINDOW_DEFINED | SWB_WINDOW_RENDERING)) {
        LogCount();
    }
    SWBWindow& window = *swb.windows[definition.id];
    // Comes before the listeners are told, so that they find the bitmaps that belong to the new
    // definition.
    SWBWinOverlay_Update(&window);
    SWBListeners_WindowChanged(window, changes);
    if (changes & SWB_WINDOW_DEFINED) {
        const HWinMuxHandles handles = HWinMux_GetWindowHandles(window.id);
        if (handles.backendWindow != 0) {
            MKSVmdb_UpdateLocalConsole(window, window.hostWindow, handles.backendWindow);
        }
    }
    // A new group, mouse setting or ungrab region leaves the picture as it is, so those don't ask
    // for a frame here.
    constexpr uint32_t kPictureChanges = SWB_WINDOW_DEFINED | SWB_WINDOW_SOURCE_SCREEN |
                                         SWB_WINDOW_SOURCE_RECT | SWB_WINDOW_DEST |
                                         SWB_WINDOW_HOST | SWB_WINDOW_CLIP | SWB_WINDOW_RENDERING;
    if (changes & kPictureChanges) {
        MKSFrame_Request();
    }
}

void SWBWindow_Destroy(uint32_t id) {
    if (!SWBWindow_Get(id)) {
        return;
    }
    // Needs the window's definition, which leaves the table below.
    MKSVmdb_RemoveLocalConsole(*swb.windows[id]);
    // Declared outside the locked block: the window must live until the listeners have been told,
    // and is freed on return.
    std::unique_ptr<SWBWindow> window;
    {
        const ExclLockScope lock = Lock();
        // Has to precede the move, as unlinking looks windows up in the table.
        UnlinkFromGroup(swb.windows[id].get());
        window = std::move(swb.windows[id]);
        swb.numWindows--;
        swb.numRenderingWindows -= IsRendering(*window) ? 1 : 0;
    }
    // The listeners get the window itself, because SWBWindow_Get no longer finds its id.
    SWBListeners_WindowChanged(*window, SWB_WINDOW_DESTROYED);
    LogCount();
}

void SWBWindow_DestroyAll() {
    // Walks a copy of the ids, since destroying changes the table and takes the lock itself. An id
    // that has gone in the meantime is ignored.
    for (uint32_t id : SWBWindow_GetIdSet()) {
        SWBWindow_Destroy(id);
    }
}

// Just sets a flag, and the window stays in the table until SWBWindow_DestroyMarked runs or its id
// is defined again. This lets a caller give up a window while others still use it.
void SWBWindow_MarkForDestroy(uint32_t id) {
    {
        const ExclLockScope lock = Lock();
        if (!SWBWindow_Get(id)) {
            return;
        }
        swb.windows[id]->flags |= SWB_WINDOW_DESTROY_PENDING;
    }
    MKS_PostAction(MKSAction::FinishWindows);
}

void SWBWindow_DestroyMarked() {
    for (uint32_t id : SWBWindow_GetIdSet()) {
        if (const SWBWindow* window = SWBWindow_Get(id);
            window && window->flags & SWB_WINDOW_DESTROY_PENDING) {
            SWBWindow_Destroy(id);
        }
    }
}

// ---- Queries ----------------------------------------------------------------------------------

const SWBWindow* SWBWindow_Get(uint32_t id) {
    // Null both beyond the table's end and for an empty slot within it. Takes no lock, so it also
    // serves code that holds it; the pointer lasts until the window is destroyed.
    return id < swb.windows.size() ? swb.windows[id].get() : nullptr;
}

std::optional<SWBWindowDef> SWBWindow_GetInfo(uint32_t id) {
    const ExclLockScope lock = Lock();
    const SWBWindow* window = SWBWindow_Get(id);
    // A copy made under the lock, which the caller can keep after the window has changed or gone.
    return window ? std::optional<SWBWindowDef>(*window) : std::nullopt;
}

unsigned SWBWindow_GetCount() {
    if (!swb.lock) {  // a machine is never powered on without it
        return 0;
    }
    const ExclLockScope lock = Lock();
    return swb.numWindows;
}

std::vector<uint32_t> SWBWindow_GetIdSet() {
    const ExclLockScope lock = Lock();
    std::vector<uint32_t> ids;
    // A window's slot is its id, so the ids come out in ascending order.
    for (const auto& window : swb.windows) {
        if (window) {
            ids.push_back(window->id);
        }
    }
    return ids;
}

// ---- Positions --------------------------------------------------------------------------------

namespace {

miPoint ClampInto(const miBox& box, miPoint point) {
    // The right and lower edges are exclusive, hence the - 1. The box must not be empty, as
    // std::clamp requires its limits to be in order.
    return {std::clamp(point.x, box.x1, box.x2 - 1), std::clamp(point.y, box.y1, box.y2 - 1)};
}

// Expects the lock to be held. A point outside the window gives the nearest pixel of the source:
// in an unscaled window of 64 x 64 at the desktop's origin, -5, 70 becomes 0, 63.
std::optional<miPoint> PointToGuestLocked(uint32_t id, miPoint point) {
    const SWBWindow* window = SWBWindow_Get(id);
    const std::optional<miBox> source =
        window ? SWBWindow_GetGlobalSourceRect(*window) : std::nullopt;
    // Empty rectangles can't be scaled between or clamped into.
    if (!source || Rect_IsEmpty(*source) || Rect_IsEmpty(window->destRect)) {
        return std::nullopt;
    }
    return ClampInto(
        *source, Rect_MapPointScaled(window->destRect, *source, point, RectLastPixel::LastToLast));
}

}  // namespace

std::optional<miPoint> SWBWindow_PointToGuest(uint32_t id, miPoint point) {
    const ExclLockScope lock = Lock();
    return PointToGuestLocked(id, point);
}

std::optional<SWBScreenPoint> SWBWindow_PointToScreen(uint32_t id, miPoint point,
                                                      SWBNearest nearest) {
    // One lock spans both steps, so the point is looked up among the same screens that it was
    // mapped with.
    const ExclLockScope lock = Lock();
    const std::optional<miPoint> global = PointToGuestLocked(id, point);
    return global ? SWBScreen_FindNearestLocked(*global, nearest) : std::nullopt;
}

std::optional<miPoint> SWBWindow_ToHostPoint(uint32_t id, miPoint point) {
    const ExclLockScope lock = Lock();
    const SWBWindow* window = SWBWindow_Get(id);
    const std::optional<miPoint> origin = window ? SWBWindow_GetHostOrigin(*window) : std::nullopt;
    if (!origin) {
        return std::nullopt;
    }
    // Adds the host origin, without any scaling: with an origin of 100, 50 the point 3, 4 becomes
    // 103, 54.
    return Rect_MapPoint({}, {origin->x, origin->y, origin->x, origin->y}, point);
}

std::optional<SWBWindowPoint> SWBWindow_FindAtGuestPoint(int32_t screenId, miPoint point,
                                                         uint32_t id) {
    const ExclLockScope lock = Lock();
    if (screenId != SWB_NO_SCREEN) {
        const SWBScreen* screen = SWBScreen_Get(screenId);
        if (!screen) {
            return std::nullopt;
        }
        // From here on the point is in desktop coordinates, like the source rectangles it is
        // compared with.
        point = SWBScreen_LocalToGlobal(*screen, point);
    }
    std::optional<SWBWindowPoint> found;
    // The walk begins with `id`, so that window wins if several of the group show the point.
    ForEachInGroup(id, [&](const SWBWindow& window) {
        const std::optional<miBox> source = SWBWindow_GetGlobalSourceRect(window);
        const miBox visible = SWBWindow_GetVisibleDestRect(window);
        if (source && Rect_ContainsPoint(*source, point) && !Rect_IsEmpty(visible)) {
            // The mapped point may lie in a part that is scrolled out; clamping brings it to the
            // nearest visible pixel. Checking that `visible` isn't empty makes this possible.
            found = {window, ClampInto(visible, Rect_MapPointScaled(*source, window.destRect, point,
                                                                    RectLastPixel::LastToLast))};
        }
        return !found;
    });
    return found;
}

// Finds the window of the group that the point is in, or else the nearest. Distances are negative
// inside, 0 on the edge pixels and positive outside. Windows without a host origin are passed
// over, and if none has one there is no result.
std::optional<SWBHostPoint> SWBWindow_FindAtHostPoint(miPoint hostPoint, uint32_t id) {
    const ExclLockScope lock = Lock();
    std::optional<SWBHostPoint> found;
    int32_t foundDistance = 0;
    uint32_t flags = 0;
    bool isOnEdge = false;
    bool hasNeighbour = false;
    ForEachInGroup(id, [&](const SWBWindow& window) {
        const std::optional<miPoint> origin = SWBWindow_GetHostOrigin(window);
        if (!origin) {
            return true;
        }
        // What is scrolled out of one window can lie over its neighbour.
        const int32_t distance = Rect_PointDistance(
            Rect_Offset(SWBWindow_GetVisibleDestRect(window), *origin), hostPoint);
        if (distance <= 0) {
            flags |= SWB_HOST_POINT_INSIDE;
            if (window.id == id) {
                flags |= SWB_HOST_POINT_OWN | (distance == 0 ? SWB_HOST_POINT_OWN_EDGE : 0u);
            }
        }
        isOnEdge |= distance == 0;
        hasNeighbour |= distance == 1;
        // On a tie the earlier window stays, which favours `id`.
        if (!found || distance < foundDistance) {
            foundDistance = distance;
            found = {window.id,
                     Rect_MapPoint({origin->x, origin->y, origin->x, origin->y}, {}, hostPoint), 0};
        }
        // Goes on from an edge, since a neighbour may touch it, and stops once the point is truly
        // inside a window.
        return distance >= 0;
    });
    if (found) {
        // An edge is an outer one if no other window lies a pixel away. With windows from 0 to 64
        // and 64 to 128 side by side, x 63 is on the first one's edge and 1 from the second, so it
        // isn't.
        found->flags = flags | (isOnEdge && !hasNeighbour ? SWB_HOST_POINT_OUTER_EDGE : 0u);
    }
    return found;
}

bool SWBWindow_InUngrabRegion(uint32_t id, miPoint point) {
    const ExclLockScope lock = Lock();
    const SWBWindow* window = SWBWindow_Get(id);
    // A window without such a list has no place that releases the mouse.
    return window && window->mouseUngrabRegion &&
           std::ranges::any_of(*window->mouseUngrabRegion, [point](const miBox& box) {
               return Rect_ContainsPoint(box, point);
           });
}
