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
    // Waits for takes and consolidations that are under way, and begins again after one that
    // interrupts it, rather than fail.
    bool followsOthers = false;
};
// Begins when no memory is being saved in the background. LOCKED while another one is running.
void SnapshotQEV_Consolidate(const SnapshotQEVConsolidateParams& params);
// Begins the next one that waits, if it can. Also for the end of a take.
void SnapshotQEVBeginConsolidation();
// False when none is running.
bool SnapshotQEV_ConsolidateCancel();
// For a take: like a cancellation, but one that follows others begins again.
void SnapshotQEVInterruptConsolidation();

// What consolidating would take, one estimate for each directory.
SnapshotError SnapshotQEV_SpaceNeededForConsolidate(std::vector<SnapshotSpaceEstimate>* estimates);

// A CheckpointStunNotifierFn: other stuns than its own cancel a consolidation.
bool SnapshotQEV_StunNotifier(CheckpointOperation operation);

// The machine powers off: ends the consolidations that are still there.
void SnapshotQEVEndConsolidation();
