// The grab: while input is grabbed, the host's keyboard and mouse belong to the guest.
//
// MKS_Release, MKS_ResetGrab and MKS_PanicRelease are in qev/calls/screen.h.
#pragma once

#include <cstdint>
#include <optional>

#include "lib/region/rect.h"
#include "qev/calls/screen.h"

// As "mks/grabState" names them.
enum class MKSGrabState { Grabbed = 0, UngrabbedSoft = 1, UngrabbedHard = 2, GrabbedMotion = 3 };

bool MKS_IsGrabbed();  // any thread

// Takes the host's input for the guest, because of what has happened at a window point. False when
// the window or the user's wishes refuse it. Under the MKS lock.
enum class MKSGrabCause { Click = 1, Motion = 2, Key = 3, Request = 4 };
bool MKS_Grab(MKSGrabCause cause, uint32_t windowId, miPoint point);

// After a hard ungrab the pointer's movement alone doesn't grab again. Under the MKS lock.
enum class MKSUngrab { Motion, Hard };
void MKS_Ungrab(MKSUngrab kind);
bool MKS_WasUngrabHard();  // the last one

// Moves the host's pointer into the window, unless it is there, and returns the window point where
// it is then. Nothing when there is no pointer to move. Under the MKS lock.
std::optional<miPoint> MKS_WarpCursorIntoWindow(uint32_t windowId);

// A client asks for the grab. With Request the host's pointer moves into the window; with Motion
// the window of its group is grabbed that the pointer is in. Under the MKS lock.
void MKS_GrabWindow(uint32_t windowId, MKSGrabCause cause);
void MKS_GrabWindowAtPointer();  // whichever it is, as with Motion; none when it is over no window

// The user interface holds the input by itself, for the guest's windows on the host's desktop. Any
// thread may ask.
void MKS_SetUnityGrabbed(bool isGrabbed);
bool MKS_IsUnityGrabbed();
