// Performance counters by processor model: how many there are, and who counts alike.
#include "lib/vmfeature/vmFeatureSources.h"
#include "vmcore/cpu/cpuid.h"
#include "vmcore/cpu/perfCounters.h"

namespace {

// The family numbers count only together with the vendor: 0x18 is accepted for Hygon and refused
// for AMD.
bool HasAMDCounters(const CPUIDSet* cpu, uint32_t family) {
    if (cpu->vendor == CPUID_VENDOR_HYGON) {
        return family == 0x18;
    }
    return cpu->vendor == CPUID_VENDOR_AMD && (family == 0x6 || (family >= 0xf && family <= 0x12) ||
                                               (family >= 0x14 && family <= 0x17));
}

}  // namespace

int VPMC_EventClass(const CPUIDSet* cpu) { return VMFeature_GetMicroarch(cpu); }

PMCCounterCounts PMC_GetCounterCounts(const CPUIDSet* cpu) {
    const auto [family, model, stepping] = CPUID_GetModel(cpu);
    if (cpu->vendor == CPUID_VENDOR_INTEL && family == 6) {
        // The leaf takes precedence over the model. EAX 0x07300404 gives version 4 and 4 general
        // counters, and EDX 0x603 gives 3 fixed ones.
        if (const CPUIDLeaf* leaf = CPUID_FindLeaf(cpu, 0xa, 0); leaf != nullptr) {
            return {.general = leaf->regs.eax >> 8 & 0xff,
                    .fixed = leaf->regs.edx & 0x1f,
                    .version = leaf->regs.eax & 0xff};
        }
        // Without the leaf the counts depend on the model, and version 0 tells callers that there
        // is no architectural interface.
        return model == 26 ? PMCCounterCounts{.general = 4, .fixed = 3, .version = 0}
                           : PMCCounterCounts{.general = 2, .fixed = 0, .version = 0};
    }
    // Intel processors of other families end here too, with all counts 0.
    if (!HasAMDCounters(cpu, family)) {
        return {};
    }
    const bool coreExtension = (CPUID_GetRegs(cpu, 0x80000001).ecx >> 23 & 1) != 0;
    return {.general = coreExtension ? 6u : 4u, .fixed = 0, .version = 0};
}
