// Rolling tiers: how many automatic snapshots are kept, and how often they are taken.
//
// The tiers are in the machine's configuration ("snapshot.numRollingTiers", "rollingTierN.uid" and
// so on), and the snapshot database knows which snapshots each holds. A snapshot that no tier holds
// any more is deleted. Main thread.
#pragma once

#include <span>
#include <vector>

#include "lib/snapshot/snapshot.h"

struct SnapshotTier {
    int32_t uid = 0;
    int32_t intervalS = 0;         // between its snapshots
    int32_t timeSinceLastS = 0;    // when the machine was powered off
    int32_t maximum = 0;           // snapshots that it keeps; 0: all
    int32_t baseTier = 0;          // whose snapshots it counts instead; 0: none
    int32_t baseTierInterval = 0;  // how many of those make one of its own
    bool live = false;
    SnapshotInfo info;  // of its snapshots
};
SnapshotError Snapshot_ListRollingTiers(const SnapshotMachine& machine,
                                        std::vector<SnapshotTier>* tiers);

SnapshotError Snapshot_AddSnapshotToTier(const SnapshotMachine& machine, int32_t uid, int32_t tier);
// Takes the oldest snapshots beyond the tier's maximum off it. `*deleted` of them are gone.
SnapshotError Snapshot_CleanUpTier(const SnapshotMachine& machine, const SnapshotTier& tier,
                                   int32_t* deleted);
// Takes all of them off.
SnapshotError Snapshot_KillTier(const SnapshotMachine& machine, int32_t tier, int32_t* deleted);

// Records how far the tiers are.
struct SnapshotTierTime {
    int32_t uid;
    int32_t sinceLastS;
    int32_t baseTierSnapshotCount;
};
SnapshotError Snapshot_TimeStampTiers(const SnapshotMachine& machine,
                                      std::span<const SnapshotTierTime> times);
