/*
 * Runs a HashMap through its public functions, mostly on one fixture map with 4-byte keys and
 * 8-byte values. A random run mirrors each change in a std::map and compares both. Two fixed cases
 * then watch the address of a value, to see when the array moves and how values are aligned.
 */
#include "lib/hashMap/hashMap.h"

#include <gtest/gtest.h>

#include <cstring>
#include <map>
#include <random>

namespace {

class HashMapTest : public testing::Test {
  protected:
    bool Put(uint32_t key, uint64_t value) { return HashMap_Put(map_.get(), &key, &value); }
    // -1 for an absent key. Both getters agree.
    int64_t Get(uint32_t key) {
        void* data = HashMap_Get(map_.get(), &key);
        EXPECT_EQ(HashMap_ConstTimeGet(map_.get(), &key), data);
        return data ? *static_cast<int64_t*>(data) : -1;
    }

    std::unique_ptr<HashMap> map_ = HashMap_AllocMap(4, sizeof(uint32_t), sizeof(uint64_t));
};

TEST_F(HashMapTest, AgreesWithAMap) {
    std::mt19937 random{1};
    std::map<uint32_t, int64_t> expected;
    // The shift drops bits above 32, so 300 << 24 ends as 44 << 24. At most 256 * 4 = 1024 keys
    // can occur, and puts and removals often hit a present key.
    for (int i = 0; i < 20000; i++) {
        // Keys that differ only in their last byte hash to neighbouring slots.
        uint32_t key = random() % 500 << 24 | random() % 4;
        if (random() % 2) {
            EXPECT_TRUE(Put(key, i));
            expected[key] = i;
        } else {
            EXPECT_EQ(HashMap_Remove(map_.get(), &key), expected.erase(key) == 1);
        }
        ASSERT_EQ(HashMap_Count(map_.get()), expected.size());
    }
    // Goes through each key that the run could make, so absent keys are checked too.
    for (uint32_t key = 0; key < 4; key++) {
        for (uint32_t high = 0; high < 256; high++) {
            auto found = expected.find(high << 24 | key);
            EXPECT_EQ(Get(high << 24 | key), found == expected.end() ? -1 : found->second);
        }
    }
    HashMap_Iterate(
        map_.get(),
        [&](const void* key, void* data) {
            auto found = expected.find(*static_cast<const uint32_t*>(key));
            ASSERT_NE(found, expected.end());
            EXPECT_EQ(*static_cast<int64_t*>(data), found->second);
            // An entry visited twice would not be found the second time, and one left out would
            // remain in `expected`.
            expected.erase(found);
        },
        true);
    EXPECT_TRUE(expected.empty());
    EXPECT_EQ(HashMap_Count(map_.get()), 0u);
    EXPECT_TRUE(Put(1, 2));
    EXPECT_EQ(Get(1), 2);
}

// The map was made for 4 entries. Overwriting key 3 must leave the array in place; the fifth key
// must move it.
TEST_F(HashMapTest, GrowsWhenHalfFull) {
    for (uint32_t key = 0; key < 4; key++) {
        Put(key, key);
    }
    uint32_t first = 0;
    void* before = HashMap_Get(map_.get(), &first);
    Put(3, 9);  // no new key
    EXPECT_EQ(HashMap_Get(map_.get(), &first), before);
    Put(4, 4);
    EXPECT_NE(HashMap_Get(map_.get(), &first), before);
    EXPECT_EQ(Get(3), 9);
}

TEST_F(HashMapTest, AlignsValuesAndKeepsOddSizes) {
    auto map = HashMap_AllocMap(1, 3, 5);
    EXPECT_TRUE(HashMap_Put(map.get(), "abc", "12345"));
    EXPECT_TRUE(HashMap_Put(map.get(), "abd", "67890"));
    EXPECT_EQ(memcmp(HashMap_Get(map.get(), "abc"), "12345", 5), 0);
    EXPECT_EQ(memcmp(HashMap_Get(map.get(), "abd"), "67890", 5), 0);
    // Ten keys exceed the room for 4, so the alignment is checked in a grown array too.
    for (uint32_t key = 0; key < 10; key++) {
        Put(key, key);
        EXPECT_EQ(reinterpret_cast<uintptr_t>(HashMap_Get(map_.get(), &key)) % 8, 0u);
    }
}

}  // namespace
