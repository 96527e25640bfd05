// The guest's screens: where they are and how large, and who is told when that changes.
//
// The adapter and VGA define the screens. Everything that shows or reads them (the compositor, host
// windows, remote consoles, the pointer) asks here. What the screens show is in swbScreenComp.h.
//
//     swbMain.cc       start and end of the broker, its record and its lock
//     swbScreen.h      the guest's screens          swbScreenComp.h   their pictures
//     swbWindow.h      the host's windows           swbWinComp.h      their pictures
//     swbCursor.h      the guest's pointer
//     renderMain.h     which renderer draws all that
//     hwinMuxMain.h    where the windows appear
//
// The guest's desktop is one plane with signed coordinates, on which each screen has its place.
// "Global" is a position on the desktop, "local" one counted from a screen's corner.
//
// Screens are defined and destroyed with the MKS lock held. The calls marked "any thread" take
// "swbDataLock" by themselves; the others need the MKS lock, or a thread on which screens can't
// change.
#pragma once

#include <cstdint>
#include <optional>

#include "lib/region/rect.h"

inline constexpr uint32_t SWB_MAX_SCREENS = 16;
inline constexpr int32_t SWB_NO_SCREEN = -1;

enum SWBScreenFlags : uint32_t {
    SWB_SCREEN_VGA = 0x1,
    SWB_SCREEN_PRIMARY = 0x2,
    SWB_SCREEN_FULLSCREEN_HINT = 0x4,
};

struct SWBScreenDef {
    int32_t id;  // below SWB_MAX_SCREENS
    uint32_t flags;
    uint32_t width;
    uint32_t height;
    int32_t x;
    int32_t y;
};

struct SWBScreen : SWBScreenDef {
    bool isDefined = false;
};

enum SWBScreenChange : uint32_t {
    SWB_SCREEN_DEFINED = 0x01,
    SWB_SCREEN_DESTROYED = 0x02,
    SWB_SCREEN_RESIZED = 0x08,
    SWB_SCREEN_MOVED = 0x10,
    SWB_SCREEN_PRIMARY_CHANGED = 0x20,
    SWB_SCREEN_BOUNDS_CHANGED = 0x40,  // the box around all screens
    SWB_SCREEN_HINT_CHANGED = 0x80,
};

void SWB_Init();
void SWB_Exit();

// ---- Definition -------------------------------------------------------------------------------

// Whether the renderer can show screens of that size. Logs when it can't.
bool SWBScreen_ValidateSize(uint32_t width, uint32_t height);
// Defines or redefines the screen and tells the listeners (swbScreen.cc) what has changed, outside
// the lock. Null when the id or the size is out of range: then nothing changes.
const SWBScreen* SWBScreen_Define(const SWBScreenDef& definition);
void SWBScreen_Destroy(int32_t id);  // nothing when it isn't defined
void SWBScreen_DestroyAll();
void SWBScreen_SetFullscreenHint(int32_t id, bool isFullscreen);

// ---- Queries ----------------------------------------------------------------------------------

const SWBScreen* SWBScreen_Get(int32_t id);  // null when it isn't defined
// The next defined screen, in the order of ids; null at the end:
//     uint32_t cursor = 0;
//     while (const SWBScreen* screen = SWBScreen_IterNext(&cursor)) ...
const SWBScreen* SWBScreen_IterNext(uint32_t* cursor);
uint32_t SWBScreen_Count();

miBox SWBScreen_GetRect(const SWBScreenDef& screen);       // global
miBox SWBScreen_GetLocalRect(const SWBScreenDef& screen);  // {0, 0, width, height}
miPoint SWBScreen_LocalToGlobal(const SWBScreenDef& screen, miPoint point);
miBox SWBScreen_LocalRectToGlobal(const SWBScreenDef& screen, const miBox& box);

std::optional<SWBScreenDef> SWBScreen_GetInfo(int32_t id);  // any thread
miBox SWBScreen_GetBoundingBox();       // around all screens, global; all 0 without one. Any thread
bool SWBScreen_IsBoundingBoxCovered();  // the screens leave no hole in it

enum class SWBNearest { ContainingOnly, AllowNearest };
struct SWBScreenPoint {
    SWBScreenDef screen;
    miPoint local;  // inside the screen
};
// The screen that has the global point, or the one nearest to it; of several the first by id. Any
// thread.
std::optional<SWBScreenPoint> SWBScreen_FindNearest(miPoint point, SWBNearest nearest);

// ---- Absolute coordinates ---------------------------------------------------------------------
//
// Tablets and remote consoles give positions from 0 to 0xFFFF across a rectangle.

struct SWBAbsolute {
    uint32_t x;
    uint32_t y;
};
enum class SWBClamp { Refuse, Clamp };  // what becomes of a position outside
std::optional<SWBAbsolute> SWBPoint_ToAbsolute(miPoint point, const miBox& rect, SWBClamp clamp);
std::optional<miPoint> SWBPoint_FromAbsolute(SWBAbsolute absolute, const miBox& rect,
                                             SWBClamp clamp);
