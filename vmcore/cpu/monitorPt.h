// Processor trace, as far as the monitor offers it to the guest.
#pragma once

struct CheckpointState;

// Moves a virtual CPU's trace registers. Main thread.
void MonPT_CheckpointGuestPT(CheckpointState* state, int vcpu);
