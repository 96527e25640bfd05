// The host's GL through EGL, off screen. See glHost.h.
//
// No X server is needed. Windows are drawn into memory of the GPU that nobody sees, so that
// everything else works as with a display.
#include <algorithm>
#include <array>
#include <map>

#include "lib/log/log.h"
#include "mks/main/mks.h"
#include "mks/main/mksLocks.h"
#include "mks/renderers/gl/host/glHost.h"
#include "mks/renderers/gl/host/vmglWindow.h"
#include "mks/swb/swbWindow.h"
#include "mks/x11/xServer.h"

namespace {

// Width and height, in pixels, of the surface that is current while no window is drawn.
constexpr int32_t kHiddenSize = 64;

struct Buffer {
    uint64_t hostWindow = 0;
    EGLSurface surface = EGL_NO_SURFACE;
    miBox rect = {};
};

// Everything that Start creates and Stop takes down. "target" owns nothing: it equals "hidden" or
// the surface of an entry in "buffers", and has to be moved away before that surface is destroyed.
struct Host {
    EGLDisplay display = EGL_NO_DISPLAY;
    EGLConfig config = nullptr;
    EGLContext context = EGL_NO_CONTEXT;
    EGLSurface hidden = EGL_NO_SURFACE;
    std::map<uint32_t, Buffer> buffers;
    EGLSurface target = EGL_NO_SURFACE;
};
Host host;

struct Version {
    int major;
    int minor;
    bool isCore;
    bool isRobust;
};
// In order of preference, as Start keeps the first that works. Robust contexts come first, even a
// robust 3.2 before a plain 4.0, because only they can report a reset of the GPU. The last entry
// is for drivers without core profiles.
constexpr Version kVersions[] = {
    {4, 0, true, true},  {3, 2, true, true},   {4, 0, true, false},
    {3, 2, true, false}, {2, 1, false, false},
};

// Uses the surface for both drawing and reading. False if either call fails.
bool SetCurrent(EGLSurface surface) {
    // The interface is chosen for each thread.
    return _vmeglBindAPI(EGL_OPENGL_API) &&
           _vmeglMakeCurrent(host.display, surface, surface, host.context);
}

EGLContext CreateContext(const Version& version) {
    // Attributes can only be passed with the extension, and robust versions also need the setting.
    // For {4, 0, true, true} without the setting this is false, and the version is skipped. {2, 1,
    // false, false} isn't core, so it goes on with no attributes and takes the driver's default.
    const bool canAsk = vmEGL_KHR_create_context.present && version.isCore &&
                        (!version.isRobust || mks.config.glUseArbRobustness);
    if (!canAsk && version.isCore) {
        return EGL_NO_CONTEXT;
    }
    // Without robustness, EGL_NONE takes the place of the reset strategy's key and ends the list
    // there. The last two elements are then ignored.
    const std::array<EGLint, 11> attributes = {
        EGL_CONTEXT_MAJOR_VERSION_KHR,
        version.major,
        EGL_CONTEXT_MINOR_VERSION_KHR,
        version.minor,
        EGL_CONTEXT_OPENGL_PROFILE_MASK_KHR,
        EGL_CONTEXT_OPENGL_CORE_PROFILE_BIT_KHR,
        EGL_CONTEXT_FLAGS_KHR,
        (version.isRobust ? EGL_CONTEXT_OPENGL_ROBUST_ACCESS_BIT_KHR : 0) |
            EGL_CONTEXT_OPENGL_FORWARD_COMPATIBLE_BIT_KHR,
        version.isRobust ? EGL_CONTEXT_OPENGL_RESET_NOTIFICATION_STRATEGY_KHR : EGL_NONE,
        EGL_LOSE_CONTEXT_ON_RESET_KHR,
        EGL_NONE};
    const EGLContext context = _vmeglCreateContext(host.display, host.config, EGL_NO_CONTEXT,
                                                   canAsk ? attributes.data() : nullptr);
    if (context != EGL_NO_CONTEXT) {
        // These are the numbers that were asked for. For the entry without attributes, the driver
        // may have picked a different version.
        Log("GLHostEGL: : Created context with GL %d.%d, core: %d, robust: %d\n", version.major,
            version.minor, version.isCore, version.isRobust);
    }
    return context;
}

// Sizes below 1 are raised, so an empty window of 0x0 still gets a surface of 1x1.
EGLSurface CreateBuffer(int32_t width, int32_t height) {
    const EGLint attributes[] = {EGL_WIDTH, std::max(width, 1), EGL_HEIGHT, std::max(height, 1),
                                 EGL_NONE};
    return _vmeglCreatePbufferSurface(host.display, host.config, attributes);
}

// Also cleans up after a Start that failed halfway, hence the check of each handle. The context is
// released first, because EGL puts off the destruction of what is still current. Resetting the
// struct makes a second call harmless.
void Stop() {
    if (host.display != EGL_NO_DISPLAY) {
        _vmeglMakeCurrent(host.display, EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
        for (const auto& [id, buffer] : host.buffers) {
            _vmeglDestroySurface(host.display, buffer.surface);
        }
        if (host.hidden != EGL_NO_SURFACE) {
            _vmeglDestroySurface(host.display, host.hidden);
        }
        if (host.context != EGL_NO_CONTEXT) {
            _vmeglDestroyContext(host.display, host.context);
        }
    }
    host = {};
}

// The default display may want an X server that isn't there, or wait for one that doesn't answer.
EGLDisplay OpenDisplay() {
    EGLint major = 0, minor = 0;
    // A silent server is left alone, since opening the default display could wait for it without
    // end.
    if (XServer_Ask(nullptr, XServerOwner::Anybody) != XServerState::Silent) {
        // The watch spans both calls that may talk to the X server, and ends before the result is
        // looked at, so that it is removed on success and failure alike.
        const XServerWatch watch = XServer_WatchOpening(nullptr);
        const EGLDisplay byDefault = _vmeglGetDisplay(EGL_DEFAULT_DISPLAY);
        const bool isOpen = _vmeglInitialize(byDefault, &major, &minor);
        XServer_Unwatch(watch);
        if (isOpen) {
            return byDefault;
        }
    }
    // Mesa's surfaceless platform needs no window system at all.
    const EGLDisplay withoutServer =
        _vmeglGetPlatformDisplay(EGL_PLATFORM_SURFACELESS_MESA, EGL_DEFAULT_DISPLAY, nullptr);
    return _vmeglInitialize(withoutServer, &major, &minor) ? withoutServer : EGL_NO_DISPLAY;
}

// Opens the display, picks a configuration, and creates the context and the hidden surface. On
// success the context is current on the calling thread. Once there is a display with a bound API,
// failures go through Stop.
bool Start() {
    if (!VMGL_LoadEGL() || !VMGL_LoadGL()) {
        return false;
    }
    host = {};
    host.display = OpenDisplay();
    if (host.display == EGL_NO_DISPLAY || !_vmeglBindAPI(EGL_OPENGL_API)) {
        Log("GLHostEGL: EGL can't be initialized, error 0x%x\n",
            static_cast<unsigned>(_vmeglGetError()));
        host = {};
        return false;
    }
    // CreateContext depends on which extensions are present, and those of EGL belong to a display.
    // So the display is made known and the extensions are read before any context is created.
    VMGL_SetEGLDisplay(host.display);
    VMGL_RefreshExtensions();
    // Pbuffers are the only surfaces that are created here, so the configuration must support
    // them, with 8 bits for each channel.
    const EGLint attributes[] = {EGL_RENDERABLE_TYPE,
                                 EGL_OPENGL_BIT,
                                 EGL_ALPHA_SIZE,
                                 8,
                                 EGL_RED_SIZE,
                                 8,
                                 EGL_GREEN_SIZE,
                                 8,
                                 EGL_BLUE_SIZE,
                                 8,
                                 EGL_SURFACE_TYPE,
                                 EGL_PBUFFER_BIT,
                                 EGL_NONE};
    EGLint count = 0;
    // EGL also reports success when nothing matches, with a count of 0.
    if (!_vmeglChooseConfig(host.display, attributes, &host.config, 1, &count) || count == 0) {
        Log("%s Couldn't find a suitable EGLConfig while creating context.\n", "EGLCreateContext");
        Stop();
        return false;
    }
    // Once a version has worked, the remaining ones are passed over.
    for (const Version& version : kVersions) {
        if (host.context == EGL_NO_CONTEXT) {
            host.context = CreateContext(version);
        }
    }
    // There are no windows yet, so MakeCurrent has the hidden surface to fall back on.
    host.target = host.hidden = CreateBuffer(kHiddenSize, kHiddenSize);
    if (host.context == EGL_NO_CONTEXT || host.hidden == EGL_NO_SURFACE ||
        !SetCurrent(host.hidden)) {
        Log("GLHostEGL: There is no usable context\n");
        Stop();
        return false;
    }
    return true;
}

// Returns to the surface that was last chosen, so a window stays the target when the context moves
// between threads.
bool MakeCurrent() { return SetCurrent(host.target); }

void ReleaseCurrent() {
    _vmeglMakeCurrent(host.display, EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
}

void DestroyWindow(uint32_t id) {
    const auto found = host.buffers.find(id);
    if (found != host.buffers.end()) {
        // The target moves to the hidden surface first. Otherwise host.target would keep a
        // destroyed surface, and the next MakeCurrent would use it.
        if (host.target == found->second.surface) {
            SetCurrent(host.target = host.hidden);
        }
        _vmeglDestroySurface(host.display, found->second.surface);
        host.buffers.erase(found);
    }
}

// With an unchanged rectangle only the host window is noted and the contents survive. Any other
// change makes a new surface, as a pbuffer can't be resized. If that fails, the window has no
// buffer left.
bool DefineWindow(const SWBWindow& window) {
    const miBox rect = SWBWindow_GetHostRect(window);
    const auto found = host.buffers.find(window.id);
    if (found != host.buffers.end() && found->second.rect == rect) {
        found->second.hostWindow = window.hostWindow;
        return true;
    }
    DestroyWindow(window.id);
    // The surface reaches from the origin to the right and bottom edges. A rectangle from (10, 20)
    // to (650, 500) gets 650x500 pixels, not 640x480, so its coordinates hold without an offset.
    const Buffer buffer = {window.hostWindow, CreateBuffer(rect.x2, rect.y2), rect};
    if (buffer.surface == EGL_NO_SURFACE) {
        return false;
    }
    host.buffers.emplace(window.id, buffer);
    return true;
}

uint32_t FindWindow(uint64_t hostWindow) {
    for (const auto& [id, buffer] : host.buffers) {
        if (buffer.hostWindow == hostWindow) {
            return id;
        }
    }
    return SWB_NO_WINDOW;
}

// The outputs are written only when the window exists. The EGL surface serves as the back-end's
// handle.
bool GetWindowHandles(uint32_t id, uint64_t* hostWindow, uint64_t* backendWindow) {
    const auto found = host.buffers.find(id);
    if (found == host.buffers.end()) {
        return false;
    }
    *hostWindow = found->second.hostWindow;
    *backendWindow = reinterpret_cast<uintptr_t>(found->second.surface);
    return true;
}

bool MakeWindowCurrent(uint32_t id) {
    const auto found = host.buffers.find(id);
    if (found == host.buffers.end()) {
        return false;
    }
    // Skipped when the window is the target already. Otherwise the commands for the old target are
    // flushed before the switch, and a failed switch goes back to the hidden surface, so that a
    // context remains usable.
    if (host.target != found->second.surface) {
        _vmglFlush();
        host.target = found->second.surface;
        if (!SetCurrent(host.target)) {
            SetCurrent(host.target = host.hidden);
            return false;
        }
    }
    return true;
}

// EGL defines a swap as without effect on a pbuffer. The picture simply stays in its memory.
void SwapBuffers() { _vmeglSwapBuffers(host.display, host.target); }

}  // namespace

const GLHostOps eglHostOps = {
    .Start = Start,
    .Stop = Stop,
    .MakeCurrent = MakeCurrent,
    .ReleaseCurrent = ReleaseCurrent,
    .StartCompose = [] { return true; },
    .StopCompose = [] {},
    .DefineWindow = DefineWindow,
    .DestroyWindow = DestroyWindow,
    .FindWindow = FindWindow,
    .GetWindowHandles = GetWindowHandles,
    .MakeWindowCurrent = MakeWindowCurrent,
    .SwapBuffers = SwapBuffers,
};
