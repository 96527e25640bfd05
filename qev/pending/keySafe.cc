// Key safes: encrypted dictionaries stay locked, and nothing can be encrypted.
#include "lib/dict/dictionarySeal.h"
#include "qev/main/configFile.h"
#include "qev/pending/pending.h"

PENDING std::unique_ptr<DictionarySeal> DictionarySeal_Open(const std::string&, KeyLocatorState*,
                                                            const KeySafeUserRing*,
                                                            DictionarySealError* error,
                                                            std::string*) {
    LOG_PENDING_ONCE();
    *error = DictionarySealError::NoKey;
    return nullptr;
}

PENDING std::unique_ptr<DictionarySeal> DictionarySeal_Create(const KeySafeUserRing*) {
    LOG_PENDING_ONCE();
    return nullptr;
}

PENDING std::optional<ConfigKeyServerKey> ConfigDB_GetKeyServerKey() { return {}; }
