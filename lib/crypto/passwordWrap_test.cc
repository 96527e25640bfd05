/*
 * Checks the derivation of keys from passwords, then the wrapped text that is built on it. The
 * derivation tests pass in a salt or have one drawn, and compare the resulting bytes. The wrapping
 * tests first send data through both calls, then put a text together by hand from a derived key
 * and encrypted data, and change one entry at a time to see which error comes back.
 */
#include "lib/crypto/passwordWrap.h"

#include "lib/crypto/cryptoDict.h"
#include "lib/crypto/pass2Key.h"
#include "lib/crypto/testing/cryptoTest.h"

namespace {

// RFC 6070 and RFC 7914, cut to the size of AES-128 keys.
TEST(CryptoPass2Key, KnownAnswers) {
    const struct {
        const char* name;
        int rounds;
        std::string password;
        std::string salt;
        // In lower case, as ToHex writes it; 32 digits are the 16 bytes of an AES-128 key.
        const char* bytes;
    } kCases[] = {
        {"PBKDF2-HMAC-SHA-1", 1, "password", "salt", "0c11cdaab8fcfbcbab7245b3d2962834"},
        {"PBKDF2-HMAC-SHA-1", 4096, "password", "salt", "4b2168dee91ae4fd37aa9b734abf93e5"},
        {"PBKDF2-HMAC-SHA-256", 1, "passwd", "salt", "554dd37fe6a9693b2cee02541a3cf978"},
    };
    for (const auto& c : kCases) {
        const CryptoPass2Key* derivation;
        ASSERT_EQ(CryptoPass2Key_FromString(c.name, &derivation), CryptoError::Success);
        // A salt that isn't empty is used as it is, which makes the result repeatable.
        SecretBytes salt(c.salt.begin(), c.salt.end());
        SecretBytes bytes;
        EXPECT_EQ(CryptoPass2Key_Compute(derivation, Cipher("AES-128"), c.rounds, c.password, &salt,
                                         &bytes),
                  CryptoError::Success);
        EXPECT_EQ(ToHex(bytes), c.bytes);
    }
}

TEST(CryptoPass2Key, DrawsSalt) {
    const CryptoPass2Key* derivation = CryptoPass2Key_PBKDF2_HMAC_SHA_1;
    SecretBytes salt, first, second;
    // Zero rounds is an error that must leave the salt empty: the next call relies on this to draw
    // one.
    EXPECT_EQ(CryptoPass2Key_Compute(derivation, Cipher("AES-256"), 0, "password", &salt, &first),
              CryptoError::Failed);
    EXPECT_TRUE(salt.empty() && first.empty());
    EXPECT_EQ(CryptoPass2Key_Compute(derivation, Cipher("AES-256"), 2, "password", &salt, &first),
              CryptoError::Success);
    EXPECT_EQ(salt.size(), 8u);
    EXPECT_EQ(first.size(), 32u);
    // The salt now holds the 8 bytes drawn before, so this call has to arrive at the same key.
    EXPECT_EQ(CryptoPass2Key_Compute(derivation, Cipher("AES-256"), 2, "password", &salt, &second),
              CryptoError::Success);
    EXPECT_EQ(first, second);
}

// Machines keep this text.
TEST(CryptoPass2Key, RestrictionsPasswordStaysTheSame) {
    SecretText hash;
    EXPECT_EQ(CryptoPass2Key_HashRestrictionsPassword("password", &hash), CryptoError::Success);
    EXPECT_EQ(hash, "HSuvQAH9K6o5ZCGBOgRMqA==");
}

TEST(PasswordWrap, RoundTrips) {
    SecretText text, other;
    const std::span<const uint8_t> data = Secret_AsBytes("some data");
    ASSERT_EQ(Crypto_PasswordWrapData("pass", data, &text), CryptoError::Success);
    ASSERT_EQ(Crypto_PasswordWrapData("pass", data, &other), CryptoError::Success);
    // Password and data are the same, but each call draws its own salt.
    EXPECT_FALSE(text == other);
    SecretBytes read;
    EXPECT_EQ(Crypto_PasswordUnwrapData("pass", text, &read), CryptoError::Success);
    EXPECT_EQ(Secret_AsText(read), "some data");
    // `read` still holds the data of the last call, so this also shows that a failed call clears
    // it.
    EXPECT_EQ(Crypto_PasswordUnwrapData("", text, &read), CryptoError::BadPassword);
    EXPECT_TRUE(read.empty());
}

// The text decides about the algorithms, and the first wrong parameter about the error.
TEST(PasswordWrap, FollowsTheText) {
    // The algorithms and rounds differ from those that Crypto_PasswordWrapData uses, so unwrapping
    // succeeds only if it takes them from the text.
    SecretBytes salt = {1, 2, 3};
    std::unique_ptr<CryptoKey> key;
    const CryptoPass2Key* derivation;
    ASSERT_EQ(CryptoPass2Key_FromString("PBKDF2-HMAC-SHA-256", &derivation), CryptoError::Success);
    ASSERT_EQ(CryptoPass2Key_ComputeKey(derivation, Cipher("AES-256"), 7, "pass", &salt, &key),
              CryptoError::Success);
    SecretBytes encrypted;
    ASSERT_EQ(CryptoKey_EncryptWithMAC(key.get(), KeyedHash("HMAC-SHA-256"),
                                       Secret_AsBytes("some data"), &encrypted),
              CryptoError::Success);
    CryptoDict good;
    CryptoDict_Set(&good, "pass2key", "PBKDF2-HMAC-SHA-256");
    CryptoDict_Set(&good, "cipher", "AES-256");
    CryptoDict_SetUint(&good, "rounds", 7);
    CryptoDict_SetBase64(&good, "salt", salt);
    CryptoDict_Set(&good, "mac", "HMAC-SHA-256");
    CryptoDict_SetBase64(&good, "data", encrypted);

    // Each row changes one entry of the good text. 4294967303 is 2^32 + 7: cut to 32 bits it would
    // be the right count of 7 and decrypt. Without the cipher the data is gone too, yet the
    // cipher's error must win, as it is read first. Another known MAC or other valid base64 passes
    // the reading and fails only in the decryption.
    const struct {
        const char* name;
        const char* value;  // null removes it, and "data" with it
        CryptoError error;
    } kCases[] = {
        {"pass2key", "PBKDF2-HMAC-SHA-256", CryptoError::Success},
        {"pass2key", "none", CryptoError::UnknownAlgorithm},
        {"cipher", nullptr, CryptoError::UnknownAlgorithm},
        {"rounds", "0", CryptoError::Failed},
        {"rounds", "4294967303", CryptoError::Failed},
        {"rounds", "2147483647", CryptoError::Failed},  // would take half an hour
        {"rounds", "x", CryptoError::Failed},
        {"salt", nullptr, CryptoError::NameNotFound},
        {"mac", "HMAC-SHA-1", CryptoError::BadPassword},
        {"data", "AAAA", CryptoError::BadPassword},
    };
    for (const auto& c : kCases) {
        CryptoDict dict = good;
        CryptoDict_Set(&dict, c.name, c.value ? c.value : "");
        if (c.value == nullptr) {
            std::erase_if(dict.entries,
                          [&](const auto& e) { return e.name == c.name || e.name == "data"; });
        }
        SecretBytes read;
        EXPECT_EQ(Crypto_PasswordUnwrapData(
                      "pass", CryptoDict_Write(dict, CryptoDictForm::SingleLine), &read),
                  c.error)
            << c.name << "=" << (c.value ? c.value : "");
        EXPECT_EQ(Secret_AsText(read), c.error == CryptoError::Success ? "some data" : "");
    }
}

}  // namespace
