// What a user interface may ask of the MKS, and hears of it.
#include "mks/main/mksControlMgr.h"

#include <functional>
#include <map>
#include <optional>
#include <utility>
#include <vector>

#include "lib/log/log.h"
#include "mks/input/mksCursorPosition.h"
#include "mks/input/mksGamingMouse.h"
#include "mks/input/mksGrab.h"
#include "mks/main/mks.h"
#include "mks/main/mksControlSocket.h"
#include "mks/main/mksLocks.h"
#include "mks/main/mksModules.h"
#include "mks/main/mksMsg.h"
#include "mks/main/mksRemoteMgr.h"
#include "mks/main/mksThread.h"
#include "mks/main/mksVmdbInt.h"
#include "mks/role/local/mksRoleLocal.h"
#include "mks/swb/swbListeners.h"
#include "mks/swb/swbWindow.h"
#include "qev/main/powerCycle.h"

namespace {

// Under the MKS lock.
std::optional<MKSControlLimits> limits;
// Goes up when a peer connects and again when it leaves. A request made at 1 finds 2 once its peer
// has gone, and 3 with the next peer, so its answer is dropped in both cases.
uint64_t numConnections = 0;  // so far; tells for which a late answer is
bool isPaused = false;        // until the machine has restarted

// What the peer has set, which it doesn't say again when the machine has restarted. By the kind of
// the setting and its number within.
enum class Wish { GrabPref, MouseMode, GUIKeyDelay, ButtonDownUngrab, Window, Release };
// A later wish with the same key replaces the earlier one, so only the last is repeated: two
// definitions of window 3 share {Window, 3}. RepeatWishes goes through the map in key order, which
// is that of the enumerators: preferences come before windows, and Release comes last.
std::map<std::pair<Wish, uint32_t>, std::function<void()>> wishes;

void Follow(Wish kind, uint32_t number, std::function<void()> wish) {
    // Called before the move, which may leave wish empty.
    wish();
    wishes[{kind, number}] = std::move(wish);
}

// ---- What the peer wants -----------------------------------------------------------------------

void OnReady() {
    // A new peer gets the present state, since messages sent before it connected were dropped. The
    // limits may not be known yet; MKSControlMgr_NotifySVGALimits sends them once they are.
    if (limits) {
        MKSControl_SendTopologyLimits(*limits);
    }
    for (const uint64_t id : MKSRemoteMgr_ListConnectionIds()) {
        MKSControl_SendVNCConnectionAdded(id);
    }
    uint32_t cursor = 0;
    while (const SWBScreen* const screen = SWBScreen_IterNext(&cursor)) {
        MKSControl_SendScreen({static_cast<uint32_t>(screen->id),
                               {screen->x, screen->y, screen->width, screen->height}},
                              MKSControlScreenState::Initial);
    }
    MKSControlMgr_SendGrabState();
}

void OnPingAnswered(uint32_t number) {
    Log("MKSControlMgr: Ping-response received, seqNum %u\n", number);
}

void CloseConsole(uint64_t id, uint32_t reason) {
    Log("MKSControlMgr: TerminateVNCClient received, id %lu, close reason %u\n", id, reason);
    MKSRemoteMgr_RequestClose(id);
}

uint32_t GetWindowFlags(uint32_t flags) {
    uint32_t result = 0;
    // A bit of the peer's that has no row here is dropped. MKS_CONTROL_WINDOW_MOUSE with
    // MKS_CONTROL_WINDOW_GRAB gives SWB_WINDOW_ENABLE_MOUSE, SWB_WINDOW_HAS_HOST_ORIGIN and
    // SWB_WINDOW_ALLOW_GRAB.
    const auto map = [&](uint32_t from, uint32_t to) { result |= flags & from ? to : 0; };
    map(MKS_CONTROL_WINDOW_MOUSE, SWB_WINDOW_ENABLE_MOUSE | SWB_WINDOW_HAS_HOST_ORIGIN);
    map(MKS_CONTROL_WINDOW_GRAB, SWB_WINDOW_ALLOW_GRAB);
    map(MKS_CONTROL_WINDOW_RENDERING, SWB_WINDOW_IS_RENDERING);
    map(MKS_CONTROL_WINDOW_LIMIT_RATE, SWB_WINDOW_LIMIT_REFRESH_RATE);
    return result;
}

// Goes by whether the id is in use and the definition is valid. An invalid definition destroys the
// window that has the id, and does nothing if there is none. A valid one is defined over the old
// window, or in its place after that has been destroyed.
void DefineWindow(const MKSControlWindow& window) {
    SWBWindowDef definition = {.id = window.id,
                               .flags = GetWindowFlags(window.flags),
                               .groupId = 0,
                               .sourceRect = window.sourceRect,
                               .sourceScreenId = window.sourceScreenId,
                               .hostOrigin = window.hostOrigin,
                               .destRect = window.destRect,
                               .pixelScale = window.pixelScale,
                               .hostWindow = window.hostWindow,
                               .hostSurface = window.hostSurface,
                               .generation = window.generation,
                               .hostWidth = window.hostWidth,
                               .hostHeight = window.hostHeight};
    const SWBWindow* const old = SWBWindow_Get(window.id);
    const bool isValid = SWBWindow_Validate(&definition);
    if (old != nullptr && !isValid) {
        Log("MKSControlMgr: Destroy SWB Window Id #%u because an invalid MKSWindow definition is "
            "received from UI.\n",
            window.id);
    }
    // A change of host window, host surface or rate limit needs a new window, while a new
    // destRect, say, goes through SWBWindow_Define alone. The XOR leaves the bits in which the
    // flags differ, so the rate limit counts when it is turned on as well as off. old must not be
    // used after the destroy.
    if (old != nullptr && (!isValid || old->hostWindow != definition.hostWindow ||
                           old->hostSurface != definition.hostSurface ||
                           (old->flags ^ definition.flags) & SWB_WINDOW_LIMIT_REFRESH_RATE)) {
        SWBWindow_Destroy(window.id);
    }
    if (isValid) {
        SWBWindow_Define(definition);
    }
}

void SetGrabPref(MKSControlPref pref, bool isOn) {
    MKSGrabPrefs& prefs = mks.grabPrefs;
    switch (pref) {
        case MKSControlPref::MotionUngrab:
            prefs.motionUngrab = isOn;
            return;
        case MKSControlPref::MotionGrab:
            prefs.motionGrab = isOn;
            return;
        case MKSControlPref::GrabOnKeyPress:
            prefs.grabOnKeyPress = isOn;
            return;
        case MKSControlPref::AllowKeyboardUngrab:
            prefs.allowKeyboardUngrab = isOn;
            return;
        case MKSControlPref::GrabOnMouseClick:
            prefs.grabOnMouseClick = isOn;
            return;
        case MKSControlPref::HideCursorOnUngrab:
            prefs.hideCursorOnUngrab = isOn;
            return;
        case MKSControlPref::UngrabIfObscured:
            prefs.ungrabIfObscured = isOn;
            return;
        case MKSControlPref::HostShortcuts:
            prefs.hostShortcutsEnabled = isOn;
            return;
    }
}

void SetMouseMode(MKSControlMouseMode mode) {
    switch (mode) {
        case MKSControlMouseMode::Dynamic:
            return MKSGamingMouse_SetPolicy(MKSMousePolicy::Dynamic);
        case MKSControlMouseMode::Gaming:
            return MKSGamingMouse_SetPolicy(MKSMousePolicy::Gaming);
        case MKSControlMouseMode::Absolute:
            return MKSGamingMouse_SetPolicy(MKSMousePolicy::Absolute);
        case MKSControlMouseMode::AbsoluteGaming:
            return MKSGamingMouse_SetPolicy(MKSMousePolicy::AbsoluteGaming);
        case MKSControlMouseMode::Relative:
            return MKSGamingMouse_SetPolicy(MKSMousePolicy::Relative);
    }
}

void SetGUIKeyDelay(uint32_t delayMs) {
    mks.grabPrefs.delayGUIKeyUp = static_cast<int32_t>(delayMs);
    MKSKeyBindingMgrUpdateDelayableMods();
}

// SWB_NO_WINDOW is taken as window 0. The window must exist at the time of the call, else the
// request is logged and dropped. A grab isn't kept among the wishes, so a restart doesn't repeat
// it.
void Grab(uint32_t windowId, bool byMotion) {
    const uint32_t id = windowId == SWB_NO_WINDOW ? 0 : windowId;
    if (SWBWindow_Get(id) == nullptr) {
        Log("MKSControlMgr: UI requested grab into invalid window (windowId=%d, numWindows=%u)\n",
            static_cast<int>(windowId), SWBWindow_GetCount());
        return;
    }
    MKS_GrabWindow(id, byMotion ? MKSGrabCause::Motion : MKSGrabCause::Request);
}

void Ungrab(bool isHard) { MKS_Ungrab(isHard ? MKSUngrab::Hard : MKSUngrab::Motion); }

// From the main thread.
void AnswerDisplays(uint64_t connection, uint32_t requestId, bool isDone) {
    const MKSLockScope lock;
    if (!isDone) {
        Log("MKSControlMgr: The display RPC request is failed\n");
    }
    // If the peer has gone since the request, the answer must not reach the one that is connected
    // now.
    if (connection == numConnections) {
        MKSControl_SendDisplayResult(requestId, isDone);
    }
}

void SetDisplays(uint32_t requestId, std::span<const MKSControlDisplay> displays,
                 bool isResolution) {
    // Copies the count as it is at the request; read only when the answer comes, it would match
    // whichever peer is there.
    const MKSRoleDone done = [connection = numConnections, requestId](bool isDone) {
        AnswerDisplays(connection, requestId, isDone);
    };
    bool isQueued;
    if (isResolution) {
        // Only the first display's size is used, so displays must hold at least one.
        isQueued = MKSRole_SetGuestResolution(static_cast<int32_t>(displays[0].width),
                                              static_cast<int32_t>(displays[0].height), done);
    } else {
        std::vector<MKSDisplayRect> rects;
        for (const MKSControlDisplay& display : displays) {
            miBox rect;
            Rect_SetXYWHClamped(&rect, display.x, display.y, static_cast<int32_t>(display.width),
                                static_cast<int32_t>(display.height));
            // From position and size to corners: x 100, y 0, width 800 and height 600 become {100,
            // 0, 900, 600}.
            rects.push_back({rect.x1, rect.y1, rect.x2, rect.y2});
        }
        isQueued = MKSRole_SetDisplayTopology(rects, done);
    }
    // A request that wasn't queued gets its answer at once, so that the peer doesn't wait for one.
    if (!isQueued) {
        MKSControl_SendDisplayResult(requestId, false);
    }
}

// What the peer sets goes through Follow and is repeated after a restart. Grabbing, ungrabbing,
// changing displays, guest requests and closing a console are done once, when they are asked for.
constexpr MKSControlHandlers kHandlers = {
    .send = MKSControlSocket_Write,
    .connected = OnReady,
    .pingAnswered = OnPingAnswered,
    .closeConsole = CloseConsole,
    .defineWindow =
        [](const MKSControlWindow& window) {
            // Copies the whole window, since the wish is kept after the caller's reference has
            // ended.
            Follow(Wish::Window, window.id, [=] { DefineWindow(window); });
        },
    .setGrabPref =
        [](MKSControlPref pref, bool isOn) {
            Follow(Wish::GrabPref, static_cast<uint32_t>(pref), [=] { SetGrabPref(pref, isOn); });
        },
    .setMouseMode =
        [](MKSControlMouseMode mode) { Follow(Wish::MouseMode, 0, [=] { SetMouseMode(mode); }); },
    .setGUIKeyDelay =
        [](uint32_t delayMs) { Follow(Wish::GUIKeyDelay, 0, [=] { SetGUIKeyDelay(delayMs); }); },
    .grab = Grab,
    .ungrab = Ungrab,
    .release = [](bool isStart) { Follow(Wish::Release, 0, [=] { MKS_Release(isStart); }); },
    .allowButtonDownUngrab =
        [](bool isAllowed) {
            Follow(Wish::ButtonDownUngrab, 0,
                   [=] { MKSCursorPosition_SetButtonDownUngrab(isAllowed); });
        },
    .guestRequest = MKSRole_GHIRequest,
    .setDisplays = SetDisplays,
};

// ---- The connection ----------------------------------------------------------------------------

void OnConnected() {
    Log("MKSControlMgr: connected\n");
    // Counted before MKSControl_Connected, so that whatever is asked from then on belongs to this
    // peer.
    numConnections++;
    MKSControl_Connected(MKSControlSocket_GetSecret());
}

bool OnReceived(std::span<const uint8_t> bytes) {
    if (MKSControl_Receive(bytes)) {
        return true;
    }
    Warning("MKSControlMgr: MKSControl Error: Disconnecting from UI\n");
    MKS_PostMsg(MsgSeverity::Error,
                "@&!*@*@(msg.mks.mksControlError)Error communicating with the UI.  The VM will "
                "continue running, but the local console may be unavailable.\n");
    // Makes the socket's Deliver call DisconnectSoon, and OnDisconnected follows from that.
    return false;
}

void OnDisconnected() {
    numConnections++;
    MKSControl_Reset();
    // The next peer must not inherit what this one has set.
    wishes.clear();
    Log("MKSControlMgr: disconnected\n");
}

void RepeatWishes(void*) {
    // The GL lock first, as in the socket's Deliver: taking the two in opposite orders could
    // deadlock.
    const MKSGLLockScope gl;
    const MKSLockScope lock;
    // The stored functions act directly and not through Follow, so the map doesn't change under
    // the loop. It is empty if the peer has left in the meantime.
    for (const auto& [setting, wish] : wishes) {
        wish();
    }
}

// A machine without the socket has no windows, and runs all the same.
void PowerOn() {
    MKS_Log(1, "MKSControlMgr: Powering on MKSControlMgr\n");
    // After a restart the connection is kept, so MKSControl isn't set up again and only the wishes
    // are repeated. Without a pause, or when Continue finds no listener, everything is opened
    // afresh. The exchange clears the flag in either case.
    if (std::exchange(isPaused, false) && MKSControlSocket_Continue()) {
        MKSThread_RunLater(RepeatWishes, nullptr);
        return;
    }
    MKSControl_Init(kHandlers);
    if (!MKSControlSocket_Open(
            {.connected = OnConnected, .received = OnReceived, .disconnected = OnDisconnected})) {
        Warning("MKSControlMgr: There is no control channel for a user interface\n");
    }
}

void PowerOff() {
    // These belong to the run that ends, and OnReady must not send them before the next run has
    // reported its own.
    limits.reset();
    isPaused = PowerCycle_IsRestarting();
    if (isPaused) {
        MKSControlSocket_Pause();
    } else {
        MKSControlSocket_Close();
    }
}

void Exit() {
    if (isPaused) {  // the restart has failed
        MKSControlSocket_Close();
    }
}

MKS_MODULE_ROW(22, "MKSControlMgr", .exit = Exit, .powerOn = PowerOn, .powerOff = PowerOff);

}  // namespace

void MKSControlMgr_SendGrabState() {
    const bool isGrabbed = MKS_IsGrabbed();
    MKSControl_SendGrabState(isGrabbed, isGrabbed && MKS_WasUngrabHard());
}

// Of the changes only SWB_SCREEN_DESTROYED makes a difference here, as the peer gets the whole
// rectangle each time.
void MKSControlMgr_SendScreen(const SWBScreen& screen, uint32_t changes) {
    MKSControl_SendScreen(
        {static_cast<uint32_t>(screen.id), {screen.x, screen.y, screen.width, screen.height}},
        changes & SWB_SCREEN_DESTROYED ? MKSControlScreenState::Destroyed
                                       : MKSControlScreenState::Changed);
}

void MKSControlMgr_SendMsg(uint32_t channel, uint32_t value, uint32_t value2,
                           std::span<const uint8_t> data) {
    MKSControl_SendGuestIntegrationReply(channel, value, value2, data);
}

void MKSControlMgr_SendData(uint32_t type, std::span<const uint8_t> data) {
    MKSControl_SendGuestIntegrationEvent(type, data);
}

void MKSControlMgr_NotifySVGALimits(const MKSScreenLimits& now) {
    // Kept as well as sent, so that OnReady has them for a peer that connects later.
    limits = {now.maxWidth, now.maxHeight, now.numDisplays, now.maxBoundingBoxMem};
    MKSControl_SendTopologyLimits(*limits);
}

void MKSControlMgr_NotifyVNCConnectionAdded(uint64_t consoleId) {
    Log("MKSControlMgr: New VNC connection %lu\n", consoleId);
    MKSControl_SendVNCConnectionAdded(consoleId);
}

void MKSControlMgr_NotifyVNCConnectionRemoved(uint64_t consoleId) {
    Log("MKSControlMgr: Remove VNC connection %lu\n", consoleId);
    MKSControl_SendVNCConnectionRemoved(consoleId);
}
