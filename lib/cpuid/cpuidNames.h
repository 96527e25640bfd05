// What processors and their registers are called, and sets of CPUID leaves in the log.
#pragma once

#include <cstdint>
#include <string>

#include "lib/cpuid/cpuidSet.h"

const char* CPUID_RegName(CPUIDReg reg);  // "eax"

// `regs` are those of leaf 0.
CPUIDVendor CPUID_VendorFromRegs(const CPUIDRegs& regs);
std::string CPUID_GetVendorString(const CPUIDSet* set);  // "GenuineIntel"

// `signature` is EAX of leaf 1. "Unknown" for processors that the table lacks.
const char* CPUID_GetCodename(CPUIDVendor vendor, uint32_t signature);

inline constexpr size_t kCPUIDBrandBytes = 48;  // with the NUL
// Without leading blanks.
std::string CPUID_GetBrandString(const CPUIDSet* set);

enum class CPUIDIdentity { Without, With };  // vendor, model and codename

// Logs the set, each line behind `prefix`, leaving out what it has in common with `other`. Both may
// be null.
void CPUID_Log(const char* prefix, const CPUIDSet* set, CPUIDIdentity identity,
               const CPUIDSet* other = nullptr);
// Logs all of `guest`, and below each line that of `host` where it differs. Both may be null.
void CPUID_LogCompare(const char* prefix, const CPUIDSet* guest, const CPUIDSet* host);
