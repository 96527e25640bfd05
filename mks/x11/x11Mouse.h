// The host's pointer while the guest has it; x11MouseBackendOps is in mks/input/mksMouse.h. On the
// MKS thread, with the MKS lock held.
#pragma once

#include "mks/x11/mksXlib.h"

void X11MouseHandleEvent(const XEvent& event);  // a pointer event during the grab
