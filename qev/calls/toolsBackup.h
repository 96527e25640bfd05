// Bringing the guest's applications and file systems to rest for a snapshot, through the guest's
// tools. For the layers below, which can't include the owner's own header. Main thread.
#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "lib/snapshot/snapshotError.h"
#include "qev/checkpoint/checkpoint.h"

// `commitLater`: the guest still writes to the snapshot's disks, which is committed in the end.
using ToolsBackupDoneFn = void (*)(void* data, bool commitLater, SnapshotError error);

// Each call answers its own `done` once, possibly before it returns. One operation runs at a time.
// After a start that has succeeded comes ToolsBackup_EndQuiesce, whatever the guest does meanwhile.
//
// The specification is the client's, little-endian; values and flags are for the guest alone:
//
//     offset  size  field
//     0       4     kind: 1 by a plain command, 2 with options, 3 with the last four fields too
//     8       4     time-out in seconds
//     16      8     two values
//     24      2     two flags
void ToolsBackup_StartSnapshotQuiesce(ToolsBackupDoneFn done, void* data,
                                      CheckpointProgressFn progress, void* progressData,
                                      std::span<const uint8_t> specification);
// Only the file systems, for one disk ("scsi0:1").
void ToolsBackup_QuiesceFileSystem(ToolsBackupDoneFn done, void* data, const std::string& disk);
// The snapshot has been taken, or has failed. When the guest has lost its rest since, `done` gets
// SNAPSHOT_E_QUIESCINGERROR.
void ToolsBackup_EndQuiesce(int32_t uid, SnapshotError error, ToolsBackupDoneFn done, void* data);
// Whoever waits for one of these answers, gets SNAPSHOT_E_CANCELLED as soon as the guest is told,
// or after some seconds. Not for a quiesce without a snapshot.
void ToolsBackup_Cancel();
// It is complete. Where no guest waits for that, `done` gets the error back at once.
void ToolsBackup_SnapshotCompleted(int32_t uid, SnapshotError error, ToolsBackupDoneFn done,
                                   void* data);
