// Verification of the certificates that TLS peers present.
//
// A client fills an SSLVerifyParam, passes it to the handshake (lib/ssl/ssl.h) and finds in it what
// was wrong. The other interface, for callers with a user to ask, is
// SSL_SetCertValidationCallback with SSL_GetCertErrors.
//
// A thumbprint is the digest of a certificate as upper-case hex bytes with colons, "A9:4A:...". Its
// length tells the digest: 83 characters SHA-224, 95 SHA-256, 143 SHA-384, 191 SHA-512, else SHA-1.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

struct DynBuf;
typedef struct ssl_ctx_st SSL_CTX;
typedef struct x509_st X509;
typedef struct x509_store_ctx_st X509_STORE_CTX;

enum class SSLVerifyMode : int {
    Full = 0,            // a trusted chain and the right host, or the expected thumbprint
    ReportOnly = 1,      // everybody is accepted; the findings tell
    ThumbprintOnly = 2,  // the expected thumbprint
};

enum class SSLCRLMode : int {
    Unset = 0,    // becomes Lenient
    Off = 1,      // no revocation checks
    Lenient = 2,  // a certificate whose revocation list can't be had passes
    Strict = 3,   // it doesn't, when it names a list
};

enum class SSLThumbprintType : int { SHA1 = 0, SHA224 = 1, SHA256 = 2, SHA384 = 3, SHA512 = 4 };

enum class SSLVerifyStatus : int {
    None = 0,
    Checking = 1,            // or refused
    AcceptedUnverified = 2,  // refused, but verification is disabled in this process
    AcceptedReportOnly = 3,  // refused, but the caller only wanted to know
    Accepted = 4,
    AcceptedTrusted = 5,  // with a trusted chain and the right host
};

// What is wrong with a certificate. LEAF is the peer's own, CHAIN another one of its chain.
enum SSLProblem : uint64_t {
    SSL_PROBLEM_SELF_SIGNED = 0x1,
    SSL_PROBLEM_HOST_NAME = 0x2,
    SSL_PROBLEM_CHAIN_TIME = 0x4,  // not yet valid, or expired
    SSL_PROBLEM_CHAIN_REVOKED = 0x10,
    SSL_PROBLEM_CHAIN_SIGNATURE = 0x20,  // or key usage
    SSL_PROBLEM_CHAIN_MALFORMED = 0x40,  // not a CA, wrong purpose, no key usage
    SSL_PROBLEM_CHAIN_ISSUER = 0x80,     // unknown, or self-signed
    SSL_PROBLEM_CHAIN_CRL = 0x100,
    SSL_PROBLEM_CHAIN_LENGTH = 0x200,
    SSL_PROBLEM_CHAIN_UNTRUSTED = 0x400,
    SSL_PROBLEM_INTERMEDIATE_NOT_CA = 0x2000,
    SSL_PROBLEM_CHAIN_EXTENSION = 0x200000,  // critical and unknown
    SSL_PROBLEM_LEAF_TIME = 0x400000,
    SSL_PROBLEM_LEAF_REVOKED = 0x1000000,
    SSL_PROBLEM_LEAF_SIGNATURE = 0x2000000,
    SSL_PROBLEM_LEAF_MALFORMED = 0x4000000,
    SSL_PROBLEM_LEAF_ISSUER = 0x8000000,
    SSL_PROBLEM_LEAF_CRL = 0x10000000,
    SSL_PROBLEM_LEAF_LENGTH = 0x20000000,
    SSL_PROBLEM_LEAF_UNTRUSTED = 0x40000000,
    SSL_PROBLEM_INTERNAL = 0x800000000,
    SSL_PROBLEM_SHORT_KEY = 0x1000000000,  // below 2,047 bits
    SSL_PROBLEM_DIGEST = 0x2000000000,     // SHA-1 or worse
    SSL_PROBLEM_VERSION = 0x4000000000,    // below 3
    SSL_PROBLEM_USAGE = 0x8000000000,      // not for servers
    SSL_PROBLEM_LEAF_EXTENSION = 0x10000000000,
    SSL_PROBLEM_UNKNOWN = 0x8000000000000000,
};

// One attempt to connect. The caller owns it and fills the inputs; the thread that runs the
// handshake fills the rest.
struct SSLVerifyParam {
    std::string hostName;    // the host name or address that was meant; empty matches nobody
    std::string thumbprint;  // of the expected certificate, which is accepted whatever is wrong
                             // with it; empty for none
    // PEM certificates that this connection trusts instead of those of the context.
    std::optional<std::vector<std::string>> trustedCerts;
    // Fetch revocation lists. "ssl.crl.required" and "ssl.crl.mode" override the two below.
    bool checkRevocation = false;
    bool crlRequired = false;  // a certificate without a list is refused
    SSLCRLMode crlMode = SSLCRLMode::Unset;
    SSLVerifyMode verifyMode = SSLVerifyMode::Full;

    SSLThumbprintType thumbprintType = SSLThumbprintType::SHA1;  // of `actualThumbprint`
    std::string actualThumbprint;                                // of the peer's certificate
    bool chainTrusted = false;
    SSLVerifyStatus status = SSLVerifyStatus::None;
    bool selfSigned = false;
    std::string problemText;  // for people, at most 511 characters; empty when accepted
    uint64_t problems = 0;    // SSLProblem bits; 0 when accepted

    uint32_t checks = 0;  // steps of the verification itself
};

// Not 0: refused certificates are accepted, with a warning, in the whole process.
void SSL_SetVerifyDisabled(int disabled);

// ---- For verify callbacks of the library -----------------------------------------------------

// Under which index a session (SSL_get_ex_data) holds its SSLVerifyParam.
int SSL_GetVerifyParamIndex();
// Judges one step of a verification. False ends the handshake.
[[nodiscard]] bool SSL_VerifyCbHelper(X509_STORE_CTX* storeContext, SSLVerifyParam* verify);

// ---- Certificates ----------------------------------------------------------------------------

// Host name against the common name of the certificate. "*." stands for one label at the beginning.
bool SSL_MatchX509SubjectName(X509* certificate, std::string_view hostName);

// The thumbprint with SHA-1. Empty on failure, with a line in the log.
std::optional<std::string> SSL_GetCertThumbprint(X509* certificate);
// Of the context's own certificate. Empty also when it has none.
std::optional<std::string> SSL_GetContextCertThumbprint(SSL_CTX* context, SSLThumbprintType type);

// A certificate in DER with its SHA-1 thumbprint. Copies are ordinary copies.
struct SSLDERCert {
    std::vector<uint8_t> der;
    std::string thumbprint;
};
std::optional<SSLDERCert> SSL_GetDERCert(X509* certificate);
// Appends the certificate as PEM text. False when it can't be decoded, or memory runs out.
[[nodiscard]] bool SSL_DERCertToPEM(const uint8_t* der, size_t length, DynBuf* pem);

// ---- Validation by callback ------------------------------------------------------------------
//
// The next handshake on the context calls `validate` once, when all problems of the chain are
// known. It asks SSL_GetCertErrors what they are and returns 1 to go on, 0 to refuse. It isn't
// called again: handshakes after that one are judged by the library alone until the callback is set
// anew. Nobody else may use the context during that handshake.

using SSLValidateCertFn = int (*)(X509_STORE_CTX* storeContext, X509* certificate, void* userData);
void SSL_SetCertValidationCallback(SSL_CTX* context, SSLValidateCertFn validate, void* userData);

// SSLProblem bits of the peer's certificate; 0 when it has the expected thumbprint (may be null) or
// verification is disabled. With `pemList` (may be null) the chain must lead to one of its
// certificates, else to one that the context trusts.
uint64_t SSL_GetCertErrors(X509_STORE_CTX* storeContext, X509* certificate, const char* pemList,
                           const char* hostName, const char* expectedThumbprint);
