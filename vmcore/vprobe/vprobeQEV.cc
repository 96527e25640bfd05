// What probes can ask of this process and its guest: the builtins that the process adds to the
// language, and guest memory.
#include <cpuid.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstring>

#include "lib/lock/userLock.h"
#include "lib/thread/vthread.h"
#include "lib/vprobe/environment.h"
#include "lib/vprobe/error.h"
#include "lib/vprobe/exec.h"
#include "qev/main/host/host.h"
#include "qev/main/host/ptsc.h"
#include "qev/main/powerCycle.h"
#include "qev/main/qev.h"
#include "qev/main/vm.h"
#include "vmcore/cpu/vcpuRegisters.h"
#include "vmcore/intr/vcpuLapic.h"
#include "vmcore/memory/guestPaging.h"
#include "vmcore/memory/physMemHandle.h"

namespace {

// ---- Builtins ----------------------------------------------------------------------------------

enum Global : uint64_t {
    // Each number is also the index of its name in kNames, so 58 is the count of names in front of
    // RAX. The sixteen registers take 58 to 73, hence the 74 that follows.
    GLOBAL_RAX = 58,  // the general registers, to R15, in the order of kGeneralRegisters
    GLOBAL_PCPUID = 74,
    GLOBAL_NUMVCPUS,
    GLOBAL_THREADID,
    GLOBAL_WORLDID,
    GLOBAL_CARTELID,
    GLOBAL_GROUPID,
    GLOBAL_ISVMM,
    GLOBAL_VCPUID,
    GLOBAL_CR2,
    GLOBAL_CR8,
    GLOBAL_DR6,
    GLOBAL_DR7,
    GLOBAL_RIP,
    GLOBAL_RFLAGS,
    GLOBAL_SMM,
    GLOBAL_EFER,
    GLOBAL_APIC_BASEPA,
    GLOBAL_SELSTATE,
    GLOBAL_HVSTATE,
    GLOBAL_EMULATION_MODE,
    GLOBAL_MEMSCHED_ADDR,
    GLOBAL_THREADNAME,
    GLOBAL_SYSINFO,
    GLOBAL_GENMCE,
    GLOBALS,
};

// By number. Those in front of RAX exist in the monitor alone, but compile here, too: a script may
// read them in a probe that never fires here.
constexpr const char* kNames[] = {"APICREGS",
                                  "CR0",
                                  "CR3",
                                  "CR4",
                                  "KERNELGSBASE",  //
                                  "CS",
                                  "CSBASE",
                                  "CSLIMIT",
                                  "CSAR",
                                  "SS",
                                  "SSBASE",
                                  "SSLIMIT",
                                  "SSAR",  //
                                  "DS",
                                  "DSBASE",
                                  "DSLIMIT",
                                  "DSAR",
                                  "ES",
                                  "ESBASE",
                                  "ESLIMIT",
                                  "ESAR",  //
                                  "FS",
                                  "FSBASE",
                                  "FSLIMIT",
                                  "FSAR",
                                  "GS",
                                  "GSBASE",
                                  "GSLIMIT",
                                  "GSAR",  //
                                  "TR",
                                  "TRBASE",
                                  "TRLIMIT",
                                  "TRAR",
                                  "LDTR",
                                  "LDTRBASE",
                                  "LDTRLIMIT",
                                  "LDTRAR",
                                  "GDTRBASE",
                                  "GDTRLIMIT",
                                  "IDTRBASE",
                                  "IDTRLIMIT",  //
                                  "VMCS_EXIT_REASON",
                                  "VMCS_EXIT_INTR_INFO",
                                  "VMCS_INSTR_INFO",
                                  "VMCS_EXIT_INTR_ERR",
                                  "VMCS_INSTRLEN",
                                  "VMCS_EXIT_QUAL",
                                  "VMCS_IDTVEC_INFO",
                                  "VMCS_IDTVEC_ERR",
                                  "VMCS_VMENTRY_INTR_INFO",
                                  "VMCS_VMENTRY_XCP_ERR",  //
                                  "VMCB_EXITCODE",
                                  "VMCB_EXITINFO1",
                                  "VMCB_EXITINFO2",
                                  "VMCB_EXITINTINFO",
                                  "VMCB_EVENTINJ",
                                  "VMCB_TLBCTL",
                                  "VMCB_VAPIC",  //
                                  "RAX",
                                  "RBX",
                                  "RCX",
                                  "RDX",
                                  "RSI",
                                  "RDI",
                                  "RSP",
                                  "RBP",  //
                                  "R8",
                                  "R9",
                                  "R10",
                                  "R11",
                                  "R12",
                                  "R13",
                                  "R14",
                                  "R15",  //
                                  "PCPUID",
                                  "NUMVCPUS",
                                  "THREADID",
                                  "WORLDID",
                                  "CARTELID",
                                  "GROUPID",
                                  "ISVMM",
                                  "VCPUID",  //
                                  "CR2",
                                  "CR8",
                                  "DR6",
                                  "DR7",
                                  "RIP",
                                  "RFLAGS",
                                  "SMM",
                                  "EFER",
                                  "APIC_BASEPA",  //
                                  "SELSTATE",
                                  "HVSTATE",
                                  "EMULATION_MODE",
                                  "MEMSCHED_ADDR",
                                  "THREADNAME",
                                  "sysinfo",
                                  "genmce"};
// This compares the count alone: two names in the wrong order would still compile, and scripts
// would read one variable under the name of another.
static_assert(std::size(kNames) == GLOBALS);

// Translates a register's place in the scripts' order into its VCPU_ number. R8 to R15 need no
// entry, because place and number agree from 8 on.
constexpr int kGeneralRegisters[] = {VCPU_RAX, VCPU_RBX, VCPU_RCX, VCPU_RDX,
                                     VCPU_RSI, VCPU_RDI, VCPU_RSP, VCPU_RBP};

constexpr auto kRows = [] {
    std::array<VpBuiltin, GLOBALS> rows{};
    for (uint64_t number = 0; number < GLOBALS; number++) {
        rows[number] = {.id = kVpEnvironmentClass + number,
                        .name = kNames[number],
                        .signature = "i",
                        .cost = 20,
                        .flags = VP_BUILTIN_VARIABLE};
    }
    rows[GLOBAL_THREADNAME].signature = "s";
    rows[GLOBAL_MEMSCHED_ADDR].flags |= VP_BUILTIN_EXPERIMENTAL;
    // Plain assignment, unlike the |= above, drops VP_BUILTIN_VARIABLE, and so it does for
    // GLOBAL_GENMCE below.
    rows[GLOBAL_SYSINFO].flags = VP_BUILTIN_EXPERIMENTAL;
    rows[GLOBAL_GENMCE].signature = "iiiiiii";
    rows[GLOBAL_GENMCE].cost = 0;
    rows[GLOBAL_GENMCE].flags = VP_BUILTIN_DESTRUCTIVE;
    return rows;
}();

// ---- The calling thread's virtual CPU ----------------------------------------------------------

int CurrentVCPU(uint64_t global) {
    const int vcpu = QEV_GetCurrentVCPU();
    // Negative means that the thread runs no virtual CPU. VpThrow leaves by an exception, so
    // callers use the result as an index without another check.
    if (vcpu < 0) {
        VpThrow("GlobalVarError", "global variable %s is not accessible from a non-vcpu qev thread",
                kNames[global]);
    }
    return vcpu;
}

// With all registers, which the host takes longer to collect.
const VCPUContext& CurrentContext(int vcpu) {
    // The fetch must come before the context is read, or fields such as cr3 and efer could be
    // stale.
    vcFetchSystemRegisters();
    return *vcpuContextPtrs[vcpu];
}

// Takes the distance from GLOBAL_RAX. For RSP that is 64 - 58 = 6, which the table turns into
// VCPU_RSP; for R8 it is 8, which passes through unchanged.
uint64_t GeneralRegister(uint64_t number) {
    return VC_GetReg64(number < std::size(kGeneralRegisters) ? kGeneralRegisters[number]
                                                             : static_cast<int>(number));
}

// The base is kept as a page number: with pages of 4 KB, 0xFEE00 becomes 0xFEE00000. While the
// APIC is disabled the script gets an error instead.
uint64_t ApicBase(int vcpu) {
    const VCPULapic& apic = *lapicPtrs[vcpu];
    if (apic.globalEnable == 0) {
        VpThrow("BuiltinContextError", "cannot access the disabled virtual APIC");
    }
    return apic.basePage << kPageShift;
}

// The top byte of EBX in CPUID leaf 1 is the initial APIC ID of the processor that executes the
// instruction. The host may move the thread right afterwards, so the answer holds for that moment.
// Without the leaf, ebx and the result stay 0.
uint64_t HostProcessor() {
    uint32_t eax = 0;
    uint32_t ebx = 0;
    uint32_t ecx = 0;
    uint32_t edx = 0;
    (void)__get_cpuid(1, &eax, &ebx, &ecx, &edx);
    return ebx >> 24;
}

// The thread is checked before the switch, so these variables fail alike outside a virtual CPU.
// RIP, RFLAGS and the general registers don't go through CurrentContext, which spares them the
// slower fetch.
uint64_t ReadVCPU(uint64_t global) {
    const int vcpu = CurrentVCPU(global);
    switch (global) {
        case GLOBAL_VCPUID:
            return static_cast<uint64_t>(vcpu);
        case GLOBAL_RIP:
            return VC_GetRIP();
        case GLOBAL_RFLAGS:
            return VC_GetEFLAGS();
        case GLOBAL_APIC_BASEPA:
            return ApicBase(vcpu);
        case GLOBAL_CR2:
            return CurrentContext(vcpu).cr2;
        case GLOBAL_CR8:
            return CurrentContext(vcpu).cr8;
        case GLOBAL_DR6:
            return CurrentContext(vcpu).debugRegisters[6];
        case GLOBAL_DR7:
            return CurrentContext(vcpu).debugRegisters[7];
        case GLOBAL_SMM:
            return CurrentContext(vcpu).inSMM;
        case GLOBAL_EFER:
            return CurrentContext(vcpu).efer;
        case GLOBAL_SELSTATE:
            return CurrentContext(vcpu).segmentState;
        case GLOBAL_HVSTATE:
            return CurrentContext(vcpu).nestedGuest;
        case GLOBAL_EMULATION_MODE:
            return CurrentContext(vcpu).codeSize;
        // VpEnvGlobal lets only the numbers 58 to 73 get this far. A new variable above them needs
        // its own case, or it would be taken for a register beyond R15.
        default:
            return GeneralRegister(global - GLOBAL_RAX);
    }
}

// ---- Guest memory ------------------------------------------------------------------------------

constexpr uint64_t kMostPhysicalAddress = 0xFFFFFFFFFFF;

// Within a page. False where the guest has no ordinary memory.
bool ReadPhysical(uint64_t address, void* buffer, size_t length) {
    // Callers hold physMemLock. The handle is released only after a successful lookup, since a
    // failed one leaves nothing to give back.
    PhysMemHandle handle;
    if (address > kMostPhysicalAddress ||
        !PhysMem_GetMainMem(address, length, PHYSMEM_READ, &handle)) {
        return false;
    }
    PhysMemHandle_CopyOut(&handle, 0, length, buffer);
    PhysMem_Release(&handle);
    return true;
}

// GuestPaging_Translate reads the guest's page tables through this. Starting from zero matters for
// entries of 4 bytes: the copy fills the lower half and leaves the upper half clear. Empty means
// that the table isn't in ordinary memory.
std::optional<uint64_t> ReadEntry(uint64_t address, int bytes) {
    uint64_t entry = 0;
    if (!ReadPhysical(address, &entry, static_cast<size_t>(bytes))) {
        return {};
    }
    return entry;
}

// Takes a lock if that is possible at once and releases it at the end of the scope. A probe may
// fire while its thread holds other locks, so waiting here could deadlock. A null lock counts as
// not held, so ask IsHeld before relying on it.
class TryLockScope {
  public:
    explicit TryLockScope(MXUserRecLock* lock)
        : _lock(lock != nullptr && MXUser_TryAcquireRecLock(lock) ? lock : nullptr) {}
    ~TryLockScope() {
        if (_lock != nullptr) {
            MXUser_ReleaseRecLock(_lock);
        }
    }
    TryLockScope(const TryLockScope&) = delete;
    TryLockScope& operator=(const TryLockScope&) = delete;
    bool IsHeld() const { return _lock != nullptr; }

  private:
    MXUserRecLock* _lock;
};

// The end of the piece of a range that is in the page of its first byte.
size_t InPage(uint64_t address, size_t length) {
    // For 8 bytes at 0x1ffc and pages of 4 KB, 4096 - 4092 leaves a first piece of 4 bytes. The
    // result is 0 only for a length of 0.
    return std::min(length, kPageSize - static_cast<size_t>(address % kPageSize));
}

}  // namespace

uint64_t VpEnvTime() { return PTSC_Get(); }

// Widened before the product, since 5,000,000 kHz already makes more Hz than 32 bits hold.
uint64_t VpEnvTSCHz() { return uint64_t{Host_GetTSCkHz()} * 1000; }

std::span<const VpBuiltin> VpEnvBuiltins() { return kRows; }

// Answers first what needs no virtual CPU, so that these variables work on other threads, too, and
// leaves the registers to ReadVCPU.
uint64_t VpEnvGlobal(uint64_t number, uint64_t target) {
    switch (number) {
        case GLOBAL_PCPUID:
            return HostProcessor();
        case GLOBAL_NUMVCPUS:
            return static_cast<uint64_t>(theCurrentVM->numVCPUs);
        case GLOBAL_THREADID:
            return static_cast<uint64_t>(gettid());
        case GLOBAL_WORLDID:
        case GLOBAL_CARTELID:
        case GLOBAL_GROUPID:
            VpThrow("GlobalVarError", "%s is not available on hosted platforms", kNames[number]);
        case GLOBAL_ISVMM:
            return 0;
        case GLOBAL_THREADNAME:
            // The string goes into the script's variable that target stands for, and target itself
            // is the result.
            VpStoreString(VpResolveTarget(target, "THREADNAME"), VThread_CurName());
            return target;
        default:
            break;
    }
    // Names of the monitor's own, such as CR0 with number 1, compile but fail here when they are
    // read. From MEMSCHED_ADDR on, THREADNAME alone has an answer, given above.
    if (number < GLOBAL_RAX || number >= GLOBAL_MEMSCHED_ADDR) {
        VpThrow("GlobalVarError", "global variable not found in qev");
    }
    return ReadVCPU(number);
}

// Throws when the read can't be tried or a linear address has no translation. An address without
// ordinary memory doesn't fail: it reads as bytes of 0xff, so an integer shows as -1.
void VpEnvRead(VpAddress kind, uint64_t address, void* buffer, size_t length, const char* builtin) {
    if (!PowerCycle_IsRunning()) {
        VpThrow("GuestMemReadError", "%s: the VM is not running", builtin);
    }
    const int vcpu = QEV_GetCurrentVCPU();
    if (kind == VpAddress::Linear && vcpu < 0) {
        VpThrow("BuiltinDomainError", "%s is not available on a non-vcpu qev thread", builtin);
    }
    // Held to the end of the function, so it covers the page walk as well as the copies. A thread
    // that already owns the lock, as in NoteCall, gets it once more because it is recursive.
    const TryLockScope lock(physMemLock);
    if (!lock.IsHeld()) {
        VpThrow("GuestMemReadError", "%s: cannot acquire the physmem lock", builtin);
    }
    if (kind == VpAddress::Physical) {
        // There are two pieces at most, so a physical read may reach into just one further page.
        const size_t inFirstPage = InPage(address, length);
        auto* const bytes = static_cast<uint8_t*>(buffer);
        if (!ReadPhysical(address, bytes, inFirstPage) ||
            (inFirstPage != length &&
             !ReadPhysical(address + inFirstPage, bytes + inFirstPage, length - inFirstPage))) {
            // One missing piece spoils the whole value, so half a number doesn't pass for a real
            // one. Near the top of the 64-bit range the first piece fails already, and the sum
            // that would wrap to 0 isn't used.
            memset(buffer, 0xff, length);
        }
        return;
    }

    const VCPUContext& context = CurrentContext(vcpu);
    const GuestPagingState paging{
        .cr0 = context.cr0, .cr3 = context.cr3, .cr4 = context.cr4, .efer = context.efer};
    // Each page is translated on its own, because neighbouring linear pages can lie far apart in
    // physical memory.
    for (size_t done = 0; done < length;) {
        const uint64_t place = address + done;
        const size_t piece = InPage(place, length - done);
        const auto translation = GuestPaging_Translate(paging, place, ReadEntry);
        if (!translation) {
            // The message names the start of the range, even if a later page is the one without a
            // translation.
            VpThrow("GuestMemReadError", "%s: invalid address 0x%lx", builtin, address);
        }
        auto* const bytes = static_cast<uint8_t*>(buffer) + done;
        if (!ReadPhysical(translation->physicalAddress, bytes, piece)) {
            // Unlike in a physical read, the pieces around this one keep their data.
            memset(bytes, 0xff, piece);
        }
        done += piece;
    }
}

// Records RIP and then a return address from each frame that RBP leads to, until count is reached,
// the chain ends in 0 or a frame can't be read. The count also stops a chain that runs in a
// circle.
void VpEnvGuestStack(size_t count, VpStackTrace* stack) {
    const int vcpu = QEV_GetCurrentVCPU();
    if (vcpu < 0) {
        VpThrow("BuiltinDomainError", "gueststack is not available on a non-vcpu thread");
    }
    const bool is64 = CurrentContext(vcpu).codeSize == 8;
    stack->domain = VP_DOMAIN_GUEST;
    uint64_t address = VC_GetRIP();
    uint64_t frame = VC_GetReg64(VCPU_RBP);
    // The caller's frame is still in use at the entry of a function.
    const VpProbe& probe = *VpRunningCtx()->probe;
    // At offset 0, as at an entry, the function hasn't pushed RBP yet, so walking the frames alone
    // would skip its direct caller.
    const bool isAtEntry =
        probe.domain == VP_DOMAIN_GUEST &&
        (probe.kind == VP_PROBE_ENTER || (probe.kind == VP_PROBE_OFFSET && probe.value == 0));
    if (isAtEntry && count > 0) {
        stack->addresses[stack->numAddresses++] = address;
        // Cleared first, because in 32-bit code the read fills only the lower 4 bytes. The return
        // address is still on top of the stack.
        address = 0;
        VpEnvRead(VpAddress::Linear, VC_GetReg64(VCPU_RSP), &address, is64 ? 8 : 4, "gueststack");
    }
    while (stack->numAddresses < count) {
        stack->addresses[stack->numAddresses++] = address;
        if (frame == 0) {
            return;
        }
        // In 32-bit code both values are in the first word: 0x0040100000007F00 gives the frame
        // 0x7F00 and the return address 0x401000.
        uint64_t words[2];  // the caller's frame, and the return address
        try {
            VpEnvRead(VpAddress::Linear, frame, words, sizeof words, "gueststack");
        } catch (const VpError&) {
            // With RIP alone recorded, the script gets the error. After an entry two addresses are
            // there already, so the short trace is kept.
            if (stack->numAddresses == 1) {
                throw;
            }
            return;  // the guest's code doesn't keep frames any further
        }
        frame = is64 ? words[0] : words[0] & UINT32_MAX;
        address = is64 ? words[1] : words[0] >> 32;
    }
}
