// The feature switches of this build.
#include "lib/misc/featureList.h"

#include <algorithm>
#include <iterator>

const bool FeatureList[] = {
#define FEATURE(name, state) state,
#include "lib/misc/featureList.def"
#undef FEATURE
};

namespace {

constexpr std::string_view kNames[] = {
#define FEATURE(name, state) #name,
#include "lib/misc/featureList.def"
#undef FEATURE
};

}  // namespace

const bool* FeatureList_Lookup(std::string_view name) {
    auto row = std::find(std::begin(kNames), std::end(kNames), name);
    return row != std::end(kNames) ? &FeatureList[row - std::begin(kNames)] : nullptr;
}
