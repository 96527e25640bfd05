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

// While one lives, a read that its thread queues is done in the call, together with its completion,
// if the host has the data in its cache: that takes less time than waking a worker thread and then
// the poll loop. The caller may hold no lock that the completion can't take on this thread.
//
// In a scope within another one, as in that of a request which a completion has made, reads go the
// ordinary way. So a chain of requests doesn't grow the stack.
class AIOGenericCachedReads {
  public:
    explicit AIOGenericCachedReads(bool wanted);
    ~AIOGenericCachedReads();
    AIOGenericCachedReads(const AIOGenericCachedReads&) = delete;
    AIOGenericCachedReads& operator=(const AIOGenericCachedReads&) = delete;

    enum class Way { Unset, InCall, Ordinary };

  private:
    const Way outer_;
};
