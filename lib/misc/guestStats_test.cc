/*
 * Builds buffers of records by hand and checks which of them GuestStats_Validate accepts, then
 * tests the number decoders on their own. Record lays out the bytes as a guest would, and Bytes
 * gives the view that the functions take.
 */
#include "lib/misc/guestStats.h"

#include <gtest/gtest.h>

#include <string>
#include <utility>
#include <vector>

namespace {

using std::string;

// A record of datums by bit.
string Record(const std::vector<std::pair<int, string>>& datums) {
    // The datums go out in the order given while the flags keep no order, so callers list them by
    // rising bit and use each bit once.
    uint32_t flags = 0;
    string bytes;
    for (const auto& [bit, data] : datums) {
        flags |= 1u << bit;
        // The size's low byte goes first, then its high byte.
        bytes += static_cast<char>(data.size());
        bytes += static_cast<char>(data.size() >> 8);
        bytes += data;
    }
    return string(reinterpret_cast<const char*>(&flags), 4) + bytes;
}

// The view doesn't own the text; a temporary string lasts until the end of the full expression,
// which is enough for a call.
std::span<const uint8_t> Bytes(const string& text) {
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

// Made by count, because a string built from the literal "\0" would stop at the NUL and be empty.
const string nul(1, '\0');
const string space = Record({{1, "ns" + nul}});

TEST(GuestStats, OnlySoundBuffersAreValid) {
    // The escapes are octal: "\16" is 14, one above the last known type, and "\11" to "\14" are 9
    // to 12, UInt64 to String.
    const struct {
        const char* what;
        string buffer;
        bool valid;
    } cases[] = {
        {"nothing", "", true},
        {"a cut header", "\2" + nul + nul, false},
        {"no flags", string(4, '\0'), false},
        {"a namespace", space, true},
        {"an empty namespace", Record({{1, nul}}), false},
        {"a namespace without an end", Record({{1, "ns"}}), false},
        {"a namespace that begins with NUL", Record({{1, nul + "s" + nul}}), false},
        {"a namespace that isn't UTF-8", Record({{1, "\xFF" + nul}}), false},
        {"an id without namespace", Record({{2, "\5"}}), false},
        {"an id after a namespace", space + Record({{2, "\5"}}), true},
        {"an id of 1", space + Record({{2, "\1"}}), false},
        {"an id of 3 bytes", space + Record({{2, "\1\1\1"}}), false},
        {"a unit of 0", Record({{5, ""}}), false},
        {"type 0", Record({{3, nul}}), false},
        {"type 14", Record({{3, "\16"}}), false},
        {"an 8-bit value", Record({{3, "\3"}, {7, "1"}}), true},
        {"an 8-bit value of 2 bytes", Record({{3, "\3"}, {7, "12"}}), false},
        {"a 32-bit value", Record({{3, "\6"}, {7, "1234"}}), true},
        {"a 32-bit value of 3 bytes", Record({{3, "\6"}, {7, "123"}}), false},
        {"a 64-bit value", Record({{3, "\11"}, {7, "12345678"}}), true},
        {"a float of 8 bytes", Record({{3, "\12"}, {7, "12345678"}}), false},
        {"a double of 8 bytes", Record({{3, "\13"}, {7, "12345678"}}), true},
        {"an empty text", Record({{3, "\14"}, {7, nul}}), true},
        {"a nil value", Record({{3, "\1"}, {7, ""}}), false},
        {"a type without value", Record({{3, "\1"}}), true},
        {"an unknown datum", Record({{0, "x"}, {31, "yz"}}), true},
    };
    for (const auto& row : cases) {
        EXPECT_EQ(GuestStats_Validate(Bytes(row.buffer)), row.valid) << row.what;
    }
}

TEST(GuestStats, ACutBufferIsNeverReadPastItsEnd) {
    const string whole = Record({{1, "ns" + nul}, {2, "\5"}, {3, "\14"}, {7, "text" + nul}});
    ASSERT_TRUE(GuestStats_Validate(Bytes(whole)));
    // The record has 22 bytes, and its flags promise all four datums, so each cut from 1 to 21
    // bytes must fail. Length 0 is left out because an empty buffer is valid.
    for (size_t length = 1; length < whole.size(); length++) {
        // A copy that ends at the cut lets a memory checker notice a read beyond it; behind a view
        // into the whole there would still be bytes.
        const std::vector<uint8_t> cut(whole.begin(), whole.begin() + static_cast<long>(length));
        EXPECT_FALSE(GuestStats_Validate(cut)) << length;
    }
}

TEST(GuestStats, NumbersAreWidened) {
    EXPECT_EQ(GuestStats_DecodeInt(Bytes("\xFE"), 0), -2);
    EXPECT_EQ(GuestStats_DecodeUInt(Bytes("\xFE"), 0), 0xFEu);
    EXPECT_EQ(GuestStats_DecodeInt({}, 0), 0);
    // With all 8 bytes there nothing is shifted, and the top bit of 0x88 is the sign.
    EXPECT_EQ(GuestStats_DecodeInt(Bytes("\1\2\3\4\5\6\7\x88"), 0), int64_t(0x8807060504030201));
    // The bytes 00 00 C0 3F are 0x3FC00000, the float 1.5.
    EXPECT_EQ(GuestStats_DecodeFloat(Bytes(nul + nul + "\xC0\x3F"), 0), 1.5);
    EXPECT_EQ(GuestStats_DecodeFloat(Bytes("123"), 0), std::nullopt);
}

}  // namespace
