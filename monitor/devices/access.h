// Finds who serves an access to a port or a register, a half in the monitor or the process, and has
// it served. Whatever nobody serves reads as all ones.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

class IOSpaceLookups;
struct MonitorMMIOAccess;
struct MonitorVCPU;

// One element. Returns what a read yields, with undefined bits above `size` bytes. No lock is held;
// `lookups` are the virtual CPU's.
uint32_t MonitorHalves_AccessPort(MonitorVCPU* vcpu, IOSpaceLookups* lookups, uint16_t port,
                                  uint32_t size, bool isWrite, uint32_t value);

inline constexpr size_t kMonitorPortStringPages = 519;  // what the record of a call holds

struct MonitorPortString {
    uint16_t port;
    uint32_t size;  // of an element
    bool isWrite;
    uint32_t offset;  // within the first page
    uint32_t count;
    std::vector<uint64_t> pages;  // BPNs
};
// All elements in one call of the process. False, with nothing done, for a port that isn't its own.
bool MonitorHalves_AccessPortString(MonitorVCPU* vcpu, IOSpaceLookups* lookups,
                                    const MonitorPortString& string);

// The caller has filled in all but the region's value.
void MonitorHalves_AccessRegion(MonitorVCPU* vcpu, MonitorMMIOAccess* access);
