// Hardware virtualization as the machine powers on: which of the guest's accesses to registers and
// ports the processor lets through, the pages that it needs, and what of it the monitor may use.
#include <cstring>
#include <iterator>
#include <string_view>

#include "lib/config/configDB.h"
#include "lib/config/preference.h"
#include "lib/log/log.h"
#include "lib/misc/page.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/user/msg.h"
#include "qev/calls/mainMem.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/host/vmmonUser.h"
#include "qev/main/vm.h"
#include "vmcore/cpu/hvCaps.h"
#include "vmcore/cpu/hvCapsInt.h"
#include "vmcore/cpu/msr.h"
#include "vmcore/deviceCensus.h"
#include "vmcore/memory/mem.h"
#include "vmcore/memory/ovhdMem.h"
#include "vmcore/monitorControl.h"
#include "vmcore/monitorPageTables.h"
#include "vmcore/sharedArea.h"
#include "vmcore/sharedState.h"

namespace {

// Categories of overhead memory.
constexpr int kShadowTables = 14;  // of a guest's own virtual machines; so are the next two
constexpr int kShadowTableCache = 15;
constexpr int kShadowBackmap = 16;
constexpr int kProcessorPages = 87;
constexpr int kIOBitmap = 88;
constexpr int kMSRBitmap = 89;
constexpr int kGuestMSRBitmap = 90;

bool Bit(uint64_t word, int bit) { return (word >> bit & 1) != 0; }
bool AllBits(uint64_t value, uint64_t bits) { return (value & bits) == bits; }

template <typename Value>
Value& Shared(const char* name) {
    return *SharedArea_GetPerVM<Value>(name);
}

// ---- HVEarly: whether the processor serves the local APICs -------------------------------------

// Their hardware support works: some early processors need newer microcode for it.
bool APICVirtualizationWorks() {
    const uint64_t secondary = MSR_GetHost(kMSRVMXSecondary);
    if (!MSR_Allows(secondary, 8) && !MSR_Allows(secondary, 9)) {
        return false;
    }
    const auto [family, model, stepping] = CPUID_GetModel(CPUID_GetHost());
    if (CPUID_GetHost()->vendor != CPUID_VENDOR_INTEL || family != 6 || model != 62) {
        return true;
    }
    return stepping > 4 || (stepping == 4 && CPUID_GetMinMicrocode() >> 32 >= 0x415);
}

bool PowerOnEarly() {
    if (HV_HostIsVTx() && ConfigDB_NotSet("monitor_control.disable_flexpriority")) {
        if (APICVirtualizationWorks()) {
            MonitorControl_Clear(MONITOR_CONTROL_DISABLE_FLEXPRIORITY);
        } else {
            MonitorControl_Set(MONITOR_CONTROL_DISABLE_FLEXPRIORITY);
        }
    }
    return true;
}
POWERON_ROW(154, "HVEarly", PowerOnEarly, nullptr);

// ---- HV: permission bitmaps --------------------------------------------------------------------

enum Access : uint32_t { READ = 1, WRITE = 2, BOTH = 3 };

// A register that the guest uses without an exit.
struct PassedMSR {
    uint32_t msr;
    Access access;
};

constexpr uint32_t kTSCAux = 0xc0000103;
constexpr uint32_t kFlushCommand = 0x10b;

constexpr PassedMSR kIntelMSRs[] = {
    {0xc0000100, BOTH},  // FS base
    {0xc0000101, BOTH},  // GS base
    {0xc0000102, BOTH},  // kernel GS base
    {0x174, BOTH},       // SYSENTER: CS, EIP, ESP
    {0x176, BOTH},
    {0x175, BOTH},
    {0xc0000081, READ},  // SYSCALL: STAR, LSTAR, CSTAR,
                         // SFMASK
    {0xc0000082, READ},
    {0xc0000083, READ},
    {0xc0000084, READ},
    {kTSCAux, READ},
};
constexpr PassedMSR kAMDMSRs[] = {
    {0xc0000100, BOTH},  // as above
    {0xc0000101, BOTH}, {0xc0000102, BOTH}, {0x174, BOTH},      {0x176, BOTH},      {0x175, BOTH},
    {0xc0000081, BOTH}, {0xc0000082, BOTH}, {0xc0000083, BOTH}, {0xc0000084, BOTH}, {kTSCAux, READ},
};
// For a guest of the guest's own.
constexpr PassedMSR kNestedMSRs[] = {{0xc0000100, BOTH}, {0xc0000101, BOTH}, {0xc0000102, BOTH}};

// A set bit makes the access exit. Each range has 0x2000 registers.
//
// AMD-V: two bits a register, read and write; 2 KiB for each of the ranges from 0, 0xc0000000 and
// 0xc0010000. VT-x: one bit a register; 1 KiB for reads from each of the first two ranges, then the
// same for writes.
class MSRBitmap {
  public:
    // False when there is no memory.
    bool Create(int category) {
        svm_ = HV_HostIsSVM();
        bytes_ = static_cast<uint8_t*>(
            Mem_Map(category, Size(), nullptr, svm_ ? MEM_LOCK | MEM_CONTIGUOUS : MEM_LOCK));
        if (bytes_ == nullptr) {
            return false;
        }
        memset(bytes_, 0xff, Size());
        return true;
    }
    void Pass(uint32_t msr, Access access) {
        constexpr uint32_t kRanges[] = {0, 0xc0000000, 0xc0010000};
        for (uint32_t range = 0; range < (svm_ ? 3 : 2); range++) {
            const uint32_t index = msr - kRanges[range];
            if (index >= 0x2000) {
                continue;
            }
            if (svm_) {
                Clear(range * 2048 * 8 + index * 2, (access & READ) != 0);
                Clear(range * 2048 * 8 + index * 2 + 1, (access & WRITE) != 0);
            } else {
                Clear(range * 1024 * 8 + index, (access & READ) != 0);
                Clear((2048 + range * 1024) * 8 + index, (access & WRITE) != 0);
            }
        }
    }
    template <size_t N>
    void Pass(const PassedMSR (&msrs)[N]) {
        const bool hasTSCAux = Bit(CPUID_GetRegs(CPUID_GetHost(), 0x80000001).edx, 27);
        for (const PassedMSR& row : msrs) {
            if (row.msr != kTSCAux || hasTSCAux) {
                Pass(row.msr, row.access);
            }
        }
    }
    uint64_t MPN() const { return VMMon_LookUpMPN(bytes_); }

  private:
    size_t Size() const { return svm_ ? 2 * kPageSize : kPageSize; }
    void Clear(uint32_t bit, bool wanted) {
        if (wanted) {
            bytes_[bit / 8] &= static_cast<uint8_t>(~(1u << bit % 8));
        }
    }

    bool svm_ = false;
    uint8_t* bytes_ = nullptr;
};

bool OffersL1DFlush(const CPUIDSet* set) { return Bit(CPUID_GetRegs(set, 7).edx, 28); }

bool CreateBitmaps() {
    if (HV_HostIsSVM()) {
        constexpr size_t kSize = 3 * kPageSize;
        void* const ports = Mem_Map(kIOBitmap, kSize, nullptr, MEM_LOCK | MEM_CONTIGUOUS);
        if (ports == nullptr) {
            Log("Power on failed: could not allocate I/O permissions bitmap for HV mode.\n");
            return false;
        }
        memset(ports, 0xff, kSize);
        Shared<uint64_t>("hvIOBitmapMPN") = VMMon_LookUpMPN(ports);
    }

    MSRBitmap msrs;
    if (!msrs.Create(kMSRBitmap)) {
        Log("Power on failed: could not allocate MSR permissions bitmap for HV mode.\n");
        return false;
    }
    if (HV_HostIsSVM()) {
        msrs.Pass(kAMDMSRs);
    } else {
        msrs.Pass(kIntelMSRs);
        if (OffersL1DFlush(CPUID_GetHost()) && OffersL1DFlush(CPUID_GetGuest())) {
            msrs.Pass(kFlushCommand, WRITE);
        }
    }
    Shared<uint64_t>("hvMSRBitmapMPN") = msrs.MPN();

    if (HV_GuestHasHV()) {
        MSRBitmap nested;
        if (!nested.Create(kGuestMSRBitmap)) {
            const std::string_view name = HV_FeatureName(true);
            Log("Power on failed: could not allocate guest MSR permissions bitmap for virtualized "
                "%s.\n",
                name.substr(name.find(')') + 1).data());
            return false;
        }
        nested.Pass(kNestedMSRs);
        Shared<uint64_t>("vhvGuestMSRBitmapMPN") = nested.MPN();
    }
    return true;
}

// ---- HV: pages of each virtual CPU -------------------------------------------------------------

bool CreateSVMPages(int vcpu) {
    constexpr uint64_t kSwitchPage = 0xfffffffffd237;  // where the monitor looks for it
    uint64_t mpn;
    void* page = MemAllocLockedPage(kProcessorPages, &mpn, MEM_LOCK);
    if (page == nullptr) {
        Log("Power on failed: could not allocate AMD-V switch page.\n");
        return false;
    }
    MonitorPT_MapRange(vcpu, kSwitchPage, 1, MonitorAccess::Writable, MonitorCode::Yes,
                       static_cast<std::byte*>(page));
    *SharedArea_GetPerVCPU<uint64_t>(vcpu, "svmPhysSwitchPage") = mpn * kPageSize;

    page = MemAllocLockedPage(kProcessorPages, &mpn, MEM_LOCK);
    if (page == nullptr) {
        Log("Power on failed: could not allocate AMD-V scratch page.\n");
        return false;
    }
    *SharedArea_GetPerVCPU<uint64_t>(vcpu, "svmPhysScratchPage") = mpn * kPageSize;
    return true;
}

bool CreateVCPUPages() {
    for (int vcpu = 0; vcpu < theCurrentVM->numVCPUs; vcpu++) {
        if (HV_HostIsSVM()) {
            if (!CreateSVMPages(vcpu)) {
                return false;
            }
        } else if (HV_GuestHasHV()) {
            const void* page = Monitor_GetVCPUExtraPage(vcpu);
            if (page == nullptr) {
                return false;
            }
            *SharedArea_GetPerVCPU<uint64_t>(vcpu, "vhvCachedVMCSVA") =
                reinterpret_cast<uint64_t>(page);
        }
    }
    return true;
}

// ---- HV ----------------------------------------------------------------------------------------

// The guest could read what the host left in the L1 data cache.
bool NeedsL1DFlush() {
    if (Preference_GetBool(false, "hv.disableL1dFlush") || !OffersL1DFlush(CPUID_GetHost())) {
        return false;
    }
    constexpr uint64_t kNotNeeded = 1 << 3;
    constexpr uint64_t kImmune = 1 << 0 | 1 << 5;  // to Meltdown, and to sampling of buffers
    // Every processor must be immune.
    const bool tells = Bit(CPUID_GetRegs(CPUID_GetHost(), 7).edx, 29);
    const uint64_t capabilities = tells ? MSR_GetCommonBits(kMSRArchCapabilities) : 0;
    return (capabilities & kNotNeeded) == 0 && !AllBits(capabilities, kImmune);
}

bool PowerOn() {
    Shared<uint32_t>("gPhysWSSlopeUp") =
        static_cast<uint32_t>(ConfigDB_GetInt32(4, "gphysws.slopeup"));
    Shared<uint32_t>("gPhysWSSlopeDown") =
        static_cast<uint32_t>(ConfigDB_GetInt32(64, "gphysws.slopedown"));
    for (const char* name : {"hvIOBitmapMPN", "hvMSRBitmapMPN", "vhvGuestMSRBitmapMPN"}) {
        Shared<uint64_t>(name) = kMonitorNoMPN;
    }

    if (HV_GuestHasHV() && Net_GetNumAdapters().pciPassthru != 0 &&
        !ConfigDB_GetBool(false, "vhv.allowPassthru")) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.vhv.vnptWithPassthru)The virtual machine cannot be powered on because "
            "virtual nested paging is not compatible with PCI passthru. To power on the VM either "
            "disable VHV or remove the passthru device(s).  If you wish to try this experimentally "
            "you can add vhv.allowPassthru=TRUE to your virtual machines config settings.");
        return false;
    }
    if (!HV_HostIsSVM() && !HV_HostIsVTx()) {
        return true;  // nothing of it can be used; starting a virtual CPU fails by itself
    }
    if (!CreateBitmaps() || !CreateVCPUPages()) {
        return false;
    }
    if (HV_HostIsSVM()) {
        return true;
    }

    Shared<uint8_t>("vtL1DFlushNeeded") = NeedsL1DFlush();
    if (Checkpoint_GetMode() == CHECKPOINT_MODE_RESTORING) {
        MSR_RestoreVVTMSRs();
    }
    VVTMSRs& vvtMSRs = *kSharedVVTMSRs.Get();
    for (int i = 0; i < kVVTMSRs; i++) {
        vvtMSRs[i] = MSR_GetGuest(kFirstVVTMSR + i);
    }
    return true;
}
POWERON_ROW(157, "HV", PowerOn, nullptr);

// ---- HVLate: what the monitor may use ----------------------------------------------------------

// Bits of the shared variable "hvCapabilities".
enum Capability : int {
    VIRTUAL_INTERRUPTS = 0,
    XAPIC_MMIO = 1,
    ASIDS = 2,
    EFFECTIVE_PAT = 3,  // the monitor's own
    FLUSH_BY_ASID = 4,
    FULL_DECODE = 5,
    MSR_BITMAP = 6,
    NESTED_AD_BITS = 7,
    NEXT_RIP = 8,
    GUEST_PHYS_WIDTH = 9,
    POSTED_INTERRUPTS = 10,
    REAL_MODE = 11,
    SKIP_DEBUG_STATE = 12,
    VMCS_SHADOW = 13,
    VIRTUAL_NMI = 14,
    X2APIC = 15,
    TPR_MMIO = 16,
    BNDCFGS = 17,
    INVEPT_SINGLE = 18,
    PML = 19,
    ENCLS_EXITING = 20,
    PAUSE_LOOP = 21,
    TSC_SCALING = 22,
    EPT_EXIT_INFO = 23,
    EPT_MBX = 24,
    EPT_VE = 25,
    VMSAVE_VMLOAD = 26,
    ZERO_LENGTH_INJECTION = 27,
};

constexpr const char* kCapabilityNames[] = {
    "Virtual interrupt delivery",
    "XAPIC MMIO virtualization",
    "Address space identifiers",
    "Effective PAT",
    "Flush by ASID",
    "Full decode",
    "MSR permission bitmap",
    "Nested paging A/D bits",
    "Next RIP",
    "Guest physical width",
    "Posted interrupts",
    "Real-address mode",
    "Skip debug state",
    "VMCS shadow",
    "Virtual NMI",
    "X2APIC virtualization",
    "TPR MMIO virtualization",
    "BNDCFGS/MPX",
    "INVEPT single-context",
    "Page-modification logging",
    "ENCLS exiting",
    "PAUSE-loop exiting",
    "TSC scaling",
    "Advanced exit information for EPT violations",
    "Mode-based execute control for EPT",
    "EPT-violation virtualization exception",
    "Virtualized VMSAVE/VMLOAD",
    "Event injection with instruction length zero",
};

constexpr uint64_t May(int control) { return uint64_t{1} << (32 + control); }

constexpr MonitorControlFlag kAlways = static_cast<MonitorControlFlag>(-1);

// The processor has the capability when the register has all bits, unless a flag turns it off.
struct VTxRule {
    Capability capability;
    uint32_t msr;
    uint64_t bits;
    MonitorControlFlag unlessFlag = kAlways;
};
constexpr VTxRule kVTxRules[] = {
    {VIRTUAL_NMI, kMSRVMXTruePrimary, May(22)},
    {MSR_BITMAP, kMSRVMXTruePrimary, May(28)},
    {ASIDS, kMSRVMXEPTCaps, 0x70100000000},  // INVVPID: one address, one guest, all
    {FLUSH_BY_ASID, kMSRVMXEPTCaps, 0x70100000000},
    {NESTED_AD_BITS, kMSRVMXEPTCaps, 1 << 21},
    {EPT_EXIT_INFO, kMSRVMXEPTCaps, 1 << 22},
    {INVEPT_SINGLE, kMSRVMXEPTCaps, 1 << 25},
    {EPT_MBX, kMSRVMXSecondary, May(22), MONITOR_CONTROL_DISABLE_HW_MBX},
    {EPT_VE, kMSRVMXSecondary, May(18)},
    {REAL_MODE, kMSRVMXSecondary, May(7), MONITOR_CONTROL_DISABLE_REALMODEHV},
    {TSC_SCALING, kMSRVMXSecondary, May(25)},
    {X2APIC, kMSRVMXSecondary, May(4)},
    {XAPIC_MMIO, kMSRVMXSecondary, May(8), MONITOR_CONTROL_DISABLE_APICHV},
    {VIRTUAL_INTERRUPTS, kMSRVMXSecondary, May(9), MONITOR_CONTROL_DISABLE_APICHV},
    {PML, kMSRVMXSecondary, May(17), MONITOR_CONTROL_DISABLE_PML},
    {ENCLS_EXITING, kMSRVMXSecondary, May(15)},
    {PAUSE_LOOP, kMSRVMXSecondary, May(10), MONITOR_CONTROL_DISABLE_PAUSE_LOOP_EXITING},
    {ZERO_LENGTH_INJECTION, kMSRVMXMisc, 1 << 30},
};

// The same for AMD-V, by a bit of CPUID 0x8000000A EDX.
struct SVMRule {
    Capability capability;
    int bit;
    MonitorControlFlag unlessFlag = kAlways;
};
constexpr SVMRule kSVMRules[] = {
    {FLUSH_BY_ASID, 6},
    {FULL_DECODE, 7},
    {NEXT_RIP, 3, MONITOR_CONTROL_DISABLE_NRIP},
    {TSC_SCALING, 4},
    {VMSAVE_VMLOAD, 15, MONITOR_CONTROL_DISABLE_HV_VMSAVE_VMLOAD},
};

constexpr uint32_t Mask(Capability capability) { return 1u << capability; }

bool TurnedOff(MonitorControlFlag flag) { return flag != kAlways && MonitorControl_IsSet(flag); }

// The host has interrupt vectors of its own for them.
bool HasPostedInterrupts() {
    uint8_t first = 0;
    uint8_t second = 0;
    return !MonitorControl_IsSet(MONITOR_CONTROL_DISABLE_APICPI) &&
           MSR_Allows(MSR_GetHost(kMSRVMXTruePinBased), 7) && VMMon_GetHVStatus(&first, &second) &&
           second != 0 && second != first &&
           !MonitorControl_IsSet(MONITOR_CONTROL_DISABLE_HOSTED_IPI);
}

uint32_t VTxCapabilities() {
    uint32_t capabilities = Mask(FULL_DECODE) | Mask(NEXT_RIP);
    for (const VTxRule& rule : kVTxRules) {
        if (AllBits(MSR_GetHost(rule.msr), rule.bits) && !TurnedOff(rule.unlessFlag)) {
            capabilities |= Mask(rule.capability);
        }
    }

    const uint64_t secondary = MSR_GetHost(kMSRVMXSecondary);
    const uint64_t entry = MSR_GetHost(kMSRVMXTrueEntry);
    const uint64_t exit = MSR_GetHost(kMSRVMXTrueExit);
    if (MSR_Allows(secondary, 0) && !MonitorControl_IsSet(MONITOR_CONTROL_DISABLE_FLEXPRIORITY) &&
        (!HV_GuestHasHV() || ConfigDB_GetBool(false, "vhv.xapic.enable"))) {
        capabilities |= Mask(TPR_MMIO);
    }
    if ((capabilities & Mask(VIRTUAL_INTERRUPTS)) != 0 && HasPostedInterrupts()) {
        capabilities |= Mask(POSTED_INTERRUPTS);
    }
    if (HV_GuestHasHV() && !MonitorControl_IsSet(MONITOR_CONTROL_DISABLE_VMCS_SHADOW) &&
        MSR_Allows(secondary, 14) && Bit(MSR_GetHost(kMSRVMXMisc), 29)) {
        capabilities |= Mask(VMCS_SHADOW);
    }
    if (!Bit(entry, 2) && !Bit(exit, 2)) {  // neither must be 1
        capabilities |= Mask(SKIP_DEBUG_STATE);
    }
    if (MSR_Allows(entry, 16) && MSR_Allows(exit, 23)) {
        capabilities |= Mask(BNDCFGS);
    }
    return capabilities;
}

uint32_t SVMCapabilities() {
    uint32_t capabilities =
        Mask(ASIDS) | Mask(MSR_BITMAP) | Mask(VIRTUAL_NMI) | Mask(NESTED_AD_BITS);
    const uint32_t features = CPUID_GetRegs(CPUID_GetHost(), 0x8000000a).edx;
    for (const SVMRule& rule : kSVMRules) {
        if (Bit(features, rule.bit) && !TurnedOff(rule.unlessFlag)) {
            capabilities |= Mask(rule.capability);
        }
    }
    if (!MonitorControl_IsSet(MONITOR_CONTROL_DISABLE_REALMODEHV)) {
        capabilities |= Mask(REAL_MODE);
    }
    return capabilities;
}

// A guest's own virtual machines need page tables of the monitor's for the guest's memory.
void ReserveShadowTables() {
    if (!HV_GuestHasHV()) {
        for (const int category : {kShadowTables, kShadowTableCache, kShadowBackmap}) {
            OvhdMem_SetPagesReserved(category, 0);
        }
        return;
    }
    const uint64_t pages = uint64_t{MainMem_GetSizeMB()} << (20 - 12);
    const uint64_t bytes = 8 * pages + 4095;  // an entry for each page
    OvhdMem_SetPagesReserved(
        kShadowBackmap, static_cast<uint32_t>((bytes >> 12) + (bytes >> 21) + 2 + (bytes >> 30)));
    HV_LogCapabilities("Guest", CPUID_GetGuest(), MSR_GetGuestMSRs());
}

bool PowerOnLate() {
    uint32_t capabilities = HV_HostIsVTx()   ? VTxCapabilities()
                            : HV_HostIsSVM() ? SVMCapabilities()
                                             : 0;
    const int guestWidth = CPUID_GetRegs(CPUID_GetGuest(), 0x80000008).eax & 0xff;
    if (CPUID_GetHostMaxPhysAddrBits() >= guestWidth) {
        capabilities |= Mask(GUEST_PHYS_WIDTH);
    }
    *kSharedHVCapabilities.Get() = capabilities;

    Log("Active HV capabilities\n");
    for (size_t bit = 0; bit < std::size(kCapabilityNames); bit++) {
        if (Bit(capabilities, static_cast<int>(bit))) {
            Log("   %s\n", kCapabilityNames[bit]);
        }
    }
    ReserveShadowTables();
    return true;
}
POWERON_ROW(172, "HVLate", PowerOnLate, nullptr);

}  // namespace
