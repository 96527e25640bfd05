/*
 * Drives PowerCycleMove through whole power cycles in the order of the run loop's steps, and
 * compares the outcomes, the answers to the questions and the machine's record. The phase, reason
 * and flags belong to the process and not to the fixture, so a case starts from what the one
 * before has left, and TearDown leads back to Off. The fixture's vm_ serves as the current
 * machine, except where a case makes its own records with PowerCycleStartVM.
 */
#include "qev/main/powerCycle.h"

#include <gtest/gtest.h>

#include <string>
#include <utility>

#include "qev/main/powerCycleInt.h"

namespace {

class PowerCycleTest : public testing::Test {
  protected:
    void SetUp() override { theCurrentVM = &vm_; }
    void TearDown() override {
        // The next case begins with a machine that has been on.
        for (const PowerEvent event : {PowerEvent::Fail, PowerEvent::PowerOff, PowerEvent::Stop}) {
            // Fail ends Starting and Restarting, PowerOff ends Launching and On, and Stop then
            // leads from Ending to Off. Events that don't fit the phase are refused.
            PowerCycleMove(event);
        }
        // Cleared after the events, since a PowerOff that is carried out writes to the machine's
        // record.
        theCurrentVM = nullptr;
    }
    static void PowerOn() {
        ASSERT_EQ(PowerCycleMove(PowerEvent::PowerOn), PowerOutcome::Done);
        ASSERT_EQ(PowerCycleMove(PowerEvent::Run), PowerOutcome::Done);
        ASSERT_EQ(PowerCycleMove(PowerEvent::Launched), PowerOutcome::Done);
    }

    VM vm_;
};

TEST_F(PowerCycleTest, TellsHowFarTheMachineIs) {
    // Puts the answers into one string, so that a comparison also shows which of them should be
    // false.
    const auto answers = [] {
        return std::string(PowerCycle_IsStarting() ? "starts " : "") +
               (PowerCycle_IsRunning() ? "runs " : "") +
               (PowerCycle_IsAboutToRestart() ? "restarts " : "") +
               (PowerCycle_HasStopped() ? "has stopped " : "") +
               (PowerCycle_IsMoreToCome() ? "+" : "");
    };
    const struct {
        PowerEvent request;
        const char* stopping;
        const char* stopped;
    } cases[] = {
        {PowerEvent::Reset, "restarts +", "has stopped +"},
        {PowerEvent::Resume, "restarts +", "has stopped +"},
        {PowerEvent::Revert, "+", "has stopped +"},
        {PowerEvent::PowerOff, "", "has stopped "},
    };
    // This case deletes its machines, which it mustn't do with vm_, a member of the fixture.
    theCurrentVM = nullptr;
    EXPECT_EQ(answers(), "has stopped ");
    for (const auto& test : cases) {
        SCOPED_TRACE(static_cast<int>(test.request));
        // Asked before PowerOn, as it depends on the previous row: after Reset and Resume the
        // machine is still Restarting, so the rows for Resume and Revert begin with "starts +".
        const std::string more = PowerCycle_IsRestarting() ? "+" : "";
        PowerCycleMove(PowerEvent::PowerOn);
        PowerCycleStartVM();
        EXPECT_EQ(answers(), "starts " + more);
        PowerCycleMove(PowerEvent::Run);
        EXPECT_EQ(answers(), "runs " + more);
        PowerCycleMove(PowerEvent::Launched);
        // Launched has cleared the reason, so the plus is gone even in a restart.
        EXPECT_EQ(answers(), "runs ");
        PowerCycleMove(test.request);
        EXPECT_EQ(answers(), test.stopping);
        PowerCycleMove(PowerEvent::Stop);
        PowerCycleStopVM();
        EXPECT_EQ(answers(), test.stopped);
        // Without a record the answers stay the same, as PowerCycle_HasStopped is true for no
        // machine, too.
        delete std::exchange(theCurrentVM, nullptr);
        EXPECT_EQ(answers(), test.stopped);
        // Matters after Revert, where it turns the reason into PowerOff, so the next row starts
        // without a plus. In Restarting it is refused.
        PowerCycleMove(PowerEvent::Reverted);
    }
}

TEST_F(PowerCycleTest, TheFirstOfTwoRequestsCounts) {
    PowerOn();
    EXPECT_EQ(vm_.runState, VM_RUNNING);
    EXPECT_EQ(PowerCycleMove(PowerEvent::Revert), PowerOutcome::Done);
    EXPECT_EQ(PowerCycleMove(PowerEvent::PowerOff), PowerOutcome::Refused);
    EXPECT_EQ(PowerCycleMove(PowerEvent::Resume), PowerOutcome::Refused);
    // The refused requests haven't overwritten the run state.
    EXPECT_EQ(vm_.runState, VM_REVERT_REQUESTED);
    PowerCycleMove(PowerEvent::Stop);
    EXPECT_EQ(PowerCycleStopVM(), VM_REVERT_REQUESTED);
    EXPECT_TRUE(vm_.restartPending);  // more follows
    EXPECT_FALSE(PowerCycle_IsRestarting());
    PowerCycleMove(PowerEvent::Reverted);
    EXPECT_TRUE(PowerCycle_HasEnded());
    // The reason was Revert until Reverted came.
    EXPECT_EQ(PowerCycle_GetState().why, PowerReason::PowerOff);
}

TEST_F(PowerCycleTest, WhatComesDuringARestartIsCarriedOutBehindIt) {
    struct {
        PowerEvent restart;
        PowerEvent request;
        bool powerOffLater;
        bool resetLater;
    } const cases[] = {
        {PowerEvent::Reset, PowerEvent::PowerOff, true, false},
        {PowerEvent::Reset, PowerEvent::Reset, false, false},  // does for both
        {PowerEvent::Reset, PowerEvent::Resume, false, true},  // the guest's state was being saved
        {PowerEvent::Resume, PowerEvent::PowerOff, true, false},
        {PowerEvent::Resume, PowerEvent::Reset, false, true},
    };
    for (const auto& test : cases) {
        // The number tells the pair: Reset is 9 and PowerOff is 7, so the first row shows as 907.
        SCOPED_TRACE(static_cast<int>(test.restart) * 100 + static_cast<int>(test.request));
        PowerOn();
        PowerCycleMove(test.restart);
        // The outcome is Later, except for Resume during a Reset, which is Done because it changes
        // the reason.
        EXPECT_NE(PowerCycleMove(test.request), PowerOutcome::Refused);
        EXPECT_EQ(PowerCycle_IsPowerOffAwaited(), test.powerOffLater);
        PowerCycleMove(PowerEvent::Stop);
        EXPECT_EQ(PowerCycleStopVM(), VM_RESET_REQUESTED);
        EXPECT_TRUE(PowerCycle_IsRestarting());
        // The same vm_ stands for the second machine, too. The phase stays Restarting here, and
        // Run sets the run state back to VM_RUNNING.
        PowerCycleMove(PowerEvent::PowerOn);
        PowerCycleMove(PowerEvent::Run);
        EXPECT_TRUE(PowerCycle_IsRestarting());
        PowerCycleMove(PowerEvent::Launched);
        EXPECT_FALSE(PowerCycle_IsRestarting());
        // Has to come before the Stop below, which leads to Off and clears both flags.
        const PowerCycleLater later = PowerCycleTakeLater();
        EXPECT_EQ(later.powerOff, test.powerOffLater);
        EXPECT_EQ(later.reset, test.resetLater);
        // Brings the machine from On to Off, where PowerOn in the next row is possible.
        PowerCycleMove(PowerEvent::PowerOff);
        PowerCycleMove(PowerEvent::Stop);
    }
}

TEST_F(PowerCycleTest, APowerOffWithoutAMachineStays) {
    // The phase stays Off, and just the flag is set, so the PowerOn below is still carried out.
    EXPECT_EQ(PowerCycleMove(PowerEvent::PowerOff), PowerOutcome::Cancels);
    EXPECT_TRUE(PowerCycle_IsPowerOffAwaited());
    EXPECT_EQ(PowerCycleMove(PowerEvent::PowerOn), PowerOutcome::Done);
    EXPECT_TRUE(PowerCycle_IsPowerOffAwaited());
    PowerCycleMove(PowerEvent::Fail);
    // The reason is Failed, which alone wouldn't count: the answer comes from the flag.
    EXPECT_TRUE(PowerCycle_IsPowerOffAwaited());  // while the user is told why
    PowerCycleMove(PowerEvent::Stop);
    EXPECT_TRUE(PowerCycle_HasEnded());
    // Stop has led to Off, which drops the flag, while the reason Failed remains and makes
    // PowerCycle_HasEnded true.
    EXPECT_FALSE(PowerCycle_IsPowerOffAwaited());
}

}  // namespace
