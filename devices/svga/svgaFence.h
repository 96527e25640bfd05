// What the guest is told when earlier work is done: fences, finished command buffers, and results
// of queries, each in the order in which they were asked for. There are two queues: one for the
// FIFO and the first command context, one for the second.
//
// On the adapter's thread with the user lock held.
#pragma once

#include <cstdint>

void SVGAFence_Init();

// ---- What the guest waits for ------------------------------------------------------------------

void SVGAFence_AddFifoFence(uint32_t value);
// `status` goes into the buffer's header, and its context learns that the buffer is done.
void SVGAFence_AddCBCompletion(uint64_t header, uint32_t status, uint32_t context);

// Chooses the queue that new entries go to: that of the commands that run now.
enum class SVGAFenceQueue : uint32_t { Fifo = 0, Priority = 1, None = 2 };
void SVGAFence_SelectQueue(SVGAFenceQueue queue);

// ---- The thread's part -------------------------------------------------------------------------

bool SVGAFence_IsEmpty();
// No command waits for an entry that isn't done: the next ones may run.
bool SVGAFence_IsSettled();
// Entries wait for a fence of the renderer, which nobody has made yet.
bool SVGAFence_NeedsHostSync();

void SVGAFence_Process();
void SVGAFence_SyncAndProcess();  // makes that fence first

// Ends all waits: a stun follows.
void SVGAFence_FlushForStun();
