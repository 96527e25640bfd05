/*
 * Brings this host's configuration up to the source's before a machine moves here. The source's
 * settings are searched for devices that are present, and each hard disk among them is checked: it
 * has to be readable and, where both sides have the device, be the same file. Once all have
 * passed, the devices missing here are copied with their settings, memory and processors are set,
 * and the configuration is written. A failed check puts its reason into the caller's list.
 */
#include "qev/migrate/migrateDevices.h"

#include <strings.h>
#include <unistd.h>

#include <algorithm>
#include <string_view>

#include "devices/disk/disk.h"
#include "lib/config/configDB.h"
#include "lib/dict/dictionary.h"
#include "lib/file/file.h"
#include "lib/ftConfig/ftConfig.h"
#include "lib/log/log.h"
#include "lib/misc/err.h"
#include "lib/misc/posix.h"
#include "lib/string/strUtil.h"
#include "lib/user/msg.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/device/devicePowerOn.h"

namespace {

constexpr const char* kSizes[] = {"memsize", "numvcpus"};
constexpr std::string_view kPresent = ".present";

// Names are compared without regard to case. The first match counts, even when its value is empty;
// the default is for a name that is missing.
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
        // A value that can't be read as a boolean counts as absent. From scsi0:1.present the last
        // 8 characters are cut, which leaves scsi0:1.
        if (!StrUtil_EndsWith(setting.name, kPresent) ||
            !Dictionary_StringToBool(setting.value).value_or(false)) {
            continue;
        }
        const std::string name = setting.name.substr(0, setting.name.size() - kPresent.size());
        // The instance is looked at after the name has been parsed, as just then `row` and
        // `instance` are set. Numbers beyond the class's maximum are left out.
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

// A device without a type counts as a disk. Other types pass unchecked, so a missing CD image
// doesn't stop the move.
bool IsHardDisk(const MigrateSpec& spec, const std::string& device) {
    FTConfigDevice disk;
    const std::string type = Setting(spec, device + ".deviceType", "disk");
    return FTConfig_ParseDeviceName(device, &disk) &&
           (FTConfig_GetDeviceTypeFlag(type) & FTCONFIG_DISKS) != 0;
}

// The guest is stopped when its disks are opened here.
bool CanReach(const std::string& disk, const std::string& path, MsgList* messages) {
    if (Posix_EuidAccess(path, R_OK) == 0) {
        return true;
    }
    // Fetched before the message is put together, as other calls may change errno.
    const char* const reason = Err_LastErrnoString();
    MsgList_Append(
        messages,
        "@&!*@*@(msg.migrate.noDisk)The virtual machine's disk %s can't be reached where "
        "it is to move: '%s': %s. It can only move where it finds all its disks.\n",
        disk.c_str(), path.c_str(), reason);
    return false;
}

// Each file may name the disk in its own way, and another host may not know the source's names.
bool HasSameFile(const MigrateSpec& spec, const std::string& disk, MsgList* messages) {
    const std::string theirs = Setting(spec, disk + ".fileName");
    const std::optional<DiskBacking> backing = Disk_GetConfiguredBacking(disk);
    if (!backing) {
        // The reason is in the pending messages; it is moved to the caller's list, which is the
        // one that gets reported.
        MsgList_AppendList(messages, Msg_TakeList());
        return false;
    }
    const std::string& ours = backing->fileName;
    // Refuses just when the source's name leads to a file here that is a different one. A name
    // that means nothing on this host proves nothing, so then our own file is checked.
    if (!File_IsFile(theirs) || File_IsSameFile(theirs, ours)) {
        return CanReach(disk, ours, messages);
    }
    MsgList_Append(messages,
                   "@&!*@*@(msg.migrate.otherDisk)The virtual machine's disk %s is '%s' now, as "
                   "after a snapshot, but '%s' names '%s'. Move it to a new copy of the file from "
                   "which it runs.\n",
                   disk.c_str(), theirs.c_str(), ConfigDB_GetConfigFilePath().value_or("").c_str(),
                   ours.c_str());
    return false;
}

bool HasDisk(const MigrateSpec& spec, const std::string& device, MsgList* messages) {
    if (!IsHardDisk(spec, device)) {
        return true;
    }
    return IsHere(device) ? HasSameFile(spec, device, messages)
                          : CanReach(device, Setting(spec, device + ".fileName"), messages);
}

void Add(const MigrateSpec& spec, const std::string& device) {
    Log("Migrate: The machine has got %s since it was here.\n", device.c_str());
    // Settings left from a device that was here earlier would otherwise mix with the source's.
    ConfigDB_UnsetByPrefix("%s.", device.c_str());
    for (const MigrateSetting& setting : spec.machine) {
        // The dot belongs to the comparison: for scsi1 it keeps out scsi10.present, and for scsi0
        // the settings of the disk scsi0:1.
        if (strncasecmp(setting.name.c_str(), (device + ".").c_str(), device.size() + 1) == 0) {
            ConfigDB_SetText(setting.value.c_str(), "%s", setting.name.c_str());
        }
    }
}

}  // namespace

bool MigrateDevices_TakeOver(const MigrateSpec& spec, MsgList* messages) {
    std::vector<std::string> devices = DevicesOf(spec);
    // All checks come before the first change, so a refusal leaves the configuration as it was.
    // The search stops at the first disk that fails.
    if (!std::ranges::all_of(
            devices, [&](const std::string& device) { return HasDisk(spec, device, messages); })) {
        return false;
    }
    // The partition moves devices that are here to the front and returns the rest, in the source's
    // order. It is complete before the first Add, so what Add sets can't change which devices
    // count as missing.
    for (const std::string& device : std::ranges::stable_partition(devices, IsHere)) {
        Add(spec, device);
    }
    for (const char* const size : kSizes) {
        // A size that the source doesn't name keeps its value here.
        if (const std::string value = Setting(spec, size); !value.empty()) {
            ConfigDB_SetText(value.c_str(), "%s", size);
        }
    }
    ConfigDB_WriteConfig();
    return true;
}
