// Whether the guest gets the pointer's position or its movement, and whether the host's pointer
// must stay in the window.
//
// Games hide the guest's pointer and want movement. So with the policy "dynamic" a guest that has
// hidden its pointer for half a second gets that, until it shows the pointer again.
#pragma once

#include <cstdint>

// What the guest tells through a register of its adapter; others than 2 to 5 are corrected.
void MKSGamingMouse_SetGuestState(uint32_t state);
uint32_t MKSGamingMouse_GetGuestState();
void MKSGamingMouse_Reset();  // of the adapter
// The guest shows its pointer, hides it or moves it. With the MKS lock and "mksInputLock" held.
void MKSGamingMouse_CursorChanged();
// The guest has begun or ceased to use a pointing device. Any thread, with any locks of devices.
void MKSGamingMouse_DevicesChanged();

// Any thread.
bool MKSGamingMouse_IsAbsolute();
bool MKSGamingMouse_IsConstrained();

// What the user wishes, unless the settings say otherwise. Under the MKS lock.
enum class MKSMousePolicy {
    Dynamic = 1,
    Relative = 2,
    Gaming = 3,
    AbsoluteGaming = 4,
    Absolute = 5
};
void MKSGamingMouse_SetPolicy(MKSMousePolicy policy);
