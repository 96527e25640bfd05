#include "mks/main/mksFrame.h"

#include "mks/main/mks.h"
#include "mks/main/mksLocks.h"
#include "mks/main/mksModules.h"
#include "mks/swb/swbScreenComp.h"
#include "qev/calls/graphics.h"
#include "qev/main/testing/machineTest.h"

extern "C" const MKSModule mksModuleRow11;

namespace {

int64_t nowUs = 1'000'000;
std::string events;

class Frame : public machineTest::Machine {
  protected:
    void SetUp() override {
        Machine::SetUp();
        MKSLocks_Init();
        mks.config = {};
        mks.config.allowFrameWatchingChecks = true;
        mks.config.maxCompositingFPS = 100;
        mks.config.updateCoalescePeriodUS = 16'666;
        mksModuleRow11.powerOn();
    }
    void TearDown() override {
        mksModuleRow11.powerOff();
        MKSLocks_Exit();
        Machine::TearDown();
    }

    // Lets all timers run, one after the other, and tells what happened, with the delays.
    static std::string Happens() {
        while (!machineTest::timers.empty()) {
            const machineTest::Timer timer = machineTest::timers.front();
            machineTest::timers.erase(machineTest::timers.begin());
            if (timer.delayUs != 0) {
                events += "+" + std::to_string(timer.delayUs) + " ";
                nowUs += timer.delayUs;
            }
            timer.callback(timer.data);
        }
        return std::exchange(events, {});
    }
};

TEST_F(Frame, RunsAtTheRightTime) {
    MKSFrame_SetWatching(MKSFrameWatcher::Windows, true);
    EXPECT_EQ(Happens(), "frame ");
    const struct {
        const char* what;
        int64_t afterUs;  // the last frame
        std::vector<void (*)()> requests;
        std::string happens;
    } kCases[] = {
        {"soon after the last one", 4'000, {MKSFrame_Request}, "+6000 frame "},
        {"later", 20'000, {MKSFrame_Request}, "frame "},
        {"many", 20'000, {MKSFrame_Request, MKSFrame_Request, MKSFrame_RequestWithDelay}, "frame "},
        {"can wait", 20'000, {MKSFrame_RequestWithDelay}, "+16666 frame "},
        {"can wait, soon", 1'000, {MKSFrame_RequestWithDelay}, "+9000 frame "},
        {"now", 1'000, {MKSFrame_RequestNow}, "frame "},
        {"now, while one waits",
         20'000,
         {MKSFrame_RequestWithDelay, MKSFrame_RequestNow},
         "frame "},
        {"shown, with nothing due", 20'000, {MKSFrame_HostFrame}, ""},
        {"shown, with one due", 1'000, {MKSFrame_Request, MKSFrame_HostFrame}, "frame "},
    };
    for (const auto& c : kCases) {
        nowUs += c.afterUs;
        for (void (*request)() : c.requests) {
            request();
        }
        EXPECT_EQ(Happens(), c.happens) << c.what;
    }
}

TEST_F(Frame, NobodyWatches) {
    MKSFrame_Request();
    MKSFrame_Request();
    EXPECT_EQ(Happens(), "");
    // What has changed meanwhile isn't known any more after a skipped frame.
    MKSFrame_RequestNow();
    EXPECT_EQ(Happens(), "skip ");
    MKSFrame_SetWatching(MKSFrameWatcher::RemoteDisplay, true);
    EXPECT_EQ(Happens(), "frame all ");
    MKSFrame_SetWatching(MKSFrameWatcher::Windows, true);
    MKSFrame_SetWatching(MKSFrameWatcher::Windows, false);
    EXPECT_EQ(Happens(), "");
    MKSFrame_SetWatching(MKSFrameWatcher::RemoteDisplay, false);
    EXPECT_EQ(Happens(), "skip ");
    EXPECT_FALSE(MKSFrame_IsAnyWatching());
}

}  // namespace

int64_t MKS_NowUs() { return nowUs; }
void SVGA_PrepareFrame() { events += "frame "; }
void SVGA_SkipFrame() { events += "skip "; }
void SWBScreenComp_DamageAll() { events += "all "; }
