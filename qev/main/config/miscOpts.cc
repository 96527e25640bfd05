#include "qev/main/config/miscOpts.h"

#include <algorithm>
#include "lib/config/cfgView.h"
#include "lib/file/file.h"
#include "lib/lock/userLock.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/productState/productState.h"
#include "lib/user/msg.h"
#include "lib/zorad/zoradResult.h"
#include "qev/calls/vmdb.h"
#include "qev/calls/zorad.h"
#include "qev/main/buildType.h"
#include "qev/main/config/configDB.h"
#include "qev/main/config/configFile.h"
#include "qev/main/device/device.h"
#include "qev/main/vm.h"
#include "vmcore/qev/main/monitorControl.h"

namespace {

constexpr int32_t kHotRemoveWaitSeconds = 30;
constexpr uint32_t kProductExitingOnHalt = 4;

constexpr CfgEnumEntry kViewModes[] = {
    {"windowed", 0}, {"fullscreen", 1}, {"unity", 2}, {"none", 3}, {nullptr, -1}};
constexpr CfgEnumEntry kBuildTypes[] = {
    {"default", 0}, {"release", 1}, {"debug", 2}, {"stats", 3}, {nullptr, -1}};
constexpr CfgEnumEntry kHostLocalSwap[] = {
    {"inherit", 2}, {"disabled", 0}, {"enabled", 1}, {nullptr, -1}};

// What an absent setting counts as; a table of words has its default in its first row.
struct Nothing {};
struct PathOr {
    const char* defaultPath;
};
using Default = std::variant<Nothing, bool, int32_t, const char*, PathOr, const CfgEnumEntry*>;

// Published in this order. The keys that encrypt the machine's files aren't among them.
const struct {
    const char* key;
    Default defaultValue;
} kSettings[] = {
    {"config.version", 1},
    {"disklib.dataCacheMaxRAIOSize", -1},
    {"MemTrimRate", 30},
    {"printers.updateIntervalSecs", 60},
    {"virtualHW.version", 1},
    {"qev.hotRemoveWait", kHotRemoveWaitSeconds},
    {"cryptoState", Nothing()},
    {"deploymentPlatform", "windows"},
    {"fileSearchPath", "."},
    {"priority.grabbed", Nothing()},
    {"sched.swap.hostLocal", kHostLocalSwap},
    {"gui.lastPoweredViewMode", kViewModes},
    {"migrate.hostlog", Nothing()},
    {"policy.vm.instanceid", Nothing()},
    {"policy.vm.managedVM", "UNKNOWN"},
    {"policy.vm.mvmtid", Nothing()},
    {"proxyApps.hostPublishDirectory", Nothing()},
    {"vuzero.renamePathPrefix", Nothing()},
    {"qev.stderr", Nothing()},
    {"qev.stdin", Nothing()},
    {"qev.stdout", Nothing()},
    {"priority.ungrabbed", Nothing()},
    {"gui.viewModeAtPowerOn", kViewModes},
    {"usb.vbluetooth.startConnected", false},
    {"buslogic.noDriver", true},
    {"ctkEnabled", false},
    {"debugStub.allow", true},
    {"gui.exitAtPowerOff", false},
    {"gui.exitOnCLIHLT", false},  // true for one kind of product
    {"hpet0.present", false},
    {"inVMTeam", false},
    {"easyInstall.keepFloppy", false},
    {"monitor_control.log_vmsample", false},
    {"lsilogic.noDriver", true},
    {"proxyApps.publishToGuest", false},
    {"proxyApps.publishToHost", true},
    {"printers.enabled", false},
    {"printers.matchDefault", true},
    {"skipAntivirusCheck", false},
    {"suspend.disabled", false},
    {"templateVM", false},
    {"touchscreen.vusb.present", false},
    {"updateAgent.installed", false},
    {"chipset.useAcpiBattery", false},
    {"chipset.useApmBattery", false},
    {"qev.buildType", kBuildTypes},
    {"vm.createDate", Nothing()},
    {"workingDir", PathOr{"."}},
    {"suspend.Directory", PathOr{"."}},
    {"nvram", PathOr{"nvram"}},
    {"namespaceMgr.dbFile", PathOr{nullptr}},
    {"sched.swap.derivedName", Nothing()},
    {"readme.numFiles", 0},
};

// --- Reading ---

// In the machine's directory unless it is absolute; "." is that directory itself.
MiscOptsValue ReadPath(const std::string& key, const char* defaultPath) {
    const std::string path = ConfigDB_GetPathName(defaultPath, "%s", key.c_str()).value_or("");
    if (path.empty()) {
        return {};
    }
    const std::string directory = ConfigDB_GetConfigDir().value_or("");
    const std::string whole = File_IsFullPath(path) ? path
                              : path == "."         ? directory
                                                    : File_PathJoin(directory, path);
    if (key == "nvram" && !File_Exists(whole)) {
        return {};
    }
    return whole;
}

MiscOptsValue Read(const std::string& key, const Default& defaultValue) {
    CfgView* view = ConfigDB_GetCfgView();
    if (const bool* flag = std::get_if<bool>(&defaultValue)) {
        const bool byProduct =
            key == "gui.exitOnCLIHLT" && ProductState_IsProduct(kProductExitingOnHalt);
        return view->GetBool(*flag || byProduct, key);
    }
    if (const int32_t* number = std::get_if<int32_t>(&defaultValue)) {
        return int64_t{view->GetInt32(*number, key)};
    }
    if (const auto* words = std::get_if<const CfgEnumEntry*>(&defaultValue)) {
        return int64_t{CfgView_GetEnum(view, key, *words)};
    }
    if (const PathOr* path = std::get_if<PathOr>(&defaultValue)) {
        return ReadPath(key, path->defaultPath);
    }
    if (key == "vm.createDate") {
        return view->NotSet(key) ? MiscOptsValue() : view->GetInt64(0, key);
    }
    const char* const* text = std::get_if<const char*>(&defaultValue);
    const auto value = view->GetString(text == nullptr ? nullptr : *text, key);
    return value ? MiscOptsValue(*value) : MiscOptsValue();
}

// --- Changing ---

void Save() {
    {
        const RecLockScope lock(VM_GetLock());
        ConfigDB_WriteConfig();
    }
    MiscOpts_Put(MiscOpts_GetFields());
    QEVVmdb_LoadConfig();
}

bool SetViewMode(const char* key, MiscOptsViewMode mode) {
    CfgView* view = ConfigDB_GetCfgView();
    if (CfgView_GetEnum(view, key, kViewModes) != static_cast<int>(mode)) {
        CfgView_SetEnum(view, nullptr, key, kViewModes, static_cast<int>(mode));
        Save();
    }
    return true;
}

// --- Power-on ---

bool MiscOpts_PowerOn() {
    auto* device = new Device("MiscOpts", &Device_DefaultOps);
    device->lock = Device_GetDefaultLock();
    Device_Register(device);
    MiscOpts_Put(MiscOpts_GetFields());
    return true;
}

}  // namespace

MiscOptsFields MiscOpts_GetFields() {
    MiscOptsFields fields;
    for (const auto& [key, defaultValue] : kSettings) {
        fields.settings.emplace_back(key, Read(key, defaultValue));
    }
    // There can't be more of them than settings.
    const int32_t readmes =
        std::min(ConfigDB_GetInt32(0, "readme.numFiles"),
                 ConfigDB_Iterate([](const auto&, const auto&, int) { return true; }));
    for (int32_t i = 0; i < readmes; i++) {
        if (auto name = ConfigDB_GetString(nullptr, "readme%d.fileName", i)) {
            fields.readmeFiles.push_back(*std::move(name));
        }
    }
    if (auto key = ConfigDB_GetKeyServerKey()) {
        fields.keyServerId = std::move(key->server);
        fields.keyId = std::move(key->key);
    }
    return fields;
}

bool MiscOpts_SetViewModeAtPowerOn(MiscOptsViewMode mode) {
    return SetViewMode("gui.viewModeAtPowerOn", mode);
}

bool MiscOpts_SetLastPoweredViewMode(MiscOptsViewMode mode) {
    return SetViewMode("gui.lastPoweredViewMode", mode);
}

bool MiscOpts_EnableLogVmSample(bool enable) {
    constexpr char kKey[] = "monitor_control.log_vmsample";
    if (ConfigDB_GetBool(false, kKey) != enable) {
        MonitorControl_SetLogVMSample(enable);
        CfgView_SetBoolIfNotDefault(ConfigDB_GetCfgView(), nullptr, kKey, false, enable);
        Save();
    }
    return true;
}

bool MiscOpts_SetCtkEnabled(bool enabled) {
    CfgView_SetBoolIfNotDefault(ConfigDB_GetCfgView(), nullptr, "ctkEnabled", false, enabled);
    Save();
    return true;
}

bool MiscOpts_SetMaxHotRemoveWait(int32_t seconds, MsgList* messages) {
    if (seconds < 0) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.qev.invalidMaxHotRemoveWait)Maximum hot-remove wait time (%d) "
                       "is invalid.",
                       seconds);
        return false;
    }
    CfgView_SetIntIfNotDefault(ConfigDB_GetCfgView(), nullptr, "qev.hotRemoveWait",
                               kHotRemoveWaitSeconds, seconds);
    Save();
    return true;
}

bool MiscOpts_SetQEVBuildType(MiscOptsBuildType, MsgList* messages) {
    BuildType_RefuseLevelChange([](void*, int) {}, nullptr);
    MsgList_AppendList(messages, Msg_TakeList());
    ZoradHotPlugManager_IsBatchActive(messages);
    return false;
}

bool MiscOpts_CryptographyControl(int operation, MsgList* messages) {
    constexpr int kLastPoweredOff = 2;  // encrypt, decrypt, rekey with all its files
    constexpr int kRekey = 3;
    Zorad_ErrNotOnThisPlatform(messages);
    if (operation < 0 || operation > kRekey) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.zorad.enc.invalidOperation)Invalid cryptographic operation.");
    } else if (operation <= kLastPoweredOff) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.zorad.enc.poweredOn)The virtual machine must be powered off to "
                       "perform the requested encryption operation.");
    }
    return false;
}

POWERON_ROW(11, "MiscOpts", MiscOpts_PowerOn, nullptr);
