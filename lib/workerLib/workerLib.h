// Blocking work on a pool of threads that the whole process shares.
//
// Work is queued per group; a group's quota is the number of its items that worker threads run at
// the same time. When an item's work is done its completion function runs in the poll loop (classes
// 0, 1 and 5) or on a thread that waits for the item, never on a worker, and always under the
// completion lock. Completions run in the order in which the work finished.
//
// Everything but the library's start and stop may be called on any thread.
#pragma once

#include <cstdint>

#include "lib/thread/vthread.h"

struct MXUserRecLock;
struct WorkerGroup;
struct WorkItem;

using WorkerFn = void (*)(void* data);

// VThread_CreateThreadDefault and VThread_DestroyThread, or what stands in for them.
using WorkerThreadCreator = bool (*)(WorkerFn fn, void* data, VThreadID* id);
using WorkerThreadReaper = void (*)(VThreadID id);

// `completionLock` stays the caller's and outlives the library; with null the library makes its
// own. False when the poll loop or the first thread refuses, with a log line; nothing is left then.
[[nodiscard]] bool Worker_Init(WorkerThreadCreator, WorkerThreadReaper,
                               MXUserRecLock* completionLock);
// Ends the worker threads. Every group must have been freed: one that remains ends the process.
void Worker_Exit();

// At most this many worker threads (96 at first). Before the first group is created.
void Worker_SetThreadLimit(uint32_t limit);

enum WorkerGroupFlags : uint32_t {
    // Completions run in the poll loop only. Waits then end when the work has been done.
    WorkerGroupNoCompletionInWait = 0x1,
};

// `creator` names the calling function in the log; up to 31 characters are kept.
WorkerGroup* Worker_CreateGroup(uint32_t quota, uint32_t flags, const char* creator);
// None of the group's items may be running on a worker thread. Null is ignored.
void Worker_FreeGroup(WorkerGroup* group);

// A number that no other caller has, to wait for a subset of a group's items.
uint64_t Worker_NewTag();

// Queues work(workData) and then, when `done` isn't null, done(doneData). The result only serves
// Worker_WaitItem; an item without a completion may be gone as soon as its work has run.
WorkItem* Worker_Dispatch(WorkerGroup* group, uint64_t tag, WorkerFn work, void* workData,
                          WorkerFn done, void* doneData);

// Wait until no such item is left, running what hasn't started and (unless the group forbids it)
// the completions on the calling thread. True when there was anything to wait for. The caller may
// hold the completion lock, but no lock that the work or the completions need on another thread.
// Work doesn't wait for itself.
bool Worker_WaitTag(uint64_t tag);
bool Worker_WaitGroup(WorkerGroup* group);
bool Worker_WaitItem(WorkItem* item);

// While one lives, waits of its thread give the completion lock up when no work ends for a moment:
// a file that doesn't answer then holds up nobody else. Whatever the lock guards can have changed
// after a wait.
class WorkerPatientWaits {
  public:
    WorkerPatientWaits();
    ~WorkerPatientWaits();
    WorkerPatientWaits(const WorkerPatientWaits&) = delete;
    WorkerPatientWaits& operator=(const WorkerPatientWaits&) = delete;

  private:
    const bool wasPatient_;
};

bool Worker_IsWorkerThread(VThreadID id);
