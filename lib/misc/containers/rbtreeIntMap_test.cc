/*
 * Checks the map against a reference container and in a region that changes its address. Random
 * insertions and removals are mirrored in a std::multimap; at intervals a walk compares both node
 * by node, and BlackCount checks the red-black rules. The other tests use small fixed trees for
 * wrapping keys, ranges, swaps and user words. The last one supplies a pool of its own, to show
 * that the links survive a copy of the memory.
 */
#include "lib/misc/containers/rbtreeIntMap.h"

#include <gtest/gtest.h>

#include <cstring>
#include <map>
#include <random>
#include <vector>

namespace {

using Node = RbtreeIntMapNode;

std::vector<int32_t> Keys(const RbtreeIntMap* map) {
    std::vector<int32_t> keys;
    for (Node* node = RbtreeIntMap_First(map); node; node = RbtreeIntMap_Next(map, node)) {
        keys.push_back(node->key);
    }
    return keys;
}

// The number of black nodes on every path below the node; fails when they differ.
int BlackCount(const Rbtree<Node>& tree, const Node* node) {
    if (node == tree.Nil()) {
        return 0;
    }
    const Node* left = tree.Child(node, &Node::left);
    const Node* right = tree.Child(node, &Node::right);
    // The sentinel is black, so a red node with missing children passes.
    EXPECT_FALSE(node->red && (left->red || right->red));
    // Comparing both sides at each node is enough to return just one of the counts.
    int count = BlackCount(tree, left);
    EXPECT_EQ(count, BlackCount(tree, right));
    return count + !node->red;
}

TEST(RbtreeIntMap, StaysSortedAndBalanced) {
    // The fixed seed gives the same sequence in each run.
    std::mt19937 random{1};
    auto map = RbtreeIntMap_Create();
    std::multimap<int32_t, Node*> expected;
    for (int i = 0; i < 5000; i++) {
        int32_t key = static_cast<int32_t>(random() % 300) - 150;
        // Three steps in five insert, which leaves about 1000 nodes at the end. With only 300
        // different keys, from -150 to 149, duplicates are common.
        if (random() % 5 < 3 || expected.empty()) {
            Node* node = RbtreeIntMap_Insert(map.get(), key, &expected);
            // A multimap also puts a new entry behind those with an equal key, so the two orders
            // can be compared by node and not just by key.
            expected.emplace(key, node);
        } else {
            auto victim = std::next(expected.begin(), random() % expected.size());
            RbtreeIntMap_Remove(map.get(), victim->second);
            expected.erase(victim);
        }
        ASSERT_EQ(RbtreeIntMap_Count(map.get()), expected.size());
        // The full comparison takes time in proportion to the nodes, so it runs on every hundredth
        // step only.
        if (i % 100 == 0) {
            Node* node = RbtreeIntMap_First(map.get());
            for (auto& [expectedKey, expectedNode] : expected) {
                ASSERT_EQ(node, expectedNode);
                ASSERT_EQ(node->key, expectedKey);
                node = RbtreeIntMap_Next(map.get(), node);
            }
            Rbtree<Node> tree{&map->pool, map->header};
            EXPECT_FALSE(tree.Root()->red);
            BlackCount(tree, tree.Root());
            auto bound = [&](auto iterator) {
                return iterator == expected.end() ? nullptr : iterator->second;
            };
            EXPECT_EQ(RbtreeIntMap_LowerBound(map.get(), key), bound(expected.lower_bound(key)));
            EXPECT_EQ(RbtreeIntMap_UpperBound(map.get(), key), bound(expected.upper_bound(key)));
            EXPECT_EQ(RbtreeIntMap_Find(map.get(), key) != nullptr, expected.count(key) != 0);
        }
    }
}

TEST(RbtreeIntMap, OrdersKeysLikeSequenceNumbers) {
    auto map = RbtreeIntMap_Create();
    EXPECT_EQ(RbtreeIntMap_First(map.get()), nullptr);
    EXPECT_EQ(RbtreeIntMap_Prev(map.get(), nullptr), nullptr);
    Node own;
    EXPECT_EQ(RbtreeIntMap_InsertNode(map.get(), &own, -0x7ffffff0, nullptr), &own);
    // Counting up 32 steps from 0x7ffffff0 wraps round to -0x7ffffff0, so this key comes first
    // although it is the larger number.
    RbtreeIntMap_Insert(map.get(), 0x7ffffff0, nullptr);
    EXPECT_EQ(Keys(map.get()), (std::vector<int32_t>{0x7ffffff0, -0x7ffffff0}));
    EXPECT_EQ(RbtreeIntMap_Prev(map.get(), nullptr), &own);
}

TEST(RbtreeIntMap, RemovesRangesAndSwaps) {
    auto map = RbtreeIntMap_Create();
    for (int32_t key = 0; key < 10; key++) {
        RbtreeIntMap_Insert(map.get(), key, nullptr);
    }
    // Node 8 is not removed itself, so the pointer to it stays valid as the end mark throughout.
    RbtreeIntMap_RemoveRange(map.get(), RbtreeIntMap_Find(map.get(), 2),
                             RbtreeIntMap_Find(map.get(), 8));
    EXPECT_EQ(Keys(map.get()), (std::vector<int32_t>{0, 1, 8, 9}));

    // The sentinel goes with its tree, and with it the duty to free it.
    Node nil;
    auto other = RbtreeIntMap_CreateLikeWithNil(map.get(), &nil);
    RbtreeIntMap_Swap(map.get(), other.get());
    EXPECT_EQ(RbtreeIntMap_Count(map.get()), 0u);
    EXPECT_EQ(Keys(other.get()), (std::vector<int32_t>{0, 1, 8, 9}));

    EXPECT_EQ(RbtreeIntMap_SetUserA(map.get(), &nil), nullptr);
    EXPECT_EQ(RbtreeIntMap_SetUserB(map.get(), &nil), nullptr);
    // Null although `userA` was set above: setting `userB` in between cleared it.
    EXPECT_EQ(RbtreeIntMap_SetUserA(map.get(), nullptr), nullptr);
}

// A heap that only grows, inside a region.
struct Region {
    // Must stay the first member: the pool's base points here, and calloc casts it back to the
    // Region to reach `used`.
    alignas(16) char memory[8192];
    size_t used;
};

TEST(RbtreeIntMap, MovesWithItsRegion) {
    Region region{.used = 16};
    RbtreeIntMap map{};
    map.pool = {.malloc = nullptr,
                .calloc = [](MemPool* pool, size_t count, size_t size) -> void* {
                    auto* heap = reinterpret_cast<Region*>(pool->base);
                    size_t start = heap->used;
                    if (sizeof heap->memory - start < count * size) {
                        return nullptr;
                    }
                    // No rounding is needed: headers take 24 bytes and nodes 40, both multiples of
                    // 8.
                    heap->used += count * size;
                    return memset(heap->memory + start, 0, count * size);
                },
                .realloc = nullptr,
                .free = [](MemPool*, void*) {},
                .base = region.memory};
    ASSERT_TRUE(RbtreeIntMap_InitHeader(&map, nullptr));
    int32_t count = 0;
    // 7 and 100 have no common factor, so the first 100 keys all differ and later ones repeat
    // them. The loop ends when the region is full: 8176 bytes less 64 for sentinel and header hold
    // 202 nodes.
    while (RbtreeIntMap_Insert(&map, count * 7 % 100, nullptr)) {
        count++;
    }
    EXPECT_GT(count, 100);
    std::vector<int32_t> keys = Keys(&map);
    // The 32 bytes left over are too few for another map.
    EXPECT_EQ(RbtreeIntMap_CreateLike(&map), nullptr);

    Region moved = region;
    // A link that still led to the old memory would now read garbage.
    memset(region.memory, 0xFF, sizeof region.memory);
    // The header pointer and the pool's base are the only addresses to adjust; root, sentinel and
    // links are offsets.
    map.header = reinterpret_cast<RbtreeHeader*>(
        moved.memory + (reinterpret_cast<char*>(map.header) - region.memory));
    map.pool.base = moved.memory;
    EXPECT_EQ(Keys(&map), keys);
    // `ownsSelf` is false here, so the map on the stack is not handed to the pool.
    RbtreeIntMap_Destroy(&map);
}

}  // namespace
