// Checkpoints until they are built: the machine is never saved, restored or moved.
#include "qev/checkpoint/checkpoint.h"

#include "qev/checkpoint/migrate.h"
#include "qev/checkpoint/snapshotQEV.h"
#include "qev/pending/pending.h"

PENDING void Checkpoint_Suspend(uint32_t, void (*done)(void*, int), void* data) {
    LOG_PENDING_ONCE();
    if (done != nullptr) {
        done(data, 1);
    }
}
PENDING void Checkpoint_SuspendEx(uint32_t flags, CheckpointProgressFn, void*,
                                  void (*done)(void*, int), void* data) {
    Checkpoint_Suspend(flags, done, data);
}
PENDING const char* Checkpoint_SuspendErrorText(int) { return "Unknown error"; }
PENDING std::optional<CheckpointStateFile> Checkpoint_FindVMStateFile() { return {}; }
PENDING void Checkpoint_ProcessMode(CheckpointMode) {}
PENDING bool Checkpoint_TakeStunRequest() { return false; }
PENDING void Checkpoint_FinishLazy(bool, bool) {}
PENDING bool Checkpoint_IsSuspendResumeActive() { return false; }

PENDING void Checkpoint_AddStunNotifier(CheckpointStunNotifierFn) {}
PENDING void CheckpointStun(CheckpointOperation, uint32_t, CheckpointDoneFn done, void* data) {
    LOG_PENDING_ONCE();
    done(data, 0);
}
PENDING void Checkpoint_Unstun(CheckpointDoneFn, void*) {}
PENDING void Checkpoint_ClearRestrictedAdd() {}
PENDING bool Checkpoint_SuspendResume(CheckpointDoneFn, void*) {
    LOG_PENDING_ONCE();
    return false;
}

PENDING int SnapshotQEV_Revert(uint32_t) {
    LOG_PENDING_ONCE();
    return 1;
}
PENDING bool SnapshotQEV_IsConsolidating() { return false; }
PENDING bool SnapshotQEV_CancelConsolidateIfRunning() { return true; }
PENDING void SnapshotQEV_SetPowerOffActionEnabled(bool) {}

PENDING void FSR_SaveArgs(int, char* const*) {}
PENDING void FSR_DestinationDone() {}
PENDING void Migrate_FailEarlyPowerOn() {}
PENDING void Migrate_CleanupIfDeferred() {}
PENDING bool Migrate_InProgress() { return false; }
PENDING bool Migrate_IsSource() { return false; }
PENDING bool Migrate_IsDestination() { return false; }
PENDING int Migrate_GetMigrationType() { return MIGRATION_NONE; }
PENDING bool FSR_Start(FSRDoneFn, void*) {
    LOG_PENDING_ONCE();
    return false;
}
