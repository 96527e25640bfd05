/*
 * Checks the text services through their public calls, mostly with tables of inputs and expected
 * answers. The token, scanning and buffer checks are sequences instead: each call goes on from the
 * index, pointer or buffer that the one before it left, so their order matters. Failures are
 * checked for what they leave behind as well as for their result. The tests share no state with
 * each other.
 */
#include "lib/string/strUtil.h"

#include <gtest/gtest.h>

#include "lib/misc/containers/dynBuf.h"

namespace {

TEST(StrUtilTokens, RunsOutsideTheDelimiters) {
    const std::string_view text = ",,a,; 12,x";
    size_t index = 0;
    EXPECT_EQ(StrUtil_NextToken(&index, text, ",; "), "a");
    // The index stands on the comma behind "a", not behind the whole run of delimiters; the next
    // call skips those.
    EXPECT_EQ(index, 3u);
    int32_t number = 0;
    EXPECT_TRUE(StrUtil_NextTokenInt32(&number, &index, text, ",; "));
    EXPECT_EQ(number, 12);
    uint32_t other = 0;
    // "x" is a token but no number. The call still passes it, which is why the next one finds
    // nothing.
    EXPECT_FALSE(StrUtil_NextTokenUint32(&other, &index, text, ",; "));
    EXPECT_EQ(StrUtil_NextToken(&index, text, ",; "), std::nullopt);
    EXPECT_EQ(index, text.size());
    EXPECT_EQ(StrUtil_NextToken(&index, text, ",; "), std::nullopt);
}

TEST(StrUtilNumbers, WholeTextsInRange) {
    struct Answer {
        bool accepted;
        // Held as int64_t for all four parsers, so the largest uint64_t appears in the table as
        // -1.
        int64_t value = 0;
    };
    const Answer no{false};
    // The large numbers lie on the limits: 2147483648 is one too many for int32_t, 4294967295 is
    // the last uint32_t, and 18446744073709551616 is one too many for uint64_t. The text with a
    // NUL inside must be refused although its C string is "12".
    const struct {
        std::string text;
        Answer int32, uint32, int64, uint64;
    } rows[] = {
        {"0x10", {true, 16}, {true, 16}, {true, 16}, {true, 16}},
        {"010", {true, 8}, {true, 8}, {true, 8}, {true, 8}},
        {" +7", {true, 7}, {true, 7}, {true, 7}, {true, 7}},
        {"-1", {true, -1}, no, {true, -1}, {true, -1}},
        {"2147483648", no, {true, 2147483648}, {true, 2147483648}, {true, 2147483648}},
        {"4294967295", no, {true, 4294967295}, {true, 4294967295}, {true, 4294967295}},
        {"4294967296", no, no, {true, 4294967296}, {true, 4294967296}},
        {"18446744073709551615", no, no, no, {true, -1}},
        {"18446744073709551616", no, no, no, no},
        {"12abc", no, no, no, no},
        {"12 ", no, no, no, no},
        {std::string("12\0", 3), no, no, no, no},
        {"", no, no, no, no},
        {"-", no, no, no, no},
    };
    for (const auto& row : rows) {
        // The second argument only supplies the type that the parser writes to. A value is
        // compared only after success, since a refused text may have written one too.
        auto check = [&](auto parse, auto value, const Answer& expected) {
            EXPECT_EQ(parse(&value, row.text), expected.accepted) << row.text;
            if (expected.accepted) {
                EXPECT_EQ(static_cast<int64_t>(value), expected.value) << row.text;
            }
        };
        check(StrUtil_ParseInt32, int32_t{}, row.int32);
        check(StrUtil_ParseUint32, uint32_t{}, row.uint32);
        check(StrUtil_ParseInt64, int64_t{}, row.int64);
        check(StrUtil_ParseUint64, uint64_t{}, row.uint64);
    }

    const char* text = "42 4294967296";
    uint32_t value = 0;
    EXPECT_TRUE(StrUtil_ScanUint32(&value, &text));
    EXPECT_EQ(value, 42u);
    EXPECT_STREQ(text, " 4294967296");
    // The space is skipped, but 2^32 doesn't fit, so the pointer must still stand before the
    // space.
    EXPECT_FALSE(StrUtil_ScanUint32(&value, &text));
    EXPECT_STREQ(text, " 4294967296");
    EXPECT_EQ(value, 42u);
}

TEST(StrUtilFormatSize, UnitsAndDecimals) {
    // 1025 is close enough to a whole number to lose its decimal, 1100 isn't. UINT64_MAX becomes
    // 2^64 as a double, and divided by 2^40 that is 16777216.
    const struct {
        uint64_t bytes;
        const char* expected;
    } rows[] = {
        {0, "0 bytes"},    {1, "1 byte"},         {1023, "1023 bytes"},
        {1025, "1 KB"},    {1100, "1.1 KB"},      {1536, "1.5 KB"},
        {1 << 20, "1 MB"}, {5UL << 29, "2.5 GB"}, {UINT64_MAX, "16777216 TB"},
    };
    for (const auto& row : rows) {
        EXPECT_EQ(StrUtil_FormatSize(row.bytes), row.expected);
    }
}

TEST(StrUtilText, LinesAffixesAndWhiteSpace) {
    // "cde" and its newline make 4. In the next text the last line has no newline and wins with 3.
    EXPECT_EQ(StrUtil_GetLongestLineLength("ab\ncde\nf"), 4u);
    EXPECT_EQ(StrUtil_GetLongestLineLength("a\nbcd"), 3u);
    EXPECT_EQ(StrUtil_GetLongestLineLength(""), 0u);

    EXPECT_TRUE(StrUtil_StartsWith("scsi0:1", "scsi"));
    EXPECT_FALSE(StrUtil_StartsWith("scsi0:1", "SCSI"));
    EXPECT_TRUE(StrUtil_StartsWithNoCase("scsi0:1", "SCSI"));
    EXPECT_FALSE(StrUtil_StartsWithNoCase("scs", "SCSI"));
    EXPECT_TRUE(StrUtil_EqualsNoCase("scsi", "SCSI"));
    EXPECT_FALSE(StrUtil_EqualsNoCase("scsi0:1", "SCSI"));
    EXPECT_TRUE(StrUtil_EndsWith("a.qev", ".qev"));
    EXPECT_FALSE(StrUtil_EndsWith("qev", ".qev"));

    EXPECT_EQ(StrUtil_TrimWhitespace("  a b \t"), "a b");
    EXPECT_EQ(StrUtil_TrimWhitespace("   "), "");
    EXPECT_EQ(StrUtil_TrimWhitespace(""), "");
}

TEST(StrUtil, FindsWhatAMisspeltNameStandsFor) {
    constexpr std::string_view kNames[] = {
        "debian9-64", "debian10", "debian10-64", "Debian10-64", "other", "darwin10-64", "xy"};
    // A third of the length, rounded down, is permitted. "debian-64" may differ in 3, and
    // "debian9-64" wins with 1 over "debian10-64" with 2. "xz" may differ in none, so "xy" isn't
    // offered.
    const struct {
        const char* misspelt;
        std::vector<std::string_view> closest;
    } cases[] = {
        {"DEBIAN12-64", {"debian10-64"}},  // the same in other letters isn't another name
        {"debian1", {"debian10"}},
        {"debian-64", {"debian9-64"}},
        {"othre", {}},  // two of five letters
        {"xz", {}},
        {"", {}},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(StrUtil_FindClosest(c.misspelt, kNames), c.closest) << c.misspelt;
    }
}

TEST(StrUtilDynBufPrintf, AppendsAndGrows) {
    DynBuf buffer;
    std::string expected;
    // Even an empty text needs room for its NUL, so this makes the first step of 128 bytes.
    EXPECT_TRUE(StrUtil_DynBufPrintf(&buffer, "%s", ""));
    EXPECT_EQ(buffer.allocated, 128u);
    // 5 and 122 make 127, which with the NUL fills the first 128 bytes exactly; the single letter
    // after them forces growth. 300 and 5000 are longer than one step.
    for (int length : {5, 122, 1, 300, 5000}) {
        std::string piece(length, 'x');
        EXPECT_TRUE(StrUtil_DynBufPrintf(&buffer, "%s", piece.c_str()));
        expected += piece;
        EXPECT_EQ(DynBuf_Get(&buffer), expected);
        EXPECT_EQ(buffer.data[buffer.size], '\0');
    }
    // 0x110000 lies past the last Unicode character, so printing fails after the "abc"; the
    // contents must not show any of it.
    EXPECT_FALSE(StrUtil_DynBufPrintf(&buffer, "abc%lc", wint_t{0x110000}));
    EXPECT_EQ(DynBuf_Get(&buffer), expected);
}

}  // namespace
