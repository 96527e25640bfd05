#include "devices/hotplug/oemDevice.h"

#include <algorithm>
#include <array>
#include <utility>

#include "devices/chipset/chipset.h"
#include "devices/hotplug/hotButton.h"
#include "lib/config/configDB.h"
#include "lib/hostPower/battery.h"
#include "lib/hostPower/button.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/poll/poll.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/device/device.h"

namespace {

// ---- Commands and state ------------------------------------------------------------------------

constexpr uint32_t kCommandMark = 0x40E9;
enum Command : uint32_t {
    COMMAND_STA = 0x81,  // these four answer as the ACPI methods of their names do
    COMMAND_BIF = 0x82,
    COMMAND_BST = 0x83,
    COMMAND_PSR = 0x84,
    COMMAND_APM_STATUS = 0x85,
    COMMAND_TAKE_CHANGE = 0x86,
    COMMAND_ENABLE_BATTERY_EVENTS = 0x87,
    COMMAND_ENABLE_BUTTON_EVENTS = 0x88,
    COMMAND_LIST_BUTTONS = 0x89,
};

constexpr uint8_t kBatteryEvents = 0x1;
constexpr uint8_t kButtonEvents = 0x2;

constexpr uint32_t kGPESource = 0;
constexpr int64_t kPollPeriodUs = 1'000'000;

using Answer = std::array<uint32_t, 32>;
constexpr uint32_t kEnd = 1;  // follows the words of some answers
constexpr uint32_t kUnknown = UINT32_MAX;

struct OEMDeviceState : Device {
    explicit OEMDeviceState(const DeviceOps* deviceOps) : Device("OEMDevice", deviceOps) {}

    bool HasBattery() const { return acpiBattery || apmBattery; }

    const bool acpiBattery = ConfigDB_GetBool(false, "chipset.useAcpiBattery");
    const bool apmBattery = ConfigDB_GetBool(false, "chipset.useApmBattery");
    const bool hotButtons = ConfigDB_GetBool(false, "chipset.useHotButtons");

    uint8_t events = 0;  // that the guest has enabled
    uint8_t savedEvents = 0;
    BatteryChange change = BatteryChange::None;  // that the guest hasn't taken yet
    bool restored = false;                       // and the guest may know another host's batteries
    Answer answer = {};
    size_t numRead = 0;
};
OEMDeviceState* oem = nullptr;

// ---- ACPI --------------------------------------------------------------------------------------

bool GetACPIBattery(int number, BatteryInfo* info) {
    return oem->acpiBattery && number != 0 && Battery_GetInfo(number, info);
}

// Device 0 is the AC adapter.
uint32_t DeviceStatus(int number) {
    constexpr uint32_t kWorking = 0x0F;
    constexpr uint32_t kBatteryPresent = 0x10;
    BatteryInfo info;
    if (!GetACPIBattery(number, &info)) {
        return number == 0 ? kWorking : 0;
    }
    return info.capacityState == BatteryCapacityState::NotPresent ? kWorking
                                                                  : kWorking | kBatteryPresent;
}

Answer BatteryInformation(int number) {
    BatteryInfo info;
    if (!GetACPIBattery(number, &info)) {
        return {0, kUnknown, kUnknown, 1, kUnknown, kUnknown, kUnknown, kUnknown, kUnknown, kEnd};
    }
    return {info.powerUnit != BatteryPowerUnit::Milliwatt,
            static_cast<uint32_t>(info.designCapacity),
            static_cast<uint32_t>(info.lastFullCapacity),
            info.technology != BatteryTechnology::NonRechargeable,
            static_cast<uint32_t>(info.designVoltageMV),
            static_cast<uint32_t>(info.designCapacityWarning),
            static_cast<uint32_t>(info.designCapacityLow),
            static_cast<uint32_t>(info.capacityGranularity1),
            static_cast<uint32_t>(info.capacityGranularity2),
            kEnd};
}

Answer BatteryState(int number) {
    constexpr uint32_t kDischarging = 0x1;
    constexpr uint32_t kCharging = 0x2;
    constexpr uint32_t kCritical = 0x4;
    constexpr int32_t kAssumedVoltageMV = 10000;  // ACPI wants one of a rechargeable battery
    BatteryInfo info;
    if (!GetACPIBattery(number, &info)) {
        return {0, 0, 0, 0, kEnd};
    }
    if (info.presentVoltageMV == -1 && info.technology != BatteryTechnology::NonRechargeable) {
        info.presentVoltageMV = kAssumedVoltageMV;
    }
    return {(info.chargingState == BatteryChargingState::Discharging ? kDischarging : 0) |
                (info.chargingState == BatteryChargingState::Charging ? kCharging : 0) |
                (info.capacityState == BatteryCapacityState::Critical ? kCritical : 0),
            static_cast<uint32_t>(info.presentRate), static_cast<uint32_t>(info.remainingCapacity),
            static_cast<uint32_t>(info.presentVoltageMV), kEnd};
}

// ---- APM ---------------------------------------------------------------------------------------

constexpr uint32_t kAPMUnknown = 0xFF;
constexpr uint32_t kAPMUnknownTime = 0xFFFF;

uint32_t APMTime(int32_t seconds) {
    constexpr int32_t kLargest = 0x7FFE;
    constexpr uint32_t kInMinutes = 0x8000;
    if (seconds < 0) {
        return kAPMUnknownTime;
    }
    return seconds <= kLargest
               ? static_cast<uint32_t>(seconds)
               : static_cast<uint32_t>(std::min(seconds / 60, kLargest)) | kInMinutes;
}

// The dwords are the BIOS's registers: AC line << 8 | status, flag << 8 | percentage, the time, the
// number of batteries, 0, and whether the battery's number was valid.
Answer APMStatus(int number) {
    constexpr uint32_t kOnLine = 1;
    constexpr uint32_t kFlagNoSystemBattery = 0x80;
    constexpr uint32_t kFlagCharging = 0x10;
    constexpr struct {
        uint32_t status, flag;
    } kByCapacityState[] = {
        {0, 0x01}, {1, 0x02}, {2, 0x04}, {kAPMUnknown, 0x10}, {kAPMUnknown, kAPMUnknown},
    };
    BatteryStatus status;
    if (!oem->apmBattery || !Battery_GetStatus(number, &status)) {
        return {kOnLine << 8 | kAPMUnknown,
                kFlagNoSystemBattery << 8 | kAPMUnknown,
                kAPMUnknownTime,
                0,
                0,
                number == 0};
    }
    const BatteryACState ac = Battery_GetACState();
    const uint32_t line =
        ac == BatteryACState::Unknown ? kAPMUnknown : ac == BatteryACState::OnLine;
    const auto& state = kByCapacityState[static_cast<size_t>(status.capacityState)];
    const uint32_t flag =
        state.flag | (status.chargingState == BatteryChargingState::Charging ? kFlagCharging : 0);
    return {line << 8 | state.status,
            flag << 8 | static_cast<uint8_t>(status.percentRemaining),
            APMTime(status.secondsRemaining),
            static_cast<uint32_t>(Battery_GetCount()),
            0,
            true};
}

// ---- Events ------------------------------------------------------------------------------------

BatteryChange TakeChange() {
    Chipset_SetGPESource(kGPESource, false);
    return std::exchange(oem->change, BatteryChange::None);
}

// What the guest notifies its battery object of.
uint32_t NotifyCodeOf(BatteryChange change) {
    constexpr uint32_t kStatusChanged = 0x80;
    constexpr uint32_t kInformationChanged = 0x81;
    return change == BatteryChange::Status        ? kStatusChanged
           : change == BatteryChange::Information ? kInformationChanged
                                                  : 0;
}

void OEMDevice_Poll(void*) {
    if (oem->HasBattery() && (oem->events & kBatteryEvents) != 0) {
        Battery_Tick();
        BatteryChange change = Battery_GetChanges();
        if (std::exchange(oem->restored, false)) {
            change = BatteryChange::Information;
        }
        if (change > oem->change) {
            oem->change = change;
            Chipset_SetGPESource(kGPESource, true);
        }
    }
    if (oem->hotButtons && (oem->events & kButtonEvents) != 0) {
        for (ButtonEvent event; (event = Button_GetEvent()) != ButtonEvent::None;) {
            Chipset_PressButton(static_cast<uint32_t>(event));
        }
    }
}

Answer RunCommand(uint32_t command, int argument) {
    switch (command) {
        case COMMAND_STA:
            return {DeviceStatus(argument)};
        case COMMAND_BIF:
            return BatteryInformation(argument);
        case COMMAND_BST:
            return BatteryState(argument);
        case COMMAND_PSR:
            return {!oem->acpiBattery || Battery_GetACState() != BatteryACState::OffLine, kEnd};
        case COMMAND_APM_STATUS:
            return APMStatus(argument);
        case COMMAND_TAKE_CHANGE:
            return {NotifyCodeOf(TakeChange())};
        case COMMAND_ENABLE_BATTERY_EVENTS:
            oem->events |= kBatteryEvents;
            return {TakeChange() != BatteryChange::None};
        case COMMAND_ENABLE_BUTTON_EVENTS:
            oem->events |= kButtonEvents;
            return {};
        case COMMAND_LIST_BUTTONS:
            return {HotButton_GetConfigured() >> 1};
        default:
            return {};
    }
}

// ---- Checkpoint, power-on and power-off --------------------------------------------------------

int32_t Checkpoint(CheckpointState* state, void*) {
    Checkpoint_Uint8(state, "batteryIntrSupport", &oem->events);
    oem->savedEvents = oem->events;
    oem->restored |= !Checkpoint_IsSaving();
    return CHECKPOINT_DONE;
}

void PowerOff(Device* device) {
    if (oem->HasBattery() || oem->hotButtons) {
        Poll_CallbackRemoveRTime(OEMDevice_Poll, nullptr, true);
    }
    if (oem->HasBattery()) {
        Battery_Exit();
    }
    oem = nullptr;
    Device_DefaultPowerOff(device);
}

constexpr DeviceOps kDeviceOps = {.powerOff = PowerOff};
constexpr CheckpointGroupOps kCheckpointOps = {
    .checkpoint = Checkpoint,
    .saveNeeded = [](void*) { return oem->events != oem->savedEvents; },
};

bool OEMDevice_PowerOn() {
    oem = new OEMDeviceState(&kDeviceOps);
    oem->lock = Device_GetDefaultLock();
    oem->checkpointOps = &kCheckpointOps;
    if (oem->HasBattery()) {
        Battery_Init();
    }
    if (oem->hotButtons) {
        Button_Init();
    }
    if (oem->HasBattery() || oem->hotButtons) {
        Poll_CallbackRTime(OEMDevice_Poll, nullptr, kPollPeriodUs, true, oem->lock);
    }
    Device_Register(oem);
    return true;
}

}  // namespace

POWERON_ROW(105, "OEMDevice", OEMDevice_PowerOn, nullptr);

uint32_t OEMDevice_Read() {
    return oem->numRead < oem->answer.size() ? oem->answer[oem->numRead++] : 0;
}

void OEMDevice_Write(uint32_t value) {
    if (value >> 16 == kCommandMark) {
        oem->answer = RunCommand(value >> 8 & 0xFF, static_cast<int>(value & 0xFF));
        oem->numRead = 0;
    }
}
