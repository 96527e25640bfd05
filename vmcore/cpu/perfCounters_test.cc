// Hosts and guests, faked by their CPUID, and what is made of their performance counters.
#include "vmcore/cpu/perfCounters.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <map>
#include <string>
#include <vector>

#include "lib/config/configDB.h"
#include "lib/hwversion/guestOS.h"
#include "lib/log/capturedLog.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/user/msg.h"
#include "qev/checkpoint/testing/testCheckpoint.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/host/vmmonUser.h"
#include "qev/main/qev.h"
#include "qev/main/testing/modules.h"
#include "qev/main/vm.h"
#include "vmcore/cpu/cpuid.h"
#include "vmcore/cpu/hvCaps.h"
#include "vmcore/cpu/msr.h"
#include "vmcore/cpu/perfCountersShared.h"
#include "vmcore/testing/fakeSharedArea.h"
#include "vmcore/time/timeTracker.h"
#include "vmcore/userCalls.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// The fakes at the end of the file answer from these variables. A test changes them before it
// powers a module on.
CPUIDSet hostCPU;
CPUIDSet guestCPU;
uint64_t perfCapabilities;
VMMonPerfCtrs hostUses;
GuestOSId guestOS;

CPUIDSet Processor(CPUIDVendor vendor, uint32_t family, uint32_t model) {
    // Families above 0xf put the excess into bits 20 and up, and the model is split into two
    // nibbles. Family 0x17, model 0x31 gives 0x00830f10.
    const uint32_t version = (family > 0xf ? 0xf00 | (family - 0xf) << 20 : family << 8) |
                             (model & 0xf) << 4 | (model & 0xf0) << 12;
    CPUIDSet set = {.leaves = {{1, 0, {version, 0, 1u << 15, 0}}}, .vendor = vendor};
    if (vendor == CPUID_VENDOR_INTEL) {
        // Version 4: 4 general counters of 48 bits, 3 fixed ones of 48 bits.
        set.leaves.push_back({0xa, 0, {0x07300404, 0, 0, 0x603}});
    } else {
        // With this bit PMC_GetCounterCounts reports 6 general counters instead of 4.
        set.leaves.push_back({0x80000001, 0, {0, 0, 1u << 23, 0}});
    }
    return set;
}

class PerfCounters : public testing::Test {
  protected:
    void SetUp() override {
        // Host and guest start out equal. Tests that change the host alone thereby create a
        // difference between the two.
        hostCPU = guestCPU = Processor(CPUID_VENDOR_INTEL, 6, 85);
        perfCapabilities = 0x3000;
        hostUses = {};
        guestOS = GUEST_OS_UNKNOWN;
        ConfigDB_InitDictionaries(ConfigManagedVM::Yes);
        theCurrentVM = new VM;
        theCurrentVM->numVCPUs = 2;
        fakeSharedArea::PowerOn(2);
        capturedLog.clear();
        Msg_Reset(false);
    }
    void TearDown() override {
        // The module goes first, while the shared area, the machine and the configuration still
        // exist.
        PowerOffModule("MonPmc");
        // One test makes virtual CPU 1 the current one, which must not carry over to the next
        // test.
        QEV_SetCurrentVCPU(-1);
        fakeSharedArea::PowerOff();
        delete theCurrentVM;
        theCurrentVM = nullptr;
        Msg_Reset(false);
        ConfigDB_Exit();
    }
    static bool PowerOn() {
        // Runs the host's side first, then both rows of the guest's side. The first failure ends
        // the chain, and its result is what the tests see.
        return PowerOnModule("MonPmc") && PowerOnModule("VPMC") && PowerOnModule("VPMC", 1);
    }
    static std::vector<std::string> Messages() {
        std::vector<std::string> ids;
        // The identifiers keep the order in which the messages were posted, so tests can compare
        // whole lists.
        for (const MsgList_Message& message : Msg_TakeList().messages) {
            ids.push_back(message.id);
        }
        return ids;
    }
    // A reference into the shared area, so one taken before a further power-on shows the new
    // values too.
    static VPMCShared& Guest() { return *SharedArea_GetPerVM<VPMCShared>("vpmcShared"); }
};

TEST_F(PerfCounters, KnowsProcessors) {
    // Model 0x56 has event class 0 and still 4 counters, because the count comes from leaf 0xa and
    // not from the model. AMD's family 0x1a is outside the known ranges and gets no counters,
    // though its CPUID sets the bit for six.
    const struct {
        CPUIDVendor vendor;
        uint32_t family;
        uint32_t model;
        int eventClass;
        uint32_t numGeneral;
    } cases[] = {
        {CPUID_VENDOR_INTEL, 6, 85, 10, 4}, {CPUID_VENDOR_INTEL, 6, 0x56, 0, 4},
        {CPUID_VENDOR_AMD, 0x10, 2, 15, 6}, {CPUID_VENDOR_AMD, 0x15, 2, 23, 6},
        {CPUID_VENDOR_AMD, 0x15, 1, 20, 6}, {CPUID_VENDOR_AMD, 0x17, 0x31, 26, 6},
        {CPUID_VENDOR_AMD, 0x1a, 2, 0, 0},  {CPUID_VENDOR_HYGON, 0x18, 0, 26, 6},
    };
    for (const auto& row : cases) {
        const CPUIDSet cpu = Processor(row.vendor, row.family, row.model);
        EXPECT_EQ(VPMC_EventClass(&cpu), row.eventClass) << row.family << " " << row.model;
        EXPECT_EQ(PMC_GetCounterCounts(&cpu).general, row.numGeneral)
            << row.family << " " << row.model;
    }
}

TEST_F(PerfCounters, DescribesTheHostsRegisters) {
    // The host claims general counters 0 and 1. The settings then release general counter 1 and
    // claim fixed counter 2, which leaves 0x1 and 0x4. As one mask with the fixed counters from
    // bit 32 on, that is 0x400000001.
    hostUses.generalUnavailable = 0x3;
    ConfigDB_SetBool(false, "monPmc.gen1.biosUsed");
    ConfigDB_SetBool(true, "monPmc.fix2.biosUsed");
    capturedLog.clear();
    ASSERT_TRUE(PowerOnModule("MonPmc"));
    EXPECT_EQ(capturedLog,
              "MonPmc: ctrBase 0x4c1 selBase 0x186/1 PGC 1/1 SMM 1 drain 0 AMD 0\n"
              "MonPmc:   gen counters num: 4 width 48 write width 48\n"
              "MonPmc:   fix counters num: 3 width 48\n"
              "MonPmc:   unavailable counters: 0x400000001\n");

    capturedLog.clear();
    hostCPU = Processor(CPUID_VENDOR_AMD, 0x17, 1);
    // The description is made at power-on, so the module has to go through it again to notice the
    // other processor.
    PowerOffModule("MonPmc");
    ASSERT_TRUE(PowerOnModule("MonPmc"));
    // The 2 after the select base is the distance between neighbours: selects and counters
    // alternate, so the counters begin one above the selects.
    EXPECT_THAT(capturedLog, HasSubstr("ctrBase 0xc0010201 selBase 0xc0010200/2 PGC 0/0"));
}

struct Request {
    int32_t operation;
    // Goes both ways: the counter wanted, or -1 for any, and on return the counter given, or -1
    // for none.
    int32_t counter;
    uint8_t fixed;
    uint8_t success;
};

TEST_F(PerfCounters, LendsCountersToTheMonitor) {
    // The host keeps general counters 0 and 2 and fixed counter 0, so general 1 and 3 and fixed 1
    // and 2 are free at first.
    hostUses = {.generalUnavailable = 0x5, .fixedUnavailable = 0x1, .rest = {}};
    ASSERT_TRUE(PowerOnModule("MonPmc"));
    QEV_SetCurrentVCPU(1);
    constexpr int32_t kAllocate = 0;
    constexpr int32_t kRelease = 1;
    // The steps build on each other, and each row lists the masks held after it. A counter of the
    // host is refused when asked for by number, but a request for any falls back on it once no
    // other is free. After 3 and 1 are taken, -1 therefore yields 0, then 2, then nothing.
    const struct {
        int32_t operation;
        int32_t counter;
        bool fixed;
        int32_t given;
        uint32_t generalHeld;
        uint32_t fixedHeld;
    } steps[] = {
        {kAllocate, 0, false, -1, 0x0, 0x0},  // the host's
        {kAllocate, 3, false, 3, 0x8, 0x0},   {kAllocate, 1, true, 1, 0x8, 0x2},
        {kAllocate, 3, true, -1, 0x8, 0x2},  // there is none
        {kAllocate, 99, false, -1, 0x8, 0x2}, {kAllocate, -1, false, 1, 0xa, 0x2},
        {kAllocate, -1, false, 0, 0xb, 0x2},  // none is free: the host's
        {kAllocate, -1, false, 2, 0xf, 0x2},  {kAllocate, -1, false, -1, 0xf, 0x2},
        {kRelease, 3, false, 3, 0x7, 0x2},    {kRelease, 1, true, 1, 0x7, 0x0},
    };
    for (const auto& step : steps) {
        // A fresh block for every step, so that no result of the step before can pass for an
        // answer.
        UserCallBlock block = {};
        auto* request = block.As<Request>();
        *request = {step.operation, step.counter, step.fixed, 0};
        UserCall_GetEntry(USERCALL_PERF_COUNTER)->handler(&block);
        EXPECT_EQ(request->counter, step.given) << &step - steps;
        // `success` is checked for allocations alone; a release is judged by the masks.
        if (step.operation == kAllocate) {
            EXPECT_EQ(request->success, step.given >= 0) << &step - steps;
        }
        // Two variables with two copies each have to agree after every step.
        for (const char* name : {"monPmcMonRegs", "monPmcHstRegs"}) {
            for (const auto& held : SharedArea_GetPerVCPU<MonPmcRegs>(1, name)->held) {
                EXPECT_EQ(held.general, step.generalHeld) << &step - steps;
                EXPECT_EQ(held.fixed, step.fixedHeld) << &step - steps;
            }
            // Counters are held per virtual CPU, so requests of CPU 1 must leave CPU 0 without
            // any.
            EXPECT_EQ(SharedArea_GetPerVCPU<MonPmcRegs>(0, name)->held[0].general, 0u);
        }
    }
    EXPECT_THAT(capturedLog,
                HasSubstr("MonPmc: Out of counters; allocating a BIOS used counter.\n"));
}

TEST_F(PerfCounters, DescribesTheGuestsRegisters) {
    hostUses.generalUnavailable = 0x1;
    ConfigDB_SetBool(true, "vpmc.enable");
    ConfigDB_SetString("VCPU", "vpmc.freezeMode");
    // All 64 bits are set in two counters to show that power-on cuts them to the counters' width,
    // 48 bits.
    vcpuContextPtrs[1]->perfCounters[0] = ~uint64_t{0};
    vcpuContextPtrs[1]->perfCounters[10] = ~uint64_t{0};
    ASSERT_TRUE(PowerOn());
    const VPMCShared& guest = Guest();
    // The guest's processor has 4 general and 3 fixed counters, 0x70000000f. The host keeps
    // general counter 0, so bit 0 is missing here but not in `present`.
    EXPECT_EQ(guest.available, 0x70000000eu);
    EXPECT_EQ(guest.present, 0x70000000fu);
    EXPECT_EQ(guest.selectWritable, 0xfff7ffffu);
    // Four control bits for each of 3 fixed counters make 12 bits.
    EXPECT_EQ(guest.fixedControlBits, 0xfffu);
    EXPECT_EQ(guest.counterBase, 0xc1u);
    EXPECT_EQ(guest.fullWidthBase, 0x4c1u);
    EXPECT_EQ(guest.freezeMode, VPMC_FREEZE_VCPU_SWITCHED_OUT);
    EXPECT_EQ(guest.watchdogPMI, 1);
    EXPECT_EQ(vcpuContextPtrs[1]->perfCounters[0], 0xffffffffffffu);
    EXPECT_EQ(vcpuContextPtrs[1]->perfCounters[10], 0xffffffffffffu);
    EXPECT_EQ(vcpuContextPtrs[1]->perfGlobalStatus, uint64_t{1} << 60);

    ConfigDB_SetString("never", "vpmc.freezeMode");
    // The second row alone reads the mode again. An invalid word leads to a warning and a default,
    // not to a failure.
    ASSERT_TRUE(PowerOnModule("VPMC", 1));
    EXPECT_EQ(guest.freezeMode, VPMC_FREEZE_OUTSIDE_GUEST);
    EXPECT_THAT(capturedLog, HasSubstr("Warning: \"vpmc.freezeMode\" = \"never\" is invalid."));
}

TEST_F(PerfCounters, RefusesCountersWithReasons) {
    // Power-on succeeds when counters aren't enabled, and the guest has none.
    EXPECT_TRUE(PowerOn());  // without any
    EXPECT_EQ(Guest().available, 0u);

    ConfigDB_SetBool(true, "vpmc.enable");
    // From here on every condition fails at once, which shows that the check goes on after the
    // first reason.
    hostUses = {.generalUnavailable = ~0u, .fixedUnavailable = ~0u, .rest = {}};
    guestOS = GUEST_OS_WINNT;
    hostCPU = Processor(CPUID_VENDOR_INTEL, 6, 0x56);
    // Processor() appends leaf 0xa last, so back() is that leaf. The low byte lowers the version
    // from 4 to 2.
    hostCPU.leaves.back().regs.eax = 0x07300402;
    EXPECT_FALSE(PowerOn());
    EXPECT_THAT(Messages(), ElementsAre("msg.vpmc.winnt", "msg.vpmc.unsupported",
                                        "msg.vpmc.intelver3", "msg.vpmc.nocounters"));
}

TEST_F(PerfCounters, ChecksCheckpoints) {
    TestCheckpoint checkpoint;
    // The guest stays at model 85 while the host changes. An unknown host is accepted as long as
    // the saved mask is empty. Model 79 is refused even for a single counter, as it counts other
    // events. Mask 0x1f asks for a fifth general counter, and the host has four.
    const struct {
        const char* what;
        uint32_t hostModel;
        uint64_t saved;
        std::vector<std::string> reasons;
    } cases[] = {
        {"the same", 85, 0x70000000f, {}},
        {"no counters", 0x56, 0, {}},
        {"other events", 79, 0x1, {"msg.vpmc.incompatiblecpu"}},
        {"more counters", 85, 0x1f, {"msg.vpmc.unavailcounters"}},
    };
    for (const auto& row : cases) {
        hostCPU = Processor(CPUID_VENDOR_INTEL, 6, row.hostModel);
        // Must precede PowerOn, which is to run as part of a restore.
        const CheckpointModeScope restoring(CHECKPOINT_MODE_RESTORING);
        PowerOffModule("MonPmc");
        ASSERT_TRUE(PowerOn()) << row.what;
        checkpoint.Set("vpmcAvailCtrs", row.saved);
        EXPECT_EQ(checkpoint.Restore(VPMC_Checkpoint), row.reasons.empty()) << row.what;
        // The saved mask is taken over even where the restore is refused.
        EXPECT_EQ(Guest().available, row.saved) << row.what;
        EXPECT_EQ(Messages(), row.reasons) << row.what;
    }
    // A value that no power-on in this test produced, so the saved item must come from the shared
    // variable.
    Guest().available = 5;
    EXPECT_TRUE(checkpoint.Save(VPMC_Checkpoint));
    EXPECT_EQ(checkpoint.Get<uint64_t>("vpmcAvailCtrs"), 5u);
}

}  // namespace

const CPUIDSet* CPUID_GetHost() { return &hostCPU; }
const CPUIDSet* CPUID_GetGuest() { return &guestCPU; }
// The subleaf is ignored, which is enough while a set holds one entry for each leaf.
const CPUIDLeaf* CPUID_FindLeaf(const CPUIDSet* set, uint32_t leaf, uint32_t) {
    const auto found = std::ranges::find(set->leaves, leaf, &CPUIDLeaf::leaf);
    return found == set->leaves.end() ? nullptr : &*found;
}
bool MSR_ReadAllCPUs(uint32_t, std::span<uint64_t> values) {
    // All processors agree, so no test here covers hosts with differing capabilities.
    std::ranges::fill(values, perfCapabilities);
    return true;
}
// Every bit that is asked for reads as set, whatever the register.
uint64_t MSR_GetHost(uint32_t) { return ~uint64_t{0}; }
bool HV_HostEnabled() { return true; }
bool VMMon_GetUnavailablePerfCtrs(VMMonPerfCtrs* counters) {
    *counters = hostUses;
    return true;
}
bool HWVersionQEV_ConfigGetBool(const std::string&) { return true; }
void TimeTracker_InitClient(TimeTrackerClient*, const char*, int64_t, uint64_t) {}
GuestOSId GuestOS_GetId() { return guestOS; }
