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
    void* data = nullptr;                                     // for both functions beside it
    // While it waits for others: false when it has been cancelled. May be null.
    bool (*isWanted)(void* data) = nullptr;
};
// Begins when the machine is free for it, and again after each operation that interrupts it. One
// that is asked for meanwhile shares the work and the outcome.
void SnapshotQEV_Consolidate(const SnapshotQEVConsolidateParams& params);

// What consolidating would take, one estimate for each directory.
SnapshotError SnapshotQEV_SpaceNeededForConsolidate(std::vector<SnapshotSpaceEstimate>* estimates);

// The machine powers off: the one that is running waits for the next machine, or its end.
void SnapshotQEVEndConsolidation();
