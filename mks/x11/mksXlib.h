// The host's X libraries, which are loaded when the first display is opened.
//
// Each of their functions has a wrapper of the same name with "MKSXlib_" before it, and the same
// arguments and result:
//
//     const Window root = MKSXlib_DefaultRootWindow(display);
//     MKSXlib_XWarpPointer(display, kXNone, root, 0, 0, 0, 0, x, y);
//
// Nobody calls the libraries directly: several threads use the same displays, and a wrapper holds
// "mksXlibLock" for its one call. To keep a sequence together, hold an MKSXlibScope around it; to
// keep request serials together, an MKSXlibDisplayScope. The lock is recursive and comes after
// all others of the MKS.
//
// A wrapper answers 0 and does nothing when its library isn't there, when its display is null, and
// when the connection to that is lost: until xConnection.cc closes the display, any use is safe.
//
// Include this header before any other that brings X's own in (OpenGL's GLX does): X names macros
// with everyday words, which are undefined or replaced here.
#pragma once

#include <X11/XKBlib.h>
#include <X11/Xatom.h>
#include <X11/Xcursor/Xcursor.h>
#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <X11/extensions/XInput.h>
#include <X11/extensions/XShm.h>
#include <X11/extensions/XTest.h>
#include <X11/extensions/Xinerama.h>

#include <type_traits>

#undef None
#undef Bool
#undef Status
#undef True
#undef False
#undef Success
#undef Always
#undef Above
#undef Below
#undef Absolute
#undef Relative
using Bool = int;
using Status = int;
inline constexpr XID kXNone = 0;
inline constexpr int kXTrue = 1;
inline constexpr int kXFalse = 0;
inline constexpr int kXSuccess = 0;

// Loads the libraries, once. False, with a line in the log, on a host without libX11. Any thread.
[[nodiscard]] bool MKSXlib_Init();
void MKSXlib_Exit();  // when no display is open any more

// Whether the state of the keyboard's lights may be asked by name.
bool MKSXlib_CanGetNamedIndicator();

// The server has gone, or the connection to it. Cleared when the display is closed.
bool MKSXlib_IsDisplayLost(Display* display);

// ---- Sequences of calls ------------------------------------------------------------------------

// Holds "mksXlibLock". Its release looks whether events have arrived meanwhile, which costs no I/O,
// and has them handled on the MKS thread.
class [[nodiscard]] MKSXlibScope {
  public:
    MKSXlibScope();
    ~MKSXlibScope();
    MKSXlibScope(const MKSXlibScope&) = delete;
    MKSXlibScope& operator=(const MKSXlibScope&) = delete;
};

// Keeps other requests to the display away, too. Null is allowed.
class [[nodiscard]] MKSXlibDisplayScope {
  public:
    explicit MKSXlibDisplayScope(Display* display);
    ~MKSXlibDisplayScope();
    MKSXlibDisplayScope(const MKSXlibDisplayScope&) = delete;
    MKSXlibDisplayScope& operator=(const MKSXlibDisplayScope&) = delete;

  private:
    const MKSXlibScope lock_;
    Display* const display_;
};

// ---- The wrappers ------------------------------------------------------------------------------

namespace mksXlib {

inline Display* GetDisplay(Display* display) { return display; }
inline Display* GetDisplay(Screen* screen) { return screen->display; }

// Held by a call.
struct Call {
    explicit Call(Display*) {}
    const MKSXlibScope scope;
};
struct Read {
    explicit Read(Display* display) : scope(display) {}
    const MKSXlibDisplayScope scope;
};

template <typename Held, typename Function>
struct Wrapper;
template <typename Held, typename Result, typename... Args>
struct Wrapper<Held, Result(Args...)> {
    Result (*function)(Args...) = nullptr;
    Result operator()(Args... args) const {
        const Held held(nullptr);
        return function == nullptr ? Result() : function(args...);
    }
};
template <typename Held, typename Result, typename Target, typename... Args>
requires std::is_same_v<Target, Display*> || std::is_same_v<Target, Screen*>
struct Wrapper<Held, Result(Target, Args...)> {
    Result (*function)(Target, Args...) = nullptr;
    Result operator()(Target target, Args... args) const {
        Display* const display = target == nullptr ? nullptr : GetDisplay(target);
        const Held held(display);
        return function == nullptr || display == nullptr || MKSXlib_IsDisplayLost(display)
                   ? Result()
                   : function(target, args...);
    }
};

}  // namespace mksXlib

#define X_CALL(name) extern mksXlib::Wrapper<mksXlib::Call, decltype(name)> MKSXlib_##name;
#define X_READ(name, function) \
    extern mksXlib::Wrapper<mksXlib::Read, decltype(function)> MKSXlib_##name;
#include "mks/x11/mksXlibCalls.inc"
#undef X_CALL
#undef X_READ

void MKSXlib_XDestroyImage(XImage* image);  // with its data, unless that was taken out
// Null when the name is null and the environment has no display, too.
Display* MKSXlib_XOpenDisplay(const char* name);
void MKSXlib_XCloseDisplay(Display* display);
