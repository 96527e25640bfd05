// The keyboard controller, an 8042, with a PS/2 keyboard and a PS/2 mouse behind it.
//
// From the power-on of "Keyboard" to the machine's power-off, on any thread.
#pragma once

#include "qev/calls/keyboard.h"

// Whether any key event fits. Takes no lock, so the answer may be out of date.
bool Keyboard_HasQueueSpace();

// The firmware has started, perhaps with secure boot in another state. That would switch the
// backdoor's absolute pointer off, which is always off: nothing happens.
inline void AbsPointer_RefreshSecureBoot() {}
