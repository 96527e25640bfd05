// Model-specific registers of the host's processors.
#include "vmcore/cpu/msr.h"

#include <algorithm>
#include <vector>

#include "lib/moduleTable/moduleRows.h"
#include "lib/productState/productState.h"
#include "lib/user/msg.h"
#include "lib/vmfeature/vmFeatureSources.h"
#include "qev/main/host/vmmonUser.h"
#include "vmcore/cpu/cpuid.h"
#include "vmcore/cpu/featureCompat.h"

namespace {

// Fixes which processor each index means. Later answers are sorted to match, so values of
// different registers can be compared by index.
std::vector<uint64_t> identities;  // of the processors, in the order of the first answer
MSRCache hostMSRs = MSRCache_Create(1, VMFeature_GetMSRList());
MSRCache kplMSRs = hostMSRs;

// The single 0 lets callers fold the result without a check for failure: both the AND and the
// minimum of it are 0.
std::vector<uint64_t> ReadAll(uint32_t msr) {  // one 0 when it can't be read
    std::vector<uint64_t> values(static_cast<size_t>(CPUID_NumHostCPUs()));
    return MSR_ReadAllCPUs(msr, values) ? values : std::vector<uint64_t>{0};
}

bool MSR_Init() {
    // This reads through MSR_ReadAllCPUs, so the order of the processors is settled by the first
    // register that succeeds here.
    hostMSRs = VMFeature_ReadHostMSRs(static_cast<size_t>(CPUID_NumHostCPUs()), MSR_ReadAllCPUs);
    // The question is asked only when the VT-x registers differ. Any answer but Ok makes the start
    // of the module fail.
    if (!MSRCache_VMXConsistent(&hostMSRs, 0) &&
        Msg_Hint(MsgHintType::OkCancel,
                 "@&!*@*@(msg.msr.VTmismatch)%s has detected that your host system contains a mix "
                 "of processors with incompatible VT-x feature sets. Click %s to cancel or %s to "
                 "continue without using VT-x.",
                 ProductState_GetName(), Msg_LocalizeButtonLabel(Msg_OKCancelButtons[1]).c_str(),
                 Msg_LocalizeButtonLabel(Msg_OKCancelButtons[0]).c_str()) != MsgHintAnswer::Ok) {
        return false;
    }
    // The fix and the masks are applied to a copy, so that MSR_GetHostCache keeps the values
    // without them.
    kplMSRs = hostMSRs;
    VMFeature_MSRFixRSBA(&kplMSRs, CPUID_GetHost());
    VMFeature_MSRApplyMasks(&kplMSRs, FeatureCompat_GetKPLMasks(), VMFeatureVT::With);
    return true;
}

void MSR_Exit() {
    // Forgetting the order lets the next start adopt a new one from its own first answer.
    identities.clear();
    hostMSRs = kplMSRs = MSRCache_Create(1, VMFeature_GetMSRList());
}
INIT_ROW(19, "MSR", MSR_Init, MSR_Exit);

}  // namespace

const MSRCache* MSR_GetHostCache() { return &hostMSRs; }
uint64_t MSR_GetHost(uint32_t msr) { return MSRCache_Get(MSR_GetHostCache(), msr, 0); }
const MSRCache* MSR_GetKPLMSRs() { return &kplMSRs; }

bool MSR_GetOnAllCPUs(MSRQuery* query) {
    const auto count = static_cast<size_t>(CPUID_NumHostCPUs());
    // A processor count that differs from the expected one is a failure, which also keeps the copy
    // below within the answer.
    if (!VMMon_GetAllMSRs(query) || query->numCPUs != count) {
        return false;
    }
    // The query is both source and target of the sorting. Without this copy, an entry could be
    // overwritten before it is looked for.
    const std::vector<MSRQuery::CPU> answers(query->cpus, query->cpus + count);
    while (identities.size() < count) {
        identities.push_back(uint64_t{answers[identities.size()].identity});
    }
    for (size_t cpu = 0; cpu < count; cpu++) {
        // If the first answer had identities 7, 9 and this one comes as 9, 7, index 0 looks for 7
        // and takes the second entry.
        const auto answer = std::ranges::find_if(
            answers, [&](const MSRQuery::CPU& entry) { return entry.identity == identities[cpu]; });
        if (answer == answers.end()) {
            // Entries before this index are already replaced, so the query is of no use to the
            // caller after a failure.
            return false;
        }
        query->cpus[cpu] = *answer;
    }
    return true;
}

bool MSR_ReadAllCPUs(uint32_t msr, std::span<uint64_t> values) {
    // The processors' entries follow the header in one block, so the buffer has to be sized for
    // both.
    std::vector<std::byte> bytes(sizeof(MSRQuery) + values.size() * sizeof(MSRQuery::CPU));
    auto* query = reinterpret_cast<MSRQuery*>(bytes.data());
    query->msr = msr;
    query->numCPUs = static_cast<uint32_t>(values.size());
    // The room must match the number of processors exactly. On failure `values` stays as it was.
    if (std::ssize(values) != CPUID_NumHostCPUs() || !MSR_GetOnAllCPUs(query)) {
        return false;
    }
    for (size_t cpu = 0; cpu < values.size(); cpu++) {
        values[cpu] = query->cpus[cpu].value;
    }
    return true;
}

uint64_t MSR_GetCommonBits(uint32_t msr) {
    // Starting with all bits set makes the first value pass unchanged: 0b110 and 0b011 then leave
    // 0b010.
    uint64_t common = UINT64_MAX;
    for (const uint64_t value : ReadAll(msr)) {
        common &= value;
    }
    return common;
}

uint64_t CPUID_GetMinMicrocode() {
    // Read once, at the first call, and kept for the life of the process. A failed read is kept as
    // 0 as well.
    static const uint64_t lowest = std::ranges::min(ReadAll(kMSRMicrocode));
    return lowest;
}

bool CPUID_HostHasCPUIDFaulting() {
    return (MSR_GetHost(kMSRPlatformInfo) & kPlatformInfoCPUIDFaulting) != 0;
}
