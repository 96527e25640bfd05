// Clients' commands for the guest's desktop: what the guest is told, and what becomes of its
// answer.
#include <gmock/gmock.h>

#include "management/tools/tools.h"
#include "management/vmdb/callbacks.h"
#include "qev/calls/guestRpc.h"
#include "qev/main/testing/ownTree.h"
#include "qev/vmdb/cmdStatus.h"

using namespace std::string_literals;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

struct Sent {
    std::string message;
    GuestRpcDoneFn done;
    void* data;
};
std::vector<Sent> sent;
std::vector<VmdbError> outcomes;
bool guestIsThere;

}  // namespace

GuestRpcMessageId GuestRpc_SendTCLOMsg(const std::string& application, std::string_view message,
                                       uint64_t, GuestRpcDoneFn done, void* data) {
    if (guestIsThere) {
        sent.push_back(
            {(application == "toolbox" ? "service " : "") + std::string(message), done, data});
    }
    return sent.size();
}
void QEVVmdbCmdSetStatus(VmdbCtx*, const QEVVmdbCmdOutcome& outcome) {
    outcomes.push_back(outcome.result);
}
int Tools_GetRunningStatus() { return TOOLS_RUNNING; }
void ToolsRequestUnityUpdate(bool) {}

namespace {

using Arguments = std::vector<std::pair<std::string, std::string>>;

class GuestCommandArray : public testing::Test {
  protected:
    void SetUp() override {
        sent.clear();
        outcomes.clear();
        guestIsThere = true;
    }

    // Writes a client's command into the tree and has it carried out.
    void Give(const std::string& array, const std::string& name, const Arguments& arguments) {
        const std::string element = "/vm/#_QEV/qev/" + array + "/cmd/##" + std::to_string(++count_);
        const std::unique_ptr<VmdbCtx> context = QEVVmdb_AllocCtx();
        out_ = element + "/op/" + name + "/out/";
        EXPECT_GE(Vmdb_Set(context.get(), element + "/op", std::string_view(name)), 0) << name;
        for (const auto& [path, value] : arguments) {
            EXPECT_GE(Vmdb_Set(context.get(), element + "/op/" + name + "/in/" + path,
                               std::string_view(value)),
                      0)
                << path;
        }
        const VmdbUpdate update = {
            .action = VmdbAction::Set, .path = element + "/op/", .value = name};
        (array == "unity" ? QEVVmdbCbUnityCmd : QEVVmdbCbGHIntegrationCmd)(nullptr, {&update, 1});
    }
    static void Answer(const std::string& text, GuestRpcStatus status = GUESTRPC_OK) {
        const Sent last = sent.back();
        last.done(last.data, {GUESTRPC_ANSWERED, status, text});
    }
    std::string Path(const std::string& name) const { return out_ + name; }
    std::string Out(const std::string& name) const {
        std::string value;
        (void)Vmdb_Get(QEVVmdb_AllocCtx().get(), Path(name), &value);
        return value;
    }
    static std::vector<VmdbError> TakeOutcomes() { return std::exchange(outcomes, {}); }

  private:
    static inline int count_ = 0;
    std::string out_;
};

TEST_F(GuestCommandArray, BecomesTheGuestsCommand) {
    const std::string kOne = "\0\0\0\1"s;
    const std::string kRecord = kOne + kOne;  // version 1, whose record is there
    const struct {
        const char* array;
        const char* name;
        Arguments arguments;
        std::string message;
    } kCases[] = {
        {"unity", "closeWindow", {{"window", "42"}}, "unity.window.close 42"},
        {"unity",
         "setTopWindowGroup",
         {{"windows/#0/window", "5"}, {"windows/#1/window", "7"}},
         "unity.window.settop 5 7"},
        {"unity",
         "setDesktopWorkAreas",
         {{"#0/width", "800"}, {"#0/height", "600"}},
         "unity.desktop.work_area.set 1 , 0 0 800 600"},
        {"unity",
         "getGuestIconData",
         {{"dataLength", "70000"}},
         "unity.get.icon.data 0 0 0 0 4464"},
        {"unity", "setOptions", {{"featureMask", "1"}}, "unity.set.options " + kRecord + kOne},
        {"unity", "enterUnity", {}, "unity.enter"},
        {"ghIntegration", "openGuestFile", {{"fileName", "a b"}}, "unity.shell.open a b"},
        {"ghIntegration",
         "setFocusedWindow",
         {{"windowId", "1"}},
         "ghi.guest.setFocusedWindow " + kRecord + kOne},
        {"ghIntegration", "autologonQuery", {}, "service ghi.guest.autologon.query"},
    };
    for (const auto& test : kCases) {
        Give(test.array, test.name, test.arguments);
        ASSERT_FALSE(sent.empty()) << test.name;
        EXPECT_EQ(sent.back().message, test.message) << test.name;
        EXPECT_THAT(TakeOutcomes(), IsEmpty());
        Answer("no", GUESTRPC_ERROR);
        EXPECT_THAT(TakeOutcomes(), ElementsAre(VMDB_ERROR));
    }
}

TEST_F(GuestCommandArray, IsAnsweredWhenTheGuestCannotBeAsked) {
    Give("ghIntegration", "openGuestFile", {});
    EXPECT_THAT(TakeOutcomes(), ElementsAre(VMDB_BAD_ARGUMENT));
    guestIsThere = false;
    Give("unity", "closeWindow", {{"window", "42"}});
    Give("ghIntegration", "toggleStartUI", {});
    Give("ghIntegration", "getGuestLaunchMenu", {{"key", "a"}});
    EXPECT_THAT(TakeOutcomes(), ElementsAre(VMDB_ERROR, VMDB_ERROR, VMDB_ERROR));
}

TEST_F(GuestCommandArray, TakesResultsOutOfTheAnswer) {
    Give("unity", "getGuestWindowExecutable", {{"window", "1"}});
    Answer("window\0program\0"s);
    EXPECT_EQ(Out("windowPath") + " " + Out("execPath"), "window program");
    Give("unity", "getGuestWindowExecutable", {{"window", "1"}});
    Answer("window");
    EXPECT_EQ(Out("windowPath") + " " + Out("execPath"), "window ");
    Give("unity", "getGuestIconData", {});
    Answer("900 3 abc");
    EXPECT_EQ(Out("pngFullLength") + " " + Out("pngChunk"), "900 YWJj");
    EXPECT_THAT(TakeOutcomes(), ElementsAre(VMDB_SUCCESS, VMDB_SUCCESS, VMDB_SUCCESS));
    for (const char* answer : {"900 4 abc", "900", "", "900 4294967295 abc"}) {
        Give("unity", "getGuestIconData", {});
        Answer(answer);
        EXPECT_THAT(TakeOutcomes(), ElementsAre(VMDB_ERROR)) << answer;
    }
}

// The menu is opened, each item asked for, and the menu closed.
TEST_F(GuestCommandArray, ReadsAMenuItemByItem) {
    Give("ghIntegration", "getGuestLaunchMenu", {{"key", "all"}, {"maxItems", "2"}});
    EXPECT_EQ(sent.back().message,
              "unity.launchmenu.open all\0"s
              "0");
    Answer("7 300");
    ASSERT_EQ(sent.size(), 3u);
    EXPECT_EQ(sent.back().message, "unity.launchmenu.get.item 7 1");
    const Sent first = sent[1];
    first.done(first.data, {GUESTRPC_ANSWERED, GUESTRPC_OK,
                            "Tools\0"s
                            "1\0"s
                            "/tools\0"s});
    EXPECT_THAT(TakeOutcomes(), IsEmpty());
    Answer("broken");
    EXPECT_EQ(sent.back().message, "unity.launchmenu.close 7");
    EXPECT_THAT(TakeOutcomes(), ElementsAre(VMDB_ERROR));
    const std::unique_ptr<VmdbCtx> context = QEVVmdb_AllocCtx();
    std::string item = Path("children/#");
    std::string name;
    ASSERT_EQ(Vmdb_GetNextSibling(context.get(), item, &item), VMDB_SUCCESS);
    EXPECT_GE(Vmdb_Get(context.get(), item + "item", &name), 0);
    EXPECT_EQ(name, "Tools");
}

}  // namespace
