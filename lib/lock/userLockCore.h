// What all kinds of locks share, for the sources of this directory.
#pragma once

#include <ctime>

#include <atomic>
#include <cstdint>
#include <string>

#include "lib/lock/mxHooks.h"

// The kind of a lock, in bits 28 to 31 of its signature.
enum class LockKind : uint32_t {
    RW = 1,
    Rec = 2,
    Rank = 3,
    Excl = 4,
    Semaphore = 5,
    CondVar = 6,
    Event = 8,
};

// Kind and process stamp: tells lock records apart in dumps of memory.
uint32_t MXUserGetSignature(LockKind kind);

// The base of every lock but the condition variable. A lock is on the list of live locks
// from construction to destruction; one bound to a lock of the monitor never is.
struct MXUserHeader {
    using DumpFn = void (*)(const MXUserHeader* header);
    enum Listing { Listed, Unlisted };

    // A null name becomes `kindPrefix` ("R-") and the address of the code that creates the lock.
    MXUserHeader(LockKind kind, const char* name, const char* kindPrefix, const void* creator,
                 uint32_t rank, DumpFn dump, Listing listing = Listed);
    ~MXUserHeader();
    MXUserHeader(const MXUserHeader&) = delete;
    MXUserHeader& operator=(const MXUserHeader&) = delete;

    uint32_t signature;
    const std::string name;
    const uint32_t rank;
    const uint32_t serialNumber;  // in order of creation
    const DumpFn dumpFunc;        // logs the whole lock
    const Listing listing;
    MXUserHeader* next = nullptr;  // on the list, guarded by its mutex; null when unlisted
    MXUserHeader* prev = nullptr;
};

// Logs the fields of the header, below a first line from the lock's own dump.
void MXUserDumpHeader(const MXUserHeader* header);

// The end of every misuse: logs the lock, then ends the process with the message.
[[noreturn]] void MXUserDumpAndPanic(const MXUserHeader* header, const char* format, ...)
    __attribute__((format(printf, 2, 3)));

// The hooks of the locks shared with the monitor; null until they are installed.
const MXUserMXHooks* MXUserGetMXHooks();

// An error of the host that the caller of a lock operation could do nothing about.
[[noreturn]] void MXUserInternalError(const MXUserHeader* header, const char* caller, int error);

// The moment `waitMs` from now on the monotonic clock.
timespec MXUserDeadline(uint32_t waitMs);

// The lock at `slot`, created by the first caller. Racing callers all get the one that was stored.
template <typename Lock, Lock* (*create)(const char*, uint32_t), void (*destroy)(Lock*)>
Lock* MXUserGetOrCreate(Lock** slot, const char* name, uint32_t rank) {
    std::atomic_ref<Lock*> stored(*slot);
    Lock* lock = stored.load(std::memory_order_acquire);
    if (lock == nullptr) {
        Lock* created = create(name, rank);
        if (stored.compare_exchange_strong(lock, created, std::memory_order_acq_rel)) {
            return created;
        }
        destroy(created);
    }
    return lock;
}
