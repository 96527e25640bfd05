#include "qev/main/config/hwversionQEV.h"

#include "lib/hwversion/hwversion.h"
#include "lib/log/log.h"
#include "qev/main/config/configLayers.h"

namespace {

uint32_t GetVersion() { return static_cast<uint32_t>(ConfigDB_GetInt32(1, "virtualHW.version")); }

void Apply(const std::vector<HWVersionSetting>& settings) {
    for (const HWVersionSetting& setting : settings) {
        if (setting.value) {
            ConfigDB_SetAnyEx(ConfigLayer::Config, *setting.value, setting.key);
        } else {
            ConfigDB_UnsetInDictionary(ConfigLayer::Config, setting.key);
        }
    }
}

}  // namespace

bool HWVersionQEV_ConfigGetBool(const std::string& option) {
    return HWVersionQEV_ConfigGetBoolForVersion(GetVersion(), option);
}

bool HWVersionQEV_ConfigGetBoolForVersion(uint32_t version, const std::string& option) {
    return ConfigDB_NotSet("%s", option.c_str())
               ? HWVersion_IsSupported(version, ADAPTER_PRODUCT_HOSTED, option)
               : ConfigDB_GetBool(false, "%s", option.c_str());
}

uint32_t HWVersionQEV_GetMaxMemoryMB() {
    return HWVersion_GetMaxMemoryMB(GetVersion(), ADAPTER_PRODUCT_HOSTED);
}

void HWVersionQEV_DisableUnsupportedDevices(const std::vector<HWVersionDevice>& devices) {
    for (const HWVersionDevice& device : devices) {
        if (!device.disable) {
            continue;
        }
        if (!ConfigDB_IsDefinedInDictionary(ConfigLayer::Config, device.key)) {
            Log("%s: Option '%s' is not present in the dictionary.\n",
                "HWVersionQEV_DisableUnsupportedDevices", device.key.c_str());
            continue;
        }
        Apply(HWVersion_GetDisablingSettings(device));
    }
}

void HWVersionQEV_ApplyUpgradeChanges(const std::vector<HWVersionChange>& changes) {
    for (const HWVersionChange& change : changes) {
        Apply(change.settings);
    }
}
