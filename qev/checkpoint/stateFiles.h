// The files of a saved state: their names, the room for them, their record in the configuration and
// their deletion. Checkpoint_FindVMStateFile (qev/checkpoint/checkpoint.h) belongs here, too.
//
// Main thread. Relative paths start from the directory of the configuration, in which the process
// runs.
#pragma once

#include <optional>
#include <string>

#include "lib/snapshot/snapshotState.h"

// The machine's suspend file. Its name holds a hash of the configuration's directory, so that
// machines of the same name can share a suspend directory.
std::string Checkpoint_SuspendFileName();

enum class CheckpointSpace { Enough, Full, NoAccess, FileTooLarge, Cancelled };
enum class CheckpointExplain : bool { No, Yes };
// Whether the machine's state can be saved at the path. Every refusal leaves a pending message, and
// with an explanation one for its reason as well; the user may then be asked, too.
CheckpointSpace Checkpoint_CheckSpace(const std::string& path, CheckpointExplain explain);

// Deletes a checkpoint file and its memory file, unless the machine runs on that. True when neither
// is left behind.
bool Checkpoint_DeleteState(const std::string& path);
// Forgets the file that has been restored, and deletes it if it is a suspended state that isn't
// needed any more.
void CheckpointClearRestoreFile();

// Write the configuration with the state that the next power-on restores, or without one.
SnapshotError CheckpointRecordVMState(const std::optional<std::string>& path, bool readOnly);
bool Checkpoint_ClearVMState();
