// The model-specific registers that describe a processor.
#pragma once

#include <cstdint>

inline constexpr uint32_t kMSRFeatureControl = 0x3a;
inline constexpr uint32_t kMSRMicrocode = 0x8b;
inline constexpr uint32_t kMSRPlatformInfo = 0xce;
inline constexpr uint32_t kMSRArchCapabilities = 0x10a;
inline constexpr uint32_t kMSRPerfCapabilities = 0x345;
inline constexpr uint32_t kMSRVMCR = 0xc0010114;

// What VT-x offers. In those of controls the low half holds the settings that must be 1, the high
// half those that may be.
inline constexpr uint32_t kMSRVMXBasic = 0x480;
inline constexpr uint32_t kMSRVMXPinBased = 0x481;
inline constexpr uint32_t kMSRVMXPrimary = 0x482;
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

inline constexpr uint64_t kPlatformInfoCPUIDFaulting = uint64_t{1} << 31;

// Of kMSRArchCapabilities: flaws of speculative execution that the processor lacks, or has.
inline constexpr uint64_t kArchCapRDCLNo = 1 << 0;
inline constexpr uint64_t kArchCapIBRSAll = 1 << 1;
inline constexpr uint64_t kArchCapRSBA = 1 << 2;  // the only one that tells of a flaw
inline constexpr uint64_t kArchCapSkipL1DFlush = 1 << 3;
inline constexpr uint64_t kArchCapSSBNo = 1 << 4;
inline constexpr uint64_t kArchCapMDSNo = 1 << 5;

// The bit of a register of controls which says that one of them may be 1.
constexpr uint64_t MSR_AllowedBit(int control) { return uint64_t{1} << 32 << control; }

// The controls of kMSRVMXSecondary.
enum VMXSecondaryControl : int {
    VMX_SECONDARY_APIC_ACCESS = 0,
    VMX_SECONDARY_EPT = 1,
    VMX_SECONDARY_RDTSCP = 3,
    VMX_SECONDARY_X2APIC = 4,
    VMX_SECONDARY_UNRESTRICTED_GUEST = 7,
    VMX_SECONDARY_PAUSE_LOOP = 10,
    VMX_SECONDARY_RDRAND = 11,
    VMX_SECONDARY_INVPCID = 12,
    VMX_SECONDARY_VMFUNC = 13,
    VMX_SECONDARY_ENCLS = 15,
    VMX_SECONDARY_RDSEED = 16,
    VMX_SECONDARY_PML = 17,
    VMX_SECONDARY_EPT_VE = 18,
    VMX_SECONDARY_XSAVES = 20,
    VMX_SECONDARY_MODE_BASED = 22,
};

inline constexpr uint64_t kEPTCapUncached = 1 << 8;
inline constexpr uint64_t kEPTCapAccessedDirty = 1 << 21;
inline constexpr uint64_t kEPTCapExitInfo = 1 << 22;
inline constexpr uint64_t kVMXMiscZeroLength = 1 << 30;  // of instructions that are injected
