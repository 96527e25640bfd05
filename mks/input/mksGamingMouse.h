// Whether the guest wants the pointer's position or its movement.
#pragma once

#include <cstdint>

// What the guest tells through a register of its adapter; others than 2 to 5 are corrected.
void MKSGamingMouse_SetGuestState(uint32_t state);
uint32_t MKSGamingMouse_GetGuestState();
void MKSGamingMouse_Reset();          // of the adapter
void MKSGamingMouse_CursorChanged();  // the guest shows its pointer, hides it or moves it
bool MKSGamingMouse_IsAbsolute();

// What the user wishes, unless the settings say otherwise. Under the MKS lock.
enum class MKSMousePolicy {
    Dynamic = 1,
    Relative = 2,
    Gaming = 3,
    AbsoluteGaming = 4,
    Absolute = 5
};
void MKSGamingMouse_SetPolicy(MKSMousePolicy policy);
