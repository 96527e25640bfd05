// Keys from passwords.
#include "lib/crypto/pass2Key.h"

#include "lib/crypto/cryptoInt.h"
#include "lib/crypto/cryptoRandom.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/base64.h"

// Callers see only pointers to the entries of kDerivations, which live as long as the process, so
// nobody has to free them.
struct CryptoPass2Key {
    const char* name;
    const CryptoHash* hash;
};

namespace {

constexpr size_t kNewSaltSize = 8;
// The number comes from files, which must not keep the process busy for hours. This many rounds
// take about a second, and nobody writes more than a hundredth of it.
constexpr int64_t kMaxRounds = 1'000'000;

// The names are what CryptoPass2Key_FromString() compares. The first entry must stay the SHA-1
// one, because the public constant points at it by position.
constexpr CryptoPass2Key kDerivations[] = {
    {"PBKDF2-HMAC-SHA-1", &cryptoHashSHA1},
    {"PBKDF2-HMAC-SHA-256", &cryptoHashSHA256},
};

}  // namespace

const CryptoPass2Key* const CryptoPass2Key_PBKDF2_HMAC_SHA_1 = &kDerivations[0];

// Case matters: "pbkdf2-hmac-sha-1" isn't found.
CryptoError CryptoPass2Key_FromString(std::string_view name, const CryptoPass2Key** pass2Key) {
    for (const CryptoPass2Key& candidate : kDerivations) {
        if (name == candidate.name) {
            *pass2Key = &candidate;
            return CryptoError::Success;
        }
    }
    *pass2Key = nullptr;
    return CryptoError::UnknownAlgorithm;
}

const char* CryptoPass2Key_ToString(const CryptoPass2Key* pass2Key) { return pass2Key->name; }

// Both outputs are set only when everything has worked. On failure `bytes` is empty and `salt` is
// as the caller passed it.
CryptoError CryptoPass2Key_Compute(const CryptoPass2Key* pass2Key, const CryptoCipher* cipher,
                                   int64_t rounds, std::string_view password, SecretBytes* salt,
                                   SecretBytes* bytes) {
    bytes->clear();
    if (rounds <= 0) {
        Log("%s: at least one round required (%d requested)\n", __func__, static_cast<int>(rounds));
        return CryptoError::Failed;
    }
    // The library takes these numbers as int, so they must be in range before the casts below.
    if (rounds > kMaxRounds || password.size() > INT32_MAX || salt->size() > INT32_MAX) {
        return CryptoError::Failed;
    }
    // The random salt stays here until the derivation has succeeded; the caller's must not change
    // before that.
    SecretBytes newSalt;
    if (salt->empty()) {
        newSalt.resize(kNewSaltSize);
        const CryptoError error = CryptoRandom_GetBytes(newSalt);
        if (error != CryptoError::Success) {
            return error;
        }
    }
    const SecretBytes& usedSalt = salt->empty() ? newSalt : *salt;

    CryptoInitLibrary();
    CryptoErrorScope errors;
    // The cipher settles only the length: 16 bytes for AES-128. PBKDF2 gives any length, whatever
    // the size of the hash.
    SecretBytes derived(cipher->keySize);
    // A null password would be an error, however short.
    if (PKCS5_PBKDF2_HMACFn(
            password.empty() ? "" : password.data(), static_cast<int>(password.size()),
            usedSalt.data(), static_cast<int>(usedSalt.size()), static_cast<int>(rounds),
            pass2Key->hash->digest(), static_cast<int>(derived.size()), derived.data()) != 1) {
        return CryptoError::Failed;
    }
    // Still empty means that the new salt was used, and without it the key can't be derived again.
    if (salt->empty()) {
        salt->swap(newSalt);
    }
    bytes->swap(derived);
    return CryptoError::Success;
}

CryptoError CryptoPass2Key_ComputeKey(const CryptoPass2Key* pass2Key, const CryptoCipher* cipher,
                                      int64_t rounds, std::string_view password, SecretBytes* salt,
                                      std::unique_ptr<CryptoKey>* key) {
    key->reset();
    // Works on a copy, because the derivation may fill in a salt and CryptoKey_Create() may still
    // fail after it. The caller then keeps the salt it had.
    SecretBytes usedSalt = *salt;
    SecretBytes bytes;
    CryptoError error =
        CryptoPass2Key_Compute(pass2Key, cipher, rounds, password, &usedSalt, &bytes);
    if (error == CryptoError::Success) {
        error = CryptoKey_Create(cipher, bytes, key);
    }
    if (error == CryptoError::Success) {
        salt->swap(usedSalt);
    }
    return error;
}

// Deterministic, so that two hashes can be compared as text. On failure `hash` is empty.
CryptoError CryptoPass2Key_HashRestrictionsPassword(std::string_view password, SecretText* hash) {
    hash->clear();
    // The same in every installation and version, or stored hashes match no password any more.
    SecretBytes salt = {0x6b, 0x1d, 0xc4, 0x92, 0x0e, 0x57, 0xf8, 0xa3,
                        0x35, 0xd9, 0x7c, 0x48, 0xb6, 0x21, 0xea, 0x8f};
    const CryptoCipher* cipher;
    // Nothing is encrypted here; the cipher only asks for 16 bytes.
    CryptoError error = CryptoCipher_FromString("AES-128", &cipher);
    SecretBytes bytes;
    if (error == CryptoError::Success) {
        // The derivation, the 1000 rounds and the length are as fixed as the salt: changing one
        // changes the hash. As the salt isn't empty, no random one takes its place.
        error = CryptoPass2Key_Compute(CryptoPass2Key_PBKDF2_HMAC_SHA_1, cipher, 1000, password,
                                       &salt, &bytes);
    }
    if (error == CryptoError::Success) {
        SecretText text;
        // 16 bytes are five groups of three and one byte more, so Base64 makes six groups of four:
        // 24 characters, the last two of them "=".
        text.resize(Base64_EncodedLength(bytes.size()));
        size_t length;
        Base64_Encode(bytes.data(), bytes.size(), text.data(), text.size(), &length);
        // Takes only the characters that were written, whatever room the buffer had.
        hash->append(std::string_view(text).substr(0, length));
    }
    return error;
}
