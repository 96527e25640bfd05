// A dictionary from strings or integers to pointers, with chained entries.
//
// In an atomic table bucket heads change by compare-and-swap only, and an entry is complete before
// its bucket shows it. Chains never change behind their head while other threads may look.
#include "lib/misc/containers/hashTable.h"

#include <strings.h>

#include <atomic>
#include <bit>
#include <cctype>
#include <cstring>
#include <new>

#include "lib/misc/allocate.h"
#include "lib/panic/panic.h"

#undef VERIFY_SOURCE
#define VERIFY_SOURCE "lib/misc/hashTable"

namespace {

struct Entry {
    // Set before the entry is published. Afterwards only a deletion changes it, in the entry
    // before the deleted one.
    Entry* next;
    HashTableKey key;
    // Atomic because a replacement changes it in place while other threads may read it.
    std::atomic<void*> value;
};

// The low three bits of the flags hold the key type; the other flags start at 0x08.
constexpr uint32_t kKeyTypeMask = 7;

}  // namespace

struct HashTable {
    uint32_t numEntries;  // buckets
    // The base 2 logarithm of numEntries. It is at least 1, or the folding loop in Bucket would
    // not advance.
    uint32_t numBits;
    uint32_t keyType;
    bool atomic;
    bool copyKey;
    HashTableFreeEntryFn freeEntryFn;
    std::atomic<size_t> numElements;
    // Lies in the same allocation as the header, with numEntries elements.
    std::atomic<Entry*> buckets[];
};

namespace {

// Hash and folding decide the order in which callers see the entries.
uint32_t Bucket(const HashTable* table, HashTableKey key) {
    uint32_t hash = 0;
    switch (table->keyType) {
        case HASH_STRING_KEY:
            for (const char* s = key.String(); *s; s++) {
                // For "a", byte 0x61, this gives 0x61 << 5 = 0xC20.
                hash = std::rotl(hash ^ static_cast<uint8_t>(*s), 5);
            }
            break;
        case HASH_ISTRING_KEY:
            for (const char* s = key.String(); *s; s++) {
                // Lower case first, so that keys which SameKey finds equal land in the same
                // bucket. The inner cast keeps negative characters away from tolower, which does
                // not accept them.
                hash = std::rotl(hash ^ static_cast<uint8_t>(tolower(static_cast<uint8_t>(*s))), 5);
            }
            break;
        case HASH_INT_KEY:
            // Mixes the upper half in, so that it counts too. 4 and 5 + 2^32 hash alike, which is
            // why SameKey compares all 64 bits.
            hash =
                static_cast<uint32_t>(key.Integer()) ^ static_cast<uint32_t>(key.Integer() >> 32);
            hash *= 48271;
            break;
        default:
            NOT_REACHED();
    }
    // All digits of numBits bits combined; the fixed number of steps suits the branch predictor.
    uint32_t bucket = 0;
    // With 8 buckets the digits have 3 bits. The hash 0xC20 is 6040 in octal, and 6 ^ 0 ^ 4 ^ 0
    // puts "a" into bucket 2.
    for (uint32_t shift = 0; shift < 32; shift += table->numBits) {
        bucket ^= hash >> shift;
    }
    return bucket & (table->numEntries - 1);
}

// Must agree with Bucket: keys that are equal here need equal hashes, or a lookup would search the
// wrong chain.
bool SameKey(const HashTable* table, HashTableKey a, HashTableKey b) {
    switch (table->keyType) {
        case HASH_STRING_KEY:
            return strcmp(a.String(), b.String()) == 0;
        case HASH_ISTRING_KEY:
            return strcasecmp(a.String(), b.String()) == 0;
        default:
            return a.Integer() == b.Integer();
    }
}

Entry* FindInChain(const HashTable* table, Entry* entry, HashTableKey key) {
    while (entry && !SameKey(table, entry->key, key)) {
        entry = entry->next;
    }
    return entry;
}

// The acquire pairs with the release in FindOrInsert's exchange, so a thread that sees a new entry
// in an atomic table also sees its key, value and next.
Entry* Find(const HashTable* table, HashTableKey key) {
    return FindInChain(table, table->buckets[Bucket(table, key)].load(std::memory_order_acquire),
                       key);
}

// Frees what the table owns of an entry, but for its value.
void FreeEntry(const HashTable* table, Entry* entry) {
    if (table->copyKey) {
        free(const_cast<char*>(entry->key.String()));
    }
    free(entry);
}

void FreeValue(const HashTable* table, void* value) {
    if (table->freeEntryFn) {
        table->freeEntryFn(value);
    }
}

// The entry that was present, else null after inserting.
Entry* FindOrInsert(HashTable* table, HashTableKey key, void* value) {
    // Searches the chain, then puts a new entry at its head. In an atomic table another thread may
    // change the head in between. The exchange then fails, loads the new head into `head`, and the
    // loop searches again. If two threads insert "x" into an empty bucket, one exchange succeeds;
    // the other thread finds that entry, frees its own and returns the one found.
    std::atomic<Entry*>& bucket = table->buckets[Bucket(table, key)];
    Entry* head = bucket.load(std::memory_order_acquire);
    Entry* entry = nullptr;
    for (;;) {
        if (Entry* found = FindInChain(table, head, key)) {
            // Frees the entry and its key copy but not the value, which stays the caller's.
            if (entry) {
                FreeEntry(table, entry);
            }
            return found;
        }
        // Made after the first search fails and kept for later rounds, so a present key usually
        // costs no allocation.
        if (!entry) {
            HashTableKey own = table->copyKey ? Util_StrdupOrPanic(key.String()) : key;
            entry = new (Util_MallocOrPanic(sizeof(Entry))) Entry{nullptr, own, value};
        }
        // Set anew in each round, because the head may have changed.
        entry->next = head;
        if (!table->atomic) {
            bucket.store(entry, std::memory_order_relaxed);
            table->numElements.store(table->numElements.load(std::memory_order_relaxed) + 1,
                                     std::memory_order_relaxed);
            return nullptr;
        }
        // A changed head may bring the same key: search again.
        if (bucket.compare_exchange_strong(head, entry, std::memory_order_acq_rel,
                                           std::memory_order_acquire)) {
            // The entry is visible before it is counted, so the number may lag for a moment beside
            // other threads.
            table->numElements.fetch_add(1, std::memory_order_relaxed);
            return nullptr;
        }
    }
}

// In an atomic table the exchange hands each old value to exactly one thread, so that it is freed
// once. Other tables do with a plain load and store.
void* ExchangeValue(const HashTable* table, Entry* entry, void* value) {
    if (table->atomic) {
        return entry->value.exchange(value, std::memory_order_acq_rel);
    }
    void* old = entry->value.load(std::memory_order_relaxed);
    entry->value.store(value, std::memory_order_relaxed);
    return old;
}

}  // namespace

std::unique_ptr<HashTable> HashTable_Alloc(uint32_t numEntries, HashTableFlags flags,
                                           HashTableFreeEntryFn freeEntryFn) {
    // 1 is a power of two but has no bits to fold; 0 fails the second test.
    if (numEntries < 2 || !std::has_single_bit(numEntries)) {
        Panic("%s only takes powers of 2 \n", "HashTable_Alloc");
    }
    uint32_t keyType = flags & kKeyTypeMask;
    // Zeros make empty buckets.
    auto* table = static_cast<HashTable*>(Util_CallocOrPanic(
        1, sizeof(HashTable) + size_t{numEntries} * sizeof(std::atomic<Entry*>)));
    table->numEntries = numEntries;
    table->numBits = static_cast<uint32_t>(std::countr_zero(numEntries));
    table->keyType = keyType;
    table->atomic = (flags & HASH_FLAG_ATOMIC) != 0;
    // An integer key is no string: copying it would read from it as an address, and FreeEntry
    // would free it as one.
    table->copyKey = (flags & HASH_FLAG_COPYKEY) != 0 && keyType != HASH_INT_KEY;
    table->freeEntryFn = freeEntryFn;
    return std::unique_ptr<HashTable>{table};
}

HashTable* HashTable_GetOrAlloc(HashTable** table, uint32_t numEntries, HashTableFlags flags,
                                HashTableFreeEntryFn freeEntryFn) {
    // Lets threads share the caller's plain pointer as if it were atomic.
    std::atomic_ref<HashTable*> shared{*table};
    HashTable* present = shared.load(std::memory_order_acquire);
    if (!present) {
        std::unique_ptr<HashTable> made = HashTable_Alloc(numEntries, flags, freeEntryFn);
        // Several threads may each make a table, but one gets stored. For the others the failed
        // exchange loads the winner into `present`, and `made` frees the spare, still empty table.
        if (shared.compare_exchange_strong(present, made.get(), std::memory_order_acq_rel,
                                           std::memory_order_acquire)) {
            // From here the table belongs to whoever holds `*table`, and has to be freed with
            // HashTable_Free.
            present = made.release();
        }
    }
    return present;
}

void HashTable_Free(HashTable* table) {
    if (table) {
        HashTable_Clear(table);
        free(table);
    }
}

void HashTable_Clear(HashTable* table) {
    table->numElements.store(0, std::memory_order_relaxed);
    for (uint32_t i = 0; i < table->numEntries; i++) {
        while (Entry* entry = table->buckets[i].load(std::memory_order_acquire)) {
            // Unlinks before freeing, so the free function runs when the table no longer shows the
            // entry.
            table->buckets[i].store(entry->next, std::memory_order_relaxed);
            // Read now, because FreeEntry releases the memory that holds it.
            void* value = entry->value.load(std::memory_order_acquire);
            FreeEntry(table, entry);
            FreeValue(table, value);
        }
    }
}

// An entry whose value was replaced by null still counts as present, so the result and the value
// say different things.
bool HashTable_Lookup(const HashTable* table, HashTableKey key, void** value) {
    const Entry* entry = Find(table, key);
    if (entry && value) {
        *value = entry->value.load(std::memory_order_acquire);
    }
    return entry != nullptr;
}

// On false the given value is not freed; it stays with the caller.
bool HashTable_Insert(HashTable* table, HashTableKey key, void* value) {
    return FindOrInsert(table, key, value) == nullptr;
}

void* HashTable_LookupOrInsert(HashTable* table, HashTableKey key, void* value) {
    const Entry* found = FindOrInsert(table, key, value);
    return found ? found->value.load(std::memory_order_acquire) : value;
}

bool HashTable_ReplaceOrInsert(HashTable* table, HashTableKey key, void* value) {
    Entry* found = FindOrInsert(table, key, value);
    if (!found) {
        return false;
    }
    FreeValue(table, ExchangeValue(table, found, value));
    return true;
}

bool HashTable_ReplaceIfEqual(HashTable* table, HashTableKey key, void* oldValue, void* newValue) {
    Entry* entry = Find(table, key);
    // A copy, because a failed exchange overwrites it with the current value.
    void* expected = oldValue;
    if (!entry || !entry->value.compare_exchange_strong(
                      expected, newValue, std::memory_order_acq_rel, std::memory_order_relaxed)) {
        return false;
    }
    // Reached by the one thread whose exchange succeeded, so the old value is freed once. An
    // absent key inserts nothing.
    FreeValue(table, oldValue);
    return true;
}

bool HashTable_LookupAndDelete(HashTable* table, HashTableKey key, void** value) {
    std::atomic<Entry*>& bucket = table->buckets[Bucket(table, key)];
    Entry* entry = FindInChain(table, bucket.load(std::memory_order_acquire), key);
    if (!entry) {
        return false;
    }
    // Chains link one way, so the entry before is found by a second walk. It ends because the
    // entry is known to be in this chain.
    Entry* before = bucket.load(std::memory_order_relaxed);
    if (before == entry) {
        bucket.store(entry->next, std::memory_order_relaxed);
    } else {
        while (before->next != entry) {
            before = before->next;
        }
        before->next = entry->next;
    }
    table->numElements.fetch_sub(1, std::memory_order_relaxed);
    void* removed = entry->value.load(std::memory_order_acquire);
    // The key is not used after this point. A visitor may pass the entry's own key, whose copied
    // string is freed here.
    FreeEntry(table, entry);
    if (value) {
        *value = removed;
    } else {
        FreeValue(table, removed);
    }
    return true;
}

bool HashTable_Delete(HashTable* table, HashTableKey key) {
    return HashTable_LookupAndDelete(table, key, nullptr);
}

size_t HashTable_GetNumElements(const HashTable* table) {
    return table->numElements.load(std::memory_order_relaxed);
}

std::vector<HashTableKey> HashTable_KeyArray(const HashTable* table) {
    std::vector<HashTableKey> keys;
    // Merely a first size: the vector grows if other threads insert meanwhile.
    keys.reserve(HashTable_GetNumElements(table));
    HashTable_ForEach(table, [&](HashTableKey key, void*) {
        // Copies the word, not the text. A string key points to the table's copy or the inserter's
        // string and is valid no longer than that.
        keys.push_back(key);
        return 0;
    });
    return keys;
}

std::vector<void*> HashTable_ValueArray(const HashTable* table) {
    std::vector<void*> values;
    values.reserve(HashTable_GetNumElements(table));
    HashTable_ForEach(table, [&](HashTableKey, void* value) {
        values.push_back(value);
        return 0;
    });
    return values;
}

int HashTable_ForEach(const HashTable* table, const HashTableVisitor& visitor) {
    for (uint32_t i = 0; i < table->numEntries; i++) {
        Entry* next;
        for (Entry* entry = table->buckets[i].load(std::memory_order_acquire); entry;
             entry = next) {
            // Read before the call, since the visitor may delete this entry. It must not delete
            // the following one, to which `next` already points.
            next = entry->next;
            if (int result = visitor(entry->key, entry->value.load(std::memory_order_acquire))) {
                return result;
            }
        }
    }
    return 0;
}
