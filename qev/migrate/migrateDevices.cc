#include "qev/migrate/migrateDevices.h"

#include <strings.h>

#include <algorithm>
#include <string_view>

#include "lib/config/configDB.h"
#include "lib/file/file.h"
#include "lib/ftConfig/ftConfig.h"
#include "lib/log/log.h"
#include "lib/string/strUtil.h"
#include "lib/user/msgList.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/device/devicePowerOn.h"

namespace {

constexpr const char* kSizes[] = {"memsize", "numvcpus"};
constexpr std::string_view kPresent = ".present";

std::string Setting(const MigrateSpec& spec, const std::string& name,
                    const std::string& defaultValue = "") {
    const auto found = std::ranges::find_if(spec.machine, [&](const MigrateSetting& setting) {
        return StrUtil_EqualsNoCase(setting.name, name);
    });
    return found == spec.machine.end() ? defaultValue : found->value;
}

// Those that can be plugged into a running machine.
std::vector<std::string> DevicesOf(const MigrateSpec& spec) {
    std::vector<std::string> devices;
    for (const MigrateSetting& setting : spec.machine) {
        FTConfigDevice disk;
        const AdapterClass* row;
        int instance;
        if (!StrUtil_EndsWith(setting.name, kPresent) ||
            strcasecmp(setting.value.c_str(), "TRUE") != 0) {
            continue;
        }
        const std::string name = setting.name.substr(0, setting.name.size() - kPresent.size());
        if (FTConfig_ParseDeviceName(name, &disk) ||
            (Devices_ParseAdapterName(name, &row, &instance) && instance < row->maxInstances)) {
            devices.push_back(name);
        }
    }
    return devices;
}

bool IsHere(const std::string& device) {
    const AdapterClass* row;
    int instance;
    return Devices_ParseAdapterName(device, &row, &instance)
               ? Devices_IsInstancePresent(row->name, instance)
               : ConfigDB_GetBool(false, "%s.present", device.c_str());
}

// Each file may name the disk in its own way, and another host may not know the source's names.
bool HasOtherFile(const MigrateSpec& spec, const std::string& disk, MsgList* messages) {
    const std::string type = Setting(spec, disk + ".deviceType", "disk");
    const std::string theirs = Setting(spec, disk + ".fileName");
    std::string ours = ConfigDB_GetString("", "%s.fileName", disk.c_str()).value_or("");
    if (!File_IsFullPath(ours)) {
        ours = File_PathJoin(ConfigDB_GetConfigDir().value_or("."), ours);
    }
    if ((FTConfig_GetDeviceTypeFlag(type) & FTCONFIG_DISKS) == 0 || !File_IsFile(theirs) ||
        File_IsSameFile(theirs, ours)) {
        return false;
    }
    MsgList_Append(messages,
                   "@&!*@*@(msg.migrate.otherDisk)The virtual machine's disk %s is '%s' now, as "
                   "after a snapshot, but '%s' names '%s'. Move it to a new copy of the file from "
                   "which it runs.\n",
                   disk.c_str(), theirs.c_str(), ConfigDB_GetConfigFilePath().value_or("").c_str(),
                   ours.c_str());
    return true;
}

void Add(const MigrateSpec& spec, const std::string& device) {
    Log("Migrate: The machine has got %s since it was here.\n", device.c_str());
    ConfigDB_UnsetByPrefix("%s.", device.c_str());
    for (const MigrateSetting& setting : spec.machine) {
        if (strncasecmp(setting.name.c_str(), (device + ".").c_str(), device.size() + 1) == 0) {
            ConfigDB_SetText(setting.value.c_str(), "%s", setting.name.c_str());
        }
    }
}

}  // namespace

bool MigrateDevices_TakeOver(const MigrateSpec& spec, MsgList* messages) {
    std::vector<std::string> devices = DevicesOf(spec);
    const auto missing = std::ranges::stable_partition(devices, IsHere);
    if (std::any_of(devices.begin(), missing.begin(), [&](const std::string& device) {
            return HasOtherFile(spec, device, messages);
        })) {
        return false;
    }
    for (const std::string& device : missing) {
        Add(spec, device);
    }
    for (const char* const size : kSizes) {
        if (const std::string value = Setting(spec, size); !value.empty()) {
            ConfigDB_SetText(value.c_str(), "%s", size);
        }
    }
    ConfigDB_WriteConfig();
    return true;
}
