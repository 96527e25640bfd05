// Finds who serves an access to a port or a register, a half in the monitor or the process, and has
// it served. Whatever nobody serves reads as all ones.
#pragma once

#include <cstdint>

class IOSpaceLookups;
struct MonitorMMIOAccess;
struct MonitorVCPU;

// One element. Returns what a read yields, with undefined bits above `size` bytes. No lock is held;
// `lookups` are the virtual CPU's.
uint32_t MonitorHalves_AccessPort(MonitorVCPU* vcpu, IOSpaceLookups* lookups, uint16_t port,
                                  uint32_t size, bool isWrite, uint32_t value);

// The caller has filled in all but the region's value.
void MonitorHalves_AccessRegion(MonitorVCPU* vcpu, MonitorMMIOAccess* access);
