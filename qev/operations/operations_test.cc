// Every pair of the table, in both orders, with operations that only note what happens to them.
#include "qev/operations/operations.h"

#include <gmock/gmock.h>

#include <map>
#include <set>
#include <string>

#include "lib/poll/poll.h"
#include "lib/user/msg.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// Records what happens to operations as text, so that a test can compare the order with a list.
// Poll_Callback, defined at the end, puts callbacks into this queue instead of an event loop, and
// they run only when RunQueued is called. A Worker asks for an operation, keeps the ticket it is
// given and notes its beginning and its end in `events`. The module under test has one state for
// the whole process, so the fixture empties it after each test.
std::vector<PollCallbackFn> queued;
std::vector<std::string> events;

// The queue is swapped out before its callbacks run, since a callback may queue another, which
// would upset the loop over the vector. The outer loop goes on until none has been added.
void RunQueued() {
    while (!queued.empty()) {
        for (const PollCallbackFn function : std::exchange(queued, {})) {
            function(nullptr);
        }
    }
}

// Empties the list too, so each expectation sees only what has happened since the last call.
std::vector<std::string> TakeEvents() { return std::exchange(events, {}); }

// An operation of which the test decides when it ends.
struct Worker {
    explicit Worker(std::string what) : name(std::move(what)) {}

    std::string name;
    OperationTicket ticket;
    int answers = 0;
    int begins = 0;
    bool wanted = true;
    std::set<OperationStop> stops;
    bool hurried = false;

    // Keeping the ticket keeps the operation under way. `stop` and `hurry` are only noted, not
    // obeyed, so the test itself decides when to call BeginAgain or Answer.
    void Ask(Operation operation) {
        Operations_Request({.operation = operation,
                            .begin =
                                [this](OperationTicket granted) {
                                    ticket = std::move(granted);
                                    begins++;
                                    events.push_back(name + " begins");
                                },
                            .unanswered =
                                [this](OperationEnd why) {
                                    answers++;
                                    // The number is that of OperationEnd: 0 is Refused, 1 Unwanted
                                    // and 3 Suspended.
                                    events.push_back(name + " ends " +
                                                     std::to_string(static_cast<int>(why)));
                                },
                            .stop = [this](OperationStop how) { stops.insert(how); },
                            .hurry = [this] { hurried = true; },
                            .isWanted = [this] { return wanted; }});
    }
    // The queue runs even if the ticket had nothing left to answer, so that whatever the end has
    // set off is visible to the next expectation.
    void Answer() {
        ticket.Answer([this] {
            answers++;
            events.push_back(name + " done");
        });
        RunQueued();
    }
};

class Operations : public testing::Test {
  protected:
    // Runs after the test's own workers have gone. Forget comes first, since it may still call
    // functions that add to the lists cleared below.
    ~Operations() override {
        Operations_Forget();
        queued.clear();
        events.clear();
        Msg_Reset(false);
    }
};

TEST_F(Operations, AnswerEachRequestOfEachPairOnce) {
    for (int first = 0; first < kOperations; first++) {
        for (int second = 0; second < kOperations; second++) {
            const auto one = static_cast<Operation>(first);
            const auto other = static_cast<Operation>(second);
            // The new operation comes first in the call. With first = 0 and second = 4, a suspend
            // is asked for beside a snapshot, and the table says 'I'.
            const OperationRule rule = Operations_GetRule(other, one);
            SCOPED_TRACE(std::to_string(second) + " beside " + std::to_string(first) + ": " +
                         static_cast<char>(rule));
            Worker a("a");
            Worker b("b");
            a.Ask(one);
            ASSERT_EQ(a.begins, 1);
            b.Ask(other);
            const bool begins = rule == OperationRule::Begin || rule == OperationRule::Join ||
                                rule == OperationRule::Pass;
            // The flags count as 0 or 1 here. Under End and Interrupt `b` hasn't begun yet either,
            // because `a` has only noted that it should stop.
            EXPECT_EQ(b.begins, begins);
            EXPECT_EQ(b.answers, rule == OperationRule::Refuse);
            EXPECT_EQ(Msg_HasPending(), rule == OperationRule::Refuse);
            EXPECT_EQ(a.hurried, rule == OperationRule::Hurry);
            EXPECT_EQ(a.stops.contains(OperationStop::Interrupt), rule == OperationRule::Interrupt);
            EXPECT_EQ(a.stops.contains(OperationStop::End), rule == OperationRule::End);
            if (rule == OperationRule::Interrupt) {
                a.ticket.BeginAgain();
                RunQueued();
                EXPECT_EQ(b.begins, 1) << "goes first";
                b.Answer();
                EXPECT_EQ(a.begins, 2);
            }
            // Where `b` had to wait, this lets it begin, and the next line ends it. Where it was
            // refused it has no ticket, and its one answer is the refusal.
            a.Answer();
            b.Answer();
            EXPECT_EQ(a.answers, 1);
            EXPECT_EQ(b.answers, 1);
            // Neither a second answer nor Forget may reach a client again, so the sum stays at 2.
            a.Answer();
            Operations_Forget();
            EXPECT_EQ(a.answers + b.answers, 2);
            Msg_Reset(false);
        }
    }
}

TEST_F(Operations, BeginInOrderButForThoseThatGoFirst) {
    Worker take("take");
    Worker second("second take");
    Worker third("third take");
    Worker suspend("suspend");
    take.Ask(Operation::Take);
    second.Ask(Operation::Take);
    third.Ask(Operation::Take);
    suspend.Ask(Operation::Suspend);
    // Withdrawn while it waits, but nobody is told yet: it is answered as Unwanted only when its
    // turn comes, after the suspend.
    second.wanted = false;
    EXPECT_THAT(TakeEvents(), ElementsAre("take begins"));
    take.Answer();
    // The suspend asked last but overtakes both waiting snapshots, as its rule beside a snapshot
    // is Interrupt.
    EXPECT_THAT(TakeEvents(), ElementsAre("take done", "suspend begins"));
    suspend.Answer();
    EXPECT_THAT(TakeEvents(),
                ElementsAre("suspend done", "second take ends 1", "third take begins"));
}

TEST_F(Operations, EndAtOnceWhenNobodyWantsThemAnyMore) {
    Worker take("take");
    Worker shrink("shrink");
    Worker later("later shrink");
    take.Ask(Operation::Take);
    shrink.Ask(Operation::Shrink);
    take.wanted = shrink.wanted = false;
    TakeEvents();
    Operations_EndUnwanted();  // but not what is under way
    EXPECT_THAT(TakeEvents(), ElementsAre("shrink ends 1"));
    // A shrink beside another is refused, so this one can wait only because the unwanted one no
    // longer counts.
    later.Ask(Operation::Shrink);
    take.Answer();
    EXPECT_THAT(TakeEvents(), ElementsAre("take done", "later shrink begins"));
    later.Answer();
}

// A snapshot for a backup ends only when the guest's disk has been removed, whoever waits for it.
TEST_F(Operations, RemovalsPassAllThatWaitForASnapshot) {
    Worker take("take");
    Worker deletion("deletion");
    Worker suspend("suspend");
    Worker removal("removal");
    take.Ask(Operation::Take);
    deletion.Ask(Operation::Delete);
    suspend.Ask(Operation::Suspend);
    removal.Ask(Operation::Remove);
    // The removal has Wait beside the deletion and the suspend, but Pass beside the snapshot takes
    // it past them as well.
    EXPECT_THAT(TakeEvents(), ElementsAre("take begins", "removal begins"));
    removal.Answer();
    take.Answer();
    // The end of the removal alone lets nobody begin, as the snapshot is still under way. Then the
    // suspend goes before the older deletion, which it would interrupt.
    EXPECT_THAT(TakeEvents(), ElementsAre("removal done", "take done", "suspend begins"));
    suspend.Answer();
    deletion.Answer();
}

TEST_F(Operations, AreAnsweredWhenTheMachineGoes) {
    Worker take("take");
    Worker lost("lost");
    Worker waiting("waiting");
    Worker late("late");
    take.Ask(Operation::Take);
    // A reset begins beside anything but a question, so two operations are under way when the
    // machine ends.
    lost.Ask(Operation::Reset);
    waiting.Ask(Operation::Take);
    TakeEvents();
    Operations_End(OperationEnd::Suspended);
    EXPECT_THAT(TakeEvents(), ElementsAre("waiting ends 3"));
    EXPECT_TRUE(take.stops.contains(OperationStop::End));
    late.Ask(Operation::Take);
    // After the end a new request is refused at once, whatever the reason given to Operations_End.
    EXPECT_THAT(TakeEvents(), ElementsAre("late ends 0"));
    take.ticket.BeginAgain();  // in a machine that doesn't come
    Operations_Forget();
    // Forget has already answered this one, with the reason given to Operations_End, so the late
    // answer adds no event.
    lost.Answer();
    EXPECT_THAT(TakeEvents(), ElementsAre("take ends 3", "lost ends 3"));
    EXPECT_THAT(queued, IsEmpty());
}

TEST_F(Operations, AreAnsweredByTheOneForWhichTheyHaveSteppedAside) {
    Worker take("take");
    take.Ask(Operation::Take);
    take.ticket.StepAside();
    OperationTicket restart = Operations_Enter({.operation = Operation::Restart});
    // Waits for the restart, whose ticket lives to the end of the test. Its `unanswered` answers
    // the snapshot from within Forget, which therefore must reach those that wait first: otherwise
    // the snapshot would end with a reason instead of "done".
    Operations_Request({.operation = Operation::Consolidate,
                        .begin = [](OperationTicket) { ADD_FAILURE(); },
                        .unanswered = [&](OperationEnd) { take.Answer(); }});
    TakeEvents();
    Operations_Forget();  // the machine doesn't come back
    EXPECT_THAT(TakeEvents(), ElementsAre("take done"));
}

TEST_F(Operations, WaitForARestart) {
    Worker take("take");
    Worker second("second");
    take.Ask(Operation::Take);
    OperationTicket restart = Operations_Enter({.operation = Operation::Restart});
    second.Ask(Operation::Take);
    EXPECT_TRUE(take.stops.contains(OperationStop::Interrupt));
    take.ticket.BeginAgain();
    RunQueued();
    // This is the first beginning. Having begun again, the snapshot waits for the restart.
    EXPECT_THAT(TakeEvents(), ElementsAre("take begins"));
    // Assigning an empty ticket ends the restart. The interrupted snapshot then begins before the
    // second one, which has waited since.
    restart = {};
    RunQueued();
    take.Answer();
    EXPECT_THAT(TakeEvents(), ElementsAre("take begins", "take done", "second begins"));
}

}  // namespace

// Drops the data, the flags and the delay: callbacks run in the order in which they were queued,
// with a null argument.
PollStatus Poll_Callback(PollClassMask, uint32_t, PollCallbackFn function, void*, PollCallbackType,
                         int64_t, MXUserRecLock*) {
    queued.push_back(function);
    return PollSuccess;
}
