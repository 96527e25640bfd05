// The guest's performance counters ("VPMC"): whether it may have any, and how the monitor plays
// them.
#include <strings.h>

#include <algorithm>
#include <string>

#include "lib/config/configDB.h"
#include "lib/hwversion/guestOS.h"
#include "lib/log/log.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/string/str.h"
#include "lib/user/msg.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/host/ptsc.h"
#include "qev/main/telemetryQEV.h"
#include "qev/main/vm.h"
#include "vmcore/cpu/cpuid.h"
#include "vmcore/cpu/featureCompat.h"
#include "vmcore/cpu/hvCaps.h"
#include "vmcore/cpu/perfCounters.h"
#include "vmcore/cpu/perfCountersShared.h"
#include "vmcore/cpu/vcpuContext.h"
#include "vmcore/sharedArea.h"
#include "vmcore/time/timeTracker.h"

namespace {

struct {
    uint64_t host;
    uint64_t hostMasked;
    uint64_t guest;
} counters;

bool Bit(uint64_t word, int bit) { return (word >> bit & 1) != 0; }
constexpr uint64_t LowBits(uint32_t count) {
    return count >= 64 ? ~uint64_t{0} : (uint64_t{1} << count) - 1;
}
constexpr uint64_t CounterMask(uint32_t numGeneral, uint32_t numFixed) {
    return LowBits(numFixed) << 32 | LowBits(numGeneral);
}

VPMCShared& Shared() { return *SharedArea_GetPerVM<VPMCShared>("vpmcShared"); }
bool IsRestoring() { return Checkpoint_GetMode() == CHECKPOINT_MODE_RESTORING; }

// ---- The host's side ---------------------------------------------------------------------------

bool WriteTelemetry() {
    const bool enabled = ConfigDB_GetBool(false, "vpmc.enable");
    return TelemetryQEV_WriteData(
        {.name = "VPMC", .items = {{.name = "Enabled", .val = enabled ? "true" : "false"}}});
}

bool PowerOnHost() {
    const int32_t progressUs = std::max(ConfigDB_GetInt32(50, "perfctrTimer.minProgressUsec"), 0);
    const uint64_t cycles = RateConv_Convert(ptscInfo.usToTicks, static_cast<uint64_t>(progressUs));
    for (int vcpu = 0; vcpu < theCurrentVM->numVCPUs; vcpu++) {
        TimeTracker_InitClient(SharedArea_GetPerVCPU<TimeTrackerClient>(vcpu, "vpmcTTClient"),
                               Str_AsprintfOrPanic("VPMC%d", vcpu).c_str(),
                               static_cast<int64_t>(cycles), 0);
    }
    const MonPmcConfig& config = *kSharedMonPmcConfig.Get();
    const uint64_t unavailable =
        uint64_t{config.fixedUnavailable} << 32 | config.generalUnavailable;
    counters = {};
    counters.host = HV_HostEnabled() ? ~unavailable : 0;
    counters.hostMasked = FeatureCompat_MaskCounters(counters.host, FeatureCompatSet::Host);
    TelemetryQEV_RegisterCallback(WriteTelemetry);
    return true;
}
POWERON_ROW(146, "VPMC", PowerOnHost, nullptr);

// ---- The guest's side --------------------------------------------------------------------------

VPMCFreezeMode ReadFreezeMode() {
    const std::string mode = ConfigDB_GetString("hybrid", "vpmc.freezeMode").value_or("hybrid");
    if (strcasecmp(mode.c_str(), "guest") == 0) {
        Log("VPMC: events will freeze outside of guest mode.\n");
        return VPMC_FREEZE_OUTSIDE_GUEST;
    }
    if (strcasecmp(mode.c_str(), "vcpu") == 0) {
        Log("VPMC: events will freeze when VCPU switches out of context.\n");
        return VPMC_FREEZE_VCPU_SWITCHED_OUT;
    }
    if (strcasecmp(mode.c_str(), "hybrid") == 0) {
        Log("VPMC: events will use hybrid freeze.\n");
        return VPMC_FREEZE_HYBRID;
    }
    Log("Warning: \"vpmc.freezeMode\" = \"%s\" is invalid. Valid settings = \"guest\", \"vcpu\", "
        "or "
        "\"hybrid\". Defaulting to \"guest\".\n",
        mode.c_str());
    return VPMC_FREEZE_OUTSIDE_GUEST;
}

void DescribeIntel(const CPUIDSet* guest, VPMCShared* shared) {
    const CPUIDRegs features = CPUID_GetRegs(guest, 7);
    const CPUIDRegs leaf = CPUID_GetRegs(guest, 0xa);
    const bool transactions = Bit(features.ebx, 4) || Bit(features.ebx, 11);
    constexpr uint64_t kInTransaction = uint64_t{3} << 32;
    shared->selectWritable = 0x3fff7ffff & ~(transactions ? 0 : kInTransaction);
    shared->generalMask = shared->version != 0 ? LowBits(leaf.eax >> 16 & 0xff) : 0xffffffffff;
    shared->fixedMask = shared->version > 1 ? LowBits(leaf.edx >> 5 & 0xff) : 0;
    shared->counterBase = 0xc1;
    shared->selectBase = 0x186;
    if (HWVersionQEV_ConfigGetBool("vpmc.fullWidthWriteMSRs.enable")) {
        shared->capabilities = 0x2000;
        shared->fullWidthBase = 0x4c1;
    }
    if (shared->version > 1 && HWVersionQEV_ConfigGetBool("vpmc.freezeOnPMI.enable")) {
        *SharedArea_GetPerVM<uint64_t>("msrDebugCtlSupported") |= 0x1000;
    }
}

void DescribeAMD(const CPUIDSet* guest, VPMCShared* shared) {
    const uint32_t features = CPUID_GetRegs(guest, 0x80000001).ecx;
    constexpr uint64_t kHostOrGuestOnly = uint64_t{3} << 40;
    shared->selectWritable = 0x30fffd7ffff & ~(Bit(features, 2) ? 0 : kHostOrGuestOnly);
    shared->generalMask = 0xffffffffffff;
    shared->fixedMask = 0;
    shared->counterBase = 0xc0010004;
    shared->selectBase = 0xc0010000;
    shared->coreExtension = Bit(features, 23);
}

// A checkpoint may hold more than the counters do.
void TrimSavedCounters(const VPMCShared& shared) {
    const bool setASCI = shared.version > 3 && !ConfigDB_GetBool(false, "vpmc.disableASCIBit");
    for (int vcpu = 0; vcpu < theCurrentVM->numVCPUs; vcpu++) {
        VCPUContext* context = vcpuContextPtrs[vcpu];
        for (uint32_t i = 0; i < kMonPmcMaxGeneral; i++) {
            context->perfCounters[i] &= shared.generalMask;
        }
        for (uint32_t i = 0; i < kMonPmcMaxFixed; i++) {
            context->perfCounters[kMonPmcMaxGeneral + i] &= shared.fixedMask;
        }
        if (setASCI) {
            context->perfGlobalStatus |= uint64_t{1} << 60;
        }
    }
}

bool PowerOnGuest() {
    const CPUIDSet* guest = CPUID_GetGuest();
    const PMCCounterCounts counts = PMC_GetCounterCounts(guest);
    VPMCShared& shared = Shared();
    shared.numGeneral = static_cast<uint8_t>(std::min(counts.general, kMonPmcMaxGeneral));
    shared.numFixed = static_cast<uint8_t>(std::min(counts.fixed, kMonPmcMaxFixed));
    shared.version = static_cast<uint8_t>(std::min(counts.version, 4u));
    shared.present = CounterMask(shared.numGeneral, shared.numFixed);
    shared.fixedControlBits = LowBits(4 * shared.numFixed);

    if (!IsRestoring() && !VPMC_Check(ConfigDB_GetBool(false, "vpmc.enable"))) {
        return false;
    }
    shared.watchdogPMI =
        shared.available != 0 || HWVersionQEV_ConfigGetBool("perfctrTimer.watchdogPMI.enable");
    shared.freezeMode = ReadFreezeMode();
    if (guest->vendor == CPUID_VENDOR_INTEL) {
        DescribeIntel(guest, &shared);
    } else {
        DescribeAMD(guest, &shared);
    }
    TrimSavedCounters(shared);

    Log("VPMC: gen counters: num %d mask %#lx\n", shared.numGeneral, shared.generalMask);
    if (shared.version != 0) {
        Log("VPMC: fix counters: num %d mask %#lx; version %d\n", shared.numFixed, shared.fixedMask,
            shared.version);
    }
    Log("VPMC: hardware counters: %#lx\n", shared.available);
    if (shared.capabilities != 0) {
        Log("VPMC: perf capabilities: %#lx\n", shared.capabilities);
    }
    return true;
}
POWERON_ROW(159, "VPMC", PowerOnGuest, nullptr);

constexpr const char* kNoCounters =
    "@&!*@*@(msg.vpmc.nocounters)Virtualized performance counters require at least one available "
    "functioning counter.\n";

// What no choice of counters can mend.
bool CheckKinds() {
    const CPUIDSet* host = CPUID_GetHost();
    bool fits = true;
    if (const GuestOSId guestOS = GuestOS_GetId(); guestOS == GUEST_OS_WINNT) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.vpmc.winnt)Virtualized performance counters are incompatible with %s "
            "guests.\n",
            GuestOS_GetDisplayName(guestOS).c_str());
        fits = false;
    }
    if (VPMC_EventClass(host) == 0) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.vpmc.unsupported)Virtualized performance counters are not supported on "
            "the host CPU type.\n");
        fits = false;
    }
    if (host->vendor == CPUID_VENDOR_INTEL && PMC_GetCounterCounts(host).version <= 2) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.vpmc.intelver3)Virtualized performance counters require architectural "
            "performance monitoring version 3 or greater.\n");
        fits = false;
    }
    return fits;
}

}  // namespace

bool VPMC_Check(bool enabled) {
    if (!enabled) {
        return true;
    }
    const MonPmcConfig& config = *kSharedMonPmcConfig.Get();
    const uint64_t present = CounterMask(config.numGeneral, config.numFixed);
    const uint64_t available = counters.host & present;
    const uint64_t common = counters.hostMasked & present;

    VPMCShared& shared = Shared();
    if (IsRestoring()) {
        counters.guest = shared.available;
    } else {
        counters.guest = FeatureCompat_MaskCounters(counters.hostMasked, FeatureCompatSet::Guest);
        shared.available = counters.guest & shared.present;
    }

    const bool kindsFit = CheckKinds();
    if (available == 0 || common == 0) {
        if (available != 0) {
            Msg_AppendFormatted(
                "@&!*@*@(msg.vpmc.kpl)Virtualized performance counters are not supported within a "
                "KPL cluster.\n");
        } else {
            Msg_AppendFormatted(kNoCounters);
        }
        return false;
    }
    if (!kindsFit) {
        return false;
    }
    const bool sameEvents = VPMC_EventClass(CPUID_GetGuest()) == VPMC_EventClass(CPUID_GetHost());
    if (!sameEvents) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.vpmc.incompatiblecpu)The virtual CPU performance counter events are not "
            "compatible with the host CPU.\n");
    }
    if (shared.available == 0) {
        Msg_AppendFormatted(kNoCounters);
        return false;
    }
    if ((shared.available & ~common) != 0) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.vpmc.unavailcounters)A performance counter used by the guest is not "
            "available on the host CPU.\n");
        return false;
    }
    return sameEvents;
}

bool VPMC_Checkpoint(CheckpointState* state) {
    uint64_t& available = Shared().available;
    if (!IsRestoring()) {
        return Checkpoint_Uint64(state, "vpmcAvailCtrs", &available);
    }
    available = 0;  // a checkpoint without the item has none
    (void)Checkpoint_Uint64(state, "vpmcAvailCtrs", &available);
    return VPMC_Check(available != 0);
}

const uint64_t* VPMC_GetHostCounters() { return &counters.host; }
const uint64_t* VPMC_GetHostCountersMasked() { return &counters.hostMasked; }
const uint64_t* VPMC_GetGuestCounters() { return &counters.guest; }
