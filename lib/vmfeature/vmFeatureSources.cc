// The features, source by source: CPUID, model-specific registers, performance counters and
// graphics. Then the operations on all of them.
#include "lib/vmfeature/vmFeatureSources.h"

#include <algorithm>
#include <bit>

#include "lib/config/cfgView.h"
#include "lib/config/preference.h"
#include "lib/cpuid/cpuidFields.h"
#include "lib/log/log.h"
#include "lib/msrCache/msrNumbers.h"
#include "lib/string/strUtil.h"

namespace {

constexpr VMFeatureReq AtLeast(uint64_t value) {
    return {VMFeatureReqType::Num, VMFeatureReqOp::Min, value};
}
constexpr VMFeatureReq Exactly(uint64_t value) {
    return {VMFeatureReqType::Num, VMFeatureReqOp::Match, value};
}

// ---- CPUID -------------------------------------------------------------------------------------

// All features but the identity are single bits.
struct CpuidInfo {
    const char* name;
    uint32_t version;
    CPUIDField field = {};
    uint32_t (*get)(const CPUIDSet* set, CPUIDField field) = CPUID_GetField;
    void (*set)(CPUIDSet* set, CPUIDField field, uint32_t value) = CPUID_SetField;  // may be null
    bool isIdentity = false;
};

void SetXSAVE(CPUIDSet* set, CPUIDField field, uint32_t value) {
    CPUID_SetField(set, field, value);
    for (uint32_t subleaf = 0; value == 0 && subleaf <= kCPUIDLastXSAVEComponent; subleaf++) {
        CPUID_SetLeaf(set, CPUID_LEAF_XSAVE, subleaf, {});
    }
}

void SetXSAVEComponent(CPUIDSet* set, CPUIDField field, uint32_t value) {
    CPUID_SetField(set, field, value);
    if (value == 0) {
        CPUID_SetLeaf(set, CPUID_LEAF_XSAVE, field.shift, {});
    }
}

// Other vendors than Intel repeat the signature among the extended features.
void SetSignature(CPUIDSet* set, CPUIDField field, uint32_t value) {
    CPUID_SetField(set, field, value);
    if (set->vendor != CPUID_VENDOR_INTEL) {
        field.leaf = CPUID_LEAF_EXT_FEATURES;
        CPUID_SetField(set, field, value);
    }
}

uint32_t GetFamily(const CPUIDSet* set, CPUIDField) { return CPUID_GetModel(set).family; }
void SetFamily(CPUIDSet* set, CPUIDField, uint32_t family) {
    const uint32_t base = std::min(family, kCPUIDExtendedFamily);
    SetSignature(set, CPUID_FAMILY, base);
    SetSignature(set, CPUID_EXT_FAMILY, family - base);
}

uint32_t GetModel(const CPUIDSet* set, CPUIDField) { return CPUID_GetModel(set).model; }
void SetModel(CPUIDSet* set, CPUIDField, uint32_t model) {
    SetSignature(set, CPUID_MODEL, model);
    SetSignature(set, CPUID_EXT_MODEL, model >> CPUID_MODEL.width);
}

template <CPUIDVendor vendor>
uint32_t IsVendor(const CPUIDSet* set, CPUIDField) {
    return set->vendor == vendor;
}

// Intel has one bit for IBRS and IBPB, AMD one for IBPB alone.
uint32_t GetIBPB(const CPUIDSet* set, CPUIDField) {
    return CPUID_Has(set, CPUID_IBRSIBPB) || CPUID_Has(set, CPUID_LEAF88_IBPB);
}
void SetIBPB(CPUIDSet* set, CPUIDField, uint32_t value) {
    CPUID_SetField(set, CPUID_IBRSIBPB, value);
    CPUID_SetField(set, CPUID_LEAF88_IBPB, value);
}

constexpr CpuidInfo kCpuidFeatures[] = {
#include "lib/vmfeature/vmFeatureCpuid.inc"
};

// ---- Model-specific registers ------------------------------------------------------------------

constexpr char kHVCapable[] = "hv.capable";

constexpr struct VMFeatureMSRBit {
    const char* name;
    uint32_t msr;
    uint64_t mask;
    uint32_t version;
    VMFeatureVT needs;
    bool inverted = false;
} kMSRBits[] = {
    {"vt.realmode", kMSRVMXSecondary, MSR_AllowedBit(VMX_SECONDARY_UNRESTRICTED_GUEST), 7,
     VMFeatureVT::With},
    {"vt.mbx", kMSRVMXSecondary, MSR_AllowedBit(VMX_SECONDARY_MODE_BASED), 14, VMFeatureVT::With},
    {"misc.cpuidFaulting", kMSRPlatformInfo, kPlatformInfoCPUIDFaulting, 9, VMFeatureVT::Without},
    {"vt.advExitInfo", kMSRVMXEPTCaps, kEPTCapExitInfo, 14, VMFeatureVT::With},
    {"vt.eptad", kMSRVMXEPTCaps, kEPTCapAccessedDirty, 14, VMFeatureVT::With},
    {"vt.ple", kMSRVMXSecondary, MSR_AllowedBit(VMX_SECONDARY_PAUSE_LOOP), 14, VMFeatureVT::With},
    {"vt.zeroinstlen", kMSRVMXMisc, kVMXMiscZeroLength, 17, VMFeatureVT::With},
    {"misc.rdcl_no", kMSRArchCapabilities, kArchCapRDCLNo, 9, VMFeatureVT::Without},
    {"misc.ibrs_all", kMSRArchCapabilities, kArchCapIBRSAll, 9, VMFeatureVT::Without},
    {"misc.rsba_no", kMSRArchCapabilities, kArchCapRSBA, 9, VMFeatureVT::Without, true},
    {"misc.ssb_no", kMSRArchCapabilities, kArchCapSSBNo, 9, VMFeatureVT::Without},
    {"misc.mds_no", kMSRArchCapabilities, kArchCapMDSNo, 9, VMFeatureVT::Without},
};

bool HasBit(const MSRCache* msrs, const VMFeatureMSRBit& bit) {
    return ((MSRCache_Get(msrs, bit.msr, 0) & bit.mask) != 0) != bit.inverted;
}

// Calls `visit` with the name of each feature that is there.
template <typename Visitor>
void VisitMSRs(const VMFeatureState& state, uint32_t version, Visitor visit) {
    if (state.msrs == nullptr) {
        return;
    }
    if (CPUID_HasHV(state.cpuid)) {
        visit(kHVCapable, kVMFeaturePresent);
    }
    for (const VMFeatureMSRBit& bit : kMSRBits) {
        if (bit.version <= version && HasBit(state.msrs, bit)) {
            visit(bit.name, kVMFeaturePresent);
        }
    }
}

// ---- Performance counters ----------------------------------------------------------------------

constexpr const char* kMicroarchNames[] = {
    "unsupported",   "nehalem-0", "nehalem-1", "atom45",    "avoton",   "westmere",
    "sandybridge",   "ivybridge", "haswell",   "broadwell", "skylake",  "knightslanding",
    "knightsmill",   "denverton", "icelake",   "barcelona", "shanghai", "istanbul_magny",
    "pharoah-hound", "llano",     "bulldozer", "bobcat",    "kyoto",    "piledriver",
    "steamroller",   "excavator", "zen",
};

// The first row that fits counts.
constexpr struct {
    CPUIDVendor vendor;
    uint32_t family;
    uint32_t firstModel;
    uint32_t lastModel;
    int microarch;
} kMicroarchs[] = {
    {CPUID_VENDOR_INTEL, 0x6, 26, 26, 1},    {CPUID_VENDOR_INTEL, 0x6, 30, 31, 1},
    {CPUID_VENDOR_INTEL, 0x6, 37, 37, 1},    {CPUID_VENDOR_INTEL, 0x6, 44, 44, 1},
    {CPUID_VENDOR_INTEL, 0x6, 47, 47, 1},    {CPUID_VENDOR_INTEL, 0x6, 46, 46, 2},
    {CPUID_VENDOR_INTEL, 0x6, 28, 28, 3},    {CPUID_VENDOR_INTEL, 0x6, 42, 42, 6},
    {CPUID_VENDOR_INTEL, 0x6, 45, 45, 6},    {CPUID_VENDOR_INTEL, 0x6, 58, 58, 7},
    {CPUID_VENDOR_INTEL, 0x6, 62, 62, 7},    {CPUID_VENDOR_INTEL, 0x6, 60, 60, 8},
    {CPUID_VENDOR_INTEL, 0x6, 63, 63, 8},    {CPUID_VENDOR_INTEL, 0x6, 69, 70, 8},
    {CPUID_VENDOR_INTEL, 0x6, 61, 61, 9},    {CPUID_VENDOR_INTEL, 0x6, 79, 79, 9},
    {CPUID_VENDOR_INTEL, 0x6, 78, 78, 10},   {CPUID_VENDOR_INTEL, 0x6, 85, 85, 10},
    {CPUID_VENDOR_INTEL, 0x6, 94, 94, 10},   {CPUID_VENDOR_INTEL, 0x6, 142, 142, 10},
    {CPUID_VENDOR_INTEL, 0x6, 158, 158, 10}, {CPUID_VENDOR_INTEL, 0x6, 87, 87, 11},
    {CPUID_VENDOR_INTEL, 0x6, 133, 133, 12}, {CPUID_VENDOR_INTEL, 0x6, 95, 95, 13},
    {CPUID_VENDOR_INTEL, 0x6, 126, 126, 14}, {CPUID_VENDOR_AMD, 0x10, 2, 2, 15},
    {CPUID_VENDOR_AMD, 0x10, 4, 6, 16},      {CPUID_VENDOR_AMD, 0x10, 8, 9, 17},
    {CPUID_VENDOR_AMD, 0x10, 10, 10, 18},    {CPUID_VENDOR_AMD, 0x14, 0, 255, 21},
    {CPUID_VENDOR_AMD, 0x15, 2, 2, 23},      {CPUID_VENDOR_AMD, 0x15, 0, 15, 20},
    {CPUID_VENDOR_AMD, 0x15, 16, 31, 23},    {CPUID_VENDOR_AMD, 0x15, 48, 63, 24},
    {CPUID_VENDOR_AMD, 0x15, 96, 111, 25},   {CPUID_VENDOR_AMD, 0x16, 0, 255, 22},
    {CPUID_VENDOR_AMD, 0x17, 0, 255, 26},    {CPUID_VENDOR_HYGON, 0x18, 0, 255, 26},
};

constexpr uint32_t kCountersOfAKind = 32;

// By its bit in a mask of counters.
std::string CounterName(uint32_t bit) {
    return (bit < kCountersOfAKind ? "vpmc.genctr." : "vpmc.fixctr.") +
           std::to_string(bit % kCountersOfAKind);
}

struct VMFeatureVPMCInfo {
    uint32_t numGeneral;
    uint32_t numFixed;
    uint32_t generalWidth;
    uint32_t fixedWidth;
    uint32_t version;
};

// All zeros where guests can't have counters.
VMFeatureVPMCInfo DescribeCounters(const CPUIDSet* set) {
    constexpr uint32_t kFirstUsableVersion = 3;
    if (VMFeature_GetMicroarch(set) == 0) {
        return {};
    }
    if (set->vendor != CPUID_VENDOR_INTEL) {
        return {.numGeneral = CPUID_Has(set, CPUID_PERFCORE) ? 6u : 4u, .generalWidth = 48};
    }
    if (CPUID_GetField(set, CPUID_PMC_VERSION) < kFirstUsableVersion) {
        return {};
    }
    return {.numGeneral = CPUID_GetField(set, CPUID_PMC_NUM_GENERAL),
            .numFixed = CPUID_GetField(set, CPUID_PMC_NUM_FIXED),
            .generalWidth = CPUID_GetField(set, CPUID_PMC_GENERAL_WIDTH),
            .fixedWidth = CPUID_GetField(set, CPUID_PMC_FIXED_WIDTH),
            .version = CPUID_GetField(set, CPUID_PMC_VERSION)};
}

template <typename Visitor>
void VisitCounters(const VMFeatureState& state, Visitor visit) {
    const VMFeatureVPMCInfo info = DescribeCounters(state.cpuid);
    const auto first = [](uint32_t n) {
        return (uint64_t{1} << std::min(n, kCountersOfAKind)) - 1;
    };
    uint64_t counters =
        (first(info.numGeneral) | first(info.numFixed) << kCountersOfAKind) & state.counters;
    if (counters == 0) {
        return;
    }
    visit(std::string("vpmc.microarchitecture.") +
              kMicroarchNames[VMFeature_GetMicroarch(state.cpuid)],
          VMFeatureReq{VMFeatureReqType::Bool, VMFeatureReqOp::Match, 1});
    visit("vpmc.numGenCtrs", AtLeast(info.numGeneral));
    visit("vpmc.numFixedCtrs", AtLeast(info.numFixed));
    visit("vpmc.genWidth", Exactly(info.generalWidth));
    visit("vpmc.fixedWidth", Exactly(info.fixedWidth));
    visit("vpmc.version", Exactly(info.version));
    for (; counters != 0; counters &= counters - 1) {
        visit(CounterName(static_cast<uint32_t>(std::countr_zero(counters))), kVMFeaturePresent);
    }
}

// ---- Graphics ----------------------------------------------------------------------------------

template <typename Visitor>
void VisitGraphics(const VMFeatureState& state, uint32_t version, Visitor visit) {
    if (state.graphics == nullptr) {
        return;
    }
    for (const SVGAFeatureRecord& record : *state.graphics) {
        for (size_t i = 0; i < kSVGAFeatures; i++) {
            if (record[i] != 0 && version >= SVGAFeature_MinVersion(i)) {
                const VMFeatureReqType type =
                    SVGAFeature_IsBool(i) ? VMFeatureReqType::Bool : VMFeatureReqType::Num;
                visit(SVGAFeature_Name(i), VMFeatureReq{type, VMFeatureReqOp::Min, record[i]});
            }
        }
    }
}

}  // namespace

// ---- CPUID -------------------------------------------------------------------------------------

void VMFeature_CPUIDCaps(const CPUIDSet* set, uint32_t version, VMFeatureCaps* caps) {
    for (const CpuidInfo& info : kCpuidFeatures) {
        if (!info.isIdentity && info.version <= version) {
            VMFeature_CapsAddNamed(caps, info.name, info.get(set, info.field));
        }
    }
    if (set->vendor == CPUID_VENDOR_INTEL) {
        VMFeature_CapsAddNamed(caps, "cpuid.DS", 1);
    }
}

void VMFeature_CPUIDReqs(const CPUIDSet* set, uint32_t version, VMFeatureReqs* reqs) {
    for (const CpuidInfo& info : kCpuidFeatures) {
        // Older machines may show XSAVEOPT, but don't depend on it.
        const bool isOptional =
            version < info.version && std::string_view(info.name) == "cpuid.XSAVEOPT";
        if (!info.isIdentity && !isOptional && info.get(set, info.field) != 0) {
            VMFeature_ReqsAddNamed(reqs, info.name, kVMFeaturePresent);
        }
    }
}

void VMFeature_CPUIDApplyMasks(CPUIDSet* set, const VMFeatureMasks& masks) {
    for (const CpuidInfo& info : kCpuidFeatures) {
        const uint32_t value = info.get(set, info.field);
        const uint64_t masked = VMFeature_MaskApply(info.name, value, masks);
        if (masked != value && info.set != nullptr) {
            info.set(set, info.field, static_cast<uint32_t>(masked));
        }
    }
}

void VMFeature_CPUIDRestrictTo(CPUIDSet* set, const CPUIDSet* other) {
    VMFeatureMasks masks = {.others = kVMFeatureHide};
    for (const CpuidInfo& info : kCpuidFeatures) {
        masks.entries[info.name] = {info.isIdentity ? VMFeatureMaskOp::Val : VMFeatureMaskOp::Max,
                                    info.get(other, info.field)};
    }
    VMFeature_CPUIDApplyMasks(set, masks);
}

bool VMFeature_IsIdentity(const std::string& name) {
    return std::ranges::any_of(kCpuidFeatures, [&](const CpuidInfo& info) {
        return info.isIdentity && StrUtil_EqualsNoCase(info.name, name);
    });
}

// ---- Model-specific registers ------------------------------------------------------------------

std::span<const uint32_t> VMFeature_GetMSRList() {
    static const std::vector<uint32_t> list = [] {
        std::vector msrs(MSRCache_GetVTList().begin(), MSRCache_GetVTList().end());
        msrs.insert(msrs.end(), {kMSRVMCR, kMSRPlatformInfo, kMSRArchCapabilities});
        return msrs;
    }();
    return list;
}

MSRCache VMFeature_ReadHostMSRs(size_t numCPUs, const MSRCacheReader& reader) {
    MSRCache cpus = MSRCache_Create(numCPUs, VMFeature_GetMSRList());
    MSRCache_Populate(&cpus, reader);
    MSRCache common = MSRCache_Create(1, VMFeature_GetMSRList());
    std::ignore = MSRCache_CombineVMX(&common, cpus);  // the row tells

    // Bits of `all` need every processor and those of `any` one; the rest are the last one's.
    const auto combine = [&](uint32_t msr, uint64_t all, uint64_t any) {
        uint64_t value = MSRCache_Get(&cpus, msr, numCPUs - 1);
        for (size_t cpu = 0; cpu < numCPUs; cpu++) {
            const uint64_t own = MSRCache_Get(&cpus, msr, cpu);
            value = (value & (own | ~all)) | (own & any);
        }
        MSRCache_Set(&common, msr, 0, value);
    };
    constexpr uint64_t kRedirectInit = 1 << 1;
    combine(kMSRVMCR, kRedirectInit, 0);
    combine(kMSRPlatformInfo, UINT64_MAX, 0);
    combine(kMSRArchCapabilities, ~kArchCapRSBA, kArchCapRSBA);

    for (const uint32_t msr : VMFeature_GetMSRList()) {
        const uint64_t value = MSRCache_Get(&common, msr, 0);
        Log("Common: MSR %#10x = %#18lx\n", msr, value);
        for (size_t cpu = 0; cpu < numCPUs; cpu++) {
            if (const uint64_t own = MSRCache_Get(&cpus, msr, cpu); own != value) {
                Log("CPU[%d]: MSR %#10x = %#18lx\n", static_cast<int>(cpu), msr, own);
            }
        }
    }
    return common;
}

void VMFeature_MSRApplyMasks(MSRCache* msrs, const VMFeatureMasks& masks, VMFeatureVT vt) {
    for (const VMFeatureMSRBit& bit : kMSRBits) {
        const bool present = HasBit(msrs, bit);
        if (bit.needs <= vt && (VMFeature_MaskApply(bit.name, present, masks) != 0) != present) {
            MSRCache_Set(msrs, bit.msr, 0, MSRCache_Get(msrs, bit.msr, 0) ^ bit.mask);
        }
    }
}

void VMFeature_MSRFixRSBA(MSRCache* msrs, const CPUIDSet* set) {
    if (!CPUID_Has(set, CPUID_ARCH_CAPABILITIES)) {
        MSRCache_Set(msrs, kMSRArchCapabilities, 0,
                     MSRCache_Get(msrs, kMSRArchCapabilities, 0) | kArchCapRSBA);
    }
}

// ---- Performance counters and graphics ---------------------------------------------------------

int VMFeature_GetMicroarch(const CPUIDSet* set) {
    const auto [family, model, stepping] = CPUID_GetModel(set);
    for (const auto& row : kMicroarchs) {
        if (row.vendor == set->vendor && row.family == family && model >= row.firstModel &&
            model <= row.lastModel) {
            return row.microarch;
        }
    }
    return 0;
}

uint64_t VMFeature_VPMCApplyMasks(uint64_t counters, const VMFeatureMasks& masks) {
    for (uint32_t bit = 0; bit < 2 * kCountersOfAKind; bit++) {
        if (VMFeature_MaskApply(CounterName(bit), counters >> bit & 1, masks) == 0) {
            counters &= ~(uint64_t{1} << bit);
        }
    }
    return counters;
}

void VMFeature_SVGAApplyMasks(SVGAFeatureList* records, const VMFeatureMasks& masks) {
    for (SVGAFeatureRecord& record : *records) {
        for (size_t i = 0; i < kSVGAFeatures; i++) {
            record[i] =
                static_cast<uint32_t>(VMFeature_MaskApply(SVGAFeature_Name(i), record[i], masks));
        }
    }
}

// ---- All sources together ----------------------------------------------------------------------

uint32_t VMFeature_CapsVersion() {
    return Preference_GetBool(false, "vmFeatureCapsFuture") ? 17 : 16;
}

void VMFeature_GetCaps(const VMFeatureState& host, VMFeatureCaps* caps) {
    const auto add = [caps](std::string_view name, const VMFeatureReq& req) {
        VMFeature_CapsAddNamed(caps, name, req.value);
    };
    const uint32_t version = VMFeature_CapsVersion();
    VMFeature_CPUIDCaps(host.cpuid, version, caps);
    VisitMSRs(host, version, add);
    VisitCounters(host, add);
    VisitGraphics(host, version, add);
}

void VMFeature_GetReqs(const VMFeatureState& guest, uint32_t version, VMFeatureReqs* reqs) {
    const auto add = [reqs](std::string_view name, const VMFeatureReq& req) {
        VMFeature_ReqsAddNamed(reqs, name, req);
    };
    VMFeature_CPUIDReqs(guest.cpuid, version, reqs);
    VisitMSRs(guest, UINT32_MAX, add);  // the guest may use whatever it sees
    VisitCounters(guest, add);
    VisitGraphics(guest, version, add);
}

VMFeatureMasks VMFeature_ReadMasks(CfgView* view, const std::string& prefix, uint32_t version) {
    VMFeatureMasks masks;
    const auto read = [&](const std::string& name, uint32_t firstVersion) {
        const auto text = firstVersion <= version
                              ? view->GetString(nullptr, vmFeatureMaskPrefix + prefix + name)
                              : std::nullopt;
        if (const auto mask = text ? VMFeature_MaskParse(*text) : std::nullopt) {
            masks.entries[name] = *mask;
        }
    };
    for (const CpuidInfo& info : kCpuidFeatures) {
        read(info.name, info.version);
    }
    read(kHVCapable, 0);
    for (const VMFeatureMSRBit& bit : kMSRBits) {
        read(bit.name, bit.version);
    }
    for (uint32_t bit = 0; bit < 2 * kCountersOfAKind; bit++) {
        read(CounterName(bit), 0);
    }
    for (size_t i = 0; i < kSVGAFeatures; i++) {
        read(SVGAFeature_Name(i), SVGAFeature_MinVersion(i));
    }
    if (view->GetBool(false, "featureCompat." + prefix + "completeMasks")) {
        masks.others = kVMFeatureHide;
    }
    return masks;
}

void VMFeature_AddMaskAndGuestReqs(CfgView* view, VMFeatureReqs* reqs, GuestOSId guest,
                                   const VMFeatureMasks& masks) {
    for (const auto& [name, mask] : masks.entries) {
        if (mask.op != VMFeatureMaskOp::Max && !VMFeature_IsIdentity(name)) {
            VMFeature_ReqsAddNamed(reqs, name, AtLeast(mask.value));
        }
    }
    // Complete masks hide a feature unless one of them has let it through.
    const auto require = [&](std::string_view feature) {
        const VMFeatureName name = VMFeature_ParseName(reqs->names, feature);
        const bool hidden = masks.others == kVMFeatureHide && !reqs->entries.contains(name);
        (hidden ? VMFeature_ReqsAddBad : VMFeature_ReqsAdd)(reqs, name, kVMFeaturePresent);
    };
    if (GuestOS_Is64Bit(guest)) {
        require("cpuid.lm");
    }
    if (view->GetBool(false, "vhv.enable")) {
        require(kHVCapable);
    }
}
