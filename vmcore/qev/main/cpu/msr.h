// Model-specific registers: what the host's hold, and what the guest sees of them.
#pragma once

#include <cstdint>
#include <span>

#include "lib/msrCache/msrCache.h"

inline constexpr uint32_t kMSRFeatureControl = 0x3a;
inline constexpr uint32_t kMSRPlatformInfo = 0xce;
inline constexpr uint32_t kMSRArchCapabilities = 0x10a;
inline constexpr uint32_t kMSRPerfCapabilities = 0x345;
inline constexpr uint32_t kMSRVMCR = 0xc0010114;

// What VT-x offers. In those of controls the low half holds the settings that must be 1, the high
// half those that may be.
inline constexpr uint32_t kMSRVMXBasic = 0x480;
inline constexpr uint32_t kMSRVMXExitControls = 0x483;
inline constexpr uint32_t kMSRVMXEntryControls = 0x484;
inline constexpr uint32_t kMSRVMXMisc = 0x485;
inline constexpr uint32_t kMSRVMXCR0Fixed0 = 0x486;
inline constexpr uint32_t kMSRVMXCR0Fixed1 = 0x487;
inline constexpr uint32_t kMSRVMXCR4Fixed0 = 0x488;
inline constexpr uint32_t kMSRVMXCR4Fixed1 = 0x489;
inline constexpr uint32_t kMSRVMXVMCSEnum = 0x48a;
inline constexpr uint32_t kMSRVMXSecondary = 0x48b;
inline constexpr uint32_t kMSRVMXEPTCaps = 0x48c;
inline constexpr uint32_t kMSRVMXTruePinBased = 0x48d;
inline constexpr uint32_t kMSRVMXTruePrimary = 0x48e;
inline constexpr uint32_t kMSRVMXTrueExit = 0x48f;
inline constexpr uint32_t kMSRVMXTrueEntry = 0x490;
inline constexpr uint32_t kMSRVMXVMFunc = 0x491;

// The control may be 1.
constexpr bool MSR_Allows(uint64_t controls, int bit) { return (controls >> 32 >> bit & 1) != 0; }

// The host's: those of the VT list, kMSRVMCR and kMSRPlatformInfo, a row for each processor. Main
// thread; any thread once the machine has powered on.
const MSRCache* MSR_GetHostCache();
uint64_t MSR_GetHost(uint32_t msr);  // of the first processor; 0 for others
// Any register, with a value for each processor of the host. False when it can't be read.
[[nodiscard]] bool MSR_ReadAllCPUs(uint32_t msr, std::span<uint64_t> values);
// The bits that are set on every processor; none when the register can't be read.
uint64_t MSR_GetCommonBits(uint32_t msr);

// What the guest sees, from the power-on of "MSR" on: the VT list, kMSRPlatformInfo and
// kMSRArchCapabilities. One row.
const MSRCache* MSR_GetGuestMSRs();
uint64_t MSR_GetGuest(uint32_t msr);
// Takes the shared variable "vvtMSRs" over, which a checkpoint has brought.
void MSR_RestoreVVTMSRs();
