// Keys, and what can be done with them.
//
//     std::unique_ptr<CryptoKey> key;
//     SecretBytes sealed;
//     if (CryptoKey_Generate(cipher, &key) == CryptoError::Success &&
//         CryptoKey_EncryptWithMAC(key.get(), CryptoKeyedHash_HMAC_SHA_1, data, &sealed) ==
//             CryptoError::Success) {
//
// A key never changes, and wipes its bytes when it goes. Any number of threads may use one at the
// same time. Calls that a cipher doesn't support give InvalidOperation.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string_view>

#include "lib/crypto/cryptoCipher.h"
#include "lib/crypto/cryptoError.h"
#include "lib/misc/secret.h"

struct CryptoHash;
struct CryptoKey;
struct CryptoKeyedHash;
typedef struct evp_pkey_st EVP_PKEY;

// Null is allowed. A unique_ptr calls it by itself.
void CryptoKey_Free(CryptoKey* key);

template <>
struct std::default_delete<CryptoKey> {
    void operator()(CryptoKey* key) const { CryptoKey_Free(key); }
};

// ---- Making keys -----------------------------------------------------------------------------

// A key of these bytes: as many as the cipher's key size, or the PEM text of an asymmetric key.
CryptoError CryptoKey_Create(const CryptoCipher* cipher, std::span<const uint8_t> bytes,
                             std::unique_ptr<CryptoKey>* key);
// A new random key. An RSA key takes up to seconds.
CryptoError CryptoKey_Generate(const CryptoCipher* cipher, std::unique_ptr<CryptoKey>* key);
std::unique_ptr<CryptoKey> CryptoKey_Clone(const CryptoKey* key);  // null, and logged, on failure
// Without the private part. A symmetric key has none: its clone.
CryptoError CryptoKey_GetPublicKey(const CryptoKey* key, std::unique_ptr<CryptoKey>* publicKey);

// The key as text, encrypted when `password` isn't null. Symmetric keys:
//     type=key:cipher=AES-128:key=BASE64, or the text of lib/crypto/passwordWrap.h
// Asymmetric ones are PEM texts, private ones PKCS #8.
CryptoError CryptoKey_Export(const CryptoKey* key, const char* password, SecretText* text);
// Reads either kind, and PEM keys that other programs wrote. The password only matters for
// encrypted texts; a wrong or missing one gives Failed.
CryptoError CryptoKey_Import(std::string_view text, const char* password,
                             std::unique_ptr<CryptoKey>* key);

// ---- What a key is ---------------------------------------------------------------------------

const CryptoCipher* CryptoKey_GetCipher(const CryptoKey* key);
std::span<const uint8_t> CryptoKey_GetKeyData(const CryptoKey* key);  // the key's own
bool CryptoKey_HasPrivateKey(const CryptoKey* key);                   // of asymmetric keys
EVP_PKEY* CryptoKey_GetNativeKey(const CryptoKey* key);  // the library's; null when symmetric

// ---- Authenticated encryption, all ciphers but DSA -------------------------------------------
//
//     symmetric    initialisation vector (16 bytes), CBC with PKCS #7 padding, MAC of the data
//     asymmetric   a wrapped AES-128 key (as long as the modulus), then the same with that key
//
// Decrypting needs the private key, the cipher and the keyed hash that encrypted.

CryptoError CryptoKey_EncryptWithMAC(const CryptoKey* key, const CryptoKeyedHash* keyedHash,
                                     std::span<const uint8_t> data, SecretBytes* encrypted);
CryptoError CryptoKey_DecryptWithMAC(const CryptoKey* key, const CryptoKeyedHash* keyedHash,
                                     std::span<const uint8_t> encrypted, SecretBytes* data);

// ---- Symmetric keys: whole blocks ------------------------------------------------------------
//
// Nothing is padded or authenticated. `length` is a multiple of the block size, and `iv` and
// `tweak` have the block size, else BufferSize, and the output is all zeros. The output may be the
// input.

CryptoError CryptoKey_CBCEncrypt(const CryptoKey* key, std::span<const uint8_t> iv,
                                 const uint8_t* input, uint8_t* output, size_t length);
CryptoError CryptoKey_CBCDecrypt(const CryptoKey* key, std::span<const uint8_t> iv,
                                 const uint8_t* input, uint8_t* output, size_t length);
// One data unit of at most 16 MiB. For ciphers with CryptoCipher_IsXTS.
CryptoError CryptoKey_XTSEncrypt(const CryptoKey* key, std::span<const uint8_t> tweak,
                                 const uint8_t* input, uint8_t* output, size_t length);
CryptoError CryptoKey_XTSDecrypt(const CryptoKey* key, std::span<const uint8_t> tweak,
                                 const uint8_t* input, uint8_t* output, size_t length);
// Exactly one block; nothing for a length of 0.
CryptoError CryptoKey_ECBEncrypt(const CryptoKey* key, const uint8_t* input, uint8_t* output,
                                 size_t length);
CryptoError CryptoKey_ECBDecrypt(const CryptoKey* key, const uint8_t* input, uint8_t* output,
                                 size_t length);

// ---- Asymmetric keys -------------------------------------------------------------------------

// Signs the hash of the data, with the private key. RSA pads by PKCS #1.
CryptoError CryptoKey_Sign(const CryptoKey* key, std::span<const uint8_t> data,
                           const CryptoHash* hash, SecretBytes* signature);
// Success when the signature is that of the data.
CryptoError CryptoKey_Verify(const CryptoKey* key, std::span<const uint8_t> data,
                             const CryptoHash* hash, std::span<const uint8_t> signature);

enum class CryptoPadding : int {
    OAEP = 0,   // for data shorter than the modulus by 42 bytes or more
    PKCS1 = 1,  // by 12 bytes or more; only for peers that know nothing better
};

// RSA. Encrypted data is as long as the modulus; what follows it is not looked at.
CryptoError CryptoKey_PublicEncrypt(const CryptoKey* key, CryptoPadding padding,
                                    std::span<const uint8_t> data, SecretBytes* encrypted);
CryptoError CryptoKey_PrivateDecrypt(const CryptoKey* key, CryptoPadding padding,
                                     std::span<const uint8_t> encrypted, SecretBytes* data);
