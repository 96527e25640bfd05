// Configuration getters until the configuration is built: every key is absent.
#include "lib/config/configDB.h"
#include "lib/config/preference.h"
#include "qev/pending/pending.h"

namespace {

// Hands back the default that the caller passes, for each type and for both the configuration and
// the preferences. Text turns a null default into no value, since a std::string can't be made from
// a null pointer.
std::optional<std::string> Text(const char* value) {
    return value == nullptr ? std::nullopt : std::optional<std::string>(value);
}

}  // namespace

// The key's format and the arguments after it are never read, here and in the getters below.
PENDING bool ConfigDB_GetBool(bool value, const char*, ...) { return value; }
PENDING int32_t ConfigDB_GetInt32(int32_t value, const char*, ...) { return value; }
PENDING int64_t ConfigDB_GetInt64(int64_t value, const char*, ...) { return value; }
PENDING double ConfigDB_GetDouble(double value, const char*, ...) { return value; }
PENDING int32_t ConfigDB_GetTriState(int32_t value, const char*, ...) { return value; }
PENDING std::optional<std::string> ConfigDB_GetString(const char* value, const char*, ...) {
    return Text(value);
}
PENDING std::optional<std::string> ConfigDB_GetPathName(const char* value, const char*, ...) {
    return Text(value);
}
// Agrees with the getters: a caller that first asks whether a key is set ends up with its default
// as well.
PENDING bool ConfigDB_NotSet(const char*, ...) { return true; }

PENDING bool Preference_GetBool(bool value, const char*) { return value; }
PENDING int32_t Preference_GetInt32(int32_t value, const char*) { return value; }
PENDING std::optional<std::string> Preference_GetString(const char* value, const char*) {
    return Text(value);
}
PENDING std::optional<std::string> Preference_GetPathName(const char* value, const char*) {
    return Text(value);
}
