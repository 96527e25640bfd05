// Which cipher the passphrases of an encrypted configuration file are for.
#include <optional>

#include "lib/crypto/cryptoDict.h"
#include "lib/dict/dictionary.h"
#include "lib/keyLocator/keyLocator.h"
#include "lib/keyLocator/keySafe.h"
#include "lib/log/log.h"
#include "lib/user/msgList.h"

KeyLocatorError KeyLocator_ExtractCipherFromConfigFile(const std::string& path,
                                                       std::string* cipherName) {
    cipherName->clear();
    const DictionaryPtr dictionary = Dictionary_Create();
    MsgList messages;
    if (!Dictionary_LoadMsgs(dictionary.get(), path.c_str(), &messages)) {
        Log("%s: Can't load dictionary %s: %s\n", __func__, path.c_str(),
            MsgList_ToString(messages).c_str());
        return KeyLocatorError::Unknown;
    }
    if (!Dictionary_IsEncrypted(dictionary.get())) {
        Log("%s: Dictionary %s is not encrypted\n", __func__, path.c_str());
        return KeyLocatorError::Unknown;
    }
    KeySafe keySafe;
    if (!Dictionary_CloneKeySafe(dictionary.get(), &keySafe)) {
        Log("%s: Can't find KeySafe\n", __func__);
        return KeyLocatorError::Unknown;
    }

    std::optional<std::string> found;
    for (const KeyLocator& member : keySafe.locator.members) {
        const auto* pair = std::get_if<KeyLocator::Pair>(&member.data);
        if (pair == nullptr) {
            Log("%s: Missing key locator pair.\n", __func__);
            continue;
        }
        const auto* phrase = std::get_if<KeyLocator::Phrase>(&pair->locker->data);
        if (phrase == nullptr) {
            continue;
        }
        const CryptoDict parameters = CryptoDict_FromText(phrase->parameters);
        const auto cipher = CryptoDict_Get(parameters, "cipher");
        if (!cipher) {
            Log("%s: Failed to get cipher name: %s\n", __func__,
                CryptoError_ToString(CryptoError::NameNotFound));
            return KeyLocatorError::CryptoFailed;
        }
        if (found && *found != *cipher) {
            Log("%s: Found passphrase key locators with different cipher types: %s %s\n", __func__,
                found->c_str(), std::string(*cipher).c_str());
            return KeyLocatorError::CryptoFailed;
        }
        found = *cipher;
    }
    if (!found) {
        Log("%s: Failed to get non-null cipher name\n", __func__);
        return KeyLocatorError::CryptoFailed;
    }
    *cipherName = *found;
    return KeyLocatorError::Success;
}
