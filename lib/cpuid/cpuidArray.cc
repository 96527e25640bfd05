// Images of sets of CPUID leaves.
#include "lib/cpuid/cpuidArray.h"

#include <algorithm>

#include "lib/cpuid/cpuidFields.h"
#include "lib/cpuid/cpuidNames.h"

static_assert([] {
    uint32_t next = 0;
    for (const CPUIDFixedLeaf& fixed : CPUIDFixedLeaves) {
        if (fixed.slot != next) {
            return false;
        }
        next += fixed.subleaves;
    }
    return next == kCPUIDArraySlots;
}());

uint32_t CPUID_ArrayIndex(uint32_t leaf, uint32_t subleaf) {
    const auto* fixed = std::ranges::find(CPUIDFixedLeaves, leaf, &CPUIDFixedLeaf::leaf);
    const uint32_t offset = CPUID_IsSubleafIndexed(leaf) ? subleaf : 0;
    return fixed != std::end(CPUIDFixedLeaves) && offset < fixed->subleaves ? fixed->slot + offset
                                                                            : kCPUIDArraySlots;
}

void CPUID_ArraySet(CPUIDArray* array, uint32_t leaf, uint32_t subleaf, const CPUIDRegs& regs) {
    if (const uint32_t slot = CPUID_ArrayIndex(leaf, subleaf); slot < kCPUIDArraySlots) {
        array->slots[slot] = regs;
    }
    if (leaf == CPUID_LEAF_VENDOR) {
        array->vendor = CPUID_VendorFromRegs(regs);
    }
}

void CPUID_ArrayFill(CPUIDArray* array, const CPUIDSet* set) {
    for (const CPUIDFixedLeaf& fixed : CPUIDFixedLeaves) {
        for (uint32_t subleaf = 0; subleaf < fixed.subleaves; subleaf++) {
            CPUID_ArraySet(array, fixed.leaf, subleaf, CPUID_GetRegs(set, fixed.leaf, subleaf));
        }
    }
}

CPUIDSet CPUID_ArrayToSet(const CPUIDArray& array) {
    CPUIDSet set = {};
    for (const CPUIDFixedLeaf& fixed : CPUIDFixedLeaves) {
        for (uint32_t subleaf = 0; subleaf < fixed.subleaves; subleaf++) {
            if (const CPUIDRegs& regs = array.slots[fixed.slot + subleaf]; regs != CPUIDRegs{}) {
                CPUID_SetLeaf(&set, fixed.leaf, subleaf, regs);
            }
        }
    }
    return set;
}
