// Finds OpenSSL and fills the table of its functions.
#include "lib/ssl/openssl.h"

#include <dlfcn.h>

#include <optional>
#include <string>

#include "lib/log/log.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/misc/host/id.h"
#include "lib/misc/posix.h"
#include "lib/panic/panic.h"
#include "lib/string/str.h"

// openssl.def is included three times here, each time with other meanings for its rows: first to
// define the variables, then to list the symbols to look up, and last to set the adapters. Being
// constinit, the variables are null before any constructor runs, so even a call from a static
// initialiser ends with the function's name instead of a jump to nowhere.
#define SSL_FUNCTION(name) constinit OpenSSLFunction<decltype(::name)> name##Fn{nullptr, #name};
#define ADAPTER(name, signature, ...) constinit OpenSSLFunction<signature> name##Fn{nullptr, #name};
#define CRYPTO_FUNCTION(name) constinit OpenSSLFunction<decltype(::name)> name##Fn{nullptr, #name};
#include "lib/ssl/openssl.def"
#undef SSL_FUNCTION
#undef CRYPTO_FUNCTION
#undef ADAPTER

namespace {

constexpr char kCryptoName[] = "libcrypto.so.3";
constexpr char kSslName[] = "libssl.so.3";
// In the form of OpenSSL_version_num, whose top digit is the major version: 3.0.0.
constexpr unsigned long kOldestVersion = 0x30000000;

struct Libraries {
    void* crypto = nullptr;
    void* ssl = nullptr;
};

// Never returns null. The first dlerror discards an older error, so that the second one speaks of
// this dlsym alone.
void* Resolve(void* library, const char* symbol) {
    dlerror();
    void* function = dlsym(library, symbol);
    const char* problem = dlerror();
    if (problem != nullptr || function == nullptr) {
        Panic("DLSYM: Failed to resolve %s: %s\n", symbol, problem ? problem : "null");
    }
    return function;
}

// `sslPath` names libssl; libcrypto is the one that libssl itself gets: the process has room for
// one only, and the loader knows it by its plain name once it is there.
bool Open(const std::string& cryptoPath, const std::string& sslPath, Libraries* libraries) {
    void* crypto = Posix_Dlopen(kCryptoName, RTLD_NOW | RTLD_LOCAL);
    if (crypto == nullptr) {
        crypto = Posix_Dlopen(cryptoPath.c_str(), RTLD_NOW | RTLD_LOCAL);
    }
    if (crypto == nullptr) {
        return false;
    }
    // Called through a local pointer, because the table isn't filled yet. A library that is too
    // old ends the process here; the search doesn't go on to the next place.
    auto version = reinterpret_cast<unsigned long (*)()>(Resolve(crypto, "OpenSSL_version_num"))();
    if (version < kOldestVersion) {
        Panic("OpenSSL library is older than our library (%lX < %lX)\n", version, kOldestVersion);
    }
    void* ssl = Posix_Dlopen(sslPath.c_str(), RTLD_NOW | RTLD_LOCAL);
    if (ssl == nullptr) {
        // Gives back this attempt's reference, so that the next place starts afresh. `libraries`
        // is written only when both are open.
        dlclose(crypto);
        return false;
    }
    *libraries = {crypto, ssl};
    return true;
}

// Beside the program or library at `path`, and in the tree that developers have there.
bool SSLOpenLibrariesDerived(const std::string& path, Libraries* libraries) {
    // The slash is kept: "/opt/x/program" gives "/opt/x/", and "/program" gives "/".
    size_t slash = path.rfind('/');
    if (slash == std::string::npos) {
        Warning("%s: Valid path not specified (%s).\n", __func__, path.c_str());
        return false;
    }
    std::string directory = path.substr(0, slash) + "/";
    std::string tree = directory + "libdir/lib/";
    // In the tree each library lies in a directory of its own name, as in
    // libdir/lib/libssl.so.3/libssl.so.3.
    return Open(directory + kCryptoName, directory + kSslName, libraries) ||
           Open(tree + kCryptoName + "/" + kCryptoName, tree + kSslName + "/" + kSslName,
                libraries);
}

bool SSLLoadSharedLibraries(const std::string& libraryDirectory, Libraries* libraries) {
    if (Open(kCryptoName, kSslName, libraries)) {
        return true;
    }
    // Who starts a set-uid program chooses the directory from which it runs.
    if (!Id_IsSetUGid()) {
        // The address of a function in this source finds the module that contains it, which may be
        // a shared library and not the program. A relative path is passed over, as it would depend
        // on the current directory.
        auto own = Hostinfo_GetLibraryPath(reinterpret_cast<const void*>(&OpenSSL_Load));
        if (own && own->starts_with('/') && SSLOpenLibrariesDerived(*own, libraries)) {
            return true;
        }
        auto program = Hostinfo_GetModulePath(HostinfoPrivilege::Root);
        if (program && SSLOpenLibrariesDerived(*program, libraries)) {
            return true;
        }
    }
    const char* directory = libraryDirectory.c_str();
    // With "/usr/lib/zorvan" the first try for libssl is
    // /usr/lib/zorvan/lib/libssl.so.3-x86-64/libssl.so.3 and the last is
    // /usr/lib/zorvan/libssl.so.3. The name is passed twice for the longer formats; the shorter
    // ones ignore the surplus argument.
    for (const char* format : {"%s/lib/%s-x86-64/%s", "%s/lib/%s/%s", "%s/lib/%s", "%s/%s"}) {
        auto path = [=](const char* name) {
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wformat-nonliteral"
#pragma GCC diagnostic ignored "-Wformat-security"
            return Str_AsprintfOrPanic(format, directory, name, name);
#pragma GCC diagnostic pop
        };
        if (Open(path(kCryptoName), path(kSslName), libraries)) {
            return true;
        }
    }
    return false;
}

}  // namespace

void OpenSSL_PanicUninitialized(const char* name) {
    Panic("SSL wrapper: invoked uninitialized function %s!\n", name);
}

// The handles are dropped without dlclose, which keeps the functions in the table valid.
void OpenSSL_Load(const char* libraryDirectory) {
    Libraries libraries;
    if (!SSLLoadSharedLibraries(libraryDirectory, &libraries)) {
        Panic("%s: Failed to load OpenSSL libraries. libdir is %s\n", "SSLLoadSharedLibraries",
              libraryDirectory);
    }

    struct Row {
        void** function;
        void* library;
        const char* symbol;  // the newer name where the headers give one
    };
// The extra step lets the preprocessor replace `name` before it becomes text. Where a header
// defines an old name as a newer one, the lookup uses the newer, while the `#name` in the variable
// keeps the old one for messages.
#define SYMBOL_TEXT(symbol) #symbol
#define SSL_FUNCTION(name) \
    {reinterpret_cast<void**>(&name##Fn.function), libraries.ssl, SYMBOL_TEXT(name)},
#define CRYPTO_FUNCTION(name) \
    {reinterpret_cast<void**>(&name##Fn.function), libraries.crypto, SYMBOL_TEXT(name)},
// Adapters are no symbols of the libraries, so they get no row.
#define ADAPTER(name, signature, ...)
    const Row rows[] = {
#include "lib/ssl/openssl.def"
    };
#undef SSL_FUNCTION
#undef CRYPTO_FUNCTION
#undef ADAPTER
    // Everything is looked up at once, so a missing function shows at the start and not at its
    // first use.
    for (const Row& row : rows) {
        *row.function = Resolve(row.library, row.symbol);
    }

#define SSL_FUNCTION(name)
#define CRYPTO_FUNCTION(name)
// The variadic part lets the expression of an adapter contain commas.
#define ADAPTER(name, signature, ...) name##Fn.function = __VA_ARGS__;
#include "lib/ssl/openssl.def"
}
