// The threads that run the machine's virtual CPUs, and how the process directs them.
//
// A thread enters the monitor again and again and comes back for its user calls (userCalls.h),
// until the monitor ends it. The machine exists in vmmon from the power-on of "MonitorLoop" to its
// power-off.
//
// Main thread, unless said otherwise.
#pragma once

struct UserCallBlock;

// Starts the thread of the first virtual CPU, whose monitor has the others started. A thread that
// the host refuses ends the process.
void MonitorLoop_StartVCPU0();
// A thread still runs. The last one to end wakes the main loop (QEV_WakeMainLoop). Any thread.
bool MonitorLoop_VCPUsRunning();
// Lets the threads come to their end. With the VM lock held.
void MonitorLoop_StopVCPUs();
void MonitorLoop_DestroyVCPUThreads();  // waits for their end

// Keeps the virtual CPUs out of guest code from a call with true to one with false; counted. Does
// nothing without virtual CPUs. Any thread.
void MonitorLoop_Pause(bool pause);
bool MonitorLoop_IsPauseRequested();  // any thread
bool MonitorLoop_IsPaused();          // they have stopped for it. Any thread.

// Whether a panic writes the monitor's core dump (MonitorLoop_DumpCore, qev/calls/monitorCore.h).
// Any thread.
void MonitorLoop_SetCoreDumpOnPanic(bool on);

// Serves a call of the monitor, on its virtual CPU's thread.
void MonitorLoop_DispatchUserCall(UserCallBlock* block, int number);
