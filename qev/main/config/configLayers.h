// The layered configuration: everything beyond the plain queries and changes of
// lib/config/configDB.h.
//
// Nine dictionaries answer one after the other; the first that holds a key wins:
//
//     0 Global         "settings" in the library directory; its keys can't be set
//     1 NonPersistent  this run only: the command line, guest variables set from the host
//     2 Staging        changes that one thread prepares, while it does
//     3 Recording      staged changes that end with this power cycle
//     4 Config         the machine's .qev file: what every typed change writes
//     5 User           ~/.zorvan/config
//     6 Host           /etc/zorvan/config
//     7 Site           "config" in the library directory
//     8 Code           defaults registered by the program itself
//
// Layers 2 to 4 don't answer for the few keys that name code to run, such as "libdir": a machine
// may come from anywhere.
//
// Any thread may call. "configDBLock" guards the layers; it is released before messages are shown
// and before callbacks run, so callbacks may call back in.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "lib/config/cfgView.h"
#include "lib/config/configDB.h"
#include "lib/dict/dictionary.h"

enum class ConfigLayer : int {
    Global = 0,
    NonPersistent = 1,
    Staging = 2,
    Recording = 3,
    Config = 4,
    User = 5,
    Host = 6,
    Site = 7,
    Code = 8,
};
inline constexpr int kConfigLayers = 9;

// --- Life cycle ---

enum class ConfigManagedVM { No, Yes };
// Reads the layers that have files. Called once, before the init table. Layers that exist are
// kept. A managed machine has no global settings and starts with an empty NonPersistent layer.
void ConfigDB_InitDictionaries(ConfigManagedVM);
// Frees everything. No other thread may be in a call.
void ConfigDB_Exit();
// Writes the layers to the log, without secret values.
void ConfigDB_Log();

// --- Queries ---

// A value in the type of the default. When no layer holds the key, `defaultLayer` records a
// default other than a boolean, a null string, 0 or -1: it answers later queries of the key.
DictionaryValue ConfigDB_Get(const DictionaryValue& defaultValue, ConfigLayer defaultLayer,
                             const DictionaryName& key, CfgSection section = CfgSection::Current);

#define CONFIGDB_FORMAT __attribute__((format(printf, 2, 3)))
// Only the plain or the encrypted section of an encrypted configuration.
bool ConfigDB_GetBoolPlain(bool defaultValue, const char* keyFormat, ...) CONFIGDB_FORMAT;
bool ConfigDB_GetBoolEncrypted(bool defaultValue, const char* keyFormat, ...) CONFIGDB_FORMAT;
int32_t ConfigDB_GetInt32Plain(int32_t defaultValue, const char* keyFormat, ...) CONFIGDB_FORMAT;
int32_t ConfigDB_GetInt32Encrypted(int32_t defaultValue, const char* keyFormat,
                                   ...) CONFIGDB_FORMAT;
std::optional<std::string> ConfigDB_GetStringPlain(const char* defaultValue, const char* keyFormat,
                                                   ...) CONFIGDB_FORMAT;
std::optional<std::string> ConfigDB_GetStringEncrypted(const char* defaultValue,
                                                       const char* keyFormat, ...) CONFIGDB_FORMAT;

// The word of `words` (ended by a null) that the key holds, in the list's spelling, else the
// default; another word is reported to the user.
std::optional<std::string> ConfigDB_GetEnum(const char* defaultValue, const char* const* words,
                                            const char* keyFormat, ...)
    __attribute__((format(printf, 3, 4)));

// The text form of the value, whatever its type; empty when no layer holds the key.
std::optional<std::string> ConfigDB_GetAsString(const char* keyFormat, ...)
    __attribute__((format(printf, 1, 2)));
std::optional<std::string> ConfigDB_GetAsStringInDictionary(ConfigLayer layer,
                                                            const DictionaryName& key, CfgSection);

// A list of bit numbers ("0,2"), "all", or "default" for the default mask, which also answers for
// a list with anything else in it.
uint32_t ConfigDB_GetBitmask32(uint32_t defaultMask, const std::string& key);
uint64_t ConfigDB_GetBitmask64(uint64_t defaultMask, const std::string& key);

// -1, 0 or 1: "config.version" is below, equal to or above `version`.
int ConfigDB_CompareConfigVersion(int32_t version);

bool ConfigDB_IsDefinedInDictionary(ConfigLayer layer,
                                    const DictionaryName& key);  // defaults count

// --- Changes ---
//
// The rules of the installation (qev/main/config/configCheck.h) and the global settings can refuse
// a change; the user is told then.

void ConfigDB_Set(const DictionaryValue& value, ConfigLayer layer, const DictionaryName& key,
                  CfgSection section = CfgSection::Current);
void ConfigDB_SetTyped(const DictionaryValue& value, const char* keyFormat, ...) CONFIGDB_FORMAT;
void ConfigDB_SetText(const char* value, const char* keyFormat, ...) CONFIGDB_FORMAT;
void ConfigDB_SetBoolPlain(bool value, const char* keyFormat, ...) CONFIGDB_FORMAT;
void ConfigDB_SetBoolEncrypted(bool value, const char* keyFormat, ...) CONFIGDB_FORMAT;
void ConfigDB_SetInt32Plain(int32_t value, const char* keyFormat, ...) CONFIGDB_FORMAT;
void ConfigDB_SetInt32Encrypted(int32_t value, const char* keyFormat, ...) CONFIGDB_FORMAT;
void ConfigDB_SetStringPlain(const char* value, const char* keyFormat, ...) CONFIGDB_FORMAT;
void ConfigDB_SetStringEncrypted(const char* value, const char* keyFormat, ...) CONFIGDB_FORMAT;
#undef CONFIGDB_FORMAT

enum class ConfigReplace { No, Yes };
// "name=value" as untyped text. Without replacement the first value given for a name wins and the
// user is told about the others.
void ConfigDB_SetFromString(ConfigLayer layer, const std::string& assignment, ConfigReplace);

// Untyped text into one layer. False when the rules refuse it.
bool ConfigDB_SetAnyEx(ConfigLayer layer, const std::string& value, const std::string& key);
// Untyped text into the layers that hold the key: the machine's file, this run's values or both. A
// new key goes to the file, a new guest variable ("guestinfo.") to this run's values. False when
// there were messages; the user has seen them.
bool ConfigDB_SetAny(const std::string& value, const std::string& key);

// Removes every key with the prefix from every layer. True when the machine's file lost one.
bool ConfigDB_UnsetByPrefix(const char* prefixFormat, ...) __attribute__((format(printf, 1, 2)));
bool ConfigDB_UnsetInDictionary(ConfigLayer layer, const DictionaryName& key);
void ConfigDB_ClearDictionary(ConfigLayer layer);

// --- Staging ---
//
// One thread at a time can collect its changes and keep or drop them together. Between the calls
// its changes go to the Staging layer, where every thread's queries see them.

void ConfigDB_BeginStaging();
DictionaryPtr ConfigDB_EndStaging();
enum class ConfigPersistent { No, Yes };
// Puts all staged changes into the machine's file, or into this power cycle. False, with none of
// them taken over, when the rules refuse one.
bool ConfigDB_MergeStaged(Dictionary* staged, ConfigPersistent);

// --- Iteration ---
//
// Over copies of the set entries, so that visitors may take their time and call back in. The
// visitor returns false to end. The results are the numbers of entries visited.

// The machine's file, staged changes and this run's values, merged: the configuration in effect.
int ConfigDB_Iterate(const DictionaryVisitor& visitor);
int ConfigDB_IterateDictionary(const DictionaryVisitor& visitor, ConfigLayer layer);
// Every layer in search order; `file` is empty for one without a file. The index counts within the
// layer.
using ConfigLayerVisitor = std::function<bool(const std::string& name, const std::string& text,
                                              const std::string& file, int index)>;
void ConfigDB_IterateLayers(const ConfigLayerVisitor& visitor);
