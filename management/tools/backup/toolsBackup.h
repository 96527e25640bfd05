// The guest is brought to rest for a backup: its applications write out what they hold, and its
// file systems are frozen until the snapshot has been taken.
//
//     machine                              the tools' service ("toolbox")
//     vmbackup.start 1 UUIDS           ──►
//        or vmbackup.startWithOpts XDR ──►
//                                      ◄── prov.snapshotCommit    all is at rest
//     (the snapshot is taken)
//     vmbackup.snapshotDone            ──►
//                                      ◄── req.manifest PATH      optional: the machine copies the
//                                      ◄── req.done               file beside the snapshot
//
// The guest's side comes as "vmbackup.eventSet EVENT CODE TEXT". A guest can also ask for the
// snapshot's disks, to finish its work on them: writableSnapshot.h. Every operation ends after 15
// minutes without a sign of life. qev/calls/toolsBackup.h has the calls for snapshots.
//
// An operation is guarded by the VM lock: events come on virtual CPUs' threads, everything else
// happens on the main thread.
#pragma once

#include <cstdint>
#include <string>

#include "qev/calls/toolsBackup.h"

struct ToolsQuiesceOptions {
    bool applications = false;
    bool fileSystems = false;
    bool hardwareProvider = false;  // the guest may use one that its storage has
    bool scripts = false;
    std::string scriptArgument;  // at most 256 bytes
    uint32_t timeoutS = 0;       // 0: as configured
};
// Without a snapshot. `done` is called a second time when a guest that was at rest fails before
// ToolsBackup_EndQuiesce.
void ToolsBackup_GuestQuiesceBegin(const ToolsQuiesceOptions& options, ToolsBackupDoneFn done,
                                   void* data);

// An application of the tools, by its generic name, has started or ended.
void ToolsBackup_AppStatusChanged(const std::string& application, int status);

// ---- For writableSnapshot.cc -------------------------------------------------------------------

[[nodiscard]] bool ToolsBackupSend(const std::string& message);
bool ToolsBackupIsAborted();  // also without an operation
void ToolsBackupAbort();      // tells the guest, and waits for its answer
// All disks have gone from the machine again.
void ToolsBackupWritableEnded(bool failed);
