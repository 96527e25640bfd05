// What the host's windows show: the screens behind them, scaled and clipped, with the user
// interface's overlays and the guest's pointer on top.
//
// A window that shows exactly one whole screen, unscaled and with nothing over it, is presented
// from that screen's own surface, without a copy.
//
// Runs within the frame, with the GL lock and the MKS lock held.
#pragma once

#include <cstdint>

#include "lib/region/rect.h"
#include "mks/swb/swbWindow.h"

void SWBWinComp_PowerOn();
void SWBWinComp_PowerOff();

// Draws and presents what has changed. `changedScreens` comes from SWBScreenComp_Compose.
void SWBWinComp_Compose(uint32_t changedScreens);

// The host's window lost this part of its picture; in host pixels.
void SWBWinComp_ExposeRect(const SWBWindow& window, const miBox& rect);
// Whether the pointer is drawn into the window, or into all and those to come for SWB_NO_WINDOW.
// Where the host's own pointer shows the guest's image, it isn't.
void SWBWinComp_SetShowCursor(bool isShown, uint32_t windowId);

// ---- For the broker and the registry ----------------------------------------------------------

void SWBWinComp_CursorChanged();
void SWBWinComp_RendererStopping();
void SWBWinComp_RendererStarted();
