/*
 * Shows the guest's windows on the host through one of two presentation back-ends, GL or X11. The
 * first window to be defined opens the connection to the host's display and starts the first
 * back-end that suits the renderer; from then on changes, lookups and pictures go to the active
 * one. When the last window is destroyed, the back-end stops first and the connection closes last.
 * Two variables hold this state, and the active back-end is changed in a single function, which
 * moves all windows over.
 */
#include "mks/swb/hwinMuxMain.h"

#include <array>

#include "lib/log/log.h"
#include "mks/input/mksGrab.h"
#include "mks/main/mks.h"
#include "mks/main/mksModules.h"
#include "mks/swb/renderMain.h"
#include "mks/swb/swbListeners.h"
#include "mks/swb/swbWinComp.h"
#include "mks/x11/mksX.h"
#include "qev/calls/screen.h"

// A back-end that isn't built has no table.
extern const HWinMuxBackendOps x11HWinMuxOps [[gnu::weak]];
extern const HWinMuxBackendOps glWindowHWinCompOps [[gnu::weak]];

namespace {

struct Backend {
    const char* name;
    const HWinMuxBackendOps* ops;
    bool MKSConfig::*isEnabled;
    bool needsGL;  // shows what an OpenGL renderer has drawn
};

// The first one that can show the renderer's pictures is taken.
const std::array<Backend, 2> kBackends = {{
    {"GL", &glWindowHWinCompOps, &MKSConfig::enableGLPresentation, true},
    {"X11", &x11HWinMuxOps, &MKSConfig::enableX11Presentation, false},
}};

// Null also in the middle of SwitchTo, when lookups find nothing and presenting counts as done.
const Backend* active = nullptr;
bool isConnected = false;  // to the host's display, by this module

// What a back-end is told about a window that existed before it started, or that outlives it.
constexpr uint32_t kAttach = SWB_WINDOW_ATTACHED | SWB_WINDOW_DEFINED;
constexpr uint32_t kDetach = SWB_WINDOW_ATTACHED | SWB_WINDOW_DESTROYED;

// `ops` is the address of a weak symbol, which is null if nothing defines it. The member pointer
// selects the back-end's own switch in the configuration.
bool IsBuilt(const Backend& backend) { return backend.ops && mks.config.*backend.isEnabled; }

bool IsAvailable(const Backend& backend) {
    const MKSRendererIndex renderer = RenderMain_GetActiveRenderer();
    const bool isGL = renderer == MKS_RENDERER_GL || renderer == MKS_RENDERER_GL_BASIC;
    // With a renderer that isn't one of the two GL ones, GL is passed over and X11 remains.
    return IsBuilt(backend) && (isGL || !backend.needsGL);
}

template <typename Visit>
void ForEachWindow(Visit visit) {
    for (const uint32_t id : SWBWindow_GetIdSet()) {
        visit(*SWBWindow_Get(id));
    }
}

HWinMuxHandles GetHandles(const Backend& backend, uint32_t id) {
    HWinMuxHandles handles;
    if (!backend.ops->GetWindowHandles(id, &handles.hostWindow, &handles.backendWindow)) {
        // Fresh handles, so that nothing half filled in gets out; callers take a host window of 0
        // as none.
        return {};
    }
    return handles;
}

// A window that the host doesn't have would never be seen, and never be heard to go.
bool CheckHost(const SWBWindow& window) {
    // A window that names no host window passes as long as there is a connection. Without one,
    // each window fails.
    if (isConnected && (window.hostWindow == 0 || MKSX_HasWindow(window.hostWindow))) {
        return true;
    }
    Warning("MKS-HWinMux: HWin failed to define mksWindow (id=%d).\n", window.id);
    SWBWindow_MarkForDestroy(window.id);
    return false;
}

void Attach(const Backend& backend, const SWBWindow& window) {
    if (!CheckHost(window)) {
        return;
    }
    // A failure here is only logged, and the window is attached all the same.
    if (backend.ops->PreDefineWindow && !backend.ops->PreDefineWindow(window, kAttach)) {
        Log("MKS-HWinMux: Failed PreDefineWindow\n");
    }
    backend.ops->WindowChanged(window, kAttach);
    const HWinMuxHandles handles = GetHandles(backend, window.id);
    if (handles.hostWindow != 0) {
        MKSVmdb_UpdateLocalConsole(window, handles.hostWindow, handles.backendWindow);
    }
    // The new back-end has shown nothing of this window yet, so all of it has to be drawn.
    SWBWinComp_ExposeRect(window, SWBWindow_GetHostRect(window));
}

// Moves all windows to another back-end, or to none. The old one stops last, so that a window that
// both show never vanishes in between. False when the new one didn't start: there is none then.
bool SwitchTo(const Backend* next) {
    const Backend* old = active;
    if (old == next) {
        return true;
    }
    active = nullptr;
    if (old) {
        ForEachWindow([&](const SWBWindow& window) {
            old->ops->WindowChanged(window, kDetach);
            MKSVmdb_RemoveLocalConsole(window);
        });
    }
    // Start may be null, which counts as started, and so does a switch to no back-end.
    const bool isStarted = !next || !next->ops->Start || next->ops->Start();
    // If the start fails, `active` stays null and the old back-end is still taken down below.
    if (next && isStarted) {
        ForEachWindow([&](const SWBWindow& window) { Attach(*next, window); });
        active = next;
        X11MouseResetGrab();
    }
    if (old) {
        ForEachWindow([&](const SWBWindow& window) {
            // WindowDestroyed, Stop, Start and PreDefineWindow are optional in a back-end's table.
            // The other functions are called without a test, so each table must have them.
            if (old->ops->WindowDestroyed) {
                old->ops->WindowDestroyed(window);
            }
        });
        if (old->ops->Stop) {
            old->ops->Stop();
        }
    }
    return isStarted;
}

void Disconnect() {
    if (isConnected) {
        // Cleared before the stop, so a second call does nothing, as at a power off after the
        // display was lost.
        isConnected = false;
        MKSX_Stop();
    }
}

}  // namespace

void HWinMux_PowerOn() {
    MKS_Log(1, "MKS-HWinMux: PowerOn MacOS=%d D3D=%d GL=%d GDI=%d X11=%d DX11=%d\n", 0, 0,
            IsBuilt(kBackends[0]), 0, IsBuilt(kBackends[1]), 0);
}

void HWinMux_PowerOff() {
    SwitchTo(nullptr);
    Disconnect();
}

MKS_MODULE_ROW(15, "MKS-HWinMux", .powerOn = HWinMux_PowerOn, .powerOff = HWinMux_PowerOff);

void HWinMux_StartBackends() {
    if (!isConnected) {
        return;  // the windows there are can't be shown, and are about to be destroyed
    }
    MKS_Log(2, "MKS-HWinMux: StartBackends: MacOS=%d D3D=%d GL=%d GDI=%d X11=%d DX11=%d\n", 0, 0,
            IsAvailable(kBackends[0]), 0, IsAvailable(kBackends[1]), 0);
    for (const Backend& backend : kBackends) {
        // SwitchTo also returns true for the back-end that is already active, so a repeated call
        // leaves the windows alone unless the renderer now calls for another one.
        if (IsAvailable(backend) && SwitchTo(&backend)) {
            Log("MKS-HWinMux: Started %s presentation backend\n", backend.name);
            return;
        }
    }
    // The guest runs on without windows, and the next one tries again.
    Log("MKS-HWinMux: Failed to start a presentation backend.\n");
}

void HWinMux_StopBackends() { SwitchTo(nullptr); }

void HWinMux_HostLost() {
    Log("MKS-HWinMux: The host's display is lost\n");
    SwitchTo(nullptr);
    Disconnect();
}

// ---- Windows ----------------------------------------------------------------------------------

namespace {

// The first window brings the connection and a back-end, which gets all windows as it starts.
void ConnectForWindow(const SWBWindow& window) {
    // MKSX_Start runs only when there is no connection yet.
    isConnected = isConnected || MKSX_Start();
    if (isConnected) {
        HWinMux_StartBackends();
    } else {
        Log("MKS-HWinMux: Failed HostConnect\n");
        // Fails for certain without a connection, and is called for what it does then: it warns
        // and marks the window for destruction.
        CheckHost(window);
    }
}

void PrepareWindow(const SWBWindow& window, uint32_t changes) {
    if (!active) {
        Log("MKS-HWinMux: Failed to define window: No HWin backend available\n");
    } else if (changes & SWB_WINDOW_DEFINED && !CheckHost(window)) {
        return;
    } else if (active->ops->PreDefineWindow &&
               !active->ops->PreDefineWindow(window,
                                             changes & (SWB_WINDOW_DEFINED | SWB_WINDOW_DEST))) {
        Log("MKS-HWinMux: Failed PreDefineWindow\n");
        Warning("MKS-HWinMux: HWin failed to define mksWindow (id=%d).\n", window.id);
    }
}

}  // namespace

void HWinMux_DefineWindow(const SWBWindow& window, uint32_t changes) {
    // Taken before a back-end may be started below. One that starts in this call has already got
    // the window through Attach, and would otherwise hear of it twice.
    const Backend* before = active;
    if (changes & SWB_WINDOW_DEFINED && !active) {
        ConnectForWindow(window);
    } else if (changes & (SWB_WINDOW_DEFINED | SWB_WINDOW_DEST)) {
        PrepareWindow(window, changes);
    }
    // A window that is being defined but is already due to be destroyed, as after a failed
    // CheckHost, isn't passed on.
    if (before && !(changes & SWB_WINDOW_DEFINED && window.flags & SWB_WINDOW_DESTROY_PENDING)) {
        before->ops->WindowChanged(window, changes);
    }
    if (changes & SWB_WINDOW_DESTROYED) {
        if (active && active->ops->WindowDestroyed) {
            active->ops->WindowDestroyed(window);
        }
        // The destroyed window must no longer be counted when this is called, or the last one
        // would never bring the count to zero.
        if (SWBWindow_GetCount() == 0) {
            HWinMux_StopBackends();
            MKS_Ungrab(MKSUngrab::Hard);
            Disconnect();
        }
    }
}

uint32_t HWinMux_FindWindowByHostWindow(uint64_t hostWindow) {
    return active ? active->ops->FindWindowByHostWindow(hostWindow) : SWB_NO_WINDOW;
}

HWinMuxHandles HWinMux_GetWindowHandles(uint32_t id) {
    return active ? GetHandles(*active, id) : HWinMuxHandles{};
}

bool HWinMux_PresentWindow(const SWBWindow& window, uint32_t surface, const miRegion& region) {
    // True also when there is nothing to show, so false means that the back-end itself failed.
    return !active || !(window.flags & SWB_WINDOW_IS_RENDERING) ||
           active->ops->PresentWindow(window, surface, region);
}
