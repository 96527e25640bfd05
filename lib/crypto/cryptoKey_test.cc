/*
 * Checks key operations against fixed vectors, against their own inverses and against data built
 * by hand. Block modes must give known bytes, while authenticated encryption must round-trip,
 * notice damage and still read one message assembled here piece by piece. Further tests cover
 * refused sizes, the text form of symmetric keys, one key used by four threads, and the texts of
 * error codes. The tests share no state, only the hex constants below, and most walk a table of
 * cases.
 */
#include "lib/crypto/cryptoKey.h"

#include <algorithm>
#include <thread>

#include "lib/crypto/testing/cryptoTest.h"

namespace {

// Hex, two digits a byte: keys of 16, 24 and 32 bytes and an IV of one block. kPlain is 32 bytes,
// two blocks, so that CBC has to chain the first into the second.
constexpr char kKey128[] = "2b7e151628aed2a6abf7158809cf4f3c";
constexpr char kKey192[] = "8e73b0f7da0e6452c810f32b809079e562f8ead2522c6b7b";
constexpr char kKey256[] = "603deb1015ca71be2b73aef0857d77811f352c073b6108d72d9810a30914dff4";
constexpr char kIV[] = "000102030405060708090a0b0c0d0e0f";
constexpr char kPlain[] = "6bc1bee22e409f96e93d7e117393172aae2d8a571e03ac9c9eb76fac45af8e51";

// NIST SP 800-38A.
TEST(CryptoKey, EncryptsBlocks) {
    // The XTS row has a key of 64 bytes, kKey256 and 32 more, yet expects the results of AES-256:
    // ECB and CBC use only the first half of such a key.
    const struct {
        const char* cipher;
        std::string key;
        const char* ecb;  // of the first block
        const char* cbc;
    } kCases[] = {
        {"AES-128", kKey128, "3ad77bb40d7a3660a89ecaf32466ef97",
         "7649abac8119b246cee98e9b12e9197d5086cb9b507219ee95db113a917678b2"},
        {"AES-192", kKey192, "bd334f1d6e45f25ff712a214571fa5cc",
         "4f021db243bc633d7178183a9fa071e8b4d9ada9ad7dedf4e5e738763f69145a"},
        {"AES-256", kKey256, "f3eed1bdb5d2a03c064b5a7e3db181f8",
         "f58c4c04d6e5f1ba779eabfb5f7bfbd69cfc4e967edb808d679f777bc6702c7d"},
        {"XTS-AES-256", std::string(kKey256) + std::string(64, '7'),
         "f3eed1bdb5d2a03c064b5a7e3db181f8",
         "f58c4c04d6e5f1ba779eabfb5f7bfbd69cfc4e967edb808d679f777bc6702c7d"},
    };
    const std::vector<uint8_t> iv = FromHex(kIV);
    const std::vector<uint8_t> plain = FromHex(kPlain);
    for (const auto& c : kCases) {
        const std::unique_ptr<CryptoKey> key = Key(c.cipher, c.key);
        for (int round = 0; round < 2; round++) {  // again, with what the first left behind
            // Every call below works in place, which the interface allows. Each decryption brings
            // back the plain bytes that the next step starts from, so the order matters.
            std::vector<uint8_t> data = plain;
            EXPECT_EQ(CryptoKey_CBCEncrypt(key.get(), iv, data.data(), data.data(), data.size()),
                      CryptoError::Success);
            EXPECT_EQ(ToHex(data), c.cbc) << c.cipher;
            EXPECT_EQ(CryptoKey_CBCDecrypt(key.get(), iv, data.data(), data.data(), data.size()),
                      CryptoError::Success);
            EXPECT_EQ(data, plain) << c.cipher;
            EXPECT_EQ(CryptoKey_ECBEncrypt(key.get(), data.data(), data.data(), 16),
                      CryptoError::Success);
            EXPECT_EQ(ToHex(std::span(data).first(16)), c.ecb) << c.cipher;
            EXPECT_EQ(CryptoKey_ECBDecrypt(key.get(), data.data(), data.data(), 16),
                      CryptoError::Success);
            // ECB was given 16 of the 32 bytes. Comparing all of them also shows that it left the
            // second block alone.
            EXPECT_EQ(data, plain) << c.cipher;
        }
    }
}

TEST(CryptoKey, RefusesWrongSizes) {
    const std::unique_ptr<CryptoKey> key = Key("AES-128", kKey128);
    // The first three rows break one rule each: an IV a byte short, an IV a byte long, data that
    // isn't whole blocks. The last has nothing to encrypt, so it succeeds and the output keeps its
    // 7s.
    const struct {
        size_t ivLength;
        size_t length;
        CryptoError error;
        uint8_t left;  // in the output, which was 7
    } kCases[] = {
        {15, 32, CryptoError::BufferSize, 0},
        {17, 32, CryptoError::BufferSize, 0},
        {16, 31, CryptoError::BufferSize, 0},
        {16, 0, CryptoError::Success, 7},
    };
    const uint8_t zeros[32] = {};
    for (const auto& c : kCases) {
        uint8_t output[32];
        std::ranges::fill(output, 7);
        EXPECT_EQ(CryptoKey_CBCEncrypt(key.get(), std::span(zeros).first(c.ivLength), zeros, output,
                                       c.length),
                  c.error);
        EXPECT_EQ(output[0], c.left) << c.ivLength << " " << c.length;
        // Byte 30 is the last that a length of 31 covers, so the zeros must reach the end even
        // when the length itself is what's wrong.
        EXPECT_EQ(output[30], c.left) << c.ivLength << " " << c.length;
    }
    uint8_t block[32];
    EXPECT_EQ(CryptoKey_ECBEncrypt(key.get(), zeros, block, 32), CryptoError::BufferSize);
    // The tweak and the length would suit XTS, which leaves the cipher as the reason to refuse.
    EXPECT_EQ(CryptoKey_XTSEncrypt(key.get(), std::span(zeros).first(16), zeros, block, 32),
              CryptoError::InvalidOperation);

    std::unique_ptr<CryptoKey> none;
    // 16 bytes for a cipher that takes 32.
    EXPECT_EQ(CryptoKey_Create(Cipher("AES-256"), FromHex(kKey128), &none), CryptoError::Failed);
    EXPECT_EQ(none, nullptr);
}

// The parameter is the name of a cipher and that of a keyed hash.
class Authenticated : public testing::TestWithParam<std::tuple<const char*, const char*>> {};

TEST_P(Authenticated, RoundTrips) {
    const auto [cipher, macName] = GetParam();
    const CryptoKeyedHash* mac = KeyedHash(macName);
    std::unique_ptr<CryptoKey> key;
    ASSERT_EQ(CryptoKey_Generate(Cipher(cipher), &key), CryptoError::Success);
    // Only an asymmetric key puts a wrapped key in front, as long as its modulus: 2048 / 8 = 256
    // bytes. A suite entry with another RSA size needs this changed.
    const size_t wrapped = CryptoKey_HasPrivateKey(key.get()) ? 256 : 0;
    // Empty data, and both sides of a block boundary, where the padding changes its length.
    for (size_t length : {0, 1, 15, 16, 17, 1000}) {
        const SecretBytes plain(length, 0x5a);
        SecretBytes encrypted, decrypted;
        ASSERT_EQ(CryptoKey_EncryptWithMAC(key.get(), mac, plain, &encrypted),
                  CryptoError::Success);
        // Padding always adds 1 to 16 bytes. With AES-128 and HMAC-SHA-1, 15 bytes of data give 16
        // + 16 + 20 = 52, but 16 bytes give 16 + 32 + 20 = 68, as a whole block of padding is
        // added.
        EXPECT_EQ(encrypted.size(),
                  wrapped + 16 + (length / 16 + 1) * 16 + CryptoKeyedHash_GetOutputSize(mac));
        EXPECT_EQ(CryptoKey_DecryptWithMAC(key.get(), mac, encrypted, &decrypted),
                  CryptoError::Success);
        EXPECT_EQ(decrypted, plain);

        // A change anywhere is found, and gives nothing away.
        for (size_t i = 0; i < encrypted.size(); i += 1 + encrypted.size() / 50) {
            // The step keeps this to at most 50 positions: 52 bytes are tried at every 2nd, 1300
            // at every 27th. The second XOR below undoes the first, so one bit is wrong at a time
            // and the cuts start from intact data.
            encrypted[i] ^= 1;
            EXPECT_NE(CryptoKey_DecryptWithMAC(key.get(), mac, encrypted, &decrypted),
                      CryptoError::Success)
                << "length " << length << ", byte " << i;
            // On the first pass this still held the data of the good call above, so a failing call
            // has to empty it.
            EXPECT_TRUE(decrypted.empty());
            encrypted[i] ^= 1;
        }
        // Starts with no data at all and stays below the full size, which would succeed.
        for (size_t cut = 0; cut < encrypted.size(); cut += 1 + encrypted.size() / 50) {
            EXPECT_NE(CryptoKey_DecryptWithMAC(key.get(), mac, std::span(encrypted).first(cut),
                                               &decrypted),
                      CryptoError::Success)
                << "length " << length << " cut to " << cut;
        }
    }
}

// All three keyed hashes occur, the shortened one too, and both symmetric and asymmetric keys.
INSTANTIATE_TEST_SUITE_P(Ciphers, Authenticated,
                         testing::Values(std::tuple("AES-128", "HMAC-SHA-1"),
                                         std::tuple("AES-256", "HMAC-SHA-256"),
                                         std::tuple("XTS-AES-256", "HMAC-SHA-1-128"),
                                         std::tuple("RSA-2048", "HMAC-SHA-1")));

// What was written years ago is read: the layout is fixed.
TEST(CryptoKey, ReadsStoredData) {
    const std::unique_ptr<CryptoKey> key = Key("AES-128", kKey128);
    // IV, CBC of "secret" with ten bytes of padding, HMAC-SHA-1 of "secret".
    std::vector<uint8_t> stored = FromHex(kIV);
    // CBCEncrypt doesn't pad, so it's done here: 6 letters and 16 - 6 = 10 bytes, each of the
    // value 10.
    std::vector<uint8_t> block = {'s', 'e', 'c', 'r', 'e', 't'};
    block.resize(16, 10);
    ASSERT_EQ(CryptoKey_CBCEncrypt(key.get(), FromHex(kIV), block.data(), block.data(), 16),
              CryptoError::Success);
    uint8_t mac[20];
    // The MAC is keyed with the encryption key itself and covers the plain text, without the
    // padding or the IV.
    ASSERT_EQ(CryptoKeyedHash_Compute(KeyedHash("HMAC-SHA-1"), FromHex(kKey128),
                                      Secret_AsBytes("secret"), mac),
              CryptoError::Success);
    stored.insert(stored.end(), block.begin(), block.end());
    stored.insert(stored.end(), mac, mac + 20);
    SecretBytes plain;
    // EncryptWithMAC had no part in these 52 bytes. If both directions changed alike, RoundTrips
    // would still pass, but this would fail.
    EXPECT_EQ(CryptoKey_DecryptWithMAC(key.get(), KeyedHash("HMAC-SHA-1"), stored, &plain),
              CryptoError::Success);
    EXPECT_EQ(Secret_AsText(plain), "secret");
}

TEST(CryptoKey, SymmetricText) {
    const std::unique_ptr<CryptoKey> key = Key("AES-128", kKey128);
    SecretText text;
    ASSERT_EQ(CryptoKey_Export(key.get(), nullptr, &text), CryptoError::Success);
    // The two = that end the base64 are escaped as %3d in the exported text. Import takes them
    // either way, as the rows below show.
    EXPECT_EQ(text, "type=key:cipher=AES-128:key=K34VFiiu0qar9xWICc9PPA%3d%3d");
    SecretText wrapped;
    ASSERT_EQ(CryptoKey_Export(key.get(), "pass", &wrapped), CryptoError::Success);
    EXPECT_EQ(std::string_view(wrapped).find("type=wrappedData:"), 0u);

    // The rows view text and wrapped, which must stay unchanged while the loop runs. Fields may
    // come in another order and on lines of their own, but the cipher's name must match in case
    // and the key in length.
    const struct {
        std::string_view text;
        const char* password;
        bool works;
    } kCases[] = {
        {text, nullptr, true},
        {text, "ignored", true},
        {wrapped, "pass", true},
        {wrapped, "word", false},
        {wrapped, nullptr, false},
        {"cipher=AES-128\nkey=K34VFiiu0qar9xWICc9PPA==\ntype=key\n", nullptr, true},
        {"type=key:cipher=aes-128:key=K34VFiiu0qar9xWICc9PPA==", nullptr, false},
        {"type=key:cipher=AES-256:key=K34VFiiu0qar9xWICc9PPA==", nullptr, false},
        {"type=key:cipher=AES-128", nullptr, false},
        {"", nullptr, false},
    };
    for (const auto& c : kCases) {
        std::unique_ptr<CryptoKey> read;
        EXPECT_EQ(CryptoKey_Import(c.text, c.password, &read) == CryptoError::Success, c.works)
            << c.text;
        // An assertion, as the key is used right after.
        ASSERT_EQ(read != nullptr, c.works);
        if (c.works) {
            EXPECT_EQ(ToHex(CryptoKey_GetKeyData(read.get())), kKey128);
        }
    }
}

TEST(CryptoKey, ServesManyThreads) {
    const std::unique_ptr<CryptoKey> key = Key("AES-128", kKey128);
    std::vector<std::thread> threads;
    std::atomic<int> wrong = 0;
    for (uint8_t thread = 0; thread < 4; thread++) {
        // The thread number is copied, since the loop goes on changing it. Its value fills both IV
        // and data, so state mixed up between threads would show as wrong bytes.
        threads.emplace_back([&, thread] {
            const std::vector<uint8_t> iv(16, thread);
            const std::vector<uint8_t> plain(512, thread);
            for (int i = 0; i < 2000; i++) {
                std::vector<uint8_t> data = plain;
                // Each comparison adds 0 or 1 to an atomic, so the threads can count failures
                // without a lock.
                wrong += CryptoKey_CBCEncrypt(key.get(), iv, data.data(), data.data(), 512) !=
                         CryptoError::Success;
                wrong += CryptoKey_CBCDecrypt(key.get(), iv, data.data(), data.data(), 512) !=
                         CryptoError::Success;
                wrong += data != plain;
            }
        });
    }
    // The lambdas refer to key and wrong, so all threads must end before the count is read and the
    // key goes.
    for (std::thread& thread : threads) {
        thread.join();
    }
    EXPECT_EQ(wrong, 0);
}

TEST(CryptoError, Texts) {
    EXPECT_STREQ(CryptoError_ToMsgString(CryptoError::BadPassword),
                 "@&!*@*@(msg.crypto.badPass)Incorrect password supplied");
    EXPECT_STREQ(CryptoError_ToString(CryptoError::LockFailure), "Locking failure");
    // Numbers without a text of their own, negative ones included, must give the fallback.
    EXPECT_STREQ(CryptoError_ToString(static_cast<CryptoError>(13)), "Unknown cryptographic error");
    EXPECT_STREQ(CryptoError_ToString(static_cast<CryptoError>(-1)), "Unknown cryptographic error");
}

}  // namespace
