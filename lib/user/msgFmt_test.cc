#include "lib/user/msgFmt.h"

#include "lib/misc/err.h"

#include <gtest/gtest.h>

#include <cerrno>

namespace {

struct Captured {
    bool ok;
    MsgFmt_Args args;
    std::string error;
};

Captured Capture(const char* format, ...) {
    Captured result;
    va_list arguments;
    va_start(arguments, format);
    result.ok = MsgFmt_GetArgs(format, arguments, &result.args, &result.error);
    va_end(arguments);
    return result;
}

TEST(MsgFmt, CapturedArgumentsPrintLikeTheirFormat) {
    const wchar_t wide[] = L"w\u00e9";
    const struct {
        const char* format;  // captured with
        Captured captured;
        const char* translation;  // printed with
        const char* expected;     // null: refused
    } cases[] = {
        {"%d %s", Capture("%d %s", 5, "x"), "%d %s", "5 x"},
        {"%d %s", Capture("%d %s", 5, "x"), "%2$s: %1$03d", "x: 005"},
        {"%2$s %1$d", Capture("%2$s %1$d", 5, "x"), "%s", nullptr},
        {"%2$s %1$d", Capture("%2$s %1$d", 5, "x"), "%2$.0s%%%1$d", "%5"},
        {"%1$d %1$i", Capture("%1$d %1$i", 7), "%d", "7"},
        {"%1$d %1$i", Capture("%1$d %1$i", 7), "%d %d", nullptr},
        {"%ld %x", Capture("%ld %x", 1L << 40, 0xFFFFFFFFu), "%lld %x", "1099511627776 ffffffff"},
        {"%d", Capture("%d", -1), "%ld", "-1"},
        {"%d", Capture("%d", -1), "%lu", "4294967295"},
        {"%d", Capture("%d", -1), "%lld", nullptr},
        {"%d", Capture("%d", 300), "%hhu", "44"},
        {"%lu", Capture("%lu", 3UL), "%u", nullptr},
        {"%c%c", Capture("%c%c", 'a', 'b'), "%2$c%1$c", "ba"},
        {"%.2f", Capture("%.2f", 2.5), "%.1f", "2.5"},
        {"%p", Capture("%p", reinterpret_cast<void*>(0xABC)), "%p", "ABC"},
        {"%s", Capture("%s", nullptr), "%s", "(null)"},
        {"%.3s", Capture("%.3s", "abcdef"), "%s", "abc"},
        {"%.3s", Capture("%.3s", "ab\u00e9"), "%s", "ab"},
        {"%ls", Capture("%ls", wide), "%ls", "w\u00e9"},
        {"%ls", Capture("%ls", wide), "%s", nullptr},
        {"%s", Capture("%s", "@&!*@*@(msg.id)Hello"), "%8s", "   Hello"},
        {"%s", Capture("%s", "x"), "%d", nullptr},
        {"%d %s", Capture("%d %s", 4, "x"), "%*s", "   x"},
        {"%d %s", Capture("%d %s", 4, "x"), "%2$*1$s", "   x"},
        {"%d", Capture("%d", 4), "%n", nullptr},
        {"%d", Capture("%d", 4), "%99999999999d", nullptr},
        {"%d", Capture("%d", 4), "%2000000000d", nullptr},
        {"%d", Capture("%d", 4), "%.2000000000d", nullptr},
        {"%d %s", Capture("%d %s", -2000000000, "x"), "%*s", nullptr},
        {"%s", Capture("%s", "x"), "%.2000000000s", "x"},
        {"100%%", Capture("100%%"), "100%%", "100%"},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(std::string(row.format) + " -> " + row.translation);
        ASSERT_TRUE(row.captured.ok) << row.captured.error;
        const auto text = MsgFmt_Asprintf(row.translation, row.captured.args);
        EXPECT_EQ(text.has_value(), row.expected != nullptr);
        EXPECT_EQ(text.value_or(""), row.expected != nullptr ? row.expected : "");
    }
}

TEST(MsgFmt, FormatsThatCantBeKeptAreRefused) {
    const struct {
        const char* format;
        const char* error;
    } cases[] = {
        {"%1$d %d", "MsgFmt_GetArgs: error in format string"},
        {"%d %2$d", "MsgFmt_GetArgs: error in format string"},
        {"%*d", "MsgFmt_GetArgs: error in format string"},
        {"%.*s", "MsgFmt_GetArgs: error in format string"},
        {"%D", "MsgFmt_GetArgs: error in format string"},
        {"100%", "MsgFmt_GetArgs: error in format string"},
        {"%-", "MsgFmt_GetArgs: error in format string"},
        {"%5-d", "MsgFmtGetArg1: bad specifier, status -2, pos \"1\", type \"5-\""},
        {"%2$d", "MsgFmt_GetArgs: gap in arguments at position 1"},
        {"%1$d %2147483647$d", "MsgFmt_GetArgs: gap in arguments at position 2"},
        {"%1$d %1$s",
         "MsgFmtGetArg1: incompatible specifiers for argument 1, old type 1, new type 6, pos "
         "\"1\", type \"s\""},
        {"%n", "MsgFmtGetArg1: %n not supported, pos \"1\", type \"n\""},
        {"%Lf", "MsgFmtGetArg1: %Lf not supported, pos \"1\", type \"Lf\""},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.format);
        const Captured captured = Capture(row.format, 1, 2);
        EXPECT_FALSE(captured.ok);
        EXPECT_TRUE(captured.args.empty());
        EXPECT_EQ(captured.error, row.error);
    }
}

TEST(MsgFmt, AnErrorTextIsKnownByItsNumber) {
    const char* text = Err_ErrnoToString(ENOENT);
    const Captured captured = Capture("%s %s", text, std::string(text).c_str());
    ASSERT_TRUE(captured.ok);
    EXPECT_EQ(captured.args[0].type, MsgFmt_ArgType::Errno);
    EXPECT_EQ(captured.args[0].errorKind, MsgFmt_ErrorKind::Host);
    EXPECT_EQ(captured.args[0].errorNumber, ENOENT);
    EXPECT_EQ(captured.args[0].text, text);
    EXPECT_EQ(captured.args[1].type, MsgFmt_ArgType::String8);
    EXPECT_EQ(MsgFmt_Asprintf("%s", captured.args), text);
}

}  // namespace
