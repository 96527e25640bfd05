// Work that threads leave for one of them, whose poll loop carries it out in order.
//
// The queue's lock is taken with any other held but the library's and the log's; no lock is held
// while the work runs.
#pragma once

#include <functional>
#include <memory>
#include <utility>
#include <vector>

#include "lib/lock/lockRanks.h"
#include "lib/lock/userLock.h"
#include "lib/poll/poll.h"

class WorkQueue {
  public:
    using Work = std::function<void()>;

    // `schedule` has the callback run once on the thread, or answers false.
    WorkQueue(const char* lockName, bool (*schedule)(PollCallbackFn, void*))
        : lock_(MXUser_CreateExclLock(lockName, kMonitorLeafRank)), schedule_(schedule) {}

    // False when the thread takes no work.
    bool Post(Work work) {
        const ExclLockScope lock(lock_.get());
        if (!isScheduled_ && !schedule_(Run, this)) {
            return false;
        }
        isScheduled_ = true;
        queue_.push_back(std::move(work));
        return true;
    }

    // For the thread itself, before it stops: carries out, or drops, what is left.
    void Flush() { Run(this); }
    void Clear() { Take(); }

  private:
    std::vector<Work> Take() {
        const ExclLockScope lock(lock_.get());
        isScheduled_ = false;
        return std::exchange(queue_, {});
    }

    static void Run(void* self) {
        for (const Work& work : static_cast<WorkQueue*>(self)->Take()) {
            work();
        }
    }

    const std::unique_ptr<MXUserExclLock> lock_;
    bool (*const schedule_)(PollCallbackFn, void*);
    bool isScheduled_ = false;  // under the lock, as the queue
    std::vector<Work> queue_;
};
