// How work that is split into pieces comes together again: the counter of a request, the progress
// of a long job, and the lock under which the pieces of one open chain are issued and completed.
#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <vector>

#include "lib/disklib/diskLibError.h"
#include "lib/objlib/objLib.h"

using DiskLibDoneFn = void (*)(void* clientData, DiskLibError result);

// ---- The chain's lock ------------------------------------------------------------------------

// One for each open chain, recursive. It guards the state of the chain's links and extents: whoever
// issues a request holds it, and so does every completion of an object's I/O, on whatever thread.
// Nobody waits for another thread's completions while holding it.
class DiskChainLock {
  public:
    void Acquire() {
        mutex_.lock();
        depth_++;
    }
    void Release();
    // Called with the lock held: the callback runs on this thread as soon as it has let go of the
    // lock altogether. For the completions of the library's callers, which take locks of their own.
    void Defer(DiskLibDoneFn done, void* clientData, DiskLibError result);

  private:
    struct Deferred {
        DiskLibDoneFn done;
        void* clientData;
        DiskLibError result;
    };

    std::recursive_mutex mutex_;
    uint32_t depth_ = 0;
    Deferred first_ = {};  // most releases have one at most
    std::vector<Deferred> more_;
};

// Holds the lock until the end of a scope. A null lock is held by doing nothing.
class [[nodiscard]] DiskChainLockScope {
  public:
    explicit DiskChainLockScope(DiskChainLock* lock) : lock_(lock) {
        if (lock_ != nullptr) {
            lock_->Acquire();
        }
    }
    ~DiskChainLockScope() {
        if (lock_ != nullptr) {
            lock_->Release();
        }
    }
    DiskChainLockScope(const DiskChainLockScope&) = delete;
    DiskChainLockScope& operator=(const DiskChainLockScope&) = delete;

  private:
    DiskChainLock* const lock_;
};

// ---- Counters --------------------------------------------------------------------------------

// Every piece of a request credits its bytes once; whoever credits the last ones runs the callback,
// which may free the counter. So a counter must not be touched after crediting all one owes it.
struct DiskLibIOCounter {
    std::atomic<uint64_t> remainingBytes = 0;
    std::atomic<DiskLibError> result = DISKLIB_SUCCESS;  // the last failure credited
    DiskLibDoneFn callback = nullptr;                    // may be null
    void* clientData = nullptr;
    bool freeWhenDone = false;  // it was made with new
};

void DiskLibIOCounter_Init(DiskLibIOCounter* counter, uint64_t bytes, DiskLibDoneFn callback,
                           void* clientData);
// A counter that frees itself after its callback.
DiskLibIOCounter* DiskLibIOCounter_Create(uint64_t bytes, DiskLibDoneFn callback, void* clientData);
// Crediting 0 bytes only records a failure.
void DiskLibIOCounter_Done(DiskLibIOCounter* counter, uint64_t bytes, DiskLibError result);

// One piece that is queued on an object: DiskLibIOCounter_PieceDone is the object's completion, and
// the record its client data. It takes `lock` (may be null), credits the counter and frees the
// record. A transfer that ends short of `bytes` is a failure.
struct DiskLibIOPiece;
DiskLibIOPiece* DiskLibIOCounter_PieceCreate(DiskLibIOCounter* counter, uint64_t bytes,
                                             DiskChainLock* lock);
void DiskLibIOCounter_PieceDone(void* piece, uint32_t id, uint64_t bytesDone, ObjLibError error);

// ---- Progress --------------------------------------------------------------------------------

// How a caller follows a long job. The function, which may be null, returns false to cancel.
struct DiskLibProgressCallback {
    bool (*function)(void* clientData, uint64_t done, uint64_t total) = nullptr;
    void* clientData = nullptr;
};

// In sectors. The callback is called about a thousand times in all.
struct DiskLibProgress {
    DiskLibProgress(uint64_t totalSectors, DiskLibProgressCallback progressCallback);

    uint64_t total;
    uint64_t done = 0;
    uint64_t step;
    DiskLibProgressCallback callback;
    bool cancelled = false;
    bool finished = false;
};

// Adds the bytes to what is done. False once the caller has cancelled. Null is allowed.
bool DiskLibProgress_Update(DiskLibProgress* progress, uint64_t bytes);
