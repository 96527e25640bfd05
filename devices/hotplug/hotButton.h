// The device "HotButton": the buttons of a laptop, which the firmware's ACPI code passes on to the
// guest. It also publishes whether the guest sleeps.
//
// A machine whose chipset version is 0 has none. Any thread; the calls take the default device
// lock.
#pragma once

#include <cstdint>

// Buttons are numbered from 1: sleep, power, lid, brightness up, down and automatic, external
// video, wireless, Bluetooth, battery status, and the vendor's panic button.
inline constexpr uint32_t kHotButtonLid = 3;

// Bit n for button n, as the configuration has them. 0 without "chipset.useHotButtons".
uint32_t HotButton_GetConfigured();

enum HotButtonResult : int {  // as management clients get it
    HOT_BUTTON_PRESSED = 0,
    HOT_BUTTON_UNAVAILABLE = 250,
};
HotButtonResult HotButton_Press(uint32_t button);

// Publishes whether the guest sleeps: 1 while it is in S1, else 0.
void HotButton_SetSleepState(uint32_t state);
