// Which system the machine's guest is, and what follows from that for settings and for memory.
#include "qev/main/config/guestOSSettings.h"

#include <string_view>

#include "lib/config/configDB.h"
#include "lib/string/strUtil.h"
#include "qev/calls/tools.h"

namespace {

bool Any(GuestOSId) { return true; }
template <GuestOSId first, GuestOSId last>
bool Between(GuestOSId id) {
    return id >= first && id <= last;
}

constexpr struct {
    std::string_view key;
    bool (*takes)(GuestOSId id);
    int32_t value;
} kDefaults[] = {
#include "management/tools/guestOSDefaults.inc"
};

constexpr struct {
    std::string_view names;  // separated by blanks
    struct {
        uint32_t fromMB;
        uint32_t minimumMB;  // 0: no step
    } steps[6];
} kMinimumMemory[] = {
#include "management/tools/guestOSMemory.inc"
};

int32_t GetDefault(const std::string& key) {
    const GuestOSId id = GuestOS_GetId();
    for (const auto& row : kDefaults) {
        if (StrUtil_EqualsNoCase(row.key, key) && row.takes(id)) {
            return row.value;
        }
    }
    return 0;
}

bool HasName(std::string_view names, std::string_view name) {
    size_t index = 0;
    while (const std::optional<std::string> listed = StrUtil_NextToken(&index, names, " ")) {
        if (StrUtil_EqualsNoCase(*listed, name)) {
            return true;
        }
    }
    return false;
}

}  // namespace

std::optional<std::string> GuestOS_GetConfiguredName() {
    const std::optional<std::string> name = ConfigDB_GetString(nullptr, "guestOS");
    return name ? name : ConfigDB_GetString(nullptr, "hint.guestOS");
}

GuestOSId GuestOS_GetId() {
    const std::optional<std::string> name = GuestOS_GetConfiguredName();
    return name ? GuestOS_FromName(name->c_str()) : GUEST_OS_UNKNOWN;
}

const char* GuestOS_IdToName(GuestOSId id) {
    for (const GuestOSName& row : guestOSList) {
        if (row.id == id) {
            return row.name;
        }
    }
    return "other";
}

int32_t GuestOS_ConfigGetInt32(const std::string& key) {
    return ConfigDB_NotSet("%s", key.c_str()) ? GetDefault(key)
                                              : ConfigDB_GetInt32(0, "%s", key.c_str());
}

bool GuestOS_ConfigGetBool(const std::string& key) {
    return ConfigDB_NotSet("%s", key.c_str()) ? GetDefault(key) != 0
                                              : ConfigDB_GetBool(false, "%s", key.c_str());
}

std::optional<uint32_t> GuestOS_LookupMinMemory(const std::string& name, uint32_t memoryMB) {
    for (const auto& row : kMinimumMemory) {
        if (!HasName(row.names, name)) {
            continue;
        }
        uint32_t minimumMB = 0;
        for (const auto& step : row.steps) {
            if (step.minimumMB != 0 && step.fromMB <= memoryMB) {
                minimumMB = step.minimumMB;
            }
        }
        return minimumMB;
    }
    return {};
}
