// What the calling thread holds of the locks that several threads can hold at once.
//
// Each thread keeps its own short list, so no lock or table is shared and looking up costs a few
// instructions. The first entry of a thread needs no allocation; it is the only one in nearly every
// thread.
#pragma once

struct LockHolding {
    const void* lock;  // null in a free entry
    int state;         // the lock's own: a mode, or a count
    LockHolding* next;
};

// The entry for `lock`; null when the thread holds none of it.
LockHolding* LockHolding_Find(const void* lock);
void LockHolding_Add(const void* lock, int state);
void LockHolding_Remove(LockHolding* holding);
