#include "management/tools/tools.h"

#include <algorithm>
#include <utility>

#include "lib/config/configDB.h"
#include "lib/lock/userLock.h"
#include "lib/log/guestLog.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/poll/workQueue.h"
#include "lib/user/msg.h"
#include "management/tools/backup/throttledJob.h"
#include "management/tools/backup/toolsBackup.h"
#include "management/tools/hgfs/hgfcTransportRPC.h"
#include "management/tools/toolsInt.h"
#include "mks/main/mksQEV.h"
#include "qev/calls/automation.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/device/device.h"
#include "qev/main/qev.h"
#include "qev/main/vm.h"
#include "qev/vmdb/guestCaps.h"
#include "qev/vmdb/qevVmdb.h"
#include "zorad/modules/Tools.h"

ToolsState toolsState;

namespace {

// ---- Sub-modules -------------------------------------------------------------------------------

#define WEAK_MODULE(name) extern "C" const ToolsSubModule toolsModule_##name __attribute__((weak));
TOOLS_MODULES(WEAK_MODULE)
#undef WEAK_MODULE

struct SubModule {
    const char* name;
    const ToolsSubModule* module;  // null: nobody claims the place
};
#define NAMED_MODULE(name) {#name, &toolsModule_##name},
const SubModule kModules[] = {TOOLS_MODULES(NAMED_MODULE)};
#undef NAMED_MODULE

size_t startedModules = 0;

bool ToolsModules_Init() {
    for (; startedModules < std::size(kModules); ++startedModules) {
        const SubModule& module = kModules[startedModules];
        if (module.module == nullptr || module.module->init()) {
            continue;
        }
        if (Msg_HasPending()) {
            Msg_AppendAndPost(MsgSeverity::Error,
                              "@&!*@*@(msg.tools.modulesInitFailed)Tools module '%s' failed to "
                              "initialize.",
                              module.name);
        } else {
            Log("Tools: module '%s' failed to initialize.\n", module.name);
        }
        return false;
    }
    return true;
}

void ToolsModules_Exit() {
    while (startedModules > 0) {
        const ToolsSubModule* const module = kModules[--startedModules].module;
        if (module != nullptr && module->exit != nullptr) {
            module->exit();
        }
    }
}

void ToolsModules_Reset() {
    for (size_t i = startedModules; i > 0; --i) {
        const ToolsSubModule* const module = kModules[i - 1].module;
        if (module != nullptr && module->reset != nullptr) {
            module->reset();
        }
    }
}

// ---- The main thread ---------------------------------------------------------------------------

bool ScheduleOnMainThread(PollCallbackFn callback, void* data) {
    return Poll_Callback(PollMaskMain | PollMaskPaused, PollFlagRemoveAtPowerOff, callback, data,
                         PollRTime, 0, nullptr) == PollSuccess;
}

WorkQueue& MainThreadWork() {
    static WorkQueue& queue = *new WorkQueue("toolsWorkLock", ScheduleOnMainThread);
    return queue;
}

ThrottledJob saveConfig([] { ConfigDB_WriteConfig(); });

// ---- Applications ------------------------------------------------------------------------------

constexpr char kService[] = "toolbox";
constexpr char kUser[] = "toolbox-dnd";

void ForgetService() {
    ToolsRunningStatus_ResetCapabilities();
    toolsState.tempDirectoryVersion = 0;
    ToolsUpgrade_ServiceEnded();
    QEVVmdbGuest_SetGuestTempDirectoryVersion(0);
    VMAutomation_ReportToolsRunningState(false);
    Poll_CallbackRemoveRTime(ToolsBroadcastIPTimer, nullptr, true);
    GuestVars_Set("guestinfo.ip", "unknown", GUESTVARS_FROM_CHECKPOINT);
}

void StartService() {
    const int32_t periodS = std::max(ConfigDB_GetInt32(30, "tools.ipCheckInterval"), 1);
    Poll_CallbackRTime(ToolsBroadcastIPTimer, nullptr, int64_t{1'000'000} * periodS, true, nullptr);
}

void ForgetResolutionServer(const std::string& application) {
    const bool* const serves = toolsState.resolutionServers.Find(application);
    if (serves == nullptr || !*serves) {
        return;
    }
    MKSQEV_SetGuestCaps({.resolutionSet = false});
    Tools_ChangeFields(
        [](ToolsFields* fields) { return std::exchange(fields->guestCaps.resolutionSet, false); });
    QEVVmdb_SetResolutionSetSupported(false);
}

// The service has the guest's files whenever it runs, but the user's process must say so anew.
void ForgetFileServer(const std::string& application) {
    if (application == kUser && std::exchange(toolsState.hgfsServers.user, false)) {
        QEVVmdbGuest_SetHgfsServerChannel(application, false);
    }
}

void PublishApplication(const std::string& name, int status, bool leftCleanly) {
    Tools_ChangeFields([&](ToolsFields* fields) {
        auto& known = fields->toolsApps;
        auto found = std::ranges::find(known, name, &ToolsFields::ToolsAppInfo::name);
        if (found == known.end()) {
            found = known.insert(known.end(), {.name = name});
        }
        found->status = status;
        found->guestReported = leftCleanly;
        return true;
    });
    QEVVmdb_Publish("ToolsSetAppRunningStatusVMDB", [&](VmdbCtx* context) {
        const VmdbError error =
            Vmdb_SetInt(context, "qev/guestTools/toolsAppsRunning/" + name, status);
        return error < 0
                   ? error
                   : Vmdb_SetBool(context, "qev/guestTools/toolsAppsStatus/#" + name + "/cleanExit",
                                  leftCleanly);
    });
}

void FollowApplication(const std::string& application, int status, int oldStatus,
                       uint32_t endFlags) {
    if (application == kService) {
        ToolsRunningStatus_LogHeartbeat("AppStatus");
    }
    if (status == 0) {
        if (application == kService) {
            ForgetService();
        }
        if ((endFlags & TOOLS_APP_CHECKPOINT) == 0) {
            ForgetResolutionServer(application);
            ForgetFileServer(application);
        }
    } else if (oldStatus == 0 && application == kService) {
        StartService();
    }
    if (const std::optional<std::string> name = ToolsGetAppGenericName(application)) {
        VMAutomation_ToolsStatusCallback(*name, status != 0);
        PublishApplication(*name, status, (endFlags & TOOLS_APP_LEFT_CLEANLY) != 0);
        ToolsBackup_AppStatusChanged(*name, status);
    }
}

// ---- Reset, checkpoints, power -----------------------------------------------------------------

void Tools_Reset(Device*) {
    ToolsModules_Reset();
    toolsState.optionListeners.clear();
    ToolsRunningStatus_ResetCapabilities();
    ToolsResetDisplayCapabilities();
}

int32_t Tools_Checkpoint(CheckpointState* state, void*) {
    ToolsUpgrade_Checkpoint(state);
    if (Checkpoint_GetOperation(state) != CHECKPOINT_OPERATION_MIGRATION) {
        return CHECKPOINT_DONE;
    }
    auto status = static_cast<uint32_t>(Tools_GetRunningStatus());
    if (Checkpoint_Uint32(state, "tools.runningStatus", &status) && Checkpoint_IsRestoring()) {
        if (status <= TOOLS_SCRIPT_EXECUTING) {
            Tools_ChangeRunningStatus(static_cast<ToolsRunningStatus>(status));
        } else {
            Log("TOOLS ignore invalid runningStatus %u in checkpoint\n", status);
        }
    }
    return CHECKPOINT_DONE;
}

// The guest's clock has missed the time during which the machine was stopped.
void SynchronizeAfter(const std::string& event) {
    if (ConfigDB_GetBool(true, "time.synchronize.%s", event.c_str())) {
        Tools_SendTimeSync(ConfigDB_GetBool(false, "time.synchronize.%s.backward", event.c_str()));
    }
}

int32_t Tools_CheckpointSync(CheckpointState* state, void*) {
    const CheckpointMode mode = Checkpoint_GetMode();
    if (mode == CHECKPOINT_MODE_RESTORE_SYNC) {
        SynchronizeAfter(Checkpoint_IsResume(state) ? "resume.disk" : "restore");
    } else if (mode == CHECKPOINT_MODE_CONTINUE_SYNC) {
        if (Checkpoint_GetOperation(state) != CHECKPOINT_OPERATION_CHANGED_GROUPS) {
            SynchronizeAfter("continue");
        }
        Tools_RunOnMainThread(HgfcTransport_ResendPostponed);
    }
    return CHECKPOINT_DONE;
}

template <typename Function>
void ForEachCommand(Function function) {
    for (const auto& commands : {toolsCapabilityCommands, toolsOptionCommands,
                                 toolsGuestRequestCommands, toolsUpgradeCommands}) {
        std::ranges::for_each(commands, function);
    }
}

void Tools_PowerOff(Device* device) {
    ForEachCommand([](const ToolsCommand& command) { GuestRpc_UnregisterCommand(command.row); });
    MainThreadWork().Flush();
    ToolsRunningStatus_ResetCapabilities();
    ToolsModules_Exit();
    ToolsUpgrade_PowerOff();
    MainThreadWork().Flush();
    saveConfig.Finish();
    {
        const RecLockScope lock(device->lock);
        toolsState = {};
    }
    Device_DefaultPowerOff(device);
}

constexpr DeviceOps kDeviceOps = {.powerOff = Tools_PowerOff, .reset = Tools_Reset};
constexpr CheckpointGroupOps kCheckpointOps = {.checkpoint = Tools_Checkpoint,
                                               .sync = Tools_CheckpointSync};

ToolsFields::UpgradePolicy GetUpgradePolicy() {
    constexpr const char* kPolicies[] = {"useGlobal", "manual", "upgradeAtPowerCycle", nullptr};
    const std::string policy = *ConfigDB_GetEnum(kPolicies[0], kPolicies, "tools.upgrade.policy");
    return policy == kPolicies[1]   ? ToolsFields::TOOLS_UPGRADE_MANUAL
           : policy == kPolicies[2] ? ToolsFields::TOOLS_UPGRADE_AT_POWERCYCLE
                                    : ToolsFields::TOOLS_UPGRADE_USE_GLOBAL;
}

bool InitFields(ToolsFields* fields) {
    constexpr int32_t kUnknownVersionStatus = 9;
    fields->versionStatus = kUnknownVersionStatus;
    fields->version = -1;
    fields->installType = -1;
    fields->toolsDesktopAutolock = ConfigDB_GetBool(false, "tools.guest.desktop.autolock");
    fields->messageBusTunnelEnabled = ConfigDB_GetBool(false, "messageBus.tunnelEnabled");
    fields->toolsSyncTime = ConfigDB_GetBool(false, "tools.syncTime");
    fields->afterPowerOn = ConfigDB_GetBool(true, "toolScripts.afterPowerOn");
    fields->afterResume = ConfigDB_GetBool(true, "toolScripts.afterResume");
    fields->beforeSuspend = ConfigDB_GetBool(true, "toolScripts.beforeSuspend");
    fields->beforePowerOff = ConfigDB_GetBool(true, "toolScripts.beforePowerOff");
    fields->upgradePolicy = GetUpgradePolicy();
    return true;
}

bool Tools_PowerOn() {
    MainThreadWork().Clear();  // of the applications that went with the last machine
    if (!QEVVmdb_Publish("ToolsVmdbInit", [](VmdbCtx* context) {
            return Vmdb_SetULong(context, "guest/guestInfo/stats/uptime", 1);
        })) {
        return false;
    }
    auto* const device = new Device("Tools", &kDeviceOps);
    device->lock = Device_GetDefaultLock();
    device->checkpointOps = &kCheckpointOps;
    device->zoradClass = Tools_GetZoradClass();
    Device_Register(device);
    toolsState = {.device = device};
    Tools_ChangeFields(InitFields);
    ForEachCommand([](const ToolsCommand& command) {
        GuestRpc_RegisterCommandEx(command.row, command.isolation, command.name, command.handler,
                                   nullptr, command.access);
    });
    if (!ToolsModules_Init()) {
        return false;
    }
    ToolsUpgrade_PowerOn();
    ToolsResetDisplayCapabilities();
    if (qevState.toolsSoftPowerOn.exchange(false)) {
        ToolsRunningStatus_RequestStateChange(
            Checkpoint_IsRestoring() ? TOOLS_RESUME : TOOLS_POWER_ON, nullptr, nullptr);
    }
    return true;
}

}  // namespace

POWERON_ROW(120, "Tools", Tools_PowerOn, nullptr);

// ---- For everybody -----------------------------------------------------------------------------

void Tools_ChangeFields(const std::function<bool(ToolsFields*)>& change) {
    const RecLockScope lock(Device_GetDefaultLock());
    if (toolsState.device != nullptr) {
        Tools_PutIf(toolsState.device, change(Tools_GetFields(toolsState.device)));
    }
}

void Tools_RunOnMainThread(std::function<void()> work) { MainThreadWork().Post(std::move(work)); }

void ToolsSaveConfig() { saveConfig.Request(); }

std::optional<std::string> ToolsGetAppGenericName(std::string_view application) {
    constexpr std::pair<std::string_view, const char*> kNames[] = {
        {kService, "daemon"},           {"toolbox-ui", "ui"}, {kUser, "userProc"},
        {"tools-upgrader", "upgrader"}, {"tools-sso", "sso"}, {"tools-hgfs", "hgfs"},
    };
    for (const auto& [known, name] : kNames) {
        if (known == application) {
            return name;
        }
    }
    if (application == "vdiagent") {
        GUEST_LOG("%s: vdiagent status not set\n", __func__);
    } else {
        GUEST_WARNING("%s: Unknown app name '%.*s'\n", __func__,
                      static_cast<int>(application.size()), application.data());
    }
    return std::nullopt;
}

bool Tools_GetAppStatus(const std::string& application, int* status, bool* leftCleanly) {
    const std::optional<std::string> name = ToolsGetAppGenericName(application);
    const RecLockScope lock(Device_GetDefaultLock());
    if (!name || toolsState.device == nullptr) {
        return false;
    }
    for (const auto& app : Tools_GetFields(toolsState.device)->toolsApps) {
        if (app.name == name) {
            *status = app.status;
            if (leftCleanly != nullptr) {
                *leftCleanly = app.guestReported;
            }
            return true;
        }
    }
    return false;
}

void Tools_AppChannelReady(const std::string& application) {
    if (application == kService) {
        Tools_RunOnMainThread(ToolsDeployPkg_Begin);
    }
    if (application == kUser) {
        Tools_RunOnMainThread(Tools_SetSpecialGuestShellFolders);
    }
    if (!ConfigDB_IsConfigWritable()) {
        GuestRpc_SendTCLOMsg(application, "Config_ReadOnly");
    }
}

void ToolsSetAppRunningStatusVMDB(const std::string& application, int status, int oldStatus,
                                  uint32_t endFlags) {
    if (oldStatus == 0 && status == 1) {
        GuestRpc_SendTCLOMsg(application, "Capabilities_Register");
    }
    Tools_RunOnMainThread([=] { FollowApplication(application, status, oldStatus, endFlags); });
}
