// The life of keys, their text form, and authenticated encryption.
#include "lib/crypto/cryptoKey.h"

#include <algorithm>

#include "lib/crypto/cryptoDict.h"
#include "lib/crypto/cryptoInt.h"
#include "lib/crypto/cryptoKeyedHash.h"
#include "lib/crypto/cryptoRandom.h"
#include "lib/crypto/passwordWrap.h"
#include "lib/log/log.h"

// ---- Life ------------------------------------------------------------------------------------

CryptoKey::~CryptoKey() {
    // Frees only the contexts that are in their slots. A running operation has taken its own out,
    // so none may still be using the key. Slots of modes that weren't used are null.
    for (auto& directions : contexts) {
        for (auto& context : directions) {
            if (context != nullptr) {
                EVP_CIPHER_CTX_freeFn(context);
            }
        }
    }
    // Null for symmetric keys. CryptoKey_Create also destroys keys whose loading failed, so this
    // has to cope with a key that was set up only in part.
    if (native != nullptr) {
        EVP_PKEY_freeFn(native);
    }
}

void CryptoKey_Free(CryptoKey* key) { delete key; }

CryptoError CryptoKey_Create(const CryptoCipher* cipher, std::span<const uint8_t> bytes,
                             std::unique_ptr<CryptoKey>* key) {
    // Makes the output null on every failure below. It also destroys the key that was there, so
    // `bytes` must not be a view into that one.
    key->reset();
    std::unique_ptr<CryptoKey> made(new CryptoKey(cipher, bytes));
    // For an asymmetric cipher the bytes are the key's text, of any length, and loading it is the
    // check. A symmetric key has to have exactly the cipher's size: 24 bytes for a 16-byte cipher
    // are logged as a 192-bit key with a 128-bit cipher and refused.
    if (cipher->type == CryptoCipherType::Asymmetric) {
        const CryptoError error = CryptoAsymmetric_Load(made.get());
        if (error != CryptoError::Success) {
            return error;
        }
    } else if (bytes.size() != cipher->keySize) {
        Log("can't use %zu-bit key with %zu-bit cipher\n", bytes.size() * 8, cipher->keySize * 8);
        return CryptoError::Failed;
    }
    *key = std::move(made);
    return CryptoError::Success;
}

CryptoError CryptoKey_Generate(const CryptoCipher* cipher, std::unique_ptr<CryptoKey>* key) {
    key->reset();
    CryptoError error;
    if (cipher->type == CryptoCipherType::Asymmetric) {
        SecretText text;
        error = CryptoAsymmetric_Generate(cipher, &text);
        if (error == CryptoError::Success) {
            // A generated key is loaded from its text, the same way as one that is given to
            // CryptoKey_Create.
            return CryptoKey_Create(cipher, Secret_AsBytes(text), key);
        }
    } else {
        SecretBytes bytes(cipher->keySize);
        error = CryptoRandom_GetBytes(bytes);
        if (error == CryptoError::Success) {
            return CryptoKey_Create(cipher, bytes, key);
        }
    }
    // Reached only when the generating itself failed. Errors of CryptoKey_Create are returned
    // directly, without this message.
    Log("%s: generation of %s key failed\n", __func__, cipher->name);
    return error;
}

std::unique_ptr<CryptoKey> CryptoKey_Clone(const CryptoKey* key) {
    std::unique_ptr<CryptoKey> clone;
    // Built anew from the bytes, so the clone shares neither contexts nor the native key with the
    // original, and either may go first. Null when that fails.
    const CryptoError error = CryptoKey_Create(key->cipher, key->bytes, &clone);
    if (error != CryptoError::Success) {
        Log("%s: Failed to clone the key, %s\n", __func__, CryptoError_ToString(error));
    }
    return clone;
}

CryptoError CryptoKey_GetPublicKey(const CryptoKey* key, std::unique_ptr<CryptoKey>* publicKey) {
    publicKey->reset();
    // Symmetric keys have no private half and come here too: for them the result is a full copy of
    // the secret key.
    if (!key->hasPrivateKey) {
        return CryptoKey_Create(key->cipher, key->bytes, publicKey);
    }
    // The public half is written out and loaded as a key of its own, so that the private half is
    // in neither the bytes nor the native key of the result.
    SecretText text;
    const CryptoError error = CryptoAsymmetric_WritePublic(key, &text);
    return error == CryptoError::Success
               ? CryptoKey_Create(key->cipher, Secret_AsBytes(text), publicKey)
               : error;
}

const CryptoCipher* CryptoKey_GetCipher(const CryptoKey* key) { return key->cipher; }
// A view into the key, valid only as long as the key is. For an asymmetric key it is the text that
// the key was loaded from.
std::span<const uint8_t> CryptoKey_GetKeyData(const CryptoKey* key) { return key->bytes; }
bool CryptoKey_HasPrivateKey(const CryptoKey* key) { return key->hasPrivateKey; }
// The key keeps ownership and frees it in its destructor.
EVP_PKEY* CryptoKey_GetNativeKey(const CryptoKey* key) { return key->native; }

// ---- Text ------------------------------------------------------------------------------------

CryptoError CryptoKey_Export(const CryptoKey* key, const char* password, SecretText* text) {
    text->clear();
    if (key->cipher->type == CryptoCipherType::Asymmetric) {
        return CryptoAsymmetric_Export(key, password, text);
    }
    // Entries are written in the order in which they are set, which gives
    // "type=key:cipher=...:key=...".
    CryptoDict dict;
    CryptoDict_Set(&dict, "type", "key");
    CryptoDict_Set(&dict, "cipher", key->cipher->name);
    CryptoDict_SetBase64(&dict, "key", key->bytes);
    SecretText plain = CryptoDict_Write(dict, CryptoDictForm::SingleLine);
    // Only null means no password. An empty one still wraps the record.
    if (password != nullptr) {
        return Crypto_PasswordWrapData(password, Secret_AsBytes(plain), text);
    }
    *text = std::move(plain);
    return CryptoError::Success;
}

// The text of a symmetric key, encrypted or not.
static CryptoError ImportRecord(std::string_view text, const char* password,
                                std::unique_ptr<CryptoKey>* key) {
    // Parsing can't fail. Text of another kind simply has no known "type" and ends in
    // UnknownAlgorithm below, after which CryptoKey_Import tries the asymmetric formats.
    const CryptoDict dict = CryptoDict_FromText(text);
    // A view into `dict`, which therefore has to live as long as `type` is used.
    const std::string_view type = CryptoDict_Get(dict, "type").value_or("");
    if (type == "wrappedData") {
        // This also bounds the recursion: the import of the unwrapped text passes null, so a
        // wrapped record inside a wrapped one stops here.
        if (password == nullptr) {
            Log("%s: cannot import encrypted key without password\n", "ImportEncryptedKey");
            return CryptoError::PasswordRequired;
        }
        SecretBytes unwrapped;
        const CryptoError error = Crypto_PasswordUnwrapData(password, text, &unwrapped);
        // The key inside may be of any kind, but not encrypted again.
        return error == CryptoError::Success
                   ? CryptoKey_Import(Secret_AsText(unwrapped), nullptr, key)
                   : error;
    }
    if (type != "key") {
        return CryptoError::UnknownAlgorithm;
    }
    // Set by the lookup below and used only if that succeeded. The length of the decoded key isn't
    // checked here but in CryptoKey_Create.
    const CryptoCipher* cipher;
    CryptoError error =
        CryptoCipher_FromString(CryptoDict_Get(dict, "cipher").value_or(""), &cipher);
    SecretBytes bytes;
    if (error == CryptoError::Success) {
        error = CryptoDict_GetBase64(dict, "key", &bytes);
    }
    return error == CryptoError::Success ? CryptoKey_Create(cipher, bytes, key) : error;
}

CryptoError CryptoKey_Import(std::string_view text, const char* password,
                             std::unique_ptr<CryptoKey>* key) {
    key->reset();
    // The formats are tried in turn and the first success ends the search. When all three fail,
    // the caller gets the error of the last attempt, DSA, whatever the earlier ones returned.
    if (ImportRecord(text, password, key) == CryptoError::Success ||
        CryptoAsymmetric_Import(cryptoKeyFamilyRSA, text, password, key) == CryptoError::Success) {
        return CryptoError::Success;
    }
    return CryptoAsymmetric_Import(cryptoKeyFamilyDSA, text, password, key);
}

// ---- Authenticated encryption ----------------------------------------------------------------

// Appends to `encrypted`, also when it fails.
static CryptoError EncryptSymmetric(const CryptoKey* key, const CryptoKeyedHash* keyedHash,
                                    std::span<const uint8_t> data, SecretBytes* encrypted) {
    // Writes the IV, the whole blocks of the data, one padded block and the MAC, in that order.
    // With blocks of 16 bytes and a 20-byte MAC, 20 bytes of data give 16 + 16 + 16 + 20 = 68
    // bytes.
    const size_t blockSize = key->cipher->blockSize;
    const size_t tailLength = data.size() % blockSize;
    const size_t wholeLength = data.size() - tailLength;
    const size_t macSize = CryptoKeyedHash_GetOutputSize(keyedHash);

    // What is already there stays in front: for an asymmetric key that is the encrypted session
    // key. The spans are taken after the resize, which may move the buffer.
    const size_t before = encrypted->size();
    encrypted->resize(before + blockSize + wholeLength + blockSize + macSize);
    const std::span<uint8_t> output = std::span(*encrypted).subspan(before);
    const std::span<uint8_t> iv = output.first(blockSize);
    uint8_t* whole = output.data() + blockSize;
    CryptoError error = CryptoRandom_GetBytes(iv);
    if (error == CryptoError::Success) {
        // The whole blocks go straight from the caller's data to the output, so no padded copy of
        // all the data is needed.
        error = CryptoKey_CBCEncrypt(key, iv, data.data(), whole, wholeLength);
    }
    if (error == CryptoError::Success) {
        // The rest of the data and its padding make one more block, chained to the last.
        uint8_t* last = whole + wholeLength;
        std::ranges::copy(data.subspan(wholeLength), last);
        // From 1 to blockSize, so data that fills its last block gets a whole block of padding.
        // Each padding byte holds the count: a tail of 4 in a block of 16 is followed by twelve
        // bytes of 12.
        const size_t padding = blockSize - tailLength;
        memset(last + tailLength, static_cast<int>(padding), padding);
        // The block before the last serves as IV, which makes the result the same as one CBC run
        // over all the padded data. For data shorter than a block, that is the IV itself.
        error = CryptoKey_CBCEncrypt(key, {last - blockSize, blockSize}, last, last, blockSize);
    }
    // The MAC is over the plain data without its padding, keyed with the bytes of the encryption
    // key. DecryptSymmetric therefore has to decrypt and strip the padding before it can compare.
    return error == CryptoError::Success
               ? CryptoKeyedHash_Compute(keyedHash, key->bytes, data, output.last(macSize))
               : error;
}

static CryptoError DecryptSymmetric(const CryptoKey* key, const CryptoKeyedHash* keyedHash,
                                    std::span<const uint8_t> encrypted, SecretBytes* data) {
    const size_t blockSize = key->cipher->blockSize;
    const size_t macSize = CryptoKeyedHash_GetOutputSize(keyedHash);
    // The smallest message is the IV, one block that is all padding, and the MAC: 16 + 16 + 20 =
    // 52 bytes. The check also keeps the subtraction below from wrapping and makes sure that
    // `plain` has a last byte.
    if (encrypted.size() < macSize + 2 * blockSize) {
        Log("%s: inputSize (%zu bytes) less than minimum (%zu bytes)\n", "SymmetricDecryptWithMAC",
            encrypted.size(), macSize + 2 * blockSize);
        return CryptoError::Failed;
    }
    const std::span<const uint8_t> iv = encrypted.first(blockSize);
    const std::span<const uint8_t> mac = encrypted.last(macSize);
    const std::span<const uint8_t> text =
        encrypted.subspan(blockSize, encrypted.size() - blockSize - macSize);
    if (text.size() % blockSize != 0) {
        Log("%s: ciphertext (%zu bytes) not a multiple of block size (%zu bytes)\n",
            "DecryptWithPadding", text.size(), blockSize);
        return CryptoError::BufferSize;
    }
    SecretBytes plain(text.size());
    CryptoError error = CryptoKey_CBCDecrypt(key, iv, text.data(), plain.data(), text.size());
    if (error != CryptoError::Success) {
        return error;
    }
    const uint8_t padding = plain.back();
    // The range is tested first, so that stepping back by `padding` stays inside `plain`, which
    // has at least one block. Zero is refused because at least one byte is added on encryption.
    if (padding < 1 || padding > blockSize ||
        !std::all_of(plain.end() - padding, plain.end(),
                     [padding](uint8_t byte) { return byte == padding; })) {
        return CryptoError::Failed;
    }
    plain.resize(plain.size() - padding);

    SecretBytes expected(macSize);
    error = CryptoKeyedHash_Compute(keyedHash, key->bytes, plain, expected);
    if (error != CryptoError::Success) {
        return error;
    }
    // `data` is set only after this comparison, so on a mismatch the caller gets nothing of the
    // decrypted text.
    if (!CryptoKeyedHash_Equal(expected, mac)) {
        Log("%s: MAC verification failed\n", "SymmetricDecryptWithMAC");
        return CryptoError::Failed;
    }
    *data = std::move(plain);
    return CryptoError::Success;
}

CryptoError CryptoKey_EncryptWithMAC(const CryptoKey* key, const CryptoKeyedHash* keyedHash,
                                     std::span<const uint8_t> data, SecretBytes* encrypted) {
    // Cleared before `data` is read, so `data` must not be a view into `encrypted`.
    encrypted->clear();
    CryptoError error = CryptoError::Success;
    std::unique_ptr<CryptoKey> sessionKey;
    // An asymmetric key encrypts only a fresh symmetric key, which goes first in the output. The
    // data follows, encrypted with that session key.
    if (key->cipher->type == CryptoCipherType::Asymmetric) {
        const CryptoCipher* cipher;
        error = CryptoCipher_FromString(CRYPTO_DEFAULT_CIPHER, &cipher);
        if (error == CryptoError::Success) {
            error = CryptoKey_Generate(cipher, &sessionKey);
        }
        if (error == CryptoError::Success) {
            error = CryptoKey_PublicEncrypt(key, CryptoPadding::OAEP, sessionKey->bytes, encrypted);
        }
        // From here on `key` is the session key. It is null if generating failed, but then `error`
        // keeps it from being used.
        key = sessionKey.get();
    }
    if (error == CryptoError::Success) {
        error = EncryptSymmetric(key, keyedHash, data, encrypted);
    }
    // A failure may leave the session key or part of the message behind, as EncryptSymmetric
    // appends even when it fails.
    if (error != CryptoError::Success) {
        encrypted->clear();
    }
    return error;
}

CryptoError CryptoKey_DecryptWithMAC(const CryptoKey* key, const CryptoKeyedHash* keyedHash,
                                     std::span<const uint8_t> encrypted, SecretBytes* data) {
    // As in encryption, the input must not be a view into the output.
    data->clear();
    if (key->cipher->type == CryptoCipherType::Symmetric) {
        return DecryptSymmetric(key, keyedHash, encrypted, data);
    }
    if (!key->hasPrivateKey) {
        Log("%s: can't decrypt without private key\n", __func__);
        return CryptoError::InvalidOperation;
    }
    SecretBytes sessionBytes;
    CryptoError error =
        CryptoKey_PrivateDecrypt(key, CryptoPadding::OAEP, encrypted, &sessionBytes);
    const CryptoCipher* cipher;
    std::unique_ptr<CryptoKey> sessionKey;
    if (error == CryptoError::Success) {
        error = CryptoCipher_FromString(CRYPTO_DEFAULT_CIPHER, &cipher);
    }
    if (error == CryptoError::Success) {
        // Refuses recovered bytes that don't have exactly the size of the default cipher's key.
        error = CryptoKey_Create(cipher, sessionBytes, &sessionKey);
    }
    // The asymmetric cipher's keySize is the length in bytes of the encrypted session key. What
    // follows is an ordinary symmetric message, whose length DecryptSymmetric checks on its own.
    return error == CryptoError::Success
               ? DecryptSymmetric(sessionKey.get(), keyedHash,
                                  encrypted.subspan(key->cipher->keySize), data)
               : error;
}
