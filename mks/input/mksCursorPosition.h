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

// The window that input is grabbed for, or SWB_NO_WINDOW. Any thread.
uint32_t MKSCursorPosition_GetGrabWindow();
// Whether the host's pointer must stay in that window now.
bool MKSCursorPosition_NeedsConfine(bool isButtonHeld);
// Whether the pointer may leave the guest while a button is held. Under the MKS lock.
void MKSCursorPosition_SetButtonDownUngrab(bool isAllowed);
