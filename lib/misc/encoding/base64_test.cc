/*
 * Checks the encoder and decoder against fixed pairs of bytes and text, then the decoder's
 * treatment of stray characters, then buffers one byte too small and just large enough.
 */
#include "lib/misc/encoding/base64.h"

#include <gtest/gtest.h>

namespace {

// A string compares directly with the literals, and a failure stays distinct from an empty result.
std::optional<std::string> Decode(std::string_view text) {
    auto bytes = Base64_EasyDecode(text);
    return bytes ? std::optional(std::string(bytes->begin(), bytes->end())) : std::nullopt;
}

TEST(Base64, BothWays) {
    const struct {
        std::string_view bytes;
        std::string_view text;
    } rows[] = {{"", ""},        {"a", "YQ=="},        {"ab", "YWI="},
                {"abc", "YWJj"}, {"abcd", "YWJjZA=="}, {"\xFB\xEF\xFF", "++//"}};
    // The rows leave remainders of 0, 1 and 2 bytes; the last one reaches digits 62 and 63.
    for (const auto& row : rows) {
        EXPECT_EQ(Base64_EasyEncode(row.bytes.data(), row.bytes.size()), row.text);
        EXPECT_EQ(Decode(row.text), row.bytes);
        EXPECT_EQ(Base64_EncodedLength(row.bytes.size()), row.text.size() + 1);
        EXPECT_EQ(Base64_DecodedLength(row.text), row.bytes.size());
        EXPECT_TRUE(Base64_IsValid(row.text));
    }
}

TEST(Base64, DecodingIsExactAboutLettersOnly) {
    EXPECT_EQ(Decode("YW\r\n Jj"), "abc");
    EXPECT_EQ(Decode("YQ==garbage!"), "a");
    EXPECT_EQ(Decode("YW!j"), std::nullopt);
    EXPECT_EQ(Decode("YQ"), std::nullopt);
    // Six characters get room for 3 bytes, so the fifth digit finds the buffer full.
    EXPECT_EQ(Decode("YWJjYQ"), std::nullopt);
    EXPECT_FALSE(Base64_IsValid("YW Jj"));
}

TEST(Base64, BuffersThatFitExactly) {
    char text[5];
    size_t length = 9;
    // The text is 4 characters, so only the NUL is short of room. The 9 in `length` shows that
    // failure writes a 0.
    EXPECT_FALSE(Base64_Encode("a", 1, text, 4, &length));
    EXPECT_EQ(length, 0u);
    EXPECT_TRUE(Base64_Encode("a", 1, text, 5, &length));
    EXPECT_EQ(length, 4u);
    EXPECT_STREQ(text, "YQ==");
    EXPECT_FALSE(Base64_Encode("", 0, text, 0, nullptr));

    char bytes[3];
    EXPECT_FALSE(Base64_Decode("YWJj", bytes, 2, &length));
    EXPECT_EQ(length, 0u);
    EXPECT_TRUE(Base64_Decode("YWJj", bytes, 3, &length));
    EXPECT_EQ(length, 3u);
}

}  // namespace
