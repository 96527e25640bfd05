// The sockets in a machine's checkpoint: those of vsockSocket.h, without their owners.
#pragma once

struct CheckpointState;

[[nodiscard]] bool VSockCheckpoint_SaveRestore(CheckpointState* state);
// The time that a guest has for its handshake doesn't pass while the machine is saved.
void VSockCheckpoint_Sync();
