// The processors of the host and of the guest, as the instruction CPUID describes them.
#pragma once

#include <cstdint>
#include <vector>

struct MSRCache;

enum CPUIDVendor : int {
    CPUID_VENDOR_UNKNOWN = 0,
    CPUID_VENDOR_INTEL = 2,
    CPUID_VENDOR_AMD = 3,
    CPUID_VENDOR_CYRIX = 4,
    CPUID_VENDOR_CENTAUR = 5,
    CPUID_VENDOR_HYGON = 6,
};

struct CPUIDRegs {
    uint32_t eax;
    uint32_t ebx;
    uint32_t ecx;
    uint32_t edx;
};

struct CPUIDLeaf {
    uint32_t leaf;
    uint32_t subleaf;
    CPUIDRegs regs;
};

// Leaves in ascending order.
struct CPUIDSet {
    std::vector<CPUIDLeaf> leaves;
    CPUIDVendor vendor;
};

// Valid as long as the process. Main thread; any thread once the machine has powered on.
const CPUIDSet* CPUID_GetHost();  // what all processors of the host have in common
const CPUIDSet* CPUID_GetGuest();

// Null when the set lacks the leaf. The subleaf only counts for leaves that have several.
const CPUIDLeaf* CPUID_FindLeaf(const CPUIDSet* set, uint32_t leaf, uint32_t subleaf);
// All bits are clear when the set lacks the leaf.
inline CPUIDRegs CPUID_GetRegs(const CPUIDSet* set, uint32_t leaf, uint32_t subleaf = 0) {
    const CPUIDLeaf* found = CPUID_FindLeaf(set, leaf, subleaf);
    return found == nullptr ? CPUIDRegs{} : found->regs;
}

// Which kind of processor it is. The extended fields are counted in.
struct CPUIDModel {
    uint32_t family;
    uint32_t model;
    uint32_t stepping;
};
inline CPUIDModel CPUID_GetModel(const CPUIDSet* set) {
    const uint32_t version = CPUID_GetRegs(set, 1).eax;
    const uint32_t family = version >> 8 & 0xf;
    return {.family = family == 0xf ? family + (version >> 20 & 0xff) : family,
            .model = (version >> 12 & 0xf0) | (version >> 4 & 0xf),
            .stepping = version & 0xf};
}

// What a processor offers for running virtual machines, by its CPUID and the registers of
// MSR_GetHostCache (vmcore/qev/main/cpu/msr.h). Each needs what the one before it needs.
bool CPUID_IsHVEnabled(const CPUIDSet* set, const MSRCache* msrs);  // by the firmware
bool CPUID_IsHVCapable(const CPUIDSet* set, const MSRCache* msrs);
bool CPUID_IsHWMMUCapable(const CPUIDSet* set, const MSRCache* msrs);  // nested page tables

// The widest physical address that a processor of the host has, in bits.
int CPUID_GetHostMaxPhysAddrBits();
// The lowest of all processors, as IA32_BIOS_SIGN_ID holds it: Intel's revisions are the upper
// half. 0 when unknown.
uint64_t CPUID_GetMinMicrocode();

// How many virtual CPUs share a socket: decided by the first caller after the machine's virtual
// CPUs are counted, from the configuration. 0 when that can't be, with a message to the user; with
// `quiet` 1 stands in for it. Main thread.
int CPUID_GetCoresPerSocket(bool quiet);
// The number by which interrupts reach a virtual CPU where it follows the topology.
uint32_t CPUID_VCPUToAPICID(int vcpu);
// The firmware is to hand the processors to the guest in x2APIC mode.
bool CPUID_X2APICHandoff();
