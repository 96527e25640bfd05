// A map from keys to values of fixed sizes, both kept by value in one array.
//
// A lookup touches that array only and allocates nothing. The array doubles when it is half full.
// Keys are compared as bytes: clear the padding of a record. The memory of a value is aligned like
// a type of its size, to at most 8 bytes. A map is used under its owner's lock.
//
// Only lib/quarnSockets uses it so far.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>

struct HashMap;

// Null is allowed. A unique_ptr calls it by itself.
void HashMap_DestroyMap(HashMap* map);

template <>
struct std::default_delete<HashMap> {
    void operator()(HashMap* map) const { HashMap_DestroyMap(map); }
};

// A map with room for `numEntries` entries, or null when memory runs out. It grows as soon as the
// number of entries times `alpha` reaches the number of slots.
std::unique_ptr<HashMap> HashMap_AllocMap(uint32_t numEntries, size_t keySize, size_t dataSize);
std::unique_ptr<HashMap> HashMapAllocMapAlpha(uint32_t numEntries, uint32_t alpha, size_t keySize,
                                              size_t dataSize);

// Copies key and value into the map, over the value that the key has. False when memory for a
// larger array ran out and the old one is full.
[[nodiscard]] bool HashMap_Put(HashMap* map, const void* key, const void* data);
// The value, valid until a new key is put; or null.
void* HashMap_Get(const HashMap* map, const void* key);
// The same for secret keys: takes as long wherever the keys differ.
void* HashMap_ConstTimeGet(const HashMap* map, const void* key);
// True when the key was present.
bool HashMap_Remove(HashMap* map, const void* key);
void HashMap_Clear(HashMap* map);
uint32_t HashMap_Count(const HashMap* map);

// Calls the visitor for every entry, in the order of the array. With `clear` the map is empty
// afterwards. The visitor may remove entries, but not put any.
using HashMapVisitor = std::function<void(const void* key, void* data)>;
void HashMap_Iterate(HashMap* map, const HashMapVisitor& visitor, bool clear = false);
