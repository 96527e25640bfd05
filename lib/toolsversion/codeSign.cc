/*
 * Verifies PKCS7 signatures in PEM form and tells whether the maker, a partner or neither of them
 * signed. Load parses the signature, CreateStore builds a set of trust from one certificate file
 * and its revocation lists, and Check runs the verification against such a store. ZlkSign_Verify
 * tries the maker's store, then the partner's, then none at all, and the functions after it are
 * built on these steps. OpenSSL leaves its errors in a queue of the calling thread; messages are
 * taken from there, and the queue is emptied so that old errors don't turn up in later messages.
 */
#include "lib/toolsversion/codeSign.h"

#include <algorithm>
#include <climits>
#include <cstdlib>
#include <memory>
#include <vector>

#include "lib/file/file.h"
#include "lib/ssl/openssl.h"
#include "lib/ssl/ssl.h"
#include "lib/toolsversion/toolsImage.h"

namespace {

// Makes a deleter out of one of the library's freeing functions. unique_ptr doesn't call it for
// null, so failed calls can be wrapped directly.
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

// The BIO reads the caller's bytes in place, so they must outlive it. Its length is an int, hence
// null for anything longer.
Bio Open(std::span<const uint8_t> bytes) {
    return Bio(bytes.size() > INT_MAX
                   ? nullptr
                   : BIO_new_mem_bufFn(bytes.data(), static_cast<int>(bytes.size())));
}

std::string TakeError(const char* otherwise) {
    // The reason is null when the queue is empty or the code has no text. It is copied into `text`
    // before the queue is cleared.
    const char* const reason = ERR_reason_error_stringFn(ERR_peek_last_errorFn());
    std::string text = reason != nullptr ? reason : otherwise;
    ERR_clear_errorFn();
    return text;
}

// The library's own check wants the certificate of the list's issuer, which only the signature
// could bring along. The host's lists are trusted as its certificates are, without one.
bool IsRevoked(X509_STORE_CTX* context, X509* certificate) {
    // The "get1" call hands over a new stack with a reference to each list; the lists and the
    // stack have to be released here.
    auto* const lists = reinterpret_cast<OPENSSL_STACK*>(
        X509_STORE_CTX_get1_crlsFn(context, X509_get_issuer_nameFn(certificate)));
    bool isRevoked = false;
    for (int i = 0; lists != nullptr && i < sk_numFn(lists); i++) {
        const RevocationList list(static_cast<X509_CRL*>(sk_valueFn(lists, i)));
        X509_REVOKED* entry = nullptr;
        // No early exit from the loop: each round also releases its list. The lookup returns 2 for
        // an entry that takes a revocation back, so only 1 counts.
        isRevoked = isRevoked || X509_CRL_get0_by_certFn(list.get(), &entry, certificate) == 1;
    }
    sk_freeFn(lists);
    return isRevoked;
}

// Called for each certificate from the trusted one to the signer's. What time alone has done to it
// is forgiven.
int Judge(int ok, X509_STORE_CTX* context) {
    // Returning 0 ends the verification and 1 lets it go on, also after an error. An expired
    // certificate comes with `ok` 0 and X509_V_ERR_CERT_HAS_EXPIRED; if no list names it, the
    // error is reset to X509_V_OK and the result is 1. Errors that have nothing to do with time
    // are passed on untouched.
    const int error = X509_STORE_CTX_get_errorFn(context);
    if (ok == 0 && error != X509_V_ERR_CERT_HAS_EXPIRED && error != X509_V_ERR_CERT_NOT_YET_VALID) {
        return 0;
    }
    const bool isRevoked = IsRevoked(context, X509_STORE_CTX_get_current_certFn(context));
    X509_STORE_CTX_set_errorFn(context, isRevoked ? X509_V_ERR_CERT_REVOKED : X509_V_OK);
    return isRevoked ? 0 : 1;
}

bool AddRevocationLists(X509_STORE* store, const std::string& path, std::string* error) {
    std::vector<uint8_t> text;
    // The lists are optional: without a readable file the store simply gets none.
    if (!ToolsISO_ReadFile(path, &text)) {
        return true;
    }
    const Bio bio = Open(text);
    while (
        const RevocationList list{PEM_read_bio_X509_CRLFn(bio.get(), nullptr, nullptr, nullptr)}) {
        // The store takes a reference of its own, so `list` can release this one at the end of the
        // round.
        if (X509_STORE_add_crlFn(store, list.get()) != 1) {
            *error = "unable to add CRL\n";
            return false;
        }
    }
    // The loop ends in an error either way. "No start line" means that no further list follows;
    // anything else means a damaged one. The expected error is then removed, or a later TakeError
    // would report it.
    if (ERR_GET_REASON(ERR_peek_last_errorFn()) != PEM_R_NO_START_LINE) {
        *error = "CRL appears to be corrupted\n";
        return false;
    }
    ERR_clear_errorFn();
    return true;
}

Store CreateStore(const std::string& path, const std::string& revoked, std::string* error) {
    std::vector<uint8_t> text;
    Store store(X509_STORE_newFn());
    if (store == nullptr || !ToolsISO_ReadFile(path, &text)) {
        *error = "The certificate " + path + " can't be read.";
        return nullptr;
    }
    // Only the first certificate of the file is read. The unnamed BIO lives until the end of the
    // statement, which is long enough for the parser.
    const Certificate certificate(PEM_read_bio_X509Fn(Open(text).get(), nullptr, nullptr, nullptr));
    if (certificate == nullptr || X509_STORE_add_certFn(store.get(), certificate.get()) != 1) {
        *error = TakeError("The certificate can't be read.");
        return nullptr;
    }
    // With a partial chain the certificate is accepted as the trusted end even if it isn't
    // self-signed. Without the purpose "any", PKCS7_verify would ask for certificates meant for
    // S/MIME.
    X509_STORE_set_flagsFn(store.get(), X509_V_FLAG_PARTIAL_CHAIN);
    X509_STORE_set_purposeFn(store.get(), X509_PURPOSE_ANY);
    X509_STORE_set_verify_cbFn(store.get(), Judge);
    return AddRevocationLists(store.get(), revoked, error) ? std::move(store) : nullptr;
}

// Every check loads its signature first, so this is where the TLS library is made ready.
Signature Load(std::span<const uint8_t> text, std::string* error) {
    SSL_Init(nullptr, nullptr, nullptr);
    Signature signature(PEM_read_bio_PKCS7Fn(Open(text).get(), nullptr, nullptr, nullptr));
    if (signature == nullptr) {
        *error = TakeError("Unable to load PKCS7 certificate.");
    }
    return signature;
}

// Without a store nobody is trusted, and the signature need only be intact. The content goes into
// `*content`.
bool Check(PKCS7* signature, const std::optional<std::span<const uint8_t>>& data, X509_STORE* store,
           std::string* content) {
    // With `data` the signature is checked against these bytes; without, against the content that
    // it carries itself. The condition below tells a BIO that wasn't asked for from one that
    // couldn't be opened.
    const Bio input = data ? Open(*data) : nullptr;
    const Bio output(BIO_newFn(BIO_s_memFn()));
    if ((data && input == nullptr) || output == nullptr ||
        PKCS7_verifyFn(signature, nullptr, store, input.get(), output.get(),
                       store == nullptr ? PKCS7_BINARY | PKCS7_NOVERIFY : PKCS7_BINARY) != 1) {
        return false;
    }
    content->resize(BIO_ctrl_pendingFn(output.get()));
    // Reading from an empty memory BIO doesn't return 0 but reports failure, so empty content is
    // accepted without a read.
    return content->empty() ||
           BIO_readFn(output.get(), content->data(), static_cast<int>(content->size())) ==
               static_cast<int>(content->size());
}

std::string OrganizationOf(PKCS7* signature) {
    constexpr size_t kMaxLength = 32;
    // Room for 32 characters and the null that the library writes behind them.
    std::string name(kMaxLength + 1, '\0');
    auto* const signers =
        reinterpret_cast<OPENSSL_STACK*>(PKCS7_get0_signersFn(signature, nullptr, 0));
    int length = 0;
    if (signers != nullptr && sk_numFn(signers) > 0) {
        length = X509_NAME_get_text_by_NIDFn(
            X509_get_subject_nameFn(static_cast<X509*>(sk_valueFn(signers, 0))),
            NID_organizationName, name.data(), static_cast<int>(name.size()));
    }
    // Only the stack is freed: the certificates in it still belong to the signature.
    sk_freeFn(signers);
    // The length is -1 when the certificate names no organization, which gives an empty name. One
    // of 40 characters is cut to 32.
    name.resize(std::min(static_cast<size_t>(std::max(length, 0)), kMaxLength));
    return name;
}

}  // namespace

const char* ZlkSign_SignerTypeToString(ZlkSignerType type) {
    switch (type) {
        case ZlkSignerType::Maker:
            return "Zorvan Signed";
        case ZlkSignerType::Partner:
            return "Partner Signed";
        case ZlkSignerType::Unsigned:
            return "Unsigned";
        case ZlkSignerType::InvalidDigest:
            return "Invalid Digest";
        case ZlkSignerType::InvalidCertificate:
            return "Invalid Certificate";
    }
    return "Error";
}

// True means that a verdict was reached, not that the signature is good: callers must look at
// `result->type`. False is for empty data and for a signature or trusted certificate that can't be
// loaded.
bool ZlkSign_Verify(std::span<const uint8_t> signature,
                    std::optional<std::span<const uint8_t>> data, const ZlkSignTrust& trust,
                    ZlkSignResult* result, std::string* error) {
    constexpr size_t kMaxContent = 32;
    *result = {};
    if (data && data->empty()) {
        *error = "Data buffer too small.";
        return false;
    }
    const Signature pkcs7 = Load(signature, error);
    // Skipped when the signature didn't load, so that the message from Load stays in `error`.
    const Store maker =
        pkcs7 == nullptr ? nullptr : CreateStore(trust.certificate, trust.revoked, error);
    if (maker == nullptr) {
        return false;
    }
    std::string content;
    if (Check(pkcs7.get(), data, maker.get(), &content)) {
        result->type = ZlkSignerType::Maker;
    } else {
        Store partner;
        // A partner's certificate needn't exist, but one that exists and can't be loaded fails the
        // whole call.
        if (File_Exists(trust.partner)) {
            partner = CreateStore(trust.partner, trust.partnerRevoked, error);
            if (partner == nullptr) {
                return false;
            }
        }
        if (partner != nullptr && Check(pkcs7.get(), data, partner.get(), &content)) {
            // Nobody trusted has signed, so the type stays as the reset at the top left it. The
            // check without a store still fetches the content of an intact signature for the
            // caller.
            result->type = ZlkSignerType::Partner;
        } else if (!Check(pkcs7.get(), data, nullptr, &content)) {
            content.clear();
        }
    }
    result->content = content.substr(0, kMaxContent);
    result->organization = OrganizationOf(pkcs7.get());
    // Each failed Check above has left its errors in the queue, even when a later one succeeded.
    ERR_clear_errorFn();
    return true;
}

bool ZlkSign_IsSigned(std::span<const uint8_t> signature, const ZlkSignTrust& trust,
                      std::string* error) {
    ZlkSignResult result;
    // No data is passed, so the signature has to carry its content. Partners count here, unlike in
    // ZlkSign_VerifyData.
    return ZlkSign_Verify(signature, {}, trust, &result, error) &&
           (result.type == ZlkSignerType::Maker || result.type == ZlkSignerType::Partner);
}

bool ZlkSign_GetContent(std::span<const uint8_t> signature, std::string* content,
                        std::string* error) {
    content->clear();
    const Signature pkcs7 = Load(signature, error);
    if (pkcs7 == nullptr) {
        return false;
    }
    // No store is used, so success says nothing about who signed. The content comes back whole,
    // not cut to 32 bytes as in ZlkSignResult.
    if (!Check(pkcs7.get(), {}, nullptr, content)) {
        content->clear();
        *error = TakeError("The signature has no content.");
        return false;
    }
    return true;
}

bool ZlkSign_VerifyData(std::span<const uint8_t> signature, std::span<const uint8_t> data,
                        const ZlkSignTrust& trust, std::string* error) {
    ZlkSignResult result;
    if (!ZlkSign_Verify(signature, data, trust, &result, error)) {
        return false;
    }
    // A valid partner signature is refused as well, with the message "The signature isn't the
    // maker's: Partner Signed".
    if (result.type != ZlkSignerType::Maker) {
        *error = std::string("The signature isn't the maker's: ") +
                 ZlkSign_SignerTypeToString(result.type);
        return false;
    }
    return true;
}
