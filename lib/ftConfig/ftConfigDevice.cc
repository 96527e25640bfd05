// Disk names and the disks of a configuration.
#include <strings.h>

#include <algorithm>
#include <charconv>
#include <span>

#include "lib/config/cfgView.h"
#include "lib/ftConfig/ftConfig.h"
#include "lib/misc/featureList.h"
#include "lib/string/str.h"
#include "lib/string/strUtil.h"

namespace {

constexpr size_t kMaxNameLength = 15;
constexpr std::string_view kPresent = ".present";

struct AdapterKind {
    const char* prefix;
    unsigned buses;
    uint32_t flag;
};
constexpr AdapterKind kAdapterKinds[] = {
    {"ide", 2, FTCONFIG_IDE},
    {"scsi", 4, FTCONFIG_SCSI},
    {"sata", 4, FTCONFIG_SATA},
    {"nvme", 4, FTCONFIG_NVME},
};

struct DeviceType {
    const char* name;
    uint32_t flag;
};
constexpr DeviceType kDeviceTypes[] = {
    {"disk", FTCONFIG_DISK},
    {"rawDisk", FTCONFIG_RAW_DISK},
    {"plainDisk", FTCONFIG_PLAIN_DISK},
    {"ata-hardDisk", FTCONFIG_ATA_DISK},
    {"scsi-hardDisk", FTCONFIG_SCSI_DISK},
    {"scsi-passthru-rdm", FTCONFIG_RDM_PASSTHROUGH},
    {"scsi-nonpassthru-rdm", FTCONFIG_RDM},
    {"atapi-cdrom", FTCONFIG_ATAPI_CDROM},
    {"scsi-cdrom", FTCONFIG_SCSI_CDROM},
    {"cdrom-raw", FTCONFIG_RAW_CDROM},
    {"cdrom-image", FTCONFIG_CDROM_IMAGE},
    {"scsi-passThru", FTCONFIG_SCSI_PASSTHROUGH},
};

// Decimal digits without a leading zero.
bool ParseNumber(std::string_view text, unsigned* number) {
    if (text.size() > 1 && text[0] == '0') {
        return false;
    }
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), *number);
    return error == std::errc{} && end == text.data() + text.size();
}

std::string AdapterName(const FTConfigDevice& device) {
    return device.prefix + std::to_string(device.bus);
}

// The device behind a key "scsi0:1.present", when the configuration has it and its adapter.
std::optional<FTConfigDevice> PresentDevice(CfgView* config, const std::string& key) {
    FTConfigDevice device;
    if (!FTConfig_ParseDeviceName(key.substr(0, key.size() - kPresent.size()), &device) ||
        !config->GetBool(false, key)) {
        return {};
    }
    const std::string adapter = AdapterName(device);
    const bool isThere =
        device.flags == FTCONFIG_IDE || config->GetBool(false, adapter + std::string(kPresent));
    if (!isThere || static_cast<int>(device.unit) >= FTConfig_GetMaxUnits(config, adapter)) {
        return {};
    }
    device.flags |= FTConfig_GetDeviceTypeFlag(
        config->GetString("disk", device.name + ".deviceType").value_or(""));
    return device;
}

}  // namespace

std::optional<FTConfigAdapter> FTConfig_ParseAdapterName(std::string_view name) {
    for (const AdapterKind& kind : kAdapterKinds) {
        if (StrUtil_StartsWithNoCase(name, kind.prefix)) {
            unsigned bus;
            if (!ParseNumber(name.substr(std::string_view(kind.prefix).size()), &bus) ||
                bus >= kind.buses) {
                return {};
            }
            return FTConfigAdapter{kind.prefix, bus, kind.flag};
        }
    }
    return {};
}

bool FTConfig_ParseDeviceName(const std::string& name, FTConfigDevice* device) {
    const size_t colon = name.find(':');
    unsigned unit;
    if (colon == std::string::npos || name.size() > kMaxNameLength ||
        !ParseNumber(std::string_view(name).substr(colon + 1), &unit)) {
        return false;
    }
    const auto adapter = FTConfig_ParseAdapterName(std::string_view(name).substr(0, colon));
    if (!adapter) {
        return false;
    }
    *device = {name, adapter->prefix, adapter->bus, unit, adapter->flag};
    return true;
}

uint32_t FTConfig_GetDeviceTypeFlag(std::string_view deviceType) {
    const auto row = std::find_if(std::begin(kDeviceTypes), std::end(kDeviceTypes),
                                  [text = std::string(deviceType)](const DeviceType& type) {
                                      return strcasecmp(type.name, text.c_str()) == 0;
                                  });
    return row == std::end(kDeviceTypes) ? uint32_t{FTCONFIG_OTHER} : row->flag;
}

bool FTConfig_IsDiskType(std::string_view deviceType) {
    return (FTConfig_GetDeviceTypeFlag(deviceType) & FTCONFIG_DISKS) != 0;
}

int FTConfig_GetMaxUnits(CfgView* config, const std::string& adapterName) {
    const std::optional<FTConfigAdapter> adapter = FTConfig_ParseAdapterName(adapterName);
    if (!adapter) {
        return -1;
    }
    switch (adapter->flag) {
        case FTCONFIG_IDE:
            return 2;
        case FTCONFIG_SCSI:
            return FTConfig_GetMaxSCSITargets(config, adapter->bus);
        case FTCONFIG_SATA:
            return std::clamp(
                config->GetInt32(30, Str_AsprintfOrPanic("sata%u.numPorts", adapter->bus)), 1, 30);
        default:
            return std::clamp(
                config->GetInt32(15, Str_AsprintfOrPanic("nvme%u.numNamespaces", adapter->bus)), 1,
                15);
    }
}

int FTConfig_GetMaxSCSITargets(CfgView* config, unsigned bus) {
    constexpr int kNarrow = 16;
    const int version = config->GetInt32(1, "virtualHW.version");
    const std::string type =
        config->GetString("buslogic", Str_AsprintfOrPanic("scsi%u.virtualDev", bus)).value_or("");
    if (version <= 10 || strcasecmp(type.c_str(), "pvscsi") != 0) {
        return kNarrow;
    }
    const std::string maxTargets = Str_AsprintfOrPanic("scsi%u.maxTargets", bus);
    if (!config->NotSet(maxTargets)) {
        return std::clamp(config->GetInt32(kNarrow, maxTargets), kNarrow, 255);
    }
    return version >= 14 && Feature_IsOn(Feature::PVSCSI_256Devices) ? 65 : kNarrow;
}

int FTConfig_GetMaxSCSITargetsByName(CfgView* config, const std::string& adapterName) {
    const std::optional<FTConfigAdapter> adapter = FTConfig_ParseAdapterName(adapterName);
    return adapter && adapter->flag == FTCONFIG_SCSI
               ? FTConfig_GetMaxSCSITargets(config, adapter->bus)
               : -1;
}

std::vector<FTConfigDevice> FTConfig_ListDevices(CfgView* config, uint32_t filter) {
    // Queries may change the configuration that is iterated over: first the names, then the values.
    std::vector<std::string> keys;
    config->Iterate(
        [&keys](const std::string& name, const std::string&, int) {
            if (name.size() > kPresent.size() &&
                strcasecmp(name.c_str() + name.size() - kPresent.size(), kPresent.data()) == 0) {
                keys.push_back(name);
            }
            return true;
        },
        false);
    std::vector<FTConfigDevice> devices;
    for (const std::string& key : keys) {
        const std::optional<FTConfigDevice> device = PresentDevice(config, key);
        if (device && (device->flags & filter & FTCONFIG_ALL_ADAPTERS) != 0 &&
            (device->flags & filter & FTCONFIG_ALL_TYPES) != 0) {
            devices.push_back(*device);
        }
    }
    return devices;
}

void FTConfig_ForEachDevice(CfgView* config, uint32_t filter,
                            const std::function<void(const FTConfigDevice&)>& function) {
    for (const FTConfigDevice& device : FTConfig_ListDevices(config, filter)) {
        function(device);
    }
}
