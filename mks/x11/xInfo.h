// The main display: what its server offers, and what the grab and the pointer need there.
#pragma once

#include <atomic>
#include <cstdint>
#include <span>

#include "mks/x11/mksXlib.h"

struct XInfo {
    Display* display = nullptr;  // null without a connection, and when it is lost. "mksXlibLock"
    Window rootWindow = 0;
    bool localDisplay = false;  // its name begins with ':'
    bool mainDisplayReferenced = false;
    bool xorgCompatible = false;
    bool xkbAvailable = false;
    bool xtestAvailable = false;
    // But for Shift: programs that type for the user look there for its key, and no shortcut needs
    // it alone.
    XModifierKeymap* emptyModifierMap = nullptr;
    XModifierKeymap* defaultModifierMap = nullptr;
    Cursor invisibleCursor = 0;
    Cursor currentCursor = 0;     // on the windows; the invisible one, or the guest's
    Atom indicatorAtoms[3] = {};  // the lights "Scroll Lock", "Num Lock" and "Caps Lock"
};
extern XInfo xinfo;

// The last error on any display, and while this is above 0 each is logged.
extern XErrorEvent xinfoLastError;  // "mksXlibLock"
extern std::atomic<int32_t> xinfoErrorLogDepth;

// Connects to the main display. False, with the reason in the log and nothing left open, when there
// is none or its server can't show the guest.
[[nodiscard]] bool XInfo_Init();
void XInfo_Exit();

bool XInfo_SupportsARGBCursor();
// From width * height pixels, A8R8G8B8. 0 on failure.
Cursor XInfo_CreateARGBCursor(uint32_t hotX, uint32_t hotY, uint32_t width, uint32_t height,
                              std::span<const uint32_t> pixels);

// For the X library: notes the error.
int XInfoXErrorHandler(Display* display, XErrorEvent* event);
