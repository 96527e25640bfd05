// Data encrypted under a password.
#include "lib/crypto/passwordWrap.h"

#include "lib/crypto/cryptoDict.h"
#include "lib/crypto/cryptoKey.h"
#include "lib/crypto/cryptoKeyedHash.h"
#include "lib/crypto/pass2Key.h"
#include "lib/log/log.h"

namespace {

// Crypto_PasswordWrapData writes this count into the text and Crypto_PasswordUnwrapData reads it
// from there, so a raised value leaves older texts readable. A lowered one lowers kMaxRounds too:
// at 50 the limit would be 500, and texts written with 1000 would fail.
constexpr uint64_t kRounds = 1000;
// One file can hold thousands of wrapped keys, all of which are read when it is opened.
constexpr uint64_t kMaxRounds = 10 * kRounds;

// What a text names.
struct Parameters {
    const CryptoPass2Key* pass2Key;
    const CryptoCipher* cipher;
    uint64_t rounds;
    SecretBytes salt;
    const CryptoKeyedHash* mac;
    SecretBytes data;
};

// The error of the first parameter that is missing or wrong.
CryptoError Read(const CryptoDict& dict, Parameters* parameters) {
    // A missing name is looked up as an empty one, so an absent algorithm ends in the error of an
    // unknown one. The salt and the data report a missing entry themselves.
    auto text = [&](std::string_view name) { return CryptoDict_Get(dict, name).value_or(""); };
    CryptoError error = CryptoPass2Key_FromString(text("pass2key"), &parameters->pass2Key);
    if (error == CryptoError::Success) {
        error = CryptoCipher_FromString(text("cipher"), &parameters->cipher);
    }
    if (error == CryptoError::Success) {
        error = CryptoDict_GetUint(dict, "rounds", &parameters->rounds);
        // The count comes from the text and the time of the derivation grows with it, so the limit
        // applies before a key is derived. It also makes the later cast to int64_t exact.
        if (error == CryptoError::Success && parameters->rounds > kMaxRounds) {
            error = CryptoError::Failed;
        }
    }
    if (error == CryptoError::Success) {
        error = CryptoDict_GetBase64(dict, "salt", &parameters->salt);
    }
    if (error == CryptoError::Success) {
        error = CryptoKeyedHash_FromString(text("mac"), &parameters->mac);
    }
    if (error == CryptoError::Success) {
        error = CryptoDict_GetBase64(dict, "data", &parameters->data);
    }
    return error;
}

}  // namespace

CryptoError Crypto_PasswordWrapData(std::string_view password, std::span<const uint8_t> data,
                                    SecretText* text) {
    // Cleared first, so that a caller who gets an error finds no text.
    text->clear();
    const CryptoPass2Key* pass2Key = CryptoPass2Key_PBKDF2_HMAC_SHA_1;
    const CryptoKeyedHash* mac = CryptoKeyedHash_HMAC_SHA_1;
    const CryptoCipher* cipher;
    CryptoError error = CryptoCipher_FromString(CRYPTO_DEFAULT_CIPHER, &cipher);
    // CryptoPass2Key_ComputeKey draws a salt when it gets an empty one. It has to be stored with
    // the data, or the key can't be derived again.
    SecretBytes salt;
    std::unique_ptr<CryptoKey> key;
    if (error == CryptoError::Success) {
        error = CryptoPass2Key_ComputeKey(pass2Key, cipher, kRounds, password, &salt, &key);
    }
    SecretBytes encrypted;
    if (error == CryptoError::Success) {
        error = CryptoKey_EncryptWithMAC(key.get(), mac, data, &encrypted);
    }
    if (error != CryptoError::Success) {
        return error;
    }
    CryptoDict dict;
    CryptoDict_Set(&dict, "type", "wrappedData");
    CryptoDict_Set(&dict, "pass2key", CryptoPass2Key_ToString(pass2Key));
    CryptoDict_Set(&dict, "cipher", CryptoCipher_GetName(cipher));
    CryptoDict_SetUint(&dict, "rounds", kRounds);
    CryptoDict_SetBase64(&dict, "salt", salt);
    CryptoDict_Set(&dict, "mac", CryptoKeyedHash_GetName(mac));
    CryptoDict_SetBase64(&dict, "data", encrypted);
    *text = CryptoDict_Write(dict, CryptoDictForm::SingleLine);
    return CryptoError::Success;
}

CryptoError Crypto_PasswordUnwrapData(std::string_view password, std::string_view text,
                                      SecretBytes* data) {
    data->clear();
    Parameters parameters;
    CryptoError error = Read(CryptoDict_FromText(text), &parameters);
    std::unique_ptr<CryptoKey> key;
    if (error == CryptoError::Success) {
        // With the salt, cipher and rounds of the text, the same password gives the key used for
        // wrapping. Errors up to here are returned as they are.
        error = CryptoPass2Key_ComputeKey(parameters.pass2Key, parameters.cipher,
                                          static_cast<int64_t>(parameters.rounds), password,
                                          &parameters.salt, &key);
    }
    if (error != CryptoError::Success) {
        return error;
    }
    // Whatever goes wrong in this step is reported as BadPassword: a wrong password gives a
    // different key, which looks the same as changed data.
    if (CryptoKey_DecryptWithMAC(key.get(), parameters.mac, parameters.data, data) !=
        CryptoError::Success) {
        Log("%s: decryption failed\n", __func__);
        return CryptoError::BadPassword;
    }
    return CryptoError::Success;
}
