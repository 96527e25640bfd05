// The grab of the host's pointer.
//
// When the guest takes positions, the pointer moves freely and its position is passed on. When it
// takes movement, the pointer is kept in the window: whenever it comes near an edge it is put back
// into the middle, and what it would have moved by that is left out.
#include "mks/x11/x11Mouse.h"

#include <optional>

#include "lib/log/log.h"
#include "lib/region/rect.h"
#include "mks/input/mksCursorPosition.h"
#include "mks/input/mksGrab.h"
#include "mks/input/mksMouse.h"
#include "mks/main/mks.h"
#include "mks/swb/hwinMuxMain.h"
#include "mks/x11/mksX.h"
#include "mks/x11/mksXInt.h"
#include "mks/x11/xInfo.h"
#include "mks/x11/xRescue.h"

namespace {

constexpr unsigned kGrabEvents = ButtonPressMask | ButtonReleaseMask | PointerMotionMask;
constexpr int kNoAcceleration = 1000;  // as the threshold: nobody moves that fast

// Buttons that are held. An event's state has them at the same places, but only five of them: the
// next bits tell the keyboard's layout.
constexpr unsigned ButtonMask(unsigned button) { return button < 25 ? 1u << (7 + button) : 0; }
constexpr unsigned kStateButtons =
    Button1Mask | Button2Mask | Button3Mask | Button4Mask | Button5Mask;
constexpr unsigned kWheelUp = 4;
constexpr unsigned kWheelDown = 5;
constexpr unsigned kWheelLeft = 6;
constexpr unsigned kWheelRight = 7;
constexpr unsigned kFirstExtra = 8;

struct Warp {
    uint64_t serial;
    miPoint target;
};

// Under the MKS lock. When the MKS thread is stuck, others end the grab without it.
struct Mouse {
    bool isGrabbed = false;
    bool isAbsolute = false;
    bool isConfined = false;
    uint32_t windowId = SWB_NO_WINDOW;  // that is grabbed for
    miBox inner = {};                 // of it, where movement needs no warp; on the host's desktop
    miBox shown = {};                 // the window's size when that was found out
    std::optional<Warp> warp;         // on its way
    std::optional<miPoint> position;  // the last one; none right after the grab
    std::optional<XPointerSpeed> acceleration;  // the host's, while it is off
    unsigned buttons = 0;                       // ButtonMask bits
};
Mouse mouse;

void LogMouse(const char* text) { MKS_LogArea(mks.config.logLevelMouse, 2, "%s\n", text); }

// ---- Grab --------------------------------------------------------------------------------------

Cursor GetGrabCursor() {
    if (mks.config.showCursor) {
        return kXNone;
    }
    return XInfo_SupportsARGBCursor() ? xinfo.currentCursor : xinfo.invisibleCursor;
}

bool IsButtonHeld() {
    const unsigned wheels = ButtonMask(kWheelUp) | ButtonMask(kWheelDown) | ButtonMask(kWheelLeft) |
                            ButtonMask(kWheelRight);
    return mouse.buttons & ~wheels;
}

// The grab window without its outer tenth.
miBox GetInnerRect() {
    const std::optional<SWBWindowDef> window = SWBWindow_GetInfo(mouse.windowId);
    miPoint origin = {0, 0};
    Window child;
    if (!window || !MKSXlib_XTranslateCoordinates(
                       xinfo.display, HWinMux_GetWindowHandles(mouse.windowId).backendWindow,
                       xinfo.rootWindow, 0, 0, &origin.x, &origin.y, &child)) {
        return {};
    }
    const miBox rect = Rect_Offset(SWBWindow_GetHostRect(*window), origin);
    const int32_t marginX = Rect_Width(rect) / 10;
    const int32_t marginY = Rect_Height(rect) / 10;
    return {rect.x1 + marginX, rect.y1 + marginY, rect.x2 - marginX, rect.y2 - marginY};
}

// The server's answer.
int GrabPointer() {
    mouse.windowId = MKSCursorPosition_GetGrabWindow();
    const Window window = HWinMux_GetWindowHandles(mouse.windowId).backendWindow;
    const bool staysInside = !mouse.isAbsolute || (SWBWindow_IsAloneInGroup(mouse.windowId) &&
                                                   MKSCursorPosition_NeedsConfine(IsButtonHeld()));
    const Window confine = staysInside ? window : kXNone;
    mouse.isConfined = confine != kXNone;
    return MKSXlib_XGrabPointer(xinfo.display, mouse.isAbsolute ? xinfo.rootWindow : window,
                                kXFalse, kGrabEvents, GrabModeAsync, GrabModeAsync, confine,
                                GetGrabCursor(), CurrentTime);
}

void SetAcceleration(const XPointerSpeed& wanted) {
    MKSXlib_XChangePointerControl(xinfo.display, kXTrue, kXTrue, wanted.numerator,
                                  wanted.denominator, wanted.threshold);
}

void RestoreAcceleration() {
    constexpr XPointerSpeed kUsual = {2, 1, 4};
    if (mks.config.resetHostOnUngrab) {
        SetAcceleration(kUsual);
    } else if (mouse.acceleration) {
        SetAcceleration(*mouse.acceleration);
    }
    mouse.acceleration.reset();
    XRescue_PreparePointer({});
}

void SwitchAccelerationOff() {
    if (!mouse.acceleration) {
        XPointerSpeed& saved = mouse.acceleration.emplace();
        MKSXlib_XGetPointerControl(xinfo.display, &saved.numerator, &saved.denominator,
                                   &saved.threshold);
        XRescue_PreparePointer(saved);
    }
    SetAcceleration({1, 1, kNoAcceleration});
}

void LogGrabFailure(int result) {
    if (result == AlreadyGrabbed) {
        Log("MKS X11Mouse: Pointer grab failed: (%d) Pointer already grabbed\n", result);
    } else if (result == GrabNotViewable) {
        Log("MKS X11Mouse: Pointer grab failed: (%d) GrabNotViewable\n", result);
    } else {
        Log("MKS X11Mouse: Pointer grab failed: (%d)\n", result);
    }
}

bool UseAbsoluteMode(bool absolute) {
    if (xinfo.display == nullptr) {
        return false;
    }
    mouse.isAbsolute = absolute;
    if (mks.config.enableGrabbingInput) {
        if (const int result = GrabPointer(); result != GrabSuccess) {
            LogGrabFailure(result);
            return false;
        }
        if (absolute) {
            RestoreAcceleration();
        } else {
            SwitchAccelerationOff();
        }
        mouse.position.reset();
        mouse.inner = {};  // the window may have moved
    } else {
        MKSX_SetHostCursor(GetGrabCursor());
    }
    mksXSerials.mouseGrab = MKSX_SyncSerial();
    return true;
}

bool PowerOn() {
    mouse = {};
    return true;
}

bool Grab(bool absolute) {
    LogMouse("X11MouseGrab");
    mouse.isGrabbed = UseAbsoluteMode(absolute);
    return mouse.isGrabbed;
}

void Ungrab(bool) {
    LogMouse("X11MouseUngrab");
    if (xinfo.display == nullptr) {
        Log("MKS X11Mouse: consoleDisplay is missing during ungrab!\n");
    } else {
        if (mks.config.enableGrabbingInput) {
            RestoreAcceleration();
            MKSXlib_XUngrabPointer(xinfo.display, CurrentTime);
        }
        mksXSerials.mouseUngrab = MKSX_SyncSerial();
    }
    mouse.warp.reset();
    mouse.isGrabbed = false;
}

// ---- Events ------------------------------------------------------------------------------------

struct Pointer {
    uint64_t serial;
    miPoint position;  // on the host's desktop
    unsigned buttons;  // after the event
};

// Nothing for events that don't tell.
std::optional<Pointer> Convert(const XEvent& event) {
    const auto join = [](unsigned state) {
        return (state & kStateButtons) | (mouse.buttons & ~kStateButtons);
    };
    const XButtonEvent& button = event.xbutton;
    const XMotionEvent& motion = event.xmotion;
    switch (event.type) {
        case ButtonPress:
            return Pointer{button.serial,
                           {button.x_root, button.y_root},
                           join(button.state) | ButtonMask(button.button)};
        case ButtonRelease:
            return Pointer{button.serial,
                           {button.x_root, button.y_root},
                           join(button.state) & ~ButtonMask(button.button)};
        case MotionNotify:
            return Pointer{motion.serial, {motion.x_root, motion.y_root}, join(motion.state)};
        default:
            return std::nullopt;
    }
}

void StartWarp(miPoint target) {
    const MKSXlibDisplayScope lock(xinfo.display);  // the serial is that of the warp
    mouse.warp = {MKSXlib_NextRequest(xinfo.display), target};
    MKSXlib_XWarpPointer(xinfo.display, kXNone, xinfo.rootWindow, 0, 0, 0, 0, target.x, target.y);
    MKSXlib_XFlush(xinfo.display);
}

void KeepOffEdges(miPoint position) {
    // The user interface gives the window another size when the guest changes its own.
    const SWBWindow* const window = SWBWindow_Get(mouse.windowId);
    const miBox shown = window != nullptr ? SWBWindow_GetHostRect(*window) : miBox{};
    if (mouse.warp || (shown == mouse.shown && Rect_ContainsPoint(mouse.inner, position))) {
        return;
    }
    mouse.shown = shown;
    mouse.inner = GetInnerRect();
    if (!Rect_IsEmpty(mouse.inner) && !Rect_ContainsPoint(mouse.inner, position)) {
        StartWarp({mouse.inner.x1 + Rect_Width(mouse.inner) / 2,
                   mouse.inner.y1 + Rect_Height(mouse.inner) / 2});
    }
}

miPoint GetMovement(const Pointer& pointer) {
    if (mouse.warp && mouse.warp->serial <= pointer.serial) {
        mouse.position = mouse.warp->target;
        mouse.warp.reset();
    }
    const miPoint last = mouse.position.value_or(pointer.position);
    mouse.position = pointer.position;
    KeepOffEdges(pointer.position);
    return {pointer.position.x - last.x, pointer.position.y - last.y};
}

// Left, right and middle, then the further ones.
uint16_t GetGuestButtons(unsigned state) {
    const auto bit = [&](unsigned button, int place) {
        return (state & ButtonMask(button)) != 0 ? 1u << place : 0u;
    };
    const unsigned extra = state / ButtonMask(kFirstExtra) << 3;
    return static_cast<uint16_t>(bit(1, 0) | bit(3, 1) | bit(2, 2) | extra);
}

int8_t GetWheel(unsigned pressed, unsigned positive, unsigned negative) {
    return pressed & ButtonMask(positive) ? 1 : pressed & ButtonMask(negative) ? -1 : 0;
}

}  // namespace

const MKSMouseBackendOps x11MouseBackendOps = {
    .powerOn = PowerOn,
    .grab = Grab,
    .ungrab = Ungrab,
    .useAbsoluteMode = UseAbsoluteMode,
};

void X11MouseHandleEvent(const XEvent& event) {
    const std::optional<Pointer> pointer = Convert(event);
    if (!pointer || !mouse.isGrabbed) {
        return;
    }
    const miPoint moved = mouse.isAbsolute ? pointer->position : GetMovement(*pointer);
    const unsigned changed = pointer->buttons ^ mouse.buttons;
    const unsigned pressed = pointer->buttons & changed;
    mouse.buttons = pointer->buttons;
    const MKSMouseReport report = {
        .absolute = mouse.isAbsolute,
        .x = moved.x,
        .y = moved.y,
        .buttons = GetGuestButtons(pointer->buttons),
        .wheel = GetWheel(pressed, kWheelUp, kWheelDown),
        .pan = GetWheel(pressed, kWheelRight, kWheelLeft),
    };
    if (report.absolute || moved != miPoint{0, 0} || changed != 0) {
        MKSMouse_Report(report);
    }
    MKSX_UpdateUserTime();
    if (mks.config.enableGrabbingInput && mouse.isAbsolute &&
        MKSCursorPosition_NeedsConfine(IsButtonHeld()) != mouse.isConfined) {
        if (const int result = GrabPointer(); result != GrabSuccess) {
            Log("MKS X11Mouse: Failed to grab pointer, error %d\n", result);
        }
    }
}

void X11MouseResetGrab() {
    if (mouse.isGrabbed && !UseAbsoluteMode(mouse.isAbsolute)) {
        Log("MKS X11Mouse: Failed to reset mouse grab (absolute=%d)\n", mouse.isAbsolute);
        MKS_ResetGrab();
    }
}
