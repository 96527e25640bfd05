// Where the guest's pointer is, as its adapter, its tools and the host's mouse tell it.
#pragma once

#include <cstdint>

// From the adapter, under the MKS lock. `screenId` is SWB_NO_SCREEN for a position on the desktop.
void MKSCursorPosition_SetGuestCursor(int32_t x, int32_t y, int32_t screenId);
void MKSCursorPosition_SetGuestCursorEnabled(bool isEnabled);

// From the backdoor's pointer. Counted ones are the guest's own movements.
enum class MKSPositionCount : bool { No, Yes };
void MKSCursorPosition_SetBackdoorPosition(int32_t x, int32_t y, MKSPositionCount count);
// The pointer is about to leave the guest.
bool MKSCursorPosition_IsUngrabScheduled();
void MKSCursorPosition_ForgetGrabWindow();
