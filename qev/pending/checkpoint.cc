// Migration until it is built: the machine is never moved.
#include "qev/checkpoint/checkpoint.h"
#include "qev/calls/diskBranch.h"
#include "qev/checkpoint/migrate.h"
#include "qev/pending/pending.h"

// Answers for a machine that takes no part in a migration: questions about its role say no, and
// notices are ignored. Calls that would have to do real work log that they are pending and report
// failure in their own way, by false, null, a failure code or an error message, so that callers
// take their usual path for errors.
PENDING void FSR_SaveArgs(int, char* const*) {}
PENDING void FSR_DestinationDone() {}
PENDING void Migrate_FailEarlyPowerOn() {}
PENDING void Migrate_CleanupIfDeferred() {}
PENDING bool Migrate_InProgress() { return false; }
PENDING bool Migrate_IsSource() { return false; }
PENDING bool Migrate_IsDestination() { return false; }
PENDING int Migrate_GetMigrationType() { return MIGRATION_NONE; }
// False is the whole answer: the done function isn't called.
PENDING bool FSR_Start(FSRDoneFn, void*) {
    LOG_PENDING_ONCE();
    return false;
}
PENDING void FSR_SetRole(FSRRole) {}
PENDING bool FSR_IsSource() { return false; }
PENDING bool FSR_IsDestination() { return false; }
PENDING void FSR_SourceDone() {}
PENDING void* Migrate_Open(Dumper*, const std::string&, DumperAccess, void*) {
    LOG_PENDING_ONCE();
    return nullptr;
}
PENDING void Migrate_MarkSourceStopped() {}
PENDING void Migrate_FailReceive(const MsgList&) {}
PENDING int32_t Checkpoint_TransferMemoryMigrate(CheckpointState*) {
    LOG_PENDING_ONCE();
    return CHECKPOINT_FAILED;
}

PENDING void BranchDisk_Branch(const std::string&, DiskLibProgressCallback, BranchDiskDoneFn done,
                               void* data) {
    LOG_PENDING_ONCE();
    // Called before BranchDisk_Branch returns, so the caller must be ready for its answer within
    // the call.
    done(data, MsgList_Create("@&!*@*@(msg.disk.zorad.branch.error)An error occurred while "
                              "branching a disk: %s.",
                              "Not supported"));
}
