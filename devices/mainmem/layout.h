// Where the pages of main memory are among the guest's physical addresses.
//
// Main thread, while no virtual CPU runs; MainMem_Relayout holds "physMemLock" instead.
#pragma once

struct CheckpointState;

// Lays the memory out for a new machine, and tells the monitor. Nothing is mapped yet.
void MainMemLayout_Init();

void MainMemMapRegions();
void MainMemUnmapAll();

// Moves the region table. A restored one is checked, and continued by the memory that has been
// added since.
[[nodiscard]] bool MainMemLayout_Checkpoint(CheckpointState* state);
