// Performance counters by processor model: how many there are, and who counts alike.
#include "vmcore/qev/main/cpu/cpuid.h"
#include "vmcore/qev/main/cpu/perfCounters.h"

namespace {

constexpr struct {
    CPUIDVendor vendor;
    uint32_t family;
    uint32_t firstModel;
    uint32_t lastModel;
    int eventClass;
} kEventClasses[] = {
    {CPUID_VENDOR_INTEL, 0x6, 26, 26, 1},    {CPUID_VENDOR_INTEL, 0x6, 30, 31, 1},
    {CPUID_VENDOR_INTEL, 0x6, 37, 37, 1},    {CPUID_VENDOR_INTEL, 0x6, 44, 44, 1},
    {CPUID_VENDOR_INTEL, 0x6, 47, 47, 1},    {CPUID_VENDOR_INTEL, 0x6, 46, 46, 2},
    {CPUID_VENDOR_INTEL, 0x6, 28, 28, 3},    {CPUID_VENDOR_INTEL, 0x6, 42, 42, 6},
    {CPUID_VENDOR_INTEL, 0x6, 45, 45, 6},    {CPUID_VENDOR_INTEL, 0x6, 58, 58, 7},
    {CPUID_VENDOR_INTEL, 0x6, 62, 62, 7},    {CPUID_VENDOR_INTEL, 0x6, 60, 60, 8},
    {CPUID_VENDOR_INTEL, 0x6, 63, 63, 8},    {CPUID_VENDOR_INTEL, 0x6, 69, 70, 8},
    {CPUID_VENDOR_INTEL, 0x6, 61, 61, 9},    {CPUID_VENDOR_INTEL, 0x6, 79, 79, 9},
    {CPUID_VENDOR_INTEL, 0x6, 78, 78, 10},   {CPUID_VENDOR_INTEL, 0x6, 85, 85, 10},
    {CPUID_VENDOR_INTEL, 0x6, 94, 94, 10},   {CPUID_VENDOR_INTEL, 0x6, 142, 142, 10},
    {CPUID_VENDOR_INTEL, 0x6, 158, 158, 10}, {CPUID_VENDOR_INTEL, 0x6, 87, 87, 11},
    {CPUID_VENDOR_INTEL, 0x6, 133, 133, 12}, {CPUID_VENDOR_INTEL, 0x6, 95, 95, 13},
    {CPUID_VENDOR_INTEL, 0x6, 126, 126, 14}, {CPUID_VENDOR_AMD, 0x10, 2, 2, 15},
    {CPUID_VENDOR_AMD, 0x10, 4, 6, 16},      {CPUID_VENDOR_AMD, 0x10, 8, 9, 17},
    {CPUID_VENDOR_AMD, 0x10, 10, 10, 18},    {CPUID_VENDOR_AMD, 0x14, 0, 255, 21},
    {CPUID_VENDOR_AMD, 0x15, 2, 2, 23},      {CPUID_VENDOR_AMD, 0x15, 0, 15, 20},
    {CPUID_VENDOR_AMD, 0x15, 16, 31, 23},    {CPUID_VENDOR_AMD, 0x15, 48, 63, 24},
    {CPUID_VENDOR_AMD, 0x15, 96, 111, 25},   {CPUID_VENDOR_AMD, 0x16, 0, 255, 22},
    {CPUID_VENDOR_AMD, 0x17, 0, 255, 26},    {CPUID_VENDOR_HYGON, 0x18, 0, 255, 26},
};

bool HasAMDCounters(const CPUIDSet* cpu, uint32_t family) {
    if (cpu->vendor == CPUID_VENDOR_HYGON) {
        return family == 0x18;
    }
    return cpu->vendor == CPUID_VENDOR_AMD && (family == 0x6 || (family >= 0xf && family <= 0x12) ||
                                               (family >= 0x14 && family <= 0x17));
}

}  // namespace

int VPMC_EventClass(const CPUIDSet* cpu) {
    const auto [family, model, stepping] = CPUID_GetModel(cpu);
    for (const auto& row : kEventClasses) {
        if (row.vendor == cpu->vendor && row.family == family && model >= row.firstModel &&
            model <= row.lastModel) {
            return row.eventClass;
        }
    }
    return 0;
}

PMCCounterCounts PMC_GetCounterCounts(const CPUIDSet* cpu) {
    const auto [family, model, stepping] = CPUID_GetModel(cpu);
    if (cpu->vendor == CPUID_VENDOR_INTEL && family == 6) {
        if (const CPUIDLeaf* leaf = CPUID_FindLeaf(cpu, 0xa, 0); leaf != nullptr) {
            return {.general = leaf->regs.eax >> 8 & 0xff,
                    .fixed = leaf->regs.edx & 0x1f,
                    .version = leaf->regs.eax & 0xff};
        }
        return model == 26 ? PMCCounterCounts{.general = 4, .fixed = 3, .version = 0}
                           : PMCCounterCounts{.general = 2, .fixed = 0, .version = 0};
    }
    if (!HasAMDCounters(cpu, family)) {
        return {};
    }
    const bool coreExtension = (CPUID_GetRegs(cpu, 0x80000001).ecx >> 23 & 1) != 0;
    return {.general = coreExtension ? 6u : 4u, .fixed = 0, .version = 0};
}
