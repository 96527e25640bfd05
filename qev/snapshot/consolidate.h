// Combining the disk links that no snapshot needs any more, while the machine runs.
//
// qev/checkpoint/snapshotQEV.h has what the layers below ask for. Main thread.
#pragma once

#include <vector>

#include "lib/snapshot/consolidation.h"
#include "qev/checkpoint/checkpoint.h"

struct SnapshotQEVConsolidateParams {
    CheckpointProgressFn progress = nullptr;  // false cancels; may be null
    void* progressData = nullptr;
    void (*done)(void* data, SnapshotError error) = nullptr;  // exactly once
    void* data = nullptr;
};
void SnapshotQEV_Consolidate(const SnapshotQEVConsolidateParams& params);
// False when none is running.
bool SnapshotQEV_ConsolidateCancel();

// What consolidating would take, one estimate for each directory.
SnapshotError SnapshotQEV_SpaceNeededForConsolidate(std::vector<SnapshotSpaceEstimate>* estimates);

// A CheckpointStunNotifierFn: other stuns than its own cancel a consolidation.
bool SnapshotQEV_StunNotifier(CheckpointOperation operation);

// The machine powers off: ends a consolidation that is still there.
void SnapshotQEVEndConsolidation();
