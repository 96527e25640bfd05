// Settings of the machine that belong to no device, as management clients see and change them: the
// module "MiscOpts". The changing operations write the machine's file and publish the fields and
// the configuration again; a setting that equals its default is removed from the file.
#include <algorithm>

#include "lib/config/cfgView.h"
#include "lib/file/file.h"
#include "lib/lock/userLock.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/productState/productState.h"
#include "lib/user/msg.h"
#include "lib/zorad/zoradResult.h"
#include "qev/calls/vcpus.h"
#include "qev/calls/zorad.h"
#include "qev/main/buildType.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/config/settingNames.h"
#include "qev/main/device/device.h"
#include "qev/main/powerCycle.h"
#include "qev/main/vm.h"
#include "qev/zorad/hotPlugManager.h"
#include "zorad/modules/MiscOpts.h"

namespace {

constexpr int32_t kHotRemoveWaitSeconds = 30;
constexpr uint32_t kProductExitingOnHalt = 4;

constexpr char kHotRemoveWaitKey[] = "qev.hotRemoveWait";
constexpr char kLastPoweredKey[] = "gui.lastPoweredViewMode";
constexpr char kAtPowerOnKey[] = "gui.viewModeAtPowerOn";
constexpr char kLogVmSampleKey[] = "monitor_control.log_vmsample";
constexpr char kCtkKey[] = "ctkEnabled";

using ViewMode = MiscOptsFields::ViewMode;

constexpr CfgEnumEntry kViewModes[] = {{"windowed", MiscOptsFields::VIEW_MODE_CONSOLE_WINDOWED},
                                       {"fullscreen", MiscOptsFields::VIEW_MODE_CONSOLE_FULLSCREEN},
                                       {"unity", MiscOptsFields::VIEW_MODE_UNITY},
                                       {"none", MiscOptsFields::VIEW_MODE_NONE},
                                       {nullptr, -1}};
constexpr CfgEnumEntry kBuildTypes[] = {{"default", MiscOptsFields::QEV_BUILD_TYPE_DEFAULT},
                                        {"release", MiscOptsFields::QEV_BUILD_TYPE_RELEASE},
                                        {"debug", MiscOptsFields::QEV_BUILD_TYPE_DEBUG},
                                        {"stats", MiscOptsFields::QEV_BUILD_TYPE_STATS},
                                        {nullptr, -1}};
constexpr CfgEnumEntry kHostLocalSwap[] = {{"inherit", MiscOptsFields::HOST_LOCAL_SWAP_INHERIT},
                                           {"disabled", MiscOptsFields::HOST_LOCAL_SWAP_DISABLED},
                                           {"enabled", MiscOptsFields::HOST_LOCAL_SWAP_ENABLED},
                                           {nullptr, -1}};

// --- Reading ---

ViewMode GetViewMode(const char* key) {
    return static_cast<ViewMode>(CfgView_GetEnum(ConfigDB_GetCfgView(), key, kViewModes));
}

// In the machine's directory unless it is absolute; "." is that directory itself.
std::optional<std::string> ReadPath(const char* key, const char* defaultPath) {
    std::string path = ConfigDB_GetPathName(defaultPath, "%s", key).value_or("");
    if (path.empty() && defaultPath != nullptr) {
        path = defaultPath;  // others treat an empty name as none, too
    }
    if (path.empty()) {
        return {};
    }
    const std::string directory = ConfigDB_GetConfigDir().value_or("");
    return File_IsFullPath(path) ? path : path == "." ? directory : File_PathJoin(directory, path);
}

std::optional<std::string> ReadNvramPath() {
    const std::optional<std::string> path = ReadPath("nvram", "nvram");
    return path && File_Exists(*path) ? path : std::nullopt;
}

std::vector<std::string> ReadReadmes() {
    std::vector<std::string> files;
    // There can't be more of them than settings.
    const int32_t count =
        std::min(ConfigDB_GetInt32(0, "readme.numFiles"),
                 ConfigDB_Iterate([](const auto&, const auto&, int) { return true; }));
    for (int32_t i = 0; i < count; i++) {
        if (auto name = ConfigDB_GetString(nullptr, "readme%d.fileName", i)) {
            files.push_back(*std::move(name));
        }
    }
    return files;
}

// The keys that encrypt the machine's files aren't read.
void FieldsGet(Device*, MiscOptsFields* fields) {
    CfgView* const view = ConfigDB_GetCfgView();
    const auto key = ConfigDB_GetKeyServerKey();
    const auto text = [&](const char* name) { return view->GetString(nullptr, name); };
    *fields = {
        .configVersion = view->GetInt32(1, "config.version"),
        .dataCacheMaxRAIOSize = view->GetInt32(-1, "disklib.dataCacheMaxRAIOSize"),
        .memTrimRate = view->GetInt32(30, "MemTrimRate"),
        .printersUpdateIntervalSecs = view->GetInt32(60, "printers.updateIntervalSecs"),
        .virtualHWVersion = view->GetInt32(1, "virtualHW.version"),
        .maxHotRemoveWait = view->GetInt32(kHotRemoveWaitSeconds, kHotRemoveWaitKey),
        .createDate = view->GetInt64(0, "vm.createDate"),
        .cryptoState = text("cryptoState"),
        .deploymentPlatform = view->GetString("windows", "deploymentPlatform"),
        .fileSearchPath = view->GetString(".", "fileSearchPath"),
        .grabbed = text("priority.grabbed"),
        .keyId = key ? std::optional(key->key) : std::nullopt,
        .keyServerId = key ? std::optional(key->server) : std::nullopt,
        .lastPoweredViewMode = GetViewMode(kLastPoweredKey),
        .migrateHostlog = text("migrate.hostlog"),
        .nvramFileName = ReadNvramPath(),
        .policyInstanceid = text("policy.vm.instanceid"),
        .policyManagedVM = view->GetString("UNKNOWN", "policy.vm.managedVM"),
        .policyMvmtid = text("policy.vm.mvmtid"),
        .proxyAppsHostPublishDirectory = text("proxyApps.hostPublishDirectory"),
        .renamePathPrefix = text("vuzero.renamePathPrefix"),
        .stderrfile = text("qev.stderr"),
        .stdinfile = text("qev.stdin"),
        .stdoutfile = text("qev.stdout"),
        .suspendDirectory = ReadPath("suspend.Directory", "."),
        .ungrabbed = text("priority.ungrabbed"),
        .viewModeAtPowerOn = GetViewMode(kAtPowerOnKey),
        .workingDir = ReadPath("workingDir", "."),
        .namespaceDataFileName = ReadPath("namespaceMgr.dbFile", nullptr),
        .swapFilePath = text("sched.swap.derivedName"),
        .bluetoothStartConnected = view->GetBool(false, "usb.vbluetooth.startConnected"),
        .buslogicNeeded = view->GetBool(true, "buslogic.noDriver"),
        .ctkEnabled = view->GetBool(false, kCtkKey),
        .debugStubAllow = view->GetBool(true, "debugStub.allow"),
        .exitAtPowerOff = view->GetBool(false, "gui.exitAtPowerOff"),
        .exitOnCliHlt =
            view->GetBool(ProductState_IsProduct(kProductExitingOnHalt), "gui.exitOnCLIHLT"),
        .hpetPresent = view->GetBool(false, "hpet0.present"),
        .inVMTeam = view->GetBool(false, "inVMTeam"),
        .keepEasyInstallFloppy = view->GetBool(false, "easyInstall.keepFloppy"),
        .logVmSample = view->GetBool(false, kLogVmSampleKey),
        .lsilogicNeeded = view->GetBool(true, "lsilogic.noDriver"),
        .proxyAppsPublishToGuest = view->GetBool(false, "proxyApps.publishToGuest"),
        .proxyAppsPublishToHost = view->GetBool(true, "proxyApps.publishToHost"),
        .printersEnabled = view->GetBool(false, "printers.enabled"),
        .printersMatchDefault = view->GetBool(true, "printers.matchDefault"),
        .skipAntivirusCheck = view->GetBool(false, "skipAntivirusCheck"),
        .suspendDisabled = view->GetBool(false, "suspend.disabled"),
        .templateVM = view->GetBool(false, "templateVM"),
        .touchscreenPresent = view->GetBool(false, "touchscreen.vusb.present"),
        .updateAgentInstalled = view->GetBool(false, "updateAgent.installed"),
        .virtualACPIBattery = view->GetBool(false, "chipset.useAcpiBattery"),
        .virtualAPMBattery = view->GetBool(false, "chipset.useApmBattery"),
        .hostLocalSwap = static_cast<MiscOptsFields::HostLocalSwap>(
            CfgView_GetEnum(view, "sched.swap.hostLocal", kHostLocalSwap)),
        .qevBuildType = static_cast<MiscOptsFields::QEVBuildType>(
            CfgView_GetEnum(view, "qev.buildType", kBuildTypes)),
        .readMeInfo = {.maxFiles = view->GetInt32(0, "readme.numFiles"), .files = ReadReadmes()},
    };
}

// --- Changing ---

void Save() {
    {
        const RecLockScope lock(VM_GetLock());
        ConfigDB_WriteConfig();
    }
    MiscOpts_Publish();
}

bool SetViewMode(const char* key, ViewMode mode) {
    if (GetViewMode(key) != mode) {
        CfgView_SetEnum(ConfigDB_GetCfgView(), nullptr, key, kViewModes, mode);
        Save();
    }
    return true;
}

bool EnableLogVmSample(Device*, bool enable) {
    if (ConfigDB_GetBool(false, kLogVmSampleKey) != enable) {
        MonitorControl_SetLogVMSample(enable);
        CfgView_SetBoolIfNotDefault(ConfigDB_GetCfgView(), nullptr, kLogVmSampleKey, false, enable);
        Save();
    }
    return true;
}

bool SetCtkEnabled(Device*, bool enabled) {
    CfgView_SetBoolIfNotDefault(ConfigDB_GetCfgView(), nullptr, kCtkKey, false, enabled);
    Save();
    return true;
}

bool SetMaxHotRemoveWait(Device*, int32_t seconds) {
    if (seconds < 0) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.qev.invalidMaxHotRemoveWait)Maximum hot-remove wait time (%d) is invalid.",
            seconds);
        return false;
    }
    CfgView_SetIntIfNotDefault(ConfigDB_GetCfgView(), nullptr, kHotRemoveWaitKey,
                               kHotRemoveWaitSeconds, seconds);
    Save();
    return true;
}

// Never possible on this platform.
bool SetQEVBuildType(Device*, MiscOptsFields::QEVBuildType) {
    BuildType_RefuseLevelChange([](void*, int) {}, nullptr);
    return Zorad_RunWithMessages([](MsgList* messages) {
        ZoradHotPlugManager_IsBatchActive(messages);
        return false;
    });
}

// Nor is this.
bool CryptographyControl(Device*, MiscOptsFields::EncryptionOp operation,
                         const std::optional<std::string>&, const std::optional<std::string>&,
                         bool) {
    return Zorad_RunWithMessages([operation](MsgList* messages) {
        Zorad_ErrNotOnThisPlatform(messages);
        if (operation != MiscOptsFields::ENCRYPTION_OP_REKEY) {
            MsgList_Append(messages,
                           "@&!*@*@(msg.zorad.enc.poweredOn)The virtual machine must be powered "
                           "off to perform the requested encryption operation.");
        }
        return false;
    });
}

// --- Power-on ---

bool MiscOpts_PowerOn() {
    auto* device = new Device("MiscOpts", &Device_DefaultOps);
    device->lock = Device_GetDefaultLock();
    device->zoradClass = MiscOpts_GetZoradClass();
    Device_Register(device);
    MiscOpts_Publish();
    // Who has read it needn't read it again after each hot plug.
    if (!PowerCycle_IsRestarting()) {
        SettingNames_Warn();
    }
    return true;
}

}  // namespace

const ZoradVTable_MiscOpts _zoradvtable_MiscOpts = {
    .fieldsGet = FieldsGet,
    .CryptographyControl = {.sync = CryptographyControl},
    .SetMaxHotRemoveWait = {.sync = SetMaxHotRemoveWait},
    .SetCtkEnabled = {.sync = SetCtkEnabled},
    .SetQEVBuildType = {.sync = SetQEVBuildType},
    .EnableLogVmSample = {.sync = EnableLogVmSample},
    .SetLastPoweredViewMode = {.sync =
                                   [](Device*, ViewMode mode) {
                                       return SetViewMode(kLastPoweredKey, mode);
                                   }},
    .SetViewModeAtPowerOn = {.sync =
                                 [](Device*, ViewMode mode) {
                                     return SetViewMode(kAtPowerOnKey, mode);
                                 }},
};

POWERON_ROW(11, "MiscOpts", MiscOpts_PowerOn, nullptr);
