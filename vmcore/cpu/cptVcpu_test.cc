/*
 * Moves made-up register contents of virtual CPUs through a test checkpoint and looks at what
 * comes back. The functions near the top replace neighbouring modules, so a test picks the
 * processor, the form of the items and the chipset by setting a variable. The fixture builds a
 * machine on a fake shared area, in which Fill or the test places values. Save then writes the
 * group "cpu", the test clears memory or alters single items, and Restore has to bring the values
 * back, repair them or refuse. Start must come before values are placed, because it makes the
 * machine anew.
 */
#include "vmcore/cpu/cptVcpu.h"

#include <gmock/gmock.h>

#include <utility>

#include "lib/log/capturedLog.h"
#include "lib/user/msg.h"
#include "qev/calls/chipset.h"
#include "qev/checkpoint/testing/testCheckpoint.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/vm.h"
#include "vmcore/cpu/cpuid.h"
#include "vmcore/cpu/hvCaps.h"
#include "vmcore/cpu/hyperV.h"
#include "vmcore/cpu/msr.h"
#include "vmcore/cpu/perfCounters.h"
#include "vmcore/cpu/vcpuCheck.h"
#include "vmcore/monitorPageTables.h"
#include "vmcore/sharedState.h"
#include "vmcore/testing/fakeSharedArea.h"
#include "vmcore/vcpuProgress.h"
#include "vmmon/requests.h"

namespace {
// Returned for the host and for the guest alike, so the two can't differ in these tests.
CPUIDSet processor;
// True makes "virtualHW.atLeast9" hold, which selects blocks; false gives an item for each
// element.
bool blockForm;
uint32_t chipset;
uint8_t extraPage[4096];
}  // namespace

// These stand outside the unnamed namespace because they need external linkage: the code under
// test calls them by these names.
const CPUIDSet* CPUID_GetHost() { return &processor; }
const CPUIDSet* CPUID_GetGuest() { return &processor; }
bool HWVersionQEV_ConfigGetBool(const std::string& option) {
    return option == "virtualHW.atLeast9" && blockForm;
}
uint32_t Chipset_GetVersion() { return chipset; }
void* Monitor_GetVCPUExtraPage(int) { return extraPage; }
// Features with tests of their own.
bool HV_CheckVVTMSRs() { return true; }
bool VPMC_Checkpoint(CheckpointState*) { return true; }
bool HyperV_CheckpointVCPU(CheckpointState*, int) { return true; }
int32_t CPUID_Checkpoint(CheckpointState*) { return CHECKPOINT_DONE; }
// Finds nothing impossible, so the arbitrary values of Fill aren't turned down here.
const char* VCPUCheck_FindImpossible(const VCPUContext&, const VCPULapic&) { return nullptr; }
bool CPUID_SetCoresPerSocket(int) { return true; }
void CPUID_SetAltMovCR8(bool) {}
uint64_t MSR_BuildGuestMSRs() { return 0; }

namespace {

class CptVCPU : public testing::Test {
  protected:
    // Leaf 0xD says 7 in EAX for x87, SSE and AVX. The AVX component has 256 bytes at offset 576,
    // right behind the 512 bytes of the FXSAVE area and the 64 of the XSAVE header.
    void SetUp() override {
        // VT-x, x2APIC and XSAVE with AVX.
        processor = {.leaves = {{1, 0, {0, 0, 1 << 5 | 1 << 21 | 1 << 26, 0}},
                                {0xD, 0, {7, 0, 0, 0}},
                                {0xD, 2, {256, 576, 0, 0}}},
                     .vendor = CPUID_VENDOR_INTEL};
        chipset = 0;
        Start(1, true);
    }
    void TearDown() override { Stop(); }

    // May be called again within a test: the old machine is taken down first. The chipset isn't
    // touched, so a test sets it separately.
    void Start(int numVCPUs, bool blocks) {
        Stop();
        blockForm = blocks;
        theCurrentVM = new VM;
        theCurrentVM->numVCPUs = numVCPUs;
        fakeSharedArea::PowerOn(numVCPUs);
        for (int vcpu = 0; vcpu < numVCPUs; vcpu++) {
            // All ones is how VT-x reports that there is no current VMCS. The 0 of cleared memory
            // would read as an address.
            vcpuContextPtrs[vcpu]->currentVMCS = UINT64_MAX;
        }
        CptVCPU_RegisterGroups();
    }
    // Does nothing to the machine when there is none, as in the first SetUp. The groups are
    // unregistered while the machine still exists, and the pointer is null before the deletion
    // begins, so a second call finds nothing to delete.
    void Stop() {
        if (theCurrentVM != nullptr) {
            CptVCPU_UnregisterGroups();
            delete std::exchange(theCurrentVM, nullptr);
        }
        // Drops messages of the previous run, which would otherwise count in the next check of
        // Msg_HasPending.
        Msg_Reset(false);
    }
    int Save() { return checkpoint.Save("cpu"); }
    int Restore() { return checkpoint.Restore("cpu"); }

    TestCheckpoint checkpoint;
};

// Sets every field that survives, each to a value of its own.
void Fill(VCPUContext* context, VCPULapic* lapic, uint8_t* apic) {
    // Clears the padding too, because the context is later compared byte by byte. Fields that
    // aren't set below are expected back as 0.
    memset(context, 0, sizeof *context);
    // Counts up from here, so that two items that were swapped show up as different values.
    uint64_t next = 0x1122334455667701;
    const auto fill = [&](auto& field) {
        for (auto& element : field) {
            // Narrow elements keep the low bits: from 0x1122334455667701 a byte gets 0x01 and a
            // 16-bit selector 0x7701.
            element = static_cast<std::remove_reference_t<decltype(element)>>(next++);
        }
    };
    context->coresPerSocket = 1;
    // The two parts of the flags register: 0x200 is IF, and 0x847 is OF, ZF, PF and CF with bit 1,
    // which is fixed at 1.
    context->systemFlags = 0x200;
    context->arithmeticFlags = 0x847;
    context->instructionPointer = 0xffffffff80001234;
    fill(context->generalRegisters);
    fill(context->selectors);
    for (VCPUSegmentCache& cache : context->segments) {
        // The rights 0xc093 have the granularity bit, so the limit counts whole pages and must end
        // in fff.
        cache = {.base = next++, .limit = 0x12345fff, .rights = 0xc093, .reserved = {}};
    }
    // System segments need types of their own: 0x82 is a present LDT and 0x8b a present, busy TSS.
    // The limit 0x67 is the smallest for a TSS of 104 bytes.
    context->segments[VCPU_LDTR] = {.base = 0x1000, .limit = 0x77, .rights = 0x82, .reserved = {}};
    context->segments[VCPU_TR] = {.base = 0x2000, .limit = 0x67, .rights = 0x8b, .reserved = {}};
    fill(context->fxsave);
    fill(context->xsaveHeader);
    for (int i = 0; i < 256; i++) {
        // Stops at 256 bytes, the size that SetUp gives the AVX component; the rest stays 0.
        context->xsaveComponents[i] = static_cast<uint8_t>(next++);
    }
    context->cr0 = 0x80000011;
    context->cr2 = next++;
    context->cr3 = next++;
    context->cr4 = 0x20;
    context->cr8 = 3;
    fill(context->debugRegisters);
    context->gdtr = {.limit = 0x7f, .base = next++};
    context->idtr = {.limit = 0xfff, .base = next++};
    context->smbase = 0x30000;
    fill(context->pdptes);
    fill(context->perfCounters);
    fill(context->perfEventSelects);
    fill(context->mtrrFixed);
    fill(context->mtrrBases);
    fill(context->mtrrMasks);
    fill(context->syscallMSRs);
    fill(context->nestedControl);
    for (uint64_t VCPUContext::*field : {&VCPUContext::perfGlobalControl,
                                         &VCPUContext::perfGlobalStatus,
                                         &VCPUContext::perfFixedControl,
                                         &VCPUContext::debugControl,
                                         &VCPUContext::efer,
                                         &VCPUContext::kernelGSBase,
                                         &VCPUContext::mtrrCapabilities,
                                         &VCPUContext::mtrrDefaultType,
                                         &VCPUContext::sysenterCS,
                                         &VCPUContext::sysenterESP,
                                         &VCPUContext::sysenterEIP,
                                         &VCPUContext::tscAux,
                                         &VCPUContext::tscDeadline,
                                         &VCPUContext::boundsConfig,
                                         &VCPUContext::xcr0,
                                         &VCPUContext::miscMSR0,
                                         &VCPUContext::pat,
                                         &VCPUContext::specControl,
                                         &VCPUContext::decodeConfig,
                                         &VCPUContext::rootPage,
                                         &VCPUContext::nestedEventAddress,
                                         &VCPUContext::nestedPageTable}) {
        context->*field = next++;
    }
    context->vmCR = 9;
    // Negative, so that a loss of the sign would show.
    context->nestedTSCOffset = -5;
    context->nestedASID = 7;
    context->smiNestedState = 1;
    context->currentVMCS = UINT64_MAX;
    context->inSMM = 1;
    context->resumeBlocksNMI = 1;
    context->restrictsBackdoor = 1;
    context->fpuCS = 8;
    context->fpuDS = 16;
    context->fpuErrorFlags = 2;
    context->haltState = 1;
    context->blockedSignals = VCPU_SIGNAL_NMI | VCPU_SIGNAL_INIT;
    context->pendingSignals = VCPU_SIGNAL_NMI | VCPU_SIGNAL_SMI | VCPU_SIGNAL_VIRTUAL_TPR;
    context->holdOffInterrupts = 6;
    context->holdOffNMI = 4;
    context->holdOffSMI = 6;
    // These follow from other fields.
    context->segmentState = 0x88888888;
    // The rights 0xc093 above mean privilege level 0, so the low two bits of the CS selector are
    // cleared to agree.
    context->selectors[VCPU_CS] &= ~3u;
    context->sysenterSelector = static_cast<uint16_t>(context->sysenterCS & ~3ull);
    // The upper half of this register stays 0x11223344, as the counter never climbs that far.
    // SYSRET's selector is thus 0x1122 | 3 = 0x1123, and SYSCALL's 0x3344 with its low bits
    // already clear.
    context->sysretSelector = static_cast<uint16_t>(context->syscallMSRs[0] >> 48 | 3);
    context->syscallSelector = static_cast<uint16_t>(context->syscallMSRs[0] >> 32 & ~3ull);

    // Kept across the reset of the struct, as it isn't one of the values made up here.
    const uint32_t region = lapic->regionIndex;
    *lapic = {};
    lapic->regionIndex = region;
    lapic->basePage = 0xfee01;
    lapic->timerStart = 99;
    lapic->latchedESR = 4;
    lapic->externalINT = lapic->lintin1 = lapic->globalEnable = lapic->hardwareEnabled = 1;
    lapic->highestISRV = 0x31;
    lapic->highestIRRV = 0x52;
    lapic->priorityClass = 5;
    lapic->timerStartValid = lapic->timerPending = 1;
    for (int i = 0; i < 1024; i++) {
        // 7 is odd, so the pattern repeats only after 256 bytes. Byte 37, for example, is 259 cut
        // to 3.
        apic[i] = static_cast<uint8_t>(i * 7);
    }
    apic[APIC_VERSION] = 0x15;
    apic[APIC_TPR] = 0x30;  // CR8 is its upper half
}

TEST_F(CptVCPU, BringsEveryRegisterBack) {
    for (const bool blocks : {true, false}) {
        SCOPED_TRACE(blocks);
        // Uses the second of two virtual CPUs, so an item stored or read under index 0 by mistake
        // is noticed.
        Start(2, blocks);
        using Page = uint8_t[kApicPageSize];
        uint8_t* apic = *SharedArea_GetInterVCPU<Page>(1, "apicRegisters");
        Fill(vcpuContextPtrs[1], lapicPtrs[1], apic);
        vcpuTimesPtrs[1]->tscOffset = -77;
        VCPUProgress_SetCycles(1, 123456);
        const VCPUContext context = *vcpuContextPtrs[1];
        const VCPULapic lapic = *lapicPtrs[1];
        const std::vector<uint8_t> registers(apic, apic + 1024);

        ASSERT_EQ(Save(), CHECKPOINT_DONE);
        // Wipes what was saved, so that a field which the restore forgets can't pass with its old
        // value.
        memset(vcpuContextPtrs[1], 0, sizeof(VCPUContext));
        *lapicPtrs[1] = {};
        memset(apic, 0, kApicPageSize);
        vcpuTimesPtrs[1]->tscOffset = 0;
        VCPUProgress_SetCycles(1, 0);
        ASSERT_EQ(Restore(), CHECKPOINT_DONE) << Msg_PendingText();

        const auto* expected = reinterpret_cast<const uint8_t*>(&context);
        const auto* actual = reinterpret_cast<const uint8_t*>(vcpuContextPtrs[1]);
        // A loop instead of memcmp, so that a failure names the offset of the field. The
        // conversion to int prints numbers rather than characters.
        for (size_t i = 0; i < sizeof context; i++) {
            ASSERT_EQ(int{actual[i]}, int{expected[i]}) << "offset " << i;
        }
        EXPECT_EQ(memcmp(lapicPtrs[1], &lapic, sizeof lapic), 0);
        EXPECT_EQ(std::vector<uint8_t>(apic, apic + 1024), registers);
        EXPECT_EQ(vcpuTimesPtrs[1]->tscOffset, -77);
        EXPECT_EQ(VCPUProgress_GetCycles(1), 123456);
        // Bits 0 and 1, for the two virtual CPUs.
        EXPECT_EQ(kSharedCptVCPUs.Get()->words[0], 3);
        EXPECT_EQ(checkpoint.Has({"gpregs", 1}), blocks);
        EXPECT_EQ(checkpoint.Has({"eax", 1}), !blocks);
    }
}

// HLT is one byte long. A halted virtual CPU stands behind it at 0x1001, while "eip" holds 0x1000,
// the instruction itself.
TEST_F(CptVCPU, PointsAtTheHaltInstructionInTheOldItem) {
    Start(1, false);
    vcpuContextPtrs[0]->instructionPointer = 0x1001;
    vcpuContextPtrs[0]->haltState = 1;
    Save();
    EXPECT_EQ(checkpoint.Get<uint64_t>({"rip", 0}), 0x1001);
    EXPECT_EQ(checkpoint.Get<uint32_t>({"eip", 0}), 0x1000);

    // Without "rip" the restore has to fall back on "eip", and the guest stands at the HLT again.
    checkpoint.Erase({"rip", 0});
    ASSERT_EQ(Restore(), CHECKPOINT_DONE);
    EXPECT_EQ(vcpuContextPtrs[0]->instructionPointer, 0x1000);
}

// The list of segments holds the code segment as writable data: 0x9b without the code bit 8 is
// 0x93, stored shifted by 8 bits as 0x9300. "csRights" keeps the true 0x9b00, from which the
// restore must recover 0x9b.
TEST_F(CptVCPU, StoresRealModeCodeSegmentsForOldVersions) {
    VCPUContext* context = vcpuContextPtrs[0];
    context->selectors[VCPU_CS] = 0xf000;
    context->segments[VCPU_CS] = {.base = 0xf0000, .limit = 0xffff, .rights = 0x9b, .reserved = {}};
    Save();
    EXPECT_EQ(checkpoint.Get<uint32_t>({"csRights", 0}), 0x9b00);
    EXPECT_EQ(checkpoint.Get<uint32_t>({"S.rights", 0, VCPU_CS}), 0x9300);
    EXPECT_EQ(checkpoint.Get<uint32_t>({"selState", 0}) >> 4 & 0xf, 1);
    ASSERT_EQ(Restore(), CHECKPOINT_DONE);
    EXPECT_EQ(context->segments[VCPU_CS].rights, 0x9b);
    EXPECT_EQ(context->segments[VCPU_CS].limit, 0xffff);
}

// The rights 0xc013 are those of a flat, writable data segment without the present bit 0x80. The
// base 0x1000 planted in the checkpoint must give way to 0.
TEST_F(CptVCPU, MakesUnusableSegmentsLoadable) {
    Save();  // nothing is present
    checkpoint.Set({"S.base", 0, VCPU_ES}, uint32_t{0x1000});
    ASSERT_EQ(Restore(), CHECKPOINT_DONE);
    EXPECT_EQ(vcpuContextPtrs[0]->segments[VCPU_ES].rights, 0xc013);
    EXPECT_EQ(vcpuContextPtrs[0]->segments[VCPU_ES].limit, UINT32_MAX);
    EXPECT_EQ(vcpuContextPtrs[0]->segments[VCPU_ES].base, 0);
}

TEST_F(CptVCPU, KeepsTheVMCSThatTheMonitorCaches) {
    vcpuContextPtrs[0]->nestedGuest = 2;
    vcpuContextPtrs[0]->currentVMCS = 0x8000;
    // The last byte shows that the page is kept to its end.
    extraPage[4095] = 0x77;
    Save();
    extraPage[4095] = 0;
    ASSERT_EQ(Restore(), CHECKPOINT_DONE);
    EXPECT_EQ(extraPage[4095], 0x77);
}

// A checkpoint without "apic:extINT" counts as one without a local APIC. The page 0xfee00 is the
// architecture's default address 0xfee00000 shifted right by 12.
TEST_F(CptVCPU, DisablesLocalApicsThatTheCheckpointLacks) {
    lapicPtrs[0]->globalEnable = lapicPtrs[0]->hardwareEnabled = 1;
    Save();
    checkpoint.Erase({"apic:extINT", 0});
    ASSERT_EQ(Restore(), CHECKPOINT_DONE);
    EXPECT_EQ(lapicPtrs[0]->globalEnable, 0);
    EXPECT_EQ(lapicPtrs[0]->hardwareEnabled, 0);
    EXPECT_EQ(lapicPtrs[0]->basePage, 0xfee00);
}

// More virtual CPUs configured than stored needs the chipset's hot-add, fewer needs hot-remove.
// With 2 stored, 4 configured and hot-add, only the stored ones are marked as restored: 0x3.
TEST_F(CptVCPU, ComparesTheNumberOfVirtualCPUs) {
    struct Row {
        uint32_t stored;
        int configured;
        uint32_t chipset;
        uint64_t restored;  // set of virtual CPUs; 0: refused
    };
    const Row rows[] = {
        {2, 4, 0, 0},
        {2, 4, CHIPSET_VCPU_HOTADD, 0x3},
        {4, 2, CHIPSET_VCPU_HOTADD, 0},
        {4, 2, CHIPSET_VCPU_HOTREMOVE, 0x3},
        {0, 2, CHIPSET_VCPU_HOTADD, 0},
        {UINT32_MAX, 2, 0, 0},
    };
    for (const Row& row : rows) {
        SCOPED_TRACE(testing::Message() << row.stored << " in " << row.configured);
        Start(row.configured, true);
        chipset = row.chipset;
        Save();
        // Set after Save, which has just written the configured number.
        checkpoint.Set("cpu:numVCPUs", row.stored);
        *kSharedCptVCPUs.Get() = {};
        EXPECT_EQ(Restore(), row.restored == 0 ? CHECKPOINT_IO_ERROR : CHECKPOINT_DONE);
        EXPECT_EQ(kSharedCptVCPUs.Get()->words[0], row.restored);
        // A refusal must leave a message for the user, and a success must leave none.
        EXPECT_EQ(Msg_HasPending(), row.restored == 0);
    }
}

// Saves anew before each change, so that only the one item set afterwards is wrong. A host that
// can't serve the guest gives CHECKPOINT_IO_ERROR, contents that don't fit give CHECKPOINT_FAILED.
TEST_F(CptVCPU, RefusesWhatItCannotHold) {
    Save();
    checkpoint.Set({"NumVVTMSRs", 0}, uint32_t{19});
    EXPECT_EQ(Restore(), CHECKPOINT_IO_ERROR);
    EXPECT_THAT(Msg_TakeText(), testing::HasSubstr("VT-x/EPT"));

    Save();
    checkpoint.Set({"NumOtherMSRs", 0}, uint32_t{128});
    EXPECT_EQ(Restore(), CHECKPOINT_FAILED);

    Save();
    checkpoint.Set({"fpu:fxsave", 0}, false);
    EXPECT_EQ(Restore(), CHECKPOINT_FAILED);
    EXPECT_THAT(Msg_TakeText(), testing::HasSubstr("FXSAVE"));
}

TEST_F(CptVCPU, ReportsItemsThatCannotBeWritten) {
    // Lets the writing break off within the group rather than at its first item.
    checkpoint.FailAfter(20);
    EXPECT_EQ(checkpoint.Save("cpu"), CHECKPOINT_IO_ERROR);
}

}  // namespace
