// The machine's .qev file behind the Config layer of the configuration (qev/main/configDB.h).
//
// The file is read when the machine is opened and replaced whole when its configuration changed. A
// person may edit it meanwhile: lines that the program didn't change stay as they are in the file.
// What somebody edited counts from the next load on.
//
// Any thread may call, without "configDBLock". While the machine runs, writers hold its VM lock.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "lib/dict/dictionary.h"

struct KeyLocatorState;

// Makes the file the machine's configuration. On failure the previous one stays, and messages are
// pending for the caller to post.
[[nodiscard]] bool ConfigDB_Load(const std::string& path);

// Writes the file if there are changes and "config.readOnly" isn't set. False when that failed;
// the changes then wait for the next call.
bool ConfigDB_WriteConfig();

bool ConfigDB_IsConfigWritable();
bool ConfigDB_IsModified();  // changes that the file doesn't have yet
bool ConfigDB_HasConfigFile();

// Empty while no configuration is loaded.
std::optional<std::string> ConfigDB_GetConfigFilePath();  // the whole path
std::optional<std::string> ConfigDB_GetConfigFileArg();   // as the user named it
std::optional<std::string> ConfigDB_GetConfigDir();
std::optional<std::string> ConfigDB_GetConfigFileName();

// Marks the key for writing, even when its value equals a default.
void ConfigDB_Touch(const std::string& key);
void ConfigDB_SetConfigVersion(int32_t version);
void ConfigDB_SetVirtualHWVersion(int32_t version);

// The set entries as untyped text. Without encryption: never write this copy over the file.
DictionaryPtr ConfigDB_CopyConfig();
// Everything, with the encryption.
DictionaryPtr ConfigDB_CloneConfig();
// Writes the dictionary over the file and loads it.
[[nodiscard]] bool ConfigDB_ReplaceConfig(Dictionary* dict);

// The configuration's own section is sealed.
bool ConfigDB_IsDictionaryEncrypted();
// Where the machine's keys are looked for; null while there is none.
KeyLocatorState* ConfigDB_GetKeyLocator();
