// Bags: tables of a fixed size, of integers under integer keys, that all threads share. A key may
// come several times.
//
// Any number of threads use a bag at once, without locks: no call waits for another thread. A call
// that looks for an entry may miss one that is removed or inserted meanwhile, but never mixes two.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

struct VpBagSlot {
    std::atomic<uint64_t> state;  // VpBagState, and above it a count of its changes
    // Of the entries whose search begins at this slot: how many there are in the lower half, and
    // above it how far behind this slot the farthest has been.
    std::atomic<uint64_t> home;
    std::atomic<uint64_t> key;
    std::atomic<uint64_t> value;
};

// In the heap of variables. Zeroed but for capacity and name, it is an empty bag.
struct VpBag {
    uint64_t capacity;  // a power of two, at most 65,536
    uint8_t reserved[24];
    char name[64];
    VpBagSlot slots[];
};
static_assert(sizeof(VpBagSlot) == 32 && offsetof(VpBag, slots) == 96);

// These throw a VpError (error.h): for a full bag, and for a key that isn't there.
void VpBagInsert(VpBag* bag, uint64_t key, uint64_t value);
uint64_t VpBagRead(VpBag* bag, uint64_t key, bool remove);

// The next entry at or behind slot `*cursor`, which then moves behind it. False at the end.
bool VpBagIterate(const VpBag* bag, uint64_t* cursor, uint64_t* key, uint64_t* value);
