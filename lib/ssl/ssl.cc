// The TLS library's start and end, and its contexts.
#include "lib/ssl/ssl.h"

#include <signal.h>
#include <strings.h>

#include <algorithm>
#include <atomic>

#include "lib/config/preference.h"
#include "lib/log/log.h"
#include "lib/misc/host/id.h"
#include "lib/panic/panic.h"
#include "lib/ssl/sslInt.h"

namespace {

constexpr char kCertificateFile[] = "/etc/zorvan/ssl/rui.crt";
constexpr char kKeyFile[] = "/etc/zorvan/ssl/rui.key";

// The starting point of SSLProtocolOptions, which clears the bit of each protocol that is named.
constexpr uint64_t kAllProtocolsOff =
    SSL_OP_NO_SSLv3 | SSL_OP_NO_TLSv1 | SSL_OP_NO_TLSv1_1 | SSL_OP_NO_TLSv1_2 | SSL_OP_NO_TLSv1_3;

// Guarded by the state lock, but for `initialised`, which is tested before it.
struct {
    // Becomes true as the last step of SSL_Init, so whoever sees it without the lock finds the
    // default context ready.
    std::atomic<bool> initialised = false;
    bool loaded = false;  // the library and the indices, which stay for the life of the process
    // May be set before the library is loaded; SSL_Init then acts on it. It is never cleared, so
    // it also holds after SSL_Exit and a new start.
    bool fipsRequested = false;
    SSL_CTX* defaultContext = nullptr;
    std::atomic<bool> hostTrusted = false;  // the default context knows the host's authorities
    int verifyParamIndex = -1;              // of sessions: their SSLVerifyParam
    int validationStateIndex = -1;  // of certificate stores: see SSL_SetCertValidationCallback
} state;

// Set before there are other threads.
struct {
    // Only the pointers are kept, so the texts must live until SSL_Init uses them.
    SSLPathResolver resolver = nullptr;
    const char* defaultDirectory = nullptr;
    const char* key = nullptr;
} startupPaths;

std::string PreferenceOr(const char* defaultValue, const char* key) {
    return Preference_GetString(defaultValue, key).value_or(defaultValue);
}

// Each is read once.
const std::string& CipherList() {
    // The static's initialiser runs once, even with several threads. A preference that changes
    // later has no effect, not even after SSL_Exit and another SSL_Init.
    static const std::string list = [] {
        std::string value = PreferenceOr(
            "!aNULL:kECDH+AESGCM:ECDH+AESGCM:RSA+AESGCM:kECDH+AES:ECDH+AES:RSA+AES", "tls.ciphers");
        Log("lib/ssl: cipher list %s\n", value.c_str());
        return value;
    }();
    return list;
}

uint64_t ProtocolOptions() {
    // With the default "tls1.2" all the bits that switch protocols off stay set but
    // SSL_OP_NO_TLSv1_2.
    static const uint64_t options = [] {
        std::string list = PreferenceOr("tls1.2", "tls.protocols");
        Log("lib/ssl: protocol list %s\n", list.c_str());
        uint64_t bits = SSLProtocolOptions(list);
        Log("lib/ssl: protocol list %s (openssl flags %#lx)\n", list.c_str(), bits);
        return bits;
    }();
    return options;
}

// For the log only: the library negotiates the curve.
void LogCurveList() {
    static const bool logged = [] {
        Log("lib/ssl: curves list %s\n", PreferenceOr("prime256v1", "tls.curves").c_str());
        return true;
    }();
    (void)logged;
}

// Only approved algorithms from here on, for every user of the library. The provider "base" reads
// and writes keys, which the approved ones come without.
bool ProvideFIPS() {
    // Null means the library's default context, the one that the rest of the process uses too.
    // "base" isn't tried when "fips" can't be loaded.
    return OSSL_PROVIDER_loadFn(nullptr, "fips") != nullptr &&
           OSSL_PROVIDER_loadFn(nullptr, "base") != nullptr;
}

// The caller owns the result, which is never null. It needs a loaded library but doesn't call
// SSL_Init itself, since SSL_Init builds the default context with it.
SSL_CTX* NewContext() {
    // This method negotiates the version; the options below narrow it to the protocols in the
    // preferences.
    SSL_CTX* context = SSL_CTX_newFn(SSLv23_methodFn());
    if (context == nullptr) {
        SSLPrintErrors(LOG_LEVEL_WARNING);
        Panic("Error Starting Up Default SSL context\n");
    }
    // Without tickets here and without the session cache below, no session is resumed and each
    // connection makes a full handshake.
    SSL_CTX_set_optionsFn(context, ProtocolOptions() | SSL_OP_CIPHER_SERVER_PREFERENCE |
                                       SSL_OP_SINGLE_DH_USE | SSL_OP_SINGLE_ECDH_USE |
                                       SSL_OP_NO_COMPRESSION | SSL_OP_NO_TICKET |
                                       SSL_OP_DONT_INSERT_EMPTY_FRAGMENTS);
    constexpr uint64_t kOldProtocolsOff = SSL_OP_NO_SSLv3 | SSL_OP_NO_TLSv1 | SSL_OP_NO_TLSv1_1;
    // True when at least one of the three old protocols is allowed. "tls1.1,tls1.2" leaves
    // SSL_OP_NO_TLSv1_1 clear and comes in here; the default "tls1.2" has all three bits set and
    // doesn't.
    if ((ProtocolOptions() & kOldProtocolsOff) != kOldProtocolsOff) {
        // Otherwise the host's settings for the library forbid what the preferences allow.
        SSL_CTX_ctrlFn(context, SSL_CTRL_SET_MIN_PROTO_VERSION, 0, nullptr);
        SSL_CTX_set_security_levelFn(context, 0);
    }
    // A blocking read goes on after records without application data, instead of asking its caller
    // to try again.
    SSL_CTX_ctrlFn(context, SSL_CTRL_MODE, SSL_MODE_AUTO_RETRY, nullptr);
    SSL_CTX_ctrlFn(context, SSL_CTRL_SET_SESS_CACHE_MODE, SSL_SESS_CACHE_OFF, nullptr);
    // Closing a session neither sends a close alert nor waits for the peer's.
    SSL_CTX_set_quiet_shutdownFn(context, 1);
    // A list that the library refuses is logged, and the context is returned all the same.
    if (SSL_CTX_set_cipher_listFn(context, CipherList().c_str()) != 1) {
        SSLPrintErrors(LOG_LEVEL_WARNING);
    }
    SSL_CTX_set_tmp_dh_callbackFn(context, SSLTmpDHCallback);
    LogCurveList();
    return context;
}

// With the state lock.
void LoadLibrary(const std::string& libraryDirectory) {
    if (state.loaded) {
        return;
    }
    OpenSSL_Load(libraryDirectory.c_str());
    state.loaded = true;
    state.verifyParamIndex = SSL_get_ex_new_indexFn(0, nullptr, nullptr, nullptr, nullptr);
    // The callback runs when a store is freed, so the validation state goes with the store that it
    // is attached to.
    state.validationStateIndex = CRYPTO_get_ex_new_indexFn(
        CRYPTO_EX_INDEX_X509_STORE, 0, nullptr, nullptr, nullptr, SSLFreeValidationState);
    VERIFY(state.verifyParamIndex >= 0 && state.validationStateIndex >= 0);
}

// The library writes to sockets whose peer may have gone, without a way to say that no signal is
// wanted.
void IgnoreBrokenPipes() {
    struct sigaction action;
    // Only the default action, which would end the process, is replaced. A handler that the
    // program has installed stays.
    if (sigaction(SIGPIPE, nullptr, &action) == 0 && action.sa_handler == SIG_DFL) {
        action.sa_handler = SIG_IGN;
        sigaction(SIGPIPE, &action, nullptr);
    }
}

}  // namespace

// Created at first use, so it is available before SSL_Init. It is recursive: code that holds it
// may call functions here that take it again.
MXUserRecLock* SSLStateLock() {
    static MXUserRecLock* lock;
    return MXUser_GetOrCreateRecLock(&lock, "sslStateLock", 0xf0007085);
}

// ---- The library -----------------------------------------------------------------------------

void SSL_SetPathResolver(SSLPathResolver resolver, const char* defaultDirectory, const char* key) {
    startupPaths = {resolver, defaultDirectory, key};
}

void SSL_Init(SSLPathResolver resolver, const char* defaultDirectory, const char* key) {
    // The quick way out for the many calls that just make sure of the library; it takes no lock.
    if (state.initialised) {
        return;
    }
    // Three nulls mean the values of SSL_SetPathResolver. A single argument that isn't null makes
    // the call use its own three, without mixing.
    if (resolver == nullptr && defaultDirectory == nullptr && key == nullptr) {
        resolver = startupPaths.resolver;
        defaultDirectory = startupPaths.defaultDirectory;
        key = startupPaths.key;
    }
    Preference_Init();

    // The resolver reads the configuration, whose locks come before this one.
    const char* fallback = defaultDirectory != nullptr ? defaultDirectory : "/usr/lib/zorvan";
    std::string directory = fallback;
    if (resolver != nullptr) {
        // The resolver gets the directory as it was passed, which may be null. When it has no
        // answer, the fallback stays.
        directory = resolver(defaultDirectory, key).value_or(fallback);
    }
    RecLockScope lock(SSLStateLock());
    // Another thread may have finished the start while this one was reading preferences or waiting
    // for the lock.
    if (state.initialised) {
        return;
    }
    LoadLibrary(directory);
    SSL_library_initFn();
    SSL_load_error_stringsFn();
    // The host's configuration may have enabled approved algorithms already, and then there is
    // nothing to do. This comes before NewContext, so that the default context chooses its
    // algorithms under that rule.
    if (state.fipsRequested && !EVP_default_properties_is_fips_enabledFn(nullptr)) {
        if (!ProvideFIPS()) {
            Panic("SSL Error: FIPS APIs are not available.\n");
        }
        if (EVP_default_properties_enable_fipsFn(nullptr, 1) != 1) {
            SSLPrintErrors(LOG_LEVEL_INFO);
            Panic("SSL Error: Failed to enable FIPS mode.\n");
        }
    }
    OPENSSL_add_all_algorithms_noconfFn();
    RAND_statusFn();  // seeds the generator
    if (EVP_default_properties_is_fips_enabledFn(nullptr)) {
        Log("lib/ssl: OpenSSL using FIPS_drbg for RAND\n");
    } else {
        Log("lib/ssl: OpenSSL using RAND_SSLeay for RAND\n");
    }
    IgnoreBrokenPipes();
    state.defaultContext = NewContext();
    ENGINE_register_all_ciphersFn();
    ENGINE_register_all_digestsFn();
    // Whatever the steps above left in the error queue would otherwise be taken for the error of a
    // later call.
    ERR_clear_errorFn();
    // Must stay last: other threads test it without the lock and then use the default context.
    state.initialised = true;
}

// Starts aren't counted: one call ends the library however often SSL_Init was called. The next
// SSL_Init makes a new default context, whose store is without the host's authorities again; hence
// the reset of `hostTrusted`.
void SSL_Exit() {
    if (!state.initialised) {
        return;
    }
    RecLockScope lock(SSLStateLock());
    SSL_CTX_freeFn(state.defaultContext);
    state.defaultContext = nullptr;
    state.hostTrusted = false;
    SSLFreeDH();
    state.initialised = false;
}

bool SSL_IsInitialized() { return state.initialised; }

void SSLPrintErrors(int level) {
    // Each call removes the oldest error of this thread, and zero means that none is left. The
    // queue is empty afterwards.
    while (unsigned long code = ERR_get_errorFn()) {
        char text[256];
        ERR_error_string_nFn(code, text, sizeof text);
        Log_Level(level, "SSL Error: %s\n", text);
    }
}

// Before SSL_Init this just records the wish. Afterwards it switches at once, and a failure ends
// the process, so a return means that the mode is on or will be with the start.
void SSL_EnableFIPSMode() {
    RecLockScope lock(SSLStateLock());
    if (state.fipsRequested) {
        return;
    }
    if (state.initialised) {
        if (!ProvideFIPS()) {
            Panic("SSL Error: FIPS_mode_set is missing.\n");
        }
        if (EVP_default_properties_enable_fipsFn(nullptr, 1) != 1) {
            // Peeked at before SSLPrintErrors, which empties the queue.
            unsigned long code = ERR_peek_errorFn();
            SSLPrintErrors(LOG_LEVEL_INFO);
            Panic("SSL Error: FIPS_mode_set failed %lx.\n", code);
        }
    }
    state.fipsRequested = true;
}

bool SSL_IsFIPSMode() {
    // The test of `initialised` comes first because the call would end the process while the
    // library isn't loaded.
    return state.initialised && EVP_default_properties_is_fips_enabledFn(nullptr) == 1;
}

// Both indices are -1 until the library is loaded.
int SSL_GetVerifyParamIndex() { return state.verifyParamIndex; }
int SSLValidationStateIndex() { return state.validationStateIndex; }

// ---- Contexts --------------------------------------------------------------------------------

uint64_t SSLProtocolOptions(std::string_view protocols) {
    static constexpr struct {
        std::string_view name;
        uint64_t off;
    } kProtocols[] = {
        {"ssl3", SSL_OP_NO_SSLv3},
        {"tls1.0", SSL_OP_NO_TLSv1},
        {"tls1.1", SSL_OP_NO_TLSv1_1},
        {"tls1.2", SSL_OP_NO_TLSv1_2},
    };
    uint64_t options = kAllProtocolsOff;
    while (!protocols.empty()) {
        size_t end = std::min(protocols.find_first_of(", "), protocols.size());
        std::string_view token = protocols.substr(0, end);
        for (const auto& [name, off] : kProtocols) {
            // The lengths are compared first, since a token isn't terminated and a mere prefix
            // such as "tls1" mustn't match.
            if (token.size() == name.size() &&
                strncasecmp(token.data(), name.data(), name.size()) == 0) {
                options &= ~off;
            }
        }
        // The last token has no separator after it, and removing more than what is left would be
        // undefined.
        protocols.remove_prefix(std::min(end + 1, protocols.size()));
    }
    return options;
}

// The shared default context, which stays the library's. Unlike SSL_DefaultContext it doesn't read
// the host's authorities.
SSL_CTX* SSLServerContext() {
    SSL_Init(nullptr, nullptr, nullptr);
    return state.defaultContext;
}

// The host's authorities take some 20 ms to read, and many machines never need them.
SSL_CTX* SSL_DefaultContext() {
    SSL_CTX* context = SSLServerContext();
    if (!state.hostTrusted) {
        RecLockScope lock(SSLStateLock());
        // Tested again with the lock, so that two threads don't both fill the store. The flag is
        // set after the store is filled, so a thread that skips the lock finds the authorities
        // there.
        if (!state.hostTrusted) {
            SSLAddSystemTrust(SSL_CTX_get_cert_storeFn(context));
            state.hostTrusted = true;
        }
    }
    return context;
}

// The caller owns the context and frees it with SSL_FreeContext. It has the settings of the
// default one, but its store gets no authorities here.
SSL_CTX* SSL_NewDefaultContext() {
    SSL_Init(nullptr, nullptr, nullptr);
    return NewContext();
}

void SSL_FreeContext(SSL_CTX* context) {
    if (context != nullptr) {  // whose owner may never have loaded the library
        SSL_CTX_freeFn(context);
    }
}

bool SSL_LoadVerifyLocations(SSL_CTX* context, const char* file, const char* directory) {
    // Null stands for the default context, which gets the host's authorities first, so the given
    // locations add to them.
    return SSL_CTX_load_verify_locationsFn(context ? context : SSL_DefaultContext(), file,
                                           directory) == 1;
}

// A location that doesn't exist is none.
void SSLAddSystemTrust(X509_STORE* store) {
    // The store owns both lookups. The one for directories finds a certificate by the hash of its
    // subject when it is needed; the one for files loads a whole bundle at once.
    X509_LOOKUP* directories = X509_STORE_add_lookupFn(store, X509_LOOKUP_hash_dirFn());
    X509_LOOKUP* files = X509_STORE_add_lookupFn(store, X509_LOOKUP_fileFn());
    VERIFY(directories != nullptr && files != nullptr);
    auto addDirectory = [&](const char* path) {
        X509_LOOKUP_ctrlFn(directories, X509_L_ADD_DIR, path, X509_FILETYPE_PEM, nullptr);
    };
    auto addFile = [&](const char* path) {
        X509_LOOKUP_ctrlFn(files, X509_L_FILE_LOAD, path, X509_FILETYPE_PEM, nullptr);
    };
    // Distributions keep their authorities in different places, so all are tried and the results
    // ignored.
    addDirectory("/etc/ssl/certs");
    addFile("/etc/ssl/certs/ca-certificates.crt");
    addDirectory("/etc/pki/tls");
    addFile("/etc/pki/tls/certs/ca-bundle.crt");
    addFile("/etc/pki/tls/cert.pem");
    // Each missing place leaves an error in the queue, and SSL_get_error would blame a later,
    // healthy session for it.
    ERR_clear_errorFn();
}

void SSL_GetCertKeyFiles(std::string* certificatePath, std::string* keyPath) {
    if (certificatePath != nullptr) {
        *certificatePath = kCertificateFile;
    }
    if (keyPath != nullptr) {
        *keyPath = kKeyFile;
    }
}

bool SSL_LoadCertAndKey(SSL_CTX* context) {
    RecLockScope lock(SSLStateLock());  // the default context is shared
    // Declared after the lock, so it ends before the lock is released.
    RootScope root;
    // After a false result the context may already hold the certificate without its key.
    if (SSL_CTX_use_certificate_fileFn(context, kCertificateFile, SSL_FILETYPE_PEM) != 1 ||
        SSL_CTX_use_PrivateKey_fileFn(context, kKeyFile, SSL_FILETYPE_PEM) != 1) {
        SSLPrintErrors(LOG_LEVEL_WARNING);
        Warning("Error loading server certificate\n");
        return false;
    }
    // Both files can be readable and still not belong together; this compares the key with the
    // certificate's public key.
    if (SSL_CTX_check_private_keyFn(context) != 1) {
        SSLPrintErrors(LOG_LEVEL_WARNING);
        Warning("Error verifying server certificate\n");
        return false;
    }
    return true;
}

// Goes through SSLServerContext, so a server that only shows its certificate doesn't wait for the
// host's authorities.
bool SSL_LoadDefaultCertAndKey() { return SSL_LoadCertAndKey(SSLServerContext()); }
