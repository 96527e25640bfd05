#include "mks/x11/mksXlib.h"

#include <X11/Xlibint.h>
#include <dlfcn.h>
#include <csetjmp>

#undef min
#undef max

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "mks/main/mksLocks.h"
#include "mks/x11/mksX.h"
#include "mks/x11/mksXInt.h"
#include "mks/x11/xInfo.h"

#define X_CALL(name) constinit mksXlib::Wrapper<mksXlib::Call, decltype(name)> MKSXlib_##name;
#define X_READ(name, function) \
    constinit mksXlib::Wrapper<mksXlib::Read, decltype(function)> MKSXlib_##name;
#include "mks/x11/mksXlibCalls.inc"
#undef X_CALL
#undef X_READ

namespace {

// All under "mksXlibLock".
struct Libraries {
    bool isTried = false;
    std::vector<void*> handles;
    bool canGetNamedIndicator = false;
    decltype(&XOpenDisplay) openDisplay = nullptr;
    decltype(&XCloseDisplay) closeDisplay = nullptr;
    decltype(&XLockDisplay) lockDisplay = nullptr;
    decltype(&XUnlockDisplay) unlockDisplay = nullptr;
    decltype(&XSetIOErrorExitHandler) setIOErrorExitHandler = nullptr;
};
Libraries libraries;

using Buffer = std::unique_ptr<char, decltype(&free)>;
struct LostDisplay {
    Display* display;
    Buffer buffer;  // with its last requests, which the library may still refer to
};
std::vector<LostDisplay> lostDisplays;
bool isCheckingEvents = false;

// Where to go on when the server leaves while a display is being opened on this thread. The library
// would end the process then, since the display has no exit handler yet.
thread_local jmp_buf* openingFailed = nullptr;

// The call that has noticed the loss goes on, in the library or in a driver, and writes further
// requests. With a full buffer, or one that a driver has taken over, it would get null to write to.
// So there is a new one, which nothing is sent from, for the rest of that call and a few by which
// drivers clean up.
Buffer ReplaceBuffer(Display* display) {
    constexpr size_t kSize = 1 << 20;
    auto* const buffer = static_cast<char*>(malloc(kSize));  // the library frees it
    VERIFY(buffer != nullptr);
    Buffer old(display->buffer, free);
    display->buffer = display->bufptr = buffer;
    display->bufmax = buffer + kSize;
    return old;
}

int OnDisplayLost(Display* display) {
    if (openingFailed != nullptr) {
        longjmp(*openingFailed, 1);
    }
    Warning("XINFO IO fatal error.\n");
    lostDisplays.push_back({display, ReplaceBuffer(display)});
    MKSX_DisplayLost(display);
    return 0;
}

void* Open(const char* file) {
    void* const library = dlopen(file, RTLD_LAZY);
    if (library == nullptr) {
        Log("MKSXlib: Failed to open %s\n", file);
    } else {
        libraries.handles.push_back(library);
    }
    return library;
}

template <typename Function>
void Resolve(void* library, const char* name, Function** function) {
    *function = library == nullptr ? nullptr : reinterpret_cast<Function*>(dlsym(library, name));
}

void ResolveAll() {
    void* library = nullptr;
#define X_LIBRARY(file) library = Open(file);
#define X_CALL(name) Resolve(library, #name, &MKSXlib_##name.function);
#define X_READ(name, symbol) Resolve(library, #symbol, &MKSXlib_##name.function);
#include "mks/x11/mksXlibCalls.inc"
#undef X_CALL
#undef X_READ
}

// A library of before 2020 ends the process in any case, so it isn't used.
bool LoadCore() {
    void* const library = Open("libX11.so.6");
    if (library == nullptr) {
        return false;
    }
    decltype(&XInitThreads) initThreads;
    Resolve(library, "XInitThreads", &initThreads);
    Resolve(library, "XOpenDisplay", &libraries.openDisplay);
    Resolve(library, "XCloseDisplay", &libraries.closeDisplay);
    Resolve(library, "XLockDisplay", &libraries.lockDisplay);
    Resolve(library, "XUnlockDisplay", &libraries.unlockDisplay);
    Resolve(library, "XSetIOErrorExitHandler", &libraries.setIOErrorExitHandler);
    if (libraries.setIOErrorExitHandler == nullptr) {
        Warning("MKSXlib: This libX11 can't outlive its server. The host's windows are off.\n");
        return false;
    }
    const bool hasThreads = initThreads() != 0;
    Log(hasThreads ? "MKSXlib: Initialized thread-safe Xlib\n"
                   : "MKSXlib: Failed to initialize thread-safe Xlib\n");
    const bool isXCB = dlsym(library, "xcb_connect") != nullptr;
    if (!isXCB) {
        Log("MKSXlib: XCB symbols not found\n");
    }
    libraries.canGetNamedIndicator = isXCB || !hasThreads;
    return true;
}

bool Load() {
    if (!LoadCore()) {
        return false;
    }
    ResolveAll();
    if (!libraries.canGetNamedIndicator) {
        MKSXlib_XkbGetNamedIndicator.function = nullptr;  // it would hang
    }
    MKSXlib_XSetErrorHandler(XInfoXErrorHandler);
    MKSXlib_XSetIOErrorHandler(OnDisplayLost);
    return true;
}

// With the first call of any extension libXext asks the server for the version of generic events.
// If the server leaves then, libXext frees a record that it goes on using, for all displays. So
// this is done while the display is being opened, which such a loss leaves at once.
Display* OpenWithExtensions(const char* name) {
    Display* const display = libraries.openDisplay(name);
    if (display != nullptr && MKSXlib_XShmQueryExtension.function != nullptr) {
        MKSXlib_XShmQueryExtension.function(display);
    }
    return display;
}

// The socket of server 5 is "unix:5", but from version 1.17 on libxcb takes that for the path "5".
// Every version understands "unix/:5".
std::string NameForEveryVersion(std::string_view name) {
    constexpr std::string_view kLocal = "unix:";
    return name.starts_with(kLocal) && !name.substr(kLocal.size()).starts_with('/')
               ? "unix/:" + std::string(name.substr(kLocal.size()))
               : std::string(name);
}

}  // namespace

bool MKSXlib_Init() {
    const RecLockScope lock(mksLocks.mksXlibLock);
    if (!libraries.isTried) {
        libraries.isTried = true;
        if (!Load()) {
            libraries.openDisplay = nullptr;
        }
    }
    return libraries.openDisplay != nullptr;
}

void MKSXlib_Exit() {
    const RecLockScope lock(mksLocks.mksXlibLock);
    // The libraries stay loaded: threads and exit handlers of theirs may still run.
    lostDisplays.clear();
}

bool MKSXlib_CanGetNamedIndicator() { return libraries.canGetNamedIndicator; }

bool MKSXlib_IsDisplayLost(Display* display) {
    const RecLockScope lock(mksLocks.mksXlibLock);
    return std::ranges::find(lostDisplays, display, &LostDisplay::display) != lostDisplays.end();
}

Display* MKSXlib_XOpenDisplay(const char* name) {
    if (!MKSXlib_Init()) {
        return nullptr;
    }
    const char* const given = name != nullptr ? name : getenv("DISPLAY");
    const std::string opened = NameForEveryVersion(given != nullptr ? given : "");
    const MKSXlibScope lock;
    jmp_buf failed;
    openingFailed = &failed;
    // The library leaks what it has of the display by then.
    Display* const display = setjmp(failed) == 0 ? OpenWithExtensions(opened.c_str()) : nullptr;
    openingFailed = nullptr;
    if (display != nullptr) {
        // The library's own one ends the process. After this one its call returns with a failure.
        // By then the library has locked the display for this thread, for good, and whoever closes
        // it would wait.
        libraries.setIOErrorExitHandler(
            display, [](Display* lost, void*) { libraries.unlockDisplay(lost); }, nullptr);
    }
    return display;
}

void MKSXlib_XCloseDisplay(Display* display) {
    const MKSXlibScope lock;
    libraries.closeDisplay(display);
    std::erase_if(lostDisplays, [=](const LostDisplay& lost) { return lost.display == display; });
}

void MKSXlib_XDestroyImage(XImage* image) {
    const MKSXlibScope lock;
    XDestroyImage(image);
}

// ---- Scopes ------------------------------------------------------------------------------------

MKSXlibScope::MKSXlibScope() { MXUser_AcquireRecLock(mksLocks.mksXlibLock); }

MKSXlibScope::~MKSXlibScope() {
    if (!isCheckingEvents) {
        isCheckingEvents = true;  // the check makes calls, too
        MKSX_ScheduleEvents(MKSXFlush::No);
        isCheckingEvents = false;
    }
    MXUser_ReleaseRecLock(mksLocks.mksXlibLock);
}

MKSXlibDisplayScope::MKSXlibDisplayScope(Display* display)
    : display_(display == nullptr || MKSXlib_IsDisplayLost(display) ? nullptr : display) {
    if (display_ != nullptr) {
        libraries.lockDisplay(display_);
    }
}

MKSXlibDisplayScope::~MKSXlibDisplayScope() {
    if (display_ != nullptr) {
        libraries.unlockDisplay(display_);
    }
}
