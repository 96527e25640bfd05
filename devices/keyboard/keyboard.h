// The keyboard controller, an 8042, with a PS/2 keyboard and a PS/2 mouse behind it.
//
// From the power-on of "Keyboard" to the machine's power-off, on any thread.
#pragma once

#include <cstdint>

// The bytes that the keyboard can still queue for the guest, and whether any key event fits.
// Neither takes a lock, so the answers may be out of date.
uint32_t Keyboard_OutputRoom();
bool Keyboard_HasQueueSpace();

// The firmware has started, perhaps with secure boot in another state. That would switch the
// backdoor's absolute pointer off, which is always off: nothing happens.
inline void AbsPointer_RefreshSecureBoot() {}
