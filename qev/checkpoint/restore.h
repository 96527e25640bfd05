// Reading the checkpoint that a power-on has found into the machine's groups. Both calls answer a
// CheckpointResult, and tell the user of a failure.
//
// Main thread, in mode RESTORING.
#pragma once

#include <cstdint>
#include <string>

// One group ahead of all others, before the machine's devices exist.
int32_t Checkpoint_RestoreSingleGroup(const std::string& name);

// All but the header group. On success the configuration no longer names the state, and a suspended
// one can't be resumed again. After a failure both are as they were, and no group works on in the
// background.
int32_t Checkpoint_Restore();
