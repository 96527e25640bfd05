// Keys from passwords: "PBKDF2-HMAC-SHA-1" and "PBKDF2-HMAC-SHA-256" (RFC 2898).
//
// A derivation is a constant of the process. Rounds make guessing slow, and the call too: 10,000
// take milliseconds. Thread-safe.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "lib/crypto/cryptoCipher.h"
#include "lib/crypto/cryptoError.h"
#include "lib/crypto/cryptoKey.h"
#include "lib/misc/secret.h"

struct CryptoPass2Key;

extern const CryptoPass2Key* const CryptoPass2Key_PBKDF2_HMAC_SHA_1;

// The exact name. UnknownAlgorithm otherwise, and `*pass2Key` is null.
CryptoError CryptoPass2Key_FromString(std::string_view name, const CryptoPass2Key** pass2Key);
const char* CryptoPass2Key_ToString(const CryptoPass2Key* pass2Key);

// As many bytes as the cipher's keys have. An empty `salt` is filled with 8 random bytes, which
// whoever wants to derive the same key again must keep. Failed unless there are 1 to 1,000,000
// rounds.
CryptoError CryptoPass2Key_Compute(const CryptoPass2Key* pass2Key, const CryptoCipher* cipher,
                                   int64_t rounds, std::string_view password, SecretBytes* salt,
                                   SecretBytes* bytes);
// The same, as a key.
CryptoError CryptoPass2Key_ComputeKey(const CryptoPass2Key* pass2Key, const CryptoCipher* cipher,
                                      int64_t rounds, std::string_view password, SecretBytes* salt,
                                      std::unique_ptr<CryptoKey>* key);

// What stands for the password of a machine's restrictions wherever that is kept or compared:
// 24 characters, always the same for one password.
CryptoError CryptoPass2Key_HashRestrictionsPassword(std::string_view password, SecretText* hash);
