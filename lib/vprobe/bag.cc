// An entry is in the first slot that was free when it was inserted, counted from its home slot, and
// a search goes no farther than the home slot says. The state of a slot changes with every entry,
// so whoever finds the same state before and after reading a slot has read one entry.
#include "lib/vprobe/bag.h"

#include <algorithm>

#include "lib/vprobe/error.h"

namespace {

enum VpBagState : uint64_t {
    BAG_FREE = 0,
    BAG_FILLING = 1,
    BAG_OCCUPIED = 2,
    BAG_STATE_MASK = 3,
};
constexpr uint64_t kStateChange = BAG_STATE_MASK + 1;

constexpr uint64_t kHomeCount = 0xffffffff;
constexpr int kHomeDistanceShift = 32;

uint32_t SlotIndex(const VpBag* bag, uint64_t key, uint32_t distance) {
    return (static_cast<uint32_t>(key) * 37 + distance) & static_cast<uint32_t>(bag->capacity - 1);
}

struct Entry {
    uint64_t state;
    uint64_t key;
    uint64_t value;
};

bool ReadSlot(const VpBagSlot& slot, Entry* entry) {
    entry->state = slot.state.load(std::memory_order_acquire);
    if ((entry->state & BAG_STATE_MASK) != BAG_OCCUPIED) {
        return false;
    }
    entry->key = slot.key.load(std::memory_order_acquire);
    entry->value = slot.value.load(std::memory_order_acquire);
    return slot.state.load(std::memory_order_relaxed) == entry->state;
}

void CountIn(VpBagSlot* home, uint64_t distance) {
    uint64_t old = home->home.load();
    uint64_t changed;
    do {
        const uint64_t farthest = std::max(old >> kHomeDistanceShift, distance);
        changed = farthest << kHomeDistanceShift | ((old & kHomeCount) + 1);
    } while (!home->home.compare_exchange_weak(old, changed));
}

void CountOut(VpBagSlot* home) {
    uint64_t old = home->home.load();
    uint64_t changed;
    do {
        changed = (old & kHomeCount) == 1 ? 0 : old - 1;
    } while (!home->home.compare_exchange_weak(old, changed));
}

}  // namespace

void VpBagInsert(VpBag* bag, uint64_t key, uint64_t value) {
    for (uint32_t distance = 0; distance < bag->capacity; distance++) {
        VpBagSlot& slot = bag->slots[SlotIndex(bag, key, distance)];
        uint64_t state = slot.state.load(std::memory_order_relaxed);
        if ((state & BAG_STATE_MASK) != BAG_FREE ||
            !slot.state.compare_exchange_strong(state, state + BAG_FILLING)) {
            continue;
        }
        slot.key.store(key, std::memory_order_release);
        slot.value.store(value, std::memory_order_release);
        // Before the entry can be found, so that nobody removes it first.
        CountIn(&bag->slots[SlotIndex(bag, key, 0)], distance);
        slot.state.store(state + kStateChange + BAG_OCCUPIED, std::memory_order_release);
        return;
    }
    VpThrow("BagOverflowError", "bag '%s' is full, cannot insert key %lu", bag->name, key);
}

uint64_t VpBagRead(VpBag* bag, uint64_t key, bool remove) {
    VpBagSlot& home = bag->slots[SlotIndex(bag, key, 0)];
    const uint64_t farthest = home.home.load() >> kHomeDistanceShift;
    for (uint32_t distance = 0; distance <= farthest; distance++) {
        VpBagSlot& slot = bag->slots[SlotIndex(bag, key, distance)];
        Entry entry;
        if (!ReadSlot(slot, &entry) || entry.key != key) {
            continue;
        }
        if (!remove) {
            return entry.value;
        }
        if (slot.state.compare_exchange_strong(entry.state,
                                               entry.state + kStateChange - BAG_OCCUPIED)) {
            CountOut(&home);
            return entry.value;
        }
    }
    VpThrow("BagKeyError", "key %lu not found in bag '%s'", key, bag->name);
}

bool VpBagIterate(const VpBag* bag, uint64_t* cursor, uint64_t* key, uint64_t* value) {
    for (uint64_t index = *cursor; index < bag->capacity; index++) {
        Entry entry;
        if (ReadSlot(bag->slots[index], &entry)) {
            *cursor = index + 1;
            *key = entry.key;
            *value = entry.value;
            return true;
        }
    }
    return false;
}
