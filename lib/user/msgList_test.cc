#include "lib/user/msgList.h"

#include <gtest/gtest.h>

namespace {

TEST(MsgList, ReadsNewestFirstAndIsNamedByItsCause) {
    MsgList list;
    MsgList_Append(&list, "@&!*@*@(msg.a)A %d", 1);
    MsgList_Append(&list, "@&!*@*@(msg.b)B\n");
    MsgList newer = MsgList_Create("@&!*@*@(msg.c)C %s", "c");
    MsgList_Append(&newer, "@&!*@*@(msg.d)D");
    const MsgList copy = list;
    MsgList_AppendList(&list, std::move(newer));

    EXPECT_EQ(MsgList_ToString(list), "D\nC c\nB\nA 1\n");
    EXPECT_STREQ(MsgList_GetMsgID(list), "msg.a");
    EXPECT_EQ(MsgList_ToString(copy), "B\nA 1\n");

    MsgList_AppendList(nullptr, std::move(list));
    EXPECT_FALSE(MsgList_HasMsg(list));
    EXPECT_EQ(MsgList_GetMsgID(list), nullptr);
    EXPECT_EQ(MsgList_ToString(list), "");
}

// Finished text says the same whatever it holds, and keeps its id.
TEST(MsgList, FinishedTextIsShownAsItIs) {
    const struct {
        const char* message;
        const char* id;
        const char* text;
    } cases[] = {
        {"disk full", "msg.literal", "disk full\n"},
        {"50% done, %s", "msg.literal", "50% done, %s\n"},
        {"@&!*@*@(msg.c)100%", "msg.c", "100%\n"},
        {"@&!*@*@(msg.c)50% done\n", "msg.c", "50% done\n"},
        {"@&!*@*@(no end", "msg.literal", "@&!*@*@(no end\n"},
        {"", "msg.literal", "\n"},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.message);
        const MsgList list = MsgList_CreateStr(row.message);
        EXPECT_STREQ(MsgList_GetMsgID(list), row.id);
        EXPECT_EQ(MsgList_ToString(list), row.text);
    }
}

TEST(MsgList, AFormatFromElsewhereIsNeverLost) {
    MsgList list;
    list.messages.push_front({"msg.peer", "50% done", {}});
    EXPECT_EQ(MsgList_ToString(list), "50% done\n");
}

TEST(MsgListDeathTest, ABrokenFormatOfOurOwnEndsTheProcess) {
    MsgList list;
    const char* broken = "@&!*@*@(msg.a)%1$d %d";
    EXPECT_DEATH(MsgList_Append(&list, broken, 1, 2), "PANIC lib/misc/msgList:");
    MsgList_Append(nullptr, broken, 1, 2);
}

}  // namespace
