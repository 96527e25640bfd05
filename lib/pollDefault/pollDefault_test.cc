#include "lib/pollDefault/pollDefault.h"

#include <gtest/gtest.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <thread>

#include "lib/lock/userLock.h"

namespace {

void Count(void* counter) { ++*static_cast<int*>(counter); }
void Pass() { Poll_LoopTimeout(false, nullptr, PollClassMain, 0); }

// Holds a lock on another thread.
class HeldElsewhere {
  public:
    explicit HeldElsewhere(MXUserRecLock* lock)
        : thread_([this, lock] {
              RecLockScope hold(lock);
              held_ = true;
              held_.notify_one();
              release_.wait(false);
          }) {
        held_.wait(false);
    }
    ~HeldElsewhere() {
        release_ = true;
        release_.notify_one();
        thread_.join();
    }

  private:
    std::atomic<bool> held_ = false;
    std::atomic<bool> release_ = false;
    std::thread thread_;
};

class PollDefault : public testing::Test {
  protected:
    void SetUp() override { PollDefault_Init(); }
    void TearDown() override { Poll_Exit(); }
    std::unique_ptr<MXUserRecLock> lock_{MXUser_CreateRecLock("test", 0xff000000)};
};

TEST_F(PollDefault, KeepsAOneShotWhoseLockIsHeld) {
    int timer = 0, device = 0, pass = 0, other = 0;
    const int ready = eventfd(1, 0);
    EXPECT_EQ(Poll_Callback(1, PollFlagRead, Count, &device, PollDevice, ready, lock_.get()),
              PollSuccess);
    EXPECT_EQ(Poll_Callback(1, 0, Count, &pass, PollLoopPass, 0, lock_.get()), PollSuccess);
    Poll_CallbackRTime(Count, &timer, 0, false, lock_.get());
    {
        HeldElsewhere held(lock_.get());
        for (int i = 0; i < 5; i++) {
            Pass();
        }
        EXPECT_EQ(timer + device + pass, 0);
        EXPECT_EQ(Poll_CallbackDevice(Count, &other, ready, true), PollSuccess);
        Pass();
        Pass();
        EXPECT_GT(other, 0) << "callbacks with free locks go on";
        EXPECT_TRUE(Poll_CallbackRemoveDevice(Count, &other, true));
        EXPECT_EQ(Poll_Callback(1, PollFlagRead, Count, &device, PollDevice, ready, lock_.get()),
                  PollSuccess);
    }
    for (int i = 0; i < 3; i++) {
        Pass();
    }
    EXPECT_EQ(timer, 1);
    EXPECT_EQ(device, 1);
    EXPECT_EQ(pass, 1);
    close(ready);
}

TEST_F(PollDefault, GoesBackToADescriptorWhileOtherLocksAreHeld) {
    std::unique_ptr<MXUserRecLock> otherLock(MXUser_CreateRecLock("other", 0xff000000));
    int device = 0, never = 0;
    const int ready = eventfd(1, 0);
    EXPECT_EQ(Poll_Callback(1, PollFlagRead, Count, &device, PollDevice, ready, lock_.get()),
              PollSuccess);
    EXPECT_EQ(Poll_Callback(1, PollFlagPeriodic, Count, &never, PollLoopPass, 0, otherLock.get()),
              PollSuccess);
    HeldElsewhere held(otherLock.get());
    {
        HeldElsewhere alsoHeld(lock_.get());
        Pass();
        Pass();
    }
    for (int i = 0; i < 3; i++) {
        Pass();
    }
    EXPECT_EQ(device, 1);
    EXPECT_EQ(never, 0);
    close(ready);
}

TEST_F(PollDefault, RefusesTheDescriptorAfterTheLast) {
    int never = 0;
    // Registered in two classes, of which only one is full.
    const auto add = [&](PollClassMask mask, int fd) {
        return Poll_Callback(mask, PollFlagRead, Count, &never, PollDevice, fd, lock_.get());
    };
    for (int fd = 1000; fd < 1000 + 4095; fd++) {
        ASSERT_EQ(add(PollMaskPaused, fd), PollSuccess);
    }
    EXPECT_EQ(add(PollMaskMain | PollMaskPaused, 1), PollTooManyDescriptors);
    EXPECT_EQ(add(PollMaskMain | PollMaskPaused, 1000), PollSuccess) << "shares a slot";
    EXPECT_EQ(add(PollMaskMain, 1), PollSuccess);
    Pass();
    EXPECT_FALSE(
        Poll_CallbackRemove(PollMaskMain | PollMaskPaused, PollFlagRead, Count, &never, PollDevice))
        << "its descriptor is closed";
}

TEST(PollDefaultOptions, CallbacksGoThroughTheRunner) {
    int wrapped = 0, called = 0;
    PollDefault_InitEx({.runCallback =
                            [](PollCallbackFn fn, void* clientData, void* runnerData) {
                                Count(runnerData);
                                fn(clientData);
                            },
                        .runnerData = &wrapped});
    Poll_CallbackRTime(Count, &called, 0, false, nullptr);
    Pass();
    EXPECT_EQ(wrapped, 1);
    EXPECT_EQ(called, 1);
    Poll_Exit();
}

}  // namespace
