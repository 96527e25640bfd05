/*
 * Checks encoding names and numbers, the conversion of text to and from bytes, and the functions
 * that count, cut, search and compare text by characters. Local stands for the host's encoding,
 * which a process reads once. The rows with it expect UTF-8, so the test that sets another
 * encoding runs in child processes. So do the calls that are expected to end the process, which
 * are told by exit code 255 and a message.
 */
#include "lib/unicode/unicode.h"

#include <gtest/gtest.h>
#include <stdlib.h>
#include <unistd.h>

#include "lib/unicode/codeSet.h"

namespace {

using enum UnicodeEncoding;

TEST(UnicodeEncodings, ByName) {
    // In these rows case, hyphens and underscores don't count. -2 is the answer for a name that
    // isn't supported, and also for a Windows number that is missing or, like 99999999999, doesn't
    // fit into 32 bits.
    const struct {
        const char* name;
        int value;
    } rows[] = {
        {"UTF-8", 0},
        {"utf8", 0},
        {"Utf_8", 0},
        {"latin1", 8},
        {"ISO_8859-1", 8},
        {"windows-1252", 35},
        {"Windows-1252", 35},
        {"Windows-20127", 7},
        {"windows-950", 22},
        {"646", 7},
        {"ASMO-708", 13},
        {"windows-708", 13},
        {"KSC_5601", 62},
        {"5601", 62},
        {"EUC-KR", 62},
        {"ISO-2022-JP", 29},
        {"csISO2022JP", 29},
        {"TIS-620", 323},
        {"windows-874", 253},
        {"windows-50221", 293},
        {"ibm-813", -2},
        {"EUC-CN", -2},
        {"cp284", -2},
        {"no-such-set", -2},
        {"windows-", -2},
        {"windows-99999999999", -2},
        {"", -2},
    };
    for (const auto& row : rows) {
        EXPECT_EQ(static_cast<int>(UnicodeIANALookup(row.name)), row.value) << row.name;
    }
}

TEST(UnicodeEncodings, ByNumber) {
    int supported = 0;
    for (int value = 0; value <= 323; value++) {
        auto encoding = UnicodeEncoding{value};
        EXPECT_TRUE(Unicode_EncodingInRange(encoding));
        std::string name = Unicode_EncodingEnumToName(encoding);
        UnicodeEncoding found = UnicodeIANALookup(name);
        // Counts the numbers whose name leads back to them. A number that is in range but whose
        // encoding isn't supported gives Unknown, which is no failure.
        supported += found == encoding;
        // Three names are found in a row before their own.
        EXPECT_TRUE(found == encoding || found == Unknown || value == 253 || value == 293 ||
                    value == 294)
            << name;
    }
    EXPECT_EQ(supported, 74);
    EXPECT_STREQ(Unicode_EncodingEnumToName(Ascii), "ASCII");
    EXPECT_STREQ(Unicode_EncodingEnumToName(UnicodeEncoding{13}), "ISO-8859-6");
    EXPECT_FALSE(Unicode_EncodingInRange(UnicodeEncoding{324}));
    EXPECT_FALSE(Unicode_EncodingInRange(Unknown));
    EXPECT_EXIT(Unicode_EncodingEnumToName(UnicodeEncoding{324}), testing::ExitedWithCode(255),
                "NOT_REACHED");
}

TEST(UnicodeText, FromBytes) {
    EXPECT_EQ(Unicode_AllocWithLength("gr\xFC"
                                      "n",
                                      -1, Latin1),
              "gr\xC3\xBC"
              "n");
    EXPECT_EQ(Unicode_AllocWithLength("gr\xFC"
                                      "n",
                                      3, Latin1),
              "gr\xC3\xBC");
    // The terminator of UTF-16 is a whole unit: a search for a zero byte would end inside "a",
    // which is 61 00.
    EXPECT_EQ(Unicode_AllocWithLength(u"a\u20ACb", -1, Utf16le),
              "a\xE2\x82\xAC"
              "b");
    EXPECT_EQ(Unicode_AllocWithLength("a\xFF.b", -1, Local), "a\xEF\xBF\xBD.b");
    // An encoding that can't be converted ends the process here, while Unicode_IsBufferValid
    // answers false for the same number.
    EXPECT_EXIT((void)Unicode_AllocWithLength("a", -1, UnicodeEncoding{305}),
                testing::ExitedWithCode(255), "PANIC lib/unicode/unicode.cc");
}

TEST(UnicodeText, ToBytes) {
    // No bytes come back if one character has no form in the encoding, like the euro sign in
    // Latin-1. Text that isn't UTF-8 passes unchanged to Utf8, but not to Local or Utf16le.
    const struct {
        std::string_view text;
        UnicodeEncoding encoding;
        std::optional<std::string> bytes;
    } rows[] = {
        {"gr\xC3\xBC", Utf8, "gr\xC3\xBC"},
        {"gr\xC3\xBC", Local, "gr\xC3\xBC"},
        {"gr\xC3\xBC", Latin1, "gr\xFC"},
        {"gr\xC3\xBC", Ascii, std::nullopt},
        {"gr", Ascii, "gr"},
        {"\xE2\x82\xAC", Latin1, std::nullopt},
        {"a\xE2\x82\xAC", Utf16le, std::string("a\0\xAC\x20", 4)},
        {"a\xFF", Utf8, "a\xFF"},
        {"a\xFF", Local, std::nullopt},
        {"a\xFF", Utf16le, std::nullopt},
    };
    for (const auto& row : rows) {
        EXPECT_EQ(Unicode_GetAllocBytes(row.text, row.encoding), row.bytes);
        EXPECT_EQ(Unicode_CanConvertTo(row.text, row.encoding), row.bytes.has_value());
        if (row.bytes) {
            EXPECT_LT(row.bytes->size(), Unicode_EstimateBytes(row.text, row.encoding));
        }
    }
    // The estimate is an upper bound and far from tight: "abc" takes 6 bytes in UTF-16.
    EXPECT_EQ(Unicode_EstimateBytes("abc", Utf16le), 26u);
    EXPECT_EQ(Unicode_EstimateBytes("", Utf32), 40u);
    EXPECT_EQ(Unicode_EstimateBytes("\xE2\x82\xAC", Ascii), 12u);
}

TEST(UnicodeText, CopiedIntoBuffers) {
    const struct {
        std::string_view text;
        UnicodeEncoding encoding;
        // Bytes of the buffer, terminator included. A size of 4 leaves 3 for UTF-8 text; behind
        // "ab" one is free and C3 A9 needs two, so the copy ends there.
        size_t size;
        bool whole;
        std::string bytes;
        // Bytes of the terminator. In UTF-16 a size of 7 holds three units; "a" and the surrogate
        // pair would fill them, so the pair is left out whole.
        size_t unit = 1;
    } rows[] = {
        {"ab\xC3\xA9", Utf8, 4, false, "ab"},
        {"ab\xC3\xA9", Utf8, 5, true, "ab\xC3\xA9"},
        {"ab\xC3\xA9", Ascii, 5, false, ""},
        {"abc", Ascii, 3, false, "ab"},
        {"ab\xC3\xA9", Latin1, 4, true, "ab\xE9"},
        {"abc", Utf16le, 7, false, std::string("a\0b\0", 4), 2},
        {"a\xF0\x9F\x98\x80", Utf16le, 7, false, std::string("a\0", 2), 2},
        {"a\xF0\x9F\x98\x80", Utf16le, 8, true, std::string("a\0\x3D\xD8\x00\xDE", 6), 2},
    };
    for (const auto& row : rows) {
        // The filling shows that nothing behind the terminator is written, and that there is a
        // terminator even where the text can't be converted and nothing is copied.
        std::string buffer(16, '#');
        size_t copied;
        EXPECT_EQ(Unicode_CopyBytes(buffer.data(), row.text, row.size, &copied, row.encoding),
                  row.whole);
        EXPECT_EQ(copied, row.bytes.size());
        std::string expected = row.bytes + std::string(row.unit, '\0');
        expected.resize(16, '#');
        EXPECT_EQ(buffer, expected);
    }
}

TEST(UnicodeText, BuffersAreChecked) {
    EXPECT_TRUE(Unicode_IsBufferValid(nullptr, -1, Utf8));
    EXPECT_TRUE(Unicode_IsBufferValid("a\xC3\xA9", -1, Local));
    EXPECT_FALSE(Unicode_IsBufferValid("a\xC3\xA9", 2, Utf8));
    EXPECT_FALSE(Unicode_IsBufferValid("a\xC3\xA9", -1, Ascii));
    EXPECT_TRUE(Unicode_IsBufferValid("\xE9", -1, Latin1));
    EXPECT_FALSE(Unicode_IsBufferValid("\xE9", -1, UnicodeEncoding{305}));

    EXPECT_EQ(Unicode_BufferByteLength("abc", Latin1), 3u);
    // U+0100 is 00 01 in this order, so the end has to be found by whole units and not at the
    // first zero byte.
    EXPECT_EQ(Unicode_BufferByteLength(u"\u0100b", Utf16le), 4u);
    EXPECT_EQ(Unicode_BufferByteLength(U"\u0100b", Utf32), 8u);
    EXPECT_EQ(Unicode_EscapeBuffer("a\n\\\x7F\xFFz", -1, Utf8), "a\\x0A\\x5C\\x7F\\xFFz");
}

TEST(UnicodeCharacters, Ranges) {
    const char* text =
        "a\xC3\xA9"
        "b";
    const struct {
        // Counted in code points. A start that is negative or behind the end selects nothing, and
        // the replacement is then appended. A length of PTRDIFF_MAX means up to the end, although
        // start plus length would overflow.
        ptrdiff_t start, length;
        const char* expected;
        const char* replaced;  // by "XY"
    } rows[] = {
        {0, -1,
         "a\xC3\xA9"
         "b",
         "XY"},
        {1, 1, "\xC3\xA9", "aXYb"},
        {1, -1,
         "\xC3\xA9"
         "b",
         "aXY"},
        {2, PTRDIFF_MAX, "b", "a\xC3\xA9XY"},
        {9, 1, "",
         "a\xC3\xA9"
         "bXY"},
        {-1, 1, "",
         "a\xC3\xA9"
         "bXY"},
    };
    for (const auto& row : rows) {
        EXPECT_EQ(Unicode_Substr(text, row.start, row.length), row.expected);
        EXPECT_EQ(Unicode_ReplaceRange(text, row.start, row.length, "WXYZ", 1, 2), row.replaced);
    }
    EXPECT_EQ(Unicode_LengthInCodePoints(text), 3);
    EXPECT_EQ(Unicode_LengthInCodePoints("\xFF"), -1);
    EXPECT_EXIT((void)Unicode_Substr("\xFF", 0, 1), testing::ExitedWithCode(255),
                "Unicode_Substr: invalid UTF8 string @ ");
}

TEST(UnicodeCharacters, Searches) {
    const struct {
        const char* text;
        // A match must lie wholly in the range: 1 and 3 select "ana", so the "an" at 3 sticks out
        // and the last match is at 1. Positions count from the start of the text, not of the
        // range.
        ptrdiff_t start, length;
        const char* what;
        ptrdiff_t first, last;
    } rows[] = {
        {"banana", 0, -1, "an", 1, 3},   {"banana", 2, -1, "an", 3, 3},
        {"banana", 1, 3, "an", 1, 1},    {"banana", 2, 2, "an", -1, -1},
        {"banana", 2, -1, "", 2, 2},     {"ab", 0, -1, "abc", -1, -1},
        {"\xC3\xA9n", 0, -1, "n", 1, 1},
    };
    for (const auto& row : rows) {
        EXPECT_EQ(Unicode_FindSubstrInRange(row.text, row.start, row.length, row.what, 0, -1),
                  row.first);
        EXPECT_EQ(Unicode_FindLastSubstrInRange(row.text, row.start, row.length, row.what, 0, -1),
                  row.last);
    }
}

TEST(UnicodeCharacters, Comparison) {
    const struct {
        const char* a;
        const char* b;
        // For "abc" and "ABD" the case decides first, 61 being above 41; without it "c" against
        // "D" does. U+FF41 is below U+1F600, whose first unit in UTF-16, D83D, would come before
        // it.
        int sensitive, ignoring;
    } rows[] = {
        {"abc", "abc", 0, 0},
        {"abc", "ABD", 1, -1},
        {"abc", "ab", 1, 1},
        {"\xC3\x89t\xC3\xA9", "\xC3\xA9T\xC3\x89", -1, 0},
        {"\xCE\xA3", "\xCF\x82", -1, 0},  // capital and final sigma
        {"stra\xC3\x9F"
         "e",
         "strasse", 1, 1},                             // one character is never two
        {"\xEF\xBD\x81", "\xF0\x9F\x98\x80", -1, -1},  // UTF-16 would order them otherwise
    };
    for (const auto& row : rows) {
        auto compare = [](const char* a, const char* b, UnicodeCase rule) {
            return Unicode_CompareRange(a, 0, -1, b, 0, -1, rule);
        };
        EXPECT_EQ(compare(row.a, row.b, UnicodeCase::Sensitive), row.sensitive) << row.a;
        EXPECT_EQ(compare(row.b, row.a, UnicodeCase::Sensitive), -row.sensitive) << row.a;
        EXPECT_EQ(compare(row.a, row.b, UnicodeCase::Ignore), row.ignoring) << row.a;
    }
    EXPECT_EQ(Unicode_CompareRange("xabc", 1, 2, "abz", 0, 2, UnicodeCase::Sensitive), 0);
}

// Each in a new process, since the host's encoding is read once.
TEST(UnicodeInitProcess, ConvertsArgumentsAndEnvironment) {
    // This style starts the test program afresh for the child; a plain fork would inherit an
    // encoding that an earlier test had already read.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const char* list[] = {"qev",
                          "gr\xFC"
                          "n.qev",
                          nullptr};
    EXPECT_EXIT(
        {
            setenv("G_FILENAME_ENCODING", "ISO-8859-1", 1);
            char** arguments = const_cast<char**>(list);
            setenv("NAME", "\xE9", 1);
            for (int i = 0; i < 2; i++) {
                Unicode_InitProcess(&arguments, &environ);
            }
            fprintf(stderr, "<%s %s %d>", arguments[1], getenv("NAME"), arguments[2] == nullptr);
            exit(0);
        },
        testing::ExitedWithCode(0),
        "<gr\xC3\xBC"
        "n.qev \xC3\xA9 1>");
    EXPECT_EXIT(
        {
            setenv("G_FILENAME_ENCODING", "KOI8-R", 1);
            char** none = environ;
            Unicode_InitProcess(&none, &environ);
        },
        testing::ExitedWithCode(255), "Unsupported local character encoding \"KOI8-R\"");
}

}  // namespace
