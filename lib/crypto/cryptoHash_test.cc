/*
 * Compares digests and MACs with fixed answers in hexadecimal, by several routes to the same
 * result: one call, byte by byte, one state used repeatedly, and a list of pieces. Output buffers
 * are sized by what the hash itself reports, so a wrong size shows up as a failed comparison.
 * Other tests check that buffers of the wrong size are refused and left alone, and that random
 * bytes reach the end of a large buffer.
 */
#include "lib/crypto/cryptoHash.h"

#include "lib/crypto/cryptoRandom.h"
#include "lib/crypto/testing/cryptoTest.h"

namespace {

TEST(CryptoHash, KnownAnswers) {
    const struct {
        const char* hash;
        std::string data;
        const char* digest;
    } kCases[] = {
        {"SHA-1", "abc", "a9993e364706816aba3e25717850c26c9cd0d89d"},
        {"SHA-1", "", "da39a3ee5e6b4b0d3255bfef95601890afd80709"},
        {"SHA-256", "abc", "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad"},
        {"SHA-256", "", "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855"},
    };
    for (const auto& c : kCases) {
        const CryptoHash* hash = Hash(c.hash);
        std::vector<uint8_t> digest(CryptoHash_GetOutputSize(hash));
        EXPECT_EQ(CryptoHash_Compute(hash, Secret_AsBytes(c.data), digest), CryptoError::Success);
        EXPECT_EQ(ToHex(digest), c.digest) << c.hash << " of \"" << c.data << "\"";

        std::unique_ptr<CryptoHashState> state = CryptoHash_Begin(hash);
        // For the empty rows this loop does nothing, so CryptoHash_End right after
        // CryptoHash_Begin has to give the digest of no data.
        for (char piece : c.data) {
            EXPECT_EQ(CryptoHash_Process(state.get(), Secret_AsBytes({&piece, 1})),
                      CryptoError::Success);
        }
        EXPECT_EQ(CryptoHash_End(std::move(state), digest), CryptoError::Success);
        EXPECT_EQ(ToHex(digest), c.digest) << "in pieces";

        state = CryptoHash_Begin(hash);
        // The second turn starts from a state that has already been finished, and matches only if
        // CryptoHash_ComputeNext resets it.
        for (int turn = 0; turn < 2; ++turn) {
            EXPECT_EQ(CryptoHash_ComputeNext(state.get(), Secret_AsBytes(c.data), digest),
                      CryptoError::Success);
            EXPECT_EQ(ToHex(digest), c.digest) << turn;
        }
        // One byte is too small for either hash, 20 or 32 bytes, and has to be refused, not filled
        // in part.
        EXPECT_EQ(CryptoHash_ComputeNext(state.get(), {}, std::span(digest).first(1)),
                  CryptoError::BufferSize);
    }
    // Starts as a real hash, so the null below shows that the failed lookup wrote it. Only the
    // case of the letters differs.
    const CryptoHash* none = Hash("SHA-1");
    EXPECT_EQ(CryptoHash_FromString("sha-1", &none), CryptoError::UnknownAlgorithm);
    EXPECT_EQ(none, nullptr);
}

// RFC 2202 and RFC 4231.
TEST(CryptoKeyedHash, KnownAnswers) {
    // The 80-byte key is longer than SHA-1's block of 64 bytes, so HMAC hashes it first. The
    // "-128" row expects the first 16 bytes of the row above it.
    const struct {
        const char* keyedHash;
        std::string key;
        std::string data;
        const char* mac;
    } kCases[] = {
        {"HMAC-SHA-1", "Jefe", "what do ya want for nothing?",
         "effcdf6ae5eb2fa2d27416d5f184df9c259a7c79"},
        {"HMAC-SHA-1-128", "Jefe", "what do ya want for nothing?",
         "effcdf6ae5eb2fa2d27416d5f184df9c"},
        {"HMAC-SHA-1", std::string(80, '\xaa'),
         "Test Using Larger Than Block-Size Key - Hash Key First",
         "aa4ae5e15272d00e95705637ce8a3b55ed402112"},
        {"HMAC-SHA-1", "", "", "fbdb1d1b18aa6c08324b7d64b71fb76370690e1d"},
        {"HMAC-SHA-256", "Jefe", "what do ya want for nothing?",
         "5bdcc146bf60754e6a042426089575c75a003f089d2739839dec58b964ec3843"},
    };
    for (const auto& c : kCases) {
        const CryptoKeyedHash* keyedHash = KeyedHash(c.keyedHash);
        std::vector<uint8_t> mac(CryptoKeyedHash_GetOutputSize(keyedHash));
        const std::span<const uint8_t> data = Secret_AsBytes(c.data);
        EXPECT_EQ(CryptoKeyedHash_Compute(keyedHash, Secret_AsBytes(c.key), data, mac),
                  CryptoError::Success);
        EXPECT_EQ(ToHex(mac), c.mac) << c.keyedHash << " of \"" << c.data << "\"";

        // Cuts after a third, with an empty piece between: the 28 bytes of "what do ya want for
        // nothing?" become 9, 0 and 19. Empty data gives three empty pieces.
        const std::span<const uint8_t> pieces[] = {
            data.first(data.size() / 3), {}, data.subspan(data.size() / 3)};
        EXPECT_EQ(CryptoKeyedHash_ComputeIov(keyedHash, Secret_AsBytes(c.key), pieces, mac),
                  CryptoError::Success);
        EXPECT_EQ(ToHex(mac), c.mac) << "in pieces";
    }
}

TEST(CryptoKeyedHash, OutputMustFit) {
    // 20 bytes are too many for the 16-byte MAC and too few for the 32-byte digest, so both
    // directions are covered.
    uint8_t buffer[20] = {};
    EXPECT_EQ(CryptoKeyedHash_Compute(KeyedHash("HMAC-SHA-1-128"), {}, {}, buffer),
              CryptoError::BufferSize);
    EXPECT_EQ(CryptoHash_Compute(Hash("SHA-256"), {}, buffer), CryptoError::BufferSize);
    // Forty zeros are the 20 bytes as they were: neither refused call wrote to them.
    EXPECT_EQ(ToHex(buffer), std::string(40, '0'));
}

TEST(CryptoRandom, FillsTheWholeBuffer) {
    std::vector<uint8_t> a(4096), b(4096);
    EXPECT_EQ(CryptoRandom_GetBytes(a), CryptoError::Success);
    EXPECT_EQ(CryptoRandom_GetBytes(b), CryptoError::Success);
    EXPECT_NE(a, b);
    // The vector starts as zeros, so a fill that stopped short would leave them at the end. Random
    // bytes give sixteen zeros by chance once in 2^128.
    EXPECT_NE(std::vector(a.end() - 16, a.end()), std::vector<uint8_t>(16));
}

}  // namespace
