// What the guest is told when earlier work is done: fences, finished command buffers, and results
// of queries, each in the order in which they were asked for. There are two queues: one for the
// FIFO and the first command context, one for the second.
//
// An entry is done when all before it are. Most are done at once; a host sync is when the renderer
// has finished what it was told before, and holds up whatever follows it. A command may have the
// next ones wait for an entry.
//
// On the adapter's thread with the user lock held.
#pragma once

#include <array>
#include <cstdint>

void SVGAFence_Init();

// Chooses the queue that new entries go to: that of the commands that run now. Without one nothing
// may be added.
enum class SVGAFenceQueue : uint32_t { Fifo = 0, Priority = 1, None = 2 };
void SVGAFence_SelectQueue(SVGAFenceQueue queue);

// ---- What the guest waits for ------------------------------------------------------------------

// Names an entry for as long as the machine runs.
using SVGAFenceToken = uint64_t;

SVGAFenceToken SVGAFence_AddFifoFence(uint32_t value);
// `status` (SVGACBStatus) goes into the buffer's header, and its context learns that the buffer is
// done.
SVGAFenceToken SVGAFence_AddCBCompletion(uint64_t header, uint32_t status, uint32_t context);

// Anything else that the guest is to see in its turn, as the result of a query.
struct SVGAFenceEffect {
    // Gets the result from the renderer, which then forgets it; may be null. It is called once,
    // before `deliver`, and also if that isn't called because the queue is discarded.
    void (*fetch)(SVGAFenceEffect* effect) = nullptr;
    void (*deliver)(const SVGAFenceEffect& effect) = nullptr;
    std::array<uint64_t, 3> data = {};
};
SVGAFenceToken SVGAFence_AddEffect(const SVGAFenceEffect& effect);
// Has all effects fetch their results now: the renderer's objects are about to go.
void SVGAFence_FetchEffects();

// ---- What the guest's commands wait for --------------------------------------------------------

// Done when the renderer has finished everything that it has been told so far. Commands that follow
// one another share one.
SVGAFenceToken SVGAFence_AddHostSync();
// Done when the monitor has answered.
SVGAFenceToken SVGAFence_AddMonitorSync();

bool SVGAFence_IsDone(SVGAFenceToken token);
// Called before each draw. So that the renderer doesn't fall behind, it gets a host sync after some
// of them. What is done then takes effect: the caller holds no pointers to surfaces or contexts.
void SVGAFence_CountDraw();

// No command runs before the entry is done.
void SVGAFence_WaitToken(SVGAFenceToken token);
// The same for all entries. True when there is none.
bool SVGAFence_WaitAll();

// ---- The thread's part -------------------------------------------------------------------------

bool SVGAFence_IsEmpty();
// No command waits for an entry that isn't done: the next ones may run.
bool SVGAFence_IsSettled();

void SVGAFence_Process();
void SVGAFence_SyncAndProcess();  // and tells the renderer first which work the host syncs end

// Ends all waits: a stun follows.
void SVGAFence_FlushForStun();
// The guest is told nothing of what is queued. Entries keep their place, as commands may wait for
// them.
void SVGAFence_Discard();
