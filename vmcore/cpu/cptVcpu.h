// The virtual CPUs in checkpoints: registers, memory types, model-specific registers, local APICs
// and what else belongs to a processor, in the groups "cpuid" and "cpu".
//
// The monitor writes the state of its virtual CPUs into the shared area when they stop for a
// checkpoint, and takes it from there when they go on. Here it is moved between the shared area and
// the checkpoint.
//
// Main thread, from the power-on of "Monitor" to its power-off, unless said otherwise.
#pragma once

#include "qev/calls/vcpus.h"

struct CheckpointState;

void CptVCPU_RegisterGroups();
void CptVCPU_UnregisterGroups();

// Whether the checkpoint holds arrays as blocks. Older machines' checkpoints have an item for each
// element. Modules use it for arrays of their own.
bool CptVCPU_IsBlockForm(const CheckpointState* state);
