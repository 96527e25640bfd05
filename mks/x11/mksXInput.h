// The keyboards and mice that the X server offers beside its core devices. A key that is held on
// one of them when the guest takes the keyboard would stay down on the host.
//
// On the MKS thread, with the MKS lock held.
#pragma once

#include <cstdint>

#include "mks/x11/mksXlib.h"

// Starts it on the main display; it is optional, and the reason for its absence is in the log.
void MKSXInput_Init(Display* display, Window rootWindow);
void MKSXInput_Exit(Display* display);
bool MKSXInput_IsActive();

// True when the event was the notice that a device has come or gone.
bool MKSXInput_HandlePresence(Display* display, const XEvent& event);

void MKSXInput_ReleaseKeys(Display* display);  // all that are held
void MKSXInput_ReleaseKey(Display* display, uint32_t keycode);
