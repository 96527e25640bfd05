#include "management/tools/install/toolInstall.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <functional>
#include <memory>
#include <utility>

#include "lib/config/configDB.h"
#include "lib/file/file.h"
#include "lib/log/guestLog.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/productState/productState.h"
#include "lib/thread/vthread.h"
#include "lib/toolsversion/toolsImage.h"
#include "lib/unicode/unicode.h"
#include "lib/user/msg.h"
#include "management/automation/guestCommands.h"
#include "management/tools/guestOS.h"
#include "management/tools/install/toolInstallInt.h"
#include "management/tools/install/toolsInstallManager.h"
#include "management/tools/install/toolsUpgrade.h"
#include "management/tools/toolsInt.h"
#include "qev/calls/vmdb.h"
#include "qev/main/appState.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/device/device.h"
#include "qev/main/powerCycle.h"
#include "qev/main/vm.h"
#include "qev/vmdb/guestCaps.h"
#include "zorad/modules/ToolsInstallManager.h"

ToolInstallation toolInstall;

namespace {

using State = ToolInstallState;
using ManagerFields = ToolsInstallManagerFields;

constexpr char kTools[] = "Zorvan Tools";
constexpr char kRemind[] = "tools.remindInstall";

uint64_t powerOnNS = 0;

bool IsImageInserted() { return toolInstall.state >= State::Inserted; }
bool CanEnd() {
    return toolInstall.state >= State::Inserted && toolInstall.state <= State::Installing;
}

// ---- What clients see --------------------------------------------------------------------------

void SetCustomPath(const std::string& path) {
    QEVVmdb_SetToolsCustomPath(path);
    ToolsInstallManager_ChangeFields(
        [&](ManagerFields* fields) { fields->customImagePath = path; });
}

void SetInstallerActive(bool active) {
    QEVVmdb_SetToolsInstallerActive(active);
    ToolsInstallManager_ChangeFields(
        [&](ManagerFields* fields) { fields->installerActive = active; });
}

void PublishState() {
    const auto number = static_cast<int32_t>(toolInstall.state);
    QEVVmdb_ToolInstallCallback(number);
    ToolsInstallManager_ChangeFields([&](ManagerFields* fields) {
        fields->installStatus = number;
        fields->initiated = IsImageInserted();
    });
}

void PublishResult(ToolInstallError error) {
    QEVVmdbGuest_SetToolsInstallResults(error);
    ToolsInstallManager_ChangeFields([&](ManagerFields* fields) {
        if (error != TOOL_INSTALL_CANCELLED) {
            fields->lastInstallStatus =
                error == TOOL_INSTALL_SUCCESS  ? ManagerFields::ZORAD_TOOLS_INSTALL_SUCCESS
                : error == TOOL_INSTALL_FAILED ? ManagerFields::ZORAD_TOOLS_INSTALL_FAILURE
                                               : ManagerFields::ZORAD_TOOLS_INSTALL_UNKNOWN;
        }
    });
    ToolsInstallManager_SetLastError(error);
}

// ---- Starting ----------------------------------------------------------------------------------

bool IsDisabled() { return ConfigDB_GetBool(false, "isolation.tools.autoinstall.disable"); }

ToolInstallError Refuse(ToolInstallError error) {
    toolInstall.error = error;
    ToolInstallNotifyDone();
    return error;
}

bool IsValidBacking(ToolInstallBacking backing, const std::string& path) {
    return backing == TOOL_INSTALL_DEFAULT ? path.empty()
           : backing == TOOL_INSTALL_IMAGE ? !path.empty() && path.find("://") == std::string::npos
           : backing == TOOL_INSTALL_URI
               ? path.starts_with("http://") || path.starts_with("https://")
               : false;
}

ToolInstallError FailToBegin(ToolInstallError error) {
    toolInstall.error = error;
    ToolInstallReset();
    return error;
}

ToolInstallError BeginByGuest(const std::optional<std::string>& arguments) {
    Log("TOOLS INSTALL Attempting auto-upgrade.\n");
    toolInstall.hostInitiated = true;
    const ToolInstallError obstacle = Tools_FindUpgradeObstacle();
    if (obstacle == TOOL_INSTALL_AUTO_NOT_SUPPORTED ||
        (obstacle == TOOL_INSTALL_NO_IMAGE && toolInstall.backing == TOOL_INSTALL_DEFAULT)) {
        Log("TOOLS INSTALL Installed Tools do not support auto-upgrades.\n");
        return FailToBegin(obstacle);
    }
    if (Tools_GetRunningStatus() != TOOLS_NOT_RUNNING) {
        toolInstall.arguments = arguments.value_or("");
        Log("TOOLS INSTALL Launching auto-upgrader with args \"%s\".\n",
            toolInstall.arguments.c_str());
        return ToolInstall_StartAutoUpgrade() ? TOOL_INSTALL_SUCCESS
               : toolInstall.error == TOOL_INSTALL_SUCCESS
                   ? FailToBegin(TOOL_INSTALL_GUEST_NOT_READY)
                   : FailToBegin(toolInstall.error);
    }
    Log("TOOLS INSTALL Guest service is not running. Cannot auto-upgrade.\n");
    return FailToBegin(TOOL_INSTALL_GUEST_NOT_READY);
}

ToolInstallError BeginByDisc() {
    Log("TOOLS INSTALL Attempting image mount.\n");
    toolInstall.autoUpgrade = false;
    toolInstall.hostInitiated = false;
    const std::optional<std::string> device = ToolInstallChooseDevice();
    if (!device) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.gui.toolsNoDevice)This virtual machine does not have a %s drive "
            "configured. A virtual machine must have a %s drive configured for this option to "
            "work.\n",
            "CD-ROM", "CD-ROM");
        Log("TOOLS INSTALL suitable %s device not found.\n", "CD-ROM");
        return FailToBegin(TOOL_INSTALL_NO_DEVICE);
    }
    toolInstall.device = *device;
    SetCustomPath(toolInstall.path);
    ToolInstallSaveDevice();
    if (toolInstall.connected) {
        const DeviceConnectResult result = Device_ConnectByName(*device, false);
        if (result != DEVICE_CONNECT_DONE) {
            Warning("TOOLS INSTALL failed to disconnect the original device. Cancelling...\n");
            return FailToBegin(result == DEVICE_CONNECT_LATER ? TOOL_INSTALL_CANCELLED
                                                              : TOOL_INSTALL_NOT_CONNECTED);
        }
    }
    ToolInstallConfigureDevice();
    ToolInstallConnectImage();
    return toolInstall.error;  // of an empty drive, which has got its disc at once
}

// The server of an image can be dead or silent. It is asked by a thread of its own before the
// machine deals with it on the main one.
struct ServerCheck {
    std::string url;
    uint64_t number;
    std::function<void()> go;
};
void CheckServer(void* data) {
    const std::shared_ptr<ServerCheck> check(static_cast<ServerCheck*>(data));
    const bool answers = ToolsISO_IsReachable(check->url);
    Tools_RunOnMainThread([check, answers] {
        if (toolInstall.serverCheck != check->number) {
            return;  // cancelled
        }
        toolInstall.serverCheck = 0;
        if (answers) {
            return check->go();
        }
        Log("TOOLS INSTALL the image's server doesn't answer.\n");
        FailToBegin(TOOL_INSTALL_IMAGE_INACCESSIBLE);
    });
    VThread_DestroyThread(VThread_CurID());
}
ToolInstallError BeginWithServer(std::function<void()> go) {
    static uint64_t lastNumber = 0;
    toolInstall.serverCheck = ++lastNumber;
    toolInstall.device.clear();
    auto check =
        std::make_unique<ServerCheck>(ServerCheck{toolInstall.path, lastNumber, std::move(go)});
    if (!VThread_CreateThread(CheckServer, check.get(), "toolsServer", nullptr)) {
        return FailToBegin(TOOL_INSTALL_FAILED);
    }
    static_cast<void>(check.release());  // the thread takes it
    return TOOL_INSTALL_SUCCESS;
}

// ---- The end -----------------------------------------------------------------------------------

// A guest whose installer runs from the disc, step by step, keeps it.
bool KeepsDisc() {
    const GuestOSId guest = GuestOS_GetId();
    return GuestOS_IsLinux(guest) || GuestOS_IsSolaris(guest) || GuestOS_IsFreeBSD(guest);
}

void End(ToolInstallError error) {
    if (!CanEnd()) {
        return;
    }
    toolInstall.error = error;
    PublishResult(error);
    if (error == TOOL_INSTALL_SUCCESS) {
        ConfigDB_SetBool(false, kRemind);
        ConfigDB_WriteConfig();
        Tools_BumpUpdateCounter();
        Tools_CopyGuestManifest(ToolsManifestReason::Installation);
    }
    if (toolInstall.autoUpgrade) {
        ToolInstallReset();
    } else if (KeepsDisc()) {
        ToolInstallListenForEnd(false);
        ToolInstallRestoreDevice();
        ToolInstallSetState(State::Idle);
    } else {
        ToolInstallEjectAndEnd(ToolInstallDisc::Disconnect);
    }
}

// ---- What the guest tells ----------------------------------------------------------------------

bool TakeEnd(void*, const GuestRpcChannelInfo&, std::string_view arguments, std::string* reply) {
    if (!Unicode_IsValidUTF8String(arguments)) {
        GUEST_LOG("TOOLS INSTALL return code from installer not valid utf8 data.\n");
        return ToolsRefuse(reply, "Invalid data");
    }
    arguments.remove_prefix(std::min(arguments.find_first_not_of(' '), arguments.size()));
    GUEST_LOG("TOOLS INSTALL return code from installer is %.*s.\n",
              static_cast<int>(std::min<size_t>(arguments.size(), 64)), arguments.data());
    const ToolInstallError error = arguments.empty() || arguments == "1" ? TOOL_INSTALL_SUCCESS
                                   : arguments == "2"                    ? TOOL_INSTALL_CANCELLED
                                                                         : TOOL_INSTALL_FAILED;
    Tools_RunOnMainThread([error] { End(error); });
    return true;
}

bool TellIsImageInserted(void*, const GuestRpcChannelInfo&, std::string_view arguments,
                         std::string* reply) {
    if (!arguments.empty()) {
        return ToolsRefuse(reply, "No argument expected");
    }
    *reply = IsImageInserted() ? "1" : "0";
    return true;
}

bool TakeInstallerActive(void*, const GuestRpcChannelInfo&, std::string_view arguments,
                         std::string* reply) {
    if (arguments.empty()) {
        return ToolsRefuse(reply, "Invalid argument");
    }
    const bool isDone = arguments == "100";
    const bool isCancelled = arguments == "0";
    Tools_RunOnMainThread([=] {
        if (isDone || isCancelled) {
            End(isDone ? TOOL_INSTALL_SUCCESS : TOOL_INSTALL_CANCELLED);
        }
        SetInstallerActive(!isDone && !isCancelled);
    });
    return true;
}

bool TellArguments(void*, const GuestRpcChannelInfo&, std::string_view, std::string* reply) {
    *reply = toolInstall.arguments;
    return true;
}

bool TakeArguments(void*, const GuestRpcChannelInfo&, std::string_view arguments,
                   std::string* reply) {
    constexpr size_t kMost = 1'024;
    if (arguments.empty()) {
        return ToolsRefuse(reply, "1 argument expected");
    }
    if (arguments.size() > kMost) {
        return ToolsRefuse(reply, "Command line arguments buffer is too large");
    }
    toolInstall.arguments = arguments;
    return true;
}

bool TakeGuestDirectory(void*, const GuestRpcChannelInfo&, std::string_view arguments,
                        std::string* reply) {
    if (!Unicode_IsValidUTF8String(arguments)) {
        GUEST_LOG("TOOLS INSTALL Failed to set Guest file root as it wasn't valid utf8 data.\n");
        return ToolsRefuse(reply, "Invalid data");
    }
    if (!ToolInstallTakeGuestDirectory(std::string(arguments.substr(0, arguments.find('\0'))))) {
        *reply = "Failed";
    }
    return true;
}

bool TakeAutoUpgrade(void*, const GuestRpcChannelInfo&, std::string_view, std::string* reply) {
    if (ToolInstall_IsActive() || Tools_FindUpgradeObstacle() != TOOL_INSTALL_SUCCESS) {
        *reply = "Failed";
        return true;
    }
    Tools_RunOnMainThread([] {
        if (!ToolInstall_IsActive() && !ToolInstall_StartAutoUpgrade()) {
            ToolInstallReset();
        }
    });
    return true;
}

bool TakeUpgradeAtShutdown(void*, const GuestRpcChannelInfo&, std::string_view,
                           std::string* reply) {
    *reply = ToolInstallStartAtShutdown();
    return true;
}

constexpr ToolsCommand kImageCommands[] = {
    {GUESTRPC_TOOLINSTALL_IS_IMAGE_INSERTED, "isToolsImageInsertedDisable",
     "toolinstall.is_image_inserted", TellIsImageInserted},
    {GUESTRPC_TOOLINSTALL_INSTALLER_ACTIVE, "isToolsImageInsertedDisable",
     "toolinstall.installerActive", TakeInstallerActive},
};
constexpr ToolsCommand kUpgradeCommands[] = {
    {GUESTRPC_AUTO_INSTALL_GET_PARAMS, "toolsAutoInstallDisable", "ToolsAutoInstallGetParams",
     TellArguments},
    {GUESTRPC_UPGRADER_SET_GUEST_FILE_ROOT, "toolsAutoInstallDisable", "upgrader.setGuestFileRoot",
     TakeGuestDirectory},
    {GUESTRPC_INITIATE_UPGRADE_AT_SHUTDOWN, "toolsAutoInstallDisable",
     "guest.initiateUpgradeAtShutdown", TakeUpgradeAtShutdown},
};
constexpr ToolsCommand kCommands[] = {
    {GUESTRPC_INITIATE_AUTO_UPGRADE, "guestInitiatedUpgradeDisable", "guest.initiateAutoUpgrade",
     TakeAutoUpgrade},
    {GUESTRPC_UPGRADER_CMD_LINE_ARGS, "guestUpgraderCmdLineArgsDisable",
     "guest.upgrader_send_cmd_line_args", TakeArguments},
};

// ---- Checkpoints -------------------------------------------------------------------------------

void Resume() {
    if (toolInstall.autoUpgrade) {
        if (toolInstall.state == State::Copying) {
            ToolInstallCopyImage();
        } else if (toolInstall.state == State::Installing) {
            ToolInstallListenForEnd(true);
        } else if (toolInstall.state == State::Beginning && toolInstall.hostInitiated &&
                   !ToolInstall_StartAutoUpgrade()) {
            ToolInstallReset();
        }
    } else if (toolInstall.state == State::Inserted) {
        ToolInstallConfigureDevice();
        ToolInstallListenForEnd(true);
    } else if (toolInstall.state == State::Ending) {
        ToolInstallReconnectPrevious();
    } else if (toolInstall.state == State::Beginning && toolInstall.device.empty()) {
        FailToBegin(TOOL_INSTALL_CANCELLED);  // while the image's server was being asked
    } else if (toolInstall.state == State::Beginning) {
        ToolInstallConfigureDevice();
        ToolInstallConnectImage();
    }
    PublishState();
    if (toolInstall.state != State::Idle) {
        SetCustomPath(toolInstall.path);
    }
    if (Msg_HasPending()) {
        Msg_Post(MsgSeverity::Warning);
    }
}

int32_t Checkpoint(CheckpointState* state, void*) {
    ToolInstallation* const install = &toolInstall;
    auto number = static_cast<uint32_t>(install->state);
    Checkpoint_Uint32(state, "toolinstall.state", &number);
    if (number > static_cast<uint32_t>(State::UpdateAgent)) {
        Log("TOOLS INSTALL ignores state %u on restore.\n", number);
        return CHECKPOINT_FAILED;
    }
    install->state = static_cast<State>(number);
    if (install->state == State::Idle) {
        return CHECKPOINT_DONE;
    }
    Checkpoint_Item(state, "toolinstall.save_startConnected", &install->startConnected);
    Checkpoint_Item(state, "toolinstall.save_connected", &install->connected);
    Checkpoint_Item(state, "toolinstall.save_clientDevice", &install->clientDevice);
    Checkpoint_Item(state, "toolinstall.save_autoUpgrade", &install->autoUpgrade);
    Checkpoint_Item(state, "toolinstall.save_upgradingAtShutdown", &install->atShutdown);
    Checkpoint_Item(state, "toolinstall.save_qevInitiated", &install->hostInitiated);
    const struct {
        const char* length;
        const char* bytes;
        std::string* text;
    } kTexts[] = {
        {"toolinstall.save_device_len", "toolinstall.save_device", &install->device},
        {"toolinstall.save_type_len", "toolinstall.save_type", &install->previousType},
        {"toolinstall.save_fileName_len", "toolinstall.save_fileName", &install->previousFileName},
        {"toolinstall.save_commandLineArgs_len", "toolinstall.save_commandLineArgs",
         &install->arguments},
        {"toolinstall.save_guestTmpDir_len", "toolinstall.save_guestTmpDir",
         &install->guestDirectory},
    };
    for (const auto& text : kTexts) {
        auto length = static_cast<uint16_t>(text.text->size());
        Checkpoint_Item(state, text.length, &length);
        text.text->resize(length);
    }
    for (const auto& text : kTexts) {
        Checkpoint_Block(state, text.bytes, text.text->data(), text.text->size());
    }
    Checkpoint_Item(state, "toolinstall.save_backingType", &install->backing);
    std::optional<std::string> path =
        install->path.empty() ? std::nullopt : std::optional(install->path);
    Checkpoint_String(state, "toolinstall.save_backingPathName", &path);
    install->path = path.value_or("");
    if (Checkpoint_IsRestoring()) {
        Log("TOOLS INSTALL setting state to %u on restore.\n", number);
        Tools_RunOnMainThread(Resume);
    }
    return CHECKPOINT_DONE;
}

// ---- Power -------------------------------------------------------------------------------------

bool IsImageReadable() {
    const std::optional<std::string> path = GuestOS_GetToolsImageName();
    return path && FileIO_Access(*path, FIO_ACCESS_READ) == FIO_SUCCESS;
}

std::string MenuName() { return Msg_LocalizeButtonLabel("@&!*@*@(button.vmMenu.notApple)VM"); }
std::string InstallName() {
    return Msg_FormatLocalized("@&!*@*@(button.tools.install.notApple)Install %s…", kTools);
}

// After ten minutes without tools the user may not know of them.
void RemindNextTime() {
    constexpr uint64_t kLongEnoughNS = 600'000'000'000;
    const bool reminds = ConfigDB_GetBool(false, kRemind);
    const bool hasTools = Tools_GetRunningStatus() != TOOLS_NOT_RUNNING || !IsImageReadable();
    if (hasTools && reminds) {
        ConfigDB_SetBool(false, kRemind);
        ConfigDB_WriteConfig();
    } else if (!hasTools && !reminds && Hostinfo_MonotonicTimeNS() - powerOnNS >= kLongEnoughNS &&
               Msg_Hint(MsgHintType::OkCancel,
                        "@&!*@*@(msg.tools.toolsImage)The %s package is not running in this "
                        "virtual machine. The package might be necessary for the guest operating "
                        "system to run at resolutions higher than 640x480 with 16 colors. The "
                        "package provides significant performance benefits as well. To install "
                        "it, choose %s > %s after the guest operating system starts.\n%s can "
                        "remind you to install the %s package when you power on the VM. Select "
                        "%s to enable the reminder.\n",
                        kTools, MenuName().c_str(), InstallName().c_str(), ProductState_GetName(),
                        kTools,
                        Msg_LocalizeButtonLabel(Msg_OKButtons[0]).c_str()) == MsgHintAnswer::Ok) {
        Log("TOOLS INSTALL User requested %s installation reminder\n", kTools);
        ConfigDB_SetBool(true, kRemind);
        ConfigDB_WriteConfig();
    }
}

template <typename Function>
void ForEachCommand(Function function) {
    if (!IsDisabled()) {
        std::ranges::for_each(kUpgradeCommands, function);
    }
    if (!ConfigDB_GetBool(false, "isolation.tools.isToolsImageInserted.disable")) {
        std::ranges::for_each(kImageCommands, function);
    }
    std::ranges::for_each(kCommands, function);
}

void PowerOff(Device* device) {
    RemindNextTime();
    if (AppState_Get(AppStateVariable::Checkpoint) == APPSTATE_SUSPENDED ||
        PowerCycle_IsResuming()) {
        ToolsInstallManager_SetDevice(nullptr);  // the installation goes on with the guest
    }
    if (CanEnd()) {
        ToolInstallCancel(ToolInstallDisc::Leave, TOOL_INSTALL_CANCELLED);
    } else if (toolInstall.state == State::Beginning && !toolInstall.autoUpgrade &&
               !toolInstall.device.empty()) {
        ToolInstallRestoreDevice();  // whose disc was to follow after a delay
    }
    ForEachCommand([](const ToolsCommand& command) { GuestRpc_UnregisterCommand(command.row); });
    ToolInstallListenForEnd(false);
    toolInstall = {};
    ToolsInstallManager_SetDevice(nullptr);
    Device_DefaultPowerOff(device);
}

constexpr DeviceOps kOps = {.powerOff = PowerOff};
constexpr CheckpointGroupOps kCheckpointOps = {.checkpoint = Checkpoint};

bool ToolInstall_PowerOn() {
    if (ConfigDB_GetBool(false, kRemind) && IsImageReadable()) {
        Msg_Hint(MsgHintType::Ok,
                 "@&!*@*@(msg.tools.toolsReminder)Install the %s package inside this virtual "
                 "machine. After the guest operating system starts, select %s > %s and follow the "
                 "instructions.\n",
                 kTools, MenuName().c_str(), InstallName().c_str());
    }
    powerOnNS = Hostinfo_MonotonicTimeNS();
    toolInstall = {};
    ToolInstallRecoverDevice();
    auto* const device = new Device("Tools Install", &kOps);
    device->lock = Device_GetDefaultLock();
    device->checkpointOps = &kCheckpointOps;
    device->zoradClass = ToolsInstallManager_GetZoradClass();
    Device_Register(device);
    ToolsInstallManager_SetDevice(device);
    ForEachCommand([](const ToolsCommand& command) {
        GuestRpc_RegisterCommand(command.row, command.isolation, command.name, command.handler,
                                 nullptr);
    });
    return true;
}

}  // namespace

POWERON_ROW(121, "ToolInstall", ToolInstall_PowerOn, nullptr);

// ---- For the files of the installation ---------------------------------------------------------

void ToolInstallSetState(ToolInstallState state) {
    static constexpr const char* kNames[] = {"IDLE",       "BEGINNING", "INSERTED",    "COPYING",
                                             "INSTALLING", "ENDING",    "UPDATE_AGENT"};
    Log("TOOLS INSTALL entering %s state.\n", kNames[static_cast<size_t>(state)]);
    toolInstall.state = state;
    PublishState();
    if (state == State::Idle || state == State::Ending) {
        ToolsInstallManager_SetLastError(toolInstall.error);
    }
    if (state == State::Idle) {
        SetCustomPath("");
        ToolInstallNotifyDone();
    }
}

void ToolInstallNotifyDone() {
    const ToolInstallError error = toolInstall.error;
    QEVVmdb_ToolInstallError(error);
    if (error != TOOL_INSTALL_SUCCESS) {
        Tools_BumpUpdateCounter();
        Tools_PublishManifestInfo("null", ToolsManifestReason::Installation);
    }
    SetInstallerActive(false);
    if (const ToolInstallDoneFn done = std::exchange(toolInstall.done, nullptr)) {
        done(toolInstall.data, error);
    }
}

void ToolInstallReset() {
    Tools_SetUpgraderParametersSupported(false);
    ToolInstallListenForEnd(false);
    toolInstall.arguments.clear();
    toolInstall.hostInitiated = false;
    toolInstall.autoUpgrade = false;
    toolInstall.atShutdown = false;
    toolInstall.retries = 0;
    toolInstall.directoryCreated = false;
    toolInstall.backing = TOOL_INSTALL_DEFAULT;
    toolInstall.path.clear();
    toolInstall.serverCheck = 0;
    ToolInstallSetState(State::Idle);
}

void ToolInstallCancel(ToolInstallDisc disc, ToolInstallError error) {
    const bool isBeginning = toolInstall.state == State::Beginning;
    if (!CanEnd() && !isBeginning) {
        Log("TOOLS INSTALL attempted to cancel tools install while not in the correct state. "
            "Ignoring...\n");
        return;
    }
    Log("TOOLS INSTALL cancelling tools installation (error=%d).\n", error);
    toolInstall.error = error;
    if (toolInstall.serverCheck != 0) {
        return ToolInstallReset();
    }
    if (!toolInstall.autoUpgrade) {
        return ToolInstallEjectAndEnd(disc);
    }
    if (toolInstall.state != State::Installing && !isBeginning) {
        GuestRpc_SendTCLOMsg(kToolsUpgrader, "upgrader.cancel");
    }
    ToolInstallReset();
}

std::optional<std::string> ToolInstallGetImagePath() {
    return toolInstall.backing == TOOL_INSTALL_DEFAULT ? GuestOS_GetToolsImageName()
                                                       : std::optional(toolInstall.path);
}

namespace {

// Why it can't be a disc, as an error number, or 0.
int FindFault(const std::string& image) {
    FileData data;
    if (const int error = File_GetData(image, &data)) {
        return error;
    }
    if (data.type == FileType::Directory) {
        return EISDIR;
    }
    if (data.type == FileType::Regular && data.size == 0) {
        return ENODATA;
    }
    return FileIO_Access(image, FIO_ACCESS_READ) == FIO_SUCCESS ? 0 : errno;
}

}  // namespace

bool ToolInstallCheckImage() {
    const std::optional<std::string> path = ToolInstallGetImagePath();
    if (!path) {
        if (GuestOS_GetConfiguredName() == "other") {
            Msg_AppendFormatted(
                "@&!*@*@(msg.gui.noToolsForOther)No %s package is available. The %s package is not "
                "available for the guest operating system \"%s\". Check Virtual Machine Settings "
                "to make sure that the guest operating system you are running is on the list.\n",
                kTools, kTools, "Other");
        } else {
            Msg_AppendFormatted(
                "@&!*@*@(msg.gui.noTools)No %s package is available. The %s package is not "
                "available for this guest operating system.\n",
                kTools, kTools);
        }
        Log("TOOLS INSTALL could not find tools for this guest OS.\n");
        toolInstall.error = TOOL_INSTALL_NO_IMAGE;
        return false;
    }
    const int error = ToolsISO_IsURL(*path) ? 0 : FindFault(*path);
    if (error == 0) {
        return true;
    }
    Log("TOOLS INSTALL '%s' not present or not readable\n", path->c_str());
    Msg_AppendFormatted(
        "@&!*@*@(msg.tools.inaccessible)Unable to install %s. An error occurred while trying to "
        "access image file \"%s\" needed to install %s: %s.\nIf your product shipped with the %s "
        "package, reinstall %s, then try again to install the %s package in the virtual machine.\n",
        kTools, path->c_str(), kTools, strerrordesc_np(error), kTools, ProductState_GetName(),
        kTools);
    toolInstall.error = TOOL_INSTALL_IMAGE_INACCESSIBLE;
    return false;
}

void ToolInstallListenForEnd(bool listen) {
    if (listen) {
        GuestRpc_RegisterCommand(GUESTRPC_TOOLINSTALL_END, "removeImageDisable", "toolinstall.end",
                                 TakeEnd, nullptr);
    } else {
        GuestRpc_UnregisterCommand(GUESTRPC_TOOLINSTALL_END);
    }
}

// ---- For the others ----------------------------------------------------------------------------

int ToolInstall_Begin(const std::optional<std::string>& arguments, ToolInstallDoneFn done,
                      void* data, ToolInstallBacking backing,
                      const std::optional<std::string>& path, bool upgradeOnly) {
    constexpr char kPushArguments[] = "RPTMODE=1";  // with which clients upgrade many machines
    const auto refuse = [&](ToolInstallError error) {
        if (done != nullptr) {
            done(data, error);
        }
        return error;
    };
    if (!PowerCycle_IsRunning()) {
        Warning(
            "TOOLS INSTALL %s cannot be installed because the virtual machine is not powered "
            "on.\n",
            kTools);
        return refuse(TOOL_INSTALL_GUEST_NOT_READY);
    }
    if (ToolInstall_IsActive()) {
        Log("TOOLS INSTALL attempted to begin tools install while tools image was not in the "
            "correct state (idle). Ignoring...\n");
        return refuse(TOOL_INSTALL_IN_PROGRESS);
    }
    toolInstall.done = done;
    toolInstall.data = data;
    toolInstall.error = TOOL_INSTALL_SUCCESS;
    if (IsDisabled()) {
        Log("ToolInstall: Tools installation failed due to isolation setting.\n");
        return Refuse(TOOL_INSTALL_IMAGE_INACCESSIBLE);
    }
    if (!IsValidBacking(backing, path.value_or(""))) {
        return Refuse(TOOL_INSTALL_FAILED);
    }
    toolInstall.backing = backing;
    toolInstall.path = path.value_or("");
    ToolInstallSetState(State::Beginning);
    if (!ToolInstallCheckImage()) {
        Log("TOOLS INSTALL Initialization failed.\n");
        return FailToBegin(toolInstall.error);
    }
    const bool byGuest = upgradeOnly || arguments == kPushArguments;
    const auto go = [arguments, byGuest] {
        ToolInstallEjectExpressMedia();
        toolInstall.arguments.clear();
        return byGuest ? BeginByGuest(arguments) : BeginByDisc();
    };
    return backing == TOOL_INSTALL_URI ? BeginWithServer([go] { std::ignore = go(); }) : go();
}

void ToolInstall_BeginDefault() {
    ToolInstall_Begin({}, nullptr, nullptr, TOOL_INSTALL_DEFAULT, {}, false);
}

void ToolInstall_BeginWithImage(const std::string& path) {
    if (path.empty()) {
        return ToolInstall_BeginDefault();
    }
    ToolInstall_Begin({}, nullptr, nullptr, TOOL_INSTALL_IMAGE, path, false);
}

void ToolInstall_Cancel() {
    Tools_RunOnMainThread([] {
        if (ToolInstall_IsActive()) {
            Log("TOOLS INSTALL Cancellation requested.\n");
            ToolInstallCancel(ToolInstallDisc::Disconnect, TOOL_INSTALL_CANCELLED);
        }
    });
}

bool ToolInstall_IsActive() { return toolInstall.state != State::Idle; }
bool ToolInstall_IsActive(const std::string& device) {
    return ToolInstall_IsActive() && !toolInstall.autoUpgrade && toolInstall.device == device;
}

std::optional<ToolInstallImage> ToolInstall_GetImagePathForDevice(const std::string& device) {
    if (!ToolInstall_IsActive(device) || toolInstall.state == State::Ending) {
        return std::nullopt;
    }
    const std::optional<std::string> path = ToolInstallGetImagePath();
    return path ? std::optional(ToolInstallImage{*path, ToolsISO_IsURL(*path)}) : std::nullopt;
}

void ToolInstall_SetQuietOnce(bool quiet) { toolInstall.quietOnce = quiet; }
