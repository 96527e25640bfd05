// The module "CPUID": reads the host's when the process starts; at power-on has the guest's made,
// checks it, and hands it to the monitor.
#include <algorithm>

#include "lib/config/configDB.h"
#include "lib/cpuid/cpuidFields.h"
#include "lib/cpuid/cpuidNames.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/url.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/productState/productState.h"
#include "lib/string/str.h"
#include "lib/user/msg.h"
#include "qev/calls/chipset.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/host/host.h"
#include "qev/main/host/vmmonUser.h"
#include "qev/main/vm.h"
#include "vmcore/cpu/featureCompat.h"
#include "vmcore/cpu/guestCpuid.h"
#include "vmcore/cpu/hostCpuid.h"
#include "vmcore/cpu/hvCaps.h"
#include "vmcore/cpu/msr.h"
#include "vmcore/cpu/vcpuContext.h"
#include "vmcore/cpu/winVbs.h"
#include "vmcore/memory/physMem.h"

namespace {

std::vector<CPUIDSet> hostCPUs;
CPUIDSet host;
CPUIDSet hostForVM;

CPUIDSet& guest = cpuidGuestSets.guest;

// ---- The process -------------------------------------------------------------------------------

bool CPUID_Init() {
    auto cpus = CPUID_CollectAllCPUs(static_cast<size_t>(CPUID_NumHostCPUs()), VMMon_GetAllCPUID);
    if (!cpus) {
        return false;
    }
    hostCPUs = std::move(*cpus);
    host = CPUID_Consolidate(hostCPUs);
    CPUID_Log("hostCPUID", &host, CPUIDIdentity::With);
    Log("CPUID differences from hostCPUID.\n");
    for (int i = 0; const CPUIDSet& cpu : hostCPUs) {
        CPUID_Log(Str_AsprintfOrPanic("CPUID[%d]", i++).c_str(), &cpu, CPUIDIdentity::With, &host);
    }
    return host.vendor == CPUID_VENDOR_INTEL || host.vendor == CPUID_VENDOR_AMD ||
           host.vendor == CPUID_VENDOR_HYGON ||
           Msg_Hint(MsgHintType::OkCancel,
                    "@&!*@*@(msg.cpuid.unsupportedVendor)The system's CPU vendor is not supported "
                    "by %s. Running on this system may result in unpredictable behavior. Do you "
                    "want to continue?",
                    ProductState_GetName()) != MsgHintAnswer::Cancel;
}

void CPUID_Exit() {
    hostCPUs.clear();
    host = hostForVM = {};
}
INIT_ROW(18, "CPUID", CPUID_Init, CPUID_Exit);

bool CPUIDLate_Init() {
    CPUIDSet virtualizable = host;
    CPUID_RemoveUnvirtualizable(&virtualizable, MSR_GetHostCache());
    hostForVM = CPUID_AddSyntheticFeatures(std::move(virtualizable));
    VMFeature_CPUIDApplyMasks(&hostForVM, FeatureCompat_GetKPLMasks());
    return true;
}
INIT_ROW(20, "CPUIDLate", CPUIDLate_Init, nullptr);

// ---- Making the guest --------------------------------------------------------------------------

// Tells the user, and returns false.
template <typename... Arguments>
bool Refuse(const char* message, Arguments... arguments) {
    if constexpr (sizeof...(arguments) == 0) {
        Msg_AppendString(message);
    } else {
        Msg_AppendFormatted(message, arguments...);
    }
    Msg_Post(MsgSeverity::Error);
    return false;
}

bool MakeGuest() {
    const int cores = CPUID_GetCoresPerSocket(false);
    if (cores == 0) {
        return false;
    }
    const uint32_t coresLeaf =
        host.vendor == CPUID_VENDOR_INTEL ? CPUID_LEAF_CACHES : CPUID_LEAF_SIZES;
    if (cores > 1 && CPUID_FindLeaf(&host, coresLeaf, 0) == nullptr) {
        return Refuse(
            "@&!*@*@(msg.cpuid.noMultiCoreSupport2)This system does not support multi-core CPUs "
            "and therefore cannot run a virtual machine configured with multi-core CPUs. If this "
            "system does have a multi-core CPU, check the system BIOS for a 'Limit CPUID value' "
            "option and disable it.");
    }
    CPUID_BuildGuest(nullptr);
    CPUID_SetField(&guest, CPUID_ARCH_CAPABILITIES,
                   guest.vendor == CPUID_VENDOR_INTEL && CPUID_Has(&guest, CPUID_IBRSIBPB) &&
                       !ConfigDB_GetBool(false, "archcap.disable"));
    return true;
}

void PrepareCheckpointMask() {
    if (!Checkpoint_IsRestoring()) {
        CPUID_BuildCheckpointMask();
        return;
    }
    // Updates of microcode have added these to processors that guests were running on.
    for (const CPUIDField control : {CPUID_IBRSIBPB, CPUID_STIBP, CPUID_SSBD, CPUID_FCMD,
                                     CPUID_ARCH_CAPABILITIES, CPUID_MDCLEAR, CPUID_LEAF88_IBPB}) {
        CPUID_ClearField(&cpuidGuestSets.checkpointMask, control);
    }
}

// A later resume must lay memory out for the same width.
bool RecordPhysBits() {
    const auto shown = static_cast<int>(CPUID_GetField(&guest, CPUID_PHYS_BITS));
    const auto configured = static_cast<int>(PhysMem_GetPhysBits());
    if (shown != configured) {
        return Refuse(
            "@&!*@*@(msg.checkpoint.PASizeMismatch2)Physical memory size mismatch: %d(cpuid) != "
            "%d(config). The virtual machine cannot be powered on.",
            shown, configured);
    }
    ConfigDB_SetInt32(configured, "monitor.phys_bits_used");
    if (ConfigDB_IsModified()) {
        ConfigDB_WriteConfig();
    }
    return true;
}

void Publish(int vcpu) {
    vcpuContextPtrs[vcpu]->coresPerSocket = static_cast<uint8_t>(CPUID_GetCoresPerSocket(true));
    const uint32_t id = CPUID_VCPUToAPICID(vcpu);
    CPUIDSet own = guest;
    CPUID_SetField(&own, CPUID_APIC_ID, id);
    if (CPUID_Has(&own, CPUID_X2APIC) &&
        CPUID_GetField(&own, CPUID_NUM_LEVELS) >= CPUID_LEAF_TOPOLOGY) {
        CPUID_EditRegs(&own, CPUID_LEAF_TOPOLOGY, 0).edx = id;
        CPUID_EditRegs(&own, CPUID_LEAF_TOPOLOGY, 1).edx = id;
    }
    CPUID_ArrayFill(kSharedGuestCPUID.Get(vcpu), &own);
}

// ---- Checks ------------------------------------------------------------------------------------

bool CheckAPICIDs() {
    constexpr uint32_t kLastXAPICID = 254;
    return CPUID_VCPUToAPICID(theCurrentVM->numVCPUs - 1) <= kLastXAPICID ||
           CPUID_X2APICHandoff() ||
           Refuse(
               "@&!*@*@(msg.cpuid.coresPerSocketInvalidAPICID)The virtual machine cannot be "
               "powered on because the virtual CPU topology requires that X2APIC and VVTD be "
               "enabled.");
}

// The bits that masks demand with "T" or forbid with "F".
bool FitsMasks(uint32_t leaf, uint32_t subleaf, CPUIDReg reg) {
    uint32_t wanted = 0;
    uint32_t checked = 0;
    CPUID_FoldMasks(leaf, subleaf, reg, "TF", &checked);
    if (checked == 0) {
        return true;
    }
    CPUID_FoldMasks(leaf, subleaf, reg, "T", &wanted);
    if (leaf == CPUID_LM.leaf && reg == CPUID_LM.reg && GuestOS_Is64Bit(GuestOS_GetId())) {
        wanted &= ~CPUID_LM.Mask();  // its own boot loader complains
        checked &= ~CPUID_LM.Mask();
    }
    const uint32_t found = CPUID_GetRegs(&guest, leaf, subleaf)[reg] & checked;
    if (found != wanted) {
        Log("CPUID PowerOn checks failed [%x.%x][%s] -- %x != %x\n", leaf, subleaf,
            CPUID_RegName(reg), found, wanted);
    }
    return found == wanted;
}

bool FitsMasks() {
    for (const CPUIDFixedLeaf& fixed : CPUIDFixedLeaves) {
        for (uint32_t subleaf = 0; fixed.checked && subleaf < fixed.subleaves; subleaf++) {
            if (!std::ranges::all_of(kCPUIDRegs, [&](CPUIDReg reg) {
                    return FitsMasks(fixed.leaf, subleaf, reg);
                })) {
                return false;
            }
        }
    }
    return true;
}

bool CheckGuest() {
    if (!CPUID_Has(&guest, CPUID_NUM_LEVELS)) {
        return Refuse(
            "@&!*@*@(msg.cpuid.guestCpuidLoLevelsZero)The virtual machine requires a nonzero "
            "number of basic cpuid levels (value of register eax for cpuid level 0).");
    }
    if (CPUID_Has(&guest, CPUID_FFXSR) && !CPUID_Has(&host, CPUID_FFXSR)) {
        return Refuse(
            "@&!*@*@(msg.cpuid.guestRequiresFFXSR)The processor does not support FFXSR and this "
            "virtual machine requires it. This virtual machine cannot be powered on.");
    }
    if (CPUID_Has(&guest, CPUID_AVX2) && !CPUID_Has(&guest, CPUID_AVX)) {
        return Refuse(
            "@&!*@*@(msg.cpuid.guestRequiresAVX2noAVX)This virtual machine requires AVX2 but AVX "
            "is not present. This virtual machine cannot be powered on.");
    }
    if (!CPUID_Has(&guest, CPUID_FXSR)) {
        return Refuse(
            "@&!*@*@(msg.cpuid.guestRequiresFXSR)This virtual machine requires FXSR. This virtual "
            "machine cannot be powered on.");
    }
    if (!FitsMasks()) {
        return Refuse(
            "@&!*@*@(msg.cpuid.powerOnChecks)The processor does not support a required feature for "
            "this virtual machine. The virtual machine cannot be powered on.");
    }
    if (!CPUID_Has(&guest, CPUID_NX) && GuestOS_IsWin8OrHigher(GuestOS_GetId())) {
        return Refuse(
            "@&!*@*@(msg.cpuid.guestMissingNXWin8)NX/XD is required by %s guests.  The processor "
            "must support NX/XD and it must be enabled in the BIOS.",
            GuestOS_IdToName(GuestOS_GetId()));
    }
    return true;
}

// False when the user won't do without it.
bool AdviseOnNesting() {
    constexpr unsigned kNo = 1;
    const std::string name = Msg_LocalizeString(HV_FeatureName(true));
    if (MsgList reasons; GuestOS_ConfigGetBool("vhv.enable") && !CPUID_CheckVHV(&reasons)) {
        if (MsgQuestion(Msg_YesNoButtons, kNo,
                        "@&!*@*@(msg.cpuid.noVHVQuestion)%sContinue without virtualized %s?\n",
                        Msg_ListToString(reasons).c_str(), name.c_str()) == kNo) {
            return false;
        }
        FeatureCompat_DeclineVHV();
    }
    if (GuestOS_IsZULkernel(GuestOS_GetId()) && !CPUID_HasHV(&guest)) {
        Msg_AppendAndPost(
            MsgSeverity::Warning,
            "@&!*@*@(msg.cpuid.vhv.disabledForZUL)Virtualized %s is disabled for this ZUL virtual "
            "machine. You will only be able to run 32-bit nested virtual machines.",
            name.c_str());
    }
    return true;
}

bool Advise() {
    if (guest.vendor == CPUID_VENDOR_INTEL && WinVBS_IsEnabled() &&
        !CPUID_Has(&guest, CPUID_SMEP)) {
        Msg_AppendAndPost(MsgSeverity::Error,
                          "@&!*@*@(msg.vbs.noSmep)Running a VBS guest on a CPU lacking SMEP will "
                          "result in severely degraded performance.");
    }
    if (!AdviseOnNesting()) {
        return false;
    }
    constexpr int kSlowestMHz = 250;
    constexpr uint32_t kRequirementsPage = 4;
    if (const auto mhz = static_cast<int>(Host_GetTSCkHz() / 1000); mhz < kSlowestMHz) {
        Msg_Hint(MsgHintType::Ok,
                 "@&!*@*@(msg.cpuid.unqualified)This processor might not run %s with acceptable "
                 "performance. The estimated processing speed is %d Mhz. Refer to %s for this "
                 "product's minimum requirements.\n",
                 ProductState_GetName(), mhz,
                 URL_Get(kRequirementsPage, true).value_or("").c_str());
    }
    Log("Minimum ucode level: 0x%08x\n",
        static_cast<uint32_t>(CPUID_GetMinMicrocode() >>
                              (host.vendor == CPUID_VENDOR_INTEL ? 32 : 0)));
    return true;
}

// ---- Power -------------------------------------------------------------------------------------

bool CPUID_PowerOn() {
    CPUID_ArrayFill(SharedArea_GetPerVM<CPUIDArray>("hostCPUID"), &host);
    Log("CPUID Maximum Physical Address Bits supported across all CPUs: %d\n",
        CPUID_GetHostMaxPhysAddrBits());
    if (guest.leaves.empty() && !MakeGuest()) {  // else a checkpoint has brought it
        return false;
    }
    if (!FeatureCompat_Enabled()) {
        PrepareCheckpointMask();
    }
    if (!RecordPhysBits()) {
        return false;
    }
    Log("Full guest CPUID with differences from hostCPUID highlighted.\n");
    CPUID_LogCompare("guest vs. host CPUID", &guest, &host);
    if (!CheckAPICIDs()) {
        return false;
    }
    for (int vcpu = 0; vcpu < theCurrentVM->numVCPUs; vcpu++) {
        Publish(vcpu);
    }
    return CheckGuest() && Advise();
}

void PowerOff(Device*) { CPUID_PowerOff(); }
POWERON_ROW(153, "CPUID", CPUID_PowerOn, PowerOff);

}  // namespace

const CPUIDSet* CPUID_GetHost() { return &host; }
const CPUIDSet* CPUID_GetHostForVM() { return &hostForVM; }

int CPUID_NumHostCPUs() {
    static const int count = std::max(Hostinfo_NumProcessors(), 1);
    return count;
}

int CPUID_GetHostMaxPhysAddrBits() {
    constexpr uint32_t kWithoutLeaf = 36;
    uint32_t widest = 32;
    for (const CPUIDSet& cpu : hostCPUs) {
        const bool tells = CPUID_FindLeaf(&cpu, CPUID_LEAF_SIZES, 0) != nullptr;
        widest = std::max(widest, tells ? CPUID_GetField(&cpu, CPUID_PHYS_BITS) : kWithoutLeaf);
    }
    return static_cast<int>(widest);
}

bool CPUID_X2APICHandoff() {
    return HWVersionQEV_ConfigGetBool("apic.x2apic.handoff") &&
           GuestOS_ConfigGetBool("apic.x2apic.force") && vvtdLoaded &&
           CPUID_Has(CPUID_GetGuest(), CPUID_X2APIC);
}

void CPUID_SetSGXEPC(uint64_t base, uint64_t size) {
    const auto store = [](CPUIDField low, CPUIDField high, uint64_t value) {
        CPUID_SetField(&guest, low, static_cast<uint32_t>(value >> low.shift));
        CPUID_SetField(&guest, high, static_cast<uint32_t>(value >> 32));
    };
    store(CPUID_EPC_BASE_LOW, CPUID_EPC_BASE_HIGH, base);
    store(CPUID_EPC_SIZE_LOW, CPUID_EPC_SIZE_HIGH, size);
    for (int vcpu = 0; vcpu < theCurrentVM->numVCPUs; vcpu++) {
        Publish(vcpu);
    }
}

void CPUID_SetAltMovCR8(bool on) { CPUID_SetField(&guest, CPUID_EXTAPICSPC, on); }

bool CPUID_SaveNeeded(void*) { return false; }
