// What a checkpoint holds of the adapter's 3D.
//
// Guest-backed objects are in guest memory, to which they are written back when the machine is
// stopped: the group only has the guest's tables. Contexts, shaders and surfaces of guests without
// such objects are in the group themselves.
//
// With the user lock held and the thread stopped. SVGA3d_Checkpoint (svga3d.h) moves most of it.
#pragma once

#include "qev/checkpoint/checkpoint.h"

// Whether the guest sees the frame buffer or a GART: before the frame buffer's contents. False for
// a checkpoint that can't be restored.
[[nodiscard]] bool SVGA3dCheckpoint_Gart(CheckpointState* state);

// The guest's capabilities, where they aren't those of guest-backed objects.
[[nodiscard]] bool SVGA3dCheckpoint_Caps(CheckpointState* state);

// The contexts with their shaders, and the surfaces with their contents. Items are those of one
// object after the other. Machines of version 8 and later number them; others repeat the same
// names.
CheckpointResult SVGA3dCheckpoint_State(CheckpointState* state);

// When all is restored: where this host has less than the guest was promised, the user decides
// whether the machine goes on without it. False: it doesn't.
[[nodiscard]] bool SVGA3dCheckpoint_Reconcile();
