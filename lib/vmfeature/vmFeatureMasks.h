// Feature masks: what the configuration does to the value of a feature before the guest sees it.
//
// A mask is written "Val:N" (exactly), "Max:N" (at most) or "Min:N" (at least), and set under the
// key "featMask." + prefix + feature.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>

class CfgView;
struct MsgList;

inline constexpr char vmFeatureMaskPrefix[] = "featMask.";
inline constexpr char vmFeatureKPLPrefix[] = "kpl.";  // make hosts of several generations alike
inline constexpr char vmFeatureVMPrefix[] = "vm.";    // the machine's own

enum class VMFeatureMaskOp : uint32_t { Val = 0, Max = 1, Min = 2 };

struct VMFeatureMask {
    VMFeatureMaskOp op;
    uint64_t value;

    bool operator==(const VMFeatureMask&) const = default;
};
inline constexpr VMFeatureMask kVMFeatureKeep = {VMFeatureMaskOp::Min, 0};
inline constexpr VMFeatureMask kVMFeatureHide = {VMFeatureMaskOp::Max, 0};

struct VMFeatureMasks {
    struct NoCaseLess {
        bool operator()(const std::string& a, const std::string& b) const;
    };

    std::map<std::string, VMFeatureMask, NoCaseLess> entries;
    VMFeatureMask others = kVMFeatureKeep;  // kVMFeatureHide: the masks are "complete"
};

std::optional<VMFeatureMask> VMFeature_MaskParse(std::string_view text);
std::string VMFeature_MaskToString(const VMFeatureMask& mask);

// The value that the feature has under the masks.
uint64_t VMFeature_MaskApply(const std::string& name, uint64_t value, const VMFeatureMasks& masks);

void VMFeature_LogMasks(const VMFeatureMasks& masks);

// Sets one of the machine's masks in its configuration, or removes it when `text` is null. False
// for another prefix, and with a message in `errors` (may be null) for what the user got wrong.
[[nodiscard]] bool VMFeature_SetVMMask(CfgView* view, const std::string& prefix,
                                       const std::string& name, const char* text, MsgList* errors);
