// Where the process looks for the machine's keys: in the cache that its user interface fills, and,
// for machines that are only obfuscated, in the host's preferences.
#include "qev/main/config/keyLocatorQEV.h"

#include "lib/config/preference.h"
#include "lib/keyLocator/keyLocator.h"
#include "lib/log/log.h"
#include "qev/calls/vmdb.h"
#include "qev/main/config/configFile.h"

namespace {

KeyLocatorState* keyLocator;  // set at start-up, before other threads exist

// The configuration of an obfuscated machine is encrypted without a password: it keeps people from
// editing it, on every host that has been given the key. The preference holds the key's text.
bool LocatorCallback(void*, const KeyLocator& locator, SecretText* answer) {
    const auto* role = std::get_if<KeyLocator::Role>(&locator.data);
    if (role == nullptr || role->role != KeyLocatorRole::Obfuscation) {
        return false;
    }
    const char* problem = "the preference \"encryption.obfuscationKey\" isn't set";
    if (const auto text = Preference_GetString(nullptr, "encryption.obfuscationKey")) {
        std::unique_ptr<CryptoKey> key;
        const CryptoError error = CryptoKey_Import(*text, nullptr, &key);
        if (error == CryptoError::Success) {
            return KeyLocator_Export({KeyLocator::RawKey{std::move(key)}}, answer) ==
                   KeyLocatorError::Success;
        }
        problem = CryptoError_ToString(error);
    }
    Warning("%s: Failed to get obfuscation key: %s\n", "KeyLocatorQEVLocatorCallback", problem);
    return false;
}

}  // namespace

bool KeyLocatorQEV_Init() {
    keyLocator = KeyLocator_Init(LocatorCallback, nullptr).release();
    KeyLocator_EnableCache(keyLocator);
    return true;
}

void KeyLocatorQEV_Exit() {
    KeyLocator_Exit(keyLocator);
    keyLocator = nullptr;
}

bool KeyLocatorQEV_LoadCache() {
    if (QEVVmdb_GetNumConnections("ui") == 0) {
        return true;
    }
    const std::optional<SecretText> cache = QEVVmdb_RequestKeyLocatorCache();
    return cache && KeyLocator_ImportCache(keyLocator, *cache) == KeyLocatorError::Success;
}

KeyLocatorState* ConfigDB_GetKeyLocator() { return keyLocator; }
