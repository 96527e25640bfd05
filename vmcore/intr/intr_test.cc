// Interrupt lines and sources, with the test in the place of the monitor and of the IOMMU.
#include "vmcore/intr/intr.h"

#include <optional>
#include <tuple>

#include "lib/moduleTable/moduleRows.h"
#include "qev/calls/chipset.h"
#include "qev/checkpoint/testing/testCheckpoint.h"
#include "qev/main/qev.h"
#include "qev/main/testing/machineTest.h"
#include "qev/main/testing/modules.h"
#include "vmcore/cpu/cpuid.h"
#include "vmcore/intr/intrShared.h"
#include "vmcore/intr/intrSource.h"
#include "vmcore/memory/physMem.h"
#include "vmcore/memory/viommu.h"
#include "vmcore/monitorAction.h"
#include "vmcore/monitorActionShared.h"
#include "vmcore/st.h"
#include "vmcore/testing/fakeSharedArea.h"
#include "vmcore/userCalls.h"
#include "vmmon/requests.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

struct Message {
    int vcpu;
    MonitorActionMsg msg;
};
std::vector<Message> messages;
int raised;
bool restricted;
uint32_t regions;
std::vector<uint64_t> mapped;  // first pages
std::string reported;          // by MonitorAction_Dump
CPUIDSet guest;
VCPUSet smiTargets;

// Of the IOMMU: what remappable messages become, if they aren't blocked.
std::optional<std::pair<uint32_t, uint32_t>> remapped;
bool allowsCompatible;

}  // namespace

void MonitorAction_EnqueueMsg(const MonitorActionMsg& msg, int vcpu) {
    messages.push_back({vcpu, msg});
}
void MonitorAction_Raise(uint32_t action, int) { raised += action == MONITOR_ACTION_INTR; }
bool MonitorAction_IsAddRestricted() { return restricted; }
void MonitorAction_Dump(int bugNr) { reported += std::to_string(bugNr); }
uint32_t PhysMem_CreateMMIORegion(uint64_t, uint32_t, const char*, uint32_t, uint32_t, void*) {
    return regions++;
}
uint32_t PhysMem_MapRegion(uint32_t, uint64_t firstGPPN, uint32_t) {
    mapped.push_back(firstGPPN);
    return static_cast<uint32_t>(mapped.size() - 1);
}
void PhysMem_UnmapRegion(uint32_t mapping) { mapped[mapping] = 0; }
const CPUIDSet* CPUID_GetGuest() { return &guest; }
void VCPUHotPlug_SetSMISet(const VCPUSet& vcpus) { smiTargets = vcpus; }

namespace {

class Intr : public machineTest::Machine {
  protected:
    void SetUp() override {
        Machine::SetUp();
        viommuOps.isRemappableMSI = [](uint64_t address) { return (address & 0x10) != 0; };
        viommuOps.remapMSI = [](IntrSource*, uint64_t* address, uint32_t* data, bool) {
            if (remapped) {
                std::tie(*address, *data) = *remapped;
            }
            return remapped.has_value();
        };
        viommuOps.allowsCompatibilityMSI = [](uint32_t) { return allowsCompatible; };
        regions = 70;
        restricted = false;
        allowsCompatible = true;
        remapped = {};
        reported.clear();
        guest = {};
        StartMachine(2);
        ASSERT_TRUE(PowerOnModule("ST"));
        ASSERT_TRUE(PowerOnModule("Intr"));
        Forget();
    }
    void TearDown() override {
        Machine::TearDown();
        MX_Teardown();
        fakeSharedArea::PowerOff();
        mapped.clear();
    }

    static void StartMachine(int numVCPUs) {
        fakeSharedArea::PowerOn(numVCPUs);
        theCurrentVM->numVCPUs = numVCPUs;
        theCurrentVM->runState = VM_RUNNING;
        MX_Setup();
    }
    static void Forget() {
        messages.clear();
        raised = 0;
    }
    static uint32_t Count(uint32_t line) {
        return static_cast<uint32_t*>(SharedArea_GetPerVM("irqRefCounts", 128))[line];
    }
    static uint8_t* Inputs() {
        return static_cast<uint8_t*>(SharedArea_GetPerVM("IRQToPICLine", 32));
    }
    static MonitorActionShared& Actions(int vcpu) { return *kSharedActions.Get(vcpu); }
    // Destination, data and whether it is native, of the only message.
    static std::tuple<uint32_t, uint32_t, int> TakeMSI(MonitorMsgKind kind = MONITOR_MSG_MSI) {
        if (messages.size() != 1 || messages[0].msg.Kind() != kind) {
            ADD_FAILURE() << messages.size() << " messages";
            return {};
        }
        const auto msg = messages[0].msg.As<IntrMSIMsg>();
        messages.clear();
        return {msg.destination, msg.data, msg.native};
    }
};

TEST_F(Intr, OnlyTheFirstAndTheLastOfALineMatter) {
    uint32_t a;
    uint32_t b;
    Intr_InitLine(&a);
    Intr_InitLine(&b);
    const struct {
        uint32_t* level;
        bool asserted;
        bool changes;
        int raised;
        uint32_t count;
    } kSteps[] = {
        {&a, true, true, 1, 1},  {&a, true, false, 0, 1}, {&b, true, true, 0, 2},
        {&a, false, true, 0, 1}, {&b, false, true, 1, 0}, {&b, false, false, 0, 0},
    };
    for (const auto& step : kSteps) {
        SCOPED_TRACE(&step - kSteps);
        Forget();
        EXPECT_EQ(Intr_SetLevel(5, step.level, step.asserted), step.changes);
        EXPECT_EQ(raised, step.raised);
        EXPECT_EQ(Count(5), step.count);
    }
    EXPECT_EQ(Actions(0).lineChanges, 1u << 5);
    EXPECT_TRUE(Intr_SetLevel(kIntrNoLine, &a, true));
    EXPECT_EQ(a, 1u);

    QEV_SetCurrentVCPU(1);
    Intr_PostEdge(3);
    QEV_SetCurrentVCPU(-1);
    EXPECT_EQ(Actions(1).lineEdges, 1u << 3);
}

TEST_F(Intr, NothingMayChangeWhileTheMachineIsSaved) {
    uint32_t level = 0;
    {
        const CheckpointModeScope saving(CHECKPOINT_MODE_SAVING);
        Intr_SetLevel(5, &level, true);
        EXPECT_EQ(reported, "10871");
    }
    restricted = true;
    IntrSource source;
    IntrSource_Init(&source, 9, 0);
    IntrSource_Set(&source, 1);
    EXPECT_EQ(reported, "1087110871");
    theCurrentVM->runState = VM_STOPPED;
    IntrSource_Detach(&source);
    Intr_Lower(5, &level);
    EXPECT_EQ(reported, "1087110871");
}

TEST_F(Intr, AssertedLinesMoveWithTheirRoute) {
    uint32_t level = 0;
    Intr_SetPCIRoute(17, 10);
    Intr_SetLevel(17, &level, true);
    EXPECT_THAT(messages, IsEmpty());
    Intr_SetPCIRoute(17, 11);
    Intr_SetPCIRoute(17, kIntrNoPICInput);
    std::vector<std::vector<int>> moves;
    for (const Message& message : messages) {
        const auto msg = message.msg.As<IntrRouteMsg>();
        moves.push_back({msg.line, msg.input, msg.level});
    }
    EXPECT_THAT(
        moves, ElementsAre(ElementsAre(17, 10, 0), ElementsAre(17, 11, 1), ElementsAre(17, 11, 0)));
}

TEST_F(Intr, MessagesAreDeliveredAsTheGuestProgramsThem) {
    const struct {
        uint64_t address;
        uint32_t data;
        MonitorMsgKind kind;  // MONITOR_MSG_A20: none
        uint32_t destination;
        uint32_t sent;
        const char* logged;
    } kCases[] = {
        {0xFEE05000, 0x41, MONITOR_MSG_MSI, 0x05000000, 0x41, ""},
        {0xFEE05000, 0xFFFF4041, MONITOR_MSG_MSI, 0x05000000, 0x4041, ""},
        {0xFEE0500C, 0x41, MONITOR_MSG_MSI, 0x05000000, 0x941, ""},  // lowest priority, logical
        {0xFEE05000, 0x441, MONITOR_MSG_MSI_SPECIAL, 0x05000000, 0x441,
         "MSI: Invalid DM in MSI addr FEE05000 data 00000441"},
        {0xFEE05008, 0x741, MONITOR_MSG_MSI, 0x05000000, 0x741,
         "MSI: Invalid RH/DM in MSI addr FEE05008 data 00000741"},
        {0xFED00000, 0x41, MONITOR_MSG_A20, 0, 0, ""},
        {0xFEF00000, 0x41, MONITOR_MSG_A20, 0, 0, ""},
        {0x1FEE05000, 0x41, MONITOR_MSG_A20, 0, 0, ""},
    };
    for (const auto& row : kCases) {
        SCOPED_TRACE(&row - kCases);
        IntrSource source;
        IntrSource_Init(&source, kIntrNoLine, 0x18);
        TakeLog();
        IntrSource_SetMSI(&source, row.address, row.data, false);
        EXPECT_THAT(TakeLog(), HasSubstr(row.logged));
        IntrSource_Set(&source, 1);
        if (row.kind == MONITOR_MSG_A20) {
            EXPECT_THAT(messages, IsEmpty());
            continue;
        }
        EXPECT_EQ(TakeMSI(row.kind), std::tuple(row.destination, row.sent, 1));
        IntrSource_Set(&source, 5);  // another edge
        EXPECT_EQ(TakeMSI(row.kind), std::tuple(row.destination, row.sent, 1));
        IntrSource_Set(&source, 0);
        EXPECT_THAT(messages, IsEmpty());
        allowsCompatible = false;
        IntrSource_Set(&source, 1);
        EXPECT_THAT(messages, IsEmpty());
        IntrSource_Set(&source, 0);
        IntrSource_SetFromIOMMU(&source, 1);
        TakeMSI(row.kind);
        allowsCompatible = true;
    }
}

TEST_F(Intr, TheIOMMURemapsMessages) {
    static int hinted;
    Intr_RegisterHintCallbacks(
        130, 2, [](void*, int slot) { hinted = slot; }, nullptr);
    IntrSource source;
    IntrSource_Init(&source, kIntrNoLine, 0x18);
    source.hintSlot = 131;
    IntrSource_SetMSI(&source, 0xFEE00010, 0, false);
    IntrSource_Set(&source, 1);
    EXPECT_THAT(messages, IsEmpty());  // blocked
    IntrSource_Set(&source, 0);

    auto* hints = SharedArea_GetPerVM<IntrVCPUHints>("intrVcpuHints");
    hints->x2APIC = 1;
    remapped = {0x20008, 0x851};
    IntrSource_Set(&source, 1);
    EXPECT_EQ(TakeMSI(), std::tuple(0x20008u, 0x851u, 0));
    EXPECT_EQ(hinted, 131);
    EXPECT_EQ(hints->targets[131 - 128], 2u * 16 + 3);

    Intr_UnregisterHintCallbacks(131, 1);
    hinted = 0;
    remapped = {0x20018, 0x851};
    IntrSource_Set(&source, 5);
    EXPECT_EQ(hints->targets[131 - 128], kIntrManyTargets);
    UserCallBlock block = {};
    for (int slot : {131, 130}) {
        EXPECT_EQ(hinted, 0);
        *block.As<int32_t>() = slot;
        UserCall_GetEntry(USERCALL_INTR_HINT)->handler(&block);
    }
    EXPECT_EQ(hinted, 130);
}

TEST_F(Intr, AMaskedSourceDeliversOnceItIsUnmasked) {
    IntrSource source;
    IntrSource_Init(&source, 10, 0);
    IntrSource_SetINTxMasked(&source, true);
    IntrSource_Set(&source, 1);
    EXPECT_TRUE(IntrSource_IsPending(&source));
    EXPECT_EQ(Count(10), 0u);
    IntrSource_SetINTxMasked(&source, false);
    EXPECT_EQ(Count(10), 1u);
    EXPECT_FALSE(IntrSource_IsPending(&source));

    // The line is free as soon as the guest uses messages.
    IntrSource_SetMSI(&source, 0xFEE00000, 0x30, true);
    EXPECT_EQ(Count(10), 0u);
    EXPECT_EQ(IntrSource_GetINTxLevel(&source), 0u);
    IntrSource_Set(&source, 0);
    IntrSource_Set(&source, 1);
    IntrSource_SetINTxMasked(&source, false);  // means another kind
    EXPECT_THAT(messages, IsEmpty());
    IntrSource_SetMSIMasked(&source, false);
    TakeMSI();
    IntrSource_SetMSIMasked(&source, true);
    IntrSource_SetMSIMasked(&source, false);
    EXPECT_THAT(messages, IsEmpty());

    IntrSource_SetINTx(&source, false);
    EXPECT_EQ(Count(10), 1u);
    IntrSource_Detach(&source);
    EXPECT_EQ(Count(10), 0u);

    IntrSource_Init(&source, kIntrNoLine, 0);
    IntrSource_SetINTx(&source, false);
    EXPECT_EQ(source.mode, INTR_SOURCE_NONE);
}

TEST_F(Intr, SignalsReachTheirProcessors) {
    QEV_SetCurrentVCPU(1);
    Intr_SendSMI({{3}});
    QEV_SetCurrentVCPU(-1);
    EXPECT_EQ(smiTargets.words[0], 3u);
    EXPECT_EQ(vcpuContextPtrs[1]->pendingSignals, 4);
    Intr_SendNMI(1);
    ASSERT_EQ(messages.size(), 2u);
    EXPECT_EQ(messages[0].vcpu, 0);
    EXPECT_EQ(messages[0].msg.As<IntrSignalMsg>().signal, 0x200u);
    EXPECT_EQ(messages[0].msg.As<IntrSignalMsg>().sender, 1);
    EXPECT_EQ(messages[1].vcpu, 1);
    EXPECT_EQ(messages[1].msg.As<IntrSignalMsg>().signal, 0x400u);
    lapicPtrs[0]->blocksSMI = 1;
    EXPECT_EQ(Intr_FilterVCPUSet({{3}}).words[0], 2u);
}

TEST_F(Intr, AMachineIsRestored) {
    uint32_t level = 0;
    IntrSource source;
    IntrSource_Init(&source, 18, 0);
    Intr_SetPCIRoute(18, 11);
    Intr_SetLevel(11, &level, true);
    IntrSource_Set(&source, 1);
    auto* pics = static_cast<PICShared*>(SharedArea_GetPerVM("pics", 80));
    auto* ioapic = kSharedIOAPIC.Get();
    pics[1].imr = 0x5A;
    ioapic->redirection[3] = 0x10031;
    ioapic->redirection[4] = 0x32;
    ioapic->redirection[5] = 0x32;
    TestCheckpoint checkpoint;
    EXPECT_EQ(checkpoint.Save("pic"), CHECKPOINT_DONE);
    const auto moveLine = [&](const char* item) {
        return [&level, item](CheckpointState* state) {
            Intr_CheckpointLine(state, 11, item, &level);
            return true;
        };
    };
    TestCheckpoint ofDevice;
    ofDevice.Save(moveLine("levelState"));

    StartMachine(2);
    const CheckpointModeScope restoring(CHECKPOINT_MODE_RESTORING);
    ASSERT_TRUE(PowerOnModule("Intr"));
    Forget();
    pics = static_cast<PICShared*>(SharedArea_GetPerVM("pics", 80));
    EXPECT_EQ(checkpoint.Restore("pic"), CHECKPOINT_DONE);
    EXPECT_EQ(pics[1].imr, 0x5A);
    EXPECT_EQ(Inputs()[18], 11);
    auto* pins = static_cast<uint8_t*>(SharedArea_GetPerVM("ioapicVectorMap", 256));
    EXPECT_THAT(std::vector(pins + 0x30, pins + 0x33), ElementsAre(255, 3, 254));
    ofDevice.Restore(moveLine("levelState"));
    IntrSource_Init(&source, 18, 0);
    IntrSource_Restore(&source, 1, false);
    EXPECT_EQ(Count(11), 1u);
    EXPECT_EQ(Count(18), 1u);
    EXPECT_EQ(static_cast<uint8_t*>(SharedArea_GetPerVM("intrRouterRefCounts", 16))[11], 2);
    EXPECT_EQ(raised, 0);
    level = 1;
    ofDevice.Restore(moveLine("missing"));
    EXPECT_EQ(level, 0u);

    // A route is an index.
    checkpoint.Bytes("IRQToPICLine")[20] = 16;
    EXPECT_EQ(checkpoint.Restore("pic"), CHECKPOINT_FAILED);
    EXPECT_EQ(Inputs()[20], kIntrNoPICInput);

    // Of a machine without an I/O APIC.
    checkpoint.Erase("IRQToPICLine");
    checkpoint.Erase("IOAPIC_lineState");
    kSharedIOAPIC.Get()->id = 7;
    EXPECT_EQ(checkpoint.Restore("pic"), CHECKPOINT_DONE);
    EXPECT_EQ(kSharedIOAPIC.Get()->id, 7u);
}

TEST_F(Intr, TheAPICsFitTheProcessors) {
    Configure("apic.xapic.enable = FALSE\n");
    StartMachine(9);
    EXPECT_FALSE(PowerOnModule("Intr"));
    EXPECT_THAT(TakePosted(), ElementsAre("msg.monitorControl.smp.needXAPIC"));

    Configure("apic.xapic.enable = TRUE\nmce.enable = FALSE\n");
    EXPECT_TRUE(PowerOnModule("Intr"));
    const auto* state = kSharedApicVersion.Get();
    EXPECT_EQ(state->version, 0x50014u);
    guest.leaves = {{1, 0, {0, 0, 1u << 21, 0}}};
    EXPECT_TRUE(PowerOnModule("APICVersionLate"));
    EXPECT_EQ(state->version, 0x50015u);
    EXPECT_EQ(*SharedArea_GetPerVM<uint32_t>("apicTimerModeRsvd"), 0x40000u);
}

TEST_F(Intr, TheGuestMayMoveTheIOAPIC) {
    EXPECT_THAT(mapped, ElementsAre(0xFEC00));
    kSharedIOAPIC.Get()->base = 0xFEC01000;
    Device* device = Device_Lookup("pic");
    device->ops->reset(device);
    EXPECT_THAT(mapped, ElementsAre(0, 0xFEC01));
}

TEST_F(Intr, FunctionsRunLaterOnAVirtualCPU) {
    static uint32_t got;
    const uint8_t index =
        ST_RegisterCallback([](const void* payload) { memcpy(&got, payload, sizeof got); });
    EXPECT_EQ(index, 1);
    const uint32_t page = 0xC0000;
    ST_Post(index, &page, sizeof page, 7);
    ASSERT_EQ(messages.size(), 1u);
    EXPECT_EQ(messages[0].msg.kindWord, 0x8010u);
    const auto msg = messages[0].msg.As<ChannelMsg>();
    EXPECT_EQ(msg.argument, 7);

    UserCallBlock block = {};
    memcpy(reinterpret_cast<uint8_t*>(&block) + 24, msg.payload, 32);
    reinterpret_cast<uint8_t*>(&block)[56] = static_cast<uint8_t>(msg.channel);
    UserCall_GetEntry(USERCALL_ST_CALLBACK)->handler(&block);
    EXPECT_EQ(got, page);
}

}  // namespace
