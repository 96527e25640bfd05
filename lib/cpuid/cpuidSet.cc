// Sets of CPUID leaves.
#include "lib/cpuid/cpuidSet.h"

#include <algorithm>
#include <utility>

#include "lib/cpuid/cpuidFields.h"
#include "lib/cpuid/cpuidNames.h"

namespace {

// The record of the leaf, or the one before which it belongs.
template <typename Leaves>
auto PlaceOf(Leaves& leaves, uint32_t leaf, uint32_t subleaf) {
    const std::pair key(leaf, CPUID_IsSubleafIndexed(leaf) ? subleaf : 0);
    return std::ranges::lower_bound(leaves, key, {}, [](const CPUIDLeaf& record) {
        return std::pair(record.leaf, record.subleaf);
    });
}

bool Answers(const CPUIDLeaf& record, uint32_t leaf, uint32_t subleaf) {
    return record.leaf == leaf && (record.subleaf == subleaf || !CPUID_IsSubleafIndexed(leaf));
}

}  // namespace

bool CPUID_IsSubleafIndexed(uint32_t leaf) {
    switch (leaf) {
        case CPUID_LEAF_CACHES:
        case CPUID_LEAF_MORE_FEATURES:
        case CPUID_LEAF_TOPOLOGY:
        case CPUID_LEAF_XSAVE:
        case CPUID_LEAF_RESOURCE_MONITORING:
        case CPUID_LEAF_RESOURCE_ALLOCATION:
        case CPUID_LEAF_SGX:
        case CPUID_LEAF_TRACE:
        case CPUID_LEAF_SOC_VENDOR:
        case CPUID_LEAF_AMD_CACHES:
            return true;
        default:
            return false;
    }
}

const CPUIDLeaf* CPUID_FindLeaf(const CPUIDSet* set, uint32_t leaf, uint32_t subleaf) {
    const auto place = PlaceOf(set->leaves, leaf, subleaf);
    return place != set->leaves.end() && Answers(*place, leaf, subleaf) ? &*place : nullptr;
}

uint32_t CPUID_LastLeafBelow(const CPUIDSet* set, uint32_t limit) {
    const auto place = PlaceOf(set->leaves, limit, 0);
    return place == set->leaves.begin() ? 0 : std::prev(place)->leaf;
}

CPUIDModel CPUID_GetModel(const CPUIDSet* set) {
    const uint32_t signature = CPUID_GetField(set, CPUID_SIGNATURE);
    const uint32_t family = CPUID_FAMILY.From(signature);
    return {
        .family = family + (family == kCPUIDExtendedFamily ? CPUID_EXT_FAMILY.From(signature) : 0),
        .model = CPUID_EXT_MODEL.From(signature) << CPUID_MODEL.width | CPUID_MODEL.From(signature),
        .stepping = CPUID_STEPPING.From(signature)};
}

bool CPUID_HasHV(const CPUIDSet* set) {
    return CPUID_Has(set, CPUID_VMX) || CPUID_Has(set, CPUID_SVM);
}

CPUIDRegs& CPUID_EditRegs(CPUIDSet* set, uint32_t leaf, uint32_t subleaf) {
    auto place = PlaceOf(set->leaves, leaf, subleaf);
    if (place == set->leaves.end() || !Answers(*place, leaf, subleaf)) {
        place = set->leaves.insert(place, {leaf, subleaf, {}});
    }
    return place->regs;
}

void CPUID_SetLeaf(CPUIDSet* set, uint32_t leaf, uint32_t subleaf, const CPUIDRegs& regs) {
    const CPUIDRegs copy = regs;  // they may be the set's own, which move when it grows
    CPUID_EditRegs(set, leaf, subleaf) = copy;
    if (leaf == CPUID_LEAF_VENDOR) {
        CPUID_UpdateVendor(set);
    }
}

bool CPUID_AddLeaf(CPUIDSet* set, uint32_t leaf, uint32_t subleaf, const CPUIDRegs& regs) {
    if (CPUID_FindLeaf(set, leaf, subleaf) != nullptr) {
        return false;
    }
    CPUID_SetLeaf(set, leaf, subleaf, regs);
    return true;
}

void CPUID_RemoveLeafRange(CPUIDSet* set, uint32_t first, uint32_t last) {
    std::erase_if(set->leaves, [=](const CPUIDLeaf& record) {
        return record.leaf >= first && record.leaf <= last;
    });
}

void CPUID_UpdateVendor(CPUIDSet* set) {
    set->vendor = CPUID_VendorFromRegs(CPUID_GetRegs(set, CPUID_LEAF_VENDOR));
}

uint32_t CPUID_GetField(const CPUIDSet* set, CPUIDField field) {
    return field.From(CPUID_GetRegs(set, field.leaf, field.subleaf)[field.reg]);
}

void CPUID_SetField(CPUIDSet* set, CPUIDField field, uint32_t value) {
    uint32_t& reg = CPUID_EditRegs(set, field.leaf, field.subleaf)[field.reg];
    reg = field.Into(reg, value);
}

void CPUID_ClearField(CPUIDSet* set, CPUIDField field) {
    if (CPUID_Has(set, field)) {
        CPUID_SetField(set, field, 0);
    }
}
