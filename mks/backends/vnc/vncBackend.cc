/*
 * Runs one VNC protocol server for each client and joins it to the client's socket, the guest's
 * input and the mirror of the guest's screens. The server does its work through kCallbacks: it
 * asks for bytes, sends them, hands on keys, pointer events and wishes for a screen layout, and
 * has its next update scheduled. Changed tiles come from the mirror, gather in each back-end, and
 * are taken by the server when it is ready for them. Put-off work carries a key, takes the MKS
 * lock itself and looks the back-end up again. The first back-end starts the mirror and the last
 * one stops it.
 */
#include "mks/backends/vnc/vncBackend.h"

#include <algorithm>
#include <array>
#include <bit>
#include <functional>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "lib/asyncsocket/asyncSocket.h"
#include "lib/config/configDB.h"
#include "lib/keyboard/hidKeymap.h"
#include "lib/log/log.h"
#include "mks/backends/vnc/vncBackendInt.h"
#include "mks/input/mksInputSource.h"
#include "mks/main/mks.h"
#include "mks/main/mksGuestState.h"
#include "mks/main/mksLocks.h"
#include "mks/main/mksRemoteMgr.h"
#include "mks/main/mksThread.h"
#include "mks/role/local/mksRoleLocal.h"
#include "mks/swb/swbScreen.h"

// Work that is put off finds its back-end by key: by then the back-end may be gone.
struct VNCBackend {
    // Counted up from lastKey, so a late callback can't meet a newer back-end under an old key, as
    // it could with an address that the allocator has given out again.
    uint64_t key;
    uint64_t consoleId;
    AsyncSocket* asock;
    VNCServerPtr server;
    // Both sources stay null until Admit lets the client in.
    MKSInputSource* keyboard = nullptr;
    MKSInputSource* pointer = nullptr;
    int64_t greetingDelayUs = 0;
    // Tells VNCBackend_ContinueAll which clients lost their delayed greeting in a pause and need a
    // new one.
    bool isGreeted = false;
    // Set once and never cleared. The back-end stays in the list until the queued destruction
    // runs, so put-off steps have to look at this flag.
    bool hasFailed = false;
    // Holds what MKSThread_RunLater returned, so when nothing could be queued the next request
    // tries again.
    bool isUpdateScheduled = false;
    bool isPolling = false;
    bool isReceiving = false;  // the server has asked for more since the last bytes came
    std::array<std::optional<TileBitmap>, VNC_MAX_SCREENS> changes;  // by screen, not seen yet

    // A client's wish for other screens is passed on when the one before has been answered.
    bool isLayoutRequested = false;
    // Only the latest wish is kept: if B and then C arrive while A is being answered, C overwrites
    // B and the guest is asked for A and then C.
    std::optional<std::vector<MKSDisplayRect>> nextLayout;
};

namespace {

constexpr int64_t kSecondUs = 1000000;
constexpr uint64_t kMinBytesPerSecond = 8000;

// Under the MKS lock.
std::vector<std::unique_ptr<VNCBackend>> backends;
std::shared_ptr<VNCGuestPointer> guestPointer;
uint64_t lastKey;
// One timer serves all back-ends that poll.
bool isPollTimerOn;

VNCBackend* Me(void* me) { return static_cast<VNCBackend*>(me); }

// The key is a number carried in a pointer's place and must not be dereferenced. Null means that
// the back-end has been destroyed in the meantime.
VNCBackend* Find(void* key) {
    const auto found = std::ranges::find(backends, reinterpret_cast<uintptr_t>(key),
                                         [](const auto& backend) { return backend->key; });
    return found == backends.end() ? nullptr : found->get();
}

// ---- Failures --------------------------------------------------------------------------------

void DestroyLater(VNCBackend* backend) {
    // Callers go on using the back-end after a failure, and loops over the list may be under way,
    // so it can't be freed here. If it is destroyed by other means first, Find returns null and
    // the queued call does nothing.
    MKSThread_RunLater(
        [](void* key) {
            const MKSLockScope lock;
            if (VNCBackend* const found = Find(key)) {
                VNCBackend_Destroy(found);
            }
        },
        reinterpret_cast<void*>(backend->key));
}

struct FailureTexts {
    const char* deferring;
    const char* dropping;
};
constexpr FailureTexts kServerTexts = {"Deferring VNC error.\n",
                                       "Dropping VNC error due to prior unresolved error.\n"};
constexpr FailureTexts kSocketTexts = {
    "Deferring VNC socket error.\n", "Dropping VNC socket error due to prior unresolved error.\n"};

void LogSocket(AsyncSocket* asock, const char* text) {
    Log("SOCKET %d (%d) %s", AsyncSocket_GetID(asock), AsyncSocket_GetFd(asock), text);
}

// Ends the back-end soon; only the first reason counts.
void Fail(VNCBackend* backend, const FailureTexts& texts) {
    // Because the flag stays set, one back-end queues its destruction at most once from here.
    if (backend->hasFailed) {
        LogSocket(backend->asock, texts.dropping);
        return;
    }
    backend->hasFailed = true;
    LogSocket(backend->asock, texts.deferring);
    DestroyLater(backend);
}

// Turns a result of the server into the end of the back-end. The back-end still exists when this
// returns, so callers may go on using it, even inside a loop over the list.
void Check(VNCBackend* backend, VNCResult result) {
    constexpr int kLastWordsMs = 100;  // that the reason may take to get to the client
    if (result == VNC_SUCCESS || result == VNC_CLOSED) {
        return;
    }
    Warning("VNC Error (%d): %s\n", static_cast<int>(result), VNCEncode_ErrorText(result));
    // The options have to be set before the socket is closed, which happens later, in the
    // destruction that Fail queues.
    if (result == VNC_WRONG_PASSWORD || result == VNC_REFUSED) {
        AsyncSocket_SetCloseOptions(backend->asock, kLastWordsMs, nullptr);
    }
    Fail(backend, kServerTexts);
}

// Serves as the socket's error callback and is also called directly when a send or receive is
// turned down at once. The kinds of error differ only in what is logged; each ends the back-end.
void SocketFailed(AsyncSocketError error, AsyncSocket* asock, void* me) {
    if (error == ASOCKERR_REMOTE_DISCONNECT) {
        LogSocket(asock, "VNC Remote Disconnect: socket closed.\n");
    } else if (error == ASOCKERR_GENERIC) {
        LogSocket(asock, "VNC Remote Disconnect.\n");
    } else {
        Warning("VNC Socket error: (%d) %s.\n", error, AsyncSocket_Err2String(error));
    }
    Fail(Me(me), kSocketTexts);
}

// ---- What the server asks for ----------------------------------------------------------------

void Received(void*, int length, AsyncSocket* asock, void* me) {
    VNCBackend* const backend = Me(me);
    // Cleared before the server sees the bytes, since the server may call Receive from within that
    // call and so set it again. The test below can then tell a new request from the old one.
    backend->isReceiving = false;
    Check(backend, VNCEncode_ServerRecvDone(backend->server.get(), static_cast<size_t>(length)));
    if (!backend->isReceiving) {  // else the socket would receive into the same buffer again
        AsyncSocket_CancelRecvEx(asock, nullptr, nullptr, nullptr, true);
    }
}

void Receive(void* me, void* buffer, size_t length) {
    VNCBackend* const backend = Me(me);
    backend->isReceiving = true;
    const AsyncSocketError error =
        AsyncSocket_Recv(backend->asock, buffer, static_cast<int>(length), Received, backend);
    if (error != ASOCKERR_SUCCESS) {
        SocketFailed(error, backend->asock, backend);
    }
}

void Send(void* me, const void* buffer, size_t length) {
    VNCBackend* const backend = Me(me);
    const AsyncSocketError error = AsyncSocket_Send(
        backend->asock, buffer, static_cast<int>(length),
        [](const void* sent, int, AsyncSocket*, void* sender) {
            // The server gets its buffer back by address, so the buffer has to stay untouched from
            // the send until this call.
            VNCEncode_ServerMKSDataSent(Me(sender)->server.get(), sent);
        },
        backend);
    if (error != ASOCKERR_SUCCESS) {
        SocketFailed(error, backend->asock, backend);
    }
}

// Merges what has gathered here into the server's own bitmap and then empties the one here. With
// 0101 in the server's and 0011 in ours, the server ends up with 0111 and ours with 0000, so no
// change is handed out twice. Bitmaps of different sizes are left as they are.
void TakeChanges(void* me, unsigned screen, TileBitmap* changes) {
    std::optional<TileBitmap>& mine = Me(me)->changes[screen];
    if (mine && mine->data.size() == changes->data.size()) {
        std::ranges::transform(mine->data, changes->data, changes->data.begin(), std::bit_or());
        TileBitmap_ClearAll(&*mine);
    }
}

// Each client gets its step by itself, so that the MKS lock is free between any two of them.
void ScheduleUpdate(void* me) {
    VNCBackend* const backend = Me(me);
    // Requests made before the queued step has run fold into that one step.
    if (backend->isUpdateScheduled) {
        return;
    }
    backend->isUpdateScheduled = MKSThread_RunLater(
        [](void* key) {
            const MKSLockScope lock;
            VNCBackend* const found = Find(key);
            // For a failed back-end the flag stays set, so no further step is queued while it
            // waits for its destruction.
            if (found != nullptr && !found->hasFailed) {
                // Cleared before the update, so that a request made during the update queues
                // another step and isn't lost.
                found->isUpdateScheduled = false;
                Check(found, VNCEncode_ServerUpdate(found->server.get()));
            }
        },
        reinterpret_cast<void*>(backend->key));
}

void Poll(void*);

// Arms the timer for one tick, and Poll calls this again after each tick. The timer therefore runs
// out by itself once no back-end polls or the rate is zero.
void KeepPolling() {
    const int32_t rateHz = mks.config.pollRemoteConsolePollHZ;
    const bool isWanted =
        rateHz > 0 && std::ranges::any_of(backends, [](const auto& it) { return it->isPolling; });
    // A rate of 20 gives a tick every 50000 microseconds. A rate of zero or less never gets to the
    // division, since isWanted is false then.
    isPollTimerOn = isWanted && MKSThread_RunLater(Poll, nullptr, kSecondUs / rateHz);
}

void Poll(void*) {
    const MKSLockScope lock;
    for (const auto& backend : backends) {
        if (backend->isPolling) {
            ScheduleUpdate(backend.get());
        }
    }
    KeepPolling();
}

void RequestPoll(void* me, bool isOn) {
    // Switching off doesn't touch the timer: the next tick skips this back-end, and KeepPolling
    // finds out whether others still need it.
    Me(me)->isPolling = isOn;
    if (isOn && !isPollTimerOn) {
        KeepPolling();
    }
}

// What one client lets go of is up, whoever else holds it, as if they shared one keyboard and one
// mouse. A client that has frozen or lost its network would otherwise keep a Shift key or a button
// down for all others, until its connection ends. The client's own event tells the guest: one of
// another client's pointer would have no position, and could go to another mouse of the guest.
void ReleaseElsewhere(const VNCBackend* backend, MKSInputSource* VNCBackend::*kind,
                      uint32_t usage) {
    for (const auto& other : backends) {
        // A source is null for a client that hasn't been admitted yet, and such a client holds
        // nothing down.
        if (other.get() != backend && (*other).*kind != nullptr) {
            MKSInputSource_Forget((*other).*kind, usage);
        }
    }
}

void SendKey(void* me, uint16_t scancode, bool isPressed) {
    VNCBackend* const backend = Me(me);
    MKSRemoteMgr_NoteInput(backend->consoleId);
    // The AltGr flag shares the number with the scancode, so it is masked off for the lookup and
    // passed on separately below. A usage of 0 means that there is no such key, and the event is
    // dropped, though it has already counted as input for the console.
    const uint32_t usage = HIDKeymap_ScancodeToUsage(scancode & ~VNC_SCANCODE_ALTGR);
    if (usage != 0) {
        // Only a release reaches the other clients; a press leaves what they hold alone.
        if (!isPressed) {
            ReleaseElsewhere(backend, &VNCBackend::keyboard, usage);
        }
        MKSInputSource_SendKey(
            backend->keyboard, usage, isPressed,
            (scancode & VNC_SCANCODE_ALTGR) != 0 ? MKSAddRightAlt::Yes : MKSAddRightAlt::No,
            MKS_INPUT_REMOTE);
    }
}

void SendPointer(void* me, const VNCPointerEvent& event) {
    // The button bits of the protocol are translated one by one to those of the mouse report, and
    // bits that aren't in this table are ignored.
    static constexpr struct {
        uint8_t from;
        uint16_t to;
    } kButtons[] = {{VNC_BUTTON_LEFT, 0x1},
                    {VNC_BUTTON_RIGHT, 0x2},
                    {VNC_BUTTON_MIDDLE, 0x4},
                    {VNC_BUTTON_BACK, 0x8}};
    VNCBackend* const backend = Me(me);
    MKSRemoteMgr_NoteInput(backend->consoleId);
    MKSMouseReport report = {.absolute = event.isAbsolute,
                             .x = event.x,
                             .y = event.y,
                             .wheel = event.wheel,
                             .pan = event.pan};
    // Absolute positions count from the top left corner of the desktop's bounding box, which need
    // not be at 0,0. If the box begins at x -1920, an event at x 100 becomes -1820. Relative
    // movements must not be shifted.
    if (event.isAbsolute) {
        const miBox desktop = SWBScreen_GetBoundingBox();
        report.x += desktop.x1;
        report.y += desktop.y1;
    }
    for (const auto& button : kButtons) {
        // The usage comes from the bit's position: 0x4 has two trailing zeros, so it asks for
        // button 2.
        const uint32_t usage = MKSUsage_Button(std::countr_zero(button.to));
        if ((event.buttons & button.from) != 0) {
            // An event carries the state of all buttons, so a button that is up appears in plain
            // movements too. Only one that this client still has down in its pending state counts
            // as let go; without this test, moving one client's mouse would release a button that
            // another client is holding.
            report.buttons |= button.to;
        } else if (MKSInputState_FindEntry(backend->pointer->pending, usage) != nullptr) {
            ReleaseElsewhere(backend, &VNCBackend::pointer, usage);
        }
    }
    MKSInputSource_SendPointer(backend->pointer, report, MKS_INPUT_REMOTE | MKS_INPUT_DESKTOP);
}

// Clients that are still in the handshake have no input, and there may be many of them.
bool Admit(void* me) {
    VNCBackend* const backend = Me(me);
    if (!MKSRemoteMgr_AdmitConsole(backend->consoleId)) {
        return false;
    }
    backend->keyboard = MKSInputSource_Create(MKSInputSlot::AnyKeyboard);
    backend->pointer = MKSInputSource_Create(MKSInputSlot::AnyPointer);
    // If just one of the two could be made, it isn't freed here but in VNCBackend_Destroy.
    return backend->keyboard != nullptr && backend->pointer != nullptr;
}

void LayoutDone(void* key);

void RequestLayout(VNCBackend* backend, const std::vector<MKSDisplayRect>& layout) {
    void* const key = reinterpret_cast<void*>(backend->key);
    // The answer only queues LayoutDone, so the flag is assigned here before LayoutDone can clear
    // it, even if the answer comes at once. Whether the guest took the layout doesn't matter: the
    // next wish follows either way. If the request isn't accepted, the flag stays false and the
    // next wish is tried directly.
    backend->isLayoutRequested =
        MKSRole_SetDisplayTopology(layout, [key](bool) { MKSThread_RunLater(LayoutDone, key); });
}

void LayoutDone(void* key) {
    const MKSLockScope lock;
    VNCBackend* const backend = Find(key);
    if (backend != nullptr) {
        backend->isLayoutRequested = false;
        // The wish is taken out before it is requested, so it is passed on once. RequestLayout
        // sets the flag again for it.
        if (const auto next = std::exchange(backend->nextLayout, std::nullopt)) {
            RequestLayout(backend, *next);
        }
    }
}

void WantLayout(void* me, std::span<const miBox> screens) {
    VNCBackend* const backend = Me(me);
    std::vector<MKSDisplayRect> layout;
    for (const miBox& screen : screens) {
        layout.push_back({screen.x1, screen.y1, screen.x2, screen.y2});
    }
    if (backend->isLayoutRequested) {
        backend->nextLayout = std::move(layout);
    } else {
        RequestLayout(backend, layout);
    }
}

// The first argument of each callback is the back-end that was given to VNCEncode_ServerCreate.
constexpr VNCServerCallbacks kCallbacks = {
    .recv = Receive,
    .send = Send,
    .canSend = [](void* me) { return AsyncSocket_IsSendBufferFull(Me(me)->asock) == 0; },
    .takeChanges = TakeChanges,
    .requestPoll = RequestPoll,
    .scheduleUpdate = ScheduleUpdate,
    .passwordTried = [](void* me,
                        bool isRight) { MKSRemoteMgr_PasswordTried(Me(me)->consoleId, isRight); },
    .admit = Admit,
    .key = SendKey,
    .pointer = SendPointer,
    .cutText = [](void*, std::string_view text) { MKSRole_HostTextArrived(text); },
    .layout = WantLayout,
    .nowUs = [](void*) { return MKS_NowUs(); },
};

// ---- Construction ----------------------------------------------------------------------------

unsigned UpdatesPerSecond(int32_t configured) {
    constexpr int32_t kMost = 60;
    constexpr int32_t kLeast = 3;
    // Zero stands for the highest rate and anything else is brought into the range: 0 gives 60, 1
    // gives 3, 30 stays 30 and 200 gives 60.
    return static_cast<unsigned>(configured == 0 ? kMost : std::clamp(configured, kLeast, kMost));
}

uint64_t BytesPerSecond(int32_t configuredKbps) {
    constexpr uint64_t kKilobits = 1000;
    // Zero or less gives 0 and bypasses the lower limit. The division comes first and rounds down:
    // 100 gives 12 * 1000 = 12000 bytes, while 20 gives 2000 and is raised to 8000.
    return configuredKbps <= 0 ? 0
                               : std::max(static_cast<uint64_t>(configuredKbps) / 8 * kKilobits,
                                          kMinBytesPerSecond);
}

VNCServerConfig BuildConfig(const VNCBackendParams& params) {
    const MKSConfig& settings = mks.config;
    // The limits are read when the client connects, so a later change of the settings doesn't
    // alter the numbers in this config. Quality settings are raised to at least 1 before the cast,
    // which would turn a negative one into a huge number.
    VNCServerConfig config = {
        .name = MKSRemoteMgr_GetDisplayName(),
        .key = params.key,
        .refusal = params.refusal,
        .keymap = MKSRemoteMgr_GetKeymap(),
        .guestPointer = guestPointer,
        .maxFps = UpdatesPerSecond(params.isLocal ? settings.remoteDisplayMaxFPSLocalhost
                                                  : settings.remoteDisplayMaxFPS),
        .maxBytesPerSecond =
            BytesPerSecond(params.isLocal ? settings.remoteDisplayMaxBandwidthKbpsLocalhost
                                          : settings.remoteDisplayMaxBandwidthKbps),
        .isLossless = settings.remoteDisplayAlwaysLossless || !settings.remoteDisplayAllowJPEG,
        .minJpegQuality = static_cast<unsigned>(std::max(settings.remoteDisplayMinQualityJPEG, 1)),
        .maxJpegQuality = static_cast<unsigned>(std::max(settings.remoteDisplayMaxQualityJPEG, 1)),
    };
    for (const VNCEncoding& encoding : VNCEncode_GetEncodings()) {
        // An encoding is switched off by a setting made of this prefix and its name; without the
        // setting it stays on.
        if (ConfigDB_GetBool(false, "RemoteDisplay.no%s", encoding.name)) {
            config.disabledEncodings.push_back(encoding.number);
        }
    }
    return config;
}

VNCResult Greet(VNCBackend* backend) {
    // Set whatever the server answers, so that no client is greeted a second time after a pause.
    backend->isGreeted = true;
    return VNCEncode_ServerStart(backend->server.get());
}

// False when the server can't start.
bool Start(VNCBackend* backend) {
    if (backend->greetingDelayUs == 0) {
        return Greet(backend) == VNC_SUCCESS;
    }
    // True here only means that the greeting is queued. If it fails later, Check ends the
    // back-end.
    return MKSThread_RunLater(
        [](void* key) {
            const MKSLockScope lock;
            VNCBackend* const found = Find(key);
            if (found != nullptr && !found->hasFailed) {
                Check(found, Greet(found));
            }
        },
        reinterpret_cast<void*>(backend->key), backend->greetingDelayUs);
}

}  // namespace

// Has to run before the first client comes, since BuildConfig hands guestPointer to each server.
// Keys begin at 1 again, so no earlier back-end or put-off work may be left.
void VNCBackend_Init() {
    guestPointer = std::make_shared<VNCGuestPointer>();
    lastKey = 0;
    isPollTimerOn = false;
}

VNCBackend* VNCBackendConstruct(AsyncSocket* asock, const VNCBackendParams& params) {
    if (backends.size() >= VNC_MAX_BACKENDS) {
        Warning("VNC-Backend: No free VNCBackends available for async-sock(%d), will disconnect.\n",
                AsyncSocket_GetID(asock));
        AsyncSocket_Close(asock);
        return nullptr;
    }
    if (AsyncSocket_GetState(asock) != AsyncSocketConnected) {
        Log("VNCBackendConstruct: socket is not connected!\n");
        AsyncSocket_Close(asock);
        return nullptr;
    }
    // The back-end goes into the list before anything can fail, because VNCBackend_Destroy and
    // Find look for it there.
    backends.push_back(std::make_unique<VNCBackend>());
    VNCBackend* const backend = backends.back().get();
    backend->key = ++lastKey;
    backend->consoleId = params.consoleId;
    backend->asock = asock;
    backend->greetingDelayUs = params.greetingDelayUs;
    backend->server = VNCEncode_ServerCreate(BuildConfig(params), &kCallbacks, backend);
    AsyncSocket_SetErrorFn(asock, SocketFailed, backend);
    if (backends.size() == 1) {
        VNCSWBStart(VNCSWBClients::AreNew);
    }
    // The server learns of the cursor and the screens before it greets the client. A failure here
    // goes through VNCBackend_Destroy, which closes the socket, tells the remote manager and stops
    // the mirror if this was the only back-end. The two early returns above only close the socket.
    if (VNCSWBAttach(backend->server.get()) != VNC_SUCCESS || !Start(backend)) {
        VNCBackend_Destroy(backend);
        return nullptr;
    }
    LogSocket(asock, "Creating VNC remote connection.\n");
    return backend;
}

VNCStage VNCBackend_GetStage(const VNCBackend* backend) {
    return VNCEncode_ServerGetStage(backend->server.get());
}

void VNCBackend_Destroy(VNCBackend* backend) {
    // The back-end must be in the list, as the result of the search is used unchecked.
    const auto found = std::ranges::find(backends, backend, &std::unique_ptr<VNCBackend>::get);
    // Taken out of the list first, so that nothing called below finds it there, yet kept alive to
    // the end of the function: closing the socket can still run the callback of Send, which needs
    // the back-end and its server.
    const std::unique_ptr<VNCBackend> owned = std::move(*found);
    backends.erase(found);
    MKSRemoteMgr_ConsoleClosed(backend->consoleId);
    if (backends.empty()) {
        VNCSWBStop();
    }
    MKSInputSource_Destroy(backend->keyboard);
    MKSInputSource_Destroy(backend->pointer);
    // The socket gives the server's buffers back before it is gone.
    VNCEncode_ServerShutdown(backend->server.get());
    AsyncSocket_Close(backend->asock);
}

// The end of the machine drops what was put off (MKSThread_RunLater).
void VNCBackend_PauseAll() {
    // Goes backwards because VNCBackend_Destroy erases the entry, which moves only those behind
    // it. Failed back-ends have to go now, since their queued destruction is dropped.
    for (size_t i = backends.size(); i-- > 0;) {
        if (backends[i]->hasFailed) {
            VNCBackend_Destroy(backends[i].get());
        }
    }
    // The servers have to let go of the mirrored pixels before VNCSWBStop frees them.
    VNCBackendTopologyChanging();
    VNCSWBStop();
    isPollTimerOn = false;
    for (const auto& backend : backends) {
        // These flags stand for work that has been dropped. If they stayed set, ScheduleUpdate and
        // WantLayout would wait for it forever.
        backend->isUpdateScheduled = false;
        backend->isLayoutRequested = false;
        backend->nextLayout.reset();
    }
}

void VNCBackend_ContinueAll() {
    // The mirror stays off without clients; the next VNCBackendConstruct starts it.
    if (backends.empty()) {
        return;
    }
    VNCSWBStart(VNCSWBClients::HavePicture);
    for (const auto& backend : backends) {
        // A delayed greeting that was dropped is queued again with its full delay.
        if (!backend->isGreeted && !Start(backend.get())) {
            // Destroying the back-end here would change the list under the loop, so this only
            // queues it.
            Fail(backend.get(), kServerTexts);
        }
    }
    KeepPolling();
}

void VNCBackend_SetLEDState(VNCBackend* backend, uint8_t leds) {
    VNCEncode_ServerSetLEDState(backend->server.get(), leds);
}

void VNCBackend_SetPointerMode(VNCBackend* backend, VNCPointerMode mode) {
    VNCEncode_ServerSetPointerMode(backend->server.get(), mode);
}

void VNCBackend_WarpCursor(VNCBackend* backend, int32_t x, int32_t y) {
    VNCEncode_ServerSetCursorPosition(backend->server.get(), x, y);
}

void VNCBackend_SetCutText(VNCBackend* backend, std::string_view text) {
    Check(backend, VNCEncode_ServerSetCutText(backend->server.get(), text));
}

// ---- From the mirror of the screens ----------------------------------------------------------

void VNCBackendTopologyChanging() {
    for (const auto& backend : backends) {
        VNCEncode_ServerPrepareTopology(backend->server.get());
        // Gathered tiles belong to the old screens, whose numbers and sizes may not fit the new
        // ones.
        backend->changes = {};
    }
}

void VNCBackendSetTopology(std::span<const VNCScreen> screens) {
    for (const auto& backend : backends) {
        Check(backend.get(), VNCEncode_ServerSetTopology(backend->server.get(), screens));
    }
}

void VNCBackendUpdateScreen(size_t index, const TileBitmap& changed) {
    for (const auto& backend : backends) {
        std::optional<TileBitmap>& mine = backend->changes[index];
        if (!mine) {
            // Made at the first change after a new topology. Whole tiles are asked for, so both
            // bitmaps have the same number of them and can be merged word by word.
            mine = TileBitmap_CreateWithData(changed.cols * changed.tileSize,
                                             changed.rows * changed.tileSize, changed.tileSize);
        }
        if (mine) {
            // Changes add up until the server takes them, so a tile that changes three times
            // before a slow client is ready is handed over once.
            std::ranges::transform(changed.data, mine->data, mine->data.begin(), std::bit_or());
            VNCEncode_ServerFramebufferChanged(backend->server.get());
        }
    }
}

void VNCBackendSetCursor(const VNCCursor& cursor) {
    for (const auto& backend : backends) {
        VNCEncode_ServerSetCursor(backend->server.get(), cursor);
    }
}

void VNCBackendSetCursorPosition(miPoint position) {
    for (const auto& backend : backends) {
        VNCEncode_ServerSetCursorPosition(backend->server.get(), position.x, position.y);
    }
}
