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

struct HypervisorSignature {
    const char* signature;  // 12 bytes; shorter ones are filled with NULs
    HypervisorKind kind;
    const char* name;
};
constexpr HypervisorSignature kSignatures[] = {
    {"ZorvanZorvan", HYPERVISOR_OWN, "Zorvan"},
    {"XenVMMXenVMM", HYPERVISOR_XEN, "Xen"},
    {"Microsoft Hv", HYPERVISOR_HYPERV, "Hyper-V"},
    {"KVMKVMKVM", HYPERVISOR_KVM, "KVM"},
};

HypervisorKind kind = HYPERVISOR_NONE;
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
    return HYPERVISOR_UNKNOWN;
}

bool IOPL_Init() {
    const auto signature = Hostinfo_HypervisorSignature();
    kind = signature ? KindFromSignature(signature->data()) : HYPERVISOR_NONE;
    if ((kind == HYPERVISOR_NONE || kind == HYPERVISOR_UNKNOWN) && Probe(Hostinfo_TouchXen)) {
        kind = HYPERVISOR_XEN;
        Log("%s: Xen detected by hypercall\n", "IOPL_Init");
    }
    if (kind == HYPERVISOR_NONE && Probe(Hostinfo_TouchVirtualPC)) {
        kind = HYPERVISOR_VIRTUAL_PC;
        Log("%s: MS Virtual PC detected by hypercall\n", "IOPL_Init");
    }
    if ((kind == HYPERVISOR_NONE || kind == HYPERVISOR_UNKNOWN || kind == HYPERVISOR_OWN) &&
        Probe(Hostinfo_TouchBackDoor)) {
        backdoorPresent = true;
        kind = HYPERVISOR_OWN;
        Log("%s: Zorvan detected\n", "IOPL_Init");
        nestedSupport = Probe(Hostinfo_BackdoorNestingSupported);
        if (nestedSupport) {
            Log("%s: Zorvan nested VM support detected\n", "IOPL_Init");
        }
    }
    if (kind == HYPERVISOR_UNKNOWN) {
        uint32_t words[3];
        memcpy(words, signature->data(), sizeof words);
        Log("%s: Unknown hypervisor detected by CPUID: 0x%08x 0x%08x 0x%08x\n", "IOPL_Init",
            words[0], words[1], words[2]);
    }
    return true;
}

}  // namespace

HypervisorKind IOPL_GetHypervisor() { return kind; }
bool IOPL_InHypervisor() { return kind != HYPERVISOR_NONE; }
bool IOPL_IsOwnHypervisor() { return kind == HYPERVISOR_OWN; }
bool IOPL_HasOwnBackdoor() { return backdoorPresent; }
bool IOPL_SupportsNestedVMs() { return nestedSupport; }

INIT_ROW(14, "IOPL", IOPL_Init, nullptr);
