// Where the process looks for the machine's keys.
#pragma once

// At the start and the end of the process.
[[nodiscard]] bool KeyLocatorQEV_Init();
void KeyLocatorQEV_Exit();
// Takes over the keys that a connected user interface has unlocked. True when there are none to be
// had.
[[nodiscard]] bool KeyLocatorQEV_LoadCache();
