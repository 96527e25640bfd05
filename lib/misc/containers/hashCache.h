// A cache of a fixed capacity that drops the entry which wasn't used for the longest time.
//
// It keeps pointers and owns neither keys nor values: whatever an entry refers to is released by
// the evict function, which is called exactly once for every entry that leaves the cache. By then
// the cache has let go of the entry. A cache is used on one thread or under its owner's lock.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>

struct HashCache;

// The low bits pick the place and the top 16 bits filter comparisons: both need to be well mixed
// (CityHash64 in lib/misc/encoding/cityHash.h).
using HashCacheHashFn = uint64_t (*)(const void* key);
using HashCacheEqualFn = bool (*)(const void* key, const void* entryKey);
using HashCacheEvictFn = void (*)(void* key, void* value);

// Evicts all entries and frees the cache. Null is allowed. A unique_ptr calls it by itself.
void HashCache_Destroy(HashCache* cache);

template <>
struct std::default_delete<HashCache> {
    void operator()(HashCache* cache) const { HashCache_Destroy(cache); }
};

// `capacity` is 1 to 16,384 entries: anything else ends the process.
std::unique_ptr<HashCache> HashCache_Create(uint32_t capacity, HashCacheHashFn hashFn,
                                            HashCacheEqualFn equalFn, HashCacheEvictFn evictFn);

// Stores the pair as the most recently used one. A present entry with an equal key takes over the
// new key, and is evicted if it had another value; a full cache evicts its oldest entry.
void HashCache_Insert(HashCache* cache, void* key, void* value);
// The value, whose entry becomes the most recently used one; or null. `hash` is what the cache's
// function gives for the key.
void* HashCache_Lookup(HashCache* cache, const void* key, uint64_t hash);
// Evicts the key's entry. False when there is none.
bool HashCache_Remove(HashCache* cache, const void* key);
// Does nothing on an empty cache.
void HashCache_EvictOldest(HashCache* cache);
void HashCache_Clear(HashCache* cache);
// Calls the visitor for every entry. It may remove the entry that it is called for.
void HashCache_ForEach(HashCache* cache,
                       const std::function<void(void* key, void* value)>& visitor);

uint32_t HashCache_GetCapacity(const HashCache* cache);
uint32_t HashCache_GetNumUsed(const HashCache* cache);
