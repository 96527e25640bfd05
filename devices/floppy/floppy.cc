// The floppy drives: their settings, their connection, and the power of the controller.
//
//     floppyN.present    TRUE for drive 0 unless it says otherwise
//     floppyN.fileType   "file" for an image; "device", the default, for a drive of the host
//     floppyN.fileName
//     floppyN.autodetect a drive of the host that is found for it
//     floppyN.readonly   of an image
//     floppyN.trackCache reads a drive of the host a cylinder at a time
//     floppy.force144mb  every image is a 1.44 MB disk
//
// A remote client can back a drive too (qev/main/device/remoteDevice.h).
#include <algorithm>

#include "devices/floppy/floppyInt.h"
#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/string/strUtil.h"
#include "lib/user/msg.h"
#include "qev/calls/disk.h"
#include "qev/calls/vmdb.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/vui.h"
#include "vmcore/memory/physMemHandle.h"
#include "vmcore/ports/ioSpace.h"
#include "zorad/modules/Floppy.h"

namespace {

constexpr size_t kMaxPathBytes = 511;

FloppyController* theFloppy;  // null while the machine has none

std::string DriveName(unsigned number) { return "floppy" + std::to_string(number); }

// ---- Connecting --------------------------------------------------------------------------------

// The values of floppyN.connectionStatus.
enum ConnectionStatus : int32_t {
    STATUS_CONNECTED = 1,
    STATUS_DISCONNECTED = 2,
    STATUS_FAILED = 3,
    STATUS_MISCONFIGURED = 4,
};

// What users connect and disconnect. It powers off before the controller, which has the state.
struct DriveDevice : Device {
    DriveDevice(unsigned driveNumber, const DeviceOps* driveOps)
        : Device(DriveName(driveNumber), driveOps), number(driveNumber) {}
    const unsigned number;
};

ConnectionStatus ReportMisconfigured(const std::string& path) {
    if (Msg_HasPending()) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.floppy.badConnectShort)Correct the configuration and then try to connect "
            "the virtual floppy drive.\n");
    } else {
        Msg_AppendFormatted(
            "@&!*@*@(msg.floppy.badConnectLong)Could not connect to floppy \"%s\". Correct the "
            "configuration and then try to connect the virtual floppy drive.\n",
            path.c_str());
    }
    return STATUS_MISCONFIGURED;
}

bool AskForDevicePath(int number, const std::string& path, const std::string& device) {
    constexpr unsigned kYes = 0;
    const VUIGuestGoesOn guestGoesOn;
    return MsgQuestion(
               Msg_YesNoButtons, kYes,
               "@&!*@*@(msg.floppy.changeName)The path to floppy drive %d (\"%s\") might be "
               "incorrect. Would you like to change it to \"%s\"?",
               number, path.c_str(), device.c_str()) == kYes;
}

// Machines from other systems name drives by letters.
void OfferDevicePath(int number, std::string* path) {
    const std::string device = FloppyLib_DriveDevicePath(number);
    if ((StrUtil_EqualsNoCase(*path, "A:") || StrUtil_EqualsNoCase(*path, "B:")) &&
        AskForDevicePath(number, *path, device)) {
        *path = device;
        ConfigDB_SetString(device.c_str(), "floppy%d.fileName", number);
        ConfigDB_WriteConfig();
    }
}

std::optional<std::string> FindPath(int number, bool isDevice) {
    if (!isDevice || !ConfigDB_GetBool(false, "floppy%d.autodetect", number)) {
        const auto path = ConfigDB_GetPathName(FloppyLib_DriveDevicePath(number).c_str(),
                                               "floppy%d.fileName", number);
        if (!path) {
            Msg_AppendFormatted("@&!*@*@(msg.floppy.fileName)floppy%d.fileName is missing.\n",
                                number);
        }
        return path;
    }
    const std::optional<std::string> found = QEVVmdb_GetAutodetectHostDevice(DriveName(number));
    if (found) {
        Log("FLOPPYLIB-MAIN : Using autodetect backend %s for %s.\n", found->c_str(),
            DriveName(number).c_str());
    }
    return found;
}

ConnectionStatus InsertMedium(FloppyLibDrive* medium, int number) {
    const auto type = ConfigDB_GetString("device", "floppy%d.fileType", number);
    auto path = FindPath(number, StrUtil_EqualsNoCase(*type, "device"));
    if (!path) {
        return STATUS_MISCONFIGURED;
    }
    if (type == "device") {
        OfferDevicePath(number, &*path);
        Floppy_WaitForTransfer(theFloppy);  // the guest may have begun one while the user thought
    }
    if (type != "file" && type != "device") {
        Msg_AppendFormatted(
            "@&!*@*@(msg.floppy.fileType)floppy%d.fileType must be a device or a file.\n", number);
        return STATUS_MISCONFIGURED;
    }
    if (path->size() > kMaxPathBytes) {
        Msg_AppendFormatted("@&!*@*@(msg.floppy.fileNameLen)floppy%d.fileName is too long.\n",
                            number);
        return STATUS_FAILED;
    }
    const FloppyConnectResult result =
        type == "device"
            ? FloppyHost_Connect(
                  medium, *path,
                  {.trackCache = ConfigDB_GetBool(false, "floppy%d.trackCache", number),
                   .allowInvalid = ConfigDB_GetBool(false, "floppy.allowInvalid"),
                   .aioManager = *ConfigDB_GetString("Generic", "floppy.aiomgr")})
            : FloppyImage_Connect(
                  medium, *path,
                  {.readOnly = ConfigDB_GetBool(false, "floppy%d.readonly", number),
                   .force1440K = ConfigDB_GetBool(false, "floppy.force144mb"),
                   .aioManager = *ConfigDB_GetString("QevSimple", "floppy.image.aiomgr")});
    if (result == FloppyConnectResult::CantOpen) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.floppy.connectfailure)Could not connect to floppy \"%s\". It is being "
            "used by another virtual machine or some other program. It will start disconnected.\n",
            path->c_str());
        return STATUS_FAILED;
    }
    return result == FloppyConnectResult::Connected ? STATUS_CONNECTED : ReportMisconfigured(*path);
}

enum class Medium { Configured, OfClient };

DeviceConnectResult Connect(Device* device, bool on, Medium medium) {
    const int number = static_cast<int>(static_cast<DriveDevice*>(device)->number);
    FloppyDrive& drive = theFloppy->drives[number];
    // A client that is gone won't answer.
    if (drive.remote && !on) {
        RemoteFloppy_AbortDrive(theFloppy);
    }
    Floppy_WaitForTransfer(theFloppy);
    ConnectionStatus status = on ? STATUS_CONNECTED : STATUS_DISCONNECTED;
    if (drive.IsConnected() == on) {
        Log("FLOPPYLIB-MAIN : Asked to %s while drive %d was already %s, ignoring\n",
            on ? "connect" : "disconnect", number, on ? "connected" : "disconnected");
    } else {
        if (on && medium == Medium::Configured) {
            status = InsertMedium(&drive.medium, number);
        } else {
            drive.remote = on;
            drive.medium.readOnly = false;
            drive.medium.geometry = {};
            FloppyLib_Disconnect(&drive.medium);
        }
        drive.change = drive.IsConnected() ? FloppyChange::Changed : FloppyChange::Empty;
        LED_SetEnabled(drive.led, drive.IsConnected());
        theFloppy->touched = true;
    }
    ConfigDB_Set(DictionaryValue::Int32(status), ConfigLayer::Recording,  // of this run
                 DriveName(number) + ".connectionStatus");
    Floppy_Publish();
    return status == STATUS_MISCONFIGURED ? DEVICE_CONNECT_BLOCKED
           : status == STATUS_FAILED      ? DEVICE_CONNECT_NOT_CONNECTABLE
                                          : DEVICE_CONNECT_DONE;
}

DeviceConnectResult FloppyConnect(Device* device, bool on) {
    return Connect(device, on, Medium::Configured);
}

// A client can't take the place of a medium that is connected here.
DeviceConnectResult RemoteFloppyQEV_ConnectCallback(Device* device, bool on) {
    const FloppyDrive& drive = theFloppy->drives[static_cast<DriveDevice*>(device)->number];
    return on && drive.IsConnected() ? DEVICE_CONNECT_NOT_CONNECTABLE
                                     : Connect(device, on, Medium::OfClient);
}

int RemoteFloppyQEV_CallbackWrapper(Device* device, uint32_t, std::span<const uint8_t> message) {
    return RemoteFloppy_Receive(
        theFloppy, &theFloppy->drives[static_cast<DriveDevice*>(device)->number], message);
}

// ---- The firmware's table of drives ------------------------------------------------------------

constexpr uint32_t kDriveTableOffset = 0x3E0;  // in the extended configuration space
constexpr uint8_t kDriveAbsent = 0x80;
constexpr uint8_t kDrivePresent = 0x8F;

struct DriveEntry {
    uint8_t status = kDriveAbsent;
    uint8_t type = 0;
    uint8_t heads = 0;
    uint8_t sectors = 0;
    uint8_t cylinders = 0;
    uint8_t reserved[3] = {};
};
using DriveTable = std::array<DriveEntry, kFloppyDrives>;
static_assert(sizeof(DriveTable) == 32);

uint32_t ReadDriveTable(void* data, uint32_t offset, uint32_t length, void* buffer) {
    DriveTable table;
    for (unsigned number = 0; number < kFloppyDrives; number++) {
        const FloppyDrive& drive = static_cast<FloppyController*>(data)->drives[number];
        const FloppyGeometry& geometry = drive.medium.geometry;
        if (drive.present) {
            table[number] = {.status = kDrivePresent,
                             .type = drive.type,
                             .heads = static_cast<uint8_t>(geometry.heads),
                             .sectors = static_cast<uint8_t>(geometry.sectors),
                             .cylinders = static_cast<uint8_t>(geometry.cylinders)};
        }
    }
    return ExtCfgDevice_ReadRecord(table, offset, length, buffer);
}

// ---- Power -------------------------------------------------------------------------------------

void FloppyReset(Device*) {
    Floppy_CancelTransfer(theFloppy);
    Floppy_CancelEnding(theFloppy);
    theFloppy->regs = {};
    theFloppy->touched = true;
}

void FloppyPowerOff(Device* device) {
    Floppy_CancelTransfer(theFloppy);
    Floppy_CancelEnding(theFloppy);
    Floppy_UnregisterPorts(theFloppy);
    for (FloppyDrive& drive : theFloppy->drives) {
        FloppyLib_Disconnect(&drive.medium);
    }
    theFloppy = nullptr;
    Device_DefaultPowerOff(device);
}

constexpr DeviceOps kControllerOps = {.powerOff = FloppyPowerOff, .reset = FloppyReset};
constexpr DeviceOps kDriveOps = {
    .powerOff = Device_DefaultPowerOff,
    .connect = FloppyConnect,
    .connectAux = RemoteFloppyQEV_ConnectCallback,
    .remoteData = RemoteFloppyQEV_CallbackWrapper,
};

void AddDrive(FloppyController* fdc, unsigned number) {
    FloppyDrive& drive = fdc->drives[number];
    auto* const device = new DriveDevice(number, &kDriveOps);
    const GuestOSId guest = GuestOS_GetId();
    drive.present = true;
    drive.device = device;
    drive.medium.realReadId = guest >= GUEST_OS_FREEBSD && guest <= GUEST_OS_FREEBSD11_64;
    drive.type = static_cast<uint8_t>(ConfigDB_GetInt32(0, "%s.driveType", device->name.c_str()));
    drive.led = LED_Create(device->name, LED_FLOPPY, 0);
    LED_SetEnabled(drive.led, false);
    device->lock = fdc->lock;
    Device_Register(device);
}

bool FloppyBackend_PowerOn() {
    std::vector<unsigned> present;
    for (unsigned number = 0; number < kFloppyDrives; number++) {
        if (ConfigDB_GetBool(number == 0, "floppy%u.present", number)) {
            present.push_back(number);
        }
    }
    if (present.empty() && HWVersionQEV_ConfigGetBool("sio.optionalDevs")) {
        auto* const module = new Device("FloppyClass", &Device_DefaultOps);
        module->lock = Device_GetDefaultLock();
        module->zoradClass = Floppy_GetZoradClass();
        Device_Register(module);
        return true;
    }
    auto* const fdc = theFloppy = new FloppyController("Floppy", &kControllerOps);
    fdc->lock = Device_GetDefaultLock();
    fdc->checkpointOps = &kFloppyCheckpointOps;
    fdc->zoradClass = Floppy_GetZoradClass();
    fdc->portOwner = IOSpace_NewOwnerId();
    fdc->synchronous = ConfigDB_GetBool(false, "floppy.synchronous");
    fdc->timeoutUs = int64_t{ConfigDB_GetInt32(100, "floppy.asyncTimeout")} * 1000;
    fdc->realTimeout = ConfigDB_GetBool(true, "floppy.asyncTimeoutReal");
    fdc->minTransferUs = GuestOS_ConfigGetInt32("floppy.minVirtualTime");
    fdc->minReadIdUs = GuestOS_ConfigGetInt32("floppy.minVirtualTimeReadID");
    PhysMem_RegisterDeviceLock(fdc->lock, false);
    if (HWVersionQEV_ConfigGetBool("floppy.fullPnP")) {
        fdc->driveTable.reset(ExtCfgDevice_RegisterRegion(
            "Floppy", kDriveTableOffset, sizeof(DriveTable), ReadDriveTable, nullptr, fdc));
    }
    Device_Register(fdc);
    for (const unsigned number : present) {
        AddDrive(fdc, number);
    }
    Floppy_Publish();
    return true;
}

}  // namespace

void Floppy_DisconnectAll(FloppyController* fdc) {
    for (unsigned number = 0; number < kFloppyDrives; number++) {
        if (fdc->drives[number].IsConnected()) {
            Device_ConnectByName(DriveName(number), false);
        }
    }
}

void Floppy_EnablePorts(uint16_t base, uint32_t irq, uint32_t dmaChannel) {
    Floppy_RegisterPorts(theFloppy, base, irq, dmaChannel);
}

void Floppy_DisablePorts() { Floppy_UnregisterPorts(theFloppy); }

POWERON_ROW(94, "FloppyBackend", FloppyBackend_PowerOn, nullptr);
