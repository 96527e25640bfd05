// Taking, deleting and reverting to snapshots of this process's machine.
// qev/checkpoint/snapshotQEV.h has what the layers below ask for.
//
// Main thread.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "lib/snapshot/snapshot.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/operations/operations.h"

enum SnapshotQEVTakeFlags : uint32_t {
    SNAPSHOT_QEV_DEVICE_STATE = 0x1,      // with the guest's memory and the devices
    SNAPSHOT_QEV_QUIET = 0x2,             // messages go to the log
    SNAPSHOT_QEV_QUIESCED = 0x4,          // through the guest's tools
    SNAPSHOT_QEV_FORCE_NATIVE = 0x8,      // by the storage, which this host can't
    SNAPSHOT_QEV_SAVE_ALLOC_MAPS = 0x10,  // with what the guest's tools know of free space
    SNAPSHOT_QEV_TRY_NATIVE = 0x20,       // where the storage can; here the others are taken
    SNAPSHOT_QEV_LAZY = 0x40,             // memory is saved while the guest runs again
};

// `uid` is 0 when there is no snapshot. Called exactly once, possibly before the take returns.
using SnapshotQEVDoneFn = void (*)(void* data, SnapshotError error, int32_t uid);

struct SnapshotQEVTakeParams {
    SnapshotInfo info;
    uint32_t flags = 0;
    CheckpointProgressFn progress = nullptr;  // false cancels; may be null
    void* progressData = nullptr;
    SnapshotQEVDoneFn done = nullptr;
    // For a lazy take: the guest runs again. May be null.
    void (*started)(void* data, int32_t uid) = nullptr;
    // While the take waits for others: false when its client has gone. May be null.
    bool (*isWanted)(void* data) = nullptr;
    void* data = nullptr;              // for all three
    std::vector<uint8_t> quiesceData;  // with SNAPSHOT_QEV_QUIESCED
};
// The messages of a failure are pending when `done` runs.
void SnapshotQEV_TakeSnapshot(SnapshotQEVTakeParams params);

// The progress function of the take with this `data` cancels from now on. It isn't called while the
// take waits for the guest, which this ends.
void SnapshotQEV_CancelTake(const void* data);

SnapshotError SnapshotQEV_Delete(std::span<const int32_t> uids, SnapshotChildren children);

// The machine is powered off.
SnapshotError SnapshotQEVRevertToSnapshot(int32_t uid);
// Until then this is set aside. From Snapshot_IsRevertAllowed.
void SnapshotQEV_KeepRoomForRevert(SnapshotRoom room);

SnapshotError SnapshotQEV_PushMRU(int32_t uid, int32_t maxItems);
SnapshotError SnapshotQEV_SetInfo(int32_t uid, const SnapshotInfo& info,
                                  const std::optional<std::vector<int32_t>>& tiers);

// The error of an operation on snapshots that has ended in that way. The thread's pending messages
// then tell the reason.
SnapshotError SnapshotQEVExplainEnd(OperationEnd why);

// Tells the storage that a snapshot operation begins or ends. A failure is only logged.
void SnapshotQEVPlatformHint(bool begin);

SnapshotMachine SnapshotQEV_GetMachine();

// Shows clients of the tree database the snapshots as they are.
void SnapshotQEVPublishTree();
// The same, and tells all clients that the snapshots have changed.
void SnapshotQEVReportChanged();

// The machine powers off: ends the takes that wait for it to stop, or for its guest.
void SnapshotQEVEndTakes();
