#include "lib/vmdb/vmdbUtil.h"

#include <gtest/gtest.h>

#include "lib/log/capturedLog.h"
#include "lib/vmdb/vmdbSchema.h"
#include "lib/vmdbschema/sharedSchema.h"

namespace {

std::unique_ptr<VmdbCtx> AtMessage() {
    const std::unique_ptr<VmdbDb> db = Vmdb_AllocDb();
    EXPECT_GE(VmdbSchema_Run(db.get(), VmdbSchema_DeclareMsgTree), 0);
    std::unique_ptr<VmdbCtx> context;
    EXPECT_EQ(Vmdb_AllocCtx(db.get(), std::nullopt, &context), 0);
    EXPECT_EQ(Vmdb_SetCurrentPath(context.get(), "event/#1"), 0);
    return context;
}

TEST(VmdbUtil, KeepsMessagesInOrderAcrossDatabases) {
    using Type = MsgFmt_ArgType;
    const MsgFmt_Args args = {
        {.type = Type::Float64, .word = INT64_MIN + 1},
        {.type = Type::String8, .text = "disk"},
        {.type = Type::Errno, .errorKind = MsgFmt_ErrorKind::Host, .errorNumber = ~0u, .text = "?"},
    };
    MsgList list;
    for (int number = 0; number < 6; number++) {  // so many that the names' order isn't theirs
        list.messages.push_back({"msg." + std::to_string(number), "%f %s %s", args});
    }
    const auto source = AtMessage();
    const auto copy = AtMessage();
    ASSERT_EQ(VmdbUtil_SetMsgList(source.get(), list), 0);
    EXPECT_EQ(VmdbUtil_CompareValues(source.get(), copy.get(), "", ""), VMDB_FALSE);
    ASSERT_EQ(VmdbUtil_CopyValues(source.get(), copy.get(), "", ""), 0);
    EXPECT_EQ(VmdbUtil_CompareValues(source.get(), copy.get(), "", ""), 0);
    MsgList read;
    ASSERT_EQ(VmdbUtil_AllocGetMsgList(copy.get(), &read), 0);
    EXPECT_TRUE(std::ranges::equal(read.messages, list.messages, [](const auto& a, const auto& b) {
        return a.id == b.id && a.format == b.format && a.args == b.args;
    }));

    list.messages.back().args[0].type = Type::String32;
    EXPECT_EQ(VmdbUtil_SetMsgList(source.get(), list), VMDB_NOT_IMPLEMENTED);
    EXPECT_EQ(VmdbDb_Count(Vmdb_GetDb(source.get()), "/event/", VmdbTree::Tuples), 0);
}

TEST(VmdbUtil, RefusesDamagedMessages) {
    const struct {
        const char* path;
        const char* value;
        VmdbError result;
    } cases[] = {
        {"msgList/#3/position", "2", VMDB_NO_SCHEMA},
        {"msgList/#3/position", "0", VMDB_EXISTS},
        {"msgList/#1/numArgs", "2000000000", VMDB_NO_SCHEMA},
        {"msgList/#1/argList/#2/index", "-1", VMDB_NO_SCHEMA},
        {"msgList/#1/argList/#2/argType", "string32", VMDB_BAD_TYPE},
    };
    for (const auto& row : cases) {
        const auto context = AtMessage();
        MsgList list{{{"msg.a", "%d", {{.type = MsgFmt_ArgType::Int32}}}}};
        ASSERT_EQ(VmdbUtil_SetMsgList(context.get(), list), 0);
        ASSERT_EQ(Vmdb_Set(context.get(), row.path, row.value), 0);
        EXPECT_EQ(VmdbUtil_AllocGetMsgList(context.get(), &list), row.result) << row.path;
        EXPECT_TRUE(list.messages.empty());
    }
}

TEST(VmdbUtil, NamesTheChosenButton) {
    const struct {
        std::string type;
        int choice;
        std::optional<std::string> text;
    } cases[] = {
        {"yesNo", 1, "No"}, {"yesNo", 2, {}},      {"yesNo", -1, {}},
        {"ok", 1, {}},      {"custom", 3, "Keep"}, {"custom", 5, "Cancel"},
    };
    for (const auto& row : cases) {
        const auto context = AtMessage();
        ASSERT_EQ(Vmdb_Set(context.get(), "choiceType", row.type), 0);
        ASSERT_EQ(Vmdb_SetInt(context.get(), "input/choice", row.choice), 0);
        if (row.type == "custom") {
            ASSERT_EQ(Vmdb_SetInt(context.get(), "choiceType/custom/choice/#1/id", 3), 0);
            ASSERT_EQ(Vmdb_Set(context.get(), "choiceType/custom/choice/#1/text", "Keep"), 0);
        }
        std::optional<std::string> text;
        EXPECT_GE(VmdbUtil_AllocGetChoice(context.get(), &text), 0);
        EXPECT_EQ(text, row.text) << row.type << row.choice;
    }
}

}  // namespace
