// Masks that make hosts of different processor generations look alike to the guest.
#pragma once

#include <cstdint>

enum class FeatureCompatSet : int {
    Host = 0,   // what all hosts that the machine may move to have in common
    Guest = 1,  // what the machine was given
};

// Those of the performance counters (general ones in bits 0 to 31, fixed ones in bits 32 to 63)
// that the set has. Main thread.
uint64_t FeatureCompat_MaskCounters(uint64_t counters, FeatureCompatSet set);
