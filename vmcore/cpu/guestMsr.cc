// The model-specific registers that describe the guest's processor: what its VT-x offers, if it has
// any, whether CPUID can fault, and which flaws of speculative execution it has.
#include "lib/config/configDB.h"

#include <algorithm>

#include "lib/cpuid/cpuidFields.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/vmfeature/vmFeatureSources.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/config/hwversionQEV.h"
#include "vmcore/cpu/featureCompat.h"
#include "vmcore/cpu/guestCpuid.h"
#include "vmcore/cpu/hvCapsInt.h"
#include "vmcore/cpu/msr.h"
#include "vmcore/cpu/winVbs.h"
#include "vmcore/monitorControl.h"

namespace {

MSRCache guestMSRs = MSRCache_Create(1, VMFeature_GetMSRList());

uint64_t Host(uint32_t msr) { return MSRCache_Get(MSR_GetKPLMSRs(), msr, 0); }
void Set(uint32_t msr, uint64_t value) { MSRCache_Set(&guestMSRs, msr, 0, value); }
bool GuestHas(CPUIDField feature) { return CPUID_Has(CPUID_GetGuest(), feature); }
bool IsOn(const char* option) { return HWVersionQEV_ConfigGetBool(option); }

constexpr uint64_t If(bool condition, uint64_t bits) { return condition ? bits : 0; }
constexpr uint64_t Controls(uint32_t must, uint32_t may) { return uint64_t{may} << 32 | must; }

// ---- VT-x --------------------------------------------------------------------------------------

// The host's, with at least `must` demanded and at most `may` allowed.
void SetLimited(uint32_t msr, uint32_t must, uint32_t may) {
    Set(msr, (Host(msr) | must) & Controls(UINT32_MAX, may));
}

void SetEPTCaps() {
    // Four levels, write-back tables, pages of 2 MB and all kinds of invalidation.
    constexpr uint64_t kPassed = 0xF0106114041;
    constexpr uint64_t kEmulatedInvalidations = 0x6000000;
    const uint64_t passed = kPassed | If(IsOn("vvt.eptad"), kEPTCapAccessedDirty) |
                            If(IsOn("vvt.advExitInfo"), kEPTCapExitInfo);
    Set(kMSRVMXEPTCaps, (Host(kMSRVMXEPTCaps) & passed) | kEmulatedInvalidations |
                            If(IsOn("vvt.etmt.uc"), kEPTCapUncached));
}

void SetSecondaryControls() {
    constexpr uint64_t kKnown = Controls(UINT32_MAX, 0x0057BCFF);
    const auto allowed = [](MonitorControlFlag disable) { return !MonitorControl_IsSet(disable); };
    const struct {
        VMXSecondaryControl control;
        bool offered;
    } conditions[] = {
        {VMX_SECONDARY_UNRESTRICTED_GUEST, allowed(MONITOR_CONTROL_DISABLE_REALMODEHV)},
        {VMX_SECONDARY_RDTSCP, GuestHas(CPUID_RDTSCP)},
        {VMX_SECONDARY_RDRAND, GuestHas(CPUID_RDRAND) && IsOn("vvt.rdrand-exiting")},
        {VMX_SECONDARY_RDSEED, GuestHas(CPUID_RDSEED) && IsOn("vvt.rdseed-exiting")},
        {VMX_SECONDARY_INVPCID, GuestHas(CPUID_INVPCID)},
        {VMX_SECONDARY_XSAVES, GuestHas(CPUID_XSAVES)},
        {VMX_SECONDARY_EPT_VE, false},
        {VMX_SECONDARY_ENCLS, GuestHas(CPUID_SGX)},
        {VMX_SECONDARY_X2APIC, false},
        {VMX_SECONDARY_MODE_BASED, IsOn("vvt.mbx")},
        {VMX_SECONDARY_VMFUNC, IsOn("vvt.vmfunc")},
        {VMX_SECONDARY_PAUSE_LOOP,
         IsOn("vvt.pause-loop-exiting") && allowed(MONITOR_CONTROL_DISABLE_PAUSE_LOOP_EXITING)},
        {VMX_SECONDARY_APIC_ACCESS, IsOn("vvt.xapic") &&
                                        allowed(MONITOR_CONTROL_DISABLE_FLEXPRIORITY) &&
                                        ConfigDB_GetBool(false, "vhv.xapic.enable")},
        {VMX_SECONDARY_PML, IsOn("vvt.pml") && allowed(MONITOR_CONTROL_DISABLE_PML)},
    };
    uint64_t controls = Host(kMSRVMXSecondary) & kKnown;
    for (const auto& [control, offered] : conditions) {
        controls &= ~If(!offered, MSR_AllowedBit(control));
    }
    // These three don't depend on the host's.
    if (MSR_Allows(controls, VMX_SECONDARY_EPT) && IsOn("vvt.ept.ve")) {
        *SharedArea_GetPerVM<uint8_t>("vnptVEConfig") = 1;
        controls |= MSR_AllowedBit(VMX_SECONDARY_EPT_VE);
    }
    controls |= If(GuestHas(CPUID_X2APIC), MSR_AllowedBit(VMX_SECONDARY_X2APIC));
    controls |= If(WinVBS_SimMBXPermitted(), MSR_AllowedBit(VMX_SECONDARY_MODE_BASED));
    Set(kMSRVMXSecondary, controls);

    constexpr uint64_t kSwitchEPT = 1;
    Set(kMSRVMXVMFunc,
        If(MSR_Allows(controls, VMX_SECONDARY_VMFUNC), Host(kMSRVMXVMFunc) & kSwitchEPT));
}

void SetEntryAndExitControls() {
    constexpr uint64_t kDebugControls = 1 << 2;  // only the "true" registers let it be 0
    constexpr uint64_t kEntry = Controls(0x11FF, 0xB3FF);
    constexpr uint64_t kEntryPAT = MSR_AllowedBit(14);
    constexpr uint64_t kEntryBounds = MSR_AllowedBit(16);
    constexpr uint64_t kExit = Controls(0x36DFF, 0x33FFFF);
    constexpr uint64_t kExitPAT = MSR_AllowedBit(18) | MSR_AllowedBit(19);
    constexpr uint64_t kExitBounds = MSR_AllowedBit(23);
    const bool pat = IsOn("cpuid.PAT");
    const uint64_t entry = kEntry | If(pat, kEntryPAT) | If(GuestHas(CPUID_MPX), kEntryBounds);
    const uint64_t exit = kExit | If(pat, kExitPAT) | If(GuestHas(CPUID_MPX), kExitBounds);
    Set(kMSRVMXEntryControls, entry);
    Set(kMSRVMXTrueEntry, entry & ~kDebugControls);
    Set(kMSRVMXExitControls, exit);
    Set(kMSRVMXTrueExit, exit & ~kDebugControls);
}

void SetMisc() {
    constexpr uint64_t kActivityStatesAndLMA = 0x1E0;
    constexpr uint64_t kCR3Targets = 0x1FF << 16;
    constexpr uint64_t kMostCR3Targets = 4 << 16;
    const uint64_t host = Host(kMSRVMXMisc);
    Set(kMSRVMXMisc, kActivityStatesAndLMA | std::min(host & kCR3Targets, kMostCR3Targets) |
                         If(IsOn("vvt.zeroinstlen"), host & kVMXMiscZeroLength));
}

// A host that lacks what these take for granted has no VMX to give (CPUID_IsVHVCapable).
void SetVTRegisters() {
    // Revision 1 in a page of write-back memory, with details of INS and OUTS and "true" controls.
    constexpr uint64_t kBasic = 0x00D8100000000001;
    constexpr uint32_t kPinBasedMust = 0x16;
    constexpr uint32_t kPinBasedMay = 0x3F;
    constexpr uint32_t kPrimaryMust = 0x04006172;
    constexpr uint32_t kCR3Exits = 0x18000;
    constexpr uint32_t kPrimaryMay = 0xFFF9FFFE;
    constexpr uint64_t kCR0Must = 0x80000021;  // PG, NE and PE
    constexpr uint64_t kCR4Must = 1 << 13;     // VMXE
    constexpr uint64_t kCR4May = 0x7767FF;
    constexpr uint64_t kHighestField = 0x5A;
    Set(kMSRVMXBasic, kBasic);
    SetLimited(kMSRVMXPinBased, kPinBasedMust, kPinBasedMay);
    SetLimited(kMSRVMXTruePinBased, kPinBasedMust, kPinBasedMay);
    SetLimited(kMSRVMXPrimary, kPrimaryMust | kCR3Exits, kPrimaryMay);
    SetLimited(kMSRVMXTruePrimary, kPrimaryMust, kPrimaryMay);
    SetEPTCaps();
    SetSecondaryControls();
    SetEntryAndExitControls();
    Set(kMSRVMXCR0Fixed0, Host(kMSRVMXCR0Fixed0) | kCR0Must);
    Set(kMSRVMXCR0Fixed1, Host(kMSRVMXCR0Fixed1));
    Set(kMSRVMXCR4Fixed0, Host(kMSRVMXCR4Fixed0) | kCR4Must);
    Set(kMSRVMXCR4Fixed1, Host(kMSRVMXCR4Fixed1) & kCR4May & ~*kSharedGuestReservedCR4.Get());
    SetMisc();
    Set(kMSRVMXVMCSEnum, kHighestField);
}

// ---- Power-on ----------------------------------------------------------------------------------

bool MSR_PowerOn() {
    MSR_BuildGuestMSRs();
    return true;
}
POWERON_ROW(155, "MSR", MSR_PowerOn, nullptr);

}  // namespace

const MSRCache* MSR_GetGuestMSRs() { return &guestMSRs; }
uint64_t MSR_GetGuest(uint32_t msr) { return MSRCache_Get(MSR_GetGuestMSRs(), msr, 0); }

uint64_t MSR_BuildGuestMSRs() {
    guestMSRs = MSRCache_Create(1, VMFeature_GetMSRList());
    const bool hasVT = GuestHas(CPUID_VMX);
    if (hasVT) {
        SetVTRegisters();
    }

    // A restored guest has read these on the host where it started.
    const bool restoring = Checkpoint_IsRestoring();
    bool& faulting = *kSharedGuestCPUIDFaulting.Get();
    faulting = IsOn("cpuidFaulting.enable") && (faulting || !restoring) &&
               (Host(kMSRPlatformInfo) & kPlatformInfoCPUIDFaulting) != 0;
    Set(kMSRPlatformInfo, Host(kMSRPlatformInfo) & ~If(!faulting, kPlatformInfoCPUIDFaulting));

    constexpr uint64_t kPassed =
        kArchCapRDCLNo | kArchCapIBRSAll | kArchCapRSBA | kArchCapSSBNo | kArchCapMDSNo;
    uint64_t& capabilities = *SharedArea_GetPerVM<uint64_t>("msrArchCapabilities");
    Set(kMSRArchCapabilities, ((restoring ? capabilities : Host(kMSRArchCapabilities)) & kPassed) |
                                  If(GuestHas(CPUID_FCMD), kArchCapSkipL1DFlush));

    if (const VMFeatureMasks& masks = FeatureCompat_GetVMMasks(); !masks.entries.empty()) {
        VMFeature_MSRApplyMasks(&guestMSRs, masks,
                                hasVT ? VMFeatureVT::With : VMFeatureVT::Without);
    }
    capabilities = MSR_GetGuest(kMSRArchCapabilities);
    return capabilities;
}

void MSR_RestoreVVTMSRs() {
    const VVTMSRs& saved = *kSharedVVTMSRs.Get();
    for (uint32_t i = 0; i < std::size(saved); i++) {
        Set(kFirstVVTMSR + i, saved[i]);
    }
}
