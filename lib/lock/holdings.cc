/*
 * Keeps each thread's held locks in a linked list whose head is a thread-local entry and whose
 * others are allocated. New entries go right behind the head.
 */
#include "lib/lock/holdings.h"

namespace {

// Always the head of the thread's list, in use or free.
constinit thread_local LockHolding first = {};

}  // namespace

LockHolding* LockHolding_Find(const void* lock) {
    LockHolding* holding = &first;
    while (holding != nullptr && holding->lock != lock) {
        holding = holding->next;
    }
    return holding;
}

void LockHolding_Add(const void* lock, int state) {
    if (first.lock == nullptr) {
        first.lock = lock;
        first.state = state;
    } else {
        first.next = new LockHolding{lock, state, first.next};
    }
}

void LockHolding_Remove(LockHolding* holding) {
    // The head isn't allocated, so it is only marked free; its link stays, since other entries may
    // follow.
    if (holding == &first) {
        first.lock = nullptr;
        return;
    }
    LockHolding* before = &first;
    while (before->next != holding) {
        before = before->next;
    }
    before->next = holding->next;
    delete holding;
}
