#include "devices/efi/variableAuth.h"

#include <algorithm>
#include <tuple>

#include "devices/efi/efiGuids.h"
#include "devices/efi/signatureList.h"
#include "lib/ssl/openssl.h"
#include "lib/ssl/ssl.h"

namespace {

using Bytes = std::span<const uint8_t>;

template <auto& freeFunction>
struct Free {
    template <typename T>
    void operator()(T* object) const {
        freeFunction(object);
    }
};
using CertificatePtr = std::unique_ptr<X509, Free<X509_freeFn>>;
using KeyPtr = std::unique_ptr<EVP_PKEY, Free<EVP_PKEY_freeFn>>;
using SignedDataPtr = std::unique_ptr<PKCS7, Free<PKCS7_freeFn>>;
using StorePtr = std::unique_ptr<X509_STORE, Free<X509_STORE_freeFn>>;
using StreamPtr = std::unique_ptr<BIO, Free<BIO_freeFn>>;
using SignersPtr = std::unique_ptr<STACK_OF(X509), decltype([](STACK_OF(X509) * signers) {
                                       sk_freeFn(reinterpret_cast<OPENSSL_STACK*>(signers));
                                   })>;

void Append(std::vector<uint8_t>* buffer, Bytes bytes) {
    buffer->insert(buffer->end(), bytes.begin(), bytes.end());
}
template <typename Value>
Bytes BytesOf(const Value& value) {
    return {reinterpret_cast<const uint8_t*>(&value), sizeof value};
}

// ---- Keys --------------------------------------------------------------------------------------

// What the signatures of that type in "PK" or "KEK" hold, without their owners.
std::vector<Bytes> SignaturesIn(const NvVarStore& store, std::u16string_view name,
                                const EFIGuid& type) {
    std::vector<Bytes> found;
    const NvVariable* const variable = NvVarStore_Find(store, kEfiGlobalVariable, name);
    const auto content = variable == nullptr ? std::nullopt : NvVar_ParseContent(*variable);
    const bool sound =
        content && SigList_Walk(content->data, &type, [&](const SigList&, Bytes signature) {
            found.push_back(signature.subspan(kSigOwnerSize));
            return SigWalk::Continue;
        });
    return sound ? found : std::vector<Bytes>{};
}

// A modulus, with the exponent 65537.
KeyPtr RSAKey(Bytes modulus) {
    constexpr uint8_t kBefore[] = {0x30, 0x82, 0x01, 0x22, 0x30, 0x0D, 0x06, 0x09, 0x2A,
                                   0x86, 0x48, 0x86, 0xF7, 0x0D, 0x01, 0x01, 0x01, 0x05,
                                   0x00, 0x03, 0x82, 0x01, 0x0F, 0x00, 0x30, 0x82, 0x01,
                                   0x0A, 0x02, 0x82, 0x01, 0x01, 0x00};
    constexpr uint8_t kBehind[] = {0x02, 0x03, 0x01, 0x00, 0x01};
    if (modulus.size() != kRsa2048Size) {
        return nullptr;
    }
    std::vector<uint8_t> encoded;
    Append(&encoded, kBefore);
    Append(&encoded, modulus);
    Append(&encoded, kBehind);
    const uint8_t* der = encoded.data();
    return KeyPtr(d2i_PUBKEYFn(nullptr, &der, static_cast<long>(encoded.size())));
}

CertificatePtr ParseCertificate(Bytes der) {
    const uint8_t* at = der.data();
    return CertificatePtr(d2i_X509Fn(nullptr, &at, static_cast<long>(der.size())));
}

// ---- Writes with a counter ---------------------------------------------------------------------

bool IsCountedAllowed(const NvVarStore& store, VariableClass variableClass,
                      const NvVarContent& content, const NvVariable* existing,
                      bool is64BitFirmware) {
    const auto before = existing == nullptr ? std::nullopt : NvVar_ParseContent(*existing);
    if ((existing != nullptr && (!before || content.monotonicCount <= before->monotonicCount)) ||
        !content.rsaKeyAndSignature) {
        return false;
    }
    if (variableClass == VariableClass::SetupMode) {
        return true;
    }
    const Bytes key = content.rsaKeyAndSignature->first(kRsa2048Size);
    const auto isKey = [&](Bytes other) { return std::ranges::equal(key, other); };
    if (variableClass == VariableClass::Other) {
        if (before && (!before->rsaKeyAndSignature ||
                       !isKey(before->rsaKeyAndSignature->first(kRsa2048Size)))) {
            return false;
        }
    } else if (!std::ranges::any_of(SignaturesIn(store, u"PK", EFI_CERT_RSA2048_GUID), isKey) &&
               !(variableClass == VariableClass::SignatureDatabase &&
                 std::ranges::any_of(SignaturesIn(store, u"KEK", EFI_CERT_RSA2048_GUID), isKey))) {
        return false;
    }

    std::vector<uint8_t> message(content.data.begin(), content.data.end());
    const uint64_t length = content.data.size();
    Append(&message, BytesOf(length).first(is64BitFirmware ? 8 : 4));
    Append(&message, BytesOf(content.monotonicCount));
    const KeyPtr publicKey = RSAKey(key);
    EVP_MD_CTX* const context = EVP_MD_CTX_newFn();
    const Bytes signature = content.rsaKeyAndSignature->subspan(kRsa2048Size);
    const bool verified =
        publicKey != nullptr && context != nullptr &&
        EVP_DigestVerifyInitFn(context, nullptr, EVP_sha256Fn(), nullptr, publicKey.get()) == 1 &&
        EVP_DigestVerifyFn(context, signature.data(), signature.size(), message.data(),
                           message.size()) == 1;
    EVP_MD_CTX_freeFn(context);
    return verified;
}

// ---- Writes with a time ------------------------------------------------------------------------

// The signature is a SignedData, for which the library wants a ContentInfo around it. Some signers
// write one.
SignedDataPtr ParseSignedData(Bytes der) {
    constexpr uint8_t kSignedData[] = {0x06, 0x09, 0x2A, 0x86, 0x48, 0x86,
                                       0xF7, 0x0D, 0x01, 0x07, 0x02};
    constexpr size_t kSequenceHeader = 4;  // with a length of two bytes
    const size_t innerSize = sizeof kSignedData + kSequenceHeader + der.size();
    if (der.size() < kSequenceHeader + sizeof kSignedData || innerSize > UINT16_MAX) {
        return nullptr;
    }
    std::vector<uint8_t> wrapped;
    if (!std::ranges::equal(der.subspan(kSequenceHeader, sizeof kSignedData), kSignedData)) {
        const auto appendHeader = [&](uint8_t tag, size_t length) {
            wrapped.insert(wrapped.end(), {tag, 0x82, static_cast<uint8_t>(length >> 8),
                                           static_cast<uint8_t>(length)});
        };
        appendHeader(0x30, innerSize);
        Append(&wrapped, kSignedData);
        appendHeader(0xA0, der.size());
        Append(&wrapped, der);
        der = wrapped;
    }
    const uint8_t* at = der.data();
    SignedDataPtr parsed(d2i_PKCS7Fn(nullptr, &at, static_cast<long>(der.size())));
    return parsed != nullptr && OBJ_obj2nidFn(parsed->type) == NID_pkcs7_signed &&
                   parsed->d.sign != nullptr
               ? std::move(parsed)
               : nullptr;
}

// Accepts a certificate whose issuer isn't known, but which one of the trusted keys has signed.
int PVNVRAMX509VerifyCB(int ok, X509_STORE_CTX* context) {
    switch (X509_STORE_CTX_get_errorFn(context)) {
        case X509_V_ERR_UNABLE_TO_GET_ISSUER_CERT:
        case X509_V_ERR_UNABLE_TO_GET_ISSUER_CERT_LOCALLY:
        case X509_V_ERR_DEPTH_ZERO_SELF_SIGNED_CERT:
        case X509_V_ERR_SELF_SIGNED_CERT_IN_CHAIN:
            break;
        default:
            return ok;
    }
    const auto* const keys = static_cast<const std::vector<KeyPtr>*>(
        X509_STORE_get_ex_dataFn(X509_STORE_CTX_get0_storeFn(context), 0));
    X509* const certificate = X509_STORE_CTX_get_current_certFn(context);
    return certificate != nullptr && std::ranges::any_of(*keys, [&](const KeyPtr& key) {
               return X509_verifyFn(certificate, key.get()) == 1;
           });
}

bool Verify(PKCS7* signature, X509_STORE* store, Bytes message) {
    // PKCS7_verify leaks memory when a digest algorithm is unknown, which the guest could repeat.
    const std::unique_ptr<BIO, Free<BIO_free_allFn>> digests(PKCS7_dataInitFn(signature, nullptr));
    const StreamPtr stream(BIO_new_mem_bufFn(message.data(), static_cast<int>(message.size())));
    return digests != nullptr && stream != nullptr &&
           PKCS7_verifyFn(signature, nullptr, store, stream.get(), nullptr,
                          PKCS7_BINARY | (store == nullptr ? PKCS7_NOVERIFY : 0)) == 1;
}

// Signed by, or in the name of, one of the machine's keys.
bool VerifyWithKeys(const NvVarStore& store, VariableClass variableClass, PKCS7* signature,
                    Bytes message) {
    const StorePtr trusted(X509_STORE_newFn());
    std::vector<KeyPtr> keys;
    if (trusted == nullptr) {
        return false;
    }
    const auto trust = [&](std::u16string_view name) {
        size_t count = 0;
        for (const Bytes der : SignaturesIn(store, name, EFI_CERT_X509_GUID)) {
            const CertificatePtr certificate = ParseCertificate(der);
            count += certificate != nullptr &&
                     X509_STORE_add_certFn(trusted.get(), certificate.get()) == 1;
        }
        return count;
    };
    const size_t platformKeys = trust(u"PK");
    if (variableClass == VariableClass::PlatformKey) {
        if (platformKeys == 0) {
            return false;
        }
    } else {
        // The platform key that a machine begins with has no certificate. The vendors in "KEK" must
        // be able to revoke images there, too.
        const size_t certificates = trust(u"KEK");
        for (const Bytes modulus : SignaturesIn(store, u"KEK", EFI_CERT_RSA2048_GUID)) {
            if (KeyPtr key = RSAKey(modulus); key != nullptr) {
                keys.push_back(std::move(key));
            }
        }
        if (certificates + keys.size() == 0) {
            return false;
        }
    }
    // The certificates needn't be roots, and firmware has no trusted clock.
    X509_STORE_set_flagsFn(trusted.get(), X509_V_FLAG_PARTIAL_CHAIN | X509_V_FLAG_NO_CHECK_TIME);
    X509_STORE_set_purposeFn(trusted.get(), X509_PURPOSE_ANY);
    X509_STORE_set_ex_dataFn(trusted.get(), 0, &keys);
    X509_STORE_set_verify_cbFn(trusted.get(), PVNVRAMX509VerifyCB);
    return Verify(signature, trusted.get(), message);
}

// The signers of both are the same, in the same order.
bool HasSameSigners(PKCS7* a, PKCS7* b) {
    const SignersPtr signers[] = {SignersPtr(PKCS7_get0_signersFn(a, nullptr, 0)),
                                  SignersPtr(PKCS7_get0_signersFn(b, nullptr, 0))};
    const auto* const first = reinterpret_cast<const OPENSSL_STACK*>(signers[0].get());
    const auto* const second = reinterpret_cast<const OPENSSL_STACK*>(signers[1].get());
    if (first == nullptr || second == nullptr || sk_numFn(first) != sk_numFn(second)) {
        return false;
    }
    for (int i = 0; i < sk_numFn(first); i++) {
        if (X509_cmpFn(static_cast<const X509*>(sk_valueFn(first, i)),
                       static_cast<const X509*>(sk_valueFn(second, i))) != 0) {
            return false;
        }
    }
    return true;
}

bool IsTimedAllowed(const NvVarStore& store, VariableClass variableClass, const NvVariable& write,
                    const NvVarContent& content, const NvVariable* existing) {
    const auto before = existing == nullptr ? std::nullopt : NvVar_ParseContent(*existing);
    const bool appends = (write.attributes & NVVAR_APPEND) != 0;
    if ((existing != nullptr &&
         (!before || (!appends && !VariableAuth_IsLater(content.time, before->time)))) ||
        !content.pkcs7) {
        return false;
    }
    if (variableClass == VariableClass::SetupMode) {
        return true;
    }
    const SignedDataPtr signature = ParseSignedData(*content.pkcs7);
    if (signature == nullptr) {
        return false;
    }
    std::vector<uint8_t> message;
    Append(&message, NvVar_GetNameBytes(write.name));
    Append(&message, BytesOf(write.vendor));
    Append(&message, BytesOf(write.attributes));
    Append(&message, BytesOf(content.time));
    Append(&message, content.data);
    if (variableClass != VariableClass::Other) {
        return VerifyWithKeys(store, variableClass, signature.get(), message);
    }
    if (before) {
        const SignedDataPtr owner = ParseSignedData(before->pkcs7.value_or(Bytes()));
        if (owner == nullptr || !HasSameSigners(signature.get(), owner.get())) {
            return false;
        }
    }
    return Verify(signature.get(), nullptr, message);
}

}  // namespace

bool VariableAuth_IsLater(const EfiTime& a, const EfiTime& b) {
    const auto seconds = [](const EfiTime& time) {
        return std::tuple(time.year, time.month, time.day, time.hour, time.minute, time.second);
    };
    return seconds(a) > seconds(b);
}

bool VariableAuth_IsAllowed(const NvVarStore& store, VariableClass variableClass,
                            const NvVariable& write, const NvVarContent& content,
                            const NvVariable* existing, bool is64BitFirmware) {
    SSL_Init(nullptr, nullptr, nullptr);
    const bool allowed =
        (write.attributes & NVVAR_TIME_AUTH_WRITE) != 0
            ? IsTimedAllowed(store, variableClass, write, content, existing)
            : IsCountedAllowed(store, variableClass, content, existing, is64BitFirmware);
    ERR_clear_errorFn();
    return allowed;
}
