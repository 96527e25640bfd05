#include "lib/dict/dictionarySeal.h"

#include "lib/dict/dictionaryInt.h"
#include "lib/dict/dictll.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/base64.h"
#include "lib/user/msgList.h"

std::unique_ptr<DictionarySeal> DictionarySeal_Open(std::string_view keySafeText,
                                                    KeyLocatorState* keyLocator,
                                                    const KeySafeUserRing* ring,
                                                    MsgList* messages) {
    auto seal = std::make_unique<DictionarySeal>();
    const KeySafeError error =
        KeySafe_ImportAndUnlock(keyLocator, keySafeText, ring, &seal->keySafe, &seal->key);
    if (error == KeySafeError::Success) {
        return seal;
    }
    if (error == KeySafeError::NeedKey) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.dictionary.unlock.noKey)The dictionary is encrypted and the "
                       "required key is not available.");
    } else {
        MsgList_Append(messages,
                       "@&!*@*@(msg.dictionary.unlock.keySafe)Failed to unlock key safe: %s.",
                       KeySafe_Err2String(error));
    }
    return nullptr;
}

bool DictionaryEncryptData(const DictionarySeal& seal, std::string_view lines, std::string* out) {
    SecretBytes data;
    const CryptoError cryptoError = CryptoKey_EncryptWithMAC(
        seal.key.get(), KeySafe_GetKeyedHash(seal.keySafe), Secret_AsBytes(lines), &data);
    if (cryptoError != CryptoError::Success) {
        Warning("%s: error encrypting data: %s.\n", __func__, CryptoError_ToString(cryptoError));
        return false;
    }
    SecretText keySafe;
    const KeySafeError error = KeySafe_Export(seal.keySafe, &keySafe);
    if (error != KeySafeError::Success) {
        Warning("%s: error exporting key safe: %s.\n", __func__, KeySafe_Err2String(error));
        return false;
    }
    DictLL_MarshalLine(kDictionaryKeySafeKey, keySafe, out);
    DictLL_MarshalLine(kDictionaryDataKey, Base64_EasyEncode(data.data(), data.size()), out);
    return true;
}

bool DictionaryDecryptData(const DictionarySeal& seal, std::string_view data, SecretBytes* lines,
                           MsgList* messages) {
    const std::optional<std::vector<uint8_t>> sealed = Base64_EasyDecode(data);
    if (!sealed) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.dictionary.unlock.base64Fail)base-64 decoding failed.");
        return false;
    }
    const CryptoError error = CryptoKey_DecryptWithMAC(
        seal.key.get(), KeySafe_GetKeyedHash(seal.keySafe), *sealed, lines);
    if (error != CryptoError::Success) {
        MsgList_Append(
            messages,
            "@&!*@*@(msg.dictionary.unlock.decryptFail)CryptoKey_DecryptWithMAC failed: %s.\n",
            CryptoError_ToString(error));
    }
    return error == CryptoError::Success;
}
