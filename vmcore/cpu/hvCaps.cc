// Whether the host can run the machine, and why not; what its virtualization offers the guest.
#include "vmcore/cpu/hvCaps.h"

#include "lib/log/log.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/host/ptsc.h"
#include "vmcore/cpu/hvCapsInt.h"
#include "vmcore/cpu/msr.h"
#include "vmcore/monitorControl.h"
#include "vmcore/sharedArea.h"

namespace {

// DiagnoseIntel picks one of the six VT-x messages and DiagnoseAMD one of the four for AMD-V. The
// caller uses the result as a format string with the product's name as its only argument, so a
// text can't have a second "%s" or a bare percent sign.
constexpr const char* kNoVT = "@&!*@*@(msg.hvuser.NoVT)This host does not support Intel VT-x.";
constexpr const char* kVTUnsupported =
    "@&!*@*@(msg.hvuser.VTUnsupported)This host supports Intel VT-x, but the Intel VT-x "
    "implementation is incompatible with %s.";
// Chosen when the host itself is in order, which leaves only the machine's configuration to blame.
constexpr const char* kVTConfig =
    "@&!*@*@(msg.hvuser.VTConfig)This virtual machine configuration does not support Intel VT-x "
    "operations.";
constexpr const char* kVTRestricted =
    "@&!*@*@(msg.hvuser.VTRestricted)This host supports Intel VT-x, but Intel VT-x is restricted.\n"
    "Intel VT-x might be restricted because 'trusted execution' has been enabled in the "
    "BIOS/firmware settings or because the host has not been power-cycled since changing this "
    "setting.\n"
    "(1) Verify that the BIOS/firmware settings enable Intel VT-x and disable 'trusted "
    "execution.'\n"
    "(2) Power-cycle the host if either of these BIOS/firmware settings have been changed.\n"
    "(3) Power-cycle the host if you have not done so since installing %s.\n"
    "(4) Update the host's BIOS/firmware to the latest version.";
constexpr const char* kVTDisabled =
    "@&!*@*@(msg.hvuser.VTDisabled)This host supports Intel VT-x, but Intel VT-x is disabled.\n"
    "Intel VT-x might be disabled if it has been disabled in the BIOS/firmware settings or the "
    "host has not been power-cycled since changing this setting.\n"
    "(1) Verify that the BIOS/firmware settings enable Intel VT-x and disable 'trusted "
    "execution.'\n"
    "(2) Power-cycle the host if either of these BIOS/firmware settings have been changed.\n"
    "(3) Power-cycle the host if you have not done so since installing %s.\n"
    "(4) Update the host's BIOS/firmware to the latest version.";
constexpr const char* kVTUnlocked =
    "@&!*@*@(msg.hvuser.VTUnlocked)This host supports Intel VT-x, but Intel VT-x is not locked "
    "on.\n"
    "The BIOS/firmware might require an update.\n"
    "(1) Verify that the BIOS/firmware settings enable Intel VT-x and disable 'trusted "
    "execution.'\n"
    "(2) Power-cycle the host if either of these BIOS/firmware settings have been changed.\n"
    "(3) Power-cycle the host if you have not done so since installing %s.\n"
    "(4) Update the host's BIOS/firmware to the latest version.";
constexpr const char* kNoSVM = "@&!*@*@(msg.hvuser.NoSVM)This host does not support AMD-V.";
constexpr const char* kSVMUnsupported =
    "@&!*@*@(msg.hvuser.SVMUnsupported)This host supports AMD-V, but the AMD-V implementation is "
    "incompatible with %s.";
constexpr const char* kSVMDisabled =
    "@&!*@*@(msg.hvuser.SVMDisabled)This host supports AMD-V, but AMD-V is disabled.\n"
    "AMD-V might be disabled if it has been disabled in the BIOS/firmware settings or the host has "
    "not been power-cycled since changing this setting.\n"
    "(1) Verify that the BIOS/firmware settings enable AMD-V.\n"
    "(2) Power-cycle the host if this BIOS/firmware setting has been changed.\n"
    "(3) Power-cycle the host if you have not done so since installing %s.\n"
    "(4) Update the host's BIOS/firmware to the latest version.";
constexpr const char* kSVMConfig =
    "@&!*@*@(msg.hvuser.SVMConfig)This virtual machine configuration does not support AMD-V "
    "operations.";

// Goes from the most basic cause to the most specific: no VT-x, VT-x that is unsuitable, then what
// the firmware has set. It doesn't ask whether the host is in fact capable, so a good host gets
// kVTConfig.
const char* DiagnoseIntel(const CPUIDSet* host) {
    if (!HV_HasVTx(host)) {
        return kNoVT;
    }
    // A host that lacks nothing but the firmware's consent would be capable with it.
    MSRCache enabled = *MSR_GetHostCache();
    // 0x5 is kLocked and kOutsideSMX together, the state that firmware leaves when it enables
    // VT-x. The change is made to a copy, so the host's own cache keeps the real value.
    MSRCache_Set(&enabled, kMSRFeatureControl, 0, 0x5);
    if (!CPUID_IsHVCapable(host, &enabled)) {
        return kVTUnsupported;
    }
    constexpr uint64_t kLocked = 0x1;
    constexpr uint64_t kInsideSMX = 0x2;
    constexpr uint64_t kOutsideSMX = 0x4;
    const uint64_t control = MSR_GetHost(kMSRFeatureControl);
    // The lock is tested first, because the other bits count only once it is set: 0x4 gives
    // kVTUnlocked, 0x5 kVTConfig, 0x3 kVTRestricted and 0x1 kVTDisabled.
    if ((control & kLocked) == 0) {
        return kVTUnlocked;
    }
    if ((control & kOutsideSMX) != 0) {
        return kVTConfig;
    }
    return (control & kInsideSMX) != 0 ? kVTRestricted : kVTDisabled;
}

const char* DiagnoseAMD(const CPUIDSet* host) {
    // Leaf 0x8000000a describes AMD-V, so the highest extended leaf has to be checked before it is
    // read. A revision of 0 in its low byte counts as no AMD-V.
    if (CPUID_GetRegs(host, 0x80000000).eax <= 0x80000009 || !HV_HasSVM(host) ||
        (CPUID_GetRegs(host, 0x8000000a).eax & 0xff) == 0) {
        return kNoSVM;
    }
    if (!HV_IsSVMProcessorKnown(host)) {
        return kSVMUnsupported;
    }
    // Bit 4 of this register is the firmware's switch that turns AMD-V off. If it is clear, the
    // host isn't at fault and the configuration is named.
    return (MSR_GetHost(kMSRVMCR) & 0x10) != 0 ? kSVMDisabled : kSVMConfig;
}

}  // namespace

bool HV_HostSupported() { return CPUID_IsHVCapable(CPUID_GetHost(), MSR_GetHostCache()); }
bool HV_HostEnabled() { return CPUID_IsHVEnabled(CPUID_GetHost(), MSR_GetHostCache()); }
bool HV_HostHWMMUCapable() { return CPUID_IsHWMMUCapable(CPUID_GetHost(), MSR_GetHostCache()); }

bool HV_HostSupportsVHV() { return CPUID_IsVHVCapable(CPUID_GetHost(), MSR_GetHostCache()); }

const char* HV_DiagnoseHost() {
    const CPUIDSet* host = CPUID_GetHost();
    // All vendors but Intel take AMD's path, where HV_IsSVMProcessorKnown sorts out those that the
    // monitor can't use.
    return host->vendor == CPUID_VENDOR_INTEL ? DiagnoseIntel(host) : DiagnoseAMD(host);
}

const char* HV_FeatureName(bool hwMMU) {
    if (CPUID_GetHost()->vendor == CPUID_VENDOR_INTEL) {
        return hwMMU ? "@&!*@*@(msg.intel.hvhwmmu)Intel VT-x/EPT"
                     : "@&!*@*@(msg.intel.hv)Intel VT-x";
    }
    return hwMMU ? "@&!*@*@(msg.amd.hvhwmmu)AMD-V/RVI" : "@&!*@*@(msg.amd.hv)AMD-V";
}

bool HV_HostHasVirtualInterruptDelivery() {
    // A monitor control can turn this off even if the hardware has it. Bit 9 of the secondary
    // controls is virtual-interrupt delivery.
    return HV_HostIsVTx() && !MonitorControl_IsSet(MONITOR_CONTROL_DISABLE_APICHV) &&
           MSR_Allows(MSR_GetHost(kMSRVMXSecondary), 9);
}

bool HV_TSCScalingUsable(uint64_t guestHz, uint64_t hostHz) {
    constexpr uint64_t kMaxRatio = 255;
    // The zeros are caught before the divisions. The ratio is limited both ways: 3 GHz on 10 MHz
    // gives 300 and is refused, as is the reverse. The division drops the fraction, so a ratio
    // just below 256 still passes.
    if (hostHz == 0 || guestHz == 0 || hostHz / guestHz > kMaxRatio ||
        guestHz / hostHz > kMaxRatio) {
        return false;
    }
    if (HV_HostIsVTx()) {
        // Bit 25 of the secondary controls is TSC scaling.
        return MSR_Allows(MSR_GetHost(kMSRVMXSecondary), 25);
    }
    // Bit 4 of EDX tells that the processor has AMD's register for the TSC ratio.
    if (!HV_HostIsSVM() || (CPUID_GetRegs(CPUID_GetHost(), 0x8000000a).edx >> 4 & 1) == 0) {
        return false;
    }
    // Concerns AMD only; VT-x has returned above.
    if (ptscInfo.tscsAdjusted != 0) {
        Log("TSC scaling is not supported on AMD when TSCs have been adjusted by the host.\n");
        return false;
    }
    return true;
}

uint32_t HV_MaskTSCRatio(uint32_t fraction, uint32_t shift) {
    // The hardware's ratio has 32 bits behind the point.
    if (!HV_HostIsSVM() || shift <= 32) {
        return fraction;
    }
    // Clears the bits that would lie beyond the 32nd binary place: with a shift of 40 these are
    // the low 8, and 0x12345 becomes 0x12300. From 64 on no bit is left, and shifting a 32-bit
    // value by 32 or more would be undefined.
    return shift >= 64 ? 0 : fraction >> (shift - 32) << (shift - 32);
}

int HV_VVTMSRCount() {
    if (!HV_HasVTx(CPUID_GetGuest())) {
        return 0;
    }
    // The register left out is the last, 0x491, which describes VM functions.
    return HWVersionQEV_ConfigGetBool("vvt.vmfunc") ? kVVTMSRs : kVVTMSRs - 1;
}

// Combines this host's registers with the checkpoint's and compares the result with the
// checkpoint. What the host has beyond the promise drops out in the combination and does no harm;
// what it lacks makes the result differ.
bool HV_CheckVVTMSRs() {
    const VVTMSRs& checkpoint = *kSharedVVTMSRs.Get();
    // This host and the one that the checkpoint comes from, as if they were two processors.
    MSRCache hosts = MSRCache_Create(2, MSRCache_GetVTList());
    for (int i = 0; i < kVVTMSRs; i++) {
        const uint32_t msr = kFirstVVTMSR + i;
        uint64_t host = MSR_GetGuest(msr);
        constexpr int kVMFunctions = 13;
        // The upper half of the register tells which controls may be 1, so control 13 is bit 45.
        // If only the checkpoint allows it, the shared flag tells the monitor to emulate it, and
        // the host counts as having it.
        if (msr == kMSRVMXSecondary && MSR_Allows(checkpoint[i], kVMFunctions) &&
            !MSR_Allows(host, kVMFunctions)) {
            *SharedArea_GetPerVM<uint8_t>("vvtEmulateVMFUNC") = 1;
            host |= uint64_t{1} << (32 + kVMFunctions);
        } else if (msr == kMSRVMXVMFunc) {
            host |= checkpoint[i] & 1;  // the monitor can switch page tables by itself
        }
        MSRCache_Set(&hosts, msr, 0, host);
        MSRCache_Set(&hosts, msr, 1, checkpoint[i]);
    }

    MSRCache common = MSRCache_Create(1, MSRCache_GetVTList());
    // Fails when no common set exists at all, for example with different VMCS revisions. All
    // registers are then logged, since no single one need be the cause.
    if (!MSRCache_CombineVMX(&common, hosts)) {
        Log("VVT MSR sets are incompatible.\n");
        for (int i = 0; i < kVVTMSRs; i++) {
            const uint32_t msr = kFirstVVTMSR + i;
            Log("MSR %#x: Host %#018lx Checkpoint %#018lx\n", msr, MSRCache_Get(&hosts, msr, 0),
                checkpoint[i]);
        }
        return false;
    }
    bool same = true;
    for (int i = 0; i < kVVTMSRs; i++) {
        const uint32_t msr = kFirstVVTMSR + i;
        const uint64_t value = MSRCache_Get(&common, msr, 0);
        // Doesn't stop at the first difference, so that the log shows everything the host lacks.
        if (value != checkpoint[i]) {
            Log("VVT MSR test failed: %#x: Common %#018lx Checkpoint %#018lx\n", msr, value,
                checkpoint[i]);
            same = false;
        }
    }
    return same;
}
