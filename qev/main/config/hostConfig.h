// Settings of the installation and the host: those that no user and no machine can change.
//
// Any thread, once the configuration's layers have been read.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

bool HostConfig_GetBool(bool defaultValue, const char* key);
int32_t HostConfig_GetInt32(int32_t defaultValue, const char* key);
// Empty when the key is absent and the default is null.
std::optional<std::string> HostConfig_GetString(const char* defaultValue, const char* key);
// The same with "~" and variables expanded.
std::optional<std::string> HostConfig_GetPathName(const char* defaultValue, const char* key);

// True unless one of those settings files sets the key.
bool HostConfig_NotSet(const char* key);
