// Where the guest's pointer is, as its adapter, its tools and the host's mouse tell it; and when
// the host's pointer leaves the guest.
//
// The guest's own word comes late: while the host's pointer moves, its position is where the guest
// will put its pointer. What has been heard of most recently, and more than a few times, counts.
#pragma once

#include <cstdint>
#include <optional>

#include "mks/swb/swbWindow.h"

// From the adapter, under the MKS lock. `screenId` is SWB_NO_SCREEN for a position on the desktop.
void MKSCursorPosition_SetGuestCursor(int32_t x, int32_t y, int32_t screenId);
void MKSCursorPosition_SetGuestCursorEnabled(bool isEnabled);

// From the backdoor's pointer. Counted ones are the guest's own movements.
enum class MKSPositionCount : bool { No, Yes };
void MKSCursorPosition_SetBackdoorPosition(int32_t x, int32_t y, MKSPositionCount count);
// The pointer is about to leave the guest.
bool MKSCursorPosition_IsUngrabScheduled();

// For the grab, under the MKS lock. False while the pointer is about to leave, and for a window
// that isn't on the host's desktop. After a grab by motion the pointer must first be inside the
// window before it can leave.
enum class MKSGrabByMotion : bool { No, Yes };
bool MKSCursorPosition_SetGrabWindow(uint32_t windowId, miPoint point, MKSGrabByMotion byMotion);
void MKSCursorPosition_ForgetGrabWindow();

// The window that input is grabbed for, or SWB_NO_WINDOW. Any thread.
uint32_t MKSCursorPosition_GetGrabWindow();
// Whether the host's pointer must stay in that window now.
bool MKSCursorPosition_NeedsConfine(bool isButtonHeld);
// Whether the pointer may leave the guest while a button is held. Under the MKS lock.
void MKSCursorPosition_SetButtonDownUngrab(bool isAllowed);

// Where the guest's pointer appears among the host's windows. Any thread.
std::optional<SWBWindowPoint> MKSCursorPosition_GetWindowPoint();
// The guest follows the host's pointer closely enough to let that show its image.
bool MKSCursorPosition_IsRecent();
