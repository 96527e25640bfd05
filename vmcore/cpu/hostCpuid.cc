// The host's processors, and the check at power-on that they can run a machine at all.
#include "vmcore/cpu/hostCpuid.h"

#include <algorithm>
#include <tuple>

#include "lib/config/configDB.h"
#include "lib/cpuid/cpuidFields.h"
#include "lib/log/log.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/productState/productState.h"
#include "lib/user/msg.h"
#include "qev/main/host/iopl.h"
#include "vmcore/cpu/cpuid.h"
#include "vmcore/cpu/hvCaps.h"
#include "vmcore/cpu/msr.h"
#include "vmmon/requests.h"

namespace {

// ---- Collecting --------------------------------------------------------------------------------

// The last subleaf that a processor has, as far as its answer for `subleaf` tells.
uint32_t LastSubleaf(uint32_t leaf, uint32_t subleaf, const CPUIDRegs& regs) {
    // Bounds the lists that end only when a processor says so. Without it, one that never reports
    // an empty entry would keep CollectRange asking for ever.
    constexpr uint32_t kMost = 20;
    // Adds the bool as 0 or 1: subleaf 3 gives 4 while there is more and 3 at the end. At subleaf
    // 20 the result stays 20, which ends the caller's loop.
    const auto oneMoreIf = [=](bool more) { return std::min(subleaf + more, kMost); };
    switch (leaf) {
        case CPUID_LEAF_CACHES:
        case CPUID_LEAF_AMD_CACHES:
            return oneMoreIf(CPUID_CACHE_TYPE.From(regs.eax) != 0);
        case CPUID_LEAF_MORE_FEATURES:
            // Only subleaf 0 tells the count. The 0 returned for the later ones does no harm,
            // because the caller keeps the larger of the old and new values.
            return subleaf == 0 ? std::min(regs.eax, kMost) : 0;
        case CPUID_LEAF_TOPOLOGY:
            return oneMoreIf(regs.ebx != 0);
        case CPUID_LEAF_XSAVE:
            // EAX and EDX of subleaf 0 are the two halves of the component mask. Components can
            // have gaps, so an empty subleaf doesn't end the list: if there is any component, the
            // whole span is read.
            return subleaf == 0 && (regs.eax | regs.edx) != 0 ? kCPUIDLastXSAVEComponent + 1 : 0;
        case CPUID_LEAF_RESOURCE_MONITORING:
        case CPUID_LEAF_TRACE:
            return 1;
        case CPUID_LEAF_SGX:
            // The subleaves before the first section are read whatever they hold. From there on, a
            // section of type 0 ends the list.
            return oneMoreIf(subleaf < CPUID_SGX_SECTION_TYPE.subleaf ||
                             CPUID_SGX_SECTION_TYPE.From(regs.eax) != 0);
        default:
            return 0;
    }
}

// Builds one set per processor over several ranges. An answer can list the processors in any
// order, so each entry is matched by identity to the index that the first answer gave it, and that
// index holds for all later requests.
class Collector {
  public:
    // Keeps a reference to `ask`, which must outlive the collector. CollectRange needs a count of
    // at least one, since it takes the maximum over the processors.
    Collector(size_t count, const CPUIDRequestFn& ask) : sets(count), ask_(ask) {}

    // The leaves from `base` on, whose EAX tells each processor's last.
    bool CollectRange(uint32_t base) {
        // Keeps a nonsensical EAX from causing billions of requests: at most the base and 48
        // leaves after it are read.
        constexpr uint32_t kLongest = 48;
        // Until the base leaf is answered, each processor is taken to have just that leaf.
        // CollectLeaf then puts in the real limit.
        lastLeaves_.assign(sets.size(), base);
        // The limit is worked out anew in each round, because the answer for the base leaf raises
        // it. If one processor ends at 0xd and another at 0x16, the loop runs to 0x16 and
        // CollectLeaf drops the first one's answers above 0xd.
        for (uint32_t leaf = base; leaf <= std::min(std::ranges::max(lastLeaves_), base + kLongest);
             leaf++) {
            // Each leaf starts with subleaf 0 alone, and the answers extend the inner loop while
            // it runs.
            lastSubleaves_.assign(sets.size(), 0);
            for (uint32_t subleaf = 0; subleaf <= std::ranges::max(lastSubleaves_); subleaf++) {
                if (!CollectLeaf(leaf, subleaf, leaf == base)) {
                    return false;
                }
            }
        }
        return true;
    }

    std::vector<CPUIDSet> sets;

  private:
    bool CollectLeaf(uint32_t leaf, uint32_t subleaf, bool isBase) {
        // The request ends in an array with one entry per processor, so its size is known only at
        // run time. The same buffer carries the question out and the answers back.
        std::vector<std::byte> bytes(sizeof(CPUIDGetRequest) +
                                     sets.size() * sizeof(CPUIDGetRequest::CPU));
        auto* const request = reinterpret_cast<CPUIDGetRequest*>(bytes.data());
        request->leaf = leaf;
        request->subleaf = subleaf;
        request->numCPUs = static_cast<uint32_t>(sets.size());
        // The answer can change numCPUs. Any other count than the one asked for means that the
        // sets can't all be filled.
        if (!ask_(request) || request->numCPUs != sets.size()) {
            return false;
        }
        // Fills the list from the first answer only; after that it is full and the loop doesn't
        // run. An identity that comes twice in the first answer is stored twice, but the lookup
        // below finds the first place both times and so fails.
        while (identities_.size() < sets.size()) {
            identities_.push_back(uint64_t{request->cpus[identities_.size()].identity});
        }
        std::vector<bool> answered(sets.size());
        for (size_t i = 0; i < sets.size(); i++) {
            const CPUIDGetRequest::CPU answer = request->cpus[i];
            const auto cpu = static_cast<size_t>(
                std::ranges::find(identities_, uint64_t{answer.identity}) - identities_.begin());
            // An unknown identity gives the index sets.size(), which must be ruled out before
            // `answered` is indexed. As the count matches too, getting through the loop means that
            // each processor answered exactly once.
            if (cpu == sets.size() || answered[cpu]) {
                return false;
            }
            answered[cpu] = true;
            const CPUIDRegs regs = {answer.eax, answer.ebx, answer.ecx, answer.edx};
            if (isBase) {
                // A processor without this range can report an EAX below the base. The maximum
                // keeps its last leaf at the base, so that the base leaf itself is still stored.
                lastLeaves_[cpu] = std::max(regs.eax, leaf);
            }
            // Every request goes to all processors, even to those whose own range or list has
            // ended. What they answer beyond their end isn't stored.
            if (leaf <= lastLeaves_[cpu] && subleaf <= lastSubleaves_[cpu]) {
                CPUID_SetLeaf(&sets[cpu], leaf, subleaf, regs);
                // The maximum keeps a count that subleaf 0 announced when a later subleaf returns
                // 0.
                lastSubleaves_[cpu] =
                    std::max(lastSubleaves_[cpu], LastSubleaf(leaf, subleaf, regs));
            }
        }
        return true;
    }

    const CPUIDRequestFn& ask_;
    std::vector<uint64_t> identities_;
    std::vector<uint32_t> lastLeaves_;     // of the range
    std::vector<uint32_t> lastSubleaves_;  // of the leaf
};

// Firmware can hide the higher leaves without the features that need them.
void RemoveUndescribed(CPUIDSet* set, int cpu) {
    // Pairs each feature with the leaf that a user of the feature would go on to read.
    constexpr struct {
        CPUIDField feature;
        uint32_t leaf;
        const char* name;
    } kFeatures[] = {{CPUID_HTT, CPUID_LEAF_CACHES, "HTT"},
                     {CPUID_MWAIT, CPUID_LEAF_MWAIT, "MWAIT"},
                     {CPUID_XSAVE, CPUID_LEAF_XSAVE, "XSAVE"}};
    for (const auto& [feature, leaf, name] : kFeatures) {
        if (CPUID_Has(set, feature) && CPUID_FindLeaf(set, leaf, 0) == nullptr) {
            Log("Inconsistent CPUID: Removing %s for cpu %d\n", name, cpu);
            CPUID_ClearField(set, feature);
        }
    }
}

// ---- Power-on ----------------------------------------------------------------------------------

// Appends all that is missing.
bool CheckVirtualization(const CPUIDSet* host) {
    // No early return here, so that the user sees the messages about the MMU and real mode in the
    // same dialog.
    if (!HV_HostSupported()) {
        HV_LogMissingFeatures();
        Msg_AppendFormatted(HV_DiagnoseHost(), ProductState_GetName());
    }
    const bool hasMMU = HV_HostHWMMUCapable();
    if (!hasMMU && host->vendor == CPUID_VENDOR_INTEL) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.cpuid.legacyCPU.nohwmmu.intel)This host does not support \"Intel EPT\" "
            "hardware assisted MMU virtualization.");
    } else if (!hasMMU) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.cpuid.legacyCPU.nohwmmu.amd)This host does not support \"AMD RVI\" "
            "hardware assisted MMU virtualization.");
    }
    // The test for VMX comes before the register is read, as the register exists only with VT-x.
    // The setting waives this requirement alone; nested page tables are still needed.
    if (!ConfigDB_GetBool(false, "monitor.allowLegacyCPU") && CPUID_Has(host, CPUID_VMX) &&
        !MSR_Allows(MSR_GetHost(kMSRVMXSecondary), VMX_SECONDARY_UNRESTRICTED_GUEST)) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.cpuid.legacyCPU.noRealModeHV)This host does not support virtualizing real "
            "mode. The Intel \"VMX Unrestricted Guest\" feature is necessary to run this virtual "
            "machine on an Intel processor.");
        return false;
    }
    return hasMMU;
}

// The messages have one "%s" for the product's name at most.
constexpr struct {
    CPUIDField feature;
    // Used as a format string with the product's name as its argument, which a message without
    // "%s" ignores.
    const char* message;
} kNeededFeatures[] = {
    {CPUID_PAE,
     "@&!*@*@(msg.cpuid.hostMissingPAE)The processor does not support PAE, which is required by "
     "%s. The operation cannot continue."},
    {CPUID_SSE2,
     "@&!*@*@(msg.cpuid.requiresHostSSE2)The processor does not support SSE2. This virtual machine "
     "cannot be powered on."},
    {CPUID_SEP,
     "@&!*@*@(msg.cpuid.requiresHostSEP)The processor does not support SEP. This virtual machine "
     "cannot be powered on."},
    {CPUID_NX,
     "@&!*@*@(msg.cpuid.hostMissingNX)The processor does not have NX/XD enabled, which is required "
     "by %s.  No virtual machines can be powered on."},
    {CPUID_TSC,
     "@&!*@*@(msg.cpuid.requiresHostTSC)The processor does not support TSC. This virtual machine "
     "cannot be powered on."},
    {CPUID_FXSR,
     "@&!*@*@(msg.cpuid.requiresHostFXSR)The processor does not support FXSR. This virtual machine "
     "cannot be powered on."},
};

// Runs the virtualization check before the single features. The former only appends its messages,
// while a missing feature is also posted at once as an error.
bool CPUID_PowerOnEarly() {
    CPUID_PowerOff();  // a power-on that failed before "CPUID" has left what it had decided
    const CPUIDSet* const host = CPUID_GetHost();
    if (!CheckVirtualization(host)) {
        // Added last, so that it follows the messages about what is missing and gives the likely
        // cause.
        if (IOPL_IsOwnHypervisor()) {
            Msg_AppendFormatted(
                "@&!*@*@(msg.cpuid.legacyCPU.noVHV)This host appears to be running in a virtual "
                "machine with VHV disabled. Ensure that VHV is enabled in the virtual machine "
                "configuration file.");
        }
        return false;
    }
    // Stops at the first feature that is missing, so the order of the table decides which message
    // the user gets.
    for (const auto& [feature, message] : kNeededFeatures) {
        if (!CPUID_Has(host, feature)) {
            Msg_AppendAndPost(MsgSeverity::Error, message, ProductState_GetName());
            return false;
        }
    }
    return true;
}
POWERON_ROW(13, "CPUIDEarly", CPUID_PowerOnEarly, nullptr);

}  // namespace

std::optional<std::vector<CPUIDSet>> CPUID_CollectAllCPUs(size_t count, const CPUIDRequestFn& ask) {
    Collector collector(count, ask);
    std::vector<CPUIDSet>& sets = collector.sets;
    // The order matters. A count of 0 must be caught before sets[0] is touched, and the vendor
    // range must be read before the hypervisor bit, which is in leaf 1, can be tested. The first
    // processor's bit decides for all.
    if (count == 0 || !collector.CollectRange(CPUID_LEAF_VENDOR) ||
        (CPUID_Has(&sets[0], CPUID_HYPERVISOR) && !collector.CollectRange(CPUID_LEAF_HYPERVISOR)) ||
        !collector.CollectRange(CPUID_LEAF_EXTENDED)) {
        return {};
    }
    // Waits until all ranges are in, since a leaf not yet collected would look like a hidden one.
    for (size_t cpu = 0; cpu < count; cpu++) {
        RemoveUndescribed(&sets[cpu], static_cast<int>(cpu));
    }
    // `sets` is a reference into the collector, so a plain return would copy all the sets.
    return std::move(sets);
}

CPUIDSet CPUID_Consolidate(std::span<const CPUIDSet> cpus) {
    // Compares the model and then the stepping: of model 62 stepping 7 and model 62 stepping 4,
    // the latter is taken. What the loop below doesn't touch comes from this one processor.
    CPUIDSet host = *std::ranges::min_element(cpus, {}, [](const CPUIDSet& cpu) {
        const CPUIDModel model = CPUID_GetModel(&cpu);
        return std::tuple(model.model, model.stepping);
    });
    // Whole registers, written as fields of 32 bits from bit 0, so that one operation handles 32
    // features.
    constexpr CPUIDField kFeatureWords[] = {
        {CPUID_LEAF_FEATURES, 0, CPUID_ECX, 0, 32},
        {CPUID_LEAF_FEATURES, 0, CPUID_EDX, 0, 32},
        {CPUID_LEAF_EXT_FEATURES, 0, CPUID_ECX, 0, 32},
        {CPUID_LEAF_EXT_FEATURES, 0, CPUID_EDX, 0, 32},
        {CPUID_LEAF_SVM, 0, CPUID_EDX, 0, 32},
    };
    // Only ever reduces a field. One that already reads as 0 is never written.
    const auto lower = [&](CPUIDField field, uint32_t value) {
        if (value < CPUID_GetField(&host, field)) {
            CPUID_SetField(&host, field, value);
        }
    };
    for (const CPUIDSet& cpu : cpus) {
        for (const CPUIDField word : kFeatureWords) {
            // A feature stays only if both have it: 0b1110 and 0b1011 leave 0b1010.
            lower(word, CPUID_GetField(&host, word) & CPUID_GetField(&cpu, word));
        }
        // The smallest number counts, as an identifier must be valid on any processor: 32768 and
        // 64 give 64.
        lower(CPUID_SVM_NUM_ASIDS, CPUID_GetField(&cpu, CPUID_SVM_NUM_ASIDS));
        // Different revisions have no common subset to fall back on, so AMD-V goes altogether.
        // Later rounds can't bring the bit back, because they only take bits away.
        if (CPUID_GetField(&cpu, CPUID_SVM_REVISION) !=
            CPUID_GetField(&cpus[0], CPUID_SVM_REVISION)) {
            CPUID_ClearField(&host, CPUID_SVM);
        }
    }
    return host;
}

void CPUID_RemoveUnvirtualizable(CPUIDSet* set, const MSRCache* msrs) {
    // All three verdicts are reached before anything is cleared, since they depend on features
    // that the lines below may remove.
    const bool capable = CPUID_IsHVCapable(set, msrs);
    const bool hasMMU = CPUID_IsHWMMUCapable(set, msrs);
    const bool nests = capable && CPUID_IsVHVCapable(set, msrs);
    // Clears or leaves alone, but never sets: a feature that the host lacks stays absent.
    const auto keepIf = [set](bool keep, std::initializer_list<CPUIDField> features) {
        for (const CPUIDField feature : features) {
            if (!keep) {
                CPUID_ClearField(set, feature);
            }
        }
    };
    // The two features that go with 64-bit mode leave together with it. The condition is evaluated
    // before the call, so clearing CPUID_LM first doesn't affect the others.
    keepIf(capable && CPUID_Has(set, CPUID_LM), {CPUID_LM, CPUID_LAHF64, CPUID_CMPXCHG16B});
    keepIf(nests, {CPUID_VMX});
    // The details of AMD-V mean nothing without the main bit, which CPUID_Consolidate may have
    // cleared.
    keepIf(nests && CPUID_Has(set, CPUID_SVM),
           {CPUID_SVM, CPUID_SVM_NPT, CPUID_SVM_LOCK, CPUID_SVM_NRIP, CPUID_SVM_VMCB_CLEAN,
            CPUID_SVM_FLUSH_BY_ASID, CPUID_SVM_DECODE_ASSISTS});
    keepIf(capable, {CPUID_MPX});
    keepIf(hasMMU, {CPUID_PKU});
    // Has to come last: it derives the XSAVE components from MPX and PKU, which may just have been
    // removed.
    CPUID_ComputeXSAVELeaf(set);
}

CPUIDSet CPUID_AddSyntheticFeatures(CPUIDSet set) {
    // Wipes the leaf before the invariant TSC is set in it, so that none of the host's other power
    // features reach the guest.
    CPUID_SetLeaf(&set, CPUID_LEAF_EXT_POWER, 0, {});
    for (const CPUIDField feature :
         {CPUID_HYPERVISOR, CPUID_APIC, CPUID_HTT, CPUID_MCA, CPUID_TSC_INVARIANT}) {
        CPUID_SetField(&set, feature);
    }
    const uint32_t lastLeaf = CPUID_GetField(&set, CPUID_NUM_LEVELS);
    // The feature bit is in the power leaf, so it is set only if the guest's range reaches that
    // far.
    if (lastLeaf >= CPUID_LEAF_POWER) {
        CPUID_SetField(&set, CPUID_APIC_INVARIANT);
    }
    if (lastLeaf >= CPUID_LEAF_TOPOLOGY) {
        CPUID_SetField(&set, CPUID_X2APIC);
    }
    // These bits belong to AMD's extended leaves. Every vendor but Intel gets them.
    if (set.vendor != CPUID_VENDOR_INTEL) {
        for (const CPUIDField feature : {CPUID_LEAF81_APIC, CPUID_LEAF81_MCA, CPUID_CMPLEGACY,
                                         CPUID_OSVW, CPUID_MCA_OVERFLOW_RECOVERY, CPUID_SUCCOR}) {
            CPUID_SetField(&set, feature);
        }
    }
    return set;
}

void CPUID_ComputeXSAVELeaf(CPUIDSet* set) {
    constexpr uint32_t kX87 = 1;
    // Starts with the components that need no check here; the features below add theirs. If a host
    // offers 0x207 but the set lacks PKU, bit 9 isn't known and 0x7 remains.
    uint32_t known = kX87 | CPUID_XCR0_MASTER_SSE.Mask() | CPUID_XCR0_MASTER_YMM_H.Mask();
    if (CPUID_Has(set, CPUID_MPX)) {
        known |= CPUID_XCR0_MASTER_BNDREGS.Mask() | CPUID_XCR0_MASTER_BNDCSR.Mask();
    }
    if (CPUID_Has(set, CPUID_AVX512F)) {
        known |= CPUID_XCR0_MASTER_OPMASK.Mask() | CPUID_XCR0_MASTER_ZMM_H.Mask() |
                 CPUID_XCR0_MASTER_HI16_ZMM.Mask();
    }
    if (CPUID_Has(set, CPUID_PKU)) {
        known |= CPUID_XCR0_MASTER_PKRU.Mask();
    }
    CPUIDRegs& summary = CPUID_EditRegs(set, CPUID_LEAF_XSAVE);
    summary.eax &= known;
    // EDX is the upper half of the mask, where no known component is.
    summary.edx = 0;
    // Copied out because subleaf 0 may be zeroed below. With 64 bits, the shift in the loop is
    // also defined for subleaves of 32 and more.
    const uint64_t components = summary.eax;
    if (!CPUID_Has(set, CPUID_XSAVE)) {
        CPUID_SetLeaf(set, CPUID_LEAF_XSAVE, 0, {});
        CPUID_SetLeaf(set, CPUID_LEAF_XSAVE, 1, {});
    }
    if (!CPUID_Has(set, CPUID_XSAVES)) {
        CPUID_ClearField(set, CPUID_XSAVES_SIZE);
    }
    for (uint32_t subleaf = kCPUIDFirstXSAVESubleaf; subleaf <= kCPUIDLastXSAVEComponent;
         subleaf++) {
        // Zeroes the size and offset of each component that was masked out. With 0x7, subleaf 2
        // stays and subleaf 5 is emptied.
        if ((components >> subleaf & 1) == 0) {
            CPUID_SetLeaf(set, CPUID_LEAF_XSAVE, subleaf, {});
        }
    }
}
