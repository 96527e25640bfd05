// Messages, actions and channels, with the test in the monitor's place.
#include "vmcore/monitorAction.h"

#include <gmock/gmock.h>

#include <atomic>
#include <thread>
#include <vector>

#include "lib/log/capturedLog.h"
#include "lib/moduleTable/moduleRows.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/config/numVCPUs.h"
#include "qev/main/device/device.h"
#include "qev/main/host/ptsc.h"
#include "qev/main/host/vmmonUser.h"
#include "qev/main/qev.h"
#include "qev/main/testing/modules.h"
#include "qev/main/vm.h"
#include "vmcore/channel.h"
#include "vmcore/crossPage.h"
#include "vmcore/monitorActionShared.h"
#include "vmcore/sharedState.h"
#include "vmcore/testing/fakeSharedArea.h"
#include "vmcore/userCalls.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// Plain vector without a lock. Tests that post from several threads leave the virtual CPU marked
// as not running in the monitor, so that no kick is sent and nothing is pushed here concurrently.
std::vector<int> kicked;  // virtual CPUs; a set counts as -1
// The fake clock, which stands still until a test moves it. Atomic because one test advances it
// from a second thread while the wait reads it.
std::atomic<uint64_t> now;
VMCrossPage crossPage;

}  // namespace

// These four stand in for the real functions at link time, which is why they sit outside the
// unnamed namespace.
void VMMon_SendIPI(int vcpu) { kicked.push_back(vcpu); }
void VMMon_SendIPISet(const VCPUSet&) { kicked.push_back(-1); }
uint64_t PTSC_Get() { return now; }
VMCrossPage* Monitor_GetCrossPage(int) { return &crossPage; }

namespace {

// Powers the module on for two virtual CPUs over a fake shared area. The tests then play the
// monitor: they edit the shared variables directly and call the user-call handlers on their own
// thread.
class MonitorAction : public testing::Test {
  protected:
    void SetUp() override {
        fakeSharedArea::PowerOn(2);
        vm_.numVCPUs = 2;
        theCurrentVM = &vm_;
        // A mask: 3 has bits 0 and 1 set, the two virtual CPUs.
        vcpuSetFull = {{3}};
        MX_Setup();
        ASSERT_TRUE(PowerOnModule("MonitorAction"));
        kicked.clear();
        now = 0;
        // No timer is armed.
        crossPage.timerDeadline = UINT64_MAX;
        // One tick is one microsecond, so a timeout of 100 us ends when `now` has grown by 100.
        ptscInfo = {.hz = 1'000'000, .usToTicks = {1, 0}, .ticksToUs = {1, 0}};
    }
    // Undoes SetUp in reverse. `theCurrentVM` must not keep pointing at `vm_`, which dies with the
    // fixture.
    void TearDown() override {
        PowerOffModule("MonitorAction");
        MX_Teardown();
        fakeSharedArea::PowerOff();
        theCurrentVM = nullptr;
    }

    static MonitorActionShared& Shared(int vcpu) { return *kSharedActions.Get(vcpu); }
    static std::atomic<uint8_t>& Running(int vcpu) { return *kSharedRunningInVMM.Get(vcpu); }
    static uint32_t LongQueues() {
        return *SharedArea_GetPerVM<uint32_t>("monActionLongULAQCount");
    }
    static MonitorActionMsg Numbered(uint32_t number) {
        return MonitorAction_BuildMsg(MONITOR_MSG_CONTROL, number);
    }
    // What the monitor does with a virtual CPU's oldest message.
    static uint32_t Consume(int vcpu) {
        // Needs a message in the ring, and `ringLock` held if others may be posting. The slot is
        // read before `head` moves on; after slot 31 comes slot 0.
        MonitorActionShared& shared = Shared(vcpu);
        const uint32_t number = shared.ring[shared.head].As<uint32_t>();
        shared.head = (shared.head + 1) % kMonitorActionRingSlots;
        shared.count--;
        return number;
    }

    VM vm_;
    // Carries a user call's arguments in and its results out. The tests lay out `arguments` by
    // hand to match what each handler reads.
    UserCallBlock block_ = {};
};

// The ring takes 32 messages and the rest go to an overflow queue. Once something waits there,
// later messages must queue behind it even if the ring has room, or they would overtake it.
TEST_F(MonitorAction, MessagesKeepTheirOrderBeyondTheRing) {
    uint32_t posted = 0;
    while (posted < 33) {
        MonitorAction_EnqueueMsg(Numbered(posted++), 0);
    }
    EXPECT_EQ(Shared(0).count, 32u);
    EXPECT_EQ(Shared(0).overflowCount, 1u);
    EXPECT_EQ(Consume(0), 0u);
    // There is room again, but not before the one that waits.
    MonitorAction_EnqueueMsg(Numbered(posted++), 0);
    // Message 33 joined 32 in the overflow queue, so the ring still holds just 1 to 31.
    EXPECT_EQ(Shared(0).count, 31u);

    struct {
        MonitorActionMsg msg = Numbered(34);
        int32_t vcpu = 0;
    } queueFor;
    memcpy(block_.arguments, &queueFor, sizeof queueFor);
    UserCall_GetEntry(USERCALL_APPEND_OVERFLOW)->handler(&block_);
    posted++;

    uint32_t expected = 1;
    // The first round drains 1 to 31 and refills with 32, 33 and 34; the second drains those. The
    // third finds nothing, and `expected` ends at 35, the number posted.
    for (int round = 0; round < 3; round++) {
        while (Shared(0).count != 0) {
            EXPECT_EQ(Consume(0), expected++);
        }
        UserCall_GetEntry(USERCALL_REFILL_MESSAGES)->handler(&block_);
    }
    EXPECT_EQ(expected, posted);

    EXPECT_EQ(LongQueues(), 0u);
    // 32 fill the ring and 1025 overflow. Each consume and refill moves one over: at 1025 and 1024
    // waiting the queue still counts as long, at 1023 it no longer does, and the last pass leaves
    // 1022.
    for (int i = 0; i < 32 + 1025; i++) {
        MonitorAction_EnqueueMsg(Numbered(0), 0);
    }
    EXPECT_EQ(LongQueues(), 1u);
    for (uint32_t left : {1u, 1u, 0u}) {
        EXPECT_EQ(LongQueues(), left);
        Consume(0);
        UserCall_GetEntry(USERCALL_REFILL_MESSAGES)->handler(&block_);
    }
    EXPECT_EQ(Shared(0).overflowCount, 1022u);
}

// A kick needs a target that runs in the monitor, a kick mode that admits the action, and a caller
// other than the target itself. An action already pending gets no attention again, except that
// MONITOR_ACTION_MESSAGES still kicks, though it doesn't wake.
TEST_F(MonitorAction, OnlyThoseWhoMustGetAttentionDo) {
    enum Caller { Outside, Itself };
    const struct {
        uint32_t action;
        bool again;
        bool running;
        uint8_t kickMode;
        Caller caller;
        bool kicks;
        bool wakes;
    } kCases[] = {
        {25, false, true, MONITOR_KICK_BY_CLASS, Outside, true, true},
        {25, false, false, MONITOR_KICK_BY_CLASS, Outside, false, true},
        {10, false, true, MONITOR_KICK_BY_CLASS, Outside, false, true},
        {10, false, true, MONITOR_KICK_ALWAYS, Outside, true, true},
        {25, false, true, 2, Outside, false, true},
        {25, false, true, MONITOR_KICK_ALWAYS, Itself, false, false},
        {10, true, true, MONITOR_KICK_ALWAYS, Outside, false, false},
        {MONITOR_ACTION_MESSAGES, true, true, MONITOR_KICK_ALWAYS, Outside, true, false},
        {MONITOR_ACTION_MESSAGES, true, true, MONITOR_KICK_ALWAYS, Itself, false, false},
    };
    for (const auto& row : kCases) {
        SCOPED_TRACE(&row - kCases);
        MonitorActionShared& shared = Shared(1);
        // Sets the bit by hand for rows that raise an action a second time. The whole word is
        // overwritten, so nothing is left from the row before.
        shared.pending[0] = row.again ? uint64_t{1} << row.action : 0;
        shared.anyPending = 0;
        shared.kickMode = row.kickMode;
        shared.waiting = 1;
        Running(1) = row.running;
        kicked.clear();
        QEV_SetCurrentVCPU(row.caller == Itself ? 1 : -1);
        MonitorAction_Raise(row.action, 1);
        QEV_SetCurrentVCPU(-1);
        EXPECT_EQ(shared.pending[0], uint64_t{1} << row.action);
        EXPECT_TRUE(MonitorAction_IsPending(1));
        EXPECT_EQ(kicked.size(), row.kicks ? 1u : 0u);
        // A successful try also takes the signal. The sixth row relies on that: it expects none
        // right after the fifth has caused one.
        EXPECT_EQ(MX_TryWaitEvent(&shared.wakeUp), row.wakes);
    }
}

TEST_F(MonitorAction, SetsOfVirtualCPUsAreKickedTogether) {
    Running(0) = 1;
    EXPECT_TRUE(MonitorAction_RaiseOnAll(25));
    EXPECT_THAT(kicked, ElementsAre(0));
    kicked.clear();
    Running(1) = 1;
    // A different action from before, since 25 is still pending on both and raising it again would
    // kick nobody. With both now running, one IPI to the set replaces single ones, and the result
    // is false.
    EXPECT_FALSE(MonitorAction_RaiseOnAll(23));
    EXPECT_THAT(kicked, ElementsAre(-1));
    MonitorAction_PostMsgToAll(MonitorAction_BuildMsg(MONITOR_MSG_CPU_SIGNAL));
    EXPECT_THAT(kicked, ElementsAre(-1, -1));

    const uint8_t payload[] = {7, 8, 9};
    MonitorAction_PostMsgToSet(3, 500, payload, sizeof payload, true, {{2}});
    // The set {{2}} is virtual CPU 1 alone. Its slot 0 holds the CPU signal posted to all, so this
    // message is in slot 1.
    const MonitorActionMsg& msg = Shared(1).ring[1];
    EXPECT_EQ(Shared(0).count, 1u);
    EXPECT_EQ(msg.kindWord, 0x8001u);
    EXPECT_THAT(msg.body, testing::Contains(8).Times(1));
    EXPECT_EQ(msg.As<ChannelMsg>().channel, 3);
    EXPECT_EQ(msg.As<ChannelMsg>().argument, 500);
    EXPECT_EQ(msg.As<ChannelMsg>().payload[2], 9);
    // One byte more than a channel message can carry.
    const uint8_t tooLong[49] = {};
    EXPECT_DEATH(MonitorAction_PostMsg(3, 0, tooLong, sizeof tooLong, false), "VERIFY");
}

TEST_F(MonitorAction, AWaitEndsForItsReasons) {
    constexpr int32_t kClass = 7;
    // The handler reads the class at offset 0 and the timeout at offset 8; a timeout of 0 sets no
    // limit.
    const auto wait = [&](uint64_t timeoutUs) {
        memcpy(block_.arguments, &kClass, sizeof kClass);
        memcpy(block_.arguments + 8, &timeoutUs, sizeof timeoutUs);
        UserCall_GetEntry(USERCALL_WAIT)->handler(&block_);
        EXPECT_EQ(Shared(0).waiting, 0);
    };

    Shared(0).pending[0] = uint64_t{1} << 24;  // of another class
    std::thread monitor([&] { wait(0); });
    // Raising only once the thread waits makes this test the wake-up; an earlier raise would
    // merely be found pending on entry.
    while (Shared(0).waiting == 0) {
        std::this_thread::yield();
    }
    MonitorAction_Raise(MONITOR_ACTION_EXIT, 0);
    monitor.join();

    Shared(0).pending[0] = 0;
    now = 5000;
    // A deadline equal to the current time has already passed. The wait disarms it and raises the
    // timer action, which ends the wait.
    crossPage.timerDeadline = 5000;
    wait(0);
    EXPECT_EQ(crossPage.timerDeadline, UINT64_MAX);
    EXPECT_EQ(Shared(0).pending[0], uint64_t{1} << MONITOR_ACTION_TIMER);

    Shared(0).pending[0] = 0;
    std::thread clock([&] {
        // The clock may move only after the wait has begun. Were it moved earlier, the 100 us
        // would count from 5100 and, with the clock standing still, never run out.
        while (Shared(0).waiting == 0) {
            std::this_thread::yield();
        }
        now = 5100;
    });
    wait(100);
    clock.join();
    // Running out of time raises no action.
    EXPECT_EQ(Shared(0).pending[0], 0u);
}

// Three threads post to virtual CPU 1 while a fourth drains it as the monitor would. A lost
// message or wake-up shows as a hang, a reordered one as a failed expectation.
TEST_F(MonitorAction, NothingIsLostBetweenThreads) {
    constexpr uint32_t kPosters = 3;
    constexpr uint32_t kMessages = 2000;
    std::thread monitor([&] {
        constexpr uint64_t kMessagesBit = uint64_t{1} << MONITOR_ACTION_MESSAGES;
        MonitorActionShared& shared = Shared(1);
        QEV_SetCurrentVCPU(1);
        uint32_t next[kPosters] = {};
        for (uint32_t received = 0; received < kPosters * kMessages;) {
            *block_.As<int32_t>() = 7;
            UserCall_GetEntry(USERCALL_WAIT)->handler(&block_);
            // Cleared before draining: a message posted after the ring was found empty sets the
            // bit again and ends the next wait. Clearing it afterwards could wipe out that notice.
            shared.pending[0] &= ~kMessagesBit;
            MX_Lock(&shared.ringLock);
            do {
                for (; shared.count != 0; received++) {
                    const uint32_t number = Consume(1);
                    // Order holds for each poster, not between them. Number 4005, for example, is
                    // message 5 of poster 2.
                    EXPECT_EQ(number % kMessages, next[number / kMessages]++);
                }
                // Called with the ring's lock held. It brings over what overflowed, so the ring
                // counts as drained only when it is still empty after a refill.
                UserCall_GetEntry(USERCALL_REFILL_MESSAGES)->handler(&block_);
            } while (shared.count != 0);
            MX_Unlock(&shared.ringLock);
        }
    });
    std::vector<std::thread> posters;
    for (uint32_t poster = 0; poster < kPosters; poster++) {
        posters.emplace_back([=] {
            for (uint32_t i = 0; i < kMessages; i++) {
                MonitorAction_EnqueueMsg(Numbered(poster * kMessages + i), 1);
            }
        });
    }
    EXPECT_EQ(MonitorAction_AllocHandler(0, 0, 0, 1), 46u);  // meanwhile
    for (std::thread& poster : posters) {
        poster.join();
    }
    monitor.join();
}

TEST_F(MonitorAction, RestrictionStopsAllButTheAllowed) {
    *SharedArea_GetPerVM<uint8_t>("monActionAddRestricted") = 1;
    EXPECT_TRUE(MonitorAction_IsAddRestricted());
    MonitorAction_Raise(MONITOR_ACTION_NOP, 1);
    MonitorAction_Raise(17, 1);
    // The death test runs in a child process, so the parent's pending bits stay as they were.
    EXPECT_DEATH(MonitorAction_Raise(25, 1), "monitorAction:.* bugNr=10871");
    MonitorAction_ClearAddRestricted();
    MonitorAction_Raise(25, 1);

    MonitorAction_EnqueueMsg(Numbered(0xabc), 1);
    capturedLog.clear();
    MonitorAction_Dump(0);
    // Bits 17, 25, 27 and 45: the three raised above, and the messages action that the post
    // raised.
    EXPECT_THAT(capturedLog, HasSubstr("VCPU 1: pending actions = word[0]: 0x20000a020000 word"));
    // 32779 is 0x800b, the valid flag plus kind 11, MONITOR_MSG_CONTROL.
    EXPECT_THAT(capturedLog, HasSubstr("VCPU 1: Q has 32779, Data: 0xabc 0 "));
}

TEST_F(MonitorAction, FreeNumbersAreGivenOutOnce) {
    EXPECT_EQ(MonitorAction_AllocHandler(0x1234, 1, 2, 1 << 7), 46u);
    struct Arguments {
        uint32_t action = 0;
        uint64_t handler = 0x5678;
        uint32_t data = 3;
        uint32_t data2 = 4;
        uint32_t classes = 1;
    } arguments;
    memcpy(block_.arguments, &arguments, sizeof arguments);
    UserCall_GetEntry(USERCALL_ALLOC_ACTION)->handler(&block_);
    EXPECT_EQ(block_.As<Arguments>()->action, 47u);
    const auto* handlers =
        static_cast<const uint32_t*>(SharedArea_GetPerVM("monIdemActionCB", 2048));
    // The table has 16 bytes for each of the 128 actions, so entry 47 starts at word 188; its last
    // word is `data2`.
    EXPECT_EQ(handlers[47 * 4], 0x5678u);
    EXPECT_EQ(handlers[47 * 4 + 3], 4u);
    Running(1) = 1;
    MonitorAction_Raise(47, 1);
    EXPECT_THAT(kicked, ElementsAre(1)) << "class 0";
    // The numbers end at 126, as 127 is MONITOR_ACTION_CONTINUE.
    for (uint32_t action = 48; action < 127; action++) {
        EXPECT_EQ(MonitorAction_AllocHandler(0, 0, 0, 0), action);
    }
    EXPECT_EQ(MonitorAction_AllocHandler(0, 0, 0, 0), kMonitorActionNone);
}

TEST_F(MonitorAction, WakingFromPoweronSuspendHappensOnce) {
    auto* awoken = SharedArea_GetPerVM<int32_t>("monActionAwokenVcpu");
    *awoken = -1;
    MonitorAction_WakeFromPoweronSuspend();
    EXPECT_EQ(*awoken, -1);
    *SharedArea_GetPerVM<uint8_t>("monActionInPoweronSuspend") = 1;
    // The first caller, 1, is recorded and the second doesn't replace it, yet each raises the NOP
    // on its own virtual CPU.
    for (int vcpu : {1, 0}) {
        QEV_SetCurrentVCPU(vcpu);
        MonitorAction_WakeFromPoweronSuspend();
        QEV_SetCurrentVCPU(-1);
        EXPECT_EQ(*awoken, 1);
        EXPECT_EQ(Shared(vcpu).pending[0], uint64_t{1} << MONITOR_ACTION_NOP);
    }
}

TEST_F(MonitorAction, BothSidesNumberChannelsAlike) {
    ASSERT_TRUE(PowerOnModule("Channel"));
    EXPECT_EQ(Channel_Register("MMChannel", 4), 0);
    EXPECT_EQ(Channel_Register("MMChannel", 257), -1);
    EXPECT_EQ(Channel_Register("ABCDEFGHIJKLMNOPQRSTUVW-one", 256), 1);
    // Only the first 23 characters count, as a name must fit 24 bytes with its terminator. These
    // two agree that far and so share channel 1.
    EXPECT_EQ(Channel_Register("ABCDEFGHIJKLMNOPQRSTUVW-two", 256), 1);
    struct Arguments {
        int16_t channel;
        char name[24];
    };
    // The monitor's registration of a known name yields the number the process got; a new name
    // gets the next free one.
    for (const auto& [name, channel] : {std::pair("MMChannel", 0), std::pair("monitor's own", 2)}) {
        strcpy(block_.As<Arguments>()->name, name);
        UserCall_GetEntry(USERCALL_REGISTER_CHANNEL)->handler(&block_);
        EXPECT_EQ(block_.As<Arguments>()->channel, channel);
    }
    // Channels 0 to 2 are taken, so these 47 bring the total to the limit of 50.
    for (int channel = 3; channel < 50; channel++) {
        EXPECT_EQ(Channel_Register("c" + std::to_string(channel), 0), channel);
    }
    EXPECT_EQ(Channel_Register("one too many", 0), -1);
    EXPECT_EQ(*SharedArea_GetPerVM<uint32_t>("numChannels"), 50u);
    DevicesPowerOffAll();
}

}  // namespace
