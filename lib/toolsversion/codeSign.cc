#include "lib/toolsversion/codeSign.h"

#include <algorithm>
#include <climits>
#include <memory>
#include <vector>

#include "lib/ssl/openssl.h"
#include "lib/toolsversion/toolsImage.h"

namespace {

template <auto& free>
struct Free {
    template <typename Object>
    void operator()(Object* object) const {
        free(object);
    }
};
using Bio = std::unique_ptr<BIO, Free<BIO_freeFn>>;
using Store = std::unique_ptr<X509_STORE, Free<X509_STORE_freeFn>>;
using Certificate = std::unique_ptr<X509, Free<X509_freeFn>>;
using RevocationList = std::unique_ptr<X509_CRL, Free<X509_CRL_freeFn>>;
using Signature = std::unique_ptr<PKCS7, Free<PKCS7_freeFn>>;

Bio Open(std::span<const uint8_t> bytes) {
    return Bio(bytes.size() > INT_MAX
                   ? nullptr
                   : BIO_new_mem_bufFn(bytes.data(), static_cast<int>(bytes.size())));
}

std::string TakeError(const char* otherwise) {
    const char* const reason = ERR_reason_error_stringFn(ERR_peek_last_errorFn());
    std::string text = reason != nullptr ? reason : otherwise;
    ERR_clear_errorFn();
    return text;
}

// What time alone has done to a certificate or a list is forgiven, and so is a missing list.
int Judge(int ok, X509_STORE_CTX* context) {
    constexpr int kForgiven[] = {X509_V_ERR_CERT_HAS_EXPIRED,  X509_V_ERR_CERT_NOT_YET_VALID,
                                 X509_V_ERR_CRL_HAS_EXPIRED,   X509_V_ERR_CRL_NOT_YET_VALID,
                                 X509_V_ERR_UNABLE_TO_GET_CRL, X509_V_ERR_UNABLE_TO_GET_CRL_ISSUER};
    if (ok == 0 &&
        std::ranges::find(kForgiven, X509_STORE_CTX_get_errorFn(context)) != std::end(kForgiven)) {
        X509_STORE_CTX_set_errorFn(context, X509_V_OK);
        return 1;
    }
    return ok;
}

bool AddRevocationLists(X509_STORE* store, const std::string& path, std::string* error) {
    std::vector<uint8_t> text;
    if (!ToolsISO_ReadFile(path, &text)) {
        return true;
    }
    const Bio bio = Open(text);
    while (
        const RevocationList list{PEM_read_bio_X509_CRLFn(bio.get(), nullptr, nullptr, nullptr)}) {
        if (X509_STORE_add_crlFn(store, list.get()) != 1) {
            *error = "unable to add CRL\n";
            return false;
        }
    }
    if (ERR_GET_REASON(ERR_peek_last_errorFn()) != PEM_R_NO_START_LINE) {
        *error = "CRL appears to be corrupted\n";
        return false;
    }
    ERR_clear_errorFn();
    X509_STORE_set_flagsFn(store, X509_V_FLAG_CRL_CHECK | X509_V_FLAG_CRL_CHECK_ALL);
    return true;
}

Store CreateStore(const ZlkSignTrust& trust, std::string* error) {
    std::vector<uint8_t> text;
    Store store(X509_STORE_newFn());
    if (store == nullptr || !ToolsISO_ReadFile(trust.certificate, &text)) {
        *error = "The maker's certificate can't be read.";
        return nullptr;
    }
    const Certificate certificate(PEM_read_bio_X509Fn(Open(text).get(), nullptr, nullptr, nullptr));
    if (certificate == nullptr || X509_STORE_add_certFn(store.get(), certificate.get()) != 1) {
        *error = TakeError("The maker's certificate can't be read.");
        return nullptr;
    }
    X509_STORE_set_flagsFn(store.get(), X509_V_FLAG_PARTIAL_CHAIN);
    X509_STORE_set_purposeFn(store.get(), X509_PURPOSE_ANY);
    X509_STORE_set_verify_cbFn(store.get(), Judge);
    return AddRevocationLists(store.get(), trust.revoked, error) ? std::move(store) : nullptr;
}

}  // namespace

bool ZlkSign_VerifyData(std::span<const uint8_t> signature, std::span<const uint8_t> data,
                        const ZlkSignTrust& trust, std::string* error) {
    if (data.empty()) {
        *error = "Data buffer too small.";
        return false;
    }
    const Signature pkcs7(PEM_read_bio_PKCS7Fn(Open(signature).get(), nullptr, nullptr, nullptr));
    if (pkcs7 == nullptr) {
        *error = TakeError("Unable to load PKCS7 certificate.");
        return false;
    }
    const Store store = CreateStore(trust, error);
    if (store == nullptr) {
        return false;
    }
    const Bio content = Open(data);
    if (content == nullptr || PKCS7_verifyFn(pkcs7.get(), nullptr, store.get(), content.get(),
                                             nullptr, PKCS7_BINARY) != 1) {
        *error = TakeError("The signature isn't the maker's.");
        return false;
    }
    return true;
}
