// The state behind the layered configuration, for configDB.cc and configFile.cc.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "lib/dict/dictionary.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/snapshot/vmEncryptor.h"
#include "qev/main/config/configLayers.h"

// "configDBLock". Guards everything below; not held while messages are shown, callbacks run or
// other modules are called.
MXUserExclLock* ConfigDBLock();

// Plain pointers, so that threads which still ask while the process ends find them empty instead of
// destroyed.
extern Dictionary* Dictionaries[kConfigLayers];
extern const std::string* DictionaryFiles[kConfigLayers];  // null for a layer without a file

// What opens the machine's encrypted files. Empty for a machine that isn't encrypted.
struct ConfigDBKeys {
    std::shared_ptr<const CryptoKey> dataFileKey;
    std::optional<KeySafeUserRing> ancestors;
    std::optional<KeySafeUserRing> all;
};
// False when keys are damaged, or the dictionary is encrypted and has none.
[[nodiscard]] bool ConfigDBReadKeys(Dictionary* dict, ConfigDBKeys* keys);

struct ConfigDBState {
    bool staging = false;
    std::thread::id stagingThread;
    struct Removal {
        std::string key;  // or the prefix of many
        bool isPrefix;
    };
    std::vector<Removal> stagedRemovals;  // of the last staging, until they are merged
    int settingLogLevel = LOG_LEVEL_INFO;

    // The machine's file, see configFile.cc. Empty while none is loaded.
    std::string path;
    std::string givenName;
    bool mustBecomeExecutable = false;  // the layer has got a "#!" line that isn't written yet
    ConfigDBKeys keys;
};
ConfigDBState& ConfigDBGetState();
// With the lock held.
bool ConfigDBIsStagingThread();

// The settings that hold the keys of the machine's encrypted files.
inline constexpr const char* kConfigDBDataKeys[] = {"dataFileKey", "ancestorDataFileKeys",
                                                    "oldNewDataFileKey"};

// Takes the dictionary, with the file that it was read from.
void ConfigDBSetLayer(ConfigLayer layer, DictionaryPtr dict, const std::string& file);

// Logs a change of the machine's file layer. Called without the lock.
void ConfigDBLogSetting(const DictionaryName& key, const DictionaryValue& value);

// The view of ConfigDB_GetCfgView, but for the keys of the dictionary. For queries alone.
std::unique_ptr<CfgView> ConfigDBNewCfgView(DictionaryPtr others);
