// The table of ciphers.
#include "lib/crypto/cryptoCipher.h"

#include "lib/crypto/cryptoInt.h"

namespace {

// Builds a table entry for an AES cipher. The block size is 16 whatever the key size, and a cipher
// given without xts keeps a null there, which is how CryptoCipher_IsXTS tells them apart.
constexpr CryptoCipher Symmetric(const char* name, size_t keySize,
                                 const OpenSSLFunction<const EVP_CIPHER*()>* ecb,
                                 const OpenSSLFunction<const EVP_CIPHER*()>* cbc,
                                 const OpenSSLFunction<const EVP_CIPHER*()>* xts = nullptr) {
    return {name, CryptoCipherType::Symmetric, 16, keySize, {ecb, cbc, xts}, nullptr};
}

constexpr CryptoCipher Asymmetric(const char* name, size_t keySize, const CryptoKeyFamily* family) {
    // The empty braces leave all modes null, so CryptoCipher_IsXTS is false for these and the work
    // goes through the family instead.
    return {name, CryptoCipherType::Asymmetric, SIZE_MAX, keySize, {}, family};
}

// XTS-AES-256 has 64 bytes because XTS takes two AES-256 keys of 32. The asymmetric sizes are bits
// divided by 8, such as 4096 / 8 = 512.
constexpr CryptoCipher kCiphers[] = {
    Symmetric("AES-128", 16, &EVP_aes_128_ecbFn, &EVP_aes_128_cbcFn),
    Symmetric("AES-192", 24, &EVP_aes_192_ecbFn, &EVP_aes_192_cbcFn),
    Symmetric("AES-256", 32, &EVP_aes_256_ecbFn, &EVP_aes_256_cbcFn),
    Symmetric("XTS-AES-256", 64, &EVP_aes_256_ecbFn, &EVP_aes_256_cbcFn, &EVP_aes_256_xtsFn),
    Asymmetric("RSA-2048", 256, &cryptoKeyFamilyRSA),
    Asymmetric("RSA-4096", 512, &cryptoKeyFamilyRSA),
    Asymmetric("DSA-1024", 128, &cryptoKeyFamilyDSA),
};

}  // namespace

CryptoError CryptoCipher_FromString(std::string_view name, const CryptoCipher** cipher) {
    // The result points into the static table, so it stays valid for the whole process and equal
    // names give equal pointers.
    for (const CryptoCipher& candidate : kCiphers) {
        if (name == candidate.name) {
            *cipher = &candidate;
            return CryptoError::Success;
        }
    }
    *cipher = nullptr;
    return CryptoError::UnknownAlgorithm;
}

const char* CryptoCipher_GetName(const CryptoCipher* cipher) { return cipher->name; }
CryptoCipherType CryptoCipher_GetType(const CryptoCipher* cipher) { return cipher->type; }
size_t CryptoCipher_GetBlockSize(const CryptoCipher* cipher) { return cipher->blockSize; }
size_t CryptoCipher_GetKeySize(const CryptoCipher* cipher) { return cipher->keySize; }
// Relies on CRYPTO_XTS being the index of the third initialiser in Symmetric.
bool CryptoCipher_IsXTS(const CryptoCipher* cipher) { return cipher->modes[CRYPTO_XTS] != nullptr; }
