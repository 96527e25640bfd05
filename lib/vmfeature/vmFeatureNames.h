// Features of processors and platforms by name ("cpuid.AVX", "vt.eptad"), which tell whether a
// machine can run on a host.
//
//     vmFeatureCaps.h       what a host offers
//     vmFeatureReqs.h       what a machine needs
//     vmFeatureMasks.h      what the configuration hides from the guest, or promises it
//     vmFeatureSources.h    which features there are, and where each is found
//
// Names are compared without regard to case, and read back in lower case. The sets are values
// without a lock.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "lib/misc/containers/strIntern.h"

// Numbers the names in the order of their first use, in which sets list them. It outlives the sets
// that refer to it. Any thread.
struct VMFeatNames {
    VMFeatNames();

    std::unique_ptr<PStrIntern> features;
    std::unique_ptr<PStrIntern> qualifiers;  // 0 is the empty one
};

// "feature", or "qualifier*feature".
struct VMFeatureName {
    int32_t qualifier;
    int32_t feature;

    auto operator<=>(const VMFeatureName&) const = default;
};
VMFeatureName VMFeature_ParseName(VMFeatNames* names, std::string_view qualifiedName);
std::string VMFeature_ReqNameToString(const VMFeatNames& names, VMFeatureName name);

// A value as all the string forms write it: "9", "0xa".
std::string VMFeature_ValueToString(uint64_t value);
