// Which certificates of peers are acceptable, and what is wrong with the others.
#include "lib/ssl/sslVerify.h"

#include <arpa/inet.h>
#include <strings.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <iterator>

#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/misc/containers/dynBuf.h"
#include "lib/panic/panic.h"
#include "lib/ssl/sslInt.h"

namespace {

// Shared by the whole process. Anything but 0 lets both ways of verification, by record and by
// callback, go on in spite of problems.
std::atomic<int> verifyDisabled = 0;

// Comparing the sizes first keeps a mere prefix from matching and bounds the comparison, as views
// needn't end in NUL. ASCII case is ignored, so "HOST.test" equals "host.test".
bool EqualsNoCase(std::string_view a, std::string_view b) {
    return a.size() == b.size() && strncasecmp(a.data(), b.data(), a.size()) == 0;
}

// ---- Findings --------------------------------------------------------------------------------

// SSLVerifyParam::checks
enum Check : uint32_t {
    CHAIN_OK = 0x01,  // until a step fails
    HOST_MATCHES = 0x04,
    // Needs an expected thumbprint in the record; an empty one can't set this.
    THUMBPRINT_MATCHES = 0x08,
    VERSION_OK = 0x10,
    USAGE_OK = 0x20,
    PREPARED = 0x40,  // the checks of the certificate itself have run
};

// Leaf is the peer's own certificate, at depth 0; Chain is any other above it.
enum class Position { Leaf, Chain };

// Turns a library error into one problem bit, mostly chosen by where it occurred: an expired
// certificate gives SSL_PROBLEM_LEAF_TIME at depth 0 and SSL_PROBLEM_CHAIN_TIME above it. Only
// X509_V_OK gives 0.
uint64_t SSLCertErrorToProblem(int error, Position position) {
    auto pick = [position](uint64_t leaf, uint64_t chain) {
        return position == Position::Leaf ? leaf : chain;
    };
    switch (error) {
        case X509_V_OK:
            return 0;
        case X509_V_ERR_UNABLE_TO_GET_ISSUER_CERT:
        case X509_V_ERR_SELF_SIGNED_CERT_IN_CHAIN:
        case X509_V_ERR_UNABLE_TO_GET_ISSUER_CERT_LOCALLY:
            return pick(SSL_PROBLEM_LEAF_ISSUER, SSL_PROBLEM_CHAIN_ISSUER);
        case X509_V_ERR_UNABLE_TO_GET_CRL:
        case X509_V_ERR_UNABLE_TO_DECRYPT_CRL_SIGNATURE:
        case X509_V_ERR_UNABLE_TO_GET_CRL_ISSUER:
            return pick(SSL_PROBLEM_LEAF_CRL, SSL_PROBLEM_CHAIN_CRL);
        case X509_V_ERR_UNABLE_TO_DECRYPT_CERT_SIGNATURE:
        case X509_V_ERR_UNABLE_TO_DECODE_ISSUER_PUBLIC_KEY:
        case X509_V_ERR_CERT_SIGNATURE_FAILURE:
        case X509_V_ERR_CRL_SIGNATURE_FAILURE:
        case X509_V_ERR_UNABLE_TO_VERIFY_LEAF_SIGNATURE:
        case X509_V_ERR_CERT_CHAIN_TOO_LONG:
        case X509_V_ERR_KEYUSAGE_NO_CERTSIGN:
        case X509_V_ERR_KEYUSAGE_NO_CRL_SIGN:
        case X509_V_ERR_KEYUSAGE_NO_DIGITAL_SIGNATURE:
            return pick(SSL_PROBLEM_LEAF_SIGNATURE, SSL_PROBLEM_CHAIN_SIGNATURE);
        case X509_V_ERR_CERT_NOT_YET_VALID:
        case X509_V_ERR_CERT_HAS_EXPIRED:
        case X509_V_ERR_CRL_NOT_YET_VALID:
        case X509_V_ERR_CRL_HAS_EXPIRED:
            return pick(SSL_PROBLEM_LEAF_TIME, SSL_PROBLEM_CHAIN_TIME);
        case X509_V_ERR_ERROR_IN_CERT_NOT_BEFORE_FIELD:
        case X509_V_ERR_ERROR_IN_CERT_NOT_AFTER_FIELD:
        case X509_V_ERR_ERROR_IN_CRL_LAST_UPDATE_FIELD:
        case X509_V_ERR_ERROR_IN_CRL_NEXT_UPDATE_FIELD:
        case X509_V_ERR_NO_ISSUER_PUBLIC_KEY:
        case X509_V_ERR_INVALID_CA:
        case X509_V_ERR_INVALID_PURPOSE:
        case X509_V_ERR_SUBJECT_ISSUER_MISMATCH:
        case X509_V_ERR_AKID_SKID_MISMATCH:
        case X509_V_ERR_AKID_ISSUER_SERIAL_MISMATCH:
        case X509_V_ERR_INVALID_NON_CA:
        case X509_V_ERR_PROXY_PATH_LENGTH_EXCEEDED:
        case X509_V_ERR_PROXY_CERTIFICATES_NOT_ALLOWED:
            return pick(SSL_PROBLEM_LEAF_MALFORMED, SSL_PROBLEM_CHAIN_MALFORMED);
        case X509_V_ERR_OUT_OF_MEM:
        case X509_V_ERR_APPLICATION_VERIFICATION:
            return SSL_PROBLEM_INTERNAL;
        // The library reports this for the peer's own certificate alone, so the position doesn't
        // matter.
        case X509_V_ERR_DEPTH_ZERO_SELF_SIGNED_CERT:
            return SSL_PROBLEM_SELF_SIGNED;
        case X509_V_ERR_CERT_REVOKED:
            return pick(SSL_PROBLEM_LEAF_REVOKED, SSL_PROBLEM_CHAIN_REVOKED);
        case X509_V_ERR_PATH_LENGTH_EXCEEDED:
            return pick(SSL_PROBLEM_LEAF_LENGTH, SSL_PROBLEM_CHAIN_LENGTH);
        case X509_V_ERR_CERT_UNTRUSTED:
        case X509_V_ERR_CERT_REJECTED:
            return pick(SSL_PROBLEM_LEAF_UNTRUSTED, SSL_PROBLEM_CHAIN_UNTRUSTED);
        case X509_V_ERR_UNHANDLED_CRITICAL_EXTENSION:
        case X509_V_ERR_UNHANDLED_CRITICAL_CRL_EXTENSION:
            return pick(SSL_PROBLEM_LEAF_EXTENSION, SSL_PROBLEM_CHAIN_EXTENSION);
        case X509_V_ERR_EE_KEY_TOO_SMALL:
        case X509_V_ERR_CA_KEY_TOO_SMALL:
            return SSL_PROBLEM_SHORT_KEY;
        case X509_V_ERR_CA_MD_TOO_WEAK:
            return SSL_PROBLEM_DIGEST;
        // A code without a case still leaves a bit behind, so that no failure passes for success.
        default:
            return SSL_PROBLEM_UNKNOWN;
    }
}

// Adds the bit and a bullet with its text below a heading that the first problem brings along.
void SSLVerifyParamAddProblem(SSLVerifyParam* verify, uint64_t problem, std::string_view text) {
    constexpr size_t kLongestText = 511;
    verify->problems |= problem;
    if (verify->problemText.empty()) {
        verify->problemText = "The remote host certificate has these problems:";
    }
    verify->problemText.append("\n\n* ").append(text);
    // The text is cut at 511 characters, perhaps within a sentence. The bits stay complete, so
    // code should decide by them and show the text only to people.
    if (verify->problemText.size() > kLongestText) {
        verify->problemText.resize(kLongestText);
    }
}

// ---- Thumbprints -----------------------------------------------------------------------------

SSLThumbprintType ThumbprintTypeByLength(size_t length) {
    // A digest of n bytes is written as n pairs of digits with n - 1 colons between, 3n - 1
    // characters in all: 28 bytes give 83, 32 give 95, 48 give 143 and 64 give 191. Any other
    // length, 0 included, counts as SHA-1.
    switch (length) {
        case 83:
            return SSLThumbprintType::SHA224;
        case 95:
            return SSLThumbprintType::SHA256;
        case 143:
            return SSLThumbprintType::SHA384;
        case 191:
            return SSLThumbprintType::SHA512;
        default:
            return SSLThumbprintType::SHA1;
    }
}

const char* SSLThumbprintTypeToName(SSLThumbprintType type) {
    // Indexed by the value of the type, so the order here has to follow the enumeration's. A value
    // beyond the table is logged and gives null.
    static constexpr const char* kNames[] = {"sha1", "sha224", "sha256", "sha384", "sha512"};
    auto index = static_cast<size_t>(type);
    if (index >= std::size(kNames)) {
        Log("SSL Error: Invalid thumbprint type:%d\n", static_cast<int>(type));
        return nullptr;
    }
    return kNames[index];
}

// Gives none when the type has no name, the library lacks the digest or computing it fails.
// Callers compare the result without regard to case.
std::optional<std::string> SSLCertDigestString(X509* certificate, SSLThumbprintType type) {
    const char* name = SSLThumbprintTypeToName(type);
    if (name == nullptr) {
        return std::nullopt;
    }
    const EVP_MD* algorithm = EVP_get_digestbynameFn(name);
    if (algorithm == nullptr) {
        Log("SSL Error(%ld): EVP_get_digestbyname failed for %s\n", ERR_get_errorFn(), name);
        return std::nullopt;
    }
    unsigned char digest[EVP_MAX_MD_SIZE];
    unsigned length = 0;
    if (X509_digestFn(certificate, algorithm, digest, &length) != 1) {
        Log("SSL Error(%ld): x509_digest failed: No more memory?\n", ERR_get_errorFn());
        return std::nullopt;
    }
    std::string text;
    // Writes upper-case pairs with colons between them: the bytes 0x1F and 0xA0 become "1F:A0".
    for (unsigned i = 0; i < length; i++) {
        static constexpr char kDigits[] = "0123456789ABCDEF";
        if (i > 0) {
            text += ':';
        }
        text += kDigits[digest[i] >> 4];
        text += kDigits[digest[i] & 15];
    }
    return text;
}

// ---- Names -----------------------------------------------------------------------------------

// Walks the alternative names of one kind until `matches` is true.
template <typename Matches>
bool AnyAltName(X509* certificate, int kind, Matches matches) {
    // The library decodes the extension into a new list, which has to be freed below. It is null
    // when the certificate has no such extension, hence the test in the loop.
    auto names = static_cast<GENERAL_NAMES*>(
        X509_get_ext_d2iFn(certificate, NID_subject_alt_name, nullptr, nullptr));
    auto stack = reinterpret_cast<OPENSSL_STACK*>(names);
    bool found = false;
    for (int i = 0; names != nullptr && i < sk_numFn(stack) && !found; i++) {
        int entryKind;
        auto value = static_cast<ASN1_STRING*>(GENERAL_NAME_get0_valueFn(
            static_cast<GENERAL_NAME*>(sk_valueFn(stack, i)), &entryKind));
        // The value is read as a string only after this test, since other kinds may hold something
        // else. The view points into the list, so `matches` mustn't keep it.
        if (entryKind == kind) {
            found = matches(std::string_view(reinterpret_cast<char*>(ASN1_STRING_dataFn(value)),
                                             ASN1_STRING_lengthFn(value)));
        }
    }
    GENERAL_NAMES_freeFn(names);
    return found;
}

// An entry matches as a whole, or with its star in place of the first label. For "a.b.test" the
// dot is at 1, and "*.b.test" matches because both rests are ".b.test". For "x.a.b.test" the rest
// is ".a.b.test", which doesn't. A host name without a dot matches no wildcard.
bool MatchesDNSName(X509* certificate, std::string_view hostName) {
    size_t dot = hostName.find('.');
    return AnyAltName(certificate, GEN_DNS, [&](std::string_view entry) {
        return EqualsNoCase(entry, hostName) ||
               (entry.starts_with('*') && dot != std::string_view::npos &&
                EqualsNoCase(entry.substr(1), hostName.substr(dot)));
    });
}

// 4 or 16 bytes when the text is an address, else none.
std::string AddressBytes(const std::string& text) {
    char bytes[sizeof(in6_addr)];
    if (inet_pton(AF_INET, text.c_str(), bytes) == 1) {
        return {bytes, sizeof(in_addr)};
    }
    if (inet_pton(AF_INET6, text.c_str(), bytes) == 1) {
        return {bytes, sizeof(in6_addr)};
    }
    return {};
}

// Certificates hold addresses as raw bytes, so the spelling doesn't matter: "::1" and
// "0:0:0:0:0:0:0:1" are the same 16 bytes. A name that is no address stops at the first test,
// before an entry could be compared with an empty string.
bool MatchesAddress(X509* certificate, const std::string& hostName) {
    std::string address = AddressBytes(hostName);
    return !address.empty() && AnyAltName(certificate, GEN_IPADD,
                                          [&](std::string_view entry) { return entry == address; });
}

// One match is enough. The common name counts even when the certificate has alternative names.
bool MatchesHost(X509* certificate, const std::string& hostName) {
    return SSL_MatchX509SubjectName(certificate, hostName) ||
           MatchesDNSName(certificate, hostName) || MatchesAddress(certificate, hostName);
}

// ---- Certificates ----------------------------------------------------------------------------

bool IsSelfSigned(X509* certificate) {
    // Compares the names only; the signature isn't checked here.
    return X509_NAME_cmpFn(X509_get_subject_nameFn(certificate),
                           X509_get_issuer_nameFn(certificate)) == 0;
}

// A certificate that doesn't restrict its usage may be a server's.
bool AllowsServerAuth(X509* certificate) {
    // Without the extension the library returns a value with every bit set, so the test holds for
    // unrestricted certificates too.
    return (X509_get_extended_key_usageFn(certificate) & XKU_SSL_SERVER) != 0;
}

// A store that trusts these PEM certificates; those that can't be read are left out, with a
// warning.
X509_STORE* MakeStore(const std::vector<std::string>& certificates) {
    X509_STORE* store = X509_STORE_newFn();
    VERIFY_ALLOCATED(store);
    for (size_t i = 0; i < certificates.size(); i++) {
        // The stream reads straight from the string without copying it, so the string has to stay
        // as it is until BIO_free.
        BIO* stream =
            BIO_new_mem_bufFn(certificates[i].data(), static_cast<int>(certificates[i].size()));
        if (stream == nullptr) {
            Warning("SSL: Failed to create BIO.\n");
            SSLPrintErrors(LOG_LEVEL_WARNING);
            // Without a stream the rest of the list is given up as well, while an unreadable
            // certificate costs only itself.
            break;
        }
        X509* certificate = PEM_read_bio_X509Fn(stream, nullptr, nullptr, nullptr);
        BIO_freeFn(stream);
        if (certificate == nullptr) {
            Warning("SSL: Invalid certificate in list (%d).\n", static_cast<int>(i));
            SSLPrintErrors(LOG_LEVEL_WARNING);
        } else if (X509_STORE_add_certFn(store, certificate) != 1) {
            Warning("SSL: Failed to add cert (%d) to store.\n", static_cast<int>(i));
            SSLPrintErrors(LOG_LEVEL_WARNING);
        }
        // The store took a reference of its own, so this one is dropped whether or not the adding
        // worked. Null, from an unreadable entry, is allowed.
        X509_freeFn(certificate);
    }
    return store;
}

// The check of the peer's own certificate, once a handshake.
void Prepare(X509_STORE_CTX* storeContext, SSLVerifyParam* verify) {
    // This is the peer's certificate at whatever depth the library stands, so the first call of
    // the callback may do this work even if it is about an issuer.
    X509* leaf = X509_STORE_CTX_get0_certFn(storeContext);
    // The expected thumbprint's length picks the digest. With none expected it is SHA-1, so that
    // there is still an actual one to show.
    verify->thumbprintType = ThumbprintTypeByLength(verify->thumbprint.size());
    std::optional<std::string> thumbprint = SSLCertDigestString(leaf, verify->thumbprintType);
    VERIFY(thumbprint);
    verify->actualThumbprint = *thumbprint;
    verify->selfSigned = IsSelfSigned(leaf);

    // An assignment, so that nothing of an earlier run stays. CHAIN_OK is granted in advance, and
    // SSL_VerifyCbHelper takes it away at the first error.
    verify->checks = PREPARED | CHAIN_OK;
    // Without a host name there is neither a match nor a problem, and HOST_MATCHES stays unset.
    // Such a record can't reach AcceptedTrusted.
    if (!verify->hostName.empty()) {
        if (MatchesHost(leaf, verify->hostName)) {
            verify->checks |= HOST_MATCHES;
        } else {
            SSLVerifyParamAddProblem(
                verify, SSL_PROBLEM_HOST_NAME,
                "Host name does not match the subject name(s) in certificate.");
        }
    }
    // A thumbprint that differs isn't noted as a problem; the bit just stays unset.
    if (!verify->thumbprint.empty() && EqualsNoCase(verify->thumbprint, verify->actualThumbprint)) {
        verify->checks |= THUMBPRINT_MATCHES;
    }
    // The field counts from 0: version 3 is stored as 2 and passes, versions 1 and 2 are stored as
    // 0 and 1 and don't.
    if (X509_get_versionFn(leaf) > 1) {
        verify->checks |= VERSION_OK;
    } else {
        SSLVerifyParamAddProblem(verify, SSL_PROBLEM_VERSION,
                                 "Certificate with insecure version less than 3");
    }
    // Outside the Full mode the usage isn't looked at and counts as fine.
    if (verify->verifyMode != SSLVerifyMode::Full || AllowsServerAuth(leaf)) {
        verify->checks |= USAGE_OK;
    } else {
        SSLVerifyParamAddProblem(verify, SSL_PROBLEM_USAGE,
                                 "Invalid certificate usage. Non server auth key usage.");
    }
}

// The library's own verdict doesn't count: the record's does. After the handshake there is none,
// and a server that asks for another one is refused.
int SSLVerifyCallback(int, X509_STORE_CTX* storeContext) {
    SSLVerifyParam* verify = SSLVerifyParamOf(storeContext);
    return verify != nullptr && SSL_VerifyCbHelper(storeContext, verify) ? 1 : 0;
}

// ---- Validation by callback ------------------------------------------------------------------

// Belongs to a context's certificate store until the callback has run.
struct ValidationState {
    SSLValidateCertFn validate;
    void* userData;
    // Bits from every error the library has reported so far; SSL_GetCertErrors reads them while
    // the user's callback runs.
    uint64_t problems;
};

// Null when no callback was set for this store or when it has already run.
ValidationState* ValidationStateOf(X509_STORE_CTX* storeContext) {
    return static_cast<ValidationState*>(X509_STORE_get_ex_dataFn(
        X509_STORE_CTX_get0_storeFn(storeContext), SSLValidationStateIndex()));
}

// The store owns its state: the one before is deleted here, so passing null ends it for good and a
// pointer from ValidationStateOf mustn't be used afterwards.
void SetValidationState(X509_STORE* store, ValidationState* state) {
    delete static_cast<ValidationState*>(
        X509_STORE_get_ex_dataFn(store, SSLValidationStateIndex()));
    VERIFY(X509_STORE_set_ex_dataFn(store, SSLValidationStateIndex(), state) == 1);
}

// Collects the problems of the chain and asks the user about all of them once the library is
// through with the peer's own certificate, the last. Only violated name constraints come later:
// they are refused.
int SSL_ValidateCertCb(int ok, X509_STORE_CTX* storeContext) {
    ValidationState* state = ValidationStateOf(storeContext);
    // With the question already answered, or never planned, the library's own verdict stands.
    if (state == nullptr) {
        return ok;
    }
    // The library checks policies after the signatures, so their findings would come when the user
    // has already been asked.
    VERIFY((X509_VERIFY_PARAM_get_flagsFn(X509_STORE_CTX_get0_paramFn(storeContext)) &
            X509_V_FLAG_POLICY_CHECK) == 0);
    bool isLeaf = X509_STORE_CTX_get_error_depthFn(storeContext) == 0;
    if (!ok) {
        int error = X509_STORE_CTX_get_errorFn(storeContext);
        state->problems |= SSLCertErrorToProblem(error, isLeaf ? Position::Leaf : Position::Chain);
        // Clearing the error and returning 1 makes the library go on, so that later problems are
        // collected too and the final result isn't left at an error the user has accepted.
        X509_STORE_CTX_set_errorFn(storeContext, X509_V_OK);
        return 1;
    }
    if (!isLeaf) {
        return 1;
    }
    // The state has to live through this call, because the user's function may call
    // SSL_GetCertErrors, which needs it. It is dropped only afterwards, and the answer decides the
    // verification.
    int answer =
        state->validate(storeContext, X509_STORE_CTX_get0_certFn(storeContext), state->userData);
    SetValidationState(X509_STORE_CTX_get0_storeFn(storeContext), nullptr);
    return answer;
}

uint64_t SSLCheckKeySizeAndAlgorithm(X509* certificate, const char* hostName) {
    EVP_PKEY* key = X509_get_pubkeyFn(certificate);
    if (key == nullptr) {
        Warning("%s: Failed to get EVP_PKEY from X509 cert for '%s'.\n", __func__, hostName);
        return SSL_PROBLEM_INTERNAL;
    }
    // Keys on elliptic curves are as strong with a tenth of the bits.
    int shortest = EVP_PKEY_idFn(key) == EVP_PKEY_EC ? 224 : 2047;
    uint64_t problems = 0;
    // The limits themselves pass: an RSA key of 2048 bits is long enough and one of 1024 isn't; a
    // curve of 256 bits is, one of 192 isn't.
    if (EVP_PKEY_bitsFn(key) < shortest) {
        problems |= SSL_PROBLEM_SHORT_KEY;
    }
    // The library handed out a reference of its own, which is given back before the key's findings
    // are joined with the digest's.
    EVP_PKEY_freeFn(key);

    int algorithm = X509_get_signature_nidFn(certificate);
    // Only the algorithms listed as good pass. SHA-1 and everything unlisted give the same problem
    // and differ just in how loudly they are logged. Each return keeps a short key found above.
    switch (algorithm) {
        case NID_sha1WithRSAEncryption:
        case NID_dsaWithSHA1:
        case NID_ecdsa_with_SHA1:
            Log("%s: Certificate for '%s' uses legacy sha1 digest algorithm (NID=%d)\n", __func__,
                hostName, algorithm);
            return problems | SSL_PROBLEM_DIGEST;
        case NID_sha256WithRSAEncryption:
        case NID_sha384WithRSAEncryption:
        case NID_sha512WithRSAEncryption:
        case NID_sha224WithRSAEncryption:
        case NID_ecdsa_with_SHA224:
        case NID_ecdsa_with_SHA256:
        case NID_ecdsa_with_SHA384:
        case NID_ecdsa_with_SHA512:
        case NID_dsa_with_SHA224:
        case NID_dsa_with_SHA256:
            return problems;
        default:
            Warning("%s: Certificate for '%s' uses unsafe digest algorithm (NID=%d)\n", __func__,
                    hostName, algorithm);
            return problems | SSL_PROBLEM_DIGEST;
    }
}

// The certificates between the peer's own and the root.
uint64_t SSLCheckIntermediates(X509_STORE_CTX* storeContext) {
    auto chain = reinterpret_cast<OPENSSL_STACK*>(X509_STORE_CTX_get_chainFn(storeContext));
    uint64_t problems = 0;
    // Entry 0 is the peer's certificate and the last one is taken for the root, so both are left
    // out. Of 4 certificates, entries 1 and 2 are checked; a chain of 2 or fewer has nothing to
    // check.
    for (int i = 1; i < sk_numFn(chain) - 1; i++) {
        auto certificate = static_cast<X509*>(sk_valueFn(chain, i));
        uint32_t flags = X509_get_extension_flagsFn(certificate);
        if ((flags & EXFLAG_CA) == 0) {
            problems |= SSL_PROBLEM_INTERMEDIATE_NOT_CA;
        }
        // The flag has to be tested first: without the extension the library reports all usages as
        // allowed, while here a missing one counts as a problem.
        if ((flags & EXFLAG_KUSAGE) == 0 ||
            (X509_get_key_usageFn(certificate) & KU_KEY_CERT_SIGN) == 0) {
            problems |= SSL_PROBLEM_CHAIN_MALFORMED;
        }
    }
    return problems;
}

// The PEM certificates in a text, up to 200.
std::optional<std::vector<std::string>> SSLSplitCertList(std::string_view text) {
    constexpr std::string_view kBegin = "-----BEGIN CERTIFICATE-----";
    constexpr std::string_view kEnd = "-----END CERTIFICATE-----";
    constexpr size_t kMost = 200;
    std::vector<std::string> certificates;
    // Text outside the markers is skipped. A text without a certificate gives an empty list, which
    // is different from none.
    for (size_t begin = 0; (begin = text.find(kBegin, begin)) != std::string_view::npos;) {
        // Tested only when another certificate begins, so a list of exactly 200 is taken without a
        // warning.
        if (certificates.size() == kMost) {
            Warning(
                "%s: Maximum certificate count (%d) reached; not parsing further certificates\n",
                __func__, static_cast<int>(kMost));
            break;
        }
        size_t end = text.find(kEnd, begin);
        if (end == std::string_view::npos) {
            Warning("%s: Unmatched BEGIN CERTIFICATE while parsing certificate list\n", __func__);
            // A certificate that never ends discards the whole list, including those already
            // found.
            return std::nullopt;
        }
        end += kEnd.size();
        // The piece keeps both markers and gets the line end that may be missing after the last
        // one.
        certificates.emplace_back(text.substr(begin, end - begin)).append("\n");
        begin = end;
    }
    return certificates;
}

uint64_t SSLVerifyAgainstCertList(const char* pemList, X509* certificate,
                                  X509_STORE_CTX* storeContext) {
    // Verifies the certificate a second time, now trusting only those in the list. The chain from
    // the first verification is offered as material for building a new one, without being trusted.
    std::optional<std::vector<std::string>> certificates = SSLSplitCertList(pemList);
    if (!certificates) {
        Warning("SSL: Failed to split certificate string.\n");
        return SSL_PROBLEM_INTERNAL;
    }
    X509_STORE* store = MakeStore(*certificates);
    X509_STORE_CTX* verification = X509_STORE_CTX_newFn();
    // Stands unless the verification gives a clear answer, so that failing to set it up is never
    // taken for success.
    uint64_t problems = SSL_PROBLEM_INTERNAL;
    if (verification != nullptr &&
        X509_STORE_CTX_initFn(verification, store, certificate,
                              X509_STORE_CTX_get_chainFn(storeContext)) == 1) {
        int verified = X509_verify_certFn(verification);
        int error = X509_STORE_CTX_get_errorFn(verification);
        // No callback is set here, so the library stops at its first error and the result names
        // that one alone. The depth tells whose certificate it was.
        bool isLeaf = X509_STORE_CTX_get_error_depthFn(verification) == 0;
        if (verified == 1) {
            problems = 0;
        } else if (error != X509_V_OK) {
            problems = SSLCertErrorToProblem(error, isLeaf ? Position::Leaf : Position::Chain);
        }
    }
    // The verification refers to the store and therefore goes first.
    X509_STORE_CTX_freeFn(verification);
    X509_STORE_freeFn(store);
    // Errors left in the library's queue could be taken for the failure of a later call on the
    // session.
    ERR_clear_errorFn();
    return problems;
}

}  // namespace

void SSL_SetVerifyDisabled(int disabled) { verifyDisabled = disabled; }

// ---- Verification by record ------------------------------------------------------------------

SSLVerifyParam* SSLVerifyParamOf(X509_STORE_CTX* storeContext) {
    // The way leads from the verification to its session and from there to the record. There is no
    // session when a verification was started outside a handshake, and no record once it has been
    // detached.
    auto session = static_cast<SSL*>(
        X509_STORE_CTX_get_ex_dataFn(storeContext, SSL_get_ex_data_X509_STORE_CTX_idxFn()));
    return session != nullptr
               ? static_cast<SSLVerifyParam*>(SSL_get_ex_dataFn(session, SSL_GetVerifyParamIndex()))
               : nullptr;
}

// Prepares a session for its handshake. The session keeps the pointer, not a copy, so the record
// has to stay in place until SSLDetachVerify.
void SSLAttachVerify(SSL* session, SSLVerifyParam* verify) {
    // What an earlier attempt found.
    verify->actualThumbprint.clear();
    verify->chainTrusted = false;
    verify->status = SSLVerifyStatus::None;
    verify->selfSigned = false;
    verify->problemText.clear();
    verify->problems = 0;
    verify->checks = 0;

    X509_STORE* store = SSL_CTX_get_cert_storeFn(SSL_get_SSL_CTXFn(session));
    if (verify->trustedCerts) {
        // The session's own: the context and its other connections keep theirs.
        store = MakeStore(*verify->trustedCerts);
        // The 0 hands over the only reference, so the store isn't freed here. It stays usable
        // below because the session now holds it.
        SSL_ctrlFn(session, SSL_CTRL_SET_VERIFY_CERT_STORE, 0, store);
    }
    if (verify->checkRevocation) {
        X509_STORE_set_check_revocationFn(store, SSLCheckRevocationCb);
        // The configuration wins over the record, but only where it has an entry.
        if (!ConfigDB_NotSet("ssl.crl.required")) {
            verify->crlRequired = ConfigDB_GetBool(false, "ssl.crl.required");
        }
        if (!ConfigDB_NotSet("ssl.crl.mode")) {
            // "off" and "strict" are the special words; any other text means Lenient. The record's
            // own mode counts only without an entry, and Unset then becomes Lenient too.
            std::string mode = ConfigDB_GetString("default", "ssl.crl.mode").value_or("default");
            verify->crlMode = mode == "off"      ? SSLCRLMode::Off
                              : mode == "strict" ? SSLCRLMode::Strict
                                                 : SSLCRLMode::Lenient;
        } else if (verify->crlMode == SSLCRLMode::Unset) {
            verify->crlMode = SSLCRLMode::Lenient;
        }
    }
    // Servers with several names choose their certificate by the one that was meant.
    if (!verify->hostName.empty() && AddressBytes(verify->hostName).empty()) {
        SSL_ctrlFn(session, SSL_CTRL_SET_TLSEXT_HOSTNAME, TLSEXT_NAMETYPE_host_name,
                   verify->hostName.data());
    }
    SSL_set_ex_dataFn(session, SSL_GetVerifyParamIndex(), verify);
    SSL_set_verifyFn(session, SSL_VERIFY_PEER, SSLVerifyCallback);
}

void SSLDetachVerify(SSL* session) {
    // From here on the record's owner may free it, as the session no longer points to it.
    SSL_set_ex_dataFn(session, SSL_GetVerifyParamIndex(), nullptr);
}

// Runs each time the library calls back during the verification, and the findings add up in
// `checks`. Every call decides afresh from what is known so far. Returning false ends the
// handshake.
bool SSL_VerifyCbHelper(X509_STORE_CTX* storeContext, SSLVerifyParam* verify) {
    if ((verify->checks & PREPARED) == 0) {
        Prepare(storeContext, verify);
    }
    // Only the first error of the chain is noted. The bit doesn't return before the record is
    // attached again, so a later call without an error can't restore the trust.
    if ((verify->checks & CHAIN_OK) != 0) {
        int error = X509_STORE_CTX_get_errorFn(storeContext);
        if (error != X509_V_OK) {
            SSLVerifyParamAddProblem(verify, SSLCertErrorToProblem(error, Position::Leaf),
                                     X509_verify_cert_error_stringFn(error));
            verify->checks &= ~CHAIN_OK;
        }
    }

    auto passed = [verify](uint32_t checks) { return (verify->checks & checks) == checks; };
    // The host name is left out on purpose of this flag's meaning: a chain can be trusted and
    // still belong to another host.
    verify->chainTrusted = passed(CHAIN_OK | VERSION_OK | USAGE_OK);
    verify->status = SSLVerifyStatus::Checking;
    ERR_clear_errorFn();

    // A matching thumbprint is enough by itself, whatever the chain, host name, version or usage
    // say.
    bool accepted = passed(THUMBPRINT_MATCHES);
    // In the ThumbprintOnly mode a trusted chain for the right host doesn't help, though
    // chainTrusted still reports it.
    if (verify->verifyMode != SSLVerifyMode::ThumbprintOnly) {
        bool trustedHost = verify->chainTrusted && passed(HOST_MATCHES);
        accepted = accepted || trustedHost;
        if (trustedHost) {
            verify->status = SSLVerifyStatus::AcceptedTrusted;
        }
    }
    if (accepted) {
        // Plain Accepted thus means that the thumbprint alone decided. If the chain and host were
        // fine as well, the better status stays.
        if (verify->status != SSLVerifyStatus::AcceptedTrusted) {
            verify->status = SSLVerifyStatus::Accepted;
        }
        // An accepted peer has no problems to show. The two cases below also let the connection go
        // on but keep what was found.
        verify->problemText.clear();
        verify->problems = 0;
        return true;
    }
    if (verify->verifyMode == SSLVerifyMode::ReportOnly) {
        verify->status = SSLVerifyStatus::AcceptedReportOnly;
        return true;
    }
    // Asked last, so that the record is filled in either way. A refusal leaves the status at
    // Checking.
    if (verifyDisabled == 0) {
        return false;
    }
    Warning(
        "%s: Certificate verification is disabled, so connection will proceed despite the error\n",
        __func__);
    verify->status = SSLVerifyStatus::AcceptedUnverified;
    return true;
}

// ---- Names -----------------------------------------------------------------------------------

bool SSLMatchHostName(std::string_view pattern, std::string_view hostName) {
    // A star may only be the whole first label: "*.host.test" is considered, "*host.test" and "*"
    // alone are refused.
    if (pattern.starts_with('*')) {
        if (!pattern.starts_with("*.")) {
            return false;
        }
        pattern.remove_prefix(2);
        // Drops the first label with its dot: in "a.host.test" the dot is at 1, so 2 characters go
        // and "host.test" is left to compare. "localhost" has no dot, so min(npos, 8) + 1 = 9
        // removes everything. For an empty name size() - 1 wraps around to npos, and adding 1
        // gives 0, so nothing is removed.
        hostName.remove_prefix(std::min(hostName.find('.'), hostName.size() - 1) + 1);
    }
    // Refuses a star anywhere else, as in "a.*.test", even if the host name has the same text. The
    // colon admits IPv6 addresses.
    auto isAllowed = [](char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') ||
               c == '-' || c == '.' || c == ':';
    };
    // An empty pattern matches nothing, not even an empty host name. A certificate without a
    // common name relies on that.
    return !pattern.empty() && EqualsNoCase(pattern, hostName) &&
           std::ranges::all_of(pattern, isAllowed);
}

std::optional<std::string> SSLCommonName(X509* certificate) {
    X509_NAME* subject = X509_get_subject_nameFn(certificate);
    // Searching from -1 starts at the first entry, so of several common names the first one
    // counts.
    int index = X509_NAME_get_index_by_NIDFn(subject, NID_commonName, -1);
    if (index < 0) {
        return std::nullopt;
    }
    ASN1_STRING* data = X509_NAME_ENTRY_get_dataFn(X509_NAME_get_entryFn(subject, index));
    if (data == nullptr) {
        return std::nullopt;
    }
    // Built with the stored length, so that a NUL inside the name stays visible to
    // SSL_MatchX509SubjectName.
    return std::string(reinterpret_cast<char*>(ASN1_STRING_dataFn(data)),
                       ASN1_STRING_lengthFn(data));
}

bool SSL_MatchX509SubjectName(X509* certificate, std::string_view hostName) {
    std::string name = SSLCommonName(certificate).value_or("");
    // Read as a C string, "host.test\0.other" would end after "host.test". The log shows the
    // length as well, because the printed name stops at the NUL.
    if (name.find('\0') != std::string::npos) {
        Warning(
            "%s: Certificate with embedded NUL in the CN rejected: CN is \"%s\", yet length is "
            "claimed as %u.\n",
            __func__, name.c_str(), static_cast<unsigned>(name.size()));
        return false;
    }
    return SSLMatchHostName(name, hostName);
}

// ---- Certificates ----------------------------------------------------------------------------

std::optional<std::string> SSL_GetCertThumbprint(X509* certificate) {
    // 20 bytes make 59 characters, colons included.
    return SSLCertDigestString(certificate, SSLThumbprintType::SHA1);
}

std::optional<std::string> SSL_GetContextCertThumbprint(SSL_CTX* context, SSLThumbprintType type) {
    RecLockScope lock(SSLStateLock());  // another thread may read the default one's anew
    // The certificate still belongs to the context, so the lock has to last until the digest is
    // done. A context without one gives none.
    X509* certificate = SSL_CTX_get0_certificateFn(context);
    return certificate != nullptr ? SSLCertDigestString(certificate, type) : std::nullopt;
}

std::optional<SSLDERCert> SSL_GetDERCert(X509* certificate) {
    std::optional<std::string> thumbprint = SSL_GetCertThumbprint(certificate);
    if (!thumbprint) {
        Warning("%s: SSL_GetCertThumbprint failed.\n", __func__);
        return std::nullopt;
    }
    SSLDERCert copy;
    copy.thumbprint = *thumbprint;
    // The first call only measures. A negative length, its sign of failure, becomes 0, and the
    // copy then has a thumbprint but no bytes.
    copy.der.resize(std::max(i2d_X509Fn(certificate, nullptr), 0));
    // The library moves this pointer past what it writes, so it gets a variable of its own.
    unsigned char* end = copy.der.data();
    if (!copy.der.empty()) {
        i2d_X509Fn(certificate, &end);
    }
    return copy;
}

bool SSL_DERCertToPEM(const uint8_t* der, size_t length, DynBuf* pem) {
    // The library moves the pointer it is given; that is this function's own copy, so the caller's
    // stays put.
    X509* certificate = d2i_X509Fn(nullptr, &der, static_cast<long>(length));
    if (certificate == nullptr) {
        Log("SSL Error: %lu. Unable to decode DER Cert to PEM Cert.\n", ERR_get_errorFn());
        return false;
    }
    bool done = false;
    BIO* stream = BIO_newFn(BIO_s_memFn());
    if (stream == nullptr) {
        Log("SSL Error: Unable to create memory BIO\n");
    } else if (PEM_write_bio_X509Fn(stream, certificate) != 1) {
        Log("SSL Error: Unable to write certificate\n");
    } else {
        char* text = nullptr;
        // Gives a pointer into the stream's own memory, so the text has to be appended before the
        // stream is freed.
        long size = BIO_ctrlFn(stream, BIO_CTRL_INFO, 0, &text);
        done = DynBuf_Append(pem, text, size);
        if (!done) {
            Log("DynBuf Error: Unable to append to the buffer\n");
        }
    }
    BIO_freeFn(stream);
    X509_freeFn(certificate);
    return done;
}

// ---- Validation by callback ------------------------------------------------------------------

void SSLFreeValidationState(void*, void* block, CRYPTO_EX_DATA*, int, long, void*) {
    // Frees a state whose callback never ran. After SSL_ValidateCertCb has answered the slot holds
    // null, which delete ignores.
    delete static_cast<ValidationState*>(block);
}

void SSL_SetCertValidationCallback(SSL_CTX* context, SSLValidateCertFn validate, void* userData) {
    X509_STORE* store = SSL_CTX_get_cert_storeFn(context);
    SSLAddSystemTrust(store);
    SSL_CTX_set_verifyFn(context, SSL_VERIFY_PEER, SSL_ValidateCertCb);
    // One state serves one verification: it starts without problems and is gone after the answer,
    // so a further handshake needs this call again to have the user asked. `userData` is handed
    // through untouched and has to live as long.
    SetValidationState(store, new ValidationState{validate, userData, 0});
}

// To be called from within the user's validation callback, as the state it insists on is deleted
// right after that returns. The result is 0 when nothing speaks against the certificate.
uint64_t SSL_GetCertErrors(X509_STORE_CTX* storeContext, X509* certificate, const char* pemList,
                           const char* hostName, const char* expectedThumbprint) {
    ValidationState* state = ValidationStateOf(storeContext);
    VERIFY(state != nullptr);
    if (verifyDisabled != 0) {
        return 0;
    }
    std::string_view expected = expectedThumbprint != nullptr ? expectedThumbprint : "";
    // Computed even when none is expected, then as SHA-1, and compared further down.
    std::optional<std::string> thumbprint =
        SSLCertDigestString(certificate, ThumbprintTypeByLength(expected.size()));
    VERIFY(thumbprint);

    uint64_t problems = 0;
    long version = X509_get_versionFn(certificate);
    // Stored counting from 0, so 2 is version 3; the message gives both numbers.
    if (version != 2) {
        Warning("%s: X509 certificate for '%s' has version %ld (0x%lx)\n", __func__, hostName,
                version + 1, version);
        problems |= SSL_PROBLEM_VERSION;
    }
    problems |= SSLCheckKeySizeAndAlgorithm(certificate, hostName);
    // The expected thumbprint outweighs everything, including the version and key problems just
    // found. Those were still logged, which is why this test comes after them.
    if (!expected.empty() && EqualsNoCase(expected, *thumbprint)) {
        return 0;
    }
    if (IsSelfSigned(certificate)) {
        problems |= SSL_PROBLEM_SELF_SIGNED;
    }
    problems |= SSLCheckIntermediates(storeContext);
    if (!AllowsServerAuth(certificate)) {
        problems |= SSL_PROBLEM_USAGE;
    }
    if (!MatchesHost(certificate, hostName)) {
        problems |= SSL_PROBLEM_HOST_NAME;
    }
    if (pemList != nullptr) {
        // With a list, its verdict replaces the library's: what the first verification found
        // against the context's store, such as an unknown issuer, is left out.
        return problems | SSLVerifyAgainstCertList(pemList, certificate, storeContext);
    }
    if (state->problems != 0) {
        Log("%s: OpenSSL internal validation failed! state->errors is %lu\n", __func__,
            state->problems);
    }
    return problems | state->problems;
}
