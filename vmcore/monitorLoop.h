// The threads that run the machine's virtual CPUs, and how the process directs them.
//
// A thread enters the monitor again and again and comes back for its user calls (userCalls.h),
// until the monitor ends it. The machine exists in vmmon from the power-on of "MonitorLoop" to its
// power-off.
//
// Main thread, unless said otherwise.
#pragma once

#include "qev/calls/monitorDump.h"
#include "qev/calls/vcpus.h"

struct UserCallBlock;

bool MonitorLoop_IsPauseRequested();  // any thread
bool MonitorLoop_IsPaused();          // they have stopped for it. Any thread.

// Serves a call of the monitor, on its virtual CPU's thread.
void MonitorLoop_DispatchUserCall(UserCallBlock* block, int number);
