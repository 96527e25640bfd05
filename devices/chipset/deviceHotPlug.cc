// Its windows in the extended configuration space:
//
//     "devHP"    0  4  the configuration word
//                4  4  written: ejects device (low half) behind the bridge (high half)
//     "devName"  0  4  written: selects bridge << 16 | device << 8 | function
//                      read: (the owner's instance + 1) << 24 | the function's BDF
//                4  32 the owner's name in UTF-16, padded with zeros
#include "devices/chipset/deviceHotPlug.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "devices/chipset/acpiNotify.h"
#include "devices/chipset/extCfg.h"
#include "devices/pci/pci.h"
#include "lib/lock/userLock.h"
#include "lib/moduleTable/moduleRows.h"
#include "qev/calls/chipset.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/device/device.h"
#include "qev/main/vm.h"

namespace {

constexpr uint32_t kConfigRegister = 0;
constexpr uint32_t kEjectRegister = 4;
constexpr uint32_t kConfigReady = 0x02;
constexpr uint32_t kConfigAlwaysSet = 0x3C;
constexpr uint32_t kConfigAtReset = 0x3F;

constexpr uint32_t kNameOffset = 4;
constexpr uint32_t kInstanceShift = 24;

constexpr uint32_t kEvent = 1;
constexpr uint32_t kAddClient = 1;
constexpr uint32_t kRemoveClient = 2;
constexpr int kCheckpointIndex = 1;

}  // namespace

struct DeviceHotPlug : Device {
    explicit DeviceHotPlug(const DeviceOps* deviceOps) : Device("devHP", deviceOps) {}

    uint32_t config = kConfigAtReset;
    uint32_t selectedNumber = 0;
    std::array<char16_t, 16> selectedName = {};

    ExtCfgRegionPtr region;
    ExtCfgRegionPtr nameRegion;  // null in older hardware versions
    AcpiNotifyQueuePtr queue;
    AcpiNotifyClientPtr addClient;
    AcpiNotifyClientPtr removeClient;
};

namespace {

DeviceHotPlug* TheDevice() { return theCurrentVM->deviceHotPlug; }

uint32_t ReadRegisters(void*, uint32_t offset, uint32_t length, void* buffer) {
    return ExtCfgDevice_ReadRecord(TheDevice()->config, offset, length, buffer);
}

uint32_t WriteRegisters(void*, uint32_t offset, uint32_t length, void* buffer) {
    uint32_t value;
    if (length != sizeof value) {
        return length;
    }
    memcpy(&value, buffer, sizeof value);
    if (offset == kConfigRegister) {
        TheDevice()->config = value | kConfigAlwaysSet;
    } else if (offset == kEjectRegister) {
        PCI_HotRemoveSlot(PCI_GetBridgeBusById(static_cast<int32_t>(value >> 16)),
                          value & UINT16_MAX);
    }
    return length;
}

uint32_t ReadName(void*, uint32_t offset, uint32_t length, void* buffer) {
    if (offset >= kNameOffset) {
        return ExtCfgDevice_ReadRecord(TheDevice()->selectedName, offset - kNameOffset, length,
                                       buffer);
    }
    if (offset == 0 && length == sizeof(uint32_t)) {
        return ExtCfgDevice_ReadRecord(TheDevice()->selectedNumber, 0, length, buffer);
    }
    length = std::min(length, kNameOffset - offset);
    memset(buffer, 0xFF, length);
    return length;
}

uint32_t SelectFunction(void*, uint32_t offset, uint32_t length, void* buffer) {
    uint32_t value;
    if (offset != 0 || length != sizeof value) {
        return length;
    }
    memcpy(&value, buffer, sizeof value);
    const PCIBus* const bus = PCI_GetBridgeBusById(static_cast<int32_t>(value >> 16));
    const uint32_t slot = value >> 8 & 0xFF;
    const uint32_t function = value & 0xFF;
    DeviceHotPlug* const device = TheDevice();
    device->selectedNumber = 1u << kInstanceShift;
    device->selectedName = {};
    if (bus != nullptr && slot < kPCIDevicesPerBus && function < kPCIFunctionsPerSlot) {
        uint8_t instance = 0;
        const std::string& name = PCI_GetDeviceAt(bus, slot, function, &instance);  // in ASCII
        device->selectedNumber =
            (instance + 1u) << kInstanceShift | PCI_BDF(PCI_GetBusNumber(bus), slot, function);
        std::copy_n(name.begin(), std::min(name.size(), device->selectedName.size()),
                    device->selectedName.begin());
    }
    return length;
}

void Reset(Device*) {
    DeviceHotPlug* const device = TheDevice();
    device->config = kConfigAtReset;
    device->selectedNumber = 0;
    device->selectedName = {};
    AcpiNotifyQueue_Reset(device->queue.get());
}

int32_t Checkpoint(CheckpointState* state, void*) {
    DeviceHotPlug* const device = TheDevice();
    Checkpoint_Uint32(state, "devHP:config", &device->config);
    if (device->nameRegion != nullptr) {
        Checkpoint_Uint32(state, "devHP:curDevNum", &device->selectedNumber);
        Checkpoint_Block(state, "devHP:curDevName", device->selectedName.data(),
                         sizeof device->selectedName);
    }
    return AcpiNotifyQueue_Checkpoint(state, device->queue.get(), kCheckpointIndex)
               ? CHECKPOINT_DONE
               : CHECKPOINT_FAILED;
}

void PowerOff(Device* device) {
    theCurrentVM->deviceHotPlug = nullptr;
    Device_DefaultPowerOff(device);
}

constexpr DeviceOps kDeviceOps = {
    .powerOff = PowerOff,
    .reset = Reset,
};
constexpr CheckpointGroupOps kCheckpointOps = {.checkpoint = Checkpoint};

bool PowerOn() {
    if (Chipset_GetVersion() == 0) {
        return true;
    }
    auto device = std::make_unique<DeviceHotPlug>(&kDeviceOps);
    device->queue = AcpiNotifyQueue_Create("devHPNotifyQueue", kEvent, 0xB0, 80);
    if (device->queue == nullptr) {
        return false;
    }
    device->addClient =
        AcpiNotifyQueue_AddClient(device->queue.get(), kAddClient, nullptr, nullptr);
    device->removeClient =
        AcpiNotifyQueue_AddClient(device->queue.get(), kRemoveClient, nullptr, nullptr);
    device->region.reset(
        ExtCfgDevice_RegisterRegion("devHP", 0xA0, 16, ReadRegisters, WriteRegisters, nullptr));
    if (HWVersionQEV_ConfigGetBool("pci.devname.available")) {
        device->nameRegion.reset(
            ExtCfgDevice_RegisterRegion("devName", 0x410, 36, ReadName, SelectFunction, nullptr));
    }
    device->lock = Device_GetDefaultLock();
    device->checkpointOps = &kCheckpointOps;
    theCurrentVM->deviceHotPlug = device.release();
    Device_Register(TheDevice());
    return true;
}

}  // namespace

POWERON_ROW(98, "DeviceHotPlug", PowerOn, nullptr);

void DeviceHotPlug_Notify(int32_t bridgeId, uint32_t device, bool add) {
    if (const DeviceHotPlug* const notifier = TheDevice()) {
        const uint32_t payload[] = {static_cast<uint32_t>(bridgeId) << 16 | device};
        AcpiNotifyClient_Post((add ? notifier->addClient : notifier->removeClient).get(), 0,
                              payload);
    }
}

bool DeviceHotPlug_IsReady() {
    const RecLockScope scope(Device_GetDefaultLock());
    return TheDevice() == nullptr || (TheDevice()->config & kConfigReady) != 0;
}
