// Keys for the host's desktop and for the user interface.
#include "mks/input/mksHostKey.h"

#include <cstdio>
#include <string>
#include <utility>
#include <vector>

#include "lib/keyboard/hidKeymap.h"
#include "lib/log/log.h"
#include "mks/input/mksGrab.h"
#include "mks/main/mks.h"
#include "mks/main/mksGuestState.h"
#include "mks/main/mksModules.h"
#include "mks/main/mksVmdbInt.h"
#include "mks/x11/mksX.h"
#include "qev/vmdb/qevVmdb.h"

namespace {

constexpr char kKeyList[] = "uiHookedKeys/keylist";
constexpr size_t kMaxKeyList = 1000;  // bytes

// In the list, with scan codes.
constexpr int kHookAlt = 1;
constexpr int kHookControl = 2;
constexpr int kHookShift = 4;
constexpr int kHookGUI = 8;
constexpr int kHookHotkey = 0xFFFF;  // the keys that give the input back

std::vector<uint32_t>& GetHooks() {
    static std::vector<uint32_t>& hooks = *new std::vector<uint32_t>;
    return hooks;
}

// Control, Alt, Shift and GUI, each with its left key first.
constexpr int kTypingOrder[] = {0, 4, 2, 6, 1, 5, 3, 7};

void TypeOnHost(uint8_t modifiers, uint32_t usage) {
    const auto isAsked = [=](int modifier) { return (modifiers >> modifier & 1) != 0; };
    for (const int modifier : kTypingOrder) {
        if (isAsked(modifier)) {
            MKSX_InjectHostKey(MKSUsage_Modifier(modifier), true);
        }
    }
    MKSX_InjectHostKey(usage, true);
    MKSX_InjectHostKey(usage, false);
    for (size_t i = std::size(kTypingOrder); i-- > 0;) {
        if (isAsked(kTypingOrder[i])) {
            MKSX_InjectHostKey(MKSUsage_Modifier(kTypingOrder[i]), false);
        }
    }
}

MKSModifierCombination GetCombination(int flags) {
    if (flags == kHookHotkey) {
        return MKS_GetHotkeyCombination();
    }
    constexpr uint8_t kEither = MKS_MODIFIER_LEFT | MKS_MODIFIER_RIGHT_ANY | MKS_MODIFIER_EITHER;
    const auto choose = [=](int flag) { return (flags & flag) != 0 ? kEither : uint8_t{0}; };
    return {choose(kHookControl), choose(kHookShift), choose(kHookAlt), choose(kHookGUI)};
}

void ReportPressed(int key, int flags) {
    char text[32];
    snprintf(text, sizeof text, "%#x,%#x", static_cast<unsigned>(key),
             static_cast<unsigned>(flags));
    QEVVmdb_Publish("MKSHostKey_ReportPressed", [&](VmdbCtx* context) {
        return Vmdb_Set(context, "mks/uiHookedKeys/pressed", text);
    });
}

void RemoveHooks() {
    for (const uint32_t handle : std::exchange(GetHooks(), {})) {
        MKSRemapper_Remove(handle);
    }
}

void AddHook(const std::string& pair) {
    int key = 0;
    int flags = 0;
    if (sscanf(pair.c_str(), "%i,%i", &key, &flags) != 2) {
        Log("KHBKL: Unable to parse keystring at: '%s'\n", pair.c_str());
        return;
    }
    GetHooks().push_back(
        MKSRemapper_AddHook({.usage = HIDKeymap_ScancodeToUsage(static_cast<uint32_t>(key)),
                             .modifiers = GetCombination(flags)},
                            MKSKeyToGuest::Hidden, [=] { ReportPressed(key, flags); }));
}

void OnKeyList(void*, std::span<const VmdbUpdate>) {
    MKSVmdb_Handle("MKSHostKey_LoadHookedKeys", [](VmdbCtx*) {
        MKSKeyBindingMgrRebuild();
        return VMDB_SUCCESS;
    });
}

void PowerOn() { MKS_Log(1, "MKSHostKey: Powering on MKSHostKey\n"); }

MKS_MODULE_ROW(6, "MKSHostKey", .powerOn = PowerOn);

}  // namespace

uint32_t MKSHostKey_Add(const MKSKeyTrigger& trigger, uint8_t modifiers, uint32_t usage,
                        MKSUngrabFirst ungrabFirst) {
    return MKSRemapper_AddHook(trigger, MKSKeyToGuest::Hidden, [=] {
        if (ungrabFirst == MKSUngrabFirst::Yes) {
            MKS_Ungrab(MKSUngrab::Hard);
        }
        if (!mks.config.requireUngrabToInjectHostKeys || !MKS_IsGrabbed()) {
            TypeOnHost(modifiers, usage);
        }
    });
}

bool MKSHostKey_StartHookedKeys() {
    const VmdbError error = MKSVmdb_Watch(kKeyList, VMDB_CB_UPDATES, OnKeyList);
    if (error < 0) {
        Warning("Vmdb_RegisterCallback(keylist) failed: %d\n", error);
        return false;
    }
    MKSHostKey_LoadHookedKeys();
    return true;
}

void MKSHostKey_StopHookedKeys() {
    MKSVmdb_Unwatch(kKeyList, OnKeyList);
    RemoveHooks();
}

void MKSHostKey_LoadHookedKeys() {
    RemoveHooks();
    const std::unique_ptr<VmdbCtx> context = MKSVmdb_AllocCtx();
    std::string list;
    if (context == nullptr || Vmdb_Get(context.get(), kKeyList, &list) < 0 ||
        list.size() > kMaxKeyList) {
        Warning("Unable to get keylist\n");
        return;
    }
    for (size_t at = 0; at < list.size();) {
        const size_t end = std::min(list.find(';', at), list.size());
        if (end != at) {
            AddHook(list.substr(at, end - at));
        }
        at = end + 1;
    }
}
