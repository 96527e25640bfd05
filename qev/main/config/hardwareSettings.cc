/*
 * Decides which changes to hardware settings wait for the next power-on, and keeps those that do.
 * A name is first matched against the table of hardware settings; what that finds tells how to
 * compare the new value with what the guest has. A client's change goes through
 * HardwareSettings_Postpone, which puts that decision to use and stores the value, or tells the
 * caller to apply it at once. The waiting values live in the store for the next power-on, apart
 * from the file's current entries, and the view lays a copy of some of them over the
 * configuration.
 */
#include "qev/main/config/hardwareSettings.h"

#include <algorithm>

#include "lib/file/file.h"
#include "lib/ftConfig/ftConfig.h"
#include "lib/snapshot/snapshotPaths.h"
#include "lib/string/strUtil.h"
#include "qev/main/appState.h"
#include "qev/main/config/atPowerOn.h"
#include "qev/main/config/configDBInt.h"
#include "qev/main/config/configFile.h"
#include "qev/main/device/devicePowerOn.h"
#include "qev/main/powerCycle.h"

namespace {

// A machine that is off still has a guest when there is a checkpoint to resume from.
bool HasGuest() {
    return PowerCycle_GetState().phase != PowerPhase::Off ||
           AppState_Get(AppStateVariable::Checkpoint) != APPSTATE_NO_CHECKPOINT;
}

struct Setting {
    HardwareOf of;
    std::string device;  // "scsi0:0", say
    // Points into the constant table, so it outlives any Setting.
    std::string_view key;
    std::string byDefault;

    // The tree shows what the guest has of the others.
    bool IsShownAsWanted() const {
        return of != HardwareOf::Machine && of != HardwareOf::AdapterOrDisk;
    }
};

// Empty for all that tells nothing of hardware. The machine may lack the device.
std::optional<Setting> Parse(const std::string& name) {
    // "scsi0:0.fileName" gives the device "scsi0:0" and the key "fileName". A name without a dot,
    // such as "memsize", gives an empty key; the inner minimum keeps substr from starting beyond
    // the end. The machine's settings are compared by their whole name, as
    // "uefi.secureBoot.enabled" has dots of its own.
    const size_t dot = std::min(name.find('.'), name.size());
    const std::string device = name.substr(0, dot);
    const std::string key = name.substr(std::min(dot + 1, name.size()));
    FTConfigDevice disk;
    const AdapterClass* row = nullptr;
    int instance = 0;
    const bool isDisk = FTConfig_ParseDeviceName(device, &disk);
    const bool isAdapter = !isDisk && Devices_ParseAdapterName(device, &row, &instance);
    const auto found = std::ranges::find_if(kHardwareSettings, [&](const HardwareSetting& setting) {
        const bool isKey = StrUtil_EqualsNoCase(key, setting.name);
        switch (setting.of) {
            case HardwareOf::Machine:
            case HardwareOf::MachineWithoutHotPlug:
                return StrUtil_EqualsNoCase(name, setting.name);
            case HardwareOf::AdapterOrDisk:  // some adapters are always there
                // With a fixedCount of 1, instance 0 can't be added or removed, so its "present"
                // isn't a hardware setting, but that of instance 1 is.
                return isKey && (isDisk || (isAdapter && instance >= row->fixedCount));
            case HardwareOf::Adapter:
                return isKey && isAdapter;
            case HardwareOf::Disk:
                return isKey && isDisk;
        }
        return false;
    });
    if (found == std::end(kHardwareSettings)) {
        return std::nullopt;
    }
    // The table can't give one default for "virtualDev", as it depends on the class. The row is
    // set here: only adapters match that key, and the test of the name keeps it from being read
    // for others.
    const bool isType = found->name == "virtualDev" && !row->virtualDevs.empty();
    // The key comes from the table, not from the client's spelling, so that later exact
    // comparisons with "fileName" and the like hold.
    return Setting{found->of, device, found->name,
                   std::string(isType ? row->virtualDevs.front().name : found->byDefault)};
}

std::string WhatGuestHas(const Setting& setting, const std::string& name) {
    return ConfigDB_GetAsString("%s", name.c_str()).value_or(setting.byDefault);
}

// The disk of a suspended guest may have moved, and the guest can't go on before a client has told
// where to. What waits already is meant for another guest.
bool IsNewPlace(const Setting& setting, const std::string& name, const std::string& value) {
    if (setting.key != "fileName" || PowerCycle_GetState().phase != PowerPhase::Off) {
        return false;
    }
    const std::optional<std::string> path =
        Snapshot_MakeFullPath(*ConfigDB_GetString("", "%s.fileName", setting.device.c_str()), "",
                              ConfigDB_GetConfigDir().value_or("."));
    // Three things must hold: the file's disk is missing, its path could be made, and the value
    // isn't the one that waits already.
    return path && !File_Exists(*path) && ConfigDB_GetAtPowerOn(name) != value;
}

// A drive's medium may change at any time, unless the drive is to become a disk: what comes with
// that change is the disk's.
bool HasDisk(const Setting& setting, Dictionary* changes) {
    const char* const disk = setting.device.c_str();
    const std::string type = ConfigDB_GetString("disk", "%s.deviceType", disk).value_or("disk");
    // A drive that isn't present never waits. Otherwise its type in the file counts, or the one
    // that `changes` is about to give it; without a type there, the second test repeats the first.
    return ConfigDB_GetBool(false, "%s.present", disk) &&
           (FTConfig_IsDiskType(type) || FTConfig_IsDiskType(*Dictionary_GetString(
                                             changes, type.c_str(), "%s.deviceType", disk)));
}

bool HasAdapter(const Setting& setting) {
    const AdapterClass* row;
    int instance;
    return Devices_ParseAdapterName(setting.device, &row, &instance) &&
           Devices_IsInstancePresent(row->name, instance);
}

bool MeansTheSame(const std::string& value, const std::string& other) {
    // "TRUE" and "true" are the same flag. Without the check of `flag`, two texts that are no
    // booleans, such as "bios" and "efi", would both convert to nothing and count as equal.
    const std::optional<bool> flag = Dictionary_StringToBool(value);
    return value == other || (flag && flag == Dictionary_StringToBool(other));
}

}  // namespace

bool HardwareSettings_MustWait(const std::string& name, const std::string& value,
                               Dictionary* changes) {
    const std::optional<Setting> setting = HasGuest() ? Parse(name) : std::nullopt;
    if (!setting) {
        return false;
    }
    switch (setting->of) {
        case HardwareOf::Machine:
        case HardwareOf::AdapterOrDisk:
        case HardwareOf::MachineWithoutHotPlug:
            return !MeansTheSame(value, WhatGuestHas(*setting, name));
        // An adapter's or disk's setting can have to wait even with the value that the guest has.
        // HardwareSettings_Leave sorts that out by storing nothing.
        case HardwareOf::Adapter:
            return HasAdapter(*setting);
        case HardwareOf::Disk:
            return HasDisk(*setting, changes) && !IsNewPlace(*setting, name, value);
    }
    return false;
}

void HardwareSettings_Leave(const std::string& name, const std::string& value) {
    const std::optional<Setting> setting = Parse(name);
    // Clients whose copy of the settings is older than the adapter's slot leave the choice open.
    const bool isOpen = setting && setting->key == "pciSlotNumber" && value == setting->byDefault;
    if (isOpen || (setting && value == WhatGuestHas(*setting, name))) {
        ConfigDB_ForgetAtPowerOn(name);
    } else if (ConfigDB_GetAtPowerOn(name) != value) {
        // Reached also for names that aren't in the table; those are stored as they come.
        ConfigDB_SetAtPowerOn(name, value);
    }
}

bool HardwareSettings_Postpone(const std::string& name, const std::optional<std::string>& value) {
    const std::optional<Setting> setting = Parse(name);
    if (!setting) {
        if (ConfigDB_GetAtPowerOn(name)) {
            ConfigDB_ForgetAtPowerOn(name);  // a floppy drive was to go, say
        }
        return false;
    }
    const std::string wanted = value.value_or(setting->byDefault);
    // The new value is judged together with what waits, as a disk's file name may hinge on a
    // device type that came earlier.
    const DictionaryPtr changes = HardwareSettings_CopyWaiting();
    Dictionary_SetText(changes.get(), wanted.c_str(), "%s", name.c_str());
    // This must come before the waiting value is forgotten, since IsNewPlace compares the new one
    // with it.
    const bool mustWait = HardwareSettings_MustWait(name, wanted, changes.get());
    // The newest value counts, also when it is the same.
    ConfigDB_ForgetAtPowerOn(name);
    ConfigDB_OverruleEdit(name);
    if (mustWait) {
        HardwareSettings_Leave(name, wanted);
    }
    return mustWait;
}

void HardwareSettings_Remove(const std::string& device) {
    // Read before the entries go, as "present" is among them.
    const bool hasGone = ConfigDB_GetBool(false, "%s.present", device.c_str());
    // The dot ends the prefix, so that removing "scsi0:1" spares "scsi0:10".
    ConfigDB_UnsetByPrefix("%s.", device.c_str());
    ConfigDB_UnsetByPrefix("sched.%s.", device.c_str());
    // Walks a copy, since the visitor takes entries out of the store. If the file didn't have the
    // device as present, a waiting "scsi0:1.present" stays while a waiting "scsi0:1.fileName"
    // goes.
    Dictionary_Iterate(
        ConfigDB_CopyAtPowerOn().get(),
        [&](const std::string& name, const std::string&, int) {
            // A disk that is about to come for a while goes at the next power-on.
            if (StrUtil_StartsWithNoCase(name, device + ".") &&
                (hasGone || !StrUtil_EndsWith(name, ".present"))) {
                ConfigDB_ForgetAtPowerOn(name);
            }
            return true;
        },
        false);
}

DictionaryPtr HardwareSettings_CopyWaiting() {
    DictionaryPtr waiting = Dictionary_Create();
    Dictionary_Iterate(
        ConfigDB_CopyAtPowerOn().get(),
        [&waiting](const std::string& name, const std::string& value, int) {
            // Leaves out the memory size, the processors, the hardware version and "present", for
            // which clients see the guest's value.
            if (const auto setting = Parse(name); setting && setting->IsShownAsWanted()) {
                Dictionary_SetText(waiting.get(), value.c_str(), "%s", name.c_str());
            }
            return true;
        },
        false);
    return waiting;
}

void HardwareSettings_ForgetWaiting() {
    Dictionary_Iterate(
        HardwareSettings_CopyWaiting().get(),
        [](const std::string& name, const std::string&, int) {
            // Parse can't fail here, because the copy has only names that it has accepted. What is
            // forgotten in the end are the settings of adapters and disks; a waiting "guestOS" or
            // "firmware" stays.
            if (Parse(name)->of != HardwareOf::MachineWithoutHotPlug) {
                ConfigDB_ForgetAtPowerOn(name);
            }
            return true;
        },
        false);
}

// The waiting values are those of this moment, while the configuration below them is read live.
std::unique_ptr<CfgView> HardwareSettings_NewView() {
    return ConfigDBNewCfgView(HardwareSettings_CopyWaiting());
}
