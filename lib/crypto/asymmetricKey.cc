// RSA and DSA keys.
//
// The bytes of such a key are a PEM text, without a NUL:
//
//     private    "PRIVATE KEY": PKCS #8, not encrypted
//     RSA        "RSA PUBLIC KEY": PKCS #1
//     DSA        "DSA PUBLIC KEY": a SubjectPublicKeyInfo
#include <algorithm>

#include "lib/crypto/cryptoInt.h"
#include "lib/log/log.h"
#include "lib/string/str.h"

struct CryptoKeyFamily {
    const char* name;
    int type;                 // of the library
    const char* publicLabel;  // in PEM
    int (*encodePublic)(const EVP_PKEY* key, unsigned char** der);
    EVP_PKEY* (*decodePublic)(const unsigned char** der, long length);
    EVP_PKEY* (*generate)(int bits);
    const char* importFailed;
    const char* publicWriteFailed;
};

namespace {

struct LibraryDeleter {
    void operator()(BIO* stream) const { BIO_freeFn(stream); }
    void operator()(EVP_PKEY* key) const { EVP_PKEY_freeFn(key); }
    void operator()(EVP_PKEY_CTX* context) const { EVP_PKEY_CTX_freeFn(context); }
    void operator()(EVP_MD_CTX* context) const { EVP_MD_CTX_freeFn(context); }
    void operator()(RSA* key) const { RSA_freeFn(key); }
    void operator()(DSA* key) const { DSA_freeFn(key); }
};
template <typename T>
using LibraryPtr = std::unique_ptr<T, LibraryDeleter>;

constexpr size_t kMaxText = 1 << 20;  // no key comes near
constexpr int kMaxDerLength = 1 << 20;

unsigned LastError() { return static_cast<unsigned>(ERR_peek_last_errorFn()); }

size_t ModulusSize(const EVP_PKEY* native) {
    return (static_cast<size_t>(EVP_PKEY_bitsFn(native)) + 7) / 8;
}

LibraryPtr<BIO> Reader(std::string_view text) {
    return LibraryPtr<BIO>(BIO_new_mem_bufFn(text.data(), static_cast<int>(text.size())));
}

// Null when the text holds no key of the family. An encrypted one needs its password; the library
// asks nobody for it.
LibraryPtr<EVP_PKEY> ReadKey(const CryptoKeyFamily& family, std::string_view text,
                             const char* password, bool* isPrivate) {
    if (text.size() > kMaxText) {
        return nullptr;
    }
    char* passPhrase = const_cast<char*>(password == nullptr ? "" : password);
    LibraryPtr<EVP_PKEY> key(
        PEM_read_bio_PrivateKeyFn(Reader(text).get(), nullptr, nullptr, passPhrase));
    *isPrivate = key != nullptr;
    if (*isPrivate) {
        return EVP_PKEY_idFn(key.get()) == family.type ? std::move(key) : nullptr;
    }
    unsigned char* der;
    long length;
    if (PEM_bytes_read_bioFn(&der, &length, nullptr, family.publicLabel, Reader(text).get(),
                             nullptr, passPhrase) != 1) {
        return nullptr;
    }
    const unsigned char* position = der;
    key.reset(family.decodePublic(&position, length));
    CRYPTO_freeFn(der, __FILE__, __LINE__);
    return key;
}

// What `write` puts into a stream. False when that fails.
template <typename Write>
bool Written(Write write, SecretText* text) {
    LibraryPtr<BIO> stream(BIO_newFn(BIO_s_memFn()));
    if (stream == nullptr || !write(stream.get())) {
        return false;
    }
    const char* written = nullptr;
    const long length = BIO_ctrlFn(stream.get(), BIO_CTRL_INFO, 0, &written);
    text->append({written, static_cast<size_t>(length)});
    return true;
}

// As PKCS #8, encrypted unless the password is null.
CryptoError WritePrivate(const char* caller, const EVP_PKEY* key, const char* password,
                         SecretText* text) {
    const EVP_CIPHER* cipher = password == nullptr ? nullptr : EVP_aes_128_cbcFn();
    const int length = password == nullptr ? 0 : static_cast<int>(strlen(password));
    if (!Written(
            [&](BIO* stream) {
                return PEM_write_bio_PKCS8PrivateKeyFn(stream, key, cipher, password, length,
                                                       nullptr, nullptr) == 1;
            },
            text)) {
        Log("%s: call to PEM_write_bio_PKCS8PrivateKey failed, error code = 0x%x\n", caller,
            LastError());
        return CryptoError::Failed;
    }
    return CryptoError::Success;
}

CryptoError WritePublic(const char* caller, const CryptoKeyFamily& family, const EVP_PKEY* key,
                        SecretText* text) {
    unsigned char* der = nullptr;
    const int length = family.encodePublic(key, &der);
    const bool written =
        length > 0 && length <= kMaxDerLength &&
        Written(
            [&](BIO* stream) {
                return PEM_write_bioFn(stream, family.publicLabel, "", der, length) > 0;
            },
            text);
    if (!written) {
        Log(family.publicWriteFailed, caller, LastError());
    }
    CRYPTO_freeFn(der, __FILE__, __LINE__);
    return written ? CryptoError::Success : CryptoError::Failed;
}

EVP_PKEY* GenerateRSA(int bits) {
    LibraryPtr<RSA> made(RSA_generate_keyFn(bits, RSA_F4, nullptr, nullptr));
    LibraryPtr<EVP_PKEY> key(EVP_PKEY_newFn());
    return made != nullptr && EVP_PKEY_set1_RSAFn(key.get(), made.get()) == 1 ? key.release()
                                                                              : nullptr;
}

EVP_PKEY* GenerateDSA(int bits) {
    LibraryPtr<DSA> made(
        DSA_generate_parametersFn(bits, nullptr, 0, nullptr, nullptr, nullptr, nullptr));
    LibraryPtr<EVP_PKEY> key(EVP_PKEY_newFn());
    return made != nullptr && DSA_generate_keyFn(made.get()) == 1 &&
                   EVP_PKEY_set1_DSAFn(key.get(), made.get()) == 1
               ? key.release()
               : nullptr;
}

using CryptFn = int(EVP_PKEY_CTX*, unsigned char*, size_t*, const unsigned char*, size_t);

// RSA with the public or the private key. `data` gets at most as many bytes as the modulus has.
CryptoError Transform(const CryptoKey* key, CryptoPadding padding,
                      const OpenSSLFunction<int(EVP_PKEY_CTX*)>& start,
                      const OpenSSLFunction<CryptFn>& transform, std::span<const uint8_t> input,
                      SecretBytes* output) {
    CryptoErrorScope errors;
    LibraryPtr<EVP_PKEY_CTX> context(EVP_PKEY_CTX_newFn(key->native, nullptr));
    const int padCode =
        padding == CryptoPadding::PKCS1 ? RSA_PKCS1_PADDING : RSA_PKCS1_OAEP_PADDING;
    size_t length = key->cipher->keySize;
    output->resize(length);
    if (context == nullptr || start(context.get()) != 1 ||
        EVP_PKEY_CTX_set_rsa_paddingFn(context.get(), padCode) != 1 ||
        transform(context.get(), output->data(), &length, input.data(), input.size()) != 1) {
        output->clear();
        return CryptoError::Failed;
    }
    output->resize(length);
    return CryptoError::Success;
}

}  // namespace

const CryptoKeyFamily cryptoKeyFamilyRSA = {
    .name = "RSA",
    .type = EVP_PKEY_RSA,
    .publicLabel = PEM_STRING_RSA_PUBLIC,
    .encodePublic = [](const EVP_PKEY* key,
                       unsigned char** der) { return i2d_PublicKeyFn(key, der); },
    .decodePublic = [](const unsigned char** der,
                       long length) { return d2i_PublicKeyFn(EVP_PKEY_RSA, nullptr, der, length); },
    .generate = GenerateRSA,
    .importFailed = "%s: call to PEM_read_bio_RSAPublicKey failed, error code = 0x%x\n",
    .publicWriteFailed = "%s: call to PEM_write_bio_RSAPublicKey failed, error code = 0x%x\n",
};
const CryptoKeyFamily cryptoKeyFamilyDSA = {
    .name = "DSA",
    .type = EVP_PKEY_DSA,
    .publicLabel = "DSA PUBLIC KEY",
    .encodePublic = [](const EVP_PKEY* key, unsigned char** der) { return i2d_PUBKEYFn(key, der); },
    .decodePublic = [](const unsigned char** der,
                       long length) { return d2i_PUBKEYFn(nullptr, der, length); },
    .generate = GenerateDSA,
    .importFailed = "%s: PEM_read_bio_DSAPublicKey failed, error code = 0x%x\n",
    .publicWriteFailed = "%s: call to PEM_write_bio_DSAPublicKey failed, error code = 0x%x\n",
};

// ---- Texts -----------------------------------------------------------------------------------

CryptoError CryptoAsymmetric_Load(CryptoKey* key) {
    CryptoInitLibrary();
    CryptoErrorScope errors;
    LibraryPtr<EVP_PKEY> native =
        ReadKey(*key->cipher->family, Secret_AsText(key->bytes), nullptr, &key->hasPrivateKey);
    if (native == nullptr || ModulusSize(native.get()) != key->cipher->keySize) {
        return CryptoError::Failed;
    }
    key->native = native.release();
    return CryptoError::Success;
}

CryptoError CryptoAsymmetric_Generate(const CryptoCipher* cipher, SecretText* text) {
    CryptoInitLibrary();
    CryptoErrorScope errors;
    LibraryPtr<EVP_PKEY> key(cipher->family->generate(static_cast<int>(cipher->keySize * 8)));
    return key == nullptr ? CryptoError::Failed : WritePrivate(__func__, key.get(), nullptr, text);
}

CryptoError CryptoAsymmetric_WritePublic(const CryptoKey* key, SecretText* text) {
    CryptoErrorScope errors;
    return WritePublic("CryptoKey_GetPublicKey", *key->cipher->family, key->native, text);
}

CryptoError CryptoAsymmetric_Export(const CryptoKey* key, const char* password, SecretText* text) {
    CryptoErrorScope errors;
    const CryptoKeyFamily& family = *key->cipher->family;
    const std::string caller = Str_AsprintfOrPanic("Crypto%s_Export", family.name);
    return key->hasPrivateKey ? WritePrivate(caller.c_str(), key->native, password, text)
                              : WritePublic(caller.c_str(), family, key->native, text);
}

CryptoError CryptoAsymmetric_Import(const CryptoKeyFamily& family, std::string_view text,
                                    const char* password, std::unique_ptr<CryptoKey>* key) {
    CryptoInitLibrary();
    CryptoErrorScope errors;
    const std::string caller = Str_AsprintfOrPanic("Crypto%s_Import", family.name);
    bool isPrivate;
    LibraryPtr<EVP_PKEY> native = ReadKey(family, text, password, &isPrivate);
    if (native == nullptr) {
        Log(family.importFailed, caller.c_str(), LastError());
        return CryptoError::Failed;
    }
    const std::string name =
        Str_AsprintfOrPanic("%s-%zu", family.name, ModulusSize(native.get()) * 8);
    const CryptoCipher* cipher;
    if (CryptoCipher_FromString(name, &cipher) != CryptoError::Success) {
        Log("%s: bit number not supported.\n", caller.c_str());
        return CryptoError::UnknownAlgorithm;
    }
    SecretText own;
    const CryptoError error = isPrivate ? WritePrivate(caller.c_str(), native.get(), nullptr, &own)
                                        : WritePublic(caller.c_str(), family, native.get(), &own);
    return error == CryptoError::Success ? CryptoKey_Create(cipher, Secret_AsBytes(own), key)
                                         : error;
}

// ---- Operations ------------------------------------------------------------------------------

CryptoError CryptoKey_PublicEncrypt(const CryptoKey* key, CryptoPadding padding,
                                    std::span<const uint8_t> data, SecretBytes* encrypted) {
    encrypted->clear();
    if (key->cipher->family != &cryptoKeyFamilyRSA) {
        return CryptoError::InvalidOperation;
    }
    if (data.empty()) {
        return CryptoError::Success;
    }
    const size_t overhead = padding == CryptoPadding::PKCS1 ? 11 : 41;
    if (data.size() >= key->cipher->keySize - overhead) {
        return CryptoError::BufferSize;
    }
    return Transform(key, padding, EVP_PKEY_encrypt_initFn, EVP_PKEY_encryptFn, data, encrypted);
}

CryptoError CryptoKey_PrivateDecrypt(const CryptoKey* key, CryptoPadding padding,
                                     std::span<const uint8_t> encrypted, SecretBytes* data) {
    data->clear();
    if (key->cipher->family != &cryptoKeyFamilyRSA || !key->hasPrivateKey) {
        return CryptoError::InvalidOperation;
    }
    const size_t modulusSize = key->cipher->keySize;
    if (encrypted.size() < modulusSize) {
        return CryptoError::BufferSize;
    }
    return Transform(key, padding, EVP_PKEY_decrypt_initFn, EVP_PKEY_decryptFn,
                     encrypted.first(modulusSize), data);
}

CryptoError CryptoKey_Sign(const CryptoKey* key, std::span<const uint8_t> data,
                           const CryptoHash* hash, SecretBytes* signature) {
    signature->clear();
    if (!key->hasPrivateKey) {
        return CryptoError::InvalidOperation;
    }
    CryptoErrorScope errors;
    LibraryPtr<EVP_MD_CTX> context(EVP_MD_CTX_newFn());
    size_t length = static_cast<size_t>(EVP_PKEY_sizeFn(key->native));
    signature->resize(length);
    if (EVP_DigestSignInitFn(context.get(), nullptr, hash->digest(), nullptr, key->native) != 1 ||
        EVP_DigestSignFn(context.get(), signature->data(), &length, data.data(), data.size()) !=
            1) {
        signature->clear();
        return CryptoError::Failed;
    }
    signature->resize(length);
    return CryptoError::Success;
}

CryptoError CryptoKey_Verify(const CryptoKey* key, std::span<const uint8_t> data,
                             const CryptoHash* hash, std::span<const uint8_t> signature) {
    if (key->native == nullptr) {
        return CryptoError::InvalidOperation;
    }
    CryptoErrorScope errors;
    LibraryPtr<EVP_MD_CTX> context(EVP_MD_CTX_newFn());
    return EVP_DigestVerifyInitFn(context.get(), nullptr, hash->digest(), nullptr, key->native) ==
                       1 &&
                   EVP_DigestVerifyFn(context.get(), signature.data(), signature.size(),
                                      data.data(), data.size()) == 1
               ? CryptoError::Success
               : CryptoError::Failed;
}
