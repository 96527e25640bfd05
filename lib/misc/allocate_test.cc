/*
 * Checks the allocation wrappers on string copies, on requests for nothing and on requests that
 * the heap can't serve; the last kind runs in death tests, where a child process has to end with
 * the expected message.
 */
#include "lib/misc/allocate.h"

#include <gtest/gtest.h>

namespace {

TEST(Allocate, CopiesStrings) {
    struct Case {
        const char* string;
        size_t maxLength;
        const char* copy;
    };
    // SIZE_MAX stands for "no limit": adding a byte for the NUL to it would wrap to 0.
    for (const Case& c : {Case{"abcdef", 3, "abc"}, Case{"ab", 10, "ab"}, Case{"ab", 2, "ab"},
                          Case{"ab", 0, ""}, Case{"ab", SIZE_MAX, "ab"}}) {
        EXPECT_STREQ(HeapPtr<char>{Util_StrndupOrPanic(c.string, c.maxLength)}.get(), c.copy);
    }
    EXPECT_EQ(Util_StrndupOrPanic(nullptr, 3), nullptr);
    EXPECT_EQ(Util_StrdupOrPanic(nullptr), nullptr);
}

TEST(Allocate, NothingMayTakeNoMemory) {
    free(Util_MallocOrPanic(0));
    free(Util_CallocOrPanic(0, 16));
    EXPECT_EQ(Util_ReallocOrPanic(Util_MallocOrPanic(1), 0), nullptr);
}

// The sanitizers' heaps end the process themselves.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)

TEST(Allocate, EndsTheProcessWhenMemoryRunsOut) {
    volatile size_t tooMuch = PTRDIFF_MAX;  // hidden from the compiler, which refuses it
    size_t size = tooMuch;
    EXPECT_DEATH(free(Util_MallocOrPanic(size)), "Unrecoverable memory allocation failure\n");
    // The product doesn't fit in size_t, so this passes only if the overflow is noticed.
    EXPECT_DEATH(free(Util_CallocOrPanic(size, 16)), "Unrecoverable memory allocation failure\n");
    EXPECT_DEATH(free(Util_MallocOrPanicAt(size, -1, "a.cc", 7)), "failure at a.cc:7\n");
    EXPECT_DEATH(free(Util_ReallocOrPanicAt(nullptr, size, 42, "a.cc", 7)),
                 "failure at a.cc:7.  Bug number: 42\n");
}

#endif

}  // namespace
