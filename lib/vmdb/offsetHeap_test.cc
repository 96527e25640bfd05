#include "lib/vmdb/offsetHeap.h"

#include <gtest/gtest.h>

#include <cstring>
#include <random>

#include "lib/vmdb/vmdb.h"

namespace {

constexpr size_t kSize = 256 * 1024;
constexpr size_t kLargestBlock = kSize - 64;

TEST(OffsetHeap, KeepsBlocksApartWhereverTheRegionLies) {
    std::vector<uint64_t> region(kSize / sizeof(uint64_t));
    EXPECT_FALSE(OffsetHeap_Init(region.data(), 64));
    MemPool pool;
    ASSERT_TRUE(MemPool_InitHeap(&pool, region.data(), kSize));
    EXPECT_EQ(pool.malloc(&pool, SIZE_MAX), nullptr);
    EXPECT_EQ(pool.calloc(&pool, 2, size_t{1} << 63), nullptr);

    struct {
        OffsetPtr offset = 0;
        size_t size = 0;
    } blocks[100];
    std::mt19937 random(1);
    for (int step = 0; step < 3000; step++) {
        if (step % 500 == 0) {
            region = std::vector(region);
            ASSERT_TRUE(MemPool_InitHeap(&pool, region.data(), 0));
        }
        const char mark = random() % std::size(blocks);
        auto& block = blocks[size_t(mark)];
        const size_t size = random() % 8000;  // so large that the region is full at times
        char* old = MemPool_Get<char>(&pool, block.offset);
        ASSERT_EQ(std::count(old, old + block.size, mark), block.size);
        char* moved = static_cast<char*>(pool.realloc(&pool, old, size));
        if (moved != nullptr || size == 0) {
            const size_t kept = std::min(size, block.size);
            ASSERT_EQ(std::count(moved, moved + kept, mark), kept);
            std::fill_n(moved, size, mark);
            block = {MemPool_Offset(&pool, moved), size};
        }
    }
    for (const auto& block : blocks) {
        pool.free(&pool, MemPool_Get<char>(&pool, block.offset));
    }
    EXPECT_NE(pool.malloc(&pool, kLargestBlock), nullptr);
}

TEST(OffsetHeap, HoldsADatabaseThatGivesEverythingBack) {
    std::vector<uint64_t> region(kSize / sizeof(uint64_t));
    MemPool pool;
    ASSERT_TRUE(MemPool_InitHeap(&pool, region.data(), kSize));
    std::unique_ptr<VmdbCtx> context;
    ASSERT_EQ(Vmdb_AllocCtx(Vmdb_CreateDb(pool).get(), std::nullopt, &context), 0);
    for (const std::string value : {"first value", "second value"}) {
        ASSERT_EQ(Vmdb_Set(context.get(), "db/connection/#1/tag", value), 0);
        EXPECT_EQ(Vmdb_TestEqual(context.get(), "db/connection/#1/tag", value), 0);
        EXPECT_NE(memmem(region.data(), kSize, value.data(), value.size()), nullptr);
    }
    context.reset();
    EXPECT_NE(pool.malloc(&pool, kLargestBlock), nullptr);
}

}  // namespace
