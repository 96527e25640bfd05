#include "lib/misc/pageIn.h"

#include <gtest/gtest.h>
#include <sys/mman.h>

#include <cerrno>

#include "lib/misc/page.h"

namespace {

// Four pages; the last may not be touched.
class PageIn : public testing::Test {
  protected:
    PageIn()
        : memory_(static_cast<char*>(mmap(nullptr, 4 * kPageSize, PROT_READ | PROT_WRITE,
                                          MAP_PRIVATE | MAP_ANONYMOUS, -1, 0))) {
        mprotect(memory_ + 3 * kPageSize, kPageSize, PROT_NONE);
    }
    ~PageIn() override { munmap(memory_, 4 * kPageSize); }

    bool IsPresent(int page) const {
        unsigned char present = 0;
        EXPECT_EQ(mincore(memory_ + page * kPageSize, kPageSize, &present), 0);
        return (present & 1) != 0;
    }

    char* const memory_;
};

TEST_F(PageIn, BringsInEveryPageThatItIsGivenAPartOf) {
    if (madvise(memory_, 0, MADV_POPULATE_WRITE) != 0) {
        GTEST_SKIP() << "Linux brings pages in from 5.14 on.";
    }
    memory_[kPageSize] = 'x';
    PageIn_ForWriting(memory_ + kPageSize + 1, kPageSize);
    EXPECT_FALSE(IsPresent(0));
    EXPECT_TRUE(IsPresent(1) && IsPresent(2));
    EXPECT_EQ(memory_[kPageSize], 'x');
}

TEST_F(PageIn, LeavesWhatCannotBeTouchedAndErrnoAlone) {
    errno = ENOTTY;
    PageIn_ForWriting(memory_ + 2 * kPageSize, 2 * kPageSize);
    PageIn_ForReading(memory_ + 3 * kPageSize, kPageSize);
    EXPECT_EQ(errno, ENOTTY);
}

}  // namespace
