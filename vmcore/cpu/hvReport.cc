// What a processor offers for virtualization, as the log shows it.
#include <algorithm>
#include <array>
#include <span>

#include "lib/log/log.h"
#include "lib/productState/productState.h"
#include "vmcore/cpu/hvCaps.h"
#include "vmcore/cpu/hvCapsInt.h"
#include "vmcore/cpu/msr.h"

namespace {

struct NamedBit {
    int bit;
    const char* name;
};
// One of VT-x's groups of controls, by the register that tells which may be set.
struct Controls {
    uint32_t msr;
    uint32_t required;  // the monitor can't do without them
    const char* title;
    std::span<const NamedBit> bits;
};

enum class Group { PinBased, Primary, Secondary, Exit, Entry, EPT };

constexpr struct {
    Group group;
    NamedBit row;
} kRows[] = {
#define HV_CONTROL(group, bit, name) {Group::group, {bit, name}},
#include "vmcore/cpu/hvControls.inc"
#undef HV_CONTROL
};

template <Group group>
struct Bits {
    static constexpr size_t kCount = [] {
        size_t count = 0;
        for (const auto& row : kRows) {
            count += row.group == group;
        }
        return count;
    }();
    static constexpr std::array<NamedBit, kCount> kBits = [] {
        std::array<NamedBit, kCount> bits = {};
        size_t used = 0;
        for (const auto& row : kRows) {
            if (row.group == group) {
                bits[used++] = row.row;
            }
        }
        return bits;
    }();
};

constexpr Controls kControls[] = {
    {kMSRVMXTruePinBased, kRequiredPinBased, "True Pin-Based VM-Execution Controls",
     Bits<Group::PinBased>::kBits},
    {kMSRVMXTruePrimary, kRequiredPrimary, "True Primary Processor-Based VM-Execution Controls",
     Bits<Group::Primary>::kBits},
    {kMSRVMXSecondary, 0, "Secondary Processor-Based VM-Execution Controls",
     Bits<Group::Secondary>::kBits},
    {kMSRVMXTrueExit, kRequiredExit, "True VM-Exit Controls", Bits<Group::Exit>::kBits},
    {kMSRVMXTrueEntry, kRequiredEntry, "True VM-Entry Controls", Bits<Group::Entry>::kBits},
};

const char* YesNo(bool value) { return value ? "yes" : "no"; }

uint64_t Field(uint64_t value, int first, int last) {
    return value >> first & ((uint64_t{2} << (last - first)) - 1);
}

void LogNumber(const char* name, uint64_t value) {
    Log("  %-30s %5d\n", name, static_cast<int>(value));
}
void LogYesNo(const char* name, bool value) { Log("  %-30s %5s\n", name, YesNo(value)); }

void LogBasic(uint64_t basic) {
    Log("Basic VMX Information (0x%016lx)\n", basic);
    LogNumber("VMCS revision ID", Field(basic, 0, 30));
    LogNumber("VMCS region length", Field(basic, 32, 44));
    Log("  %-28s %7s\n", "VMX physical-address width",
        Field(basic, 48, 48) != 0 ? "32-bit" : "natural");
    LogYesNo("SMM dual-monitor mode", Field(basic, 49, 49) != 0);
    const uint64_t type = Field(basic, 50, 53);
    Log("  %-30s %5s\n", "VMCS memory type", type == 0 ? "UC" : type == 6 ? "WB" : "reserved");
    LogYesNo("Advanced INS/OUTS info", Field(basic, 54, 54) != 0);
    LogYesNo("True VMX MSRs", Field(basic, 55, 55) != 0);
}

void LogControls(const Controls& controls, uint64_t value) {
    Log("%s (0x%016lx)\n", controls.title, value);
    for (const NamedBit& control : controls.bits) {
        const bool mustBe1 = (value >> control.bit & 1) != 0;
        Log("  %-40s {%s}\n", control.name,
            !MSR_Allows(value, control.bit) ? " 0 "
            : mustBe1                       ? " 1 "
                                            : "0,1");
    }
}

void LogMisc(uint64_t misc) {
    Log("Miscellaneous VMX Data (0x%016lx)\n", misc);
    LogNumber("TSC to preemption timer ratio", Field(misc, 0, 4));
    LogYesNo("VM-Exit saves EFER.LMA", Field(misc, 5, 5) != 0);
    LogYesNo("Activity State HLT", Field(misc, 6, 6) != 0);
    LogYesNo("Activity State shutdown", Field(misc, 7, 7) != 0);
    LogYesNo("Activity State wait-for-SIPI", Field(misc, 8, 8) != 0);
    LogYesNo("Processor trace in VMX", Field(misc, 14, 14) != 0);
    LogNumber("CR3 targets supported", Field(misc, 16, 24));
    LogNumber("Maximum MSR list size", 512 * (Field(misc, 25, 27) + 1));
    LogYesNo("Allow all VMWRITEs", Field(misc, 29, 29) != 0);
    LogYesNo("Allow zero instruction length", Field(misc, 30, 30) != 0);
    LogNumber("MSEG revision ID", Field(misc, 32, 63));
}

// A bit that is 1 in `fixed0` must be 1, one that is 0 in `fixed1` must be 0.
void LogFixedBits(unsigned number, uint64_t fixed0, uint64_t fixed1) {
    Log("VMX-Fixed Bits in CR%u (0x%016lx/0x%016lx)\n", number, fixed0, fixed1);
    Log("  %-17s 0x%016lx\n", "Fixed to 0", ~fixed0 & ~fixed1);
    Log("  %-17s 0x%016lx\n", "Fixed to 1", fixed0 & fixed1);
    Log("  %-17s 0x%016lx\n", "Variable", ~fixed0 & fixed1);
}

void LogVTx(const char* title, const MSRCache* msrs) {
    const auto get = [&](uint32_t msr) { return MSRCache_Get(msrs, msr, 0); };
    Log("%s VT-x Capabilities:\n", title);
    LogBasic(get(kMSRVMXBasic));
    for (const Controls& controls : kControls) {
        LogControls(controls, get(controls.msr));
    }
    const uint64_t ept = get(kMSRVMXEPTCaps);
    Log("VPID and EPT Capabilities (0x%016lx)\n", ept);
    for (const NamedBit& capability : Bits<Group::EPT>::kBits) {
        LogYesNo(capability.name, (ept >> capability.bit & 1) != 0);
    }
    LogMisc(get(kMSRVMXMisc));
    LogFixedBits(0, get(kMSRVMXCR0Fixed0), get(kMSRVMXCR0Fixed1));
    LogFixedBits(4, get(kMSRVMXCR4Fixed0), get(kMSRVMXCR4Fixed1));
    Log("VMCS Enumeration (0x%016lx)\n", get(kMSRVMXVMCSEnum));
    LogNumber("Highest index", Field(get(kMSRVMXVMCSEnum), 1, 9));
    const uint64_t functions = get(kMSRVMXVMFunc);
    Log("VM Functions (0x%016lx)\n", functions);
    for (int function = 0; function < 64; function++) {
        if ((functions >> function & 1) != 0) {
            Log("  Function %2d%s supported.\n", function,
                function == 0 ? " (EPTP-switching)" : "");
        }
    }
}

// Bits of CPUID 0x8000000A EDX.
constexpr NamedBit kSVMFeatures[] = {
    {0, "Nested Paging:"}, {1, "LBR Virtualization:"},
    {2, "SVM Lock:"},      {3, "NRIP Save:"},
    {4, "TSC Rate MSR:"},  {5, "VMCB Clean Bits:"},
    {6, "Flush by ASID:"}, {7, "Decode Assists:"},
    {10, "Pause Filter:"}, {12, "Pause Filter Threshold:"},
};

void LogSVM(const char* title, const CPUIDSet* cpu) {
    const CPUIDRegs regs = CPUID_GetRegs(cpu, 0x8000000a);
    Log("%s AMD-V Capabilities:\n", title);
    Log("SVM Revision:           %d\n", static_cast<int>(regs.eax & 0xff));
    Log("ASIDs Supported:        %d\n", static_cast<int>(regs.ebx));
    for (const NamedBit& feature : kSVMFeatures) {
        Log("%-23s %s\n", feature.name, YesNo((regs.edx >> feature.bit & 1) != 0));
    }
}

void LogMissingControls(const Controls& controls) {
    const uint32_t missing =
        controls.required & ~static_cast<uint32_t>(MSR_GetHost(controls.msr) >> 32);
    if (missing == 0) {
        return;
    }
    Log("   %s:\n", controls.title);
    for (int bit = 0; bit < 32; bit++) {
        if ((missing >> bit & 1) == 0) {
            continue;
        }
        const auto named = std::ranges::find(controls.bits, bit, &NamedBit::bit);
        if (named != controls.bits.end()) {
            Log("      %s\n", named->name);
        } else {
            Log("      <bit %d>\n", bit);
        }
    }
}

}  // namespace

void HV_LogCapabilities(const char* title, const CPUIDSet* cpu, const MSRCache* msrs) {
    if (HV_HasVTx(cpu)) {
        LogVTx(title, msrs);
    } else if (HV_HasSVM(cpu)) {
        LogSVM(title, cpu);
    }
}

void HV_LogMissingFeatures() {
    if (CPUID_GetHost()->vendor == CPUID_VENDOR_INTEL) {
        Log("The following VT-x features are required for VT-x support in %s; however, these "
            "features are not available on this host:\n",
            ProductState_GetName());
        for (const Controls& controls : kControls) {
            LogMissingControls(controls);
        }
        return;
    }
    Log("Family %02xH or greater CPU(s) required for AMD-V support in %s; however, this host has "
        "family %02xH CPU(s).\n",
        16, ProductState_GetName(), CPUID_GetModel(CPUID_GetHost()).family);
}
