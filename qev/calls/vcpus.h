// Calls to the virtual CPUs (vmcore/monitorLoop.h, monitorAction.h, monitorControl.h and cpu), for
// the layers below, which can't include the owners' own headers. Main thread, unless said
// otherwise.
#pragma once

#include <cstdint>

// ---- Their threads -----------------------------------------------------------------------------

// Starts the thread of the first virtual CPU, whose monitor has the others started. A thread that
// the host refuses ends the process.
void MonitorLoop_StartVCPU0();
// A thread still runs. The last one to end wakes the main loop (QEV_WakeMainLoop). Any thread.
bool MonitorLoop_VCPUsRunning();
// Lets the threads come to their end. With the VM lock held.
void MonitorLoop_StopVCPUs();
void MonitorLoop_DestroyVCPUThreads();  // waits for their end

// ---- Pauses, stuns and resets ------------------------------------------------------------------

// Keeps the virtual CPUs out of guest code from a call with true to one with false; counted. Does
// nothing without virtual CPUs. Any thread.
void MonitorLoop_Pause(bool pause);
// Asks the monitor for a step of a checkpoint: a CheckpointMode other than the two of restoring,
// which end the process. Any thread; doesn't wait. The monitor tells what it has reached with a
// user call.
void CptVCPU_RequestState(int mode);
// While the virtual CPUs are stopped for a checkpoint, only actions of classes 4 and 5 may be
// raised; any other ends the process.
bool MonitorAction_IsAddRestricted();
void MonitorAction_ClearAddRestricted();
// Resets the whole machine's virtual CPUs, or only one, before they run again.
void MonitorAction_RequestReset(bool wholeVM);

// ---- What they do ------------------------------------------------------------------------------

// A register of the virtual CPU whose thread calls.
uint32_t VC_GetReg32(int reg);
void VC_SetReg32(int reg, uint32_t value);  // the upper half stays as it is

void MonitorControl_SetLogVMSample(bool on);  // logs samples of what the virtual CPUs do
