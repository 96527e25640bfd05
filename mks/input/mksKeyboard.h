// The host's keyboard as a source of input, and what else types for the user.
//
// The host's own repetition of keys is ignored: a key that is held repeats as the guest has
// programmed its keyboard. Any thread, unless said otherwise.
#pragma once

#include <cstdint>
#include <functional>
#include <string_view>

// The host's keyboard, as the window system's side offers it. Called under "mksKeyboardLock".
struct MKSKeyboardBackendOps {
    bool (*powerOn)();
    void (*powerOff)();
    bool (*grab)();
    // `release`: the grab only pauses, and the keyboard's state isn't restored.
    void (*ungrab)(bool release);
    void (*setLEDs)(uint32_t leds);  // MKSLEDs
};
extern const MKSKeyboardBackendOps x11KeyboardBackendOps;

bool MKSKeyboard_Grab();
void MKSKeyboard_Ungrab(bool release);
void MKSKeyboard_SetLEDs(uint32_t leds);

// Keys of the host's keyboard, as a scan code or a usage (lib/keyboard/hidKeymap.h). 0 is ignored.
void MKSKeyboard_KeyScancode(uint32_t scancode, bool down);
void MKSKeyboard_KeyUsage(uint32_t usage, bool down);
// A key of the user interface, whose repetitions are ignored.
void MKSKeyboard_UIKey(uint32_t usage, bool down);
// A key of the host's keyboard over a window while input isn't grabbed: it may grab it, and is then
// typed with these modifiers (MKSInput_SendModifiedKey). Under the MKS lock.
void MKSInput_SendGrabKey(uint32_t windowId, uint32_t usage, bool down, uint8_t modifiers);
// Releases every key that the host's keyboard holds. The flags mark the event (MKSInputFlags).
void MKSKeyboard_ReleaseAll(uint32_t flags);
// Input is grabbed: presses the lock keys whose light differs from the host's, as configured.
void MKSKeyboard_SyncLocksAtGrab(uint32_t hostLEDs);

// ---- Under the MKS lock ----------------------------------------------------------------------

// Presses and releases a key together with exactly these modifiers, whatever is held elsewhere: a
// bit each for left Control, Shift, Alt and GUI, then the right ones.
void MKSInput_SendModifiedKey(uint32_t usage, uint8_t modifiers, uint32_t flags);
// Types the text as on a US keyboard, some 50 characters a second. False, and nothing is typed,
// when a character isn't on it. `done` is called once, under the MKS lock, perhaps inside the call:
// with false when the guest has taken no key for a minute, and the rest is dropped. It isn't called
// when the machine powers off meanwhile.
using MKSTypedFn = std::function<void(bool isTyped)>;
bool MKSInput_TypeString(
    std::string_view text, MKSTypedFn done = [](bool) {});
// The first character, in UTF-8, that isn't on that keyboard; empty without one.
std::string_view MKSInput_FindUntypable(std::string_view text);
// A key from automation.
void MKSInput_InjectKey(uint32_t scancode, bool down, uint32_t flags);
// Releases the keys and buttons that automation holds down.
void MKSInput_ReleaseInjected();
