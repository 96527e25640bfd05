/*
 * Runs the validator, the six converters and the hiding of controls over tables of inputs with
 * their expected results. The converter tests hand their rows to one template, which calls a
 * converter on a small buffer and compares the result code, the units written and the units
 * consumed, so a cursor that stops in the wrong place fails as well. Expected text is written out
 * as literals instead of being computed.
 */
#include "lib/unicode/unicodeConvert.h"

#include <gtest/gtest.h>

#include <string>

namespace {

using Result = UnicodeConvertResult;
constexpr auto kStrict = UnicodeConvertMode::Strict;
constexpr auto kLenient = UnicodeConvertMode::Lenient;

// Every sequence of up to four bytes that matters, against the definition.
TEST(UTF8Validator, AcceptsExactlyTheWellFormed) {
    // The valid rows are the ends of the ranges: U+0080 and U+07FF for two bytes, U+0800, U+D7FF
    // and U+E000 for three, U+10000 and U+10FFFF for four. E0 9F 80, ED A0 80 and F4 90 80 80
    // leave them by the second byte.
    const struct {
        std::string_view text;
        bool valid;
    } rows[] = {
        {"", true},
        {std::string_view("a\0b", 3), true},
        {"\xC2\x80\xDF\xBF", true},
        {"\xE0\xA0\x80\xED\x9F\xBF\xEE\x80\x80", true},
        {"\xF0\x90\x80\x80\xF4\x8F\xBF\xBF", true},
        {"\x80", false},
        {"\xC0\xAF", false},
        {"\xC1\xBF", false},
        {"\xC2", false},
        {"\xC2\x41", false},
        {"\xE0\x9F\x80", false},
        {"\xED\xA0\x80", false},
        {"\xE2\x82", false},
        {"\xE2\x82\x41", false},
        {"\xF0\x8F\x80\x80", false},
        {"\xF0\x9F\x98", false},
        {"\xF4\x90\x80\x80", false},
        {"\xF5\x80\x80\x80", false},
        {"\xFF", false},
    };
    for (const auto& row : rows) {
        EXPECT_EQ(UTF8Validator_IsValid(row.text), row.valid) << testing::PrintToString(row.text);
        // Wherever it is beside the long steps over ASCII.
        for (size_t before = 0; before < 70; before++) {
            // Behind a character that is cut short, the "b"s put ASCII where its next byte
            // belongs, which is just as invalid as the end of the text.
            std::string text =
                std::string(before, 'a') + std::string(row.text) + std::string(40, 'b');
            EXPECT_EQ(UTF8Validator_IsValid(text), row.valid) << before;
        }
    }
    EXPECT_TRUE(UnicodeIsLegalUTF8("\xE2\x82\xAC", 3));
    EXPECT_FALSE(UnicodeIsLegalUTF8("\xE2\x82\xAC", 2));
    EXPECT_FALSE(UnicodeIsLegalUTF8("ab", 2));
    const char* euro = "\xE2\x82\xAC!";
    EXPECT_TRUE(UnicodeIsLegalUTF8Sequence(euro, euro + 4));
    EXPECT_FALSE(UnicodeIsLegalUTF8Sequence(euro, euro + 2));
}

template <typename Source, typename Target>
using Converter = Result (*)(const Source**, const Source*, Target**, Target*, UnicodeConvertMode);

template <typename Source, typename Target>
struct Row {
    std::basic_string<Source> source;
    UnicodeConvertMode mode;
    Result result;
    std::basic_string<Target> target;
    // Units of the source, not characters: U+1F600 counts 2 in UTF-16 and 4 in UTF-8.
    size_t consumed;
    // Units of the target, at most the 16 that the buffer in Check has.
    size_t room = 16;
};

template <typename Source, typename Target>
void Check(Converter<Source, Target> convert, std::initializer_list<Row<Source, Target>> rows) {
    int number = 0;
    for (const auto& row : rows) {
        Target buffer[16];
        Target* target = buffer;
        const Source* source = row.source.data();
        Result result =
            convert(&source, source + row.source.size(), &target, buffer + row.room, row.mode);
        EXPECT_EQ(result, row.result) << number;
        EXPECT_EQ(std::basic_string<Target>(buffer, target), row.target) << number;
        EXPECT_EQ(static_cast<size_t>(source - row.source.data()), row.consumed) << number;
        number++;
    }
}

TEST(UnicodeConvert, FromUTF32) {
    const std::u32string surrogate{'a', 0xD800, 'b'};
    const std::u32string tooLarge{'a', 0x110000, 'b'};
    // U+1F600 becomes the pair D83D DE00. With room for one unit neither half is written, and the
    // source cursor stays in front of the character.
    Check<char32_t, char16_t>(UnicodeConvert_UTF32ToUTF16,
                              {{U"a\U0001F600", kStrict, Result::Done, u"a\U0001F600", 2},
                               {U"\U0001F600", kStrict, Result::TargetExhausted, u"", 0, 1},
                               {surrogate, kStrict, Result::SourceIllegal, u"a", 1},
                               {surrogate, kLenient, Result::Done, u"a\uFFFDb", 3},
                               {tooLarge, kStrict, Result::SourceIllegal, u"ab", 3},
                               {tooLarge, kLenient, Result::Done, u"a\uFFFDb", 3}});
    // In the second row "a" leaves two of three bytes and the euro sign needs three, so the
    // cursors stay behind "a". A lenient U+D800 is written as ED A0 80, which the validator
    // refuses.
    Check<char32_t, char>(UnicodeConvert_UTF32ToUTF8,
                          {{U"a\u00E9\u20AC\U0001F600", kStrict, Result::Done,
                            "a\xC3\xA9\xE2\x82\xAC\xF0\x9F\x98\x80", 4},
                           {U"a\u20AC", kStrict, Result::TargetExhausted, "a", 1, 3},
                           {surrogate, kStrict, Result::SourceIllegal, "a", 1},
                           {surrogate, kLenient, Result::Done,
                            "a\xED\xA0\x80"
                            "b",
                            3},
                           {tooLarge, kStrict, Result::SourceIllegal,
                            "a\xEF\xBF\xBD"
                            "b",
                            3},
                           {tooLarge, kLenient, Result::SourceIllegal,
                            "a\xEF\xBF\xBD"
                            "b",
                            3}});
}

TEST(UnicodeConvert, FromUTF16) {
    const std::u16string unpaired{'a', 0xDC00, 'b'};
    // A high surrogate at the end may still get its other half, so it counts as cut off and not as
    // unpaired, even in lenient mode.
    const std::u16string cut{'a', 0xD83D};
    Check<char16_t, char32_t>(UnicodeConvert_UTF16ToUTF32,
                              {{u"a\U0001F600", kStrict, Result::Done, U"a\U0001F600", 3},
                               {cut, kLenient, Result::SourceExhausted, U"a", 1},
                               {unpaired, kStrict, Result::SourceIllegal, U"a", 1},
                               {unpaired, kLenient, Result::Done, {'a', 0xDC00, 'b'}, 3}});
    Check<char16_t, char>(UnicodeConvert_UTF16ToUTF8,
                          {{u"\U0001F600", kStrict, Result::Done, "\xF0\x9F\x98\x80", 2},
                           {u"\U0001F600", kStrict, Result::TargetExhausted, "", 0, 3},
                           {unpaired, kStrict, Result::SourceIllegal, "a", 1},
                           {unpaired, kLenient, Result::Done,
                            "a\xED\xB0\x80"
                            "b",
                            3}});
}

TEST(UnicodeConvert, FromUTF8) {
    const std::string surrogate =
        "a\xED\xA0\x80"
        "b";
    const std::string tooLarge =
        "a\xF4\x90\x80\x80"
        "b";
    // Lenient mode excuses surrogates and values that are too large, but not overlong forms or
    // stray continuation bytes. A cut character leaves the cursor on its first byte, so a caller
    // can go on from there with more input.
    Check<char, char16_t>(UnicodeConvert_UTF8ToUTF16,
                          {{"a\xF0\x9F\x98\x80", kStrict, Result::Done, u"a\U0001F600", 5},
                           {"a\xE2\x82", kStrict, Result::SourceExhausted, u"a", 1},
                           {"a\xC0\xAF", kLenient, Result::SourceIllegal, u"a", 1},
                           {"a\x80", kLenient, Result::SourceIllegal, u"a", 1},
                           {surrogate, kStrict, Result::SourceIllegal, u"a", 1},
                           {surrogate, kLenient, Result::Done, u"a\uFFFDb", 5},
                           {tooLarge, kStrict, Result::SourceIllegal, u"a", 1},
                           {tooLarge, kLenient, Result::Done, u"a\uFFFDb", 6}});
    // Unlike UTF-16, where a strict conversion stops at F4 90 80 80 with 1 byte consumed, UTF-32
    // gets U+FFFD and the conversion runs to the end at 6 before it reports SourceIllegal.
    Check<char, char32_t>(UnicodeConvert_UTF8ToUTF32,
                          {{"\xE2\x82\xAC", kStrict, Result::Done, U"\u20AC", 3},
                           {surrogate, kStrict, Result::SourceIllegal, U"a", 1},
                           {surrogate, kLenient, Result::Done, U"a\uFFFDb", 5},
                           {tooLarge, kStrict, Result::SourceIllegal, U"a\uFFFDb", 6}});
}

TEST(Unicode, HidesWhatCommandsATerminal) {
    const struct {
        std::string text;
        std::string shown;
    } rows[] = {
        {"", ""},
        {"a\tb\n", "a\tb\n"},
        {"\x1B]0;x\x07\r\b\x7F", "?]0;x????"},
        {std::string("a\0b", 3), "a?b"},
        {"\xC2\x9B"
         "2J\xC2\x80",
         "??2J??"},
        {"\xC2\xA0\xC3\x9B\xE2\x82\x9B\xF0\x9F\x98\x80",
         "\xC2\xA0\xC3\x9B\xE2\x82\x9B\xF0\x9F\x98\x80"},
        {"\x9B"
         "2J \xE9t\xE9",
         "?2J \xE9t\xE9"},           // Latin-1
        {"\xE0\x82\x9B", "\xE0??"},  // an overlong form
        {"\xC2", "\xC2"},
    };
    for (const auto& row : rows) {
        std::string text = row.text;
        Unicode_HideControls(text);
        EXPECT_EQ(text, row.shown) << testing::PrintToString(row.text);
    }
}

}  // namespace
