// Bringing the guest's applications and file systems to rest for a snapshot, through the guest's
// tools. For the layers below, which can't include the owner's own header. Main thread.
#pragma once

#include <cstdint>
#include <span>

#include "lib/snapshot/snapshotError.h"
#include "qev/checkpoint/checkpoint.h"

// `commitLater`: the guest still writes to the snapshot's disks, which is committed in the end.
using ToolsBackupDoneFn = void (*)(void* data, bool commitLater, SnapshotError error);

// The specification is the client's, as the tools define it.
void ToolsBackup_StartSnapshotQuiesce(ToolsBackupDoneFn done, void* data,
                                      CheckpointProgressFn progress, void* progressData,
                                      std::span<const uint8_t> specification);
void ToolsBackup_QuiesceFileSystem(ToolsBackupDoneFn done, void* data);
// The snapshot has been taken, or has failed.
void ToolsBackup_EndQuiesce(int32_t uid, SnapshotError error, ToolsBackupDoneFn done, void* data);
// It is complete. Where no guest waits for that, `done` gets the error back at once.
void ToolsBackup_SnapshotCompleted(int32_t uid, SnapshotError error, ToolsBackupDoneFn done,
                                   void* data);
