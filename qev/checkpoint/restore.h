// Reading the checkpoint that a power-on has found into the machine's groups. The numbers that the
// calls answer are CheckpointResults. They tell the user of a failure.
//
// Main thread, in mode RESTORING.
#pragma once

#include <cstdint>
#include <string>

// One group ahead of all others, before the machine's devices exist.
int32_t Checkpoint_RestoreSingleGroup(const std::string& name);

// All but the header group. The state stays as it is. After a failure of this call or the next, no
// group works on in the background.
int32_t Checkpoint_Restore();

// On success the configuration no longer names the restored state, and a suspended one can't be
// resumed again. After a failure both are as they were.
int32_t Checkpoint_CommitRestore();

// For the run loop, when all modules are on. Those after the restore pass can still refuse a state,
// as when this host lacks a feature that the guest has seen, and it must then stay. False fails the
// power-on.
[[nodiscard]] bool Checkpoint_FinishPowerOn();
