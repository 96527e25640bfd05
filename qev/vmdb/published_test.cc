// What clients see of questions, requests and devices, on the process's own tree.
#include <gmock/gmock.h>

#include "lib/moduleTable/moduleRows.h"
#include "lib/user/msg.h"
#include "qev/main/appState.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/device/device.h"
#include "qev/main/pollQEV.h"
#include "qev/vmdb/busyOp.h"
#include "qev/vmdb/qevVmdb.h"

extern "C" const ModuleInitEntry initRow3;  // "QEVVmdb"

bool CnxUnix_InitSocketDir() { return true; }
bool CnxUnix_ExitSocketDir() { return true; }

namespace {

using testing::ElementsAre;

class PublishedState : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        ConfigDB_InitDictionaries(ConfigManagedVM::No);
        PollQEV_Install();
    }
    void SetUp() override {
        ASSERT_TRUE(initRow3.init());
        context_ = QEVVmdb_AllocCtx();
    }
    void TearDown() override {
        context_.reset();
        initRow3.exit();
    }

    std::string Get(const std::string& path) {
        std::string value;
        EXPECT_GE(Vmdb_Get(context_.get(), path, &value), 0) << path;
        return value;
    }
    // The names of the elements.
    std::vector<std::string> List(const std::string& array) {
        std::vector<std::string> names;
        std::string element = array + "/#";
        while (Vmdb_GetNextSibling(context_.get(), element, &element) == VMDB_SUCCESS) {
            names.push_back(element.substr(array.size() + 1));
        }
        return names;
    }
    std::string NewestEvent() { return "msg/event/" + List("msg/event").back(); }

    // Asks for the request as a client would. Empty when nothing is to be carried out.
    std::string Begin(const std::string& path) {
        const std::string node = std::string(kVmPath) + "/qev/rawCfgState/new/";
        (void)Vmdb_Set(context_.get(), node, path);  // refuses most nonsense itself
        const VmdbUpdate update = {VmdbAction::Set, node, path};
        std::string request;
        QEVVmdbBeginBusyOpFromVmdbUpdate({&update, 1}, &request);
        return request;
    }

    std::unique_ptr<VmdbCtx> context_;
};

void Post(const char* text) {
    MsgList messages;
    MsgList_AppendStr(&messages, text);
    QEVVmdb_DialogQueue(VUIDialogType::Post, static_cast<int>(MsgSeverity::Error), messages,
                        nullptr, 1);
}

TEST_F(PublishedState, OffersTheAnswersOfAQuestion) {
    const struct {
        std::vector<const char*> buttons;
        int defaultButton;
        std::string choiceType, defaultChoice, cancelChoice;
        size_t customChoices;
    } cases[] = {
        {{"@&!*@*@(button.yes)_Yes", "@&!*@*@(button.no)_No"}, -1, "yesNo", "0", "1", 0},
        {{"_yes", "_NO"}, 1, "yesNo", "1", "1", 0},
        {{"OK"}, -1, "ok", "0", "0", 0},
        {{"OK", "Cancel"}, -1, "okCancel", "0", "1", 0},
        {{"_Retry", "Cancel"}, 0, "retryCancel", "0", "1", 0},
        {{"_Retry", "_Abort"}, 0, "custom", "0", "-1", 2},
        {{"_Copy", "_Move", "@&!*@*@(button.cancel)Cancel"}, 1, "custom", "1", "2", 2},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.buttons.back());
        std::vector<const char*> buttons = row.buttons;
        buttons.push_back(nullptr);
        MsgList messages;
        MsgList_AppendStr(&messages, "Well?");
        QEVVmdb_DialogQueue(VUIDialogType::Question, row.defaultButton, messages, buttons.data(),
                            7);
        const std::string event = NewestEvent();
        EXPECT_EQ(Get(event + "type"), "question");
        EXPECT_EQ(Get(event + "choiceType"), row.choiceType);
        EXPECT_EQ(Get(event + "defaultChoice"), row.defaultChoice);
        EXPECT_EQ(Get(event + "cancelChoice"), row.cancelChoice);
        if (row.customChoices != 0) {
            EXPECT_EQ(List(event + "choiceType/custom/choice").size(), row.customChoices);
        }
    }
    // The first answer counts.
    const std::string event = "msg/event/" + List("msg/event").front();
    QEVVmdb_DialogReply(7, 1);
    QEVVmdb_DialogReply(7, 0);
    EXPECT_EQ(Get(event + "input/choice"), "1");
    EXPECT_EQ(Get(event + "revoked"), "1");
}

TEST_F(PublishedState, KeepsUnansweredEvents) {
    constexpr int kEvents = 25;
    for (int i = 0; i < kEvents; i++) {
        Post("Look!");
    }
    std::vector<std::string> events = List("msg/event");
    ASSERT_GE(events.size(), size_t{kEvents});
    // Their numbers go on from those of earlier events, and are as long: name order is their order.
    std::ranges::sort(events, {},
                      [](const std::string& name) { return std::pair(name.size(), name); });
    for (int i = 0; i < 3; i++) {
        EXPECT_EQ(Vmdb_Set(context_.get(), "msg/event/" + events[i] + "input/choice", "0"), 0);
    }
    Post("One more.");
    const std::vector<std::string> left = List("msg/event");
    EXPECT_EQ(left.size(), events.size() - 3 + 1);
    EXPECT_EQ(std::ranges::count(left, events[3]), 1);
}

TEST_F(PublishedState, WritesTheOutcomeOfARequest) {
    const struct {
        VmdbError error;
        bool ok;
        const char* post;
        const char* before;  // an outcome that is there already
        std::string status, warnings, id, text;
    } cases[] = {
        {VMDB_SUCCESS, true, nullptr, nullptr, "done", "0"},
        {VMDB_ERROR, true, nullptr, nullptr, "done", "1"},
        {VMDB_CANCELED, false, "Sorry.", nullptr, "canceled"},
        {VMDB_STALE, false, nullptr, nullptr, "error", "", "-20"},
        {VMDB_STALE, false, "Sorry.", nullptr, "error", "", "-57", "Sorry."},
        {VMDB_STALE, false, nullptr, "progress", "error", "", "-20"},
        {VMDB_STALE, false, nullptr, "done", "done", "0"},
    };
    const std::string element = "qev/rawCfgState/req/#1/";
    for (const auto& row : cases) {
        SCOPED_TRACE(testing::Message() << row.error << row.ok << (row.post != nullptr));
        EXPECT_GE(Vmdb_Unset(context_.get(), element), 0);
        EXPECT_EQ(Vmdb_Set(context_.get(), element + "cancel", "0"), 0);
        if (row.before != nullptr) {
            EXPECT_EQ(Vmdb_Set(context_.get(), element + "status", row.before), 0);
        }
        const std::string request = Begin("../req/#1");
        EXPECT_EQ(request, "/vm/#_QEV/" + element);
        if (row.post != nullptr) {
            Post(row.post);
        }
        EXPECT_EQ(QEVVmdbEndBusyOp("/vm/#_QEV/qev/rawCfgState/req/#2/", VMDB_SUCCESS, true),
                  VMDB_FALSE);
        EXPECT_EQ(QEVVmdbEndBusyOp(request, row.error, row.ok), VMDB_SUCCESS);
        EXPECT_EQ(Get(element + "status"), row.status);
        if (row.status == "done") {
            EXPECT_EQ(Get(element + "status/done/warningsPosted"), row.warnings);
        } else if (row.status == "error") {
            EXPECT_EQ(Get(element + "status/error/id"), row.id);
            EXPECT_THAT(Get(element + "status/error/text"), testing::StartsWith(row.text));
        }
        EXPECT_EQ(Get("qev/rawCfgState/new"), "");
    }
}

TEST_F(PublishedState, RefusesWhatIsNoRequest) {
    for (const char* path : {"", "/", "..", "../../../../../../..", "../val", "../req", "../req/#1",
                             "../req/#1/val", "/vm/#_QEV/qev/execState/req/#1", "nonsense"}) {
        EXPECT_EQ(Begin(path), "") << path;
        EXPECT_EQ(Get("qev/rawCfgState/new"), "") << path;
    }
}

TEST_F(PublishedState, LeavesAFurtherRequestInPlace) {
    EXPECT_EQ(Vmdb_Set(context_.get(), "qev/rawCfgState/req/#1/cancel", "0"), 0);
    const std::string request = Begin("../req/#1");
    EXPECT_GE(Vmdb_Unset(context_.get(), "qev/rawCfgState/req/#1"), 0);
    EXPECT_EQ(Vmdb_Set(context_.get(), "qev/rawCfgState/new", "../req/#2"), 0);
    EXPECT_EQ(QEVVmdbEndBusyOp(request, VMDB_SUCCESS, true), VMDB_SUCCESS);
    EXPECT_EQ(Get("qev/rawCfgState/new"), "/vm/#_QEV/qev/rawCfgState/req/#2/");
    EXPECT_THAT(List("qev/rawCfgState/req"), ElementsAre()) << "the client had removed it";
}

// A machine that comes on doesn't answer whoever waits for its end.
TEST_F(PublishedState, EndsARequestForAStateWithThatState) {
    const struct {
        const char* wanted;
        const char* reset;
        const char* afterOn;
        const char* afterOff;
    } cases[] = {
        {"poweredOn", "0", "done", "done"},
        {"poweredOn", "1", "done", "done"},
        {"poweredOff", "0", "", "done"},
        {"suspended", "0", "", "error"},
    };
    const auto change = [](int code) {
        QEVVmdb_ChangeStateCallback(static_cast<int>(AppStateVariable::Power), code);
    };
    const std::string node = std::string(kVmPath) + "/qev/execState/new/";
    const std::string element = "qev/execState/req/#1/";
    for (const auto& row : cases) {
        SCOPED_TRACE(testing::Message() << row.wanted << row.reset);
        EXPECT_GE(Vmdb_Unset(context_.get(), element), 0);
        EXPECT_EQ(Vmdb_Set(context_.get(), element + "val", row.wanted), 0);
        EXPECT_EQ(Vmdb_Set(context_.get(), element + "param/reset", row.reset), 0);
        const VmdbUpdate update = {VmdbAction::Set, node, "../req/#1"};
        std::string request;
        EXPECT_NE(QEVVmdbBeginBusyOpFromVmdbUpdate({&update, 1}, &request), nullptr);
        change(APPSTATE_POWERED_ON);
        EXPECT_EQ(Get(element + "status"), row.afterOn);
        change(APPSTATE_POWERED_OFF);
        EXPECT_EQ(Get(element + "status"), row.afterOff);
        EXPECT_EQ(Get("qev/execState/val"), "poweredOff");
    }
    // One that had resumed, and goes before it has reported.
    EXPECT_EQ(Vmdb_Set(context_.get(), "qev/execState/val", "suspended"), 0);
    change(APPSTATE_POWERED_OFF);
    EXPECT_EQ(Get("qev/execState/val"), "poweredOff");
}

TEST_F(PublishedState, AnswersWhatIsLeftWhenTheProcessEnds) {
    const char* const kAsked[] = {"qev/cfgState/req/#1/", "qev/execState/req/#1/"};
    for (const char* element : kAsked) {
        EXPECT_EQ(Vmdb_Set(context_.get(), std::string(element) + "cancel", "0"), 0);
    }
    EXPECT_EQ(Vmdb_Set(context_.get(), "qev/cfgState/req/#2/status", "done"), 0);
    QEVVmdbRefuseRequests();
    for (const char* element : kAsked) {
        EXPECT_EQ(Get(std::string(element) + "status"), "error");
    }
    EXPECT_EQ(Get("qev/cfgState/req/#2/status"), "done");
}

TEST_F(PublishedState, NamesDevicesAsTheFileDoes) {
    QEVVmdb_RegisterConfigurableDevice("Ethernet0");
    QEVVmdb_RegisterConfigurableDevice("ethernet0");
    ASSERT_EQ(List("qev/remDev").size(), 1U);
    const std::string device = "qev/remDev/" + List("qev/remDev").front();
    EXPECT_EQ(Get(device + "key"), "ethernet0");
    for (const char* client : {"somebody", static_cast<const char*>(nullptr)}) {
        QEVVmdb_Connect("ETHERNET0", client);
        EXPECT_EQ(Get(device + "connectState/val"),
                  client != nullptr ? "connected" : "disconnected");
    }
    QEVVmdb_SetDevPresent("ethernet0", DEVICE_CONNECT_NOT_CONNECTABLE);
    EXPECT_EQ(Get(device + "status"), "recoverableError");
    QEVVmdb_UnregisterConfigurableDevice("ethernet0");
    EXPECT_THAT(List("qev/remDev"), ElementsAre());

    constexpr int kUnknownType = 42;
    QEVVmdb_AddLED(31, "Ethernet0", kUnknownType);
    QEVVmdb_UpdateLED(31, 1);
    QEVVmdb_UpdateLED(31, 3);
    EXPECT_EQ(Get("led/dev/#1f/key") + Get("led/dev/#1f/type") + Get("led/dev/#1f/state"),
              "ethernet0genericon");
}

}  // namespace
