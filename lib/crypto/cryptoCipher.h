// The ciphers that keys can be made for.
//
//     "AES-128", "AES-192", "AES-256"   symmetric: single blocks and CBC
//     "XTS-AES-256"                     symmetric: the same with the first half of the key, and XTS
//     "RSA-2048", "RSA-4096"            asymmetric: encryption and signatures
//     "DSA-1024"                        asymmetric: signatures
//
// A cipher is a constant of the process: compare pointers.
#pragma once

#include <cstddef>
#include <string_view>

#include "lib/crypto/cryptoError.h"

struct CryptoCipher;

enum class CryptoCipherType : int { Symmetric = 1, Asymmetric = 2 };
enum class CryptoDirection : int { Decrypt = 0, Encrypt = 1 };

// What is encrypted without a choice of its own.
constexpr char CRYPTO_DEFAULT_CIPHER[] = "AES-128";

// The exact name. UnknownAlgorithm otherwise, and `*cipher` is null.
CryptoError CryptoCipher_FromString(std::string_view name, const CryptoCipher** cipher);
const char* CryptoCipher_GetName(const CryptoCipher* cipher);
CryptoCipherType CryptoCipher_GetType(const CryptoCipher* cipher);
// In bytes: also the size of initialisation vectors and tweaks. SIZE_MAX for asymmetric ciphers.
size_t CryptoCipher_GetBlockSize(const CryptoCipher* cipher);
// In bytes: of a symmetric key, of RSA's modulus, of DSA's prime.
size_t CryptoCipher_GetKeySize(const CryptoCipher* cipher);
bool CryptoCipher_IsXTS(const CryptoCipher* cipher);
