// Commands and requests for single devices: hot plug, connecting, ejecting, the guest's tools; and
// settings that take effect as soon as a client changes them.
#include <algorithm>
#include <cstdlib>

#include "devices/cdrom/cdromDevice.h"
#include "devices/chipset/memoryHotplug.h"
#include "devices/disk/disk.h"
#include "devices/hotplug/vcpuHotPlug.h"
#include "devices/sensor/sensor.h"
#include "lib/hwversion/guestOS.h"
#include "lib/log/log.h"
#include "lib/productState/productState.h"
#include "lib/user/msg.h"
#include "lib/vmdb/vmdbPath.h"
#include "management/vmdb/callbacks.h"
#include "qev/calls/tools.h"
#include "qev/calls/usb.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/device/device.h"
#include "qev/main/device/hotPlug.h"
#include "qev/main/vui.h"
#include "qev/vmdb/busyOp.h"
#include "qev/vmdb/cmdStatus.h"
#include "qev/vmdb/commandArray.h"
#include "qev/vmdb/qevVmdb.h"
#include "qev/zorad/zorad.h"
#include "vmcore/memory/memSched.h"
#include "vmcore/monitorControl.h"

namespace {

// ---- Command arrays ----------------------------------------------------------------------------

// `data` is the command's element.
void QEVVmdbHotPlugCmdDone(void* data, int status, const MsgList& messages) {
    const std::unique_ptr<std::string> element(static_cast<std::string*>(data));
    if (MsgList_HasMsg(messages)) {
        Msg_PostMsgList(MsgSeverity::Error, messages);
    }
    const std::unique_ptr<VmdbCtx> context = QEVVmdb_AllocCtx();
    if (context != nullptr && Vmdb_SetCurrentPath(context.get(), *element) >= 0) {
        const auto result = static_cast<VmdbError>(status);
        const std::string reason =
            MsgList_HasMsg(messages) ? Msg_ListToString(messages) : Vmdb_GetErrorText(result);
        QEVVmdbCmdSetStatus(context.get(),
                            {.result = result, .error = status < 0 ? reason : std::string()});
    }
}

VmdbError ReadOptions(VmdbCtx* context, const QEVVmdbCommand& command, Dictionary* options) {
    std::string option = command.Argument("options/#");
    for (;;) {
        const VmdbError next = Vmdb_GetNextSibling(context, option, &option);
        if (next != VMDB_SUCCESS) {
            return next;
        }
        std::string key;
        std::string value;
        VMDB_TRY(Vmdb_Get(context, option + "key", &key));
        VMDB_TRY(Vmdb_Get(context, option + "value", &value));
        Dictionary_Set(options, DictionaryValue::String(value.c_str()), CfgSection::Current, key);
    }
}

VmdbError RunHotPlugCmd(VmdbCtx* context, const QEVVmdbCommand& command) {
    const HotPlugOutsideBatch outside;
    const auto element = [&] { return new std::string(command.Element()); };
    if (command.name == "vcpu") {
        int32_t count;
        VMDB_TRY(Vmdb_GetInt(context, command.Argument("num"), &count));
        VCPUHotPlug_Request(count, QEVVmdbHotPlugCmdDone, element());
        return VMDB_SUCCESS;
    }
    if (command.name == "memory") {
        int32_t sizeMB;
        VMDB_TRY(Vmdb_GetInt(context, command.Argument("sizeMb"), &sizeMB));
        MemoryHotplug_Request(sizeMB, QEVVmdbHotPlugCmdDone, element());
        return VMDB_SUCCESS;
    }
    if (command.name != "deviceAdd" && command.name != "deviceRemove") {
        return VMDB_NOT_IMPLEMENTED;
    }
    std::string device;
    VMDB_TRY(Vmdb_Get(context, command.Argument("key"), &device));
    if (command.name == "deviceRemove") {
        Devices_HotRemove(device, QEVVmdbHotPlugCmdDone, element());
        return VMDB_SUCCESS;
    }
    DictionaryPtr options = Dictionary_Create();
    VMDB_TRY(ReadOptions(context, command, options.get()));
    Devices_HotAdd(device, std::move(options), true, QEVVmdbHotPlugCmdDone, element());
    return VMDB_SUCCESS;
}

VmdbError RunTestCmd(VmdbCtx* context, const QEVVmdbCommand& command) {
    std::string type;
    int32_t adapter;
    int32_t target;
    if (command.name != "hotAdd" && command.name != "hotRemove") {
        QEVVmdbCmdSetStatus(context, {});
        return VMDB_SUCCESS;
    }
    VMDB_TRY(Vmdb_Get(context, command.Argument("type"), &type));
    VMDB_TRY(Vmdb_GetInt(context, command.Argument("adapter"), &adapter));
    VMDB_TRY(Vmdb_GetInt(context, command.Argument("target"), &target));
    const std::optional<StorageKind> kind = Disk_ParseKindPrefix(type);
    if (!kind || adapter < 0 || target < 0) {
        return VMDB_BAD_ARGUMENT;
    }
    if (command.name == "hotRemove") {
        Log("%s: Got a call for hotRemove(%s, %d, %d)\n", "QEVVmdbDiskHotRemove", type.c_str(),
            adapter, target);
        Disk_HotRemoveByName(*kind, adapter, target, nullptr, nullptr);
    } else {
        std::string file;
        VMDB_TRY(Vmdb_Get(context, command.Argument("name"), &file));
        Log("%s: Got a call for hotAdd(%s, %s, %d, %d)\n", "QEVVmdbDiskHotAdd", type.c_str(),
            file.c_str(), adapter, target);
        Disk_HotAddFile(*kind, adapter, target, file, "persistent", "disk", nullptr, nullptr);
    }
    QEVVmdbCmdSetStatus(context, {});
    return VMDB_SUCCESS;
}

// ---- Requests ----------------------------------------------------------------------------------

// The result is VMDB_MESSAGE_SHOWN when the device didn't do as asked.
VmdbError ConnectRemDev(VmdbCtx* context) {
    std::string wanted;
    std::string device;
    VMDB_TRY(Vmdb_Get(context, "val", &wanted));
    const VmdbError reached = Vmdb_TestEqual(context, "../../val", wanted);
    if (reached != VMDB_FALSE) {
        return reached;
    }
    VMDB_TRY(Vmdb_Get(context, "../../../key", &device));
    return Device_ConnectByName(device, wanted == "connected") == DEVICE_CONNECT_DONE
               ? VMDB_SUCCESS
               : VMDB_MESSAGE_SHOWN;
}

bool UserWantsTools() {
    constexpr const char* kButtons[] = {"@&!*@*@(button.toolInstall.install)_Install",
                                        "@&!*@*@(button.toolInstall.cancel)Cancel", nullptr};
    constexpr unsigned kCancel = 1;
    const std::string product = ProductState_GetName();
    const VUIGuestGoesOn guestGoesOn;
    if (GuestOS_IsWindows(GuestOS_GetId())) {
        return MsgQuestion(
                   kButtons, 0,
                   "@&!*@*@(msg.qevvmdbCb.startInstallTools.windows)%s will now attach the Zorvan "
                   "Tools CD-ROM image to your virtual machine.\n\nIf you are logged in to the "
                   "guest OS but do not see Zorvan Tools installing, open the CD-ROM device in the "
                   "guest OS with Windows Explorer and double-click \"setup.exe\".",
                   product.c_str()) != kCancel;
    }
    return MsgQuestion(
               kButtons, 0,
               "@&!*@*@(msg.qevvmdbCb.startInstallTools.other)%s will now attach the Zorvan Tools "
               "CD-ROM image to the virtual machine.\n\nTo install Zorvan Tools, log in to your "
               "guest and mount the CD-ROM device. See the %s product documentation for "
               "step-by-step guidance on installing Zorvan Tools for your guest operating system.",
               product.c_str(), product.c_str()) != kCancel;
}

VmdbError ChangeToolsInstall(VmdbCtx* context) {
    std::string wanted;
    VMDB_TRY(Vmdb_Get(context, "val", &wanted));
    if (wanted == "none") {
        ToolInstall_Cancel();
        return VMDB_SUCCESS;
    }
    if (wanted != "initiated") {
        return VMDB_ONEOF_VIOLATED;
    }
    std::string image;
    bool prompt;
    VMDB_TRY(Vmdb_Get(context, "val/initiated/customPath", &image));
    VMDB_TRY(Vmdb_GetBool(context, "val/initiated/prompt", &prompt));
    if (!image.empty()) {
        ToolInstall_BeginWithImage(image);
    } else if (!prompt || UserWantsTools()) {
        ToolInstall_BeginDefault();
    }
    return VMDB_SUCCESS;
}

void CarryOut(const char* name, std::span<const VmdbUpdate> updates,
              VmdbError (*request)(VmdbCtx*)) {
    std::string path;
    const std::unique_ptr<VmdbCtx> context = QEVVmdbBeginBusyOpFromVmdbUpdate(updates, &path);
    if (context != nullptr) {
        const VUIClientRequest asker(VUI_HasTreeClient);
        const VmdbError error = request(context.get());
        if (error < 0 && error != VMDB_MESSAGE_SHOWN) {
            Log("%s Failed: %s\n", name, Vmdb_GetErrorText(error));
        }
        (void)QEVVmdbEndBusyOp(path, error, error >= 0 || error == VMDB_MESSAGE_SHOWN);
    }
}

// ---- Settings ----------------------------------------------------------------------------------

// The new value of a single setting; none when it was unset.
std::optional<int32_t> NumberOf(std::span<const VmdbUpdate> updates) {
    if (updates.empty() || updates.front().action != VmdbAction::Set) {
        return std::nullopt;
    }
    return static_cast<int32_t>(strtol(updates.front().value.value_or("").c_str(), nullptr, 10));
}

}  // namespace

void QEVVmdbCbHotPlugCmd(void*, std::span<const VmdbUpdate> updates) {
    QEVVmdb_ForEachCommand(updates, RunHotPlugCmd);
}

void QEVVmdbTestOnlyCmd(void*, std::span<const VmdbUpdate> updates) {
    QEVVmdb_ForEachCommand(updates, RunTestCmd);
}

void QEVVmdbCbGuestCmd(void*, std::span<const VmdbUpdate> updates) {
    QEVVmdb_ForEachCommand(
        updates, [](VmdbCtx* context, const QEVVmdbCommand& command) -> VmdbError {
            if (command.name != "ejectCDROM") {
                return VMDB_NOT_IMPLEMENTED;
            }
            uint32_t drive;
            VMDB_TRY(Vmdb_GetUint(context, command.Argument("hostCDROMNumber"), &drive));
            CDROMDevice_EjectHostCDROM(drive);
            QEVVmdbCmdSetStatus(context, {});
            return VMDB_SUCCESS;
        });
}

// The machine has no virtual USB.
void QEVVmdbCbUsbCmd(void*, std::span<const VmdbUpdate> updates) {
    QEVVmdb_ForEachCommand(updates, [](VmdbCtx*, const QEVVmdbCommand&) { return VMDB_ERROR; });
}

void QEVVmdbCbVmQevRemDevConnectState(void*, std::span<const VmdbUpdate> updates) {
    CarryOut(__func__, updates, ConnectRemDev);
}

void QEVVmdbCbVmQevGuestToolsInstallState(void*, std::span<const VmdbUpdate> updates) {
    CarryOut(__func__, updates, ChangeToolsInstall);
}

void QEVVmdbCbSensorModeChanged(void*, std::span<const VmdbUpdate> updates) {
    constexpr const char* kSensors[] = {"Accelerometer", "AmbientLight", "Compass",    "Gyrometer",
                                        "Inclinometer",  "Location",     "Orientation"};
    constexpr const char* kModes[] = {"disabled", "manual", "pass-through"};
    constexpr int32_t kLocation = 5;
    constexpr int32_t kPassThrough = 2;
    if (updates.empty() || updates.front().action != VmdbAction::Set) {
        return;
    }
    if (!VUsb_IsEnabled()) {
        Log("Not setting sensor mode since vusb isn't running\n");
        return;
    }
    Device* const device = Zorad_LookupDevice("Sensor");
    if (device == nullptr) {
        Log("Zorad sensor device does not exist.\n");
        return;
    }
    const std::string& path = updates.front().path;
    const std::string value = updates.front().value.value_or("");
    Log("%s: Updating %s to %s.\n", __func__, path.c_str(), value.c_str());
    const auto sensor = std::ranges::find_if(kSensors, [&](const char* name) {
        return path.ends_with(std::string("/sensor") + name + "/");
    });
    const auto mode = std::ranges::find(kModes, value);
    auto modeNumber = static_cast<int32_t>(mode - kModes);
    const auto number = static_cast<int32_t>(sensor - kSensors);
    if (number == kLocation && modeNumber == kPassThrough) {  // the host has none to offer
        modeNumber = 0;
    }
    if (!Sensor_SetMode(device, number, modeNumber)) {
        Log("Failed to change to sensor mode:%d\n", modeNumber);
        Msg_Reset(true);
    }
}

void QEVVmdbCbOptMemTrimRate(void*, std::span<const VmdbUpdate> updates) {
    if (const auto rate = NumberOf(updates)) {
        MemSched_SetTrimRate(*rate);
    }
}
void QEVVmdbCbOptLogVmSample(void*, std::span<const VmdbUpdate> updates) {
    if (const auto on = NumberOf(updates)) {
        MonitorControl_SetLogVMSample(*on != 0);
    }
}
void QEVVmdbCbOptDisableAcceleration(void*, std::span<const VmdbUpdate> updates) {
    if (const auto on = NumberOf(updates)) {
        MonitorControl_LogDisableAccel(*on != 0);
    }
}

void QEVVmdbCbMessageBusTunnel(void*, std::span<const VmdbUpdate>) {
    Tools_BroadcastOption("enableMessageBusTunnel");
}
void QEVVmdbCbLinkRootShare(void*, std::span<const VmdbUpdate>) {
    Tools_BroadcastOption("linkRootHgfsShare");
}
void QEVVmdbCbMapRootShare(void*, std::span<const VmdbUpdate>) {
    Tools_BroadcastOption("mapRootHgfsShare");
}
void QEVVmdbCbRedirectShellFolder(void*, std::span<const VmdbUpdate>) {
    Tools_SetSpecialGuestShellFolders();
}
