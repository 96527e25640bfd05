// What the instruction CPUID answers, for one processor: a host's, a guest's or a checkpoint's.
//
// A set is a value without a lock. A leaf that it lacks reads as zeros.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

enum CPUIDVendor : int {
    CPUID_VENDOR_UNKNOWN = 0,
    CPUID_VENDOR_INTEL = 2,
    CPUID_VENDOR_AMD = 3,
    CPUID_VENDOR_CYRIX = 4,
    CPUID_VENDOR_CENTAUR = 5,
    CPUID_VENDOR_HYGON = 6,
};

enum CPUIDReg : uint8_t { CPUID_EAX, CPUID_EBX, CPUID_ECX, CPUID_EDX };
inline constexpr std::array kCPUIDRegs = {CPUID_EAX, CPUID_EBX, CPUID_ECX, CPUID_EDX};

struct CPUIDRegs {
    uint32_t eax;
    uint32_t ebx;
    uint32_t ecx;
    uint32_t edx;

    uint32_t& operator[](CPUIDReg reg) {
        return reg == CPUID_EAX ? eax : reg == CPUID_EBX ? ebx : reg == CPUID_ECX ? ecx : edx;
    }
    uint32_t operator[](CPUIDReg reg) const { return std::array{eax, ebx, ecx, edx}[reg]; }
    bool operator==(const CPUIDRegs&) const = default;
};

struct CPUIDLeaf {
    uint32_t leaf;
    uint32_t subleaf;
    CPUIDRegs regs;

    bool operator==(const CPUIDLeaf&) const = default;
};

struct CPUIDSet {
    std::vector<CPUIDLeaf> leaves;  // in ascending order, each once
    CPUIDVendor vendor;             // by leaf 0, as of the last CPUID_UpdateVendor

    bool operator==(const CPUIDSet&) const = default;
};

// ---- Reading -----------------------------------------------------------------------------------

// Whether the answer depends on ECX. For all other leaves the calls ignore the subleaf.
bool CPUID_IsSubleafIndexed(uint32_t leaf);

// Null when the set lacks the leaf. Valid until leaves are added or removed.
const CPUIDLeaf* CPUID_FindLeaf(const CPUIDSet* set, uint32_t leaf, uint32_t subleaf);

inline CPUIDRegs CPUID_GetRegs(const CPUIDSet* set, uint32_t leaf, uint32_t subleaf = 0) {
    const CPUIDLeaf* found = CPUID_FindLeaf(set, leaf, subleaf);
    return found == nullptr ? CPUIDRegs{} : found->regs;
}

// The highest leaf of the set below `limit`; 0 when there is none.
uint32_t CPUID_LastLeafBelow(const CPUIDSet* set, uint32_t limit);

// Which kind of processor it is. The extended fields are counted in.
struct CPUIDModel {
    uint32_t family;
    uint32_t model;
    uint32_t stepping;

    bool operator==(const CPUIDModel&) const = default;
};
CPUIDModel CPUID_GetModel(const CPUIDSet* set);

// The processor has VT-x or AMD-V.
bool CPUID_HasHV(const CPUIDSet* set);

// ---- Writing -----------------------------------------------------------------------------------

// The registers of a leaf, which is added with zeros where it is absent. The reference is valid
// until leaves are added or removed. Whoever changes leaf 0 through it calls CPUID_UpdateVendor.
CPUIDRegs& CPUID_EditRegs(CPUIDSet* set, uint32_t leaf, uint32_t subleaf = 0);

// Adds the leaf or overwrites it.
void CPUID_SetLeaf(CPUIDSet* set, uint32_t leaf, uint32_t subleaf, const CPUIDRegs& regs);
// Adds it. False, with nothing changed, when the set has it already.
bool CPUID_AddLeaf(CPUIDSet* set, uint32_t leaf, uint32_t subleaf, const CPUIDRegs& regs);

// Removes the leaves from `first` to `last` with all their subleaves.
void CPUID_RemoveLeafRange(CPUIDSet* set, uint32_t first, uint32_t last);
inline void CPUID_RemoveLeaf(CPUIDSet* set, uint32_t leaf) {
    CPUID_RemoveLeafRange(set, leaf, leaf);
}

void CPUID_UpdateVendor(CPUIDSet* set);

// ---- Fields ------------------------------------------------------------------------------------

// Adjacent bits of one register. lib/cpuid/cpuidFields.h names them.
struct CPUIDField {
    uint32_t leaf;
    uint32_t subleaf;
    CPUIDReg reg;
    uint8_t shift;
    uint8_t width = 1;

    constexpr uint32_t Mask() const {
        return static_cast<uint32_t>((uint64_t{1} << width) - 1) << shift;
    }
    constexpr uint32_t From(uint32_t value) const { return (value & Mask()) >> shift; }
    constexpr uint32_t Into(uint32_t value, uint32_t field) const {
        return (value & ~Mask()) | (field << shift & Mask());
    }
};

uint32_t CPUID_GetField(const CPUIDSet* set, CPUIDField field);
inline bool CPUID_Has(const CPUIDSet* set, CPUIDField field) {
    return CPUID_GetField(set, field) != 0;
}
// Adds the leaf where it is absent. Bits of `value` that don't fit are dropped.
void CPUID_SetField(CPUIDSet* set, CPUIDField field, uint32_t value = 1);
// Leaves an absent leaf absent.
void CPUID_ClearField(CPUIDSet* set, CPUIDField field);
