/*
 * Checks the dictionary through its public functions: key comparison, ownership of values, order
 * of the walk, refused sizes and use by several threads. Values are small numbers cast to
 * pointers, which nothing follows. A free function that merely counts its calls shows when the
 * table drops a value; the fixture sets that count to zero before each test.
 */
#include "lib/misc/containers/hashTable.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cstring>
#include <string>
#include <thread>

#include "lib/misc/allocate.h"

namespace {

void* Value(uintptr_t number) { return reinterpret_cast<void*>(number); }

int freed;  // values given to the free function
void CountFree(void*) { freed++; }

class HashTableTest : public testing::Test {
  protected:
    void SetUp() override { freed = 0; }
};

TEST_F(HashTableTest, ComparesKeysByType) {
    struct Case {
        HashTableFlags type;
        HashTableKey a;
        HashTableKey b;
        bool same;
    };
    // The same letters at another address, so a table that compared pointers would fail.
    std::string copy = "abc";
    for (const Case& c :
         {Case{HASH_STRING_KEY, "abc", copy.c_str(), true},
          Case{HASH_STRING_KEY, "abc", "ABC", false}, Case{HASH_ISTRING_KEY, "abc", "ABC", true},
          Case{HASH_ISTRING_KEY, "abc", "ABCD", false}, Case{HASH_INT_KEY, 5, 5ull, true},
          Case{HASH_INT_KEY, 5, 5ull | 1ull << 32, false}}) {
        // HASH_STRING_KEY is 0 and here stands for no extra flag. Integer tables ignore
        // HASH_FLAG_COPYKEY.
        for (HashTableFlags flags : {HASH_STRING_KEY, HASH_FLAG_ATOMIC, HASH_FLAG_COPYKEY}) {
            auto table = HashTable_Alloc(8, c.type | flags);
            EXPECT_TRUE(HashTable_Insert(table.get(), c.a, Value(1)));
            EXPECT_EQ(HashTable_Lookup(table.get(), c.b), c.same) << c.type << " " << flags;
            // The second insertion succeeds exactly when the keys differ. Either way the first key
            // must still hold 1.
            EXPECT_EQ(HashTable_Insert(table.get(), c.b, Value(2)), !c.same);
            void* value;
            ASSERT_TRUE(HashTable_Lookup(table.get(), c.a, &value));
            EXPECT_EQ(value, Value(1));
        }
    }
}

TEST_F(HashTableTest, FreesWhatItDrops) {
    for (HashTableFlags flags : {HASH_FLAG_COPYKEY, HASH_FLAG_COPYKEY | HASH_FLAG_ATOMIC}) {
        freed = 0;
        // With 2 buckets the fold gives the parity of the hash bits. "a" and "b" have three bits
        // set each and share bucket 1, with "b" in front. Deleting "a" thus unlinks from inside a
        // chain, deleting "b" from its head.
        auto table = HashTable_Alloc(2, HASH_STRING_KEY | flags, CountFree);
        EXPECT_FALSE(HashTable_ReplaceOrInsert(table.get(), "a", Value(1)));
        EXPECT_EQ(HashTable_LookupOrInsert(table.get(), "a", Value(9)), Value(1));
        EXPECT_EQ(HashTable_LookupOrInsert(table.get(), "b", Value(2)), Value(2));
        EXPECT_FALSE(HashTable_ReplaceIfEqual(table.get(), "a", Value(9), Value(3)));
        // The refused values 9 and 3 are not freed, as the table never took them.
        EXPECT_EQ(freed, 0);
        EXPECT_TRUE(HashTable_ReplaceOrInsert(table.get(), "a", Value(3)));
        EXPECT_EQ(freed, 1);
        EXPECT_TRUE(HashTable_ReplaceIfEqual(table.get(), "a", Value(3), Value(4)));
        EXPECT_EQ(freed, 2);

        void* value = nullptr;
        EXPECT_TRUE(HashTable_LookupAndDelete(table.get(), "a", &value));
        EXPECT_EQ(value, Value(4));
        // The value went to the caller, so the count stays at 2.
        EXPECT_EQ(freed, 2);
        EXPECT_FALSE(HashTable_Delete(table.get(), "a"));
        EXPECT_TRUE(HashTable_Delete(table.get(), "b"));
        EXPECT_EQ(freed, 3);

        HashTable_Insert(table.get(), "c", Value(5));
        EXPECT_EQ(HashTable_GetNumElements(table.get()), 1u);
        table.reset();
        // The end of the table frees the value of "c", the last one left.
        EXPECT_EQ(freed, 4);
    }
}

TEST_F(HashTableTest, WalksBucketsInOrder) {
    // Integers hash to key * 48271 and are folded to 2 bits.
    auto table = HashTable_Alloc(4, HASH_INT_KEY);
    EXPECT_TRUE(HashTable_KeyArray(table.get()).empty());
    for (int key = 0; key < 8; key++) {
        HashTable_Insert(table.get(), key, Value(key));
    }
    std::vector<uint64_t> keys;
    for (HashTableKey key : HashTable_KeyArray(table.get())) {
        keys.push_back(key.Integer());
    }
    // Bucket 0 holds 5, 4, 2, 1, 0, bucket 1 nothing, bucket 2 only 7, and bucket 3 holds 6, 3.
    // Key 1, for example, hashes to 0xBC8F, whose 2-bit digits 2, 3, 3, 0, 2, 0, 3, 3 combine to
    // 0.
    EXPECT_EQ(keys, (std::vector<uint64_t>{5, 4, 2, 1, 0, 7, 6, 3}));
    EXPECT_EQ(HashTable_ValueArray(table.get()).front(), Value(keys.front()));

    int seen = 0;
    // The third call returns 7, which ends the walk and becomes its result.
    EXPECT_EQ(HashTable_ForEach(table.get(), [&](auto...) { return ++seen == 3 ? 7 : 0; }), 7);
    // Deletes each entry during its own visit, which needs ForEach to know the next entry
    // beforehand.
    EXPECT_EQ(HashTable_ForEach(table.get(),
                                [&](HashTableKey key, void*) {
                                    EXPECT_TRUE(HashTable_Delete(table.get(), key.Integer()));
                                    return 0;
                                }),
              0);
    EXPECT_EQ(HashTable_GetNumElements(table.get()), 0u);
}

TEST_F(HashTableTest, RefusesBucketCounts) {
    for (uint32_t count : {0, 1, 12}) {
        // Runs in a child process, since the refusal ends the process.
        EXPECT_DEATH(HashTable_Alloc(count, HASH_STRING_KEY), "HashTable_Alloc only takes powers");
    }
}

// All threads insert the same 5000 keys into 256 buckets, about 20 to a chain, so that they
// compete for bucket heads and for equal keys.
TEST_F(HashTableTest, AtomicTableServesManyThreads) {
    constexpr int kThreads = 4;
    constexpr uintptr_t kKeys = 5000;
    HashTable* shared = nullptr;
    std::atomic<uintptr_t> inserted = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < kThreads; i++) {
        threads.emplace_back([&] {
            // The threads also race to make the table; all must get the same one.
            HashTable* table = HashTable_GetOrAlloc(
                &shared, 256, HASH_STRING_KEY | HASH_FLAG_ATOMIC | HASH_FLAG_COPYKEY);
            for (uintptr_t key = 1; key <= kKeys; key++) {
                // Gone after each round, so the table needs its own copy of the key.
                std::string name = std::to_string(key);
                // Adds 1 for the thread whose insertion won, else 0. The sum equals the number of
                // keys only if each went in once.
                inserted += HashTable_Insert(table, name.c_str(), Value(key));
                void* value = nullptr;
                EXPECT_TRUE(HashTable_Lookup(table, name.c_str(), &value));
                EXPECT_EQ(value, Value(key));
            }
        });
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
    EXPECT_EQ(inserted, kKeys);
    EXPECT_EQ(HashTable_GetNumElements(shared), kKeys);
    EXPECT_EQ(HashTable_KeyArray(shared).size(), kKeys);
    // No unique_ptr owns a table from HashTable_GetOrAlloc.
    HashTable_Free(shared);
}

}  // namespace
