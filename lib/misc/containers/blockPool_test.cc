/*
 * Checks the order of reuse and the count of free blocks on one thread, then lets four threads
 * take and free blocks at once. Each thread marks its blocks with its own number, so that a block
 * given out twice can show up as a foreign mark. Both tests end with BlockPool_Destroy, since a
 * BlockPool has no destructor that frees its list.
 */
#include "lib/misc/containers/blockPool.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

namespace {

TEST(BlockPool, ReusesBlocks) {
    BlockPool pool;
    BlockPool_Init(&pool, 16);
    BlockPool_Free(nullptr);
    void* first = BlockPool_Alloc(&pool);
    void* second = BlockPool_Alloc(&pool);
    EXPECT_NE(first, second);
    BlockPool_Free(first);
    BlockPool_Free(second);
    EXPECT_EQ(pool.numFree, 2);
    // The list is a stack: the block that was freed last comes out first.
    EXPECT_EQ(BlockPool_Alloc(&pool), second);
    EXPECT_EQ(BlockPool_Alloc(&pool), first);
    BlockPool_Free(first);
    BlockPool_Destroy(&pool);
    EXPECT_EQ(pool.numFree, 0);
    BlockPool_Free(second);  // a block may come home after that
    BlockPool_Destroy(&pool);
}

TEST(BlockPool, GivesNoBlockToTwoThreads) {
    constexpr int kThreads = 4;
    constexpr int kRounds = 20000;
    constexpr int kHeld = 5;
    BlockPool pool;
    BlockPool_Init(&pool, sizeof(std::atomic<int>));
    std::vector<std::thread> threads;
    for (int id = 1; id <= kThreads; id++) {
        threads.emplace_back([&pool, id] {
            std::atomic<int>* held[kHeld] = {};
            for (int round = 0; round < kRounds; round++) {
                // A reference to the slot, so that a block stays held for five rounds while the
                // other threads go on.
                std::atomic<int>*& block = held[round % kHeld];
                if (block) {
                    ASSERT_EQ(block->load(), id);
                    BlockPool_Free(block);
                }
                block = static_cast<std::atomic<int>*>(BlockPool_Alloc(&pool));
                block->store(id);
            }
            for (std::atomic<int>* block : held) {
                BlockPool_Free(block);
            }
        });
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
    int count = 0;
    // Follows the link at the start of each block's header. With the threads joined, numFree must
    // match exactly.
    for (void* block = pool.freeList; block; block = *static_cast<void**>(block)) {
        count++;
    }
    EXPECT_EQ(pool.numFree, count);
    BlockPool_Destroy(&pool);
}

}  // namespace
