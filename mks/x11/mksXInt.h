// What the files of the X layer share.
#pragma once

#include <atomic>
#include <cstdint>

#include "mks/x11/mksXlib.h"

// The serial of the last request that changed the grab, or moved the pointer. Input events with a
// lower one were queued before that and count no more. Under the MKS lock.
struct MKSXSerials {
    uint64_t mouseGrab = 0;
    uint64_t mouseUngrab = 0;
    uint64_t keyboardGrab = 0;
    uint64_t keyboardUngrab = 0;
};
extern MKSXSerials mksXSerials;

// The serial of a request that does nothing, and is sent at once.
uint64_t MKSX_SyncSerial();

// Poll callback: the main display's socket is readable.
void MKSX_XSocketActivityCB(void*);
// The connection to a server is lost. On the thread that found out, with "mksXlibLock" held.
void MKSX_DisplayLost(Display* display);

void MKSX_SetHostCursor(Cursor cursor);  // kXNone hides it. `cursor` is freed when it is replaced
void MKSX_UpdateUserTime();              // tells the host's desktop that its user is there

// Selections: mksXSelection.cc.
void MKSX_ResetSelection();
void MKSX_HandlePropertyEvent(const XPropertyEvent& event);
void MKSX_HandleSelectionRequest(const XSelectionRequestEvent& request);
