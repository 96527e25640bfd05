// The host's power and sleep buttons, display keys and lid, for those of virtual machines.
//
// Events come from the host's ACPI event daemon. Without "chipset.useHotButtons", or where the
// daemon doesn't run, there are none and the lid is open.
//
// Any thread may call, under "buttonLock".
#pragma once

enum class ButtonEvent : int {
    None = 0,
    Sleep = 1,
    Power = 2,
    Lid = 3,  // opened or closed
    BrightnessUp = 4,
    BrightnessDown = 5,
    SwitchDisplay = 7,
};

void Button_Init();  // the first of the calls below does it
void Button_Exit();  // no other thread may be in a call

// The next event; callers ask until there is none.
ButtonEvent Button_GetEvent();
bool Button_QueryLid();  // true: open
