/*
 * Tests the block format from both ends: searches in blocks written out byte by byte, blocks built
 * from elements, and whole blocks read from a fake transport. The expected bytes are spelled out,
 * so an error shared by the builder and the search can't hide itself. The last test drives the
 * callbacks with a stream cut into pieces and checks that reading stops exactly where the block
 * ends.
 */
#include "lib/quarnSockets/setupData.h"

#include "gtest/gtest.h"
#include "lib/asyncsocket/testing/asyncSocketTest.h"
#include "lib/quarnSockets/testing/fakeTransport.h"

namespace {

using Bytes = std::vector<uint8_t>;

TEST(QuarnSetupDataTest, FindsTheFirstElementOfAType) {
    // Three minor elements, then majors, one of them of a type that a minor has too.
    const Bytes block = {0x81, 1, 2,   0x82, 2,   0x12, 0x34, 0x85, 4,   1,    2, 3, 4,  0x00,
                         0,    3, 'a', 'b',  'c', 0x61, 0,    1,    'd', 0x00, 0, 1, 'x'};
    std::span<const uint8_t> value;
    EXPECT_TRUE(QuarnSocketGetTLVValue(block, QUARN_MAJOR_VAUTH, &value));
    EXPECT_EQ("abc", std::string(value.begin(), value.end()));
    // The major element here is 0x61, found in spite of its carried bits, and the minor 0x81 with
    // the same number is passed over.
    EXPECT_TRUE(QuarnSocketGetTLVValue(block, QUARN_MAJOR_RECONNECT_COOKIE, &value));
    EXPECT_EQ("d", std::string(value.begin(), value.end()));
    // Type 2 occurs only as the minor 0x82. `value` still holds "d" from the search before, so
    // this also shows that a failure clears it.
    EXPECT_FALSE(QuarnSocketGetTLVValue(block, QUARN_MAJOR_ROUTE_SPECIFIER, &value));
    EXPECT_TRUE(value.empty());

    uint8_t byte;
    uint16_t number16;
    uint32_t number32;
    EXPECT_TRUE(QuarnSocketGetMinorTLVByte(block, 1, &byte));
    EXPECT_EQ(2, byte);
    EXPECT_TRUE(QuarnSocketGetMinorTLVShort(block, 2, &number16));
    EXPECT_EQ(0x1234, number16);
    EXPECT_TRUE(QuarnSocketGetMinorTLVInt(block, 5, &number32));
    EXPECT_EQ(0x01020304u, number32);
    EXPECT_FALSE(QuarnSocketGetMinorTLVByte(block, 2, &byte));  // has two bytes
    EXPECT_EQ(0, byte);

    char text[2] = {};
    uint8_t length;
    // The buffer takes the first two of four bytes, while the length tells of all four.
    EXPECT_TRUE(QuarnSocketGetMinorTLVString(block, 5, text, &length));
    EXPECT_EQ(4, length);
    EXPECT_EQ(2, text[1]);
}

TEST(QuarnSetupDataTest, RefusesElementsBeyondTheEnd) {
    struct Case {
        Bytes block;
        bool found;
    };
    // In the seventh case the minor value takes 7 and the 0x00 after it. The rest, 0 1 9, then
    // reads as a major element of 0x0109 = 265 bytes with none left. In the last case the broken
    // minor comes after the match and is never reached.
    const Case kCases[] = {
        {{}, false},
        {{0x00}, false},
        {{0x00, 0}, false},
        {{0x00, 0, 1}, false},
        {{0x00, 0, 1, 9}, true},
        {{0x00, 0, 2, 9}, false},
        {{0x00, 0xFF, 0xFF, 9}, false},
        {{0x81, 1, 7, 0x00, 0, 1, 9}, true},
        {{0x81, 2, 7, 0x00, 0, 1, 9}, false},
        {{0x00, 0, 1, 9, 0x81, 200}, true},
    };
    for (const Case& c : kCases) {
        std::span<const uint8_t> value;
        EXPECT_EQ(c.found, QuarnSocketGetTLVValue(c.block, 0, &value)) << &c - kCases;
        EXPECT_EQ(c.found ? 1u : 0u, value.size()) << &c - kCases;
    }
}

TEST(QuarnSetupDataTest, BuildsWhatItReads) {
    Bytes generation(4), name(8);
    ASSERT_EQ(4u, QuarnTLV_EncodeInt(generation, 0x01020304));
    EXPECT_EQ(0u, QuarnTLV_EncodeInt(std::span(generation).first(3), 1));
    ASSERT_EQ(3u, QuarnTLV_EncodeString(name, "abc"));
    EXPECT_EQ(0u, QuarnTLV_EncodeString(name, "123456789"));
    Bytes large(300);
    // The buffer has room for 300 bytes, so what refuses 256 is the one-byte length of a minor
    // element.
    EXPECT_EQ(0u, QuarnTLV_EncodeString(large, std::string(256, 'x')));
    EXPECT_EQ(255u, QuarnTLV_EncodeString(large, std::string(255, 'x')));

    // Starts with a carried bit, which must survive as 0x22 in the block below.
    QuarnTLVElement elements[2] = {{.type = 0x20}, {}};
    QuarnTLV_SetMajor(&elements[0], QUARN_MAJOR_ROUTE_SPECIFIER, name.data(), 3);
    ASSERT_TRUE(QuarnTLV_SetMinor(&elements[1], QUARN_MINOR_GENERATION_ID, generation.data(), 4));
    // Tried on an element that is already filled: the block below shows that the refusal left it
    // alone.
    EXPECT_FALSE(QuarnTLV_SetMinor(&elements[1], 1, large.data(), 256));
    EXPECT_EQ((Bytes{0, 0, 0, 12, 0x22, 0, 3, 'a', 'b', 'c', 0x85, 4, 1, 2, 3, 4}),
              QuarnTLV_Build(elements));
    // Can be built, though QuarnSocketGetParams takes a length of 0 as a failure.
    EXPECT_EQ((Bytes{0, 0, 0, 0}), QuarnTLV_Build({}));

    constexpr QuarnTLVDataType kTypes[] = {QUARN_TLV_BYTE, QUARN_TLV_SHORT, QUARN_TLV_INT,
                                           QUARN_TLV_STRING};
    size_t size;
    EXPECT_TRUE(QuarnTLV_MinorValuesSize(kTypes, true, &size));
    EXPECT_EQ(1u + 2 + 4 + 255 + 8, size);
}

TEST(QuarnSetupDataTest, NamesTheUserModes) {
    EXPECT_STREQ("TCP-only", QuarnSocketUserModeName(QUARN_USER_MODE_TCP_ONLY));
    EXPECT_STREQ("Mixed-mode", QuarnSocketUserModeName(QUARN_USER_MODE_MIXED));
    EXPECT_STREQ("UDP-only", QuarnSocketUserModeName(QUARN_USER_MODE_UDP_ONLY));
    EXPECT_STREQ("Legacy", QuarnSocketUserModeName(QUARN_USER_MODE_LEGACY));
    EXPECT_STREQ("unknown", QuarnSocketUserModeName(0));
}

class QuarnSetupReadTest : public AsyncSocketTest {};

TEST_F(QuarnSetupReadTest, AnswersEachClientOnce) {
    struct Case {
        const char* name;
        uint32_t length;
        bool success;
    };
    // Both sides of the limit, and the empty block, which is a failure too.
    constexpr Case kCases[] = {{"nothing", 0, false},
                               {"a little", 10, true},
                               {"the most", QUARN_MAX_SETUP_DATA, true},
                               {"too much", QUARN_MAX_SETUP_DATA + 1, false}};
    struct Connection {
        QuarnSetupRead read;
        int answers = 0;
        bool success = false;
        std::string block;
        SocketOwner owner;
    };
    for (const Case& c : kCases) {
        SCOPED_TRACE(c.name);
        FakeTransport* const transport = FakeTransport::Create();
        Connection connection;
        connection.owner.Take(transport);
        // The owner goes on with what follows the block.
        const auto done = [](AsyncSocket*, std::span<const uint8_t> block, bool success,
                             void* clientData) {
            auto self = static_cast<Connection*>(clientData);
            self->answers++;
            self->success = success;
            self->block.assign(block.begin(), block.end());
            // Posts a receive from inside the completion. If the reader cancelled its own receive
            // only afterwards, this one would go with it and "next" would not arrive.
            EXPECT_EQ(ASOCKERR_SUCCESS, self->owner.RecvPartial());
        };
        QuarnSocketGetParams(transport, &connection.read, done, &connection);
        // A refused client sends no block here, so "next" follows its length directly.
        const std::string block(c.success ? c.length : 0, 'x');
        // The lengths fit in the two low bytes: 16,385 is 0x4001 and goes out as 0, 0, 0x40, 1.
        std::string stream = {0, 0, static_cast<char>(c.length >> 8), static_cast<char>(c.length)};
        stream += block + "next";
        for (size_t pos = 0; pos < stream.size();) {
            // At most 9000 bytes at a time, so the largest block needs more than one call. The
            // transport may take less than it is offered, and `pos` moves on by what it took.
            const size_t taken = transport->Receive(std::string_view(stream).substr(pos, 9000));
            // With nothing taken the loop would never end.
            ASSERT_NE(0u, taken);
            pos += taken;
        }
        EXPECT_EQ(1, connection.answers);
        EXPECT_EQ(c.success, connection.success);
        EXPECT_EQ(block, connection.block);
        // Exactly these four bytes: the reader left none of the block behind and took nothing
        // beyond it.
        EXPECT_EQ("next", connection.owner.received);
        connection.owner.Close();
        AsyncSocket_Release(transport);
    }
}

}  // namespace
