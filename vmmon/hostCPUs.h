// What the processors of the host say about themselves, as virtual machines may rely on it.
//
// Main thread. The first call visits every processor.
#pragma once

#include <cstdint>
#include <vector>

#include "vmmon/engine.h"
#include "vmmon/requests.h"

// `engine` is null on a host that can't run guests. Its presence stands for hardware
// virtualization: KVM works where the processors themselves don't show it to this host. With
// the software processor, all of the host's look like its model.
void HostCPUs_GetCPUID(VMMonEngine* engine, CPUIDGetRequest* request);
void HostCPUs_GetMSRs(VMMonEngine* engine, MSRQuery* query);
// What that answers on Intel's processors for a register that tells about VT-x; else 0.
uint64_t HostCPUs_GetVTRegister(uint32_t msr);

// The leaves of CPUID with all that KVM can give a guest of this layer: no virtualization within
// it, no counters, traces or enclaves, and not the leaves of hypervisors. Empty when KVM doesn't
// tell. Any thread.
std::vector<kvm_cpuid_entry2> HostCPUs_GetGuestLeaves(VMMonEngine* engine);
