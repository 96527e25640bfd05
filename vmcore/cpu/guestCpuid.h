// Makes the guest's CPUID. For the sources of the module; others include cpuid.h. Main thread.
#pragma once

#include <cstdint>
#include <string_view>

#include "vmcore/cpu/cpuid.h"

struct MsgList;

// All empty while there is no guest.
struct CPUIDGuestSets {
    CPUIDSet guest;
    // Only without "featureCompat.enable":
    CPUIDSet userMode;        // what its applications see, where CPUID can't be intercepted
    CPUIDSet checkpointMask;  // the bits that are checked when a checkpoint is restored
};
extern CPUIDGuestSets cpuidGuestSets;

inline constexpr SharedPerVM<uint64_t> kSharedGuestReservedCR4{"guestReservedCR4"};
inline constexpr SharedPerVM<bool> kSharedGuestCPUIDFaulting{"cpuidGuestFaultingSupported"};

uint32_t CPUID_GetHWVersion();  // "virtualHW.version"

// Folds the default mask of a register, and over it the configured one, into `bits`.
void CPUID_FoldMasks(uint32_t leaf, uint32_t subleaf, CPUIDReg reg, std::string_view characters,
                     uint32_t* bits);

// The two halves of the way from the host for machines to a guest. The first only looks at the
// shape of the machine; the second applies the masks, and adds the leaves that aren't the host's.
void CPUID_PrepareGuest(CPUIDSet* set);
void CPUID_FinishGuest(CPUIDSet* set);
// Replaces the host's topology by the machine's.
void CPUID_BuildTopologyLeaf(CPUIDSet* set);

// Makes the guest's set by all three steps, or from `restored` unless that is null.
void CPUID_BuildGuest(const CPUIDSet* restored);
// Makes `set` the guest's as it is, and tells the monitor which bits of registers it reserves.
void CPUID_SetGuest(CPUIDSet set);

// Whether the guest can have virtual machines of its own. `reasons` may be null.
bool CPUID_CheckVHV(MsgList* reasons);

// Defined beside the checkpoint, which alone needs them.
void CPUID_BuildUserMode();
void CPUID_BuildCheckpointMask();
