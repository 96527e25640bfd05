/*
 * Checks a least-recently-used cache and the hash function CityHash64. The cache tests turn small
 * numbers into pointers and collect every evicted pair in one shared string, which the fixture
 * empties before each test. One test follows a fixed script and compares that string step by step;
 * the other runs pseudorandom operations on the cache and on a plain list and expects both to
 * agree. The hash tests need no fixture.
 */
#include "lib/misc/containers/hashCache.h"

#include <gtest/gtest.h>

#include <cstring>
#include <list>
#include <random>
#include <string>

#include "lib/misc/encoding/cityHash.h"

namespace {

// Keys are numbers in place of pointers. Few hashes, so that entries collide and wrap around.
uint64_t HashNumber(const void* key) { return reinterpret_cast<uintptr_t>(key) / 4 * 7; }
bool SameNumber(const void* a, const void* b) { return a == b; }

// Pairs such as "2=20 " in the order in which the cache gave them up, so one comparison checks
// both content and order.
std::string evicted;
void NoteEvicted(void* key, void* value) {
    evicted += std::to_string(reinterpret_cast<uintptr_t>(key)) + "=" +
               std::to_string(reinterpret_cast<uintptr_t>(value)) + " ";
}

class HashCacheTest : public testing::Test {
  protected:
    void SetUp() override { evicted.clear(); }
    void Insert(uintptr_t key, uintptr_t value) {
        HashCache_Insert(cache_.get(), Pointer(key), Pointer(value));
    }
    // Gives 0 for an absent key, so the tests store nonzero values.
    uintptr_t Lookup(uintptr_t key) {
        return reinterpret_cast<uintptr_t>(
            HashCache_Lookup(cache_.get(), Pointer(key), HashNumber(Pointer(key))));
    }
    static void* Pointer(uintptr_t number) { return reinterpret_cast<void*>(number); }

    std::unique_ptr<HashCache> cache_ = HashCache_Create(3, HashNumber, SameNumber, NoteEvicted);
};

TEST_F(HashCacheTest, EvictsTheOldest) {
    Insert(1, 10);
    Insert(2, 20);
    Insert(3, 30);
    // Inserting the same pair again evicts nothing but makes key 1 the newest. The order from the
    // oldest is now 2, 3, 1, which is why key 4 pushes out 2.
    Insert(1, 10);
    EXPECT_EQ(evicted, "");
    Insert(4, 40);
    EXPECT_EQ(evicted, "2=20 ");
    // This lookup counts as a use: the order becomes 1, 4, 3. Putting a new value under 1 then
    // reports the old pair and leaves 4 as the oldest.
    EXPECT_EQ(Lookup(3), 30u);
    Insert(1, 11);
    EXPECT_EQ(evicted, "2=20 1=10 ");
    HashCache_EvictOldest(cache_.get());
    EXPECT_EQ(evicted, "2=20 1=10 4=40 ");
    EXPECT_FALSE(HashCache_Remove(cache_.get(), Pointer(4)));
    EXPECT_TRUE(HashCache_Remove(cache_.get(), Pointer(3)));
    cache_.reset();
    // Covers two steps: the removal of 3 and the end of the cache, which still held 1.
    EXPECT_EQ(evicted, "2=20 1=10 4=40 3=30 1=11 ");
}

TEST_F(HashCacheTest, AgreesWithAList) {
    constexpr uint32_t kCapacity = 14;
    cache_ = HashCache_Create(kCapacity, HashNumber, SameNumber, NoteEvicted);
    std::mt19937 random{1};
    std::list<uintptr_t> recent;  // the newest first
    for (int i = 0; i < 20000; i++) {
        // Keys run from 1 to 40, since 0 means absent in Lookup, and share eleven hashes.
        uintptr_t key = 1 + random() % 40;
        bool present = std::find(recent.begin(), recent.end(), key) != recent.end();
        switch (random() % 4) {
            case 0:
                ASSERT_EQ(HashCache_Remove(cache_.get(), Pointer(key)), present);
                recent.remove(key);
                break;
            case 1:
                ASSERT_EQ(Lookup(key), present ? key : 0);
                if (present) {
                    recent.remove(key);
                    recent.push_front(key);
                }
                break;
            default:
                Insert(key, key);
                recent.remove(key);
                recent.push_front(key);
                // Drops the tail, the oldest key, once a new one has made 15.
                recent.resize(std::min<size_t>(recent.size(), kCapacity));
        }
        ASSERT_EQ(HashCache_GetNumUsed(cache_.get()), recent.size());
        if (i % 100 == 0) {
            // Remove every second key that the walk shows.
            std::list<uintptr_t> seen;
            HashCache_ForEach(cache_.get(), [&](void* key, void*) {
                seen.push_back(reinterpret_cast<uintptr_t>(key));
                if (seen.size() % 2) {
                    EXPECT_TRUE(HashCache_Remove(cache_.get(), key));
                    recent.remove(seen.back());
                    // Marks the removed key. Real keys end at 40, so the filter for numbers above
                    // 1000 leaves the survivors, which are sorted because the walk's order is not
                    // under test.
                    seen.back() += 1000;
                }
            });
            std::list<uintptr_t> left = recent;
            left.sort();
            seen.remove_if([](uintptr_t key) { return key > 1000; });
            seen.sort();
            ASSERT_EQ(seen, left);
        }
    }
}

TEST(CityHash, GivesTheValuesOfVersion1) {
    struct Case {
        const char* text;
        uint64_t hash;
    };
    for (const Case& c :
         {Case{"", 0x9ae16a3b2f90404f}, Case{"Moscow", 12507901496292878638u},
          Case{"How can you write a big system without C++?  -Paul Glick", 6237945311650045625u}}) {
        EXPECT_EQ(CityHash64(c.text, strlen(c.text)), c.hash) << c.text;
    }
}

TEST(CityHash, DependsOnEveryByte) {
    // Most lengths come in pairs around a limit, such as 16 and 17, because CityHash64 treats
    // short inputs by other formulas than long ones.
    for (size_t length : {1, 3, 4, 8, 9, 16, 17, 32, 33, 64, 65, 128, 129, 4096}) {
        std::string bytes(length, 'x');
        uint64_t before = CityHash64(bytes.data(), length);
        for (char& byte : bytes) {
            byte ^= 1;
            EXPECT_NE(CityHash64(bytes.data(), length), before) << length;
            // Undoes the flip, so that each hash differs from the first by a single byte.
            byte ^= 1;
        }
    }
}

}  // namespace
