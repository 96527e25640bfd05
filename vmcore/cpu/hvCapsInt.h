// Shared by the sources of the host's virtualization capabilities.
#pragma once

#include <cstdint>

#include "vmcore/cpu/cpuid.h"
#include "vmcore/sharedArea.h"

inline bool HV_HasVTx(const CPUIDSet* set) { return (CPUID_GetRegs(set, 1).ecx >> 5 & 1) != 0; }
inline bool HV_HasSVM(const CPUIDSet* set) {
    return (CPUID_GetRegs(set, 0x80000001).ecx >> 2 & 1) != 0;
}
inline bool HV_HostIsVTx() { return HV_HasVTx(CPUID_GetHost()); }
inline bool HV_HostIsSVM() { return !HV_HostIsVTx() && HV_HasSVM(CPUID_GetHost()); }
// Of a kind whose AMD-V the monitor can use.
inline bool HV_IsSVMProcessorKnown(const CPUIDSet* set) {
    return set->vendor == CPUID_VENDOR_HYGON ||
           (set->vendor == CPUID_VENDOR_AMD && CPUID_GetModel(set).family > 0xf);
}
// The guest can run virtual machines of its own.
inline bool HV_GuestHasHV() { return HV_HasVTx(CPUID_GetGuest()) || HV_HasSVM(CPUID_GetGuest()); }

// Those of VT-x's controls that the monitor can't do without.
inline constexpr uint32_t kRequiredPinBased = 0x1f;
inline constexpr uint32_t kRequiredPrimary = 0x25b9fffe;
inline constexpr uint32_t kRequiredExit = 0x3efff;
inline constexpr uint32_t kRequiredEntry = 0x13ff;

inline constexpr uint32_t kFirstVVTMSR = 0x480;
inline constexpr int kVVTMSRs = 18;
using VVTMSRs = uint64_t[kVVTMSRs];  // the shared variable "vvtMSRs"

inline constexpr SharedPerVM<VVTMSRs> kSharedVVTMSRs{"vvtMSRs"};
