// Sets of requirements.
#include "lib/vmfeature/vmFeatureReqs.h"

#include <algorithm>
#include <optional>

#include "lib/log/log.h"
#include "lib/string/strUtil.h"
#include "lib/user/msg.h"

namespace {

constexpr std::string_view kTypeNames[] = {"Bool:", "Num:"};
constexpr std::string_view kOpNames[] = {"Match:", "Min:"};

// Only one value meets it.
bool HoldsExactly(const VMFeatureReq& req, uint64_t value) {
    return req.value == value && (req.op == VMFeatureReqOp::Match || req == kVMFeaturePresent);
}

bool Implies(const VMFeatureReq& req, const VMFeatureReq& other) {
    return other.op == VMFeatureReqOp::Min ? req.value >= other.value
                                           : HoldsExactly(req, other.value);
}

// Takes one of the keywords from the front of the text.
template <typename Enum>
std::optional<Enum> TakeKeyword(std::string_view* text, const std::string_view (&keywords)[2]) {
    for (size_t i = 0; i < std::size(keywords); i++) {
        if (StrUtil_StartsWithNoCase(*text, keywords[i])) {
            text->remove_prefix(keywords[i].size());
            return static_cast<Enum>(i);
        }
    }
    return {};
}

}  // namespace

void VMFeature_ReqsAdd(VMFeatureReqs* reqs, VMFeatureName name, const VMFeatureReq& req) {
    const auto [entry, isNew] = reqs->entries.emplace(name, req);
    if (isNew) {
        return;
    }
    VMFeatureReq& present = entry->second;
    if (Implies(req, present)) {
        const bool isNumber = req.value > 1 || (req.type == VMFeatureReqType::Num &&
                                                present.type == VMFeatureReqType::Num);
        present = {isNumber ? VMFeatureReqType::Num : VMFeatureReqType::Bool, req.op, req.value};
    } else if (!Implies(present, req)) {
        VMFeature_ReqsAddBad(reqs, name, req);
    }
}

void VMFeature_ReqsAddNamed(VMFeatureReqs* reqs, std::string_view qualifiedName,
                            const VMFeatureReq& req) {
    VMFeature_ReqsAdd(reqs, VMFeature_ParseName(reqs->names, qualifiedName), req);
}

void VMFeature_ReqsAddBad(VMFeatureReqs* reqs, VMFeatureName name, const VMFeatureReq& req) {
    constexpr uint64_t kNeverMet = 0xBAD0;  // 0 would be, by the missing capability
    const std::string bad = "BAD_REQUIREMENT:" + VMFeature_ReqNameToString(*reqs->names, name);
    reqs->entries.emplace(
        VMFeatureName{name.qualifier, PStrIntern_Intern(reqs->names->features.get(), bad)},
        VMFeatureReq{req.type, req.op, req.value != 0 ? req.value : kNeverMet});
}

bool VMFeature_ReqsParse(VMFeatureReqs* reqs, std::string_view qualifiedName,
                         std::string_view text) {
    const VMFeatureName name = VMFeature_ParseName(reqs->names, qualifiedName);
    const auto type = TakeKeyword<VMFeatureReqType>(&text, kTypeNames);
    const auto op = TakeKeyword<VMFeatureReqOp>(&text, kOpNames);
    VMFeatureReq req = {type.value_or(VMFeatureReqType::Num), op.value_or(VMFeatureReqOp::Match),
                        0};
    if (!op || !StrUtil_ParseUint64(&req.value, std::string(text))) {
        VMFeature_ReqsAddBad(reqs, name, {req.type, req.op, 0});
        return false;
    }
    VMFeature_ReqsAdd(reqs, name, req);
    return true;
}

void VMFeature_ReqsRemove(VMFeatureReqs* reqs, std::string_view qualifiedName) {
    reqs->entries.erase(VMFeature_ParseName(reqs->names, qualifiedName));
}

VMFeatureReqs VMFeature_ReqsUnmet(const VMFeatureReqs& reqs, const VMFeatureCaps& caps) {
    VMFeatureReqs unmet = {reqs.names};
    for (const auto& [name, req] : reqs.entries) {
        const uint64_t offered = VMFeature_CapsGet(caps, name.feature);
        if (req.op == VMFeatureReqOp::Min ? offered < req.value : offered != req.value) {
            unmet.entries.emplace(name, req);
        }
    }
    return unmet;
}

bool VMFeature_ReqsImplies(const VMFeatureReqs& reqs, const VMFeatureReqs& other) {
    return std::ranges::all_of(other.entries, [&](const auto& wanted) {
        const auto own = reqs.entries.find(wanted.first);
        return own != reqs.entries.end() && Implies(own->second, wanted.second);
    });
}

std::string VMFeature_ReqToString(const VMFeatureReq& req) {
    return std::string(kTypeNames[static_cast<size_t>(req.type)])
        .append(kOpNames[static_cast<size_t>(req.op)])
        .append(VMFeature_ValueToString(req.value));
}

void VMFeature_LogReqs(const VMFeatureReqs& reqs) {
    for (const auto& [name, req] : reqs.entries) {
        Log("VM Features Required: %s - %s\n", VMFeature_ReqNameToString(*reqs.names, name).c_str(),
            VMFeature_ReqToString(req).c_str());
    }
}

void VMFeature_ReportUnmet(const VMFeatureCaps& caps, VMFeatureName name, const VMFeatureReq& req) {
    const std::string text = VMFeature_ReqNameToString(*caps.names, name);
    const uint64_t offered = VMFeature_CapsGet(caps, name.feature);
    if (req.type == VMFeatureReqType::Bool && req.value != 0) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.featurecompat.requirement.bool.mustBeTrue)Feature '%s' was absent, but "
            "must be present.",
            text.c_str());
    } else if (req.type == VMFeatureReqType::Bool) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.featurecompat.requirement.bool.mustBeFalse)Feature '%s' was present, but "
            "must be absent.",
            text.c_str());
    } else if (req.op == VMFeatureReqOp::Min) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.featurecompat.requirement.number.minimumNotMet)Feature '%s' was %#lx, but "
            "must be at least %#lx.",
            text.c_str(), offered, req.value);
    } else {
        Msg_AppendFormatted(
            "@&!*@*@(msg.featurecompat.requirement.number.mismatch)Feature '%s' was %#lx, but must "
            "be %#lx.",
            text.c_str(), offered, req.value);
    }
}
