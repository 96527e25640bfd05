/*
 * Tests how questions, hints, posts, progress and status messages reach the clients, and how
 * answers come back. The functions through which clients are reached are defined here: they write
 * to `seen` or count, so no real client is needed. A call that waits keeps calling
 * QEVVmdb_PumpPoll, and each such call runs one entry of `actions`. That is how a test answers,
 * types or disconnects while the call blocks on the same thread. The fixture checks at the end
 * that no action is left over and no dialog is still open.
 */
#include "qev/main/vui.h"

#include <unistd.h>

#include <deque>
#include <functional>

#include "lib/config/configDB.h"
#include "lib/misc/descriptor.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/thread/vthread.h"
#include "qev/calls/automation.h"
#include "qev/calls/vmdb.h"
#include "qev/main/appState.h"
#include "qev/main/pollQEV.h"
#include "qev/main/powerCycleInt.h"
#include "qev/main/qev.h"
#include "qev/main/statusMessages.h"
#include "qev/main/testing/machineTest.h"
#include "qev/main/vm.h"
#include "qev/zorad/userMessages.h"
#include "qev/zorad/zoradTransport.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

extern "C" const ModuleInitEntry initRow11;

namespace {

// The clients: what they see, and what they do whenever the process looks for it.
unsigned connections = 0;
unsigned controlClients = 0;
unsigned controlInterfaces = 0;  // user interfaces among them
// One line for each event: type, detail and message ID for a dialog, the answer for a dismissal,
// percent or ID and the text for progress and status messages.
std::vector<std::string> seen;
// An empty function lets one round of waiting pass, which shows that the call really blocks.
std::deque<std::function<void()>> actions;
int lastDialog = 0;
int openDialogs = 0;
// Goes up with each pause and down with each release, so 0 means that the guest isn't held.
int pauses = 0;  // of the guest
int timesServed = 0;

class VUITest : public machineTest::Machine {
  protected:
    void SetUp() override {
        Machine::SetUp();
        PollQEV_Install();
        connections = 1;
        ASSERT_TRUE(initRow11.init());
        PowerCycleMove(PowerEvent::PowerOn);
    }
    void TearDown() override {
        // A leftover action means that a call returned sooner than the test expected.
        EXPECT_THAT(actions, IsEmpty());
        EXPECT_EQ(openDialogs, 0);
        // The phase outlives the test, so the machine is led back to Off. It is looked at again
        // before each event, because fewer than three may be enough.
        for (const PowerEvent event : {PowerEvent::Fail, PowerEvent::PowerOff, PowerEvent::Stop}) {
            if (PowerCycle_GetState().phase !=
                PowerPhase::Off) {  // it would wait for the next test
                PowerCycleMove(event);
            }
        }
        connections = controlClients = controlInterfaces = 0;
        seen.clear();
        Poll_Exit();
        Machine::TearDown();
    }
    // Empties the list, so that each check covers just what came since the last one.
    static std::vector<std::string> TakeSeen() { return std::exchange(seen, {}); }
    static unsigned Ask() {
        // The 1 is the default answer. Where a test expects 1 without having replied 1, the
        // question ended by itself; a 0 came from a client or the terminal.
        return MsgQuestion(Msg_YesNoButtons, 1, "@&!*@*@(msg.test.ask)Really?\n");
    }
    static void Reply(int id, int answer) {
        // Fails the test when the dialog is no longer open, so a reply that comes too late is
        // noticed.
        EXPECT_TRUE(VUIDialogReply(id, answer, VUIReplySource::Client));
    }
};

}  // namespace

unsigned QEVVmdb_GetNumConnections(const char*) { return connections; }
unsigned ZoradTransport_ServerNumClients() { return controlClients; }
unsigned ZoradTransport_ServerNumUIClients() { return controlInterfaces; }
void QEVVmdb_PumpPoll(bool) {
    if (!actions.empty()) {
        // Taken out of the queue before it runs, since an action may ask a question itself. That
        // question's wait then pumps the next action, not this one again.
        const auto action = std::move(actions.front());
        actions.pop_front();
        action();
    }
}
void QEVVmdb_DialogQueue(VUIDialogType type, int detail, const MsgList& messages,
                         const char* const*, int id) {
    seen.push_back(std::to_string(static_cast<int>(type)) + " " + std::to_string(detail) + " " +
                   MsgList_GetMsgID(messages));
    // Tests reply to the newest dialog by this. Nested ones have to save it before they ask again.
    lastDialog = id;
}
void Zorad_MessageDismiss(int, int answer) { seen.push_back("dismiss " + std::to_string(answer)); }
void VMAutomation_OpenUIDialog(bool) { openDialogs++; }
void MonitorLoop_Pause(bool pause) { pauses += pause ? 1 : -1; }
void Poll_LoopTimeout(bool, const PollExitFlag*, int pollClass, uint32_t) {
    // While a question waits and the guest goes on, just the guest's class of callbacks may be
    // served.
    EXPECT_EQ(pollClass, PollClassGuest);
    timesServed++;
}
void VMAutomation_CloseUIDialog(bool) { openDialogs--; }
bool QEVVmdb_Progress(const char*, const std::string& text, int percent, bool cancellable) {
    seen.push_back(std::to_string(percent) + " " + text);
    return cancellable;
}
void QEVVmdb_AddStatusMessage(const std::string& text, int id) {
    seen.push_back(std::to_string(id) + " " + text);
}
void QEVVmdb_RemoveStatusMessage(int id) { seen.push_back("remove " + std::to_string(id)); }

namespace {

TEST_F(VUITest, WaitsForTheClientsAnswer) {
    // The first round does nothing, so the question has to survive it and wait for the second.
    actions = {[] {}, [] { Reply(lastDialog, 0); }};
    EXPECT_EQ(Ask(), 0u);
    EXPECT_THAT(TakeSeen(), ElementsAre("2 1 msg.test.ask"));

    actions = {[] { Reply(lastDialog, 1); }};
    EXPECT_EQ(Msg_Hint(MsgHintType::OkCancel, "@&!*@*@(msg.test.hint)Mind this.\n"),
              MsgHintAnswer::Cancel);
    actions = {[] { Reply(lastDialog, 0); }};
    Msg_AppendAndPost(MsgSeverity::Error, "@&!*@*@(msg.test.post)Too late.\n");
    EXPECT_THAT(TakeSeen(), ElementsAre("1 1 msg.test.hint", "0 3 msg.test.post"));
    // The dialog closed with its first reply, so its ID isn't accepted again.
    EXPECT_FALSE(VUIDialogReply(lastDialog, 0, VUIReplySource::Client));

    // No action is queued: a notice has to return without a reply.
    Msg_AppendAndPost(MsgSeverity::Notice, "@&!*@*@(msg.test.notice)Nobody waits.\n");
    EXPECT_THAT(TakeSeen(), ElementsAre("0 1 msg.test.notice"));
}

TEST_F(VUITest, PowerOffAndSuspendEndQuestions) {
    const auto retry = [] {
        return MsgQuestion(Msg_RetryAbortButtons, 0, "@&!*@*@(msg.test.retry)Full.\n");
    };
    std::optional<VUIUrgentRequest> request;
    // The request outlives the question that it ends. While it exists, the next question gets its
    // 1 at once, without being pumped.
    actions = {[&] { request.emplace(VUIEnd::PowerOff); }};
    EXPECT_EQ(retry(), 1u);
    EXPECT_EQ(retry(), 1u);  // before the main loop has come to the power-off
    EXPECT_TRUE(VUI_IsEndingForPowerOff());
    actions = {[&] { request.emplace(VUIEnd::Suspend); }};
    // Dropping the power-off request lets questions wait again, so the next one gets as far as the
    // action that suspends. It then ends with 0, its default, where the power-off gave 1.
    request.reset();
    EXPECT_EQ(retry(), 0u);
    request.reset();
    // Without a request object just the questions open now end; the post below waits again until
    // its own action runs.
    actions = {[] { VUI_EndQuestions(VUIEnd::PowerOff); }};
    EXPECT_EQ(Ask(), 1u);  // has no button that cancels
    actions = {[] { VUI_EndQuestions(VUIEnd::Suspend); }};
    Msg_AppendAndPost(MsgSeverity::Error, "@&!*@*@(msg.test.post)Too late.\n");

    // Until the machine has stopped, but not what comes behind that.
    PowerCycleMove(PowerEvent::Run);
    PowerCycleMove(PowerEvent::PowerOff);
    EXPECT_EQ(retry(), 1u);
    PowerCycleMove(PowerEvent::Stop);
    // After Stop the power-off no longer counts, and a client has to answer again.
    actions = {[] { Reply(lastDialog, 0); }};
    EXPECT_EQ(retry(), 0u);
}

TEST_F(VUITest, ARestartTakesTheStartsAnswers) {
    const auto reply = [](int answer) { return [=] { Reply(lastDialog, answer); }; };
    // These two answers, 1 and then 0, are what each restart below has to repeat in the same
    // order.
    actions = {reply(1), reply(0)};
    EXPECT_EQ(Ask(), 1u);
    EXPECT_EQ(Ask(), 0u);  // the first answer didn't help
    for (int restart = 0; restart < 2; restart++) {
        PowerCycleMove(PowerEvent::Run);
        PowerCycleMove(PowerEvent::Launched);
        actions = {reply(0)};
        EXPECT_EQ(Ask(), 0u);  // the guest runs: that is another matter
        PowerCycleMove(PowerEvent::Resume);
        PowerCycleMove(PowerEvent::Stop);
        PowerCycleMove(PowerEvent::PowerOn);
        // No actions are queued here, so both answers must come from the start. The second time
        // round shows that a restart doesn't use them up for good.
        EXPECT_EQ(Ask(), 1u);
        EXPECT_EQ(Ask(), 0u);
    }
    actions = {reply(1)};
    EXPECT_EQ(Ask(), 1u);  // once more than at the start
}

TEST_F(VUITest, QuestionsOnTheTerminalAreAnsweredThereOrByAClient) {
    // Set before the callbacks are installed anew below, so that they are set up with the terminal
    // in use.
    ConfigDB_SetBool(true, "gui.shellMsg");
    Msg_Exit();  // drops the callbacks
    ASSERT_TRUE(initRow11.init());
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    const Descriptor reader(ends[0]);
    Descriptor writer(ends[1]);
    // Keeps the real standard input, which the pipe replaces until the end of the test.
    const Descriptor before(dup(STDIN_FILENO));
    dup2(reader.Get(), STDIN_FILENO);
    const auto type = [&](std::string_view text) {
        EXPECT_EQ(write(writer.Get(), text.data(), text.size()), std::ssize(text));
    };
    // Neither x nor 7 names a button, so the question stays open. The 0 counts once its line has
    // ended, which takes one more round.
    actions = {[] {}, [&] { type("x\n7\r"); }, [&] { type("0"); }, [&] { type("\r\n"); }};
    EXPECT_EQ(Ask(), 0u);
    actions = {[] {}, [] { Reply(lastDialog, 0); }};
    EXPECT_EQ(Ask(), 0u);
    // One that a callback asks comes first; then the other has the terminal again.
    std::optional<unsigned> inner;
    // The outer question has a 0 without a line end when the inner one starts. The inner one takes
    // the 1, and the outer one then gets its own 0 with a line end.
    actions = {[&] { type("0"); },
               [&] {
                   type("1\n");
                   inner = Ask();
                   type("0\n");
               }};
    EXPECT_EQ(Ask(), 0u);
    EXPECT_EQ(inner, 1u);
    // One that the guest needn't wait for; one that comes meanwhile holds it up all the same.
    PowerCycleMove(PowerEvent::Run);
    PowerCycleMove(PowerEvent::Launched);
    qevThreadID = VThread_CurID();
    {
        // For as long as this object lives, a question asked here leaves the guest running, and
        // the wait serves the guest's callbacks instead.
        const VUIGuestGoesOn guestGoesOn;
        actions = {[] {
                       EXPECT_EQ(pauses, 0);
                       EXPECT_GT(timesServed, 0);
                       // Put in front, because the nested question pumps next and must get this
                       // reply before the 0 meant for the outer one is typed. The pause of 1 shows
                       // that the nested question holds the guest.
                       actions.push_front([] {
                           EXPECT_EQ(pauses, 1);
                           Reply(lastDialog, 0);
                       });
                       Ask();
                   },
                   [&] { type("0\n"); }};
        EXPECT_EQ(Ask(), 0u);
    }
    EXPECT_EQ(pauses, 0);
    // Hints hold up a machine that runs only where there is something to decide.
    EXPECT_EQ(Msg_Hint(MsgHintType::Ok, "@&!*@*@(msg.test.hint)Mind this.\n"),
              MsgHintAnswer::NotShown);
    actions = {[] {}, [&] { type("1\n"); }};
    EXPECT_EQ(Msg_Hint(MsgHintType::OkCancel, "@&!*@*@(msg.test.hint)Mind this.\n"),
              MsgHintAnswer::Cancel);
    {  // the user is there, but whoever has caused the question isn't any more
        bool isThere = true;
        const VUIClientRequest request([&] { return isThere; });
        actions = {[] {}, [&] { isThere = false; }};
        EXPECT_EQ(Ask(), 1u);
    }
    // Closes the pipe's last writing end, so standard input reports its end. A question that
    // nobody can answer there any more takes its default 1 instead of waiting for ever.
    writer.Reset();
    EXPECT_EQ(Ask(), 1u);
    // Whoever has caused the question is there to answer it.
    bool isThere = true;
    // Standard input is still at its end, but now a client is known to be there. The question
    // waits for its reply, or until it has left.
    const VUIClientRequest request([&] { return isThere; });
    actions = {[] {}, [] { Reply(lastDialog, 0); }};
    EXPECT_EQ(Ask(), 0u);
    actions = {[] {}, [&] { isThere = false; }};
    EXPECT_EQ(Ask(), 1u);
    dup2(before.Get(), STDIN_FILENO);
}

TEST_F(VUITest, WithoutClientsOnlyTheLogKnows) {
    // Nothing may block here, since nobody could reply: each call returns at once, the question
    // with its default 1.
    connections = 0;
    Msg_AppendAndPost(MsgSeverity::Error, "@&!*@*@(msg.test.post)Too late.\n");
    EXPECT_EQ(Msg_Hint(MsgHintType::Ok, "@&!*@*@(msg.test.hint)Mind this.\n"),
              MsgHintAnswer::NotShown);
    EXPECT_EQ(Ask(), 1u);
    const std::string log = TakeLog();
    EXPECT_THAT(log, HasSubstr("POST(no connection): msg.test.post\n"));
    EXPECT_THAT(log, HasSubstr("HINT(no connection): msg.test.hint\n"));
    EXPECT_THAT(log, HasSubstr("Question without a remote UI: msg.test.ask\n"));
    // Clients that come later find them all.
    EXPECT_THAT(TakeSeen(), ElementsAre("0 3 msg.test.post", "1 0 msg.test.hint",
                                        "2 1 msg.test.ask", "dismiss 1"));
}

TEST_F(VUITest, OnlyUserInterfacesHoldUpTheMachineByNews) {
    const auto tell = [] {
        Msg_AppendAndPost(MsgSeverity::Warning, "@&!*@*@(msg.test.post)Too late.\n");
        EXPECT_EQ(Msg_Hint(MsgHintType::Ok, "@&!*@*@(msg.test.hint)Mind this.\n"),
                  MsgHintAnswer::NotShown);
        EXPECT_THAT(TakeSeen(), ElementsAre("0 2 msg.test.post", "1 0 msg.test.hint"));
    };
    // A control client that is no user interface gets the news, but the calls don't wait for it:
    // no action is queued.
    connections = 0;
    controlClients = 1;
    tell();

    controlInterfaces = 1;
    // The first post takes the reply and leaves one action, which the check in between confirms.
    // The second post waits until the last interface has gone, and is then dismissed with 0.
    actions = {[] { Reply(lastDialog, 0); }, [] { controlInterfaces = 0; }};
    Msg_AppendAndPost(MsgSeverity::Warning, "@&!*@*@(msg.test.post)Too late.\n");
    EXPECT_EQ(actions.size(), 1u);
    Msg_AppendAndPost(MsgSeverity::Warning, "@&!*@*@(msg.test.post)Too late.\n");
    EXPECT_THAT(TakeSeen(), ElementsAre("0 2 msg.test.post", "0 2 msg.test.post", "dismiss 0"));
}

TEST_F(VUITest, ForgetsOldNewsThatNobodyHasRead) {
    connections = 0;
    for (int i = 0; i < 25; i++) {
        Msg_AppendAndPost(MsgSeverity::Warning, "@&!*@*@(msg.test.post)Too late.\n");
    }
    // Drops the record of the 25 posts, so that what follows shows the effect of a single further
    // message: one old post is dismissed for it.
    TakeSeen();
    Msg_AppendAndPost(MsgSeverity::Notice, "@&!*@*@(msg.test.notice)Once more.\n");
    EXPECT_THAT(TakeSeen(), ElementsAre("0 1 msg.test.notice", "dismiss 0"));
}

TEST_F(VUITest, TheLastClientLeaves) {
    // The number of connections is looked at while the question waits, not just when it is asked.
    actions = {[] {}, [] { connections = 0; }};
    EXPECT_EQ(Ask(), 1u);
    EXPECT_THAT(TakeLog(), HasSubstr("VUIDialogDequeue: found 0 vmdb ui connections; canceling"));
}

TEST_F(VUITest, AClientThatLeavesTakesItsQuestionAlong) {
    bool isThere = true;
    const VUIClientRequest request([&] { return isThere; });
    actions = {[] {}, [&] { isThere = false; }};
    EXPECT_EQ(Ask(), 1u);
    EXPECT_THAT(TakeLog(), HasSubstr("VUI withdrawing dialog "));

    isThere = true;
    std::optional<unsigned> other;  // asked meanwhile, for somebody else
    // The inner question is open when the outer one's client leaves. Just the outer one is
    // withdrawn; the inner one still waits for its reply of 0, and the outer call can return its 1
    // after that.
    actions = {[&] { other = Ask(); }, [&] { isThere = false; }, [] { Reply(lastDialog, 0); }};
    EXPECT_EQ(Ask(), 1u);
    EXPECT_EQ(other, 0u);
}

TEST_F(VUITest, TimeoutsTakeTheDefaultAnswer) {
    // A time-out of 0 has passed at once, so no action is needed to end the question.
    Configure("vui.timeout = TRUE\nvui.timeoutUS.question = 0\n");
    EXPECT_EQ(Ask(), 1u);
    EXPECT_THAT(TakeLog(), HasSubstr("Timing out dialog "));

    // Clients of the control server bring time-outs with them; questions then wait like posts.
    Configure("vui.timeoutUS.post = 0\n");
    actions = {[] { Reply(lastDialog, 0); }};
    EXPECT_EQ(Ask(), 0u);
    // The settings are the same as for the question before, which waited for its reply. With a
    // control client the post's time-out of 0 applies, and the default comes back.
    controlClients = 1;
    EXPECT_EQ(Ask(), 1u);
}

TEST_F(VUITest, NestedDialogsReturnTogether) {
    std::vector<int> ids;
    std::vector<unsigned> answers;
    // Saves the ID of the dialog that is open before it opens the next one inside that one's wait.
    const auto nest = [&] {
        ids.push_back(lastDialog);
        answers.push_back(Ask());
    };
    // The innermost is answered first, then the outermost.
    actions = {nest, nest, [&] { Reply(lastDialog, 0); }, [&] { Reply(ids[0], 1); },
               [&] {
                   EXPECT_THAT(answers, IsEmpty());
                   Reply(ids[1], 0);
               }};
    EXPECT_EQ(Ask(), 1u);
    EXPECT_THAT(answers, ElementsAre(0u, 0u));
}

TEST_F(VUITest, RefusesTheTwentyFirstDialog) {
    std::vector<int> open;
    // Each call saves the open dialog and asks inside its wait, until 20 are open. The next
    // question gets its default 1 at once. Then all 20 are answered with 0, and the calls unwind.
    const std::function<void()> deeper = [&] {
        open.push_back(lastDialog);
        if (open.size() < 20) {
            actions.push_back(deeper);
            EXPECT_EQ(Ask(), 0u);
            return;
        }
        TakeLog();
        EXPECT_EQ(Ask(), 1u);
        EXPECT_THAT(TakeLog(), HasSubstr("Too many concurrent dialogs.\n"));
        for (int id : open) {
            Reply(id, 0);
        }
    };
    actions = {deeper};
    EXPECT_EQ(Ask(), 0u);
}

TEST_F(VUITest, Progress) {
    constexpr char kMessage[] = "@&!*@*@(msg.test.copy)Copying %s\n";
    // True means that the operation was canceled: QEVVmdb_Progress above hands back its last
    // argument, which is true here.
    EXPECT_TRUE(Msg_Progress(50, true, kMessage, "a.disk"));
    connections = 0;
    EXPECT_FALSE(Msg_Progress(60, true, kMessage, "a.disk"));
    // Unlike the 60 before it, this 101 is sent on even though nobody is connected.
    EXPECT_FALSE(Msg_Progress(101, false, kMessage, "a.disk"));
    EXPECT_THAT(TakeSeen(), ElementsAre("50 Copying a.disk\n", "101 Copying a.disk\n"));
    const std::string log = TakeLog();
    EXPECT_THAT(log, HasSubstr("Progress 50% (Copying a.disk)\nProgress operation canceled.\n"));
    EXPECT_THAT(log, HasSubstr("Progress (no connection) 60% (Copying a.disk)\n"));
}

TEST_F(VUITest, StatusMessages) {
    constexpr char kMessage[] = "@&!*@*@(msg.test.status)%d disks left";
    const int first = VUI_AddStatusMessage(kMessage, 3);
    EXPECT_NE(first, 0);  // which stands for none
    // Twenty more on top of the first make 21, one too many to keep. Even that one gets the next
    // number as its ID.
    for (int i = 1; i <= 20; i++) {
        EXPECT_EQ(VUI_AddStatusMessage(kMessage, i), first + i);
    }
    EXPECT_THAT(TakeLog(), HasSubstr("VUI: Status message list overflow.\n"));
    TakeSeen();
    // The first is still in the list, so replacing and removing it logs nothing. It was the newest
    // that didn't fit, as its removal shows.
    VUI_ReplaceStatusMessage(first, kMessage, 2);
    VUI_RemoveStatusMessage(first);
    EXPECT_EQ(TakeLog(), "");
    VUI_RemoveStatusMessage(first + 20);
    EXPECT_THAT(TakeLog(), HasSubstr("VUI: Removing non-existent status message "));
    const std::string id = std::to_string(first);
    EXPECT_THAT(TakeSeen(), ElementsAre(id + " 2 disks left", "remove " + id));
}

}  // namespace
