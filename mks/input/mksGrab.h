// The grab: while input is grabbed, the host's keyboard and mouse belong to the guest.
//
// MKS_Release, MKS_ResetGrab and MKS_PanicRelease are in qev/calls/screen.h.
#pragma once

#include "qev/calls/screen.h"

bool MKS_IsGrabbed();  // any thread

// After a hard ungrab the pointer's movement alone doesn't grab again. Under the MKS lock.
enum class MKSUngrab { Motion, Hard };
void MKS_Ungrab(MKSUngrab kind);
