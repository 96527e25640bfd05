// Moving the machine to another process: to one on another host, or to a new one on this host (a
// fast suspend and resume).
//
// Main thread.
#pragma once

#include <cstdint>
#include <string>

struct CheckpointState;
struct Dumper;
struct MsgList;
enum class DumperAccess : int;

// Keeps the process's arguments for the process that may take the machine over. Before they are
// parsed.
void FSR_SaveArgs(int argc, char* const* argv);
// The machine has powered on here: lets the process that it came from end. Does nothing otherwise.
void FSR_DestinationDone();

// The power-on failed before the machine arrived. Does nothing unless one was to arrive.
void Migrate_FailEarlyPowerOn();
// The power-on is complete: does what a migration has put off until then.
void Migrate_CleanupIfDeferred();

bool Migrate_InProgress();  // the machine is being moved, here or away
bool Migrate_IsSource();
bool Migrate_IsDestination();
enum MigrationType : int {
    MIGRATION_NONE = 0,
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

// The checkpoint of a migration, which travels as a stream.
void* Migrate_Open(Dumper* dumper, const std::string& path, DumperAccess access, void* userData);
void Migrate_MarkSourceStopped();                   // on the destination, which is about to read
void Migrate_FailReceive(const MsgList& messages);  // it couldn't be restored there
// Moves main memory in the place of its items: a CheckpointResult.
int32_t Checkpoint_TransferMemoryMigrate(CheckpointState* state);
