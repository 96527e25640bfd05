// The memory limits that a host of a certain size gives a virtual machine.
#pragma once

#include <cstdint>

struct MemDefaults {
    uint32_t hostMB;
    uint32_t minReservedMB;
    uint32_t maxReservedMB;
    uint32_t recommendedMB;
};

// False when the host's memory size is unknown. The size is read once in the life of the process.
[[nodiscard]] bool MemDefaults_GetHostMemoryLimits(MemDefaults* limits);

// The same for a host with that many pages of 4,096 bytes.
MemDefaults MemDefaults_ForHostPages(uint64_t pages);
