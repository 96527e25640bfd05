// Key bindings: what the user interface has listed in the tree database, or else the usual ones
// with the keys that give the input back.
//
// All of it runs on the MKS thread under the MKS lock.
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "lib/log/log.h"
#include "mks/input/mksGrab.h"
#include "mks/input/mksHostKey.h"
#include "mks/input/mksKeyFilters.h"
#include "mks/input/mksRemapper.h"
#include "mks/main/mks.h"
#include "mks/main/mksGuestState.h"
#include "mks/main/mksModules.h"
#include "mks/main/mksVmdbInt.h"
#include "mks/renderers/mksRenderRecord.h"
#include "mks/role/local/mksRoleLocal.h"
#include "qev/vmdb/qevVmdb.h"

namespace {

constexpr uint32_t Key(uint32_t id) { return HIDUsage(HID_PAGE_KEYBOARD, id); }
constexpr uint32_t kN = Key(0x11);
constexpr uint32_t kEscape = Key(0x29);
constexpr uint32_t kSpace = Key(0x2C);
constexpr uint32_t kMinus = Key(0x2D);
constexpr uint32_t kInsert = Key(0x49);
constexpr uint32_t kDelete = Key(0x4C);
constexpr uint32_t kKeypad0 = Key(0x62);
constexpr uint32_t kKeypadDelete = Key(0x63);
constexpr uint8_t kCtrlAlt = 0x05;
constexpr uint8_t kGUIKeys = 0x88;

struct Renaming {
    MKSInputKind device;
    uint32_t from;
    uint32_t to;
};

struct Manager {
    bool isPoweredOn = false;
    bool isBuiltIn = false;  // nobody has listed bindings
    std::vector<uint32_t> handles;
    std::vector<Renaming> renamings;
    uint8_t waiting = 0;  // modifiers that may be meant for a binding, a bit each
    bool isRecording = false;
};
Manager& GetManager() {
    static Manager& manager = *new Manager;
    return manager;
}

enum class MayWait : bool { No, Yes };

struct Trigger : MKSKeyTrigger {
    MayWait modifiersMayWait = MayWait::No;
};

// ---- The list ----------------------------------------------------------------------------------

void Keep(uint32_t handle, const Trigger& trigger) {
    constexpr uint8_t kAsked = MKS_MODIFIER_LEFT | MKS_MODIFIER_RIGHT | MKS_MODIFIER_EITHER;
    Manager& manager = GetManager();
    manager.handles.push_back(handle);
    for (size_t i = 0; i < trigger.modifiers.size(); i++) {
        if (trigger.modifiersMayWait == MayWait::Yes && (trigger.modifiers[i] & kAsked) != 0) {
            manager.waiting |= static_cast<uint8_t>(0x11 << i);
        }
    }
}

void AddGuestKeys(const Trigger& trigger, uint8_t modifiers, uint32_t usage) {
    Keep(MKSRemapper_AddRemap(trigger, modifiers, usage), trigger);
}

void AddCallback(const Trigger& trigger, std::function<void()> callback) {
    Keep(MKSRemapper_AddHook(trigger, MKSKeyToGuest::Hidden, std::move(callback)), trigger);
}

void AddRenaming(const Renaming& renaming) {
    MKSOneToOneMapper_Set(renaming.device, renaming.from, renaming.to);
    GetManager().renamings.push_back(renaming);
}

void Clear() {
    Manager& manager = GetManager();
    for (const uint32_t handle : std::exchange(manager.handles, {})) {
        MKSRemapper_Remove(handle);
    }
    for (const Renaming& renaming : std::exchange(manager.renamings, {})) {
        MKSOneToOneMapper_Set(renaming.device, renaming.from, renaming.from);
    }
    MKSQuote_Disable();
    manager.waiting = 0;
}

// ---- Modifiers that may wait -------------------------------------------------------------------

uint32_t Rename(uint32_t usage) {
    for (const Renaming& renaming : GetManager().renamings) {
        if (renaming.device == MKSInputKind::Keyboard && renaming.from == usage) {
            return renaming.to;
        }
    }
    return usage;
}

bool CanWait(int modifier) {
    const uint8_t bit = MKSUsage_GetModifierBit(Rename(MKSUsage_Modifier(modifier)));
    if (bit == 0) {
        return false;
    }
    const MKSConfig& config = mks.config;
    const int32_t choices[] = {
        config.keyboardCanDelayLControl, config.keyboardCanDelayLShift,
        config.keyboardCanDelayLAlt,     config.keyboardCanDelayLGui,
        config.keyboardCanDelayRControl, config.keyboardCanDelayRShift,
        config.keyboardCanDelayRAlt,     config.keyboardCanDelayRGui,
    };
    const int32_t choice = choices[__builtin_ctz(bit)];
    return choice == 0 || choice == 1 ? choice == 1 : (MKSRole_DelayableModifiers() & bit) != 0;
}

void UpdateWaiting() {
    const uint8_t wanted = static_cast<uint8_t>(GetManager().waiting |
                                                (mks.grabPrefs.delayGUIKeyUp != 0 ? kGUIKeys : 0));
    uint8_t waiting = 0;
    for (int i = 0; i < kMKSModifiers; i++) {
        if ((wanted >> i & 1) != 0 && CanWait(i)) {
            waiting |= static_cast<uint8_t>(1u << i);
        }
    }
    MKSKeyDelayer_SetDelayMask(waiting);
}

// ---- Bindings of the user interface ------------------------------------------------------------

constexpr struct {
    const char* name;
    uint8_t sides;
} kSides[] = {
    {"bothUp", 0},
    {"leftDownRightUp", MKS_MODIFIER_LEFT},
    {"leftDontCareRightUp", MKS_MODIFIER_LEFT_ANY},
    {"rightDownLeftUp", MKS_MODIFIER_RIGHT},
    {"bothDown", MKS_MODIFIER_LEFT | MKS_MODIFIER_RIGHT},
    {"rightDownLeftDontCare", MKS_MODIFIER_RIGHT | MKS_MODIFIER_LEFT_ANY},
    {"rightDontCareLeftUp", MKS_MODIFIER_RIGHT_ANY},
    {"leftDownRightDontCare", MKS_MODIFIER_LEFT | MKS_MODIFIER_RIGHT_ANY},
    {"bothDontCare", MKS_MODIFIER_LEFT_ANY | MKS_MODIFIER_RIGHT_ANY},
    {"oneDownOtherUp", MKS_MODIFIER_EITHER | MKS_MODIFIER_RIGHT},
    {"oneDownOtherDontCare", MKS_MODIFIER_EITHER | MKS_MODIFIER_RIGHT | MKS_MODIFIER_LEFT_ANY},
    {"oneDontCareOtherUp", MKS_MODIFIER_EITHER | MKS_MODIFIER_RIGHT_ANY},
};

VmdbError ReadSides(VmdbCtx* context, const std::string& path, uint8_t* sides) {
    std::string name;
    VMDB_TRY(Vmdb_Get(context, path, &name));
    for (const auto& row : kSides) {
        if (name == row.name) {
            *sides = row.sides;
            return VMDB_SUCCESS;
        }
    }
    return VMDB_BAD_ARGUMENT;
}

VmdbError ReadLED(VmdbCtx* context, const std::string& path, MKSLEDCondition* condition) {
    std::string name;
    VMDB_TRY(Vmdb_Get(context, path, &name));
    *condition = name == "on"    ? MKSLEDCondition::On
                 : name == "off" ? MKSLEDCondition::Off
                                 : MKSLEDCondition::Any;
    return VMDB_SUCCESS;
}

VmdbError ReadUsage(VmdbCtx* context, const std::string& page, const std::string& code,
                    uint32_t* usage) {
    int32_t pageNumber = 0;
    int32_t id = 0;
    VMDB_TRY(Vmdb_GetInt(context, page, &pageNumber));
    VMDB_TRY(Vmdb_GetInt(context, code, &id));
    *usage = HIDUsage(static_cast<HIDPage>(pageNumber & 0xFFFF), static_cast<uint32_t>(id));
    return VMDB_SUCCESS;
}

VmdbError ReadDevice(VmdbCtx* context, const std::string& path, MKSInputKind* device) {
    std::string name;
    VMDB_TRY(Vmdb_Get(context, path, &name));
    *device = name == "mouse" ? MKSInputKind::Pointer : MKSInputKind::Keyboard;
    return VMDB_SUCCESS;
}

VmdbError ReadTrigger(VmdbCtx* context, const std::string& path, Trigger* trigger) {
    bool hasHotkey = false;
    bool mayWait = false;
    VMDB_TRY(Vmdb_GetBool(context, path + "useHotkeyMods", &hasHotkey));
    if (hasHotkey) {
        trigger->modifiers = MKS_GetHotkeyCombination();
    } else {
        VMDB_TRY(ReadSides(context, path + "control", &trigger->modifiers[0]));
        VMDB_TRY(ReadSides(context, path + "shift", &trigger->modifiers[1]));
        VMDB_TRY(ReadSides(context, path + "alt", &trigger->modifiers[2]));
        VMDB_TRY(ReadSides(context, path + "gui", &trigger->modifiers[3]));
    }
    VMDB_TRY(ReadLED(context, path + "numLock", &trigger->leds.numLock));
    VMDB_TRY(ReadLED(context, path + "capsLock", &trigger->leds.capsLock));
    VMDB_TRY(ReadLED(context, path + "scrollLock", &trigger->leds.scrollLock));
    VMDB_TRY(ReadUsage(context, path + "usagePage", path + "usageCode", &trigger->usage));
    VMDB_TRY(Vmdb_GetBool(context, path + "allowDelayMods", &mayWait));
    trigger->modifiersMayWait = mayWait ? MayWait::Yes : MayWait::No;
    return ReadDevice(context, path + "triggerDevice", &trigger->device);
}

VmdbError ReadModifiers(VmdbCtx* context, const std::string& path, uint8_t* modifiers) {
    constexpr const char* kNames[] = {"lControl", "lShift", "lAlt", "lGui",
                                      "rControl", "rShift", "rAlt", "rGui"};
    *modifiers = 0;
    for (size_t i = 0; i < std::size(kNames); i++) {
        bool isDown = false;
        VMDB_TRY(Vmdb_GetBool(context, path + kNames[i], &isDown));
        *modifiers |= static_cast<uint8_t>(isDown << i);
    }
    return VMDB_SUCCESS;
}

VmdbError AddKeys(VmdbCtx* context, const std::string& path, const Trigger& trigger,
                  const std::string& action) {
    uint8_t modifiers = 0;
    uint32_t usage = 0;
    VMDB_TRY(ReadModifiers(context, path, &modifiers));
    VMDB_TRY(ReadUsage(context, path + "usagePage", path + "usageCode", &usage));
    if (action == "sendGuestKeys") {
        AddGuestKeys(trigger, modifiers, usage);
        return VMDB_SUCCESS;
    }
    bool ungrabFirst = false;
    VMDB_TRY(Vmdb_GetBool(context, path + "ungrabFirst", &ungrabFirst));
    // The host's own keys don't make the guest's wait.
    Trigger atOnce = trigger;
    atOnce.modifiersMayWait = MayWait::No;
    Keep(MKSHostKey_Add(trigger, modifiers, usage,
                        ungrabFirst ? MKSUngrabFirst::Yes : MKSUngrabFirst::No),
         atOnce);
    return VMDB_SUCCESS;
}

VmdbError AddBinding(VmdbCtx* context, const std::string& binding) {
    std::string action;
    Trigger trigger;
    VMDB_TRY(Vmdb_Get(context, binding + "action", &action));
    VMDB_TRY(ReadTrigger(context, binding + "keyBinding/", &trigger));
    if (action == "sendGuestKeys" || action == "sendHostKeys") {
        return AddKeys(context, binding + "action/" + action + "/", trigger, action);
    }
    if (action == "notifyUI") {
        int32_t id = 0;
        VMDB_TRY(Vmdb_GetInt(context, binding + "action/notifyUI", &id));
        AddCallback(trigger, [id] {
            QEVVmdb_Publish("MKSKeyBindingMgrNotifyUICallback", [id](VmdbCtx* where) {
                return Vmdb_SetInt(where, "mks/keyboard/notifyUIEvent", id);
            });
        });
    } else if (action == "setQuote") {
        MKSQuote_Enable(trigger.modifiers, trigger.usage);
    } else {
        Log("MKSKeyBindingMgr: A key binding without a known action is left out.\n");
    }
    return VMDB_SUCCESS;
}

VmdbError AddListedRenaming(VmdbCtx* context, const std::string& path) {
    Renaming renaming = {};
    VMDB_TRY(ReadDevice(context, path + "triggerDevice", &renaming.device));
    VMDB_TRY(ReadUsage(context, path + "fromUsagePage", path + "fromUsageCode", &renaming.from));
    VMDB_TRY(ReadUsage(context, path + "toUsagePage", path + "toUsageCode", &renaming.to));
    AddRenaming(renaming);
    return VMDB_SUCCESS;
}

// False when none are listed.
bool AddListed() {
    const std::unique_ptr<VmdbCtx> context = MKSVmdb_AllocCtx();
    if (context == nullptr) {
        return false;
    }
    const std::vector<std::string> bindings =
        MKSVmdb_ListElements(context.get(), "keyboard/keyBindings/#");
    const std::vector<std::string> renamings =
        MKSVmdb_ListElements(context.get(), "keyboard/oneToOneKeyBindings/#");
    VmdbError error = VMDB_SUCCESS;
    for (size_t i = 0; i < bindings.size() && error >= 0; i++) {
        error = AddBinding(context.get(), bindings[i]);
    }
    for (size_t i = 0; i < renamings.size() && error >= 0; i++) {
        error = AddListedRenaming(context.get(), renamings[i]);
    }
    if (error < 0) {
        QEVVmdb_LogFailure("MKSKeyBindingMgrBuildBindingList", error);
    }
    return !bindings.empty() || !renamings.empty();
}

// ---- The usual bindings ------------------------------------------------------------------------

Trigger WithHotkey(uint32_t usage, MKSLEDCondition numLock = MKSLEDCondition::Any) {
    Trigger trigger;
    trigger.usage = usage;
    trigger.modifiers = MKS_GetHotkeyCombination();
    trigger.leds.numLock = numLock;
    return trigger;
}

void AddBuiltIn() {
    if (mks.config.keyboardSwapAltKey) {
        for (const auto& [alt, gui] : {std::pair(MKSUsage_Modifier(2), kMKSKeyLeftGUI),
                                       std::pair(kMKSKeyRightAlt, kMKSKeyRightGUI)}) {
            AddRenaming({MKSInputKind::Keyboard, alt, gui});
            AddRenaming({MKSInputKind::Keyboard, gui, alt});
        }
    }
    MKSQuote_Enable(MKS_GetHotkeyCombination(), kSpace);
    if (!mksHotkeySwitches.disableInsert) {
        AddGuestKeys(WithHotkey(kInsert), kCtrlAlt, kDelete);
        AddGuestKeys(WithHotkey(kKeypad0, MKSLEDCondition::Off), kCtrlAlt, kKeypadDelete);
    }
    if (!mksHotkeySwitches.disableDelete) {
        AddGuestKeys(WithHotkey(kDelete), kCtrlAlt, kDelete);
        AddGuestKeys(WithHotkey(kKeypadDelete, MKSLEDCondition::Off), kCtrlAlt, kKeypadDelete);
    }
    if (!mksHotkeySwitches.disableEscape && mks.grabPrefs.allowKeyboardUngrab) {
        AddCallback(WithHotkey(kEscape), [] { MKS_Ungrab(MKSUngrab::Hard); });
    }
}

void ToggleRecording() {
    bool& isRecording = GetManager().isRecording;
    isRecording = !isRecording;
    MKSRenderRecord_Request(isRecording ? MKSRecordRequest::Start : MKSRecordRequest::Close);
}

void AddConfigured() {
    if (mks.config.recordToggle) {
        AddCallback(WithHotkey(kMinus), ToggleRecording);
    }
    if (mks.config.keyboardSuppressNumlocks) {
        AddRenaming({MKSInputKind::Keyboard, kMKSKeyNumLock, 0});
    }
    if (mks.config.keyboardEnableHotkeyNumlockBinding) {
        Trigger trigger = WithHotkey(kN);
        trigger.modifiersMayWait = MayWait::Yes;
        AddGuestKeys(trigger, 0, kMKSKeyNumLock);
    }
}

// ---- Changes -----------------------------------------------------------------------------------

VmdbError ReadBindings(VmdbCtx*) {
    if (std::exchange(GetManager().isBuiltIn, false)) {
        MKSHostKey_StopHookedKeys();
    }
    Clear();
    AddListed();
    AddConfigured();
    UpdateWaiting();
    return VMDB_SUCCESS;
}

VmdbError ReadEatenKeys(VmdbCtx* context) {
    uint8_t modifiers = 0;
    const VmdbError error = ReadModifiers(context, "keyboard/eatKeys/", &modifiers);
    MKSKeyDelayer_SetEatMask(error < 0 ? uint8_t{0} : modifiers);
    return error;
}

void OnBindings(void*, std::span<const VmdbUpdate>) {
    MKSVmdb_Handle("MKSKeyBindingMgrBindingsChanged", ReadBindings);
}
void OnEatenKeys(void*, std::span<const VmdbUpdate>) {
    MKSVmdb_Handle("MKSKeyBindingMgrEatKeysChangedLocked", ReadEatenKeys);
}

// ---- The module --------------------------------------------------------------------------------

VmdbError Watch() {
    constexpr uint32_t kFlags = VMDB_CB_SUBTREE | VMDB_CB_UPDATES;
    VMDB_TRY(MKSVmdb_Watch("keyboard/keyBindings/#", kFlags, OnBindings));
    VMDB_TRY(MKSVmdb_Watch("keyboard/oneToOneKeyBindings/#", kFlags, OnBindings));
    return MKSVmdb_Watch("keyboard/eatKeys", kFlags, OnEatenKeys);
}

bool PowerOn() {
    MKS_Log(1, "MKSKeyBindingMgr: Powering on MKSKeyBindingMgr\n");
    if (const VmdbError error = Watch(); error < 0) {
        QEVVmdb_LogFailure("MKSKeyBindingMgr_PowerOn", error);
        return false;
    }
    Manager& manager = GetManager();
    manager = {.isPoweredOn = true};
    MKSVmdb_Handle("MKSKeyBindingMgrEatKeysChangedLocked", ReadEatenKeys);
    manager.isBuiltIn = !AddListed();
    if (manager.isBuiltIn) {
        MKSHostKey_StartHookedKeys();
        AddBuiltIn();
    }
    AddConfigured();
    UpdateWaiting();
    return true;
}

void PowerOff() {
    Manager& manager = GetManager();
    if (manager.isPoweredOn) {
        if (manager.isBuiltIn) {
            MKSHostKey_StopHookedKeys();
        }
        Clear();
        manager = {};
    }
}

MKS_MODULE_ROW(25, "MKSKeyBindingMgr", .powerOn = PowerOn, .powerOff = PowerOff);

}  // namespace

void MKSKeyBindingMgrRebuild() {
    if (!GetManager().isPoweredOn) {
        return;
    }
    Clear();
    if (GetManager().isBuiltIn) {
        MKSHostKey_LoadHookedKeys();
        AddBuiltIn();
    } else {
        AddListed();
    }
    AddConfigured();
    UpdateWaiting();
}

void MKSKeyBindingMgrUpdateDelayableMods() {
    if (GetManager().isPoweredOn) {
        UpdateWaiting();
    }
}
