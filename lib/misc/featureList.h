// Features that a build of the product switches on or off, by name.
//
// A module asks for its feature by the constant (Feature_IsOn); names are for tools and logs. The
// switches are defined in lib/misc/featureList.def.
#pragma once

#include <string_view>

enum class Feature {
#define FEATURE(name, state) name,
#include "lib/misc/featureList.def"
#undef FEATURE
    Count,
};

// One switch for each constant, in the same order.
extern const bool FeatureList[static_cast<int>(Feature::Count)];

inline bool Feature_IsOn(Feature feature) { return FeatureList[static_cast<int>(feature)]; }

// The switch of that name, or null. Case matters.
const bool* FeatureList_Lookup(std::string_view name);
