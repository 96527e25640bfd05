// The disks of a snapshot as further disks of the running machine, so that the guest can finish its
// work on them: it removes, say, what must not be in a backup.
//
//     each disk is plugged in ──► "vmbackup.snapshotDone UUIDS" ──► the guest works, and reports
//                                                                              │
//     partition table and change tracking are put right ◄── each is unplugged ◄┘
//
// A step of a backup (toolsBackup.h). One runs at a time. Main thread.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

// False, with a line in the log, when it can't begin.
[[nodiscard]] bool WritableSnapshot_Start(int32_t uid);
bool WritableSnapshot_IsActive();
// The guest has finished, or nothing more is to be expected of it. Ends by ToolsBackupWritableEnded
// when the disks are out.
enum class WritableSnapshotResult { Done, Failed };
void WritableSnapshot_Finish(WritableSnapshotResult result);
// The machine powers off: its configuration loses the disks.
void WritableSnapshot_PowerOff();

// Where further SCSI disks can be plugged in ("scsi0:3").
std::vector<std::string> WritableSnapshot_ListFreeNodes();
