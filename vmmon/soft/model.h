// The one model of the software processor, as CPUID describes it: what x86-64-v2 asks for, and AES,
// as far as the host has the instructions. Its signature is one from which compilers conclude no
// more than that. It comes under the names of both vendors, since a checkpoint only moves to KVM on
// a host of the same one.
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

// Bits of leaf 1's ECX whose instructions the host executes. The model has those that the host has.
inline constexpr uint32_t kFeatureSSE3 = 1 << 0;
inline constexpr uint32_t kFeaturePCLMULQDQ = 1 << 1;
inline constexpr uint32_t kFeatureSSSE3 = 1 << 9;
inline constexpr uint32_t kFeatureCMPXCHG16B = 1 << 13;
inline constexpr uint32_t kFeatureSSE41 = 1 << 19;
inline constexpr uint32_t kFeatureSSE42 = 1 << 20;
inline constexpr uint32_t kFeaturePOPCNT = 1 << 23;
inline constexpr uint32_t kFeatureAES = 1 << 25;
inline constexpr uint32_t kOptionalFeatures = kFeatureSSE3 | kFeaturePCLMULQDQ | kFeatureSSSE3 |
                                              kFeatureCMPXCHG16B | kFeatureSSE41 | kFeatureSSE42 |
                                              kFeaturePOPCNT | kFeatureAES;

// Leaves that aren't listed read as zeros.
std::vector<kvm_cpuid_entry2> ModelLeaves(Vendor vendor);
Vendor HostVendor();  // AMD on all hosts but Intel's

// What the leaves that a processor has been given say. FindLeaf returns zeros for a missing one.
kvm_cpuid_entry2 FindLeaf(std::span<const kvm_cpuid_entry2> leaves, uint32_t leaf,
                          uint32_t subleaf);
// Of kOptionalFeatures, those that the leaves or the host lack: their instructions are invalid.
uint32_t MissingFeatures(std::span<const kvm_cpuid_entry2> leaves);
Vendor VendorOf(std::span<const kvm_cpuid_entry2> leaves);
unsigned PhysicalBitsOf(std::span<const kvm_cpuid_entry2> leaves);

}  // namespace soft
