// What the halves need of the monitor's loop, in a whole machine: pages that they find themselves,
// timers, channel messages, and a guest that sleeps.
#include <gmock/gmock.h>

#include <deque>

#include "devices/chipset/chipset.h"
#include "devices/pci/pciShared.h"
#include "lib/misc/page.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/poll/poll.h"
#include "monitor/devices/halves.h"
#include "monitor/testing/directedGuest.h"
#include "monitor/testing/wholeMachineTest.h"
#include "vmcore/channel.h"
#include "vmcore/memory/physMem.h"
#include "vmcore/monitorAction.h"
#include "vmcore/sharedCallbacks.h"
#include "vmcore/time/timeTracker.h"

namespace {

constexpr const char* kUnclaimedName = "APICIPIPoll";
constexpr uint32_t kPages = 0xD0000000;
constexpr uint32_t kPMPorts = 0x1000;

// The region shows these in reverse order.
alignas(kPageSize) uint32_t pages[2][kPageSize / sizeof(uint32_t)] = {{11}, {22}};
void* FindPage(MonitorVCPU*, uint64_t last, uint64_t page) { return pages[last - page]; }
MONITOR_PAGE_LOCKER(kUnclaimedName, FindPage);

void Expire(MonitorVCPU*) {
    Log("Half: the timer has expired\n");
    Poll_CallbackRTime([](void*) { QEVRequestPowerOff(); }, nullptr, 0, false, nullptr);
}
MonitorTimer timer(Expire);

void ServeMessage(MonitorVCPU*, std::string_view channel, const ChannelMsg& msg) {
    Log("Half: %s has message %u\n", std::string(channel).c_str(), msg.argument);
    timer.Set(TimeTracker_GetApparentTime() + *ttApparentHz / 100);
}
MONITOR_CHANNEL_HANDLER("test", ServeMessage);

void Report(uint32_t value) { Log("Half: the guest reads %#x\n", value); }

class Script : public Director {
  public:
    DirectedStep Next(int) override {
        if (steps_.empty()) {
            return {DIRECTED_NOTHING};
        }
        const DirectedStep step = steps_.front();
        steps_.pop_front();
        return step;
    }

  private:
    static constexpr uint32_t kPM = kPCIAddressEnable | PCI_BDF(0, 7, CHIPSET_FUNCTION_PM) << 8;

    // The key is pressed when the guest has fallen asleep, however slow the host is.
    static void WakeLater(uint32_t) {
        Poll_CallbackRTime(PressKey, nullptr, 20'000, false, nullptr);
    }
    static void PressKey(void*) {
        if (*SharedArea_GetPerVM<std::atomic<uint8_t>>("monActionInPoweronSuspend") == 0) {
            WakeLater(0);
            return;
        }
        Log("Half: a key is pressed\n");
        MonitorAction_WakeFromPoweronSuspend();
    }

    std::deque<DirectedStep> steps_ = {
        {.operation = DIRECTED_READ + 2, .place = kPages, .then = Report},
        {.operation = DIRECTED_READ + 2, .place = kPages + kPageSize, .then = Report},
        {DIRECTED_OUT + 2, kPCIAddressPort, kPM | 0x40},
        {DIRECTED_OUT + 2, kPCIDataPort, kPMPorts},
        {DIRECTED_OUT + 2, kPCIAddressPort, kPM | 0x80},
        {.operation = DIRECTED_OUT + 2, .place = kPCIDataPort, .value = 1, .then = WakeLater},
        {DIRECTED_OUT + 1, kPMPorts + 4, 0x3001},  // S1
        {.operation = DIRECTED_IN + 1, .place = kPMPorts, .then = Report},
        {.operation = DIRECTED_NOTHING,
         .then =
             [](uint32_t) {
                 MonitorAction_PostMsg(Channel_Register("test7", 0), 5, nullptr, 0, false);
             }},
    };
};

bool AddScript() {
    static Script script;
    DirectedGuest_Attach(&script);
    PhysMem_MapRegion(PhysMem_CreateSCBLockerRegion(std::size(pages), PHYSMEM_REGION_RAM, "Pages",
                                                    SCB_GetHandle(kUnclaimedName), 1),
                      kPages / kPageSize, PHYSMEM_PRIORITY_DEVICE);
    return true;
}

class Halves : public WholeMachineTest {};

TEST_P(Halves, AreServedByTheMonitorsLoop) {
    WholeMachine_WriteROM(directory_.Path("test.rom"), DirectedGuest_GetROM());
    WholeMachine_WriteConfig(directory_.Path("test.qev"), "test.rom", 2);
    std::ofstream(directory_.Path("test.qev"), std::ios::app) << "chipset.onlineStandby = TRUE\n";
    Run(directory_.Path("test.qev"));
    EXPECT_THAT(LinesWith("Half: "),
                testing::ElementsAre("the guest reads 0x16", "the guest reads 0xb",
                                     "a key is pressed", "the guest reads 0x8100",
                                     "test7 has message 5", "the timer has expired"));
}
INSTANTIATE_TEST_SUITE_P(, Halves, testing::Bool(), WholeMachineTest::NameOf);

}  // namespace

POWERON_ROW(122, "GuestAppMonitor", AddScript, nullptr);
