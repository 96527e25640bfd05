// The functions of OpenSSL, which the process loads at run time and doesn't link.
//
// Each function is called through the variable of its name with the suffix `Fn`:
//
//     SSL_Init(nullptr, nullptr, nullptr);
//     int got = SSL_readFn(session, buffer, size);
//
// Calls before SSL_Init (lib/ssl/ssl.h) end the process with the function's name. The variables are
// set once and stay set after SSL_Exit. openssl.def lists the functions: a function that isn't
// there yet needs a row, nothing else.
//
// Types and constants are those of the library's headers, which this header includes. Their macros
// and inline functions that call the library (BIO_get_mem_data, sk_X509_num, OPENSSL_malloc) must
// not be used: write what they stand for with the variables. ERR_GET_REASON and its like are
// harmless.
//
// The library is version 3: contexts of ciphers, digests and keyed hashes are opaque and made by
// EVP_CIPHER_CTX_newFn and its like; old algorithms (DES with one key, Blowfish, RC4, MD4) need the
// provider "legacy" (OSSL_PROVIDER_loadFn) beside "default".
#pragma once

#ifndef OPENSSL_SUPPRESS_DEPRECATED
#define OPENSSL_SUPPRESS_DEPRECATED
#endif
#include <openssl/aes.h>
#include <openssl/bio.h>
#include <openssl/bn.h>
#include <openssl/conf.h>
#include <openssl/crypto.h>
#include <openssl/des.h>
#include <openssl/dh.h>
#include <openssl/dsa.h>
#include <openssl/ec.h>
#include <openssl/engine.h>
#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <openssl/http.h>
#include <openssl/md4.h>
#include <openssl/md5.h>
#include <openssl/ocsp.h>
#include <openssl/pem.h>
#include <openssl/pkcs12.h>
#include <openssl/pkcs7.h>
#include <openssl/provider.h>
#include <openssl/rand.h>
#include <openssl/rsa.h>
#include <openssl/sha.h>
#include <openssl/ssl.h>
#include <openssl/ui.h>
#include <openssl/x509.h>
#include <openssl/x509v3.h>

[[noreturn]] void OpenSSL_PanicUninitialized(const char* name);

template <typename Signature>
struct OpenSSLFunction;

template <typename Result, typename... Arguments>
struct OpenSSLFunction<Result(Arguments...)> {
    Result (*function)(Arguments...);  // null until SSL_Init; also what callbacks are given
    const char* name;

    Result operator()(Arguments... arguments) const {
        if (function == nullptr) [[unlikely]] {
            OpenSSL_PanicUninitialized(name);
        }
        return function(arguments...);
    }
};

// Types that only older headers have.
using CryptoLockingCallback = void(int mode, int index, const char* file, int line);
using CryptoAddLockCallback = int(int* counter, int amount, int type, const char* file, int line);
using NewExIndex = int(long, void*, CRYPTO_EX_new*, CRYPTO_EX_dup*, CRYPTO_EX_free*);

// Sources that saw one of the headers before this one would be warned of old functions.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wdeprecated-declarations"
#define SSL_FUNCTION(name) extern OpenSSLFunction<decltype(::name)> name##Fn;
#define CRYPTO_FUNCTION(name) extern OpenSSLFunction<decltype(::name)> name##Fn;
#define ADAPTER(name, signature, ...) extern OpenSSLFunction<signature> name##Fn;
#include "lib/ssl/openssl.def"
#undef SSL_FUNCTION
#undef CRYPTO_FUNCTION
#undef ADAPTER
#pragma GCC diagnostic pop

// Sets the variables. Looks for the libraries where the dynamic loader does, then beside the
// program, then below `libraryDirectory`. Ends the process when they aren't found, are older than
// version 3 or lack a function. For SSL_Init, which calls it once.
void OpenSSL_Load(const char* libraryDirectory);
