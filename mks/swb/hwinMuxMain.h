// Where the host's windows appear: the presentation back-ends, of which one is active.
//
// The first window connects to the host's display and starts a back-end; the last one to go stops
// it. While the renderer is switched there is none, and afterwards the one that suits the renderer.
// A host without a display, or one that is lost, costs the windows and not the machine: the next
// window tries again.
//
// Called on the MKS thread or within a frame, with the MKS lock held.
#pragma once

#include <cstdint>

#include "lib/region/miRegion.h"
#include "mks/swb/swbWindow.h"

// A back-end.
struct HWinMuxBackendOps {
    void (*Unused0)();
    bool (*Start)();  // null: nothing to start
    void (*Stop)();   // null: nothing to stop
    // The window was defined or changed (SWBWindowChange bits), or this back-end gets it
    // (SWB_WINDOW_ATTACHED with _DEFINED) or loses it (with _DESTROYED).
    void (*WindowChanged)(const SWBWindow& window, uint32_t changes);
    // Before that, for a new window or one whose place changes. False when the host refuses it.
    // Null: nothing to prepare.
    bool (*PreDefineWindow)(const SWBWindow& window, uint32_t changes);
    void (*WindowDestroyed)(const SWBWindow& window);         // or lost. May be null
    uint32_t (*FindWindowByHostWindow)(uint64_t hostWindow);  // or SWB_NO_WINDOW
    bool (*GetWindowHandles)(uint32_t id, uint64_t* hostWindow, uint64_t* backendWindow);
    // Shows a region of the surface. False when it must be tried again with the next frame.
    bool (*PresentWindow)(const SWBWindow& window, uint32_t surface, const miRegion& region);
};
extern const HWinMuxBackendOps x11HWinMuxOps;
extern const HWinMuxBackendOps glWindowHWinCompOps;

void HWinMux_PowerOn();
void HWinMux_PowerOff();

// For the registry, around a switch of renderers.
void HWinMux_StartBackends();
void HWinMux_StopBackends();
// For the back-ends: the connection to the host's display is lost. The windows stay defined, and
// the back-end is stopped without a word to the display.
void HWinMux_HostLost();

void HWinMux_DefineWindow(const SWBWindow& window, uint32_t changes);
uint32_t HWinMux_FindWindowByHostWindow(uint64_t hostWindow);
struct HWinMuxHandles {
    uint64_t hostWindow = 0;
    uint64_t backendWindow = 0;
};
// Both 0 without a back-end that has the window.
HWinMuxHandles HWinMux_GetWindowHandles(uint32_t id);
// False when it must be tried again. True for windows that nobody can see.
bool HWinMux_PresentWindow(const SWBWindow& window, uint32_t surface, const miRegion& region);
