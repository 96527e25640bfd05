// The hypervisor that the host itself runs in, as found when the process started. Any thread.
#pragma once

#include <cstdint>

enum HypervisorKind : int32_t {
    HYPERVISOR_NONE = 0,
    HYPERVISOR_OWN = 1,  // this machine runs inside one of our own
    HYPERVISOR_XEN = 2,
    HYPERVISOR_HYPERV = 3,
    HYPERVISOR_KVM = 4,
    HYPERVISOR_VIRTUAL_PC = 6,
    HYPERVISOR_UNKNOWN = 7,
};

HypervisorKind IOPL_GetHypervisor();
bool IOPL_InHypervisor();
bool IOPL_IsOwnHypervisor();
bool IOPL_HasOwnBackdoor();     // our own hypervisor answers to the process
bool IOPL_SupportsNestedVMs();  // and lets machines run inside its machines
