// The machine's virtual NUMA nodes: how its virtual CPUs are grouped.
//
// The grouping is chosen at power-on and kept in the machine's configuration, so that the guest
// finds the same topology at every start. Any thread may ask once "NUMA" has powered on.
#pragma once

#include <cstdint>

bool NUMA_IsExposed();  // to the guest
int NUMA_GetNumNodes();
int NUMA_GetVCPUsPerNode();  // in the largest node
uint8_t NUMA_GetNodeOfVCPU(
    int vcpu);            // also of virtual CPUs that can be added to the running guest
bool NUMA_AllowHotadd();  // nodes are kept although virtual CPUs can be added
