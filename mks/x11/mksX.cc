/*
 * Connects the MKS to an X server: it starts and ends the connection, hands the server's events
 * on, and sets the host's pointer and keys. Events come in through MKSX_XSocketActivityCB or a
 * scheduled call; both take the locks and run MKSX_ProcessEvents, which sends each event to the
 * window that it belongs to. Input goes to the guest during a grab, and otherwise may start one.
 * Request serials in mksXSerials tell which input was queued before the grab last changed. When
 * the connection is lost, xinfo.display becomes null at once and the rest is tidied up later on
 * the MKS thread.
 */
#include "mks/x11/mksX.h"

#include <sys/socket.h>

#include <algorithm>
#include <ctime>
#include <string>
#include <utility>

#include "lib/keyboard/hidKeymap.h"
#include "lib/keyboard/xKeymap.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/raster/rasterCursor.h"
#include "mks/input/mksGamingMouse.h"
#include "mks/input/mksGrab.h"
#include "mks/input/mksKeyboard.h"
#include "mks/main/mks.h"
#include "mks/main/mksFrame.h"
#include "mks/main/mksLocks.h"
#include "mks/main/mksModules.h"
#include "mks/main/mksMsg.h"
#include "mks/main/mksThread.h"
#include "mks/swb/hwinMuxMain.h"
#include "mks/swb/swbWinComp.h"
#include "mks/x11/mksXInput.h"
#include "mks/x11/mksXInt.h"
#include "mks/x11/x11Keyboard.h"
#include "mks/x11/x11Mouse.h"
#include "mks/x11/xConnection.h"
#include "mks/x11/xInfo.h"
#include "mks/x11/xRescue.h"

MKSXSerials mksXSerials;

namespace {

// Set under mksXlibLock but cleared by OnScheduledEvents without it, hence atomic. It keeps more
// than one such call from waiting at a time.
std::atomic<bool> isScheduled = false;  // MKSX_ProcessEvents, on the MKS thread

// ---- Start -------------------------------------------------------------------------------------

void Init() { XConnection_Init(); }

void Exit() {
    XConnection_Exit();
    MKSXlib_Exit();
}

MKS_MODULE_ROW(3, "X11", .init = Init, .exit = Exit);

void WarnOfMissingExtensions() {
    static bool isDone = false;
    // The order matters: with XKEYBOARD present the flag isn't touched, so a later connection to a
    // server without it still gets the one warning.
    if (xinfo.xkbAvailable || std::exchange(isDone, true)) {
        return;
    }
    if (xinfo.xtestAvailable) {
        MKS_PostMsg(MsgSeverity::Notice,
                    "@&!*@*@(msg.mks.config.xinfo.noXKB)The X server does not support the "
                    "XKEYBOARD extension. The keyboard indicator lights will not work correctly "
                    "without this feature.\n");
    } else {
        MKS_PostMsg(MsgSeverity::Notice,
                    "@&!*@*@(msg.mks.config.xinfo.noXKBorXTEST)The X server supports neither the "
                    "XKEYBOARD nor the XTEST extension. Virtual mouse and keyboard emulation "
                    "requires at least one of these to run properly.\nYou can change the X server "
                    "configuration or the X server itself. If you build an X server, enable one or "
                    "both of these extensions.\n");
    }
}

// Several texts, each with a NUL behind it.
std::string ReadRulesNames() {
    constexpr long kMaxUnits = 100;  // of 32 bits
    Atom type;
    int format;
    unsigned long numItems = 0;
    unsigned long bytesLeft;
    unsigned char* data = nullptr;
    const Atom property = MKSXlib_XInternAtom(xinfo.display, "_XKB_RULES_NAMES", kXFalse);
    MKSXlib_XGetWindowProperty(xinfo.display, xinfo.rootWindow, property, 0, kMaxUnits, kXFalse,
                               XA_STRING, &type, &format, &numItems, &bytesLeft, &data);
    if (data == nullptr) {
        return {};
    }
    // The length is given explicitly, because a string made from the pointer alone would end at
    // the first NUL. The copy is made before Xlib's buffer is freed.
    std::string names(reinterpret_cast<const char*>(data), numItems);
    MKSXlib_XFree(data);
    return names;
}

bool LoadKeymap() {
    XKeymapServer server = {.isXOrg = xinfo.xorgCompatible,
                            .isLocal = xinfo.localDisplay,
                            .rulesNames = ReadRulesNames(),
                            .keysymName = [](uint32_t keysym) {
                                const char* const name = MKSXlib_XKeysymToString(keysym);
                                // Xlib returns null for a keysym without a name, and a std::string
                                // must not be made from null.
                                return std::string(name == nullptr ? "" : name);
                            }};
    int first = 0;
    int last = -1;
    MKSXlib_XDisplayKeycodes(xinfo.display, &first, &last);
    // Both ends count: keycodes 8 to 255 make 248. With 7 keysyms for each keycode, the array
    // copied below has 1736 entries.
    const int count = last - first + 1;
    int keysymsPerKeycode = 0;
    KeySym* const keysyms = MKSXlib_XGetKeyboardMapping(xinfo.display, static_cast<KeyCode>(first),
                                                        count, &keysymsPerKeycode);
    // Without a mapping the server description is still passed on, just with no keysyms;
    // XKeymap_PowerOn decides whether that will do.
    if (keysyms != nullptr) {
        server.firstKeycode = static_cast<uint32_t>(first);
        server.keysymsPerKeycode = static_cast<uint32_t>(keysymsPerKeycode);
        server.keysyms.assign(keysyms, keysyms + ptrdiff_t{count} * keysymsPerKeycode);
        MKSXlib_XFree(keysyms);
    }
    return XKeymap_PowerOn(std::move(server));
}

// ---- Loss --------------------------------------------------------------------------------------

void OnMainDisplayLost(void*) {
    const MKSGLLockScope gl;
    const ExclLockScope events(mksLocks.mksHostEventsLock);
    const MKSLockScope lock;
    // Time passes between the loss and this call. If the back-end has been stopped or a new
    // display is connected by now, there is nothing to tidy up.
    if (mks.hostBackendPresent && xinfo.display == nullptr) {
        MKS_Ungrab(MKSUngrab::Hard);
        HWinMux_HostLost();
        // The user interface's windows went with the server. The next one may use their ids again.
        SWBWindow_DestroyAll();
    }
}

// ---- Events ------------------------------------------------------------------------------------

miPoint GetPoint(const XEvent& event) {
    // Events of buttons and crossings have x and y at the same place as those of motion.
    return {event.xmotion.x, event.xmotion.y};
}

// Whether the event was queued before the grab last changed.
bool IsStale(const XEvent& event, uint64_t grabSerial, uint64_t ungrabSerial) {
    // An event carries the serial of the last request that the server had handled when it was
    // made. With a grab serial of 120, an event with 119 is from before the grab and is dropped,
    // and one with 120 is kept.
    const bool isGrabbed = MKS_IsGrabbed();
    if (event.xany.serial >= (isGrabbed ? grabSerial : ungrabSerial)) {
        return false;
    }
    MKS_Log(5, "MKS EVENT Filtered serial %lu: Queued before %s serial\n", event.xany.serial,
            isGrabbed ? "grab" : "ungrab");
    return true;
}

// Takes further motion of the same window out of the queue; only the last position counts.
struct LaterMotion {
    Window window;
    miPoint point;
};
// Xlib calls this while it walks its queue, so it must not call Xlib itself. Returning true
// removes the event from the queue.
int IsLaterMotion(Display*, XEvent* event, XPointer data) {
    auto* const later = reinterpret_cast<LaterMotion*>(data);
    if (event->type < ButtonPress || event->type > LeaveNotify) {
        return kXFalse;
    }
    later->point = GetPoint(*event);
    return event->type == MotionNotify && event->xmotion.window == later->window;
}

miPoint SkipMotion(const XEvent& event) {
    LaterMotion later = {event.xany.window, GetPoint(event)};
    XEvent skipped;
    // The limit keeps a steady stream of motion from holding up the caller. XCheckIfEvent doesn't
    // wait for events; with a limit of 0 the point of the given event is returned.
    for (int left = mks.config.xMouseGrabEventCountMax;
         left > 0 && MKSXlib_XCheckIfEvent(xinfo.display, &skipped, IsLaterMotion,
                                           reinterpret_cast<XPointer>(&later));
         left--) {
    }
    return later.point;
}

void HandlePointerEvent(const XEvent& event, uint32_t windowId) {
    if (IsStale(event, mksXSerials.mouseGrab, mksXSerials.mouseUngrab)) {
        return;
    }
    if (MKS_IsGrabbed()) {
        X11MouseHandleEvent(event);
    } else if (event.type == ButtonRelease) {
        MKS_Grab(MKSGrabCause::Click, windowId, GetPoint(event));
    } else if (event.type == MotionNotify || event.type == EnterNotify) {
        MKS_Grab(MKSGrabCause::Motion, windowId, SkipMotion(event));
    }
}

// Returns the modifiers that MKSInput_SendModifiedKey takes.
uint8_t GetModifiers(unsigned state) {
    // The position in this list is the bit in the result: Control is 1, Shift 2, Mod1 4 and Mod4
    // 8. Control with Mod1 gives 5.
    constexpr unsigned kMasks[] = {ControlMask, ShiftMask, Mod1Mask, Mod4Mask};
    uint8_t modifiers = 0;
    for (size_t i = 0; i < std::size(kMasks); i++) {
        modifiers |= static_cast<uint8_t>((state & kMasks[i]) != 0) << i;
    }
    return modifiers;
}

void HandleKeyEvent(const XEvent& event, uint32_t windowId) {
    // The keyboard has serials of its own, since it and the mouse are grabbed and released by
    // separate requests.
    if (IsStale(event, mksXSerials.keyboardGrab, mksXSerials.keyboardUngrab)) {
        return;
    }
    if (MKS_IsGrabbed()) {
        X11KeyboardHandleEvent(event);
    } else {
        const uint32_t usage =
            HIDKeymap_ScancodeToUsage(XKeymap_KeycodeToScancode(event.xkey.keycode));
        MKSInput_SendGrabKey(windowId, usage, event.type == KeyPress,
                             GetModifiers(event.xkey.state));
    }
}

void HandleExpose(const XExposeEvent& event, uint32_t windowId) {
    const SWBWindow* const window = SWBWindow_Get(windowId);
    miBox rect;
    // The window may be gone by the time its event is handled, so null is expected here. A
    // rectangle that can't be used is skipped too.
    if (window != nullptr && window->flags & SWB_WINDOW_IS_RENDERING &&
        Rect_SetXYWHClamped(&rect, event.x, event.y, event.width, event.height)) {
        SWBWinComp_ExposeRect(*window, rect);
    }
}

void HandleEvent(const XEvent& event) {
    // Comes before the search for the window, which would drop an event that belongs to neither a
    // known window nor the root.
    if (MKSXInput_HandlePresence(xinfo.display, event)) {
        return;
    }
    const uint32_t windowId = HWinMux_FindWindowByHostWindow(event.xany.window);
    if (windowId == SWB_NO_WINDOW && event.xany.window != xinfo.rootWindow) {
        return;
    }
    switch (event.type) {
        case KeyPress:
        case KeyRelease:
            HandleKeyEvent(event, windowId);
            return;
        case ButtonPress:
        case ButtonRelease:
        case MotionNotify:
        case EnterNotify:
        case LeaveNotify:
            HandlePointerEvent(event, windowId);
            return;
        case Expose:
            HandleExpose(event.xexpose, windowId);
            return;
        case DestroyNotify:
            // A parent can also be told of the end of its children. Then the two window fields
            // differ, and the parent's own window must stay.
            if (windowId != SWB_NO_WINDOW && event.xdestroywindow.window == event.xany.window) {
                SWBWindow_MarkForDestroy(windowId);
            }
            return;
        case PropertyNotify:
            MKSX_HandlePropertyEvent(event.xproperty);
            return;
        case SelectionRequest:
            MKSX_HandleSelectionRequest(event.xselectionrequest);
            return;
        default:
            return;
    }
}

void OnScheduledEvents(void*) {
    // Cleared before the events are handled, so that MKSX_ProcessEvents can schedule another call
    // at its end if some are left.
    isScheduled = false;
    MKSX_XSocketActivityCB(nullptr);
}

}  // namespace

bool MKSX_Start() {
    if (!XInfo_Init()) {
        return false;
    }
    // The selection and the serials belong to one connection; those of a former server mean
    // nothing to the new one.
    MKSX_ResetSelection();
    mksXSerials = {};
    WarnOfMissingExtensions();
    if (!LoadKeymap()) {
        // The connection is already open at this point, so a failure has to close it again.
        // hostBackendPresent is set only once everything has worked.
        XInfo_Exit();
        return false;
    }
    mks.hostBackendPresent = true;
    return true;
}

void MKSX_Stop() {
    // Cleared first, so that a pending OnMainDisplayLost finds no back-end and leaves things
    // alone.
    mks.hostBackendPresent = false;
    XInfo_Exit();
}

bool MKSX_HasWindow(uint64_t window) {
    XWindowAttributes attributes;
    return MKSXlib_XGetWindowAttributes(xinfo.display, window, &attributes) != 0;
}

void MKSX_HangUp() {
    XRescue_Run();
    if (Display* const display = xinfo.display; display != nullptr) {
        // Ends the traffic in both directions, which also wakes a thread that waits on the socket.
        // The descriptor stays open, as it belongs to Xlib.
        shutdown(ConnectionNumber(display), SHUT_RDWR);
    }
}

// Other connections are ignored. The pointer is cleared at once for those who check it, while the
// tidying up, which needs three locks, is left to the MKS thread.
void MKSX_DisplayLost(Display* display) {
    if (display == xinfo.display) {
        xinfo.display = nullptr;
        MKSThread_RunLater(OnMainDisplayLost, nullptr);
    }
}

void MKSX_ScheduleEvents(MKSXFlush flush) {
    const RecLockScope lock(mksLocks.mksXlibLock);
    if (xinfo.display == nullptr) {
        return;
    }
    if (flush == MKSXFlush::Yes) {
        MKSXlib_XFlush(xinfo.display);
    }
    // Events that Xlib has already read into its queue no longer make the socket readable, so
    // without this call they would wait until something else arrives. QueuedAlready counts them
    // without reading from the socket.
    if (!isScheduled && MKSXlib_XEventsQueued(xinfo.display, QueuedAlready) > 0) {
        // Set before the call is queued, so that a callback that runs at once can clear it without
        // being overruled; taken back if queuing fails.
        isScheduled = true;
        if (!MKSThread_RunLater(OnScheduledEvents, nullptr)) {
            isScheduled = false;
        }
    }
}

// Takes the locks in the same order as OnMainDisplayLost, events before MKS; another order could
// deadlock.
void MKSX_XSocketActivityCB(void*) {
    const ExclLockScope events(mksLocks.mksHostEventsLock);
    const MKSLockScope lock;
    MKSX_ProcessEvents();
}

void MKSX_ProcessEvents() {
    // XPending also reads what has arrived.
    for (int waiting = MKSXlib_XPending(xinfo.display); waiting > 0;
         waiting = MKSXlib_XEventsQueued(xinfo.display, QueuedAlready)) {
        XEvent event{};
        MKSXlib_XNextEvent(xinfo.display, &event);
        // The connection can break while the event is fetched; the handlers need a display.
        if (xinfo.display != nullptr) {
            HandleEvent(event);
        }
    }
    // Sends the requests that the handlers made, and schedules another call should events have
    // come in meanwhile.
    MKSX_ScheduleEvents(MKSXFlush::Yes);
}

uint64_t MKSX_SyncSerial() {
    // Held from reading the serial until the request is made; otherwise another thread's request
    // could take that serial.
    const MKSXlibDisplayScope lock(xinfo.display);
    const uint64_t serial = MKSXlib_NextRequest(xinfo.display);
    // Uses up the serial just read. If that is 500, events made before the server handles this
    // request carry 499 or less, so IsStale can tell them from later ones.
    MKSXlib_XNoOp(xinfo.display);
    MKSXlib_XFlush(xinfo.display);
    return serial;
}

// ---- Pointer -----------------------------------------------------------------------------------

void MKSX_SetHostCursor(Cursor cursor) {
    if (xinfo.display == nullptr) {
        return;
    }
    const Cursor old = xinfo.currentCursor;
    // Takes over `cursor`, which is freed when another one replaces it. kXNone becomes the
    // invisible cursor unless the configuration wants a pointer shown.
    xinfo.currentCursor =
        cursor == kXNone && !mks.config.showCursor ? xinfo.invisibleCursor : cursor;
    // During an active grab the server shows the grab's cursor and not that of the window below,
    // so the grab has to be changed instead.
    if (MKS_IsGrabbed() && mks.config.enableGrabbingInput) {
        MKSXlib_XChangeActivePointerGrab(xinfo.display,
                                         ButtonPressMask | ButtonReleaseMask | PointerMotionMask,
                                         xinfo.currentCursor, CurrentTime);
    } else {
        // Windows that can grab show the guest's pointer during the grab only.
        const uint32_t relevant =
            SWB_WINDOW_ENABLE_MOUSE |
            (mks.config.enableGrabbingInput ? uint32_t{SWB_WINDOW_ALLOW_GRAB} : 0);
        for (const uint32_t id : SWBWindow_GetIdSet()) {
            const Window window = HWinMux_GetWindowHandles(id).backendWindow;
            // A window must take the mouse and, with grabbing enabled, must not be one that can
            // grab. With grabbing disabled SWB_WINDOW_ALLOW_GRAB isn't in the mask and so has no
            // influence.
            if (window != kXNone &&
                (SWBWindow_Get(id)->flags & relevant) == SWB_WINDOW_ENABLE_MOUSE) {
                MKSXlib_XDefineCursor(xinfo.display, window, xinfo.currentCursor);
            }
        }
    }
    // The old cursor is freed after the new one is in place. The invisible one is shared and kept,
    // and setting the same cursor again must not free it.
    if (old != kXNone && old != xinfo.invisibleCursor && old != xinfo.currentCursor) {
        MKSXlib_XFreeCursor(xinfo.display, old);
    }
    MKSXlib_XFlush(xinfo.display);
}

// False means that the host can't show this image and that its pointer is left as it was. Null
// takes the image away and counts as success.
bool MKSX_DefineCursor(const RasterCursor* image) {
    if (xinfo.display == nullptr) {
        return false;
    }
    if (!XInfo_SupportsARGBCursor()) {
        static bool isLogged = false;
        if (!std::exchange(isLogged, true)) {
            MKS_Log(3, "MKS: XCursor not supported. Not using Host Cursor mode.\n");
        }
        return false;
    }
    if (image == nullptr) {
        MKSX_SetHostCursor(kXNone);
        return true;
    }
    // A negative setting becomes 0 rather than a huge unsigned number, so that no visible image
    // fits.
    const auto maxSize = static_cast<uint32_t>(std::max(0, mks.config.maxHostCursorSize));
    if (image->type != RasterCursorType::Alpha) {
        MKS_Log(3, "MKS: Unknown cursor format.\n");
        return false;
    }
    if (image->width > maxSize || image->height > maxSize) {
        MKS_Log(3, "MKS: Cursor image is too large for host.\n");
        return false;
    }
    const Cursor cursor = XInfo_CreateARGBCursor(image->hotSpotX, image->hotSpotY, image->width,
                                                 image->height, image->pixels);
    if (cursor == kXNone) {
        MKS_Log(3, "MKS: Failed to create X cursor.\n");
        return false;
    }
    MKSX_SetHostCursor(cursor);
    return true;
}

void MKSX_CursorMoved() { MKSFrame_Request(); }  // where it is drawn into the windows

void MKSX_WarpPointer(uint32_t windowId, miPoint point) {
    if (const std::optional<miPoint> root = SWBWindow_ToHostPoint(windowId, point)) {
        // Without a source window the move is unconditional, and with the root as destination the
        // point is absolute.
        MKSXlib_XWarpPointer(xinfo.display, kXNone, xinfo.rootWindow, 0, 0, 0, 0, root->x, root->y);
        // Motion queued before the warp still has the old position. The raised serial makes
        // IsStale drop it while there is no grab.
        mksXSerials.mouseUngrab = MKSX_SyncSerial();
    }
}

namespace {

struct Pointer {
    Window root;
    Window child;
    miPoint rootPoint;
    miPoint point;
    unsigned buttons;
};
// Nothing for no window, and also when the pointer is on another screen of the server than the
// window, where Xlib returns false.
std::optional<Pointer> QueryPointer(Window window) {
    Pointer pointer;
    if (window == kXNone ||
        !MKSXlib_XQueryPointer(xinfo.display, window, &pointer.root, &pointer.child,
                               &pointer.rootPoint.x, &pointer.rootPoint.y, &pointer.point.x,
                               &pointer.point.y, &pointer.buttons)) {
        return std::nullopt;
    }
    return pointer;
}

}  // namespace

std::optional<miPoint> MKSX_GetPointerRootPosition() {
    const std::optional<Pointer> pointer = QueryPointer(xinfo.rootWindow);
    return pointer ? std::optional(pointer->rootPoint) : std::nullopt;
}

bool MKSX_IsPointObscured(uint32_t windowId) {
    // Over the machine's window the pointer is in the back-end's own, which is a child of it.
    const std::optional<Pointer> pointer =
        MKSGamingMouse_IsAbsolute() ? QueryPointer(HWinMux_GetWindowHandles(windowId).hostWindow)
                                    : std::nullopt;
    // No child means that the pointer is not over the back-end's window. A failed query, or a
    // mouse that isn't absolute, counts as not obscured.
    return pointer && pointer->child == kXNone;
}

// ---- Keyboard, and the host's desktop ----------------------------------------------------------

void MKSX_InjectHostKey(uint32_t usage, bool down) {
    // The reverse of the way in HandleKeyEvent: usage to scancode to keycode. A key that the
    // host's keymap lacks gives no positive keycode and is dropped.
    const int keycode = XKeymap_ScancodeToKeycode(HIDKeymap_UsageToScancode(usage));
    if (xinfo.xtestAvailable && keycode > 0) {
        MKSXlib_XTestFakeKeyEvent(xinfo.display, static_cast<unsigned>(keycode), down, CurrentTime);
        MKSXlib_XFlush(xinfo.display);
    }
}

void MKSX_UpdateUserTime() {
    constexpr int64_t kPeriodUs = 5'000'000;
    static int64_t nextUs = 0;
    const int64_t now = MKS_NowUs();
    // Writes at most once in five seconds, however often this is called; the first call writes at
    // once.
    if (now < nextUs) {
        return;
    }
    nextUs = now + kPeriodUs;
    // For format 32 Xlib reads an array of long, even where long has 64 bits, so a 32-bit variable
    // would be read past its end.
    const long value = time(nullptr);
    MKSXlib_XChangeProperty(xinfo.display, xinfo.rootWindow,
                            MKSXlib_XInternAtom(xinfo.display, "_NET_WM_USER_TIME", kXFalse),
                            XA_CARDINAL, 32, PropModeReplace,
                            reinterpret_cast<const unsigned char*>(&value), 1);
}

void MKSX_FakeUserActivity() {
    if (mks.config.xFakeUserActivityWhileGrabbed && xinfo.xtestAvailable && MKS_IsGrabbed()) {
        // A relative motion by 0, 0 is input for the server but leaves the pointer where it is.
        MKSXlib_XTestFakeRelativeMotionEvent(xinfo.display, 0, 0, CurrentTime);
        MKSXlib_XFlush(xinfo.display);
    }
}
