// Hosts with and without virtualization, faked by their CPUID and registers.
#include "vmcore/cpu/hvCaps.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <fstream>
#include <map>
#include <set>
#include <sstream>
#include <string>
#include <vector>

#include "lib/config/configDB.h"
#include "lib/log/capturedLog.h"
#include "lib/misc/testing/testDirectory.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/productState/productState.h"
#include "lib/user/msg.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/host/ptsc.h"
#include "qev/main/host/vmmonUser.h"
#include "qev/main/testing/modules.h"
#include "qev/main/vm.h"
#include "vmcore/cpu/cpuid.h"
#include "vmcore/cpu/hvCapsInt.h"
#include "vmcore/cpu/msr.h"
#include "vmcore/memory/mem.h"
#include "vmcore/memory/ovhdMem.h"
#include "vmcore/monitorControl.h"
#include "vmcore/monitorPageTables.h"
#include "vmcore/sharedState.h"
#include "vmcore/testing/fakeSharedArea.h"

using testing::HasSubstr;

namespace {

// The faked machine that all tests share. The functions at the end of the file answer from it in
// place of the real ones, and SetUp resets it, so a test changes the host by writing here before
// it calls the code.
struct {
    CPUIDSet host;
    CPUIDSet guest;
    std::map<uint32_t, uint64_t> msrs;
    std::map<uint32_t, uint64_t> guestMSRs;
    // What the code under test reads. UseMSRs rebuilds it from `msrs`, so changing the map alone
    // has no effect.
    MSRCache cache;
    uint64_t microcode;
    std::set<int> flags;
    std::map<int, std::vector<uint8_t>> memory;  // by category
    // Mapping memory of this category fails. The 0 that SetUp leaves affects no category but 0.
    int failingCategory;
} host;

// Model 0x3e is split into the digits 3 and e. The stepping digit is 0, so that the tests can OR
// one in.
constexpr uint32_t kFamily6Model62 = 0x306e0;
// The base family 0xf and the extended family 8 add up to 0x17.
constexpr uint32_t kFamily17 = 0x800f00;

CPUIDSet Set(CPUIDVendor vendor, std::vector<CPUIDLeaf> leaves) {
    return {.leaves = std::move(leaves), .vendor = vendor};
}

// Bit 5 of ECX in leaf 1 is VT-x. The 39 in leaf 0x80000008 is the number of physical address
// bits.
CPUIDSet Intel(uint32_t version = 0x50650, bool vtx = true) {
    return Set(CPUID_VENDOR_INTEL, {{1, 0, {version, 0, vtx ? 1u << 5 : 0, 0}},
                                    {0x80000001, 0, {0, 0, 0, 1u << 27}},
                                    {0x80000008, 0, {39, 0, 0, 0}}});
}
// The highest leaf, 0x8000001f, lets DiagnoseAMD go on to leaf 0x8000000a, which holds the
// revision, the number of ASIDs and the feature bits. Bit 2 of ECX in leaf 0x80000001 is AMD-V.
CPUIDSet AMD(uint32_t version = kFamily17, uint32_t features = 0x4cff, uint32_t revision = 1,
             CPUIDVendor vendor = CPUID_VENDOR_AMD) {
    return Set(vendor, {{1, 0, {version, 0, 0, 0}},
                        {0x80000000, 0, {0x8000001f, 0, 0, 0}},
                        {0x80000001, 0, {0, 0, 1u << 2, 1u << 27}},
                        {0x80000008, 0, {48, 0, 0, 0}},
                        {0x8000000a, 0, {revision, 32768, 0, features}}});
}

// A processor with all that the monitor needs.
const std::map<uint32_t, uint64_t> kGoodVTx = {
    {kMSRFeatureControl, 0x5},
    {kMSRVMXBasic, 0x00d8100000000001},
    {kMSRVMXExitControls, 0x01ffffff00036dff},
    {kMSRVMXEntryControls, 0x0003ffff000011ff},
    {kMSRVMXSecondary, 0x025fffff00000000},
    {kMSRVMXEPTCaps, 0x00000f0106734141},
    {kMSRVMXTruePinBased, 0x000000ff00000016},
    {kMSRVMXTruePrimary, 0xfff9fffe04006172},
    {kMSRVMXTrueExit, 0x01ffffff00036dfb},
    {kMSRVMXTrueEntry, 0x0003ffff000011fb},
};

// Gives each test a powered-on shared area, two virtual processors and an Intel host that lacks
// nothing. A test for AMD calls UseAMD before it powers on a module.
class HVCaps : public testing::Test {
  protected:
    void SetUp() override {
        host = {};
        // The guest has 42 address bits against the host's 39, so that the capabilities show what
        // happens when it has more.
        host.guest = Set(CPUID_VENDOR_INTEL, {{0x80000008, 0, {42, 0, 0, 0}}});
        // The revision is in the upper half, as in the processor's own microcode register.
        host.microcode = uint64_t{0x500} << 32;
        // A global that ScalesTheTSC changes; without the reset, the change would reach later
        // tests.
        ptscInfo = {};
        ConfigDB_InitDictionaries(ConfigManagedVM::Yes);
        theCurrentVM = new VM;
        theCurrentVM->numVCPUs = 2;
        // The number has to match numVCPUs, as some shared variables exist once per virtual
        // processor.
        fakeSharedArea::PowerOn(2);
        capturedLog.clear();
        UseIntel(kGoodVTx);
    }
    void TearDown() override {
        fakeSharedArea::PowerOff();
        delete theCurrentVM;
        theCurrentVM = nullptr;
        Msg_Reset(false);
        ConfigDB_Exit();
    }
    static void UseMSRs(const std::map<uint32_t, uint64_t>& msrs) {
        host.msrs = msrs;
        // The list for VT-x doesn't serve AMD, whose diagnosis reads kMSRVMCR, so that register is
        // added.
        std::vector<uint32_t> list = {kMSRVMCR};
        const auto vt = MSRCache_GetVTList();
        list.insert(list.end(), vt.begin(), vt.end());
        // A new cache each time, so no value from an earlier host stays behind.
        host.cache = MSRCache_Create(1, list);
        for (const auto& [msr, value] : msrs) {
            MSRCache_Set(&host.cache, msr, 0, value);
        }
    }
    static void UseIntel(const std::map<uint32_t, uint64_t>& msrs) {
        host.host = Intel();
        UseMSRs(msrs);
    }
    static void UseAMD() {
        host.host = AMD();
        UseMSRs({});
    }
    static uint32_t Capabilities() { return *kSharedHVCapabilities.Get(); }
};

TEST_F(HVCaps, ExplainsWhatTheHostLacks) {
    // Takes the map by value, so each row changes its own copy and kGoodVTx stays as it is.
    auto with = [](std::map<uint32_t, uint64_t> msrs, uint32_t msr, uint64_t value) {
        msrs[msr] = value;
        return msrs;
    };
    // Each row spoils one thing. 0x25b9fffc lacks bit 1 of kRequiredPrimary, and 0x00c0 in place
    // of 0x00d8 changes the VMCS memory type from 6, write-back, to 0. Family 0xf is refused for
    // AMD but accepted for Hygon. The rows that end in "Config" have nothing wrong with the host.
    const struct {
        const char* id;
        CPUIDSet cpu;
        std::map<uint32_t, uint64_t> msrs;
    } cases[] = {
        {"NoVT", Intel(0x50650, false), {}},
        {"VTUnsupported", Intel(), with(kGoodVTx, kMSRVMXTruePrimary, 0x25b9fffc00000000)},
        {"VTUnsupported", Intel(), with(kGoodVTx, kMSRVMXBasic, 0x00c0100000000001)},
        {"VTConfig", Intel(), kGoodVTx},
        {"VTRestricted", Intel(), with(kGoodVTx, kMSRFeatureControl, 0x3)},
        {"VTDisabled", Intel(), with(kGoodVTx, kMSRFeatureControl, 0x1)},
        {"VTUnlocked", Intel(), with(kGoodVTx, kMSRFeatureControl, 0x4)},
        {"NoSVM", Set(CPUID_VENDOR_AMD, {{1, 0, {kFamily17, 0, 0, 0}}}), {}},
        {"NoSVM", AMD(kFamily17, 1, 0), {}},
        {"SVMUnsupported", AMD(0xf00), {}},
        {"SVMUnsupported", AMD(kFamily17, 1, 1, CPUID_VENDOR_CENTAUR), {}},
        {"SVMConfig", AMD(0xf00, 1, 1, CPUID_VENDOR_HYGON), {}},
        {"SVMDisabled", AMD(), {{kMSRVMCR, 0x10}}},
        {"SVMConfig", AMD(), {}},
    };
    for (const auto& row : cases) {
        host.host = row.cpu;
        UseMSRs(row.msrs);
        // The brackets are part of the match, so one name can't pass as the beginning or end of
        // another.
        EXPECT_THAT(HV_DiagnoseHost(), HasSubstr("(msg.hvuser." + std::string(row.id) + ")"));
    }
}

TEST_F(HVCaps, ListsMissingControls) {
    auto msrs = kGoodVTx;
    // The upper half says what may be 1: 0x15 is 10101 in binary, while kRequiredPinBased is
    // 11111. Bits 1 and 3 are missing, and of these bit 3 has a name, NMI exiting.
    msrs[kMSRVMXTruePinBased] = 0x1500000000;
    UseIntel(msrs);
    HV_LogMissingFeatures();
    EXPECT_THAT(capturedLog, HasSubstr("not available on this host:\n"
                                       "   True Pin-Based VM-Execution Controls:\n"
                                       "      <bit 1>\n"
                                       "      NMI exiting\n"));
    // A group of controls that is complete has no heading in the log.
    EXPECT_THAT(capturedLog, Not(HasSubstr("Primary")));

    capturedLog.clear();
    // Only the processor is exchanged. The registers stay those of the Intel host, as the
    // complaint is about the family alone.
    host.host = AMD(0xf00);
    HV_LogMissingFeatures();
    EXPECT_EQ(capturedLog, "Family 10H or greater CPU(s) required for AMD-V support in " +
                               std::string(ProductState_GetName()) +
                               "; however, this host has family 0fH CPU(s).\n");
}

// Early processors of one model need new microcode to serve local APICs.
TEST_F(HVCaps, APICVirtualization) {
    // Probes the edges: stepping 3 fails even with newer microcode, stepping 4 needs 0x415,
    // stepping 7 does with 0x100, and another model isn't affected. In the last row the register
    // itself forbids it.
    const struct {
        uint32_t version;
        uint32_t microcode;
        bool allowed;
        bool disabled;
    } cases[] = {
        {kFamily6Model62 | 3, 0x500, true, true},
        {kFamily6Model62 | 4, 0x414, true, true},
        {kFamily6Model62 | 4, 0x415, true, false},
        {kFamily6Model62 | 7, 0x100, true, false},
        {0x50654, 0x100, true, false},
        {0x50654, 0x100, false, true},
    };
    for (const auto& row : cases) {
        host.host = Intel(row.version);
        // Puts bit 8 in the upper half, where a control is allowed to be 1, or leaves the whole
        // register 0. The other registers of kGoodVTx are gone here.
        UseMSRs({{kMSRVMXSecondary, row.allowed ? uint64_t{0x100} << 32 : 0}});
        host.microcode = uint64_t{row.microcode} << 32;
        ASSERT_TRUE(PowerOnModule("HVEarly"));
        // The flags aren't cleared between rows, so the third row also proves that the module
        // takes back a flag that the second one left set.
        EXPECT_EQ(host.flags.contains(MONITOR_CONTROL_DISABLE_FLEXPRIORITY), row.disabled)
            << row.version << " " << row.microcode;
    }
    host.flags.clear();
    // The host is still the one of the last row, for which the module would set the flag. A value
    // in the configuration, even false, keeps it from deciding.
    ConfigDB_SetBool(false, "monitor_control.disable_flexpriority");
    ASSERT_TRUE(PowerOnModule("HVEarly"));
    EXPECT_TRUE(host.flags.empty());
}

// Categories of memory. The fakes use the category as the page number too, so these are also the
// page numbers that the tests expect.
constexpr int kIOBitmap = 88;
constexpr int kMSRBitmap = 89;

TEST_F(HVCaps, IntelGuestsUseSomeRegistersDirectly) {
    ASSERT_TRUE(PowerOnModule("HV"));
    const std::vector<uint8_t>& bitmap = host.memory[kMSRBitmap];
    // One page in four quarters of 1024 bytes: reads of the low registers, reads of those from
    // 0xc0000000 on, then writes of each in the same order.
    ASSERT_EQ(bitmap.size(), 4096u);
    // One bit per register, set if the access exits. Register 0x174 is bit 4 of byte 46.
    const auto exits = [&](size_t offset, uint32_t index) {
        return (bitmap[offset + index / 8] >> index % 8 & 1) != 0;
    };
    EXPECT_FALSE(exits(0, 0x174));  // SYSENTER_CS: read, written
    EXPECT_FALSE(exits(2048, 0x174));
    // A neighbour, to show that the opening is no wider than intended.
    EXPECT_TRUE(exits(0, 0x173));
    EXPECT_FALSE(exits(1024, 0x81));  // STAR: only read
    // Writes are in the fourth quarter, 2048 bytes after the reads of the same register.
    EXPECT_TRUE(exits(3072, 0x81));
    EXPECT_FALSE(exits(1024, 0x103));
    EXPECT_TRUE(exits(2048, 0x10b));
    EXPECT_EQ(*SharedArea_GetPerVM<uint64_t>("hvMSRBitmapMPN"), kMSRBitmap);
    EXPECT_EQ(*SharedArea_GetPerVM<uint64_t>("hvIOBitmapMPN"), 0x3fffffffffu);
    EXPECT_EQ(*SharedArea_GetPerVM<uint32_t>("gPhysWSSlopeDown"), 64u);
}

TEST_F(HVCaps, AMDGuestsUseSomeRegistersDirectly) {
    UseAMD();
    ASSERT_TRUE(PowerOnModule("HV"));
    const std::vector<uint8_t>& bitmap = host.memory[kMSRBitmap];
    // Two pages, since AMD keeps two bits per register and has a third range of registers.
    ASSERT_EQ(bitmap.size(), 8192u);
    // The low bit of a pair is for reads and the high one for writes. Regions 0, 1 and 2 start at
    // registers 0, 0xc0000000 and 0xc0010000. In region 1, register 0x81 is in byte 32, shifted by
    // 2.
    const auto bits = [&](size_t region, uint32_t index) {
        return bitmap[region * 2048 + index / 4] >> index % 4 * 2 & 3;
    };
    EXPECT_EQ(bits(0, 0x174), 0);
    EXPECT_EQ(bits(1, 0x81), 0);
    EXPECT_EQ(bits(1, 0x103), 2);  // writes exit
    EXPECT_EQ(bits(1, 0x104), 3);
    // Register 0xc0010114 is the one that can turn AMD-V off, so the guest may neither read nor
    // write it directly.
    EXPECT_EQ(bits(2, 0x114), 3);
    // Every bit is set: no port is open to the guest.
    EXPECT_EQ(host.memory[kIOBitmap], std::vector<uint8_t>(3 * 4096, 0xff));
    // Looks at the second virtual processor, which shows that not only the first one gets its
    // pages.
    EXPECT_EQ(*SharedArea_GetPerVCPU<uint64_t>(1, "svmPhysSwitchPage") % 4096, 0u);
    EXPECT_NE(*SharedArea_GetPerVCPU<uint64_t>(1, "svmPhysScratchPage"), 0u);

    // Set only now, after a power-on that worked, so the same host fails for want of this one
    // allocation.
    host.failingCategory = kIOBitmap;
    EXPECT_FALSE(PowerOnModule("HV"));
    EXPECT_THAT(capturedLog,
                HasSubstr("Power on failed: could not allocate I/O permissions bitmap"));
}

TEST_F(HVCaps, TellsTheMonitorWhatItMayUse) {
    ASSERT_TRUE(PowerOnModule("HVLate"));
    // Without: effective PAT, guest physical width (39 bits for a guest's 42), posted interrupts,
    // VMCS shadow, VMSAVE and zero-length injection.
    EXPECT_EQ(Capabilities(), 0x3ffd9f7u);
    EXPECT_THAT(capturedLog, HasSubstr("Active HV capabilities\n   Virtual interrupt delivery\n"));

    host.flags = {MONITOR_CONTROL_DISABLE_APICHV, MONITOR_CONTROL_DISABLE_PML};
    // Has to be read before the module runs again and overwrites the shared variable.
    const uint32_t all = Capabilities();
    ASSERT_TRUE(PowerOnModule("HVLate"));
    // Leaves the bits that were lost: exactly those that depend on the two controls.
    EXPECT_EQ(all & ~Capabilities(), 1u << 0 | 1u << 1 | 1u << 19);

    UseAMD();
    // The processor has this feature, bit 3 in 0x4cff, so its absence from the result comes from
    // the control alone.
    host.flags = {MONITOR_CONTROL_DISABLE_NRIP};
    ASSERT_TRUE(PowerOnModule("HVLate"));
    EXPECT_EQ(Capabilities(), 1u << 2 | 1u << 4 | 1u << 5 | 1u << 6 | 1u << 7 | 1u << 9 | 1u << 11 |
                                  1u << 14 | 1u << 22);
}

TEST_F(HVCaps, ChecksWhatACheckpointPromised) {
    using VVTMSRs = uint64_t[18];
    VVTMSRs& saved = *kSharedVVTMSRs.Get();
    // Registers that kGoodVTx doesn't list are saved as 0.
    for (int i = 0; i < 18; i++) {
        const auto found = kGoodVTx.find(0x480 + i);
        saved[i] = found == kGoodVTx.end() ? 0 : found->second;
    }
    // The older form of the primary controls. Bits 15 and 16 must be 1 here, while the "true"
    // register with 0x04006172 leaves them free.
    saved[2] = 0xfff9fffe0401e172;  // 0x482
    host.guestMSRs.clear();
    for (int i = 0; i < 18; i++) {
        // The host offers exactly what was saved, so this first check has to pass.
        host.guestMSRs[0x480 + i] = saved[i];
    }
    EXPECT_TRUE(HV_CheckVVTMSRs()) << capturedLog;

    // The monitor stands in for VM functions that the host lacks.
    saved[11] |= uint64_t{1} << 45;
    // Control 13 in the upper half is bit 45. The checkpoint has it and the host no longer does.
    host.guestMSRs[kMSRVMXSecondary] &= ~(uint64_t{1} << 45);
    // Index 17 is register 0x491. The host has 0 there, so the check passes only because the
    // promised bit is added to the host's value.
    saved[17] = 1;
    EXPECT_TRUE(HV_CheckVVTMSRs()) << capturedLog;
    EXPECT_EQ(*SharedArea_GetPerVM<uint8_t>("vvtEmulateVMFUNC"), 1);

    // Bit 21 turns 0x0673 into 0x0653 in the expected line. As the whole log is compared, the two
    // checks that passed before can't have logged anything.
    host.guestMSRs[kMSRVMXEPTCaps] &= ~uint64_t{1 << 21};
    EXPECT_FALSE(HV_CheckVVTMSRs());
    EXPECT_EQ(capturedLog,
              "VVT MSR test failed: 0x48c: Common 0x00000f0106534141 Checkpoint "
              "0x00000f0106734141\n");

    capturedLog.clear();
    // Changes the VMCS revision from 1 to 2. Revisions can't be combined, so this takes the path
    // that logs every register.
    host.guestMSRs[kMSRVMXBasic]++;
    EXPECT_FALSE(HV_CheckVVTMSRs());
    EXPECT_THAT(capturedLog, HasSubstr("VVT MSR sets are incompatible.\nMSR 0x480: Host "));
}

TEST_F(HVCaps, ScalesTheTSC) {
    EXPECT_TRUE(HV_TSCScalingUsable(3000000000, 1000000000));
    // A ratio of 300, beyond the limit of 255; the next line tries the reverse.
    EXPECT_FALSE(HV_TSCScalingUsable(3000000000, 10000000));
    EXPECT_FALSE(HV_TSCScalingUsable(10000000, 3000000000));
    EXPECT_FALSE(HV_TSCScalingUsable(0, 3000000000));
    // On Intel nothing is masked, however large the shift.
    EXPECT_EQ(HV_MaskTSCRatio(0x12345, 40), 0x12345u);
    UseAMD();
    EXPECT_TRUE(HV_TSCScalingUsable(3000000000, 1000000000));
    // A shift of 40 is 8 more than the hardware's 32 places, so the low 8 bits go.
    EXPECT_EQ(HV_MaskTSCRatio(0x12345, 40), 0x12300u);
    EXPECT_EQ(HV_MaskTSCRatio(0x12345, 32), 0x12345u);
    ptscInfo.tscsAdjusted = 1;
    EXPECT_FALSE(HV_TSCScalingUsable(3000000000, 1000000000));
}

TEST_F(HVCaps, ReportsVTx) {
    // The expected lines follow from kGoodVTx: 0x1000 in the basic register is 4096 bytes. A
    // control that may be 0 or 1 shows as {0,1}; bit 24 of the secondary controls isn't allowed to
    // be 1 and shows as { 0 }.
    HV_LogCapabilities("Host", &host.host, &host.cache);
    for (const char* line : {
             "Host VT-x Capabilities:\nBasic VMX Information (0x00d8100000000001)\n",
             "  VMCS revision ID                   1\n",
             "  VMCS region length              4096\n",
             "  VMX physical-address width   natural\n",
             "  VMCS memory type                  WB\n",
             "  External-interrupt exiting               {0,1}\n",
             "  IA-32e mode guest                        {0,1}\n",
             "  Save debug controls                      {0,1}\n",
             "  Process posted interrupts                {0,1}\n",
             "  PT uses guest physical addresses         { 0 }\n",
         }) {
        EXPECT_THAT(capturedLog, HasSubstr(line));
    }
}

// The Debian package cpuid, which reads a processor from a file, sees the same in it.
TEST_F(HVCaps, AMDReportAgreesWithCPUIDTool) {
    if (system("command -v cpuid >/dev/null") != 0) {
        GTEST_SKIP() << "cpuid isn't installed";
    }
    const struct {
        const char* ours;
        const char* theirs;
    } names[] = {
        {"Nested Paging:", "nested paging"},
        {"LBR Virtualization:", "LBR virtualization"},
        {"SVM Lock:", "SVM lock"},
        {"NRIP Save:", "NRIP save"},
        {"TSC Rate MSR:", "MSR based TSC rate control"},
        {"VMCB Clean Bits:", "VMCB clean bits support"},
        {"Flush by ASID:", "flush by ASID"},
        {"Decode Assists:", "decode assists"},
        {"Pause Filter:", "pause intercept filter"},
        {"Pause Filter Threshold:", "pause filter threshold"},
    };
    const TestDirectory directory;
    // 0x55 and 0xaa in the low byte are opposites, so each of those eight features is seen both
    // present and absent. Bits 10 and 12 change between the three values too.
    for (const uint32_t features : {0x4cffu, 0x1555u, 0x10aau}) {
        host.host = AMD(kFamily17, features);
        const std::string path = directory.Path("cpu");
        std::ofstream file(path);
        // The faked leaves don't include leaf 0, because the set keeps its vendor apart. The tool
        // needs the vendor's name from there to read the AMD leaves as such.
        file << "CPU 0:\n"
             << "   0x00000000 0x00: eax=0x00000001 ebx=0x68747541 ecx=0x444d4163 "
                "edx=0x69746e65\n";
        for (const CPUIDLeaf& leaf : host.host.leaves) {
            file << Str_AsprintfOrPanic(
                "   0x%08x 0x00: eax=0x%08x ebx=0x%08x ecx=0x%08x edx=0x%08x\n", leaf.leaf,
                leaf.regs.eax, leaf.regs.ebx, leaf.regs.ecx, leaf.regs.edx);
        }
        // Closed before the tool starts, since the text could otherwise still be in the stream's
        // buffer.
        file.close();
        FILE* pipe = popen(("cpuid -f " + path).c_str(), "r");
        ASSERT_NE(pipe, nullptr);
        std::map<std::string, bool> theirs;
        char line[512];
        while (fgets(line, sizeof line, pipe) != nullptr) {
            const std::string text = line;
            const size_t equals = text.find(" = ");
            if (equals != std::string::npos) {
                // Takes the name without the indentation before it and the padding up to the
                // equals sign.
                const size_t first = text.find_first_not_of(' ');
                const std::string name = text.substr(first, equals - first);
                theirs[name.substr(0, name.find_last_not_of(' ') + 1)] =
                    text.find("true", equals) != std::string::npos;
            }
        }
        ASSERT_EQ(pclose(pipe), 0);

        // Cleared in each round, or a line from the previous feature set could satisfy the search.
        capturedLog.clear();
        HV_LogCapabilities("Host", &host.host, &host.cache);
        EXPECT_THAT(capturedLog, HasSubstr("Host AMD-V Capabilities:\nSVM Revision:           1\n"
                                           "ASIDs Supported:        32768\n"));
        for (const auto& row : names) {
            // Without this, looking up a name that the tool doesn't print would yield false and
            // pass for a "no".
            ASSERT_TRUE(theirs.contains(row.theirs)) << row.theirs;
            EXPECT_THAT(capturedLog,
                        HasSubstr(Str_AsprintfOrPanic("%-23s %s\n", row.ours,
                                                      theirs[row.theirs] ? "yes" : "no")));
        }
    }
}

}  // namespace

// These stand outside the unnamed namespace so that the code under test links to them.
const CPUIDSet* CPUID_GetHost() { return &host.host; }
const CPUIDSet* CPUID_GetGuest() { return &host.guest; }
// Ignores the subleaf, as each faked leaf has only subleaf 0.
const CPUIDLeaf* CPUID_FindLeaf(const CPUIDSet* set, uint32_t leaf, uint32_t) {
    const auto found = std::ranges::find(set->leaves, leaf, &CPUIDLeaf::leaf);
    return found == set->leaves.end() ? nullptr : &*found;
}
int CPUID_GetHostMaxPhysAddrBits() { return CPUID_GetRegs(&host.host, 0x80000008).eax & 0xff; }
uint64_t CPUID_GetMinMicrocode() { return host.microcode; }
const MSRCache* MSR_GetHostCache() { return &host.cache; }
uint64_t MSR_GetHost(uint32_t msr) { return MSRCache_Get(&host.cache, msr, 0); }
// A register that no test has set reads as 0.
uint64_t MSR_GetGuest(uint32_t msr) { return host.guestMSRs[msr]; }

bool MonitorControl_IsSet(MonitorControlFlag flag) { return host.flags.contains(flag); }
void MonitorControl_Set(MonitorControlFlag flag) { host.flags.insert(flag); }
void MonitorControl_Clear(MonitorControlFlag flag) { host.flags.erase(flag); }

// A page's number is its category.
void* Mem_Map(int category, size_t size, void*, uint32_t) {
    if (category == host.failingCategory) {
        return nullptr;
    }
    // Mapping a category again keeps its old bytes; only added ones are 0. The map doesn't move
    // its elements, so an address holds until its own category grows.
    host.memory[category].resize(size);
    return host.memory[category].data();
}
void* MemAllocLockedPage(int category, uint64_t* mpn, uint32_t) {
    *mpn = static_cast<uint64_t>(category);
    return Mem_Map(category, 4096, nullptr, 0);
}
uint64_t VMMon_LookUpMPN(const void* address) {
    // Goes back from an address to the category. Only the start of a block is found; any other
    // address gives 0.
    for (const auto& [category, memory] : host.memory) {
        if (memory.data() == address) {
            return static_cast<uint64_t>(category);
        }
    }
    return 0;
}
std::byte* MonitorPT_MapRange(int, uint64_t firstPage, uint64_t, MonitorAccess, MonitorCode,
                              std::byte* address) {
    // Checks the page that the caller asks for and maps nothing: the address comes back unchanged.
    EXPECT_EQ(firstPage, 0xfffffffffd237u);
    return address;
}
bool VMMon_GetHVStatus(uint8_t*, uint8_t*) { return false; }
void OvhdMem_SetPagesReserved(int, uint32_t) {}
