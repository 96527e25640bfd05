// Connecting and disconnecting devices: for clients, for the guest, and when the guest starts.
//
// Settings of a connectable device NAME:
//     NAME.startConnected               connected when the guest starts (TRUE)
//     NAME.clientDevice                 connected by a remote client alone
//     NAME.autodetect                   may find nothing to connect to
//     NAME.allowGuestConnectionControl  the guest may connect and disconnect it (TRUE)
//     NAME.migrateConnect               "connect" or "disconnect" when a clone arrives
#include "qev/main/device/deviceConnect.h"

#include <strings.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <memory>
#include <utility>

#include "lib/config/configDB.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "lib/policy/oqe.h"
#include "lib/poll/poll.h"
#include "lib/user/msg.h"
#include "qev/calls/backdoor.h"
#include "qev/calls/vcpus.h"
#include "qev/calls/vmdb.h"
#include "qev/calls/zorad.h"
#include "qev/checkpoint/migrate.h"
#include "qev/main/config/policyQEV.h"
#include "qev/main/device/deviceInt.h"
#include "qev/main/device/remoteDeviceInt.h"
#include "qev/main/vm.h"
#include "qev/zorad/zorad.h"

namespace {

std::atomic<bool> devicesChanged = false;

bool IsClientDevice(const Device* device) {
    return ConfigDB_GetBool(false, "%s.clientDevice", device->name.c_str());
}

bool StartsConnected(const Device* device) {
    return ConfigDB_GetBool(true, "%s.startConnected", device->name.c_str());
}

// --- Reporting failures ---

enum class ConnectError : int { Connect = 0, Disconnect = 1, Policy = 2 };

struct ErrorReport {
    ConnectError error;
    std::string name;
    MsgList messages;
};

void PostErrorReport(void* data) {
    const std::unique_ptr<ErrorReport> report(static_cast<ErrorReport*>(data));
    const char* name = report->name.c_str();
    Msg_AppendMsgList(report->messages);
    switch (report->error) {
        case ConnectError::Connect:
            Msg_AppendAndPost(MsgSeverity::Error,
                              "@&!*@*@(msg.device.badconnect)Failed to connect virtual device "
                              "'%s'.\n",
                              name);
            return;
        case ConnectError::Disconnect:
            Msg_AppendAndPost(MsgSeverity::Error,
                              "@&!*@*@(msg.device.baddisconnect)Failed to disconnect virtual "
                              "device '%s'.\n",
                              name);
            return;
        case ConnectError::Policy:
            Msg_AppendAndPost(MsgSeverity::Error,
                              "@&!*@*@(msg.device.policyBlocked)Device '%s' cannot be connected "
                              "because it is blocked by the OQE administrator.\n",
                              name);
            return;
    }
}

// The user sees it from the poll loop: the caller may hold locks or run on a virtual CPU.
void ScheduleErrorReport(ConnectError error, const Device* device, MsgList* messages) {
    auto report =
        std::make_unique<ErrorReport>(ErrorReport{error, device->name, Devices_TakeMessages()});
    MsgList_AppendList(messages, MsgList(report->messages));
    VERIFY(Poll_Callback(PollMaskMain, 0, PostErrorReport, report.release(), PollRTime, 0,
                         nullptr) == PollSuccess);
}

// --- Start of the guest ---

void PublishConnection(const Device* device, bool on) {
    const char* client = device->clientString ? device->clientString->c_str() : "XXX";
    QEVVmdb_Connect(device->name, on ? client : nullptr);
}

bool SuppressPowerOnMessages() {
    constexpr char kKey[] = "device.suppressPowerOnMessages";
    return ConfigDB_GetBool(false, kKey) || (ConfigDB_NotSet(kKey) && OQE_IsManagedVM());
}

void StartConnected(Device* device, bool suppressMessages) {
    DeviceRegistration* registration = device->registration.get();
    const bool wanted = Checkpoint_GetMode() == CHECKPOINT_MODE_RESTORING
                            ? registration->connected.load()
                            : StartsConnected(device);
    if (!wanted || !PolicyQEV_IsDeviceAllowed(device->name) || IsClientDevice(device)) {
        registration->connected = false;
        return;
    }
    DeviceConnectResult result;
    {
        const DeviceLockScope lock(device);
        result = device->ops->connect(device, true);
    }
    registration->connected = result == DEVICE_CONNECT_DONE;
    registration->failedToConnect = result != DEVICE_CONNECT_DONE;
    QEVVmdb_SetDevPresent(device->name, result);
    Devices_NoteChanged();
    if (result == DEVICE_CONNECT_DONE) {
        PublishConnection(device, true);
    } else if (result == DEVICE_CONNECT_BLOCKED && suppressMessages) {
        Msg_Reset(true);
    } else {
        Msg_AppendAndPost(
            MsgSeverity::Warning,
            "@&!*@*@(msg.device.startdisconnected)Virtual device '%s' will start disconnected.\n",
            device->name.c_str());
    }
}

// A clone's network adapters can be told to change their connection on arrival.
void MigrateConnect(Device* device) {
    constexpr std::string_view kPrefix = "ethernet";
    if (strncasecmp(device->name.c_str(), kPrefix.data(), kPrefix.size()) != 0) {
        return;
    }
    const auto wish = ConfigDB_GetString("", "%s.migrateConnect", device->name.c_str());
    const bool on = wish == "connect";
    if (!on && wish != "disconnect") {
        return;
    }
    QEVZoradClassEthernet_SetMigrateConnect(device->instance, 0);
    if (Device_Connect(device, on) != DEVICE_CONNECT_DONE) {
        Log("Failed migrate %sconnect for device %s\n", on ? "" : "dis", device->name.c_str());
    }
}

void PostPowerOn(Device* device) {
    if (device->ops->postPowerOn != nullptr) {
        const DeviceLockScope lock(device);
        device->ops->postPowerOn(device);
    }
}

// --- Checkpoints: which devices are connected ---

int32_t CheckpointDevices(CheckpointState* state, void*) {
    const CheckpointMode mode = Checkpoint_GetMode();
    devicesChanged = false;
    DevicesCheckpointResets(state);
    for (Device* device : DeviceList()) {
        if (device->ops->connect == nullptr) {
            continue;
        }
        bool connected = device->registration->connected || device->registration->failedToConnect;
        const std::string key = device->name + ".connected";
        const bool found = Checkpoint_Bool(state, key, &connected);
        if (mode == CHECKPOINT_MODE_SAVING) {
            if (!found) {
                return CHECKPOINT_FAILED;
            }
            continue;
        }
        if (!found && mode == CHECKPOINT_MODE_RESTORING) {
            connected = StartsConnected(device);
        }
        // Its client is gone.
        device->registration->connected = connected && !IsClientDevice(device);
    }
    return CHECKPOINT_DONE;
}

constexpr CheckpointGroupOps kDevicesGroupOps = {
    .checkpoint = CheckpointDevices,
    .saveNeeded = [](void*) { return devicesChanged.load(); },
};

bool DeviceEarly_PowerOn() {
    devicesChanged = false;
    DevicesForgetResets();
    Checkpoint_RegisterGroup("devices", kDevicesGroupOps, nullptr, nullptr);
    return true;
}

void DeviceEarly_PowerOff(Device*) { Checkpoint_UnregisterGroup("devices"); }

// --- The guest's commands ---
//
// The guest reads a table of the devices that it may connect, 4 bytes at a time:
//
//     offset  size  meaning
//          0    32  name, ended by a NUL
//         32     4  index of the entry
//         36     1  1: connected
//         37     3  0
//
// Both commands run with the VM lock held, which guards the table.

constexpr int kReadDeviceInfo = 11;
constexpr int kConnectDevice = 12;
constexpr int kArgumentRegister = 3;
constexpr size_t kGuestEntries = 52;
constexpr size_t kGuestNameSize = 32;
constexpr uint32_t kLastOffset = 36;

// The names; absent entries are empty. Made when the guest starts to read an entry.
std::string guestEntries[kGuestEntries];

bool MayGuestConnect(const std::string& name) {
    return ConfigDB_GetBool(true, "%s.allowGuestConnectionControl", name.c_str());
}

void FillGuestEntries() {
    std::fill(std::begin(guestEntries), std::end(guestEntries), std::string());
    size_t entry = 0;
    for (const DeviceConnectable& device : Device_ListConnectable(kGuestEntries)) {
        if (!MayGuestConnect(device.name)) {
            continue;
        }
        if (device.name.size() >= kGuestNameSize) {
            Warning("Device name %s is too long for backdoor call.\n", device.name.c_str());
        }
        guestEntries[entry++] = device.name;
    }
}

bool IsConnected(const std::string& name) {
    const Device* device = Device_Lookup(name);
    return device != nullptr && Device_IsConnected(device);
}

uint32_t ReadDeviceInfo(void*) {
    const uint32_t argument = VC_GetReg32(kArgumentRegister);
    const uint32_t offset = argument & 0xFFFF;
    const uint32_t index = argument >> 16;
    static uint32_t badOffsets = 0;
    static uint32_t badIndices = 0;
    if (offset > kLastOffset) {
        LogThrottled(&badOffsets, "Ignoring backdoor info request for offset %d\n",
                     static_cast<int>(offset));
        return false;
    }
    if (offset == 0) {
        FillGuestEntries();
    }
    if (index >= kGuestEntries) {
        LogThrottled(&badIndices, "Ignoring backdoor info request for device %d\n",
                     static_cast<int>(index));
        return false;
    }
    const std::string& name = guestEntries[index];
    if (name.empty()) {
        return false;
    }
    uint8_t entry[kLastOffset + sizeof(uint32_t)] = {};
    memcpy(entry, name.data(), std::min(name.size(), kGuestNameSize - 1));
    memcpy(entry + kGuestNameSize, &index, sizeof index);
    entry[kLastOffset] = IsConnected(name);
    uint32_t value;
    memcpy(&value, entry + offset, sizeof value);
    VC_SetReg32(kArgumentRegister, value);
    return true;
}

uint32_t ConnectDevice(void*) {
    const uint32_t argument = VC_GetReg32(kArgumentRegister);
    const uint32_t index = argument & 0x7FFFFFFF;
    const bool on = argument >> 31 != 0;
    if (index >= kGuestEntries || guestEntries[index].empty()) {
        return false;
    }
    const std::string name = guestEntries[index];
    if (!MayGuestConnect(name)) {
        Log_Level(LOG_LEVEL_AUDIT,
                  "%s: Security checks blocked device '%s' from attempting a %sconnect request\n",
                  "DeviceConnectionControl", name.c_str(), on ? "" : "dis");
        return false;
    }
    Device_ConnectByName(name, on);
    return IsConnected(name) == on;
}

bool Device_PowerOn() {
    constexpr char kIsolation[] = "deviceConnectableDisable";
    constexpr uint32_t kFlags = BACKDOOR_VM_LOCK | BACKDOOR_ANY_PRIVILEGE;
    Backdoor_RegisterCommand(kReadDeviceInfo, kIsolation, ReadDeviceInfo, nullptr, nullptr, kFlags);
    Backdoor_RegisterCommand(kConnectDevice, kIsolation, ConnectDevice, nullptr, nullptr, kFlags);
    return true;
}

}  // namespace

MsgList Devices_TakeMessages() {
    MsgList messages = Msg_TakeList();
    messages.messages.reverse();
    return messages;
}

void Devices_NoteChanged() { devicesChanged = true; }

DeviceConnectResult Device_ConnectExplained(Device* device, bool on, MsgList* messages) {
    if (device == nullptr) {
        return DEVICE_CONNECT_NOT_CONNECTABLE;
    }
    const char* name = device->name.c_str();
    if (device->ops->connect == nullptr) {
        Warning("Attempting to %sconnect undisconnectable device \"%s\".\n", on ? "" : "dis", name);
        return DEVICE_CONNECT_NOT_CONNECTABLE;
    }
    if (!on) {
        if (const auto result = RemoteDevice_Disconnect(device)) {
            return *result;
        }
    }
    if (on && !PolicyQEV_IsDeviceAllowed(device->name)) {
        ScheduleErrorReport(ConnectError::Policy, device, messages);
        return DEVICE_CONNECT_BLOCKED;
    }
    if (on && IsClientDevice(device)) {
        return DEVICE_CONNECT_DONE;
    }
    DeviceConnectResult result;
    {
        const DeviceLockScope lock(device);
        result = device->ops->connect(device, on);
    }
    if (result == DEVICE_CONNECT_DONE) {
        DeviceSetConnected(device, on);
    } else if (result == DEVICE_CONNECT_LATER) {
        MsgList_AppendList(messages, Devices_TakeMessages());
    } else if (!(on && ConfigDB_GetBool(false, "%s.autodetect", name) && !Msg_HasPending())) {
        ScheduleErrorReport(on ? ConnectError::Connect : ConnectError::Disconnect, device,
                            messages);
    }
    return result;
}

DeviceConnectResult Device_Connect(Device* device, bool on) {
    return Device_ConnectExplained(device, on, nullptr);
}

DeviceConnectResult Device_ConnectByName(const std::string& name, bool on) {
    Device* device = Device_Lookup(name);
    if (device == nullptr) {
        Warning("Attempting to %sconnect nonexistent device \"%s\".\n", on ? "" : "dis",
                name.c_str());
    }
    return Device_Connect(device, on);
}

void DeviceSetConnected(Device* device, bool on) {
    PublishConnection(device, on);
    Devices_NoteChanged();
    device->registration->connected = on;
    device->registration->failedToConnect = false;
}

void Device_NotifyClientChange(Device* device, const std::optional<std::string>& client) {
    device->clientString = client;
    PublishConnection(device, false);
    PublishConnection(device, true);
}

std::vector<DeviceConnectable> Device_ListConnectable(size_t max) {
    std::vector<DeviceConnectable> devices;
    for (const Device* device : DeviceList()) {
        if (devices.size() == max) {
            break;
        }
        if (device->ops->connect != nullptr) {
            devices.push_back({device->name, Device_IsConnected(device)});
        }
    }
    return devices;
}

void Device_PostHotAdd(Device* device) {
    PostPowerOn(device);
    if (device->ops->connect != nullptr) {
        StartConnected(device, SuppressPowerOnMessages());
    }
}

void Devices_PostPowerOn() {
    const bool suppressMessages = SuppressPowerOnMessages();
    for (Device* device : DeviceList()) {
        PostPowerOn(device);
    }
    const bool arrivingClone =
        Checkpoint_GetMode() == CHECKPOINT_MODE_RESTORING &&
        Checkpoint_GetOperation(theCurrentVM->checkpoint) == CHECKPOINT_OPERATION_MIGRATION &&
        Migrate_GetMigrationType() == MIGRATION_INSTANT_CLONE;
    for (Device* device : DeviceList()) {
        if (device->ops->connect != nullptr) {
            StartConnected(device, suppressMessages);
            if (arrivingClone) {
                MigrateConnect(device);
            }
        }
    }
}

void Devices_ZoradRefreshAll() {
    if (theCurrentVM == nullptr) {
        return;
    }
    const RecLockScope lock(theCurrentVM->vmLock);
    for (Device* device : DeviceList()) {
        if (device->zoradClass != nullptr) {
            device->zoradClass->refresh(device);
        }
    }
}

POWERON_ROW(143, "DeviceEarly", DeviceEarly_PowerOn, DeviceEarly_PowerOff);
POWERON_ROW(169, "Device", Device_PowerOn, nullptr);
