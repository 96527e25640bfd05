// Feature masks.
#include "lib/vmfeature/vmFeatureMasks.h"

#include <strings.h>

#include <algorithm>

#include "lib/config/cfgView.h"
#include "lib/log/log.h"
#include "lib/string/strUtil.h"
#include "lib/unicode/unicode.h"
#include "lib/user/msgList.h"
#include "lib/vmfeature/vmFeatureNames.h"

namespace {

constexpr std::string_view kOpNames[] = {"Val", "Max", "Min"};

}  // namespace

bool VMFeatureMasks::NoCaseLess::operator()(const std::string& a, const std::string& b) const {
    return strcasecmp(a.c_str(), b.c_str()) < 0;
}

std::optional<VMFeatureMask> VMFeature_MaskParse(std::string_view text) {
    for (uint32_t op = 0; op < std::size(kOpNames); op++) {
        const size_t number = kOpNames[op].size() + 1;  // any character separates it
        uint64_t value;
        if (text.size() > number && StrUtil_StartsWithNoCase(text, kOpNames[op]) &&
            StrUtil_ParseUint64(&value, std::string(text.substr(number)))) {
            return VMFeatureMask{static_cast<VMFeatureMaskOp>(op), value};
        }
    }
    return {};
}

std::string VMFeature_MaskToString(const VMFeatureMask& mask) {
    return std::string(kOpNames[static_cast<size_t>(mask.op)]) + ":" +
           VMFeature_ValueToString(mask.value);
}

uint64_t VMFeature_MaskApply(const std::string& name, uint64_t value, const VMFeatureMasks& masks) {
    const auto entry = masks.entries.find(name);
    const VMFeatureMask& mask = entry != masks.entries.end() ? entry->second : masks.others;
    return mask.op == VMFeatureMaskOp::Max   ? std::min(value, mask.value)
           : mask.op == VMFeatureMaskOp::Min ? std::max(value, mask.value)
                                             : mask.value;
}

void VMFeature_LogMasks(const VMFeatureMasks& masks) {
    for (const auto& [name, mask] : masks.entries) {
        Log("Masking Feature: %s - %s\n", name.c_str(), VMFeature_MaskToString(mask).c_str());
    }
    if (masks.others != kVMFeatureKeep) {
        Log("Masking Unknown Feature: %s\n", VMFeature_MaskToString(masks.others).c_str());
    }
}

bool VMFeature_SetVMMask(CfgView* view, const std::string& prefix, const std::string& name,
                         const char* text, MsgList* errors) {
    if (!StrUtil_EqualsNoCase(prefix, vmFeatureVMPrefix)) {
        Log("Refusing to set mask with prefix '%s'\n", prefix.c_str());
        return false;
    }
    if (!Unicode_IsBufferValid(name.data(), std::ssize(name), UnicodeEncoding::Ascii)) {
        MsgList_Append(
            errors,
            "@&!*@*@(msg.featureCompat.notAscii)The virtual machine feature name '%s' is not "
            "ascii.\n",
            Unicode_EscapeBuffer(name.data(), std::ssize(name), UnicodeEncoding::Ascii).c_str());
        return false;
    }
    const std::string key = vmFeatureMaskPrefix + prefix + name;
    if (text == nullptr) {
        if (view->NotSet(key)) {
            MsgList_Append(errors,
                           "@&!*@*@(msg.featureCompat.notfound)The virtual machine feature mask "
                           "'%s' was not found.\n",
                           name.c_str());
            return false;
        }
        view->Unset(key);
        return true;
    }
    if (!VMFeature_MaskParse(text)) {
        MsgList_Append(errors,
                       "@&!*@*@(msg.featureCompat.parseError)Could not parse the virtual machine "
                       "feature mask '%s' = '%s'.\n",
                       name.c_str(), text);
        return false;
    }
    view->SetString(text, key);
    return true;
}
