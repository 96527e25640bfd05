// Coroutines for the parts of a request that take several transfers, one after the other.
//
// They run only under their chain's lock.
#pragma once

#include <coroutine>
#include <memory>
#include <vector>

#include "lib/disklib/extent.h"
#include "lib/misc/task.h"

using ExtentTask = DetachedTask;  // reports through the counter that it was given
using ExtentStep = TaskStep<DiskLibError>;

// Where tasks wait for each other, as threads do at a condition variable: whoever ends something
// that others may wait for wakes them all, and each tests its own condition again.
class ExtentWaiters {
  public:
    struct Awaiter : std::suspend_always {
        void await_suspend(std::coroutine_handle<> task) const { waiters->tasks_.push_back(task); }

        ExtentWaiters* waiters;
    };

    Awaiter Wait() { return {{}, this}; }
    // They go on in the order in which they came, inside this call.
    void WakeAll();

  private:
    std::vector<std::coroutine_handle<>> tasks_;
    bool waking_ = false;
    bool wakeAgain_ = false;
};

// One transfer on an object, through the data key if there is one, under the sector numbers from
// `cipherSector` on. The entries are borrowed for the call; their memory must outlive the step.
ExtentStep ExtentTask_Transfer(DiskExtent* extent, ObjLibHandle object,
                               std::span<const iovec> entries, bool write, uint64_t offsetBytes,
                               uint64_t bytes, const std::shared_ptr<CryptoDataKey>& dataKey,
                               uint64_t cipherSector);
// The same for metadata in one buffer.
ExtentStep ExtentTask_Read(DiskExtent* extent, ObjLibHandle object, void* buffer, size_t bytes,
                           uint64_t offsetBytes);
ExtentStep ExtentTask_Write(DiskExtent* extent, ObjLibHandle object, const void* buffer,
                            size_t bytes, uint64_t offsetBytes);
// Until what has been written is on stable storage.
ExtentStep ExtentTask_Sync(DiskExtent* extent, ObjLibHandle object);
// What the sectors hold underneath this extent: the parent's data, or zeros.
ExtentStep ExtentTask_ReadParent(DiskExtent* extent, DiskRoute route, uint64_t sector,
                                 uint64_t count, void* buffer);
// Whether the sectors hold anything but zeros there, as far as its maps tell. It reads no data.
TaskStep<bool> ExtentTask_ParentHasData(DiskExtent* extent, DiskRoute route, uint64_t sector,
                                        uint64_t count);
