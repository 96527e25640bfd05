// The settings of the machine and its host: typed queries and changes.
//
// Settings come in layers (installation, this run, the machine's .qev file, the user's, the
// host's and the site's defaults, code defaults); the first layer that holds a key answers. The
// database itself is defined in qev/main/config/configDB.cc; this header is the part of it that
// every layer of the program may call.
//
// Keys are printf formats with their arguments, at most 1,023 bytes after formatting and compared
// without regard to case. All calls are thread-safe; none may be made with "configDBLock" held.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

// The value of the first layer that holds the key, else the default. A null string default gives
// an empty optional when the key is absent.
bool ConfigDB_GetBool(bool defaultValue, const char* keyFormat, ...)
    __attribute__((format(printf, 2, 3)));
int32_t ConfigDB_GetInt32(int32_t defaultValue, const char* keyFormat, ...)
    __attribute__((format(printf, 2, 3)));
int64_t ConfigDB_GetInt64(int64_t defaultValue, const char* keyFormat, ...)
    __attribute__((format(printf, 2, 3)));
double ConfigDB_GetDouble(double defaultValue, const char* keyFormat, ...)
    __attribute__((format(printf, 2, 3)));
std::optional<std::string> ConfigDB_GetString(const char* defaultValue, const char* keyFormat, ...)
    __attribute__((format(printf, 2, 3)));

// A string in which "~" and variables are expanded; empty when the expansion fails, with a message
// among the thread's pending ones.
std::optional<std::string> ConfigDB_GetPathName(const char* defaultValue, const char* keyFormat,
                                                ...) __attribute__((format(printf, 2, 3)));

// -1 when the key says DEFAULT or is absent and the default is -1, else 0 or 1.
int32_t ConfigDB_GetTriState(int32_t defaultValue, const char* keyFormat, ...)
    __attribute__((format(printf, 2, 3)));

// True when no layer holds a set value for the key; defaults don't count.
bool ConfigDB_NotSet(const char* keyFormat, ...) __attribute__((format(printf, 1, 2)));

// Changes go to the layer of the machine's .qev file, which is written when the machine's
// configuration is saved.
void ConfigDB_SetBool(bool value, const char* keyFormat, ...) __attribute__((format(printf, 2, 3)));
void ConfigDB_SetInt32(int32_t value, const char* keyFormat, ...)
    __attribute__((format(printf, 2, 3)));
void ConfigDB_SetInt64(int64_t value, const char* keyFormat, ...)
    __attribute__((format(printf, 2, 3)));
void ConfigDB_SetDouble(double value, const char* keyFormat, ...)
    __attribute__((format(printf, 2, 3)));
void ConfigDB_SetString(const char* value, const char* keyFormat, ...)
    __attribute__((format(printf, 2, 3)));

// Removes the key from every layer. True when the machine's own layer held it.
bool ConfigDB_Unset(const char* keyFormat, ...) __attribute__((format(printf, 1, 2)));
