// The grab of the host's keyboard.
//
// A desktop's shortcuts work in spite of a grab where they are bound to modifiers. So the server's
// modifier map is emptied meanwhile, with the keys that are held released before and pressed again
// after each change: a modifier that is down while its key means something else would be stuck.
#include "mks/x11/x11Keyboard.h"

#include <array>
#include <memory>
#include <optional>

#include "lib/keyboard/hidKeymap.h"
#include "lib/keyboard/xKeymap.h"
#include "lib/log/log.h"
#include "mks/input/mksInputState.h"
#include "mks/input/mksKeyboard.h"
#include "mks/main/mks.h"
#include "mks/x11/hostLed.h"
#include "mks/x11/mksXInput.h"
#include "mks/x11/mksXInt.h"
#include "mks/x11/xInfo.h"
#include "mks/x11/xRescue.h"

namespace {

constexpr int kModifiers = 8;  // Shift, Lock, Control, and 1 to 5
constexpr KeyCode kNumLockKey = 77;

// The keys that are held, a bit each.
struct KeyBitmap {
    std::array<char, 32> bytes{};

    static KeyBitmap Query() {
        KeyBitmap keys;
        MKSXlib_XQueryKeymap(xinfo.display, keys.bytes.data());
        return keys;
    }
    bool Has(KeyCode key) const { return bytes[key / 8] >> (key % 8) & 1; }
    void Set(KeyCode key, bool isHeld) {
        bytes[key / 8] = static_cast<char>((bytes[key / 8] & ~(1 << key % 8)) |
                                           static_cast<int>(isHeld) << key % 8);
    }
};

struct FreeMap {
    void operator()(XModifierKeymap* map) const { MKSXlib_XFreeModifiermap(map); }
};
using ModifierMap = std::unique_ptr<XModifierKeymap, FreeMap>;

// Under the MKS lock. It is never destroyed: a process may end with the host's keys in its hands,
// when the locks of Xlib's calls are gone.
struct Keyboard {
    bool isGrabbed = false;
    std::optional<int> repeatAtPowerOn;  // AutoRepeatModeOn or Off, read at the first grab
    int repeatAtGrab = 0;
    ModifierMap modifiers;  // the host's, while another one is set
};
Keyboard& keyboard = *new Keyboard;

void LogKeyboard(const char* text) { MKS_LogArea(mks.config.logLevelKeyboard, 2, "%s\n", text); }

// ---- Keys of the host --------------------------------------------------------------------------

struct Echo {
    KeyCode key;
    unsigned long serial;
    KeyBitmap* held;
};
// Finds the event that a faked key has caused, and notes what the user does with that key.
int IsEcho(Display*, XEvent* event, XPointer data) {
    auto* const echo = reinterpret_cast<Echo*>(data);
    if ((event->type != KeyPress && event->type != KeyRelease) ||
        event->xkey.keycode != echo->key) {
        return kXFalse;
    }
    if (event->xkey.serial == echo->serial) {
        return kXTrue;
    }
    echo->held->Set(echo->key, event->type == KeyPress);
    return kXFalse;
}

// Neither the guest nor `held` notices it.
void FakeHostKey(KeyCode key, bool down, KeyBitmap* held) {
    if (!xinfo.xtestAvailable) {
        return;
    }
    Echo echo = {key, 0, held};
    {
        const MKSXlibDisplayScope lock(xinfo.display);
        echo.serial = MKSXlib_NextRequest(xinfo.display);
        MKSXlib_XTestFakeKeyEvent(xinfo.display, key, down, CurrentTime);
    }
    MKSXlib_XSync(xinfo.display, kXFalse);
    XEvent event;
    bool isFound = false;
    while (
        MKSXlib_XCheckIfEvent(xinfo.display, &event, IsEcho, reinterpret_cast<XPointer>(&echo))) {
        isFound = true;
    }
    if (!isFound) {
        Log("MKS could not find key event for 0x%02x %s\n", key, down ? "down" : "up");
    }
}

template <typename Visit>
void ForEachModifierKey(const XModifierKeymap& map, Visit visit) {
    for (int i = 0; i < kModifiers * map.max_keypermod; i++) {
        if (map.modifiermap[i] != 0) {
            visit(map.modifiermap[i], i / map.max_keypermod);
        }
    }
}

// Without XKEYBOARD a lock's key can't be pressed again without switching the lock.
bool MayPressAgain(int modifier) {
    return xinfo.xkbAvailable ||
           (modifier != LockMapIndex && (modifier != Mod2MapIndex || !xinfo.xorgCompatible));
}

// False when a modifier key is held that couldn't be released.
bool SetModifierMapping(XModifierKeymap* map) {
    KeyBitmap held = KeyBitmap::Query();
    KeyBitmap released;
    const ModifierMap old(MKSXlib_XGetModifierMapping(xinfo.display));
    if (old == nullptr) {
        return false;
    }
    const auto release = [&](KeyCode key, int) {
        if (held.Has(key) && !released.Has(key)) {
            released.Set(key, true);
            FakeHostKey(key, false, &held);
            if (MKSXInput_IsActive() && xinfo.xtestAvailable) {
                MKSXInput_ReleaseKey(xinfo.display, key);
            }
        }
    };
    ForEachModifierKey(*old, release);
    ForEachModifierKey(*map, release);

    const int result = MKSXlib_XSetModifierMapping(xinfo.display, map);
    if (result == MappingBusy) {
        Log("MKS set modifier mapping failed: MappingBusy, giving up\n");
    } else if (result != MappingSuccess) {
        Log("MKS set modifier mapping failed: %d, giving up\n", result);
    }

    const auto press = [&](KeyCode key, int modifier) {
        if (released.Has(key) && held.Has(key) && MayPressAgain(modifier)) {
            released.Set(key, false);
            FakeHostKey(key, true, &held);
        }
    };
    ForEachModifierKey(*old, press);
    ForEachModifierKey(*map, press);
    return result != MappingBusy;
}

void RestoreModifierMapping() {
    if (!mks.config.xResetModMap) {
        return;
    }
    XModifierKeymap* const map =
        mks.config.resetHostOnUngrab ? xinfo.defaultModifierMap : keyboard.modifiers.get();
    if (map != nullptr && SetModifierMapping(map)) {
        keyboard.modifiers.reset();
    }
}

void ReleaseExtensionKeys() {
    if (MKSXInput_IsActive() && xinfo.xtestAvailable) {
        MKSXInput_ReleaseKeys(xinfo.display);
    }
}

// ---- Repetition --------------------------------------------------------------------------------

int GetAutoRepeat() {
    XKeyboardState state{};
    MKSXlib_XGetKeyboardControl(xinfo.display, &state);
    return state.global_auto_repeat;
}

void SetAutoRepeat(int mode) {
    XKeyboardControl control{};
    control.auto_repeat_mode = mode;
    MKSXlib_XChangeKeyboardControl(xinfo.display, KBAutoRepeatMode, &control);
    Log("MKS Keyboard: Auto-repeat = %d\n", mode);
}

// What an ungrab sets.
int GetUsualRepeat() {
    if (mks.config.resetHostOnUngrab) {
        return AutoRepeatModeOn;
    }
    return mks.config.xSaveAutoRepeatEveryGrab
               ? keyboard.repeatAtGrab
               : keyboard.repeatAtPowerOn.value_or(AutoRepeatModeOff);
}

void SwitchAutoRepeatOff() {
    keyboard.repeatAtGrab = GetAutoRepeat();
    Log("MKS Keyboard: On-grab global_auto_repeat = %d\n", keyboard.repeatAtGrab);
    if (!keyboard.repeatAtPowerOn) {
        keyboard.repeatAtPowerOn = keyboard.repeatAtGrab;
        Log("MKS Keyboard: Saved power-on global_auto_repeat = %d\n", keyboard.repeatAtGrab);
    }
    XRescue_PrepareKeyboard(mks.config.xResetModMap ? keyboard.modifiers.get() : nullptr,
                            GetUsualRepeat() == AutoRepeatModeOn);
    if (keyboard.repeatAtGrab == AutoRepeatModeOn) {
        SetAutoRepeat(AutoRepeatModeOff);
    }
}

void RestoreAutoRepeat() {
    const int mode = GetUsualRepeat();
    if (mks.config.resetHostOnUngrab) {
        Log("MKS Keyboard: Reset auto-repeat = %d\n", mode);
    } else if (mks.config.xSaveAutoRepeatEveryGrab) {
        Log("MKS Keyboard: Restore on-grab auto-repeat = %d\n", mode);
    } else {
        Log("MKS Keyboard: Restore power-on auto-repeat = %d\n", mode);
    }
    if (mode == AutoRepeatModeOn) {
        SetAutoRepeat(mode);
    }
}

// ---- Grab --------------------------------------------------------------------------------------

bool PowerOn() {
    keyboard = {};
    return true;
}

bool Grab() {
    LogKeyboard("X11KeyboardGrab");
    if (xinfo.display == nullptr) {
        return false;
    }
    ReleaseExtensionKeys();
    MKS_LogArea(mks.config.logLevelKeyboard, 5, "MKS X11Keyboard: MKS attempting keyboard grab\n");
    const int result = MKSXlib_XGrabKeyboard(xinfo.display, xinfo.rootWindow, kXFalse,
                                             GrabModeAsync, GrabModeAsync, CurrentTime);
    if (result != GrabSuccess) {
        if (result == AlreadyGrabbed) {
            Log("MKS Keyboard: Grab failed = (%d) Keyboard already grabbed\n", result);
        } else if (result == GrabNotViewable) {
            Log("MKS Keyboard: Grab failed = (%d) GrabNotViewable\n", result);
        } else {
            Log("MKS Keyboard Grab failed = %d\n", result);
        }
        RestoreModifierMapping();
        return false;
    }
    MKS_LogArea(mks.config.logLevelKeyboard, 4, "MKS keyboard grab succeeded\n");
    if (keyboard.modifiers == nullptr) {
        keyboard.modifiers.reset(MKSXlib_XGetModifierMapping(xinfo.display));
    }
    HostLED_SaveState();
    SwitchAutoRepeatOff();
    if (mks.config.xResetModMap && !SetModifierMapping(xinfo.emptyModifierMap)) {
        Log("MKS keyboard: Unable to clear X11 modifier map.\n");
    }
    HostLED_TakeOver();
    mksXSerials.keyboardGrab = MKSX_SyncSerial();
    keyboard.isGrabbed = true;
    return true;
}

void Ungrab(bool) {
    LogKeyboard("X11KeyboardUngrab");
    if (xinfo.display == nullptr) {
        Log("MKS X11Keyboard: consoleDisplay is missing during ungrab!\n");
        keyboard.modifiers.reset();
    } else {
        RestoreAutoRepeat();
        HostLED_RestoreIndicators();
        ReleaseExtensionKeys();
        RestoreModifierMapping();
        HostLED_RestoreState();
        MKSXlib_XUngrabKeyboard(xinfo.display, CurrentTime);
        mksXSerials.keyboardUngrab = MKSX_SyncSerial();
    }
    XRescue_ForgetKeyboard();
    keyboard.isGrabbed = false;
}

void SetLEDs(uint32_t leds) {
    if (mks.config.keyboardSetHostLEDs) {
        HostLED_Set(leds);
    }
}

// A server without XKEYBOARD reports this key down while its light is on, and up when it goes off.
void HandleNumLock(bool down) {
    MKSKeyboard_KeyUsage(kMKSKeyNumLock, true);
    MKSKeyboard_KeyUsage(kMKSKeyNumLock, false);
    if (down) {
        KeyBitmap held;
        FakeHostKey(kNumLockKey, false, &held);
    }
}

}  // namespace

const MKSKeyboardBackendOps x11KeyboardBackendOps = {
    .powerOn = PowerOn,
    .grab = Grab,
    .ungrab = Ungrab,
    .setLEDs = SetLEDs,
};

void X11KeyboardHandleEvent(const XEvent& event) {
    if (!keyboard.isGrabbed) {
        return;
    }
    const bool down = event.type == KeyPress;
    const unsigned keycode = event.xkey.keycode;
    if (keycode == kNumLockKey && xinfo.xorgCompatible && !xinfo.xkbAvailable) {
        HandleNumLock(down);
    } else if (const uint16_t scancode = XKeymap_KeycodeToScancode(keycode); scancode != 0) {
        MKSKeyboard_KeyScancode(scancode, down);
    } else {
        Log("MKS X11Keyboard: Unknown keycode 0x%02x\n", keycode);
    }
    MKSX_UpdateUserTime();
}
