/*
 * Tests the statistics through their public calls, on a machine with just the module "MStat"
 * powered on. Time is simulated in two ways: Tick calls the timers' callbacks directly, and
 * skippedSeconds moves the monotonic clock that the uptime is taken from. Most checks are text
 * queries sent through Ask, whose answers show the ring, the functions and the errors at once. The
 * later tests take the statistics through power-off, process exit, a pause and a suspend with
 * damaged or missing items.
 */
#include "qev/main/mstat.h"

#include <map>

#include "lib/moduleTable/moduleRows.h"
#include "qev/calls/vmdb.h"
#include "qev/checkpoint/testing/testCheckpoint.h"
#include "qev/main/testing/machineTest.h"
#include "qev/main/testing/modules.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// The module table's row for the statistics; a test calls its exit function to play the end of the
// process.
extern "C" const ModuleInitEntry initRow15;

namespace {

// What the statistics have sent to the management clients, as "group.name=value", oldest first.
// TearDown empties it for the next test.
std::vector<std::string> published;

}  // namespace

// Defined here so that published values end up in the list above.
bool QEVVmdb_UpdateMStat(const std::string& group, const std::string& name,
                         const std::string& value) {
    published.push_back(group + "." + name + "=" + value);
    return true;
}
// Added to the real clock. It isn't set back between tests, so the clock doesn't run backwards for
// a test that follows.
uint64_t skippedSeconds = 0;
uint64_t Hostinfo_MonotonicTimeNS() {
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return (static_cast<uint64_t>(now.tv_sec) + skippedSeconds) * 1'000'000'000 +
           static_cast<uint64_t>(now.tv_nsec);
}

namespace {

// Each sample differs from the one before, so an answer tells which samples are in the ring.
uint64_t CountUp(void* data) { return ++*static_cast<uint64_t*>(data); }

class MStatTest : public machineTest::Machine {
  protected:
    void SetUp() override {
        Machine::SetUp();
        ASSERT_TRUE(PowerOnModule("MStat"));
    }
    void TearDown() override {
        Machine::TearDown();
        published.clear();
    }
    // A ring of four data points: 1, 2, 3, ...
    void CreateCounter(uint32_t flags, uint32_t intervalSeconds = 10) {
        // The statistic keeps a pointer to count_, so it must be gone before the test object is;
        // MSTAT_UNTIL_POWER_OFF sees to that. A second counter in the same test goes on from the
        // count that the first one reached.
        EXPECT_TRUE(MStat_CreateStat({.flags = flags | MSTAT_UNTIL_POWER_OFF,
                                      .units = "steps",
                                      .limit = 9,
                                      .dataPoints = 4,
                                      .intervalSeconds = intervalSeconds,
                                      .sample = CountUp,
                                      .data = &count_},
                                     "test.%s", "count"));
    }
    // Every statistic's timer, `times` times.
    static void Tick(int times) {
        // A copy, because a callback may add or remove timers while the loop runs. The timers'
        // intervals play no part: each one fires once per round.
        const std::vector<machineTest::Timer> timers = machineTest::timers;
        for (int i = 0; i < times; i++) {
            for (const machineTest::Timer& timer : timers) {
                timer.callback(timer.data);
            }
        }
    }
    static std::string Ask(const std::string& query) {
        std::string answer;
        const bool ok = MStat_Query(query, &answer);
        // Checks for each query of the tests that the returned bool and the form of the text
        // agree.
        EXPECT_EQ(ok, !answer.starts_with("Error:"));
        return answer;
    }

    uint64_t count_ = 0;
};

TEST_F(MStatTest, Queries) {
    CreateCounter(0);
    for (int minute = 1; minute <= 2; minute++) {
        // The clock moves before the timers fire, so the two uptime samples are 60 and 120; the
        // real time that the test takes is cut off with the fraction.
        skippedSeconds += 60;
        Tick(1);
    }
    // The counter has the points 1 and 2, so a window of four gives the sum 3 and the mean 1, cut
    // off from 1.5. A window may thus be longer than the points collected, but not than the ring:
    // 720 is accepted for the uptime, 721 isn't. 18446744073709551617 is 2^64 + 1 and would pass
    // for 1 if the parser let it wrap.
    const struct {
        const char* query;
        const char* answer;
    } cases[] = {
        {"devices", "test,vm"},
        {"VM.Stats", "powerOnTimeStamp,suspendTime,uptime"},
        {"test.count", "2"},
        {"VM.UPTIME.INFO",
         "units:seconds:allocation:-:limit:0:datapoints:720:interval:60:functions:min,max,mean,"
         "sum"},
        {"test.count[]", "min,max,mean,sum"},
        {"test.count[1,4]", "min,max,mean,sum:2,2,2,2:1,2,1,3"},
        {"vm.uptime[720]", "min,max,mean,sum:60,120,90,180"},
        {"vm.uptime[0]", "Error:Interval out of range"},
        {"vm.uptime[721]", "Error:Interval out of range"},
        {"vm.uptime[18446744073709551617]", "Error:Interval out of range"},
        {"vm.uptime[3x]", "Error:Invalid query string"},
        {"vm.uptime[3", "Error:Invalid query string"},
        {"vm.uptime[3,]", "Error:Invalid query string"},
        {"vm.uptime[", "Error:Invalid query string"},
        {"vm.uptime.inf", "Error:Invalid query string"},
        {"vm.up", "Error:Invalid query string"},
        {"none.stats", "Error:Invalid query string"},
        {"", "Error:Invalid query string"},
    };
    for (const auto& row : cases) {
        EXPECT_EQ(Ask(row.query), row.answer) << row.query;
    }
    // 501 windows with ":2,2,2,2" each make 4,008 bytes after the 16 of the function names, well
    // over the limit of 2,047.
    std::string many = "test.count[1";
    for (int i = 0; i < 500; i++) {
        many += ",1";
    }
    EXPECT_EQ(Ask(many + "]"), "Error:Too much data to return");
}

TEST_F(MStatTest, TheRingKeepsTheLastDataPoints) {
    CreateCounter(0);
    // Without a sample the answer is zeros: the functions may not be called with an empty span.
    EXPECT_EQ(Ask("test.count[4]"), "min,max,mean,sum:0,0,0,0");
    // Twelve samples go around the ring of four three times; the newest must be found at each
    // position.
    for (int ticks = 1; ticks <= 12; ticks++) {
        Tick(1);
        EXPECT_EQ(Ask("test.count[1]"), "min,max,mean,sum:" + std::to_string(ticks) + "," +
                                            std::to_string(ticks) + "," + std::to_string(ticks) +
                                            "," + std::to_string(ticks));
    }
    // The ring holds 9, 10, 11 and 12: their sum is 42 and the mean 10.5 is cut off to 10.
    EXPECT_EQ(Ask("test.count[4]"), "min,max,mean,sum:9,12,10,42");
}

TEST_F(MStatTest, Names) {
    // One name has no dot and the other has two; a name has exactly two parts.
    for (const char* name : {"vmuptime", "vm.up.time"}) {
        EXPECT_FALSE(MStat_CreateStat({}, "%s", name));
        EXPECT_THAT(TakeLog(), HasSubstr(std::string("Invalid stat name ") + name));
    }
    // Power-on has created "vm.uptime", and case doesn't tell names apart.
    EXPECT_FALSE(MStat_CreateStat({}, "VM.Uptime"));
    EXPECT_THAT(TakeLog(), HasSubstr("Duplicate stat already found VM.Uptime"));
}

TEST_F(MStatTest, CallpointsFeedStatistics) {
    MStatCallpoints* reads = MStat_NewCallpoints();
    EXPECT_TRUE(MStat_CreateCallpointStat({.dataPoints = 2, .intervalSeconds = 5}, reads, "d.now"));
    EXPECT_TRUE(MStat_CreateCallpointStat(
        {.flags = MSTAT_TOTAL, .dataPoints = 2, .intervalSeconds = 5}, reads, "d.total"));
    published.clear();
    MStat_Report(reads, 3);
    MStat_Report(reads, 4);
    // The first interval gets 3 + 4 = 7 and the second 1. So "d.now" holds 7 and 1, while the
    // total has grown from 7 to 8.
    Tick(1);
    MStat_Report(reads, 1);
    Tick(1);
    EXPECT_EQ(Ask("d.now[2]"), "min,max,mean,sum:1,7,4,8");
    EXPECT_EQ(Ask("d.now"), "1");
    EXPECT_EQ(Ask("d.total"), "8");
    MStat_RemoveGroup("D");
    // The list outlives its statistics, and a report to it must do no harm when there are none
    // left.
    MStat_Report(reads, 1);
    EXPECT_EQ(Ask("devices"), "vm");
}

TEST_F(MStatTest, EndsWithTheMachineOrTheProcess) {
    EXPECT_TRUE(MStat_CreateStat(
        {.flags = MSTAT_UNTIL_EXIT, .intervalSeconds = 1, .sample = CountUp, .data = &count_},
        "process.count"));
    // Takes away the three statistics of the machine; the one that lasts until the process exits
    // stays.
    PowerOff();
    EXPECT_EQ(Ask("devices"), "process");
    initRow15.exit();
    EXPECT_EQ(Ask("devices"), "");
    // A timer left behind would call into a statistic that is gone.
    EXPECT_THAT(machineTest::timers, IsEmpty());
}

TEST_F(MStatTest, StandsStillWithTheMachine) {
    // The sample at creation makes the value 1 before any timer has fired.
    CreateCounter(MSTAT_CHECKPOINTED | MSTAT_SAMPLE_AT_ONCE);
    EXPECT_EQ(Ask("test.count"), "1");
    // A pause can end in two ways, and sampling has to start again after both.
    for (CheckpointMode end : {CHECKPOINT_MODE_RESTORE_SYNC, CHECKPOINT_MODE_CONTINUE_SYNC}) {
        TestCheckpoint().Sync("MStats", CHECKPOINT_MODE_STUNNING);
        const std::string before = Ask("test.count[4]");
        // The window must show the same points although the time for a sample has come.
        Tick(1);
        EXPECT_EQ(Ask("test.count[4]"), before);
        TestCheckpoint().Sync("MStats", end);
        Tick(1);
        EXPECT_NE(Ask("test.count[4]"), before);
    }
}

TEST_F(MStatTest, SurvivesASuspend) {
    CreateCounter(MSTAT_CHECKPOINTED);
    // The ring of four then holds 3, 4, 5 and 6.
    Tick(6);
    TestCheckpoint saved;
    EXPECT_EQ(saved.Save("MStats"), CHECKPOINT_DONE);
    const std::string uptime = Ask("vm.uptime");
    const std::string powerOn = Ask("vm.powerOnTimeStamp");
    // Plays a new process: the old machine goes, a new one creates the same statistics and then
    // loads the saved items. The log of the power-on is dropped, so that later checks see the
    // messages of the restore alone.
    const auto restore = [&](uint32_t intervalSeconds) {
        PowerOff();
        theCurrentVM = new VM;
        EXPECT_TRUE(PowerOnModule("MStat"));
        CreateCounter(MSTAT_CHECKPOINTED, intervalSeconds);
        TakeLog();
        EXPECT_EQ(saved.Restore("MStats"), CHECKPOINT_DONE);
    };
    restore(10);
    EXPECT_EQ(Ask("test.count[4]"), "min,max,mean,sum:3,6,4,18");
    EXPECT_EQ(Ask("vm.uptime"), uptime);
    EXPECT_EQ(Ask("vm.powerOnTimeStamp"), powerOn);
    EXPECT_EQ(published.back(), "vm.powerOnTimeStamp=" + powerOn);

    // The saved interval is 10, so the counter's data points aren't taken over. The restore as a
    // whole succeeds all the same, and the counter starts empty.
    restore(11);
    EXPECT_EQ(Ask("test.count[4]"), "min,max,mean,sum:0,0,0,0");
    EXPECT_THAT(TakeLog(), HasSubstr("test.count differs from checkpoint. Can't restore.\n"));

    // A ring of four has no place 5. If the number were accepted, the sample of the following Tick
    // would be stored outside the ring.
    saved.Bytes("test.count.data")[8] = 5;  // beyond the ring
    restore(10);
    EXPECT_THAT(TakeLog(), HasSubstr("test.count differs from checkpoint. Can't restore.\n"));
    Tick(1);

    // Suspended at 1000, of which 30 seconds were spent suspended before.
    const int64_t times[] = {30, 1000};
    // In the order of MovePair, the total before the start. The restore gives 30 + (now - 1000),
    // which is above the bound on a host whose clock is set.
    saved.Set("vm.suspendTime.clientData", times);
    restore(10);
    EXPECT_GT(std::stoll(Ask("vm.suspendTime")), 1'500'000'000);

    // Without any items the restore still succeeds, and the log names the statistic that couldn't
    // be restored.
    saved.Clear();
    restore(10);
    EXPECT_THAT(TakeLog(),
                HasSubstr("MStat: sizeof(MStatData) changed. Can't restore test.count\n"));
}

}  // namespace
