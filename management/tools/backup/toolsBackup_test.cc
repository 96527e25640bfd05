// Bringing a guest to rest and letting it go, with tools that keep to the protocol and that don't.
#include "management/tools/backup/toolsBackup.h"

#include "management/tools/testing/toolsTest.h"

using testing::ElementsAre;
using testing::IsEmpty;
using toolsTest::isPending;
using toolsTest::sent;

bool Tools_GetAppStatus(const std::string&, int* status, bool*) {
    *status = 1;
    return true;
}

namespace {

class ToolsBackup : public toolsTest::Tools {
  protected:
    void SetUp() override {
        Tools::SetUp();
        ASSERT_TRUE(PowerOnModule("Tools"));
        Settle();
        sent.clear();
        answers.clear();
    }

    static void Take(void* name, bool writable, SnapshotError error) {
        answers.push_back(std::string(static_cast<const char*>(name)) +
                          (writable ? " writable " : " ") + std::to_string(error.type));
    }
    static void Start(uint32_t kind = 1) {
        const uint32_t specification[7] = {kind};
        ToolsBackup_StartSnapshotQuiesce(
            Take, const_cast<char*>("start"), nullptr, nullptr,
            {reinterpret_cast<const uint8_t*>(specification), sizeof specification});
    }
    static void End(SnapshotErrorType error = SNAPSHOT_E_SUCCESS) {
        ToolsBackup_EndQuiesce(7, {error}, Take, const_cast<char*>("end"));
    }
    static std::string Tell(const std::string& event) {
        const std::string answer = Ask("vmbackup.eventSet", event);
        return answer == "ok " ? "ok" : answer.substr(answer.find(' ') + 1);
    }
    static void Tick(int64_t delayUs = 900'000'000) {
        const std::vector<machineTest::Timer> timers = machineTest::timers;
        for (const machineTest::Timer& timer : timers) {
            if (timer.delayUs == delayUs) {
                timer.callback(timer.data);
            }
        }
    }
    static std::vector<std::string> TakeAnswers() { return std::exchange(answers, {}); }

    static inline std::vector<std::string> answers;
};

constexpr char kRefused[] = "Error processing event.";

TEST_F(ToolsBackup, ASnapshotFindsTheGuestAtRest) {
    Start();
    EXPECT_EQ(sent.back().message, "toolbox: vmbackup.start 1");
    isPending = true;
    EXPECT_EQ(Tell("prov.snapshotCommit 0"), kRefused);
    isPending = false;  // answered, but the main thread doesn't know yet
    EXPECT_EQ(Tell("req.done 0"), kRefused);
    EXPECT_EQ(Tell("prov.snapshotCommit 0 yes"), "ok");
    EXPECT_THAT(TakeAnswers(), IsEmpty());
    Settle();
    EXPECT_THAT(TakeAnswers(), ElementsAre("start 0"));
    Answer();

    Start();  // somebody else's
    EXPECT_THAT(TakeAnswers(), ElementsAre("start 29"));
    EXPECT_THAT(TakePosted(), ElementsAre("msg.snapshot.quiesce.busy"));

    EXPECT_EQ(Tell("req.manifest 0 /tmp/a"), kRefused);
    End();
    EXPECT_EQ(sent.back().message, "toolbox: vmbackup.snapshotDone");
    EXPECT_EQ(Tell("req.done 0"), "ok");
    EXPECT_EQ(Tell("req.done 0"), kRefused);
    Settle();
    EXPECT_THAT(TakeAnswers(), ElementsAre("end 0"));
    EXPECT_EQ(Tell("req.done 0"), "No quiesce operation in progress.");
}

TEST_F(ToolsBackup, EveryFailureIsToldOnce) {
    const struct {
        const char* name;
        void (*fail)();
        std::vector<std::string> answers;
        std::vector<std::string> messages;
    } kCases[] = {
        {"old tools",
         [] { Answer(GUESTRPC_ERROR, "Unknown command"); },
         {"start 32", "end 29"},
         {}},
        {"refusal",
         [] { Answer(GUESTRPC_ERROR, "\xFF"); },
         {"start 29", "end 29"},
         {"msg.snapshot.quiesce.startfail"}},
        {"silence",
         [] { Answer(GUESTRPC_TIMED_OUT); },
         {"start 29", "end 29"},
         {"msg.snapshot.quiesce.rpc_timeout"}},
        {"errors",
         [] {
             Answer();
             Tell("req.error 5 disk");
             Tell("req.aborted 5");
             Tell("req.done 0");
         },
         {"start 29", "end 29"},
         {"msg.snapshot.quiesce.vmerr"}},
        {"an error at rest",
         [] {
             Answer();
             Tell("prov.snapshotCommit 0");
             Settle();
             Tell("req.error 5 disk");
             Tell("req.done 0");
         },
         {"start 0", "end 29"},
         {"msg.snapshot.quiesce.vmerr"}},
        {"the tools end at rest",
         [] {
             Answer();
             Tell("prov.snapshotCommit 0");
             Settle();
             ToolsBackup_AppStatusChanged("userProc", 0);
             ToolsBackup_AppStatusChanged("daemon", 0);
         },
         {"start 0", "end 29"},
         {}},
    };
    for (const auto& test : kCases) {
        SCOPED_TRACE(test.name);
        Start();
        test.fail();
        Settle();
        End();
        EXPECT_EQ(TakeAnswers(), test.answers);
        EXPECT_EQ(TakePosted(), test.messages);
    }
}

// The guest wants the snapshot's disks, and there is no such snapshot.
TEST_F(ToolsBackup, DisksThatCantBeGivenAreAFailure) {
    Start();
    Answer();
    Tell("prov.snapshotCommit 0 true");
    Settle();
    End();
    EXPECT_EQ(sent.back().message, "toolbox: vmbackup.abort");
    Tell("req.done 0");
    Settle();
    EXPECT_THAT(TakeAnswers(), ElementsAre("start writable 0", "end 29"));
}

TEST_F(ToolsBackup, TheGuestAsksForTime) {
    Configure("snapshot.quiesce.timeout = 3600\n");
    Start();
    Answer();
    for (int i = 0; i < 3; ++i) {
        EXPECT_EQ(Tell("req.keepAlive 0"), "ok");
        Tick();
    }
    EXPECT_THAT(TakeAnswers(), IsEmpty());
    Tick();
    EXPECT_THAT(TakeAnswers(), ElementsAre("start 29"));
    EXPECT_THAT(TakePosted(), ElementsAre("msg.snapshot.quiesce.timeout"));
}

// The guest is given some time to clean up, but none to keep others from their snapshots.
TEST_F(ToolsBackup, AClientCancels) {
    for (const bool answers : {true, false}) {
        SCOPED_TRACE(answers);
        Start();
        Answer();
        ToolsBackup_Cancel();
        ToolsBackup_Cancel();
        EXPECT_EQ(sent.back().message, "toolbox: vmbackup.abort");
        EXPECT_EQ(Tell("prov.snapshotCommit 0"), kRefused);
        EXPECT_THAT(TakeAnswers(), IsEmpty());
        if (answers) {
            EXPECT_EQ(Tell("req.done 0"), "ok");
            Settle();
        } else {
            Tick(10'000'000);
        }
        EXPECT_THAT(TakeAnswers(), ElementsAre("start 34"));
        EXPECT_THAT(TakePosted(), IsEmpty());
    }
}

TEST_F(ToolsBackup, OptionsAreSentAsTheToolsReadThem) {
    Start(2);
    EXPECT_EQ(sent.back().message.substr(9, 23 + 8),
              std::string("vmbackup.startWithOpts \0\0\0\x01\0\0\0\x01", 23 + 8));
    EXPECT_EQ(sent.back().message.size(), 9 + 23 + 8 + 5 * 4 + 3 * 4u);
    ToolsBackup_AppStatusChanged("daemon", 0);
    Start(3);
    EXPECT_EQ(sent.back().message.size(), 9 + 23 + 8 + 5 * 4 + 3 * 4 + 4 * 4u);
}

// A client that holds the guest at rest without a snapshot hears when the rest is lost.
TEST_F(ToolsBackup, AClientHearsOfALoss) {
    ToolsBackup_GuestQuiesceBegin({.fileSystems = true}, Take, const_cast<char*>("begin"));
    Answer();
    Tell("prov.snapshotCommit 0");
    Settle();
    Tick();
    EXPECT_THAT(TakeAnswers(), ElementsAre("begin 0", "begin 29"));
    Start();
    EXPECT_THAT(TakeAnswers(), IsEmpty());
}

}  // namespace
