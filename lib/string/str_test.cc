/*
 * Checks the print engine and the bounded copies through the public calls. Formats that are the
 * engine's own are compared with written-out results, and those it shares with printf with what
 * the host prints. The locale's conventions come from a variable in this program, which the locale
 * test rewrites; tests that expect "." as the decimal point rely on its first value. Calls that
 * end the process are run in a child process, so the test itself goes on.
 */
#include "lib/string/str.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cfloat>
#include <climits>
#include <clocale>
#include <cmath>
#include <random>

// The engine's own extensions are unknown to the compiler.
#pragma GCC diagnostic ignored "-Wformat"
#pragma GCC diagnostic ignored "-Wformat-extra-args"
#pragma GCC diagnostic ignored "-Wformat-security"
#pragma GCC diagnostic ignored "-Wformat-zero-length"
#pragma GCC diagnostic ignored "-Wformat-truncation"
#pragma GCC diagnostic ignored "-Wformat-overflow"

// Conventions that no locale of the test machine is sure to have.
static char plainPoint[] = ".";
// As a separator this means none, and as a grouping it means that digits aren't grouped.
static char nothing[] = "";
static lconv conventions{
    .decimal_point = plainPoint, .thousands_sep = nothing, .grouping = nothing};
// Takes the place of the C library's function in this program, so the engine sees the conventions
// above whatever the machine has installed.
extern "C" lconv* localeconv() { return &conventions; }

namespace {

TEST(StrFormat, ItsOwnConversions) {
    // The accented letter takes two bytes, so a precision of 2 ends in its middle and must leave
    // just "a"; "%5.2s" then pads that to five columns. In the same way "%.4ls" has room for one
    // euro sign of three bytes, not for two.
    const char* accented = "a\xC3\xA9z";
    const struct {
        // Each text is printed while the table is built. In "%a%5y|%d" the first two conversions
        // take no argument, so the 1 is left for %d. A plain conversion after a numbered one goes
        // on from that number: "%2$d %d" prints arguments 2 and 3. "%3$s" must step over two
        // arguments that the format never names.
        std::string text;
        const char* expected;
    } rows[] = {
        {Str_AsprintfOrPanic(""), ""},
        {Str_AsprintfOrPanic("100%%"), "100%"},
        {Str_AsprintfOrPanic("ends in %"), "ends in "},
        {Str_AsprintfOrPanic("ends in %-5.2l"), "ends in "},
        {Str_AsprintfOrPanic("%p %#p", 0xABC, 0xABC), "ABC ABC"},
        {Str_AsprintfOrPanic("%a%5y|%d", 1), "a    y|1"},
        {Str_AsprintfOrPanic("%I64d %I32d %Iu %Lx %qx %Zu %D", INT64_MIN, -1, SIZE_MAX, 1LL << 40,
                             1LL << 40, size_t{7}, 1L << 40),
         "-9223372036854775808 -1 18446744073709551615 10000000000 10000000000 7 1099511627776"},
        {Str_AsprintfOrPanic("%hhd %hhu %hd %hu", 0x1FF, 0x1FF, 0x1FFFF, 0x1FFFF),
         "-1 255 -1 65535"},
        // Strings and their precision
        {Str_AsprintfOrPanic("%s %.3s %ls", nullptr, nullptr, nullptr), "(null) (nu (null)"},
        {Str_AsprintfOrPanic("%.3s|%.2s|%.1s|%5.2s", accented, accented, accented, accented),
         "a\xC3\xA9|a|a|    a"},
        {Str_AsprintfOrPanic("%-6s|%.*s|%.*s", "ab", 1, "xyz", -1, "xyz"), "ab    |x|xyz"},
        {Str_AsprintfOrPanic("%ls|%S|%.4ls", L"a\u00E9\u20AC\U0001F600", L"z", L"\u20AC\u20AC"),
         "a\xC3\xA9\xE2\x82\xAC\xF0\x9F\x98\x80|z|\xE2\x82\xAC"},
        // Numbered arguments
        {Str_AsprintfOrPanic("%2$s %1$s", "a", "b"), "b a"},
        {Str_AsprintfOrPanic("%2$d %d", 1, 2, 3), "2 3"},
        {Str_AsprintfOrPanic("%d %1$d %d", 1, 2), "1 1 2"},
        {Str_AsprintfOrPanic("%3$*1$.*2$f|%3$.1f", 8, 2, 1.25), "    1.25|1.2"},
        {Str_AsprintfOrPanic("%9$s%8$d%7$.1f%6$ld%5$s%4$Lf%3$c%2$d%1$d", 1, 2, '3', 4.0L, "5", 6L,
                             7.0, 8, "9"),
         "987.0654.000000321"},
        {Str_AsprintfOrPanic("%3$s", 1, 2L, "third"), "third"},
        // Floating point that has no digits
        {Str_AsprintfOrPanic("%E %f %05f %G", INFINITY, -INFINITY, INFINITY, NAN),
         "INF -inf 00inf NAN"},
    };
    for (const auto& row : rows) {
        EXPECT_EQ(row.text, row.expected);
    }

    int count = 0;
    int64_t longCount = 0;
    char small[4];
    // %n counts the complete text and not what the buffer took: 5 after the padded number and 8
    // after "abc", although only three characters fit. The result is -1 because the text was cut.
    EXPECT_EQ(Str_Snprintf(small, sizeof small, "%5d%n%s%lln", 1, &count, "abc", &longCount), -1);
    EXPECT_EQ(count, 5);
    EXPECT_EQ(longCount, 8);
    // Argument numbers that are too high, a width beyond an int and a character beyond U+10FFFF
    // must fail the whole call, not print a part.
    EXPECT_EQ(Str_Asprintf("%4097$d", 1), std::nullopt);
    EXPECT_EQ(Str_Asprintf("%99999999999$d %d", 1), std::nullopt);
    EXPECT_EQ(Str_Asprintf("%99999999999d", 1), std::nullopt);
    EXPECT_EQ(Str_Asprintf("%lc", 0x110000), std::nullopt);
}

// Where the two agree by definition, the host's printf is the judge.
TEST(StrFormat, NumbersAsTheHostPrintsThem) {
    // The fixed seed gives the same formats and values in each run, so a mismatch can be repeated.
    std::mt19937_64 random(1);
    // Picks one of its arguments; one that is given twice, such as the empty text below, comes up
    // twice as often.
    auto pick = [&](auto... choices) {
        const char* all[] = {choices...};
        return std::string(all[random() % sizeof...(choices)]);
    };
    for (int i = 0; i < 100000; i++) {
        std::string format = "<%" + pick("", "", "-", "+", " ", "#", "0", "-#", "+0", "#0", " -") +
                             pick("", "", "1", "7", "30") +
                             pick("", "", ".", ".0", ".1", ".3", ".17", ".40");
        // Large enough for the longest text here: a double has up to 309 digits before the point,
        // and the highest precision adds 40.
        char expected[1024];
        char text[1024];
        int length;
        if (i % 2 == 0) {
            auto value = static_cast<int64_t>(random());
            // The shift by 0 to 63 bits spreads the values over all magnitudes, where plain random
            // bits would nearly all be huge. One in ten is zero, which has rules of its own with a
            // precision of 0.
            value = i % 20 == 0 ? 0 : value >> (random() % 64);
            format += pick("hh", "h", "", "l", "ll", "j", "z", "t") +
                      pick("d", "i", "u", "o", "x", "X") + ">";
            // The value is passed as 64 bits whatever the length modifier says, so both sides must
            // cut it to the named type in the same way.
            snprintf(expected, sizeof expected, format.c_str(), value);
            length = Str_Snprintf(text, sizeof text, format.c_str(), value);
        } else {
            double value;
            uint64_t bits = random();
            // Random bits taken as a double reach very large and very small exponents. NaN is
            // replaced by zero, and infinities by an ordinary number.
            memcpy(&value, &bits, sizeof value);
            if (std::isnan(value) || i % 20 == 1) {
                value = 0;
            } else if (std::isinf(value) || i % 4 == 1) {
                // The subtraction wraps in unsigned arithmetic and the cast makes it negative
                // again: the results run from -1000 to 1000 in steps of a thousandth.
                value = static_cast<int64_t>(random() % 2000001 - 1000000) / 1000.0;
            }
            format += pick("e", "E", "f", "F", "g", "G") + ">";
            snprintf(expected, sizeof expected, format.c_str(), value);
            length = Str_Snprintf(text, sizeof text, format.c_str(), value);
        }
        ASSERT_STREQ(text, expected) << format;
        ASSERT_EQ(length, static_cast<int>(strlen(expected))) << format;
    }
    // The smallest double, 2^-1074, has 1074 decimals, so a precision of 1200 asks for all of them
    // and for zeros behind. 9.5 without decimals is a tie, which goes to the even 10.
    for (double value : {DBL_MAX, -DBL_MAX, DBL_TRUE_MIN, DBL_MIN, 0.1, 9.5, -0.0}) {
        for (const char* format : {"%.1200f", "%.1200e", "%.1200g", "%#.1200g", "%#.0f", "%.0e"}) {
            char expected[2048];
            snprintf(expected, sizeof expected, format, value);
            EXPECT_EQ(Str_AsprintfOrPanic(format, value), expected) << format;
        }
    }
}

TEST(StrFormat, BoundedTextIsCutAfterAWholeCharacter) {
    const char* text = "ab\xC3\xA9";
    // The text has four bytes, the last two being one character. Size 4 leaves room for three
    // beside the NUL, which would split that character, so "ab" remains. Size 0 must write
    // nothing, and the "####" stays.
    const struct {
        size_t size;
        int result;
        const char* expected;
    } rows[] = {{0, -1, "####"}, {1, -1, ""},  {3, -1, "ab"},
                {4, -1, "ab"},   {5, 4, text}, {9, 4, text}};
    for (const auto& row : rows) {
        char buffer[16] = "####";
        EXPECT_EQ(Str_Snprintf(buffer, row.size, "%s", text), row.result) << row.size;
        EXPECT_STREQ(buffer, row.expected) << row.size;
    }

    // A complete last character is kept, and the beginning of one is dropped: "a\xE2\x82" leaves
    // 1. Following bytes without any first byte leave nothing.
    const struct {
        std::string_view text;
        size_t whole;
    } cuts[] = {{"", 0},      {"abc", 3},          {"\xE2\x82\xAC", 3}, {"a\xE2\x82", 1},
                {"a\xE2", 1}, {"\xF0\x9F\x98", 0}, {"\x80\x80", 0}};
    for (const auto& cut : cuts) {
        EXPECT_EQ(Str_WholeLength(cut.text), cut.whole) << cut.text;
    }
}

TEST(StrFormat, LongTextInStrings) {
    std::string piece(700, 'x');
    // The string results have no buffer size to cut them: all 2006 bytes must arrive, with the 599
    // spaces of padding in the middle.
    std::string text =
        Str_AsprintfOrPanic("%s%600d%s-%s", piece.c_str(), 1, "short", piece.c_str());
    EXPECT_EQ(text, piece + std::string(599, ' ') + "1short-" + piece);
}

TEST(StrFormat, NumbersInALocale) {
    char point[] = ",";
    char separator[] = "\xE2\x80\xAF";  // U+202F, in use for French
    char latin1[] = "\xA0";
    // Each byte of a grouping is the size of one group, counted from the right, and the last one
    // repeats: "\3\2" makes 12 34 567. 0x7F is CHAR_MAX where char is signed and ends the
    // grouping, so the rest stays together as 1234 567.
    char threes[] = "\3";
    char indian[] = "\3\2";
    char once[] = "\3\x7F";

    const struct {
        char* separator;
        char* grouping;
        const char* expected;
    } rows[] = {
        {separator, threes,
         "1\xE2\x80\xAF"
         "234\xE2\x80\xAF"
         "567|1\xE2\x80\xAF"
         "234,5"},
        {separator, indian,
         "12\xE2\x80\xAF"
         "34\xE2\x80\xAF"
         "567|1\xE2\x80\xAF"
         "234,5"},
        {separator, once,
         "1234\xE2\x80\xAF"
         "567|1\xE2\x80\xAF"
         "234,5"},
        {separator, nothing, "1234567|1234,5"},
        {latin1, threes, "1234567|1234,5"},  // would not be UTF-8
    };
    for (const auto& row : rows) {
        // The engine must take up the new conventions at the next call, so it can't keep those of
        // an earlier one.
        conventions = {
            .decimal_point = point, .thousands_sep = row.separator, .grouping = row.grouping};
        EXPECT_EQ(Str_AsprintfOrPanic("%'d|%'.1f", 1234567, 1234.5), row.expected);
    }
    // The plain form has no groups and its own point.
    char buffer[32];
    // The conventions still have the comma of the last row, so the "." in the result can't come
    // from them.
    Str_SprintfNoLocale(buffer, sizeof buffer, "%'d %.1f", 9876543, 1.5);
    EXPECT_STREQ(buffer, "9876543 1.5");
}

TEST(StrCopy, FitsOrEndsTheProcess) {
    char buffer[8] = "abcde";
    // Two of the three letters are taken: 5 + 2 and the NUL fill the 8 bytes exactly. The calls
    // below build on what the buffer then holds.
    EXPECT_STREQ(Str_Strncat(buffer, 8, "xyz", 2), "abcdexy");
    EXPECT_STREQ(Str_Strcpy(buffer, "1234567", 8), "1234567");
    EXPECT_STREQ(Str_Strncpy(buffer, 4, "1234567", 3), "123");
    EXPECT_STREQ(Str_Strcat(buffer, "4567", 8), "1234567");

    auto died = testing::ExitedWithCode(255);
    const char* message = "lib/string/str:[0-9]+ Buffer too small";
    // Each of these runs in a child process, so the buffer here keeps its "1234567"; the
    // Str_Strcat below needs that to be one byte short of room.
    EXPECT_EXIT(Str_Strcpy(buffer, "12345678", 8), died, message);
    EXPECT_EXIT(Str_Strncpy(buffer, 3, "123", 3), died, message);
    EXPECT_EXIT(Str_Strcat(buffer, "8", 8), died, message);
    EXPECT_EXIT(Str_Strncat(strcpy(buffer, "abcdef"), 8, "xyz", 2), died, message);
    EXPECT_EXIT(Str_Sprintf(buffer, 8, "%d", 12345678), died, message);
    EXPECT_EXIT(Str_SprintfNoLocale(buffer, 8, "%d", 12345678), died, message);
}

TEST(StrSearch, WithinTheLimit) {
    const char* text = "one two";
    EXPECT_EQ(Str_Strnstr(text, "two", 7), text + 4);
    // "two" ends at byte 7, so a limit of 6 cuts off its last letter. With 100 the search must
    // stop at the NUL instead.
    EXPECT_EQ(Str_Strnstr(text, "two", 6), nullptr);
    EXPECT_EQ(Str_Strnstr(text, "two", 100), text + 4);
    EXPECT_EQ(Str_Strnstr(text, "", 0), text);
    // The characters "[", "`" and "{" are direct neighbours of the letter ranges in ASCII, and the
    // two bytes of the accented letter lie outside it; none of them may change.
    char letters[] = "aZ\xC3\x89[`{";
    EXPECT_STREQ(Str_ToLower(letters), "az\xC3\x89[`{");
    EXPECT_STREQ(Str_ToUpper(letters), "AZ\xC3\x89[`{");
}

}  // namespace
