/*
 * Compares the checksums with known values and with slower or simpler ways to get the same result:
 * tables against the instruction, pieces against the whole, and a loop over single bytes against
 * the wide registers. Lengths are chosen around block sizes, where the code changes from one loop
 * to the next. The digest wrappers are checked here as well. One test changes the global
 * instruction flag and sets it back before it goes on.
 */
#include "lib/misc/encoding/checksum.h"

#include "lib/misc/encoding/digest.h"

#include <gtest/gtest.h>

#include <string>

namespace {

constexpr std::string_view digits = "123456789";

// Bytes without a pattern, at an odd address.
std::string Noise(size_t length) {
    // The extra byte lets a caller skip the first one and still have `length` bytes.
    std::string noise(length + 1, '\0');
    uint32_t state = 1;
    for (char& c : noise) {
        state = state * 1103515245 + 12345;
        // The low bits of such a generator repeat after a few steps, so higher ones are taken.
        c = static_cast<char>(state >> 16);
    }
    return noise;
}

TEST(Checksum, Crc32) {
    EXPECT_EQ(Util_Crc32(digits.data(), digits.size()), 0xCBF43926);
    EXPECT_EQ(Crc32_Update(Util_Crc32(digits.data(), 4), digits.data() + 4, 5), 0xCBF43926);
    // Empty data must leave the checksum as it was, even with a null pointer.
    EXPECT_EQ(Crc32_Update(7, nullptr, 0), 7u);
}

// The instruction and the tables agree at every length around the sizes of their blocks.
TEST(Checksum, Crc32cIsTheSameOnEveryProcessor) {
    // Without the instruction both runs use the tables, and the comparison passes trivially.
    const bool supported = crc32InstructionSupported;
    const std::string noise = Noise(10000);
    const char* data = noise.data() + 1;
    // 504 and 4080 bytes are the threefold blocks; their neighbours leave a rest or just miss a
    // round.
    for (const size_t length : {0, 1, 7, 8, 9, 503, 504, 505, 4079, 4080, 4081, 5000, 10000}) {
        SCOPED_TRACE(length);
        crc32InstructionSupported = false;
        const uint32_t byTables = Crc32c_Update(0, data, length);
        crc32InstructionSupported = supported;
        EXPECT_EQ(Crc32c_Update(0, data, length), byTables);
        // Continuing from a third of the data tests a starting value other than 0 and further
        // alignments.
        EXPECT_EQ(Crc32c_Update(Crc32c_Update(0, data, length / 3), data + length / 3,
                                length - length / 3),
                  byTables);
    }
    EXPECT_EQ(Crc32c_Update(0, digits.data(), digits.size()), 0xE3069283);
}

TEST(Checksum, XorOfPiecesIsThatOfTheWhole) {
    // The words are 0x04030201 and, padded, 0x00000005.
    EXPECT_EQ(Util_XorChecksum("\1\2\3\4\5", 5), 0x04030204u);
    const std::string noise = Noise(64);
    const std::string_view all = noise;
    // The cuts put the later pieces at each remainder of 4, and cut 0 makes the first piece empty.
    for (size_t cut = 0; cut < 12; cut++) {
        const std::string_view pieces[] = {all.substr(0, cut), all.substr(cut, 3),
                                           all.substr(cut + 3)};
        EXPECT_EQ(Util_XorChecksumPieces(pieces), Util_XorChecksum(all.data(), all.size()));
    }
}

TEST(Checksum, Djb2TakesSignedBytes) {
    EXPECT_EQ(Util_Djb2Hash(""), 5381u);
    EXPECT_EQ(Util_Djb2Hash("\xFF"), 177572u);
}

TEST(Checksum, InternetSumMatchesItsDefinition) {
    // The words are 0x0201 and 0x0003, the odd byte being the low one.
    EXPECT_EQ(InetCsum_Partial("\1\2\3", 3), 0x0204);
    EXPECT_EQ(InetCsum_Partial("", 0), 0);
    std::string noise = Noise(300);
    noise.replace(0, 64, 64, '\xFF');  // carries everywhere
    for (size_t length = 0; length < noise.size(); length++) {
        uint32_t sum = 0;
        for (size_t i = 0; i < length; i++) {
            // Bytes at odd positions are the upper halves of little-endian words. The carry is
            // folded in after each byte.
            sum += static_cast<uint32_t>(static_cast<uint8_t>(noise[i])) << (i % 2 * 8);
            sum = (sum >> 16) + (sum & 0xFFFF);
        }
        std::string copy(length, '\0');
        ASSERT_EQ(InetCsum_CopyPartial(copy.data(), noise.data(), length), sum) << length;
        ASSERT_EQ(copy, noise.substr(0, length));
    }
}

template <size_t size>
std::string Hex(const std::array<uint8_t, size>& bytes) {
    std::string hex;
    for (const uint8_t byte : bytes) {
        char digits[3];
        snprintf(digits, sizeof digits, "%02x", byte);
        hex += digits;
    }
    return hex;
}

TEST(Digest, MatchesThePublishedValues) {
    Sha1Digest sha1;
    Sha1Digest_Init(&sha1);
    Sha1Digest_Update(&sha1, "a", 1);
    // Split so that the context has to carry an unfinished block between calls.
    Sha1Digest_Update(&sha1, "bc", 2);
    EXPECT_EQ(Hex(Sha1Digest_Final(&sha1)), "a9993e364706816aba3e25717850c26c9cd0d89d");
    Md5Digest md5;
    Md5Digest_Init(&md5);
    EXPECT_EQ(Hex(Md5Digest_Final(&md5)), "d41d8cd98f00b204e9800998ecf8427e");
}

}  // namespace
