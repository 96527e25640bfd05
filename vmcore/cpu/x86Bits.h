// Bits of the processor's registers that several modules look at, as its manuals call them.
#pragma once

#include <cstdint>

inline constexpr uint64_t kEferLMA = 1 << 10;
inline constexpr uint64_t kEferNXE = 1 << 11;
inline constexpr uint64_t kEferFFXSR = 1 << 14;

// EDX of CPUID leaf 0x80000001.
inline constexpr uint32_t kCpuidExtNX = 1 << 20;
inline constexpr uint32_t kCpuidExtFFXSR = 1 << 25;
