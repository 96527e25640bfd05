// Names and values of features.
#include "lib/vmfeature/vmFeatureNames.h"

#include "lib/string/str.h"

VMFeatNames::VMFeatNames() : features(PStrIntern_Init(true)), qualifiers(PStrIntern_Init(true)) {
    PStrIntern_Intern(qualifiers.get(), "");
}

VMFeatureName VMFeature_ParseName(VMFeatNames* names, std::string_view qualifiedName) {
    constexpr size_t kLongestQualifier = 99;
    const size_t star = qualifiedName.find('*');
    if (star > kLongestQualifier) {
        return {0, PStrIntern_Intern(names->features.get(), qualifiedName)};
    }
    return {PStrIntern_Intern(names->qualifiers.get(), qualifiedName.substr(0, star)),
            PStrIntern_Intern(names->features.get(), qualifiedName.substr(star + 1))};
}

std::string VMFeature_ReqNameToString(const VMFeatNames& names, VMFeatureName name) {
    const std::string qualifier = PStrIntern_GetString(names.qualifiers.get(), name.qualifier);
    return qualifier + (qualifier.empty() ? "" : "*") +
           PStrIntern_GetString(names.features.get(), name.feature);
}

std::string VMFeature_ValueToString(uint64_t value) {
    return Str_AsprintfOrPanic("%s%lx", value >= 10 ? "0x" : "", value);
}
