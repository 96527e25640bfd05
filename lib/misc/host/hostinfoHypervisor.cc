// A hypervisor below this host: what the processor and the hypervisors' own interfaces tell.
#include <cpuid.h>
#include <sys/utsname.h>

#include <cstring>

#include "lib/log/log.h"
#include "lib/misc/host/hostinfo.h"

namespace {

constexpr uint32_t kHypervisorLeaf = 0x40000000;

using Signature = std::array<char, 16>;

Signature MakeSignature(uint32_t ebx, uint32_t ecx, uint32_t edx) {
    const uint32_t words[] = {ebx, ecx, edx, 0};
    Signature signature;
    static_assert(sizeof words == sizeof signature);
    memcpy(signature.data(), words, sizeof words);
    return signature;
}

}  // namespace

std::optional<std::array<char, 16>> Hostinfo_HypervisorSignature() {
    uint32_t eax, ebx, ecx, edx;
    constexpr uint32_t kHypervisorPresent = 1u << 31;
    if (__get_cpuid(1, &eax, &ebx, &ecx, &edx) == 0 || (ecx & kHypervisorPresent) == 0) {
        return std::nullopt;
    }
    __cpuid(kHypervisorLeaf, eax, ebx, ecx, edx);
    if (eax < kHypervisorLeaf) {
        Log("HOSTINFO: CPUID hypervisor bit is set, but no hypervisor vendor signature is "
            "present.\n");
    }
    return MakeSignature(ebx, ecx, edx);
}

bool Hostinfo_TouchXen() {
    uint32_t eax = kHypervisorLeaf;
    uint32_t ebx, ecx, edx;
    // An undefined instruction followed by this word makes Xen emulate the next one, so that its
    // guests see its leaves also where the processor answers CPUID itself.
    asm volatile("ud2a; .ascii \"xen\"; cpuid" : "+a"(eax), "=b"(ebx), "=c"(ecx), "=d"(edx));
    if (strcmp(MakeSignature(ebx, ecx, edx).data(), "XenVMMXenVMM") == 0) {
        return true;
    }
    Log("Xen detected but hypervisor unrecognized (Xen variant?)\n");
    Log("CPUID 0x4000 0000: eax=%x ebx=%x ecx=%x edx=%x\n", kHypervisorLeaf, ebx, ecx, edx);
    return false;
}

bool Hostinfo_TouchVirtualPC() { return false; }  // has never run 64-bit hosts

// The backdoor: an I/O port through which guests of a hypervisor of this family call it. Reading it
// passes a command in the registers and the answer comes back in them.

namespace {

constexpr uint32_t kBackdoorMagic = 0x51455668;
constexpr uint16_t kBackdoorPort = 0x5658;

enum BackdoorCommand : uint32_t {  // in the low half, a sub-command in the high half
    BACKDOOR_GET_VERSION = 10,
    BACKDOOR_NESTING = 2 << 16 | 63,
    BACKDOOR_GET_VCPU_INFO = 68,
};

struct BackdoorAnswer {
    uint32_t eax;
    uint32_t ebx;
};

BackdoorAnswer Backdoor(BackdoorCommand command, uint32_t argument) {
    uint32_t eax = kBackdoorMagic;
    uint32_t ebx = argument;
    uint32_t ecx = command;
    uint32_t edx = kBackdoorPort;
    asm volatile("inl %%dx, %%eax"
                 : "+a"(eax), "+b"(ebx), "+c"(ecx), "+d"(edx)
                 :
                 : "rsi", "rdi", "memory");
    return {eax, ebx};
}

}  // namespace

bool Hostinfo_TouchBackDoor() {
    return Backdoor(BACKDOOR_GET_VERSION, ~kBackdoorMagic).ebx == kBackdoorMagic;
}

bool Hostinfo_BackdoorNestingSupported() {
    const uint32_t answer = Backdoor(BACKDOOR_NESTING, 0).eax;
    return answer != 0 && answer != 1 && answer != UINT32_MAX;
}

bool Hostinfo_BackdoorTSCsInSync() {
    constexpr uint32_t kUnknown = 1u << 31;
    constexpr uint32_t kInSync = 1u << 1;
    return (Backdoor(BACKDOOR_GET_VCPU_INFO, 0).eax & (kUnknown | kInSync)) == kInSync;
}

bool Hostinfo_OSIsZULkernel() {
    static const bool is = [] {
        struct utsname system;
        return uname(&system) == 0 && strcmp(system.sysname, "ZULkernel") == 0;
    }();
    return is;
}
