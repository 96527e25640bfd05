// The progress that the user sees of a save or restore. Groups count towards it with
// Checkpoint_Progress. Main thread.
#pragma once

#include <cstdint>

// Opens the indicator that blocks the user interface.
void CheckpointProgress_Start(uint64_t totalBytes);
// The rest goes on in the background, with an indicator that doesn't.
void CheckpointProgress_StartLazy();
// The rest is waited for after all.
void CheckpointProgress_Block();
// Closes the indicator, if one is open. False when the operation has been cancelled.
bool CheckpointProgress_End();
