// Neighbours of the start-up and the power cycle within the process.
#include "lib/misc/util.h"
#include "lib/policy/oqe.h"
#include "lib/string/strUtil.h"
#include "qev/main/configDB.h"
#include "qev/main/hostConfig.h"
#include "qev/main/managementHooks.h"
#include "qev/main/upgrade.h"
#include "qev/main/vui.h"
#include "qev/pending/pending.h"

PENDING bool VUINoConnection(bool) { return QEVVmdb_GetNumConnections("ui") == 0; }
PENDING void VUIPublishConfig() { QEVVmdb_LoadConfig(); }

PENDING bool Upgrade_IsPending() { return false; }

PENDING bool OQE_UseVM(const std::string&) { return true; }
PENDING void OQE_Exit() {}
PENDING bool OQE_IsManagedVM() { return false; }

static std::optional<std::string> FindHostSetting(const char* key) {
    for (ConfigLayer layer : {ConfigLayer::Global, ConfigLayer::Host, ConfigLayer::Site}) {
        if (auto text = ConfigDB_GetAsStringInDictionary(layer, key, CfgSection::Current)) {
            return text;
        }
    }
    return {};
}
PENDING bool HostConfig_GetBool(bool defaultValue, const char* key) {
    const auto text = FindHostSetting(key);
    return text ? *text == "TRUE" : defaultValue;
}
PENDING int32_t HostConfig_GetInt32(int32_t defaultValue, const char* key) {
    const auto text = FindHostSetting(key);
    int32_t value;
    return text && StrUtil_ParseInt32(&value, *text) ? value : defaultValue;
}
PENDING std::optional<std::string> HostConfig_GetString(const char* defaultValue, const char* key) {
    const auto text = FindHostSetting(key);
    return text || defaultValue == nullptr ? text : std::string(defaultValue);
}
PENDING std::optional<std::string> HostConfig_GetPathName(const char* defaultValue,
                                                          const char* key) {
    const auto text = HostConfig_GetString(defaultValue, key);
    return text ? Util_ExpandString(*text) : text;
}
