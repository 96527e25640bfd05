// The one model of the software processor, as CPUID describes it: the least that x86-64 systems ask
// for. It comes under the names of both vendors, since a checkpoint only moves to KVM on a host of
// the same one.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "vmmon/kvm.h"

namespace soft {

enum class Vendor { Intel, AMD };

inline constexpr uint32_t kVendorLeaf = 0;
inline constexpr uint32_t kFeaturesLeaf = 1;
inline constexpr uint32_t kFeatureAPIC = 1 << 9;  // of its EDX
inline constexpr uint32_t kAddressWidthsLeaf = 0x80000008;

// Leaves that aren't listed read as zeros.
std::vector<kvm_cpuid_entry2> ModelLeaves(Vendor vendor);
Vendor HostVendor();  // AMD on all hosts but Intel's

// What the leaves that a processor has been given say. FindLeaf returns zeros for a missing one.
kvm_cpuid_entry2 FindLeaf(std::span<const kvm_cpuid_entry2> leaves, uint32_t leaf,
                          uint32_t subleaf);
Vendor VendorOf(std::span<const kvm_cpuid_entry2> leaves);
unsigned PhysicalBitsOf(std::span<const kvm_cpuid_entry2> leaves);

}  // namespace soft
