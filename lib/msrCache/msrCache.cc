// Caches of model-specific registers.
#include "lib/msrCache/msrCache.h"

#include <algorithm>

#include "lib/panic/panic.h"

#undef VERIFY_SOURCE
#define VERIFY_SOURCE "lib/msrCache/msrCache"

namespace {

constexpr uint32_t kVTList[] = {0x3a,  0x480, 0x481, 0x482, 0x483, 0x484, 0x485,
                                0x486, 0x487, 0x488, 0x489, 0x48a, 0x48b, 0x48c,
                                0x48d, 0x48e, 0x48f, 0x490, 0x491};

// Stands in IA32_VMX_BASIC when the processors don't go together.
constexpr uint64_t kMismatch = 0xffffe000ffffffff;

constexpr uint64_t Bit(int n) { return uint64_t{1} << n; }

class Combiner {
  public:
    Combiner(MSRCache* combined, const MSRCache& cpus) : combined_(combined), cpus_(cpus) {}

    void Run() {
        Set(0x3a, All(0x3a));
        const uint64_t basic = First(0x480);
        Set(0x480, Any(0x480) == basic && All(0x480) == basic ? basic : kMismatch);
        for (uint32_t msr = 0x481; msr <= 0x484; msr++) {
            Controls(msr);
        }
        Misc();
        Fixed(0x486, 0x487);
        Fixed(0x488, 0x489);

        Set(0x48b, 0);
        if ((Combined(0x482) & Bit(63)) != 0) {
            Controls(0x48b);
        }
        Set(0x48a, WithSmallest(0x48a, First(0x48a), 0x3fe));
        const uint64_t secondary = Combined(0x48b);
        Set(0x48c, (secondary & (Bit(33) | Bit(37))) != 0 ? All(0x48c) : 0);
        const bool trueControls = (Combined(0x480) & Bit(55)) != 0;
        for (uint32_t msr = 0x48d; msr <= 0x490; msr++) {
            Set(msr, 0);
            if (trueControls) {
                Controls(msr);
            }
        }
        Set(0x491, (secondary & Bit(45)) != 0 ? All(0x491) : 0);
    }

  private:
    uint64_t Combined(uint32_t msr) const { return MSRCache_Get(combined_, msr, 0); }
    void Set(uint32_t msr, uint64_t value) { MSRCache_Set(combined_, msr, 0, value); }
    uint64_t Get(uint32_t msr, size_t cpu) const { return MSRCache_Get(&cpus_, msr, cpu); }
    uint64_t First(uint32_t msr) const { return Get(msr, 0); }

    uint64_t All(uint32_t msr) const {
        uint64_t value = ~uint64_t{0};
        for (size_t cpu = 0; cpu < cpus_.rows.size(); cpu++) {
            value &= Get(msr, cpu);
        }
        return value;
    }
    uint64_t Any(uint32_t msr) const {
        uint64_t value = 0;
        for (size_t cpu = 0; cpu < cpus_.rows.size(); cpu++) {
            value |= Get(msr, cpu);
        }
        return value;
    }
    // `value` with the smallest number that any processor has in the field.
    uint64_t WithSmallest(uint32_t msr, uint64_t value, uint64_t field) const {
        uint64_t smallest = field;
        for (size_t cpu = 0; cpu < cpus_.rows.size(); cpu++) {
            smallest = std::min(smallest, Get(msr, cpu) & field);
        }
        return (value & ~field) | smallest;
    }

    // The low half holds the settings that must be 1, the high half those that may be.
    void Controls(uint32_t msr) {
        const uint64_t must = Any(msr) & 0xffffffff;
        const uint64_t may = All(msr) >> 32;
        Set(msr, may << 32 | must);
        if ((must & ~may) != 0) {
            Set(0x480, kMismatch);
        }
    }
    void Fixed(uint32_t fixed0, uint32_t fixed1) {
        Set(fixed0, Any(fixed0));
        Set(fixed1, All(fixed1));
        if ((Combined(fixed0) & ~Combined(fixed1)) != 0) {
            Set(0x480, kMismatch);
        }
    }
    void Misc() {
        constexpr uint64_t kListSize = 0xe000000;
        constexpr uint64_t kCR3Targets = 0x1ff0000;
        constexpr uint64_t kActivityStates = 0x1c0;
        uint64_t value = First(0x485);
        value = (value & ~kActivityStates) | (All(0x485) & kActivityStates);
        value = WithSmallest(0x485, value, kListSize);
        value = WithSmallest(0x485, value, kCR3Targets);
        if (Any(0x485) >> 32 != All(0x485) >> 32) {
            Set(0x480, kMismatch);
            value &= kListSize | kCR3Targets;
        }
        Set(0x485, value);
    }

    MSRCache* const combined_;
    const MSRCache& cpus_;
};

}  // namespace

MSRCache MSRCache_Create(size_t numCPUs, std::span<const uint32_t> msrs) {
    return {.msrs = {msrs.begin(), msrs.end()},
            .rows = std::vector(numCPUs, std::vector<uint64_t>(msrs.size()))};
}

uint64_t MSRCache_Get(const MSRCache* cache, uint32_t msr, size_t cpu) {
    if (cache == nullptr) {
        return 0;
    }
    VERIFY(cpu < cache->rows.size());
    const auto found = std::ranges::find(cache->msrs, msr);
    return found == cache->msrs.end() ? 0 : cache->rows[cpu][found - cache->msrs.begin()];
}

void MSRCache_Set(MSRCache* cache, uint32_t msr, size_t cpu, uint64_t value) {
    VERIFY(cpu < cache->rows.size());
    const auto found = std::ranges::find(cache->msrs, msr);
    if (found == cache->msrs.end()) {
        NOT_REACHED();
    }
    cache->rows[cpu][found - cache->msrs.begin()] = value;
}

void MSRCache_Populate(MSRCache* cache, const MSRCacheReader& reader) {
    std::vector<uint64_t> values(cache->rows.size());
    for (const uint32_t msr : cache->msrs) {
        if (!reader(msr, values)) {
            std::ranges::fill(values, 0);
        }
        for (size_t cpu = 0; cpu < values.size(); cpu++) {
            MSRCache_Set(cache, msr, cpu, values[cpu]);
        }
    }
}

std::span<const uint32_t> MSRCache_GetVTList() { return kVTList; }

bool MSRCache_CombineVMX(MSRCache* combined, const MSRCache& cpus) {
    VERIFY(!cpus.rows.empty());
    Combiner(combined, cpus).Run();
    return MSRCache_VMXConsistent(combined, 0);
}

bool MSRCache_VMXConsistent(const MSRCache* cache, size_t cpu) {
    return MSRCache_Get(cache, 0x480, cpu) != kMismatch;
}
