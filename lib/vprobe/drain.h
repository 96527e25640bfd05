// The thread "vprobeDrain", which turns what probes leave in their threads' queues into output: in
// the order of the firings, and each firing's in one piece.
//
// It ends the script (VpRequestStop) when that asks for it, when a queue has overflowed and when
// the probes take too much of the processors' time.
#pragma once

#include <cstdint>
#include <cstdio>

#include "lib/vprobe/queue.h"

struct VpInstance;

// False when the host refuses a thread. Once, after VpEngineInit.
[[nodiscard]] bool VpDrain_Create();
void VpDrain_Destroy();  // waits for the thread's end; does nothing without one

// Where output and errors go from now on; either may be null, and both may be the same. The caller
// keeps them, and closes them after another call.
void VpDrain_SetFiles(FILE* output, FILE* errors);

// Before a script starts: the thread looks after the queues until VpDrain_Finish, which returns
// when all are empty or the script is being stopped for a fault. Not under safeCallLock.
void VpDrain_Begin();
void VpDrain_Finish();

// Lets the thread look at once; it does so every 100 ms by itself. Any thread, with any locks held.
void VpDrain_Wake();
// For whoever has written: only when there is much to take.
void VpDrain_WakeIfFull(const VpQueue& queue);

// Takes up to 500 entries. True when that many were there, so that there may be more. Under
// safeCallLock.
bool VpDrainPass(VpInstance* instance);
