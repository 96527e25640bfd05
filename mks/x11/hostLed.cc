// A server with the XKEYBOARD extension knows each light by its name, and a map of it: who may
// change the light, and whether the light in turn changes the keyboard. Others know only numbers.
#include "mks/x11/hostLed.h"

#include <array>

#include "mks/input/mksKeyboard.h"
#include "mks/main/mks.h"
#include "mks/main/mksGuestState.h"
#include "mks/x11/xInfo.h"

namespace {

// In the order of xinfo.indicatorAtoms; `number` is the light's for the core protocol, from 1.
struct Light {
    MKSLEDs led;
    int number;
};
constexpr std::array<Light, 3> kLights = {{
    {MKS_LED_SCROLL_LOCK, 3},
    {MKS_LED_NUM_LOCK, 2},
    {MKS_LED_CAPS_LOCK, 1},
}};

struct NamedState {
    Bool isOn = kXFalse;
    XkbIndicatorMapRec map{};
};

// At the grab.
struct Saved {
    unsigned long mask = 0;  // bit NUMBER - 1
    std::array<NamedState, kLights.size()> named;
};
Saved saved;

bool CanUseNames() { return xinfo.xkbAvailable && MKSXlib_CanGetNamedIndicator(); }
bool CanUseLights() { return CanUseNames() || mks.config.keyboardSyncWithoutXkb; }

NamedState GetNamed(size_t index) {
    NamedState state;
    int number;
    Bool isReal;
    MKSXlib_XkbGetNamedIndicator(xinfo.display, xinfo.indicatorAtoms[index], &number, &state.isOn,
                                 &state.map, &isReal);
    return state;
}

enum class Change { StateOnly, MapOnly, Both };
void SetNamed(size_t index, NamedState state, Change change) {
    MKSXlib_XkbSetNamedIndicator(xinfo.display, xinfo.indicatorAtoms[index],
                                 change != Change::MapOnly, state.isOn, kXFalse,
                                 change == Change::StateOnly ? nullptr : &state.map);
}

void SetMapFlags(unsigned char flags) {
    for (size_t i = 0; i < kLights.size(); i++) {
        NamedState state = GetNamed(i);
        state.map.flags = flags;
        SetNamed(i, state, Change::MapOnly);
    }
}

unsigned long GetMask() {
    XKeyboardState state{};
    MKSXlib_XGetKeyboardControl(xinfo.display, &state);
    return state.led_mask;
}

void SetNumbered(const Light& light, bool isOn) {
    XKeyboardControl control{};
    control.led = light.number;
    control.led_mode = isOn ? LedModeOn : LedModeOff;
    MKSXlib_XChangeKeyboardControl(xinfo.display, KBLed | KBLedMode, &control);
}

bool IsOn(unsigned long mask, const Light& light) { return mask >> (light.number - 1) & 1; }

}  // namespace

void HostLED_Set(uint32_t leds) {
    if (xinfo.display == nullptr || !CanUseLights()) {
        return;
    }
    const unsigned long mask = GetMask();
    for (size_t i = 0; i < kLights.size(); i++) {
        const bool isOn = leds & kLights[i].led;
        if (CanUseNames() && mks.config.keyboardUseXkbSetNamedIndicator) {
            if (GetNamed(i).isOn != isOn) {
                SetNamed(i, {.isOn = isOn}, Change::StateOnly);
            }
        } else if (IsOn(mask, kLights[i]) != isOn) {
            SetNumbered(kLights[i], isOn);
        }
    }
    MKSXlib_XFlush(xinfo.display);
}

void HostLED_SaveState() {
    saved = {};
    if (!CanUseLights()) {
        return;
    }
    saved.mask = GetMask();
    for (size_t i = 0; i < kLights.size() && CanUseNames(); i++) {
        saved.named[i] = GetNamed(i);
        if (mks.config.resetHostOnUngrab) {
            saved.named[i].map.flags = XkbIM_NoExplicit;
        }
    }
}

void HostLED_TakeOver() {
    if (!mks.config.keyboardSetHostLEDs || !CanUseNames()) {
        return;
    }
    SetMapFlags(XkbIM_NoAutomatic);
    uint32_t leds = 0;
    for (const Light& light : kLights) {
        leds |= IsOn(saved.mask, light) ? uint32_t{light.led} : 0;
    }
    MKSKeyboard_SyncLocksAtGrab(leds);
}

void HostLED_RestoreIndicators() {
    if (!mks.config.keyboardSetHostLEDs || !mks.config.keyboardUseXkbSetNamedIndicator ||
        !CanUseNames()) {
        return;
    }
    for (size_t i = 0; i < kLights.size(); i++) {
        SetNamed(i, saved.named[i], Change::Both);
    }
}

void HostLED_RestoreState() {
    if (!mks.config.keyboardSetHostLEDs || mks.config.keyboardUseXkbSetNamedIndicator ||
        !CanUseLights()) {
        return;
    }
    // While a light drives the keyboard, switching it also switches the lock that it stands for.
    if (CanUseNames()) {
        SetMapFlags(XkbIM_LEDDrivesKB);
    }
    for (const Light& light : kLights) {
        SetNumbered(light, IsOn(saved.mask, light));
    }
    if (!CanUseNames()) {
        return;
    }
    // That also forced the lights, which must follow the locks again: without an effect on these.
    SetMapFlags(XkbIM_NoExplicit);
    for (size_t i = 0; i < kLights.size(); i++) {
        SetNumbered(kLights[i], false);
    }
    for (size_t i = 0; i < kLights.size(); i++) {
        SetNamed(i, saved.named[i], Change::MapOnly);
    }
}
