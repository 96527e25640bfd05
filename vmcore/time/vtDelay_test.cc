/*
 * Drives the delay queue of virtual CPU 1 with a hand-set clock and a list that plays the poll
 * loop. Adding an entry makes the queue arm a timer in that list; a test then either runs the
 * timers with RunAll or fires the queue as the virtual CPU would. The callback records who ran it,
 * and messages to the monitor are collected by kind. These records are globals, so TearDown
 * empties them for the next test.
 */
#include "vmcore/time/vtDelay.h"

#include <gmock/gmock.h>

#include <vector>

#include "lib/lock/userLock.h"
#include "lib/moduleTable/moduleRows.h"
#include "qev/main/pollQEV.h"
#include "qev/main/testing/modules.h"
#include "qev/main/vm.h"
#include "vmcore/lock/mxLock.h"
#include "vmcore/monitorAction.h"
#include "vmcore/testing/fakeSharedArea.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

struct Timer {
    PollCallbackFn callback;
    void* data;
    int64_t dueUs;
    MXUserRecLock* lock;
};

int64_t nowUs;
std::vector<Timer> timers;
int timersAdded;
std::vector<uint32_t> messages;  // kinds
std::vector<int> ran;            // client data, negative when a virtual CPU ran it

}  // namespace

int64_t VmTime_ReadVirtualTime() { return nowUs; }
void MonitorAction_EnqueueMsg(const MonitorActionMsg& msg, int) { messages.push_back(msg.Kind()); }
PollStatus PollQEV_AddVTimeTimer(PollCallbackFn callback, void* data, int64_t delayUs,
                                 MXUserRecLock* lock) {
    timers.push_back({callback, data, nowUs + delayUs, lock});
    timersAdded++;
    return PollSuccess;
}
// The data alone identifies a timer, as it combines the entry's number with the virtual CPU.
bool PollQEV_RemoveVTimeTimer(PollCallbackFn, void* data) {
    return std::erase_if(timers, [=](const Timer& timer) { return timer.data == data; }) != 0;
}

namespace {

// The sign tells the threads apart, which works for numbers from 1 up; 0 looks the same from both.
void Ran(void* data, int fromPoll) {
    const int number = *static_cast<int*>(data);
    ran.push_back(fromPoll == 1 ? number : -number);
}

class VTDelay : public testing::Test {
  protected:
    void SetUp() override {
        fakeSharedArea::PowerOn(2);
        MX_Setup();
        vm_.numVCPUs = 2;
        theCurrentVM = &vm_;
        nowUs = 1000;
        ASSERT_TRUE(PowerOnModule("VTDelay"));
    }
    void TearDown() override {
        PowerOffModule("VTDelay");
        // A queue that is destroyed must take back the timer it armed, or the poll loop would call
        // into it later.
        EXPECT_THAT(timers, IsEmpty());
        MX_Teardown();
        fakeSharedArea::PowerOff();
        theCurrentVM = nullptr;
        messages.clear();
        ran.clear();
        timersAdded = 0;
    }

    void Add(int number, uint32_t delayUs, VTDelayNotify notify = VTDelayNotify::No,
             MXUserRecLock* lock = nullptr) {
        VTDelay_Add(Ran, &data_[number], delayUs, 1, lock, notify);
    }
    // Runs everything as the poll loop does; returns the times.
    static std::vector<int64_t> RunAll() {
        std::vector<int64_t> times;
        while (!timers.empty()) {
            const Timer timer = timers.front();
            // The list is emptied before the callback runs, because firing arms the timer of the
            // next entry, which has to survive for the next round.
            timers.clear();
            nowUs = std::max(nowUs, timer.dueUs);
            times.push_back(nowUs);
            timer.callback(timer.data);
        }
        return times;
    }
    static uint32_t PublishedLock() {
        return *static_cast<uint32_t*>(SharedArea_GetPerVCPU(1, "vtDelayLock", 4));
    }

    VM vm_;
    int data_[10] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9};
};

TEST_F(VTDelay, KeepsOrderAndDistance) {
    const struct {
        const char* what;
        std::vector<uint32_t> delays;
        std::vector<int> order;
        std::vector<int64_t> times;
    } kCases[] = {
        {"equal delays", {100, 100}, {0, 1}, {1100, 1200}},
        {"one that was moved is overtaken", {100, 100, 100}, {0, 2, 1}, {1100, 1200, 1300}},
        {"the larger delay counts", {100, 150}, {0, 1}, {1100, 1250}},
        {"a new first moves the others", {100, 50}, {1, 0}, {1050, 1150}},
        {"between two", {10, 1000, 500}, {0, 2, 1}, {1010, 1510, 2510}},
        {"far apart", {10, 5000}, {0, 1}, {1010, 6010}},
        {"no delay", {0, 0}, {0, 1}, {1000, 1000}},
    };
    // In the second row, entry 1 is moved from 1100 to 1200 to keep its distance from entry 0.
    // Entry 2 is due at 1100, so it sorts ahead of entry 1, becomes 1200 itself and pushes entry 1
    // to 1300.
    for (const auto& row : kCases) {
        SCOPED_TRACE(row.what);
        // A new queue for each row: the old one would still be busy from its last callback, and
        // the clock has to be back at 1000.
        TearDown();
        SetUp();
        for (size_t i = 0; i < row.delays.size(); i++) {
            Add(static_cast<int>(i), row.delays[i]);
        }
        EXPECT_EQ(RunAll(), row.times);
        EXPECT_EQ(ran, row.order);
    }
}

TEST_F(VTDelay, IsBusyAfterACallback) {
    Add(1, 100);
    EXPECT_THAT(RunAll(), ElementsAre(1100));
    nowUs = 1150;
    Add(2, 10);
    // The callback at 1100 had a delay of 100 and keeps the queue busy until 1200, so the new
    // entry can't run at 1160.
    EXPECT_THAT(RunAll(), ElementsAre(1200));
}

TEST_F(VTDelay, RemovesAllOfACallback) {
    Add(1, 100);
    Add(1, 200);
    Add(2, 300);
    const Timer stale = timers.front();
    timersAdded = 0;
    EXPECT_TRUE(VTDelay_Remove(Ran, &data_[1], 1));
    // Both entries go before the queue looks at its new first one, so one timer is armed, not one
    // for each removal.
    EXPECT_EQ(timersAdded, 1);
    EXPECT_FALSE(VTDelay_Remove(Ran, &data_[1], 1));
    EXPECT_FALSE(VTDelay_Remove(Ran, &data_[2], 0));
    // The timer carries the number of an entry that is no longer the first, so nothing runs.
    stale.callback(stale.data);  // was on its way
    EXPECT_THAT(ran, IsEmpty());
    RunAll();
    EXPECT_THAT(ran, ElementsAre(2));
}

TEST_F(VTDelay, RunsOnTheVirtualCPU) {
    auto* shared = static_cast<MXRecLock*>(SharedArea_GetPerVM("lowLock", sizeof(MXRecLock)));
    // Rank 900 comes before the VM lock, so the virtual CPU must already hold this lock when it
    // fires. The one of rank 1100 comes after, and the queue takes it by itself.
    const std::unique_ptr<MXUserRecLock> low(MX_CreateBoundRecLock(shared, 900));
    const std::unique_ptr<MXUserRecLock> high(MXUser_CreateRecLock("high", 1100));

    Add(1, 100, VTDelayNotify::No);
    EXPECT_THAT(messages, IsEmpty());
    VTDelay_FireFromVCPU(1);
    EXPECT_THAT(ran, IsEmpty()) << "not asked for";
    VTDelay_Remove(Ran, &data_[1], 1);

    Add(2, 100, VTDelayNotify::Yes, low.get());
    Add(3, 100, VTDelayNotify::Yes, high.get());
    // Just a lock that has to be taken before the VM lock is published for the monitor.
    EXPECT_EQ(PublishedLock(), SharedArea_GetRef(shared));
    EXPECT_EQ(timers.at(0).lock, low.get());
    // The clock still stands at 1000: firing from the virtual CPU checks the lock but not the due
    // time, which is left to the caller.
    VTDelay_FireFromVCPU(1);
    EXPECT_THAT(ran, IsEmpty()) << "without its lock";
    {
        RecLockScope scope(low.get());
        VTDelay_FireFromVCPU(1);
    }
    EXPECT_THAT(ran, ElementsAre(-2));
    EXPECT_EQ(PublishedLock(), 0u);
    VTDelay_FireFromVCPU(1);
    // The queue is empty by now, and the call does nothing.
    VTDelay_FireFromVCPU(1);
    EXPECT_THAT(ran, ElementsAre(-2, -3));
    EXPECT_FALSE(MXUser_IsCurThreadHoldingRecLock(high.get()));
    EXPECT_THAT(messages, ElementsAre(MONITOR_MSG_VTDELAY_ADDED, MONITOR_MSG_VTDELAY_ADDED,
                                      MONITOR_MSG_VTDELAY_FIRED, MONITOR_MSG_VTDELAY_FIRED));
}

}  // namespace
