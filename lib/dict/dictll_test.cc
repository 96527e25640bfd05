#include "lib/dict/dictll.h"

#include <gtest/gtest.h>

#include <vector>

using std::string_literals::operator""s;

TEST(DictLL, UnmarshalsPairs) {
    const struct {
        std::string line, name, value;
    } rows[] = {
        {"a=1", "a", "1"},
        {"a = 1", "a", "1"},
        {"\ta\t=\t\"1\"\t# c", "a", "1"},
        {"a = \"1\"#c", "a", "1"},
        {"a = \"x # y\"", "a", "x # y"},
        {"a = x # y", "a", "x"},
        {"a =", "a", ""},
        {"a = # note", "a", ""},
        {"a = \"\"", "a", ""},
        {"scsi0:1.fileName = C=D", "scsi0:1.fileName", "C=D"},
        {"a = x\"y", "a", "x\"y"},
        {"a = \"|22q|7c|7C\"", "a", "\"q||"},
        {"a = x|0Ay", "a", "x\ny"},
        {"a = |4", "a", "|4"},
        {"a = \"||41\"", "a", "||41"},
        {"a = \"|4|41\"", "a", "|4|41"},
        {"a = \"|\"", "a", "|"},
        {"a = \"|00\"", "a", "\0"s},
        {"a = \xC3\xA9", "a", "\xC3\xA9"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.line);
        std::string name = "old", value = "old";
        EXPECT_TRUE(DictLL_UnmarshalLine(row.line, &name, &value));
        EXPECT_EQ(name, row.name);
        EXPECT_EQ(value, row.value);
    }
}

TEST(DictLL, TellsOtherLinesApart) {
    const struct {
        std::string line;
        bool comment;
    } rows[] = {
        {"", true},
        {" \t", true},
        {"# a = x", true},
        {"  #", true},
        {"a", false},
        {"a b", false},
        {"a = x y", false},
        {"a = \"x", false},
        {"a = \"a\" b", false},
        {"= x", false},
        {"a b = x", false},
        {"a = \"x\"y", false},
        {"\r", false},
        {"a = 1\0"s, false},
        {"a = \"x\0\""s, false},
        {"a\x01 # = 1", false},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.line);
        std::string name = "old", value = "old";
        EXPECT_FALSE(DictLL_UnmarshalLine(row.line, &name, &value));
        EXPECT_EQ(name + value, "");
        EXPECT_EQ(DictLL_IsBlankOrComment(row.line), row.comment);
    }
}

// Every byte that a value can hold comes back from its line.
TEST(DictLL, MarshalsWhatItReads) {
    std::string all;
    for (int byte = 0; byte < 256; byte++) {
        all.push_back(static_cast<char>(byte));
    }
    std::string line;
    DictLL_MarshalLine("n", all, &line);
    EXPECT_EQ(line.substr(0, 35), "n = \"|00|01|02|03|04|05|06|07|08\t|0");
    EXPECT_NE(line.find("!|22#"), std::string::npos);
    EXPECT_NE(line.find("{|7C}~|7F\x80"), std::string::npos);
    ASSERT_EQ(line.back(), '\n');
    line.pop_back();
    std::string name, value;
    ASSERT_TRUE(DictLL_UnmarshalLine(line, &name, &value));
    EXPECT_EQ(value, all);
}

TEST(DictLL, SplitsLines) {
    const struct {
        std::string text;
        DictLineEnds ends;
        std::vector<std::string> lines;
    } rows[] = {
        {"", DictLineEnds::File, {}},
        {"a\nb", DictLineEnds::File, {"a", "b"}},
        {"a\r\n\rb\r", DictLineEnds::File, {"a", "", "b"}},
        {"\n\n", DictLineEnds::File, {"", ""}},
        {"a\rb\r\nc\r", DictLineEnds::Buffer, {"a\rb", "c\r"}},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.text);
        std::vector<std::string> lines;
        std::string_view rest = row.text, line;
        while (DictLL_ReadLine(&rest, row.ends, &line)) {
            lines.emplace_back(line);
        }
        EXPECT_EQ(lines, row.lines);
    }
}
