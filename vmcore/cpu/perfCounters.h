// The processor's performance counters: which of them the monitor may use, and which the guest sees
// as its own.
//
// Counters are masks: general ones in bits 0 to 31, fixed ones in bits 32 to 63. Main thread, from
// the power-on of "MonPmc" on.
#pragma once

#include <cstdint>

struct CheckpointState;
struct CPUIDSet;

struct PMCCounterCounts {
    uint32_t general;
    uint32_t fixed;
    uint32_t version;  // of Intel's architectural performance monitoring; 0: none
};
PMCCounterCounts PMC_GetCounterCounts(const CPUIDSet* cpu);

// Processors of one class count the same events under the same numbers. 0: unknown to us.
int VPMC_EventClass(const CPUIDSet* cpu);

// Whether the guest may have counters, if it is to. Where not, messages tell all the reasons.
[[nodiscard]] bool VPMC_Check(bool enabled);

// Moves the mask of the guest's counters. False, with messages, when this host lacks one of them.
[[nodiscard]] bool VPMC_Checkpoint(CheckpointState* state);

// For the comparison of hosts: the host's counters that are free, the same as far as hosts of other
// generations have them, and those that the guest uses.
const uint64_t* VPMC_GetHostCounters();
const uint64_t* VPMC_GetHostCountersMasked();
const uint64_t* VPMC_GetGuestCounters();
