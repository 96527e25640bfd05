// What the sources of this directory share: the records behind the public types.
#pragma once

#include <atomic>

#include "lib/crypto/cryptoCipher.h"
#include "lib/crypto/cryptoHash.h"
#include "lib/crypto/cryptoKey.h"
#include "lib/ssl/openssl.h"
#include "lib/ssl/ssl.h"

// The library asks nobody for passwords, where to find itself or what to do: it is there.
inline void CryptoInitLibrary() { SSL_Init(nullptr, nullptr, nullptr); }

// Failures of the library leave entries in the thread's error queue, which a TLS socket on the same
// thread would take for its own. This takes back those of a scope.
class CryptoErrorScope {
  public:
    CryptoErrorScope() { ERR_set_markFn(); }
    ~CryptoErrorScope() { ERR_pop_to_markFn(); }
    CryptoErrorScope(const CryptoErrorScope&) = delete;
    CryptoErrorScope& operator=(const CryptoErrorScope&) = delete;
};

struct CryptoHash {
    const char* name;
    size_t blockSize;
    size_t outputSize;
    // The library's digest, looked up once: FIPS mode has to be on before. Null when the library
    // has none.
    const EVP_MD* (*digest)();
};
extern const CryptoHash cryptoHashSHA1;
extern const CryptoHash cryptoHashSHA256;

enum CryptoMode { CRYPTO_ECB, CRYPTO_CBC, CRYPTO_XTS, CRYPTO_NUM_MODES };

struct CryptoKeyFamily;  // of asymmetric ciphers: see asymmetricKey.cc

struct CryptoCipher {
    const char* name;
    CryptoCipherType type;
    size_t blockSize;
    size_t keySize;
    const OpenSSLFunction<const EVP_CIPHER*()>* modes[CRYPTO_NUM_MODES];  // null: not offered
    const CryptoKeyFamily* family;
};
extern const CryptoKeyFamily cryptoKeyFamilyRSA;
extern const CryptoKeyFamily cryptoKeyFamilyDSA;

struct CryptoKey {
    const CryptoCipher* cipher;
    SecretBytes bytes;

    // Symmetric keys: a context for each mode and direction that was used, with the key set up.
    // An operation takes the context out for as long as it runs; another one that finds none makes
    // its own, and the last to finish leaves one behind.
    mutable std::atomic<EVP_CIPHER_CTX*> contexts[CRYPTO_NUM_MODES][2] = {};

    // Asymmetric keys.
    EVP_PKEY* native = nullptr;
    bool hasPrivateKey = false;

    CryptoKey(const CryptoCipher* keyCipher, std::span<const uint8_t> keyBytes)
        : cipher(keyCipher), bytes(keyBytes.begin(), keyBytes.end()) {}
    ~CryptoKey();
};

// Asymmetric keys.

// Sets `native` and `hasPrivateKey`.
CryptoError CryptoAsymmetric_Load(CryptoKey* key);
CryptoError CryptoAsymmetric_Generate(const CryptoCipher* cipher, SecretText* text);
CryptoError CryptoAsymmetric_WritePublic(const CryptoKey* key, SecretText* text);
CryptoError CryptoAsymmetric_Export(const CryptoKey* key, const char* password, SecretText* text);
CryptoError CryptoAsymmetric_Import(const CryptoKeyFamily& family, std::string_view text,
                                    const char* password, std::unique_ptr<CryptoKey>* key);
