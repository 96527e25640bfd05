// Making key locators.
#include "lib/keyLocator/keyLocator.h"

#include <array>
#include <iterator>

#include "lib/config/preference.h"
#include "lib/crypto/cryptoDict.h"
#include "lib/crypto/cryptoRandom.h"
#include "lib/crypto/pass2Key.h"
#include "lib/keyLocator/keyLocatorInt.h"
#include "lib/misc/encoding/base64.h"
#include "lib/panic/panic.h"
#include "lib/unicode/unicodeConvert.h"

namespace {
constexpr uint64_t kRounds = 10000;
constexpr size_t kSaltSize = 16;
constexpr size_t kIdSize = 8;
}  // namespace

const char* KeyLocator_Err2String(KeyLocatorError error) {
    static constexpr const char* kTexts[] = {
        "The operation completed successfully.",
        "Memory exhausted.",
        "Unknown error.",
        "Key locator cache not enabled.",
        "Collision in key locator cache.",
        "Exported cache is bad.",
        "Key locator is of the wrong type.",
        "Exported key locator is invalid.",
        "Illegal locator type.",
        "Invalid element building URL.",
        "Crypto operation failed.",
        "KeyLocator module not initialized.",
        "NULL callback prevents locator follow.",
        "Bad parameter.",
        "Key was not found in the cache.",
    };
    const auto code = static_cast<size_t>(error);
    return code < std::size(kTexts) ? kTexts[code] : "Unknown KeyLocator error.";
}

static std::string OwnPassword(const KeyTextPassword& password) {
    return Preference_GetString(password.byDefault, password.preference)
        .value_or(password.byDefault);
}

CryptoError KeyLocatorWriteKey(const KeyTextPassword& password, const CryptoKey* key,
                               SecretText* text) {
    return CryptoKey_Export(key, OwnPassword(password).c_str(), text);
}

CryptoError KeyLocatorReadKey(const KeyTextPassword& password, std::string_view text,
                              std::shared_ptr<const CryptoKey>* key) {
    std::unique_ptr<CryptoKey> read;
    CryptoError error = CryptoKey_Import(text, OwnPassword(password).c_str(), &read);
    if (error != CryptoError::Success) {
        error = CryptoKey_Import(text, password.byDefault, &read);
    }
    *key = std::move(read);
    return error;
}

KeyLocatorType KeyLocator_GetType(const KeyLocator& locator) {
    return static_cast<KeyLocatorType>(locator.data.index() + 1);
}

const std::string* KeyLocator_GetId(const KeyLocator& locator) {
    return std::visit(
        [](const auto& data) -> const std::string* {
            if constexpr (requires { data.id; }) {
                return &data.id;
            } else {
                return nullptr;
            }
        },
        locator.data);
}

std::string KeyLocator_NewId() {
    std::array<uint8_t, kIdSize> bytes;
    VERIFY(CryptoRandom_GetBytes(bytes) == CryptoError::Success);
    return Base64_EasyEncode(bytes.data(), bytes.size());
}

KeyLocatorError KeyLocator_CreatePassphrase(std::string_view cipherName, KeyLocator* locator) {
    *locator = {};
    const CryptoCipher* cipher;
    std::array<uint8_t, kSaltSize> salt;
    if (CryptoCipher_FromString(cipherName, &cipher) != CryptoError::Success ||
        CryptoRandom_GetBytes(salt) != CryptoError::Success) {
        return KeyLocatorError::CryptoFailed;
    }
    CryptoDict parameters;
    CryptoDict_Set(&parameters, "pass2key",
                   CryptoPass2Key_ToString(CryptoPass2Key_PBKDF2_HMAC_SHA_1));
    CryptoDict_Set(&parameters, "cipher", cipherName);
    CryptoDict_SetUint(&parameters, "rounds", kRounds);
    CryptoDict_SetBase64(&parameters, "salt", salt);
    const SecretText text = CryptoDict_Write(parameters, CryptoDictForm::SingleLine);
    locator->data = KeyLocator::Phrase{KeyLocator_NewId(), std::string(text)};
    return KeyLocatorError::Success;
}

KeyLocator KeyLocator_CreateRole(KeyLocatorRole role) {
    return {KeyLocator::Role{KeyLocator_NewId(), role}};
}

KeyLocatorError KeyLocator_CreateLinkToFQID(const std::string& server, const std::string& key,
                                            KeyLocator* locator) {
    *locator = {};
    if (!UTF8Validator_IsValid(server) || !UTF8Validator_IsValid(key)) {
        return KeyLocatorError::BadParameter;
    }
    locator->data = KeyLocator::FQID{server, key};
    return KeyLocatorError::Success;
}

KeyLocatorError KeyLocator_CreatePair(const KeyLocator& locker, const CryptoKey* key,
                                      std::span<const uint8_t> data, KeyLocator* pair) {
    SecretBytes encrypted;
    if (CryptoKey_EncryptWithMAC(key, CryptoKeyedHash_HMAC_SHA_1, data, &encrypted) !=
        CryptoError::Success) {
        *pair = {};
        return KeyLocatorError::CryptoFailed;
    }
    *pair = {KeyLocator::Pair{std::make_shared<KeyLocator>(locker),
                              CryptoKeyedHash_HMAC_SHA_1,
                              {encrypted.begin(), encrypted.end()}}};
    return KeyLocatorError::Success;
}
