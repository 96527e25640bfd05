// Chunk headers byte by byte, and what a receiver makes of sequence numbers.
#include "lib/kbzlib/kbzChunk.h"

#include "gtest/gtest.h"

namespace {

using Bytes = std::vector<uint8_t>;

struct HeaderCase {
    const char* what;
    uint32_t channelId;
    uint64_t remaining;
    uint64_t maxLength;
    std::optional<KbzMptFields> mpt;
    Bytes header;
    uint64_t dataLength;
};

TEST(KbzChunk, BuildsAndParsesHeaders) {
    const HeaderCase cases[] = {
        {"one byte", 5, 1, 100, {}, {5, 0x80, 0, 0}, 1},
        {"more to come", 5, 101, 100, {}, {5, 0, 0, 99}, 100},
        {"longest short", 5, 65536, 100000, {}, {5, 0x80, 0xFF, 0xFF}, 65536},
        {"long", 5, 65537, 100000, {}, {5, 0xC0, 0, 0, 0, 1, 0, 0}, 65537},
        {"empty", 5, 0, 100, {}, {5, 0x88, 0, 0}, 0},
        {"id 255", 255, 1, 100, {}, {255, 0x80, 0, 0}, 1},
        {"id 256", 256, 1, 100, {}, {0, 0xA0, 0, 0, 1, 0xC0, 0, 3, 0, 0, 1, 0}, 1},
        {"numbers", 5, 2, 9, {{0x0102, 0x0304}}, {5, 0xA0, 0, 1, 2, 0xC0, 0, 3, 3, 4, 1, 2}, 2},
        {"all",
         0x01000000,
         70000,
         70000,
         {{1, 2}},
         {0, 0xE0, 0, 0, 0, 1, 0x11, 0x6F, 1, 0x80, 0, 3, 1, 0, 0, 0, 2, 0xC0, 0, 3, 0, 2, 0, 1},
         70000},
    };
    for (const HeaderCase& c : cases) {
        SCOPED_TRACE(c.what);
        const KbzBuiltChunk built =
            KbzBuildChunkHeader(c.channelId, false, c.remaining, c.maxLength, c.mpt);
        EXPECT_EQ(c.header, Bytes(built.header, built.header + built.headerLength));
        EXPECT_EQ(c.dataLength, built.dataLength);
        EXPECT_EQ(c.remaining - c.dataLength, built.remaining);
        KbzChunkHeader parsed;
        for (size_t length = 0; length < c.header.size(); length++) {
            EXPECT_EQ(KbzHeaderStatus::Incomplete,
                      KbzParseChunkHeader(Bytes(c.header).data(), length, &parsed));
        }
        ASSERT_EQ(KbzHeaderStatus::Complete,
                  KbzParseChunkHeader(c.header.data(), c.header.size(), &parsed));
        EXPECT_EQ(c.channelId, parsed.channelId);
        EXPECT_EQ(c.dataLength, parsed.dataLength);
        EXPECT_EQ(c.header.size(), parsed.headerLength);
        ASSERT_EQ(c.mpt.has_value(), parsed.mpt.has_value());
        if (c.mpt.has_value()) {
            EXPECT_EQ(c.mpt->seq, parsed.mpt->seq);
            EXPECT_EQ(c.mpt->ackSeq, parsed.mpt->ackSeq);
        }
    }
}

TEST(KbzChunk, SkipsUnknownExtensionsAndRefusesShortOnes) {
    KbzChunkHeader header;
    const Bytes unknown = {5, 0xA0, 0, 0, 9, 0x80, 0, 1, 7, 7, 9, 0x40, 0, 0};
    EXPECT_EQ(KbzHeaderStatus::Complete,
              KbzParseChunkHeader(unknown.data(), unknown.size(), &header));
    EXPECT_EQ(unknown.size(), header.headerLength);
    for (const Bytes& malformed : {Bytes{5, 0xA0, 0, 0, 1, 0x40, 0, 3, 0, 0, 0, 0},
                                   Bytes{5, 0xA0, 0, 0, 2, 0xC0, 0, 2, 0, 0, 0, 0}}) {
        EXPECT_EQ(KbzHeaderStatus::Malformed,
                  KbzParseChunkHeader(malformed.data(), malformed.size(), &header));
    }
}

TEST(KbzChunk, ComparesNumbersAcrossTheirWrap) {
    EXPECT_TRUE(KbzSeqPrecedes(65534, 65535));
    EXPECT_TRUE(KbzSeqPrecedes(65535, 0));
    EXPECT_FALSE(KbzSeqPrecedes(0, 65535));
    EXPECT_FALSE(KbzSeqPrecedes(7, 7));
}

}  // namespace
