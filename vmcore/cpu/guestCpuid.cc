// Makes the guest's CPUID: topology, the first half of the construction, masks, the leaves of the
// second half, and the reserved bits that follow from the result.
#include "vmcore/cpu/guestCpuid.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "lib/config/configDB.h"
#include "lib/cpuid/cpuidFields.h"
#include "lib/cpuid/cpuidMask.h"
#include "lib/cpuid/cpuidNames.h"
#include "lib/log/log.h"
#include "lib/user/msg.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/vm.h"
#include "vmcore/cpu/featureCompat.h"
#include "vmcore/cpu/hostCpuid.h"
#include "vmcore/cpu/hvCaps.h"
#include "vmcore/cpu/hyperV.h"
#include "vmcore/cpu/msr.h"
#include "vmcore/cpu/x86Bits.h"
#include "vmcore/memory/physMem.h"
#include "vmcore/monitorControl.h"
#include "vmcore/time/timeTrackerShared.h"

CPUIDGuestSets cpuidGuestSets;

namespace {

constexpr uint32_t kIntelCoreFamily = 6;

bool IsIntel(const CPUIDSet* set) { return set->vendor == CPUID_VENDOR_INTEL; }

bool IsOneOf(uint32_t model, std::initializer_list<uint32_t> models) {
    return std::ranges::find(models, model) != models.end();
}

// 0 for all but Intel's family 6.
uint32_t IntelCoreModel(const CPUIDSet* set) {
    const CPUIDModel model = CPUID_GetModel(set);
    return IsIntel(set) && model.family == kIntelCoreFamily ? model.model : 0;
}

void Clear(CPUIDSet* set, std::initializer_list<CPUIDField> fields) {
    for (const CPUIDField field : fields) {
        CPUID_ClearField(set, field);
    }
}

void Set(CPUIDSet* set, std::initializer_list<CPUIDField> fields) {
    for (const CPUIDField field : fields) {
        CPUID_SetField(set, field);
    }
}

void Limit(CPUIDSet* set, CPUIDField field, uint32_t most) {
    CPUID_SetField(set, field, std::min(CPUID_GetField(set, field), most));
}

// ---- Topology ----------------------------------------------------------------------------------

int coresPerSocket = 0;  // 0: not decided

uint32_t Cores() { return static_cast<uint32_t>(CPUID_GetCoresPerSocket(true)); }
// How many bits of an APIC id tell the core within its socket.
uint32_t CoreBits() { return std::bit_width(Cores() - 1); }

void DescribeCores(CPUIDSet* set) {
    const uint32_t cores = Cores();
    const uint32_t ids = 1u << CoreBits();
    if (cores == 1) {
        Clear(set, {CPUID_HTT, CPUID_CMPLEGACY});
    }
    if (!IsIntel(set)) {
        CPUID_SetField(set, CPUID_LOGICAL_CPUS, cores == 1 ? 0 : cores);
        CPUID_SetField(set, CPUID_CORE_ID_BITS, CoreBits());
        CPUID_SetField(set, CPUID_LAST_CORE, cores - 1);
        return;
    }
    CPUID_SetField(set, CPUID_LOGICAL_CPUS, ids);
    const auto lastLevel = static_cast<uint8_t>(GuestOS_ConfigGetInt32("cpuid.maxCacheLevel"));
    for (auto& [leaf, subleaf, regs] : set->leaves) {
        if (leaf != CPUID_LEAF_CACHES) {
            continue;
        }
        if (CPUID_CACHE_LEVEL.From(regs.eax) > lastLevel) {
            regs = {};
            continue;
        }
        regs.eax = CPUID_CACHE_PACKAGE_CORES.Into(regs.eax, ids - 1);
        if (CPUID_CACHE_SHARERS.From(regs.eax) != 0) {
            regs.eax = CPUID_CACHE_SHARERS.Into(regs.eax, ids - 1);
        }
    }
}

// ---- The first half ----------------------------------------------------------------------------

void SetBrandString(CPUIDSet* set) {
    if (ConfigDB_NotSet("cpuid.brandString") ||
        CPUID_GetField(CPUID_GetHost(), CPUID_NUM_EXT_LEVELS) < CPUID_LEAF_BRAND_LAST) {
        return;
    }
    std::string brand = ConfigDB_GetString("", "cpuid.brandString").value_or("");
    if (brand.size() >= kCPUIDBrandBytes) {
        Log("Guest cpuid.brandString truncated to 47 characters.\n");
        brand.resize(kCPUIDBrandBytes - 1);
    }
    Log("Guest cpuid.brandString set to \"%s\"\n", brand.c_str());
    brand.resize(kCPUIDBrandBytes - 1, IsIntel(set) ? '\0' : ' ');
    CPUIDRegs leaves[kCPUIDBrandBytes / sizeof(CPUIDRegs)];
    memcpy(leaves, brand.c_str(), sizeof leaves);
    for (uint32_t i = 0; i < std::size(leaves); i++) {
        CPUID_SetLeaf(set, CPUID_LEAF_BRAND + i, 0, leaves[i]);
    }
}

void AdjustForIntel(CPUIDSet* set) {
    const bool isWestmere = IsOneOf(IntelCoreModel(set), {0x25, 0x2C, 0x2F});
    const bool isSandyOrIvyBridge = IsOneOf(IntelCoreModel(set), {0x2A, 0x2D, 0x3A, 0x3E});
    if (isWestmere) {
        Clear(set, {CPUID_PCID, CPUID_PDPE1GB});
    } else if (isSandyOrIvyBridge) {
        Clear(set, {CPUID_XSAVEOPT, CPUID_PDPE1GB});
    }
    Set(set, {CPUID_TSC_ADJUST, CPUID_TSC_DEADLINE});
    const GuestOSId guest = GuestOS_GetId();
    if (!GuestOS_IsZULkernel(guest) || guest == GUEST_OS_ZULKERNEL7) {
        CPUID_ClearField(set, CPUID_DS);
    }
}

enum class Origin { New, Restored };

void CPUID_SetPMULeaf(CPUIDSet* set, Origin origin) {
    constexpr uint32_t kLastVersion = 4;
    constexpr uint32_t kMostGeneral = 8;
    constexpr uint32_t kMostEvents = 7;
    constexpr uint32_t kMostFixed = 3;
    const bool enabled = ConfigDB_GetBool(false, "vpmc.enable");
    if (!enabled && origin == Origin::New) {
        CPUID_ClearField(set, CPUID_PERFCORE);
    }
    if (!IsIntel(set) || CPUID_FindLeaf(set, CPUID_LEAF_COUNTERS, 0) == nullptr ||
        CPUID_GetField(set, CPUID_NUM_LEVELS) < CPUID_LEAF_COUNTERS ||
        (enabled && origin == Origin::Restored)) {
        return;
    }
    Limit(set, CPUID_PMC_VERSION, enabled ? kLastVersion : 1);
    Limit(set, CPUID_PMC_NUM_GENERAL, kMostGeneral);
    Limit(set, CPUID_PMC_NUM_EVENTS, kMostEvents);
    Limit(set, CPUID_PMC_NUM_FIXED, enabled ? kMostFixed : 0);
    if (!enabled) {
        CPUID_ClearField(set, CPUID_PMC_FIXED_WIDTH);
        CPUID_SetField(set, CPUID_PMC_MISSING_EVENTS, UINT32_MAX);
    }
}

// ---- Masks -------------------------------------------------------------------------------------

// macOS refuses processors that are newer than itself. Null when it takes the model.
const char* DarwinModelMask(GuestOSId guest, uint32_t model) {
    constexpr const char* kLynnfield = "----:----:----:0001:----:----:1110:0101";
    constexpr const char* kSandyBridge = "----:----:----:0010:----:----:1010:0111";
    constexpr const char* kIvyBridge = "----:----:----:0011:----:----:1010:1001";
    constexpr const char* kHaswell = "----:----:----:0100:----:----:0101:0001";
    constexpr const char* kSkylake = "----:----:----:0100:----:----:1110:0011";
    if (guest <= GUEST_OS_DARWIN9_64) {
        return nullptr;
    }
    if (guest <= GUEST_OS_DARWIN10_64) {
        return model >= 0x1F ? kLynnfield : nullptr;
    }
    if (guest <= GUEST_OS_DARWIN11_64) {
        return model >= 0x2E ? kSandyBridge : nullptr;
    }
    if (guest == GUEST_OS_DARWIN12_64) {
        return model >= 0x3B ? kIvyBridge : nullptr;
    }
    if (guest > GUEST_OS_DARWIN17_64) {
        Warning("Assuming most recent known Darwin masks are suitable.\n");
    }
    const bool knowsSkylake = guest >= GUEST_OS_DARWIN16_64;
    if (model < 0x30 || IsOneOf(model, {0x3A, 0x3C, 0x45, 0x46}) ||
        (knowsSkylake && IsOneOf(model, {0x4E, 0x5E}))) {
        return nullptr;
    }
    if (model == 0x3E) {
        return kIvyBridge;
    }
    return !knowsSkylake || IsOneOf(model, {0x3D, 0x3F, 0x47, 0x4F, 0x56}) ? kHaswell : kSkylake;
}

// Looks the settings up once for the several hundred registers of a guest.
class Masks {
  public:
    // The configured mask over the default one.
    std::string Get(uint32_t leaf, uint32_t subleaf, CPUIDReg reg,
                    const char* between = nullptr) const {
        std::string mask = CPUID_DefaultMask(guest_, leaf, subleaf, reg, vendor_, hwVersion_);
        if (between != nullptr) {
            CPUID_MergeMask(&mask, between);
        }
        const std::optional configured = CPUID_GetConfigMask(leaf, subleaf, reg, vendor_);
        if (configured && CPUID_IsValidMask(*configured)) {
            CPUID_MergeMask(&mask, *configured);
        }
        return mask;
    }

    // Returns the leaf as it is afterwards.
    CPUIDRegs Apply(CPUIDSet* set, uint32_t leaf, uint32_t subleaf = 0) const {
        CPUIDRegs regs = CPUID_GetRegs(set, leaf, subleaf);
        for (const CPUIDReg reg : kCPUIDRegs) {
            const bool isSignature = leaf == CPUID_SIGNATURE.leaf && reg == CPUID_SIGNATURE.reg;
            const std::string mask =
                Get(leaf, subleaf, reg, isSignature ? ModelMask(set) : nullptr);
            uint32_t ones = 0;
            uint32_t forced = 0;
            CPUID_ParseMask(mask, "1", &ones);
            CPUID_ParseMask(mask, "01R", &forced);
            regs[reg] = (regs[reg] & ~forced) | ones;
        }
        CPUID_SetLeaf(set, leaf, subleaf, regs);
        return regs;
    }

  private:
    const char* ModelMask(const CPUIDSet* set) const {
        return GuestOS_IsDarwin(guest_) && IntelCoreModel(set) != 0 &&
                       !ConfigDB_GetBool(false, "cpuid.inhibitDarwinMasks")
                   ? DarwinModelMask(guest_, IntelCoreModel(set))
                   : nullptr;
    }

    const GuestOSId guest_ = GuestOS_GetId();
    const CPUIDVendor vendor_ = CPUID_GetHost()->vendor;
    const uint32_t hwVersion_ = CPUID_GetHWVersion();
};

bool HasNextSubleaf(const CPUIDSet* set, uint32_t leaf, uint32_t subleaf, const CPUIDRegs& regs) {
    switch (leaf) {
        case CPUID_LEAF_CACHES:
            return regs.eax != 0;
        case CPUID_LEAF_MORE_FEATURES:
            return subleaf < CPUID_GetRegs(set, leaf).eax;
        case CPUID_LEAF_TOPOLOGY:
            return regs.ebx != 0;
        case CPUID_LEAF_XSAVE:
            return CPUID_Has(set, CPUID_XSAVE);
        default:
            return false;
    }
}

void ApplyMaskStrings(const Masks& masks, CPUIDSet* set) {
    constexpr uint32_t kMostSubleaves = 64;
    const uint32_t lastBasic = CPUID_LastLeafBelow(set, CPUID_LEAF_HYPERVISOR);
    for (uint32_t leaf = 0; leaf <= lastBasic; leaf++) {
        for (uint32_t subleaf = 0; subleaf < kMostSubleaves; subleaf++) {
            if (!HasNextSubleaf(set, leaf, subleaf, masks.Apply(set, leaf, subleaf))) {
                break;
            }
        }
    }
    const uint32_t lastExtended = CPUID_LastLeafBelow(set, UINT32_MAX);
    for (uint32_t leaf = CPUID_LEAF_EXTENDED; leaf <= lastExtended; leaf++) {
        masks.Apply(set, leaf);
    }
}

// ---- The second half ---------------------------------------------------------------------------

void AddHyperVLeaves(CPUIDSet* set, int32_t version) {
    if (version >= 1) {
        constexpr uint32_t kSignature = 0x31237648;  // "Hv#1"
        CPUID_SetLeaf(set, CPUID_LEAF_HV_INTERFACE, 0, {.eax = kSignature});
        Set(set, {CPUID_HV_DYNAMIC_PARTITIONING, CPUID_HV_RELAXED_TIMING});
        if (HWVersionQEV_ConfigGetBool("cpu.allow128")) {
            CPUID_SetField(set, CPUID_HV_MAX_VCPUS, UINT32_MAX);
        }
    }
    if (version >= 2) {
        Set(set, {CPUID_HV_HYPERCALL_MSRS, CPUID_HV_VP_INDEX_MSR, CPUID_HV_TIME_REF_COUNT,
                  CPUID_HV_REFERENCE_TSC, CPUID_HV_TIMER_FREQUENCIES, CPUID_HV_CRASH_MSRS});
    }
    if (version >= 3 && HV_HostHasVirtualInterruptDelivery() &&
        !ConfigDB_GetBool(false, "monitor.disable_guest_idle_msr")) {
        Set(set, {CPUID_HV_GUEST_IDLE_MSR, CPUID_HV_GUEST_IDLE});
    }
    if (version >= 4) {
        Set(set, {CPUID_HV_APIC_MSRS, CPUID_HV_FREQUENCY_MSRS});
    }
}

void BuildHypervisorLeaves(const Masks& masks, CPUIDSet* set) {
    CPUID_RemoveLeafRange(set, CPUID_LEAF_HYPERVISOR, CPUID_LEAF_HYPERVISOR_LAST);
    const int32_t version = HyperV_GetVersion();
    if (version < 0) {
        CPUID_ClearField(set, CPUID_HYPERVISOR);
    }
    if (CPUID_Has(set, CPUID_HYPERVISOR)) {
        uint32_t name[3];
        memcpy(name, "ZorvanZorvan", sizeof name);
        CPUID_SetLeaf(set, CPUID_LEAF_HYPERVISOR, 0,
                      {CPUID_LEAF_CLOCKS, name[0], name[1], name[2]});
        const auto kHz = [](uint64_t hz) { return static_cast<uint32_t>((hz + 500) / 1000); };
        CPUID_SetLeaf(set, CPUID_LEAF_CLOCKS, 0,
                      {.eax = kHz(*kSharedApparentHz.Get()), .ebx = kHz(*kSharedApicBusHz.Get())});
        AddHyperVLeaves(set, version);
    }
    for (uint32_t leaf = CPUID_LEAF_HYPERVISOR; leaf <= CPUID_LEAF_CLOCKS; leaf++) {
        masks.Apply(set, leaf);
    }
}

void DecideNesting(CPUIDSet* set) {
    constexpr uint32_t kAddressSpaces = 64;
    if (!GuestOS_ConfigGetBool("vhv.enable") || !CPUID_CheckVHV(nullptr)) {
        Clear(set, {CPUID_SVM, CPUID_VMX});
    }
    if (!CPUID_Has(set, CPUID_SVM)) {
        CPUID_RemoveLeaf(set, CPUID_LEAF_SVM);
        return;
    }
    Set(set, {CPUID_SVM_REVISION, CPUID_SVM_NPT, CPUID_SVM_LOCK});
    CPUID_SetField(set, CPUID_SVM_NUM_ASIDS, kAddressSpaces);
    if (MonitorControl_IsSet(MONITOR_CONTROL_DISABLE_NRIP)) {
        CPUID_ClearField(set, CPUID_SVM_NRIP);
    }
}

void DecideMwait(CPUIDSet* set) {
    constexpr int32_t kCacheLine = 64;
    constexpr uint32_t kOneSubstateOfC1 = 0x10;
    const int32_t size = ConfigDB_GetInt32(kPageSize, "monitor.mwait.alignSize");
    const bool exact = HWVersionQEV_ConfigGetBool("cpuid.MWAIT") &&
                       GuestOS_ConfigGetBool("cpuid.MWAIT") &&
                       ConfigDB_NotSet("monitor.mwait.alignSize");
    CPUID_SetField(set, CPUID_MWAIT_MAX_SIZE, static_cast<uint32_t>(size));
    CPUID_SetField(set, CPUID_MWAIT_MIN_SIZE, static_cast<uint32_t>(exact ? kCacheLine : size));
    CPUID_SetField(set, CPUID_MWAIT_EXTENSIONS);
    CPUID_SetField(set, CPUID_MWAIT_INTR_BREAK, ConfigDB_GetBool(true, "monitor.mwait.intrBreak"));
    CPUID_SetField(set, CPUID_MWAIT_SUBSTATES, kOneSubstateOfC1);

    const CPUIDSet* const host = CPUID_GetHost();
    if (CPUID_Has(host, CPUID_MWAIT) && CPUID_Has(host, CPUID_MWAIT_INTR_BREAK) &&
        CPUID_GetField(host, CPUID_MWAIT_MIN_SIZE) >= CPUID_GetField(set, CPUID_MWAIT_MIN_SIZE) &&
        MonitorControl_IsSet(MONITOR_CONTROL_MWAIT_IN_MONITOR)) {
        CPUID_SetField(set, CPUID_MWAIT);
    }
    if (!CPUID_Has(set, CPUID_MWAIT)) {
        CPUID_RemoveLeaf(set, CPUID_LEAF_MWAIT);
    }
}

// Haswell's transactional memory is faulty, until the later steppings for servers.
bool HostHasTSXErratum() {
    const uint32_t model = IntelCoreModel(CPUID_GetHost());
    return IsOneOf(model, {0x3C, 0x45, 0x46}) ||
           (model == 0x3F && CPUID_GetModel(CPUID_GetHost()).stepping <= 2);
}

void DecideSGX(CPUIDSet* set) {
    constexpr uint64_t kLockedAndEnabled = 1 << 0 | 1 << 18;  // of kMSRFeatureControl
    constexpr uint64_t kLaunchControlEnabled = 1 << 17;
    enum FLCMode : uint32_t { FLC_NONE = 0, FLC_LOCKED = 1, FLC_ENABLED = 2 };
    const uint64_t control = MSR_GetHost(kMSRFeatureControl);
    if (!CPUID_Has(set, CPUID_SGX) || !CPUID_Has(set, CPUID_SGX1) ||
        (control & kLockedAndEnabled) != kLockedAndEnabled ||
        !HWVersionQEV_ConfigGetBool("sgx.available") || ConfigDB_GetInt32(0, "sgx.epcSize") <= 0) {
        Clear(set, {CPUID_SGX, CPUID_SGX_LC});
        CPUID_RemoveLeaf(set, CPUID_LEAF_SGX);
        return;
    }
    // The guest has one section of memory for enclaves, which use no more state than it has.
    constexpr uint32_t kAttributes = 1;
    CPUID_SetLeaf(set, CPUID_LEAF_SGX, CPUID_EPC_BASE_LOW.subleaf + 1, {});
    const CPUIDRegs components = CPUID_GetRegs(set, CPUID_LEAF_XSAVE);
    CPUIDRegs& attributes = CPUID_EditRegs(set, CPUID_LEAF_SGX, kAttributes);
    attributes.ecx &= components.eax;
    attributes.edx &= components.edx;

    const FLCMode mode = !CPUID_Has(CPUID_GetHost(), CPUID_SGX_LC) ? FLC_NONE
                         : (control & kLaunchControlEnabled) == 0  ? FLC_LOCKED
                                                                   : FLC_ENABLED;
    *SharedArea_GetPerVM<FLCMode>("hostFLCMode") = mode;
    if (mode == FLC_NONE || (mode == FLC_ENABLED && ConfigDB_GetInt32(0, "sgx.flc.mode") == 0)) {
        CPUID_ClearField(set, CPUID_SGX_LC);
    }
}

bool CanTrace(const CPUIDSet* set) {
    constexpr uint32_t kFirstCounterVersion = 4;
    const CPUIDSet* const host = CPUID_GetHost();
    return ConfigDB_GetBool(false, "pt.enable") && HWVersionQEV_ConfigGetBool("pt.available") &&
           IsIntel(set) && CPUID_GetField(set, CPUID_PMC_VERSION) >= kFirstCounterVersion &&
           CPUID_Has(host, CPUID_PT) && CPUID_Has(host, CPUID_TOPA_OUTPUT_SUPPORTED) &&
           CPUID_Has(host, CPUID_TOPA_ALLOW_MULTIPLE_ENTRIES);
}

// ---- Reserved bits -----------------------------------------------------------------------------

struct FeatureBits {
    CPUIDField feature;
    uint64_t bits;
};

uint64_t BitsOfMissing(std::initializer_list<FeatureBits> features) {
    uint64_t reserved = 0;
    for (const auto& [feature, bits] : features) {
        reserved |= CPUID_Has(CPUID_GetGuest(), feature) ? 0 : bits;
    }
    return reserved;
}

void CPUID_SetGuestReservedCR4() {
    constexpr uint64_t kAlways = 0xFFFFFFFFFF889800;
    *kSharedGuestReservedCR4.Get() = kAlways | BitsOfMissing({{CPUID_VME, 3 << 0},
                                                              {CPUID_SSE, 1 << 10},
                                                              {CPUID_VMX, 1 << 13},
                                                              {CPUID_SMX, 1 << 14},
                                                              {CPUID_FSGSBASE, 1 << 16},
                                                              {CPUID_PCID, 1 << 17},
                                                              {CPUID_XSAVE, 1 << 18},
                                                              {CPUID_SMEP, 1 << 20},
                                                              {CPUID_SMAP, 1 << 21},
                                                              {CPUID_PKU, 1 << 22}});
}

void CPUID_SetGuestReservedEFER() {
    constexpr uint64_t kAlways = 0xFFFFFFFFFFFF2200;
    constexpr uint64_t kSCE = 1 << 0;
    constexpr uint64_t kLME = 1 << 8;
    constexpr uint64_t kSVME = 1 << 12;
    constexpr uint64_t kTCE = 1 << 15;
    const CPUIDSet* const guest = CPUID_GetGuest();
    // Intel's processors have SYSCALL only in long mode.
    const uint64_t syscall = IsIntel(guest) || !CPUID_Has(guest, CPUID_SYSCALL) ? kSCE : 0;
    *SharedArea_GetPerVM<uint64_t>("guestReservedEFER") =
        kAlways | BitsOfMissing({{CPUID_LM, kLME | kEferLMA | syscall},
                                 {CPUID_NX, kEferNXE},
                                 {CPUID_SVM, kSVME},
                                 {CPUID_FFXSR, kEferFFXSR},
                                 {CPUID_TCE, kTCE}});
}

void CPUID_SetGuestReservedDR() {
    constexpr uint64_t kAlwaysDR6 = 0xFFFE1FF0;
    constexpr uint64_t kAlwaysDR7 = 0xFFFFFFFF0000D400;
    constexpr uint64_t kDebugCtlRTM = 1 << 15;
    *SharedArea_GetPerVM<uint64_t>("guestReservedDR6") =
        kAlwaysDR6 | BitsOfMissing({{CPUID_RTM, 1 << 16}});
    *SharedArea_GetPerVM<uint64_t>("guestReservedDR7") =
        kAlwaysDR7 | BitsOfMissing({{CPUID_RTM, 1 << 11}});
    if (CPUID_Has(CPUID_GetGuest(), CPUID_RTM)) {
        *SharedArea_GetPerVM<uint64_t>("msrDebugCtlSupported") |= kDebugCtlRTM;
    }
}

void CPUID_SetGuestReservedAPIC() {
    constexpr uint64_t kBootCPUAndEnable = 1 << 8 | 1 << 11;
    constexpr uint64_t kX2APICMode = 1 << 10;
    const CPUIDSet* const guest = CPUID_GetGuest();
    const uint32_t family = guest->vendor == CPUID_VENDOR_AMD ? CPUID_GetModel(guest).family : 0;
    const int addressBits = IsOneOf(family, {0xF, 0x11})    ? 40
                            : IsOneOf(family, {0x10, 0x12}) ? 48
                                                            : 36;
    const uint64_t address = (uint64_t{1} << addressBits) - kPageSize;
    *SharedArea_GetPerVM<uint64_t>("guestReservedAPIC") =
        ~(address | kBootCPUAndEnable | kX2APICMode) | BitsOfMissing({{CPUID_X2APIC, kX2APICMode}});
}

}  // namespace

const CPUIDSet* CPUID_GetGuest() { return &cpuidGuestSets.guest; }

void CPUID_PowerOff() {
    cpuidGuestSets = {};
    coresPerSocket = 0;
}

uint32_t CPUID_GetHWVersion() {
    return static_cast<uint32_t>(ConfigDB_GetInt32(1, "virtualHW.version"));
}

int CPUID_GetCoresPerSocket(bool quiet) {
    constexpr int kMost = 64;
    if (quiet && coresPerSocket != 0) {
        return coresPerSocket;
    }
    int cores = HWVersionQEV_ConfigGetBool("cpuid.supportsMulticore")
                    ? ConfigDB_GetInt32(1, "cpuid.coresPerSocket")
                    : 1;
    if (cores < 1 || cores > kMost) {
        if (!quiet) {
            Msg_AppendAndPost(MsgSeverity::Error,
                              "@&!*@*@(msg.cpuid.corePerSocketInvalid)Invalid cpuid.coresPerSocket "
                              "value (%d). You must select between 1 and %d cores per socket.",
                              cores, kMost);
            return 0;
        }
        cores = 1;
    }
    const int numVCPUs = std::max(theCurrentVM->numVCPUs, 1);
    if (numVCPUs < cores) {
        cores = numVCPUs;
        if (!quiet) {
            Log("Setting coresPerSocket to match NumVCPUs (%d)\n", cores);
        }
    }
    if (numVCPUs % cores != 0) {
        if (!quiet) {
            Msg_AppendAndPost(MsgSeverity::Error,
                              "@&!*@*@(msg.cpuid.asymmetricalCores)The virtual machine cannot be "
                              "powered on because the number of virtual CPUs is not a multiple of "
                              "the number of cores per socket configured in the virtual machine.");
            return 0;
        }
        cores = 1;
    }
    coresPerSocket = cores;
    return cores;
}

bool CPUID_SetCoresPerSocket(int cores) {
    if (coresPerSocket == 0) {
        coresPerSocket = cores;
    }
    return cores == coresPerSocket;
}

uint32_t CPUID_VCPUToAPICID(int vcpu) {
    const auto index = static_cast<uint32_t>(vcpu);
    return Cores() == 1 ? 2 * index : index % Cores() | index / Cores() << CoreBits();
}

void CPUID_FoldMasks(uint32_t leaf, uint32_t subleaf, CPUIDReg reg, std::string_view characters,
                     uint32_t* bits) {
    CPUID_ParseMask(Masks().Get(leaf, subleaf, reg), characters, bits);
}

void CPUID_PrepareGuest(CPUIDSet* set) {
    CPUID_ApplyPassthrough(set, CPUIDUnchecked::Keep);
    DescribeCores(set);
    if (ConfigDB_GetBool(false, "cpuid.disable_vme")) {
        CPUID_ClearField(set, CPUID_VME);
    }
    if (ConfigDB_GetBool(false, "cpuid.disable_mca")) {
        CPUID_ClearField(set, CPUID_MCA);
    }
    if (!IsIntel(set) && ConfigDB_GetBool(false, "cpuid.disable_apicExtRegs")) {
        CPUID_ClearField(set, CPUID_EXTAPICSPC);
    }
    SetBrandString(set);
    if (IsIntel(set)) {
        AdjustForIntel(set);
    }
    constexpr uint32_t kLastLeafOfNT4 = 3;  // it fails on more
    if (const uint32_t last = CPUID_GetField(set, CPUID_NUM_LEVELS);
        GuestOS_IsWinNT4(GuestOS_GetId()) && last > kLastLeafOfNT4) {
        Log("CPUID adjusting numEntries default for winNT to 3 (old val %d)\n",
            static_cast<int>(last));
        CPUID_SetField(set, CPUID_NUM_LEVELS, kLastLeafOfNT4);
    }
    CPUID_SetPMULeaf(set, Origin::New);
    CPUID_SetField(set, CPUID_PHYS_BITS, PhysMem_GetPhysBits());
    Clear(set, {CPUID_OSXSAVE, CPUID_OSPKE, CPUID_ACPI});  // these tell how the host runs
}

void CPUID_FinishGuest(CPUIDSet* set) {
    const Masks masks;
    ApplyMaskStrings(masks, set);
    if (FeatureCompat_Enabled()) {
        VMFeature_CPUIDApplyMasks(set, FeatureCompat_GetVMMasks());
    }
    CPUID_ClearField(set, CPUID_APIC_ID);
    BuildHypervisorLeaves(masks, set);
    DecideNesting(set);
    DecideMwait(set);
    if (HostHasTSXErratum()) {
        Clear(set, {CPUID_HLE, CPUID_RTM});
    }
    CPUID_ComputeXSAVELeaf(set);
    DecideSGX(set);
    if (!HWVersionQEV_ConfigGetBool("smx.available") || !ConfigDB_GetBool(false, "smx.enable")) {
        CPUID_ClearField(set, CPUID_SMX);
    }
    if (!CanTrace(set)) {
        CPUID_ClearField(set, CPUID_PT);
        CPUID_RemoveLeaf(set, CPUID_LEAF_TRACE);
    }
}

void CPUID_BuildTopologyLeaf(CPUIDSet* set) {
    CPUID_RemoveLeaf(set, CPUID_LEAF_TOPOLOGY);
    if (!CPUID_Has(set, CPUID_X2APIC) ||
        CPUID_GetField(set, CPUID_NUM_LEVELS) < CPUID_LEAF_TOPOLOGY) {
        CPUID_ClearField(set, CPUID_X2APIC);
        return;
    }
    // ECX has the kind of a level above its number.
    constexpr uint32_t kThreads = 1 << 8;
    constexpr uint32_t kCores = 2 << 8;
    CPUID_SetLeaf(set, CPUID_LEAF_TOPOLOGY, 0, {.eax = 0, .ebx = 1, .ecx = kThreads | 0});
    CPUID_SetLeaf(set, CPUID_LEAF_TOPOLOGY, 1,
                  {.eax = CoreBits(), .ebx = Cores(), .ecx = kCores | 1});
}

void CPUID_SetGuest(CPUIDSet set) {
    cpuidGuestSets.guest = std::move(set);
    CPUID_SetGuestReservedCR4();
    CPUID_SetGuestReservedEFER();
    CPUID_SetGuestReservedDR();
    CPUID_SetGuestReservedAPIC();
}

void CPUID_BuildGuest(const CPUIDSet* restored) {
    CPUIDSet set = restored != nullptr ? *restored : *CPUID_GetHostForVM();
    if (restored != nullptr) {
        CPUID_SetPMULeaf(&set, Origin::Restored);
    } else {
        CPUID_PrepareGuest(&set);
        CPUID_FinishGuest(&set);
        CPUID_BuildTopologyLeaf(&set);
    }
    CPUID_SetGuest(std::move(set));
    if (!FeatureCompat_Enabled()) {
        CPUID_BuildUserMode();
    }
}

bool CPUID_CheckVHV(MsgList* reasons) {
    const std::string name = Msg_LocalizeString(HV_FeatureName(true));
    if (!HV_HostSupportsVHV()) {
        MsgList_Append(
            reasons,
            "@&!*@*@(msg.cpuid.VHVunsupported)Virtualized %s is not supported on this platform.\n",
            name.c_str());
        return false;
    }
    const bool enabled = HV_HostEnabled();
    if (!enabled) {
        MsgList_Append(
            reasons,
            "@&!*@*@(msg.cpuid.VHVwithHVDisabled)Virtualized %s requires that %s be enabled.\n",
            name.c_str(), Msg_LocalizeString(HV_FeatureName(false)).c_str());
    }
    const CPUIDField feature = IsIntel(CPUID_GetHost()) ? CPUID_VMX : CPUID_SVM;
    uint32_t hidden = 0;
    CPUID_FoldMasks(feature.leaf, feature.subleaf, feature.reg, "0R", &hidden);
    if (feature.From(hidden) != 0) {
        MsgList_Append(reasons,
                       "@&!*@*@(msg.cpuid.VHVmasked)Virtualized %s is incompatible with this "
                       "virtual machine configuration.\n",
                       name.c_str());
        return false;
    }
    return enabled;
}
