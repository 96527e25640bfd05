// The host's GL through GLX. See glHost.h.
//
// The renderer's context needs an X server that draws directly. While nothing is shown it is
// current on a small window that is never mapped. Each of the machine's windows gets a child in the
// user interface's own, with the context's visual; that needs both on one connection.
#include <strings.h>

#include <algorithm>
#include <csetjmp>
#include <cstring>
#include <map>
#include <optional>
#include <string>

#include "lib/log/log.h"
#include "lib/misc/posix.h"
#include "lib/panic/panic.h"
#include "lib/sig/sig.h"
#include "mks/main/mks.h"
#include "mks/main/mksLocks.h"
#include "mks/renderers/gl/host/glHost.h"
#include "mks/renderers/gl/host/vmglWindow.h"
#include "mks/swb/swbWindow.h"
#include "mks/x11/xConnection.h"
#include "mks/x11/xInfo.h"

namespace {

// Keeps one GLX context for the renderers and points it at a hidden window or at a child of a user
// interface's window. Start picks a display, then CreateHostContext makes the visual, the hidden
// window and the first context that can be made current. For composition, StartCompose checks that
// the user interface shares that display, DefineWindow adds the children, and a frame goes through
// MakeWindowCurrent, the drawing and SwapBuffers. The functions share the one host record, whose
// target tells which surface was chosen last. The server may go at any time, so calls that depend
// on it check for that or log X errors.
constexpr unsigned kHiddenSize = 64;
// Input is selected on the user interface's window only. X passes key, button and motion events
// that the child doesn't select up to its parent, so they still arrive there.
constexpr long kHostEvents = KeyPressMask | ButtonPressMask | ButtonReleaseMask | EnterWindowMask |
                             LeaveWindowMask | PointerMotionMask | FocusChangeMask |
                             PropertyChangeMask;
constexpr long kChildEvents = ExposureMask | StructureNotifyMask;

// Contexts are made current on GLX's own names of windows. With the X server's, Mesa would ask the
// server about the window each time, and end the process if it has gone meanwhile.
struct Drawable {
    Window window = kXNone;
    GLXWindow surface = kXNone;
};

// The host window belongs to the user interface and is never destroyed here; the drawable is our
// own. The rectangle is the last one applied, which lets DefineWindow skip a resize that changes
// nothing.
struct Child {
    Window hostWindow = kXNone;
    Drawable drawable;
    miBox rect = {};
};

// An empty member means that the thing hasn't been made. Stop relies on this to undo a start that
// got only part of the way, and then puts the whole record back to empty.
struct Host {
    Display* display = nullptr;
    GLXContext context = nullptr;
    GLXFBConfig config = nullptr;
    // Allocated by Xlib, and freed in Stop with XFree. CreateDrawable takes the depth and visual
    // of each window from it, so that they fit the config.
    XVisualInfo* visual = nullptr;
    Colormap colors = kXNone;  // of all windows
    Drawable hidden;
    std::map<uint32_t, Child> children;
    // Assigned along with each switch of the context, so that MakeWindowCurrent can tell by a
    // comparison whether a switch is needed.
    GLXWindow target = kXNone;  // what is drawn to
};
Host host;

// X errors of the calls meanwhile are logged, and don't end the process.
class LoggedErrors {
  public:
    // A depth and not a flag, because scopes nest: CreateHostContext holds one while
    // CreateDrawable and SetCurrent open their own. With a flag, the end of the inner scope would
    // switch the outer one off.
    LoggedErrors() { xinfoErrorLogDepth++; }
    ~LoggedErrors() { xinfoErrorLogDepth--; }
    // The destructor of a copy would lower the depth a second time.
    LoggedErrors(const LoggedErrors&) = delete;
    LoggedErrors& operator=(const LoggedErrors&) = delete;
};

// ---- Contexts ---------------------------------------------------------------------------------

struct Version {
    int major;
    int minor;
    bool isCore;
    bool isRobust;
};
// The first that the driver gives.
constexpr Version kVersions[] = {
    {4, 4, false, true}, {4, 4, true, true},   {4, 0, false, true},  {4, 0, true, true},
    {3, 2, true, true},  {4, 4, false, false}, {4, 4, true, false},  {4, 0, false, false},
    {4, 0, true, false}, {3, 2, true, false},  {2, 1, false, false},
};
// Older ones have no profiles, and come without being asked for. Only the 2D renderer wants them.
constexpr int kFirstWithProfiles = 3;

// Returns null both for a version that the configuration forbids and for one the driver refuses,
// so the caller simply goes on to the next.
GLXContext CreateContext(Display* display, GLXFBConfig config, const Version& version) {
    const bool hasProfiles = version.major >= kFirstWithProfiles;
    // The ban on compatibility profiles applies from GL 3 on, so the 2.1 entry gets past it.
    // Without glAllowCompatProfile but with robustness allowed, the first version really tried is
    // 4.4 core with robustness.
    if ((hasProfiles && !version.isCore && !mks.config.glAllowCompatProfile) ||
        (version.isRobust && !mks.config.glUseArbRobustness)) {
        MKS_Log(1, "GLHostX11: Disallowed context with GL %d.%d core: %d, robust: %d\n",
                version.major, version.minor, version.isCore, version.isRobust);
        return nullptr;
    }
    // Pairs of name and value that end at a zero name. Without robustness, the name of the reset
    // strategy becomes 0 and ends the list there, so the value after it isn't read.
    const int attributes[] = {GLX_RENDER_TYPE,
                              GLX_RGBA_TYPE,
                              GLX_CONTEXT_MAJOR_VERSION_ARB,
                              version.major,
                              GLX_CONTEXT_MINOR_VERSION_ARB,
                              version.minor,
                              GLX_CONTEXT_PROFILE_MASK_ARB,
                              version.isCore ? GLX_CONTEXT_CORE_PROFILE_BIT_ARB
                                             : GLX_CONTEXT_COMPATIBILITY_PROFILE_BIT_ARB,
                              GLX_CONTEXT_FLAGS_ARB,
                              (version.isRobust ? GLX_CONTEXT_ROBUST_ACCESS_BIT_ARB : 0) |
                                  (version.isCore ? GLX_CONTEXT_FORWARD_COMPATIBLE_BIT_ARB : 0),
                              version.isRobust ? GLX_CONTEXT_RESET_NOTIFICATION_STRATEGY_ARB : 0,
                              GLX_LOSE_CONTEXT_ON_RESET_ARB,
                              0};
    GLXContext context = nullptr;
    if (!hasProfiles) {
        // This call takes no version, so the driver decides which it gives. The 2.1 of the table
        // only leads to this branch, and the log below repeats the table's number.
        context = _vmglXCreateNewContext(display, config, GLX_RGBA_TYPE, nullptr, kXTrue);
    } else if (vmGLX_ARB_create_context_profile.present) {
        context = _vmglXCreateContextAttribsARB(display, config, nullptr, kXTrue, attributes);
    }
    if (!context) {
        MKS_Log(1, "GLHostX11: Failed to create context with GL %d.%d core: %d, robust: %d\n",
                version.major, version.minor, version.isCore, version.isRobust);
        return nullptr;
    }
    Log("GLHostX11: Created context with GL %d.%d, core: %d, robust: %d\n", version.major,
        version.minor, version.isCore, version.isRobust);
    return context;
}

// With the first call for a display the driver starts there. Mesa's software driver then asks the
// server a question, and reads the answer even if the server has gone and there is none. It holds
// no lock meanwhile, so it can be left as it is.
GLXFBConfig* ListConfigs(Display* display, const int* attributes, int* count) {
    // Lives in this stack frame, so a jump to it is valid only until the function returns.
    jmp_buf fault;
    if (setjmp(fault) != 0) {
        // We get here by a jump out of the fault. The round trip makes Xlib notice a lost server,
        // and VERIFY then accepts the fault only if that loss explains it; a fault with any other
        // cause isn't hidden.
        MKSXlib_XSync(display, kXFalse);
        VERIFY(MKSXlib_IsDisplayLost(display));
        return nullptr;
    }
    // Armed for the one driver call and disarmed straight after it. If it stayed set, a later
    // fault would jump into a frame that no longer exists.
    Sig_SetFaultJmpBuf(&fault);
    GLXFBConfig* const configs =
        _vmglXChooseFBConfig(display, MKSXlib_DefaultScreen(display), attributes, count);
    Sig_SetFaultJmpBuf(nullptr);
    return configs;
}

GLXFBConfig ChooseConfig(Display* display) {
    // The colour sizes are minima, and GLX sorts the matches with the best first, so the first one
    // is taken. Only window drawing is asked for, as even the hidden surface is a window.
    const int attributes[] = {GLX_DRAWABLE_TYPE,
                              GLX_WINDOW_BIT,
                              GLX_X_VISUAL_TYPE,
                              GLX_TRUE_COLOR,
                              GLX_RENDER_TYPE,
                              GLX_RGBA_BIT,
                              GLX_DOUBLEBUFFER,
                              kXTrue,
                              GLX_RED_SIZE,
                              8,
                              GLX_GREEN_SIZE,
                              8,
                              GLX_BLUE_SIZE,
                              8,
                              0};
    int count = 0;
    GLXFBConfig* const configs = ListConfigs(display, attributes, &count);
    // A driver can return null or an empty list, and either gives no config. Freeing the array
    // doesn't invalidate the chosen config, which is a handle owned by the display.
    const GLXFBConfig config = configs && count > 0 ? configs[0] : nullptr;
    if (configs) {
        MKSXlib_XFree(configs);
    }
    if (!config) {
        Log("GLHostX11: Couldn't find a suitable FBConfig while creating context.\n");
    }
    return config;
}

// Its window is none if there isn't any.
Drawable CreateDrawable(Display* display, Window parent, unsigned width, unsigned height) {
    // Made with the first drawable, which is the hidden one, and shared by the later ones. A
    // window whose visual differs from its parent's needs a colour map of that visual and a border
    // pixel of its own, or the server answers BadMatch.
    if (host.colors == kXNone) {
        host.colors = MKSXlib_XCreateColormap(display, parent, host.visual->visual, AllocNone);
    }
    if (host.colors == kXNone) {
        Log("GLHostX11: Failed to create color map for the sub window!\n");
        return {};
    }
    XSetWindowAttributes attributes = {};
    attributes.colormap = host.colors;
    Drawable drawable;
    // X refuses windows with no width or height, so each is at least 1.
    drawable.window = MKSXlib_XCreateWindow(
        display, parent, 0, 0, std::max(width, 1U), std::max(height, 1U), 0, host.visual->depth,
        InputOutput, host.visual->visual, CWBorderPixel | CWColormap, &attributes);
    const MKSXlibScope scope;
    const LoggedErrors errors;
    // The window is returned even if it got no surface, so callers must look at the member they
    // need: CreateHostContext tests the surface, DefineWindow the window.
    if (drawable.window != kXNone && !MKSXlib_IsDisplayLost(display)) {
        drawable.surface = _vmglXCreateWindow(display, host.config, drawable.window, nullptr);
    }
    return drawable;
}

void DestroyDrawable(const Drawable& drawable) {
    const MKSXlibScope scope;
    const LoggedErrors errors;
    // The surface goes first, because it refers to the window. Callers come here only with a
    // window that was created, while the surface may be missing.
    if (drawable.surface != kXNone) {
        _vmglXDestroyWindow(host.display, drawable.surface);
    }
    MKSXlib_XDestroyWindow(host.display, drawable.window);
}

// Uses the surface for both drawing and reading. It leaves host.target alone, so callers assign
// that themselves, usually within the argument. With a lost display it fails without calling the
// driver.
bool SetCurrent(GLXWindow surface) {
    const MKSXlibScope scope;
    const LoggedErrors errors;
    return !MKSXlib_IsDisplayLost(host.display) &&
           _vmglXMakeContextCurrent(host.display, surface, surface, host.context) != kXFalse;
}

// ---- Displays ---------------------------------------------------------------------------------

bool HasAcceptedDriver(Display* display) {
    // May be null, which becomes an empty name that matches none of the vendors.
    const char* const vendor = _vmglXGetClientString(display, GLX_VENDOR);
    const std::string name = vendor ? vendor : "";
    for (const char* accepted : {"NVIDIA", "AMD", "ATI"}) {
        // Compares only as many letters as the accepted name has, and ignores case, so "NVIDIA
        // Corporation" passes as NVIDIA.
        if (strncasecmp(name.c_str(), accepted, strlen(accepted)) == 0) {
            return true;
        }
    }
    if (mks.config.glAllowBlacklistedDrivers) {
        Warning("GLBackend: Overriding DRI driver blacklist\n");
        return true;
    }
    Log("GLHostX11: DISPLAY: \"%s\" has a blacklisted driver.\n", MKSXlib_DisplayString(display));
    Log("GLHostX11: GLX ClientString: %s\n", name.c_str());
    Log("GLHostX11: Disabling 3D on this display due to presence of an unsupported graphics "
        "driver.\n");
    Log("GLHostX11: Set the config option mks.gl.allowBlacklistedDrivers=TRUE to override.\n");
    return false;
}

bool DrawsDirectly(Display* display) {
    const GLXFBConfig config = ChooseConfig(display);
    // GLX tells whether rendering is direct only for an existing context, and the True here is
    // just a request that it may not grant. Hence a context is made for the question and destroyed
    // at once; it never becomes current.
    const GLXContext context =
        config ? _vmglXCreateNewContext(display, config, GLX_RGBA_TYPE, nullptr, kXTrue) : nullptr;
    if (!context) {
        MKS_Log(3, "GLHostX11: Failed to create tmp context.\n");
        return false;
    }
    const bool isDirect = _vmglXIsDirect(display, context) != kXFalse;
    _vmglXDestroyContext(display, context);
    if (!isDirect) {
        MKS_Log(3, "GLHostX11: DISPLAY \"%s\" does not support direct rendering.\n",
                MKSXlib_DisplayString(display));
    }
    return isDirect;
}

bool CheckDisplay(Display* display) {
    const MKSXlibScope scope;
    const LoggedErrors errors;
    const char* const name = MKSXlib_DisplayString(display);
    int unused = 0, major = 0, minor = 0;
    // Comes before the GLX calls, which need the extension on the server.
    if (!MKSXlib_XQueryExtension(display, "GLX", &unused, &unused, &unused)) {
        Log("GLHostX11: DISPLAY: \"%s\" doesn't support GLX extension.\n", name);
        return false;
    }
    if (!_vmglXQueryVersion(display, &major, &minor)) {
        Log("GLHostX11: Cannot query GLX version for DISPLAY: \"%s\".\n", name);
        return false;
    }
    // Configs, glXCreateNewContext and glXCreateWindow all date from GLX 1.3. So 1.2 is refused,
    // while 1.3, 1.4 and any 2.x pass.
    if (major < 1 || (major == 1 && minor < 3)) {
        Log("GLHostX11: DISPLAY: \"%s\" only supports GLX %d.%d, GLBE requires GLX 1.3 or "
            "higher.\n",
            name, major, minor);
        return false;
    }
    // The driver's name is checked first, so a refused driver isn't started by the test for direct
    // rendering.
    return HasAcceptedDriver(display) && DrawsDirectly(display);
}

enum class Check { Usable, NotDirect, NotOpened };

// A usable display stays referenced.
Check TryDisplay(const char* name) {
    if (!XConnection_ReferenceRenderingDisplay(name)) {
        return Check::NotOpened;
    }
    if (CheckDisplay(XConnection_GetRenderingDisplay())) {
        return Check::Usable;
    }
    // A refused display is given back at once, before the next name is tried. The reference to the
    // accepted one is held until Stop.
    XConnection_UnreferenceRenderingDisplay();
    return Check::NotDirect;
}

// Tries the console's display, then DISPLAY, then a list of names, and last the configured
// fallback, and stops at the first usable one. If it returns true, the rendering display is
// referenced; if false, no reference is held.
bool SelectDisplay() {
    std::string console;
    if (XConnection_ReferenceDisplay()) {
        const char* const name = MKSXlib_DisplayString(XConnection_GetDisplay());
        // A copy, because the name belongs to the display, whose reference is given back before
        // the name is last used.
        console = name != nullptr ? name : "";  // null: the server has just gone
        const Check check = name != nullptr ? TryDisplay(name) : Check::NotOpened;
        XConnection_UnreferenceDisplay();
        if (check == Check::Usable) {
            return true;
        }
        Log("GLHostX11: Console display (%s) does not support direct rendering.\n",
            console.c_str());
    }
    const char* const environment = Posix_Getenv("DISPLAY");
    // The same name has just failed as the console, so it isn't tried again. Only the text is
    // compared: ":0" and ":0.0" count as different.
    if (environment && console == environment) {
        Log("GLHostX11: env DISPLAY (%s) matches console display.\n", environment);
    } else if (environment) {
        switch (TryDisplay(environment)) {
            case Check::Usable:
                return true;
            case Check::NotDirect:
                Log("GLHostX11: env DISPLAY (%s) does not support direct rendering.\n",
                    environment);
                break;
            case Check::NotOpened:
                // Static, so that the throttling spans repeated starts that fail in the same way.
                static uint32_t counter = 0;
                LogThrottled(&counter, "GLHostX11: Failed to open env DISPLAY(%s)\n", environment);
                break;
        }
    }
    MKS_Log(1, "GLHostX11: Attempting to find an X server with direct rendering...\n");
    constexpr size_t kMaxNames = 256;
    for (const std::string& name : XConnection_BuildRenderingDisplayStringList(kMaxNames)) {
        switch (TryDisplay(name.c_str())) {
            case Check::Usable:
                return true;
            case Check::NotDirect:
                MKS_Log(1, "GLHostX11: Display \"%s\" does not support direct rendering.\n",
                        name.c_str());
                break;
            case Check::NotOpened:
                MKS_Log(4, "GLHostX11: Failed to open display \"%s\"\n", name.c_str());
                break;
        }
    }
    if (const std::optional<std::string>& fallback = mks.config.xDisplayStringFallback) {
        switch (TryDisplay(fallback->c_str())) {
            case Check::Usable:
                return true;
            case Check::NotDirect:
                Log("GLHostX11: Display at mks.x.displayStringFallback=\"%s\" does not support "
                    "direct rendering.\n",
                    fallback->c_str());
                break;
            case Check::NotOpened:
                Log("GLHostX11: Failed to open mks.x.displayStringFallback=\"%s\"\n",
                    fallback->c_str());
                break;
        }
    }
    return false;
}

// ---- Start and stop ---------------------------------------------------------------------------

void DestroyChild(Child* child) {
    // The host window lives on without us, so the selection made in DefineWindow is withdrawn. The
    // entry stays in host.children, and the caller has to remove it.
    MKSXlib_XSelectInput(host.display, child->hostWindow, NoEventMask);
    DestroyDrawable(child->drawable);
    // None of these requests waits for an answer, so without a flush they could linger in Xlib's
    // buffer and the child would stay visible.
    MKSXlib_XFlush(host.display);
}

// Takes things down in the reverse order of their making, with the display last because the other
// steps need it. Each step checks that its object exists, so this also serves a start that failed
// halfway.
void Stop() {
    const MKSLockScope lock;
    for (auto& [id, child] : host.children) {
        DestroyChild(&child);
    }
    if (host.context) {
        const MKSXlibScope scope;
        const LoggedErrors errors;
        // GLX puts off the destruction of a context that is still current, so it is released
        // first.
        _vmglXMakeContextCurrent(host.display, kXNone, kXNone, nullptr);
        _vmglXDestroyContext(host.display, host.context);
    }
    if (host.hidden.window != kXNone) {
        DestroyDrawable(host.hidden);
    }
    if (host.colors != kXNone) {
        MKSXlib_XFreeColormap(host.display, host.colors);
    }
    if (host.visual) {
        MKSXlib_XFree(host.visual);
    }
    if (host.display) {
        XConnection_UnreferenceRenderingDisplay();
    }
    host = {};
}

bool CreateHostContext() {
    const MKSXlibScope scope;
    const LoggedErrors errors;
    // Without a config there is no visual either, and the one test below covers both.
    host.config = ChooseConfig(host.display);
    host.visual = host.config ? _vmglXGetVisualFromFBConfig(host.display, host.config) : nullptr;
    if (!host.visual) {
        Log("GLHostX11: Failed to get visual\n");
        return false;
    }
    host.hidden = CreateDrawable(host.display, MKSXlib_DefaultRootWindow(host.display), kHiddenSize,
                                 kHiddenSize);
    if (host.hidden.surface == kXNone) {
        return false;
    }
    // Waits until the server has dealt with the new window, so that any errors from it arrive
    // before the attempts at contexts begin.
    MKSXlib_XSync(host.display, kXFalse);
    // The order of the table decides, and robustness counts for more than the version: GL 3.2 core
    // with it is tried before 4.4 without it.
    for (const Version& version : kVersions) {
        host.context = CreateContext(host.display, host.config, version);
        if (host.context) {
            // A context can be created and still not become current. It is then destroyed and the
            // next version gets its turn; the pointer is cleared so that Stop doesn't destroy it
            // again.
            if (SetCurrent(host.target = host.hidden.surface)) {
                return true;
            }
            Warning("GLHostX11: Failed initial context acquisition.\n");
            _vmglXDestroyContext(host.display, host.context);
            host.context = nullptr;
        }
    }
    return false;
}

bool Start() {
    // Comes first, because the GLX functions used by the checks of the displays are loaded here.
    if (!VMGL_LoadGL()) {
        return false;
    }
    const MKSLockScope lock;
    // Starts from an empty record. If no display is found, nothing needs to be undone, and so that
    // path returns without Stop.
    host = {};
    if (!SelectDisplay()) {
        static uint32_t counter = 0;
        WarningThrottled(&counter, "GLHostX11: %s error: No X11 Display is available!\n",
                         "GLX_Init");
        return false;
    }
    host.display = XConnection_GetRenderingDisplay();
    Log("GLHostX11: Found direct rendering display \"%s\"\n", MKSXlib_DisplayString(host.display));
    // Needs the display, and must precede CreateHostContext, which looks at whether the extension
    // for context profiles is present.
    VMGL_RefreshExtensions();
    if (!CreateHostContext()) {
        // Stop takes the same lock again, so the lock has to allow nesting.
        Stop();
        return false;
    }
    return true;
}

// Not on a window in a user interface's, which may be gone.
bool MakeCurrent() { return SetCurrent(host.target = host.hidden.surface); }

// Also after the server has gone: the driver is unloaded when the display is closed, and the next
// one would call it for a context that is still current on this thread.
void ReleaseCurrent() {
    // host.target keeps its value although nothing is current any more. MakeCurrent therefore has
    // to come before the next MakeWindowCurrent, which would otherwise take an equal target for a
    // current one.
    const MKSXlibScope scope;
    const LoggedErrors errors;
    _vmglXMakeContextCurrent(host.display, kXNone, kXNone, nullptr);
}

// ---- Windows ----------------------------------------------------------------------------------

bool StartCompose() {
    if (!XConnection_ReferenceDisplay()) {
        return false;
    }
    // The same pointer means the same connection, which the child windows need. On success the
    // reference is kept for StopCompose to give back; on a mismatch it is given back here.
    if (XConnection_GetDisplay() == host.display) {
        return true;
    }
    XConnection_UnreferenceDisplay();
    return false;
}

void StopCompose() { XConnection_UnreferenceDisplay(); }

void DestroyWindow(uint32_t id) {
    const auto found = host.children.find(id);
    if (found != host.children.end()) {
        // The context moves to the hidden window first, so that it isn't left on a surface about
        // to be destroyed. An unknown id is ignored.
        if (host.target == found->second.drawable.surface) {
            SetCurrent(host.target = host.hidden.surface);
        }
        DestroyChild(&found->second);
        host.children.erase(found);
    }
}

bool DefineWindow(const SWBWindow& window) {
    const miBox rect = SWBWindow_GetHostRect(window);
    // The child starts at the host window's origin, so the far corner gives its size: a corner at
    // 800, 600 makes it 800 by 600. A corner at zero or below gives 1, the least that X accepts.
    const auto width = static_cast<unsigned>(std::max(rect.x2, 1));
    const auto height = static_cast<unsigned>(std::max(rect.y2, 1));
    auto found = host.children.find(window.id);
    // A child stays with the parent it was created in, so a new host window needs a new child.
    // DestroyWindow erases the entry, which makes the iterator invalid; it is set to the end so
    // that the code below creates afresh.
    if (found != host.children.end() && found->second.hostWindow != window.hostWindow) {
        DestroyWindow(window.id);
        found = host.children.end();
    }
    if (found != host.children.end()) {
        if (found->second.rect != rect) {
            MKSXlib_XMoveResizeWindow(host.display, found->second.drawable.window, 0, 0, width,
                                      height);
            found->second.rect = rect;
        }
        return true;
    }
    const Child child = {window.hostWindow,
                         CreateDrawable(host.display, window.hostWindow, width, height), rect};
    const Window own = child.drawable.window;
    if (own == kXNone) {
        Log("GLHostX11: Creation of a new sub Window failed!\n");
        return false;
    }
    // Events are selected before the window is mapped, so that its first exposure isn't missed.
    // Lowering it keeps the user interface's other children in front.
    MKSXlib_XSelectInput(host.display, child.hostWindow, kHostEvents);
    MKSXlib_XSelectInput(host.display, own, kChildEvents);
    MKSXlib_XLowerWindow(host.display, own);
    MKSXlib_XStoreName(host.display, own, ("MKSWindow#" + std::to_string(window.id)).c_str());
    MKSXlib_XMapWindow(host.display, own);
    MKSXlib_XSync(host.display, kXFalse);
    MKS_Log(3, "GLHostX11: %s A new sub Window has been successfully created!\n",
            "GLXCreateSubWindow");
    // Stored only once the window exists, so the entries in the map always have one. The id is
    // free here, as an older entry was either returned above or erased.
    host.children.emplace(window.id, child);
    return true;
}

uint32_t FindWindow(uint64_t hostWindow) {
    for (const auto& [id, child] : host.children) {
        // Accepts the user interface's window as well as our child, since events are selected on
        // both and may name either.
        if (child.hostWindow == hostWindow || child.drawable.window == hostWindow) {
            return id;
        }
    }
    return SWB_NO_WINDOW;
}

bool GetWindowHandles(uint32_t id, uint64_t* hostWindow, uint64_t* backendWindow) {
    // For an unknown id the two results are left untouched, so callers must look at the return
    // value first.
    const auto found = host.children.find(id);
    if (found == host.children.end()) {
        return false;
    }
    *hostWindow = found->second.hostWindow;
    *backendWindow = found->second.drawable.window;
    return true;
}

// A frame is shown when it is ready, not with the host's screen.
void DisableSwapInterval() {
    const MKSXlibScope scope;
    // The first extension sets the interval for a given surface, the second for whatever is
    // current. So this runs after the switch, and again whenever the target changes.
    if (vmGLX_EXT_swap_control.present) {
        _vmglXSwapIntervalEXT(host.display, host.target, 0);
    } else if (vmGLX_MESA_swap_control.present) {
        _vmglXSwapIntervalMESA(0);
    } else {
        static bool isLogged = false;
        if (!isLogged) {
            isLogged = true;
            Log("GLHostX11: %s This driver doesn't support EXT_swap_control or MESA_swap_control. "
                "Buffer swap interval is using system default value.\n",
                "GLXContextSwitch");
        }
    }
}

bool Exists(Window window) {
    Window root;
    int x, y;
    unsigned width, height, border, depth;
    // Needs an answer from the server, so it costs a round trip, and MakeWindowCurrent pays it for
    // each frame. Zero means that the window, or the server, is gone.
    return MKSXlib_XGetGeometry(host.display, window, &root, &x, &y, &width, &height, &border,
                                &depth) != 0;
}

bool MakeWindowCurrent(uint32_t id) {
    const auto found = host.children.find(id);
    if (found == host.children.end()) {
        return false;
    }
    const Drawable& drawable = found->second.drawable;
    const bool isNew = host.target != drawable.surface;
    if (isNew) {
        // Hands over the commands still pending for the old surface before the context leaves it.
        _vmglFlush();
        host.target = drawable.surface;
    }
    // A user interface may have destroyed its window, and ours with it, or the server may have
    // gone. Mesa asks for the window's size when it is made current and after each swap. Without an
    // answer it goes on all the same, and then draws past the end of its memory.
    if ((isNew && !SetCurrent(host.target)) || !Exists(drawable.window)) {
        // Leaves the context on a surface of our own for the GL calls that follow. As the target
        // now differs from the child's surface, a later attempt makes the full switch again.
        SetCurrent(host.target = host.hidden.surface);
        return false;
    }
    if (isNew) {
        DisableSwapInterval();
    }
    return true;
}

void SwapBuffers() {
    const MKSXlibScope scope;
    const LoggedErrors errors;
    // Nothing is reported if the server has gone; the next MakeWindowCurrent finds out and returns
    // false.
    if (!MKSXlib_IsDisplayLost(host.display)) {
        _vmglXSwapBuffers(host.display, host.target);
    }
}

}  // namespace

// Null before a successful Start and after Stop, which empties the record.
void* GLHostX11_GetContext() { return host.context; }

// Apart from the context above, these entries are the only way in from outside, as the functions
// themselves are local to this source.
const GLHostOps glxHostOps = {
    .Start = Start,
    .Stop = Stop,
    .MakeCurrent = MakeCurrent,
    .ReleaseCurrent = ReleaseCurrent,
    .StartCompose = StartCompose,
    .StopCompose = StopCompose,
    .DefineWindow = DefineWindow,
    .DestroyWindow = DestroyWindow,
    .FindWindow = FindWindow,
    .GetWindowHandles = GetWindowHandles,
    .MakeWindowCurrent = MakeWindowCurrent,
    .SwapBuffers = SwapBuffers,
};
