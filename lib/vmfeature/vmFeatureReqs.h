// Requirements: what a machine needs of each feature, on whichever host it runs.
//
// A requirement is written "Bool:Min:1" or "Num:Match:0x30"; "Num:" may be left out.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>

#include "lib/vmfeature/vmFeatureCaps.h"
#include "lib/vmfeature/vmFeatureNames.h"

// The numbers are stored in checkpoints.
enum class VMFeatureReqType : uint8_t { Bool = 0, Num = 1 };  // only matters for texts
enum class VMFeatureReqOp : uint8_t { Match = 0, Min = 1 };

struct VMFeatureReq {
    VMFeatureReqType type;
    VMFeatureReqOp op;
    uint64_t value;

    bool operator==(const VMFeatureReq&) const = default;
};
inline constexpr VMFeatureReq kVMFeaturePresent = {VMFeatureReqType::Bool, VMFeatureReqOp::Min, 1};

struct VMFeatureReqs {
    VMFeatNames* names;
    std::map<VMFeatureName, VMFeatureReq> entries = {};

    bool operator==(const VMFeatureReqs&) const = default;
};

// Of two requirements with one name the stricter stays. One that contradicts the present one is
// recorded by VMFeature_ReqsAddBad.
void VMFeature_ReqsAdd(VMFeatureReqs* reqs, VMFeatureName name, const VMFeatureReq& req);
void VMFeature_ReqsAddNamed(VMFeatureReqs* reqs, std::string_view qualifiedName,
                            const VMFeatureReq& req);
// Makes the set unsatisfiable, by requiring the feature "BAD_REQUIREMENT:" + name.
void VMFeature_ReqsAddBad(VMFeatureReqs* reqs, VMFeatureName name, const VMFeatureReq& req);
// Adds a requirement from its string form. False, after VMFeature_ReqsAddBad, for another text.
bool VMFeature_ReqsParse(VMFeatureReqs* reqs, std::string_view qualifiedName,
                         std::string_view text);
void VMFeature_ReqsRemove(VMFeatureReqs* reqs, std::string_view qualifiedName);

// Those that the capabilities don't meet. Qualifiers play no part in that.
VMFeatureReqs VMFeature_ReqsUnmet(const VMFeatureReqs& reqs, const VMFeatureCaps& caps);
inline bool VMFeature_ReqsSatisfied(const VMFeatureReqs& reqs, const VMFeatureCaps& caps) {
    return VMFeature_ReqsUnmet(reqs, caps).entries.empty();
}
// Whatever meets `reqs` meets `other`.
bool VMFeature_ReqsImplies(const VMFeatureReqs& reqs, const VMFeatureReqs& other);

std::string VMFeature_ReqToString(const VMFeatureReq& req);
void VMFeature_LogReqs(const VMFeatureReqs& reqs);
// Appends to the thread's pending messages that the capabilities don't meet the requirement.
void VMFeature_ReportUnmet(const VMFeatureCaps& caps, VMFeatureName name, const VMFeatureReq& req);
