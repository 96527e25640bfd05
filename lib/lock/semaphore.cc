// Counting semaphores.
#include <semaphore.h>

#include <cerrno>

#include <atomic>

#include "lib/lock/userLock.h"
#include "lib/lock/userLockCore.h"
#include "lib/log/log.h"

#ifdef __SANITIZE_THREAD__
#include <sanitizer/tsan_interface.h>
#endif

namespace {

void MXUserDumpSemaphore(const MXUserHeader* header);

}  // namespace

struct MXUserSemaphore : MXUserHeader {
    MXUserSemaphore(const char* name, const void* creator, uint32_t rank)
        : MXUserHeader(LockKind::Semaphore, name, "Sema-", creator, rank, MXUserDumpSemaphore) {
        // The first 0 keeps the semaphore to the threads of this process; the second is the
        // starting count, so a down blocks until the first up.
        sem_init(&nativeSemaphore, 0, 0);  // fails only for counts that are too large
    }

    std::atomic<int32_t> activeUserCount = 0;  // threads inside a down operation
    sem_t nativeSemaphore;
};

namespace {

void MXUserDumpSemaphore(const MXUserHeader* header) {
    const auto* semaphore = static_cast<const MXUserSemaphore*>(header);
    Warning("%s: semaphore @ %p\n", __func__, static_cast<const void*>(semaphore));
    MXUserDumpHeader(header);
    Warning("\treference count %u\n", semaphore->activeUserCount.load());
    Warning("\taddress of native semaphore %p\n",
            static_cast<const void*>(&semaphore->nativeSemaphore));
}

// Takes a unit with `take`, which answers like sem_wait; interruptions are no answer. False on
// `noUnitError`.
template <typename Take>
bool Down(MXUserSemaphore* semaphore, const char* caller, int noUnitError, Take take) {
    // Counted before the call that may block, so that a destroy during the wait is noticed.
    semaphore->activeUserCount++;
    int error;
    do {
        // These calls return -1 and leave the reason in errno, which means nothing after a
        // success.
        error = take(&semaphore->nativeSemaphore) == 0 ? 0 : errno;
    } while (error == EINTR);
    // Callers that have no such outcome pass 0, which makes any failure but an interruption fatal.
    // A try on an empty semaphore gets EAGAIN, its `noUnitError`, and so goes on to return false.
    if (error != 0 && error != noUnitError) {
        MXUserInternalError(semaphore, caller, error);
    }
    semaphore->activeUserCount--;
    return error == 0;
}

}  // namespace

MXUserSemaphore* MXUser_CreateSemaphore(const char* name, uint32_t rank) {
    return new MXUserSemaphore(name, __builtin_return_address(0), rank);
}

MXUserSemaphore* MXUser_GetOrCreateSemaphore(MXUserSemaphore** slot, const char* name,
                                             uint32_t rank) {
    return MXUserGetOrCreate<MXUserSemaphore, MXUser_CreateSemaphore, MXUser_DestroySemaphore>(
        slot, name, rank);
}

void MXUser_DestroySemaphore(MXUserSemaphore* semaphore) {
    if (semaphore == nullptr) {
        return;
    }
    // Finds threads still inside Down; units left in the semaphore don't hinder its destruction.
    if (semaphore->activeUserCount > 0) {
        MXUserDumpAndPanic(semaphore, "%s: Attempted destroy on semaphore while in use\n",
                           __func__);
    }
    sem_destroy(&semaphore->nativeSemaphore);
    delete semaphore;
}

void MXUser_UpSemaphore(MXUserSemaphore* semaphore) {
    // The thread that takes the unit may destroy the semaphore at once: touch it no more.
    if (sem_post(&semaphore->nativeSemaphore) != 0) {
        // A failed post, such as one that would overflow the count, has handed out no unit, so
        // this call hasn't let a waiter go on to destroy the semaphore.
        MXUserInternalError(semaphore, __func__, errno);
    }
}

void MXUser_DownSemaphore(MXUserSemaphore* semaphore) { Down(semaphore, __func__, 0, sem_wait); }

bool MXUser_TimedDownSemaphore(MXUserSemaphore* semaphore, uint32_t waitMs) {
    // Fixed once, as a point in time: a wait taken up again after an interruption keeps the same
    // end, so a 100 ms wait interrupted at 60 ms has 40 ms left.
    const timespec deadline = MXUserDeadline(waitMs);
    const bool taken = Down(semaphore, __func__, ETIMEDOUT, [&](sem_t* native) {
        return sem_clockwait(native, CLOCK_MONOTONIC, &deadline);
    });
#ifdef __SANITIZE_THREAD__
    // Tells the sanitizer that what was written before the matching up is visible here; otherwise
    // it could report races that don't exist.
    __tsan_acquire(&semaphore->nativeSemaphore);  // it doesn't know sem_clockwait
#endif
    return taken;
}

bool MXUser_TryDownSemaphore(MXUserSemaphore* semaphore) {
    // sem_trywait answers EAGAIN when the count is 0, which here is a plain false.
    return Down(semaphore, __func__, EAGAIN, sem_trywait);
}
