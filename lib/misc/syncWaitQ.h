// Wait queues: any number of waiters poll descriptors of their own for the next wake-up.
//
//     const int fd = SyncWaitQ_Add(&queue);
//     ... look for work; if there is none, poll `fd` for readability ...
//     SyncWaitQ_Remove(&queue, fd);
//
// A wake-up makes every descriptor readable that was handed out before it, and none that is handed
// out after it. One that is handed out meanwhile may be readable at once. A producer that first
// queues its work and then wakes the queue therefore reaches every waiter that found none.
//
// An anonymous queue serves the threads of one process. A named one also serves processes that were
// forked after SyncWaitQ_Init, if its record lies in memory that they share. It keeps a FIFO
// "PATH.N" while somebody waits, where N is the number of wake-ups before, in hexadecimal.
//
// Add, Remove and WakeUp may be called on any thread and never block. A process that runs out of
// descriptors in one of these calls ends.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>

#include "lib/lock/userLock.h"
#include "lib/lock/wakeFds.h"

struct SyncWaitQ;

// Anonymous when `path` is empty. On failure the record is as before.
[[nodiscard]] bool SyncWaitQ_Init(SyncWaitQ* queue, const std::string& path = {});
// Wakes nobody: waiters still have to remove themselves. Once, when no other call is under way or
// follows, apart from SyncWaitQ_Remove. Does nothing to a queue that isn't initialised.
void SyncWaitQ_Destroy(SyncWaitQ* queue);

// A descriptor to poll, but not to read from, or -1.
[[nodiscard]] int SyncWaitQ_Add(SyncWaitQ* queue);
// Closes the descriptor. False when that failed, or when the queue isn't initialised.
bool SyncWaitQ_Remove(SyncWaitQ* queue, int fd);

// True also when nobody waits, which costs next to nothing. After a failure, which is logged unless
// the host lacked the memory for a new descriptor, some may still wait.
[[nodiscard]] bool SyncWaitQ_WakeUp(SyncWaitQ* queue);

// The fields are for the calls above.
struct SyncWaitQ {
    SyncWaitQ() = default;
    ~SyncWaitQ() { SyncWaitQ_Destroy(this); }
    SyncWaitQ(const SyncWaitQ&) = delete;
    SyncWaitQ& operator=(const SyncWaitQ&) = delete;

    bool initialised = false;
    std::atomic<bool> waiters = false;  // set by every Add, cleared by a wake-up

    // Of a named queue.
    std::string path;
    std::atomic<uint64_t> sequence = 0;  // wake-ups so far

    // Of an anonymous queue. Waiters get duplicates of the signal, which each wake-up replaces.
    std::unique_ptr<MXUserExclLock> lock;
    WakeFds signal;  // under the lock
};
