// Model-specific registers of the host's processors together.
#include "vmcore/qev/main/cpu/msr.h"

#include <algorithm>
#include <vector>

#include "lib/misc/host/hostinfo.h"

uint64_t MSR_GetCommonBits(uint32_t msr) {
    std::vector<uint64_t> values(std::max(Hostinfo_NumProcessors(), 1));
    if (!MSR_ReadAllCPUs(msr, values)) {
        return 0;
    }
    uint64_t common = ~uint64_t{0};
    for (const uint64_t value : values) {
        common &= value;
    }
    return common;
}
