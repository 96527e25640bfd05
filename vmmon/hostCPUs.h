// What the processors of the host say about themselves, as virtual machines may rely on it.
//
// Main thread. The first call visits every processor.
#pragma once

#include <cstdint>

#include "vmmon/requests.h"

// `kvm` is a descriptor of KVM, or -1 on a host without it. Its presence stands for hardware
// virtualization: KVM works where the processors themselves don't show it to this host.
void HostCPUs_GetCPUID(int kvm, CPUIDGetRequest* request);
void HostCPUs_GetMSRs(int kvm, MSRQuery* query);
