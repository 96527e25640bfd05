// The host's keyboard while the guest has it; x11KeyboardBackendOps is in mks/input/mksKeyboard.h.
// On the MKS thread, with the MKS lock held.
#pragma once

#include "mks/x11/mksXlib.h"

void X11KeyboardHandleEvent(const XEvent& event);  // a key event during the grab
