#include "qev/main/config/hardwareSettings.h"

#include <algorithm>
#include <span>
#include <string_view>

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

constexpr std::string_view kPresent = ".present";
constexpr std::string_view kSlot = ".pciSlotNumber";
constexpr std::string_view kAnySlot = "-1";

struct Key {
    std::string_view name;
    std::string_view byDefault;
};
constexpr Key kOfAdapters[] = {
    {"virtualDev", ""},  // the first type of its class
    {"pciSlotNumber", kAnySlot},
    {"sharedBus", "none"},
    {"functions", "1"},
};
constexpr Key kOfDisks[] = {
    {"fileName", ""},          {"deviceType", "disk"}, {"mode", "persistent"},
    {"writeThrough", "FALSE"}, {"digest", "FALSE"},
};
constexpr Key kOfMachines[] = {{"memsize", "32"}, {"numvcpus", "1"}, {"virtualHW.version", "1"}};

bool HasGuest() {
    return PowerCycle_GetState().phase != PowerPhase::Off ||
           AppState_Get(AppStateVariable::Checkpoint) != APPSTATE_NO_CHECKPOINT;
}

// "scsi0:0" and "fileName", say.
struct Setting {
    std::string device;
    std::string_view key;
    std::string byDefault;
    bool isDisks;
};

// Empty for all that tells nothing of hardware. The machine may lack the device.
std::optional<Setting> Parse(const std::string& name) {
    const size_t dot = std::min(name.find('.'), name.size() - 1);
    const std::string device = name.substr(0, dot);
    FTConfigDevice disk;
    const AdapterClass* row = nullptr;
    int instance;
    const bool isDisks = FTConfig_ParseDeviceName(device, &disk);
    if (!isDisks && !Devices_ParseAdapterName(device, &row, &instance)) {
        return std::nullopt;
    }
    const std::span<const Key> keys = isDisks ? std::span<const Key>(kOfDisks) : kOfAdapters;
    const auto key = std::ranges::find_if(keys, [&](const Key& other) {
        return StrUtil_EqualsNoCase(std::string_view(name).substr(dot + 1), other.name);
    });
    if (key == keys.end()) {
        return std::nullopt;
    }
    const bool isType = key->name == "virtualDev" && !row->virtualDevs.empty();
    return Setting{device, key->name,
                   std::string(isType ? row->virtualDevs.front().name : key->byDefault), isDisks};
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
    return path && !File_Exists(*path) &&
           Dictionary_GetAsString(ConfigDB_CopyAtPowerOn().get(), name) != value;
}

// A drive's medium may change at any time, unless the drive is to become a disk: what comes with
// that change is the disk's.
bool HasDisk(const Setting& setting, Dictionary* changes) {
    const char* const disk = setting.device.c_str();
    const std::string type = ConfigDB_GetString("disk", "%s.deviceType", disk).value_or("disk");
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

// Whether the machine has a device, how much memory and how many processors, and of which version
// its hardware is. The tree shows what the guest has of these, since its clients change most of
// them by hot plug (management/vmdb/cfgState.cc). What all others change waits. Returns what holds
// without an entry; nothing for other settings.
std::optional<std::string> FindDefaultOfPluggable(const std::string& name) {
    for (const Key& key : kOfMachines) {
        if (StrUtil_EqualsNoCase(name, key.name)) {
            return std::string(key.byDefault);
        }
    }
    const std::string device = name.substr(0, name.find('.'));
    FTConfigDevice disk;
    const AdapterClass* row;
    int instance;
    const bool tellsPresence =
        StrUtil_EqualsNoCase(name, device + std::string(kPresent)) &&
        (FTConfig_ParseDeviceName(device, &disk) ||
         (Devices_ParseAdapterName(device, &row, &instance) && instance >= row->fixedCount));
    return tellsPresence ? std::optional<std::string>("FALSE") : std::nullopt;
}

bool MeansTheSame(const std::string& value, const std::string& other) {
    const std::optional<bool> flag = Dictionary_StringToBool(value);
    return value == other || (flag && flag == Dictionary_StringToBool(other));
}

}  // namespace

bool HardwareSettings_MustWait(const std::string& name, const std::string& value,
                               Dictionary* changes) {
    if (const std::optional<std::string> byDefault = FindDefaultOfPluggable(name)) {
        return HasGuest() &&
               !MeansTheSame(value, ConfigDB_GetAsString("%s", name.c_str()).value_or(*byDefault));
    }
    const std::optional<Setting> setting = HasGuest() ? Parse(name) : std::nullopt;
    return setting &&
           (setting->isDisks ? HasDisk(*setting, changes) && !IsNewPlace(*setting, name, value)
                             : HasAdapter(*setting));
}

void HardwareSettings_Leave(const std::string& name, const std::string& value) {
    // Clients whose copy of the settings is older than the adapter's slot leave the choice open.
    const bool isOpen = value == kAnySlot && StrUtil_EndsWith(name, kSlot);
    const std::optional<Setting> setting = Parse(name);
    if (isOpen ||
        value ==
            ConfigDB_GetAsString("%s", name.c_str()).value_or(setting ? setting->byDefault : "")) {
        ConfigDB_ForgetAtPowerOn(name);
    } else if (Dictionary_GetAsString(ConfigDB_CopyAtPowerOn().get(), name) != value) {
        ConfigDB_SetAtPowerOn(name, value);
    }
}

bool HardwareSettings_Postpone(const std::string& name, const std::optional<std::string>& value) {
    std::optional<std::string> byDefault = FindDefaultOfPluggable(name);
    if (const std::optional<Setting> setting = Parse(name)) {
        byDefault = setting->byDefault;
    }
    if (!byDefault) {
        return false;
    }
    const std::string wanted = value.value_or(*byDefault);
    const DictionaryPtr changes = HardwareSettings_CopyWaiting();
    Dictionary_SetText(changes.get(), wanted.c_str(), "%s", name.c_str());
    const bool mustWait = HardwareSettings_MustWait(name, wanted, changes.get());
    ConfigDB_ForgetAtPowerOn(name);  // the newest value counts, also when it is the same
    if (mustWait) {
        HardwareSettings_Leave(name, wanted);
    }
    return mustWait;
}

void HardwareSettings_Remove(const std::string& device) {
    const bool hasGone = ConfigDB_GetBool(false, "%s.present", device.c_str());
    ConfigDB_UnsetByPrefix("%s.", device.c_str());
    ConfigDB_UnsetByPrefix("sched.%s.", device.c_str());
    Dictionary_Iterate(
        ConfigDB_CopyAtPowerOn().get(),
        [&](const std::string& name, const std::string&, int) {
            // A disk that is about to come for a while goes at the next power-on.
            if (StrUtil_StartsWithNoCase(name, device + ".") &&
                (hasGone || !StrUtil_EndsWith(name, kPresent))) {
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
            if (Parse(name)) {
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
            ConfigDB_ForgetAtPowerOn(name);
            return true;
        },
        false);
}

std::unique_ptr<CfgView> HardwareSettings_NewView() {
    return ConfigDBNewCfgView(HardwareSettings_CopyWaiting());
}
