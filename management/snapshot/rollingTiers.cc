// Rolling snapshots: when a tier is due, and what follows a take.
//
// A timer looks every minute. At most one take or consolidation is under way: its end sets the
// timer again.
#include "management/snapshot/rollingTiers.h"

#include <algorithm>
#include <list>
#include <memory>

#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/misc/timeUtil.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "lib/poll/poll.h"
#include "lib/user/msg.h"
#include "management/automation/powerCommands.h"
#include "management/snapshot/consolidate.h"
#include "management/snapshot/take.h"
#include "qev/calls/screen.h"
#include "qev/calls/tools.h"
#include "qev/checkpoint/save.h"
#include "qev/main/device/device.h"
#include "qev/main/powerCycle.h"
#include "qev/vmdb/statistics.h"

namespace {

constexpr int64_t kSecondUs = 1'000'000;
constexpr int64_t kCheckIntervalUs = 60 * kSecondUs;

struct Tier : SnapshotTier {
    int32_t baseTierCount = 0;  // snapshots of the base tier since its own last one
    int64_t lastTakeUs = 0;

    int64_t IntervalUs() const { return intervalS * kSecondUs; }
};

struct State {
    std::list<Tier> tiers;             // the newest first
    int32_t pendingConsolidation = 0;  // snapshots that were deleted since the last one
    int64_t minIdleUs = 0;
    bool saveAllocMaps = true;
    bool running = false;    // between power-on and power-off
    bool active = false;     // a tier is live
    bool suspended = false;  // the last take has failed
};
State state;

void Check(void*);

int64_t NowUs() { return static_cast<int64_t>(Hostinfo_MonotonicTimeNS() / 1000); }

// A tier that counts can only count snapshots that its base tier takes, of which one falls into at
// least a second.
int32_t CountFromTime(const SnapshotTier& tier, int64_t sinceLastS) {
    if (tier.baseTier == 0 || tier.baseTierInterval <= 0 ||
        tier.intervalS < tier.baseTierInterval) {
        return 0;
    }
    return static_cast<int32_t>(sinceLastS / (tier.intervalS / tier.baseTierInterval));
}

void PublishNextTake() {
    std::optional<int64_t> nextUs;
    for (const Tier& tier : state.tiers) {
        if (tier.live && tier.baseTier == 0) {
            const int64_t dueUs = tier.lastTakeUs + tier.IntervalUs();
            nextUs = std::min(nextUs.value_or(dueUs), dueUs);
        }
    }
    int64_t published = INT64_MAX;
    if (nextUs) {
        const int64_t waitS = std::max<int64_t>(*nextUs - NowUs(), 0) / kSecondUs;
        published = (waitS + TimeUtil_GetTimeOfDay().seconds) * kSecondUs;
    }
    QEVVmdb_RecordNextRollingTake(published);
}

void Schedule() {
    if (!state.active || !state.running) {
        return;
    }
    if (PowerCycle_IsStarting() || PowerCycle_IsRunning()) {
        Poll_CallbackRemoveRTime(Check, nullptr, false);
        VERIFY(Poll_CallbackRTime(Check, nullptr, kCheckIntervalUs, false, nullptr) == PollSuccess);
    }
    PublishNextTake();
}

void UpdateActive() {
    state.active = std::ranges::any_of(state.tiers, [](const Tier& tier) { return tier.live; });
}

// ---- Taking ------------------------------------------------------------------------------------

void AddToTiers(int32_t uid, const std::vector<int32_t>& tierUids) {
    constexpr char kName[] = "SnapshotQEVRollingSnapshotCB";
    const SnapshotMachine machine = SnapshotQEV_GetMachine();
    for (const int32_t tierUid : tierUids) {
        const auto tier = std::ranges::find(state.tiers, tierUid, &Tier::uid);
        SnapshotError error = Snapshot_AddSnapshotToTier(machine, uid, tierUid);
        if (error.Failed()) {
            Log("%s: Failed to add snapshot %d to tier %d: %s (%d)\n", kName, uid, tierUid,
                Snapshot_Err2String(error), error.type);
            return;
        }
        Log("%s: Added snapshot %d to tier %d\n", kName, uid, tierUid);
        int32_t deleted = 0;
        if (tier != state.tiers.end()) {
            error = Snapshot_CleanUpTier(machine, *tier, &deleted);
        }
        state.pendingConsolidation += deleted;
        if (error.Failed()) {
            Log("%s: Failed to cleanup tier %d: %s (%d)\n", kName, tierUid,
                Snapshot_Err2String(error), error.type);
            return;
        }
        SnapshotQEVReportChanged();
    }
}

void Taken(void* data, SnapshotError error, int32_t uid) {
    const std::unique_ptr<std::vector<int32_t>> tierUids(static_cast<std::vector<int32_t>*>(data));
    if (error.Failed()) {
        Msg_Reset(true);
        if (!std::exchange(state.suspended, true)) {
            Msg_AppendAndPost(MsgSeverity::Info,
                              "@&!*@*@(msg.snapshotQEV.varnhold.justFailed)Varnhold snapshots are "
                              "suspended: %s.\n",
                              Snapshot_Err2String(error));
        }
        Log("%s: Failed to take snapshot %d: %s (%d)\n", "SnapshotQEVRollingSnapshotCB", uid,
            Snapshot_Err2String(error), error.type);
    } else {
        if (std::exchange(state.suspended, false)) {
            Msg_AppendAndPost(MsgSeverity::Info,
                              "@&!*@*@(msg.snapshotQEV.varnhold.backWorking)Varnhold snapshots "
                              "were resumed.\n");
        }
        AddToTiers(uid, *tierUids);
    }
    Schedule();
}

// False when no tier is due.
bool TakeDueTiers() {
    const int64_t nowUs = NowUs();
    const int64_t stampUs = nowUs / kSecondUs * kSecondUs;
    auto due = std::make_unique<std::vector<int32_t>>();
    SnapshotInfo info;
    for (Tier& tier : state.tiers) {
        if (tier.live && tier.baseTier == 0 && tier.lastTakeUs + tier.IntervalUs() < nowUs) {
            due->push_back(tier.uid);
            const int32_t flags = info.clientFlags | tier.info.clientFlags;
            info = tier.info;
            info.clientFlags = flags;
            tier.lastTakeUs = stampUs;
        }
    }
    for (Tier& tier : state.tiers) {
        const bool counts =
            tier.live && tier.baseTier != 0 && std::ranges::find(*due, tier.baseTier) != due->end();
        if (counts && ++tier.baseTierCount >= tier.baseTierInterval) {
            due->push_back(tier.uid);
            info.clientFlags |= tier.info.clientFlags;
            tier.baseTierCount = 0;
            tier.lastTakeUs = stampUs;
        }
    }
    if (due->empty()) {
        return false;
    }
    const bool askTools =
        state.saveAllocMaps && Tools_GetRunningStatus() != 0 && !VMAutomation_IsPaused();
    SnapshotQEV_TakeSnapshot({
        .info = info,
        .flags = SNAPSHOT_QEV_DEVICE_STATE | SNAPSHOT_QEV_QUIET | SNAPSHOT_QEV_LAZY |
                 (askTools ? uint32_t{SNAPSHOT_QEV_SAVE_ALLOC_MAPS} : 0),
        .done = Taken,
        .data = due.release(),
    });
    return true;
}

void Consolidated(void*, SnapshotError error) {
    if (error.Failed()) {
        Log("%s: Failed to consolidate snapshots: %s (%d)\n", "SnapshotQEVRollingConsolidateCB",
            Snapshot_Err2String(error), error.type);
        Msg_Reset(true);
    } else {
        state.pendingConsolidation = 0;
    }
    Schedule();
}

void Check(void*) {
    if (!Checkpoint_IsLazySaving() && state.pendingConsolidation > 0) {
        return SnapshotQEV_Consolidate({.done = Consolidated});
    }
    const bool idle = !Checkpoint_IsLazySaving() && Checkpoint_GetMode() == CHECKPOINT_MODE_IDLE &&
                      NowUs() - MKS_GetLastInputTime() >= state.minIdleUs;
    if (!idle || !TakeDueTiers()) {
        Schedule();
    }
}

// ---- The power cycle ---------------------------------------------------------------------------

bool SnapshotQEV_RollingPowerOn() {
    state = {
        .minIdleUs = ConfigDB_GetInt32(120, "snapshot.minIdleTime") * kSecondUs,
        .saveAllocMaps = ConfigDB_GetBool(true, "snapshot.rollingTiers.saveAllocMap"),
        .running = true,
    };
    std::vector<SnapshotTier> descriptors;
    const SnapshotError error = Snapshot_ListRollingTiers(SnapshotQEV_GetMachine(), &descriptors);
    if (error.Failed()) {
        Log("%s: Failed to initialize rolling snapshots %s (%d)\n", __func__,
            Snapshot_Err2String(error), error.type);
        return true;
    }
    for (const SnapshotTier& descriptor : descriptors) {
        state.tiers.push_front({descriptor, CountFromTime(descriptor, descriptor.timeSinceLastS),
                                NowUs() - descriptor.timeSinceLastS * kSecondUs});
    }
    UpdateActive();
    Schedule();
    return true;
}

void SnapshotQEV_RollingPowerOff(Device*) {
    Poll_CallbackRemoveRTime(Check, nullptr, false);
    std::vector<SnapshotTierTime> times;
    for (const Tier& tier : state.tiers) {
        times.push_back({tier.uid, static_cast<int32_t>((NowUs() - tier.lastTakeUs) / kSecondUs),
                         tier.baseTierCount});
    }
    state = {};
    if (times.empty() || ConfigDB_GetBool(false, "config.readOnly")) {
        return;
    }
    const SnapshotError error = Snapshot_TimeStampTiers(SnapshotQEV_GetMachine(), times);
    if (error.Failed()) {
        Log("%s: Failed to timestamp rolling tiers at power off: %s (%d)\n", __func__,
            Snapshot_Err2String(error), error.type);
    }
}

void ChangeTier(Tier* tier, const SnapshotTier& descriptor) {
    const int64_t sinceLastS = (NowUs() - tier->lastTakeUs) / kSecondUs;
    tier->baseTierCount =
        descriptor.baseTier == tier->baseTier ? CountFromTime(descriptor, sinceLastS) : 0;
    static_cast<SnapshotTier&>(*tier) = descriptor;
    int32_t deleted;
    const SnapshotError error =
        Snapshot_CleanUpTier(SnapshotQEV_GetMachine(), descriptor, &deleted);
    state.pendingConsolidation += deleted;
    if (error.Failed()) {
        Log("%s: Failed to clean up tier %d: %s (%d)\n", "SnapshotQEV_ChangeRollingTiers",
            descriptor.uid, Snapshot_Err2String(error), error.type);
    }
}

}  // namespace

void SnapshotQEV_ChangeRollingTiers(std::span<const SnapshotTier> descriptors) {
    if (!state.running) {
        return;
    }
    std::erase_if(state.tiers, [&](const Tier& tier) {
        if (std::ranges::find(descriptors, tier.uid, &SnapshotTier::uid) != descriptors.end()) {
            return false;
        }
        int32_t deleted;
        const SnapshotError error = Snapshot_KillTier(SnapshotQEV_GetMachine(), tier.uid, &deleted);
        state.pendingConsolidation += deleted;
        if (error.Failed()) {
            Log("%s: Failed to remove all snapshots from tier %d: %s (%d)\n",
                "SnapshotQEV_ChangeRollingTiers", tier.uid, Snapshot_Err2String(error), error.type);
        }
        return true;
    });
    for (const SnapshotTier& descriptor : descriptors) {
        const auto tier = std::ranges::find(state.tiers, descriptor.uid, &Tier::uid);
        if (tier == state.tiers.end()) {
            state.tiers.push_front({descriptor, 0, NowUs()});
        } else {
            ChangeTier(&*tier, descriptor);
        }
    }
    const bool wasActive = state.active;
    UpdateActive();
    if (!state.active) {
        return;
    }
    wasActive ? PublishNextTake() : Schedule();
}

POWERON_ROW(72, "RollingSnapshot", SnapshotQEV_RollingPowerOn, SnapshotQEV_RollingPowerOff);
