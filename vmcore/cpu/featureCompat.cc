// The feature masks of the host and of the machine, and the check of what the guest needs.
#include "vmcore/cpu/featureCompat.h"

#include "lib/config/cfgView.h"
#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/user/msg.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/device/device.h"
#include "vmcore/cpu/guestCpuid.h"
#include "vmcore/cpu/msr.h"
#include "vmcore/cpu/perfCounters.h"
#include "vmcore/cpu/winVbs.h"
#include "zorad/modules/FeatureCompat.h"

namespace {

VMFeatureMasks kplMasks;

struct {
    VMFeatureMasks masks;
    VMFeatureReqs reqs = {};
    bool declinedVHV = false;
} machine;

VMFeatureMasks ReadMasks(const char* prefix, const char* title, uint32_t version) {
    VMFeatureMasks masks = VMFeature_ReadMasks(ConfigDB_GetCfgView(), prefix, version);
    if (masks.entries.empty()) {
        Log("FeatureCompat: No %s masks.\n", title);
    } else {
        Log("FeatureCompat: %s masks:\n", title);
        VMFeature_LogMasks(masks);
    }
    return masks;
}

// The machine's file isn't loaded yet: these come from the host's configuration.
bool FeatureCompat_Init() {
    kplMasks = ReadMasks(vmFeatureKPLPrefix, "KPL", UINT32_MAX);
    return true;
}
void FeatureCompat_Exit() { kplMasks = {}; }
INIT_ROW(17, "FeatureCompat", FeatureCompat_Init, FeatureCompat_Exit);

// ---- The device --------------------------------------------------------------------------------

// The items are for those who choose a host for the checkpoint. A restore leaves them unread, and
// works the requirements out from the guest that it has brought.
int32_t FeatureCompat_Checkpoint(CheckpointState* state, void*) {
    if (!Checkpoint_IsSaving()) {
        return CHECKPOINT_DONE;
    }
    for (int i = 0; auto [name, req] : machine.reqs.entries) {
        std::optional feature = VMFeature_ReqNameToString(*machine.reqs.names, name);
        auto operation = static_cast<uint8_t>(req.op);
        auto type = static_cast<uint8_t>(req.type);
        Checkpoint_String(state, {"feature", i}, &feature);
        Checkpoint_Uint8(state, {"operation", i}, &operation);
        Checkpoint_Uint64(state, {"val", i}, &req.value);
        Checkpoint_Uint8(state, {"type", i}, &type);
        i++;
    }
    return CHECKPOINT_DONE;
}

void FeatureCompat_PowerOff(Device* device) {
    machine = {};
    Device_DefaultPowerOff(device);
}

constexpr DeviceOps kDeviceOps = {.powerOff = FeatureCompat_PowerOff};
constexpr CheckpointGroupOps kCheckpointOps = {
    .checkpoint = FeatureCompat_Checkpoint,
    .saveNeeded = Checkpoint_SaveNotNeeded,
};

bool FeatureCompat_PowerOn() {
    machine.masks = ReadMasks(vmFeatureVMPrefix, "VM", CPUID_GetHWVersion());
    auto* const device = new Device("FeatureCompat", &kDeviceOps);
    device->lock = Device_GetDefaultLock();
    device->checkpointOps = &kCheckpointOps;
    device->zoradClass = FeatureCompat_GetZoradClass();
    Device_Register(device);
    return true;
}
POWERON_ROW(74, "FeatureCompat", FeatureCompat_PowerOn, nullptr);

// ---- The check ---------------------------------------------------------------------------------

VMFeatureCaps CapsOf(const VMFeatureState& state) {
    VMFeatureCaps caps = {FeatureCompat_GetNames()};
    VMFeature_GetCaps(state, &caps);
    return caps;
}

void FeatureCompat_AddMaskAndGuestReqs(VMFeatureReqs* reqs) {
    if (FeatureCompat_Enabled()) {
        VMFeature_AddMaskAndGuestReqs(ConfigDB_GetCfgView(), reqs, GuestOS_GetId(), machine.masks);
    }
}

VMFeatureReqs GetGuestReqs() {
    VMFeatureReqs reqs = {FeatureCompat_GetNames()};
    VMFeature_GetReqs({CPUID_GetGuest(), MSR_GetGuestMSRs(), *VPMC_GetGuestCounters()},
                      CPUID_GetHWVersion(), &reqs);
    if (WinVBS_SimMBXPermitted()) {
        VMFeature_ReqsRemove(&reqs, "vt.mbx");
    }
    FeatureCompat_AddMaskAndGuestReqs(&reqs);
    if (machine.declinedVHV) {
        VMFeature_ReqsRemove(&reqs, "hv.capable");
    }
    return reqs;
}

// The host's masks may only take away.
bool CheckKPLMasks(const VMFeatureCaps& masked) {
    const VMFeatureCaps host =
        CapsOf({CPUID_GetHost(), MSR_GetHostCache(), *VPMC_GetHostCounters()});
    VMFeatureCaps excess = {host.names};
    VMFeature_CapsCheckSubset(host, masked, &excess);
    for (const auto& [feature, value] : excess.values) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.featurecompat.invalidmask)The virtual machine feature mask incorrectly "
            "requires '%s' = '%s'.",
            VMFeature_CapNameToString(excess, feature), VMFeature_ValueToString(value).c_str());
    }
    return excess.values.empty();
}

bool CheckRequirements(const VMFeatureCaps& caps) {
    const VMFeatureReqs unmet = VMFeature_ReqsUnmet(machine.reqs, caps);
    if (!FeatureCompat_Enabled() || unmet.entries.empty()) {
        return true;
    }
    Log("FeatureCompat: Failed Requirements:\n");
    VMFeature_LogReqs(unmet);
    for (const auto& [name, req] : unmet.entries) {
        VMFeature_ReportUnmet(caps, name, req);
    }
    return false;
}

std::vector<FeatureCompatFields::FeatureCompatMask> ToPairs(const VMFeatureMasks& masks) {
    std::vector<FeatureCompatFields::FeatureCompatMask> pairs;
    for (const auto& [name, mask] : masks.entries) {
        pairs.push_back({std::string(name), VMFeature_MaskToString(mask)});
    }
    return pairs;
}

std::vector<FeatureCompatFields::FeatureCompatRequirement> ToPairs(const VMFeatureReqs& reqs) {
    std::vector<FeatureCompatFields::FeatureCompatRequirement> pairs;
    for (const auto& [name, req] : reqs.entries) {
        pairs.push_back({VMFeature_ReqNameToString(*reqs.names, name), VMFeature_ReqToString(req)});
    }
    return pairs;
}

void FieldsGet(Device*, FeatureCompatFields* fields) {
    VMFeatureReqs cold = {FeatureCompat_GetNames()};
    FeatureCompat_AddMaskAndGuestReqs(&cold);
    *fields = {.masks = ToPairs(machine.masks),
               .kplMasks = ToPairs(kplMasks),
               .coldMigrateReqs = ToPairs(cold),          // of a copy that is powered off
               .hotMigrateReqs = ToPairs(machine.reqs)};  // of the running machine
}

bool FeatureCompatLate_PowerOn() {
    const VMFeatureCaps caps =
        CapsOf({CPUID_GetHostForVM(), MSR_GetKPLMSRs(), *VPMC_GetHostCountersMasked()});
    machine.reqs = GetGuestReqs();
    const bool masksFit = CheckKPLMasks(caps);
    Log("FeatureCompat: Capabilities:\n");
    VMFeature_LogCaps(caps);
    Log("FeatureCompat: Requirements:\n");
    VMFeature_LogReqs(machine.reqs);
    const bool guestFits = CheckRequirements(caps);
    FeatureCompat_Publish();
    return masksFit && guestFits;
}
POWERON_ROW(163, "FeatureCompatLate", FeatureCompatLate_PowerOn, nullptr);

}  // namespace

const ZoradVTable_FeatureCompat _zoradvtable_FeatureCompat = {.fieldsGet = FieldsGet};

bool FeatureCompat_Enabled() { return HWVersionQEV_ConfigGetBool("featureCompat.enable"); }

VMFeatNames* FeatureCompat_GetNames() {
    static VMFeatNames names;
    return &names;
}

const VMFeatureMasks& FeatureCompat_GetKPLMasks() { return kplMasks; }
const VMFeatureMasks& FeatureCompat_GetVMMasks() { return machine.masks; }

void FeatureCompat_DeclineVHV() { machine.declinedVHV = true; }

uint64_t FeatureCompat_MaskCounters(uint64_t counters, FeatureCompatSet set) {
    return VMFeature_VPMCApplyMasks(counters,
                                    set == FeatureCompatSet::Host ? kplMasks : machine.masks);
}
