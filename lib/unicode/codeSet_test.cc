/*
 * Checks conversion between named encodings with both iconv and ICU, then the UTF-8 and UTF-16
 * functions that depend on neither. The fixture chooses the converter through what it puts in a
 * temporary directory before it calls CodeSet_Init. That choice is state of the whole process, so
 * each test sets it at its start and takes it back at its end. Most tests walk a table of inputs
 * and print the row when a check fails. The name of the current encoding is tested in child
 * processes, because a process settles it only once.
 */
#include "lib/unicode/codeSet.h"

#include <gtest/gtest.h>
#include <stdlib.h>
#include <sys/stat.h>

#include <filesystem>
#include <fstream>

namespace {

// Once with the host's iconv and once with ICU, which a data file of the right name turns on (ICU
// finds its own data).
class CodeSetConvert : public testing::TestWithParam<bool> {
  protected:
    void SetUp() override {
        // An array and not a pointer to a literal, because mkdtemp writes the final name into it.
        char pattern[] = "/tmp/codeSet_testXXXXXX";
        directory_ = mkdtemp(pattern);
        std::string file = directory_ + "/icudt44l.dat";
        if (GetParam()) {
            // An empty file will do: CodeSet_Init only looks at whether it exists and isn't a
            // directory.
            std::ofstream(file) << "";
        } else {
            mkdir(file.c_str(), 0700);  // doesn't count
        }
        CodeSet_Init(directory_.c_str());
    }
    void TearDown() override {
        std::filesystem::remove_all(directory_);
        // The directory is gone by now, so this call brings iconv back and no later test inherits
        // ICU.
        CodeSet_Init(directory_.c_str());
    }

  private:
    std::string directory_;
};
INSTANTIATE_TEST_SUITE_P(IconvAndIcu, CodeSetConvert, testing::Bool());

TEST_P(CodeSetConvert, BetweenNamedEncodings) {
    // An empty `stop` means that the conversion must fail. Literals are split before letters such
    // as "e" since a hex escape takes all the hex digits that follow it. Inputs with zero bytes
    // give their length, as they would end at the first zero otherwise.
    const struct {
        const char* source;
        std::string_view bytes;
        const char* target;
        std::optional<std::string> stop;
    } rows[] = {
        {"UTF-8", "", "no-such-set", ""},
        {"UTF-8", "a", "no-such-set", std::nullopt},
        {"no-such-set", "a", "UTF-8", std::nullopt},
        {"UTF-8",
         "gr\xC3\xBC\xC3\x9F"
         "e",
         "ISO-8859-1",
         "gr\xFC\xDF"
         "e"},
        {"windows-1252", "\x80", "UTF-8", "\xE2\x82\xAC"},
        {"UTF-8", "\xE6\x97\xA5", "ISO-2022-JP", "\x1B$BF|\x1B(B"},
        {"UTF-16LE", std::string_view("\x3D\xD8\x00\xDE", 4), "UTF-8", "\xF0\x9F\x98\x80"},
        {"UTF-8", "a\xFF", "UTF-8", std::nullopt},
        {"UTF-8", "a\xE2\x82", "UTF-8", std::nullopt},
        {"UTF-8", "a\xE2\x82", "ISO-8859-1", std::nullopt},
        {"UTF-8", "\xE6\x97\xA5", "ISO-8859-1", std::nullopt},
        {"UTF-16LE", std::string_view("a\0b", 3), "UTF-8", std::nullopt},
    };
    for (const auto& row : rows) {
        EXPECT_EQ(CodeSet_Convert(row.source, row.bytes, row.target, CodeSetErrors::Stop), row.stop)
            << row.source << " " << testing::PrintToString(row.bytes) << " " << row.target;
    }
    // Larger than the 4096-byte chunks of both converters: 20002 bytes fill four and put 3618 in a
    // fifth, so the loops must carry on without losing or repeating anything.
    std::string large(10001, 'x');
    EXPECT_EQ(CodeSet_Convert("UTF-8", large, "UTF-16LE", CodeSetErrors::Stop)->size(), 20002u);
}

TEST_P(CodeSetConvert, GoesOnBehindTrouble) {
    // The rows put trouble in the middle and at the end, in the bytes and in the characters. The
    // lone surrogate in UTF-16LE shows that exactly one unit is stepped over, or the "z" behind it
    // would be misread.
    const struct {
        const char* source;
        std::string_view bytes;
        const char* target;
        std::string skipped;
        std::string before;  // of the replacement, which ICU and iconv choose differently
        std::string behind;
    } rows[] = {
        {"UTF-8", "name\xFF.img", "UTF-8", "name.img", "name", ".img"},
        {"UTF-8", "name\xE2\x82.img", "UTF-8", "name.img", "name", ".img"},
        {"UTF-8", "cut\xE2\x82", "UTF-8", "cut", "cut", ""},
        {"UTF-8", "a\xE6\x97\xA5z", "ISO-8859-1", "az", "a", "z"},
        {"UTF-16LE", std::string_view("a\0\x00\xDCz\0", 6), "UTF-8", "az", "a", "z"},
        {"US-ASCII", "a\xFCz", "ISO-8859-1", "az", "a", "z"},
    };
    for (const auto& row : rows) {
        std::string shown = std::string(row.source) + " " + testing::PrintToString(row.bytes);
        EXPECT_EQ(CodeSet_Convert(row.source, row.bytes, row.target, CodeSetErrors::Skip),
                  row.skipped)
            << shown;
        auto text = CodeSet_Convert(row.source, row.bytes, row.target, CodeSetErrors::Substitute);
        ASSERT_TRUE(text) << shown;
        // The replacement itself differs, so only its surroundings are compared. The length shows
        // that something was put in at all.
        EXPECT_TRUE(text->starts_with(row.before) && text->ends_with(row.behind) &&
                    text->size() > row.skipped.size())
            << shown << " " << testing::PrintToString(*text);
    }
}

TEST_P(CodeSetConvert, ValidBuffers) {
    // Empty input is accepted before the name is looked up; with ICU, any other input would end
    // the process for this name.
    EXPECT_TRUE(CodeSet_IsValidBuffer("", "no-such-set"));
    EXPECT_TRUE(CodeSet_IsValidBuffer("\x82\xA0", "Shift_JIS"));
    // The first byte of a two-byte character without its second.
    EXPECT_FALSE(CodeSet_IsValidBuffer("\x82", "Shift_JIS"));
    // An overlong form of "/", which must not pass as valid.
    EXPECT_FALSE(CodeSet_IsValidBuffer("\xC0\xAF", "UTF-8"));
}

TEST(CodeSet, CurrentCodeSetName) {
    // The expected text is a pattern that is searched for in the output. The angle brackets make
    // it match the whole name: without them, "ISO-8859-15" would also be found in an uncut
    // "ISO-8859-15,UTF-8".
    const struct {
        const char* encoding;
        const char* broken;
        const char* expected;
    } rows[] = {
        {nullptr, nullptr, "<UTF-8>"},
        {"", nullptr, "<UTF-8>"},
        {"ISO-8859-15,UTF-8", nullptr, "<ISO-8859-15>"},
        {"@locale,UTF-8", nullptr, "<ANSI_X3.4-1968>"},
        {nullptr, "", "<ANSI_X3.4-1968>"},
    };
    for (const auto& row : rows) {
        // Null removes the variable, which isn't the same as setting it to "": an empty
        // G_FILENAME_ENCODING is ignored, but an empty G_BROKEN_FILENAMES counts.
        auto set = [](const char* name, const char* value) {
            value != nullptr ? setenv(name, value, 1) : unsetenv(name);
        };
        // In a process of its own, since the name is read once.
        EXPECT_EXIT(
            {
                set("LC_ALL", "C");
                set("G_FILENAME_ENCODING", row.encoding);
                set("G_BROKEN_FILENAMES", row.broken);
                fprintf(stderr, "<%s>", CodeSet_CurrentCodeSetName());
                exit(0);
            },
            testing::ExitedWithCode(0), row.expected);
    }
}

TEST(CodeSet, Utf16) {
    EXPECT_EQ(CodeSet_Utf8ToUtf16le("A\xF0\x9F\x98\x80"), u"A\U0001F600");
    // A surrogate, and below it a value above U+10FFFF: both are refused here, though
    // CodeSet_DecodeUtf8Char accepts them.
    EXPECT_EQ(CodeSet_Utf8ToUtf16le("\xED\xA0\x80"), std::nullopt);
    EXPECT_EQ(CodeSet_Utf8ToUtf16le("\xF4\x90\x80\x80"), std::nullopt);
    // Six bytes are three units: "A" and the pair 0xD83D 0xDE00.
    EXPECT_EQ(CodeSet_Utf16leToUtf8(u"A\U0001F600", 6), "A\xF0\x9F\x98\x80");
    EXPECT_EQ(CodeSet_Utf16leToUtf8("A\0B", 3), std::nullopt);
    // A low surrogate without a high one, then a high one at the very end.
    EXPECT_EQ(CodeSet_Utf16leToUtf8("\x00\xDC", 2), std::nullopt);
    EXPECT_EQ(CodeSet_Utf16leToUtf8("\x3D\xD8", 2), std::nullopt);
}

TEST(CodeSet, Characters) {
    const struct {
        std::string_view text;
        size_t length;
        char32_t codePoint;
    } rows[] = {
        {"", 0, 0},
        {"a", 1, 'a'},
        {"\xC3\xA9", 2, 0xE9},
        {"\xE2\x82\xAC", 3, 0x20AC},
        {"\xED\xA0\x80", 3, 0xD800},
        {"\xF4\xBF\xBF\xBF", 4, 0x13FFFF},
        {"\xC0\x80", 0, 0},
        {"\xE0\x80\x80", 0, 0},
        {"\xF0\x80\x80\x80", 0, 0},
        {"\xF5\x80\x80\x80", 0, 0},
        {"\xE2\x82", 0, 0},
        {"\xC3z", 0, 0},
    };
    for (const auto& row : rows) {
        // Starts at 0, so the rows that fail also show that the output is left untouched.
        char32_t value = 0;
        EXPECT_EQ(CodeSet_DecodeUtf8Char(row.text.begin(), row.text.end(), &value), row.length)
            << testing::PrintToString(row.text);
        EXPECT_EQ(value, row.codePoint);
    }

    EXPECT_EQ(CodeSet_CountCodePoints("a\xC3\xA9"
                                      "b"),
              3);
    EXPECT_EQ(CodeSet_CountCodePoints("a\xC3"), -1);
    EXPECT_EQ(CodeSet_CharOffsetToByteOffset("a\xC3\xA9"
                                             "b",
                                             2),
              3);
    // One past the last character is still allowed and gives the end of the text; the offset after
    // that is not.
    EXPECT_EQ(CodeSet_CharOffsetToByteOffset("a\xC3\xA9"
                                             "b",
                                             3),
              4);
    EXPECT_EQ(CodeSet_CharOffsetToByteOffset("a\xC3\xA9"
                                             "b",
                                             4),
              -1);
    EXPECT_EQ(CodeSet_Utf8ToCodePoints("a\xC3\xA9"), U"a\u00E9");
    EXPECT_EQ(CodeSet_Utf8ToCodePoints("a\xC3"), std::nullopt);
    EXPECT_EQ(CodeSet_CodePointsToUtf8(U"a\u00E9"), "a\xC3\xA9");
    const char32_t surrogate = 0xD800;
    const char32_t tooLarge = 0x110000;
    EXPECT_EQ(CodeSet_CodePointsToUtf8({&surrogate, 1}), "\xED\xA0\x80");
    EXPECT_EQ(CodeSet_CodePointsToUtf8({&tooLarge, 1}), std::nullopt);
}

}  // namespace
