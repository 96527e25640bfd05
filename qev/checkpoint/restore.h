// Whether a power-on starts from a saved state, and how that is read into the machine's groups. The
// numbers that the calls answer are CheckpointResults. They tell the user of a failure.
//
// Main thread, in mode RESTORING.
#pragma once

#include <cstdint>
#include <string>

// Whether the power-on that is under way, or comes next, starts the guest afresh: not from a saved
// state, nor with what another process hands over. In any mode.
bool Checkpoint_StartsAfresh();

// One group ahead of all others, before the machine's devices exist.
int32_t Checkpoint_RestoreSingleGroup(const std::string& name);

// All but the header group. The state stays as it is. After a failure of this call or the next, no
// group works on in the background.
int32_t Checkpoint_Restore();

// The configuration no longer names the restored state. That comes before anything else happens to
// the state or to the disks: whenever the process dies, the next power-on either resumes or starts
// afresh, and is never refused.
int32_t Checkpoint_ForgetRestored();
// Then, when all groups are ready for the guest, one of these. The first uses a suspended state up,
// which can't be resumed again; false when that fails. The second is for a guest that won't run:
// the configuration names its state again.
[[nodiscard]] bool Checkpoint_CommitRestore();
void Checkpoint_KeepRestored();

// For the run loop, when all modules are on. Those after the restore pass can still refuse a state,
// as when this host lacks a feature that the guest has seen, and it must then stay. False fails the
// power-on.
[[nodiscard]] bool Checkpoint_FinishPowerOn();
