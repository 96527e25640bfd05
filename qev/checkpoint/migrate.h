// Moving the machine to another process: to one on another host, or to a new one on this host (a
// fast suspend and resume).
//
// Main thread.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

struct CheckpointState;
struct Dumper;
struct MsgList;
struct ZoradRequest;
enum class DumperAccess : int;

// A client has asked that this process, which has no machine yet, take one over that runs in
// another process: powers on and waits for it. The request is answered when the guest runs here, or
// won't. `spec` describes the migration (management/migrate/migrateSpec.h).
void Migrate_Receive(const ZoradRequest& request, const std::string& hostUUID,
                     const std::vector<uint8_t>& spec);
// All devices are ready, and the guest is about to run. False when it must not, since it goes on at
// its source: the machine is to power off then. True for a machine that hasn't moved.
[[nodiscard]] bool Migrate_TakeOver();

// The power-on failed before the machine arrived. Does nothing unless one was to arrive.
void Migrate_FailEarlyPowerOn();
// The power-on is complete: does what a migration has put off until then.
void Migrate_CleanupIfDeferred();

bool Migrate_InProgress();  // the machine is being moved, here or away
// The guest may run at the destination already, or is about to go on here. Until that is known,
// nothing may replace the disks. Any thread.
bool Migrate_IsHandingOver();
bool Migrate_IsSource();
bool Migrate_IsDestination();
enum MigrationType : int {
    MIGRATION_NONE = 0,
    MIGRATION_SKELP = 1,  // to another process, while the guest runs
    MIGRATION_FSR = 2,
    MIGRATION_FT_SECONDARY = 6,
    MIGRATION_INSTANT_CLONE = 7,
};
int Migrate_GetMigrationType();  // of the migration in progress

// Starts handing the machine over to a new process on this host. True when that is under way:
// `done` is then called once, with 0 when the machine has been handed over.
using FSRDoneFn = void (*)(void* data, int status, const MsgList& messages);
[[nodiscard]] bool FSR_Start(FSRDoneFn done, void* data);

enum class FSRRole : int { None = 0, Source = 1, Destination = 2 };
void FSR_SetRole(FSRRole role);
bool FSR_IsSource();
bool FSR_IsDestination();
void FSR_SourceDone();  // the machine has been saved for the other process
// False when this process was started to take the machine over and the other one doesn't answer.
[[nodiscard]] bool FSR_WaitForSource();

// The checkpoint of a migration, which travels as a stream.
void* Migrate_Open(Dumper* dumper, const std::string& path, DumperAccess access, void* userData);
void Migrate_FailReceive(const MsgList& messages);  // it couldn't be restored
// Moves main memory in the place of its items: a CheckpointResult.
int32_t Checkpoint_TransferMemoryMigrate(CheckpointState* state);
