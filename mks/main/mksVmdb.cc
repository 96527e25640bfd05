// The door of user interfaces and management clients to the MKS: what they wish, and what they are
// shown. Their commands are in mksVmdbCmd.cc, the guest's screens and the host's windows in
// swbvmdb.cc and swbvmdbLegacy.cc, key bindings in mksKeyBindingMgr.cc.
#include "mks/main/mksVmdb.h"

#include <array>
#include <cstdio>
#include <cstdlib>
#include <map>
#include <optional>
#include <utility>

#include "lib/crypto/des.h"
#include "lib/keyboard/hidKeymap.h"
#include "lib/log/log.h"
#include "lib/vmdbpoll/onPoll.h"
#include "mks/input/mksCursorPosition.h"
#include "mks/input/mksGamingMouse.h"
#include "mks/input/mksHostCursor.h"
#include "mks/input/mksKeyFilters.h"
#include "mks/input/mksKeyboard.h"
#include "mks/main/mks.h"
#include "mks/main/mksGuestState.h"
#include "mks/main/mksLocks.h"
#include "mks/main/mksModules.h"
#include "mks/main/mksRemoteMgr.h"
#include "mks/main/mksThread.h"
#include "mks/main/mksVmdbInt.h"
#include "mks/role/local/mksRoleLocal.h"
#include "mks/swb/swbListeners.h"
#include "mks/swb/swbWindow.h"
#include "qev/vmdb/qevVmdb.h"

namespace {

// Under the MKS lock.
struct Binding {
    std::unique_ptr<VmdbCtx> callbacks;      // on the MKS thread; null while powered off
    std::unique_ptr<VmdbCtx> mainCallbacks;  // on the main thread
    bool hasUserInterface = false;
    bool isUnityGrabWanted = false;
    MKSInputSource* unityMouse = nullptr;
    std::map<uint32_t, std::string> consoles;  // their elements, by window
};
Binding& GetBinding() {
    static Binding& binding = *new Binding;
    return binding;
}

bool wasReleased = false;  // main thread

// ---- The user's wishes -------------------------------------------------------------------------

VmdbError ReadIfSet(VmdbCtx* context, const char* path, bool* value) {
    const VmdbError isSet = Vmdb_IsSet(context, path);
    return isSet == VMDB_SUCCESS ? Vmdb_GetBool(context, path, value) : isSet;
}

// What isn't set there stays as the machine's settings have it.
VmdbError ReadPrefs(VmdbCtx* context) {
    MKSGrabPrefs& prefs = mks.grabPrefs;
    VMDB_TRY(ReadIfSet(context, "prefs/motionGrab", &prefs.motionGrab));
    VMDB_TRY(ReadIfSet(context, "prefs/motionUngrab", &prefs.motionUngrab));
    VMDB_TRY(ReadIfSet(context, "prefs/ungrabIfObscured", &prefs.ungrabIfObscured));
    VMDB_TRY(ReadIfSet(context, "prefs/grabOnKeyPress", &prefs.grabOnKeyPress));
    VMDB_TRY(ReadIfSet(context, "prefs/grabOnMouseClick", &prefs.grabOnMouseClick));
    VMDB_TRY(ReadIfSet(context, "prefs/hideCursorOnUngrab", &prefs.hideCursorOnUngrab));
    std::string mode;
    VMDB_TRY(Vmdb_Get(context, "prefs/gamingMouseMode", &mode));
    if (mode == "automatic") {
        MKSGamingMouse_SetPolicy(MKSMousePolicy::Dynamic);
    } else if (mode == "relativeMouse") {
        MKSGamingMouse_SetPolicy(MKSMousePolicy::Gaming);
    } else if (mode == "absoluteMouse") {
        MKSGamingMouse_SetPolicy(MKSMousePolicy::Absolute);
    } else {
        Warning("MKS-VMDB: Bad gamingMouseMode received from UI: %s\n", mode.c_str());
    }
    bool hasShortcuts = prefs.hostShortcutsEnabled != 0;
    VMDB_TRY(ReadIfSet(context, "prefs/hostShortcutsAreEnabled", &hasShortcuts));
    prefs.hostShortcutsEnabled = hasShortcuts;
    if (Vmdb_IsSet(context, "prefs/delayGUIKeyUp") == VMDB_SUCCESS) {
        VMDB_TRY(Vmdb_GetInt(context, "prefs/delayGUIKeyUp", &prefs.delayGUIKeyUp));
    }
    MKSKeyBindingMgrUpdateDelayableMods();
    return VMDB_SUCCESS;
}

// One of the nodes says what both keys of a modifier must be, or leaves it to the nodes of each.
VmdbError ReadModifier(VmdbCtx* context, const std::string& both, const std::string& left,
                       const std::string& right, uint8_t* sides) {
    int32_t values[3];
    VMDB_TRY(Vmdb_GetInt(context, "hotkey/" + both, &values[0]));
    VMDB_TRY(Vmdb_GetInt(context, "hotkey/" + left, &values[1]));
    VMDB_TRY(Vmdb_GetInt(context, "hotkey/" + right, &values[2]));
    const auto choose = [](int32_t value, MKSModifierSides down, MKSModifierSides any) {
        return static_cast<uint8_t>(value == 1 ? down : value == -1 ? any : 0);
    };
    if (values[0] == 1) {
        *sides = MKS_MODIFIER_LEFT | MKS_MODIFIER_RIGHT_ANY | MKS_MODIFIER_EITHER;
    } else if (values[0] == 0) {
        *sides = 0;
    } else {
        *sides = choose(values[1], MKS_MODIFIER_LEFT, MKS_MODIFIER_LEFT_ANY) |
                 choose(values[2], MKS_MODIFIER_RIGHT, MKS_MODIFIER_RIGHT_ANY);
    }
    return VMDB_SUCCESS;
}

VmdbError ReadHotkey(VmdbCtx* context) {
    MKSHotkeyModifiers modifiers;
    MKSHotkeySwitches switches;
    VMDB_TRY(ReadModifier(context, "control", "leftControl", "rightControl", &modifiers.ctrl));
    VMDB_TRY(ReadModifier(context, "shift", "leftShift", "rightShift", &modifiers.shift));
    VMDB_TRY(ReadModifier(context, "alt", "leftAlt", "rightAlt", &modifiers.alt));
    VMDB_TRY(ReadModifier(context, "gui", "leftGUI", "rightGUI", &modifiers.win));
    VMDB_TRY(Vmdb_GetBool(context, "hotkey/disableHotkeyDelete", &switches.disableDelete));
    VMDB_TRY(Vmdb_GetBool(context, "hotkey/disableHotkeyInsert", &switches.disableInsert));
    VMDB_TRY(Vmdb_GetBool(context, "hotkey/disableHotkeyEscape", &switches.disableEscape));
    mksHotkeyModifiers = modifiers;
    mksHotkeySwitches = switches;
    MKSHardUngrab_SetCombination(MKS_GetHotkeyCombination());
    MKSKeyBindingMgrRebuild();
    return Vmdb_Set(context, "hotKeyPrefix", MKS_GetHotkeyPrefixText());
}

VmdbError ReadKeyboardUngrab(VmdbCtx* context) {
    const VmdbError error =
        Vmdb_GetBool(context, "allowKeyboardUngrab", &mks.grabPrefs.allowKeyboardUngrab);
    mks.grabPrefs.allowKeyboardUngrab |= error < 0;
    MKSHardUngrab_SetCombination(MKS_GetHotkeyCombination());
    return error;
}

VmdbError ReadButtonDownUngrab(VmdbCtx* context) {
    bool isAllowed = false;
    const VmdbError error = Vmdb_GetBool(context, "allowButtonDownMotionUngrab", &isAllowed);
    MKSCursorPosition_SetButtonDownUngrab(error >= 0 && isAllowed);
    return error;
}

VmdbError ReadUnityGrab(VmdbCtx* context) {
    bool isWanted = false;
    const VmdbError error = Vmdb_GetBool(context, "useUnityGrab", &isWanted);
    GetBinding().isUnityGrabWanted = error >= 0 && isWanted;
    return error;
}

// "3/2": the host's pointers are half as large again as the guest's.
VmdbError ReadCursorScale(VmdbCtx* context) {
    std::string text;
    const VmdbError error = Vmdb_Get(context, "unityHostCursorScale", &text);
    unsigned numerator = 0;
    unsigned denominator = 0;
    const bool isScale = error >= 0 &&
                         sscanf(text.c_str(), "%u/%u", &numerator, &denominator) == 2 &&
                         numerator != 0 && denominator != 0;
    MKSHostCursor_SetRemoteScale(isScale ? static_cast<double>(numerator) / denominator : 1);
    return error;
}

VmdbError ReloadVNC(VmdbCtx*) {
    MKSRemoteMgr_LoadConfig();
    return VMDB_SUCCESS;
}

// ---- Input -------------------------------------------------------------------------------------

VmdbError TypeKey(VmdbCtx* context) {
    int32_t scancode = 0;
    int32_t modifiers = 0;
    VMDB_TRY(Vmdb_GetInt(context, "keyEvent/scancode", &scancode));
    VMDB_TRY(Vmdb_GetInt(context, "keyEvent/modifiers", &modifiers));
    if (scancode == 0 && modifiers == 0) {
        return VMDB_SUCCESS;
    }
    // Here Alt, Control, Shift and GUI have the bits 0 to 3.
    const auto move = [=](int from, int to) { return (modifiers >> from & 1) << to; };
    MKSInput_SendModifiedKey(
        HIDKeymap_ScancodeToUsage(static_cast<uint32_t>(scancode) & 0xFFFF),
        static_cast<uint8_t>(move(0, 2) | move(1, 0) | move(2, 1) | move(3, 3)), 0);
    VMDB_TRY(Vmdb_SetInt(context, "keyEvent/modifiers", 0));
    return Vmdb_SetInt(context, "keyEvent/scancode", 0);
}

// On the main thread: a user interface needs the host's input for itself.
void OnReleaseEvent(void*, std::span<const VmdbUpdate> updates) {
    for (const VmdbUpdate& update : updates) {
        const bool isReleased = update.action == VmdbAction::Set &&
                                strtol(update.value.value_or("0").c_str(), nullptr, 10) != 0;
        if (std::exchange(wasReleased, isReleased) != isReleased) {
            MKS_Release(isReleased);
        }
    }
}

// ---- Requests for the grab ---------------------------------------------------------------------

constexpr const char* kGrabStates[] = {"grabbed", "ungrabbedSoft", "ungrabbedHard",
                                       "grabbedMotion"};

std::optional<MKSGrabState> ParseGrabState(std::string_view name) {
    for (size_t i = 0; i < std::size(kGrabStates); i++) {
        if (name == kGrabStates[i]) {
            return static_cast<MKSGrabState>(i);
        }
    }
    return name.starts_with("ungrabbed") ? std::optional(MKSGrabState::UngrabbedHard)
                                         : std::nullopt;
}

void EndUnityGrab(MKSUngrab kind) {
    MKSKeyboard_ReleaseAll(MKS_INPUT_RELEASE_ALL);
    MKS_SetUnityGrabbed(false);
    MKSRole_NotifyFocus(false);
    MKSInputSource_Destroy(std::exchange(GetBinding().unityMouse, nullptr));
    MKS_Ungrab(kind);
}

VmdbError BeginUnityGrab(MKSGrabState state) {
    MKS_Ungrab(MKSUngrab::Hard);
    if (SWBWindow_GetCount() == 0) {
        Log("MKSVmdb: Unity grab attempt without any windows!\n");
        return VMDB_BAD_STATE;
    }
    MKSInputSource*& mouse = GetBinding().unityMouse;
    mouse = mouse != nullptr ? mouse : MKSInputSource_Create(MKSInputSlot::ClientPointer);
    MKS_SetUnityGrabbed(true);
    MKSRole_NotifyFocus(true);
    MKSVmdb_UpdateGrabState(state);
    return VMDB_SUCCESS;
}

VmdbError ChangeGrab(MKSGrabState wanted) {
    const bool isUngrab =
        wanted == MKSGrabState::UngrabbedSoft || wanted == MKSGrabState::UngrabbedHard;
    const MKSUngrab kind =
        wanted == MKSGrabState::UngrabbedHard ? MKSUngrab::Hard : MKSUngrab::Motion;
    if (MKS_IsUnityGrabbed() || GetBinding().isUnityGrabWanted) {
        if (!isUngrab) {
            return BeginUnityGrab(wanted);
        }
        EndUnityGrab(kind);
        MKSVmdb_UpdateGrabState(wanted);
        return VMDB_SUCCESS;
    }
    const std::vector<uint32_t> windows = SWBWindow_GetIdSet();
    if (windows.empty()) {
        Log("%s is called when no local console is present.\n", "MKSVmdbCbGrabState");
    } else if (isUngrab) {
        MKS_Ungrab(kind);
    } else if (wanted == MKSGrabState::GrabbedMotion) {
        MKS_GrabWindowAtPointer();
    } else {
        MKS_GrabWindow(windows.front(), MKSGrabCause::Request);
    }
    return VMDB_SUCCESS;
}

// The context is at the request.
VmdbError CarryOutGrabRequest(VmdbCtx* context) {
    std::string now;
    std::string wanted;
    VMDB_TRY(Vmdb_Get(context, "../../val", &now));
    VMDB_TRY(Vmdb_Get(context, "val", &wanted));
    if (now == wanted) {
        return VMDB_SUCCESS;
    }
    const std::optional<MKSGrabState> state = ParseGrabState(wanted);
    return state ? ChangeGrab(*state) : VMDB_BAD_ARGUMENT;
}

VmdbError FinishGrabRequest(VmdbCtx* context, VmdbError result) {
    VMDB_TRY(Vmdb_Set(context, "status",
                      result >= 0               ? "done"
                      : result == VMDB_CANCELED ? "canceled"
                                                : "error"));
    if (result < 0 && result != VMDB_CANCELED) {
        VMDB_TRY(Vmdb_Set(context, "status/error/id", std::to_string(result)));
    }
    return Vmdb_Unset(context, "../../new");
}

VmdbError HandleGrabRequest(VmdbCtx* context) {
    std::string request;
    const VmdbError isSet = Vmdb_Get(context, "grabState/new", &request);
    if (isSet != VMDB_SUCCESS) {
        return isSet < 0 ? isSet : VMDB_SUCCESS;
    }
    VMDB_TRY(Vmdb_SetCurrentPath(context, request));
    const VmdbError result = CarryOutGrabRequest(context);
    VMDB_TRY(Vmdb_BeginTransaction(context));
    const VmdbError error = FinishGrabRequest(context, result);
    const VmdbError ended =
        Vmdb_EndTransaction(context, error < 0 ? VmdbEnd::Abort : VmdbEnd::Commit);
    return error < 0 ? error : ended;
}

// ---- The user interface's end ------------------------------------------------------------------

bool IsUserInterfaceConnected(VmdbCtx* context) {
    for (const std::string& connection : MKSVmdb_ListElements(context, "/db/connection/#")) {
        int32_t error = -1;
        if (Vmdb_GetInt(context, connection + "lastError", &error) >= 0 && error >= 0 &&
            Vmdb_TestEqual(context, connection + "tag", "ui") == VMDB_SUCCESS) {
            return true;
        }
    }
    return false;
}

// One that dies can't say any more that keys and buttons go up.
VmdbError CheckUserInterface(VmdbCtx* context) {
    bool& isThere = GetBinding().hasUserInterface;
    const bool wasThere = std::exchange(isThere, IsUserInterfaceConnected(context));
    if (isThere) {
        return VMDB_SUCCESS;
    }
    SWBVmdb_NotifyUINotPresent();
    if (wasThere && MKS_IsUnityGrabbed()) {
        EndUnityGrab(MKSUngrab::Hard);
        MKSVmdb_UpdateGrabState(MKSGrabState::UngrabbedHard);
    } else if (wasThere) {
        MKSKeyboard_ReleaseAll(MKS_INPUT_RELEASE_ALL);
    }
    return VMDB_SUCCESS;
}

// ---- Callbacks ---------------------------------------------------------------------------------

#define HANDLER(callback, name, handle) \
    void callback(void*, std::span<const VmdbUpdate>) { MKSVmdb_Handle(name, handle); }
HANDLER(OnConnection, "MKSVmdbCheckUIConnection", CheckUserInterface)
HANDLER(OnGrabRequest, "MKSVmdbCbGrabState", HandleGrabRequest)
HANDLER(OnKeyEvent, "MKSVmdbCbKeyEvent", TypeKey)
HANDLER(OnButtonDownUngrab, "MKSVmdbCbAllowButtonDownMotionUngrab", ReadButtonDownUngrab)
HANDLER(OnKeyboardUngrab, "MKSVmdbCbAllowKeyboardUngrab", ReadKeyboardUngrab)
HANDLER(OnHotkey, "MKSVmdbSetHotkeyPrefix", ReadHotkey)
HANDLER(OnPrefs, "MKSVmdbCbPrefsLocked", ReadPrefs)
HANDLER(OnVNCSettings, "MKSVmdbCbVNC", ReloadVNC)
HANDLER(OnUnityGrab, "MKSVmdbCbUseUnityGrabLocked", ReadUnityGrab)
HANDLER(OnCursorScale, "MKSVmdbCbUnityHostCursorScale", ReadCursorScale)
#undef HANDLER

void OnWindowState(void*, std::span<const VmdbUpdate>) {
    Warning("MKS Fullscreen mode has been removed.  See bug 188116\n");
}

constexpr uint32_t kRequest = VMDB_CB_UPDATES | VMDB_CB_HOLDABLE;
constexpr struct {
    const char* path;
    uint32_t flags;
    VmdbCallbackFn callback;
} kCallbacks[] = {
    {"/db/connection", VMDB_CB_SUBTREE, OnConnection},
    {"windowState/new", kRequest, OnWindowState},
    {"grabState/new", kRequest, OnGrabRequest},
    {"cmd/##/op", kRequest, MKSVmdbCbCmd},
    {"keyEvent", kRequest | VMDB_CB_SUBTREE, OnKeyEvent},
    {"allowButtonDownMotionUngrab", VMDB_CB_UPDATES, OnButtonDownUngrab},
    {"allowKeyboardUngrab", VMDB_CB_UPDATES, OnKeyboardUngrab},
    {"hotkey", VMDB_CB_SUBTREE, OnHotkey},
    {"prefs", VMDB_CB_SUBTREE, OnPrefs},
    {"../qev/cfgState/val/vnc", VMDB_CB_SUBTREE | VMDB_CB_UPDATES, OnVNCSettings},
    {"useUnityGrab", 0, OnUnityGrab},
    {"unityHostCursorScale", 0, OnCursorScale},
};

// ---- The module --------------------------------------------------------------------------------

VmdbError Start() {
    Binding& binding = GetBinding();
    binding.callbacks = MKSVmdb_AllocCtx();
    binding.mainCallbacks = QEVVmdb_AllocCtxWithCallbacks();
    if (binding.callbacks == nullptr || binding.mainCallbacks == nullptr) {
        return VMDB_ERROR;
    }
    VMDB_TRY(Vmdb_SetCtxPoll(binding.callbacks.get(),
                             VmdbOnPoll_Create(PollMaskMks, PollFlagNoVMLock, nullptr)));
    for (const auto& row : kCallbacks) {
        VMDB_TRY(MKSVmdb_Watch(row.path, row.flags, row.callback));
    }
    VMDB_TRY(Vmdb_RegisterCallback(binding.mainCallbacks.get(), "mks/releaseEvent", VMDB_CB_UPDATES,
                                   OnReleaseEvent));
    VMDB_TRY(SWBVmdb_PowerOn());
    VMDB_TRY(SWBVmdbLegacy_PowerOn());
    const std::unique_ptr<VmdbCtx> context = MKSVmdb_AllocCtx();
    if (context == nullptr) {
        return VMDB_ERROR;
    }
    for (const auto read : {ReadHotkey, ReadPrefs, ReadUnityGrab, ReadCursorScale}) {
        VMDB_TRY(read(context.get()));
    }
    binding.hasUserInterface = IsUserInterfaceConnected(context.get());
    MKSThread_RunLater([](void*) { MKSVmdbCmd_RunWaiting(); }, nullptr);
    return Vmdb_SetBool(context.get(), "present", true);
}

void PowerOff() {
    Binding& binding = GetBinding();
    if (binding.callbacks == nullptr) {
        return;
    }
    SWBVmdbLegacy_PowerOff();
    SWBVmdb_PowerOff();
    binding.callbacks.reset();
    binding.mainCallbacks.reset();
    MKSInputSource_Destroy(std::exchange(binding.unityMouse, nullptr));
    QEVVmdb_Publish("MKSVmdb_PowerOff", [](VmdbCtx* context) -> VmdbError {
        VMDB_TRY(Vmdb_SetBool(context, "mks/present", false));
        return Vmdb_SetLong(context, "mks/view/val", 0);
    });
}

bool PowerOn() {
    MKS_Log(1, "MKS-VMDB: Powering on MKSVmdb\n");
    GetBinding().isUnityGrabWanted = false;
    const VmdbError error = Start();
    if (error < 0) {
        QEVVmdb_LogFailure("MKSVmdb_PowerOn", error);
        PowerOff();
    }
    return error >= 0;
}

MKS_MODULE_ROW(24, "MKSVmdb", .powerOn = PowerOn, .powerOff = PowerOff);

}  // namespace

// ---- For the other files -----------------------------------------------------------------------

std::unique_ptr<VmdbCtx> MKSVmdb_AllocCtx() {
    std::unique_ptr<VmdbCtx> context = QEVVmdb_AllocCtx();
    if (context != nullptr && Vmdb_SetCurrentPath(context.get(), "mks") < 0) {
        context.reset();
    }
    return context;
}

VmdbError MKSVmdb_Watch(const char* path, uint32_t flags, VmdbCallbackFn callback) {
    VmdbCtx* const context = GetBinding().callbacks.get();
    return context == nullptr ? VMDB_ERROR : Vmdb_RegisterCallback(context, path, flags, callback);
}

void MKSVmdb_Unwatch(const char* path, VmdbCallbackFn callback) {
    if (VmdbCtx* const context = GetBinding().callbacks.get(); context != nullptr) {
        (void)Vmdb_UnregisterCallback(context, path, callback);
    }
}

void MKSVmdb_Handle(const char* name, VmdbError (*handle)(VmdbCtx*)) {
    const MKSLockScope lock;
    const std::unique_ptr<VmdbCtx> context = MKSVmdb_AllocCtx();
    const VmdbError error = context == nullptr ? VMDB_ERROR : handle(context.get());
    if (error < 0) {
        QEVVmdb_LogFailure(name, error);
    }
}

std::vector<std::string> MKSVmdb_ListElements(VmdbCtx* context, const std::string& path) {
    std::vector<std::string> elements;
    std::string element = path;
    while (Vmdb_GetNextSibling(context, element, &element) == VMDB_SUCCESS) {
        elements.push_back(element);
    }
    return elements;
}

bool MKSVmdb_IsUnityGrabWanted() { return GetBinding().isUnityGrabWanted; }
MKSInputSource* MKSVmdb_GetUnityMouse() { return GetBinding().unityMouse; }

// ---- What is shown -----------------------------------------------------------------------------

void MKSVmdb_UpdateGrabState(MKSGrabState state) {
    const MKSGrabState shown = state == MKSGrabState::GrabbedMotion ? MKSGrabState::Grabbed : state;
    QEVVmdb_Publish("MKSVmdb_UpdateGrabState", [=](VmdbCtx* context) {
        return Vmdb_Set(context, "mks/grabState/val", kGrabStates[static_cast<size_t>(shown)]);
    });
}

void MKSVmdb_SetAttemptDnDUngrab(miPoint guestPoint) {
    QEVVmdb_Publish("MKSVmdb_SetAttemptDnDUngrab", [=](VmdbCtx* context) -> VmdbError {
        VMDB_TRY(Vmdb_SetInt(context, "mks/attemptDnDUngrab/x", guestPoint.x));
        return Vmdb_SetInt(context, "mks/attemptDnDUngrab/y", guestPoint.y);
    });
}

void MKSVmdb_OnGHDnDUngrab() {
    QEVVmdb_Publish("MKSVmdb_OnGHDnDUngrab", [](VmdbCtx* context) {
        return Vmdb_SetBool(context, "mks/onGHDnDUngrab", true);
    });
}

void MKSVmdb_UpdateLEDs(uint32_t leds) {
    QEVVmdb_Publish("MKSVmdb_SetLEDs", [=](VmdbCtx* context) -> VmdbError {
        const std::string lights = "mks/keyboardLEDState/";
        const auto set = [&](const char* name, MKSLEDs led) {
            return Vmdb_SetBool(context, lights + name, (leds & led) != 0);
        };
        VMDB_TRY(set("numLockEnabled", MKS_LED_NUM_LOCK));
        VMDB_TRY(set("capsLockEnabled", MKS_LED_CAPS_LOCK));
        VMDB_TRY(set("scrollLockEnabled", MKS_LED_SCROLL_LOCK));
        return Vmdb_SetBool(context, "mks/keyboardLEDStateInitialized", true);
    });
}

void MKSVmdb_NotifySVGALimits(const MKSScreenLimits& limits) {
    QEVVmdb_Publish("MKSVmdb_NotifySVGALimits", [&](VmdbCtx* context) -> VmdbError {
        const std::pair<const char*, uint32_t> values[] = {
            {"boundingWidth", limits.maxWidth},  {"boundingHeight", limits.maxHeight},
            {"maxScreenWidth", limits.maxWidth}, {"maxScreenHeight", limits.maxHeight},
            {"numDisplays", limits.numDisplays}, {"maxBoundingBoxMem", limits.maxBoundingBoxMem},
        };
        for (const auto& [name, value] : values) {
            VMDB_TRY(Vmdb_SetUint(context, std::string("mks/guestTopologyLimits/") + name, value));
        }
        return VMDB_SUCCESS;
    });
}

// ---- Consoles ----------------------------------------------------------------------------------

namespace {

const char* GetSourceName(MKSConsoleSource source) {
    switch (source) {
        case MKSConsoleSource::Port:
            return "vncport";
        case MKSConsoleSource::Daemon:
            return "authd";
    }
    return "unknown";
}

}  // namespace

std::string MKSVmdb_AddConnection(const MKSConsoleInfo& console) {
    std::string path;
    const bool isAdded =
        QEVVmdb_Publish("MKSVmdb_AddConnection", [&](VmdbCtx* context) -> VmdbError {
            VMDB_TRY(Vmdb_NewArrayIndex(context, "qev/connections/#", &path));
            VMDB_TRY(Vmdb_GetAbsPath(context, path, &path));
            VMDB_TRY(Vmdb_Set(context, path + "username", console.userName));
            VMDB_TRY(Vmdb_Set(context, path + "ipAddress", console.address));
            VMDB_TRY(Vmdb_Set(context, path + "source", GetSourceName(console.source)));
            return Vmdb_SetLong(context, path + "connectedTime", console.connectTimeUs);
        });
    return isAdded ? path : std::string();
}

void MKSVmdb_RemoveConnection(const std::string& path) {
    if (!path.empty()) {
        QEVVmdb_Publish("MKSVmdb_RemoveConnection",
                        [&](VmdbCtx* context) { return Vmdb_Unset(context, path); });
    }
}

void MKSVmdb_UpdateConnectionLastInputTime(const std::string& path, int64_t timeUs) {
    if (!path.empty()) {
        QEVVmdb_Publish("MKSVmdb_UpdateConnectionLastInputTime", [&](VmdbCtx* context) {
            return Vmdb_SetLong(context, path + "lastInputTime", timeUs);
        });
    }
}

void MKSVmdb_SetListeningForConnections(bool isListening) {
    QEVVmdb_Publish("MKSVmdb_SetListeningForConnections", [=](VmdbCtx* context) {
        return Vmdb_SetBool(context, "mks/remote/listeningForConnections", isListening);
    });
}

void MKSVmdb_NotifyVNCConfig(bool isActive, const MKSVNCSettings& settings, int error) {
    QEVVmdb_Publish("MKSVmdb_NotifyVNCConfig", [&](VmdbCtx* context) -> VmdbError {
        VMDB_TRY(Vmdb_SetBool(context, "mks/vnc/enabled", isActive));
        VMDB_TRY(Vmdb_Set(context, "mks/vnc/ip", settings.ip));
        VMDB_TRY(Vmdb_SetInt(context, "mks/vnc/port", settings.port));
        VMDB_TRY(settings.key
                     ? Vmdb_SetBinary(context, "mks/vnc/key", Des_CopyKeySchedule(*settings.key))
                     : Vmdb_Unset(context, "mks/vnc/key"));
        return Vmdb_SetInt(context, "mks/vnc/lastError", error);
    });
}

void MKSVmdb_UpdateLocalConsole(const SWBWindow& window, uint64_t hostWindow,
                                uint64_t backendWindow) {
    std::string path = GetBinding().consoles[window.id];
    const bool isShown =
        QEVVmdb_Publish("MKSVmdb_UpdateLocalConsole", [&](VmdbCtx* context) -> VmdbError {
            if (path.empty()) {
                VMDB_TRY(Vmdb_NewArrayIndex(context, "mks/consoles/local/#", &path));
            }
            VMDB_TRY(Vmdb_SetULong(context, path + "uiWindow", hostWindow));
            return Vmdb_SetULong(context, path + "mksWindow", backendWindow);
        });
    if (isShown) {
        GetBinding().consoles[window.id] = path;
    }
}

void MKSVmdb_RemoveLocalConsole(const SWBWindow& window) {
    const auto found = GetBinding().consoles.find(window.id);
    if (found == GetBinding().consoles.end()) {
        return;
    }
    if (!found->second.empty()) {
        QEVVmdb_Publish("MKSVmdb_RemoveLocalConsole",
                        [&](VmdbCtx* context) { return Vmdb_Unset(context, found->second); });
    }
    GetBinding().consoles.erase(found);
}

// ---- The host's X server -----------------------------------------------------------------------

std::string MKSVmdb_X11GetDisplay() {
    const std::unique_ptr<VmdbCtx> context = MKSVmdb_AllocCtx();
    std::string display;
    if (context != nullptr) {
        if (const VmdbError error = Vmdb_Get(context.get(), "x11/display", &display); error < 0) {
            QEVVmdb_LogFailure("MKSVmdb_X11GetDisplay", error);
        }
    }
    return display;
}

std::vector<MKSX11Auth> MKSVmdb_X11GetAuth() {
    const std::unique_ptr<VmdbCtx> context = MKSVmdb_AllocCtx();
    std::vector<MKSX11Auth> auths;
    if (context == nullptr) {
        return auths;
    }
    for (const std::string& element : MKSVmdb_ListElements(context.get(), "x11/auth/#")) {
        MKSX11Auth& auth = auths.emplace_back();
        std::vector<uint8_t> data;
        VmdbError error = Vmdb_Get(context.get(), element + "type", &auth.protocol);
        error = error < 0 ? error : Vmdb_GetBinary(context.get(), element + "data", &data);
        if (error < 0) {
            QEVVmdb_LogFailure("MKSVmdb_X11GetAuth", error);
            return {};
        }
        auth.data.assign(data.begin(), data.end());
    }
    return auths;
}
