// Capabilities: the value that a host offers of each feature.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>

#include "lib/vmfeature/vmFeatureNames.h"

struct VMFeatureCaps {
    VMFeatNames* names;
    std::map<int32_t, uint64_t> values = {};  // by feature; a feature with 0 is left out

    bool operator==(const VMFeatureCaps&) const = default;
};

// A set keeps the largest value that was added for a feature.
void VMFeature_CapsAdd(VMFeatureCaps* caps, int32_t feature, uint64_t value);
void VMFeature_CapsAddNamed(VMFeatureCaps* caps, std::string_view name, uint64_t value);
// False, with nothing added, when the text isn't a number.
[[nodiscard]] bool VMFeature_CapsAddString(VMFeatureCaps* caps, std::string_view name,
                                           const std::string& text);

uint64_t VMFeature_CapsGet(const VMFeatureCaps& caps, int32_t feature);
uint64_t VMFeature_CapsGet(const VMFeatureCaps& caps, std::string_view name);
const char* VMFeature_CapNameToString(const VMFeatureCaps& caps, int32_t feature);

// Whether `caps` offers all that `other` does. Where not, `excess` gets the capability of `other`.
bool VMFeature_CapsCheckSubset(const VMFeatureCaps& caps, const VMFeatureCaps& other,
                               VMFeatureCaps* excess);

void VMFeature_LogCaps(const VMFeatureCaps& caps);
