// No guest's tools bring its file systems to rest.
#include "qev/calls/toolsBackup.h"

#include "qev/pending/pending.h"

// Completes each request with false from within the call, so the caller's state must be ready for
// done before it asks. The handler is called without a test and has to be given.
PENDING void ToolsBackup_StartSnapshotQuiesce(ToolsBackupDoneFn done, void* data,
                                              CheckpointProgressFn, void*,
                                              std::span<const uint8_t>) {
    LOG_PENDING_ONCE();
    done(data, false, {SNAPSHOT_E_NOQUIESCING});
}
PENDING void ToolsBackup_QuiesceFileSystem(ToolsBackupDoneFn done, void* data) {
    LOG_PENDING_ONCE();
    done(data, false, {SNAPSHOT_E_NOQUIESCING});
}
// The caller's own error is passed on, so an earlier failure isn't replaced by
// SNAPSHOT_E_NOQUIESCING.
PENDING void ToolsBackup_EndQuiesce(int32_t, SnapshotError error, ToolsBackupDoneFn done,
                                    void* data) {
    done(data, false, error);
}
PENDING void ToolsBackup_SnapshotCompleted(int32_t, SnapshotError error, ToolsBackupDoneFn done,
                                           void* data) {
    done(data, false, error);
}
