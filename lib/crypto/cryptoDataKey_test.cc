/*
 * Checks data keys by fixed vectors, by a second computation with OpenSSL and by tampering. The
 * sector tests encrypt, compare with bytes obtained independently, then decrypt and expect the
 * plain text again. The record tests write one good record for each length and try it with another
 * number, other extra data, changed bytes and shorter sizes. The remaining tests cover keys and
 * vectors that must be refused, and sealed buffers. Each test makes its own data key or buffer, so
 * they can run in any order.
 */
#include "lib/crypto/cryptoDataKey.h"

#include <openssl/evp.h>

#include <numeric>

#include "lib/crypto/testing/cryptoTest.h"

namespace {

// The values wrap after 255, so 512 bytes are 00 to ff twice, which is the plain text of the XTS
// vector below.
std::vector<uint8_t> Counting(size_t size) {
    std::vector<uint8_t> bytes(size);
    std::iota(bytes.begin(), bytes.end(), 0);
    return bytes;
}

// IEEE 1619, vector 10.
TEST(CryptoDataKey, XTSSectors) {
    const std::unique_ptr<CryptoKey> key =
        Key("XTS-AES-256",
            "2718281828459045235360287471352662497757247093699959574966967627"
            "3141592653589793238462643383279502884197169399375105820974944592");
    // The vector has no effect on XTS sectors, but CryptoDataKey_Create returns null for fewer
    // than 16 bytes with any cipher.
    const auto dataKey = CryptoDataKey_Create(key.get(), Counting(16));
    const std::vector<uint8_t> plain = Counting(512);
    std::vector<uint8_t> data = plain;
    ASSERT_EQ(CryptoDataKey_CryptSector(CryptoDirection::Encrypt, dataKey.get(), 0xff, data.data(),
                                        data.data()),
              CryptoError::Success);
    // Only the first two blocks are compared with the published text. The rest of the sector is
    // covered by the decryption below alone.
    EXPECT_EQ(ToHex(std::span(data).first(32)),
              "1c3b3a102f770386e4836c99e370cf9bea00803f5e482357a4ae12d414a3e63b");
    EXPECT_EQ(CryptoDataKey_CryptSector(CryptoDirection::Decrypt, dataKey.get(), 0xff, data.data(),
                                        data.data()),
              CryptoError::Success);
    EXPECT_EQ(data, plain);
}

// Against the library itself, step by step.
TEST(CryptoDataKey, CBCSectors) {
    const std::vector<uint8_t> keyBytes = Counting(16);
    const std::unique_ptr<CryptoKey> key = Key("AES-128", ToHex(keyBytes));
    const std::vector<uint8_t> iv = FromHex("f0f1f2f3f4f5f6f7f8f9fafbfcfdfeff");
    const auto dataKey = CryptoDataKey_Create(key.get(), iv);
    const std::vector<uint8_t> plain(512, 0x42);
    // The sector number is combined by exclusive or, big-endian, with the first eight bytes. For
    // sector 1 only f7 ^ 01 = f6 changes; in the last case f0 ^ 01 = f1, f1 ^ 02 = f3 and so on up
    // to f7 ^ 08 = ff. The second half stays the same.
    const struct {
        uint64_t sector;
        const char* vector;  // before it is encrypted
    } kCases[] = {
        {0, "f0f1f2f3f4f5f6f7f8f9fafbfcfdfeff"},
        {1, "f0f1f2f3f4f5f6f6f8f9fafbfcfdfeff"},
        {0x0102030405060708, "f1f3f1f7f1f3f1fff8f9fafbfcfdfeff"},
    };
    for (const auto& c : kCases) {
        std::unique_ptr<EVP_CIPHER_CTX, void (*)(EVP_CIPHER_CTX*)> context(EVP_CIPHER_CTX_new(),
                                                                           EVP_CIPHER_CTX_free);
        uint8_t vector[32];
        // EVP_EncryptUpdate may want room for a block beyond its input, hence the spare 16 bytes
        // here and the 32 for one block of vector. EVP_EncryptFinal is never called, so no padding
        // is written and 512 bytes remain.
        std::vector<uint8_t> expected(512 + 16);
        int length;
        EVP_EncryptInit(context.get(), EVP_aes_128_ecb(), keyBytes.data(), nullptr);
        EVP_EncryptUpdate(context.get(), vector, &length, FromHex(c.vector).data(), 16);
        EVP_EncryptInit(context.get(), EVP_aes_128_cbc(), keyBytes.data(), vector);
        EVP_EncryptUpdate(context.get(), expected.data(), &length, plain.data(), 512);
        expected.resize(512);

        std::vector<uint8_t> data(512);
        // Encryption goes from one buffer to another and the decryption below works in place, so
        // both uses are covered.
        ASSERT_EQ(CryptoDataKey_CryptSector(CryptoDirection::Encrypt, dataKey.get(), c.sector,
                                            plain.data(), data.data()),
                  CryptoError::Success);
        EXPECT_EQ(data, expected) << "sector " << c.sector;
        EXPECT_EQ(CryptoDataKey_CryptSector(CryptoDirection::Decrypt, dataKey.get(), c.sector,
                                            data.data(), data.data()),
                  CryptoError::Success);
        EXPECT_EQ(data, plain) << "sector " << c.sector;
    }
}

TEST(CryptoDataKey, Records) {
    std::shared_ptr<CryptoDataKey> dataKey;
    ASSERT_EQ(CryptoDataKey_Generate(Cipher("AES-256"), &dataKey), CryptoError::Success);
    EXPECT_EQ(CryptoDataKey_GetMaxRecordOverhead(dataKey.get()), 51u);
    const std::span<const uint8_t> extra = Secret_AsBytes("extra");
    // The overhead is 36 plus the padding: 47 lacks one byte to 48 and gives 37, while 0 and 32
    // are whole blocks and give 36.
    const struct {
        size_t length;
        size_t overhead;
    } kCases[] = {{0, 36}, {1, 51}, {32, 36}, {33, 51}, {47, 37}};
    for (const auto& c : kCases) {
        ASSERT_EQ(CryptoDataKey_GetRecordOverhead(dataKey.get(), c.length), c.overhead);
        const std::vector<uint8_t> plain = Counting(c.length);
        std::vector<uint8_t> record = plain;
        // The room is filled with something other than zeros, so the test fails if encryption
        // doesn't clear the padding itself.
        record.resize(c.length + c.overhead, 0xee);
        ASSERT_EQ(CryptoDataKey_EncryptRecord(dataKey.get(), 5, record, c.length, extra),
                  CryptoError::Success);

        // Takes the record by value, because decryption works in place and the same record is
        // tried many times.
        auto decrypt = [&](uint64_t number, std::vector<uint8_t> data,
                           std::span<const uint8_t> with) {
            const std::vector<uint8_t> before = data;
            const CryptoError error =
                CryptoDataKey_DecryptRecord(dataKey.get(), number, data, c.length, with);
            if (error == CryptoError::Success) {
                data.resize(c.length);
                EXPECT_EQ(data, plain);
            } else {
                // Holds because these cases are refused by size or by MAC, before decryption
                // touches the data.
                EXPECT_EQ(data, before);
            }
            return error;
        };
        EXPECT_EQ(decrypt(5, record, extra), CryptoError::Success) << c.length;
        EXPECT_EQ(decrypt(6, record, extra), CryptoError::Failed) << c.length;
        EXPECT_EQ(decrypt(5, record, {}), CryptoError::Failed) << c.length;
        // Goes through text, padding, vector and MAC alike: a changed bit in any of them must be
        // noticed.
        for (size_t i = 0; i < record.size(); i++) {
            std::vector<uint8_t> changed = record;
            changed[i] ^= 0x80;
            EXPECT_EQ(decrypt(5, changed, extra), CryptoError::Failed) << c.length << " " << i;
        }
        // The payload length stays the same, so each shorter record misses the exact size. Size 0
        // checks that the arithmetic doesn't wrap.
        for (size_t size = 0; size < record.size(); size++) {
            EXPECT_EQ(
                decrypt(5, {record.begin(), record.begin() + static_cast<ptrdiff_t>(size)}, extra),
                CryptoError::BufferSize);
        }
    }
}

// A record that somebody with the key wrote, with something else than zeros behind the payload.
TEST(CryptoDataKey, RefusesRecordsWithForeignPadding) {
    std::shared_ptr<CryptoDataKey> dataKey;
    ASSERT_EQ(CryptoDataKey_Generate(Cipher("AES-128"), &dataKey), CryptoError::Success);
    std::vector<uint8_t> record(16 + 36, 1);
    ASSERT_EQ(CryptoDataKey_EncryptRecord(dataKey.get(), 0, record, 16, {}), CryptoError::Success);
    // Lengths 16 and 15 both make 52 bytes, 16 + 36 and 15 + 37, so the size and the MAC are
    // right. The sixteenth byte is 1 where the shorter length expects a zero, and that alone
    // causes the failure.
    EXPECT_EQ(CryptoDataKey_DecryptRecord(dataKey.get(), 0, record, 15, {}), CryptoError::Failed);
    // The whole decrypted text is wiped, including the 15 bytes that were asked for.
    EXPECT_EQ(std::vector(record.begin(), record.begin() + 16), std::vector<uint8_t>(16, 0));
}

TEST(CryptoDataKey, NeedsSymmetricKeyAndVector) {
    std::shared_ptr<CryptoDataKey> none;
    EXPECT_EQ(CryptoDataKey_Generate(Cipher("RSA-2048"), &none), CryptoError::Failed);
    EXPECT_EQ(none, nullptr);
    const std::unique_ptr<CryptoKey> key = Key("AES-128", ToHex(Counting(16)));
    // One byte short of a block is the nearest length that must be refused.
    EXPECT_EQ(CryptoDataKey_Create(key.get(), Counting(15)), nullptr);
}

TEST(CryptoSealedBuffer, GivesBackWhatWasSealed) {
    CryptoSealedBuffer buffer;
    // A buffer that was never sealed has no key, and gives nullopt rather than empty data.
    EXPECT_EQ(CryptoSealedBuffer_Unseal(buffer), std::nullopt);
    ASSERT_TRUE(CryptoSealedBuffer_Seal(Secret_AsBytes("secret"), &buffer));
    EXPECT_EQ(Secret_AsText(buffer.sealed).find("secret"), std::string_view::npos);
    // The temporary optional lives until the end of the full expression, so the text is still
    // there while it is compared.
    EXPECT_EQ(Secret_AsText(CryptoSealedBuffer_Unseal(buffer).value()), "secret");
}

}  // namespace
