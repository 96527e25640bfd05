// Gives up all of the calling thread's holds on a lock for a scope: around waits for somebody who
// may need it. What the lock guards can have changed afterwards.
#pragma once

#include <cstdint>

struct MXUserRecLock;

class DeviceLockPause {
  public:
    // The lock may be null. Where several are given up, the VM lock comes last, and so is the first
    // to be taken again.
    explicit DeviceLockPause(MXUserRecLock* lock);
    ~DeviceLockPause();
    DeviceLockPause(const DeviceLockPause&) = delete;
    DeviceLockPause& operator=(const DeviceLockPause&) = delete;

  private:
    MXUserRecLock* const lock_;
    uint32_t holds_ = 0;
};
