// The X server's side of the MKS: its events, the host's selection and pointer. Without a
// connection to an X server the calls do nothing.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "lib/region/rect.h"

struct RasterCursor;

// ---- Connection --------------------------------------------------------------------------------

// For the first window of the machine, and after the last one. False, with the reason in the log,
// when there is no display to connect to. On the MKS thread, with the MKS lock held.
//
// When the server goes away, the windows are destroyed, and the machine runs on.
[[nodiscard]] bool MKSX_Start();
void MKSX_Stop();
// Whether the display has that window. A user interface may have defined it when its server went,
// and the next server gives the same ids to others.
[[nodiscard]] bool MKSX_HasWindow(uint64_t window);
// The process is dying: puts right what a grab has changed for the user's whole session, and hangs
// up, upon which the server gives the input back. Any thread, with any lock held, in a signal
// handler, too; waits for two seconds at most.
void MKSX_HangUp();

// ---- Events ------------------------------------------------------------------------------------

// Lets waiting events be handled soon on the MKS thread. Any thread.
enum class MKSXFlush : bool { No, Yes };  // sends what is queued for the server first
void MKSX_ScheduleEvents(MKSXFlush flush);
// Handles them now. With "mksHostEventsLock" and the MKS lock held.
void MKSX_ProcessEvents();

// ---- Selection. Under the MKS lock -------------------------------------------------------------

void MKSX_RequestSelection();   // the text arrives with MKSRole_HostTextArrived
void MKSX_SetSelectionOwner();  // offers the guest's text, MKS_GetGuestSelection
// Hands a text from the host to the guest, unless it stands for files.
void MKSX_DeliverHostText(std::string_view text);

// ---- Pointer and keyboard. Under the MKS lock --------------------------------------------------

// Gives the host's pointer the image over the machine's windows, or hides it there for null. False
// when the host can't show it.
bool MKSX_DefineCursor(const RasterCursor* image);
void MKSX_CursorMoved();  // of the guest

// Moves the host's pointer to a window point, without the guest hearing of it.
void MKSX_WarpPointer(uint32_t windowId, miPoint point);
std::optional<miPoint> MKSX_GetPointerRootPosition();  // on the host's desktop
// Whether another window covers the host's pointer there. Never while the pointer's movement
// counts.
bool MKSX_IsPointObscured(uint32_t windowId);
// The windows have moved to another back-end: grabs the pointer for the new one.
void X11MouseResetGrab();
// Types a key on the host's desktop.
void MKSX_InjectHostKey(uint32_t usage, bool down);

void MKSX_FakeUserActivity();  // keeps the host's screen saver away while input is grabbed
