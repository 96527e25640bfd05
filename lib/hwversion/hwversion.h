// Virtual hardware versions: what a machine of a version may have, and what changes between two.
//
// A machine declares its version in "virtualHW.version". Everything that depends on it is asked for
// by the name of an option ("cpu.allow8"), never by comparing versions in place; the options stand
// in hwversionOptions.def. For the running machine ask qev/main/config/hwversionQEV.h, which heeds
// its settings.
//
// Product masks are AdapterProducts; with both, the product whose row is first in the table
// decides. Dictionaries hold a machine's configuration and belong to the caller's thread; queries
// may convert values in them.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "lib/adapterTable/adapterTable.h"

struct Dictionary;

inline constexpr uint32_t HWVERSION_OLDEST = 4;    // that this program runs
inline constexpr uint32_t HWVERSION_CURRENT = 16;  // the newest that this program runs
inline constexpr uint32_t HWVERSION_FUTURE = 17;   // known to the tables, for tests of what comes
inline constexpr int32_t HWVERSION_ANY_PRODUCT =
    ADAPTER_PRODUCT_HOSTED | ADAPTER_PRODUCT_BARE_METAL;

// False, with a warning in the log, for an option that the table doesn't have.
bool HWVersion_IsSupported(uint32_t version, int32_t productMask, const std::string& option);
bool HWVersion_IsAvailable(uint32_t version, const std::string& option);           // any product
bool HWVersion_IsSupportedLatest(int32_t productMask, const std::string& option);  // in the newest

uint32_t HWVersion_GetMaxVCPUs(uint32_t version, int32_t productMask);
uint32_t HWVersion_GetMaxMemoryMB(uint32_t version, int32_t productMask);

// --- Devices that another version doesn't have ---

enum class HWVersionDeviceStatus : int32_t {
    Other = 0,
    AdapterNotSupported = 1,
    BackendNotSupported = 2,  // what hangs on an adapter, or a setting of a device
    OutOfPCISlots = 3,
};

struct HWVersionSetting {
    std::string key;
    std::optional<std::string> value;  // untyped text; nothing: the key is removed
};

struct HWVersionDevice {
    std::string key;  // the setting to turn off: "scsi1.present"
    HWVersionDeviceStatus status;
    bool disable = true;  // HWVersion_DisableUnsupportedDevices turns it off
    bool report = true;   // the user is told what a downgrade takes away
};

// What the configuration of a machine of version `current` has that version `target` hasn't. Writes
// down "usb.present" in the configuration of a version 3 machine, which has the controller by
// default.
std::vector<HWVersionDevice> HWVersion_GetUnsupportedDevices(Dictionary* dict, uint32_t current,
                                                             uint32_t target, int32_t productMask);
std::vector<HWVersionSetting> HWVersion_GetDisablingSettings(const HWVersionDevice& device);
void HWVersion_DisableUnsupportedDevices(Dictionary* dict,
                                         const std::vector<HWVersionDevice>& devices);

// --- Devices that come with another version ---

struct HWVersionChange {
    std::string description;  // "pciBridge0"
    std::vector<HWVersionSetting> settings;
};

// What an upgrade from version `current` to `target` adds to the configuration, so that the machine
// has the new version's usual devices and its guest finds the old ones as they were.
std::vector<HWVersionChange> HWVersion_GetUpgradeChanges(Dictionary* dict, uint32_t current,
                                                         uint32_t target, int32_t productMask);
void HWVersion_ApplyUpgradeChanges(Dictionary* dict, const std::vector<HWVersionChange>& changes);
