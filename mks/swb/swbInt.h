// The record of the screens and windows, for the files of this directory.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "lib/lock/userLock.h"
#include "mks/swb/swbScreen.h"
#include "mks/swb/swbWindow.h"

// Written with the MKS lock and "swbDataLock" held, so either is enough to read it.
struct SWB {
    std::array<SWBScreen, SWB_MAX_SCREENS> screens = {};
    miBox boundingBox = {};                           // around all screens
    std::vector<std::unique_ptr<SWBWindow>> windows;  // by id
    std::vector<uint32_t> groups;                     // by group id: a window of the group
    uint32_t numWindows = 0;
    uint32_t numRenderingWindows = 0;

    std::unique_ptr<MXUserExclLock> lock;  // "swbDataLock"
};
extern SWB swb;

// Tell everybody, in a fixed order.
void SWBListeners_ScreenChanged(const SWBScreen& screen, uint32_t changes);
void SWBListeners_WindowChanged(const SWBWindow& window, uint32_t changes);
void SWBListeners_CursorChanged();
void SWBListeners_CursorMoved();

// Brings the references to the window's overlays up to date (swbWinOverlay.cc).
void SWBWinOverlay_Update(SWBWindow* window);

// The same without taking the lock.
std::optional<SWBScreenPoint> SWBScreen_FindNearestLocked(miPoint point, SWBNearest nearest);
