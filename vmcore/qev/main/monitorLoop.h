// The threads that run the machine's virtual CPUs, and how the main thread directs them.
//
// Main thread, unless said otherwise.
#pragma once

// Starts the thread of the first virtual CPU, which starts the others. False when it can't; why is
// pending for the user.
[[nodiscard]] bool MonitorLoop_StartVCPU0();
// A thread still runs. The last one to end wakes the main loop (QEV_WakeMainLoop). Any thread.
bool MonitorLoop_VCPUsRunning();
// Lets the threads come to their end. With the VM lock held.
void MonitorLoop_StopVCPUs();
void MonitorLoop_DestroyVCPUThreads();  // waits for their end

// Stops the virtual CPUs between a call with true and one with false; counted. Any thread.
void MonitorLoop_Pause(bool pause);
bool MonitorLoop_IsPaused();  // they have stopped for it. Any thread.
// The same, as a request to leave guest code at once.
void MonitorLoop_KickVCPUs(bool kick);

// Tells the monitor about a checkpoint's step: a value of CheckpointMode. With the VM lock held.
void CptVmcore_SetMode(int mode);

// Puts earlier core dumps of the monitor aside, in the current directory.
void CoreDump_RotateOld();
