// Shorthands of this directory's tests and benchmarks.
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <string_view>
#include <vector>

#include "lib/crypto/cryptoCipher.h"
#include "lib/crypto/cryptoHash.h"
#include "lib/crypto/cryptoKey.h"
#include "lib/crypto/cryptoKeyedHash.h"

// Takes two digits at a time and drops an odd last one: "abc" gives the single byte 0xab.
inline std::vector<uint8_t> FromHex(std::string_view text) {
    std::vector<uint8_t> bytes;
    for (size_t i = 0; i + 1 < text.size(); i += 2) {
        bytes.push_back(static_cast<uint8_t>(stoul(std::string(text.substr(i, 2)), nullptr, 16)));
    }
    return bytes;
}

// Writes lower case, so the texts it is compared with have to be in lower case too.
inline std::string ToHex(std::span<const uint8_t> bytes) {
    static constexpr char kDigits[] = "0123456789abcdef";
    std::string text;
    for (uint8_t byte : bytes) {
        text += kDigits[byte >> 4];
        text += kDigits[byte & 15];
    }
    return text;
}

// EXPECT_EQ here and below, because ASSERT_EQ returns without a value and only compiles in
// functions that return void. The name is printed since a failure is reported at this line and not
// at the caller's.
inline const CryptoCipher* Cipher(const char* name) {
    const CryptoCipher* cipher;
    EXPECT_EQ(CryptoCipher_FromString(name, &cipher), CryptoError::Success) << name;
    return cipher;
}

inline const CryptoHash* Hash(const char* name) {
    const CryptoHash* hash;
    EXPECT_EQ(CryptoHash_FromString(name, &hash), CryptoError::Success) << name;
    return hash;
}

inline const CryptoKeyedHash* KeyedHash(const char* name) {
    const CryptoKeyedHash* keyedHash;
    EXPECT_EQ(CryptoKeyedHash_FromString(name, &keyedHash), CryptoError::Success) << name;
    return keyedHash;
}

// `hex` is the whole key at two digits a byte: 32 digits for AES-128.
inline std::unique_ptr<CryptoKey> Key(const char* cipher, std::string_view hex) {
    std::unique_ptr<CryptoKey> key;
    EXPECT_EQ(CryptoKey_Create(Cipher(cipher), FromHex(hex), &key), CryptoError::Success);
    return key;
}
