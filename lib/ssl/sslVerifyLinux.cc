// Revocation checks during a handshake, with lists fetched from where each certificate says.
//
// Nothing is kept between handshakes. The chain isn't proven when this runs, so the peer chooses
// the addresses: only plain HTTP is spoken, and one limit holds for the lists of the whole chain.
#include <strings.h>

#include <string>

#include "lib/log/log.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/panic/panic.h"
#include "lib/ssl/sslInt.h"

namespace {

constexpr uint64_t kFetchLimitNS = 30'000'000'000;
constexpr int kListLimitSeconds = 10;
constexpr size_t kLargestList = 32 << 20;

// Lets the session's verification judge the error; false when it refuses.
bool SSLReportStoreError(X509_STORE_CTX* storeContext, int error) {
    X509_STORE_CTX_set_errorFn(storeContext, error);
    return X509_STORE_CTX_get_verify_cbFn(storeContext)(0, storeContext) == 1;
}

X509_CRL* FetchList(const char* url, uint64_t deadlineNS) {
    uint64_t now = Hostinfo_MonotonicTimeNS();
    if (now >= deadlineNS) {
        return nullptr;
    }
    int seconds = std::min<int>(kListLimitSeconds, (deadlineNS - now) / 1'000'000'000 + 1);
    // An empty proxy keeps the library from taking one from the environment.
    BIO* response = OSSL_HTTP_getFn(url, "", nullptr, nullptr, nullptr, nullptr, nullptr, 1024,
                                    nullptr, nullptr, 1, kLargestList, seconds);
    X509_CRL* list = nullptr;
    if (response != nullptr) {
        list = reinterpret_cast<X509_CRL*>(ASN1_item_d2i_bioFn(X509_CRL_itFn(), response, nullptr));
    }
    BIO_freeFn(response);
    return list;
}

// Whether `matches` is true for one of the full names.
template <typename Matches>
bool AnyName(const DIST_POINT_NAME* point, Matches matches) {
    if (point == nullptr || point->type != 0) {  // 0: full names
        return false;
    }
    auto names = reinterpret_cast<OPENSSL_STACK*>(point->name.fullname);
    for (int i = 0; i < sk_numFn(names); i++) {
        if (matches(static_cast<GENERAL_NAME*>(sk_valueFn(names, i)))) {
            return true;
        }
    }
    return false;
}

template <typename Matches>
bool AnyName(CRL_DIST_POINTS* points, Matches matches) {
    auto stack = reinterpret_cast<OPENSSL_STACK*>(points);
    for (int i = 0; i < sk_numFn(stack); i++) {
        if (AnyName(static_cast<DIST_POINT*>(sk_valueFn(stack, i))->distpoint, matches)) {
            return true;
        }
    }
    return false;
}

// The first list that one of the distribution points gives.
X509_CRL* FindList(CRL_DIST_POINTS* points, uint64_t deadlineNS) {
    X509_CRL* list = nullptr;
    AnyName(points, [&](GENERAL_NAME* name) {
        int kind;
        auto value = static_cast<ASN1_STRING*>(GENERAL_NAME_get0_valueFn(name, &kind));
        if (kind != GEN_URI) {
            return false;
        }
        std::string url(reinterpret_cast<char*>(ASN1_STRING_dataFn(value)),
                        ASN1_STRING_lengthFn(value));
        if (strncasecmp(url.c_str(), "http://", 7) != 0) {
            Warning("SSLVerifyLinux: Illegal CRL Distribution Point URL: %s\n", url.c_str());
            return false;
        }
        list = FetchList(url.c_str(), deadlineNS);
        return list != nullptr;
    });
    return list;
}

// Whether a certificate that the list doesn't name is valid. The list may also be another issuer's
// (as are the lists that one issuer publishes for another), be for some certificates only, or tell
// only what changed since an earlier one.
bool Covers(const X509_CRL* list, X509* certificate, CRL_DIST_POINTS* points) {
    if (X509_NAME_cmpFn(X509_CRL_get_issuerFn(list), X509_get_issuer_nameFn(certificate)) != 0 ||
        X509_CRL_get_ext_by_NIDFn(list, NID_delta_crl, -1) >= 0) {
        return false;
    }
    int found;
    auto scope = static_cast<ISSUING_DIST_POINT*>(
        X509_CRL_get_ext_d2iFn(list, NID_issuing_distribution_point, &found, nullptr));
    if (scope == nullptr) {
        return found == -1;
    }
    const bool isCA = X509_check_caFn(certificate) > 0;
    const bool covers =
        (isCA ? scope->onlyuser : scope->onlyCA) <= 0 && scope->onlyattr <= 0 &&
        scope->onlysomereasons == nullptr &&
        (scope->distpoint == nullptr || AnyName(scope->distpoint, [&](GENERAL_NAME* own) {
             return AnyName(points,
                            [&](GENERAL_NAME* name) { return GENERAL_NAME_cmpFn(own, name) == 0; });
         }));
    ISSUING_DIST_POINT_freeFn(scope);
    return covers;
}

// The key of whoever issued the list: a certificate above the current one in the chain, else a
// trusted one. Those below may be of the peer's own making.
EVP_PKEY* IssuerKey(X509_STORE_CTX* storeContext, const X509_NAME* issuer) {
    auto chain = reinterpret_cast<OPENSSL_STACK*>(X509_STORE_CTX_get_chainFn(storeContext));
    for (int i = X509_STORE_CTX_get_error_depthFn(storeContext) + 1; i < sk_numFn(chain); i++) {
        auto certificate = static_cast<X509*>(sk_valueFn(chain, i));
        if (X509_NAME_cmpFn(X509_get_subject_nameFn(certificate), issuer) == 0) {
            return X509_get_pubkeyFn(certificate);
        }
    }
    X509_OBJECT* object = X509_OBJECT_newFn();
    VERIFY_ALLOCATED(object);
    EVP_PKEY* key = nullptr;
    if (X509_STORE_get_by_subjectFn(storeContext, X509_LU_X509, issuer, object) == 1) {
        key = X509_get_pubkeyFn(X509_OBJECT_get0_X509Fn(object));
    }
    X509_OBJECT_freeFn(object);
    return key;
}

bool VerifyList(X509_STORE_CTX* storeContext, X509_CRL* list) {
    const X509_NAME* issuer = X509_CRL_get_issuerFn(list);
    EVP_PKEY* key = issuer != nullptr ? IssuerKey(storeContext, issuer) : nullptr;
    if (key == nullptr) {
        return SSLReportStoreError(storeContext, X509_V_ERR_UNABLE_TO_GET_CRL_ISSUER);
    }
    bool genuine = X509_CRL_verifyFn(list, key) == 1;
    EVP_PKEY_freeFn(key);
    return genuine || SSLReportStoreError(storeContext, X509_V_ERR_CRL_SIGNATURE_FAILURE);
}

bool CheckCertificate(X509_STORE_CTX* storeContext, const SSLVerifyParam& verify, X509* certificate,
                      uint64_t deadlineNS) {
    auto points = static_cast<CRL_DIST_POINTS*>(
        X509_get_ext_d2iFn(certificate, NID_crl_distribution_points, nullptr, nullptr));
    X509_CRL* list = points != nullptr ? FindList(points, deadlineNS) : nullptr;
    bool mustHaveList =
        verify.crlRequired || (points != nullptr && verify.crlMode == SSLCRLMode::Strict);
    bool covers = list != nullptr && Covers(list, certificate, points);
    CRL_DIST_POINTS_freeFn(points);
    ERR_clear_errorFn();  // of lists that couldn't be had
    if (list == nullptr) {
        return !mustHaveList || SSLReportStoreError(storeContext, X509_V_ERR_UNABLE_TO_GET_CRL);
    }

    bool passed = VerifyList(storeContext, list);
    // Anybody on the way can answer with another list or an old one. What it revokes still counts.
    if (passed && mustHaveList) {
        const ASN1_TIME* nextUpdate = X509_CRL_get0_nextUpdateFn(list);
        if (!covers) {
            passed = SSLReportStoreError(storeContext, X509_V_ERR_UNABLE_TO_GET_CRL);
        } else if (nextUpdate != nullptr && X509_cmp_current_timeFn(nextUpdate) < 0) {
            passed = SSLReportStoreError(storeContext, X509_V_ERR_CRL_HAS_EXPIRED);
        }
    }
    passed =
        passed && X509_STORE_CTX_get_cert_crlFn(storeContext)(storeContext, list, certificate) > 0;
    X509_CRL_freeFn(list);
    return passed;
}

bool SSLVerifyLinux(X509_STORE_CTX* storeContext, const SSLVerifyParam& verify) {
    auto chain = reinterpret_cast<OPENSSL_STACK*>(X509_STORE_CTX_get_chainFn(storeContext));
    if (chain == nullptr || verify.crlMode == SSLCRLMode::Off) {
        return true;
    }
    const uint64_t deadlineNS = Hostinfo_MonotonicTimeNS() + kFetchLimitNS;
    for (int i = 0; i < sk_numFn(chain); i++) {
        auto certificate = static_cast<X509*>(sk_valueFn(chain, i));
        if (X509_check_trustFn(certificate, 0, 0) == X509_TRUST_TRUSTED) {
            continue;
        }
        X509_STORE_CTX_set_error_depthFn(storeContext, i);
        X509_STORE_CTX_set_current_certFn(storeContext, certificate);
        if (!CheckCertificate(storeContext, verify, certificate, deadlineNS)) {
            return false;
        }
    }
    return true;
}

}  // namespace

// The store may be the context's, so that sessions come here which didn't ask for the check.
int SSLCheckRevocationCb(X509_STORE_CTX* storeContext) {
    const SSLVerifyParam* verify = SSLVerifyParamOf(storeContext);
    return verify == nullptr || !verify->checkRevocation || SSLVerifyLinux(storeContext, *verify);
}
