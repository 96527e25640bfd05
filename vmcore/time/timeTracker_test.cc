#include "vmcore/time/timeTracker.h"

#include <gmock/gmock.h>

#include <cstring>
#include <map>
#include <set>

#include "lib/moduleTable/moduleRows.h"
#include "qev/calls/backdoor.h"
#include "qev/calls/tools.h"
#include "qev/checkpoint/testing/testCheckpoint.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/host/iopl.h"
#include "qev/main/host/ptsc.h"
#include "qev/main/qev.h"
#include "qev/main/testing/machineTest.h"
#include "qev/main/testing/modules.h"
#include "vmcore/cpu/hvCaps.h"
#include "vmcore/cpu/vcpuContext.h"
#include "vmcore/cpu/vcpuRegisters.h"
#include "vmcore/lock/mxLock.h"
#include "vmcore/memory/physMem.h"
#include "vmcore/monitorAction.h"
#include "vmcore/monitorControl.h"
#include "vmcore/testing/fakeSharedArea.h"
#include "vmcore/userCalls.h"
#include "vmcore/vcpuProgress.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

namespace {

constexpr uint64_t kHostHz = 2'000'000'000;

uint64_t ptsc;
uint64_t realNs;
bool stealClockAvailable;
std::map<int, std::pair<BackdoorHandler, void*>> commands;
std::vector<MonitorActionMsg> messages;
std::set<int> flags;
std::vector<bool> synchronized;  // backwards, too

}  // namespace

uint64_t PTSC_Get() { return ptsc; }
uint64_t Hostinfo_MonotonicTimeNS() { return realNs; }
int64_t Hostinfo_GetTimeOfDayUS() { return 0x1'2345'6789 * int64_t{1'000'000} + 42; }
bool HWVersionQEV_ConfigGetBool(const std::string&) { return stealClockAvailable; }
bool IOPL_InHypervisor() { return false; }
void Tools_SendTimeSync(bool backward) { synchronized.push_back(backward); }
void MonitorAction_EnqueueMsg(const MonitorActionMsg& msg, int) { messages.push_back(msg); }
bool PhysMem_IsValidRange(uint64_t address, uint64_t length) { return address + length <= 1 << 20; }
bool MonitorControl_IsSet(MonitorControlFlag flag) { return flags.contains(flag); }
void MonitorControl_Set(MonitorControlFlag flag) { flags.insert(flag); }
void MonitorControl_Clear(MonitorControlFlag flag) { flags.erase(flag); }
bool HV_TSCScalingUsable(uint64_t, uint64_t) { return true; }
uint32_t HV_MaskTSCRatio(uint32_t fraction, uint32_t) { return fraction & ~0xFFu; }
void Backdoor_RegisterCommand(int command, const char*, BackdoorHandler handler, void* data,
                              MXUserRecLock*, uint32_t) {
    commands[command] = {handler, data};
}

namespace {

class TimeTracker : public machineTest::Machine {
  protected:
    void SetUp() override {
        Machine::SetUp();
        fakeSharedArea::PowerOn(2);
        MX_Setup();
        theCurrentVM->numVCPUs = 2;
        ptscInfo = {.tscsSynchronized = 1, .tscsAdjusted = 0, .hz = kHostHz, .mhz = 2000};
        EXPECT_TRUE(RateConv_ComputeRatio(1'000'000, kHostHz, &ptscInfo.usToTicks));
        EXPECT_TRUE(RateConv_ComputeRatio(kHostHz, 1'000'000, &ptscInfo.ticksToUs));
        ptsc = 5'000'000'000;
        stealClockAvailable = true;
        flags = {MONITOR_CONTROL_VIRTUAL_RDTSC};
        QEV_SetCurrentVCPU(1);
    }
    void TearDown() override {
        TurnOff();
        QEV_SetCurrentVCPU(-1);
        MX_Teardown();
        fakeSharedArea::PowerOff();
        Machine::TearDown();
        messages.clear();
        synchronized.clear();
    }
    void TurnOn(const std::string& settings = "") {
        TurnOff();
        Configure(settings);
        TakeLog();
        TakePosted();
        ASSERT_TRUE(PowerOnModule("TimeTracker"));
    }
    void TurnOff() {
        if (ttpriv != nullptr) {
            PowerOffModule("TimeTracker");
        }
    }

    static uint32_t Call(int command) { return commands[command].first(commands[command].second); }
};

TEST_F(TimeTracker, ChoosesFrequencies) {
    const struct {
        const char* settings;
        uint64_t apparentHz;
        uint32_t busHz;
        uint64_t multiplier;
        const char* logged;
    } kCases[] = {
        {"", kHostHz, 66'000'000, 0, "TSC offsetting enabled."},
        {"timeTracker.computeBusMultiplier = \"TRUE\"\n", kHostHz, 90'909'090, 22,
         "TimeTracker: busMultiplier 22\n"},
        {"timeTracker.apparentHz = \"0\"\n", kHostHz, 66'000'000, 0,
         "Invalid timeTracker.apparentHz value. Using 2000000000\n"},
        {"timeTracker.apparentHz = \"6000000001\"\n", kHostHz, 66'000'000, 0, "Invalid"},
        {"timeTracker.apparentHz = \"-5\"\n", kHostHz, 66'000'000, 0, "Invalid"},
        {"timeTracker.apparentHz = \"31250000\"\n", 31'250'000, 66'000'000, 0, "conversion"},
        {"timeTracker.apparentHz = \"31249999\"\n", kHostHz, 66'000'000, 0, "Invalid"},
        {"timeTracker.busMultiplier = \"40\"\n", kHostHz, 66'000'000, 31,
         "timeTracker.busMultiplier is larger than 31. Using 31.\n"},
        {"timeTracker.apicBusHz = \"100000000\"\n", kHostHz, 100'000'000, 0, ""},
        {"timeTracker.apicBusHz = \"0\"\n", kHostHz, 66'000'000, 0, ""},
    };
    for (const auto& row : kCases) {
        SCOPED_TRACE(row.settings);
        TurnOn(row.settings);
        EXPECT_EQ(*ttApparentHz, row.apparentHz);
        EXPECT_EQ(ttApparentMHz, (row.apparentHz + 500'000) / 1'000'000);
        EXPECT_EQ(*ttApicBusHz, row.busHz);
        EXPECT_EQ(*SharedArea_GetPerVM<uint64_t>("msrPlatformInfo"),
                  row.multiplier << 40 | row.multiplier << 8);
        EXPECT_THAT(TakeLog(), HasSubstr(row.logged));
        EXPECT_THAT(TakePosted(), IsEmpty());
    }
    TurnOff();
    EXPECT_EQ(ttApparentMHz, 0u);
}

TEST_F(TimeTracker, ReplacesSettingsOutOfRange) {
    TurnOn(
        "timeTracker.catchupPercentage = \"1001\"\n"
        "timeTracker.globalProgressClientHz = \"0\"\n"
        "timeTracker.minATIncrement = \"0\"\n"
        "monitor.minTSCDiffUsec = \"-1\"\n");
    EXPECT_EQ(ttpriv->catchupPercentage, 200u);
    EXPECT_EQ(ttpriv->gpClientPeriod, kHostHz / 5);
    EXPECT_EQ(ttpriv->minATIncrement, 1u);
    EXPECT_THAT(TakePosted(), ElementsAre("msg.timeTracker.range", "msg.timeTracker.range",
                                          "msg.timeTracker.range"));
    const std::string log = TakeLog();
    EXPECT_THAT(log, HasSubstr("timeTracker.minATIncrement: 1\n"));
    EXPECT_THAT(log, HasSubstr("Using the default value of 10000 microseconds.\n"));
}

TEST_F(TimeTracker, GivesTheHardwareWhatItCanDo) {
    const struct {
        const char* what;
        const char* settings;
        bool synchronized;
        std::set<int> before;
        bool fastPath;
        bool offsetting;
        bool scaling;
        const char* logged;
    } kCases[] = {
        {"all",
         "",
         true,
         {MONITOR_CONTROL_VIRTUAL_RDTSC},
         true,
         true,
         true,
         "TSC scaling enabled.\n"},
        {"no synchronized TSCs",
         "",
         false,
         {MONITOR_CONTROL_VIRTUAL_RDTSC},
         false,
         false,
         false,
         "because host TSCs are not synchronized.\n"},
        {"no scaling, equal frequencies",
         "",
         true,
         {},
         true,
         true,
         false,
         "Disabling TSC scaling since virtual_rdtsc is disabled.\n"},
        {"no scaling, other frequency",
         "timeTracker.apparentHz = \"2100000000\"\n",
         true,
         {},
         true,
         false,
         false,
         "since TSC rates differ: 2100000000 (guest) vs 2000000000 (host)\n"},
        {"no offsetting",
         "",
         true,
         {MONITOR_CONTROL_VIRTUAL_RDTSC, MONITOR_CONTROL_DISABLE_TSC_OFFSETTING},
         false,
         false,
         false,
         "Disabling TSC offsetting due to config option.\n"},
    };
    for (const auto& row : kCases) {
        SCOPED_TRACE(row.what);
        TurnOff();
        ptscInfo.tscsSynchronized = row.synchronized;
        flags = row.before;
        TurnOn(row.settings);
        EXPECT_EQ(ttpriv->fastPath != 0, row.fastPath);
        EXPECT_EQ(flags.contains(MONITOR_CONTROL_DISABLE_TSC_OFFSETTING), !row.offsetting);
        EXPECT_EQ(flags.contains(MONITOR_CONTROL_DISABLE_TSC_SCALING), !row.scaling);
        EXPECT_EQ(ttpriv->tsc.shift == 0, row.offsetting && !row.scaling);
        EXPECT_THAT(TakeLog(), HasSubstr(row.logged));
    }
}

TEST_F(TimeTracker, StaysContinuousWhenTheRatioIsRounded) {
    TurnOn("timeTracker.apparentHz = \"1700000000\"\ntimeTracker.apparentTime = \"123456789\"\n");
    EXPECT_EQ(ttpriv->hostToGuest.multiplier & 0xFF, 0u);
    EXPECT_EQ(RateConv_Convert(ttpriv->hostToGuest, ptsc), 123456789u);
    EXPECT_EQ(TimeTracker_GetApparentTime(), 123456789u);
}

TEST_F(TimeTracker, RegistersClients) {
    TurnOn();
    VCPUProgress_SetCycles(0, 77);
    TimeTrackerClient client;
    memset(&client, 0xAA, sizeof client);
    TimeTracker_InitClient(&client, "RTC", -5, 9);
    EXPECT_THAT(TakeLog(), HasSubstr("RTC minProgress of -5 cycles is out of range; set to 0\n"));
    EXPECT_EQ(client.minProgress, 0u);
    EXPECT_EQ(client.period, kTimeTrackerAperiodic);
    EXPECT_EQ(client.tenMs, 20'000'000u);
    EXPECT_EQ(client.sampleDeadline, ptsc + kHostHz);
    EXPECT_EQ(client.rate, 9u);
    EXPECT_EQ(client.registeredAt, 77u);
    EXPECT_EQ(client.targets.words[0], 0xAAAAAAAAAAAAAAAAu) << "the monitor's";
    TimeTracker_InitClient(&client, "RTC", 55'555 * 2000, 0);
    EXPECT_EQ(client.minProgress, 111'110'000u);
    TimeTracker_InitClient(&client, "RTC", 55'556 * 2000, 0);
    EXPECT_EQ(client.minProgress, 0u);

    TimeTracker_InitClient(TimeTracker_GetClient(1), "APIC1", 100, 0);
    TimeTracker_OverrideClientProgress(60'000, true);
    EXPECT_EQ(TimeTracker_GetClient(1)->minProgress, 60'000u);
    EXPECT_EQ(ttpriv->apicOverride, 1);
    TimeTracker_CopyClientProgress();
    EXPECT_EQ(TimeTracker_GetClient(1)->minProgress, 100u);
    EXPECT_EQ(ttpriv->apicOverride, 0);
}

TEST_F(TimeTracker, TellsTheGuestTheTime) {
    TurnOn("pref.timeLagInMilliseconds = \"500\"\n");
    // The guest is 3 ms behind.
    ttpriv->lastPTSC += kHostHz / 100;
    ttpriv->apparentTime += kHostHz / 100 - 3 * kHostHz / 1000;
    EXPECT_EQ(Call(23), 0x23456789u);
    EXPECT_EQ(VC_GetReg64(VCPU_RBX), 42u);
    EXPECT_EQ(VC_GetReg64(VCPU_RCX), 503'000u);
    VC_SetReg64(VCPU_RAX, 0x11);
    EXPECT_EQ(Call(46), 0x11u);
    EXPECT_EQ(VC_GetReg64(VCPU_RCX), 503'000u);
    EXPECT_EQ(VC_GetReg64(VCPU_RDX), 0x23456789u);
    EXPECT_EQ(VC_GetReg64(VCPU_RSI), 1u);
    EXPECT_EQ(Call(55), 0x11u);
    EXPECT_EQ(VC_GetReg64(VCPU_RCX), 500'000u);
    EXPECT_EQ(VC_GetReg64(VCPU_RDI), 3000u);
    EXPECT_EQ(Call(24), 0u);
    EXPECT_EQ(ttpriv->stopCatchup, 1);

    VCPUContext* context = kSharedContext.Get(1);
    EXPECT_EQ(Call(45), static_cast<uint32_t>(kHostHz));
    EXPECT_EQ(VC_GetReg64(VCPU_RCX), 66'000'000u);
    context->privilegeLevel = 3;
    VC_SetReg64(VCPU_RBX, 7);
    EXPECT_EQ(Call(45), 0x11u);
    EXPECT_EQ(TimeTracker_BackdoorEnableLazyTimerEmulation(nullptr), 0x11u);
    EXPECT_EQ(VC_GetReg64(VCPU_RBX), 7u);
    EXPECT_THAT(messages, IsEmpty());
}

TEST_F(TimeTracker, SetsTheStealClock) {
    const struct {
        uint32_t rbx;
        uint64_t address;
        uint32_t answer;
    } kCases[] = {
        {0, 0x1000, 1},
        {0, 0x1008, 0},
        {0, 0x100000, 0},           // no memory there
        {0, uint64_t{1} << 44, 0},  // no such page
        {1, 0x1000, UINT32_MAX},
    };
    TurnOn("stealclock.enable = \"TRUE\"\n");
    for (const auto& row : kCases) {
        SCOPED_TRACE(row.address);
        messages.clear();
        VC_SetReg64(VCPU_RBX, row.rbx);
        VC_SetReg64(VCPU_RSI, row.address >> 32);
        VC_SetReg64(VCPU_RDI, row.address & UINT32_MAX);
        EXPECT_EQ(Call(91), row.answer);
        ASSERT_EQ(messages.size(), row.answer == UINT32_MAX ? 0u : 1u);
        if (!messages.empty()) {
            const auto message = messages[0].As<StealClockMsg>();
            EXPECT_EQ(message.disable, row.answer == 0 ? 1u : 0u);
            EXPECT_EQ(message.guestPA, row.answer == 0 ? 0 : row.address);
        }
    }
    stealClockAvailable = false;
    TurnOn("stealclock.enable = \"TRUE\"\n");
    VC_SetReg64(VCPU_RBX, 0);
    EXPECT_EQ(Call(91), UINT32_MAX);
}

TEST_F(TimeTracker, SavesTheClock) {
    TurnOn("timeTracker.apparentHz = \"1800000000\"\nstealclock.enable = \"TRUE\"\n");
    ttpriv->apparentTime = 9999;
    *SharedArea_GetPerVM<uint64_t>("ttLinGTCRemaining") = 2'000'000;
    SharedArea_GetPerVCPU<StealClock>(1, "stclock")->counter = 33;
    ptsc += kHostHz;
    TestCheckpoint saved;
    EXPECT_EQ(saved.Save("TimeTracker"), CHECKPOINT_DONE);
    EXPECT_EQ(saved.Get<uint64_t>("linuxGTCRemaining"), 1000u);
    EXPECT_NEAR(static_cast<double>(saved.Get<uint64_t>("realNS")), 1e9, 10);

    const auto good = saved;
    TurnOn();
    EXPECT_EQ(*ttApparentHz, kHostHz);
    ptsc += 12345;
    EXPECT_EQ(saved.Restore("TimeTracker"), CHECKPOINT_DONE);
    EXPECT_EQ(*ttApparentHz, 1'800'000'000u);
    EXPECT_EQ(ttApparentMHz, 1800u);
    EXPECT_EQ(TimeTracker_GetApparentTime(), 9999u);
    EXPECT_EQ(RateConv_Convert(ttpriv->hostToGuest, ptsc), 9999u);
    EXPECT_EQ(ttpriv->stealClock, 1);

    const struct {
        const char* item;
        uint64_t value;
    } kRefused[] = {
        {"apparentHz", 0},    {"apparentHz", ~uint64_t{0}},
        {"apparentHz", 1000}, {"busMultiplier", 32},
        {"apicBusHz", 0},
    };
    for (const auto& row : kRefused) {
        SCOPED_TRACE(row.item);
        saved = good;
        memcpy(saved.Bytes(row.item).data(), &row.value, saved.Bytes(row.item).size());
        EXPECT_EQ(saved.Restore("TimeTracker"), CHECKPOINT_FAILED);
        EXPECT_EQ(*ttApparentHz, 1'800'000'000u);
    }
    saved = good;
    stealClockAvailable = false;
    TakePosted();
    EXPECT_EQ(saved.Restore("TimeTracker"), CHECKPOINT_FAILED);
    EXPECT_THAT(TakePosted(), ElementsAre("msg.timeTracker.stealclock.unsupportedHWVersion"));
}

TEST_F(TimeTracker, ReportsHowTheGuestKeepsUp) {
    machineTest::timers.clear();
    TurnOn("timeTracker.periodicStats = \"TRUE\"\ntimeTracker.statInterval = \"2\"\n");
    ASSERT_EQ(machineTest::timers.size(), 1u);
    EXPECT_EQ(machineTest::timers[0].delayUs, 2'000'000);
    const machineTest::Timer timer = machineTest::timers[0];
    TimeTrackerClient* client = TimeTracker_GetClient(0);
    TimeTracker_InitClient(client, "APIC0", 0, 0);
    TakeLog();
    timer.callback(timer.data);
    EXPECT_EQ(TakeLog(), "");

    // Two seconds, of which the guest got half.
    realNs += 2'000'000'000;
    ptsc += 2 * kHostHz;
    ttpriv->lastPTSC = ptsc;
    ttpriv->apparentTime += kHostHz;
    client->period = kHostHz / 100;
    client->interrupts = 100;
    client->deadline = ttpriv->apparentTime + 1;
    timer.callback(timer.data);
    const std::string log = TakeLog();
    EXPECT_THAT(log, HasSubstr("behind by 1000000 us; running at 50.0%; mode 0; catchup limited 0 "
                               "us; 0 stops"));
    EXPECT_THAT(log, HasSubstr("TimeTrackerStats APIC0 100 ints, 50.00/sec, "));
    EXPECT_THAT(log, HasSubstr(" 100.00 req; 100 tot, "));
    EXPECT_THAT(log, Not(HasSubstr("GTC0")));
}

TEST_F(TimeTracker, AsksTheToolsWhenItGivesUp) {
    UserCallBlock block;
    UserCall_GetEntry(USERCALL_GIVE_UP_CATCHUP)->handler(&block);
    Configure("time.synchronize.giveup.backward = \"TRUE\"\n");
    UserCall_GetEntry(USERCALL_GIVE_UP_CATCHUP)->handler(&block);
    Configure("time.synchronize.giveup = \"FALSE\"\n");
    UserCall_GetEntry(USERCALL_GIVE_UP_CATCHUP)->handler(&block);
    EXPECT_THAT(synchronized, ElementsAre(false, true));
}

}  // namespace
