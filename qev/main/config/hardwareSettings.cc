#include "qev/main/config/hardwareSettings.h"

#include <algorithm>
#include <span>
#include <string_view>

#include "lib/file/file.h"
#include "lib/ftConfig/ftConfig.h"
#include "lib/snapshot/snapshotPaths.h"
#include "lib/string/strUtil.h"
#include "qev/main/appState.h"
#include "qev/main/config/configDBInt.h"
#include "qev/main/config/configFile.h"
#include "qev/main/device/devicePowerOn.h"
#include "qev/main/powerCycle.h"

namespace {

constexpr std::string_view kPresent = ".present";
constexpr std::string_view kSlot = ".pciSlotNumber";
constexpr std::string_view kAnySlot = "-1";

constexpr std::string_view kOfAdapters[] = {"virtualDev", "pciSlotNumber", "sharedBus",
                                            "functions"};
constexpr std::string_view kOfDisks[] = {"fileName", "deviceType", "mode", "writeThrough",
                                         "digest"};

bool HasGuest() {
    return PowerCycle_GetState().phase != PowerPhase::Off ||
           AppState_Get(AppStateVariable::Checkpoint) != APPSTATE_NO_CHECKPOINT;
}

// "scsi0:0" and "fileName", say.
struct Setting {
    std::string device;
    std::string_view key;
    bool isDisks;
};

// Empty for all that tells nothing of hardware. The machine may lack the device.
std::optional<Setting> Parse(const std::string& name) {
    const size_t dot = std::min(name.find('.'), name.size() - 1);
    const std::string device = name.substr(0, dot);
    FTConfigDevice disk;
    const AdapterClass* row;
    int instance;
    const bool isDisks = FTConfig_ParseDeviceName(device, &disk);
    if (!isDisks && !Devices_ParseAdapterName(device, &row, &instance)) {
        return std::nullopt;
    }
    const std::span<const std::string_view> keys =
        isDisks ? std::span<const std::string_view>(kOfDisks) : kOfAdapters;
    const auto key = std::ranges::find_if(keys, [&](std::string_view other) {
        return StrUtil_EqualsNoCase(std::string_view(name).substr(dot + 1), other);
    });
    return key == keys.end() ? std::nullopt : std::optional(Setting{device, *key, isDisks});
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
           Dictionary_GetAsString(ConfigDBCopyAtPowerOn().get(), name) != value;
}

// A drive's medium may change at any time.
bool HasDisk(const Setting& setting, const std::string& value) {
    const char* const disk = setting.device.c_str();
    const std::string type = ConfigDB_GetString("disk", "%s.deviceType", disk).value_or("disk");
    return ConfigDB_GetBool(false, "%s.present", disk) &&
           (FTConfig_IsDiskType(type) ||
            (setting.key == "deviceType" && FTConfig_IsDiskType(value)));
}

bool HasAdapter(const Setting& setting) {
    const AdapterClass* row;
    int instance;
    return Devices_ParseAdapterName(setting.device, &row, &instance) &&
           Devices_IsInstancePresent(row->name, instance);
}

}  // namespace

bool HardwareSettings_MustWait(const std::string& name, const std::string& value) {
    const std::optional<Setting> setting = HasGuest() ? Parse(name) : std::nullopt;
    return setting &&
           (setting->isDisks ? HasDisk(*setting, value) && !IsNewPlace(*setting, name, value)
                             : HasAdapter(*setting));
}

void HardwareSettings_Leave(const std::string& name, const std::string& value) {
    // Clients whose copy of the settings is older than the adapter's slot leave the choice open.
    const bool isOpen = value == kAnySlot && StrUtil_EndsWith(name, kSlot);
    if (isOpen || value == ConfigDB_GetAsString("%s", name.c_str()).value_or("")) {
        ConfigDB_ForgetAtPowerOn(name);
    } else if (Dictionary_GetAsString(ConfigDBCopyAtPowerOn().get(), name) != value) {
        ConfigDB_SetAtPowerOn(name, value);
    }
}

bool HardwareSettings_Postpone(const std::string& name, const std::optional<std::string>& value) {
    const bool mustWait = value && HardwareSettings_MustWait(name, *value);
    if (mustWait) {
        HardwareSettings_Leave(name, *value);
    } else if (Parse(name)) {
        ConfigDB_ForgetAtPowerOn(name);  // or the older value would come back
    }
    return mustWait;
}

void HardwareSettings_Remove(const std::string& device) {
    ConfigDB_UnsetByPrefix("%s.", device.c_str());
    ConfigDB_UnsetByPrefix("sched.%s.", device.c_str());
    Dictionary_Iterate(
        ConfigDBCopyAtPowerOn().get(),
        [&device](const std::string& name, const std::string&, int) {
            // A disk that is there for a while goes at the next power-on, whatever comes before.
            if (StrUtil_StartsWithNoCase(name, device + ".") && !StrUtil_EndsWith(name, kPresent)) {
                ConfigDB_ForgetAtPowerOn(name);
            }
            return true;
        },
        false);
}

DictionaryPtr HardwareSettings_CopyWaiting() {
    DictionaryPtr waiting = Dictionary_Create();
    Dictionary_Iterate(
        ConfigDBCopyAtPowerOn().get(),
        [&waiting](const std::string& name, const std::string& value, int) {
            if (Parse(name)) {
                Dictionary_SetText(waiting.get(), value.c_str(), "%s", name.c_str());
            }
            return true;
        },
        false);
    return waiting;
}

std::unique_ptr<CfgView> HardwareSettings_NewView() {
    return ConfigDBNewCfgView(HardwareSettings_CopyWaiting());
}
