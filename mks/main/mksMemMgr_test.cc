/*
 * Drives the memory manager through its public calls with tags that have limits, and compares
 * blocks, pool usage and log lines. The first test sends good and impossible sizes and alignments
 * through one tag; the second follows a single block through growth, refusal and release. Both end
 * by expecting a usage of 0, so a refused request that stayed charged would fail them as well as a
 * leak.
 */
#include "mks/main/mksMemMgr.h"

#include <gmock/gmock.h>

#include <cstring>

#include "lib/log/testing/logTest.h"

namespace {

using testing::HasSubstr;

class MemMgr : public LogTest {};

TEST_F(MemMgr, AlignsAndRefuses) {
    constexpr MKSMemTag kTag = MKSMemTag::Screenshot;
    constexpr size_t kMiB = 1 << 20;
    const struct {
        size_t size, alignment;
        bool works;
    } kCases[] = {
        {1, 0, true},          {0, 16, true},        {100, 4096, true},         {1, 24, false},
        {17 * kMiB, 0, false}, {SIZE_MAX, 0, false}, {SIZE_MAX - 20, 64, false}};
    StartFile();
    // 24 is no power of two. With SIZE_MAX - 20, rounding up for an alignment of 64 would wrap
    // around to a small size.
    for (const auto& c : kCases) {
        void* const block = MKSMemMgrAllocAligned(kTag, c.size, c.alignment);
        EXPECT_EQ(block != nullptr, c.works) << c.size << " " << c.alignment;
        // Holds for a refused block too, as null counts as address 0. The maximum turns an
        // alignment of 0 into 16, which also avoids a division by zero.
        EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % std::max<size_t>(c.alignment, 16), 0u);
        if (block != nullptr) {
            memset(block, 0xFF, c.size);
        }
        MKSMemMgrFree(kTag, block);
    }
    EXPECT_EQ(MKSMemMgrCalloc(kTag, SIZE_MAX / 2, 3), nullptr);
    EXPECT_EQ(MKSMemMgr_GetPoolUsage(MKSMemPool::ScreenTemp).activeBytes, 0u);
}

TEST_F(MemMgr, KeepsContentsAndAccounts) {
    constexpr MKSMemTag kTag = MKSMemTag::Clipboard;
    const auto active = [] { return MKSMemMgr_GetPoolUsage(MKSMemPool::Overhead).activeBytes; };
    StartFile();
    char* block = MKSMemMgr_Strdup(kTag, "text");
    block = static_cast<char*>(MKSMemMgrRealloc(kTag, block, 50'000));
    EXPECT_STREQ(block, "text");
    // At least, not exactly, so that the manager may count bytes of its own.
    EXPECT_GE(active(), 50'000u);
    // The tag's limit: the old block stays.
    EXPECT_EQ(MKSMemMgrRealloc(kTag, block, 100'000), nullptr);
    EXPECT_THAT(Lines().back(), HasSubstr("MKSMemMgr tag (Clipboard) size 0x"));
    EXPECT_STREQ(block, "text");
    // Passed all the same by who can't do without.
    block = static_cast<char*>(MKSMemMgrSafeRealloc(kTag, block, 100'000));
    EXPECT_STREQ(block, "text");
    // Null means freed here, not failed, so the block must not be used again.
    EXPECT_EQ(MKSMemMgrRealloc(kTag, block, 0), nullptr);
    EXPECT_EQ(active(), 0u);

    // An aligned block may move to another distance from the heap's.
    char* aligned = static_cast<char*>(MKSMemMgrAllocAligned(kTag, 5, 1024));
    // Four letters and the terminator fill all 5 bytes.
    strcpy(aligned, "abcd");
    aligned = static_cast<char*>(MKSMemMgrRealloc(kTag, aligned, 9000));
    EXPECT_STREQ(aligned, "abcd");
    MKSMemMgrFree(kTag, aligned);
    EXPECT_EQ(active(), 0u);

    EXPECT_EQ(MKSMemMgrAlloc(MKSMemTag::VNCClient, 1), nullptr);  // its pool has nothing
    // The allocation is inside the macro, so it happens in the child process that dies and the
    // parent has nothing to free.
    EXPECT_DEATH(MKSMemMgrFree(kTag, MKSMemMgrSafeMalloc(MKSMemTag::GuestRPC, 1)),
                 "MKSMemMgr tag \\(Clipboard\\) not found on free!");
}

}  // namespace
