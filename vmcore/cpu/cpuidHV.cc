// Whether a processor can run virtual machines.
#include "lib/config/preference.h"
#include "lib/cpuid/cpuidFields.h"
#include "vmcore/cpu/cpuid.h"
#include "vmcore/cpu/hvCapsInt.h"
#include "vmcore/cpu/msr.h"

namespace {

bool AllBits(uint64_t value, uint64_t bits) { return (value & bits) == bits; }

bool VTxCanNest(const MSRCache* msrs) {
    const auto get = [msrs](uint32_t msr) { return MSRCache_Get(msrs, msr, 0); };
    const uint64_t basic = get(kMSRVMXBasic);
    const uint64_t secondary = get(kMSRVMXSecondary);
    const uint64_t pinBased = get(kMSRVMXTruePinBased);
    const uint64_t primary = get(kMSRVMXTruePrimary);
    const auto must = [](uint64_t controls) { return static_cast<uint32_t>(controls); };
    const auto may = [](uint64_t controls) { return controls >> 32; };
    return (basic >> 54 & 3) == 3 && (basic >> 48 & 1) == 0 &&
           (get(kMSRVMXCR0Fixed0) & 0x7fffffde) == 0 &&
           AllBits(get(kMSRVMXCR0Fixed1), 0xffffffff) &&
           (get(kMSRVMXCR4Fixed0) & ~uint64_t{0x2000}) == 0 &&
           AllBits(get(kMSRVMXCR4Fixed1), 0x27ff) && AllBits(get(kMSRVMXEPTCaps), 0xf0106114041) &&
           (get(kMSRVMXMisc) >> 16 & 0x1ff) > 3 &&  // CR3 targets
           must(secondary) == 0 && AllBits(may(secondary), 0x6e) &&
           (must(pinBased) & ~0x16u) == 0 && AllBits(may(pinBased), 0x3f) &&
           (must(primary) & 0xfbff9e8d) == 0 && AllBits(may(primary), 0xbff9fffe);
}

}  // namespace

bool CPUID_IsHVEnabled(const CPUIDSet* set, const MSRCache* msrs) {
    if (!HV_HasVTx(set) && !HV_HasSVM(set)) {
        return false;
    }
    if (Preference_GetBool(false, "hv.assumeEnabled")) {
        return true;
    }
    return HV_HasVTx(set) ? AllBits(MSRCache_Get(msrs, kMSRFeatureControl, 0), 0x5)
                          : (MSRCache_Get(msrs, kMSRVMCR, 0) & 0x10) == 0;
}

bool CPUID_IsHVCapable(const CPUIDSet* set, const MSRCache* msrs) {
    if (!CPUID_IsHVEnabled(set, msrs)) {
        return false;
    }
    if (!HV_HasVTx(set)) {
        // AMD's older families lack nested paging. Where one shows it, KVM provides it.
        return HV_IsSVMProcessorKnown(set) ||
               (set->vendor == CPUID_VENDOR_AMD && CPUID_Has(set, CPUID_SVM_NPT));
    }
    const auto allowed = [&](uint32_t msr) { return MSRCache_Get(msrs, msr, 0) >> 32; };
    const uint64_t basic = MSRCache_Get(msrs, kMSRVMXBasic, 0);
    constexpr uint64_t kWriteBack = 6;
    return (basic >> 55 & 1) != 0 && (basic >> 50 & 0xf) == kWriteBack &&
           AllBits(allowed(kMSRVMXTruePinBased), kRequiredPinBased) &&
           AllBits(allowed(kMSRVMXTruePrimary), kRequiredPrimary) &&
           AllBits(allowed(kMSRVMXTrueEntry), kRequiredEntry) &&
           AllBits(allowed(kMSRVMXTrueExit), kRequiredExit);
}

bool CPUID_IsHWMMUCapable(const CPUIDSet* set, const MSRCache* msrs) {
    if (!CPUID_IsHVCapable(set, msrs)) {
        return false;
    }
    if (!HV_HasVTx(set)) {
        return (CPUID_GetRegs(set, 0x8000000a).edx & 1) != 0;
    }
    // Page walks of four levels, write-back tables, large pages and a way to invalidate; CR3 and
    // INVLPG without exits; EFER loaded on entry and on exit.
    const uint64_t ept = MSRCache_Get(msrs, kMSRVMXEPTCaps, 0);
    constexpr uint64_t kRequired = 1 << 6 | 1 << 14 | 1 << 16 | 1 << 20;
    constexpr uint64_t kInvalidate = 1 << 25 | 1 << 26;
    return AllBits(ept, kRequired) && (ept & kInvalidate) != 0 &&
           (MSRCache_Get(msrs, kMSRVMXTruePrimary, 0) & 0x18200) == 0 &&
           MSR_Allows(MSRCache_Get(msrs, kMSRVMXEntryControls, 0), 15) &&
           MSR_Allows(MSRCache_Get(msrs, kMSRVMXExitControls, 0), 21);
}

bool CPUID_IsVHVCapable(const CPUIDSet* set, const MSRCache* msrs) {
    if (HV_HasVTx(set)) {
        return VTxCanNest(msrs);
    }
    constexpr uint32_t kFewestAddressSpaces = 4;
    return HV_HasSVM(set) && CPUID_GetField(set, CPUID_SVM_NUM_ASIDS) >= kFewestAddressSpaces &&
           CPUID_Has(set, CPUID_SVM_NPT);
}
