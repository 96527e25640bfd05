// Mask strings: what the guest sees of one register of CPUID, and what is checked of it.
//
// A mask has 32 of these characters in either case, the first for bit 31. All others, such as the
// ":" between groups of four, are skipped.
//
//          the guest sees    at power-on    when a checkpoint is restored
//     H    the host's bit                   checked
//     X    the host's bit
//     T    the host's bit    must be 1      checked
//     F    the host's bit    must be 0      checked
//     0    0
//     1    1
//     R    0                                checked
//     -    as the mask below this one says
//
// Every register has a default mask, and the configuration may lay another over it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "lib/cpuid/cpuidSet.h"
#include "lib/hwversion/guestOS.h"

bool CPUID_IsValidMask(std::string_view mask);

// Sets the bits whose character is among the upper-case `characters` and clears the others, but for
// those with "-". A mask that isn't valid changes nothing.
void CPUID_ParseMask(std::string_view mask, std::string_view characters, uint32_t* bits);

// Replaces the characters of `mask` by those of `overlay` that aren't "-".
void CPUID_MergeMask(std::string* mask, std::string_view overlay);

// The setting "cpuid.LEAF.SUBLEAF.REG", or "cpuid.LEAF.REG" for subleaf 0, which may not be valid.
// On the hosts of AMD and Hygon a valid one with ".amd" behind its key goes first.
std::optional<std::string> CPUID_GetConfigMask(uint32_t leaf, uint32_t subleaf, CPUIDReg reg,
                                               CPUIDVendor hostVendor);

std::string CPUID_DefaultMask(GuestOSId guest, uint32_t leaf, uint32_t subleaf, CPUIDReg reg,
                              CPUIDVendor hostVendor, uint32_t hwVersion);

// ---- The bits of registers, whatever the guest and the hardware version ----

// Whether the bits of the leaf are told apart. All of another leaf are "X".
bool CPUID_HasSubleaf(uint32_t leaf, uint32_t subleaf);

struct CPUIDPassthrough {
    uint32_t bits;       // "H" and "X"
    uint32_t unchecked;  // "X"
};
CPUIDPassthrough CPUID_PassthroughBits(uint32_t leaf, uint32_t subleaf, CPUIDReg reg);

// The bits that are reserved, or on which the guest's applications act without its kernel.
uint32_t CPUID_ReservedBits(uint32_t leaf, uint32_t subleaf, CPUIDReg reg);

enum class CPUIDUnchecked { Keep, Set };
// Takes from the leaves of CPUIDFixedLeaves all bits that don't pass through. Absent ones are
// added.
void CPUID_ApplyPassthrough(CPUIDSet* set, CPUIDUnchecked unchecked);
