// The thread "mks": it runs the poll loop of class PollClassMks, in which the host's input, the X
// server's events, remote consoles and the timers of the MKS are served.
//
// It starts and stops in steps, each of which the main thread waits for:
//
//     MKS_PowerOn            the thread powers the modules on, then waits
//     MKS_StartThreadLoop    the machine is powered on: the thread enters its loop
//     MKSThread_Stop         it leaves the loop and gives the host's input back
//     MKS_PowerOff           it powers the modules off and ends (qev/calls/screen.h)
//
// Callbacks of the loop take the VM lock, so the main thread doesn't hold it while it waits.
#pragma once

#include "lib/poll/poll.h"

// Main thread. False, with a message for the user on its way, when a module didn't power on.
bool MKSThread_PowerOn();
void MKSThread_PowerOff();
void MKS_StartThreadLoop();

bool MKS_IsMKSThread();
bool MKSThread_IsStopping();  // it leaves its loop, or has left it

// Runs `callback` once on the thread, `delayUs` from now, with no lock held. False, and nothing
// happens, while the machine is stopped: what the callback would have freed stays the caller's.
bool MKSThread_RunLater(PollCallbackFn callback, void* data, int64_t delayUs = 0);
// The same every `periodUs`, as long as the machine is powered on.
bool MKSThread_RunPeriodically(PollCallbackFn callback, void* data, int64_t periodUs);
// True when a call of MKSThread_RunLater was still waiting.
bool MKSThread_Cancel(PollCallbackFn callback, void* data);
