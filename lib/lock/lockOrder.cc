/*
 * Keeps an array of the ranked locks that the calling thread holds, each with a count of how often
 * it was taken. A first blocking acquisition is compared with the highest rank held and then
 * recorded; taking the lock again only counts. A try is recorded without comparison, since it
 * never waits. Releases of locks that aren't in the array are ignored, which covers those of rank
 * 0.
 */
#include "lib/lock/lockOrder.h"

#ifdef QEV_CHECK_LOCK_ORDER

#include <algorithm>
#include <cstdio>
#include <iterator>
#include <string>

#include "lib/lock/userLock.h"
#include "lib/panic/panic.h"

namespace {

struct Held {
    const void* lock;
    const char* name;
    uint32_t rank;
    uint32_t count;
};

// A thread that holds more than these at once has the rest uncounted.
constexpr uint32_t kMostHeld = 64;
constinit thread_local Held held[kMostHeld] = {};
constinit thread_local uint32_t numHeld = 0;
constinit thread_local bool isReporting = false;  // which takes locks itself

Held* Find(const void* lock) {
    for (uint32_t i = numHeld; i-- > 0;) {
        if (held[i].lock == lock) {
            return &held[i];
        }
    }
    return nullptr;
}

void Remove(Held* item) {
    // Closes the gap and keeps the order of taking. Locks may be released in any order.
    std::copy(item + 1, held + numHeld, item);
    numHeld--;
}

std::string Describe(const Held& item) {
    char text[160];
    if (item.name != nullptr) {
        snprintf(text, sizeof text, "%s (rank 0x%x)", item.name, item.rank);
    } else {
        snprintf(text, sizeof text, "MX_%p (rank 0x%x)", item.lock, item.rank);
    }
    return text;
}

void Check(const Held& wanted) {
    const Held* highest = nullptr;
    for (uint32_t i = 0; i < numHeld; i++) {
        // The last lock taken needn't have the highest rank, as a try may add a lower one, so all
        // are compared.
        if (highest == nullptr || held[i].rank > highest->rank) {
            highest = &held[i];
        }
    }
    // Equal ranks fail too: holding ranks 1000 and 1101, a thread may wait for 1102 but not for
    // another lock of 1101.
    if (highest == nullptr || highest->rank < wanted.rank || isReporting || MXUser_IsInPanic()) {
        return;
    }
    // Set before the panic, whose own locks would otherwise be checked and report again.
    isReporting = true;
    Panic("Lock order: %s is taken while %s is held.\n", Describe(wanted).c_str(),
          Describe(*highest).c_str());
}

void Add(const Held& item) {
    if (numHeld < kMostHeld) {
        held[numHeld++] = item;
    }
}

}  // namespace

void LockOrder_Acquire(const void* lock, uint32_t rank, const char* name) {
    if (Held* const mine = Find(lock)) {
        mine->count++;
    } else if (rank != 0) {
        const Held wanted = {lock, name, rank, 1};
        Check(wanted);
        Add(wanted);
    }
}

void LockOrder_TryAcquired(const void* lock, uint32_t rank, const char* name) {
    if (Held* const mine = Find(lock)) {
        mine->count++;
    } else if (rank != 0) {
        Add({lock, name, rank, 1});
    }
}

void LockOrder_Release(const void* lock) {
    if (Held* const mine = Find(lock); mine != nullptr && --mine->count == 0) {
        Remove(mine);
    }
}

void LockOrder_Forget(const void* lock) {
    if (Held* const mine = Find(lock)) {
        Remove(mine);
    }
}

#endif
