// Which hypervisor the host runs in: by the processor's signature, and by asking the hypervisors
// themselves, since one can hide behind another's signature.
#include "qev/main/host/iopl.h"

#include <csetjmp>
#include <cstring>

#include "lib/log/log.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/sig/sig.h"

namespace {

enum class HypervisorKind { None, Own, Xen, HyperV, KVM, VirtualPC, Unknown };

struct HypervisorSignature {
    const char* signature;  // 12 bytes; shorter ones are filled with NULs
    HypervisorKind kind;
    const char* name;
};
constexpr HypervisorSignature kSignatures[] = {
    {"ZorvanZorvan", HypervisorKind::Own, "Zorvan"},
    {"XenVMMXenVMM", HypervisorKind::Xen, "Xen"},
    {"Microsoft Hv", HypervisorKind::HyperV, "Hyper-V"},
    {"KVMKVMKVM", HypervisorKind::KVM, "KVM"},
};

HypervisorKind kind = HypervisorKind::None;
bool backdoorPresent = false;
bool nestedSupport = false;

// Runs a probe, which faults where its hypervisor isn't there.
bool Probe(bool (*touch)()) {
    static jmp_buf buffer;  // outlives the jump; only the main thread probes
    if (setjmp(buffer) != 0) {
        return false;
    }
    Sig_SetFaultJmpBuf(&buffer);
    const bool found = touch();
    Sig_SetFaultJmpBuf(nullptr);
    return found;
}

HypervisorKind KindFromSignature(const char* signature) {
    for (const HypervisorSignature& row : kSignatures) {
        if (strcmp(signature, row.signature) == 0) {
            Log("%s: %s detected by CPUID\n", "IOPL_Init", row.name);
            return row.kind;
        }
    }
    return HypervisorKind::Unknown;
}

bool IOPL_Init() {
    const auto signature = Hostinfo_HypervisorSignature();
    kind = signature ? KindFromSignature(signature->data()) : HypervisorKind::None;
    if ((kind == HypervisorKind::None || kind == HypervisorKind::Unknown) &&
        Probe(Hostinfo_TouchXen)) {
        kind = HypervisorKind::Xen;
        Log("%s: Xen detected by hypercall\n", "IOPL_Init");
    }
    if (kind == HypervisorKind::None && Probe(Hostinfo_TouchVirtualPC)) {
        kind = HypervisorKind::VirtualPC;
        Log("%s: MS Virtual PC detected by hypercall\n", "IOPL_Init");
    }
    if ((kind == HypervisorKind::None || kind == HypervisorKind::Unknown ||
         kind == HypervisorKind::Own) &&
        Probe(Hostinfo_TouchBackDoor)) {
        backdoorPresent = true;
        kind = HypervisorKind::Own;
        Log("%s: Zorvan detected\n", "IOPL_Init");
        nestedSupport = Probe(Hostinfo_BackdoorNestingSupported);
        if (nestedSupport) {
            Log("%s: Zorvan nested VM support detected\n", "IOPL_Init");
        }
    }
    if (kind == HypervisorKind::Unknown) {
        uint32_t words[3];
        memcpy(words, signature->data(), sizeof words);
        Log("%s: Unknown hypervisor detected by CPUID: 0x%08x 0x%08x 0x%08x\n", "IOPL_Init",
            words[0], words[1], words[2]);
    }
    return true;
}

}  // namespace

bool IOPL_InHypervisor() { return kind != HypervisorKind::None; }
bool IOPL_IsOwnHypervisor() { return kind == HypervisorKind::Own; }
bool IOPL_HasOwnBackdoor() { return backdoorPresent; }
bool IOPL_SupportsNestedVMs() { return nestedSupport; }

INIT_ROW(14, "IOPL", IOPL_Init, nullptr);
