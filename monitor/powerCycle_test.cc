// Power-ons that are cancelled and those that follow a reset, with all modules.
#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <iterator>

#include "lib/log/log.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "lib/poll/poll.h"
#include "monitor/testing/wholeMachineTest.h"
#include "qev/calls/automation.h"
#include "qev/main/host/vmmonUser.h"
#include "qev/main/qev.h"
#include "qev/zorad/zoradBootstrap.h"
#include "vmcore/memory/ovhdMem.h"
#include "vmmon/lockedPages.h"

namespace {

size_t cancelledRow = SIZE_MAX;
int resetsLeft = 0;
int kicksLeft = 0;

// Without those that belong to the process, or to a sanitizer.
size_t CountModuleThreads() {
    size_t count = 0;
    for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
        std::string name;
        std::getline(std::ifstream(thread.path() / "comm"), name);
        count += name.starts_with("qev-");
    }
    return count;
}

// What a machine leaves behind shows in the difference.
void LogResources(const char* when) {
    // A thread that has ended may be listed for a moment.
    for (int i = 0; i < 5'000 && CountModuleThreads() != 0; i++) {
        usleep(1'000);
    }
    uint32_t charged = 0;
    OvhdMem_ForEachCategory(
        UINT32_MAX, [&](int, const OvhdMemCategory& category) { charged += category.used; });
    Log("%s: %zu threads, %u pages charged, %u locked\n", when, CountModuleThreads(), charged,
        LockedPages_Count());
}

// Until the machine is powered off.
void KickGuestOften() {
    constexpr int64_t kPeriodUs = 200'000;
    const auto kick = [](void*) {
        VMMon_SendIPI(0);
        if (--kicksLeft == 0) {
            Log("Nobody noticed.\n");
            QEVRequestPowerOff();
        }
    };
    VERIFY(Poll_Callback(PollMaskMain, PollFlagPeriodic | PollFlagRemoveAtPowerOff, kick, nullptr,
                         PollRTime, kPeriodUs, nullptr) == PollSuccess);
}

}  // namespace

bool Zorad_SetPowerOnProgress(uint64_t row, uint64_t) {
    if (row == 0) {
        LogResources("Before");
        if (kicksLeft > 0) {
            KickGuestOften();
        }
    }
    return row == cancelledRow;
}
void VMAutomation_ReportPowerOpFinished(int, int, bool ok, int) {
    if (!ok) {
        LogResources("After");
    }
}
bool VMAutomation_HandleCLIHLTEvent() {
    const auto request = [](void*) { resetsLeft-- > 0 ? QEVRequestReset() : QEVRequestPowerOff(); };
    return Poll_Callback(PollMaskMain, 0, request, nullptr, PollRTime, 0, nullptr) == PollSuccess;
}

namespace {

class PowerCycle : public WholeMachineTest {
  protected:
    // The guest halts at once.
    void RunMachine(const std::string& settings, int expectedStatus) {
        const std::string config = directory_.Path("test.qev");
        std::string image(0x10000, '\0');
        image.replace(0xFFF0, 2, "\xFA\xF4");  // CLI, HLT
        WholeMachine_WriteROM(directory_.Path("test.rom"), image);
        WholeMachine_WriteConfig(config, "test.rom", 1);
        std::ofstream(config, std::ios::app) << settings;
        std::filesystem::remove(path_);
        Run(config, expectedStatus);
    }
};

TEST_P(PowerCycle, CanBeCancelledAfterAnyModule) {
    // Every few rows, to save time: what a module misses there is missing for a while. KVM may
    // be an emulated one, on which a power-on takes seconds.
    const size_t step = GetParam() ? 30 : 5;
    for (size_t row = 0; row < std::size(moduleRows::kPowerOn); row += step) {
        SCOPED_TRACE(testing::Message() << moduleRows::kPowerOn[row].name << ", row " << row);
        cancelledRow = row;
        RunMachine("", 1);
        EXPECT_EQ(LinesWith("After: "), LinesWith("Before: "));
    }
    cancelledRow = SIZE_MAX;
}

TEST_P(PowerCycle, IsRepeatedByAReset) {
    resetsLeft = 1;
    RunMachine("qev.reset.powerOff = \"TRUE\"\n", 0);
    const std::vector<std::string> resources = LinesWith("Before: ");
    EXPECT_EQ(resources, std::vector<std::string>(2, resources.at(0)));
    EXPECT_THAT(LinesWith("OvhdMemCheckLimits: "), testing::IsEmpty()) << "more than was reserved";
}

// However often the process interrupts the guest for reasons of its own.
TEST_P(PowerCycle, EndsWhenTheGuestHasHaltedForGoodAgainAfterAReset) {
    resetsLeft = 1;
    kicksLeft = 50;
    RunMachine("", 0);
    kicksLeft = 0;
    EXPECT_THAT(LinesWith("Nobody noticed."), testing::IsEmpty());
    EXPECT_THAT(LinesWith("DEVICE: Resetting device "), testing::ElementsAre("'ALL'."));
    EXPECT_THAT(LinesWith("Before: "), testing::SizeIs(1));
}

INSTANTIATE_TEST_SUITE_P(, PowerCycle, testing::Bool(), WholeMachineTest::NameOf);

}  // namespace
