// Requests on their way through the guest's tools, and back.
#include "management/automation/guestCommands.h"

#include <map>

#include "lib/mirraneMsg/jolCredential.h"
#include "qev/calls/guestRpc.h"
#include "qev/calls/vmdb.h"
#include "qev/main/powerCycle.h"
#include "qev/main/testing/machineTest.h"
#include "qev/main/testing/modules.h"

using namespace std::string_literals;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

struct Sent {
    std::string application;
    std::string message;
    GuestRpcDoneFn done;
    void* data;
};
std::vector<Sent> sent;
std::vector<std::string> answers;  // "ERROR BODY"
GuestRpcHandler runProgramDone;
bool restarts = false;  // the machine

}  // namespace

bool PowerCycle_IsRestarting() { return restarts; }
void GuestRpc_RegisterCommand(GuestRpcRow, const char*, const char*, GuestRpcHandler handler,
                              void*) {
    runProgramDone = handler;
}
GuestRpcMessageId GuestRpc_SendTCLOMsg(const std::string& application, std::string_view message,
                                       uint64_t, GuestRpcDoneFn done, void* data) {
    sent.push_back({application, std::string(message), done, data});
    return sent.size();
}
unsigned QEVVmdb_GetNumConnections(const char*) { return 0; }
void VMAutomation_AnswerZorad(const VMAutomationCommand&, JolError error,
                              std::span<const uint8_t> body) {
    answers.push_back(std::to_string(error) + " " + std::string(body.begin(), body.end()));
}

namespace {

class GuestCommands : public machineTest::Machine {
  protected:
    void SetUp() override {
        Machine::SetUp();
        vmAutomation = {.initialized = true, .toolsServiceRuns = true, .toolsUserRuns = true};
        theCurrentVM->runState = VM_RUNNING;
        sent.clear();
        answers.clear();
        VMAutomation_RegisterGuestCommands();
    }

    static void Request(int32_t command, uint32_t flags = 0, uint8_t answer = 0,
                        const std::string& body = "") {
        std::vector<uint8_t> message =
            JolMsg_NewRequest(static_cast<JolCommand>(command), 0, flags,
                              {reinterpret_cast<const uint8_t*>(body.data()), body.size()});
        message[offsetof(JolHeader, flags)] |= JOL_MSG_GUEST_COMMAND | answer;
        // Any request will do: nobody looks into it.
        static char any;
        const ZoradRequest request = {std::shared_ptr<ZoradRequestState>(
            std::shared_ptr<void>(), reinterpret_cast<ZoradRequestState*>(&any))};
        VMAutomationCommand* const record =
            VMAutomation_NewZoradCommand(request, std::move(message));
        record->request.credentialType = 1;
        record->guestCredential = {5, 0, 0, 0, 6, 0, 0, 0};
        const SecretText login = JolMsg_EncodeNamePassword("alice", "secret");
        record->guestCredential.insert(record->guestCredential.end(), login.c_str(),
                                       login.c_str() + login.size() + 1);
        if (command == JOL_COMMAND_RUN_PROGRAM) {
            record->guest.options = 0;
        }
        if (const JolError error = VMAutomation_ForwardCommandToGuest(record); error != JOL_OK) {
            VMAutomation_SendResponse(record, error);
        }
    }
    static void Answer(uint32_t flags, const std::string& text = "",
                       GuestRpcStatus status = GUESTRPC_OK) {
        const Sent last = sent.back();
        last.done(last.data, {flags, status, text});
    }
    // To whom the last message went, its command, the kind of its login, and the password there.
    static std::string Last() {
        const std::string& message = sent.back().message;
        const std::string request = message.substr(message.find('\0') + 1);
        int32_t command;
        uint32_t type;
        memcpy(&command, request.data() + 23, sizeof command);
        memcpy(&type, request.data() + 47, sizeof type);
        SecretText name;
        SecretText password;
        EXPECT_TRUE(JolMsg_DecodeNamePassword(
            std::string_view(request).substr(kJolHeaderSize + 8).data(), &name, &password));
        return sent.back().application + " " + std::to_string(command) + " " +
               std::to_string(type) + " " + name.c_str() + ":" + password.c_str();
    }
    static std::vector<std::string> TakeAnswers() { return std::exchange(answers, {}); }
};

TEST_F(GuestCommands, AnswersTakeTheirShape) {
    const struct {
        int32_t command;
        uint8_t answer;
        const char* text;
        std::string reply;
    } kCases[] = {
        {192, 0, "0 0 ", "0 "},     {192, 0, "3001 7 ", "3001 "},
        {192, 0, "what?", "3 "},    {177, JOL_MSG_TEXT_ANSWER, "0 0 a list", "0 a list\0"s},
        {19, 0, "0 0 1", "0 \x01"}, {84, 0, "0 0 #\x01\x02", "0 \x01\x02"},
        {84, 0, "0 0 #", "1 "},     {84, 0, "0 0 x", "3 "},
    };
    for (const auto& test : kCases) {
        Request(test.command, 0, test.answer);
        EXPECT_EQ(Last(), "toolbox " + std::to_string(test.command) + " 1 alice:secret");
        Answer(GUESTRPC_ANSWERED, test.text);
        EXPECT_THAT(TakeAnswers(), ElementsAre(test.reply)) << test.text;
    }
}

// The service checks the login, then the user's process gets the request, whatever comes between.
TEST_F(GuestCommands, RequestsForTheUserKeepTheirStage) {
    Request(192, JOL_REQUEST_NEEDS_USER);
    EXPECT_EQ(Last(), "toolbox 78 1 alice:secret");
    Answer(GUESTRPC_NOT_SENT);
    EXPECT_EQ(Last(), "toolbox 78 1 alice:secret");
    Answer(GUESTRPC_ANSWERED, "0 0 ");
    EXPECT_EQ(Last(), "toolbox-dnd 192 8 alice:");
    Answer(GUESTRPC_CHECKPOINT | GUESTRPC_NOT_SENT);
    EXPECT_EQ(sent.size(), 3u);
    VMAutomationResendQueuedCommands();
    EXPECT_EQ(Last(), "toolbox-dnd 192 8 alice:");
    EXPECT_THAT(answers, IsEmpty());
    Answer(GUESTRPC_ANSWERED, "0 0 ");
    EXPECT_THAT(TakeAnswers(), ElementsAre("0 "));

    vmAutomation.toolsUserRuns = false;
    Request(192, JOL_REQUEST_NEEDS_USER);
    EXPECT_THAT(TakeAnswers(), ElementsAre("3034 "));
}

TEST_F(GuestCommands, FailedDeliveriesAreAnswered) {
    const struct {
        uint32_t flags;
        GuestRpcStatus status;
        const char* reply;
    } kCases[] = {
        {GUESTRPC_NOT_SENT, GUESTRPC_TIMED_OUT, "3016 "},
        {GUESTRPC_ANSWERED, GUESTRPC_ERROR, "3025 "},
        {GUESTRPC_POWER_OFF | GUESTRPC_CHANNEL_CLOSED, GUESTRPC_OK, "3006 "},
        {GUESTRPC_CHANNEL_CLOSED | GUESTRPC_NOT_SENT, GUESTRPC_OK, "3016 "},
    };
    for (const auto& test : kCases) {
        Request(192);
        Answer(test.flags, "", test.status);
        EXPECT_THAT(TakeAnswers(), ElementsAre(test.reply));
    }
    Request(192);
    for (int i = 0; i < 6; ++i) {
        Answer(GUESTRPC_NOT_SENT);
    }
    EXPECT_THAT(TakeAnswers(), ElementsAre("5 "));
}

TEST_F(GuestCommands, ProgramsReportTheirEnd) {
    Request(JOL_COMMAND_RUN_PROGRAM);
    const size_t start = sent.back().message.find('"') + 1;
    const std::string id =
        sent.back().message.substr(start, sent.back().message.find('"', start) - start);
    Answer(GUESTRPC_ANSWERED, "0 0 99");
    std::string reply;
    for (const std::string& end : {std::string(32, '1') + " 0 0 7 99", "1 0 0 7 99"s, id}) {
        EXPECT_TRUE(runProgramDone(nullptr, {}, end, &reply));
        RunTimers();
        EXPECT_THAT(answers, IsEmpty()) << end;
    }
    EXPECT_TRUE(runProgramDone(nullptr, {}, id + " 0 0 7 99", &reply));
    RunTimers();
    EXPECT_THAT(TakeAnswers(), ElementsAre("0 \x07\0\0\0"s + std::string(8, '\0') + "\x63"s +
                                           std::string(15, '\0')));

    Request(JOL_COMMAND_RUN_PROGRAM);
    Answer(GUESTRPC_ANSWERED, "0 0 99");
    VMAutomationDiscardActiveCommands(nullptr, VMAutomationEnd::PowerOff);
    EXPECT_THAT(TakeAnswers(), ElementsAre("3016 "));
}

// A guest that starts anew has forgotten its programs, whoever has restarted it.
TEST_F(GuestCommands, ProgramsEndWithTheGuest) {
    ASSERT_TRUE(PowerOnModule("VMAutomationEarly"));
    Request(JOL_COMMAND_RUN_PROGRAM);
    Answer(GUESTRPC_ANSWERED, "0 0 99");
    Device* const device = Device_Lookup("VMAutomation");
    device->ops->reset(device);
    RunTimers();
    EXPECT_THAT(TakeAnswers(), ElementsAre("3016 "));

    Request(JOL_COMMAND_RUN_PROGRAM);
    Answer(GUESTRPC_ANSWERED, "0 0 99");
    restarts = true;
    PowerOff();
    restarts = false;
    EXPECT_THAT(TakeAnswers(), ElementsAre("3016 "));
}

}  // namespace
