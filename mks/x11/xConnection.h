// The connections to X servers: one for the host's windows and input (the main display), and one on
// which a GL renderer draws. Where both are on the same server they share a connection.
//
//     mksXlib.h                   the calls of the X libraries
//     xInfo.h                     what the main display can do
//     mksX.h                      its events, and the clipboard
//     mksXInput.h                 further keyboards and mice
//     hostLed.h                   the keyboard's lights
//     x11Mouse.h, x11Keyboard.h   the grab
//     mks/backends/x11Backend.cc  the windows
//
// References are counted. With the MKS lock held, except where a call says otherwise.
#pragma once

#include <string>
#include <vector>

#include "mks/x11/mksXlib.h"

void XConnection_Init();  // with the process
void XConnection_Exit();

// The display that the settings name, or else the user interface, or the environment. False, with
// the reason in the log, when it can't be opened.
[[nodiscard]] bool XConnection_ReferenceDisplay();
void XConnection_UnreferenceDisplay();
Display* XConnection_GetDisplay();  // null while it isn't open

// The socket of another connection to the main display's server, for requests that can't go through
// the X library (xRescue.h). -1 when there can't be one. Open until the main display is closed.
int XConnection_GetSpareSocket();

// `name` counts only when the display isn't open yet; null is the environment's.
[[nodiscard]] bool XConnection_ReferenceRenderingDisplay(const char* name);
void XConnection_UnreferenceRenderingDisplay();
Display* XConnection_GetRenderingDisplay();

// Waits until both servers have done what was asked of them. The main display's result.
enum class XConnectionEvents : bool { Keep, Discard };
int XConnection_SyncDisplays(XConnectionEvents queued);

// The last error that the server has reported; its `error_code` is 0 when there was none. Clear it
// before a call whose failure matters, and call XSync before you read it. Null for a display that
// wasn't opened here.
XErrorEvent* XConnection_GetLastError(Display* display);

// Names of the servers that run on this host, at most `maxNames`.
std::vector<std::string> XConnection_BuildRenderingDisplayStringList(size_t maxNames);
