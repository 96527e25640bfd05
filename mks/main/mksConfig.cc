// Reads the settings of the MKS.
#include "mks/main/mksConfig.h"

#include "lib/config/configDB.h"
#include "lib/config/preference.h"
#include "qev/main/config/hwversionQEV.h"

namespace {

// The machine's setting counts when it differs from the default, else the user's preference.
template <typename Value>
Value FromPreferenceIfDefault(Value value, Value defaultValue,
                              Value (*preference)(Value defaultValue, const char* key),
                              const char* key) {
    // With a default of 20000, a machine's 2 wins over a user's 1, while a machine's 20000 can't
    // be told from no setting and yields to the preference.
    return value == defaultValue ? preference(defaultValue, key) : value;
}

bool MKSConfigGetBool(const char* key, bool defaultValue) {
    return FromPreferenceIfDefault(ConfigDB_GetBool(defaultValue, "%s", key), defaultValue,
                                   Preference_GetBool, key);
}

int32_t MKSConfigGetInt32(const char* key, int32_t defaultValue) {
    return FromPreferenceIfDefault(ConfigDB_GetInt32(defaultValue, "%s", key), defaultValue,
                                   Preference_GetInt32, key);
}

int64_t MKSConfigGetInt64(const char* key, int32_t defaultValue) {
    return MKSConfigGetInt32(key, defaultValue);
}

int32_t MKSConfigGetTriState(const char* key, int32_t defaultValue) {
    return FromPreferenceIfDefault(ConfigDB_GetTriState(defaultValue, "%s", key), defaultValue,
                                   Preference_GetTriState, key);
}

std::optional<std::string> MKSConfigGetString(const char* key, const char* defaultValue) {
    std::optional<std::string> value = ConfigDB_GetString(defaultValue, "%s", key);
    // A missing value counts as the default only if the default is null too. With the default
    // "off", a machine's "off" passes the question on to the preference, while any other string is
    // returned as it is.
    const bool isDefault = value.has_value() ? defaultValue != nullptr && *value == defaultValue
                                             : defaultValue == nullptr;
    return isDefault ? Preference_GetString(defaultValue, key) : value;
}

}  // namespace

MKSConfig MKS_ReadConfig() {
    MKSConfig config;
// Each row of the list becomes one assignment from a getter. The type is pasted into the getter's
// name, so a new type needs both a getter here and an alias in MKSConfig.
#define MKS_KEY(type, field, key, defaultValue) \
    config.field = MKSConfigGet##type(key, defaultValue);
#include "mks/main/mksConfigKeys.inc"
#undef MKS_KEY

    // Combines fields that the list has just filled, so it has to follow the include.
    config.allowKeyboardUngrab =
        config.defaultAllowKeyboardUngrab && config.prefAllowKeyboardUngrab;
    config.noSharedMemoryImages = config.vgaNoSHM || config.svgaNoSHM || config.xinfoNoSHM;
    config.enableSVGA3D21 = HWVersionQEV_ConfigGetBool("svga.enableSVGA3D21");
    return config;
}
