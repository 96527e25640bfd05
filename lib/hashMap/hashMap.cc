// A map from keys to values of fixed sizes, both kept by value in one array.
//
// Open addressing: a key is in the first slot from its hash on that was free. A removed entry
// leaves its slot marked as deleted where entries may be behind it, so that they are still
// found.
#include "lib/hashMap/hashMap.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "lib/misc/allocate.h"
#include "lib/misc/memUtil.h"
#include "lib/panic/panic.h"

#undef VERIFY_SOURCE
#define VERIFY_SOURCE "lib/hashMap/hashMap"

namespace {

// Never a valid index: the capacity is at most UINT32_MAX, so the last slot is at most UINT32_MAX
// - 1.
constexpr uint32_t kNone = UINT32_MAX;

// kEmpty has to be 0, because new arrays come from calloc and their slots count as empty without
// further setup.
enum SlotState : uint32_t { kEmpty = 0, kUsed = 1, kDeleted = 2 };

// Key and value follow.
struct Slot {
    SlotState state;
    uint32_t hash;
};

size_t RoundUp(size_t size, size_t alignment) {
    // Works for any alignment but 0, not just powers of two: 12 rounded up to 8 is 19 / 8 * 8 =
    // 16.
    return (size + alignment - 1) / alignment * alignment;
}

// What a type of this size may need.
size_t Alignment(size_t size) { return size % 8 == 0 ? 8 : 4; }

}  // namespace

// Slots are entrySize bytes apart, each with its header, the key right behind it and the value at
// dataOffset. numEntries and numDeleted must match the slots' states, since growth and cleaning up
// are decided from them alone.
struct HashMap {
    HeapPtr<char> entries;
    uint32_t capacity;  // slots
    uint32_t numEntries;
    uint32_t numDeleted;  // slots
    uint32_t alpha;       // grows when numEntries * alpha reaches the capacity
    size_t keySize;
    size_t dataSize;
    size_t dataOffset;
    size_t entrySize;
};

namespace {

Slot* At(const HashMap* map, uint32_t index) {
    return reinterpret_cast<Slot*>(map->entries.get() + index * map->entrySize);
}
char* Key(Slot* slot) { return reinterpret_cast<char*>(slot + 1); }
char* Data(const HashMap* map, Slot* slot) {
    return reinterpret_cast<char*>(slot) + map->dataOffset;
}

// Covers all bytes of the key, as does the comparison in Probe. Padding inside a key therefore has
// to be set the same way each time, or equal keys won't match. The arithmetic wraps at 32 bits; a
// single byte 1 gives 5381 * 33 + 1 = 177574.
uint32_t Hash(const HashMap* map, const void* key) {
    uint32_t hash = 5381;
    for (size_t i = 0; i < map->keySize; i++) {
        hash = hash * 33 + static_cast<const uint8_t*>(key)[i];
    }
    return hash;
}

struct Place {
    uint32_t found = kNone;     // the key's slot
    uint32_t reusable = kNone;  // without one, the first slot that could take the key
};

// Looks for the key from its hash on, wrapping at the end, for at most one round. With
// constantTime only the comparison of the key bytes changes; how many slots are visited still
// depends on the map.
Place Probe(const HashMap* map, const void* key, uint32_t hash, bool constantTime) {
    Place place;
    uint32_t index = hash % map->capacity;
    for (uint32_t i = 0; i < map->capacity; i++) {
        Slot* slot = At(map, index);
        switch (slot->state) {
            case kUsed:
                if (slot->hash == hash &&
                    !(constantTime ? Util_ConstTimeMemcmp(Key(slot), key, map->keySize)
                                   : memcmp(Key(slot), key, map->keySize) != 0)) {
                    place.found = index;
                    return place;
                }
                break;
            case kEmpty:
            case kDeleted:
                // Remembers the first free slot but goes on past deleted ones, as the key may
                // still be behind them. Stopping here would let HashMap_Put store the same key
                // twice. Only an empty slot proves that the key is absent.
                if (place.reusable == kNone) {
                    place.reusable = index;
                }
                if (slot->state == kEmpty) {
                    return place;
                }
                break;
            default:
                NOT_REACHED();
        }
        index = index + 1 == map->capacity ? 0 : index + 1;
    }
    return place;
}

// Takes a slot that is empty or deleted, for a key that isn't in the map yet; on a used slot
// numEntries would count too much.
void Store(HashMap* map, uint32_t index, uint32_t hash, const void* key, const void* data) {
    Slot* slot = At(map, index);
    map->numDeleted -= slot->state == kDeleted;
    slot->state = kUsed;
    slot->hash = hash;
    memcpy(Key(slot), key, map->keySize);
    memcpy(Data(map, slot), data, map->dataSize);
    map->numEntries++;
}

bool IsFull(const HashMap* map, uint32_t capacity) {
    // The product is taken in 64 bits, since two 32-bit factors could overflow. With alpha 2 and
    // 20 slots, 9 entries give 18 and fit, while 10 give 20 and count as full.
    return uint64_t{map->numEntries} * map->alpha >= capacity;
}

// The capacity that the map needs for one more key.
uint32_t WantedCapacity(const HashMap* map) {
    uint32_t capacity = map->capacity;
    while (IsFull(map, capacity) && capacity != UINT32_MAX) {
        // Doubling stops at UINT32_MAX instead of overflowing; from there on the map fills up
        // beyond what alpha asks for.
        capacity = capacity > UINT32_MAX / 2 ? UINT32_MAX : capacity * 2;
    }
    if (map->numEntries == UINT32_MAX) {
        Panic("Ran out of room in the hashtable\n");
    }
    return capacity;
}

// Moves all entries into a new array. The map stays as it is when there is no memory for one.
void Rebuild(HashMap* map, uint32_t capacity) {
    HeapPtr<char> entries{static_cast<char*>(calloc(capacity, map->entrySize))};
    if (!entries) {
        return;
    }
    // The old array stays alive in this local until its entries are copied. Probe and Store
    // already work on the new one, so the capacity has to be exchanged before the loop too.
    HeapPtr<char> old = std::exchange(map->entries, std::move(entries));
    uint32_t oldCapacity = std::exchange(map->capacity, capacity);
    map->numEntries = 0;
    map->numDeleted = 0;
    for (uint32_t i = 0; i < oldCapacity; i++) {
        auto* slot = reinterpret_cast<Slot*>(old.get() + i * map->entrySize);
        if (slot->state == kUsed) {
            // The stored hash saves computing it again. The keys are distinct and the new array
            // has at least as many slots, so a reusable one is there. Deleted slots aren't copied,
            // which is how they go away.
            Place place = Probe(map, Key(slot), slot->hash, false);
            Store(map, place.reusable, slot->hash, Key(slot), Data(map, slot));
        }
    }
}

// The result points into the array, so writing through it changes the stored value. It is valid
// until a HashMap_Put rebuilds the array.
void* Get(const HashMap* map, const void* key, bool constantTime) {
    Place place = Probe(map, key, Hash(map, key), constantTime);
    return place.found == kNone ? nullptr : Data(map, At(map, place.found));
}

}  // namespace

std::unique_ptr<HashMap> HashMap_AllocMap(uint32_t numEntries, size_t keySize, size_t dataSize) {
    return HashMapAllocMapAlpha(numEntries, 2, keySize, dataSize);
}

std::unique_ptr<HashMap> HashMapAllocMapAlpha(uint32_t numEntries, uint32_t alpha, size_t keySize,
                                              size_t dataSize) {
    uint32_t capacity;
    VERIFY(alpha != 0);
    // At least one entry is assumed, so the capacity is never 0 and Probe can divide by it. For 10
    // entries and alpha 2 there are 20 slots, and the map first grows when the 11th key is put.
    if (__builtin_mul_overflow(std::max(numEntries, 1u), alpha, &capacity)) {
        return nullptr;
    }
    // A 4-byte key and an 8-byte value: the key ends at 8 + 4 = 12, the value starts at 16 and an
    // entry takes 24 bytes. Rounding up the whole entry keeps the next slot aligned as well.
    size_t dataOffset = RoundUp(sizeof(Slot) + keySize, Alignment(dataSize));
    size_t entrySize =
        RoundUp(dataOffset + dataSize, std::max(Alignment(keySize), Alignment(dataSize)));
    HeapPtr<char> entries{static_cast<char*>(calloc(capacity, entrySize))};
    if (!entries) {
        return nullptr;
    }
    return std::unique_ptr<HashMap>{new HashMap{std::move(entries), capacity, 0, 0, alpha, keySize,
                                                dataSize, dataOffset, entrySize}};
}

void HashMap_DestroyMap(HashMap* map) { delete map; }

bool HashMap_Put(HashMap* map, const void* key, const void* data) {
    uint32_t hash = Hash(map, key);
    Place place = Probe(map, key, hash, false);
    // An existing key is overwritten in place before any growth is considered, so this can't move
    // the array or run out of room.
    if (place.found != kNone) {
        memcpy(Data(map, At(map, place.found)), data, map->dataSize);
        return true;
    }
    uint32_t capacity = WantedCapacity(map);
    // Also rebuilds at the same capacity when over a quarter of the slots are deleted, as those
    // make searches longer: with 20 slots, from the sixth on. Slots move in a rebuild, so the
    // place has to be looked up again.
    if (capacity != map->capacity || map->numDeleted > capacity / 4) {
        Rebuild(map, capacity);
        place = Probe(map, key, hash, false);
    }
    // If Rebuild found no memory, the old array is still used while it has a slot to offer. Only a
    // completely used one makes the call fail, with the map unchanged.
    if (place.reusable == kNone) {
        return false;
    }
    Store(map, place.reusable, hash, key, data);
    return true;
}

void* HashMap_Get(const HashMap* map, const void* key) { return Get(map, key, false); }

void* HashMap_ConstTimeGet(const HashMap* map, const void* key) { return Get(map, key, true); }

bool HashMap_Remove(HashMap* map, const void* key) {
    Place place = Probe(map, key, Hash(map, key), false);
    if (place.found == kNone) {
        return false;
    }
    // Only the state changes; key and value bytes stay until the slot is used again or the array
    // is replaced.
    At(map, place.found)->state = kDeleted;
    map->numEntries--;
    map->numDeleted++;
    return true;
}

// Keeps the array and its capacity. Since every slot becomes empty, deleted ones included, no
// search can break off too early.
void HashMap_Clear(HashMap* map) {
    for (uint32_t i = 0; i < map->capacity; i++) {
        At(map, i)->state = kEmpty;
    }
    map->numEntries = 0;
    map->numDeleted = 0;
}

uint32_t HashMap_Count(const HashMap* map) { return map->numEntries; }

// Visits entries in slot order, which a rebuild can change. The visitor gets pointers into the
// array and must not put new keys: a rebuild would free the array under them. Clearing waits until
// all entries have been visited.
void HashMap_Iterate(HashMap* map, const HashMapVisitor& visitor, bool clear) {
    for (uint32_t i = 0; i < map->capacity; i++) {
        Slot* slot = At(map, i);
        if (slot->state == kUsed) {
            visitor(Key(slot), Data(map, slot));
        }
    }
    if (clear) {
        HashMap_Clear(map);
    }
}
