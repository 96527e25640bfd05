// The counting mutex inside recursive and exclusive locks.
#pragma once

#include <pthread.h>

#include <atomic>
#include <cstdint>

#include "lib/thread/vthread.h"

// Its owner may acquire it again. Owner and count change only with the mutex held; they are atomic
// because every thread reads the owner to see whether it is the one, and plain loads and stores
// suffice for that: a thread finds its own id there only while it owns the lock.
class MXUserNativeLock {
  public:
    MXUserNativeLock() = default;
    ~MXUserNativeLock() { pthread_mutex_destroy(&mutex_); }
    MXUserNativeLock(const MXUserNativeLock&) = delete;
    MXUserNativeLock& operator=(const MXUserNativeLock&) = delete;

    void Acquire() {
        const VThreadID self = VThread_CurID();
        if (Owner() == self) {
            SetCount(Count() + 1);
            return;
        }
        pthread_mutex_lock(&mutex_);
        Take(self, 1);
    }

    bool TryAcquire() {
        const VThreadID self = VThread_CurID();
        if (Owner() == self) {
            SetCount(Count() + 1);
            return true;
        }
        if (pthread_mutex_trylock(&mutex_) != 0) {
            return false;
        }
        Take(self, 1);
        return true;
    }

    // A free lock stays free.
    void Release() {
        const int32_t count = Count();
        if (count == 1) {
            Take(kNobody, 0);
            pthread_mutex_unlock(&mutex_);
        } else if (count > 1) {
            SetCount(count - 1);
        }
    }

    bool IsHeldByCaller() const { return Owner() == VThread_CurID(); }
    int32_t Count() const { return count_.load(std::memory_order_relaxed); }
    const void* OwnerAddress() const { return &owner_; }

    // Waits on `condition` with all acquisitions of the caller given up, and has them back on
    // return. Null `deadline` (monotonic) for none. Returns the result of the native wait.
    int Wait(pthread_cond_t* condition, const timespec* deadline) {
        const int32_t count = Count();
        Take(kNobody, 0);
        const int result = deadline == nullptr ? pthread_cond_wait(condition, &mutex_)
                                               : pthread_cond_clockwait(condition, &mutex_,
                                                                        CLOCK_MONOTONIC, deadline);
        Take(VThread_CurID(), count);
        return result;
    }

  private:
    static constexpr VThreadID kNobody = ~VThreadID{0};

    VThreadID Owner() const { return owner_.load(std::memory_order_relaxed); }
    void SetCount(int32_t count) { count_.store(count, std::memory_order_relaxed); }
    void Take(VThreadID owner, int32_t count) {
        owner_.store(owner, std::memory_order_relaxed);
        SetCount(count);
    }

    pthread_mutex_t mutex_ = PTHREAD_MUTEX_INITIALIZER;
    std::atomic<int32_t> count_ = 0;  // acquisitions of the owner
    std::atomic<VThreadID> owner_ = kNobody;
};
