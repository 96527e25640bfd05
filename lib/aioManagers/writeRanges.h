// The parts of a file that are being written, for files of which only whole blocks can be written.
//
// A write that begins or ends inside a block reads the block, changes its part and writes the block
// back; whatever another thread wrote there meanwhile would be lost. So each write takes the blocks
// it touches for its duration, and waits for those that took any of them before it.
#pragma once

#include <algorithm>
#include <cstdint>
#include <list>
#include <memory>

#include "lib/lock/userLock.h"

class WriteRanges {
    struct Range {
        uint64_t start, end;
    };

  public:
    class [[nodiscard]] Scope {
      public:
        // Bytes from `start` on, before `end`. A thread holds one scope at a time.
        Scope(WriteRanges& ranges, uint64_t start, uint64_t end) : ranges_(ranges) {
            const ExclLockScope hold(ranges_.lock_.get());
            auto& list = ranges_.list_;
            own_ = list.insert(list.end(), {start, end});
            while (std::any_of(list.begin(), own_, [&](const Range& earlier) {
                return earlier.start < end && start < earlier.end;
            })) {
                MXUser_WaitCondVarExclLock(ranges_.lock_.get(), ranges_.released_.get());
            }
        }
        ~Scope() {
            {
                const ExclLockScope hold(ranges_.lock_.get());
                ranges_.list_.erase(own_);
            }
            MXUser_BroadcastCondVar(ranges_.released_.get());
        }
        Scope(const Scope&) = delete;
        Scope& operator=(const Scope&) = delete;

      private:
        WriteRanges& ranges_;
        std::list<Range>::iterator own_;
    };

  private:
    const std::unique_ptr<MXUserExclLock> lock_{
        MXUser_CreateExclLock("aioWriteRanges", 0xff000000)};
    const std::unique_ptr<MXUserCondVar> released_{MXUser_CreateCondVarExclLock(lock_.get())};
    std::list<Range> list_;  // guarded by the lock; in the order in which they were asked for
};
