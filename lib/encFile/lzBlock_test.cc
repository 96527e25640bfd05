/*
 * Checks the block functions by round trips, by blocks written by hand and by damaged blocks. The
 * helpers size one buffer by the header's bound and the other by the caller's capacity, then cut
 * each to the returned length, so a refusal shows as an empty vector. Mixture feeds the round
 * trips and the damage test with repeatable data. The handmade blocks pin the format itself, since
 * a mistake shared by compressor and decoder would pass a round trip.
 */
#include "lib/encFile/lzBlock.h"

#include <gtest/gtest.h>

#include <random>
#include <string>
#include <vector>

namespace {

using Bytes = std::vector<uint8_t>;

Bytes Compress(int level, const Bytes& data) {
    Bytes block(LZBlock_MaxCompressedSize(data.size()));
    block.resize(
        LZBlock_CompressLevel(level, data.data(), static_cast<int32_t>(data.size()), block.data()));
    return block;
}

// Into memory of exactly that size, so that sanitizers see every step beyond it.
Bytes Decompress(const Bytes& block, size_t capacity) {
    Bytes data(capacity);
    data.resize(LZBlock_Decompress(block.data(), block.size(), data.data(), capacity));
    return data;
}

// Text-like, with copies near and far and runs of one byte.
Bytes Mixture(size_t length) {
    std::mt19937 random(static_cast<uint32_t>(length));
    Bytes data;
    while (data.size() < length) {
        const size_t count = random() % 600 + 1;
        const size_t size = data.size();
        // Distances go up to 90000, past the 73724 that level 2 reaches. Without data there is
        // nothing to repeat, and the modulo would divide by 0.
        const size_t distance = size == 0 ? 0 : random() % std::min<size_t>(size, 90000) + 1;
        switch (size == 0 ? 0 : random() % 3) {
            case 0:
                for (size_t i = 0; i < count % 50; i++) {
                    data.push_back(static_cast<uint8_t>(random()));
                }
                break;
            case 1:
                data.insert(data.end(), count, static_cast<uint8_t>(random()));
                break;
            default:
                for (size_t i = 0; i < count; i++) {
                    // The size grows with each byte, so a distance below count repeats bytes just
                    // added, as an overlapping copy does.
                    data.push_back(data[data.size() - distance]);
                }
        }
    }
    data.resize(length);
    return data;
}

TEST(LZBlock, KeepsData) {
    for (const int level : {1, 2}) {
        // Below 4 bytes nothing is searched. The first search is at offset 2 and needs 12 bytes
        // left, so 14 is the shortest input that can get a copy. 33 literals need a second run.
        for (const size_t length :
             {1, 3, 4, 12, 13, 14, 15, 33, 1000, 9000, 65535, 65536, 300000}) {
            for (const Bytes& data : {Mixture(length), Bytes(length, 'x')}) {
                const Bytes block = Compress(level, data);
                ASSERT_FALSE(block.empty());
                EXPECT_TRUE(Decompress(block, length) == data) << level << " " << length;
                EXPECT_TRUE(Decompress(block, length - 1).empty()) << level << " " << length;
            }
        }
    }
    // This takes 401 bytes: a run of 2, a copy of 99996 with 393 extra length bytes, and a run of
    // 2.
    EXPECT_LT(Compress(2, Bytes(100000)).size(), 500u);
    EXPECT_LT(Compress(2, Mixture(300000)).size(), 60000u);
    EXPECT_TRUE(Compress(3, Bytes(10)).empty());
}

// Blocks put together by hand.
TEST(LZBlock, ReadsTheFormat) {
    std::string far(1, '\x3f');  // a run of 32 at level 2
    std::string farData;
    for (int i = 0; i < 8300; i++) {
        farData += static_cast<char>(i % 251 + i / 251);
    }
    far += farData.substr(0, 32);
    for (size_t at = 32; at < farData.size(); at += 32) {
        const std::string run = farData.substr(at, 32);
        far += static_cast<char>(run.size() - 1) + run;
    }
    far += std::string("\x3f\xff\x00\x05", 4);  // 3 bytes from 8197 before
    // The strings are split after the first control byte because "\x02abc" would take a, b and c
    // as more hex digits. Where a zero byte would end the literal, its length is given.
    const struct {
        std::string block;
        std::string data;  // empty: refused
    } rows[] = {
        {std::string("\x02") + "abc", "abc"},
        {std::string("\x02") + "abc\x20\x02", "abcabc"},
        {std::string("\x02") + "abc\xe0\x01\x02", "abcabcabcabca"},
        {std::string("\x20") + "a\xe0\xff" + std::string("\x00\x00", 2),
         std::string(1 + 9 + 255, 'a')},
        {far, farData + farData.substr(8300 - 8197, 3)},
        {"", ""},
        {std::string("\x02") + "ab", ""},       // the run is cut
        {std::string("\x02") + "abc\x20", ""},  // the distance is missing
        {std::string("\x02") + "abc\xe0", ""},  // the length is missing
        {std::string("\x22") + "abc\x3f\xff\x01", ""},
        {std::string("\x02") + "abc\x20\x03", ""},  // before the start
        {std::string("\x42") + "abc", ""},          // level 3
    };
    for (const auto& row : rows) {
        const Bytes data = Decompress(Bytes(row.block.begin(), row.block.end()), 10000);
        EXPECT_EQ(std::string(data.begin(), data.end()), row.data) << row.block.substr(0, 10);
    }
    EXPECT_EQ(Compress(1, {'a', 'b', 'c'}), (Bytes{2, 'a', 'b', 'c'}));
    Bytes large(LZBlock_MaxCompressedSize(65536));
    LZBlock_Compress(Bytes(65536).data(), 65535, large.data());
    EXPECT_EQ(large[0] >> 5, 0);
    LZBlock_Compress(Bytes(65536).data(), 65536, large.data());
    EXPECT_EQ(large[0] >> 5, 1);
}

TEST(LZBlock, SurvivesDamage) {
    const Bytes data = Mixture(20000);
    std::mt19937 random(1);
    for (const int level : {1, 2}) {
        const Bytes block = Compress(level, data);
        for (int i = 0; i < 300; i++) {
            // The cut takes up to 999 bytes, so the block must be longer than that.
            Bytes damaged(block.begin(), block.end() - static_cast<ptrdiff_t>(random() % 1000));
            damaged[random() % damaged.size()] = static_cast<uint8_t>(random());
            // Damage can leave a block that still decodes, to other data, so only the length is
            // tested.
            EXPECT_LE(Decompress(damaged, data.size()).size(), data.size());
        }
    }
}

}  // namespace
