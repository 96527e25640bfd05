// The memory that the host has for this process: what the kernel tells, and the limits of the
// control groups that the process is in, which containers set. Any thread.
#pragma once

#include <cstdint>
#include <string>

// Nothing limits what the host doesn't tell.
struct HostMemory {
    uint64_t freeBytes = UINT64_MAX;   // for which nobody has to be swapped out or ended
    uint64_t totalBytes = UINT64_MAX;  // with the swap space: nobody can ever have more
    uint64_t freeSwapBytes = 0;
    uint64_t ramBytes = UINT64_MAX;  // without the swap space
};
HostMemory HostMemory_Get();

// Whether the host promises no more memory than it has. It may then refuse a page of a shared
// mapping at the first touch, which ends the process, unless fallocate has set it aside.
bool HostMemory_MayRefusePages();

// HostMemory_Get for a host whose files are below `root`.
HostMemory HostMemoryRead(const std::string& root);
