#include "management/tools/guestIsolation.h"

#include <string>

#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/string/strUtil.h"
#include "qev/main/device/device.h"
#include "zorad/modules/GuestIsolation.h"

namespace {

constexpr struct {
    std::string_view label;
    bool forbidden;
    const char* key;
} kLabels[] = {
#define LABEL(label, forbidden) {label, forbidden, "isolation.tools." label ".disable"},
#define LABEL_KEY(label, forbidden, key) {label, forbidden, key},
#include "management/tools/guestIsolationLabels.inc"
#undef LABEL
#undef LABEL_KEY
};

bool PowerOn() {
    auto* const device = new Device("GuestIsolation", &Device_DefaultOps);
    device->lock = Device_GetDefaultLock();
    device->zoradClass = GuestIsolation_GetZoradClass();
    Device_Register(device);
    GuestIsolation_Publish();
    return true;
}

}  // namespace

bool GuestIsolation_GetBool(std::string_view label) {
    for (const auto& row : kLabels) {
        if (StrUtil_EqualsNoCase(row.label, label)) {
            return ConfigDB_GetBool(row.forbidden, "%s", row.key);
        }
    }
    Warning(
        "%s: Failed to locate requested guest isolation label %s, setting disabled by default.\n",
        "GuestIsolationGetBool", std::string(label).c_str());
    return true;
}

bool GuestIsolation_IsDisabled(const char* label) {
    constexpr std::string_view kSuffix = "Disable";
    if (label == nullptr || *label == '\0') {
        return false;
    }
    std::string_view name = label;
    if (name.ends_with(kSuffix)) {
        name.remove_suffix(kSuffix.size());
    }
    return GuestIsolation_GetBool(name);
}

const ZoradVTable_GuestIsolation _zoradvtable_GuestIsolation = {
    .fieldsGet =
        [](Device*, GuestIsolationFields* fields) {
            *fields = {.copyDisabled = GuestIsolation_GetBool("copy"),
                       .dndDisabled = GuestIsolation_GetBool("dnd"),
                       .hgfsDisabled = GuestIsolation_GetBool("hgfs"),
                       .pasteDisabled = GuestIsolation_GetBool("paste"),
                       .statusMsgsDisabled = GuestIsolation_GetBool("statusMsgs")};
        },
};

POWERON_ROW(12, "GuestIsolation", PowerOn, nullptr);
