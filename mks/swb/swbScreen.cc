/*
 * Keeps the guest's screens in a fixed table indexed by id, and translates points between desktop,
 * screen and absolute coordinates. Definition and destruction both end in Store, which writes the
 * entry and the box around all screens under the lock, then tells the listeners what changed.
 * Queries that return pointers into the table take no lock and rely on the caller's; those that
 * take "swbDataLock" return copies.
 */
#include "mks/swb/swbScreen.h"

#include <algorithm>

#include "lib/log/log.h"
#include "lib/region/miRegion.h"
#include "mks/swb/renderMain.h"
#include "mks/swb/swbInt.h"

namespace {

constexpr uint32_t kAbsoluteMax = 0xFFFF;

// A negative id becomes a huge unsigned number, so one comparison covers both ends.
bool IsValidId(int32_t id) { return static_cast<uint32_t>(id) < SWB_MAX_SCREENS; }

uint32_t Compare(const SWBScreen& old, const SWBScreenDef& definition) {
    // The entry of an undefined screen may hold old values, which mean nothing to compare.
    if (!old.isDefined) {
        return SWB_SCREEN_DEFINED;
    }
    uint32_t changes = 0;
    if (old.width != definition.width || old.height != definition.height) {
        changes |= SWB_SCREEN_RESIZED;
    }
    if (old.x != definition.x || old.y != definition.y) {
        changes |= SWB_SCREEN_MOVED;
    }
    const uint32_t toggled = old.flags ^ definition.flags;
    if (toggled & SWB_SCREEN_PRIMARY) {
        changes |= SWB_SCREEN_PRIMARY_CHANGED;
    }
    if (toggled & SWB_SCREEN_FULLSCREEN_HINT) {
        changes |= SWB_SCREEN_HINT_CHANGED;
    }
    return changes;
}

// Puts the new state into the record, and tells the listeners.
void Store(const SWBScreen& state, uint32_t changes) {
    SWBScreen& screen = swb.screens[state.id];
    {
        // The lock ends with this block, before the listeners run, so they can use the queries
        // that take it themselves.
        const ExclLockScope lock(swb.lock.get());
        screen = state;
        miBox box = {};
        uint32_t cursor = 0;
        // The new state is already in place, so a destroyed screen no longer counts here. Moving a
        // screen within the box of the others leaves the bounds as they were.
        while (const SWBScreen* other = SWBScreen_IterNext(&cursor)) {
            Rect_Union(&box, SWBScreen_GetRect(*other));
        }
        if (!Rect_Equal(box, swb.boundingBox)) {
            changes |= SWB_SCREEN_BOUNDS_CHANGED;
        }
        swb.boundingBox = box;
    }
    // Defining a screen again just as it was tells nobody.
    if (changes != 0) {
        SWBListeners_ScreenChanged(screen, changes);
    }
}

}  // namespace

// ---- Definition -------------------------------------------------------------------------------

bool SWBScreen_ValidateSize(uint32_t width, uint32_t height) {
    const uint32_t max = RenderMain_GetMaxTextureSize();
    // Zero passes, so the code that works with screens must bear one without pixels.
    if (width <= max && height <= max) {
        return true;
    }
    Log("SWBScreen: Invalid screen size: wh(%d, %d) maxScreenSize=%d\n", width, height, max);
    return false;
}

const SWBScreen* SWBScreen_Define(const SWBScreenDef& definition) {
    if (!IsValidId(definition.id) || !SWBScreen_ValidateSize(definition.width, definition.height)) {
        return nullptr;
    }
    // Compare reads the old entry before Store overwrites it.
    Store({definition, true}, Compare(swb.screens[definition.id], definition));
    return &swb.screens[definition.id];
}

void SWBScreen_Destroy(int32_t id) {
    if (const SWBScreen* screen = SWBScreen_Get(id)) {
        // The entry keeps its size and place and just loses isDefined, so the listeners can still
        // see which screen went.
        Store({*screen, false}, SWB_SCREEN_DESTROYED);
    }
}

void SWBScreen_DestroyAll() {
    for (uint32_t id = 0; id < SWB_MAX_SCREENS; id++) {
        SWBScreen_Destroy(static_cast<int32_t>(id));
    }
}

void SWBScreen_SetFullscreenHint(int32_t id, bool isFullscreen) {
    if (const SWBScreen* screen = SWBScreen_Get(id)) {
        SWBScreenDef definition = *screen;
        definition.flags = isFullscreen ? definition.flags | SWB_SCREEN_FULLSCREEN_HINT
                                        : definition.flags & ~SWB_SCREEN_FULLSCREEN_HINT;
        // Going through SWBScreen_Define yields the change bits and the listener calls; an
        // unchanged hint stays silent.
        SWBScreen_Define(definition);
    }
}

// ---- Queries ----------------------------------------------------------------------------------

const SWBScreen* SWBScreen_Get(int32_t id) {
    return IsValidId(id) && swb.screens[id].isDefined ? &swb.screens[id] : nullptr;
}

const SWBScreen* SWBScreen_IterNext(uint32_t* cursor) {
    while (*cursor < SWB_MAX_SCREENS) {
        // The cursor moves on before the test, so it names the next id to look at. Start it at 0;
        // screens come in order of id.
        if (const SWBScreen& screen = swb.screens[(*cursor)++]; screen.isDefined) {
            return &screen;
        }
    }
    return nullptr;
}

uint32_t SWBScreen_Count() {
    return static_cast<uint32_t>(std::ranges::count(
        swb.screens, true, [](const SWBScreen& screen) { return screen.isDefined; }));
}

miBox SWBScreen_GetRect(const SWBScreenDef& screen) {
    return SWBScreen_LocalRectToGlobal(screen, SWBScreen_GetLocalRect(screen));
}

miBox SWBScreen_GetLocalRect(const SWBScreenDef& screen) {
    return {0, 0, static_cast<int32_t>(screen.width), static_cast<int32_t>(screen.height)};
}

miPoint SWBScreen_LocalToGlobal(const SWBScreenDef& screen, miPoint point) {
    return Rect_MapPoint({}, {screen.x, screen.y, screen.x, screen.y}, point);
}

miBox SWBScreen_LocalRectToGlobal(const SWBScreenDef& screen, const miBox& box) {
    return Rect_Offset(box, {screen.x, screen.y});
}

std::optional<SWBScreenDef> SWBScreen_GetInfo(int32_t id) {
    const ExclLockScope lock(swb.lock.get());
    const SWBScreen* screen = SWBScreen_Get(id);
    return screen ? std::optional<SWBScreenDef>(*screen) : std::nullopt;
}

miBox SWBScreen_GetBoundingBox() {
    const ExclLockScope lock(swb.lock.get());
    return swb.boundingBox;
}

bool SWBScreen_IsBoundingBoxCovered() {
    // Takes each screen out of the box and sees whether something is left. Screens of 800 x 600
    // and 1024 x 768 side by side, their tops level, leave a strip of 800 x 168, so that box isn't
    // covered.
    miRegion rest(swb.boundingBox);
    uint32_t cursor = 0;
    while (const SWBScreen* screen = SWBScreen_IterNext(&cursor)) {
        miRegionOpRect(&rest, &rest, SWBScreen_GetRect(*screen), miSubtract);
    }
    return !miRegionNotEmpty(&rest);
}

std::optional<SWBScreenPoint> SWBScreen_FindNearestLocked(miPoint point, SWBNearest nearest) {
    const SWBScreen* found = nullptr;
    int32_t foundDistance = 0;
    uint32_t cursor = 0;
    while (const SWBScreen* screen = SWBScreen_IterNext(&cursor)) {
        const int32_t distance = Rect_PointDistance(SWBScreen_GetRect(*screen), point);
        // Strictly less, so of two equally near screens the one with the lower id wins. A distance
        // of 0 or less means inside, which ends the search.
        if (!found || distance < foundDistance) {
            found = screen;
            foundDistance = distance;
        }
        if (distance <= 0) {
            break;
        }
    }
    if (!found || (foundDistance > 0 && nearest == SWBNearest::ContainingOnly)) {
        return std::nullopt;
    }
    const auto toLocal = [](int32_t position, int32_t origin, uint32_t size) {
        // Pulls a point outside onto the nearest edge: 2000 on a screen 1920 wide from 0 becomes
        // 1919. The inner maximum keeps the upper bound at 0 for an empty screen, as std::clamp
        // needs it no lower than the other bound.
        return static_cast<int32_t>(std::clamp<int64_t>(int64_t{position} - origin, 0,
                                                        std::max<int64_t>(0, int64_t{size} - 1)));
    };
    return SWBScreenPoint{
        *found,
        {toLocal(point.x, found->x, found->width), toLocal(point.y, found->y, found->height)}};
}

std::optional<SWBScreenPoint> SWBScreen_FindNearest(miPoint point, SWBNearest nearest) {
    const ExclLockScope lock(swb.lock.get());
    return SWBScreen_FindNearestLocked(point, nearest);
}

// ---- Absolute coordinates ---------------------------------------------------------------------

std::optional<SWBAbsolute> SWBPoint_ToAbsolute(miPoint point, const miBox& rect, SWBClamp clamp) {
    if (clamp == SWBClamp::Refuse && !Rect_ContainsPoint(rect, point)) {
        return std::nullopt;
    }
    // A desktop may be wider than 32,768 pixels, so the products need 64 bits.
    const auto toAbsolute = [](int64_t position, int64_t start, int64_t end) -> uint32_t {
        if (start >= end) {
            return 0;
        }
        const int64_t offset = std::clamp(position, start, end - 1) - start;
        // Adding half of kAbsoluteMax aims at the middle of the pixel: 960 of 1920 gives (62913600
        // + 32767) / 1920 = 32784. SWBPoint_FromAbsolute turns this back into 960, since 32784 *
        // 1920 / 65535 is 960.48, rounded down.
        return static_cast<uint32_t>((offset * kAbsoluteMax + kAbsoluteMax / 2) / (end - start));
    };
    return SWBAbsolute{toAbsolute(point.x, rect.x1, rect.x2),
                       toAbsolute(point.y, rect.y1, rect.y2)};
}

std::optional<miPoint> SWBPoint_FromAbsolute(SWBAbsolute absolute, const miBox& rect,
                                             SWBClamp clamp) {
    if (clamp == SWBClamp::Refuse && (absolute.x > kAbsoluteMax || absolute.y > kAbsoluteMax)) {
        return std::nullopt;
    }
    const auto fromAbsolute = [](uint32_t value, int32_t start, int32_t length) {
        // Larger values count as 65535, unless they were refused above.
        return static_cast<int32_t>(start +
                                    int64_t{std::min(value, kAbsoluteMax)} * length / kAbsoluteMax);
    };
    return miPoint{fromAbsolute(absolute.x, rect.x1, Rect_Width(rect)),
                   fromAbsolute(absolute.y, rect.y1, Rect_Height(rect))};
}
