// Compares the ranks of the locks that a thread takes, in Debug and sanitizer builds: whoever waits
// for a lock while holding one of the same or a higher rank ends the process, with both names, even
// when no deadlock comes of it this time. Other builds don't count, and these calls are empty
// there.
//
// Locks that never make a thread wait (rank locks, events, semaphores) don't take part, and nor
// does a lock of rank 0. A lock that is shared with the monitor is counted at the shared record, so
// that both ways to it are one.
#pragma once

#include <cstdint>

#ifdef QEV_CHECK_LOCK_ORDER

// Before the calling thread waits for the lock. `name` lives as long as the lock; null for a lock
// that is known by its address.
void LockOrder_Acquire(const void* lock, uint32_t rank, const char* name);
void LockOrder_TryAcquired(const void* lock, uint32_t rank, const char* name);
void LockOrder_Release(const void* lock);
// The lock is destroyed while the calling thread holds it.
void LockOrder_Forget(const void* lock);

#else

inline void LockOrder_Acquire(const void*, uint32_t, const char*) {}
inline void LockOrder_TryAcquired(const void*, uint32_t, const char*) {}
inline void LockOrder_Release(const void*) {}
inline void LockOrder_Forget(const void*) {}

#endif
