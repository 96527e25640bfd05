// The machine's .qev file behind the Config layer of the configuration
// (qev/main/config/configLayers.h).
//
// The file is read when the machine is opened and replaced whole when its configuration changed. A
// person may edit it meanwhile: lines that the program didn't change stay as they are in the file.
// What somebody edited counts from the next load on.
//
// Any thread may call, without "configDBLock". While the machine runs, writers hold its VM lock.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "lib/dict/dictionary.h"
#include "lib/encFile/encFile.h"
#include "lib/keyLocator/keySafe.h"
#include "lib/objlib/objLibError.h"
#include "lib/objlib/objLibParams.h"

// Makes the file the machine's configuration. On failure the previous one stays, and messages are
// pending for the caller to post.
[[nodiscard]] bool ConfigDB_Load(const std::string& path);

// The one call that saves the settings and shows them to all clients. Make it after every change,
// or once after several that belong together: it writes the file, if there is something to write,
// and publishes the settings, on the main thread before it returns and from other threads soon.
// Changes that are being staged are left to whoever ends the staging.
//
// False when the file couldn't be written. The settings are in force all the same, and the next
// call writes them. Whoever takes them back instead calls again.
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

// --- Keys ---
//
// The machine's disks and other files are encrypted with the data file key, which is in the
// sealed section of the configuration. Its key safe gives the configuration's own key to those who
// may open the machine.

bool ConfigDB_IsEncrypted();            // the machine has a data file key
bool ConfigDB_IsDictionaryEncrypted();  // the configuration has a sealed section
// Where the machine's keys are looked for; null while there is none.
KeyLocatorState* ConfigDB_GetKeyLocator();

// Empty unless the machine is encrypted.
std::shared_ptr<const CryptoKey> ConfigDB_GetDataFileKey();
std::optional<KeySafeUserRing> ConfigDB_GetKeySafeCopy();      // with the data file key
std::optional<KeySafeUserRing> ConfigDB_GetAncestorKeyRing();  // of disks it was cloned from
std::optional<KeySafeUserRing> ConfigDB_GetAllKeysRing();      // what any of its disks may need

std::optional<KeySafe> ConfigDB_GetConfigKeySafe();
// The key of a key server that opens the configuration.
struct ConfigKeyServerKey {
    std::string server;
    std::string key;
};
std::optional<ConfigKeyServerKey> ConfigDB_GetKeyServerKey();

// Lets the ring's users open the configuration in the place of those with locators of that type,
// and writes it. On failure the old users stay, in memory and in the file.
[[nodiscard]] bool ConfigDB_Rekey(KeyLocatorType type, const KeySafeUserRing& ring,
                                  MsgList* messages);

// Opens one of the machine's own files with the data file key, or plain when it has none. A
// relative path starts from the configuration's directory. `flags` are FileIOFlags.
enum class ConfigDBMissing { Fail, Create };
EncFileResult ConfigDB_OpenEncFile(const std::string& path, uint32_t flags, ConfigDBMissing missing,
                                   std::unique_ptr<EncFile>* file);
// The same as an object.
ObjLibError ConfigDB_OpenObject(const std::string& path, uint32_t flags, ConfigDBMissing missing,
                                ObjLibHandle* handle);
