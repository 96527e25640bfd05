// Saving the adapter with its machine: the group "SVGA", and how the thread comes to rest before.
#pragma once

#include "qev/checkpoint/checkpoint.h"

extern const CheckpointGroupOps svgaCheckpointOps;

void SVGACheckpoint_Init();  // at power-on and -off; main thread
void SVGACheckpoint_Exit();

// The thread's part of SVGA_CheckpointSyncRequest (qev/calls/graphics.h): it is asked for by a
// request, and done in the first pass in which nothing else is left to do.
void SVGACheckpoint_BeginSync();
bool SVGACheckpoint_IsSyncDue();
void SVGACheckpoint_Sync();  // with the user lock held

// Of a question whether a machine is restored though something of its adapter is missing.
inline constexpr const char* kSVGACheckpointButtons[] = {
    "@&!*@*@(button.checkpoint.cancel)Cancel", "@&!*@*@(button.checkpoint.continue)Continue",
    nullptr};
inline constexpr unsigned kSVGACheckpointContinue = 1;
