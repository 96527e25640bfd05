// The manager "Generic": each request is ordinary, blocking file I/O on a worker thread.
//
// Completions run in the poll loop, or on a thread that waits, under the worker library's
// completion lock (lib/workerLib/workerLib.h), which must be started. Direct I/O (FIO_DIRECT) takes
// any offset, length and memory.
#pragma once

#include <cstdint>

struct AIOMgrInterface;

extern const AIOMgrInterface gGenericAIOMgrInterface;

// Both on the main thread. Init chooses the number of threads by the machine's disks, or by
// "aiomgr.numThreads". True.
bool AIOGeneric_Init();
bool AIOGeneric_InitEx(uint32_t threads);
// No further files are opened; requests of those that are still open run in the call.
void AIOGeneric_Exit();
