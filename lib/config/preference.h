// The user's and the host's preferences: settings that belong to no single machine.
//
// They are read once, from the installation's, the host's and the user's files, and never written.
// Until then every call answers with its default. All calls are thread-safe, under
// "preferenceLock".
#pragma once

#include <cstdint>
#include <optional>
#include <string>

// Reads the files unless that has happened. True.
bool Preference_Init();
// Drops everything. No other thread may be in a call.
void Preference_Exit();
void Preference_Log();

bool Preference_GetBool(bool defaultValue, const char* key);
int32_t Preference_GetInt32(int32_t defaultValue, const char* key);
// 1 TRUE, 0 FALSE, -1 DEFAULT.
int32_t Preference_GetTriState(int32_t defaultValue, const char* key);

// Empty when the key is absent and the default is null.
std::optional<std::string> Preference_GetString(const char* defaultValue, const char* key);

// The same with "~" and variables expanded; also empty when the expansion fails.
std::optional<std::string> Preference_GetPathName(const char* defaultValue, const char* key);
