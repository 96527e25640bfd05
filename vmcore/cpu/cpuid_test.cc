// Recorded hosts, the guests that are made of them, and their way from one host to another.
#include "vmcore/cpu/cpuid.h"

#include <gmock/gmock.h>

#include <map>

#include "lib/cpuid/cpuidFields.h"
#include "lib/cpuid/cpuidNames.h"
#include "qev/checkpoint/migrate.h"
#include "qev/checkpoint/testing/testCheckpoint.h"
#include "qev/main/host/host.h"
#include "qev/main/host/vmmonUser.h"
#include "qev/main/testing/machineTest.h"
#include "qev/main/testing/modules.h"
#include "vmcore/cpu/hostCpuid.h"
#include "vmcore/cpu/hyperV.h"
#include "vmcore/cpu/msr.h"
#include "vmcore/memory/physMem.h"
#include "vmcore/monitorControl.h"
#include "vmcore/testing/fakeSharedArea.h"
#include "vmmon/hostCPUs.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

struct Host {
    CPUIDSet cpu;
    std::map<uint32_t, uint64_t> msrs;

    Host With(CPUIDField field, uint32_t value) const {
        Host changed = *this;
        CPUID_SetField(&changed.cpu, field, value);
        return changed;
    }
};

const Host kSkylake = {{{{0x0, 0, {0x16, 0x756E6547, 0x6C65746E, 0x49656E69}},
                         {0x1, 0, {0x506E3, 0x05100800, 0x7FFAFBFF, 0xBFEBFBFF}},
                         {0x4, 0, {0x1C004121, 0x01C0003F, 0x3F, 0}},
                         {0x4, 1, {0x1C03C163, 0x03C0003F, 0x1FFF, 6}},
                         {0x5, 0, {0x40, 0x40, 3, 0x142120}},
                         {0x7, 0, {0, 0x029C6FBF, 0, 0xBC000400}},
                         {0xA, 0, {0x07300804, 0, 0, 0x603}},
                         {0xB, 0, {1, 2, 0x100, 5}},
                         {0xB, 1, {4, 8, 0x201, 5}},
                         {0xD, 0, {0x1F, 0x440, 0x440, 0}},
                         {0xD, 1, {0xF, 0x3C0, 0x100, 0}},
                         {0xD, 2, {0x100, 0x240, 0, 0}},
                         {0x80000000, 0, {0x80000008}},
                         {0x80000001, 0, {0, 0, 0x121, 0x2C100800}},
                         {0x80000008, 0, {0x3027}}}},
                       {{0x3A, 5},
                        {0xCE, 0x80000000},
                        {0x10A, 0xEB},
                        {0x480, 0x00DA040000000004},
                        {0x481, 0x0000007F00000016},
                        {0x482, 0xFFF9FFFE0401E172},
                        {0x483, 0x01FFFFFF00036DFF},
                        {0x484, 0x0003FFFF000011FF},
                        {0x485, 0x7008C1E7},
                        {0x486, 0x80000021},
                        {0x487, 0xFFFFFFFF},
                        {0x488, 0x2000},
                        {0x489, 0x3767FF},
                        {0x48B, 0x001FFCFF00000000},
                        {0x48C, 0x00000F0106734141},
                        {0x48D, 0x0000007F00000016},
                        {0x48E, 0xFFF9FFFE04006172},
                        {0x48F, 0x01FFFFFF00036DFB},
                        {0x490, 0x0003FFFF000011FB},
                        {0x491, 1}}};

const Host kZen = {{{{0x0, 0, {0xD, 0x68747541, 0x444D4163, 0x69746E65}},
                     {0x1, 0, {0x800F12, 0x00100800, 0x7ED8320B, 0x178BFBFF}},
                     {0x5, 0, {0x40, 0x40, 3, 0x11}},
                     {0x7, 0, {0, 0x209C01A9}},
                     {0xD, 0, {7, 0x340, 0x340, 0}},
                     {0xD, 2, {0x100, 0x240, 0, 0}},
                     {0x80000000, 0, {0x8000001F}},
                     {0x80000001, 0, {0x800F12, 0x20000000, 0x35C233FF, 0x2FD3FBFF}},
                     {0x80000008, 0, {0x3030, 0x1007, 0x400F, 0}},
                     {0x8000000A, 0, {1, 3, 0, 1}}}},
                   {}};

Host host;
unsigned answer;  // to questions
std::vector<std::string> asked;
bool movesHere;

// The processors answer in another order each time.
bool Answer(const std::vector<CPUIDSet>& cpus, CPUIDGetRequest* request) {
    for (uint32_t i = 0; i < request->numCPUs; i++) {
        const size_t cpu = (i + request->leaf) % request->numCPUs;
        const CPUIDRegs regs =
            CPUID_GetRegs(&cpus[cpu % cpus.size()], request->leaf, request->subleaf);
        request->cpus[i] = {100 + cpu, regs.eax, regs.ebx, regs.ecx, regs.edx};
    }
    return true;
}

}  // namespace

bool VMMon_GetAllCPUID(CPUIDGetRequest* request) { return Answer({host.cpu}, request); }
bool VMMon_GetAllMSRs(MSRQuery* query) {
    for (uint32_t i = 0; i < query->numCPUs; i++) {
        query->cpus[i] = {(i + query->msr) % query->numCPUs, host.msrs[uint32_t{query->msr}], 0};
    }
    return true;
}
uint32_t PhysMem_GetPhysBits() { return 43; }
uint32_t Host_GetTSCkHz() { return 3'000'000; }
bool MonitorControl_IsSet(MonitorControlFlag) { return false; }
bool Migrate_IsDestination() { return movesHere; }

namespace {

// ---- Hosts -------------------------------------------------------------------------------------

class HostCPUID : public machineTest::Machine {};

TEST_F(HostCPUID, MixedProcessorsGiveTheLeastOfThem) {
    const std::vector cpus = {kSkylake.cpu, kSkylake.With(CPUID_STEPPING, 2).With(CPUID_AES, 0).cpu,
                              kSkylake.With(CPUID_NUM_LEVELS, 4).With(CPUID_NX, 0).cpu};
    const auto sets = CPUID_CollectAllCPUs(3, [&](CPUIDGetRequest* r) { return Answer(cpus, r); });
    ASSERT_TRUE(sets);
    EXPECT_THAT(TakeLog(), HasSubstr("Inconsistent CPUID: Removing XSAVE for cpu 2"));
    EXPECT_EQ(CPUID_GetRegs(&(*sets)[1], 1), CPUID_GetRegs(&cpus[1], 1));
    EXPECT_NE(CPUID_FindLeaf(&(*sets)[0], 4, 2), nullptr);
    EXPECT_EQ(CPUID_FindLeaf(&(*sets)[0], 4, 3), nullptr);
    EXPECT_EQ(CPUID_LastLeafBelow(&(*sets)[2], CPUID_LEAF_EXTENDED), 4u);
    const CPUIDSet common = CPUID_Consolidate(*sets);
    EXPECT_EQ(CPUID_GetModel(&common).stepping, 2u);
    for (const CPUIDField lost : {CPUID_AES, CPUID_NX, CPUID_MWAIT, CPUID_XSAVE}) {
        EXPECT_FALSE(CPUID_Has(&common, lost)) << int{lost.shift};
    }

    const std::vector revisions = {kZen.cpu, kZen.With(CPUID_SVM_REVISION, 2).cpu};
    const CPUIDSet mixed = CPUID_Consolidate(revisions);
    EXPECT_FALSE(CPUID_HasHV(&mixed));
}

TEST_F(HostCPUID, AnotherSetOfProcessorsFailsTheCollection) {
    const std::function<void(CPUIDGetRequest*)> kFaults[] = {
        [](CPUIDGetRequest* r) { r->numCPUs = 1; },
        [](CPUIDGetRequest* r) { r->cpus[1].identity = 7; },
        [](CPUIDGetRequest* r) { r->cpus[1].identity = r->cpus[0].identity; },
    };
    for (const auto& fault : kFaults) {
        EXPECT_FALSE(CPUID_CollectAllCPUs(2, [&](CPUIDGetRequest* request) {
            Answer({kZen.cpu}, request);
            if (request->leaf == 7) {
                fault(request);
            }
            return true;
        }));
    }
}

// ---- Guests ------------------------------------------------------------------------------------

class GuestCPUID : public machineTest::Machine {
  protected:
    void SetUp() override {
        Machine::SetUp();
        MsgCallbacks callbacks = Msg_GetCallbacks();
        callbacks.question = [](std::span<const std::string>, unsigned, const char*,
                                const std::string& text) {
            asked.push_back(text);
            return answer;
        };
        Msg_SetCallbacks(callbacks);
        answer = kNo;
    }

    // A new process, up to where a checkpoint would be restored.
    bool Start(const Host& where, const std::string& settings, int numVCPUs = 1) {
        DevicesPowerOffAll();
        Msg_Reset(false);
        asked.clear();
        host = where;
        Configure(settings + "\n");
        if (ConfigDB_NotSet("virtualHW.version")) {
            ConfigDB_SetInt32(16, "virtualHW.version");
        }
        theCurrentVM->numVCPUs = numVCPUs;
        fakeSharedArea::PowerOn(numVCPUs);
        for (const char* name : {"FeatureCompat", "CPUID", "MSR", "CPUIDLate"}) {
            EXPECT_TRUE(FindInitModule(name).init());
        }
        TakeLog();
        return PowerOnModule("CPUIDEarly") && PowerOnModule("FeatureCompat");
    }
    static bool Finish() {
        if (!Checkpoint_IsRestoring()) {
            TestCheckpoint().Restore(
                [](CheckpointState* state) { return HyperV_CheckpointVersion(state), 1; });
        }
        return PowerOnModule("CPUID") && PowerOnModule("MSR") && PowerOnModule("FeatureCompatLate");
    }
    bool PowerOn(const Host& where, const std::string& settings, int numVCPUs = 1) {
        return Start(where, settings, numVCPUs) && Finish();
    }

    // What the user was told, or is going to be.
    static std::string TakeMessages() {
        std::string ids;
        Msg_Post(MsgSeverity::Error);
        for (const std::string& id : TakePosted()) {
            ids += (ids.empty() ? "" : " ") + id;
        }
        return ids;
    }
    static uint32_t Sees(CPUIDField field, int vcpu = 0) {
        const CPUIDSet set = CPUID_ArrayToSet(*kSharedGuestCPUID.Get(vcpu));
        return CPUID_GetField(&set, field);
    }
    static std::string Mask(const char* key, int bit, char character) {
        std::string mask(32, '-');
        mask[static_cast<size_t>(31 - bit)] = character;
        return std::string("cpuid.") + key + " = " + mask + "\n";
    }

    static constexpr unsigned kYes = 0;
    static constexpr unsigned kNo = 1;
};

constexpr CPUIDField Word(uint32_t leaf, uint32_t subleaf, CPUIDReg reg) {
    return {leaf, subleaf, reg, 0, 32};
}

TEST_F(GuestCPUID, FollowsHostAndSettings) {
    const struct {
        Host host;
        std::string settings;
        CPUIDField field;
        uint32_t value;
    } kCases[] = {
        {kSkylake, "", Word(1, 0, CPUID_ECX), 0xF7FA3203},
        {kSkylake, "", Word(1, 0, CPUID_EDX), 0x0F8BFBFF},
        {kSkylake, "", Word(7, 0, CPUID_EBX), 0x009C6FBB},
        {kSkylake, "", Word(0xD, 0, CPUID_EAX), 0x1F},
        {kSkylake, "", Word(0xA, 0, CPUID_EAX), 0x07300801},
        {kSkylake, "", Word(0x40000000, 0, CPUID_EBX), 0x76726F5A},
        {kSkylake, "", Word(0x80000008, 0, CPUID_EAX), 0x302B},
        {kSkylake, "virtualHW.version = 12", Word(0xD, 0, CPUID_EAX), 7},
        {kSkylake, "virtualHW.version = 7", Word(0xD, 0, CPUID_EAX), 0},
        {kSkylake, "archcap.disable = TRUE", CPUID_ARCH_CAPABILITIES, 0},
        {kSkylake, "hypervisor.cpuid.v0 = FALSE", CPUID_HYPERVISOR, 0},
        {kSkylake, "hypervisor.cpuid.v2 = TRUE", Word(0x40000003, 0, CPUID_EAX), 0x262},
        {kSkylake, "guestOS = winNT", CPUID_NUM_LEVELS, 3},
        {kSkylake, "guestOS = darwin12-64", CPUID_SIGNATURE, 0x306A9},
        {kSkylake, "guestOS = darwin14-64", CPUID_SIGNATURE, 0x40651},
        {kSkylake, "guestOS = darwin16-64", CPUID_SIGNATURE, 0x506E3},
        {kSkylake, "guestOS = darwin16-64", CPUID_MWAIT_MIN_SIZE, 64},
        {kSkylake, "cpuid.maxCacheLevel = 2", Word(4, 1, CPUID_EAX), 0},
        {kSkylake, Mask("1.ecx", 25, '0'), CPUID_AES, 0},
        {kSkylake, "cpuid.1.ecx = " + std::string(31, '0'), CPUID_AES, 1},
        {kSkylake, "featMask.vm.cpuid.AES = Max:0", CPUID_AES, 0},
        {kSkylake, "featMask.kpl.cpuid.MODEL = Val:0x2D", CPUID_PDPE1GB, 0},
        {kSkylake, "cpuid.brandString = abcde", Word(0x80000002, 0, CPUID_EBX), 'e'},
        {kSkylake, "vhv.enable = TRUE", CPUID_VMX, 1},
        {kSkylake.With(CPUID_SIGNATURE, 0x306C3), "", CPUID_RTM, 0},
        {kZen, "", Word(0x80000001, 0, CPUID_ECX), 0x3F9},
        {kZen.With(CPUID_SIGNATURE, 0x60FB1), "", CPUID_LM, 1},
        {kZen, "", Word(0x80000007, 0, CPUID_EDX), 0x100},
        {kZen, "cpuid.brandString = " + std::string(60, 'a'), Word(0x80000004, 0, CPUID_EDX),
         0x616161},
        {kZen, "cpuid.brandString = a", Word(0x80000004, 0, CPUID_EDX), 0x202020},
        {kZen.With(CPUID_SVM_NUM_ASIDS, 0x8000), "vhv.enable = TRUE", CPUID_SVM_NUM_ASIDS, 64},
    };
    for (const auto& c : kCases) {
        ASSERT_TRUE(PowerOn(c.host, c.settings)) << c.settings << TakeMessages();
        EXPECT_EQ(Sees(c.field), c.value) << &c - kCases << ": " << c.settings;
    }
    EXPECT_THAT(SavedConfig(), HasSubstr("monitor.phys_bits_used = \"43\""));
    EXPECT_EQ(*SharedArea_GetPerVM<uint64_t>("guestReservedCR4"), 0xFFFFFFFFFFCAF800);
    EXPECT_EQ(*SharedArea_GetPerVM<uint64_t>("guestReservedEFER"), 0xFFFFFFFFFFFFA200);
    EXPECT_EQ(*SharedArea_GetPerVM<uint64_t>("guestReservedAPIC"), ~uint64_t{0xFFFFFFD00});
}

TEST_F(GuestCPUID, EachVirtualCPUKnowsItsPlace) {
    ASSERT_TRUE(PowerOn(kSkylake, "cpuid.coresPerSocket = 3", 6));
    EXPECT_THAT(
        (std::array{Sees(CPUID_APIC_ID, 4), Sees(Word(0xB, 1, CPUID_EDX), 4), Sees(CPUID_HTT),
                    Sees(CPUID_LOGICAL_CPUS), Sees(Word(0xB, 1, CPUID_EAX)),
                    Sees(Word(0xB, 1, CPUID_EBX)), Sees(Word(4, 0, CPUID_EAX))}),
        ElementsAre(5, 5, 1, 4, 2, 3, 0x0C00C121));
    ASSERT_TRUE(PowerOn(kZen, "cpuid.coresPerSocket = 8", 2));
    EXPECT_THAT((std::array{Sees(CPUID_APIC_ID, 1), Sees(Word(0x80000008, 0, CPUID_ECX)),
                            Sees(CPUID_CMPLEGACY)}),
                ElementsAre(1, 0x1001, 1));
    EXPECT_FALSE(CPUID_SetCoresPerSocket(1));
    ASSERT_TRUE(PowerOn(kZen, "", 128));
    EXPECT_THAT((std::array{Sees(CPUID_APIC_ID, 127), Sees(CPUID_HTT)}), ElementsAre(254, 0));
}

// Also on hosts of other vendors, where nothing else would notice.
TEST_F(GuestCPUID, AcceptsTheVTThatVmmonShows) {
    Host host = kSkylake;
    for (auto& [msr, value] : host.msrs) {
        value = HostCPUs_GetVTRegister(msr);
    }
    ASSERT_TRUE(PowerOn(host, "guestOS = other-64"));
    EXPECT_THAT((std::array{Sees(CPUID_LM), Sees(CPUID_VMX)}), ElementsAre(1, 0));
}

TEST_F(GuestCPUID, RefusesWhatCannotRun) {
    Host locked = kSkylake;
    locked.msrs[kMSRFeatureControl] = 1;
    Host noRealMode = kSkylake;
    noRealMode.msrs[kMSRVMXSecondary] = 0x7F00000000;
    const struct {
        Host host;
        std::string settings;
        const char* message;
        int numVCPUs = 1;
    } kCases[] = {
        {locked, "", "msg.cpuid.legacyCPU.nohwmmu.intel"},
        {noRealMode, "", "msg.cpuid.legacyCPU.noRealModeHV"},
        {kZen.With(CPUID_SVM_NPT, 0), "", "msg.cpuid.legacyCPU.nohwmmu.amd"},
        {kZen.With(CPUID_SEP, 0), "", "msg.cpuid.requiresHostSEP"},
        {kZen.With(CPUID_NX, 0), "", "msg.cpuid.hostMissingNX"},
        {kZen, "cpuid.coresPerSocket = 65", "msg.cpuid.corePerSocketInvalid"},
        {kZen, "cpuid.coresPerSocket = 4", "msg.cpuid.asymmetricalCores", 6},
        {kZen, "", "msg.cpuid.coresPerSocketInvalidAPICID", 129},
        {kZen, Mask("1.ecx", 28, '0'), "msg.cpuid.guestRequiresAVX2noAVX"},
        {kZen, Mask("80000008.eax", 0, '0'), "msg.checkpoint.PASizeMismatch2"},
        {kZen, Mask("7.ebx", 11, 't'), "msg.cpuid.powerOnChecks"},
        {kZen, Mask("7.ebx", 0, 'F'), "msg.cpuid.powerOnChecks"},
        {kZen, Mask("80000001.edx", 20, '0') + "guestOS = windows9",
         "msg.cpuid.guestMissingNXWin8"},
        {kZen, "featMask.vm.cpuid.RTM = Min:1", "msg.featurecompat.requirement.bool.mustBeTrue"},
        {kZen, "featMask.kpl.cpuid.RTM = Val:1\nvirtualHW.version = 8",
         "msg.featurecompat.invalidmask"},
        {kZen.With(CPUID_LM, 0), "guestOS = other-64",
         "msg.featurecompat.requirement.bool.mustBeTrue"},
    };
    for (const auto& c : kCases) {
        EXPECT_FALSE(PowerOn(c.host, c.settings, c.numVCPUs)) << c.message;
        EXPECT_THAT(TakeMessages(), HasSubstr(c.message));
    }
}

TEST_F(GuestCPUID, AsksBeforeItGoesOnWithoutNesting) {
    for (const unsigned button : {kNo, kYes}) {
        answer = button;
        EXPECT_EQ(PowerOn(kZen, "vhv.enable = TRUE"), button == kYes);
        EXPECT_THAT(
            asked,
            ElementsAre(HasSubstr(
                "Virtualized AMD-V/RVI is not supported on this platform.\nContinue without")));
        EXPECT_EQ(Sees(CPUID_SVM), 0u);
    }
}

TEST_F(GuestCPUID, RegistersDescribeTheSameProcessor) {
    const std::string nested = "vhv.enable = TRUE\n";
    const struct {
        std::string settings;
        uint32_t msr;
        uint64_t value;
    } kCases[] = {
        {"", kMSRVMXBasic, 0},
        {"", kMSRPlatformInfo, 0x80000000},
        {"cpuidFaulting.enable = FALSE", kMSRPlatformInfo, 0},
        {"", kMSRArchCapabilities, 0x2B},
        {Mask("7.edx", 28, '0') + "featMask.vm.misc.mds_no = Max:0", kMSRArchCapabilities, 0x3},
        {"featMask.vm.misc.rsba_no = Max:0", kMSRArchCapabilities, 0x2F},
        {nested, kMSRVMXBasic, 0x00D8100000000001},
        {nested, kMSRVMXPinBased, 0x3F00000016},
        {nested, kMSRVMXSecondary, 0x00153CFE00000000},
        {nested + "featMask.vm.vt.ple = Max:0", kMSRVMXSecondary, 0x001538FE00000000},
        {nested, kMSRVMXEPTCaps, 0xF0106714141},
        {nested + "vvt.eptad = FALSE", kMSRVMXEPTCaps, 0xF0106514141},
        {nested, kMSRVMXEntryControls, 0x1F3FF000011FF},
        {nested + "cpuid.PAT = FALSE", kMSRVMXTrueExit, 0xB3FFFF00036DFB},
        {nested + Mask("7.ebx", 14, '0'), kMSRVMXExitControls, 0x3FFFFF00036DFF},
        {nested, kMSRVMXMisc, 0x401E0},
        {nested, kMSRVMXCR4Fixed1, 0x3727FF},
        {nested, kMSRVMXVMFunc, 1},
    };
    for (const auto& c : kCases) {
        ASSERT_TRUE(PowerOn(kSkylake, c.settings)) << c.settings << TakeMessages();
        EXPECT_EQ(MSR_GetGuest(c.msr), c.value) << std::hex << c.msr << " " << c.settings;
    }
}

// ---- Checkpoints -------------------------------------------------------------------------------

TEST_F(GuestCPUID, MovesOnlyToHostsThatFit) {
    const std::string old = "virtualHW.version = 8\n";
    const Host noAES = kSkylake.With(CPUID_AES, 0);
    const Host bulldozer = kZen.With(CPUID_SIGNATURE, 0x600F12);
    enum Outcome { Same, Refused, Rebuilt };
    const struct {
        Host from;
        Host to;
        std::string settings;
        unsigned answer;
        Outcome outcome;
        const char* told;
    } kCases[] = {
        {kSkylake, kSkylake, "", kNo, Same, ""},
        {noAES, kSkylake, "", kNo, Same, ""},
        {kSkylake, noAES, "", kNo, Refused, "cpuid.aes - Bool:Min:1"},
        {kSkylake, noAES, "", kYes, Rebuilt, "Feature 'cpuid.aes' was absent"},
        {kSkylake, noAES, "featMask.kpl.cpuid.PSN = Max:0", kYes, Refused, "cpuid.aes"},
        {kSkylake, kZen, "", kNo, Refused, "cpuid.intel"},
        {kSkylake, kSkylake, old, kNo, Same, "dstCPUID"},
        {kZen, kZen, old, kNo, Same, "dstCPUID"},
        {kSkylake, noAES, old, kNo, Refused, "CPUID test failed: 1.ecx."},
        {noAES, kSkylake, old, kNo, Refused, "usermode feature set incompatible"},
        {noAES, kSkylake, old + "featMask.kpl.cpuid.PSN = Max:0", kNo, Same, "kplMasksInCpt = 1"},
        {kSkylake, noAES, old + "checkpoint.disableCpuCheck = TRUE", kNo, Rebuilt,
         "ignoring mismatch"},
        {noAES.With(CPUID_XSAVE, 0), kSkylake, old + Mask("7.ebx", 5, '0'), kYes, Refused, "1.ecx"},
        {kSkylake, kZen, old, kNo, Refused, "The vendor of the processors"},
        {bulldozer, kZen, old, kNo, Same, ""},
        {kZen, bulldozer, old, kNo, Refused, "CPUID test failed: 1.eax."},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(&c - kCases);
        ASSERT_TRUE(PowerOn(c.from, c.settings)) << TakeMessages();
        const CPUIDArray before = *kSharedGuestCPUID.Get(0);
        TestCheckpoint checkpoint;
        ASSERT_EQ(checkpoint.Save(CPUID_Checkpoint), CHECKPOINT_DONE);

        ASSERT_TRUE(Start(c.to, c.settings));
        answer = c.answer;
        EXPECT_EQ(checkpoint.Restore(CPUID_Checkpoint),
                  c.outcome == Refused ? CHECKPOINT_IO_ERROR : CHECKPOINT_DONE);
        EXPECT_THAT(TakeLog(), HasSubstr(c.told));
        if (c.outcome != Refused) {
            const CheckpointModeScope restoring(CHECKPOINT_MODE_RESTORING);
            ASSERT_TRUE(Finish()) << TakeMessages();
            EXPECT_EQ(CPUID_ArrayToSet(*kSharedGuestCPUID.Get(0)) == CPUID_ArrayToSet(before),
                      c.outcome == Same);
            EXPECT_LE(Sees(CPUID_AES), CPUID_GetField(&c.to.cpu, CPUID_AES));
            EXPECT_LE(Sees(Word(0xB, 1, CPUID_EBX)), 1u);  // not the host's topology
        }
    }
}

// Whoever moves it is told by the destination's messages, which nobody there has read.
TEST_F(GuestCPUID, AMoveThatDoesNotFitSaysWhy) {
    ASSERT_TRUE(PowerOn(kSkylake, ""));
    TestCheckpoint checkpoint;
    ASSERT_EQ(checkpoint.Save(CPUID_Checkpoint), CHECKPOINT_DONE);
    ASSERT_TRUE(Start(kSkylake.With(CPUID_AES, 0), ""));
    movesHere = true;
    EXPECT_EQ(checkpoint.Restore(CPUID_Checkpoint), CHECKPOINT_IO_ERROR);
    movesHere = false;
    EXPECT_TRUE(asked.empty());
    EXPECT_EQ(TakeMessages(),
              "msg.featurecompat.requirement.bool.mustBeTrue msg.checkpoint.cpucheck.fail.feature");
}

TEST_F(GuestCPUID, DamagedCheckpointsFail) {
    const struct {
        const char* settings;
        void (*damage)(TestCheckpoint& checkpoint);
        int32_t result;
    } kCases[] = {
        {"",
         [](TestCheckpoint& c) {
             c.Set({"guestCpuid:eaxIn", 1}, uint32_t{0});
         },
         CHECKPOINT_FAILED},
        {"", [](TestCheckpoint& c) { c.Set("guestCpuid:numEntries", UINT32_MAX); },
         CHECKPOINT_FAILED},
        {"", [](TestCheckpoint& c) { c.Clear(); }, CHECKPOINT_FAILED},
        {"vhv.enable = TRUE", [](TestCheckpoint&) { ConfigDB_Unset("vhv.enable"); },
         CHECKPOINT_IO_ERROR},
        {"virtualHW.version = 8",
         [](TestCheckpoint& c) {
             c.Erase({"hostCpuid:data", 1, 2});
         },
         CHECKPOINT_FAILED},
        // The other form is there, too.
        {"virtualHW.version = 8", [](TestCheckpoint& c) { c.Erase("guestCpuid:numEntries"); },
         CHECKPOINT_DONE},
    };
    for (const auto& c : kCases) {
        ASSERT_TRUE(PowerOn(kSkylake, c.settings));
        TestCheckpoint checkpoint;
        ASSERT_EQ(checkpoint.Save(CPUID_Checkpoint), CHECKPOINT_DONE);
        EXPECT_EQ(checkpoint.Has({"guestCpuidD_2:ebx", 0}),
                  std::string_view(c.settings).starts_with("virtualHW"));
        ASSERT_TRUE(Start(kSkylake, c.settings));
        c.damage(checkpoint);
        EXPECT_EQ(checkpoint.Restore(CPUID_Checkpoint), c.result) << &c - kCases;
    }
}

TEST_F(GuestCPUID, CheckpointsListTheRequirements) {
    ASSERT_TRUE(PowerOn(kZen, ""));
    TestCheckpoint checkpoint;
    ASSERT_EQ(checkpoint.Save("FeatureCompat"), CHECKPOINT_DONE);
    EXPECT_TRUE(checkpoint.Has({"feature", 20}));
    EXPECT_THAT((std::array<uint64_t, 3>{checkpoint.Get<uint8_t>({"operation", 0}),
                                         checkpoint.Get<uint64_t>({"val", 0}),
                                         checkpoint.Get<uint8_t>({"type", 0})}),
                ElementsAre(1, 1, 0));
    EXPECT_EQ(checkpoint.Restore("FeatureCompat"), CHECKPOINT_DONE);
}

}  // namespace
