// The pseudo-TSC over clocks and counters that this file makes up.
#include "qev/main/host/ptsc.h"

#include <gmock/gmock.h>

#include <set>

#include "lib/log/log.h"
#include "lib/log/logOutput.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/pollDefault/pollDefault.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/host/iopl.h"
#include "qev/main/host/vmmonUser.h"

using testing::HasSubstr;

namespace {

constexpr uint64_t kHz = 2'400'000'000;

uint64_t difference;
uint64_t refClockHz;
bool refClockWanted;
PTSCParams given;
std::string logged;
bool inOurHypervisor;
bool backdoor;
bool outerSynchronized;

}  // namespace

bool VMMon_SyncGetTSCs(uint64_t* delta) {
    static int call = 0;
    *delta = difference + (call++ % 4 == 2 ? 0 : 100'000);  // three of four are disturbed
    return difference != 0;
}
uint64_t VMMon_GetReferenceClockHz() { return refClockHz; }
void VMMon_InitPseudoTSC(PTSCParams* params) {
    given = *params;
    params->tscOffset = 1'000'000'000'000'000;
}
bool VMMon_CheckPseudoTSCRefClock(uint64_t* tsc, uint64_t*) {
    *tsc = 77;
    return refClockWanted;
}
uint64_t VMMon_GetPseudoTSC() { return 55; }
bool IOPL_IsOwnHypervisor() { return inOurHypervisor; }
bool IOPL_HasOwnBackdoor() { return backdoor; }
bool Hostinfo_BackdoorTSCsInSync() { return outerSynchronized; }

namespace {

class PTSC : public testing::Test {
  protected:
    void SetUp() override {
        difference = 100;
        refClockHz = 1'000'000'000;
        refClockWanted = inOurHypervisor = backdoor = outerSynchronized = false;
        PollDefault_Init();
        ConfigDB_InitDictionaries(ConfigManagedVM::Yes);
        Log_StartCustomOutput([](int, const char* text) { logged += text; }, LOG_LEVEL_VERBOSE);
    }
    void TearDown() override {
        ConfigDB_Exit();
        Poll_Exit();
        Log_Shutdown();
    }
    static void Configure(const std::string& assignment) {
        if (!assignment.empty()) {
            ConfigDB_SetFromString(ConfigLayer::NonPersistent, assignment, ConfigReplace::Yes);
        }
    }
};

TEST_F(PTSC, TrustsSynchronizedCountersOnly) {
    const struct {
        uint64_t difference;  // 0: can't be measured
        std::string setting;
        bool synchronized;
        bool kernelPTSC;
    } cases[] = {
        {30'000, "", true, false},
        {30'001, "", false, true},
        {0, "", false, true},
        {40'000, "host.TSC.maxDelta=40000", true, false},
        {40'000, "ptsc.synchronizedTSCs=TRUE", true, false},
        {100, "ptsc.synchronizedTSCs=FALSE", false, true},
        {40'000, "ptsc.useTSC=TRUE", false, false},
        {100, "ptsc.noTSC=TRUE", true, true},
    };
    for (const auto& row : cases) {
        ConfigDB_ClearDictionary(ConfigLayer::NonPersistent);
        Configure(row.setting);
        difference = row.difference;
        ASSERT_TRUE(PTSC_Init(kHz));
        EXPECT_EQ(given.synchronized, row.synchronized) << row.difference << row.setting;
        EXPECT_EQ(given.useKernelPTSC, row.kernelPTSC) << row.difference << row.setting;
    }
}

TEST_F(PTSC, AsksTheOuterHypervisor) {
    inOurHypervisor = true;
    const auto init = [] {
        logged.clear();
        EXPECT_TRUE(PTSC_Init(kHz));
        return logged;
    };
    EXPECT_THAT(init(), HasSubstr("Nested VM: backdoor not found; assuming TSCs are not sync"));
    backdoor = true;
    EXPECT_THAT(init(), HasSubstr("Nested VM: backdoor indicates TSCs are not synchronized."));
    outerSynchronized = true;
    EXPECT_THAT(init(), HasSubstr("Nested VM: TSCs are synchronized."));
}

TEST_F(PTSC, ConvertsBetweenItsTicksAndTime) {
    ASSERT_TRUE(PTSC_Init(kHz + 499));
    EXPECT_EQ(ptscInfo.khz, 2'400'000u);
    EXPECT_EQ(ptscInfo.mhz, 2400u);
    EXPECT_NEAR(RateConv_Convert(ptscInfo.usToTicks, 1'000'000), kHz + 499, 10);
    EXPECT_NEAR(RateConv_Convert(ptscInfo.ticksToNs, kHz), 999'999'792, 2);

    refClockHz = 0;
    EXPECT_FALSE(PTSC_Init(kHz));
    refClockHz = 1'000'000'000;
    EXPECT_FALSE(PTSC_Init(0));
}

TEST_F(PTSC, ChangesToTheReferenceClockForGood) {
    ASSERT_TRUE(PTSC_Init(kHz));
    EXPECT_GT(PTSC_Get(), 1'000'000'000'000'000u) << "the TSC with the layer's offset";
    refClockWanted = true;
    ASSERT_TRUE(PTSC_Init(kHz));
    EXPECT_EQ(PTSC_Get(), 55u);
}

TEST_F(PTSC, StartsWhereItIsTold) {
    std::set<uint64_t> starts;
    for (int i = 0; i < 200; i++) {
        starts.insert(PTSCStressOption("ptsc", "initialCount", true, kHz, 9));
    }
    EXPECT_TRUE(starts.contains(9));
    EXPECT_TRUE(starts.contains(~(kHz * 157'680'000)));
    EXPECT_EQ(PTSCStressOption("ptsc", "initialCount", false, kHz, 9), 9u);
    Configure("ptsc.initialCount=5000000000");
    EXPECT_EQ(PTSCStressOption("ptsc", "initialCount", true, kHz, 9), 5'000'000'000u);
}

}  // namespace
