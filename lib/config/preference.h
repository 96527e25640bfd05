// The user's and the host's preferences: settings that belong to no single machine.
//
// Until the preferences are loaded every call answers with its default.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

bool Preference_GetBool(bool defaultValue, const char* key);
int32_t Preference_GetInt32(int32_t defaultValue, const char* key);

// Empty when the key is absent and the default is null.
std::optional<std::string> Preference_GetString(const char* defaultValue, const char* key);

// The same with "~" and variables expanded; also empty when the expansion fails.
std::optional<std::string> Preference_GetPathName(const char* defaultValue, const char* key);
