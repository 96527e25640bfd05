// The drive into which the tools' disc is inserted.
//
// A guest must see the drive empty between two discs, so there is a delay before the next one. The
// unattended installation of a guest system leaves a disc and a floppy behind, which go first.
#include <string>
#include <vector>

#include "devices/disk/disk.h"
#include "lib/config/configDB.h"
#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/poll/poll.h"
#include "lib/string/strUtil.h"
#include "lib/toolsversion/toolsImage.h"
#include "lib/user/msg.h"
#include "management/tools/guestOS.h"
#include "management/tools/install/toolInstallInt.h"
#include "management/tools/install/toolsInstallManager.h"
#include "qev/calls/vmdb.h"
#include "qev/main/config/atPowerOn.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/device/device.h"
#include "qev/vmdb/guestCaps.h"
#include "zorad/modules/Disk.h"
#include "zorad/modules/Floppy.h"
#include "zorad/modules/ToolsInstallManager.h"

namespace {

using State = ToolInstallState;

// What a drive gets back, also from the next process when this one dies: the drive is the one whose
// file has the name `kInsertedName`.
constexpr char kInsertedName[] = "toolsInstall.fileName";
constexpr char kOriginalName[] = "toolsInstall.origFileName";
constexpr char kOriginalType[] = "toolsInstall.origType";
constexpr char kOriginalStart[] = "toolsInstall.origStartConnected";
constexpr char kOriginalClient[] = "toolsInstall.origClientDevice";

// Clients see in the drives' modules what their settings name.
void SaveDrives() {
    ConfigDB_WriteConfig();
    Disk_Publish();
    Floppy_Publish();
}

void ForgetOriginal() {
    for (const char* key :
         {kInsertedName, kOriginalName, kOriginalType, kOriginalStart, kOriginalClient}) {
        ConfigDB_Unset(key);
    }
}

// ---- Connecting --------------------------------------------------------------------------------

void InsertImage(void*) {
    if (toolInstall.state != State::Beginning) {
        return;  // cancelled meanwhile
    }
    ToolInstallSetState(State::Inserted);
    if (Device_ConnectByName(toolInstall.device, true) == DEVICE_CONNECT_DONE) {
        ToolInstallListenForEnd(true);
    } else {
        Log("TOOLS INSTALL failed to connect device to the Tools image. Cancelling...\n");
        ToolInstallCancel(ToolInstallDisc::Disconnect, TOOL_INSTALL_CANCELLED);
    }
}

void InsertPrevious(void*) {
    if (toolInstall.state != State::Ending) {
        return;
    }
    if (toolInstall.connected && toolInstall.clientDevice) {
        Msg_AppendAndPost(MsgSeverity::Warning,
                          "@&!*@*@(msg.gui.cannotReconnect)Unable to connect the device. This "
                          "virtual machine has %s configured as a client device. Reconnect the "
                          "device manually.\n",
                          toolInstall.device.c_str());
    } else if (toolInstall.connected &&
               Device_ConnectByName(toolInstall.device, true) != DEVICE_CONNECT_DONE) {
        Warning("TOOLS INSTALL failed to connect the original device. Ignoring...\n");
    }
    ToolInstallListenForEnd(false);
    toolInstall.arguments.clear();
    ToolInstallSetState(State::Idle);
}

// At once into a drive that was empty.
void AfterDelay(PollCallbackFn step) {
    const int32_t delayMs = GuestOS_ConfigGetInt32("toolinstall.reconnectDelayMs");
    if (toolInstall.connected && delayMs > 0) {
        Poll_CallbackRTime(step, nullptr, int64_t{1'000} * delayMs, false, nullptr);
    } else {
        step(nullptr);
    }
}

// ---- What an unattended installation leaves ----------------------------------------------------

std::string GetFile(const std::string& device) {
    const std::string name = *ConfigDB_GetString("", "%s.fileName", device.c_str());
    return name.empty() || File_IsFullPath(name)
               ? name
               : File_PathJoin(ConfigDB_GetConfigDir().value_or("."), name);
}

void Disconnect(const std::string& device) {
    if (Device_ConnectByName(device, false) != DEVICE_CONNECT_DONE) {
        Log("TOOLS INSTALL failed to disconnect %s with express install image.\n", device.c_str());
    }
}

bool EjectFloppy() {
    constexpr char kFloppy[] = "floppy0";
    constexpr char kKeep[] = "easyInstall.keepFloppy";
    const std::string file = GetFile(kFloppy);
    if (Device_Lookup(kFloppy) == nullptr ||
        ConfigDB_GetString("device", "%s.fileType", kFloppy) != "file" ||
        !file.ends_with("autoinst.flp")) {
        return false;
    }
    Disconnect(kFloppy);
    ConfigDB_SetBool(true, "%s.autodetect", kFloppy);
    ConfigDB_SetString("device", "%s.fileType", kFloppy);
    ConfigDB_SetString("", "%s.fileName", kFloppy);
    ToolInstallDeleteOwnFile(file);
    if (ConfigDB_GetBool(false, kKeep)) {
        ConfigDB_Unset(kKeep);
    } else {
        ConfigDB_SetAtPowerOn(std::string(kFloppy) + ".present", "FALSE");
    }
    return true;
}

std::vector<DeviceConnectable> ListDrives() {
    constexpr size_t kMost = 100;
    std::vector<DeviceConnectable> drives = Device_ListConnectable(kMost);
    std::erase_if(drives,
                  [](const DeviceConnectable& device) { return !Disk_NameIsCDROM(device.name); });
    return drives;
}

bool EjectDisc() {
    for (const DeviceConnectable& drive : ListDrives()) {
        const char* const name = drive.name.c_str();
        const std::string file = GetFile(drive.name);
        if (!file.ends_with("autoinst.iso")) {
            continue;
        }
        Disconnect(drive.name);
        ToolInstallDeleteOwnFile(file);
        ConfigDB_SetString("auto detect", "%s.fileName", name);
        ConfigDB_SetString("cdrom-raw", "%s.deviceType", name);
        ConfigDB_SetBool(true, "%s.autodetect", name);
        ConfigDB_SetAtPowerOn(drive.name + ".present", "FALSE");
        return true;
    }
    return false;
}

}  // namespace

std::optional<std::string> ToolInstallChooseDevice() {
    std::optional<std::string> best;
    int bestScore = 0;
    for (const DeviceConnectable& drive : ListDrives()) {
        const int score = (Disk_NameIsIDE(drive.name) ? 4 : 2) + (drive.connected ? 0 : 1);
        if (score >= bestScore && ConfigDB_GetBool(false, "%s.present", drive.name.c_str())) {
            best = drive.name;
            bestScore = score;
        }
    }
    Log("TOOLS INSTALL using device '%s'.\n", best.value_or("").c_str());
    return best;
}

void ToolInstallSaveDevice() {
    const char* const name = toolInstall.device.c_str();
    toolInstall.previousType = *ConfigDB_GetString("device", "%s.deviceType", name);
    toolInstall.previousFileName = *ConfigDB_GetString("", "%s.fileName", name);
    toolInstall.startConnected = ConfigDB_GetBool(true, "%s.startConnected", name);
    toolInstall.clientDevice = ConfigDB_GetBool(false, "%s.clientDevice", name);
    toolInstall.connected = Device_IsConnected(Device_Lookup(toolInstall.device));
}

void ToolInstallConfigureDevice() {
    const char* const name = toolInstall.device.c_str();
    const std::string path = ToolInstallGetImagePath().value_or("");
    const char* const inserted = ToolsISO_IsURL(path) ? "Zorvan Tools.iso" : path.c_str();
    ConfigDB_SetString(inserted, kInsertedName);
    ConfigDB_SetString(toolInstall.previousFileName.c_str(), kOriginalName);
    ConfigDB_SetString(toolInstall.previousType.c_str(), kOriginalType);
    ConfigDB_SetBool(toolInstall.startConnected, kOriginalStart);
    ConfigDB_SetBool(toolInstall.clientDevice, kOriginalClient);
    if (ConfigDB_GetBool(false, "%s.clientDevice", name)) {
        ConfigDB_SetBool(false, "%s.clientDevice", name);
    }
    ConfigDB_SetString(inserted, "%s.fileName", name);
    ConfigDB_SetBool(false, "%s.startConnected", name);
    ConfigDB_SetString("cdrom-image", "%s.deviceType", name);
    SaveDrives();
}

void ToolInstallRestoreDevice() {
    const char* const name = toolInstall.device.c_str();
    if (toolInstall.previousFileName.empty()) {
        ConfigDB_Unset("%s.fileName", name);
    } else {
        ConfigDB_SetString(toolInstall.previousFileName.c_str(), "%s.fileName", name);
    }
    ConfigDB_SetString(toolInstall.previousType.c_str(), "%s.deviceType", name);
    ForgetOriginal();
    ConfigDB_SetBool(toolInstall.startConnected, "%s.startConnected", name);
    if (toolInstall.clientDevice) {
        ConfigDB_SetBool(true, "%s.clientDevice", name);
    }
    SaveDrives();
}

void ToolInstallRecoverDevice() {
    const std::optional<std::string> type = ConfigDB_GetString(nullptr, kOriginalType);
    if (!type) {
        return;
    }
    const std::string image = GuestOS_GetToolsImageName().value_or("");
    const std::string inserted = *ConfigDB_GetString(image.c_str(), kInsertedName);
    for (const DeviceConnectable& drive : ListDrives()) {
        if (ConfigDB_GetString("", "%s.fileName", drive.name.c_str()) == inserted) {
            Log("TOOLS INSTALL device '%s' gets back what it had before the last installation.\n",
                drive.name.c_str());
            toolInstall.device = drive.name;
            toolInstall.previousFileName = *ConfigDB_GetString("", kOriginalName);
            toolInstall.previousType = *type;
            toolInstall.startConnected = ConfigDB_GetBool(true, kOriginalStart);
            toolInstall.clientDevice = ConfigDB_GetBool(false, kOriginalClient);
            ToolInstallRestoreDevice();
            toolInstall = {};
            return;
        }
    }
    ForgetOriginal();  // the user has given the drive another disc
    ConfigDB_WriteConfig();
}

void ToolInstallConnectImage() { AfterDelay(InsertImage); }
void ToolInstallReconnectPrevious() { AfterDelay(InsertPrevious); }

void ToolInstallEjectAndEnd(ToolInstallDisc disc) {
    if (toolInstall.state == State::Ending) {
        return;
    }
    Poll_CallbackRemoveRTime(InsertImage, nullptr, false);
    if (disc == ToolInstallDisc::Disconnect &&
        Device_ConnectByName(toolInstall.device, false) != DEVICE_CONNECT_DONE) {
        Warning("TOOLS INSTALL failed to disconnect the tools install device. Cancelling...\n");
        return ToolInstallNotifyDone();
    }
    ToolInstallSetState(State::Ending);
    ToolInstallRestoreDevice();
    toolInstall.backing = TOOL_INSTALL_DEFAULT;
    toolInstall.path.clear();
    if (disc == ToolInstallDisc::Disconnect) {
        ToolInstallReconnectPrevious();
    }
}

void ToolInstallDeleteOwnFile(const std::string& path) {
    std::string directory;
    File_GetPathName(path, &directory, nullptr);
    if (File_IsSameFile(directory, ConfigDB_GetConfigDir().value_or("."))) {
        File_UnlinkIfExists(path);
    } else {
        Log("TOOLS INSTALL '%s' isn't in the machine's directory and stays.\n", path.c_str());
    }
}

void ToolInstallEjectExpressMedia() {
    const bool hadFloppy = EjectFloppy();
    const bool hadDisc = EjectDisc();
    if (hadFloppy || hadDisc) {
        SaveDrives();
    }
    toolInstall.device.clear();
    toolInstall.previousType.clear();
    toolInstall.previousFileName.clear();
    toolInstall.guestDirectory.clear();
    QEVVmdbGuest_ClearToolsInstallResults();
    ToolsInstallManager_ChangeFields([](ToolsInstallManagerFields* fields) {
        fields->lastInstallStatus = ToolsInstallManagerFields::ZORAD_TOOLS_INSTALL_NONE;
    });
}
