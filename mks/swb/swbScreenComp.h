// What the guest's screens show.
//
// A device draws its screen into a surface of its own, the backing surface, and reports what has
// changed. Once a frame the compositor makes of it the surface that windows and remote consoles
// show: the backing surface itself when that has plain 32-bit colours and nothing lies over it,
// else a copy in 32 bits with the video overlays drawn on top.
//
//     SWBScreenComp_SetBackingSurface(id, surface);    the device, after each (re)definition
//     SWBScreenComp_AddDamage(id, box);                and after it has drawn
//     MKSFrame_Request();
//     SWBScreenComp_GetPresentSurface(id);             whoever shows it, within the frame
//     SWBScreenComp_GetDamage(id);
//
// With the MKS lock held. Coordinates are local to the screen. Screens that aren't defined are
// ignored.
#pragma once

#include <cstdint>

#include "lib/region/miRegion.h"
#include "mks/swb/swbScreen.h"
#include "mks/swb/swbWindow.h"

inline constexpr uint32_t SWB_MAX_SCREEN_OVERLAYS = 32;

void SWBScreenComp_PowerOn();
void SWBScreenComp_PowerOff();

// ---- For the devices --------------------------------------------------------------------------

// MKS_RENDER_NO_ID for none. A change of the screen's size drops it: set it again then.
void SWBScreenComp_SetBackingSurface(int32_t id, uint32_t surface);
// The colours of a backing surface of 8 bits: a surface with at least 256 pixels of 32 bits.
void SWBScreenComp_SetPalette(int32_t id, uint32_t paletteSurface);

void SWBScreenComp_AddDamage(int32_t id, const miBox& box);
void SWBScreenComp_DamageScreen(int32_t id);
void SWBScreenComp_DamageAll();

// Trackers gather damage for the device itself, until it clears them.
enum class SWBDamageAlign { Exact, To8Pixels };
// The tracker's number, or -1 when all five of the screen are taken. Its region becomes a single
// box when it has more than `maxRects`.
int32_t SWBScreenComp_AddTracker(int32_t id, SWBDamageAlign align, uint32_t maxRects);
void SWBScreenComp_RemoveTracker(int32_t id, int32_t tracker);
const miRegion& SWBScreenComp_GetTrackerRegion(int32_t id, int32_t tracker);
void SWBScreenComp_ClearTracker(int32_t id, int32_t tracker);

struct SWBScreenOverlay {
    uint32_t source;        // a surface, which lives until the overlay is cleared
    int32_t colorKey = -1;  // drawn only where the backing surface has this colour; -1 everywhere
    miBox destRect = {};    // may reach beyond the screen
    miBox sourceRect = {};
    SWBRectListRef clip;  // drawn only inside these boxes; null for everywhere
};
void SWBScreenComp_SetOverlay(int32_t id, uint32_t slot, const SWBScreenOverlay& overlay);
void SWBScreenComp_ClearOverlay(int32_t id, uint32_t slot);
void SWBScreenComp_ClearAllOverlays();

// ---- For who shows the screens ----------------------------------------------------------------

bool SWBScreenComp_IsDefined(int32_t id);
// A surface with pixels of 32 bits and the screen's size; MKS_RENDER_NO_ID while there is no
// picture.
uint32_t SWBScreenComp_GetPresentSurface(int32_t id);
uint32_t SWBScreenComp_GetBackingSurface(int32_t id);
const miRegion& SWBScreenComp_GetDamage(int32_t id);  // since the last frame

// ---- For the frame and the registry -----------------------------------------------------------

uint32_t SWBScreenComp_Compose();  // returns a bit for each screen that has changed
void SWBScreenComp_ClearDamage();
void SWBScreenComp_ResetSurfaces();  // the renderer stops: its surfaces are gone
