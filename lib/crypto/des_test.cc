/*
 * Checks the cipher against OpenSSL's DES on pseudo-random keys and blocks, and the stored key
 * schedule against fixed bytes. Mirrored turns a password into the key that OpenSSL expects, so
 * both sides start from the same bits. The stored form is also loaded back, and must be refused
 * when it is a byte short or has a bit that no schedule sets.
 */
#include "lib/crypto/des.h"

#define OPENSSL_SUPPRESS_DEPRECATED
#include <openssl/des.h>

#include "lib/crypto/testing/cryptoTest.h"

namespace {

DesBlock Block(uint64_t value) {
    DesBlock block;
    memcpy(block.data(), &value, sizeof value);
    return block;
}

// VNC's keys are those of the standard with mirrored bytes.
DesBlock Mirrored(std::string_view password) {
    DesBlock key = {};
    for (size_t i = 0; i < password.size(); i++) {
        for (int bit = 0; bit < 8; bit++) {
            key[i] |= (password[i] >> bit & 1) << (7 - bit);
        }
    }
    return key;
}

// Against another implementation.
TEST(Des, EncryptsAsTheLibraryDoes) {
    uint64_t random = 0x123456789abcdef1;
    for (int i = 0; i < 500; i++) {
        // Unsigned overflow wraps, so the fixed start gives the same 500 pairs in each run.
        random = random * 6364136223846793005 + 1442695040888963407;
        const DesBlock keyBytes = Block(random);
        const std::string password(keyBytes.begin(), keyBytes.end());
        random = random * 6364136223846793005 + 1442695040888963407;
        DesBlock plain = Block(random);

        DesBlock key = Mirrored(password);
        DES_key_schedule schedule;
        // Unchecked, as random keys seldom have the odd parity that the checking variant demands.
        DES_set_key_unchecked(reinterpret_cast<const_DES_cblock*>(key.data()), &schedule);
        DesBlock expected;
        DES_ecb_encrypt(reinterpret_cast<const_DES_cblock*>(plain.data()),
                        reinterpret_cast<DES_cblock*>(expected.data()), &schedule, DES_ENCRYPT);

        const DesBlock encrypted = Des_CryptBlock(Des_SetKey(password, DesMode::Encrypt), plain);
        ASSERT_EQ(encrypted, expected);
        ASSERT_EQ(Des_CryptBlock(Des_SetKey(password, DesMode::Decrypt), encrypted), plain);
    }
}

TEST(Des, StoredSchedule) {
    const DesKeySchedule schedule = Des_SetKey("secret", DesMode::Encrypt);
    SecretBytes stored = Des_CopyKeySchedule(schedule);
    EXPECT_EQ(stored.size(), 128u);
    EXPECT_EQ(ToHex(std::span(stored).first(16)), "0a281801313b122c0a2e0c391b360106");
    // Two zeros typed out equal the filling of "secret" to 8 bytes, and "more" lies beyond the
    // key.
    EXPECT_EQ(stored, Des_CopyKeySchedule(
                          Des_SetKey(std::string_view("secret\0\0more", 12), DesMode::Encrypt)));
    const std::optional<DesKeySchedule> loaded = Des_UseKeySchedule(stored);
    ASSERT_TRUE(loaded);
    const DesBlock plain = Block(42);
    EXPECT_EQ(Des_CryptBlock(*loaded, plain), Des_CryptBlock(schedule, plain));

    EXPECT_FALSE(Des_UseKeySchedule(std::span(stored).first(127)));
    // Byte 9 belongs to word 2 and the bit becomes bit 14, just above a 6-bit piece.
    stored[9] |= 0x40;
    EXPECT_FALSE(Des_UseKeySchedule(stored));
}

}  // namespace
