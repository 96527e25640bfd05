// A cache of a fixed capacity that drops the entry which wasn't used for the longest time.
//
// The entries are in an open-addressing table of at least twice the capacity. An eviction closes
// the gap that it leaves, so that the table stays as fast as a fresh one. The entries form a ring
// in the order of their use, closed by a sentinel behind the last slot.
#include "lib/misc/containers/hashCache.h"

#include <bit>
#include <utility>
#include <vector>

#include "lib/panic/panic.h"

namespace {

constexpr uint32_t kMaxCapacity = 16384;  // the ring's links have 16 bits
constexpr uint16_t kFree = UINT16_MAX;

struct Entry {
    uint16_t home = kFree;  // the slot that the key's hash names; kFree in a free slot
    uint16_t prev = 0;      // used less recently; the sentinel's is the most recent entry
    uint16_t next = 0;
    uint16_t tag = 0;  // the top bits of the key's hash
    void* key = nullptr;
    void* value = nullptr;
};

uint16_t Tag(uint64_t hash) { return static_cast<uint16_t>(hash >> 48); }

}  // namespace

struct HashCache {
    std::vector<Entry> entries;  // the last one is the sentinel
    uint32_t mask;
    uint32_t capacity;
    uint32_t used;
    HashCacheHashFn hashFn;
    HashCacheEqualFn equalFn;
    HashCacheEvictFn evictFn;
};

namespace {

Entry& Sentinel(HashCache* cache) { return cache->entries.back(); }

void Unlink(HashCache* cache, const Entry& entry) {
    cache->entries[entry.prev].next = entry.next;
    cache->entries[entry.next].prev = entry.prev;
}

void LinkAsNewest(HashCache* cache, uint32_t index) {
    Entry& sentinel = Sentinel(cache);
    Entry& entry = cache->entries[index];
    entry.prev = sentinel.prev;
    entry.next = static_cast<uint16_t>(cache->mask + 1);
    cache->entries[sentinel.prev].next = static_cast<uint16_t>(index);
    sentinel.prev = static_cast<uint16_t>(index);
}

// The slot that has the key, or the free one where it belongs.
uint32_t Probe(const HashCache* cache, const void* key, uint64_t hash) {
    uint32_t index = hash & cache->mask;
    for (;; index = (index + 1) & cache->mask) {
        const Entry& entry = cache->entries[index];
        if (entry.home == kFree || (entry.tag == Tag(hash) && cache->equalFn(key, entry.key))) {
            return index;
        }
    }
}

bool IsUsed(const HashCache* cache, uint32_t index) { return cache->entries[index].home != kFree; }

void Evict(HashCache* cache, uint32_t index) {
    Entry evicted = cache->entries[index];
    Unlink(cache, evicted);
    cache->used--;
    // Entries behind the gap move into it unless their own place lies behind it, too.
    uint32_t gap = index;
    for (uint32_t i = (gap + 1) & cache->mask; IsUsed(cache, i); i = (i + 1) & cache->mask) {
        const Entry& entry = cache->entries[i];
        if (((i - entry.home) & cache->mask) >= ((i - gap) & cache->mask)) {
            cache->entries[entry.prev].next = static_cast<uint16_t>(gap);
            cache->entries[entry.next].prev = static_cast<uint16_t>(gap);
            cache->entries[gap] = entry;
            gap = i;
        }
    }
    cache->entries[gap].home = kFree;
    cache->evictFn(evicted.key, evicted.value);
}

}  // namespace

std::unique_ptr<HashCache> HashCache_Create(uint32_t capacity, HashCacheHashFn hashFn,
                                            HashCacheEqualFn equalFn, HashCacheEvictFn evictFn) {
    VERIFY(capacity >= 1 && capacity <= kMaxCapacity);
    uint32_t tableSize = std::bit_ceil(2 * capacity);
    std::unique_ptr<HashCache> cache{new HashCache{.entries = std::vector<Entry>(tableSize + 1),
                                                   .mask = tableSize - 1,
                                                   .capacity = capacity,
                                                   .used = 0,
                                                   .hashFn = hashFn,
                                                   .equalFn = equalFn,
                                                   .evictFn = evictFn}};
    Sentinel(cache.get()).prev = Sentinel(cache.get()).next = static_cast<uint16_t>(tableSize);
    return cache;
}

void HashCache_Destroy(HashCache* cache) {
    if (cache) {
        HashCache_Clear(cache);
        delete cache;
    }
}

void HashCache_Insert(HashCache* cache, void* key, void* value) {
    uint64_t hash = cache->hashFn(key);
    uint32_t index = Probe(cache, key, hash);
    Entry& entry = cache->entries[index];
    if (IsUsed(cache, index)) {
        Unlink(cache, entry);
        LinkAsNewest(cache, index);
        void* oldKey = std::exchange(entry.key, key);
        void* oldValue = std::exchange(entry.value, value);
        if (oldValue != value) {
            cache->evictFn(oldKey, oldValue);
        }
        return;
    }
    if (cache->used >= cache->capacity) {
        HashCache_EvictOldest(cache);
        index = Probe(cache, key, hash);
    }
    cache->entries[index] = {.home = static_cast<uint16_t>(hash & cache->mask),
                             .tag = Tag(hash),
                             .key = key,
                             .value = value};
    LinkAsNewest(cache, index);
    cache->used++;
}

void* HashCache_Lookup(HashCache* cache, const void* key, uint64_t hash) {
    uint32_t index = Probe(cache, key, hash);
    if (!IsUsed(cache, index)) {
        return nullptr;
    }
    Unlink(cache, cache->entries[index]);
    LinkAsNewest(cache, index);
    return cache->entries[index].value;
}

bool HashCache_Remove(HashCache* cache, const void* key) {
    uint32_t index = Probe(cache, key, cache->hashFn(key));
    if (!IsUsed(cache, index)) {
        return false;
    }
    Evict(cache, index);
    return true;
}

void HashCache_EvictOldest(HashCache* cache) {
    if (cache->used != 0) {
        Evict(cache, Sentinel(cache).next);
    }
}

void HashCache_Clear(HashCache* cache) {
    while (cache->used != 0) {
        HashCache_EvictOldest(cache);
    }
}

void HashCache_ForEach(HashCache* cache,
                       const std::function<void(void* key, void* value)>& visitor) {
    // A removal pulls later entries forward. From a free slot on, none of them was seen before.
    uint32_t start = 0;
    while (IsUsed(cache, start)) {
        start++;
    }
    for (uint32_t i = 1; i <= cache->mask; i++) {
        uint32_t index = (start + i) & cache->mask;
        for (uint32_t used = 0; used != cache->used && IsUsed(cache, index);) {
            used = cache->used;
            visitor(cache->entries[index].key, cache->entries[index].value);
        }
    }
}

uint32_t HashCache_GetCapacity(const HashCache* cache) { return cache->capacity; }

uint32_t HashCache_GetNumUsed(const HashCache* cache) { return cache->used; }
