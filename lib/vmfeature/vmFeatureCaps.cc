// Sets of capabilities.
#include "lib/vmfeature/vmFeatureCaps.h"

#include "lib/log/log.h"
#include "lib/string/strUtil.h"

void VMFeature_CapsAdd(VMFeatureCaps* caps, int32_t feature, uint64_t value) {
    if (value > VMFeature_CapsGet(*caps, feature)) {
        caps->values[feature] = value;
    }
}

void VMFeature_CapsAddNamed(VMFeatureCaps* caps, std::string_view name, uint64_t value) {
    VMFeature_CapsAdd(caps, PStrIntern_Intern(caps->names->features.get(), name), value);
}

bool VMFeature_CapsAddString(VMFeatureCaps* caps, std::string_view name, const std::string& text) {
    uint64_t value;
    if (!StrUtil_ParseUint64(&value, text)) {
        return false;
    }
    VMFeature_CapsAddNamed(caps, name, value);
    return true;
}

uint64_t VMFeature_CapsGet(const VMFeatureCaps& caps, int32_t feature) {
    const auto found = caps.values.find(feature);
    return found != caps.values.end() ? found->second : 0;
}

uint64_t VMFeature_CapsGet(const VMFeatureCaps& caps, std::string_view name) {
    return VMFeature_CapsGet(caps, PStrIntern_Lookup(caps.names->features.get(), name));
}

const char* VMFeature_CapNameToString(const VMFeatureCaps& caps, int32_t feature) {
    return PStrIntern_GetString(caps.names->features.get(), feature);
}

bool VMFeature_CapsCheckSubset(const VMFeatureCaps& caps, const VMFeatureCaps& other,
                               VMFeatureCaps* excess) {
    bool covered = true;
    for (const auto& [feature, value] : other.values) {
        if (value > VMFeature_CapsGet(caps, feature)) {
            VMFeature_CapsAdd(excess, feature, value);
            covered = false;
        }
    }
    return covered;
}

void VMFeature_LogCaps(const VMFeatureCaps& caps) {
    for (const auto& [feature, value] : caps.values) {
        Log("Capability Found: %s = %s\n", VMFeature_CapNameToString(caps, feature),
            VMFeature_ValueToString(value).c_str());
    }
}
