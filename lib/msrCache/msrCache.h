// Values of a fixed list of model-specific registers, one row for each processor, and what several
// processors can do together.
//
// A cache has no lock; its owner sees to that.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <vector>

struct MSRCache {
    std::vector<uint32_t> msrs;
    std::vector<std::vector<uint64_t>> rows;  // by processor, values in the order of `msrs`
};

MSRCache MSRCache_Create(size_t numCPUs, std::span<const uint32_t> msrs);  // all values 0

// 0 when the cache is null or doesn't list the register. `cpu` has a row.
uint64_t MSRCache_Get(const MSRCache* cache, uint32_t msr, size_t cpu);
// The cache lists the register.
void MSRCache_Set(MSRCache* cache, uint32_t msr, size_t cpu, uint64_t value);

// Reads one register of every processor; false when that can't be done.
using MSRCacheReader = std::function<bool(uint32_t msr, std::span<uint64_t> values)>;
// Registers that can't be read are 0.
void MSRCache_Populate(MSRCache* cache, const MSRCacheReader& reader);

// The registers that tell about VT-x: IA32_FEATURE_CONTROL and 0x480 to 0x491.
std::span<const uint32_t> MSRCache_GetVTList();

// Writes into the first row of `combined` what all rows of `cpus` offer. Both list the registers of
// the VT list. False when the processors contradict one another.
[[nodiscard]] bool MSRCache_CombineVMX(MSRCache* combined, const MSRCache& cpus);
// The row doesn't come from such a failure.
bool MSRCache_VMXConsistent(const MSRCache* cache, size_t cpu);
