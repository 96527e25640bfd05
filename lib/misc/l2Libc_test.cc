#include "lib/misc/l2Libc.h"

#include <gtest/gtest.h>

#include <cstring>
#include <random>
#include <string>
#include <vector>

namespace {

class L2LibcTest : public testing::Test {
  protected:
    void SetUp() override {
        L2Libc_InitArena(memory_, sizeof memory_);
        L2Libc_SetEnabled(true);
        L2Libc_BeginUse();
    }
    void TearDown() override {
        L2Libc_EndUse();
        L2Libc_SetEnabled(false);
        L2Libc_ExitArena();
    }
    char* Malloc(size_t size) { return static_cast<char*>(L2Libc_Malloc(size)); }
    char* Realloc(void* block, size_t size) {
        return static_cast<char*>(L2Libc_Realloc(block, size));
    }

    char memory_[1024];
};

TEST_F(L2LibcTest, PlacesBlocksBackToBack) {
    EXPECT_EQ(L2Libc_Malloc(0), nullptr);
    char* small = Malloc(1);
    EXPECT_EQ(small, memory_ + 4);
    char* all = Malloc(1012 - 7);  // a rest of 7 bytes makes no block
    EXPECT_EQ(all, memory_ + 12);
    EXPECT_DEATH(static_cast<void>(Malloc(1)), "l2_Malloc\\(4\\) failed: not enough free space.");
    EXPECT_DEATH(static_cast<void>(L2Libc_Calloc(SIZE_MAX, 2)), "not enough free space");
    L2Libc_Free(small);
    L2Libc_Free(all);
    EXPECT_EQ(Malloc(1020), memory_ + 4);
    EXPECT_DEATH(L2Libc_Free(all), "VERIFY");
}

TEST_F(L2LibcTest, GrowsInPlace) {
    char* first = L2Libc_Strdup("0123456789");
    EXPECT_EQ(Realloc(first, 3), first);
    EXPECT_EQ(Realloc(first, 100), first);
    char* next = Malloc(10);
    EXPECT_EQ(next, first + 100 + 4);
    char* moved = Realloc(first, 101);
    EXPECT_NE(moved, first);
    EXPECT_STREQ(moved, "0123456789");
    EXPECT_EQ(Realloc(moved, 0), nullptr);
}

TEST_F(L2LibcTest, KeepsBlocksApart) {
    std::mt19937 random{1};
    std::vector<std::string> blocks(12);
    std::vector<char*> memory(12);
    for (int i = 0; i < 20000; i++) {
        size_t which = random() % blocks.size();
        size_t size = random() % 40;
        if (random() % 2) {
            L2Libc_Free(memory[which]);
            memory[which] = Malloc(size);
            blocks[which] = std::string(size, static_cast<char>('a' + i % 26));
        } else {
            memory[which] = Realloc(memory[which], size);
            blocks[which].resize(size, '+');
        }
        if (memory[which]) {
            memcpy(memory[which], blocks[which].data(), size);
        }
        for (size_t j = 0; j < blocks.size(); j++) {
            ASSERT_EQ(std::string(memory[j] ? memory[j] : "", blocks[j].size()), blocks[j]);
        }
    }
    for (char* block : memory) {
        L2Libc_Free(block);
    }
    EXPECT_EQ(Malloc(1020), memory_ + 4);
}

TEST_F(L2LibcTest, KnowsWhereBlocksCameFrom) {
    char* inArena = L2Libc_Strdup("a");
    L2Libc_EndUse();
    char* onHeap = L2Libc_Strdup("h");
    inArena = Realloc(inArena, 50);
    EXPECT_EQ(inArena, memory_ + 4);
    L2Libc_BeginUse();
    onHeap = Realloc(onHeap, 50);
    EXPECT_STREQ(onHeap, "h");
    L2Libc_Free(onHeap);
    L2Libc_EndUse();
    L2Libc_Free(inArena);
    L2Libc_BeginUse();
    auto* zeros = static_cast<char*>(L2Libc_Calloc(3, 8));
    EXPECT_EQ(zeros, memory_ + 4);
    EXPECT_EQ(std::string(zeros, 24), std::string(24, '\0'));
}

TEST_F(L2LibcTest, CopiesWithinTheBuffer) {
    char buffer[4];
    EXPECT_STREQ(L2Libc_Strcpy(buffer, "abc", sizeof buffer), "abc");
    EXPECT_DEATH(L2Libc_Strcpy(buffer, "abcd", sizeof buffer), "l2_Strcpy: unsafe length 5 > 4");
}

}  // namespace
