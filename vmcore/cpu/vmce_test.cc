#include "vmcore/cpu/vmce.h"

#include "lib/moduleTable/moduleRows.h"
#include "qev/calls/monitorDump.h"
#include "qev/checkpoint/testing/testCheckpoint.h"
#include "qev/main/qev.h"
#include "qev/main/testing/machineTest.h"
#include "qev/main/testing/modules.h"
#include "vmcore/cpu/cpuid.h"
#include "vmcore/cpu/vmceShared.h"
#include "vmcore/intr/intrShared.h"
#include "vmcore/monitorAction.h"
#include "vmcore/ports/ioSpace.h"
#include "vmcore/testing/fakeSharedArea.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

TestCheckpoint checkpoint;

std::vector<int> raised;  // virtual CPUs
int suspended;
CPUIDSet guest;
CPUIDSet host = {.leaves = {}, .vendor = CPUID_VENDOR_INTEL};

}  // namespace

void MonitorAction_Raise(uint32_t action, int vcpu) {
    if (action == MONITOR_ACTION_MACHINE_CHECK) {
        raised.push_back(vcpu);
    }
}
void QEVRequestSuspend(QEVSuspendDoneFn, void*) { suspended++; }
void MonitorLoop_DumpCore(bool) {}
const CPUIDSet* CPUID_GetGuest() { return &guest; }
const CPUIDSet* CPUID_GetHost() { return &host; }

namespace {

class VMCE : public machineTest::Machine {
  protected:
    void SetUp() override {
        Machine::SetUp();
        guest.leaves = {{1, 0, {0, 0, 0, 1u << 14}}};
    }
    void TearDown() override {
        PowerOff();
        Machine::TearDown();
        MX_Teardown();
        fakeSharedArea::PowerOff();
    }

    void PowerOn(const std::string& config, uint32_t apicVersion = 0x60014) {
        Configure(config);
        DevicesPowerOffAll();
        fakeSharedArea::PowerOn(2);
        theCurrentVM->numVCPUs = 2;
        MX_Setup();
        kSharedApicVersion.Get()->version = apicVersion;
        ASSERT_TRUE(PowerOnModule("VMCEUserEarly"));
        ASSERT_TRUE(PowerOnModule("VMCEUser"));
        raised.clear();
        suspended = 0;
        checkpoint.Clear();
    }
    static VMCEShared& State(int vcpu) { return *kSharedVMCE.Get(vcpu); }
    static bool Save(int vcpu) {
        return checkpoint.Save([=](CheckpointState* state) {
            return VMCE_CheckpointVCPU(state, vcpu);
        }) == CHECKPOINT_DONE;
    }
    static bool Restore(int vcpu) {
        const bool restored = checkpoint.Restore([=](CheckpointState* state) {
            return VMCE_CheckpointVCPU(state, vcpu);
        }) == CHECKPOINT_DONE;
        EXPECT_EQ(Msg_PeekList().messages.size(), restored ? 0u : 1u);
        Msg_Reset(false);
        return restored;
    }
};

constexpr const char* kOn = "mce.enable = TRUE\n";

TEST_F(VMCE, APolicyAnswersForUnservedPorts) {
    const struct {
        const char* config;
        uint32_t direction;
        uint64_t status;  // of the event; 0: none
        int suspended;
    } kCases[] = {
        {"mce.enable = FALSE\n", IOSPACE_IN, 0, 0},
        {"mce.enable = TRUE\niospace.unimplemented = Ignore\n", IOSPACE_IN, 0, 0},
        {"mce.enable = TRUE\niospace.unimplemented = suspend\n", IOSPACE_OUT, 0, 1},
        {"mce.enable = TRUE\niospace.unimplemented = cmci\n", IOSPACE_OUT, 0x840000400000084B, 0},
        {"mce.enable = TRUE\niospace.unimplemented = crash\n", IOSPACE_IN, 0xA40000000000083B, 0},
        {kOn, IOSPACE_OUT, 0xA40000000000084B, 0},
    };
    for (const auto& row : kCases) {
        SCOPED_TRACE(row.config);
        TakeLog();
        PowerOn(row.config);
        EXPECT_EQ(
            TakeLog().find("VMCE: Unknown value \"crash\" for option "
                           "\"iospace.unimplemented\", using \"mce\".\n") != std::string::npos,
            std::string(row.config).find("crash") != std::string::npos);
        uint32_t data = 0;
        VMCE_UnimplementedPort("a.cc", 7, 0x330, 2, 2, row.direction, &data);
        EXPECT_EQ(data, row.direction == IOSPACE_IN ? UINT32_MAX : 0);
        EXPECT_EQ(suspended, row.suspended);
        EXPECT_EQ(raised.size(), row.status != 0);
        EXPECT_EQ(State(0).queueCount, row.status != 0);
        EXPECT_EQ(State(0).queue[0].status, row.status);
        if (row.status != 0) {
            EXPECT_EQ(State(0).queue[0].address, 0x330u);
            EXPECT_TRUE(Save(0) && Restore(1));  // what we report is valid
        }
    }
    PowerOn("mce.enable = TRUE\niospace.unimplemented = panic\n");
    EXPECT_DEATH(VMCE_UnimplementedPort("a.cc", 7, 0x330, 1, 1, IOSPACE_OUT, nullptr),
                 "NOT_IMPLEMENTED a.cc:7");
}

TEST_F(VMCE, AFullQueueDropsTheEvent) {
    PowerOn(kOn);
    for (uint64_t i = 0; i < 5; i++) {
        VMCE_QueueEvent({.status = i});
    }
    EXPECT_EQ(State(0).queueCount, 4u);
    EXPECT_EQ(State(0).queue[3].status, 3u);
    EXPECT_EQ(raised.size(), 5u);
}

TEST_F(VMCE, TheRegistersFitTheMachine) {
    PowerOn("mce.enable = TRUE\nvmce.exposeCMCI = FALSE\n");
    EXPECT_EQ(State(1).mcgCap, 0x508u);
    EXPECT_EQ(State(1).hasCMCIVector, 1);
    PowerOn("mce.enable = TRUE\nvmce.exposeCMCI = FALSE\n", 0x50014);
    EXPECT_EQ(State(1).mcgCap, 0x108u);
    EXPECT_STREQ(VMCE_SelectModule(), "vmce-vmce");

    Device* device = Device_Lookup("VMCEUser");
    device->ops->reset(device);
    EXPECT_EQ(State(1).mcgCap, 0x108u);
    guest.leaves.clear();
    device->ops->reset(device);
    EXPECT_EQ(State(1).mcgCap, 0u);
    EXPECT_EQ(*SharedArea_GetPerVM<uint8_t>("vmceEnabled"), 0);
    EXPECT_THAT(TakeLog(), HasSubstr("VMCE: Disabling VMCE because MCA is disabled in the guest"));

    PowerOn("mce.enable = FALSE\nvmce.exposeCMCI = TRUE\n");
    EXPECT_EQ(*SharedArea_GetPerVM<uint8_t>("vmceExposeCMCI"), 1);
    EXPECT_STREQ(VMCE_SelectModule(), "vmce-none");
}

TEST_F(VMCE, OnlyAKnownStateIsRestored) {
    PowerOn(kOn);
    State(0).mcgCtl = 0x33;
    State(0).banks[7].misc = 0x44;
    State(0).ctl2[7] = 0x55;
    VMCE_QueueEvent({.status = 0xA400000000000000, .address = 1, .mcgStatus = 5});
    ASSERT_TRUE(Save(0));
    const auto saved = checkpoint;
    State(0) = {};
    ASSERT_TRUE(Restore(0));
    EXPECT_EQ(State(0).mcgCap, 0x508u);
    EXPECT_EQ(State(0).mcgCtl, 0x33u);
    EXPECT_EQ(State(0).banks[7].misc, 0x44u);
    EXPECT_EQ(State(0).ctl2[7], 0x55u);
    EXPECT_EQ(State(0).queueCount, 1u);

    raised.clear();
    EXPECT_EQ(checkpoint.Sync("VMCEUser", CHECKPOINT_MODE_RESTORE_SYNC), CHECKPOINT_DONE);
    EXPECT_THAT(raised, ElementsAre(0));

    const auto restoreWith = [&](const char* name, int index2, auto value) {
        checkpoint = saved;
        checkpoint.Set({name, 0, index2}, value);
        return Restore(0);
    };
    State(0).mcgCtl = 0x66;
    EXPECT_FALSE(restoreWith("MSR", 0x179, uint64_t{0x10A}));  // 10 banks
    EXPECT_FALSE(restoreWith("MSR", 0x179, uint64_t{0x008}));
    EXPECT_FALSE(restoreWith("MSR", 0x179, uint64_t{0x1108}));
    EXPECT_FALSE(restoreWith("VMCE.queueEntries", -1, uint32_t{5}));
    EXPECT_FALSE(restoreWith("VMCE.queue.status", 0, uint64_t{0x2400000000000000}));
    EXPECT_FALSE(restoreWith("VMCE.queue.misc", 0, uint64_t{1}));
    EXPECT_FALSE(restoreWith("VMCE.queue.bank", 0, uint8_t{8}));
    EXPECT_FALSE(restoreWith("VMCE.queue.mcgStatus", 0, uint8_t{0}));
    EXPECT_FALSE(restoreWith("VMCE.queue.controlBit", 0, uint8_t{64}));
    EXPECT_EQ(State(0).mcgCtl, 0x66u);  // nothing of them

    PowerOn("mce.enable = FALSE\n");
    EXPECT_TRUE(restoreWith("MSR", 0x179, uint64_t{0}));
    EXPECT_FALSE(restoreWith("MSR", 0x179, uint64_t{0x108}));
}

}  // namespace
