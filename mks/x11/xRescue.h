// What a grab changes for the user's whole X session, and the server doesn't put right when the
// client goes: the modifiers, the repetition of keys, and the pointer's speed.
//
// A process that dies can't use the X library, whose locks any thread may hold. So the requests are
// ready from the grab on, and so is a connection on which nothing else is asked.
#pragma once

#include <optional>

#include "mks/x11/mksXlib.h"

struct XPointerSpeed {
    int numerator;
    int denominator;
    int threshold;
};

// Before the grab's first change. `modifiers` may be null: they stay as they are then. With the MKS
// lock held, like the next two.
void XRescue_PrepareKeyboard(const XModifierKeymap* modifiers, bool repeatsKeys);
void XRescue_PreparePointer(const std::optional<XPointerSpeed>& speed);  // none: nothing to do
void XRescue_ForgetKeyboard();                                           // after the ungrab

// Puts right what is prepared. Any thread, with any lock held, in a signal handler, too; waits for
// two seconds at most, as a key that is held keeps the modifiers from changing.
void XRescue_Run();
