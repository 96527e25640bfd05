// The host's batteries and AC adapter, for the batteries of virtual machines.
//
// Read from the kernel's power-supply class or, on older hosts, from its ACPI files; the host's
// ACPI event daemon tells of changes where it runs. What was read is kept for 10 ticks, or for 60
// with the daemon. The first call finds out what the host has; with "battery.enable" FALSE that is
// nothing.
//
// Any thread may call, under "batteryLock".
#pragma once

#include <cstdint>
#include <string>

// The numbers are those of the guest's ACPI device. Values are -1 where the host doesn't tell.
enum class BatteryCapacityState : int32_t { Ok = 0, Critical = 2, NotPresent = 3, Unknown = 4 };
enum class BatteryChargingState : int32_t { Charging = 0, Discharging = 1, Full = 2, Unknown = 3 };
// What capacities and rates count: mWh and mW, or mAh and mA.
enum class BatteryPowerUnit : int32_t { Milliwatt = 0, Milliampere = 1, Unknown = 2 };
enum class BatteryTechnology : int32_t { Rechargeable = 0, NonRechargeable = 1, Unknown = 2 };
enum class BatteryACState : int32_t { OnLine = 0, OffLine = 1, Unknown = 2 };

struct BatteryInfo {
    BatteryCapacityState capacityState = BatteryCapacityState::Unknown;
    BatteryChargingState chargingState = BatteryChargingState::Unknown;
    BatteryPowerUnit powerUnit = BatteryPowerUnit::Unknown;
    BatteryTechnology technology = BatteryTechnology::Unknown;
    int32_t designCapacity = -1;
    int32_t lastFullCapacity = -1;
    int32_t remainingCapacity = -1;
    int32_t presentRate = -1;
    int32_t designCapacityWarning = -1;
    int32_t designCapacityLow = -1;
    int32_t capacityGranularity1 = -1;
    int32_t capacityGranularity2 = -1;
    int32_t designVoltageMV = -1;
    int32_t presentVoltageMV = -1;
    std::string modelNumber;  // this and the other texts: at most 15 bytes
    std::string serialNumber;
    std::string batteryType;
    std::string oemInfo;

    bool operator==(const BatteryInfo&) const = default;
};
// Turns capacities and rates into mAh and mA, as far as the design voltage is known.
void Battery_ConvertToMilliampere(BatteryInfo* info);

struct BatteryStatus {
    BatteryCapacityState capacityState = BatteryCapacityState::Unknown;
    BatteryChargingState chargingState = BatteryChargingState::Unknown;
    int32_t percentRemaining = -1;
    int32_t secondsRemaining = -1;

    bool operator==(const BatteryStatus&) const = default;
};

void Battery_Init();  // every call below does it
void Battery_Exit();  // no other thread may be in a call

int Battery_GetCount();  // 0 to 2
BatteryACState Battery_GetACState();
// Batteries count from 1. False when there is none with that number.
bool Battery_GetInfo(int battery, BatteryInfo* info);
// 0 stands for all batteries together.
bool Battery_GetStatus(int battery, BatteryStatus* status);

// Called once a second by the device that shows the batteries to the guest.
void Battery_Tick();
enum class BatteryChange : int { None = 0, Status = 1, Information = 2 };
// The largest change since the last call.
BatteryChange Battery_GetChanges();
