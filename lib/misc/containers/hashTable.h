// A dictionary from strings or integers to pointers, with chained entries.
//
// The number of buckets is fixed, entries never move, and new ones are at the front of their
// chain. An atomic table lets any number of threads look up, insert and replace at the same time
// without a lock. Removing is never safe beside other threads: there, retire an entry by replacing
// its value (by null, say). Any other table is used under its owner's lock.
//
// Memory exhaustion ends the process; missing keys are no failure.
#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

// Flags of HashTable_Alloc: one key type, and any of the others.
enum HashTableFlags : uint32_t {
    HASH_STRING_KEY = 0,
    HASH_ISTRING_KEY = 1,  // letters of either case are the same key
    HASH_INT_KEY = 2,
    HASH_FLAG_ATOMIC = 0x08,
    HASH_FLAG_COPYKEY = 0x10,  // the table keeps its own copies of string keys
};
constexpr HashTableFlags operator|(HashTableFlags a, HashTableFlags b) {
    return static_cast<HashTableFlags>(uint32_t{a} | uint32_t{b});
}

// A key as the table's type has it: a string, an integer, or an address as an integer. A table
// without HASH_FLAG_COPYKEY keeps the pointer of an inserted string, which must outlive its entry.
class HashTableKey {
  public:
    HashTableKey(const char* string) : word_(reinterpret_cast<uintptr_t>(string)) {}
    template <std::integral T>
    HashTableKey(T integer) : word_(static_cast<uint64_t>(integer)) {}
    static HashTableKey FromAddress(const void* address) {
        return reinterpret_cast<uintptr_t>(address);
    }

    const char* String() const { return reinterpret_cast<const char*>(word_); }
    uint64_t Integer() const { return word_; }

  private:
    uint64_t word_;
};

struct HashTable;

// Called on a value that the table drops or replaces. The table owns its values exactly when it
// has such a function.
using HashTableFreeEntryFn = void (*)(void* value);

// `numEntries`, the number of buckets, is a power of two above 1: anything else ends the process.
std::unique_ptr<HashTable> HashTable_Alloc(uint32_t numEntries, HashTableFlags flags,
                                           HashTableFreeEntryFn freeEntryFn = nullptr);
// The table at `*table`, made by the first call. Safe on any thread; all get the same table.
HashTable* HashTable_GetOrAlloc(HashTable** table, uint32_t numEntries, HashTableFlags flags,
                                HashTableFreeEntryFn freeEntryFn = nullptr);
// Frees the table with its entries. Null is allowed. A unique_ptr calls it by itself.
void HashTable_Free(HashTable* table);
// Removes all entries.
void HashTable_Clear(HashTable* table);

template <>
struct std::default_delete<HashTable> {
    void operator()(HashTable* table) const { HashTable_Free(table); }
};

// True when the key is present. `*value` is only set then.
bool HashTable_Lookup(const HashTable* table, HashTableKey key, void** value = nullptr);
// False, with nothing changed, when the key is present.
bool HashTable_Insert(HashTable* table, HashTableKey key, void* value);
// The value under the key, which is the given one when the key is new.
void* HashTable_LookupOrInsert(HashTable* table, HashTableKey key, void* value);
// True when the key was present; its old value has been freed.
bool HashTable_ReplaceOrInsert(HashTable* table, HashTableKey key, void* value);
// True when the key held `oldValue`, which has been replaced and freed.
bool HashTable_ReplaceIfEqual(HashTable* table, HashTableKey key, void* oldValue, void* newValue);
// True when the key was present. Its value is handed to the caller, or freed when `value` is null.
bool HashTable_LookupAndDelete(HashTable* table, HashTableKey key, void** value);
bool HashTable_Delete(HashTable* table, HashTableKey key);

// The same for pointers of any type.
template <typename T>
bool HashTable_Lookup(const HashTable* table, HashTableKey key, T** value) {
    void* found;
    if (!HashTable_Lookup(table, key, &found)) {
        return false;
    }
    *value = static_cast<T*>(found);
    return true;
}
template <typename T>
bool HashTable_LookupAndDelete(HashTable* table, HashTableKey key, T** value) {
    void* found;
    if (!HashTable_LookupAndDelete(table, key, &found)) {
        return false;
    }
    *value = static_cast<T*>(found);
    return true;
}

size_t HashTable_GetNumElements(const HashTable* table);

// All keys, or all values, bucket by bucket and in each from the newest to the oldest.
std::vector<HashTableKey> HashTable_KeyArray(const HashTable* table);
std::vector<void*> HashTable_ValueArray(const HashTable* table);

// Calls the visitor for every entry in the same order until it returns something other than 0, and
// returns that, else 0. The visitor may delete the entry that it is called for.
using HashTableVisitor = std::function<int(HashTableKey key, void* value)>;
int HashTable_ForEach(const HashTable* table, const HashTableVisitor& visitor);
