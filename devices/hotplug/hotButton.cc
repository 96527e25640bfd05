#include "devices/hotplug/hotButton.h"

#include <algorithm>
#include <atomic>

#include "devices/chipset/acpiNotify.h"
#include "devices/chipset/extCfg.h"
#include "lib/config/configDB.h"
#include "lib/hostPower/button.h"
#include "lib/lock/userLock.h"
#include "lib/moduleTable/moduleRows.h"
#include "qev/calls/chipset.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/device/device.h"
#include "qev/main/vm.h"
#include "vmcore/monitorAction.h"
#include "zorad/modules/HotButton.h"

struct HotButton : Device {
    explicit HotButton(const DeviceOps* deviceOps) : Device("HotButton", deviceOps) {}

    uint32_t available = 0;
    bool hasLidStatus = false;
    std::atomic<uint32_t> sleepState = 0;  // 1 while the guest is in S1
    ExtCfgRegionPtr region;
    AcpiNotifyClientPtr client;
};

namespace {

constexpr const char* kButtonKeys[] = {
    "sleepButton.available",
    "powerButton.available",
    "lidButton.available",
    "brightnessUpButton.available",
    "brightnessDownButton.available",
    "brightnessAutoButton.available",
    "extVideoButton.available",
    "wifiToggleButton.available",
    "bluetoothToggleButton.available",
    "batteryStatusButton.available",
    "vendorPanicButton.available",
};
constexpr uint64_t kLidOpen = uint64_t{1} << 32;

HotButton* TheDevice() { return theCurrentVM->hotButton; }

// Every eight bytes of the window hold the same: the buttons, and the lid's state above them.
uint32_t Read(void*, uint32_t offset, uint32_t length, void* buffer) {
    const HotButton* const device = TheDevice();
    const uint64_t value =
        device->available | (device->hasLidStatus && Button_QueryLid() ? kLidOpen : 0);
    offset %= sizeof value;
    return ExtCfgDevice_ReadRecord(value, offset, std::min<uint32_t>(length, sizeof value - offset),
                                   buffer);
}

int32_t Checkpoint(CheckpointState* state, void*) {
    HotButton* const device = TheDevice();
    if (!Checkpoint_IsSaving()) {
        device->available = 0;
        device->hasLidStatus = true;
    }
    Checkpoint_Uint32(state, "hbtn:hotButtonsAllowed", &device->available);
    Checkpoint_Bool(state, "hbtn:lidStatusPresent", &device->hasLidStatus);
    return CHECKPOINT_DONE;
}

void PowerOff(Device* device) {
    theCurrentVM->hotButton = nullptr;
    Device_DefaultPowerOff(device);
}

constexpr DeviceOps kDeviceOps = {.powerOff = PowerOff};
constexpr CheckpointGroupOps kCheckpointOps = {
    .checkpoint = Checkpoint,
    .saveNeeded = Checkpoint_SaveNotNeeded,
};

bool PowerOn() {
    if (Chipset_GetVersion() == 0) {
        return true;
    }
    auto* const device = new HotButton(&kDeviceOps);
    device->lock = Device_GetDefaultLock();
    device->checkpointOps = &kCheckpointOps;
    device->zoradClass = HotButton_GetZoradClass();
    device->region.reset(
        ExtCfgDevice_RegisterRegion("HotButton", 0x3000, 256, Read, nullptr, nullptr));
    device->client = AcpiNotifyQueue_AddClient(nullptr, ACPI_NOTIFY_HOT_BUTTON, nullptr, nullptr);
    device->available = HotButton_GetConfigured();
    device->hasLidStatus = ConfigDB_GetBool(false, "chipset.useHotButtons") &&
                           ConfigDB_GetBool(true, "lidStatus.available");
    Device_Register(device);
    theCurrentVM->hotButton = device;
    HotButton_Press(kHotButtonLid);  // so that the guest looks whether it is open
    return true;
}

}  // namespace

const ZoradVTable_HotButton _zoradvtable_HotButton = {
    .fieldsGet =
        [](Device* device, HotButtonFields* fields) {
            fields->sleepState = static_cast<HotButton*>(device)->sleepState;
        },
};

POWERON_ROW(106, "HotButton", PowerOn, nullptr);

uint32_t HotButton_GetConfigured() {
    uint32_t mask = 0;
    if (ConfigDB_GetBool(false, "chipset.useHotButtons")) {
        for (uint32_t i = 0; i < std::size(kButtonKeys); i++) {
            mask |= uint32_t{ConfigDB_GetBool(false, "%s", kButtonKeys[i])} << (i + 1);
        }
    }
    return mask;
}

HotButtonResult HotButton_Press(uint32_t button) {
    const RecLockScope scope(Device_GetDefaultLock());
    const HotButton* const device = TheDevice();
    if (device == nullptr || button >= 32 || (device->available >> button & 1) == 0) {
        return HOT_BUTTON_UNAVAILABLE;
    }
    if (button != 0) {
        MonitorAction_WakeFromPoweronSuspend();
        AcpiNotifyClient_Post(device->client.get(), uint64_t{button} << 32 | ACPI_NOTIFY_HOT_BUTTON,
                              {&button, 1});
    }
    return HOT_BUTTON_PRESSED;
}

void HotButton_SetSleepState(uint32_t state) {
    if (TheDevice() != nullptr) {
        TheDevice()->sleepState = state;
        HotButton_Publish();
    }
}
