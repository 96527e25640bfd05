// Whether this host can run the machine as it is configured, and what the machine needs of any host
// that it moves to.
//
// The host's feature masks ("KPL") make hosts of different generations look alike; the machine has
// masks of its own (lib/vmfeature/vmFeatureMasks.h). With "featureCompat.enable" a power-on fails
// when the guest would see more than the masked host offers. Main thread.
#pragma once

#include <cstdint>

#include "lib/vmfeature/vmFeatureSources.h"

bool FeatureCompat_Enabled();

VMFeatNames* FeatureCompat_GetNames();  // lives as long as the process

// Without entries before the process, or the machine, has started the module.
const VMFeatureMasks& FeatureCompat_GetKPLMasks();
const VMFeatureMasks& FeatureCompat_GetVMMasks();
inline bool FeatureCompat_HasKPLMasks() { return !FeatureCompat_GetKPLMasks().entries.empty(); }

// The user goes on without the nested virtualization that the configuration asks for.
void FeatureCompat_DeclineVHV();

enum class FeatureCompatSet : int {
    Host = 0,   // what all hosts that the machine may move to have in common
    Guest = 1,  // what the machine was given
};

// Those of the performance counters (general ones in bits 0 to 31, fixed ones in bits 32 to 63)
// that the set has.
uint64_t FeatureCompat_MaskCounters(uint64_t counters, FeatureCompatSet set);
