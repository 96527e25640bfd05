// Options: settings that the guest's tools and the host share, and the guest's clock.
//
// An application asks for all options, and is from then on told of each change. Most are kept in
// the machine's configuration.
#include <algorithm>
#include <cstdlib>
#include <utility>

#include "lib/config/configDB.h"
#include "lib/config/preference.h"
#include "lib/lock/userLock.h"
#include "lib/log/guestLog.h"
#include "lib/string/strUtil.h"
#include "management/tools/toolsInt.h"
#include "qev/main/config/policyQEV.h"
#include "qev/main/device/device.h"
#include "qev/vmdb/qevVmdb.h"
#include "zorad/modules/Tools.h"

namespace {

constexpr char kSetOption[] = "Set_Option ";

// ---- Values ------------------------------------------------------------------------------------

std::string FromBool(bool value) { return value ? "1" : "0"; }

std::string GetFlag(const char* key, bool defaultValue) {
    return FromBool(ConfigDB_GetBool(defaultValue, "%s", key));
}
void SetFlag(const char* key, const std::string& value, const char* caller) {
    if (const std::optional<bool> flag = ToolsParseBool(value, caller)) {
        ConfigDB_SetBool(*flag, "%s", key);
        ToolsSaveConfig();
    }
}

std::string GetNumber(const char* key) { return std::to_string(ConfigDB_GetInt32(0, "%s", key)); }
// Takes the number that the text begins with.
void SetNumber(const char* key, const std::string& value) {
    ConfigDB_SetInt32(static_cast<int32_t>(strtol(value.c_str(), nullptr, 10)), "%s", key);
    ToolsSaveConfig();
}

// Sets a setting together with the field that clients see.
void SetPublished(bool ToolsFields::*field, const char* key, bool value) {
    Tools_ChangeFields(
        [&](ToolsFields* fields) { return std::exchange(fields->*field, value) != value; });
    ConfigDB_SetBool(value, "%s", key);
    ToolsSaveConfig();
}
void SetPublished(bool ToolsFields::*field, const char* key, const std::string& value,
                  const char* caller) {
    if (const std::optional<bool> flag = ToolsParseBool(value, caller)) {
        SetPublished(field, key, *flag);
    }
}

// Without a setting of its own the machine takes the user's preference over.
std::string GetSyncTime() {
    constexpr char kKey[] = "tools.syncTime";
    if (ConfigDB_NotSet(kKey)) {
        SetPublished(&ToolsFields::toolsSyncTime, kKey, Preference_GetBool(false, "pref.syncTime"));
    }
    return GetFlag(kKey, false);
}

std::string GetCopyPaste() {
    return FromBool(PolicyQEV_IsCopyPasteAllowed() && !GuestIsolation_IsDisabled("copy") &&
                    !GuestIsolation_IsDisabled("paste"));
}

std::string GetEnableDnD() {
    const RecLockScope lock(Device_GetDefaultLock());
    return FromBool(PolicyQEV_IsDragDropAllowed() && toolsState.device != nullptr &&
                    Tools_GetFields(toolsState.device)->dndModuleEnabled);
}
void SetEnableDnD(const std::string& value) {
    const std::optional<bool> on = ToolsParseBool(value, "ToolsSetEnableDnD");
    if (!on) {
        return;
    }
    QEVVmdb_Publish("ToolsSetEnableDnD", [&](VmdbCtx* context) {
        return Vmdb_SetBool(context, "qev/dnd/cap/dndEnable", *on);
    });
    Tools_ChangeFields(
        [&](ToolsFields* fields) { return std::exchange(fields->dndModuleEnabled, *on) != *on; });
}

bool IsPublished(const char* path, const char* caller) {
    bool value = false;
    QEVVmdb_Publish(caller, [&](VmdbCtx* context) { return Vmdb_GetBool(context, path, &value); });
    return value;
}

// Whether the guest maps the root of the shared folders: 0 no, 1 yes, 2 as soon as there are any.
std::string GetMapRootHgfsShare() {
    if (!IsPublished("qev/cfgState/val/hgfsUsability/mapRootShare", "ToolsGetMapRootHgfsShare")) {
        return "0";
    }
    return IsPublished("qev/guestTools/currentStatus/hgfsEnabled", "ToolsGetMapRootHgfsShare")
               ? "1"
               : "2";
}

std::string GetStartupSync(const char* key, bool defaultValue, const char* alsoAllowed) {
    return FromBool(ConfigDB_GetBool(defaultValue, "%s", key) &&
                    ConfigDB_GetBool(true, "time.synchronize.allow") &&
                    ConfigDB_GetBool(true, "%s", alsoAllowed));
}

constexpr char kPercentCorrection[] = "time.synchronize.tools.percentCorrection";

// Older machines have it under another name.
std::string GetPercentCorrection() {
    return GetNumber(ConfigDB_NotSet(kPercentCorrection) ? "tools.syncTime.percentCorrection"
                                                         : kPercentCorrection);
}

// ---- The options -------------------------------------------------------------------------------

struct Option {
    const char* name;
    std::string (*get)();
    void (*set)(const std::string& value);  // null: nobody can
    bool guestMaySet;
};

#define SCRIPT_OPTION(field, name)                                                     \
    {                                                                                  \
        "toolScripts." #field, [] { return GetFlag("toolScripts." #field, true); },    \
            [](const std::string& value) {                                             \
                SetPublished(&ToolsFields::field, "toolScripts." #field, value, name); \
            },                                                                         \
            true                                                                       \
    }

const Option kOptions[] = {
    {"synctime", GetSyncTime,
     [](const std::string& value) {
         SetPublished(&ToolsFields::toolsSyncTime, "tools.syncTime", value, "ToolsSetSyncTime");
     },
     true},
    {"copypaste", GetCopyPaste, nullptr, false},
    {"autohide", [] { return std::string("0"); }, nullptr, false},
    {"broadcastIP", [] { return GetFlag("tools.broadcastIP", true); },
     [](const std::string& value) { SetFlag("tools.broadcastIP", value, "ToolsSetBroadcastIP"); },
     true},
    {"enableDnD", GetEnableDnD, SetEnableDnD, false},
    {"synctime.period", [] { return GetNumber("tools.syncTime.period"); },
     [](const std::string& value) { SetNumber("tools.syncTime.period", value); }, false},
    {"time.synchronize.tools.enable", [] { return GetFlag("time.synchronize.tools.enable", true); },
     [](const std::string& value) { SetNumber("time.synchronize.tools.enable", value); }, true},
    {"time.synchronize.guest.resync",
     [] { return GetFlag("time.synchronize.guest.resync", false); },
     [](const std::string& value) {
         SetFlag("time.synchronize.guest.resync", value, "ToolsSetSyncTimeGuestResync");
     },
     true},
    {"time.synchronize.guest.resync.timeout",
     [] { return GetNumber("time.synchronize.guest.resync.timeout"); },
     [](const std::string& value) {
         uint32_t number;
         if (StrUtil_ParseUint32(&number, value)) {
             ConfigDB_SetInt32(static_cast<int32_t>(number),
                               "time.synchronize.guest.resync.timeout");
             ToolsSaveConfig();
         }
     },
     true},
    {"time.synchronize.tools.startup.backward",
     [] {
         return GetStartupSync("time.synchronize.tools.startup.backward", false,
                               "time.synchronize.allow.backward");
     },
     [](const std::string& value) {
         SetFlag("time.synchronize.tools.startup.backward", value,
                 "ToolsSetSyncTimeStartupBackward");
     },
     true},
    {"time.synchronize.tools.startup",
     [] {
         return GetStartupSync("time.synchronize.tools.startup", true, "time.synchronize.allow");
     },
     [](const std::string& value) { SetNumber("time.synchronize.tools.startup", value); }, true},
    SCRIPT_OPTION(afterPowerOn, "ToolsSetScriptsAfterPowerOn"),
    SCRIPT_OPTION(beforePowerOff, "ToolsSetScriptsBeforePowerOff"),
    SCRIPT_OPTION(afterResume, "ToolsSetScriptsAfterResume"),
    SCRIPT_OPTION(beforeSuspend, "ToolsSetScriptsBeforeSuspend"),
    {"time.synchronize.tools.slewCorrection",
     [] { return GetFlag("time.synchronize.tools.slewCorrection", true); },
     [](const std::string& value) {
         SetFlag("time.synchronize.tools.slewCorrection", value, "ToolsSetSyncTimeSlewCorrection");
     },
     true},
    {kPercentCorrection, GetPercentCorrection,
     [](const std::string& value) {
         int32_t number;
         if (StrUtil_ParseInt32(&number, value)) {
             ConfigDB_SetInt32(number, kPercentCorrection);
             ToolsSaveConfig();
         }
     },
     true},
    {"mapRootHgfsShare", GetMapRootHgfsShare, nullptr, false},
    {"linkRootHgfsShare",
     [] {
         return FromBool(IsPublished("qev/cfgState/val/hgfsUsability/linkRootShare",
                                     "ToolsGetLinkRootHgfsShare"));
     },
     nullptr, false},
    {"enableMessageBusTunnel", [] { return GetFlag("messageBus.tunnelEnabled", false); },
     [](const std::string& value) {
         SetPublished(&ToolsFields::messageBusTunnelEnabled, "messageBus.tunnelEnabled", value,
                      "ToolsSetEnableMessageBusTunnel");
     },
     false},
};
#undef SCRIPT_OPTION

const Option* FindOption(std::string_view name) {
    const auto* const found = std::ranges::find(kOptions, name, &Option::name);
    return found == std::end(kOptions) ? nullptr : found;
}

// ---- Telling the applications ------------------------------------------------------------------

void SendOption(const std::string& name, const std::string& value, const std::string& application) {
    const bool isTime = name.starts_with("synctime") || name.starts_with("time.synchronize");
    if (isTime && !ConfigDB_GetBool(true, "time.synchronize.allow")) {
        return;
    }
    const std::string prefix = kSetOption + name + ' ';
    if (name == "synctime") {  // an older value that is still waiting is of no use
        GuestRpc_CancelTCLOMsgByPrefix(application, prefix);
    }
    GuestRpc_SendTCLOMsg(application, prefix + value);
}

void Broadcast(const std::string& name, const std::string& value) {
    for (const std::string& application : toolsState.optionListeners) {
        SendOption(name, value, application);
    }
}

// ---- What the guest asks -----------------------------------------------------------------------

bool SetOptionForGuest(void*, const GuestRpcChannelInfo&, std::string_view arguments,
                       std::string* reply) {
    size_t position = 0;
    const std::optional<std::string> name = StrUtil_NextToken(&position, arguments, " ");
    const std::optional<std::string> oldValue = StrUtil_NextToken(&position, arguments, " ");
    const std::optional<std::string> newValue = StrUtil_NextToken(&position, arguments, " ");
    if (!newValue) {
        return ToolsRefuse(reply, "3 arguments expected");
    }
    const Option* const option = FindOption(*name);
    if (option == nullptr) {
        return ToolsRefuse(reply, "Unknown option name");
    }
    if (!option->guestMaySet) {
        return ToolsRefuse(reply, "Operation not permitted");
    }
    if (option->get() != *oldValue) {
        return ToolsRefuse(reply, "Invalid old value");
    }
    option->set(*newValue);
    Broadcast(*name, *newValue);
    return true;
}

// An application wants to know the options, now and whenever they change.
bool AddOptionListener(void*, const GuestRpcChannelInfo&, std::string_view arguments,
                       std::string* reply) {
    constexpr size_t kMaxListeners = 16;  // of which the tools have three
    constexpr size_t kMaxNameLength = 64;
    if (arguments.empty()) {
        return true;
    }
    auto& listeners = toolsState.optionListeners;
    const std::string application(arguments);
    const bool isKnown = std::ranges::find(listeners, application) != listeners.end();
    const bool isName =
        application.size() <= kMaxNameLength &&
        std::ranges::all_of(application, [](char c) { return c > ' ' && c <= '~'; });
    if (!isName || (!isKnown && listeners.size() == kMaxListeners)) {
        GUEST_LOG("Failed to set unified loop channel as it wasn't valid utf8 data.\n");
        return ToolsRefuse(reply, "Invalid data");
    }
    if (!isKnown) {
        listeners.push_back(application);
    }
    for (const Option& option : kOptions) {
        SendOption(option.name, option.get(), application);
    }
    return true;
}

constexpr ToolsCommand kCommands[] = {
    {GUESTRPC_UNIFIED_LOOP, "unifiedLoopDisable", "qev.capability.unified_loop", AddOptionListener},
    {GUESTRPC_SET_OPTION, "setOptionDisable", "qev.set_option", SetOptionForGuest},
};

// ---- What clients ask --------------------------------------------------------------------------

template <bool ToolsFields::*field>
bool SetScript(const char* key, bool on) {
    SetPublished(field, key, on);
    return true;
}

}  // namespace

const std::span<const ToolsCommand> toolsOptionCommands = kCommands;

const ZoradVTable_Tools _zoradvtable_Tools = {
    .SetMessageBusTunnelEnabled = {.sync =
                                       [](Device*, bool on) {
                                           Tools_SetOption("enableMessageBusTunnel", FromBool(on));
                                           return true;
                                       }},
    .SetSyncTime = {.sync =
                        [](Device*, bool on) {
                            Tools_SetOption("synctime", FromBool(on));
                            return true;
                        }},
    .SetAfterPowerOn = {.sync =
                            [](Device*, bool on) {
                                return SetScript<&ToolsFields::afterPowerOn>(
                                    "toolScripts.afterPowerOn", on);
                            }},
    .SetAfterResume = {.sync =
                           [](Device*, bool on) {
                               return SetScript<&ToolsFields::afterResume>(
                                   "toolScripts.afterResume", on);
                           }},
    .SetBeforeSuspend = {.sync =
                             [](Device*, bool on) {
                                 return SetScript<&ToolsFields::beforeSuspend>(
                                     "toolScripts.beforeSuspend", on);
                             }},
    .SetBeforePowerOff = {.sync =
                              [](Device*, bool on) {
                                  return SetScript<&ToolsFields::beforePowerOff>(
                                      "toolScripts.beforePowerOff", on);
                              }},
    .SetPendingPackage = {.sync = ToolsDeployPkg_SetPendingPackage},
    .SetUpgradePolicy = {.sync =
                             [](Device*, ToolsFields::UpgradePolicy policy) {
                                 return ToolsUpgrade_SetPolicy(policy);
                             }},
    .RefreshVersionStatus = {.sync =
                                 [](Device*) {
                                     ToolsUpgrade_RefreshStatus();
                                     return true;
                                 }},
};

std::optional<bool> ToolsParseBool(const std::string& value, const char* caller) {
    if (value == "1" || value == "0") {
        return value == "1";
    }
    GUEST_WARNING("%s: bogus value '%s'\n", caller, value.c_str());
    return std::nullopt;
}

std::optional<std::string> Tools_GetOption(const std::string& name) {
    const Option* const option = FindOption(name);
    return option != nullptr ? std::optional(option->get()) : std::nullopt;
}

void Tools_BroadcastOption(const std::string& name) {
    if (const std::optional<std::string> value = Tools_GetOption(name)) {
        const RecLockScope lock(Device_GetDefaultLock());
        Broadcast(name, *value);
    }
}

void Tools_SetOption(const std::string& name, const std::string& value) {
    Log("TOOLS received request in QEV to set option '%s' -> '%s'\n", name.c_str(), value.c_str());
    const Option* const option = FindOption(name);
    if (option == nullptr) {
        return;
    }
    const RecLockScope lock(Device_GetDefaultLock());
    if (option->set != nullptr) {
        option->set(value);
    }
    Broadcast(name, value);
}

void ToolsBroadcastIPTimer(void*) {
    SendOption("broadcastIP", *Tools_GetOption("broadcastIP"), "toolbox");
}

void Tools_SendTimeSync(bool backward) {
    constexpr uint64_t kTimeoutUs = 30'000'000;
    if (!ConfigDB_GetBool(true, "time.synchronize.allow")) {
        return;
    }
    const bool mayGoBack = backward && ConfigDB_GetBool(true, "time.synchronize.allow.backward");
    GuestRpc_SendTCLOMsg("toolbox", "Time_Synchronize " + FromBool(mayGoBack), kTimeoutUs);
}
