#include "lib/misc/encoding/escape.h"

#include <gtest/gtest.h>

namespace {

TEST(Escape, EncodedBytesComeBack) {
    EscapeTable table{};
    table['|'] = table['\n'] = table[0xFF] = table[0] = true;
    const std::string bytes("a|b\n\xFF\0", 6);
    EXPECT_EQ(Escape_Encode('|', table, bytes), "a|7Cb|0A|FF|00");
    EXPECT_EQ(Escape_Decode('|', "a|7Cb|0a|fF|00"), bytes);
    EXPECT_EQ(Escape_EncodeStr("\\x", table, "a\n"), "a\\x0A");

    char buffer[4] = "old";
    EXPECT_FALSE(Escape_DecodeToBuffer('%', "a%20bc", buffer, sizeof buffer));
    EXPECT_STREQ(buffer, "old");
    EXPECT_TRUE(Escape_DecodeToBuffer('%', "a%20b", buffer, sizeof buffer));
    EXPECT_STREQ(buffer, "a b");
}

TEST(Escape, BrokenEscapesStay) {
    for (const char* text : {"|", "a|", "|4", "|4g", "|g1", "||41", "|4|41", "|4||"}) {
        EXPECT_EQ(Escape_Decode('|', text), text);
    }
    EXPECT_EQ(Escape_Decode('|', "||4141|41"), "||4141A");
}

TEST(Escape, OtherForms) {
    EXPECT_EQ(Escape_ShellSingleQuote("it's"), R"('it'"'"'s')");
    EXPECT_EQ(Escape_ShellSingleQuote(""), "''");
    EXPECT_EQ(Escape_BRE("a.b*[c]^$\\+"), "a\\.b\\*\\[c\\]\\^\\$\\\\+");
    EXPECT_EQ(Escape_Comma("a,b\\c"), "a\\,b\\\\c");
    EXPECT_EQ(Escape_CRLFToLF("a\r\nb\r\r\n\r"), "a\nb\r\n\r");

    EXPECT_EQ(Escape_FindUnescaped('\\', "a\\,b\\\\,c", ','), 6u);
    EXPECT_EQ(Escape_FindUnescaped('\\', "a\\,", ','), std::string_view::npos);
    EXPECT_EQ(Escape_Strip('\\', "a\\,b\\\\c\\"), "a,b\\c");
}

TEST(Escape, UnescapeInPlace) {
    const struct {
        std::string text;
        std::string expected;
    } rows[] = {
        {"/mnt/my\\040disk\\n\\\\040", "/mnt/my disk\n\\040"},
        {"\\x\\04", "\\x\\04"},
        {"\\377\\400\\", "\xFF\\400\\"},
        {"", ""},
    };
    for (const auto& row : rows) {
        std::string text = row.text;
        Escape_UnescapeInPlace(&text);
        EXPECT_EQ(text, row.expected);
    }
}

}  // namespace
